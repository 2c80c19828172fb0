/*
 * Serves the portal calls of screen sharing on a private bus from one thread, taking node and
 * PipeWire connection from the portal reached earlier. The public methods only queue an order and
 * wake that thread, which runs the orders, then the calls on the bus, then answers an open
 * question if it may. So the plain members need no lock once the thread runs; only the order queue
 * and the list of calls are shared. The constructor must finish with the old bus before it renames
 * the session bus.
 */
#include "tests/zar/deriduzuviz/devices/fakeportal.h"

#include <unistd.h>

#include <cstdlib>

namespace test {

constexpr char kName[] = "org.freedesktop.portal.Desktop", kPath[] = "/org/freedesktop/portal/desktop",
               kSession[] = "/org/freedesktop/portal/desktop/session/1";

FakePortal::FakePortal()
    : real_([this](ZarWaiter::Time until, int descriptor) { return waiter_->wait(until, descriptor); }),
      busDaemon_({"dbus-daemon", "--nofork", "--print-address",
                  "--config-file=" + std::string(std::getenv("XDG_CONFIG_HOME")) + "/bus.conf",
                  "--address=unix:tmpdir=/tmp"}) {
  // This comes before the setenv below, while the environment still names the earlier bus.
  // sd_bus_open_user reads the variable, so it reaches the new daemon only after that line.
  real_.offer();  // a bus drops those who connect and say nothing
  setenv("DBUS_SESSION_BUS_ADDRESS", busDaemon_.readLine().value().c_str(), 1);
  EXPECT_GE(sd_bus_open_user(&bus_), 0);
  EXPECT_GE(sd_bus_add_fallback(bus_, nullptr, kPath, onCall, this), 0);
  EXPECT_GE(sd_bus_request_name(bus_, kName, 0), 0);
  thread_ = ZarStartThread(
      "FakePortal", [this](ZarWaiter& waiter) { run(waiter); },
      [](const std::string& error) { ADD_FAILURE() << error; }, waiter_);
}

// The order is queued before the wake, so the woken thread finds it. It runs later on that thread,
// so a caller can't assume its effect on return.
void FakePortal::perform(std::function<void()> order) {
  orders_.add(std::move(order));
  waiter_->wake();
}

void FakePortal::answer() {
  perform([this] { isAnswered_ = true; });
}
void FakePortal::endSharing() {
  perform([this] {
    sd_bus_message* signal = nullptr;
    sd_bus_message_new_signal(bus_, &signal, kSession, "org.freedesktop.portal.Session", "Closed");
    sd_bus_message_append(signal, "a{sv}", 0);
    sd_bus_send(bus_, signal, nullptr);
    sd_bus_message_unref(signal);
  });
}
void FakePortal::leave() {
  // Only the name is given up. The connection stays open, so comeBack can claim the name again.
  perform([this] { sd_bus_release_name(bus_, kName); });
}
void FakePortal::leaveAfterReply() {
  perform([this] { leavesNext_ = true; });
}
void FakePortal::comeBack() {
  perform([this] { sd_bus_request_name(bus_, kName, 0); });
}

void FakePortal::respond(const std::string& request, auto... results) {
  sd_bus_message* signal = nullptr;
  sd_bus_message_new_signal(bus_, &signal, request.c_str(), "org.freedesktop.portal.Request", "Response");
  // Response goes to the last asker alone, whereas Closed in endSharing has no destination and is
  // broadcast.
  sd_bus_message_set_destination(signal, asker_.c_str());
  // The 0 is the response code and the 2 counts dictionary entries: the token and one from
  // `results`. So `results` must form exactly one entry: a key, a type and its values.
  sd_bus_message_append(signal, "ua{sv}", 0, 2, "restore_token", "s", "the window", results...);
  sd_bus_send(bus_, signal, nullptr);
  sd_bus_message_unref(signal);
}

void FakePortal::run(ZarWaiter& waiter) {
  do {
    for (const auto& order : orders_.take()) order();
    while (sd_bus_process(bus_, nullptr) > 0) continue;
    // In a do-while, continue jumps to the condition, so this waits for the next event rather than
    // spinning.
    if (question_.empty() || !isAnswered_) continue;
    // The earlier portal is asked once; later sharings reuse the node.
    if (!node_) node_ = real_.ask(false, "").node;
    respond(std::exchange(question_, ""), "streams", "a(ua{sv})", 1, *node_, 0);
  } while (waiter.wait(ZarWaiter::Time::max(), sd_bus_get_fd(bus_)));
  sd_bus_flush_close_unref(bus_);
}

int FakePortal::onCall(sd_bus_message* call, void* portal, sd_bus_error*) {
  return static_cast<FakePortal*>(portal)->handle(call);
}

int FakePortal::handle(sd_bus_message* call) {
  const std::string member = sd_bus_message_get_member(call);
  if (member == "Get") return sd_bus_reply_method_return(call, "v", "u", 3);  // of the sources, and of cursors
  if (member == "OpenPipeWireRemote") {
    const int connection = real_.openPipeWire();
    const int result = sd_bus_reply_method_return(call, "h", connection);
    // sd-bus duplicates a descriptor appended as "h", so this one is still ours to close.
    close(connection);
    return result;
  }
  std::string heard = member;
  if (member == "SelectSources") {
    sd_bus_message_skip(call, "o");
    sd_bus_message_enter_container(call, 'a', "{sv}");
    while (sd_bus_message_enter_container(call, 'e', "sv") > 0) {
      const char *name = nullptr, *text = nullptr;
      std::uint32_t number = 0;
      sd_bus_message_read(call, "s", &name);
      // A variant of another type fails to read without being consumed, so the string can be tried
      // next. Strings other than restore_token are read but not noted.
      if (sd_bus_message_read(call, "v", "u", &number) > 0)
        heard += ' ' + std::string(name) + '=' + std::to_string(number);
      else if (sd_bus_message_read(call, "v", "s", &text) > 0 && name == std::string("restore_token"))
        heard += ' ' + std::string(name) + '=' + text;
      sd_bus_message_exit_container(call);
    }
  }
  calls.add(heard);
  if (member == "Close") {
    // A closed session's question is dropped, so a later answer() sends nothing for it.
    question_.clear();
    return sd_bus_reply_method_return(call, "");
  }

  const std::string request = kPath + ("/request/" + std::to_string(++requests_));
  asker_ = sd_bus_message_get_sender(call);
  if (std::exchange(leavesNext_, false)) {
    // The caller gets its request path but no Response, because the name is released right after
    // the reply.
    sd_bus_reply_method_return(call, "o", request.c_str());
    return sd_bus_release_name(bus_, kName);
  }
  if (member == "Start") {
    question_ = request;
  } else {  // the answer overtakes the reply
    respond(request, "session_handle", "s", kSession);
  }
  return sd_bus_reply_method_return(call, "o", request.c_str());
}

}  // namespace test
