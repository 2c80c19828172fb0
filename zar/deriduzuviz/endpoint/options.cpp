/*
 * Keeps the experimental options of the process, which arrive as JSON text. A table maps each
 * known name to a function that checks the value's type and stores it, and DarodOptionsRead() runs
 * the table over a parsed text. The options exist only while the library is initialized, in one
 * store under one lock; before that, a text can only switch the crash handler. Readers get a copy,
 * or the defaults if nothing is initialized.
 */
#include "zar/deriduzuviz/endpoint/options.h"

#include <fmt/format.h>

#include <algorithm>
#include <charconv>
#include <mutex>

#include "base/json/binding.h"
#include "zar/deriduzuviz/log.h"

namespace json = ovra5::json;

namespace {

// Each is false for a value of another type.

bool take(bool& option, const json::value& value) {
  // With a value of another type the option keeps what it had.
  if (value.is<bool>()) option = value.get<bool>();
  return value.is<bool>();
}

bool take(std::uint32_t& option, const json::value& value) {
  // JSON numbers arrive as doubles. A plain cast would be undefined for a value outside the
  // integer's range, hence the helper.
  if (value.is<double>()) option = json::truncate<std::uint32_t>(value.get<double>());
  return value.is<double>();
}

bool take(std::string& option, const json::value& value) {
  if (value.is<std::string>()) option = value.get<std::string>();
  return value.is<std::string>();
}

/// A number, or its text.
bool take(std::int64_t& option, const json::value& value) {
  if (value.is<double>()) option = json::truncate<std::int64_t>(value.get<double>());
  // Text can carry integers that a double can't: above 2^53 = 9007199254740992 not each integer
  // has a double of its own, so 9007199254740993 as a number would be rounded.
  if (!value.is<std::string>()) return value.is<double>();
  const auto& text = value.get<std::string>();
  const auto [end, failure] = std::from_chars(text.data(), text.data() + text.size(), option);
  // The digits must fill the whole text: for "12x" the parser stops at the x, and the result is
  // false. Leading blanks or a plus sign fail as well.
  return failure == std::errc() && end == text.data() + text.size();
}

template <class Value>
bool take(std::optional<Value>& option, const json::value& value) {
  // Read into a temporary first, so an option that was never given a valid value stays empty. The
  // overloads for the plain types must stand above this template, or the call inside wouldn't find
  // them.
  Value taken{};
  if (!take(taken, value)) return false;
  option = std::move(taken);
  return true;
}

constexpr char kBool[] = "set option value is not bool", kNumber[] = "set option value is not number",
               kText[] = "set experimental option value is invalid",
               kNoExclusiveMode[] = "is refused: there is no exclusive mode";

// One option: its JSON name, the function that stores its value, and the text that follows the
// name in the log when that function returns false.
struct Row {
  const char* name;
  const char* complaint;
  bool (*store)(DarodOptions&, const json::value&);
};

// Taking the member as a template argument turns each option into a function of its own that fits
// Row::store. The member's type picks the overload of take().
template <auto member>
bool plain(DarodOptions& options, const json::value& value) {
  return take(options.*member, value);
}

template <auto member>
bool lowBandwidth(DarodOptions& options, const json::value& value) {
  return take(options.lowBandwidth.*member, value);
}

template <auto member>
bool managerListener(DarodOptions& options, const json::value& value) {
  return take(options.managerListener.*member, value);
}

bool audioStreams(DarodOptions& options, const json::value& value) {
  std::uint32_t count = 0;
  if (!take(count, value)) return false;
  // A number outside 1 to 3 is accepted without a complaint but changes nothing: after 2, a 5
  // leaves 2 in place. Only another type gives false.
  if (count >= 1 && count <= 3) options.lowBandwidth.audioStreams = count;
  return true;
}

bool tradeOffProfile(DarodOptions& options, const json::value& value) {
  constexpr std::string_view kProfiles[] = {"High", "Medium", "Low", "LowAlt"};
  std::string name;
  // A value that isn't text is treated like an unknown name: both end at the end of the array and
  // are refused, and the profile stays.
  const auto* profile = take(name, value) ? std::ranges::find(kProfiles, name) : std::end(kProfiles);
  if (profile == std::end(kProfiles)) return false;
  // The position becomes the enum's value, "Low" giving 2, so the array must keep the order of
  // DarodTradeOffProfile.
  options.cpuTradeOffProfile = static_cast<DarodTradeOffProfile>(profile - kProfiles);
  return true;
}

/// For a switch that changes nothing any more: the crash handler has been installed or not, and the sound server always
/// shares its devices.
bool withoutEffect(DarodOptions&, const json::value& value) { return value.is<bool>(); }

/// A sound server gives no device to one program alone.
bool refuseExclusiveMode(DarodOptions&, const json::value& value) { return value.is<bool>() && !value.get<bool>(); }

using O = DarodOptions;
using Low = DarodLowBandwidthSettings;
using Listener = ZarPortalManagerListener;

// A new option needs a row here. Names are compared exactly, and a name in the JSON without a row
// is passed over without a complaint. The rows are applied in this order, whatever the order in
// the text.
constexpr Row kRows[] = {
    {"disableCrashHandler", kBool, withoutEffect},
    {"endpointId", kText, plain<&O::endpointId>},
    {"ForceDigitalPTZ", kBool, plain<&O::forceDigitalPtz>},
    {"DropWhiteboardMessages", kBool, plain<&O::dropWhiteboardMessages>},
    {"PTZ", kBool, plain<&O::ptz>},
    {"UseSignalingUriAsParticipantID", kBool, plain<&O::useSignalingUriAsParticipantId>},
    {"extData", kText, plain<&O::extData>},
    {"extDataType", kText, plain<&O::extDataType>},
    {"RemainInConfUponNetworkInterfaceInterruption", kBool, plain<&O::remainInConferenceWithoutNetwork>},
    {"managerListenAddress", kText, managerListener<&Listener::address>},
    {"managerListenCertificate", kText, managerListener<&Listener::certificateFile>},
    {"managerListenPrivateKey", kText, managerListener<&Listener::privateKeyFile>},
    {"managerListenName", kText, managerListener<&Listener::managerName>},
    {"maxCropping", kNumber, plain<&O::maxCropping>},
    {"orientation", kText, plain<&O::orientation>},
    {"numPreferred", kNumber, plain<&O::numPreferred>},
    {"enableAutoReconnect", kBool, plain<&O::enableAutoReconnect>},
    {"maxReconnectAttempts", kNumber, plain<&O::maxReconnectAttempts>},
    {"reconnectBackoff", kNumber, plain<&O::reconnectBackoff>},
    {"disableVideoOnLowBw", kBool, lowBandwidth<&Low::enabled>},
    {"disableVideoOnLowBwResponseTime", kNumber, lowBandwidth<&Low::responseTime>},
    {"disableVideoOnLowBwSampleTime", kNumber, lowBandwidth<&Low::sampleTime>},
    {"disableVideoOnLowBwRecoveryTime", kNumber, lowBandwidth<&Low::recoveryTime>},
    {"disableVideoOnLowBwBandwidthThreshold", kNumber, lowBandwidth<&Low::bandwidthThreshold>},
    {"disableVideoOnLowBwAudioStreams", kNumber, audioStreams},
    {"enableCameraEffectDebugLog", kBool, plain<&O::cameraEffectDebugLog>},
    {"enableGoogleAnalytics", kBool, plain<&O::enableUsageEvents>},
    {"VP9", kBool, plain<&O::vp9Only>},
    {"cpuTradeOffProfile", kText, tradeOffProfile},
    {"audioSharedModeBoth", kBool, withoutEffect},
    {"audioExclusiveModeBoth", kNoExclusiveMode, refuseExclusiveMode},
    {"audioExclusiveModeMic", kNoExclusiveMode, refuseExclusiveMode},
    {"preferredAudioCodec", kText, plain<&O::preferredAudioCodec>},
    {"AudioPacketInterval", kNumber, plain<&O::audioPacketInterval>},
    {"AudioPacketLossPercentage", kNumber, plain<&O::audioPacketLossPercentage>},
    {"AudioBitrateMultiplier", kNumber, plain<&O::audioBitrateMultiplier>},
    {"minMicrophoneVolume", kNumber, plain<&O::minMicrophoneVolume>},
    {"microphoneMaxBoostLevel", kNumber, plain<&O::microphoneMaxBoostLevel>},
};

struct Store {
  // Never destroyed: threads may outlive the statics of the process.
  static Store& instance() {
    // The language runs this initialization once, even if several threads arrive together.
    static auto* const store = new Store;
    return *store;
  }

