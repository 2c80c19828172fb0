// The event documents of a conference: its roster, a member's selected participants and its meshes.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "zar/cmcp/values.h"

const char* ZarCmcpPackageGetName(ZarCmcpPackage package);
/// Ignores case: peers differ in how they write "selectedparticipant".
std::optional<ZarCmcpPackage> ZarCmcpPackageFromName(std::string_view name);

/// A full document has everything in `added`, and replaces what was known.
template <class Change>
struct ZarCmcpEvent {
  Change change;
  bool full;
};

// The readers give nothing for a text that is no such document.

std::string ZarCmcpRosterWrite(const ZarCmcpRosterChange& change, bool full);
/// The reader's own entry has `ownName` as its conference URI; or, from a server that gives none, `ownAddress`.
std::optional<ZarCmcpEvent<ZarCmcpRosterChange>> ZarCmcpRosterRead(std::string_view text, const std::string& ownName,
                                                                   const std::string& ownAddress);

/// `plain` names each participant by its id alone.
std::string ZarCmcpSelectionWrite(const std::string& conference, const std::vector<ZarRosterEntry>& selected,
                                  bool plain);
std::optional<std::vector<std::string>> ZarCmcpSelectionRead(std::string_view text);

/// A focus that names no conference is in `conference`.
std::optional<ZarCmcpEvent<ZarCmcpMeshChange>> ZarCmcpMeshesRead(std::string_view text, const std::string& conference);

// ---- Called by tests alone ----

/// The version of the schema for the package's documents. A document may state another: ours state 72, as those of
/// servers do.
std::uint64_t ZarCmcpPackageGetSchemaVersion(ZarCmcpPackage package);
bool ZarCmcpPackageIsCurrentVersion(ZarCmcpPackage package, const std::optional<std::uint64_t>& version);

std::string ZarCmcpMeshesWrite(const ZarCmcpMeshChange& change, bool full);
