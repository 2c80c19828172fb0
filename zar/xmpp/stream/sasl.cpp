#include "zar/xmpp/stream/sasl.h"

#include <gsasl.h>

#include <string.h>

#include <algorithm>
#include <iterator>

#include "base/bytes/base64.h"
#include "zar/xmpp/words.h"

namespace {

// The best first. The "-PLUS" variants need channel-binding data of the TLS connection, which our TLS layer doesn't
// give out.
constexpr const char* kScramMechanisms[] = {"SCRAM-SHA-256", "SCRAM-SHA-1"};
constexpr const char* kPlain = "PLAIN";
constexpr const char* kAnonymous = "ANONYMOUS";

constexpr std::uint32_t kMostIterations = 1'000'000;  // about a second; servers ask for some thousands

/// Limits the hash iterations that a SCRAM challenge, "r=…,s=…,i=4096", can ask for.
bool isCostAcceptable(std::string_view challenge) {
  const auto decoded = ZarBase64Decode(challenge);
  if (!decoded) return false;
  for (auto rest = ZarAsText(*decoded); !rest.empty();) {
    const auto word = xmpp::takeWord(rest, ',');
    if (word.starts_with("i=") && xmpp::decimal(word.substr(2)).value_or(kMostIterations + 1) > kMostIterations)
      return false;
  }
  return true;
}

class Session final : public ZarXmppSasl {
 public:
  Session(const char* mechanism, const std::string& user, const ZarSecretText& password) : mechanism_(mechanism) {
    if (gsasl_init(&library_) != GSASL_OK || gsasl_client_start(library_, mechanism, &session_) != GSASL_OK) return;
    gsasl_property_set(session_, GSASL_AUTHID, user.c_str());
    gsasl_property_set(session_, GSASL_PASSWORD, password.c_str());
    gsasl_property_set(session_, GSASL_ANONYMOUS_TOKEN, "");
  }
  ~Session() override {
    for (const auto secret : {GSASL_PASSWORD, GSASL_SCRAM_SALTED_PASSWORD}) wipe(secret);
    if (session_) gsasl_finish(session_);
    if (library_) gsasl_done(library_);
  }

  std::string mechanism() const override { return mechanism_; }

  bool answer(std::string_view challenge, ZarSecretText& response) override {
    if (!session_ || isDone_ || !isCostAcceptable(challenge)) return false;
    char* text = nullptr;
    const int status = gsasl_step64(session_, std::string(challenge).c_str(), &text);
    if (text) {
      response = ZarSecretText(text);
      explicit_bzero(text, response.size());
      gsasl_free(text);
    }
    isDone_ = status == GSASL_OK;
    return isDone_ || status == GSASL_NEEDS_MORE;
  }

  bool verifyServer(std::string_view last) override {
    ZarSecretText none;
    return isDone_ || (answer(last, none) && isDone_);
  }

 private:
  // The library frees its copies of secrets, but doesn't overwrite them.
  void wipe(Gsasl_property secret) {
    const char* copy = session_ ? gsasl_property_fast(session_, secret) : nullptr;
    if (copy) explicit_bzero(const_cast<char*>(copy), strlen(copy));
  }

  const char* const mechanism_;
  Gsasl* library_ = nullptr;
  Gsasl_session* session_ = nullptr;
  bool isDone_ = false;
};

}  // namespace

std::unique_ptr<ZarXmppSasl> ZarXmppSasl::choose(const std::vector<std::string>& offered, bool isSecure,
                                                 const std::string& user, const ZarSecretText& password) {
  const auto has = [&](const char* mechanism) { return std::ranges::find(offered, mechanism) != offered.end(); };
  if (user.empty()) return has(kAnonymous) ? std::make_unique<Session>(kAnonymous, user, password) : nullptr;
  const auto best = std::ranges::find_if(kScramMechanisms, has);
  if (best != std::end(kScramMechanisms)) return std::make_unique<Session>(*best, user, password);
  return isSecure && has(kPlain) ? std::make_unique<Session>(kPlain, user, password) : nullptr;
}
