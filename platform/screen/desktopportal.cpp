#include "platform/screen/desktopportal.h"

#include <fcntl.h>

#include <algorithm>
#include <stdexcept>
#include <string_view>
#include <system_error>

using namespace std::chrono_literals;
using std::chrono::steady_clock;

namespace {

constexpr char kPortal[] = "org.freedesktop.portal.Desktop", kPath[] = "/org/freedesktop/portal/desktop";
constexpr char kScreenCast[] = "org.freedesktop.portal.ScreenCast", kRequest[] = "org.freedesktop.portal.Request",
               kSession[] = "org.freedesktop.portal.Session";
constexpr std::uint32_t kMonitors = 1, kWindows = 2;  // kinds of sources
constexpr std::uint32_t kCursorInPicture = 2;
constexpr std::uint32_t kWhileWeRun = 1, kUntilRevoked = 2;  // how long a choice is remembered
constexpr std::uint32_t kRefused = 1;                        // a response
constexpr auto kLongestStart = 3s;                           // of the portal; the X windows are listed after it
constexpr auto kRetryTime = 2s;
constexpr auto kTimeToComeBack = 3s;       // by itself, as after an update
constexpr auto kTimeBetweenStarts = 1min;  // of a portal that crashes again and again

int check(int result) {
  if (result < 0) throw std::system_error(-result, std::generic_category(), "the session bus");
  return result;
}

std::string text(const char* given) { return given ? given : ""; }

std::string readText(sd_bus_message* from) {
  const char* value = nullptr;
  check(sd_bus_message_read(from, "v", "s", &value));
  return text(value);
}

/// Calls `take` with each name; it reads the value, or gives false.
template <class Take>
void readOptions(sd_bus_message* from, Take take) {
  check(sd_bus_message_enter_container(from, 'a', "{sv}"));
  while (check(sd_bus_message_enter_container(from, 'e', "sv")) > 0) {
    const char* name = nullptr;
    check(sd_bus_message_read(from, "s", &name));
    if (!take(std::string_view(name))) check(sd_bus_message_skip(from, "v"));
    check(sd_bus_message_exit_container(from));
  }
  check(sd_bus_message_exit_container(from));
}

std::optional<std::uint32_t> readFirstNode(sd_bus_message* from) {
  std::optional<std::uint32_t> first;
  check(sd_bus_message_enter_container(from, 'v', "a(ua{sv})"));
  check(sd_bus_message_enter_container(from, 'a', "(ua{sv})"));
  while (check(sd_bus_message_enter_container(from, 'r', "ua{sv}")) > 0) {
    std::uint32_t node = 0;
    check(sd_bus_message_read(from, "u", &node));
    if (!first) first = node;
    check(sd_bus_message_skip(from, "a{sv}"));
    check(sd_bus_message_exit_container(from));
  }
  check(sd_bus_message_exit_container(from));
  check(sd_bus_message_exit_container(from));
  return first;
}

}  // namespace

void ZarDesktopPortal::Release::operator()(sd_bus* bus) const { sd_bus_flush_close_unref(bus); }
void ZarDesktopPortal::Release::operator()(sd_bus_message* message) const { sd_bus_message_unref(message); }

ZarDesktopPortal::ZarDesktopPortal(Wait wait) : wait_(std::move(wait)) {
  sd_bus* bus = nullptr;
  check(sd_bus_open_user(&bus));
  bus_.reset(bus);
  const auto listen = [&](const std::string& rule, sd_bus_message_handler_t handler) {
    check(sd_bus_add_match_async(bus, nullptr, ("type='signal'," + rule).c_str(), handler, nullptr, this));
  };
  listen("sender='org.freedesktop.DBus',member='NameOwnerChanged',arg0='" + std::string(kPortal) + '\'',
         onOwnerChanged);
  // Answers are signals, and may come before the reply to the call that asked.
  const std::string ofPortal = "sender='" + std::string(kPortal) + "',interface='";
  listen(ofPortal + kRequest + "',member='Response'", onResponse);
  listen(ofPortal + kSession + "',member='Closed'", onClosed);
}

ZarDesktopPortal::~ZarDesktopPortal() {
  close(kRequest, request_);
  close(kSession, session_);
}

void ZarDesktopPortal::close(const char* interface, const std::string& path) {
  if (!path.empty())
    sd_bus_call_method_async(bus_.get(), nullptr, kPortal, path.c_str(), interface, "Close", nullptr, nullptr, "");
}

