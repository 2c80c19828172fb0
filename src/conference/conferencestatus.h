#pragma once

#include <string>

#include "ktlite/signallingrecords.h"

namespace picojson {
class value;
}

namespace ovra5 {

/// What the service said last about the meeting as a whole. Complete after construction and never changed: an update
/// makes a new record. Throws where the JSON is malformed, except for the names that participants give.
struct ConferenceStatusStorage : KtConferenceStatus_tag {
  /// From the "conferenceStatus" of the message that establishes the session.
  explicit ConferenceStatusStorage(const picojson::value& status);
  /// `before` with the data of an update event applied.
  ConferenceStatusStorage(const ConferenceStatusStorage& before, const picojson::value& data);
  ConferenceStatusStorage(const ConferenceStatusStorage&) = delete;
  ConferenceStatusStorage& operator=(const ConferenceStatusStorage&) = delete;

  /// Past its end: the meeting has one (reserved meetings always do), and no time remains.
  bool isOverTime() const { return (isReserved || conferenceEndTime != 0) && remainTime <= 0; }

  /// What the text members of the record point to.
  struct Texts {
    std::string conferenceName, roomName, conferenceURL, conferencePinCode, documentSender;
    std::string sipAddress, h323Address, teleConferenceURL, teleConferencePasscode;
    std::string recordStartDisplayName, recordStartParticipantId, recordStopDisplayName, recordStopParticipantId;
    std::string previousConferenceName, previousDocumentSender;
  } texts;

 private:
  void refreshPointers();
};

}  // namespace ovra5
