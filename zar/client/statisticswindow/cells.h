// What the statistics window says: a room's figures, and the texts that they become.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "zar/client/statistics.h"
#include "zar/records/media/codec.h"
#include "zar/records/media/source.h"

struct ZarRoom;

struct ZarStatisticsFigures {
  /// In bits per second.
  struct Bandwidth {
    std::uint32_t video = 0, audio = 0, application = 0, total = 0;
    std::optional<std::uint32_t> available{};
  };
  struct Encoder {
    ZarSourceType type{};
    std::string source{};
    std::optional<ZarCodec> codec{};
    ZarClientSenderStatistics sent{};
  };
  struct Decoder {
    ZarSourceType type{};
    std::string participant{}, source{};
    std::optional<ZarCodec> codec{};
    ZarClientReceiverStatistics received{};
  };

  Bandwidth send{}, receive{};
  std::vector<Encoder> encoders{};
  std::vector<Decoder> decoders{};
};

ZarStatisticsFigures ZarStatisticsFiguresOf(ZarRoom& room);

struct ZarStatisticsTable {
  using Row = std::vector<std::string>;

  std::string title{};
  Row columns{};
  std::vector<Row> rows{};
};

/// Rates are in kilobits per second, and the round trip in milliseconds.
struct ZarStatisticsCells {
  struct Side {
    ZarStatisticsTable bandwidth{};
    std::array<ZarStatisticsTable, 3> lists{};  ///< video, audio, application
  };

  Side send{}, receive{};
};

ZarStatisticsCells ZarStatisticsCellsOf(ZarStatisticsFigures figures);
