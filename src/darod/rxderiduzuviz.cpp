#include "src/darod/rxderiduzuviz.h"

#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <limits>
#include <stdexcept>

#include "base/log/log.h"
#include "platform/network/url.h"
#include "src/darod/statisticsparser.h"
#include "zar/deriduzuviz/connector.h"

namespace ovra5::core::conference {
namespace {

std::mutex logFilterMutex;
std::string logFilter;

void setLogFilter(const std::string& filter) {
  const std::lock_guard lock(logFilterMutex);
  logFilter = filter;
}

std::string currentLogFilter() {
  const std::lock_guard lock(logFilterMutex);
  return logFilter;
}

/// The file for the conferencing stack's own log: new, in the temporary folder, readable by this user alone, and
/// removed with the stack, since the engine's log has the lines that the application asked for. A meeting doesn't fail
/// when the file can't be made.
class StackLogFile {
 public:
  StackLogFile() {
    std::error_code error;
    std::string name = std::filesystem::temp_directory_path(error) / "darodXXXXXX";
    const int file = error ? -1 : ::mkstemp(name.data());
    if (file < 0) {
      KT_LOG(logLevel::Error, "RxDeridUzuviz::start() : cannot get a tmp file path");
      return;
    }
    ::close(file);
    path = name;
    KT_LOG(logLevel::Error, "RxDeridUzuviz::start() : the tmp file path : %s", path.c_str());
  }
  ~StackLogFile() {
    std::error_code error;
    std::filesystem::remove(path, error);
  }
  StackLogFile(const StackLogFile&) = delete;
  StackLogFile& operator=(const StackLogFile&) = delete;

