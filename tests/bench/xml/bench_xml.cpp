// Reading and writing records, beside what sets the limit: expat going over the same text with handlers that do
// nothing.
#include <benchmark/benchmark.h>
#include <expat.h>

#include <cstdlib>

#include "base/xml/xml.h"
#include "zar/portal/soap.xsd.h"
#include "zar/scip/scip.xsd.h"

namespace {

/// The offer of a client with three media streams, as it goes over the wire for every call.
ZarScipPacket offer() {
  // Three connections with six addresses and eight codecs each make 18 addresses and 24 codecs, so
  // most of the text is small repeated records.
  ZarScelCapabilities capabilities{.bandwidth = 6000, .iceRestartSupported = true};
  for (std::uint32_t stream = 0; stream < 3; ++stream) {
    ZarScelConnection connection{.id = stream, .type = "video", .profile = ZarScelProfile::AVPF, .username = "f7Gq"};
    ZarScelComponent component{.type = "rtp"};
    // The addresses differ in their port alone, which runs from 50100 to 50105.
    for (int i = 0; i < 6; ++i)
      component.address.push_back({.foundation = "42",
                                   .transport = "udp",
                                   .priority = 2130706431,
                                   .type = "host",
                                   .value = "192.168.100.20:50" + std::to_string(100 + i)});
    connection.component = {component};
    // Eight codecs, numbered 96 to 103, which lie in RTP's range for dynamic payload types.
    for (std::uint32_t codec = 96; codec < 104; ++codec)
      connection.receiveMedia.push_back({.id = codec,
                                         .name = "H264-SVC",
                                         .clockRate = 90000,
                                         .properties = {{.name = "profile-level-id", .value = "42801f"}}});
    connection.srtp = ZarScelSrtp{{{.salt = "cGFzc3dvcmQgc2FsdA==", .key = "dGhpcyBpcyBhIG1hc3RlciBrZXk="}}};
    capabilities.connections.push_back(connection);
  }
  ZarScipCommand command;
  command.payload = ZarScipSessionInitiate{.displayText = "Somebody", .capabilities = capabilities};
  ZarScipRequest request{.transactionId = 1};
  request.commands.command = {command};
  return {.srcUri = "scip:somebody@example.org", .dstUri = "scip:router", .version = 2, .items = {request}};
}

/// A page of a directory search.
ZarPortalSoapEnvelopeType directory() {
  // The total has to agree with the 50 entries added below, whose ids run from 1000 to 1049. The
  // ampersand in each description must be escaped in XML, so writing and reading both meet an
  // entity in every entry.
  ZarPortalUserProtocolSearchResponse response{.total = 50};
  for (int i = 0; i < 50; ++i)
    response.Entity.push_back({.entityID = std::to_string(1000 + i),
                               .ownerID = "77",
                               .displayName = "Somebody with a longer name",
                               .extension = "5551234",
                               .emailAddress = "somebody@example.org",
                               .tenant = "Default",
                               .description = "Sales & Support",
                               .Language = ZarPortalUserProtocolLanguage::en,
                               .MemberStatus = ZarPortalUserProtocolMemberStatus::Online,
                               .canCallDirect = true,
                               .canJoinMeeting = true,
                               .isInMyContacts = false});
  return {.Body = {response}};
}

/// One of the many short answers, whose name stands late among the messages that a body can hold.
ZarPortalSoapEnvelopeType acknowledgement() { return {.Body = {ZarPortalUserProtocolUnmuteAudioResponse{}}}; }

// The text is only read, so the same string serves each pass.
void tokens(benchmark::State& state, const std::string& text) {
  for (auto _ : state) {
    // A parser is finished once it has seen the end of its document, so each pass makes a new one.
    // Its creation and release are part of the time measured.
    XML_Parser parser = XML_ParserCreate(nullptr);
    XML_SetElementHandler(
        parser, [](void*, const char*, const char**) {}, [](void*, const char*) {});
    XML_SetCharacterDataHandler(parser, [](void*, const char*, int) {});
    // The last argument says that the text is complete, so a document cut short counts as an
    // error. Aborting keeps a failed pass from being reported as a fast one.
    if (XML_Parse(parser, text.data(), static_cast<int>(text.size()), true) != XML_STATUS_OK) std::abort();
    XML_ParserFree(parser);
  }
  // Counted in bytes of the written text, as in the other two, so that the three rates compare
  // directly.
  state.SetBytesProcessed(static_cast<std::int64_t>(state.iterations() * text.size()));
}

// Record has to be named by the caller, since the text doesn't tell its type. A text that doesn't
// parse ends the program instead of giving a figure.
template <class Record>
void reading(benchmark::State& state, const std::string& text) {
  for (auto _ : state)
    if (!xml::parse<Record>(text)) std::abort();
  state.SetBytesProcessed(static_cast<std::int64_t>(state.iterations() * text.size()));
}

// The size comes from outside because each pass writes the same record to the same length, and the
// result itself is thrown away.
template <class Record>
void writing(benchmark::State& state, const Record& record, std::size_t size) {
  for (auto _ : state) benchmark::DoNotOptimize(xml::write(record, {.shortNames = true}));
  state.SetBytesProcessed(static_cast<std::int64_t>(state.iterations() * size));
}

// Registers three benchmarks for one record, such as "offer/expat", "offer/read" and
// "offer/write".
template <class Record>
void add(const std::string& name, const Record& record) {
  // Written once, before anything is timed. Expat and the reader get this very text, and its
  // length is what the writer's rate is based on.
  const std::string text = xml::write(record, {.shortNames = true});
  // The lambdas hold copies, because they run long after this function has returned and its text
  // and record are gone.
  benchmark::RegisterBenchmark((name + "/expat").c_str(), [text](auto& state) { tokens(state, text); });
  benchmark::RegisterBenchmark((name + "/read").c_str(), [text](auto& state) { reading<Record>(state, text); });
  benchmark::RegisterBenchmark((name + "/write").c_str(),
                               [record, size = text.size()](auto& state) { writing(state, record, size); });
}

// The initialiser runs before main, so the benchmarks are registered by the time the library looks
// for them. A further record needs one more call here.
[[maybe_unused]] const bool added = [] {
  add("offer", offer());
  add("directory", directory());
  add("acknowledgement", acknowledgement());
  return true;
}();

}  // namespace
