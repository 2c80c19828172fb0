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
    std::string name = std::filesystem::temp_directory_path() / "darodXXXXXX";
    const int file = ::mkstemp(name.data());
    if (file < 0) throw std::runtime_error("There is no file for the conferencing stack's log");
    ::close(file);
    path = name;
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
  KT_LOG(logLevel::Info, "Conferencing stack %s, log file %s", VirezIzidiziraGetVersion().c_str(),
         stack->log.path.c_str());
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

RxDeridUzuviz::~RxDeridUzuviz() { stop(); }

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
    if (!VirezIzidiziraRegisterLogEventListener(run->connector(), onStackLog, currentLogFilter()))
      KT_LOG(logLevel::Error, "Failed to register a log event listener");
    VirezIzidiziraReportLocalParticipantOnJoined(run->connector(), true);

    m_cameras.start(*run);
    m_microphones.start(*run);
    m_speakers.start(*run);
    m_monitors.start(*run);
    m_windowShares.start(*run);
    m_virtualWindowShares.start(*run);
    processVoice(*run);

    mute(run->connector());
    m_connections.isFree.on_next(true);  // an end that the last run was stopped over has gone unheard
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

DarodRun::Inside RxDeridUzuviz::enter(const char* command) const {
  std::shared_ptr<DarodRun> run;
  {
    const std::lock_guard lock(m_mutex);
    run = m_run;
  }
  auto inside = DarodRun::enter(std::move(run));
  if (!inside) KT_LOG(logLevel::Error, "RxDeridUzuviz::%s() Not running", command);
  return inside;
}

// ---- connection

bool RxDeridUzuviz::conferenceConnect(const DarodConferenceConnectParams& params) {
  const auto inside = enter("conferenceConnect");
  const bool isAccepted = inside && m_connections.connect(*inside, params);
  KT_LOG(logLevel::Info, "RxDeridUzuviz::conferenceConnect() %s", isAccepted ? "succeeded" : "failed");
  return isAccepted;
}

void RxDeridUzuviz::conferenceDisconnect() {
  if (const auto inside = enter("conferenceDisconnect")) m_connections.disconnect(*inside);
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

namespace {

using Switch = bool (*)(VirezIzidizira&, bool);

bool changeTransport(const DarodRun::Inside& inside, const char* transport, Switch set, bool enable) {
  const bool isSet = inside && set(inside->connector(), enable);
  KT_LOG(logLevel::Info, "%s transport %s : %s", transport, enable ? "enable" : "disable",
         isSet ? "succeeded" : "failed");
  return isSet;
}

}  // namespace

bool RxDeridUzuviz::changeTcpTransportEnable(bool enable) {
  return changeTransport(enter("changeTcpTransportEnable"), "TCP", VirezIzidiziraSetTCPTransport, enable);
}
bool RxDeridUzuviz::changeUdpTransportEnable(bool enable) {
  return changeTransport(enter("changeUdpTransportEnable"), "UDP", VirezIzidiziraSetUDPTransport, enable);
}
bool RxDeridUzuviz::changeWebProxyTransportEnable(bool enable) {
  return changeTransport(enter("changeWebProxyTransportEnable"), "Web proxy", VirezIzidiziraSetWebProxyTransport,
                         enable);
}

void RxDeridUzuviz::changeWebProxyAddress(const std::string& address, std::uint32_t port, const std::string& userName,
                                          const std::string& password) {
  const auto inside = enter("changeWebProxyAddress");
  if (!inside) return;
  if (!VirezIzidiziraSetWebProxyTransportAddress(inside->connector(), address, port)) {
    KT_LOG(logLevel::Error, "Failed to set the web proxy's address");
    return;
  }
  VirezIzidiziraSetWebProxyAddressCredentials(inside->connector(), address, userName, password);
  KT_LOG(logLevel::Info, "Web proxy \"%s\", \"%u\", \"%s\", \"%s\"", address.c_str(), port,
         userName.empty() ? "" : "****", password.empty() ? "" : "****");
}

// ---- statistics and bit rates

bool RxDeridUzuviz::readStatisticsInformation(KtDarodStatisticsInfo& statistics) {
  const auto inside = enter("readStatisticsInformation");
  const auto text = inside ? VirezIzidiziraGetStatsJson(inside->connector()) : std::nullopt;
  return text && DarodStatisticsInfoParser::parse(statistics, *text);
}

bool RxDeridUzuviz::changeMaxSendBitRateKbps(std::int32_t maxBitRate) {
  const auto inside = enter("changeMaxSendBitRateKbps");
  return inside && maxBitRate >= 0 && VirezIzidiziraSetMaxSendBitRate(inside->connector(), bitsPerSecond(maxBitRate));
}
bool RxDeridUzuviz::changeMaxReceiveBitRateKbps(std::int32_t maxBitRate) {
  const auto inside = enter("changeMaxReceiveBitRateKbps");
  return inside && maxBitRate >= 0 &&
         VirezIzidiziraSetMaxReceiveBitRate(inside->connector(), bitsPerSecond(maxBitRate));
}
bool RxDeridUzuviz::getMaxSendBitRateKbps(std::uint32_t& kbps) {
  const auto inside = enter("getMaxSendBitRateKbps");
  if (inside) kbps = VirezIzidiziraGetMaxSendBitRate(inside->connector()) >> 10;
  return static_cast<bool>(inside);
}
bool RxDeridUzuviz::getMaxReceiveBitRateKbps(std::uint32_t& kbps) {
  const auto inside = enter("getMaxReceiveBitRateKbps");
  if (inside) kbps = VirezIzidiziraGetMaxReceiveBitRate(inside->connector()) >> 10;
  return static_cast<bool>(inside);
}

rxcpp::observable<DeridUzuvizAsyncErrorType> RxDeridUzuviz::rxAsyncError() { return m_asyncError.get_observable(); }

}  // namespace ovra5::core::conference
