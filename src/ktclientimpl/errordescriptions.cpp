#include "src/ktclientimpl/errordescriptions.h"

#include "ktlite/errors.h"
#include "src/ktclientimpl/attempt.h"

namespace ovra5 {

KtErrorInfo_tag withDescription(KtErrorInfo_tag error) {
  // The first row that fits counts. The service's own refusals have no row: their words are the service's.
  constexpr struct {
    KtErrorCategory category;
    std::int32_t first, last;
    const char* description;
  } kRows[] = {
      {KT_CATEGORY_SESSION, 140000, 140000, "The meeting service can't be reached"},
      {KT_CATEGORY_SESSION, 140100, 140200, "What answers there is no meeting service"},
      {KT_CATEGORY_SESSION, 510000, 510000, "The session was left before the service answered"},

      {KT_CATEGORY_JOIN_REQUEST, 130000, 130000, "The meeting service can't be reached"},
      {KT_CATEGORY_JOIN_REQUEST, 130100, 130200, "The meeting service's answer makes no sense"},
      {KT_CATEGORY_JOIN_REQUEST, KT_ERROR_NAME_REQUIRED, KT_ERROR_NAME_REQUIRED, "The meeting requires a name"},
      {KT_CATEGORY_JOIN_REQUEST, KT_ERROR_PASSWORD_REQUIRED, KT_ERROR_PASSWORD_REQUIRED,
       "The meeting requires a password"},
      {KT_CATEGORY_JOIN_REQUEST, KT_ERROR_NAME_AND_PASSWORD_REQUIRED, KT_ERROR_NAME_AND_PASSWORD_REQUIRED,
       "The meeting requires a name and a password"},
      {KT_CATEGORY_JOIN_REQUEST, KT_ERROR_NAME_INVALID, KT_ERROR_NAME_INVALID, "The meeting doesn't accept this name"},
      {KT_CATEGORY_JOIN_REQUEST, KT_ERROR_PASSWORD_INVALID, KT_ERROR_PASSWORD_INVALID, "The password is wrong"},
      {KT_CATEGORY_JOIN_REQUEST, KT_ERROR_NAME_AND_PASSWORD_INVALID, KT_ERROR_NAME_AND_PASSWORD_INVALID,
       "The name and the password are wrong"},

      {KT_CATEGORY_JOIN, 111000, 111000, "The meeting service can't be reached"},
      {KT_CATEGORY_JOIN, 111100, 111200, "The meeting service's answer makes no sense"},
      {KT_CATEGORY_JOIN, 111400, 111400, "The meeting service can't be asked"},
      {KT_CATEGORY_JOIN, 1101800, 1101900, "The conferencing stack refuses to connect"},
      {KT_CATEGORY_ENTRY, 310000, 310500, "The connection to the meeting can't be started"},
      {KT_CATEGORY_ENTRY, 314600, 315100, "The connection to the lobby can't be started"},
      {KT_CATEGORY_ENTRY, 315900, 315900, "The bandwidth that the administrator has set is invalid"},
      {KT_CATEGORY_ENTRY, 316000, 316000, "The admission from the lobby was somebody else's"},
      {KT_CATEGORY_TIMEOUT, KT_ERROR_JOIN_TIMEOUT, KT_ERROR_JOIN_TIMEOUT, "The join took too long"},

      {KT_CATEGORY_MEDIA, 1100000, 1101700, "Sound and pictures could not be connected"},
      {KT_CATEGORY_MEDIA, 1110000, 1110800, "The connection for sound and pictures was lost"},
      {KT_CATEGORY_SIGNALLING_FAILED, 310600, 315200, "There is no connection to the meeting, after several attempts"},
      {KT_CATEGORY_SIGNALLING_CLOSED, 200, 500, "The connection to the meeting was closed"},
      {KT_CATEGORY_DISMISSED, 311600, 311700, "The meeting didn't answer in time"},
      {KT_CATEGORY_DISMISSED, 200, 311800, "The meeting service has ended the participation"},
      {KT_CATEGORY_NO_FAREWELL, 311300, 311500, "The meeting service didn't answer the farewell"},
  };
  if (!error.description.empty()) return error;
  // A lobby refuses for the same reasons, with numbers of its own.
  const bool isLobby = error.category == KT_CATEGORY_JOIN_REQUEST &&
                       error.errorNumber >= kLobbyEntrance.requestErrors.notSent &&
                       error.errorNumber < kLobbyEntrance.requestErrors.notSent + 1000;
  const auto number =
      isLobby ? error.errorNumber - kLobbyEntrance.requestErrors.notSent + kDirectEntrance.requestErrors.notSent
              : error.errorNumber;
  for (const auto& row : kRows) {
    if (row.category == error.category && row.first <= number && number <= row.last) {
      error.description = row.description;
      break;
    }
  }
  return error;
}

}  // namespace ovra5
