// What a client's conference member asks to receive.
#include <array>
#include <utility>

#include "zar/cmcp/clientmember_impl.h"
#include "zar/records/media/conversion.h"

namespace {

std::optional<ZarProtocolShowParameters> parametersOf(const std::optional<ZarShowRequest>& show) {
  return show ? std::optional(ZarShowRequestToProtocol(*show)) : std::nullopt;
}

bool sendVideo(ZarCmcpClientMember& member, ZarCmcpDynamicVideo video) {
  return member.post(ZarCmcpConferenceShowSelected{.video = std::move(video)});
}

}  // namespace

bool ZarCmcpClientMemberShowSource(ZarCmcpClientMember& member, const std::string& sourceId,
                                   const std::optional<ZarShowRequest>& show) {
  return member.post(
      ZarCmcpConferenceShow{.sourceId = sourceId, .state = ZarCmcpStreamState::on, .params = parametersOf(show)});
}

bool ZarCmcpClientMemberShowSourceAutomatically(ZarCmcpClientMember& member, const std::string& sourceId) {
  return member.post(ZarCmcpConferenceShow{.sourceId = sourceId, .state = ZarCmcpStreamState::auto_});
}

bool ZarCmcpClientMemberHideSource(ZarCmcpClientMember& member, const std::string& sourceId) {
  return member.post(ZarCmcpConferenceShow{.sourceId = sourceId, .state = ZarCmcpStreamState::off});
}

bool ZarCmcpClientMemberSelectAudio(ZarCmcpClientMember& member, std::uint32_t count) {
  return member.post(ZarCmcpConferenceShowSelected{
      .audio =
          ZarCmcpDynamicAudio{.count = count, .policy = ZarCmcpDynamicAudioStreamSelectionPolicy::loudestSpeaker}});
}

bool ZarCmcpClientMemberSelectVideo(ZarCmcpClientMember& member, const std::vector<ZarCmcpGenerationRequest>& requests,
                                    bool switchOthersOff) {
  std::array<const ZarCmcpGenerationRequest*, kZarCmcpGenerations> slots{};
  for (const auto& request : requests)
    if (request.id < slots.size()) slots[request.id] = &request;
  ZarCmcpDynamicVideo video;
  for (std::uint32_t id = 0; id < slots.size(); ++id) {
    if (slots[id] && slots[id]->on)
      video.generation.push_back(
          {.id = id, .state = ZarCmcpGenerationState::on, .params = parametersOf(slots[id]->show)});
    else if (slots[id] || switchOthersOff)
      video.generation.push_back({.id = id, .state = ZarCmcpGenerationState::off});
  }
  return sendVideo(member, std::move(video));
}

bool ZarCmcpClientMemberSetSelfViewPolicy(ZarCmcpClientMember& member, ZarCmcpSelfViewPolicy policy) {
  return sendVideo(member, {.policy = policy});
}

bool ZarCmcpClientMemberSetDynamicViewPolicy(ZarCmcpClientMember& member, bool showEvenIfStaticallyViewed) {
  using enum ZarCmcpDynamicViewPolicy;
  return sendVideo(member, {.dynamicViewPolicy =
                                showEvenIfStaticallyViewed ? ShowEvenIfStaticallyViewed : ShowIfNotStaticallyViewed});
}

bool ZarCmcpClientMemberBlockParticipants(ZarCmcpClientMember& member, const std::vector<std::string>& block,
                                          const std::vector<std::string>& unblock) {
  ZarCmcpDynamicVideo video;
  for (const auto& id : block) video.block.push_back({.id = id, .on = true});
  for (const auto& id : unblock) video.block.push_back({.id = id, .on = false});
  return sendVideo(member, std::move(video));
}
