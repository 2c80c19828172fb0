// The far end of a real media call. It takes every offer at once and shows every source; the encoders only count.
#pragma once

#include <atomic>
#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <vector>

#include "tests/zar/client/kit/network.h"
#include "tests/zar/deriduzuviz/kit/desk.h"
#include "zar/client/call.h"
#include "zar/client/usermediaendpoint.h"
#include "zar/codecs/encoder.h"

namespace test {

/// What the encoders of one kind of source have been given.
struct Encoded {
  unsigned frames = 0;
  ZarVideoSize size{};
  std::optional<ZarEncoderConfiguration> configuration{};
};

class ScriptedCall final : public ZarCallSignalling, public std::enable_shared_from_this<ScriptedCall> {
 public:
  static std::shared_ptr<ScriptedCall> make(const std::shared_ptr<ovra5::Clock>& clock);

  void answer();
  void offer(std::vector<ZarSourceDescription> sources);
  void hangUp();

  /// The sources that this end is offered now.
  std::vector<ZarSourceDescription> sources() const;
  /// Their names, sorted: "A", "M paused", "M unprocessed", "A share".
  Lines offered() const;
  Encoded encoded(ZarSourceType type) const;

  std::shared_ptr<ZarUserMediaEndpoint> media;
  std::vector<ZarLocalConnection> connections;
  const std::shared_ptr<Network> network = std::make_shared<Network>();
  std::string iceUfrag() const;  ///< this end's, of the first connection
  Journal requests;              ///< "on 1001", "on 1001 640x360@30", "off 1001"
  std::atomic<int> offers = 0;   ///< that this end has got
  std::function<void(const std::vector<ZarNetworkInterface>&)> changeInterfaces;
  /// From inside each `encode`. Set it before anything is sent.
  std::function<void()> onEncode;

 private:
  class Encoder;

  void setListener(std::weak_ptr<ZarCallSignallingListener> listener) override { listener_ = std::move(listener); }
  ZarContact remoteContact() const override { return {.id = "bob@example.org"}; }
  std::optional<std::string> remoteName() const override { return "Bob"; }
  std::optional<ZarSessionCapabilities> remoteCapabilities() const override;
  bool setLocalCapabilities(const ZarSessionCapabilities& capabilities) override;
  bool acceptUpdate() override { return true; }
  bool showSource(const std::string& sourceId, const std::optional<ZarShowRequest>& request) override;
  bool hideSource(const std::string& sourceId) override;
  bool terminate(ZarSessionEndReason) override { return true; }
  void stop() override {}

  std::weak_ptr<ZarCallSignallingListener> listener_;
  mutable std::mutex lock_;
  bool answered_ = false;
  ZarSessionCapabilities theirs_;
  std::vector<ZarSourceDescription> mine_;
  std::map<ZarSourceType, Encoded> encoded_;
};

/// Its id is also its SSRC.
ZarSourceDescription sourceOf(ZarSourceType type, std::uint32_t id, std::string name);

}  // namespace test
