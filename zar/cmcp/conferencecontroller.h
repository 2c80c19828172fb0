// Creates one conference on a server, changes it, meshes it with those of other servers, and destroys it. Its
// functions are called by tests alone.
#pragma once

#include <functional>
#include <optional>
#include <string>

#include "zar/cmcp/cmcp.xsd.h"

/// It ends with a creation that fails, with the destruction, with its session, or when it is dropped. Dropping it waits
/// for a call of the listener that runs on another thread.
struct ZarCmcpConferenceController;

enum class ZarCmcpControlResult { Success, NoResponse, Refused };

/// Its functions are called one at a time and in order, without a lock. Any may be empty.
struct ZarCmcpControllerListener {
  /// `conference` is what the server calls it.
  std::function<void(ZarCmcpControlResult, ZarCmcpConferenceCreate description, std::optional<std::string> conference)>
      created{};
  std::function<void(ZarCmcpControlResult, std::string id)> modified{};
  std::function<void(std::string id)> destroyed{};
  /// These two tell of success when the server says that it is done, also when somebody else asked for it.
  std::function<void(ZarCmcpControlResult, ZarCmcpMeshInfo destination, std::string meshId)> meshed{};
  std::function<void(ZarCmcpControlResult, ZarCmcpMeshInfo destination, ZarCmcpMeshId meshId)> unmeshed{};
  std::function<void(ZarCmcpControlResult, ZarCmcpUser)> userAdded{};
  std::function<void(ZarCmcpJoined)> joined{};
  std::function<void(ZarCmcpLeft)> left{};
};

/// Waits for a call of the former listener that runs on another thread. What is yet to be told goes to the new one.
void ZarCmcpConferenceControllerSetListener(ZarCmcpConferenceController& controller,
                                            ZarCmcpControllerListener listener);

// Each says whether it was sent; only then is an outcome reported. All but the first need a conference that was
// created.
bool ZarCmcpConferenceControllerCreate(ZarCmcpConferenceController& controller,
                                       const ZarCmcpConferenceCreate& description);
bool ZarCmcpConferenceControllerModify(ZarCmcpConferenceController& controller, const std::string& id,
                                       const std::string& name);
bool ZarCmcpConferenceControllerDestroy(ZarCmcpConferenceController& controller, const std::string& id);
bool ZarCmcpConferenceControllerMesh(ZarCmcpConferenceController& controller, ZarCmcpMesh mesh);
bool ZarCmcpConferenceControllerUnmesh(ZarCmcpConferenceController& controller, const ZarCmcpUnmesh& unmesh);
bool ZarCmcpConferenceControllerAddUser(ZarCmcpConferenceController& controller, const ZarCmcpUser& user);
