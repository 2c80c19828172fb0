#include "zar/conferenceserver/reravedaza/command.h"

#include <algorithm>

#include <boost/container/small_vector.hpp>

#include "base/bytes/bigendian.h"
#include "base/xml/xml.h"

ZarCsReravEdazaHead ZarCsReravEdazaHeadConstruct(ZarCsReravEdazaCode code, std::uint32_t argument,
                                                 std::size_t payloadSize) {
  ZarCsReravEdazaHead head{};
  const auto frame = ZarFrameHeader(static_cast<std::uint32_t>(kZarCsReravEdazaHeaderSize + payloadSize));
  auto* const fields = reinterpret_cast<std::uint8_t*>(std::copy(frame.begin(), frame.end(), head.data()));
  ZarStoreBigEndian(fields, static_cast<std::uint32_t>(code));
  ZarStoreBigEndian(fields + 4, argument);
  return head;
}

bool ZarCsReravEdazaSend(ZarConnection& connection, const ZarCsReravEdazaCommand& command) {
  const auto head = ZarCsReravEdazaHeadConstruct(command.code, command.argument, command.payload.size());
  const std::string_view parts[] = {{head.data(), head.size()}, command.payload};
  return connection.send(parts);
}

bool ZarCsReravEdazaSendUdpData(ZarConnection& connection, std::string_view address,
                                std::span<const std::string_view> parts) {
  std::size_t size = 0;
  for (const auto part : parts) size += part.size();
  if (size == 0 || address.empty()) return false;
  const auto head = ZarCsReravEdazaHeadConstruct(ZarCsReravEdazaCode::UdpData,
                                                 static_cast<std::uint32_t>(address.size()), address.size() + size);
  boost::container::small_vector<std::string_view, 8> all{{head.data(), head.size()}, address};
  for (const auto part : parts) all.push_back(part);
  return connection.send(std::span(all.data(), all.size()));
}

ZarPacketCollector ZarCsReravEdazaCollectorConstruct() { return ZarPacketCollector(xml::kMaxDocumentSize); }

ZarCsReravEdazaCommand ZarCsReravEdazaCommandRead(std::string_view packet) {
  if (packet.size() < kZarCsReravEdazaHeaderSize) return {};
  ZarByteReader fields(ZarAsBytes(packet));
  return {static_cast<ZarCsReravEdazaCode>(fields.u32()), fields.u32(), packet.substr(kZarCsReravEdazaHeaderSize)};
}

std::optional<ZarCsReravEdazaDatagram> ZarCsReravEdazaGetUdpData(const ZarCsReravEdazaCommand& command) {
  if (command.argument >= command.payload.size()) return std::nullopt;
  const auto address = command.payload.substr(0, command.argument);
  return ZarCsReravEdazaDatagram{address.substr(0, address.find(' ')), command.payload.substr(command.argument)};
}
