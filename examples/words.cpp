#include "words.h"

#include <map>

namespace {

/// A transfer that failed has libcurl's code in `additional`.
std::string transferFailure(const std::string& code) {
  static const std::map<std::string, const char*> kWords = {
      {"3", "its address is malformed"},
      {"5", "the proxy's name is unknown"},
      {"6", "its name is unknown"},
      {"7", "nothing answers at its address"},
      {"28", "it didn't answer in time"},
      {"35", "no secure connection came about"},
      {"60", "its certificate isn't believed (SSL_CERT_FILE names a further authority)"}};
  const auto known = kWords.find(code);
  return std::string("the meeting service can't be reached") +
         (known == kWords.end() ? "" : std::string(": ") + known->second);
}

/// `offset` is counted from the first number of the request's block.
std::string webFailure(const KtErrorInfo_tag& error, int offset) {
  if (offset == 0) return transferFailure(error.additional);
  if (offset == 100 || offset == 200) return "what answers there is no meeting service";
  if (error.category == KT_CATEGORY_SESSION) return "the meeting service doesn't take the invitation";
  return offset <= 800 ? "the meeting wants a name or a password" : "the meeting service refuses";
}

std::string cause(const KtErrorInfo_tag& error) {
  switch (error.category) {
    case KT_CATEGORY_SESSION:
      return webFailure(error, error.errorNumber - 140000);
    case KT_CATEGORY_JOIN_REQUEST:
      return webFailure(error, error.errorNumber - (error.errorNumber < 191000 ? 130000 : 191000));
    case KT_CATEGORY_JOIN:
    case KT_CATEGORY_ENTRY:
      return "a step of the join went wrong";
    case KT_CATEGORY_MEDIA:
      return "the connection for sound and pictures failed";
    case KT_CATEGORY_TIMEOUT:
      return "it took too long";
    case KT_CATEGORY_SIGNALLING_FAILED:
    case KT_CATEGORY_SIGNALLING_CLOSED:
      return "the connection to the meeting was lost";
    case KT_CATEGORY_DISMISSED:
      return "the meeting service has ended it";
    default:
      return "something went wrong";
  }
}

}  // namespace

std::string describe(const KtErrorInfo_tag& error) {
  return cause(error) + " [" + std::to_string(error.category) + '/' + std::to_string(error.errorNumber) +
         (error.additional.empty() ? "" : ' ' + error.additional) + ']';
}
