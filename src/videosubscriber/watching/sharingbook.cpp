#include "src/videosubscriber/watching/sharingbook.h"

#include <algorithm>
#include <utility>

namespace ovra5::core::conference {
namespace {

using What = SharingNews::What;

bool isExternal(const DovanPublishSharingState_tag& share) { return share.type == SharingType::ExApplication; }

}  // namespace

SharingBook::Videos::iterator SharingBook::findSharingVideo(const std::string& participantId) {
  return std::find_if(sharingVideos_.begin(), sharingVideos_.end(),
                      [&](const SharingVideo& each) { return each.participantId == participantId; });
}
SharingBook::States::iterator SharingBook::findSharingState(const std::string& participantId) {
  return std::find_if(sharingStates_.begin(), sharingStates_.end(),
                      [&](const SharingState& each) { return each.share.participantId == participantId; });
}

/// Videos of the meeting's first list keep the order of that list; any other one is the newest.
SharingBook::Videos::iterator SharingBook::placeFor(const std::string& participantId) {
  auto state = findSharingState(participantId);
  if (state == sharingStates_.end() || !state->isFromFirstPublishList) return sharingVideos_.begin();
  while (++state != sharingStates_.end()) {
    if (const auto next = findSharingVideo(state->share.participantId); next != sharingVideos_.end()) return next;
  }
  return sharingVideos_.end();
}

SharingBook::News SharingBook::addSharingVideo(const SharingVideo& video) {
  if (const auto old = findSharingVideo(video.participantId); old != sharingVideos_.end()) {
    if (old == sharingVideos_.begin()) return {};
    sharingVideos_.erase(old);
  }
  sharingVideos_.insert(placeFor(video.participantId), video);

  if (const auto state = findSharingState(video.participantId); state == sharingStates_.end()) {
    publishedParticipants_.try_emplace(video.participantId, false);
  } else {
    publishedParticipants_[video.participantId] = !isExternal(state->share);
  }
  return {{What::Recheck}, {What::Changed}};
}

SharingBook::News SharingBook::removeSharingVideo(const std::string& participantId) {
  const auto video = findSharingVideo(participantId);
  if (video == sharingVideos_.end()) return {};
  const bool isShown = video == sharingVideos_.begin();
  publishedParticipants_.erase(participantId);
  sharingVideos_.erase(video);
  if (const auto state = findSharingState(participantId); state != sharingStates_.end()) {
    state->isSharingVideoRemoved = true;
    state->isFromFirstPublishList = false;
  }
  return isShown ? News{{What::Recheck}, {What::Changed}} : News{{What::Recheck}};
}

SharingBook::News SharingBook::removeLocalSharingVideo() {
  const auto own = std::find_if(sharingVideos_.begin(), sharingVideos_.end(), std::mem_fn(&SharingVideo::isLocal));
  return own == sharingVideos_.end() ? News() : removeSharingVideo(std::string(own->participantId));
}

SharingNews SharingBook::ownShare() const {
  SharingNews news{What::OwnShare};
  news.share.isSelf = !sharingStates_.empty() && sharingStates_.front().share.isSelf;
  return news;
}

SharingBook::News SharingBook::onSharingStarted(const Share& share) {
  if (const auto old = findSharingState(share.participantId); old != sharingStates_.end()) sharingStates_.erase(old);
  sharingStates_.push_front({share});
  publishedParticipants_[share.participantId] =
      !isExternal(share) && findSharingVideo(share.participantId) != sharingVideos_.end();
  return {ownShare(), {What::Started, share}, {What::Changed}};
}

SharingBook::News SharingBook::onSharingStopped(const std::string& participantId) {
  const auto state = findSharingState(participantId);
  if (state == sharingStates_.end()) return {};
  const Share stopped = std::move(state->share);
  sharingStates_.erase(state);
  if (const auto showable = publishedParticipants_.find(participantId); showable != publishedParticipants_.end())
    showable->second = false;
  return {ownShare(), {What::Stopped, stopped}, {What::Changed}};
}

SharingBook::News SharingBook::applyCurrentPublishList(const std::vector<Share>& shares) {
  const bool isFirst = !std::exchange(hasPublishList_, true);
  States states;
  std::map<std::string, bool> isShowable;
  News started;
  for (const Share& share : shares) {
    const auto old = findSharingState(share.participantId);
    const bool isKnown = old != sharingStates_.end();
    const bool hasVideo = findSharingVideo(share.participantId) != sharingVideos_.end();
    // The service hasn't noticed yet that the own share has ended.
    if (share.isSelf && !isKnown && !hasVideo) continue;
    SharingState state{.share = share, .isFromFirstPublishList = isFirst};
    state.share.isFromStartSharing = isKnown && old->share.isFromStartSharing;
    if (!isKnown || old->isSharingVideoRemoved) started.push_back({What::Started, state.share});
    states.push_back(std::move(state));
    isShowable[share.participantId] = !isExternal(share) && hasVideo;
  }

  News news;
  for (const SharingState& old : sharingStates_) {
    if (old.isSharingVideoRemoved) news.push_back({What::Stopped, old.share});
  }
  sharingStates_ = std::move(states);
  publishedParticipants_ = std::move(isShowable);
  if (isFirst) reorderSharingVideosByFirstPublishList();

  news.push_back(ownShare());
  news.insert(news.end(), started.begin(), started.end());
  news.push_back({What::Changed});
  return news;
}

void SharingBook::reorderSharingVideosByFirstPublishList() {
  Videos listed;
  for (const SharingState& state : sharingStates_) {
    if (const auto video = findSharingVideo(state.share.participantId); video != sharingVideos_.end()) {
      listed.splice(listed.end(), sharingVideos_, video);
    }
  }
  sharingVideos_.splice(sharingVideos_.end(), listed);
}

void SharingBook::forgetAnnouncements() {
  sharingStates_.clear();
  publishedParticipants_.clear();
  hasPublishList_ = false;
}

bool SharingBook::isConfirmed(const std::string& participantId) const {
  const auto found = publishedParticipants_.find(participantId);
  return found != publishedParticipants_.end() && found->second;
}

SharingBook::Pattern SharingBook::pattern() const {
  if (sharingVideos_.empty() && sharingStates_.empty()) return Pattern::NeitherExists;
  if (sharingVideos_.empty() || sharingStates_.empty()) return Pattern::OnlyOneExists;
  const bool isSame = sharingVideos_.front().participantId == sharingStates_.front().share.participantId;
  return isSame ? Pattern::SameSharer : Pattern::DifferentSharers;
}

SharingBook::News SharingBook::reannounce() {
  News news;
  for (SharingState& state : sharingStates_) {
    if (!state.share.isFromStartSharing && std::exchange(state.isSharingVideoRemoved, false)) {
      news.push_back({What::Started, state.share});
    }
  }
  return news;
}

std::vector<SharingBook::Share> SharingBook::buildPublishList(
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
