/*
 * Translates between the session's own values and what Jingle messages carry. Capabilities are
 * compared and updated one action at a time, wishes for video become view parameters and back, and
 * reasons and stanza errors are looked up in tables to give session ends. These functions keep no
 * state. Only `ZarJingleContents` does: it remembers the contents seen so far, so that a later
 * message with just a part of one can be completed from them.
 */
#include "zar/xmpp/session/jinglemessages.h"

#include <algorithm>
#include <utility>

#include "zar/xmpp/answers.h"

using End = ZarSessionEndReason;
using Error = ZarXmppStanzaError;

namespace {

/// The items whose values differ from those in `known`.
template <class Item>
std::vector<Item> changed(std::vector<Item> items, const std::optional<std::vector<Item>>& known) {
  // With nothing known, all items count as changed.
  std::erase_if(items, [&](const Item& item) { return known && std::ranges::find(*known, item) != known->end(); });
  return items;
}

template <std::size_t condition>
ZarJingleReason::Condition reason() {
  return ZarJingleReason::Condition(std::in_place_index<condition>);
}

/// Read in both directions. Where several rows have the same end, the first has the reason to send.
const auto& reasonRows() {
  using R = ZarJingleReason;
  // For example, `RemoteTerminated` is sent as `kSuccess`, while `kSuccess`, `kCancel` and `kGone`
  // are all read as `RemoteTerminated`. Moving `kCancel` to the top would change what is sent.
  static const std::pair<R::Condition, End> rows[] = {{reason<R::kSuccess>(), End::RemoteTerminated},
                                                      {reason<R::kBusy>(), End::RemoteIsBusy},
                                                      {reason<R::kDecline>(), End::RemoteReject},
                                                      {reason<R::kExpired>(), End::Expired},
                                                      {reason<R::kTimeout>(), End::NoResponse},
                                                      {reason<R::kConnectivityError>(), End::ConnectionFailure},
                                                      {reason<R::kSecurityError>(), End::Unauthorized},
                                                      {reason<R::kGeneralError>(), End::MiscRemoteError},
                                                      {reason<R::kCancel>(), End::RemoteTerminated},
                                                      {reason<R::kGone>(), End::RemoteTerminated},
                                                      {reason<R::kFailedTransport>(), End::ConnectionFailure}};
  return rows;
}

constexpr std::pair<std::size_t, End> kRefusals[] = {{Error::kConflict, End::RejectedDueToGlare},
                                                     {Error::kResourceConstraint, End::RemoteIsBusy},
                                                     {Error::kForbidden, End::Unauthorized},
                                                     {Error::kNotAllowed, End::Unauthorized},
                                                     {Error::kNotAuthorized, End::Unauthorized},
                                                     {Error::kItemNotFound, End::ConnectionFailure},
                                                     {Error::kRecipientUnavailable, End::ConnectionFailure},
                                                     {Error::kRemoteServerNotFound, End::ConnectionFailure},
                                                     {Error::kRemoteServerTimeout, End::NoResponse},
                                                     {Error::kServiceUnavailable, End::ConnectionFailure},
                                                     {Error::kBadRequest, End::ProtocolViolation},
                                                     {Error::kUnexpectedRequest, End::ProtocolViolation}};

using Number = std::optional<std::uint32_t>;

/// Each attribute with its wish. Sizes are two attributes, which count only together.
constexpr std::pair<Number ZarJingleViewParameters::*, Number ZarShowRequest::*> kWishes[] = {
    {&ZarJingleViewParameters::framerate, &ZarShowRequest::frameRate},
    {&ZarJingleViewParameters::pixelrate, &ZarShowRequest::pixelRate},
    {&ZarJingleViewParameters::bandwidth, &ZarShowRequest::bandwidth},
    {&ZarJingleViewParameters::preference, &ZarShowRequest::preference},
    {&ZarJingleViewParameters::tsto, &ZarShowRequest::temporalSpatialTradeoff},
    {&ZarJingleViewParameters::minFrameRate, &ZarShowRequest::minFrameRate},
    {&ZarJingleViewParameters::minPixelRate, &ZarShowRequest::minPixelRate},
    {&ZarJingleViewParameters::minBandwidth, &ZarShowRequest::minBandwidth}};

/// Far more than a computer has addresses.
constexpr std::size_t kMostCandidates = 100;

/// Adds the known candidates to the new ones, unless the ICE credentials have changed.
std::optional<ZarJingleTransport> merge(const std::optional<ZarJingleTransport>& known,
                                        const std::optional<ZarJingleTransport>& received) {
  // With only one side present, that one is the result; with neither, nothing.
  if (!known || !received) return received ? received : known;
  ZarJingleTransport merged = *received;
  // New credentials start ICE afresh, and candidates gathered under the old ones don't belong to
  // it. Without a `ufrag` on both sides this can't be told, and the two are merged.
  if (received->ufrag && known->ufrag && received->ufrag != known->ufrag) return merged;
  // Taken as a pair, since a password is of use only with its own `ufrag`.
  if (!merged.ufrag) std::tie(merged.ufrag, merged.pwd) = std::tie(known->ufrag, known->pwd);
  if (!merged.usertcpmux) merged.usertcpmux = known->usertcpmux;
  // The new candidates come first and are all kept; known ones only fill up to the limit, without
  // duplicates. With 98 new and 5 other known ones, 2 of the known are added.
  for (const auto& candidate : known->candidate)
    if (merged.candidate.size() < kMostCandidates && !std::ranges::count(merged.candidate, candidate))
      merged.candidate.push_back(candidate);
  return merged;
}

std::optional<ZarShowRequest::Size> sizeOf(Number width, Number height) {
  return width && height ? std::optional(ZarShowRequest::Size{*width, *height}) : std::nullopt;
}

}  // namespace

