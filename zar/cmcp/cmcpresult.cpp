/*
 * Gives the results of commands and the end reasons of dialogs their names in plain text. The
 * result codes have gaps and are looked up by value, while the end reasons count up from 0 and
 * index an array.
 */
#include "zar/cmcp/cmcpresult.h"

#include "base/tables/lookup.h"
#include "zar/commands/resultnames.h"

const char* ZarCmcpResultGetName(std::uint32_t result) {
  using enum ZarCmcpResult;
  // The list covers only some codes, such as 460. What a code without an entry yields, such as
  // 470, is up to `ZarCommandResultGetName`.
  return ZarCommandResultGetName<ZarCmcpResult>(result, {{NoSession, "No session"},
                                                         {UnknownSession, "Unknown session"},
                                                         {UnknownConference, "Unknown conference"},
                                                         {AlreadyInConference, "Already in conference"},
                                                         {UnknownParticipant, "Unknown participant"},
                                                         {UnknownSource, "Unknown source"},
                                                         {WrongSourceType, "Wrong source type"},
                                                         {ConferenceFull, "Conference full"},
                                                         {ConferenceLocked, "Conference locked"}});
}

const char* ZarCmcpDialogEndReasonGetName(ZarCmcpDialogEndReason reason) {
  // The order must be that of the enumerators: `Left` has the value 3 and takes the fourth name. A
  // reason inserted in the enum alone would shift the names of all that follow it.
  static constexpr const char* kNames[] = {"Connection failure",
                                           "No response",
                                           "Protocol violation",
                                           "Left",
                                           "Expired",
                                           "Session terminated",
                                           "Miscellaneous local error",
                                           "Miscellaneous remote error",
                                           "Other"};
  return ZarNameAt(kNames, reason, "?");
}
