#include "zar/emcp/connectioncheck.h"

#include <mutex>
#include <utility>

#include "base/zartask/handle.h"
#include "base/zartask/notifier.h"
#include "zar/conferenceserver/connmgr/connmgr.h"
#include "zar/conferenceserver/tls/tlstransport.h"
#include "zar/emcp/messages.h"

using namespace std::chrono_literals;
using Check = ZarCsEmcpConnectionCheck;
using Code = ZarCsEmcpConnectionCheckResult::Code;
using Connection = std::shared_ptr<ZarCsConnMgrConn>;

namespace {

constexpr auto kLimit = 5s;  // somebody who joins may be waiting for it
constexpr std::uint32_t kMessageId = 1;

/// Notes what the reply says, and gives its verdict in words.
const char* judge(std::string_view reply, const std::string& remoteId, ZarCsEmcpConnectionCheckResult& result) {
  const auto verdict = [&](Code code, const char* words) {
    result.resultCode = code;
    return words;
  };
  const auto message = ZarCsEmcpMessageConstruct(reply);
  if (!message) return verdict(Code::Unparsable, "message could not be parsed");
  result.remoteVersion = message->Version;
  result.remoteSenderId = message->SenderId;
  result.messageId = message->MessageId;
  result.messageType = static_cast<int>(message->body.index());
  const auto* body = std::get_if<ZarCsEmcpParserAcknowledgements>(&message->body);
  if (body) result.acknowledgementType = static_cast<int>(body->acknowledgement.index());

  if (message->MessageId != kMessageId) return verdict(Code::WrongTransaction, "message had wrong transaction id");
  if (!body) return verdict(Code::NoAcknowledgement, "message was not an acknowledgement");
  if (body->acknowledgement.index() != ZarCsEmcpParserAcknowledgements::kConnCheck)
    return verdict(Code::OtherAcknowledgement, "message was not a ConnCheck acknowledgement");
  result.versionIncompatible = !ZarCsEmcpVersionIsCompatible(message->Version);
  result.remoteIdMismatch = !remoteId.empty() && remoteId != message->SenderId;
  if (result.versionIncompatible) return verdict(Code::Acknowledged, "EMCP version not compatible");
  if (result.remoteIdMismatch) return verdict(Code::Acknowledged, "remote id does not match the expected one");
  return verdict(Code::Acknowledged, "ConnCheck acknowledgement received");
}

}  // namespace

struct ZarCsEmcpConnectionCheck : std::enable_shared_from_this<Check> {
  enum class State { NotStarted, Connecting, Waiting, Done };

  /// For callbacks: calls the member under the lock, as long as the check is under way.
  template <class... Arguments>
  auto whileRunning(void (Check::*member)(Arguments...)) {
    return [weak = weak_from_this(), member](Arguments... arguments) {
      const auto self = weak.lock();
      if (!self) return;
      const ZarNotifier::Lock guard(self->notifier, self->lock);
      if (self->state != State::Done) std::invoke(member, *self, arguments...);
    };
  }

  void established(const Connection& connection) {
    state = State::Waiting;
    result.localAddress = ZarCsConnMgrConnGetLocalAddressStr(*connection).value_or("");
    result.remoteAddress = ZarCsConnMgrConnGetRemoteAddressStr(*connection).value_or("");
    const auto text =
        ZarCsEmcpMessageWrite(kMessageId, epId, ZarCsEmcpParserNotifications{ZarCsEmcpParserConnCheckNot{}});
    if (ZarCsConnMgrConnSendMsg(*connection, text)) return;
    result.resultCode = Code::SendFailed;
    finish("ConnCheck message could not be sent");
  }

  void received(const Connection&, std::string_view reply) { finish(judge(reply, remoteId, result)); }