int ZarDesktopPortal::onOwnerChanged(sd_bus_message* signal, void* portal, sd_bus_error*) {
  auto& self = *static_cast<ZarDesktopPortal*>(portal);
  const char *name, *before, *after;
  if (sd_bus_message_read(signal, "sss", &name, &before, &after) < 0) return 0;
  self.hasChanged_ = true;
  self.present_ = after;
  self.nextStart_ =
      *after ? ZarWaiter::Time::max() : std::max(steady_clock::now() + kTimeToComeBack, self.earliestStart_);
  return 0;
}

int ZarDesktopPortal::onResponse(sd_bus_message* signal, void* portal, sd_bus_error*) {
  auto& responses = static_cast<ZarDesktopPortal*>(portal)->responses_;
  responses[{text(sd_bus_message_get_sender(signal)), text(sd_bus_message_get_path(signal))}].reset(
      sd_bus_message_ref(signal));
  return 0;
}

int ZarDesktopPortal::onClosed(sd_bus_message* signal, void* portal, sd_bus_error*) {
  auto& self = *static_cast<ZarDesktopPortal*>(portal);
  if (self.owner_ == text(sd_bus_message_get_sender(signal)) && self.session_ == text(sd_bus_message_get_path(signal)))
    self.isClosed_ = true;
  return 0;
}

int ZarDesktopPortal::descriptor() const { return check(sd_bus_get_fd(bus_.get())); }

void ZarDesktopPortal::process() {
  while (check(sd_bus_process(bus_.get(), nullptr)) > 0) continue;
  const bool hasGone = !owner_.empty() && present_.value_or(owner_) != owner_;
  if (hasGone || isClosed_) throw std::runtime_error("the desktop has ended the sharing");
}

void ZarDesktopPortal::awaitOnce(ZarWaiter::Time latest) {
  std::uint64_t limit = 0;
  check(sd_bus_get_timeout(bus_.get(), &limit));
  if (limit != UINT64_MAX) latest = std::min(latest, ZarWaiter::Time(std::chrono::microseconds(limit)));
  if (!wait_(latest, descriptor())) throw std::runtime_error("nobody waits for the portal any more");
  process();
}

bool ZarDesktopPortal::awaitChange() {
  if (!hasChanged_) awaitOnce(nextStart_);
  return std::exchange(hasChanged_, false) || steady_clock::now() >= nextStart_;
}

ZarDesktopPortal::Message ZarDesktopPortal::begin(const char* interface, const char* member,
                                                  Arguments arguments) const {
  sd_bus_message* call = nullptr;
  check(sd_bus_message_new_method_call(bus_.get(), &call, kPortal, kPath, interface, member));
  Message owner(call);
  for (const auto& [type, value] : arguments) check(sd_bus_message_append_basic(call, type, value));
  return owner;
}

void ZarDesktopPortal::add(const Message& call, const Options& options) const {
  check(sd_bus_message_open_container(call.get(), 'a', "{sv}"));
  for (const auto& [name, value] : options) {
    const auto* const number = std::get_if<std::uint32_t>(&value);
    check(number ? sd_bus_message_append(call.get(), "{sv}", name.c_str(), "u", *number)
                 : sd_bus_message_append(call.get(), "{sv}", name.c_str(), "s", std::get<std::string>(value).c_str()));
  }
  check(sd_bus_message_close_container(call.get()));
}

/// The reply may be an error.
ZarDesktopPortal::Message ZarDesktopPortal::call(const Message& call, std::chrono::microseconds limit) {
  struct Unlisten {
    void operator()(sd_bus_slot* slot) const { sd_bus_slot_unref(slot); }
  };
  Message reply;
  const auto keep = [](sd_bus_message* message, void* reply, sd_bus_error*) {
    static_cast<Message*>(reply)->reset(sd_bus_message_ref(message));
    return 0;
  };
  sd_bus_slot* slot = nullptr;
  check(sd_bus_call_async(bus_.get(), &slot, call.get(), keep, &reply, limit.count()));
  const std::unique_ptr<sd_bus_slot, Unlisten> listening(slot);
  while (!reply) awaitOnce();
  return reply;
}

