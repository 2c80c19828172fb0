#include "src/videosubscriber/watching/sharingregistry.h"

#include <algorithm>
#include <utility>

namespace ovra5::core::conference {
namespace {

using Type = SharingEvent::Type;

bool isExternal(const DovanPublishSharingState_tag& share) { return share.type == SharingType::ExApplication; }

}  // namespace

SharingRegistry::Videos::iterator SharingRegistry::findSharingVideo(const std::string& participantId) {
  return std::find_if(sharingVideos_.begin(), sharingVideos_.end(),
                      [&](const SharingVideo& each) { return each.participantId == participantId; });
}
SharingRegistry::States::iterator SharingRegistry::findSharingState(const std::string& participantId) {
  return std::find_if(sharingStates_.begin(), sharingStates_.end(),
                      [&](const SharingState& each) { return each.share.participantId == participantId; });
}

/// Videos of the meeting's first list keep the order of that list; any other one is the newest.
SharingRegistry::Videos::iterator SharingRegistry::placeFor(const std::string& participantId) {
  auto state = findSharingState(participantId);
  if (state == sharingStates_.end() || !state->isFromFirstPublishList) return sharingVideos_.begin();
  while (++state != sharingStates_.end()) {
    if (const auto next = findSharingVideo(state->share.participantId); next != sharingVideos_.end()) return next;
  }
  return sharingVideos_.end();
}

SharingRegistry::Events SharingRegistry::addSharingVideo(const SharingVideo& video) {
  if (const auto old = findSharingVideo(video.participantId); old != sharingVideos_.end()) {
    if (old == sharingVideos_.begin()) return {};
    sharingVideos_.erase(old);
  }
  sharingVideos_.insert(placeFor(video.participantId), video);

  if (const auto state = findSharingState(video.participantId); state == sharingStates_.end()) {
    confirmed_.try_emplace(video.participantId, false);
  } else {
    confirmed_[video.participantId] = !isExternal(state->share);
  }
  return {{Type::Recheck}, {Type::Changed}};
}

SharingRegistry::Events SharingRegistry::removeSharingVideo(const std::string& participantId) {
  const auto video = findSharingVideo(participantId);
  if (video == sharingVideos_.end()) return {};
  const bool isShown = video == sharingVideos_.begin();
  confirmed_.erase(participantId);
  sharingVideos_.erase(video);
  Events events;
  if (const auto state = findSharingState(participantId); state != sharingStates_.end()) {
    state->isSharingVideoRemoved = true;
    state->isFromFirstPublishList = false;
    if (state->hasSharerLeft) events = onSharingStopped(participantId);
  }
  events.push_back({Type::Recheck});
  if (isShown) events.push_back({Type::Changed});
  return events;
}

SharingRegistry::Events SharingRegistry::removeLocalSharingVideo() {
  const auto own = std::find_if(sharingVideos_.begin(), sharingVideos_.end(), std::mem_fn(&SharingVideo::isLocal));
  return own == sharingVideos_.end() ? Events() : removeSharingVideo(std::string(own->participantId));
}

SharingEvent SharingRegistry::ownShareEvent() const {
  SharingEvent event{Type::OwnShare};
  event.share.isSelf = !sharingStates_.empty() && sharingStates_.front().share.isSelf;
  return event;
}

SharingRegistry::Events SharingRegistry::onSharingStarted(const Share& share) {
  if (const auto old = findSharingState(share.participantId); old != sharingStates_.end()) sharingStates_.erase(old);
  sharingStates_.push_front({share});
  confirmed_[share.participantId] = !isExternal(share) && findSharingVideo(share.participantId) != sharingVideos_.end();
  return {ownShareEvent(), {Type::Started, share}, {Type::Changed}};
}

SharingRegistry::Events SharingRegistry::onSharingStopped(const std::string& participantId) {
  const auto state = findSharingState(participantId);
  if (state == sharingStates_.end()) return {};
  const Share stopped = std::move(state->share);
  sharingStates_.erase(state);
  if (const auto found = confirmed_.find(participantId); found != confirmed_.end()) found->second = false;
  return {ownShareEvent(), {Type::Stopped, stopped}, {Type::Changed}};
}

SharingRegistry::Events SharingRegistry::onSharerLeft(const std::string& participantId) {
  if (findSharingVideo(participantId) == sharingVideos_.end()) return onSharingStopped(participantId);
  if (const auto state = findSharingState(participantId); state != sharingStates_.end()) state->hasSharerLeft = true;
  return {};
}

void SharingRegistry::onSharerBack(const std::string& participantId) {
  if (const auto state = findSharingState(participantId); state != sharingStates_.end()) state->hasSharerLeft = false;
}

SharingRegistry::Events SharingRegistry::applyCurrentPublishList(const std::vector<Share>& shares) {
  const bool isFirst = !std::exchange(hasPublishList_, true);
  States states;
  std::map<std::string, bool> confirmed;
  Events started;
  for (const Share& share : shares) {
    const auto old = findSharingState(share.participantId);
    const bool isKnown = old != sharingStates_.end();
    const bool hasVideo = findSharingVideo(share.participantId) != sharingVideos_.end();
    // The service hasn't noticed yet that the own share has ended.
    if (share.isSelf && !isKnown && !hasVideo) continue;
    SharingState state{.share = share, .isFromFirstPublishList = isFirst};
    state.share.isFromStartSharing = isKnown && old->share.isFromStartSharing;
    if (!isKnown || old->isSharingVideoRemoved) started.push_back({Type::Started, state.share});
    states.push_back(std::move(state));
    confirmed[share.participantId] = !isExternal(share) && hasVideo;
  }

  Events events;
  for (const SharingState& old : sharingStates_) {
    const bool isListed = confirmed.contains(old.share.participantId);
    if (old.isSharingVideoRemoved || !isListed) events.push_back({Type::Stopped, old.share});
  }
  sharingStates_ = std::move(states);
  confirmed_ = std::move(confirmed);
  if (isFirst) reorderSharingVideosByFirstPublishList();

  events.push_back(ownShareEvent());
  events.insert(events.end(), started.begin(), started.end());
  events.push_back({Type::Changed});
  return events;
}

void SharingRegistry::reorderSharingVideosByFirstPublishList() {
  Videos listed;
  for (const SharingState& state : sharingStates_) {
    if (const auto video = findSharingVideo(state.share.participantId); video != sharingVideos_.end()) {
      listed.splice(listed.end(), sharingVideos_, video);
    }
  }
  sharingVideos_.splice(sharingVideos_.end(), listed);
}

void SharingRegistry::forgetAnnouncements() {
  sharingStates_.clear();
  confirmed_.clear();
  hasPublishList_ = false;
}

bool SharingRegistry::isConfirmed(const std::string& participantId) const {
  const auto found = confirmed_.find(participantId);
  return found != confirmed_.end() && found->second;
}

SharingRegistry::Pattern SharingRegistry::pattern() const {
  if (sharingVideos_.empty() && sharingStates_.empty()) return Pattern::NeitherExists;
  if (sharingVideos_.empty() || sharingStates_.empty()) return Pattern::OnlyOneExists;
  const bool isSame = sharingVideos_.front().participantId == sharingStates_.front().share.participantId;
  return isSame ? Pattern::SameSharer : Pattern::DifferentSharers;
}

SharingRegistry::Events SharingRegistry::reannounce() {
  Events events;
  for (SharingState& state : sharingStates_) {
    if (!state.share.isFromStartSharing && std::exchange(state.isSharingVideoRemoved, false)) {
      events.push_back({Type::Started, state.share});
    }
  }
  return events;
}

std::vector<SharingRegistry::Share> SharingRegistry::buildPublishList(
    const std::function<std::optional<std::string>(const std::string&)>& nameOf) const {
  std::vector<Share> shares;
  for (const SharingVideo& video : sharingVideos_) {
    const auto state = std::find_if(sharingStates_.begin(), sharingStates_.end(), [&](const SharingState& each) {
      return each.share.participantId == video.participantId;
    });
    if (state != sharingStates_.end()) {
      shares.push_back(state->share);
    } else if (auto name = nameOf(video.participantId)) {
      shares.push_back({std::move(*name), video.participantId});
    }
  }
  return shares;
}

}  // namespace ovra5::core::conference
