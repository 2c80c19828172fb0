#include "platform/screen/xconnection.h"

#include "platform/displays/connect.h"

using namespace std::chrono_literals;
using std::chrono::steady_clock;

namespace {

constexpr std::uint32_t kMostPropertyWords = 4096;
constexpr auto kRetryTime = 2s;
// Events come in bursts, as when a window is dragged.
constexpr auto kLeastTimeBetweenRefreshes = 50ms;

}  // namespace

std::shared_ptr<ZarXConnection> ZarXConnection::open() {
  int screenNumber = 0;
  const std::shared_ptr<ZarXConnection> self(new ZarXConnection(ovra5::platform::connectToDisplayServer(screenNumber)));
  if (!self->isAlive()) return nullptr;
  auto screens = xcb_setup_roots_iterator(xcb_get_setup(self->get()));
  for (int i = 0; i < screenNumber && screens.rem > 0; ++i) xcb_screen_next(&screens);
  if (screens.rem <= 0) return nullptr;
  self->root_ = screens.data->root;
  return self;
}

bool ZarXConnection::has(xcb_extension_t& extension) const {
  const auto* const data = xcb_get_extension_data(connection_, &extension);
  return data && data->present;
}

bool ZarXConnection::succeeds(xcb_void_cookie_t request) const {
  const std::unique_ptr<xcb_generic_error_t, decltype(&std::free)> error(xcb_request_check(connection_, request),
                                                                         &std::free);
  return !error && isAlive();
}

xcb_atom_t ZarXConnection::atom(const std::string& name) {
  {
    const std::lock_guard guard(lock_);
    if (const auto known = atoms_.find(name); known != atoms_.end()) return known->second;
  }
  const auto reply = ask(xcb_intern_atom, xcb_intern_atom_reply, false, name.size(), name.c_str());
  if (!reply) return XCB_ATOM_NONE;
  const std::lock_guard guard(lock_);
  return atoms_[name] = reply->atom;
}

std::optional<std::string> ZarXConnection::text(xcb_window_t window, const std::string& property) {
  const auto reply = ask(xcb_get_property, xcb_get_property_reply, false, window, atom(property),
                         XCB_GET_PROPERTY_TYPE_ANY, 0, kMostPropertyWords);
  if (!reply || reply->format != 8) return std::nullopt;
  const std::string bytes(static_cast<const char*>(xcb_get_property_value(reply.get())),
                          xcb_get_property_value_length(reply.get()));
  if (reply->type == atom("UTF8_STRING")) return bytes;
  std::string utf8;  // the older types are Latin-1, or begin as that
  for (const unsigned char letter : bytes) {
    if (letter >= 0x80) utf8 += static_cast<char>(0xC0 | letter >> 6);
    utf8 += static_cast<char>(letter < 0x80 ? letter : 0x80 | (letter & 0x3F));
  }
  return utf8;
}

std::vector<std::uint32_t> ZarXConnection::numbers(xcb_window_t window, const std::string& property) {
  const auto reply = ask(xcb_get_property, xcb_get_property_reply, false, window, atom(property),
                         XCB_GET_PROPERTY_TYPE_ANY, 0, kMostPropertyWords);
  if (!reply || reply->format != 32) return {};
  const auto* const first = static_cast<const std::uint32_t*>(xcb_get_property_value(reply.get()));
  return {first, first + reply->value_len};
}

bool ZarXConnection::takeEvents() {
  bool wereAny = false;
  for (xcb_generic_event_t* event; (event = xcb_poll_for_event(connection_)); wereAny = true) std::free(event);
  return wereAny;
}

void ZarXWatch(ZarWaiter& waiter, const std::function<void(ZarXConnection&)>& subscribe,
               const std::function<void(const std::shared_ptr<ZarXConnection>&)>& refresh,
               const std::function<void()>& clear) {
  do {
    // Events have a connection to themselves: a thread that waits for a reply would read them off the socket.
    const auto events = ZarXConnection::open();
    const auto questions = events ? ZarXConnection::open() : nullptr;
    if (!questions) continue;
    subscribe(*events);
    for (bool goesOn = true; goesOn && events->isAlive() && questions->isAlive();) {
      refresh(questions);
      goesOn = waiter.sleepUntil(steady_clock::now() + kLeastTimeBetweenRefreshes);
      while (goesOn && !events->takeEvents() && events->isAlive())
        goesOn = waiter.wait(ZarWaiter::Time::max(), xcb_get_file_descriptor(events->get()));
    }
    clear();
  } while (waiter.sleepUntil(steady_clock::now() + kRetryTime));
}