// ---- Changes ----

std::optional<ZarJingleChange> ZarJingleChangeFind(const ZarSessionCapabilities& known,
                                                   const ZarSessionCapabilities& present) {
  // Works on a copy, because `known` is still needed below to tell which of the kept items have
  // changed.
  auto replaced = known;
  const auto changes = ZarSessionCapabilitiesReplace(replaced, present);
  const auto& [sources, connections, any] = changes;
  // Gives only the first action that has something in it: removals, then modifications, then
  // additions. If one source went and another came, the first call gives `contentRemove`; once
  // that is applied to `known`, the next call gives `contentAdd`. A caller therefore repeats the
  // two steps until nothing is returned.
  for (const auto& [action, part] :
       {ZarJingleChange{ZarJingleAction::contentRemove,
                        ZarSessionCapabilitiesConstructFrom(sources.removed, connections.removed, 0)},
        ZarJingleChange{ZarJingleAction::contentModify,
                        ZarSessionCapabilitiesConstructFrom(changed(sources.kept, known.sources),
                                                            changed(connections.kept, known.connections), 0)},
        ZarJingleChange{ZarJingleAction::contentAdd,
                        ZarSessionCapabilitiesConstructFrom(sources.added, connections.added, 0)}})
    if (part.sources || part.connections) return ZarJingleChange{action, part};
  return std::nullopt;
}

// Whatever isn't a removal or an addition is taken as an update.
void ZarJingleChangeApply(const ZarJingleChange& change, ZarSessionCapabilities& capabilities) {
  if (change.action == ZarJingleAction::contentRemove)
    ZarSessionCapabilitiesRemove(capabilities, change.part);
  else if (change.action == ZarJingleAction::contentAdd)
    ZarSessionCapabilitiesAdd(capabilities, change.part);
  else
    ZarSessionCapabilitiesUpdate(capabilities, change.part);
}

// ---- Requests to show ----

ZarJingleViewSource ZarJingleViewSourceConstruct(std::string sourceId, const std::optional<ZarShowRequest>& request) {
  ZarJingleViewSource source{.id = std::move(sourceId), .enable = true};
  // No parameters means no particular wish, and `ZarJingleViewSourceGetRequest` reads it back as
  // no request.
  if (!request) return source;
  ZarJingleViewParameters params;
  for (const auto& [attribute, wish] : kWishes) params.*attribute = (*request).*wish;
  if (const auto& size = request->size) std::tie(params.width, params.height) = std::tie(size->width, size->height);
  if (const auto& size = request->minSize)
    std::tie(params.minWidth, params.minHeight) = std::tie(size->width, size->height);
  // A request in which nothing is set is sent like no request at all, so the other side can't tell
  // them apart.
  if (params != ZarJingleViewParameters{}) source.params = params;
  return source;
}

