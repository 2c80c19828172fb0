/*
 * Collects the media figures of a room and turns them into the texts of the statistics window.
 * This takes two steps: `ZarStatisticsFiguresOf` asks the session, the local sources and the
 * remote participants and fills a plain structure, and `ZarStatisticsCellsOf` formats that
 * structure without touching the room. The `rowOf` functions write their cells in the order of the
 * headings that are listed in `ZarStatisticsCellsOf`, so the two must be changed together.
 */
#include "zar/client/statisticswindow/cells.h"

#include <fmt/format.h>

#include <algorithm>

#include "platform/text/text.h"
#include "zar/client/clientroom.h"
#include "zar/codecs/encoder.h"

namespace {

using Figures = ZarStatisticsFigures;
using Row = ZarStatisticsTable::Row;

constexpr ZarSourceType kVideo = ZAR_SOURCETYPE_InteractiveVideo, kAudio = ZAR_SOURCETYPE_InteractiveAudio,
                        kApplication = ZAR_SOURCETYPE_NoninteractiveVideo;
// In the order of the tables in `listsOf`, which pairs the two by index.
constexpr ZarSourceType kTypesOfLists[] = {kVideo, kAudio, kApplication};

// Whole kilobits, rounded down: 1999 becomes "1".
std::string kilo(std::uint32_t rate) { return std::to_string(rate / 1000); }
std::string both(auto first, auto second) { return fmt::format("{}/{}", first, second); }
std::string nameOf(const std::optional<ZarCodec>& codec) { return codec ? ZarCodecGetShownName(*codec) : ""; }
// Without a codec it is "0/0", while `nameOf` leaves its cell empty.
std::string soundOf(const std::optional<ZarCodec>& codec) {
  return codec ? both(codec->clockRate, codec->channels) : both(0, 0);
}

// The cut is made in wide characters rather than in bytes, so that it can't split the bytes of a
// UTF-8 character.
std::string cut(const std::string& name) {
  constexpr std::size_t kMostLetters = 50;
  return ovra5::platform::toUtf8(ovra5::platform::toWide(name).substr(0, kMostLetters));
}

// What is available is known for the total alone. Where there is no estimate the cell says "0",
// the same as for an estimate of zero.
ZarStatisticsTable tableOf(const char* title, const Figures::Bandwidth& rates) {
  return {title,
          {"", "Avail", "Actual"},
          {{"Video", "", kilo(rates.video)},
           {"Audio", "", kilo(rates.audio)},
           {"Application", "", kilo(rates.application)},
           {"Total", kilo(rates.available.value_or(0)), kilo(rates.total)}}};
}

// Four cells for audio and nine for the rest, as many as there are headings. The page looks up a
// column's width by the cell's index, so a row must not be longer than its headings.
Row rowOf(const Figures::Encoder& encoder) {
  const auto& [type, source, codec, sent] = encoder;
  if (type == kAudio) return {cut(source), nameOf(codec), soundOf(codec), kilo(sent.sendBitRate)};
  return {cut(source),
          nameOf(codec),
          fmt::format("{} x {}", sent.width, sent.height),
          both(sent.inputFrameRate, sent.sentFrameRate),
          both(sent.firsAnswered, sent.nacksReceived),
          std::to_string(sent.intraStartsSent),
          std::to_string(sent.roundTripTime ? *sent.roundTripTime / std::chrono::milliseconds(1) : 0),
          kilo(sent.sendBitRate),
          both(sent.spatialLayers, sent.temporalLayers)};
}

// Seven cells for audio and ten for the rest. For the reordered packets the NACKs that were sent
// are limited to the new requests before the unsigned subtraction, as repetitions can make them
// more: 5 requests and 2 NACKs give 3, but 5 and 8 give 0 instead of a huge number.
Row rowOf(const Figures::Decoder& decoder) {
  const auto& [type, participant, source, codec, received] = decoder;
  // The fraction is in 256ths: 64 with 3 concealed frames becomes "25.0/3".
  const std::string lost = fmt::format("{:.1f}/{}", received.fractionLost * 100. / 256, received.framesConcealed);
  // Packets that were missing, but arrived before a NACK was sent for them.
  const std::string reordered =
      std::to_string(received.newNackRequests - std::min(received.newNackRequests, received.nacksSent));
  if (type == kAudio)
    return {cut(participant), cut(source), nameOf(codec), soundOf(codec), lost, reordered, kilo(received.bitRate)};
  return {cut(participant),
          cut(source),
          nameOf(codec),
          fmt::format("{} x {}", received.width, received.height),
          fmt::format("{}/{}/{}", received.frameRate, received.decodedFrameRate, received.deliveredFrameRate),
          both(received.intraRequestsSent, received.nackRequestsSent),
          lost,
          reordered,
          kilo(received.bitRate),
          std::to_string(received.packetsRestored)};
}

// Takes the encoders or the decoders; the element's type picks the `rowOf`. Rows keep the order of
// the sources, and a source of a type outside `kTypesOfLists` gets no row.
std::array<ZarStatisticsTable, 3> listsOf(const auto& sources, const Row& pictureColumns, const Row& soundColumns) {
  std::array<ZarStatisticsTable, 3> lists{
      {{"Video", pictureColumns}, {"Audio", soundColumns}, {"Application", pictureColumns}}};
  for (const auto& source : sources) {
    for (std::size_t i = 0; i < lists.size(); ++i)
      if (source.type == kTypesOfLists[i]) lists[i].rows.push_back(rowOf(source));
  }
  return lists;
}

}  // namespace

