// Converts the answer to a request into the caller's own kind of result.
#pragma once

#include <cstddef>
#include <optional>
#include <utility>

#include "base/tables/lookup.h"
#include "zar/xmpp/xmpp.xsd.h"

/// Null unless the answer is an error.
inline const ZarXmppStanzaError* ZarXmppAnswerGetError(const std::optional<ZarXmppIq>& answer) {
  return answer && answer->error ? &*answer->error : nullptr;
}

/// The second of the row that names the error's condition, such as `ZarXmppStanzaError::kForbidden`.
template <class Result, std::size_t kCount>
Result ZarXmppErrorGetResult(const ZarXmppStanzaError* error, const std::pair<std::size_t, Result> (&rows)[kCount],
                             Result otherwise) {
  return error ? ZarLookUp(error->condition.index(), otherwise, rows) : otherwise;
}

/// `NoResponse` without an answer, `Ok` for one that is no error.
template <class Result>
Result ZarXmppAnswerGetResult(const std::optional<ZarXmppIq>& answer, Result refused) {
  if (!answer) return Result::NoResponse;
  return answer->type == ZarXmppIqAttrsType::error ? refused : Result::Ok;
}
template <class Result, std::size_t kCount>
Result ZarXmppAnswerGetResult(const std::optional<ZarXmppIq>& answer,
                              const std::pair<std::size_t, Result> (&rows)[kCount], Result otherwise) {
  return ZarXmppAnswerGetResult(answer, ZarXmppErrorGetResult(ZarXmppAnswerGetError(answer), rows, otherwise));
}

/// Null unless the answer is a result with this payload.
template <class Payload>
const Payload* ZarXmppAnswerGet(const std::optional<ZarXmppIq>& answer) {
  return answer && answer->type == ZarXmppIqAttrsType::result ? std::get_if<Payload>(&answer->payload) : nullptr;
}

/// The first of this type among the parts of a stanza; null when there is none.
template <class Part, class Parts>
const Part* ZarXmppFind(const Parts& parts) {
  for (const auto& one : parts) {
    if (const auto* part = std::get_if<Part>(&one)) return part;
  }
  return nullptr;
}