  std::mutex lock;
  // Empty while the library isn't initialized; that is how a setter tells before from after.
  std::optional<DarodOptions> options;
  // Kept apart from the options, because it is set before they exist and must survive their reset.
  bool wantsCrashHandler = true;
};

std::uint32_t logged(const char* what, std::uint32_t value) {
  ZAR_LOG(DeridUzuvizLog, Info, "Set audio %s: %u", what, value);
  return value;
}

}  // namespace

// Text that isn't a JSON object leaves the options untouched. Otherwise each option stands for
// itself: with {"PTZ": 1, "VP9": true} the second is stored, while the first is reported as "PTZ
// set option value is not bool".
DarodOptionsReading DarodOptionsRead(DarodOptions& options, std::string_view text) {
  json::value root;
  std::string error;
  DarodOptionsReading reading{json::parse(text, root, error) && root.is<picojson::object>()};
  if (!reading.isJson) return reading;
  for (const Row& row : kRows) {
    if (!root.contains(row.name)) continue;
    if (row.store(options, root.get(row.name))) {
      reading.stored.emplace_back(row.name);
    } else {
      // Holds only the name and a fixed text, never the value, since the complaints are logged.
      reading.complaints.push_back(fmt::format("{} {}", row.name, row.complaint));
    }
  }
  return reading;
}

