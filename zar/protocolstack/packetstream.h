// The packets that arrive on one connection: frames are taken apart, and their payload parsed as it comes.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "base/zarnet/packetframer.h"
#include "zar/protocolstack/protocol.h"

/// False, with a line in the log, for an overlong one. A peer names a URI once and this side repeats it in every
/// response and dialog, so that one packet could keep the thread of all connections busy for minutes.
bool ZarUriIsAcceptable(std::string_view uri);

class DorUdavoZedirezuStream {
 public:
  /// Without frames every piece that is fed is one whole packet. The protocol has to live as long.
  DorUdavoZedirezuStream(const ZarProtocol& protocol, bool framed, std::function<void(ZarPacket&)> onPacket);

  /// A packet that can't be parsed is logged and skipped. After a malformed frame header, which is logged once, nothing
  /// that follows can be read.
  void feed(std::string_view data);

  /// The size so far of the packet that isn't complete yet; 0 when there is none.
  std::size_t unfinished() const { return size_; }
  /// The packets that have ended.
  std::uint64_t count() const { return count_; }

 private:
  void parse(std::string_view piece, bool last);
  void renewParser();

  const ZarProtocol& protocol_;
  const std::function<void(ZarPacket&)> onPacket_;
  const bool framed_;
  ZarPacketFramer framer_;
  bool broken_ = false;
  std::uint64_t count_ = 0;
  std::string text_;  // of the present packet, kept only while the log wants to show it
  std::size_t size_ = 0;
  bool isSpoilt_ = false;
  std::unique_ptr<ZarPacketParser> parser_;
};
