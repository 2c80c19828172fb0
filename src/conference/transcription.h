// The transcription records of the exported interface, together with the texts that they point into. None is changed
// after its construction, which throws where the JSON is malformed.
#pragma once

#include <deque>
#include <string>

#include "ktlite/signallingrecords.h"

namespace picojson {
class value;
}

namespace ovra5 {

/// Owns the texts behind the members of records; they stay where they are while more are added.
class TextPool {
 public:
  TextPool() = default;
  TextPool(const TextPool&) = delete;
  TextPool& operator=(const TextPool&) = delete;

  /// A copy of the member `key`, which must be a string.
  const char* keep(const picojson::value& object, const char* key);

 private:
  std::deque<std::string> texts_;
};

/// From the data of the event that asks this participant for an operation.
class TransOperateRequestCluster : public KtTranscribeOperateRequest_tag {
 public:
  explicit TransOperateRequestCluster(const picojson::value& data);

 private:
  TextPool texts_;
};

/// From the data of the event that tells of an operation.
class TransOperateInfoCluster : public KtTranscribeOperateInfo_tag {
 public:
  explicit TransOperateInfoCluster(const picojson::value& data);

 private:
  TextPool texts_;
};

/// The running transcriptions, from the data of a state list event, without malformed ones. Of several for one
/// participant the last counts.
class TransStateListStorage {
 public:
  explicit TransStateListStorage(const picojson::value& data);
  const KtTranscribeStateList& stateMap() const { return stateMap_; }

 private:
  TextPool texts_;
  std::deque<KtTranscribeState_tag> states_;
  KtTranscribeStateList stateMap_;
};

/// Earlier operations and texts, from the data of an information event. Malformed entries and those of other kinds are
/// left out.
class TransDataListStorage {
 public:
  explicit TransDataListStorage(const picojson::value& data);
  const KtTranscribeRelatedInfo& entries() const { return entries_; }

 private:
  const KtTranscribeOperateInfo_tag* readOperation(const picojson::value& entry);
  const KtTranscribeSpeech_tag* readSpeech(const picojson::value& entry);

  TextPool texts_;
  std::deque<KtTranscribeOperateInfo_tag> operations_;
  std::deque<KtTranscribeSpeech_tag> speeches_;
  KtTranscribeRelatedInfo entries_;
};

}  // namespace ovra5
