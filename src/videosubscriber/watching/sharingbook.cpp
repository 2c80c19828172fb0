#include "src/videosubscriber/watching/sharingbook.h"

#include <algorithm>
#include <utility>

namespace ovra5::core::conference {
namespace {

using What = SharingNews::What;

bool isExternal(const DovanPublishSharingState_tag& share) { return share.type == SharingType::ExApplication; }

}  // namespace

SharingBook::Videos::iterator SharingBook::findVideo(const std::string& participantId) {
  return std::find_if(m_videos.begin(), m_videos.end(),
                      [&](const SharingVideo& each) { return each.participantId == participantId; });
}
SharingBook::States::iterator SharingBook::findState(const std::string& participantId) {
  return std::find_if(m_states.begin(), m_states.end(),
                      [&](const State& each) { return each.share.participantId == participantId; });
}

/// Videos of the meeting's first list keep the order of that list; any other one is the newest.
SharingBook::Videos::iterator SharingBook::placeFor(const std::string& participantId) {
  auto state = findState(participantId);
  if (state == m_states.end() || !state->isFromFirstList) return m_videos.begin();
  while (++state != m_states.end()) {
    if (const auto next = findVideo(state->share.participantId); next != m_videos.end()) return next;
  }
  return m_videos.end();
}

SharingBook::News SharingBook::addVideo(const SharingVideo& video) {
  if (const auto old = findVideo(video.participantId); old != m_videos.end()) {
    if (old == m_videos.begin()) return {};
    m_videos.erase(old);
  }
  m_videos.insert(placeFor(video.participantId), video);

  if (const auto state = findState(video.participantId); state == m_states.end()) {
    m_isShowable.try_emplace(video.participantId, false);
  } else {
    m_isShowable[video.participantId] = !isExternal(state->share);
  }
  return {{What::Recheck}, {What::Changed}};
}

SharingBook::News SharingBook::removeVideo(const std::string& participantId) {
  const auto video = findVideo(participantId);
  if (video == m_videos.end()) return {};
  const bool isShown = video == m_videos.begin();
  m_isShowable.erase(participantId);
  m_videos.erase(video);
  if (const auto state = findState(participantId); state != m_states.end()) {
    state->isVideoRemoved = true;
    state->isFromFirstList = false;
  }
  return isShown ? News{{What::Recheck}, {What::Changed}} : News{{What::Recheck}};
}

SharingBook::News SharingBook::removeLocalVideo() {
  const auto own = std::find_if(m_videos.begin(), m_videos.end(), std::mem_fn(&SharingVideo::isLocal));
  return own == m_videos.end() ? News() : removeVideo(std::string(own->participantId));
}

SharingNews SharingBook::ownShare() const {
  SharingNews news{What::OwnShare};
  news.share.isSelf = !m_states.empty() && m_states.front().share.isSelf;
  return news;
}

SharingBook::News SharingBook::onStarted(const Share& share) {
  if (const auto old = findState(share.participantId); old != m_states.end()) m_states.erase(old);
  m_states.push_front({share});
  m_isShowable[share.participantId] = !isExternal(share) && findVideo(share.participantId) != m_videos.end();
  return {ownShare(), {What::Started, share}, {What::Changed}};
}

SharingBook::News SharingBook::onStopped(const std::string& participantId) {
  const auto state = findState(participantId);
  if (state == m_states.end()) return {};
  const Share stopped = std::move(state->share);
  m_states.erase(state);
  if (const auto showable = m_isShowable.find(participantId); showable != m_isShowable.end()) showable->second = false;
  return {ownShare(), {What::Stopped, stopped}, {What::Changed}};
}

SharingBook::News SharingBook::onPublishList(const std::vector<Share>& shares) {
  const bool isFirst = !std::exchange(m_hasPublishList, true);
  States states;
  std::map<std::string, bool> isShowable;
  News started;
  for (const Share& share : shares) {
    const auto old = findState(share.participantId);
    const bool isKnown = old != m_states.end(), hasVideo = findVideo(share.participantId) != m_videos.end();
    if (share.isSelf && !isKnown && !hasVideo) continue;  // the service hasn't noticed yet that this one has ended
    State state{share, false, isFirst};
    state.share.isFromStartSharing = isKnown && old->share.isFromStartSharing;
    if (!isKnown || old->isVideoRemoved) started.push_back({What::Started, state.share});
    states.push_back(std::move(state));
    isShowable[share.participantId] = !isExternal(share) && hasVideo;
  }

  News news;
  for (const State& old : m_states) {
    if (old.isVideoRemoved) news.push_back({What::Stopped, old.share});
  }
  m_states = std::move(states);
  m_isShowable = std::move(isShowable);
  if (isFirst) sortVideosByFirstList();

  news.push_back(ownShare());
  news.insert(news.end(), started.begin(), started.end());
  news.push_back({What::Changed});
  return news;
}

void SharingBook::sortVideosByFirstList() {
  Videos listed;
  for (const State& state : m_states) {
    if (const auto video = findVideo(state.share.participantId); video != m_videos.end()) {
      listed.splice(listed.end(), m_videos, video);
    }
  }
  m_videos.splice(m_videos.end(), listed);
}

void SharingBook::forgetAnnouncements() {
  m_states.clear();
  m_isShowable.clear();
  m_hasPublishList = false;
}

bool SharingBook::isConfirmed(const std::string& participantId) const {
  const auto found = m_isShowable.find(participantId);
  return found != m_isShowable.end() && found->second;
}

int SharingBook::pattern() const {
  if (m_videos.empty() && m_states.empty()) return 1;
  if (m_videos.empty() || m_states.empty()) return 4;
  return m_videos.front().participantId == m_states.front().share.participantId ? 3 : 2;
}

SharingBook::News SharingBook::reannounce() {
  News news;
  for (State& state : m_states) {
    if (!state.share.isFromStartSharing && std::exchange(state.isVideoRemoved, false)) {
      news.push_back({What::Started, state.share});
    }
  }
  return news;
}

std::vector<SharingBook::Share> SharingBook::publishList(
    const std::function<std::optional<std::string>(const std::string&)>& nameOf) const {
  std::vector<Share> shares;
  for (const SharingVideo& video : m_videos) {
    const auto state = std::find_if(m_states.begin(), m_states.end(),
                                    [&](const State& each) { return each.share.participantId == video.participantId; });
    if (state != m_states.end()) {
      shares.push_back(state->share);
    } else if (auto name = nameOf(video.participantId)) {
      shares.push_back({std::move(*name), video.participantId});
    }
  }
  return shares;
}

}  // namespace ovra5::core::conference