Figures ZarStatisticsFiguresOf(ZarRoom& room) {
  ZarClientMediaSession& session = ZarRoomGetMediaSession(room);
  const auto sent = [&](ZarSourceType type) { return ZarClientMediaSessionGetSendBitRate(session, type); };
  const auto received = [&](ZarSourceType type) { return ZarClientMediaSessionGetReceiveBitRate(session, type); };
  // The totals are asked of the session, not added up here, so they need not equal the sum of the
  // three rates above them.
  Figures figures{
      .send = {sent(kVideo), sent(kAudio), sent(kApplication), ZarClientMediaSessionGetTotalSendBitRate(session),
               ZarClientMediaSessionGetAvailableSendBandwidth(session)},
      .receive = {received(kVideo), received(kAudio), received(kApplication),
                  ZarClientMediaSessionGetTotalReceiveBitRate(session),
                  ZarClientMediaSessionGetEstimatedReceiveBandwidth(session)}};

  for (const auto& source : ZarRoomGetLocalSources(room)) {
    const ZarSourceDescription description = ZarLocalSourceGetDescription(*source);
    // A source without an encoder or without statistics still gets its row, with no codec name and
    // with zeros.
    const auto encoder = ZarLocalSourceGetEncoder(*source);
    figures.encoders.push_back({description.type, description.name,
                                encoder ? std::optional(encoder->codec()) : std::nullopt,
                                ZarLocalSourceGetSenderStatistics(*source).value_or(ZarClientSenderStatistics{})});
  }
  for (const auto& participant : ZarRoomGetParticipants(room)) {
    if (ZarRemoteParticipantGetIdentity(*participant).local) continue;  // its sources are the encoders above
    for (const auto& source : ZarRemoteParticipantGetRemoteSources(*participant)) {
      const auto description = ZarRemoteSourceGetDescription(*source);
      const auto codec = ZarRemoteSourceGetCodec(*source);
      // The participant's name is stored with each source, because the decoders become one flat
      // list that is sorted by it later.
      figures.decoders.push_back({description->type, ZarRemoteParticipantGetIdentity(*participant).displayName,
                                  description->name, codec ? std::optional(*codec) : std::nullopt,
                                  ZarRemoteSourceGetStatistics(*source).value_or(ZarClientReceiverStatistics{})});
    }
  }
  return figures;
}

// Takes the figures by value, since it sorts them.
ZarStatisticsCells ZarStatisticsCellsOf(Figures figures) {
  // A stable sort, so that the sources of one participant stay in the order in which the room gave
  // them and rows don't trade places between refreshes. Names compare by their bytes: "Zoe" comes
  // before "adam".
  std::ranges::stable_sort(figures.decoders, {}, &Figures::Decoder::participant);
  return {.send = {tableOf("TX", figures.send), listsOf(figures.encoders,
                                                        {"Source Name", "Encoder", "Resolution", "Sampled/Encoded FPS",
                                                         "FIR/NACK", "I-Frames", "RTT", "Bitrate", "SL/TL"},
                                                        {"Source Name", "Encoder", "Clock/Chan", "Bitrate"})},
          .receive = {tableOf("RX", figures.receive),
                      listsOf(figures.decoders,
                              {"Participant", "Source Name", "Decoder", "Resolution", "Rec/Dec/Disp", "FIR/NACK",
                               "Lost/Concealed", "Reordered", "Bitrate", "FEC"},
                              {"Participant", "Source Name", "Decoder", "Clock/Chan", "Lost/Concealed", "Reordered",
                               "Bitrate"})}};
}
