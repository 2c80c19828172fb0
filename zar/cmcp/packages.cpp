#include "zar/cmcp/packages.h"

#include <algorithm>
#include <charconv>
#include <iterator>
#include <utility>

#include "base/bytes/anycase.h"
#include "base/xml/stepwise.h"
#include "base/xml/xml.h"
#include "zar/cmcp/meshpackage.xsd.h"
#include "zar/cmcp/participantpackage.xsd.h"
#include "zar/cmcp/selectedparticipantpackage.xsd.h"
#include "zar/records/media/conversion.h"

namespace {

constexpr const char* kPackageNames[] = {"participant", "selectedparticipant", "mesh"};
constexpr std::uint64_t kDocumentVersion = 72;

// A participant's "duration" carries these bits.
constexpr std::uint32_t kHasConferenceUri = 1, kRecording = 2, kHidden = 4, kUnselectable = 8;

using ParticipantEvent = ZarPartPkgParticipantEvent;

constexpr std::pair<ParticipantEvent, std::vector<ZarRosterEntry> ZarCmcpRosterChange::*> kRosterLists[] = {
    {ParticipantEvent::join, &ZarCmcpRosterChange::added},
    {ParticipantEvent::update, &ZarCmcpRosterChange::updated},
    {ParticipantEvent::leave, &ZarCmcpRosterChange::removed},
};

const std::string& orElse(const std::string& text, const std::string& other) { return text.empty() ? other : text; }

ZarPartPkgParticipant toParticipant(const ZarRosterEntry& entry, ParticipantEvent event) {
  const auto bits = kHasConferenceUri | (entry.flags.recording ? kRecording : 0) | (entry.flags.hidden ? kHidden : 0) |
                    (entry.flags.selectable ? 0 : kUnselectable);
  ZarPartPkgParticipant participant{.participantUri = orElse(entry.participantUri, entry.participantId),
                                    .displayText = orElse(entry.displayText, entry.participantId),
                                    .confUri = entry.participantId,
                                    .duration = std::to_string(bits),
                                    .event = event};
  for (const auto& source : entry.sources) participant.source.push_back(ZarSourceDescriptionToProtocol(source));
  return participant;
}

std::uint32_t bitsOf(const std::string& duration) {
  std::uint32_t bits = 0;
  const char* const end = duration.data() + duration.size();
  return std::from_chars(duration.data(), end, bits).ptr == end ? bits : 0;
}

ZarRosterEntry toEntry(ZarPartPkgParticipant&& participant, const std::string& ownName, const std::string& ownAddress) {
  const auto bits = bitsOf(participant.duration);
  ZarRosterEntry entry;
  if (bits & kHasConferenceUri) {
    entry.participantId = std::move(participant.confUri);
    if (participant.participantUri != entry.participantId) entry.participantUri = std::move(participant.participantUri);
  } else {
    entry.participantId = std::move(participant.participantUri);
  }
  entry.local = entry.participantId == (bits & kHasConferenceUri ? ownName : ownAddress);
  entry.displayText = std::move(participant.displayText);
  entry.flags = {
      .recording = (bits & kRecording) != 0, .hidden = (bits & kHidden) != 0, .selectable = !(bits & kUnselectable)};
  if (participant.event == ParticipantEvent::leave) return entry;
  entry.sources.reserve(participant.source.size());
  for (const auto& element : participant.source)
    if (auto source = ZarSourceDescriptionFromProtocol(element)) entry.sources.push_back(std::move(*source));
  return entry;
}

ZarMeshPkgMesh toMesh(const ZarCmcpMeshDescription& description, ZarMeshPkgMeshEvent event) {
  ZarMeshPkgMesh mesh{.id = description.id, .gateway = description.gateway, .event = event};
  for (const auto& focus : description.foci)
    mesh.foci.push_back({.id = focus.id,
                         .displayText = focus.displayText,
                         .event = ZarMeshPkgFocusEvent::join,
                         .contactUri = focus.contactUris,
                         .conferenceId = focus.conferenceId,
                         .version = focus.version ? std::optional(focus.version) : std::nullopt});
  if (event == ZarMeshPkgMeshEvent::update)
    for (const auto& id : description.departedFoci)
      mesh.foci.push_back({.id = id, .event = ZarMeshPkgFocusEvent::leave});
  return mesh;
}

ZarCmcpMeshDescription toDescription(const ZarMeshPkgMesh& mesh, const std::string& conference) {
  ZarCmcpMeshDescription description{.id = mesh.id, .gateway = mesh.gateway};
  for (const auto& focus : mesh.foci) {
    if (focus.event == ZarMeshPkgFocusEvent::leave)
      description.departedFoci.push_back(focus.id);
    else
      description.foci.push_back({.id = focus.id,
                                  .displayText = focus.displayText.value_or(""),
                                  .conferenceId = focus.conferenceId.value_or(conference),
                                  .contactUris = focus.contactUri,
                                  .version = focus.version.value_or(0)});
  }
  return description;
}

}  // namespace

