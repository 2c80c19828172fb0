#include "tests/kit/fakeadapter.h"

#include <utility>

#include <boost/make_shared.hpp>

#include "zar/deriduzuviz/localdevices.h"

// The few functions of the conferencing stack that the models of monitors and windows call.
struct DarodLocalWindowShare {
  std::string id;
};
std::string DarodLocalWindowShareGetId(const DarodLocalWindowShare& window) { return window.id; }
std::string DarodLocalWindowShareGetName(const DarodLocalWindowShare& window) { return window.id; }
std::string DarodLocalWindowShareGetUpdatedName(DarodLocalWindowShare& window) { return window.id; }
std::string DarodLocalWindowShareGetApplicationName(const DarodLocalWindowShare& window) { return window.id; }
DarodScreenRect DarodLocalMonitorGetScreenRect(const DarodLocalMonitor&) { return {0, 0, 1920, 1080}; }

namespace test {

using namespace ovra5::core::conference;

namespace {

boost::shared_ptr<Participant> makeParticipant(const std::string& key, const std::string& name) {
  return boost::make_shared<Participant>("participant:" + key + ";1", key, name.empty() ? key : name);
}

}  // namespace

boost::shared_ptr<Participant> FakeAdapter::join(const Text& key, const Text& name) {
  const auto participant = makeParticipant(key, name);
  {
    const std::lock_guard lock(mutex_);
    participants_[key] = participant;
  }
  remoteJoined_.on_next(participant);
  return participant;
}

void FakeAdapter::leave(const Text& key) {
  const auto participant = getRemoteParticipant(key);
  {
    const std::lock_guard lock(mutex_);
    participants_.erase(key);
  }
  if (participant) remoteLeft_.on_next(participant);
}

boost::shared_ptr<Participant> FakeAdapter::joinLocally(const Text& key, const Text& name) {
  const auto participant = makeParticipant(key, name);
  localJoined_.on_next(participant);
  return participant;
}

boost::shared_ptr<Participant> FakeAdapter::getRemoteParticipant(const Text& key) {
  const std::lock_guard lock(mutex_);
  const auto found = participants_.find(key);
  return found == participants_.end() ? nullptr : found->second;
}

void FakeAdapter::setDynamicParticipants(const std::vector<Text>& keys) {
  Participants participants;
  for (const Text& key : keys) participants.push_back(getRemoteParticipant(key));
  dynamicParticipants_.on_next(participants);
}

void FakeAdapter::selectCamera(const Text& id) {
  cameras.selected.on_next(id.empty() ? nullptr : boost::make_shared<LocalCamera>(id, id));
}
void FakeAdapter::selectMonitor(const Text& id) {
  monitors.selected.on_next(id.empty() ? nullptr : boost::make_shared<LocalMonitor>(id, id, nullptr));
}
void FakeAdapter::selectWindow(const Text& id) {
  windows.selected.on_next(id.empty() ? nullptr
                                      : boost::make_shared<LocalWindowShare>(
                                            std::make_shared<DarodLocalWindowShare>(DarodLocalWindowShare{id})));
}

void FakeAdapter::addRemoteCamera(const Text& key) {
  remoteCameras.added.on_next(boost::make_shared<RemoteCamera>("camera " + key, key, getRemoteParticipant(key)));
}
void FakeAdapter::removeRemoteCamera(const Text& key) {
  remoteCameras.removed.on_next(boost::make_shared<RemoteCamera>("camera " + key, key, getRemoteParticipant(key)));
}
void FakeAdapter::addRemoteWindowShare(const Text& key) {
  remoteWindowShares.added.on_next(
      boost::make_shared<RemoteWindowShare>("share " + key, key, getRemoteParticipant(key)));
}
void FakeAdapter::removeRemoteWindowShare(const Text& key) {
  remoteWindowShares.removed.on_next(
      boost::make_shared<RemoteWindowShare>("share " + key, key, getRemoteParticipant(key)));
}

void FakeAdapter::send(const Text& source, const Picture& picture) {
  TemporaryRemoteVideoFrame frame;
  static_cast<TemporaryLocalVideoFrame&>(frame) = picture.frame();
  frames(source).on_next(frame);
}

void FakeAdapter::endFrames(const Text& source) {
  const Frames ending = frames(source);
  {
    const std::lock_guard lock(mutex_);
    frames_.erase(source);
  }
  ending.on_completed();
}

bool FakeAdapter::isWatched(const Text& source) const {
  const std::lock_guard lock(mutex_);
  return watched_.contains(source);
}

std::vector<std::string> FakeAdapter::takeCalls() {
  const std::lock_guard lock(mutex_);
  return std::exchange(calls_, {});
}

bool FakeAdapter::add(Text call) {
  const std::lock_guard lock(mutex_);
  calls_.push_back(std::move(call));
  return true;
}

void FakeAdapter::watch(const Text& source, bool isWatched) {
  add((isWatched ? "watch" : "unwatch") + source);
  const std::lock_guard lock(mutex_);
  if (isWatched) {
    watched_.insert(source);
  } else {
    watched_.erase(source);
  }
}

FakeAdapter::Frames FakeAdapter::frames(const Text& source) {
  const std::lock_guard lock(mutex_);
  return frames_[source];
}

FakeAdapter::LocalFrames FakeAdapter::localFrames(const Text& source) {
  return frames(source).get_observable().map([](const TemporaryLocalVideoFrame& frame) { return frame; });
}

}  // namespace test
