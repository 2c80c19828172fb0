// The requests to the meeting service for access to the services that recognise and translate speech.
#pragma once

#include <string>

#include "base/bytes/secret.h"
#include "src/meetingservice/requests.h"

namespace ovra5 {

struct AmiVoiceInfo {
  std::string clientId{};
  ZarSecretText clientPassword{};
  std::string speechServerAddress{}, dsrServerUri{}, gramFileName{}, userWord{};
};

struct MSTranslatorInfo {
  std::string speechServicesRegion{};
  ZarSecretText speechServicesToken{};
  std::string textUrl{};
  ZarSecretText textToken{};
};

class KtGetSpeechApiSetting : public KtAPIsObject {
 public:
  KtGetSpeechApiSetting(const std::string& token, const std::string& conferenceID);
  AmiVoiceInfo info;

 private:
  void apply(const picojson::value& reply) override;
};

class KtGetTranslatorToken : public KtAPIsObject {
 public:
  KtGetTranslatorToken(const std::string& token, const std::string& conferenceID);
  MSTranslatorInfo info;

 private:
  void apply(const picojson::value& reply) override;
};

}  // namespace ovra5
