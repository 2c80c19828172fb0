// What both ends of a conference membership speak of.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "zar/cmcp/cmcp.xsd.h"
#include "zar/records/media/roster.h"
#include "zar/records/media/showrequest.h"

struct ZarCmcpRosterChange {
  std::vector<ZarRosterEntry> added{}, updated{}, removed{};

  bool operator==(const ZarCmcpRosterChange&) const = default;
};

/// Generation g shows whoever is entry g of the member's selected participants.
struct ZarCmcpGenerationRequest {
  std::uint32_t id = 0;
  bool on = true;
  std::optional<ZarShowRequest> show{};
};

/// A server that takes part in a meshed conference.
struct ZarCmcpFocusDescription {
  std::string id{}, displayText{}, conferenceId{};
  std::vector<std::string> contactUris{};  ///< it is reached at the first
  std::uint32_t version = 0;

  bool operator==(const ZarCmcpFocusDescription&) const = default;
};

struct ZarCmcpMeshDescription {
  std::string id{};
  std::optional<std::string> gateway{};
  std::vector<ZarCmcpFocusDescription> foci{};
  std::vector<std::string> departedFoci{};

  bool operator==(const ZarCmcpMeshDescription&) const = default;
};

struct ZarCmcpMeshChange {
  std::vector<ZarCmcpMeshDescription> added{}, updated{};
  std::vector<std::string> removed{};

  bool operator==(const ZarCmcpMeshChange&) const = default;
};

/// What a member subscribes to.
enum class ZarCmcpPackage { Participant, SelectedParticipant, Mesh };
