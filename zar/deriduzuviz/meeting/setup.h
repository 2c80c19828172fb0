// A connector whose surroundings are given, as tests need it. The door's constructors take the real ones.
#pragma once

#include "zar/deriduzuviz/connector.h"
#include "zar/deriduzuviz/meeting/user.h"

struct VirezIzidiziraSetup {
  DarodEndpointView view{};  ///< its `remoteParticipants` also holds without a window
  std::string logFileFilter{}, logFileName{};
  ZarDeviceManagers managers{};
  std::shared_ptr<ovra5::Clock> clock{};
  VorizUzavServices services = VorizUzavDefaultServices();
  std::string usageEventsAddress{};     ///< empty: none are sent
  std::string usageDocumentsAddress{};  ///< of a collector that takes documents in place of events
  /// For what happens in each room; without it that is only logged.
  std::optional<DarodRoomEvents> roomEvents{};
  DarodAccountEvents accountEvents{};
  /// Absent: a view's renderer has a window.
  std::function<std::shared_ptr<DarodLocalRenderer>(const DarodEndpointView&)> makeRenderer{};
};

std::shared_ptr<VirezIzidizira> VirezIzidiziraConstruct(VirezIzidiziraSetup setup);
