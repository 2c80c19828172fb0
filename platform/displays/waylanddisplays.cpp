/*
 * Asks a Wayland desktop for its outputs through a client library that is loaded at run time. The
 * registry listener binds each output it hears of, and the output's listener fills in an `Output`
 * through a pointer to it. Both run only inside the roundtrips of `listWaylandDisplays`, which
 * then turns the gathered records into displays. The connection and its proxies last for one call,
 * the library for the rest of the program.
 */
#include "platform/displays/waylanddisplays.h"

#include <wayland-client.h>

#include <algorithm>
#include <deque>
#include <memory>
#include <string_view>
#include <utility>

#include "platform/library/library.h"

namespace ovra5::platform {
namespace {

// Wayland's inline helpers would call the linked symbols directly, so requests go through these
// pointers instead. `isComplete` has to be checked before any of them is used.
struct Client : ZarLibrary {
  Client() : ZarLibrary("libwayland-client.so.0") {}

  decltype(&wl_display_connect) const connect = find<decltype(wl_display_connect)>("wl_display_connect");
  decltype(&wl_display_disconnect) const disconnect = find<decltype(wl_display_disconnect)>("wl_display_disconnect");
  decltype(&wl_display_roundtrip) const roundtrip = find<decltype(wl_display_roundtrip)>("wl_display_roundtrip");
  decltype(&wl_proxy_marshal_flags) const call = find<decltype(wl_proxy_marshal_flags)>("wl_proxy_marshal_flags");
  decltype(&wl_proxy_add_listener) const listen = find<decltype(wl_proxy_add_listener)>("wl_proxy_add_listener");
  decltype(&wl_proxy_destroy) const destroy = find<decltype(wl_proxy_destroy)>("wl_proxy_destroy");
  const wl_interface* const registry = find<wl_interface>("wl_registry_interface");
  const wl_interface* const output = find<wl_interface>("wl_output_interface");
};

const Client& client() {
  static const Client library;
  return library;
}

using Proxy = std::unique_ptr<wl_proxy, void (*)(wl_proxy*)>;

// A null proxy is allowed, as `unique_ptr` doesn't call its deleter for one.
Proxy own(wl_proxy* proxy) {
  return {proxy, [](wl_proxy* proxy) { client().destroy(proxy); }};
}

template <class Events>
void listen(wl_proxy* proxy, const Events& events, void* data) {
  using Handler = void (*)();
  // The library takes a listener as an array of plain function pointers in the order of the
  // events. It keeps the address and not a copy, so `events` must outlive the proxy, as the
  // constants below do.
  client().listen(proxy, reinterpret_cast<Handler*>(const_cast<Events*>(&events)), data);
}

struct Output {
  Display display{};
  bool isTurned = false;
  Proxy proxy = own(nullptr);
};

/// The first version that names its outputs.
constexpr std::uint32_t kOutputVersion = 4;

// The library aborts on an event whose handler is null, so the events that don't matter here have
// empty ones.
constexpr wl_output_listener kOutputEvents{
    .geometry =
        [](void* output, wl_output*, std::int32_t x, std::int32_t y, std::int32_t, std::int32_t, std::int32_t,
           const char*, const char*, std::int32_t transform) {
          auto& [display, isTurned, proxy] = *static_cast<Output*>(output);
          display.x = x;
          display.y = y;
          // Transforms 1, 3, 5 and 7 lay the picture on its side, the last two mirrored as well.
          // The size is swapped at the end, since the mode may come after this event.
          isTurned = transform % 2 != 0;  // by 90 or 270 degrees
        },
    .mode =
        [](void* output, wl_output*, std::uint32_t flags, std::int32_t width, std::int32_t height, std::int32_t) {
          // An output may announce several modes, and only the current one has the size in use.
          if (!(flags & WL_OUTPUT_MODE_CURRENT)) return;
          static_cast<Output*>(output)->display.width = static_cast<std::uint32_t>(width);
          static_cast<Output*>(output)->display.height = static_cast<std::uint32_t>(height);
        },
    .done = [](void*, wl_output*) {},
    .scale = [](void*, wl_output*, std::int32_t) {},
    .name = [](void* output, wl_output*, const char* name) { static_cast<Output*>(output)->display.id = name; },
    .description = [](void*, wl_output*, const char*) {}};

using Outputs = std::deque<Output>;  // a deque, since the listeners point to its elements

constexpr wl_registry_listener kRegistryEvents{
    .global =
        [](void* outputs, wl_registry* registry, std::uint32_t name, const char* interface, std::uint32_t version) {
          if (interface != std::string_view("wl_output")) return;
          auto& output = static_cast<Outputs*>(outputs)->emplace_back();
          // Binding a higher version than the desktop offers is a protocol error. Below version 4
          // no name arrives, and the id stays empty.
          version = std::min(version, kOutputVersion);
          output.proxy = own(client().call(reinterpret_cast<wl_proxy*>(registry), WL_REGISTRY_BIND, client().output,
                                           version, 0, name, interface, version, nullptr));
          // Set before the next dispatch, so that no event of the new output is missed.
          if (output.proxy) listen(output.proxy.get(), kOutputEvents, &output);
        },
    .global_remove = [](void*, wl_registry*, std::uint32_t) {}};

}  // namespace

std::vector<Display> listWaylandDisplays() {
  if (!client().isComplete()) return {};
  const std::unique_ptr<wl_display, void (*)(wl_display*)> server(
      client().connect(nullptr), [](wl_display* server) { client().disconnect(server); });
  if (!server) return {};
  auto* const display = reinterpret_cast<wl_proxy*>(server.get());
  const Proxy registry = own(client().call(display, WL_DISPLAY_GET_REGISTRY, client().registry, 1, 0, nullptr));
  if (!registry) return {};
  // Declared after the connection and the registry, so that the output proxies are destroyed
  // before the connection closes.
  Outputs outputs;
  listen(registry.get(), kRegistryEvents, &outputs);
  // The first answer has the outputs, the second what they are like.
  for (int i = 0; i < 2; ++i)
    if (client().roundtrip(server.get()) < 0) return {};

  std::vector<Display> displays;
  for (auto& [found, isTurned, proxy] : outputs) {
    // A mode of 1920 by 1080 on a screen turned by 90 degrees takes up 1080 by 1920 of the
    // desktop.
    if (isTurned) std::swap(found.width, found.height);
    // An output that has told no current mode still has a size of zero and is left out.
    if (found.width > 0 && found.height > 0) displays.push_back(found);
  }
  return displays;
}

}  // namespace ovra5::platform
