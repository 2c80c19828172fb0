// A session's capabilities as the contents of a Jingle message, and back. What can't be converted is left out, and the
// rest is kept.
#pragma once

#include <optional>
#include <vector>

#include "zar/records/media/capabilities.h"
#include "zar/xmpp/jingle/jingle.xsd.h"

/// The first video and the first audio connection, in this order, with the sources shared out between them. Without
/// either, the sources in contents of their own; without a list of those too, nothing.
std::optional<std::vector<ZarJingleContent>> ZarJingleContentVectorConstructFromGeneric(
    const ZarSessionCapabilities& capabilities);

/// Nothing when it has keys but no RTP component.
std::optional<ZarJingleContent> ZarJingleContentConstructFromGeneric(const ZarMediaConnectionDescription& connection,
                                                                     const std::vector<ZarSourceDescription>& sources);
ZarJingleContent ZarJingleContentConstructFromSources(ZarMediaType type,
                                                      const std::vector<ZarSourceDescription>& sources);

ZarSessionCapabilities ZarSessionCapabilitiesConstructFromJingle(const std::vector<ZarJingleContent>& contents);

/// Nothing for an unknown medium, and for a content that has neither formats nor ICE credentials. An `encryption`
/// without a usable key still asks for SRTP: the components are protected, and there is no key.
std::optional<ZarMediaConnectionDescription> ZarMediaConnectionDescriptionConstructFromJingle(
    const ZarJingleContent& content);
