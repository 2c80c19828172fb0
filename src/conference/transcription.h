#pragma once

#include <string>
#include <vector>

#include <boost/shared_ptr.hpp>

#include "ktlite/signallingrecords.h"

namespace picojson {
class value;
}

namespace ovra5 {

/// The texts behind one side of a transcription record.
struct TranscribeSideTexts {
  std::string displayName, participantId, vCode, mCode;
  bool isWritingDirectionRightToLeft = false;

  KtTranscribeSide_tag view() const;
};

/// A record of the exported interface with what it points into. Never changed. Throws where the JSON is malformed.
template <class Record>
struct TranscribeCluster : Record {
  explicit TranscribeCluster(const picojson::value& from);
  TranscribeCluster(const TranscribeCluster&) = delete;
  TranscribeCluster& operator=(const TranscribeCluster&) = delete;

  TranscribeSideTexts fromTexts, toTexts;
};
using TransStateCluster = TranscribeCluster<KtTranscribeState_tag>;
using TransOperateRequestCluster = TranscribeCluster<KtTranscribeOperateRequest_tag>;
using TransOperateInfoCluster = TranscribeCluster<KtTranscribeOperateInfo_tag>;

/// The running transcriptions, from the data of a state list event. Of several for one participant the last counts.
class TransStateListStorage {
 public:
  explicit TransStateListStorage(const picojson::value& data);
  const KtTranscribeStateList& states() const { return states_; }

 private:
  std::vector<boost::shared_ptr<const TransStateCluster>> owners_;
  KtTranscribeStateList states_;
};

/// Earlier operations and texts, from the data of an information event. Entries of other kinds are left out.
class TransDataListStorage {
 public:
  explicit TransDataListStorage(const picojson::value& data);
  const KtTranscribeRelatedInfo& entries() const { return entries_; }

 private:
  std::vector<boost::shared_ptr<const void>> owners_;
  KtTranscribeRelatedInfo entries_;
};

}  // namespace ovra5
