#include "zar/xmpp/jingle/translation.h"

#include <algorithm>
#include <string>

#include "base/bytes/anycase.h"
#include "base/zarnet/transportaddress.h"
#include "zar/records/media/conversion.h"
#include "zar/records/media/translating.h"
#include "zar/xmpp/jingle/keys.h"
#include "zar/xmpp/words.h"

using namespace translating;
using xmpp::decimal, xmpp::takeWord;
using Connection = ZarMediaConnectionDescription;
using Direction = ZarRtpExtensionHeaderDescription::Direction;
using Sources = std::vector<ZarSourceDescription>;

namespace {

constexpr char kCreator[] = "initiator";
constexpr std::uint8_t kRtp = 1, kRtcp = 2;  // a candidate's component
constexpr std::uint32_t kUnknownPayloadType = 255;
constexpr std::size_t kLongestBindings = 127;

constexpr Word<std::string_view, std::string_view> kProtocols[] = {{"udp", "UDP"}, {"tcp", "TCP"}};
constexpr Word<std::string_view, Direction> kSenders[] = {{"both", Direction::SendReceive},
                                                          {"none", Direction::Inactive},
                                                          {"responder", Direction::ReceiveOnly},
                                                          {"initiator", Direction::SendOnly}};

/// Appends the items that `convert` can use.
template <class From, class To, class Convert>
void appendUsable(const std::vector<From>& items, std::vector<To>& into, Convert convert) {
  for (const auto& item : items)
    if (auto value = convert(item)) into.push_back(std::move(*value));
}

/// SSRCs and the names of contents travel with a sign.
std::string writeSigned(std::uint32_t number) { return std::to_string(static_cast<std::int32_t>(number)); }
std::uint32_t readSigned(std::string_view text) {
  return static_cast<std::uint32_t>(decimal<std::int64_t>(text).value_or(0));
}

ZarJingleRtcpFeedback writeFeedback(const ZarRtcpFeedbackDescription& feedback) { return {.type = feedback.name}; }
ZarRtcpFeedbackDescription readFeedback(const ZarJingleRtcpFeedback& feedback) { return {.name = feedback.type}; }

ZarJingleHeaderExtension writeExtension(const ZarRtpExtensionHeaderDescription& header) {
  return {.id = header.id, .uri = header.uri, .senders = std::string(wireOf(kSenders, header.direction))};
}

ZarRtpExtensionHeaderDescription readExtension(const ZarJingleHeaderExtension& header) {
  const auto direction = valueOf(kSenders, header.senders.value_or(""));
  return {.uri = header.uri, .id = header.id, .direction = direction.value_or(Direction::Inactive)};
}

// ---- Sources ----

ZarJingleSource ZarJingleSourceConstructFromGeneric(const ZarSourceDescription& source) {
  ZarJingleSource element{.name = source.id,
                          .cname = source.name,
                          .content = ZarSourceTypeGetName(source.type),
                          .signal = ifSet(source.processing)};
  if (!source.processed) element.dyn = false;
  const auto stream = source.stream();
  element.ssrc.push_back({.id = writeSigned(stream.ssrc)});
  if (stream.secondarySsrc) element.ssrc.push_back({.id = writeSigned(*stream.secondarySsrc)});
  for (const auto& [name, value] : source.attributes) element.parameter.push_back({name, value});
  if (source.cameraControl) element.rc = ZarCameraControlToProtocol(*source.cameraControl);
  return element;
}

std::optional<ZarSourceDescription> ZarSourceDescriptionConstructFromJingle(const ZarJingleSource& element) {
  const auto type = ZarSourceTypeFromName(element.content);
  if (!type) return std::nullopt;
  ZarSourceDescription source{.id = element.name,
                              .name = element.cname,
                              .type = *type,
                              .processing = element.signal.value_or(""),
                              .processed = element.dyn.value_or(true)};
  auto& stream = source.streams.front();
  if (!element.ssrc.empty()) stream.ssrc = readSigned(element.ssrc[0].id);
  if (element.ssrc.size() > 1) stream.secondarySsrc = readSigned(element.ssrc[1].id);
  for (const auto& [name, value] : element.parameter) source.attributes.push_back({name, value});
  if (element.rc) source.cameraControl = ZarCameraControlFromProtocol(*element.rc);
  return source;
}

// ---- Payload formats ----

ZarJingleRtpPayloadElementType ZarJingleRtpPayloadElementTypeConstructFromGeneric(
    const ZarStreamEntry& entry, const std::vector<ZarStreamEntry>& streams) {
  const ZarCodec& codec = *entry.codec;
  ZarJingleRtpPayloadElementType element{.id = static_cast<std::uint8_t>(entry.payloadType),
                                         .name = codec.name,
                                         .clockrate = ifSet(codec.clockRate),
                                         .rtcpFb = convertAll(codec.feedback, writeFeedback)};
  if (codec.channels > 1) element.channels = static_cast<std::uint8_t>(codec.channels);
  for (const auto& [name, value] : codec.parameters) element.parameter.push_back({name, value});
  if (codec.bound.empty()) return element;

  const auto numberOf = [&](const auto& bound) {
    return std::to_string(payloadTypeOf(*bound, streams).value_or(kUnknownPayloadType));
  };
  if (ZarCodecIsNamed(codec, "rtx")) element.parameter.push_back({"apt", numberOf(codec.bound.front())});
  if (ZarCodecIsNamed(codec, "red")) {
    std::string bindings;
    for (const auto& bound : codec.bound) bindings.append(bindings.empty() ? "" : "/").append(numberOf(bound));
    element.parameter.push_back({"bindings", bindings});
  }
  return element;
}

void ZarCodecDescriptionApplyJingleParameters(UnboundFormat& format, const ZarJingleRtpPayloadElementType& element) {
  const auto bind = [&](std::string_view text) {
    if (const auto payloadType = decimal(text)) format.bindings.push_back(*payloadType);
  };
  for (const auto& [name, value] : element.parameter) {
    if (name == "apt") {
      bind(value);
    } else if (name == "bindings") {
      if (value.size() > kLongestBindings) return;
      for (std::string_view rest = value; !rest.empty();) bind(takeWord(rest, '/'));
    } else {
      format.codec.parameters.emplace_back(name, value);
    }
  }
}

std::optional<UnboundFormat> ZarCodecDescriptionConstructFromJingle(ZarMediaKind kind,
                                                                    const ZarJingleRtpPayloadElementType& element) {
  if (!element.name) return std::nullopt;
  UnboundFormat format{element.id,
                       {.kind = kind,
                        .name = *element.name,
                        .clockRate = element.clockrate.value_or(0),
                        .channels = element.channels.value_or(1),
                        .feedback = convertAll(element.rtcpFb, readFeedback)}};
  ZarCodecDescriptionApplyJingleParameters(format, element);
  return format;
}

std::vector<ZarStreamEntry> ZarCodecTableConstructFromJingle(ZarMediaKind kind,
                                                             const ZarJingleRtpDescription& description) {
  std::vector<UnboundFormat> formats;
  appendUsable(description.payloadType, formats,
               [kind](const auto& element) { return ZarCodecDescriptionConstructFromJingle(kind, element); });
  return bindFormats(std::move(formats));
}

// ---- Candidates and components ----

std::optional<ZarJingleCandidate> ZarJingleCandidateConstructFromGeneric(std::uint32_t component,
                                                                         const ZarCandidate& address) {
  if (ZarTransportAddressFormat({nullptr, address.host, address.port, nullptr}).size() > kLongestAddress)
    return std::nullopt;
  ZarJingleCandidate candidate{.component = component == kZarRtpComponent ? kRtp : kRtcp,
                               .foundation = address.foundation,
                               .id = "1",
                               .ip = address.host,
                               .port = address.port,
                               .priority = address.priority,
                               .protocol = address.transport,
                               .type = std::string(wireOf(kCandidateTypes, address.type))};
  if (address.related) {
    candidate.relAddr = address.related->host;
    candidate.relPort = address.related->port;
  }
  return candidate;
}

std::optional<ZarCandidate> ZarTransportAddressConstructFromJingle(const ZarJingleCandidate& candidate) {
  const auto transport = valueOf(kProtocols, ZarLowerCase(candidate.protocol));
  const auto type = valueOf(kCandidateTypes, candidate.type);
  if (!transport || !type || !isIpAddress(candidate.ip) || (candidate.relAddr && !isIpAddress(*candidate.relAddr)))
    return std::nullopt;
  ZarCandidate address{.transport = std::string(*transport),
                       .host = candidate.ip,
                       .port = candidate.port,
                       .foundation = candidate.foundation,
                       .priority = static_cast<std::uint32_t>(candidate.priority),
                       .type = *type};
  if (candidate.relAddr) address.related = {*candidate.relAddr, candidate.relPort.value_or(0)};
  return address;
}

/// A component exists when the transport names it, even if none of its candidates can be used.
void ZarComponentsAddJingleCandidates(Connection& connection, ZarComponent component,
                                      const ZarJingleTransport& transport) {
  const bool isRtp = component.id == kZarRtpComponent;
  bool isNamed = false;
  for (const auto& candidate : transport.candidate) {
    const bool belongs =
        candidate.component == kRtp ? isRtp || connection.rtcpMux : candidate.component == kRtcp && !isRtp;
    if (!belongs) continue;
    isNamed = true;
    if (auto address = ZarTransportAddressConstructFromJingle(candidate)) component.addresses.push_back(*address);
  }
  if (isNamed) connection.components.push_back(std::move(component));
}

ZarJingleTransport writeTransport(const Connection& connection) {
  ZarJingleTransport transport{
      .ufrag = connection.iceUfrag, .pwd = connection.icePassword, .usertcpmux = connection.rtcpMux};
  for (const auto& component : connection.components) {
    appendUsable(component.addresses, transport.candidate,
                 [&](const auto& address) { return ZarJingleCandidateConstructFromGeneric(component.id, address); });
  }
  return transport;
}

void readComponentsAndKeys(Connection& connection, const std::optional<ZarJingleRtpEncryption>& encryption,
                           const ZarJingleTransport& transport) {
  ZarComponent rtp{.id = kZarRtpComponent}, rtcp{.id = kZarRtcpComponent};
  if (encryption) {
    ZarComponent unused;
    appendUsable(encryption->crypto, connection.masterKeys, [&](const auto& crypto) {
      const bool isFirst = connection.masterKeys.empty();  // the only one that the connection uses
      return ZarMasterKeyConstructFromJingle(crypto, isFirst ? rtp : unused, isFirst ? rtcp : unused);
    });
  }
  // Without a usable key, only a protected component shows that this isn't plain RTP. So the connection gets one even
  // before any candidate has come.
  const bool lacksKey = encryption && connection.masterKeys.empty();
  if (lacksKey) {
    rtp = ZarComponentConstructProtected(rtp.id);
    rtcp = ZarComponentConstructProtected(rtcp.id);
  }
  ZarComponentsAddJingleCandidates(connection, rtp, transport);
  if (lacksKey && connection.components.empty()) connection.components.push_back(std::move(rtp));
  ZarComponentsAddJingleCandidates(connection, std::move(rtcp), transport);
}

const Connection* firstOf(const ZarSessionCapabilities& capabilities, ZarMediaType type) {
  if (!capabilities.connections) return nullptr;
  const auto found = std::ranges::find(*capabilities.connections, type, &Connection::mediaType);
  return found == capabilities.connections->end() ? nullptr : &*found;
}

}  // namespace

