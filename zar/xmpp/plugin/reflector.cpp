#include "zar/xmpp/plugin/reflector.h"

#include <algorithm>
#include <charconv>

#include "zar/xmpp/words.h"

namespace {

using Property = ZarXmppMucMediaProperty;

/// Reads "PROXY_ADDR" and so on. Nothing unless there are an address, a port and a TLS flag, on or off.
std::optional<ZarReflectorProxy> proxyOf(const std::vector<Property>& properties, const std::string& prefix,
                                         bool needsAuth) {
  const auto find = [&](const char* name) {
    const auto found = std::ranges::find(properties, prefix + name, &Property::name);
    return found == properties.end() ? nullptr : &*found;
  };
  const auto isOn = [](const Property* flag) {
    return flag && flag->type == ZarXmppMucMediaPropertyType::bool_ && flag->value == "true";
  };
  const Property *const address = find("_ADDR"), *const port = find("_PORT"), *const auth = find("_AUTH"),
                        *const tls = find("_ONTLS"), *const tls12 = find("_ONTLS12");
  if (!address || !port || !(tls || tls12) || (needsAuth && !auth)) return std::nullopt;
  const ZarReflectorProxy proxy{.address = address->value,
                                .port = xmpp::decimal<std::uint16_t>(port->value).value_or(0),
                                .onTls = isOn(tls),
                                .onTls12 = isOn(tls12),
                                .auth = auth ? auth->value : ""};
  return proxy.address.empty() || proxy.port == 0 ? std::nullopt : std::optional(proxy);
}

void write(std::vector<Property>& all, const std::string& name, const ZarXmppConferenceProperty& property) {
  using Type = ZarXmppMucMediaPropertyType;
  const auto add = [&](Type type, std::string text) {
    all.push_back({.name = name, .value = std::move(text), .type = type});
  };
  std::visit(
      [&]<class Value>(const Value& value) {
        if constexpr (std::is_same_v<Value, bool>) {
          add(Type::bool_, value ? "true" : "false");
        } else if constexpr (std::is_same_v<Value, double>) {
          char text[400];  // the largest has 309 digits before its point
          add(Type::double_, {text, std::to_chars(text, std::end(text), value, std::chars_format::fixed, 10).ptr});
        } else if constexpr (std::is_same_v<Value, std::string>) {
          add(Type::string, value);
        } else if constexpr (std::is_arithmetic_v<Value>) {
          add(std::is_signed_v<Value> ? Type::int_ : Type::uint, std::to_string(value));
        } else {
          for (const auto& one : value) write(all, name + '.' + one.name, one);
        }
      },
      property.value);
}

}  // namespace

std::vector<Property> ZarXmppConferencePropertiesWrite(const std::vector<ZarXmppConferenceProperty>& properties) {
  std::vector<Property> all;
  for (const auto& property : properties) write(all, property.name, property);
  return all;
}

ZarReflectorContext ZarReflectorContextRead(const ZarXmppMucMediaConference& conference) {
  ZarReflectorContext context{.address = conference.reflector,
                              .conferenceId = conference.id,
                              .webProxy = proxyOf(conference.prop, "WEBPROXY", true),
                              .relay = proxyOf(conference.prop, "PROXY", false)};
  std::optional<std::uint16_t> low, high;
  for (const Property& property : conference.prop) {
    if (property.name == "turn") context.turn.push_back(property.value);
    if (property.name == "MEDIA_LOW_PORT") low = xmpp::decimal<std::uint16_t>(property.value);
    if (property.name == "MEDIA_HIGH_PORT") high = xmpp::decimal<std::uint16_t>(property.value);
  }
  if (low && high) context.mediaPorts = ZarReflectorPorts{*low, *high};
  return context;
}
