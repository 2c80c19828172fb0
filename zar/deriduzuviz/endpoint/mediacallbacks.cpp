// What the media of rooms and calls alike has the endpoint do.
#include <algorithm>

#include "zar/client/callbacks.h"
#include "zar/deriduzuviz/endpoint/endpoint.h"
#include "zar/deriduzuviz/endpoint/options.h"
#include "zar/deriduzuviz/log.h"
#include "zar/deriduzuviz/participants/mediaowner.h"

namespace {

std::size_t selectCodec(ZarMediaCallbacks::LocalSource, const std::vector<std::shared_ptr<const ZarCodec>>& codecs) {
  auto chosen = std::ranges::find_if(codecs, [](const auto& codec) { return ZarCodecIsNamed(*codec, "preVP9"); });
  if (chosen != codecs.end()) return chosen - codecs.begin();

  const std::string preferred = DarodEndpointGetPreferredAudioCodec_();
  chosen = std::ranges::find(codecs, preferred, [](const auto& codec) { return ZarCodecGetShownName(*codec); });
  if (chosen != codecs.end())
    ZAR_LOG(DeridUzuvizLog, Info,
            "VorizUzavSelectCodecCallback, preferred audio codec name : %s, mime type : %s, clock rate : %u",
            preferred.c_str(), (*chosen)->name.c_str(), (*chosen)->clockRate);
  return chosen - codecs.begin();
}

}  // namespace

void DarodEndpointRouteMediaCallbacks(const std::shared_ptr<DarodEndpoint>& endpoint, ZarMediaCallbacks& callbacks) {
  const std::weak_ptr weak = endpoint;
  callbacks.selectCodec = selectCodec;
  callbacks.encoderCreated = [weak](ZarMediaCallbacks::LocalSource source, const auto&) {
    const auto alive = weak.lock();
    if (alive && ZarLocalSourceGetDescription(*source).type == ZAR_SOURCETYPE_InteractiveAudio)
      DarodEndpointReconfigureLocalMicrophones_(*alive);
  };
  callbacks.resources.update = [weak] {
    if (const auto alive = weak.lock()) DarodEndpointReconfigureLocalVideoSources_(*alive);
  };
  DarodRouteMediaCallbacks(callbacks);
}