ZarJingleContent ZarJingleContentConstructFromSources(ZarMediaType type, const Sources& sources) {
  return {.creator = kCreator,
          .name = ZarMediaTypeGetName(type),
          .description = ZarJingleRtpDescription{.media = ZarMediaTypeGetName(type),
                                                 .source = convertAll(sources, ZarJingleSourceConstructFromGeneric)},
          .transport = ZarJingleTransport{}};
}

std::optional<ZarJingleContent> ZarJingleContentConstructFromGeneric(const Connection& connection,
                                                                     const Sources& sources) {
  const ZarComponent* const rtp = ZarMediaConnectionDescriptionGetComponent(connection, kZarRtpComponent);
  const bool hasKeys = !connection.masterKeys.empty();
  if (hasKeys && !rtp) return std::nullopt;

  auto content = ZarJingleContentConstructFromSources(connection.mediaType, sources);
  content.name = writeSigned(connection.id);
  content.transport = writeTransport(connection);
  auto& description = *content.description;
  if (hasKeys || (rtp && rtp->encryption)) {
    appendUsable(connection.masterKeys, description.encryption.emplace().crypto,
                 [rtp](const auto& key) { return ZarJingleRtpCryptoElementTypeConstructFromGeneric(key, *rtp); });
  }
  for (const auto& entry : connection.streams)
    description.payloadType.push_back(ZarJingleRtpPayloadElementTypeConstructFromGeneric(entry, connection.streams));
  if (connection.feedback) description.rtcpFb = convertAll(*connection.feedback, writeFeedback);
  if (connection.headerExtensions) description.rtpHdrext = convertAll(*connection.headerExtensions, writeExtension);
  return content;
}

