#include "zar/scel/translation.h"

#include <algorithm>
#include <set>
#include <string_view>
#include <utility>

#include "base/bytes/anycase.h"
#include "base/bytes/base64.h"
#include "base/zarlog/log.h"
#include "base/zarnet/transportaddress.h"
#include "zar/records/media/conversion.h"
#include "zar/records/media/translating.h"

using namespace translating;
using Connection = ZarMediaConnectionDescription;
using Direction = ZarRtpExtensionHeaderDescription::Direction;
using Pairs = std::vector<std::pair<std::string, std::string>>;

namespace {

constinit ZarLogCategory category{"ZarScel", "Session Configuration Exchange Language (SCEL)"};

// ---- Vocabularies ----

constexpr Word<std::string_view, std::uint32_t> kComponents[] = {{"RTP", kZarRtpComponent},
                                                                 {"RTCP/AVPF", kZarRtcpComponent}};
constexpr Word<std::string_view, ZarMediaType> kMediaTypes[] = {{"audio", ZarMediaType::Audio},
                                                                {"streaming audio", ZarMediaType::Audio},
                                                                {"video", ZarMediaType::Video},
                                                                {"application", ZarMediaType::Application}};
constexpr Word<ZarScelConnectionMode, ZarCandidate::TcpMode> kTcpModes[] = {
    {ZarScelConnectionMode::Active, ZarCandidate::TcpMode::Active},
    {ZarScelConnectionMode::Passive, ZarCandidate::TcpMode::Passive},
    {ZarScelConnectionMode::SimultaneousOpen, ZarCandidate::TcpMode::SimultaneousOpen}};
constexpr Word<ZarScelDirection, Direction> kDirections[] = {{ZarScelDirection::sendrecv, Direction::SendReceive},
                                                             {ZarScelDirection::inactive, Direction::Inactive},
                                                             {ZarScelDirection::recvonly, Direction::ReceiveOnly},
                                                             {ZarScelDirection::sendonly, Direction::SendOnly}};

// ---- What all records need ----

/// False at the first item that `read` can't use.
template <class From, class To, class Read>
bool readAll(const std::vector<From>& items, std::vector<To>& into, Read read) {
  for (const auto& item : items) {
    auto value = read(item);
    if (!value) return false;
    into.push_back(std::move(*value));
  }
  return true;
}

Pairs readPairs(const std::vector<ZarProtocolProperty>& properties) {
  return convertAll(properties, [](const auto& property) { return std::pair(property.name, property.value); });
}

std::vector<ZarProtocolProperty> writePairs(const Pairs& pairs) {
  return convertAll(pairs,
                    [](const auto& pair) { return ZarProtocolProperty{.name = pair.first, .value = pair.second}; });
}

ZarRtcpFeedbackDescription readFeedback(const ZarScelFeedbackMessage& message) {
  return {.name = message.name, .parameters = readPairs(message.attributes)};
}

ZarScelFeedbackMessage writeFeedback(const ZarRtcpFeedbackDescription& feedback) {
  return {.name = feedback.name, .attributes = writePairs(feedback.parameters)};
}

// ---- Addresses and components ----

std::optional<ZarHostAndPort> readIpAddress(const std::string& text) {
  const auto address = ZarTransportAddressParse(nullptr, text);
  if (!address || !isIpAddress(address->host)) return std::nullopt;
  return ZarHostAndPort{address->host, address->port};
}

std::string writeHostAndPort(const std::string& host, std::uint16_t port) {
  return host.empty() && port == 0 ? std::string() : ZarTransportAddressFormat({nullptr, host, port, nullptr});
}

std::optional<ZarCandidate> readAddress(const ZarScelAddress& scel) {
  if (!scel.transport) return std::nullopt;
  const auto where = ZarTransportAddressParse(nullptr, scel.value);
  const auto type = valueOf(kCandidateTypes, ZarLowerCase(scel.type.value_or("host")));
  const auto related = scel.related ? readIpAddress(*scel.related) : std::nullopt;
  const auto mode = scel.connectionMode ? valueOf(kTcpModes, *scel.connectionMode) : std::nullopt;
  std::string fault;
  if (!ZarEqualInAnyCase(*scel.transport, "UDP") && !ZarEqualInAnyCase(*scel.transport, "TCP"))
    fault = "unknown transport \"" + *scel.transport + '"';
  else if (!where)
    fault = "could not interpret \"" + scel.value + "\" as " + *scel.transport + " address";
  else if (!type)
    fault = "unknown transport address type \"" + *scel.type + '"';
  else if (scel.related && !related)
    fault = "invalid related address \"" + *scel.related + '"';
  else if (scel.connectionMode && !mode)
    fault = "invalid connection mode enum value " + std::to_string(static_cast<int>(*scel.connectionMode));
  else
    return ZarCandidate{.transport = *scel.transport,
                        .host = where->host,
                        .port = where->port,
                        .foundation = scel.foundation.value_or(""),
                        .priority = scel.priority.value_or(0),
                        .type = *type,
                        .related = related,
                        .mode = mode,
                        .isDefault = scel.defaultAddr.value_or(false)};
  ZAR_LOG(category, Warning, "Error parsing SCEL transport address: %s", fault.c_str());
  return std::nullopt;
}

/// A router may list where its signalling is, too.
bool isForSignalling(const ZarScelAddress& scel) {
  const std::string transport = scel.transport.value_or("");
  return ZarEqualInAnyCase(transport, "TLS") || ZarEqualInAnyCase(transport, "WS/TLS");
}

ZarScelAddress writeAddress(const ZarCandidate& candidate) {
  ZarScelAddress scel{.foundation = ifSet(candidate.foundation),
                      .transport = candidate.transport,
                      .priority = ifSet(candidate.priority),
                      .type = std::string(wireOf(kCandidateTypes, candidate.type)),
                      .defaultAddr = ifSet(candidate.isDefault),
                      .value = writeHostAndPort(candidate.host, candidate.port)};
  if (candidate.related) scel.related = writeHostAndPort(candidate.related->host, candidate.related->port);
  if (candidate.mode) scel.connectionMode = wireOf(kTcpModes, *candidate.mode);
  return scel;
}

std::optional<ZarComponent> readComponent(const ZarScelComponent& scel) {
  const auto id = valueOf(kComponents, scel.type);
  if (!id) {
    ZAR_LOG(category, Warning, "Unknown SCEL component type \"%s\"", scel.type.c_str());
    return std::nullopt;
  }
  ZarComponent component{.id = *id};
  if (const auto& how = scel.authentication)
    component.authentication = {{how->method, how->mode, how->keyLength.value_or(0), how->tagLength.value_or(0)}};
  if (const auto& how = scel.encryption) component.encryption = {{how->method, how->mode, how->keyLength.value_or(0)}};
  auto addresses = scel.address;
  std::erase_if(addresses, isForSignalling);
  return readAll(addresses, component.addresses, readAddress) ? std::optional(std::move(component)) : std::nullopt;
}

ZarScelComponent writeComponent(const ZarComponent& component) {
  ZarScelComponent scel{.type = std::string(wireOf(kComponents, component.id)),
                        .address = convertAll(component.addresses, writeAddress)};
  std::erase_if(scel.address, [](const ZarScelAddress& address) {
    return std::max(address.value.size(), address.related.value_or("").size()) > kLongestAddress;
  });
  if (const auto& how = component.authentication)
    scel.authentication = {{how->method, how->mode, ifSet(how->keyLength), ifSet(how->tagLength)}};
  if (const auto& how = component.encryption) scel.encryption = {{how->method, how->mode, ifSet(how->keyLength)}};
  return scel;
}

// ---- Keys ----

std::optional<ZarMasterKey> readKey(const ZarScelMasterKey& scel) {
  auto key = ZarBase64Decode(scel.key), salt = ZarBase64Decode(scel.salt);
  if (!key || !salt) {
    ZAR_LOG(category, Warning, "Error parsing SCEL master key: not Base64");
    return std::nullopt;
  }
  return ZarMasterKey{.key = std::move(*key),
                      .salt = std::move(*salt),
                      .keyDerivationRate = scel.keyDerivationRate.value_or(0),
                      .mki = scel.mki ? std::optional(scel.mki->mki) : std::nullopt,
                      .mkiLength = scel.mki ? scel.mki->length : 0,
                      .replayWindowSize = scel.replayWindowSize.value_or(0),
                      .lifetime = scel.lifeTime.value_or(0)};
}

ZarScelMasterKey writeKey(const ZarMasterKey& key) {
  return {.salt = ZarBase64Encode(key.salt),
          .key = ZarBase64Encode(key.key),
          .lifeTime = ifSet(key.lifetime),
          .mki = key.mki ? std::optional(ZarScelMasterKeyMki{*key.mki, key.mkiLength}) : std::nullopt,
          .keyDerivationRate = ifSet(key.keyDerivationRate),
          .replayWindowSize = ifSet(key.replayWindowSize)};
}

// ---- Payload formats ----

std::optional<std::vector<ZarStreamEntry>> readFormats(const std::vector<ZarScelMedia>& all, ZarMediaKind usualKind) {
  std::set<std::uint32_t> payloadTypes;
  for (const auto& media : all) payloadTypes.insert(media.id);
  std::vector<UnboundFormat> formats;
  for (const auto& media : all) {
    const auto kind = media.type ? ZarMediaKindFromName(ZarLowerCase(*media.type)) : usualKind;
    if (!kind) return std::nullopt;
    auto& format = formats.emplace_back(UnboundFormat{media.id,
                                                      {.kind = *kind,
                                                       .name = media.name,
                                                       .clockRate = media.clockRate.value_or(0),
                                                       .channels = media.channels.value_or(1),
                                                       .parameters = readPairs(media.properties),
                                                       .feedback = convertAll(media.feedbackMessages, readFeedback)},
                                                      media.bindings});
    if (!media.apt) continue;
    format.bindings.push_back(*media.apt);
    if (!payloadTypes.contains(*media.apt))
      ZAR_LOG(category, Error, "No media found for associated PT %u with media %s/%u", *media.apt, media.name.c_str(),
              format.codec.clockRate);
  }
  return bindFormats(std::move(formats));
}

/// The payload types of the formats that `codec` is bound to.
std::vector<std::uint32_t> bindingsOf(const ZarCodec& codec, const std::vector<ZarStreamEntry>& streams) {
  std::vector<std::uint32_t> numbers;
  for (const auto& bound : codec.bound) {
    if (const auto number = payloadTypeOf(*bound, streams))
      numbers.push_back(*number);
    else
      ZAR_LOG(category, Error, "Binding not found: %s", bound->name.c_str());
  }
  return numbers;
}

ZarScelMedia writeFormat(const ZarStreamEntry& entry, const std::vector<ZarStreamEntry>& streams) {
  const ZarCodec& codec = *entry.codec;
  ZarScelMedia media{.id = entry.payloadType,
                     .name = codec.name,
                     .type = ZarMediaKindGetName(codec.kind),
                     .clockRate = ifSet(codec.clockRate),
                     .properties = writePairs(codec.parameters),
                     .feedbackMessages = convertAll(codec.feedback, writeFeedback),
                     .channels = codec.channels > 1 ? std::optional(codec.channels) : std::nullopt};
  if (ZarCodecIsNamed(codec, "red")) media.bindings = bindingsOf(codec, streams);
  if (ZarCodecIsNamed(codec, "rtx"))
    if (const auto numbers = bindingsOf(codec, streams); !numbers.empty()) media.apt = numbers.front();
  return media;
}

// ---- Connections ----

ZarRtpExtensionHeaderDescription readExtension(const ZarScelRtpExtensionHeader& header) {
  const auto direction = valueOf(kDirections, header.direction.value_or(ZarScelDirection::sendrecv));
  return {.uri = header.uri, .id = header.id, .direction = direction.value_or(Direction::SendReceive)};
}

ZarScelRtpExtensionHeader writeExtension(const ZarRtpExtensionHeaderDescription& header) {
  return {.direction = wireOf(kDirections, header.direction), .uri = header.uri, .id = header.id};
}

std::optional<Connection> readConnection(const ZarScelConnection& scel) {
  const auto type = valueOf(kMediaTypes, ZarLowerCase(scel.type));
  if (!type) return std::nullopt;
  Connection connection;
  connection.id = scel.id;
  connection.mediaType = *type;
  connection.profile = scel.profile == ZarScelProfile::AVPF ? ZarRtpProfile::Avpf : ZarRtpProfile::Avp;
  connection.iceUfrag = scel.username;
  connection.icePassword = scel.password;
  connection.rtcpMux = scel.rtcpMux.value_or(false);
  connection.optional = scel.optional.value_or(false);
  if (!scel.feedbackMessages.empty()) connection.feedback = convertAll(scel.feedbackMessages, readFeedback);
  if (!scel.extHeaders.empty()) connection.headerExtensions = convertAll(scel.extHeaders, readExtension);
  if (scel.srtp && !readAll(scel.srtp->keys, connection.masterKeys, readKey)) return std::nullopt;
  if (!readAll(scel.component, connection.components, readComponent)) return std::nullopt;
  auto streams =
      readFormats(scel.receiveMedia, type == ZarMediaType::Audio ? ZarMediaKind::Audio : ZarMediaKind::Video);
  if (!streams) return std::nullopt;
  connection.streams = std::move(*streams);
  return connection;
}

ZarScelConnection writeConnection(const Connection& connection) {
  ZarScelConnection scel{
      .id = connection.id,
      .type = std::string(wireOf(kMediaTypes, connection.mediaType)),
      .profile = connection.profile == ZarRtpProfile::Avpf ? ZarScelProfile::AVPF : ZarScelProfile::AVP,
      .optional = ifSet(connection.optional),
      .component = convertAll(connection.components, writeComponent),
      .username = connection.iceUfrag,
      .password = connection.icePassword,
      .receiveMedia =
          convertAll(connection.streams, [&](const auto& entry) { return writeFormat(entry, connection.streams); }),
      .rtcpMux = ifSet(connection.rtcpMux)};
  if (!connection.masterKeys.empty()) scel.srtp = {.keys = convertAll(connection.masterKeys, writeKey)};
  if (connection.feedback) scel.feedbackMessages = convertAll(*connection.feedback, writeFeedback);
  if (connection.headerExtensions) scel.extHeaders = convertAll(*connection.headerExtensions, writeExtension);
  return scel;
}

}  // namespace