  void closed(const Connection& connection, int reason) {
    if (state == State::Waiting) {
      result.resultCode = Code::Closed;
      return finish("connection closed while waiting for ConnCheck acknowledgement");
    }
    result.connectFailed = true;
    result.hostNameFailed = reason == kZarCsTlsHostNameMismatch;
    if (result.hostNameFailed) return finish("Connection failed certificate host name validation");
    result.verifyResult = ZarCsConnMgrConnGetVerifyResult(*connection);
    result.certificateFailed = result.verifyResult != 0;
    finish(result.certificateFailed ? ZarCsTlsGetVerifyErrorString(result.verifyResult) : "connection attempt failed");
  }

  void expired() {
    result.connectFailed = state == State::Connecting;
    result.resultCode = Code::TooSlow;
    finish(result.connectFailed ? "connection took too long" : "no acknowledgement message received");
  }

  void finish(const char* verdict) {
    const bool success =
        result.resultCode == Code::Acknowledged && !result.versionIncompatible && !result.remoteIdMismatch;
    ZAR_LOG(ZarCsEmcpLog, Info, "ZarCsEmcpConnectionCheck: %p check complete (succeeded = %d): %s",
            static_cast<void*>(this), success, verdict);
    end();
    notifier.post([callback = callback, success, result = result] { callback(success, result); });
  }

  void end() {
    state = State::Done;
    clock->cancel(timer);
    ZarCsConnMgrStop(*connections);
  }

  std::string epId;
  std::shared_ptr<ovra5::Clock> clock;
  std::shared_ptr<ZarCsConnMgr> connections;
  ZarCsEmcpConnectionCheckCallback callback;
  ZarNotifier notifier;

  std::mutex lock;
  State state = State::NotStarted;
  std::string remoteId;
  ovra5::Clock::TaskId timer;
  ZarCsEmcpConnectionCheckResult result;
};

std::shared_ptr<Check> ZarCsEmcpConnectionCheckConstruct(const std::string& epId, const ZarCsNetwork& network,
                                                         ZarCsEmcpConnectionCheckCallback callback) {
  if (epId.empty() || !callback) return nullptr;
  auto check = std::make_shared<Check>();
  check->connections = ZarCsConnMgrConstruct(network);
  if (!check->connections) {
    ZAR_LOG(ZarCsEmcpLog, Error, "ZarCsEmcpConnectionCheckConstruct: ZarCsConnMgrConstruct failed");
    return nullptr;
  }
  check->epId = epId;
  check->clock = network.clock;
  check->callback = std::move(callback);
  ZarCsConnMgrStart(*check->connections);
  return ZarHandleConstruct(std::move(check), ZarCsEmcpConnectionCheckStop);
}

bool ZarCsEmcpConnectionCheckStart(Check& check, const std::string& remoteId, const std::string& destAddress,
                                   const std::optional<ZarCsTlsSettings>& tls) {
  const auto refuse = [&](const char* why) {
    ZAR_LOG(ZarCsEmcpLog, Error, "ZarCsEmcpConnectionCheckStart %p failed: %s", static_cast<void*>(&check), why);
    return false;
  };
  if (destAddress.empty()) return refuse("invalid destination address");
  const std::lock_guard guard(check.lock);
  if (check.state != Check::State::NotStarted) return refuse("Connection Check already started");
  ZAR_LOG(ZarCsEmcpLog, Info, "ZarCsEmcpConnectionCheckStart: %p Starting with remoteId=%s, destAddress=%s, useTls=%d",
          static_cast<void*>(&check), remoteId.empty() ? "NULL" : remoteId.c_str(), destAddress.c_str(),
          tls.has_value());
  if (!ZarCsConnMgrEstablishConn(*check.connections, {destAddress, tls},
                                 {check.whileRunning(&Check::established), check.whileRunning(&Check::closed),
                                  check.whileRunning(&Check::received)}))
    return refuse(tls ? "EstablishConnSecure failed." : "EstablishConn failed.");
  check.state = Check::State::Connecting;
  check.remoteId = remoteId;
  check.timer = check.clock->callAt(check.clock->now() + kLimit, check.whileRunning(&Check::expired));
  return true;
}

void ZarCsEmcpConnectionCheckStop(Check& check) {
  {
    const std::lock_guard guard(check.lock);
    check.end();
  }
  check.notifier.close();
}
