#include "zar/conferenceserver/epclient/status.h"

#include <array>

#include "base/tables/lookup.h"

const char* ZarCsEpClientStateToString(ZarCsEpClientState state) {
  static constexpr std::array kNames{
      "ZARCSEPCLIENT_State_NotStarted", "ZARCSEPCLIENT_State_WaitConnect",
      "ZARCSEPCLIENT_State_Joining",    "ZARCSEPCLIENT_State_WaitStartUpdating",
      "ZARCSEPCLIENT_State_Running",    "ZARCSEPCLIENT_State_WaitExitAck",
      "ZARCSEPCLIENT_State_Idle",       "ZARCSEPCLIENT_State_Disconnected",
      "ZARCSEPCLIENT_State_Stopped",    "ZARCSEPCLIENT_State_Undefined",
  };
  return ZarNameAt(kNames, state, kNames.back());
}

const char* ZarCsEpClientStatusToString(ZarCsEpClientStatus status) {
  static constexpr std::array kNames{
      "ZARCSEPCLIENT_Status_OK",
      "ZARCSEPCLIENT_Status_ContactLost",
      "ZARCSEPCLIENT_Status_VmSysErr",
      "ZARCSEPCLIENT_Status_NoComms",
      "ZARCSEPCLIENT_Status_LongAuthWait",
      "ZARCSEPCLIENT_Status_BadConnect",
      "ZARCSEPCLIENT_Status_BadVersion",
      "ZARCSEPCLIENT_Status_BadSessionId",
      "ZARCSEPCLIENT_Status_ExitAcked",
      "ZARCSEPCLIENT_Status_ExitFailed",
      "ZARCSEPCLIENT_Status_BadComms",
      "ZARCSEPCLIENT_Status_RebootRequested",
      "ZARCSEPCLIENT_Status_ShutdownRequested",
      "ZARCSEPCLIENT_Status_RestartRequested",
      "ZARCSEPCLIENT_Status_ClearRequested",
      "ZARCSEPCLIENT_Status_InternalError",
      "ZARCSEPCLIENT_Status_Undefined",
  };
  return ZarNameAt(kNames, status, kNames.back());
}