  std::string path;  ///< empty: there is none
};

/// Throws when the stack can't be set up.
std::shared_ptr<VirezIzidizira> constructConnector(unsigned remoteParticipantCount) {
  struct Stack {
    StackLogFile log;
    std::shared_ptr<VirezIzidizira> connector;
  };
  const auto stack = std::make_shared<Stack>();
  const std::string& path = stack->log.path;
  stack->connector = VirezIzidiziraConstruct(remoteParticipantCount, "error", path.empty() ? "/dev/null" : path);
  if (!stack->connector) throw std::runtime_error("The conferencing stack can't be set up");
  KT_LOG(logLevel::Info, "Darod Client Version : %s", VirezIzidiziraGetVersion().c_str());
  return {stack, stack->connector.get()};
}

void onLog(const ZarLogRecord& record) {
  ConferenceLogger::log(ConferenceLogger::kStack, static_cast<int>(record.level), record.category.name, record.file,
                        record.line, record.function, record.message.c_str());
}

void mute(VirezIzidizira& connector) {
  VirezIzidiziraSetCameraPrivacy(connector, true);
  VirezIzidiziraSetMicrophonePrivacy(connector, true);
  VirezIzidiziraSetSpeakerPrivacy(connector, true);
}

constexpr std::uint32_t kBitsPerKilobit = 1024;

/// A rate that doesn't fit into the stack's number becomes the greatest one that does.
std::uint32_t bitsPerSecond(std::uint32_t kbps) {
  return std::min(kbps, std::numeric_limits<std::uint32_t>::max() / kBitsPerKilobit) * kBitsPerKilobit;
}

}  // namespace

bool RxDeridUzuviz::initializeSdk(const std::string& filter) {
  setLogFilter(filter);
  return VirezIzidiziraInitialize();
}

void RxDeridUzuviz::uninitializeSdk() {
  setLogFilter({});
  VirezIzidiziraUninitialize();
}

RxDeridUzuviz::Managers::Managers(const rxcpp::observe_on_one_worker& coordination, std::shared_ptr<Clock> clock)
    : participants(coordination),
      connections([this](DarodRun& run) { onMeetingOver(run); }),
      cameras(coordination),
      monitors(coordination),
      windowShares(coordination),
      virtualWindowShares(std::move(clock)) {}

RxDeridUzuviz::RxDeridUzuviz(const rxcpp::observe_on_one_worker& coordination, std::shared_ptr<Clock> clock)
    : coordination_(coordination), managers_(std::make_shared<Managers>(coordination, std::move(clock))) {}

RxDeridUzuviz::~RxDeridUzuviz() {
  const Trace trace("RxDeridUzuviz::~RxDeridUzuviz() :");
  stop();
}

bool RxDeridUzuviz::start(unsigned remoteParticipantCount) {
  return lifecycle_.start([&](const ManagerLifecycle::Run& begun) {
    const auto run = std::make_shared<DarodRun>(begun, constructConnector(remoteParticipantCount),
                                                coordination_.create_worker(), asyncError_, managers_);
    // The start enters the run too, so that a stop on another thread waits until it is done.
    const auto inside = DarodRun::enter(run);
    if (!inside) return false;
    const std::string filter = currentLogFilter();
    KT_LOG(logLevel::Info, "log filter = %s", filter.c_str());
    if (!VirezIzidiziraRegisterLogEventListener(run->connector(), onLog, filter))
      KT_LOG(logLevel::Error, "failed to register a log event listener");
    VirezIzidiziraReportLocalParticipantOnJoined(run->connector(), true);

    managers_->connections.start();
    managers_->cameras.start(*run);
    managers_->microphones.start(*run);
    managers_->speakers.start(*run);
    managers_->monitors.start(*run);
    managers_->windowShares.start(*run);
    managers_->virtualWindowShares.start(*run);
    subscribe(*run);

    mute(run->connector());
    managers_->isMicrophoneMuted = managers_->isSpeakerMuted = true;
    isMicrophoneEnergyWanted_ = false;
    {
      // Accepts commands from here on: after the steps above, which would undo them, and before devices are reported.
      const std::lock_guard lock(mutex_);
      if (run->isOver()) return false;
      run_ = run;
    }
    registerListeners(*run);
    return true;
  });
}

void RxDeridUzuviz::stop() {
  lifecycle_.stop([&] {
    std::shared_ptr<DarodRun> run;
    {
      const std::lock_guard lock(mutex_);
      run.swap(run_);
    }
    if (!run) return;  // stopped before the start got this far
    auto& connector = run->connector();
    mute(connector);
    managers_->participants.stop(connector);
    managers_->cameras.stop(connector);
    managers_->microphones.stop(connector);
    managers_->speakers.stop(connector);
    managers_->monitors.stop(connector);
    managers_->windowShares.stop(connector);
    managers_->virtualWindowShares.stop(connector);
  });
}

DarodRun::Inside RxDeridUzuviz::enter(const Trace& trace) const {
  std::shared_ptr<DarodRun> run;
  {
    const std::lock_guard lock(mutex_);
    run = run_;
  }
  auto inside = DarodRun::enter(std::move(run));
  if (!inside) trace.refuse(logLevel::Error, "Not running");
  return inside;
}

// ---- connection

bool RxDeridUzuviz::conferenceConnect(const DarodConferenceConnectParams& params) {
  KT_LOG(logLevel::Debug, "conferenceConnect Method in >>>");
  bool isAccepted = false;
  if (const auto inside = enter(nullptr)) {
    if (params.host.empty()) return false;
    isAccepted = managers_->connections.connect(*inside, params);
  } else {
    KT_LOG(logLevel::Error, "VideoConnector is nullptr.");
  }
  KT_LOG(logLevel::Debug, "conferenceConnect Method out <<<");
  return isAccepted;
}

void RxDeridUzuviz::conferenceDisconnect() {
  KT_LOG(logLevel::Debug, "conferenceDisconnect Method in >>>");
  if (const auto inside = enter(nullptr)) {
    managers_->connections.disconnect(*inside);
  } else {
    KT_LOG(logLevel::Error, "VideoConnector is nullptr.");
  }
  KT_LOG(logLevel::Debug, "conferenceDisconnect Method out <<<");
}

// ---- transport

bool RxDeridUzuviz::changeTransport(const Trace& trace, bool (*set)(VirezIzidizira&, bool), bool enable) const {
  const auto inside = enter(trace);
  if (!inside) return false;
  const bool isSet = set(inside->connector(), enable);
  trace.log(logLevel::Info, "%s : %s", enable ? "enable" : "disable", isSet ? "succeeded" : "failed");
  return isSet;
}

bool RxDeridUzuviz::changeTcpTransportEnable(bool enable) {
  return changeTransport("RxDeridUzuviz::changeTcpTransportEnable()", VirezIzidiziraSetTCPTransport, enable);
}
bool RxDeridUzuviz::changeUdpTransportEnable(bool enable) {
  return changeTransport("RxDeridUzuviz::changeUdpTransportEnable()", VirezIzidiziraSetUDPTransport, enable);
}
bool RxDeridUzuviz::changeWebProxyTransportEnable(bool enable) {
  return changeTransport("RxDeridUzuviz::changeWebProxyTransportEnable()", VirezIzidiziraSetWebProxyTransport, enable);
}

void RxDeridUzuviz::changeWebProxyAddress(const std::string& address, std::uint32_t port, const std::string& userName,
                                          const std::string& password) {
  const Trace trace("RxDeridUzuviz::changeWebProxyAddress()");
  const auto inside = enter(trace);
  if (!inside) return;
  // The stack would speak TLS to any proxy at this port. The web requests do so only where the address says it.
  constexpr std::uint32_t kTlsPort = 443;
  const bool isPlain = port == kTlsPort && address.find("://") == address.npos;
  const auto named = isPlain ? "http://" + ZarUrlHost(address) : address;
  if (!VirezIzidiziraSetWebProxyTransportAddress(inside->connector(), named, port)) {
    trace.log(logLevel::Error, "failed to set web proxy transport address");
    return;
  }
  VirezIzidiziraSetWebProxyAddressCredentials(inside->connector(), named, userName, password);
  trace.log(logLevel::Info, "\"%s\", \"%u\", \"%s\", \"%s\"", address.c_str(), port, userName.empty() ? "" : "****",
            password.empty() ? "" : "****");
}

// ---- statistics and bit rates

bool RxDeridUzuviz::readStatisticsInformation(KtDarodStatisticsInfo& statistics) {
  Trace trace("RxDeridUzuviz::readStatisticsInformation() :");
  const auto inside = enter(nullptr);
  if (!inside) {
    omitExitLine(trace);
    return false;
  }
  const auto text = VirezIzidiziraGetStatsJson(inside->connector());
  return text && DarodStatisticsInfoParser::parse(statistics, *text);
}

// The lines of these two have a colon after the name, except those of a refusal.
bool RxDeridUzuviz::changeBitRate(Trace::Name name, bool (*set)(VirezIzidizira&, std::uint32_t),
                                  std::int32_t kbps) const {
  const std::string withColon = std::string(name.name) + " :";
  Trace trace({withColon.c_str(), name.at}, ". maxBitRate = %u kbps", static_cast<unsigned>(kbps));
  if (kbps < 0) {
    trace.refuse(logLevel::Error, "Invalid argument");
  } else if (const auto inside = enter(trace)) {
    return set(inside->connector(), bitsPerSecond(static_cast<std::uint32_t>(kbps)));
  }
  trace.exitAs(name.name);
  return false;
}
bool RxDeridUzuviz::readBitRate(Trace::Name name, std::uint32_t (*get)(VirezIzidizira&), std::uint32_t& kbps) const {
  const std::string withColon = std::string(name.name) + " :";
  Trace trace(withColon.c_str(), name.at);
  if (const auto inside = enter(trace)) {
    kbps = get(inside->connector()) / kBitsPerKilobit;
    return true;
  }
  trace.exitAs(name.name);
  return false;
}

bool RxDeridUzuviz::changeMaxSendBitRateKbps(std::int32_t maxBitRate) {
  return changeBitRate("RxDeridUzuviz::changeMaxSendBitRateKbps()", VirezIzidiziraSetMaxSendBitRate, maxBitRate);
}
bool RxDeridUzuviz::changeMaxReceiveBitRateKbps(std::int32_t maxBitRate) {
  return changeBitRate("RxDeridUzuviz::changeMaxReceiveBitRateKbps()", VirezIzidiziraSetMaxReceiveBitRate, maxBitRate);
}
bool RxDeridUzuviz::getMaxSendBitRateKbps(std::uint32_t& kbps) {
  return readBitRate("RxDeridUzuviz::getMaxSendBitRateKbps()", VirezIzidiziraGetMaxSendBitRate, kbps);
}
bool RxDeridUzuviz::getMaxReceiveBitRateKbps(std::uint32_t& kbps) {
  return readBitRate("RxDeridUzuviz::getMaxReceiveBitRateKbps()", VirezIzidiziraGetMaxReceiveBitRate, kbps);
}

}  // namespace ovra5::core::conference
