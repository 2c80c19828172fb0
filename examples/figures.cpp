/*
 * Flattens the engine's nested statistics into aligned lines of text. describe() walks what is
 * sent first, then each participant of each room, and the helpers turn every stream they meet into
 * one row of a shared Table. The rows keep the order in which they were added.
 */
#include "figures.h"

#include <algorithm>
#include <iomanip>
#include <sstream>

namespace {

class Table {
 public:
  void add(const std::string& what, const std::string& codec, const std::string& format, std::uint32_t bitRate,
           const std::string& more = {}) {
    // A width counts bytes, and in UTF-8 a letter may have several.
    const auto further = std::ranges::count_if(what, [](char byte) { return (byte & 0xC0) == 0x80; });
    // Bytes of the form 10xxxxxx continue a letter, and each widens the column by one. "Zoë's
    // camera" has 13 bytes and 12 letters: a width of 29 adds 16 spaces, which makes 28 columns.
    // Longer texts aren't cut; they push the rest to the right.
    std::ostringstream line;
    line << std::left << std::setw(28 + further) << what << std::setw(10) << codec << std::setw(26) << format
         << std::right << std::setw(5) << bitRate / 1000 << " kbit/s" << more;
    lines.push_back(line.str());
  }

  std::vector<std::string> lines;
};

std::string picture(std::uint32_t width, std::uint32_t height, std::uint32_t rate) {
  return std::to_string(width) + " x " + std::to_string(height) + ", " + std::to_string(rate) + " a second";
}

// Whole kilohertz only: 44100 gives "44 kHz".
std::string sound(std::uint32_t sampleRate) { return std::to_string(sampleRate / 1000) + " kHz"; }
std::string loss(std::uint32_t packets) { return "   " + std::to_string(packets) + " packets lost"; }

void addSent(Table& table, const char* what, const std::vector<KtDarodLocalVideoSourceStats>& sources) {
  for (const auto& source : sources) {
    // A source that is sent in several streams gets a line for each, and one without streams gets
    // none.
    for (const auto& stream : source.remoteRendererStreams)
      table.add(what, stream.codecName, picture(stream.width, stream.height, stream.fpsSent),
                stream.sendNetworkBitRate);
  }
}

void addReceived(Table& table, const std::string& what, const std::vector<KtDarodRemoteVideoSourceStats>& sources) {
  for (const auto& source : sources) {
    table.add(what, source.codecName, picture(source.width, source.height, source.fpsDecoded),
              source.receiveNetworkBitRate, loss(source.receiveNetworkPacketsLost));
  }
}

void addReceived(Table& table, const KtDarodParticipantStats& who) {
  // The resolved name is preferred; the plain one stands in while it is empty.
  const auto whose = (who.resolvedName.empty() ? who.name : who.resolvedName) + "'s ";
  addReceived(table, whose + "camera", who.remoteCameraStats);
  addReceived(table, whose + "share", who.remoteWindowShareStats);
  for (const auto& source : who.remoteMicrophoneStats) {
    table.add(whose + "microphone", source.codecName, sound(source.sampleRateSet), source.receiveNetworkBitRate,
              loss(source.receiveNetworkPacketsLost));
  }
}

}  // namespace

std::vector<std::string> describe(const KtDarodStatisticsInfo& statistics) {
  Table table;
  addSent(table, "Your camera", statistics.localCameraStats);
  addSent(table, "Your screen", statistics.localMonitorStats);
  addSent(table, "Your whiteboard", statistics.virtualVideoSourceStats);
  // Sound has a sample rate in place of a picture size, so it doesn't go through addSent().
  for (const auto& source : statistics.localMicrophoneStats) {
    for (const auto& stream : source.remoteSpeakerStreams)
      table.add("Your microphone", stream.codecName, sound(stream.sampleRate), stream.sendNetworkBitRate);
  }
  for (const auto& user : statistics.userStats) {
    for (const auto& room : user.roomStats) {
      for (const auto& who : room.participantStats) addReceived(table, who);
    }
  }
  return table.lines;
}
