// What a client and the relay say to each other. Each command is one packet of base/zarnet/packetframer.h:
//
//   0 … 3   4 … 7      8 … 15   16 …
//   code    argument   zero     payload            numbers are big-endian
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string_view>

#include "base/zarlog/log.h"
#include "base/zarnet/packetframer.h"
#include "base/zarnet/transport.h"

inline constinit ZarLogCategory ZarCsReravEdazaLog{"ZarCsReravEdaza", "Darod Proxy Client"};

enum class ZarCsReravEdazaCode : std::uint32_t {
  None = 0,  ///< of a packet that is too short for a command

  OpenTcp = 2001,  ///< payload: "host:port"
  TcpData = 2002,
  CreateUdp = 2004,  ///< payload: the port that is wished for, as text
  StartUdp = 2005,
  UdpData = 2007,      ///< both ways. Payload: the peer's "host:port", whose length is the argument, then the datagram
  ReplaceUdp = 20042,  ///< argument: the port of the socket that moves to this connection
  Ping = 20091,        ///< argument: its number

  OpenTcpSuccess = 20010,
  OpenTcpFailure = 20011,
  TcpDataReceived = 20020,
  TcpClosed = 20032,
  CreateUdpSuccess = 20040,  ///< payload: the socket's "host:port"
  CreateUdpFailure = 20041,
  ReplaceUdpSuccess = 20043,
  ReplaceUdpFailure = 20044,
  StartUdpSuccess = 20050,
  StartUdpFailure = 20051,
  PingResponse = 20092,
  UdpDataFailure = 20100,
};

struct ZarCsReravEdazaCommand {
  ZarCsReravEdazaCode code = ZarCsReravEdazaCode::None;
  std::uint32_t argument = 0;
  std::string_view payload{};
};

struct ZarCsReravEdazaDatagram {
  std::string_view address, data;
};

inline constexpr std::size_t kZarCsReravEdazaHeaderSize = 16;

/// The frame's header and the command's, for a payload of this size.
using ZarCsReravEdazaHead = std::array<char, kZarFrameHeaderSize + kZarCsReravEdazaHeaderSize>;
ZarCsReravEdazaHead ZarCsReravEdazaHeadConstruct(ZarCsReravEdazaCode code, std::uint32_t argument,
                                                 std::size_t payloadSize);

bool ZarCsReravEdazaSend(ZarConnection& connection, const ZarCsReravEdazaCommand& command);
/// The parts make one datagram. False also when it or the address is empty.
bool ZarCsReravEdazaSendUdpData(ZarConnection& connection, std::string_view address,
                                std::span<const std::string_view> parts);

/// A collector for the commands of one connection, with a limit on their size.
ZarPacketCollector ZarCsReravEdazaCollectorConstruct();

ZarCsReravEdazaCommand ZarCsReravEdazaCommandRead(std::string_view packet);
/// The address ends at its first blank. Nothing unless a byte of datagram follows it.
std::optional<ZarCsReravEdazaDatagram> ZarCsReravEdazaGetUdpData(const ZarCsReravEdazaCommand& command);
