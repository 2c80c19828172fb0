#include "zar/mediapayload/connection/offer.h"

#include <algorithm>
#include <string>

#include "zar/codecs/plugins.h"
#include "zar/mediapayload/connection/localconnection.h"
#include "zar/mediapayload/connection/payloadtypes.h"

namespace {

constexpr std::string_view kNamespace = "http://ktlite.local/ns/rtp/";
constexpr std::uint32_t kLargestExtensionId = 14;
constexpr std::uint32_t kVideoClockRate = 90000;

struct Extension {
  std::string_view name;
  std::uint8_t ZarRtpExtensionIds::*slot;
  std::uint32_t offeredId;  // 0: only understood

  std::string uri() const { return std::string(kNamespace).append(name); }
};

constexpr Extension kExtensions[]{
    {"tfrc", &ZarRtpExtensionIds::timing, 6},
    {"sequence", &ZarRtpExtensionIds::sessionSequence, 7},
    {"energy", &ZarRtpExtensionIds::energy, 8},
    {"source", &ZarRtpExtensionIds::selectedSource, 0},
    {"generation", &ZarRtpExtensionIds::selectedGeneration, 0},
};

template <class Predicate>
std::optional<std::uint8_t> findNumber(const ZarMediaConnectionDescription& description, Predicate fits) {
  for (const auto& entry : description.streams)
    if (fits(*entry.codec)) return ZarMediaConnectionDescriptionFindNumber(description, *entry.codec);
  return std::nullopt;
}

}  // namespace

ZarLocalConnection ZarLocalConnectionConstruct(std::uint32_t id, ZarMediaType type,
                                               std::vector<std::shared_ptr<const ZarCodec>> codecs,
                                               std::vector<ZarLocalAddress> addresses, bool secure) {
  ZarMediaConnectionDescription description{
      .id = id, .mediaType = type, .videoConnection = type == ZarMediaType::Video};
  for (const std::uint32_t component : {kZarRtpComponent, kZarRtcpComponent})
    description.components.push_back(secure ? ZarComponentConstructProtected(component) : ZarComponent{component});
  if (type != ZarMediaType::Audio)
    codecs.push_back(std::make_shared<const ZarCodec>(ZarCodec{ZarMediaKind::Video, "ulpfec", kVideoClockRate}));
  ZarMediaConnectionDescriptionSetCodecs(description, ZarCodecsWithoutRepeats(codecs));
  return {std::move(description), std::move(addresses)};
}

void ZarMediaConnectionDescriptionAddExtensionHeaders(ZarMediaConnectionDescription& description) {
  if (!description.headerExtensionsWanted) return;
  auto& offered = description.headerExtensions.emplace();
  for (const auto& extension : kExtensions)
    if (extension.offeredId)
      offered.push_back(
          {extension.uri(), extension.offeredId, ZarRtpExtensionHeaderDescription::Direction::SendReceive});
}

void ZarMediaConnectionDescriptionAddRtcpFeedback(ZarMediaConnectionDescription& description) {
  if (description.profile != ZarRtpProfile::Avpf) return;
  std::vector<ZarRtcpFeedbackDescription> feedback;
  for (const char* name : {"abafb", "albr"}) feedback.push_back({name, {{"app", std::string(kNamespace)}}});
  description.feedback = feedback;

  feedback.insert(feedback.end(), {{"nack"}, {"ccm fir"}});
  for (auto& entry : description.streams) {
    if (!ZarCodecTakesFeedback(*entry.codec)) continue;
    ZarCodec codec = *entry.codec;
    codec.feedback = feedback;
    entry.codec = std::make_shared<const ZarCodec>(std::move(codec));
  }
}

void ZarMediaConnectionDescriptionAddRtx(ZarMediaConnectionDescription& description,
                                         const std::function<bool(const ZarCodec&)>& retransmits) {
  auto codecs = ZarMediaConnectionDescriptionGetCodecs(description);
  std::erase_if(codecs, [](const auto& codec) { return ZarCodecIsNamed(*codec, "rtx"); });
  for (const auto& codec : std::vector(codecs))
    if (!ZarCodecIsRepair(*codec) && retransmits(*codec)) codecs.push_back(ZarCodecConstructRtx(codec));
  ZarMediaConnectionDescriptionSetCodecs(description, ZarCodecsWithoutRepeats(codecs));
}

bool ZarMediaConnectionDescriptionGetExtensionIds(const ZarMediaConnectionDescription& description,
                                                  ZarRtpExtensionIds& ids) {
  ids = {};
  if (!description.headerExtensions) return true;
  bool allUsable = true;
  for (const auto& listed : *description.headerExtensions) {
    const auto known = std::ranges::find(kExtensions, listed.uri, &Extension::uri);
    if (known == std::end(kExtensions)) continue;
    if (listed.id >= 1 && listed.id <= kLargestExtensionId)
      ids.*known->slot = listed.id;
    else
      allUsable = false;
  }
  return allUsable;
}

ZarAbaFeedbackForm ZarMediaConnectionDescriptionGetAbaFeedbackForm(const ZarMediaConnectionDescription& description) {
  if (description.noFeedback) return ZarAbaFeedbackForm::OldAbafb;
  for (const auto& feedback : description.feedback.value_or(std::vector<ZarRtcpFeedbackDescription>{})) {
    if (feedback.name == "abafb") break;
    if (feedback.name == "albr") return ZarAbaFeedbackForm::Albr;
  }
  return ZarAbaFeedbackForm::Abafb;
}

std::optional<std::uint8_t> ZarMediaConnectionDescriptionFindRtxNumber(const ZarMediaConnectionDescription& description,
                                                                       const ZarCodec& carried) {
  return findNumber(description, [&](const ZarCodec& codec) {
    return ZarCodecIsNamed(codec, "rtx") && !codec.bound.empty() && *codec.bound.front() == carried;
  });
}

std::optional<std::uint8_t> ZarMediaConnectionDescriptionFindFecNumber(
    const ZarMediaConnectionDescription& description) {
  return findNumber(description, [](const ZarCodec& codec) { return ZarCodecIsNamed(codec, "ulpfec"); });
}
