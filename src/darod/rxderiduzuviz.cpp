#include "src/darod/rxderiduzuviz.h"

#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <stdexcept>

#include "base/log/log.h"
#include "src/darod/statisticsparser.h"
#include "zar/deriduzuviz/connector.h"

namespace ovra5::core::conference {
namespace {

std::mutex logFilterMutex;
std::string logFilter;

std::string currentLogFilter() {
  const std::lock_guard lock(logFilterMutex);
  return logFilter;
}

/// The conferencing stack writes its log into a new file in the temporary folder, readable by this user alone. One that
/// stayed empty goes with the stack.
class StackLogFile {
 public:
  StackLogFile() {
    std::error_code error;
    std::string name = std::filesystem::temp_directory_path(error) / "darodXXXXXX";
    const int file = error ? -1 : ::mkstemp(name.data());
    if (file < 0) throw std::runtime_error("cannot get a tmp file path");
    ::close(file);
    path = name;
    KT_LOG(logLevel::Error, "RxDeridUzuviz::start() : the tmp file path : %s", path.c_str());
  }
  ~StackLogFile() {
    std::error_code error;
    if (std::filesystem::is_empty(path, error)) std::filesystem::remove(path, error);
  }
  StackLogFile(const StackLogFile&) = delete;
  StackLogFile& operator=(const StackLogFile&) = delete;

  std::string path;
};

/// Throws when the stack can't be set up.
std::shared_ptr<VirezIzidizira> constructConnector(unsigned remoteParticipantCount) {
  struct Stack {
    StackLogFile log;
    std::shared_ptr<VirezIzidizira> connector;
  };
  const auto stack = std::make_shared<Stack>();
  stack->connector = VirezIzidiziraConstruct(remoteParticipantCount, "error", stack->log.path);
  if (!stack->connector) throw std::runtime_error("The conferencing stack can't be set up");
  KT_LOG(logLevel::Info, "Darod Client Version : %s", VirezIzidiziraGetVersion().c_str());
  return {stack, stack->connector.get()};
}

void onStackLog(const ZarLogRecord& record) {
  ConferenceLogger::log(ConferenceLogger::kStack, static_cast<int>(record.level), record.category.name, record.file,
                        record.line, record.function, record.message.c_str());
}

void mute(VirezIzidizira& connector) {
  VirezIzidiziraSetCameraPrivacy(connector, true);
  VirezIzidiziraSetMicrophonePrivacy(connector, true);
  VirezIzidiziraSetSpeakerPrivacy(connector, true);
}

/// One kilobit counts 1024 bits here.
std::uint32_t bitsPerSecond(std::int32_t kbps) { return static_cast<std::uint32_t>(std::min(kbps, 0x3fffff)) << 10; }

}  // namespace

bool RxDeridUzuviz::initializeSdk(const std::string& filter) {
  {
    const std::lock_guard lock(logFilterMutex);
    logFilter = filter;
  }
  return VirezIzidiziraInitialize();
}

void RxDeridUzuviz::uninitializeSdk() { VirezIzidiziraUninitialize(); }

RxDeridUzuviz::RxDeridUzuviz(const rxcpp::observe_on_one_worker& coordination)
    : m_coordination(coordination),
      m_participants(coordination),
      m_connections([this](DarodRun& run) { m_participants.onMeetingOver(run); }),
      m_cameras(coordination),
      m_monitors(coordination),
      m_windowShares(coordination) {}

RxDeridUzuviz::~RxDeridUzuviz() {
  const Trace trace("RxDeridUzuviz::~RxDeridUzuviz() :");
  stop();
}

bool RxDeridUzuviz::start(unsigned remoteParticipantCount) {
  return m_lifecycle.start([&](const ManagerLifecycle::Run& begun) {
    const auto run = std::make_shared<DarodRun>(begun, constructConnector(remoteParticipantCount),
                                                m_coordination.create_worker(), m_asyncError);
    // The start is inside the run like everybody else, so that a stop in between waits until it is done.
    const auto inside = DarodRun::enter(run);
    if (!inside) return false;
    {
      const std::lock_guard lock(m_mutex);
      m_run = run;
    }
    const std::string filter = currentLogFilter();
    KT_LOG(logLevel::Info, "log filter = %s", filter.c_str());
    if (!VirezIzidiziraRegisterLogEventListener(run->connector(), onStackLog, filter))
      KT_LOG(logLevel::Error, "failed to register a log event listener");
    VirezIzidiziraReportLocalParticipantOnJoined(run->connector(), true);

    m_cameras.start(*run);
    m_microphones.start(*run);
    m_speakers.start(*run);
    m_monitors.start(*run);
    m_windowShares.start(*run);
    m_virtualWindowShares.start(*run);
    processVoice(*run);

    mute(run->connector());
    m_connections.start();
    m_isMicrophoneMuted = m_isSpeakerMuted = true;
    m_isMicrophoneEnergyWanted = false;
    listen(*run);
    return true;
  });
}

void RxDeridUzuviz::stop() {
  m_lifecycle.stop([&] {
    std::shared_ptr<DarodRun> run;
    {
      const std::lock_guard lock(m_mutex);
      run.swap(m_run);
    }
    if (!run) return;  // its start hasn't come that far
    auto& connector = run->connector();
    mute(connector);
    m_participants.stop(connector);
    m_cameras.stop(connector);
    m_microphones.stop(connector);
    m_speakers.stop(connector);
    m_monitors.stop(connector);
    m_windowShares.stop(connector);
    m_virtualWindowShares.stop(connector);
  });
}

DarodRun::Inside RxDeridUzuviz::enter(const Trace& trace) const {
  std::shared_ptr<DarodRun> run;
  {
    const std::lock_guard lock(m_mutex);
    run = m_run;
  }
  auto inside = DarodRun::enter(std::move(run));
  if (!inside) trace.refuse(logLevel::Error, "Not running");
  return inside;
}

// ---- connection

namespace {

/// The frame of joining and leaving.
struct Method {
  Method(const char* name, DarodRun::Inside inside) : name(name), inside(std::move(inside)) {
    KT_LOG(logLevel::Debug, "%s Method in >>>", name);
    if (!this->inside) KT_LOG(logLevel::Error, "VideoConnector is nullptr.");
  }
  ~Method() { KT_LOG(logLevel::Debug, "%s Method out <<<", name); }
  Method(const Method&) = delete;
  Method& operator=(const Method&) = delete;

