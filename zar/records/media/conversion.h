// The records of this folder as the elements that the signalling protocols share, and back.
#pragma once

#include <optional>
#include <vector>

#include "zar/protocolstack/protocol.xsd.h"
#include "zar/records/media/showrequest.h"
#include "zar/records/media/source.h"

ZarProtocolShowParameters ZarShowRequestToProtocol(const ZarShowRequest& request);
ZarShowRequest ZarShowRequestFromProtocol(const ZarProtocolShowParameters& element);

std::vector<ZarProtocolProperty> ZarNameValuePairsToProtocol(const ZarNameValuePairs& pairs);
ZarNameValuePairs ZarNameValuePairsFromProtocol(const std::vector<ZarProtocolProperty>& elements);

ZarProtocolRemoteControl ZarCameraControlToProtocol(const ZarCameraControlCapabilities& capabilities);
ZarCameraControlCapabilities ZarCameraControlFromProtocol(const ZarProtocolRemoteControl& element);

ZarProtocolSource ZarSourceDescriptionToProtocol(const ZarSourceDescription& source);
/// Nothing when the type is unknown.
std::optional<ZarSourceDescription> ZarSourceDescriptionFromProtocol(const ZarProtocolSource& element);
