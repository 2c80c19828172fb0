// How soon an endpoint has its roster, and what a large one costs beside one pass of the bare XML tokenizer.
#include <benchmark/benchmark.h>
#include <expat.h>

#include <future>

#include "base/zarnet/sockets.h"
#include "loopback/router/router.h"
#include "tests/kit/faketransport.h"
#include "tests/loopback/router/endpoint.h"
#include "zar/cmcp/packages.h"
#include "zar/scip/scipdialog.h"

namespace {

// Times a real router from an endpoint's entering to its first roster event, then measures the
// reading of one large roster alone. For the latter, Receiver plays the router over a fake
// connection: its constructor answers the session and the join, and then writes one notification
// as text. fullRoster feeds that text to the connection again and again, while bareExpat runs over
// the same text with no endpoint behind it. The constructor's order matters, as nothing can be
// tunnelled back before the URI in the endpoint's join is known.
ZarTransportAddress tcp() { return {ZarTcpTransportConstruct(ZarSocketEngineConstruct()), "127.0.0.1", 0, nullptr}; }

// With the connecting, the session, the join and the subscription.
void initiateToFirstRoster(benchmark::State& state) {
  // One router serves all iterations; only the endpoint is new each time.
  loopback::Router router({.addresses = {tcp()}});
  const auto local = tcp();
  for (auto _ : state) {
    // A promise takes one value, so each iteration needs its own. It stands before the endpoint so
    // that it outlives the handler that refers to it.
    std::promise<void> arrived;
    test::Endpoint endpoint("ann", local);
    endpoint.onEvent = [&](const std::string& event) {
      if (event == "roster") arrived.set_value();
    };
    // Manual timing starts once the endpoint is built and ends before it is destroyed, so neither
    // is counted.
    const auto begin = std::chrono::steady_clock::now();
    endpoint.enter(router.uri());
    arrived.get_future().wait();
    state.SetIterationTime(std::chrono::duration<double>(std::chrono::steady_clock::now() - begin).count());
  }
}
BENCHMARK(initiateToFirstRoster)->UseManualTime()->Unit(benchmark::kMillisecond);

/// A member whose router is played by hand, so that nothing but the endpoint's work is measured.
class Receiver {
 public:
  static constexpr std::size_t kParticipants = 500;

  Receiver() {
    const auto transports = std::make_shared<ZarTransportManager>();
    transports->registerTransport(transport_);
    service_ = ZarScipServiceConstruct("scip:me", std::make_shared<ovra5::TimerService>(), transports);
    ZarScipServiceAddListener(*service_, {.host = "me"}, {transport_, "", 0, nullptr});
    ZarServiceStart(*service_);
    ZarScipSignalingConnectionLogin(ZarServiceGetSignalingConnection(*service_));
    const auto session = ZarServiceCreateSession(*service_, "scip:router;transport=TCP");
    ZarScipSessionSendInitiate(*session, {});
    // The initiate must have opened a connection by now, otherwise at() throws. The fake one then
    // succeeds on command, and the answer and the accept follow as if the router had sent them.
    connection = transport_->sockets.at(0)->made.at(0);
    connection->succeed();
    connection->packet(packet<ZarScipPacket>(1, ZarScipSessionAnswer{}));
    connection->packet(packet<ZarScipPacket>(1, ZarScipSessionAccept{}));
    ZarCmcpClientMemberJoin(*ZarServiceCreateMember(*service_, *session, "room"),
                            {.rosterSet = [this](auto all) { entries = all.size(); }});
    // The last packet sent is the join. Its generic command holds a whole CMCP packet as text, so
    // it takes a second parse to reach the URI that later packets must name as their source.
    const auto sent = xml::parse<ZarScipPacket>(connection->packets.back());
    const auto& join = std::get<ZarScipRequest>(sent->items.at(0)).commands.command.at(0).payload;
    tunnelUri_ = xml::parse<ZarCmcpPacket>(std::get<ZarScipGenericCommand>(join).content)->dstUri;
    connection->packet(tunnelled(1, ZarCmcpConferenceAccept{}));

    ZarCmcpRosterChange everybody;
    for (std::uint32_t i = 0; i < kParticipants; ++i) {
      // Each source takes two numbers, ssrc and ssrc + 1. With audio at 4 * i and video at 4 * i +
      // 2, participant 1 has 4 to 7 and participant 499 has 1996 to 1999, so none overlap.
      const auto source = [&](std::uint32_t ssrc, ZarSourceType type) {
        return ZarSourceDescription{
            .id = std::to_string(ssrc), .name = "Built-in device", .type = type, .streams = {{ssrc, ssrc + 1, 1}}};
      };
      everybody.added.push_back({.participantId = "scip:participant" + std::to_string(i) + ";transport=TLS",
                                 .displayText = "Participant " + std::to_string(i),
                                 .sources = {source(4 * i, ZAR_SOURCETYPE_InteractiveAudio),
                                             source(4 * i + 2, ZAR_SOURCETYPE_InteractiveVideo)}});
    }
    // Goes under dialog 2 of the inner packet, as the accept above used 1.
    roster = tunnelled(2, ZarCmcpNotify{.event = ZarCmcpRosterWrite(everybody, true)});
  }

