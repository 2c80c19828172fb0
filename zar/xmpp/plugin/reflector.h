// How a room names the router of its conference, which is called its reflector there.
#pragma once

#include <string>
#include <variant>
#include <vector>

#include "zar/records/reflectorcontext.h"
#include "zar/xmpp/mucmedia.xsd.h"

/// A property that contains others isn't written itself. Theirs are, with its name as a prefix: "limits.video".
struct ZarXmppConferenceProperty {
  std::string name{};
  std::variant<bool, std::int32_t, std::uint32_t, double, std::string, std::vector<ZarXmppConferenceProperty>> value{};
};
std::vector<ZarXmppMucMediaProperty> ZarXmppConferencePropertiesWrite(
    const std::vector<ZarXmppConferenceProperty>& properties);

/// Properties that are unknown here, or of another type than theirs, count for nothing.
ZarReflectorContext ZarReflectorContextRead(const ZarXmppMucMediaConference& conference);
