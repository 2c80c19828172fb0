// Any bytes as a conference's generic data, twice, so that they also meet what they have stored; and as chat, whose
// document has to stay well-formed whatever the text.
#include <cstdlib>

#include "base/xml/xml.h"
#include "zar/conferenceserver/confclient/confclient.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  const std::string text(reinterpret_cast<const char*>(data), size);
  const auto moved = [](const ZarCsParty&, const ZarCsCameraMove& move) {
    const auto& [pan, tilt, zoom, focus] = move.directions;
    const auto unknown = [](const auto& direction) { return direction && static_cast<unsigned>(*direction) > 1; };
    if (move.directions == ZarCsCameraDirections{} || unknown(pan) || unknown(tilt) || unknown(zoom) || unknown(focus))
      std::abort();
  };
  const auto client = ZarCsConfClientConstruct(
      "scip:me",
      {.sendGenericData = [](auto&&, auto&&, const std::string& document) { return xml::isContent(document); },
       .cameraControlStart = moved,
       .camera2ControlNudge = moved,
       .camera2ControlStart = moved});
  for (const char* id : {kZarCsConfMsgId, kZarCsConfDataId, kZarCsConfDataId})
    ZarCsConfClientGenericDataReceived(*client, std::nullopt, id, text);
  ZarCsConfClientGetRecordingState(*client);
  for (const auto& camera : ZarCsConfClientGetCameras(*client))
    ZarCsConfClientCameraControlParseString(camera.CameraControl.value());
  if (!ZarCsConfClientTextMessageSend(*client, std::nullopt, text)) std::abort();
  return 0;
}