  std::shared_ptr<test::FakeConnection> connection;
  std::string roster;
  // Size of the last roster delivered; fullRoster sets it back to zero after each look.
  std::size_t entries = 0;

 private:
  // Serves both packet types, which share these field names and a kRequest alternative. Dialog 1
  // is written as local 101 and remote 1, seen from the router's side.
  template <class Packet, class Payload>
  static std::string packet(std::uint32_t dialog, Payload payload,
                            const std::string& source = "scip:router;transport=TCP") {
    Packet packet{.srcUri = source, .dstUri = "scip:me", .version = 2};
    auto& commands = packet.items.emplace_back().template emplace<Packet::kRequest>().commands;
    commands.version = 5;
    auto& command = commands.command.emplace_back();
    command.dialogId = {.local = 100 + dialog, .remote = dialog};
    command.payload = std::move(payload);
    return xml::write(packet, {.shortNames = true});
  }

  // Writes the CMCP packet first and puts its text into a SCIP command. The outer dialog stays 1,
  // and the argument numbers the inner one.
  template <class Payload>
  std::string tunnelled(std::uint32_t dialog, Payload payload) {
    return packet<ZarScipPacket>(
        1, ZarScipGenericCommand{"CMCP", packet<ZarCmcpPacket>(dialog, std::move(payload), tunnelUri_)});
  }

  const std::shared_ptr<test::FakeTransport> transport_ = std::make_shared<test::FakeTransport>();
  std::string tunnelUri_;
  std::shared_ptr<ZarScipService> service_;
};

void fullRoster(benchmark::State& state) {
  Receiver receiver;
  const auto header = ZarFrameHeader(static_cast<std::uint32_t>(receiver.roster.size()));
  for (auto _ : state) {
    // The frame header and the text arrive as two pieces. The check below counts on the roster
    // having been handled by the time bytes() returns.
    receiver.connection->bytes({header.data(), header.size()});
    receiver.connection->bytes(receiver.roster);
    // Drops what the endpoint has sent, so that the list doesn't grow with the iterations.
    receiver.connection->packets.clear();
    // Taking the count and zeroing it in one step keeps an old roster from passing for a new one.
    if (std::exchange(receiver.entries, 0) != Receiver::kParticipants) return state.SkipWithError("no roster arrived");
  }
  state.SetBytesProcessed(state.iterations() * static_cast<std::int64_t>(receiver.roster.size()));
}
BENCHMARK(fullRoster)->Unit(benchmark::kMillisecond);

// With handlers that do nothing: without any, expat doesn't even gather names and attributes.
void bareExpat(benchmark::State& state) {
  // Keeps the text alone; the receiver is gone before the loop starts.
  const auto text = Receiver().roster;
  for (auto _ : state) {
    const auto parser = XML_ParserCreate(nullptr);
    XML_SetElementHandler(
        parser, [](void*, const char*, const char**) {}, [](void*, const char*) {});
    XML_SetCharacterDataHandler(parser, [](void*, const char*, int) {});
    benchmark::DoNotOptimize(XML_Parse(parser, text.data(), static_cast<int>(text.size()), true));
    XML_ParserFree(parser);
  }
  state.SetBytesProcessed(state.iterations() * static_cast<std::int64_t>(text.size()));
}
BENCHMARK(bareExpat)->Unit(benchmark::kMillisecond);

}  // namespace
