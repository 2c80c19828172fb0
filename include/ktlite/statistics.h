// One snapshot of what the meeting's media do: devices, rooms, participants, bandwidth, transport.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "ktlite/quality.h"
#include "ktlite/statisticsfields.h"

/// What the kinds of ktlite/statisticsfields.h stand for in the records.
namespace ktStatistics {
using Text = std::string;
using Format = std::string;
using Resolved = std::string;
using U32 = std::uint32_t;
using U64 = std::uint64_t;
using I32 = std::int32_t;
using I64 = std::int64_t;
template <class T>
using Record = T;
template <class T>
using List = std::vector<T>;
}  // namespace ktStatistics

// struct KtDarodRoomStats { std::uint32_t availableDecodeBwPercent = 0; … }; and so on for every record.
#define KT_STATISTICS_MEMBER(kind, name) ktStatistics::kind name{};
#define KT_STATISTICS_STRUCT(type, FIELDS) \
  struct type {                            \
    FIELDS(KT_STATISTICS_MEMBER)           \
  };
KT_STATISTICS_RECORDS(KT_STATISTICS_STRUCT)
#undef KT_STATISTICS_STRUCT
#undef KT_STATISTICS_MEMBER

/// Reported at regular intervals during a meeting.
struct KtConferenceStatisticsNotice {
  KtDarodStatisticsInfo statistics;
  std::vector<std::string> participantNames;
  KtInternalInformation_tag internalInformation;
};
