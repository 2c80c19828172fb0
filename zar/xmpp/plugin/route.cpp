/*
 * Translates between the flat list of typed properties that a room gives with its conference and
 * the structures the program uses. Reading goes through the list once for each proxy and once more
 * for the turn servers and media ports, matching names exactly. Writing goes the other way and
 * flattens nested groups into dotted names. Both directions are free functions that share no
 * state.
 */
#include "zar/xmpp/plugin/route.h"

#include <charconv>

#include "zar/xmpp/words.h"

namespace {

using Property = ZarXmppMucMediaProperty;

/// "PROXY_ADDR" and so on. Nothing without an address and a port.
std::optional<ZarReflectorProxy> proxyOf(const std::vector<Property>& properties, const std::string& prefix) {
  ZarReflectorProxy proxy;
  for (const Property& property : properties) {
    const bool isTrue = property.type == ZarXmppMucMediaPropertyType::bool_ && property.value == "true";
    if (property.name == prefix + "_ADDR") proxy.address = property.value;
    // A port that isn't a number or doesn't fit 16 bits becomes 0, which drops the whole proxy at
    // the end.
    if (property.name == prefix + "_PORT") proxy.port = xmpp::decimal<std::uint16_t>(property.value).value_or(0);
    if (property.name == prefix + "_AUTH") proxy.auth = property.value;
    if (property.name == prefix + "_ONTLS") proxy.onTls = isTrue;
    if (property.name == prefix + "_ONTLS12") proxy.onTls12 = isTrue;
  }
  return proxy.address.empty() || proxy.port == 0 ? std::nullopt : std::optional(proxy);
}

void write(std::vector<Property>& all, const std::string& name, const ZarXmppRouteProperty& property) {
  using Type = ZarXmppMucMediaPropertyType;
  const auto add = [&](Type type, std::string text) {
    all.push_back({.name = name, .value = std::move(text), .type = type});
  };
  std::visit(
      [&]<class Value>(const Value& value) {
        // The order of the branches matters: bool and double are arithmetic too, so they must be
        // caught before the branch for integers.
        if constexpr (std::is_same_v<Value, bool>) {
          add(Type::bool_, value ? "true" : "false");
        } else if constexpr (std::is_same_v<Value, double>) {
          char text[400];  // the largest has 309 digits before its point
          // Fixed notation with ten decimals: 0.5 becomes "0.5000000000".
          add(Type::double_, {text, std::to_chars(text, std::end(text), value, std::chars_format::fixed, 10).ptr});
        } else if constexpr (std::is_same_v<Value, std::string>) {
          add(Type::string, value);
        } else if constexpr (std::is_arithmetic_v<Value>) {
          add(std::is_signed_v<Value> ? Type::int_ : Type::uint, std::to_string(value));
        } else {
          // What remains is a group: "a" holding "b" is written as "a.b", to any depth. An empty
          // group writes nothing.
          for (const auto& one : value) write(all, name + '.' + one.name, one);
        }
      },
      property.value);
}

}  // namespace

std::vector<Property> ZarXmppRoutePropertiesWrite(const std::vector<ZarXmppRouteProperty>& properties) {
  std::vector<Property> all;
  for (const auto& property : properties) write(all, property.name, property);
  return all;
}

ZarReflectorContext ZarReflectorContextRead(const ZarXmppMucMediaConference& conference) {
  ZarReflectorContext context{.address = conference.reflector,
                              .conferenceId = conference.id,
                              .webProxy = proxyOf(conference.prop, "WEBPROXY"),
                              .relay = proxyOf(conference.prop, "PROXY")};
  std::optional<std::uint16_t> low, high;
  for (const Property& property : conference.prop) {
    if (property.name == "turn") context.turn.push_back(property.value);
    if (property.name == "MEDIA_LOW_PORT") low = xmpp::decimal<std::uint16_t>(property.value);
    if (property.name == "MEDIA_HIGH_PORT") high = xmpp::decimal<std::uint16_t>(property.value);
  }
  // One limit alone says nothing about the range, so mediaPorts stays unset unless both were read.
  if (low && high) context.mediaPorts = ZarReflectorPorts{*low, *high};
  return context;
}
