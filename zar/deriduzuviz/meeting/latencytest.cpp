#include "zar/deriduzuviz/meeting/latencytest.h"

#include <cmath>
#include <utility>

#include "base/bytes/random.h"
#include "base/http/client.h"
#include "base/json/parse.h"
#include "base/zartask/handle.h"
#include "base/zartask/whilealive.h"
#include "zar/deriduzuviz/meeting/log.h"
#include "zar/deriduzuviz/meeting/worker.h"
#include "zar/deriduzuviz/meeting/workertimer.h"
#include "zar/ice/binding.h"
#include "zar/networkservice/jsontext.h"

namespace {

using Probes = std::vector<DarodLatencyTestData>;

/// A sign-in waits for the list, so a portal that keeps it back must cost no more than this.
constexpr std::chrono::seconds kListLimit{10};

std::span<const picojson::value> itemsOf(const picojson::value& list) {
  return list.is<picojson::array>() ? list.get<picojson::array>() : std::span<const picojson::value>();
}

/// A number, or its text. What lies on no globe counts as 0.
double degreesOf(const picojson::value& value) {
  picojson::value number = value;
  if (std::string error; value.is<std::string>()) ovra5::json::parse(value.get<std::string>(), number, error);
  return number.is<double>() && std::abs(number.get<double>()) <= 360 ? number.get<double>() : 0;
}

std::string addressOf(const picojson::value& reflector, double version) {
  for (const auto& address : itemsOf(ZarJsonMember(reflector, "addresses"))) {
    const auto& its = ZarJsonMember(address, "version");
    if (its.is<double>() && its.get<double>() == version) return ZarJsonText(address, "ip").value_or("");
  }
  return {};
}

}  // namespace

/// All of it happens on the worker, which keeps it for as long as a task runs.
struct DarodLatencyTest : std::enable_shared_from_this<DarodLatencyTest> {
  DarodLatencyTest(DarodTransport transport, std::function<void(const DarodLatencyTestData&)> firstAnswered,
                   std::function<void(const Probes&)> done)
      : transport(std::move(transport)),
        firstAnswered(std::move(firstAnswered)),
        done(std::move(done)),
        timer(this->transport.clock, worker) {}

  void run(const DarodLatencyTestSetup& setup) {
    const auto reply = web.perform(
        {.url = setup.listUrl, .proxy = setup.webProxy, .limits = {.total = kListLimit, .replySize = 1 << 20}});
    if (reply && reply.status == 200)
      probes = DarodLatencyTestPlan(reply.body, setup.probePort, ZarRandomNumber<std::uint32_t>());
    if (probes.empty()) return finish();

    for (std::size_t index = 0; index < probes.size(); ++index) {
      const ZarTransportAddress server{transport.udp, probes[index].host, probes[index].port, nullptr};
      const auto socket = transport.udp->createSocket({transport.udp, "", 0, nullptr});
      const auto answered = [index](DarodLatencyTest& test, const std::optional<ZarStunAnswer>& answer) {
        test.onAnswer(test.probes[index], answer);
      };
      bindings.push_back(
          ZarStunBindingStart(socket->connect(server), transport.clock, DarodOnWorker(shared_from_this(), answered)));
    }
    timer.set(setup.timeout, ZarWhileAlive(shared_from_this(), [](DarodLatencyTest& test) { test.finish(); }));
  }

  void onAnswer(DarodLatencyTestData& probe, const std::optional<ZarStunAnswer>& answer) {
    if (!answer || !answer->mapped) return;
    probe.latency = answer->roundTrip;
    probe.result = ZarTransportAddressFormat({nullptr, answer->mapped->host, answer->mapped->port, nullptr});
    if (const auto first = std::exchange(firstAnswered, nullptr)) first(probe);
  }

  void finish() {
    firstAnswered = nullptr;
    bindings.clear();
    done(probes);
  }

  const DarodTransport transport;
  std::function<void(const DarodLatencyTestData&)> firstAnswered;
  const std::function<void(const Probes&)> done;
  const std::shared_ptr<ZarWorker> worker = std::make_shared<ZarWorker>("LatencyTest");
  ovra5::http::Client web;
  DarodWorkerTimer timer;
  Probes probes;
  std::vector<std::shared_ptr<ZarStunBinding>> bindings;
};

Probes DarodLatencyTestPlan(std::string_view list, std::uint16_t port, std::uint32_t random) {
  picojson::value root;
  if (std::string error; !ovra5::json::parse(list, root, error)) {
    ZAR_LOG(DeridUzuvizLog, Warning, "DarodLatencyTestProcessHttpResponse Unable to parse response %s", error.c_str());
    return {};
  }
  Probes probes;
  for (const auto& pool : itemsOf(ZarJsonMember(root, "pools"))) {
    const auto reflectors = itemsOf(ZarJsonMember(pool, "reflectors"));
    if (reflectors.empty()) {
      ZAR_LOG(DeridUzuvizLog, Warning, "DarodLatencyTestProcessHttpResponse Pool: %s has no reflectors",
              ZarJsonText(pool, "name").value_or("").c_str());
      continue;
    }
    const auto& location = ZarJsonMember(pool, "location");
    for (const std::size_t pick : {std::size_t{random}, std::size_t{random} + 1}) {
      const auto& reflector = reflectors[pick % reflectors.size()];
      const std::string name = ZarJsonText(reflector, "fqdn").value_or(""), v4 = addressOf(reflector, 4);
      for (const std::string& host : {v4.empty() ? name : v4, addressOf(reflector, 6)}) {
        if (host.empty()) continue;
        if (probes.size() == kDarodLatencyTestMaxProbes) return probes;
        probes.insert(
            probes.end(), 2,
            {name, host, port, degreesOf(ZarJsonMember(location, "lat")), degreesOf(ZarJsonMember(location, "lon"))});
      }
    }
  }
  return probes;
}

const DarodLatencyTestData* DarodLatencyTestFastest(const Probes& probes) {
  const DarodLatencyTestData* fastest = nullptr;
  for (const auto& probe : probes) {
    if (probe.latency && (!fastest || probe.latency < fastest->latency)) fastest = &probe;
  }
  return fastest;
}

std::shared_ptr<DarodLatencyTest> DarodLatencyTestGetConfigAndRun(const DarodTransport& transport,
                                                                  DarodLatencyTestSetup setup,
                                                                  std::function<void(const Probes&)> done) {
  const auto test = std::make_shared<DarodLatencyTest>(transport, std::move(setup.firstAnswered), std::move(done));
  test->worker->post([test, setup = std::move(setup)] { test->run(setup); });
  return ZarHandleConstruct(test, [](DarodLatencyTest& ending) {
    ending.web.abort();
    ending.worker->close();
  });
}
