// What a participant asks of the meeting service during a meeting. The answers come through the main event sink.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "ktlite/meetingrecords.h"
#include "ktlite/signallingrecords.h"

namespace ovra5 {

struct ClientCore;

/// Each operation is false when its request could not be sent; most need a joined meeting.
class MeetingRequests {
 public:
  explicit MeetingRequests(ClientCore& core) : core_(core) {}

  // ---- templates of surveys
  bool createSurvey(const KtEnqueteInfo_tag& info, std::uint32_t choiceCount, const std::vector<std::string>& choices,
                    bool save);
  bool listSurveys(const KtEnqueteListFilter_tag& filter);
  bool readSurvey(const std::string& id);

  bool invite(const std::string& mailAddress);  ///< also before the meeting is joined
  bool callOut(const std::string& address, const std::string& type, const std::string& sipId);
  bool listVideoAddresses(const std::string& sortKey, const std::string& sortType);
  bool listCountries(const std::string& language);
  bool listSpeechLanguages(std::int32_t type);  ///< 1 spoken ones, 2 translations; needs a session only

 private:
  bool mayAskForSurveys() const;

  ClientCore& core_;
};

}  // namespace ovra5