ZarDesktopPortal::Message ZarDesktopPortal::request(const char* member, Arguments arguments, Options options) {
  const auto call = begin(kScreenCast, member, arguments);
  options["handle_token"] = "ktlite" + std::string(member);
  add(call, options);
  const auto reply = this->call(call);
  if (const auto* const error = sd_bus_message_get_error(reply.get()))
    throw std::runtime_error("the desktop's portal says: " + text(error->message));
  const char* path = nullptr;
  check(sd_bus_message_read(reply.get(), "o", &path));
  owner_ = text(sd_bus_message_get_sender(reply.get()));
  request_ = path;
  process();  // the portal may have exited right after its reply
  while (!responses_.contains({owner_, request_})) awaitOnce();
  auto response = std::move(responses_.extract({owner_, std::exchange(request_, "")}).mapped());
  std::uint32_t outcome = 0;
  check(sd_bus_message_read(response.get(), "u", &outcome));
  if (outcome != 0)
    throw std::runtime_error(outcome == kRefused ? "the sharing was refused" : "the desktop was unable to share");
  return response;
}

ZarDesktopPortal::Offer ZarDesktopPortal::offer() {
  const auto question =
      begin("org.freedesktop.DBus.Properties", "Get", {{'s', kScreenCast}, {'s', "AvailableSourceTypes"}});
  const bool starts = steady_clock::now() >= nextStart_;
  if (starts) earliestStart_ = std::exchange(nextStart_, ZarWaiter::Time::max()) + kTimeBetweenStarts;
  check(sd_bus_message_set_auto_start(question.get(), starts));
  const auto reply = call(question, kLongestStart);
  std::uint32_t kinds = 0;
  if (!sd_bus_message_is_method_error(reply.get(), nullptr)) check(sd_bus_message_read(reply.get(), "v", "u", &kinds));
  return {.screens = (kinds & kMonitors) != 0, .windows = (kinds & kWindows) != 0};
}

ZarDesktopPortal::Choice ZarDesktopPortal::ask(bool forWindow, const std::string& token) {
  const auto created = request("CreateSession", {}, {{"session_handle_token", "ktlite"}});
  readOptions(created.get(), [&](std::string_view name) {
    if (name != "session_handle") return false;
    session_ = readText(created.get());
    return true;
  });

  Options options{{"types", forWindow ? kWindows : kMonitors}};
  const auto modes =
      call(begin("org.freedesktop.DBus.Properties", "Get", {{'s', kScreenCast}, {'s', "AvailableCursorModes"}}));
  if (std::uint32_t known = 0; !sd_bus_message_is_method_error(modes.get(), nullptr)) {
    check(sd_bus_message_read(modes.get(), "v", "u", &known));
    if (known & kCursorInPicture) options["cursor_mode"] = kCursorInPicture;
  }
  options["persist_mode"] = forWindow ? kWhileWeRun : kUntilRevoked;
  if (!token.empty()) options["restore_token"] = token;
  request("SelectSources", {{'o', session_.c_str()}}, options);

  const auto started = request("Start", {{'o', session_.c_str()}, {'s', ""}}, {});
  std::optional<std::uint32_t> node;
  Choice choice;
  readOptions(started.get(), [&](std::string_view name) {
    if (name == "streams") node = readFirstNode(started.get());
    if (name == "restore_token") choice.token = readText(started.get());
    return name == "streams" || name == "restore_token";
  });
  if (!node) throw std::runtime_error("the desktop shares nothing");
  choice.node = *node;
  return choice;
}

int ZarDesktopPortal::openPipeWire() {
  const auto call = begin(kScreenCast, "OpenPipeWireRemote", {{'o', session_.c_str()}});
  add(call, {});
  const auto reply = this->call(call);
  int connection = -1;
  check(sd_bus_message_read(reply.get(), "h", &connection));
  const int own = fcntl(connection, F_DUPFD_CLOEXEC, 0);
  if (own < 0) throw std::system_error(errno, std::generic_category(), "the connection to PipeWire");
  return own;
}

void ZarDesktopPortalWatch(ZarWaiter& waiter, const std::function<void(const ZarDesktopPortal::Offer&)>& refresh) {
  do {
    try {
      ZarDesktopPortal portal([&](ZarWaiter::Time until, int descriptor) { return waiter.wait(until, descriptor); });
      while (true) {
        const auto offer = portal.offer();
        do refresh(offer);
        while (!portal.awaitChange());
      }
    } catch (const std::exception&) {  // there is no bus, it has gone, or this is to end
      refresh({});
    }
  } while (waiter.sleepUntil(steady_clock::now() + kRetryTime));
}
