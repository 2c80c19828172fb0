#include "src/videosubscriber/watching/sharingbook.h"

#include <algorithm>
#include <utility>

namespace ovra5::core::conference {
namespace {

using What = SharingNews::What;

bool isExternal(const DovanPublishSharingState_tag& share) { return share.type == SharingType::ExApplication; }

}  // namespace

SharingBook::Videos::iterator SharingBook::findSharingVideo(const std::string& participantId) {
  return std::find_if(m_sharingVideos.begin(), m_sharingVideos.end(),
                      [&](const SharingVideo& each) { return each.participantId == participantId; });
}
SharingBook::States::iterator SharingBook::findSharingState(const std::string& participantId) {
  return std::find_if(m_sharingStates.begin(), m_sharingStates.end(),
                      [&](const SharingState& each) { return each.share.participantId == participantId; });
}

/// Videos of the meeting's first list keep the order of that list; any other one is the newest.
SharingBook::Videos::iterator SharingBook::placeFor(const std::string& participantId) {
  auto state = findSharingState(participantId);
  if (state == m_sharingStates.end() || !state->isFromFirstPublishList) return m_sharingVideos.begin();
  while (++state != m_sharingStates.end()) {
    if (const auto next = findSharingVideo(state->share.participantId); next != m_sharingVideos.end()) return next;
  }
  return m_sharingVideos.end();
}

SharingBook::News SharingBook::addSharingVideo(const SharingVideo& video) {
  if (const auto old = findSharingVideo(video.participantId); old != m_sharingVideos.end()) {
    if (old == m_sharingVideos.begin()) return {};
    m_sharingVideos.erase(old);
  }
  m_sharingVideos.insert(placeFor(video.participantId), video);

  if (const auto state = findSharingState(video.participantId); state == m_sharingStates.end()) {
    m_publishedParticipants.try_emplace(video.participantId, false);
  } else {
    m_publishedParticipants[video.participantId] = !isExternal(state->share);
  }
  return {{What::Recheck}, {What::Changed}};
}

SharingBook::News SharingBook::removeSharingVideo(const std::string& participantId) {
  const auto video = findSharingVideo(participantId);
  if (video == m_sharingVideos.end()) return {};
  const bool isShown = video == m_sharingVideos.begin();
  m_publishedParticipants.erase(participantId);
  m_sharingVideos.erase(video);
  if (const auto state = findSharingState(participantId); state != m_sharingStates.end()) {
    state->isSharingVideoRemoved = true;
    state->isFromFirstPublishList = false;
  }
  return isShown ? News{{What::Recheck}, {What::Changed}} : News{{What::Recheck}};
}

SharingBook::News SharingBook::removeLocalSharingVideo() {
  const auto own = std::find_if(m_sharingVideos.begin(), m_sharingVideos.end(), std::mem_fn(&SharingVideo::isLocal));
  return own == m_sharingVideos.end() ? News() : removeSharingVideo(std::string(own->participantId));
}

SharingNews SharingBook::ownShare() const {
  SharingNews news{What::OwnShare};
  news.share.isSelf = !m_sharingStates.empty() && m_sharingStates.front().share.isSelf;
  return news;
}

SharingBook::News SharingBook::onSharingStarted(const Share& share) {
  if (const auto old = findSharingState(share.participantId); old != m_sharingStates.end()) m_sharingStates.erase(old);
  m_sharingStates.push_front({share});
  m_publishedParticipants[share.participantId] =
      !isExternal(share) && findSharingVideo(share.participantId) != m_sharingVideos.end();
  return {ownShare(), {What::Started, share}, {What::Changed}};
}

SharingBook::News SharingBook::onSharingStopped(const std::string& participantId) {
  const auto state = findSharingState(participantId);
  if (state == m_sharingStates.end()) return {};
  const Share stopped = std::move(state->share);
  m_sharingStates.erase(state);
  if (const auto showable = m_publishedParticipants.find(participantId); showable != m_publishedParticipants.end())
    showable->second = false;
  return {ownShare(), {What::Stopped, stopped}, {What::Changed}};
}

SharingBook::News SharingBook::applyCurrentPublishList(const std::vector<Share>& shares) {
  const bool isFirst = !std::exchange(m_hasPublishList, true);
  States states;
  std::map<std::string, bool> isShowable;
  News started;
  for (const Share& share : shares) {
    const auto old = findSharingState(share.participantId);
    const bool isKnown = old != m_sharingStates.end();
    const bool hasVideo = findSharingVideo(share.participantId) != m_sharingVideos.end();
    // The service hasn't noticed yet that the own share has ended.
    if (share.isSelf && !isKnown && !hasVideo) continue;
    SharingState state{.share = share, .isFromFirstPublishList = isFirst};
    state.share.isFromStartSharing = isKnown && old->share.isFromStartSharing;
    if (!isKnown || old->isSharingVideoRemoved) started.push_back({What::Started, state.share});
    states.push_back(std::move(state));
    isShowable[share.participantId] = !isExternal(share) && hasVideo;
  }

  News news;
  for (const SharingState& old : m_sharingStates) {
    if (old.isSharingVideoRemoved) news.push_back({What::Stopped, old.share});
  }
  m_sharingStates = std::move(states);
  m_publishedParticipants = std::move(isShowable);
  if (isFirst) reorderSharingVideosByFirstPublishList();

  news.push_back(ownShare());
  news.insert(news.end(), started.begin(), started.end());
  news.push_back({What::Changed});
  return news;
}

void SharingBook::reorderSharingVideosByFirstPublishList() {
  Videos listed;
  for (const SharingState& state : m_sharingStates) {
    if (const auto video = findSharingVideo(state.share.participantId); video != m_sharingVideos.end()) {
      listed.splice(listed.end(), m_sharingVideos, video);
    }
  }
  m_sharingVideos.splice(m_sharingVideos.end(), listed);
}

void SharingBook::forgetAnnouncements() {
  m_sharingStates.clear();
  m_publishedParticipants.clear();
  m_hasPublishList = false;
}

bool SharingBook::isConfirmed(const std::string& participantId) const {
  const auto found = m_publishedParticipants.find(participantId);
  return found != m_publishedParticipants.end() && found->second;
}

SharingBook::Pattern SharingBook::pattern() const {
  if (m_sharingVideos.empty() && m_sharingStates.empty()) return Pattern::NeitherExists;
  if (m_sharingVideos.empty() || m_sharingStates.empty()) return Pattern::OnlyOneExists;
  const bool isSame = m_sharingVideos.front().participantId == m_sharingStates.front().share.participantId;
  return isSame ? Pattern::SameSharer : Pattern::DifferentSharers;
}

SharingBook::News SharingBook::reannounce() {
  News news;
  for (SharingState& state : m_sharingStates) {
    if (!state.share.isFromStartSharing && std::exchange(state.isSharingVideoRemoved, false)) {
      news.push_back({What::Started, state.share});
    }
  }
  return news;
}

std::vector<SharingBook::Share> SharingBook::buildPublishList(
    const std::function<std::optional<std::string>(const std::string&)>& nameOf) const {
  std::vector<Share> shares;
  for (const SharingVideo& video : m_sharingVideos) {
    const auto state = std::find_if(m_sharingStates.begin(), m_sharingStates.end(), [&](const SharingState& each) {
      return each.share.participantId == video.participantId;
    });
    if (state != m_sharingStates.end()) {
      shares.push_back(state->share);
    } else if (auto name = nameOf(video.participantId)) {
      shares.push_back({std::move(*name), video.participantId});
    }
  }
  return shares;
}

}  // namespace ovra5::core::conference
