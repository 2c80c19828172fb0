// How long a participant waits for a meeting, over the real HTTP, TLS and WebSocket of the loopback service.
#include <benchmark/benchmark.h>

#include <boost/make_shared.hpp>
#include <future>

#include "base/http/client.h"
#include "base/tls/trust.h"
#include "ktlite/ktclient.h"
#include "loopback/service.h"
#include "loopback/signalling/signalling.h"
#include "tests/kit/files.h"
#include "tests/simulation/conference.h"

namespace {

struct Sink : IClientEventSink {
  void onBeginSessionSuccess(const KtSessionInfo_tag&, const KtLogoInfo&) override { ready.set_value(); }
  void onJoinedConference(const KtJoinedConferenceInfo_tag&) override { joined.set_value(); }
  std::promise<void> ready, joined;
};

bool comes(std::promise<void>& event) {
  return event.get_future().wait_for(std::chrono::seconds(10)) == std::future_status::ready;
}

struct World {
  World() {
    ovra5::tls::trustAlso(service.authorityFile());
    service.meetings().with([&](loopback::State& state) { state.conferenceAddress = signalling.secureAddress(); });
  }
  loopback::Service service;
  loopback::Signalling signalling{service.meetings(), service.tls()};
};

/// One of the exchanges that every join needs, by itself.
void OneRequest(benchmark::State& state) {
  World world;
  ovra5::http::Client client;
  const ovra5::http::Request request{.url = world.service.meetingUrl(), .body = "action_JoinConference&token=none"};
  for (auto _ : state) {
    if (!client.perform(request)) state.SkipWithError("no reply");
  }
}
BENCHMARK(OneRequest)->Unit(benchmark::kMillisecond)->UseRealTime();

/// From the call to the event, with the log that an application would keep. The simulated conference takes no time of
/// its own.
void Join(benchmark::State& state) {
  World world;
  simulation::Conference::instance().reset();
  const test::ScratchFolder log;
  ovra5::KtClient::initialize(log.path().c_str(), KT_LOG_INFO, "none", 1, 1 << 24, 1, KT_PLATFORM_DEFAULT);
  auto client = ovra5::KtClient::createInstance();
  client->startLogic();
  for (auto _ : state) {
    const auto sink = boost::make_shared<Sink>();
    client->setClientEventSink(sink);
    client->beginSession(world.service.meetingUrl().c_str(), world.service.invite("room-1").c_str(), "1.0");
    const bool isReady = comes(sink->ready);
    const auto begin = std::chrono::steady_clock::now();
    client->joinConference("Ada", {});
    if (!isReady || !comes(sink->joined)) {
      state.SkipWithError("not joined");
      break;
    }
    state.SetIterationTime(std::chrono::duration<double>(std::chrono::steady_clock::now() - begin).count());
    client->leaveConferenceSync();
  }
  client->stopLogic();
  client.reset();
  ovra5::KtClient::finalize();
}
BENCHMARK(Join)->Unit(benchmark::kMillisecond)->UseManualTime();

}  // namespace
