// The server's end of a conference that a controller has created. Its functions are called by tests alone.
#pragma once

#include <functional>
#include <memory>
#include <string>

#include "zar/cmcp/cmcp.xsd.h"
#include "zar/cmcp/cmcpresult.h"

/// It ends when its creation is refused, when the controller destroys it (whatever the handler answers), or with its
/// session.
struct ZarCmcpServerConference;

/// Called without a lock; each answer is the reply. An empty function answers 501.
struct ZarCmcpConferenceHandler {
  std::function<ZarCmcpResult(const ZarCmcpConferenceModify&)> modify{};
  std::function<ZarCmcpResult(const ZarCmcpConferenceDestroy&)> destroy{};
  std::function<ZarCmcpResult(const ZarCmcpMesh&)> mesh{};
  std::function<ZarCmcpResult(const ZarCmcpUnmesh&)> unmesh{};
  /// The users of one command come in order, until one is refused.
  std::function<ZarCmcpResult(const ZarCmcpUser&)> addUser{};
};

/// Creates the conference and fills in its handler, or refuses.
using ZarCmcpCreateListener =
    std::function<ZarCmcpResult(const std::shared_ptr<ZarCmcpServerConference>& conference,
                                const ZarCmcpConferenceCreate& description, ZarCmcpConferenceHandler& handler)>;

const std::string& ZarCmcpServerConferenceGetCreator(const ZarCmcpServerConference& conference);

// News for the controller. Each says whether it was sent.
bool ZarCmcpServerConferenceSendJoined(ZarCmcpServerConference& conference, ZarCmcpJoined joined);
bool ZarCmcpServerConferenceSendLeft(ZarCmcpServerConference& conference, ZarCmcpLeft left);
bool ZarCmcpServerConferenceSendMeshed(ZarCmcpServerConference& conference, ZarCmcpMeshed meshed);
bool ZarCmcpServerConferenceSendUnmeshed(ZarCmcpServerConference& conference, ZarCmcpUnmeshed unmeshed);
