// What the local listener asks of the application.
#pragma once

#include <cstdint>

namespace libktlitehttpd {

/// The fields of a join request, valid during the call. One that the request lacks is empty. They are meant as UTF-8,
/// but may be any bytes.
///
/// Don't trust them: a web page of any origin, and any program on this computer, can post to a local port. Ask the user
/// before joining, and send no credentials to a portal because it is named here.
struct JoinConferenceInfo {
  const char* token;
  const char* portalURI;
  const char* entryMethod;
  const char* defaultDisplayName;
  const char* password;
};

/// Called on the listener's thread; other requests wait meanwhile. Any web page can read the answers. When an operation
/// throws, its request gets status 500.
class IKtHttpdEventSink {
 public:
  virtual ~IKtHttpdEventSink() = default;
  virtual std::uint32_t onAliveResponse() = 0;
  virtual bool onRequestJoinConfernce(const JoinConferenceInfo& joinConferenceInfo) = 0;
};

}  // namespace libktlitehttpd