std::optional<ZarSessionCapabilities> ZarSessionCapabilitiesConstructFromScel(const ZarScelCapabilities& scel) {
  ZarSessionCapabilities capabilities{.bandwidth = scel.bandwidth.value_or(kUnlimitedBandwidth),
                                      .reservedValue = -1,
                                      .fromDescription = true,
                                      .iceRestartSupported = scel.iceRestartSupported.value_or(false)};
  if (!scel.connections.empty() && !readAll(scel.connections, capabilities.connections.emplace(), readConnection))
    return std::nullopt;
  // A description without sources says that there are none.
  if (!readAll(scel.sources, capabilities.sources.emplace(), ZarSourceDescriptionFromProtocol)) return std::nullopt;
  if (scel.extensions) {
    auto& commands = capabilities.extensions.emplace();
    for (const auto& item : scel.extensions->items)
      if (const auto* body = std::get_if<ZarScelBody>(&item)) commands.push_back(body->command);
  }
  return capabilities;
}

ZarScelCapabilities ZarScelCapabilitiesConstructFromGeneric(const ZarSessionCapabilities& capabilities) {
  ZarScelCapabilities scel{.bandwidth = capabilities.bandwidth,
                           .iceRestartSupported = ifSet(capabilities.iceRestartSupported)};
  if (capabilities.connections) scel.connections = convertAll(*capabilities.connections, writeConnection);
  if (capabilities.sources) scel.sources = convertAll(*capabilities.sources, ZarSourceDescriptionToProtocol);
  if (capabilities.extensions && !capabilities.extensions->empty()) {
    auto& items = scel.extensions.emplace().items;
    for (const auto& command : *capabilities.extensions) items.push_back(ZarScelBody{.id = "info", .command = command});
  }
  return scel;
}
