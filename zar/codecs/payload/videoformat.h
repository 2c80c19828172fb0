// How the frames of a video codec are cut into RTP payloads, and put together again.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "base/bytes/bytes.h"
#include "platform/frames/videoframe.h"

struct ZarCodedFrame {
  ZarByteView bytes{};
  bool key = false;
  ZarVideoSize size{};
  std::uint16_t pictureId{};  ///< counts the frames that are sent
};

/// What a single payload tells about its frame.
struct ZarVideoPiece {
  bool opensKey = false;                    ///< a decoder can begin here,
  bool holdsKey = false;                    ///< if this or a later piece of the frame says so too
  std::optional<std::uint8_t> pictureId{};  ///< its low seven bits, which every form has
};

struct ZarVideoPayloadFormat {
  /// Payloads of at most `limit` bytes.
  std::vector<ZarBytes> (*split)(const ZarCodedFrame& frame, std::size_t limit);
  /// Nothing for a malformed payload.
  std::optional<ZarVideoPiece> (*inspect)(ZarByteView payload);
  /// From all payloads of one frame, in order. Nothing when they don't fit together.
  std::optional<ZarBytes> (*join)(std::span<const ZarByteView> payloads);
  /// Makes a frame longer by about so many bytes, which a decoder passes over.
  void (*fill)(ZarBytes& frame, std::size_t count);
};

extern const ZarVideoPayloadFormat kZarVp8Payload;   ///< RFC 7741
extern const ZarVideoPayloadFormat kZarVp9Payload;   ///< RFC 9628, one layer
extern const ZarVideoPayloadFormat kZarH264Payload;  ///< RFC 6184: single units, STAP-A and FU-A

// What the formats share.

/// As few parts as will do, all of about one size: a small last packet would cost as much FEC as a full one.
std::vector<ZarByteView> ZarSplitEvenly(ZarByteView bytes, std::size_t limit);

/// A payload of VP8 or VP9, whose descriptor stands before a part of the frame.
struct ZarDescribedPayload {
  bool begins = false;
  ZarVideoPiece piece{};
  ZarByteView data{};
};

std::optional<ZarBytes> ZarJoinDescribed(std::span<const ZarByteView> payloads,
                                         std::optional<ZarDescribedPayload> (*read)(ZarByteView));

/// Their last partition runs to the end of the frame, and is read only as far as it is needed.
inline void ZarFillWithZeros(ZarBytes& frame, std::size_t count) { frame.resize(frame.size() + count); }

class ZarByteReader;

/// Seven bits, or fifteen when the first is set.
inline constexpr std::uint16_t kZarLongPictureId = 0x8000;
std::uint8_t ZarReadPictureId(ZarByteReader& reader);