bool DeridUzuvizSetExperimentalOptions(const std::string& json) {
  if (json.empty()) {
    ZAR_LOG(DeridUzuvizLog, Error, "%s called with invalid parameter", __func__);
    return false;
  }
  auto& store = Store::instance();
  std::unique_lock guard(store.lock);
  std::optional<DarodOptionsReading> reading;
  // Read under the lock, so the options can't be reset between the check and the storing.
  if (store.options) reading.emplace(DarodOptionsRead(*store.options, json));
  // Released before logging: a log listener that asked for the options from within would otherwise
  // wait for this very lock.
  guard.unlock();

  // Only the names: "extData" is a credential, and a parser's complaint would quote the text.
  ZAR_LOG(DeridUzuvizLog, Info, "%s called, %s Client Library Initialization, with experimental options : %s", __func__,
          reading ? "after" : "before", reading ? fmt::to_string(fmt::join(reading->stored, ", ")).c_str() : "");
  if (!reading) {
    // Before initialization the text isn't parsed but searched, so the spelling counts: one blank
    // after the colon. Other options in the text aren't kept for later, and without this switch
    // the result is false.
    const auto has = [&](const char* text) { return json.find(text) != std::string::npos; };
    // If the text holds both spellings, false wins and the crash handler is wanted.
    const bool isWanted = has("\"disableCrashHandler\": false");
    if (!isWanted && !has("\"disableCrashHandler\": true")) return false;
    guard.lock();
    store.wantsCrashHandler = isWanted;
    return true;
  }
  if (!reading->isJson) ZAR_LOG(DeridUzuvizLog, Warning, "Invalid experimental optons in JSON format");
  for (const auto& complaint : reading->complaints) ZAR_LOG(DeridUzuvizLog, Warning, "%s", complaint.c_str());
  return reading->succeeded();
}

// The copy is a snapshot: later changes don't reach it, and the caller needs no lock to read it.
DarodOptions DeridUzuvizGetOptions() {
  auto& store = Store::instance();
  const std::lock_guard guard(store.lock);
  return store.options.value_or(DarodOptions());
}

// Either way the earlier options are dropped, so a new initialization starts from the defaults.
// The result is the wish about the crash handler, which neither call changes.
bool DarodOptionsSetInitialized(bool initialized) {
  auto& store = Store::instance();
  const std::lock_guard guard(store.lock);
  store.options.reset();
  if (initialized) store.options.emplace();
  return store.wantsCrashHandler;
}

// Like the two getters below, reads the present options at each call and logs the value handed
// out.
std::uint32_t DarodEndpointGetAudioPacketInterval() {
  return logged("packet interval", DeridUzuvizGetOptions().audioPacketInterval);
}
std::uint32_t DarodEndpointGetAudioPacketLossPercentage() {
  return logged("packet loss percentage", DeridUzuvizGetOptions().audioPacketLossPercentage);
}
std::uint32_t DarodEndpointGetAudioBitrateMultiplier() {
  return logged("bitrate multiplier", DeridUzuvizGetOptions().audioBitrateMultiplier);
}
// Not logged here; selectCodec() logs the name when a codec matches it.
std::string DarodEndpointGetPreferredAudioCodec_() { return DeridUzuvizGetOptions().preferredAudioCodec; }
