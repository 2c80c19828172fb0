// The desktop portal, where a Wayland desktop has the person choose what is shared. Only this module includes it.
#pragma once

#include <systemd/sd-bus.h>

#include <cstdint>
#include <functional>
#include <initializer_list>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <variant>

#include "platform/thread/activity.h"

/// A connection to the session bus, for one thread at a time. Closing it ends what was asked for. Its operations throw
/// when there is no bus, when the answer is no, and when `wait` has given up.
class ZarDesktopPortal {
 public:
  /// Until the descriptor can be read, the time has come or somebody wakes it. False when nobody waits any more.
  using Wait = std::function<bool(ZarWaiter::Time until, int descriptor)>;
  struct Offer {
    bool screens = false, windows = false;
  };
  struct Choice {
    std::uint32_t node = 0;  ///< of PipeWire, which has its pictures
    std::string token{};     ///< for the next time, if the desktop gives one
  };

  explicit ZarDesktopPortal(Wait wait);
  ~ZarDesktopPortal();

  /// What the person can choose from; nothing without a portal. The first call has the bus start the portal. Once that
  /// has exited, a call some seconds later does so again: it may have crashed, and no other program may need it.
  Offer offer();
  /// Waits once. True when it is worth while to ask for the offer again.
  bool awaitChange();

  /// Asks the person, however long that takes, unless the token says what to share. A screen's token can be kept for
  /// good, a window's for as long as this program runs.
  Choice ask(bool forWindow, const std::string& token);
  /// A connection to PipeWire that reaches what was chosen; the caller closes it.
  int openPipeWire();

  int descriptor() const;
  /// To be called when the descriptor can be read. Throws when the desktop has ended the sharing.
  void process();

 private:
  struct Release {
    void operator()(sd_bus* bus) const;
    void operator()(sd_bus_message* message) const;
  };
  using Message = std::unique_ptr<sd_bus_message, Release>;
  using Arguments = std::initializer_list<std::pair<char, const char*>>;
  using Options = std::map<std::string, std::variant<std::uint32_t, std::string>>;

  static int onOwnerChanged(sd_bus_message* signal, void* portal, sd_bus_error*);
  static int onResponse(sd_bus_message* signal, void* portal, sd_bus_error*);
  static int onClosed(sd_bus_message* signal, void* portal, sd_bus_error*);

  Message begin(const char* interface, const char* member, Arguments arguments) const;
  void add(const Message& call, const Options& options) const;
  Message call(const Message& call, std::chrono::microseconds limit = {});
  Message request(const char* member, Arguments arguments, Options options);
  void close(const char* interface, const std::string& path);
  void awaitOnce(ZarWaiter::Time latest = ZarWaiter::Time::max());

  const Wait wait_;
  std::unique_ptr<sd_bus, Release> bus_;
  bool hasChanged_ = false;
  /// When the bus is to start the portal, and when that may be after it has gone.
  ZarWaiter::Time nextStart_ = ZarWaiter::Time::min(), earliestStart_ = ZarWaiter::Time::min();
  std::string owner_;                   ///< the unique bus name that answered the last request
  std::optional<std::string> present_;  ///< the one that has the portal's name now; nothing until that changes
  std::string request_, session_;
  bool isClosed_ = false;
  std::map<std::pair<std::string, std::string>, Message> responses_;  ///< by sender and request
};

/// Calls `refresh` with what the portal offers, first, after its changes and whenever the waiter is woken, until that
/// is stopped.
void ZarDesktopPortalWatch(ZarWaiter& waiter, const std::function<void(const ZarDesktopPortal::Offer&)>& refresh);
