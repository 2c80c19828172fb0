#include "platform/audio/pulseconnection.h"

#include <algorithm>

namespace {

constexpr pa_usec_t kLongestWait = 5 * PA_USEC_PER_SEC;

using Devices = std::vector<ZarPulseConnection::Device>;

std::string textOf(const char* text) { return text ? text : ""; }

void addSource(pa_context*, const pa_source_info* source, int, void* devices) {
  if (source && source->monitor_of_sink == PA_INVALID_INDEX)
    static_cast<Devices*>(devices)->push_back({source->index, textOf(source->name), textOf(source->description)});
}

void addSink(pa_context*, const pa_sink_info* sink, int, void* devices) {
  if (!sink) return;
  static_cast<Devices*>(devices)->push_back(
      {sink->index, textOf(sink->name), textOf(sink->description), textOf(sink->monitor_source_name)});
}

}  // namespace

std::shared_ptr<ZarPulseConnection> ZarPulseConnection::connect() {
  const std::shared_ptr<ZarPulseConnection> self(new ZarPulseConnection);
  if (!(self->loop_ = pa_threaded_mainloop_new())) return nullptr;
  pa_threaded_mainloop_set_name(self->loop_, "SoundServer");
  // Without a name, the server's mixer shows that of the program.
  pa_context* const context = self->context_ = pa_context_new(pa_threaded_mainloop_get_api(self->loop_), nullptr);
  if (!context) return nullptr;
  pa_context_set_state_callback(
      context,
      [](pa_context*, void* data) {
        static_cast<ZarPulseConnection*>(data)->signal();
        static_cast<ZarPulseConnection*>(data)->wakeWatchers();
      },
      self.get());
  pa_context_set_subscribe_callback(
      context,
      [](pa_context*, pa_subscription_event_type_t, std::uint32_t, void* data) {
        static_cast<ZarPulseConnection*>(data)->wakeWatchers();
      },
      self.get());
  if (pa_context_connect(context, nullptr, PA_CONTEXT_NOAUTOSPAWN, nullptr) < 0) return nullptr;
  if (pa_threaded_mainloop_start(self->loop_) < 0) return nullptr;

  const Lock lock(*self);
  const auto isReady = [context] { return pa_context_get_state(context) == PA_CONTEXT_READY; };
  self->waitUntil([&] { return isReady() || !PA_CONTEXT_IS_GOOD(pa_context_get_state(context)); });
  constexpr auto kEvents = static_cast<pa_subscription_mask_t>(PA_SUBSCRIPTION_MASK_SINK | PA_SUBSCRIPTION_MASK_SOURCE |
                                                               PA_SUBSCRIPTION_MASK_SERVER);
  return isReady() && self->finish(pa_context_subscribe(context, kEvents, nullptr, nullptr)) ? self : nullptr;
}

ZarPulseConnection::~ZarPulseConnection() {
  if (!loop_) return;
  pa_threaded_mainloop_stop(loop_);
  if (context_) {
    pa_context_set_state_callback(context_, nullptr, nullptr);
    pa_context_disconnect(context_);
    pa_context_unref(context_);
  }
  pa_threaded_mainloop_free(loop_);
}

bool ZarPulseConnection::isAlive() const {
  const Lock lock(*this);
  return pa_context_get_state(context_) == PA_CONTEXT_READY;
}

void ZarPulseConnection::wakeOnChange(std::weak_ptr<ZarWaiter> waiter) {
  const Lock lock(*this);
  std::erase_if(watchers_, [](const auto& watcher) { return watcher.expired(); });
  watchers_.push_back(std::move(waiter));
}

void ZarPulseConnection::wakeWatchers() {
  for (const auto& watcher : watchers_)
    if (const auto waiter = watcher.lock()) waiter->wake();
}

bool ZarPulseConnection::waitUntil(const std::function<bool()>& isDone) {
  struct Limit {
    ZarPulseConnection& connection;
    bool isReached = false;
  } limit{*this};
  const auto reach = [](pa_mainloop_api*, pa_time_event*, const timeval*, void* data) {
    static_cast<Limit*>(data)->isReached = true;
    static_cast<Limit*>(data)->connection.signal();
  };
  pa_time_event* const timer = pa_context_rttime_new(context_, pa_rtclock_now() + kLongestWait, reach, &limit);
  while (timer && !limit.isReached && !isDone()) pa_threaded_mainloop_wait(loop_);
  if (timer) pa_threaded_mainloop_get_api(loop_)->time_free(timer);
  return isDone();
}

/// After it, the operation's callback is not called any more.
bool ZarPulseConnection::finish(pa_operation* operation) {
  if (!operation) return false;
  pa_operation_set_state_callback(
      operation, [](pa_operation*, void* data) { static_cast<ZarPulseConnection*>(data)->signal(); }, this);
  if (!waitUntil([operation] { return pa_operation_get_state(operation) != PA_OPERATION_RUNNING; }))
    pa_operation_cancel(operation);
  const bool isDone = pa_operation_get_state(operation) == PA_OPERATION_DONE;
  pa_operation_unref(operation);
  return isDone;
}

std::optional<Devices> ZarPulseConnection::list(Kind kind) {
  struct Defaults {
    std::string source, sink;
  } defaults;
  const auto noteDefaults = [](pa_context*, const pa_server_info* server, void* data) {
    if (server)
      *static_cast<Defaults*>(data) = {textOf(server->default_source_name), textOf(server->default_sink_name)};
  };
  Devices devices;
  const Lock lock(*this);
  // The defaults first: one that has taken the place of a device must not be told while that is still listed.
  if (!finish(pa_context_get_server_info(context_, noteDefaults, &defaults)) ||
      !finish(kind == Kind::Source ? pa_context_get_source_info_list(context_, addSource, &devices)
                                   : pa_context_get_sink_info_list(context_, addSink, &devices)))
    return std::nullopt;
  // What a speaker plays isn't listed. The microphone that was the default before stays, or the first one stands in.
  if (!defaults.source.ends_with(".monitor"))
    microphone_ = defaults.source;
  else if (kind == Kind::Source && !devices.empty() && !std::ranges::count(devices, microphone_, &Device::name))
    microphone_ = devices.front().name;
  for (Device& device : devices) device.isDefault = device.name == (kind == Kind::Source ? microphone_ : defaults.sink);
  return devices;
}

std::optional<ZarPulseConnection::Volume> ZarPulseConnection::sourceVolume(const std::string& name) {
  std::optional<Volume> volume;
  const auto note = [](pa_context*, const pa_source_info* source, int, void* data) {
    if (source) *static_cast<std::optional<Volume>*>(data) = {source->volume, source->base_volume};
  };
  const Lock lock(*this);
  finish(pa_context_get_source_info_by_name(context_, name.c_str(), note, &volume));
  return volume;
}

bool ZarPulseConnection::setSourceVolume(const std::string& name, const pa_cvolume& volume) {
  bool isSet = false;
  const auto note = [](pa_context*, int success, void* data) { *static_cast<bool*>(data) = success; };
  const Lock lock(*this);
  finish(pa_context_set_source_volume_by_name(context_, name.c_str(), &volume, note, &isSet));
  return isSet;
}
