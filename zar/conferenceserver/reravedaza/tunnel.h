// One UDP socket at the relay, and the stream that leads to it: has it made, pings, and moves it to a new stream when
// the old one breaks or turns slow. Only this module's own files include it.
#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string_view>

#include "base/zartask/notifier.h"
#include "zar/conferenceserver/reravedaza/command.h"
#include "zar/conferenceserver/reravedaza/ping.h"
#include "zar/conferenceserver/tls/proxyserver.h"

class ZarCsReravEdazaTunnel : public std::enable_shared_from_this<ZarCsReravEdazaTunnel> {
 public:
  /// Its events come one at a time, in order with posted tasks, and without a lock.
  class Listener {
   public:
    virtual ~Listener() = default;
    virtual void created() = 0;
    virtual void datagram(std::string_view source, std::string_view data) = 0;
    /// Before or after `created`. Nothing follows.
    virtual void failed(int status) = 0;
  };

  ZarCsReravEdazaTunnel(const ZarCsProxyLeg& leg, std::shared_ptr<ovra5::Clock> clock, std::uint16_t wishedPort);
  ~ZarCsReravEdazaTunnel();

  /// Only the first call counts. It comes before `post`.
  void open(std::weak_ptr<Listener> listener);
  /// Asks the relay to pass on what arrives; now, or as soon as there is a socket and a stream.
  void startReceiving();
  bool send(std::string_view destination, std::span<const std::string_view> parts);
  void post(std::function<void()> task);
  void close();

  /// The relay's side, once it is known.
  std::optional<ZarTransportAddress> address() const;
  void setDscp(int value) { socket_->setDscp(value); }

 private:
  struct Leg;
  enum class State { New, Creating, Created, Ended };

  void legConnected(Leg& leg, int status);
  void legReceived(Leg& leg, std::string_view packet);
  void legGarbled(Leg& leg, int status);
  void legClosed(Leg& leg, int status);

  // These run under the lock.
  void tick();
  std::shared_ptr<Leg> dial();
  /// The first stream has failed with that status before there was a socket.
  void dialAgain(int status);
  void handleCreation(const ZarCsReravEdazaCommand& command);
  void handle(const ZarCsReravEdazaCommand& command);
  void judgePing(std::uint32_t number);
  void replace();
  void switchToPending();
  void sendStart();
  void tickAfter(std::chrono::nanoseconds time);
  void fail(int status);
  void end();
  void drop(std::shared_ptr<Leg>& leg);

  const ZarTransportAddress relay_;
  const std::shared_ptr<ZarSocket> socket_;
  const std::shared_ptr<ovra5::Clock> clock_;
  const std::uint16_t wishedPort_;
  ZarNotifier afterwards_;

  mutable std::mutex lock_;
  State state_ = State::New;
  std::weak_ptr<Listener> listener_;
  // The first stream. All events take their turn on it, also after it has closed.
  std::shared_ptr<ZarConnection> eventQueue_;
  std::shared_ptr<Leg> current_;
  std::shared_ptr<Leg> pending_;   // a replacement that is connecting
  std::shared_ptr<Leg> replaced_;  // kept until the relay confirms the move, lest it give the socket up
  ovra5::Clock::Time dialled_;     // the latest stream
  bool wasDialledAgain_ = false;   // the first one
  std::optional<ZarTransportAddress> address_;
  bool wantsStart_ = false;
  bool isStartAnswered_ = false;
  ZarCsReravEdazaPing ping_;
  ovra5::Clock::TaskId timer_;
  unsigned timerNumber_ = 0;
};