  const char* const name;
  const DarodRun::Inside inside;
};

}  // namespace

bool RxDeridUzuviz::conferenceConnect(const DarodConferenceConnectParams& params) {
  const Method method("conferenceConnect", enter(nullptr));
  return method.inside && m_connections.connect(*method.inside, params);
}

void RxDeridUzuviz::conferenceDisconnect() {
  const Method method("conferenceDisconnect", enter(nullptr));
  if (method.inside) m_connections.disconnect(*method.inside);
}

rxcpp::observable<bool> RxDeridUzuviz::rxIsFreeToConnect() const { return m_connections.isFree.get_observable(); }
rxcpp::observable<std::shared_ptr<DarodIOConnectedResult>> RxDeridUzuviz::rxConnected() {
  return m_connections.connected.get_observable();
}
rxcpp::observable<std::shared_ptr<DarodIOConnectedResult>> RxDeridUzuviz::rxConnectedByLobbyConnect() {
  return m_connections.connectedByLobbyConnect.get_observable();
}
rxcpp::observable<std::shared_ptr<DarodIOConnectFailedResult>> RxDeridUzuviz::rxConnectFailed() {
  return m_connections.connectFailed.get_observable();
}
rxcpp::observable<std::shared_ptr<DarodIODisconnectResult>> RxDeridUzuviz::rxDisconnected() {
  return m_connections.disconnected.get_observable();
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
  if (!VirezIzidiziraSetWebProxyTransportAddress(inside->connector(), address, port)) {
    trace.log(logLevel::Error, "failed to set web proxy transport address");
    return;
  }
  VirezIzidiziraSetWebProxyAddressCredentials(inside->connector(), address, userName, password);
  trace.log(logLevel::Info, "\"%s\", \"%u\", \"%s\", \"%s\"", address.c_str(), port, userName.empty() ? "" : "****",
            password.empty() ? "" : "****");
}

// ---- statistics and bit rates

bool RxDeridUzuviz::readStatisticsInformation(KtDarodStatisticsInfo& statistics) {
  const Trace trace("RxDeridUzuviz::readStatisticsInformation() :");
  const auto inside = enter(nullptr);
  const auto text = inside ? VirezIzidiziraGetStatsJson(inside->connector()) : std::nullopt;
  return text && DarodStatisticsInfoParser::parse(statistics, *text);
}

bool RxDeridUzuviz::changeBitRate(const Trace& trace, bool (*set)(VirezIzidizira&, std::uint32_t),
                                  std::int32_t kbps) const {
  if (kbps < 0) {
    trace.refuse(logLevel::Error, "Invalid argument");
    return false;
  }
  const auto inside = enter(trace);
  return inside && set(inside->connector(), bitsPerSecond(kbps));
}
bool RxDeridUzuviz::readBitRate(const Trace& trace, std::uint32_t (*get)(VirezIzidizira&), std::uint32_t& kbps) const {
  const auto inside = enter(trace);
  if (inside) kbps = get(inside->connector()) >> 10;
  return static_cast<bool>(inside);
}

bool RxDeridUzuviz::changeMaxSendBitRateKbps(std::int32_t maxBitRate) {
  return changeBitRate({{"RxDeridUzuviz::changeMaxSendBitRateKbps() :"}, ". maxBitRate = %d kbps", maxBitRate},
                       VirezIzidiziraSetMaxSendBitRate, maxBitRate);
}
bool RxDeridUzuviz::changeMaxReceiveBitRateKbps(std::int32_t maxBitRate) {
  return changeBitRate({{"RxDeridUzuviz::changeMaxReceiveBitRateKbps() :"}, ". maxBitRate = %d kbps", maxBitRate},
                       VirezIzidiziraSetMaxReceiveBitRate, maxBitRate);
}
bool RxDeridUzuviz::getMaxSendBitRateKbps(std::uint32_t& kbps) {
  return readBitRate("RxDeridUzuviz::getMaxSendBitRateKbps() :", VirezIzidiziraGetMaxSendBitRate, kbps);
}
bool RxDeridUzuviz::getMaxReceiveBitRateKbps(std::uint32_t& kbps) {
  return readBitRate("RxDeridUzuviz::getMaxReceiveBitRateKbps() :", VirezIzidiziraGetMaxReceiveBitRate, kbps);
}

rxcpp::observable<DeridUzuvizAsyncErrorType> RxDeridUzuviz::rxAsyncError() { return m_asyncError.get_observable(); }

}  // namespace ovra5::core::conference