std::optional<std::vector<ZarJingleContent>> ZarJingleContentVectorConstructFromGeneric(
    const ZarSessionCapabilities& capabilities) {
  struct Medium {
    ZarMediaType type;
    const Connection* connection;
    Sources sources{};
  };
  Medium video{ZarMediaType::Video, firstOf(capabilities, ZarMediaType::Video)};
  Medium audio{ZarMediaType::Audio, firstOf(capabilities, ZarMediaType::Audio)};
  const bool hasConnection = video.connection || audio.connection;
  if (!hasConnection && !capabilities.sources) return std::nullopt;

  const bool hasOnlyOne = hasConnection && !(video.connection && audio.connection);
  for (const auto& source : capabilities.sources.value_or(Sources())) {
    const bool goesWithAudio =
        hasOnlyOne ? audio.connection != nullptr : ZarSourceTypeGetMediaKind(source.type) == ZarMediaKind::Audio;
    (goesWithAudio ? audio : video).sources.push_back(source);
  }

  std::vector<ZarJingleContent> contents;
  for (const Medium* medium : {&video, &audio}) {
    if (medium->connection) {
      if (auto content = ZarJingleContentConstructFromGeneric(*medium->connection, medium->sources))
        contents.push_back(std::move(*content));
    } else if (!medium->sources.empty()) {
      contents.push_back(ZarJingleContentConstructFromSources(medium->type, medium->sources));
    }
  }
  return contents;
}