std::optional<ZarShowRequest> ZarJingleViewSourceGetRequest(const ZarJingleViewSource& source) {
  if (!source.params) return std::nullopt;
  const auto& params = *source.params;
  // A width of 1280 without a height gives no size.
  ZarShowRequest request{.size = sizeOf(params.width, params.height),
                         .minSize = sizeOf(params.minWidth, params.minHeight)};
  for (const auto& [attribute, wish] : kWishes) request.*wish = params.*attribute;
  return request;
}

// ---- Ends ----

ZarJingleReason ZarJingleReasonConstruct(End reason) {
  // The first row with this end wins, so the order of the table decides what is sent.
  for (const auto& [condition, end] : reasonRows())
    if (end == reason) return {.condition = condition};
  // The `::` is needed because the parameter hides the function template of the same name.
  return {.condition = ::reason<ZarJingleReason::kGeneralError>()};
}

End ZarJingleReasonGetEnd(const std::optional<ZarJingleReason>& reason) {
  // Index 0 stands for a reason element without a condition, and is treated like a missing reason:
  // an ordinary end by the other side.
  if (!reason || reason->condition.index() == 0) return End::RemoteTerminated;
  // Compares only which condition it is. One that has no row becomes `MiscRemoteError`.
  for (const auto& [condition, end] : reasonRows())
    if (condition.index() == reason->condition.index()) return end;
  return End::MiscRemoteError;
}

// `MiscRemoteError` is the fallback for errors that the table doesn't list.
End ZarJingleRefusalGetEnd(const Error& error) {
  return ZarXmppErrorGetResult(&error, kRefusals, End::MiscRemoteError);
}

// True for an unknown session, whatever the general condition is, and for connection failures that
// don't pass. So `kItemNotFound` ends the session, but `kRemoteServerNotFound` doesn't, though the
// table gives both the same end.
bool ZarJingleRefusalIsEnd(const Error& error) {
  return error.jingleCondition.index() == Error::kUnknownSession ||
         (ZarJingleRefusalGetEnd(error) == End::ConnectionFailure && !ZarJingleRefusalIsPassing(error));
}

// `kRemoteServerTimeout` is `NoResponse` in the table, so it wouldn't count as an end even without
// this.
bool ZarJingleRefusalIsPassing(const Error& error) {
  const auto condition = error.condition.index();
  return condition == Error::kRemoteServerNotFound || condition == Error::kRemoteServerTimeout;
}

// ---- Contents ----

void ZarJingleContents::expect(const std::vector<ZarJingleContent>& offer) {
  // Enters just the names, without descriptions. Transport parts for these contents are then let
  // through by `complete` even if they arrive before the description does.
  for (const auto& content : offer) known_.push_back({.creator = content.creator, .name = content.name});
}

// Returns the received contents with what they lack filled in, and remembers the result for the
// next message.
std::vector<ZarJingleContent> ZarJingleContents::complete(std::vector<ZarJingleContent> received) {
  std::vector<ZarJingleContent> whole;
  for (auto& content : received) {
    // Found by name alone; the creator isn't compared.
    auto known = std::ranges::find(known_, content.name, &ZarJingleContent::name);
    if (known == known_.end()) {
      // A part of a content that was neither expected nor described before has nothing to complete
      // it, and is left out of the result.
      if (!content.description) continue;
      known = known_.insert(known_.end(), {.creator = content.creator, .name = content.name});
    }
    // Must be worked out before the next line fills in the description. Say "audio" is expected
    // and its candidate A comes alone: it is remembered. A description with candidate B follows;
    // as none was known, the transport becomes B and A. A further full description with C replaces
    // them by C alone.
    const bool isPart = !content.description || !known->description;
    if (!content.description) content.description = known->description;
    if (isPart) content.transport = merge(known->transport, content.transport);
    *known = content;
    // Clears only the remembered copy; the one returned still has the sources that came with this
    // message.
    if (known->description) known->description->source.clear();  // not repeated with later parts
    whole.push_back(std::move(content));
  }
  return whole;
}

// Goes by name too, and ignores unknown names. Later transport parts for a removed content are
// dropped by `complete` until it is described or expected again.
void ZarJingleContents::remove(const std::vector<ZarJingleContent>& contents) {
  for (const auto& content : contents)
    std::erase_if(known_, [&](const auto& known) { return known.name == content.name; });
}
