// What one end of a session offers or answers: its sources, its connections and how much it can receive.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "zar/records/media/connectiondescription.h"
#include "zar/records/media/source.h"

/// A list that is absent says nothing. Sources are told apart by their id, and so are connections.
struct ZarSessionCapabilities {
  std::optional<std::vector<ZarSourceDescription>> sources{};
  std::optional<std::vector<ZarMediaConnectionDescription>> connections{};
  std::optional<std::vector<std::string>> extensions{};  ///< the info commands that this end understands
  std::uint32_t bandwidth{};                             ///< the most it receives, in bits per second
  std::int32_t reservedValue{};                          ///< -1 in a session description
  bool focus = false;                                    ///< this end is a conference
  bool fromDescription = false;
  bool iceRestartSupported = true;

  bool operator==(const ZarSessionCapabilities&) const = default;
};

/// An empty list is absent.
ZarSessionCapabilities ZarSessionCapabilitiesConstructFrom(std::vector<ZarSourceDescription> sources,
                                                           std::vector<ZarMediaConnectionDescription> connections,
                                                           std::uint32_t bandwidth);

/// The update's sources and connections come first, then those that it doesn't name.
void ZarSessionCapabilitiesUpdate(ZarSessionCapabilities& capabilities, const ZarSessionCapabilities& update);

/// Appends what is new. True when something was appended to a list; the first sources that are taken don't count.
bool ZarSessionCapabilitiesAdd(ZarSessionCapabilities& capabilities, const ZarSessionCapabilities& addition);

/// True when something went.
bool ZarSessionCapabilitiesRemove(ZarSessionCapabilities& capabilities, const ZarSessionCapabilities& removal);

struct ZarSessionCapabilitiesChanges {
  template <class Item>
  struct Of {
    std::vector<Item> added{}, removed{}, kept{};  ///< `kept` has the new values
  };
  Of<ZarSourceDescription> sources{};
  Of<ZarMediaConnectionDescription> connections{};
  bool any = false;  ///< a list came or went, or the new record has a source or a connection
};

/// Takes over the sources and connections of `replacement`.
ZarSessionCapabilitiesChanges ZarSessionCapabilitiesReplace(ZarSessionCapabilities& capabilities,
                                                            const ZarSessionCapabilities& replacement);

enum class ZarSessionEndReason {
  ConnectionFailure,
  NoResponse,
  ProtocolViolation,
  Unauthorized,
  RemoteIsBusy,
  RejectedDueToGlare,
  RemoteReject,
  RemoteTerminated,
  Expired,
  MiscLocalError,
  MiscRemoteError,
  TerminateCompleted,
};

/// "Connection failure" and so on; "?" for a value without a name.
const char* ZarSessionEndReasonGetName(ZarSessionEndReason reason);