const char* ZarCmcpPackageGetName(ZarCmcpPackage package) { return kPackageNames[static_cast<std::size_t>(package)]; }

std::optional<ZarCmcpPackage> ZarCmcpPackageFromName(std::string_view name) {
  for (std::size_t i = 0; i < std::size(kPackageNames); ++i)
    if (ZarEqualInAnyCase(name, kPackageNames[i])) return static_cast<ZarCmcpPackage>(i);
  return std::nullopt;
}

std::uint64_t ZarCmcpPackageGetSchemaVersion(ZarCmcpPackage package) {
  return package == ZarCmcpPackage::Participant ? 4 : 2;
}

bool ZarCmcpPackageIsCurrentVersion(ZarCmcpPackage package, const std::optional<std::uint64_t>& version) {
  return version == ZarCmcpPackageGetSchemaVersion(package);
}

std::string ZarCmcpRosterWrite(const ZarCmcpRosterChange& change, bool full) {
  using Status = ZarPartPkgParticipantPackageAttrsStatus;
  ZarPartPkgParticipantPackage package{.version = kDocumentVersion, .status = full ? Status::full : Status::partial};
  for (const auto& [event, list] : kRosterLists)
    for (const auto& entry : change.*list) package.participants.push_back(toParticipant(entry, event));
  return xml::write(package, {.shortNames = true});
}

std::optional<ZarCmcpEvent<ZarCmcpRosterChange>> ZarCmcpRosterRead(std::string_view text, const std::string& ownName,
                                                                   const std::string& ownAddress) {
  ZarCmcpRosterChange change;
  const auto take = [&](ZarPartPkgParticipant&& participant) {
    for (const auto& [event, list] : kRosterLists)
      if (participant.event == event) (change.*list).push_back(toEntry(std::move(participant), ownName, ownAddress));
    if (participant.event != ParticipantEvent::join) return;
    const auto& id = change.added.back().participantId;  // whoever had left is back
    std::erase_if(change.removed, [&](const auto& gone) { return gone.participantId == id; });
  };
  const auto package = xml::parseStepwise(text, &ZarPartPkgParticipantPackage::participants, take);
  if (!package) return std::nullopt;
  const bool isFull = package->status == ZarPartPkgParticipantPackageAttrsStatus::full;
  if (isFull) {  // all that it names are there, whatever has happened to them
    std::ranges::move(change.updated, std::back_inserter(change.added));
    change.updated.clear();
  }
  return {{std::move(change), isFull}};
}

std::string ZarCmcpSelectionWrite(const std::string& conference, const std::vector<ZarRosterEntry>& selected,
                                  bool plain) {
  ZarSelPartPkgSelectedParticipantPackage package{.version = kDocumentVersion, .conference = conference};
  for (const auto& entry : selected)
    package.selectedParticipants.push_back(
        {.text = plain ? entry.participantId : orElse(entry.participantUri, entry.participantId),
         .active = true,
         .generation = static_cast<std::uint32_t>(package.selectedParticipants.size()),
         .id = plain ? std::nullopt : std::optional(entry.participantId)});
  return xml::write(package, {.shortNames = true});
}

std::optional<std::vector<std::string>> ZarCmcpSelectionRead(std::string_view text) {
  const auto package = xml::parse<ZarSelPartPkgSelectedParticipantPackage>(text);
  if (!package) return std::nullopt;
  std::vector<std::string> ids;
  for (const auto& participant : package->selectedParticipants)
    ids.push_back(participant.id.value_or(participant.text));
  return ids;
}

std::string ZarCmcpMeshesWrite(const ZarCmcpMeshChange& change, bool full) {
  using Status = ZarMeshPkgMeshPackageAttrsStatus;
  ZarMeshPkgMeshPackage package{.status = full ? Status::full : Status::partial};
  for (const auto& mesh : change.added) package.meshes.push_back(toMesh(mesh, ZarMeshPkgMeshEvent::add));
  for (const auto& mesh : change.updated) package.meshes.push_back(toMesh(mesh, ZarMeshPkgMeshEvent::update));
  for (const auto& id : change.removed) package.meshes.push_back({.id = id, .event = ZarMeshPkgMeshEvent::remove});
  return xml::write(package, {.shortNames = true});
}

std::optional<ZarCmcpEvent<ZarCmcpMeshChange>> ZarCmcpMeshesRead(std::string_view text, const std::string& conference) {
  const auto package = xml::parse<ZarMeshPkgMeshPackage>(text);
  if (!package) return std::nullopt;
  ZarCmcpMeshChange change;
  for (const auto& mesh : package->meshes) {
    if (mesh.event == ZarMeshPkgMeshEvent::remove)
      change.removed.push_back(mesh.id);
    else
      (mesh.event == ZarMeshPkgMeshEvent::add ? change.added : change.updated)
          .push_back(toDescription(mesh, conference));
  }
  return {{std::move(change), package->status == ZarMeshPkgMeshPackageAttrsStatus::full}};
}