std::optional<Connection> ZarMediaConnectionDescriptionConstructFromJingle(const ZarJingleContent& content) {
  if (!content.description) return std::nullopt;
  const auto& description = *content.description;
  const auto transport = content.transport.value_or(ZarJingleTransport{});
  const auto kind = ZarMediaKindFromName(description.media);
  if (!kind || (description.payloadType.empty() && !transport.ufrag && !transport.pwd)) return std::nullopt;

  Connection connection;
  connection.id = readSigned(content.name);
  connection.mediaType = kind == ZarMediaKind::Audio ? ZarMediaType::Audio : ZarMediaType::Video;
  connection.profile = ZarRtpProfile::Avpf;
  connection.iceUfrag = transport.ufrag;
  connection.icePassword = transport.pwd;
  connection.rtcpMux = transport.usertcpmux.value_or(false);
  readComponentsAndKeys(connection, description.encryption, transport);
  connection.streams = ZarCodecTableConstructFromJingle(*kind, description);
  if (!description.rtcpFb.empty()) connection.feedback = convertAll(description.rtcpFb, readFeedback);
  if (!description.rtpHdrext.empty()) connection.headerExtensions = convertAll(description.rtpHdrext, readExtension);
  return connection;
}

ZarSessionCapabilities ZarSessionCapabilitiesConstructFromJingle(const std::vector<ZarJingleContent>& contents) {
  ZarSessionCapabilities capabilities{.bandwidth = kUnlimitedBandwidth, .reservedValue = -1, .fromDescription = true};
  std::vector<Connection> connections;
  appendUsable(contents, connections, ZarMediaConnectionDescriptionConstructFromJingle);
  if (!connections.empty()) capabilities.connections = std::move(connections);
  for (const auto& content : contents) {
    if (!content.description || content.description->source.empty()) continue;
    if (!capabilities.sources) capabilities.sources.emplace();
    appendUsable(content.description->source, *capabilities.sources, ZarSourceDescriptionConstructFromJingle);
  }
  return capabilities;
}
