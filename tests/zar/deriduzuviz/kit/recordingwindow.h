// The window of a view, which only keeps what it is given.
#pragma once

#include <map>
#include <mutex>

#include "tests/zar/deriduzuviz/kit/desk.h"
#include "zar/deriduzuviz/participants/localrenderer.h"

namespace test {

class RecordingWindow final : public DarodRendererWindow, public std::enable_shared_from_this<RecordingWindow> {
 public:
  struct Tile {
    std::shared_ptr<DarodLocalRendererStream> stream{};
    std::optional<DarodDelayWindow> delay{};
    bool showsControls = false;
    DarodCameraControlHandler steer{};
  };
  struct Content {
    std::map<std::string, Tile> tiles;                 ///< by their streams' names
    std::map<std::string, std::optional<int>> levels;  ///< by participant
    DarodRendererSettings settings;
    bool disabled = false;
  };

  /// The set-up of an endpoint that has this window as its view.
  DarodEndpointSetup setup() {
    return {.view = {.id = 1, .remoteParticipants = 4},
            .makeRenderer = [self = shared_from_this()](auto&) { return DarodLocalRendererConstructWindowed(self); }};
  }

  Content content() const {
    const std::lock_guard guard(lock_);
    return content_;
  }

  Lines shown() const {
    Lines names;
    for (const auto& [name, tile] : content().tiles) names.push_back(name);
    return names;
  }

 private:
  bool change(const std::function<void(Content&)>& how) {
    const std::lock_guard guard(lock_);
    how(content_);
    return true;
  }
  static Tile& tileOf(Content& content, Stream stream) {
    return content.tiles[DarodLocalRendererStreamGetName(stream)];
  }

  bool addStream(const std::shared_ptr<DarodLocalRendererStream>& stream, const std::shared_ptr<DarodParticipant>&,
                 const DarodDevice&) override {
    return change([&](Content& now) { tileOf(now, *stream).stream = stream; });
  }
  void removeStream(Stream stream) override {
    change([&](Content& now) { now.tiles.erase(DarodLocalRendererStreamGetName(stream)); });
  }
  void setDelay(Stream stream, DarodDelayWindow window) override {
    change([&](Content& now) { tileOf(now, stream).delay = window; });
  }
  void setCameraControl(Stream stream, bool show, DarodCameraControlHandler handler) override {
    change([&](Content& now) {
      tileOf(now, stream).showsControls = show;
      tileOf(now, stream).steer = handler;
    });
  }
  void addParticipant(const DarodParticipant& participant) override {
    change([&](Content& now) { now.levels[DarodParticipantGetId(participant)]; });
  }
  void removeParticipant(const std::string& id) override {
    change([&](Content& now) { now.levels.erase(id); });
  }
  bool setAudioLevel(const std::string& id, std::int32_t level, bool) override {
    return change([&](Content& now) { now.levels[id] = level; });
  }
  void apply(const DarodRendererSettings& settings) override {
    change([&](Content& now) { now.settings = settings; });
  }
  void disable() override {
    change([](Content& now) { now.disabled = true; });
  }
  void showFrame(Stream, const ZarVideoFrame&) override {}
  void setLabel(Stream, const std::string&, bool) override {}
  void setSelectedParticipants(const DarodParticipants&) override {}
  void fillStats(DarodLocalRendererStats&) const override {}

  mutable std::mutex lock_;
  Content content_;
};

}  // namespace test
