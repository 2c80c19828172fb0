#include "zar/conferenceserver/webproxy/negotiate.h"

#include <gssapi/gssapi.h>

#include "platform/library/library.h"
#include "zar/conferenceserver/webproxy/log.h"

namespace {

struct Library : ZarLibrary {
  Library() : ZarLibrary("libgssapi_krb5.so.2") {}

  decltype(&gss_import_name) const importName = find<decltype(gss_import_name)>("gss_import_name");
  decltype(&gss_release_name) const releaseName = find<decltype(gss_release_name)>("gss_release_name");
  decltype(&gss_init_sec_context) const initContext = find<decltype(gss_init_sec_context)>("gss_init_sec_context");
  decltype(&gss_delete_sec_context) const deleteContext =
      find<decltype(gss_delete_sec_context)>("gss_delete_sec_context");
  decltype(&gss_release_buffer) const releaseBuffer = find<decltype(gss_release_buffer)>("gss_release_buffer");
};

const Library& gss() {
  static const Library library;
  return library;
}

gss_OID_desc hostBasedService{10, const_cast<char*>("\x2a\x86\x48\x86\xf7\x12\x01\x02\x01\x04")};
gss_OID_desc spnego{6, const_cast<char*>("\x2b\x06\x01\x05\x05\x02")};

class GssSession final : public ZarCsWebProxyNegotiate::Session {
 public:
  explicit GssSession(gss_name_t service) : service_(service) {}
  ~GssSession() override {
    OM_uint32 minor;
    if (context_ != GSS_C_NO_CONTEXT) gss().deleteContext(&minor, &context_, GSS_C_NO_BUFFER);
    gss().releaseName(&minor, &service_);
  }

  std::optional<ZarCsWebProxyNegotiate::Token> next(ZarByteView challenge) override {
    const bool goesOn = context_ != GSS_C_NO_CONTEXT;
    if (goesOn && challenge.empty()) {
      ZAR_LOG(ZarCsWebProxyLog, Error,
              "WebProxyNegotiateSessionConstructToken: continued negotiation requires a challenge string.");
      return std::nullopt;
    }
    gss_buffer_desc input{challenge.size(), const_cast<std::uint8_t*>(challenge.data())}, output{};
    OM_uint32 minor;
    // Delegates the user's ticket only to a proxy that the realm's policy allows. GSS_C_DELEG_FLAG would do so to any.
    const OM_uint32 major = gss().initContext(&minor, GSS_C_NO_CREDENTIAL, &context_, service_, &spnego,
                                              GSS_C_MUTUAL_FLAG | GSS_C_DELEG_POLICY_FLAG, 0, GSS_C_NO_CHANNEL_BINDINGS,
                                              goesOn ? &input : GSS_C_NO_BUFFER, nullptr, &output, nullptr, nullptr);
    const auto* bytes = static_cast<const std::uint8_t*>(output.value);
    ZarCsWebProxyNegotiate::Token token{ZarSecretBytes(bytes, bytes + output.length), major == GSS_S_COMPLETE};
    gss().releaseBuffer(&minor, &output);
    if (GSS_ERROR(major)) {
      ZAR_LOG(ZarCsWebProxyLog, Error, "gss_init_sec_context failed: %#x", major);
      return std::nullopt;
    }
    ZAR_LOG(ZarCsWebProxyLog, Debug, "Negotiate authentication token created (negotiationComplete = %d).",
            token.isComplete);
    return token;
  }

 private:
  gss_name_t service_;
  gss_ctx_id_t context_ = GSS_C_NO_CONTEXT;
};

class Gss final : public ZarCsWebProxyNegotiate {
  std::unique_ptr<Session> begin(const std::string& proxyHost) override {
    if (proxyHost.find(':') != proxyHost.npos) {
      ZAR_LOG(ZarCsWebProxyLog, Error,
              "WebProxyNegotiateSessionConstruct: webProxyAddress is an IP address, not a name.");
      return nullptr;
    }
    std::string text = "HTTP@" + proxyHost;
    gss_buffer_desc buffer{text.size(), text.data()};
    OM_uint32 minor;
    gss_name_t service = GSS_C_NO_NAME;
    if (GSS_ERROR(gss().importName(&minor, &buffer, &hostBasedService, &service))) return nullptr;
    return std::make_unique<GssSession>(service);
  }
};

}  // namespace

std::shared_ptr<ZarCsWebProxyNegotiate> ZarCsWebProxyNegotiateInit() {
  return gss().isComplete() ? std::make_shared<Gss>() : nullptr;
}
