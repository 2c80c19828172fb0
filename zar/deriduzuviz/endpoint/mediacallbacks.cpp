// How the endpoint reacts to the media of its rooms and calls.
#include <algorithm>

#include "zar/client/callbacks.h"
#include "zar/client/remoteparticipant.h"
#include "zar/codecs/plugins.h"
#include "zar/deriduzuviz/endpoint/endpoint.h"
#include "zar/deriduzuviz/endpoint/options.h"
#include "zar/deriduzuviz/log.h"
#include "zar/deriduzuviz/participants/roomorcall.h"

namespace {

// Gives the index of the codec to use. A codec marked as chosen first wins over the preferred one,
// and the earlier in the list wins among equals. If neither is found the result is the size of the
// list: with three codecs, 3.
std::size_t selectCodec(ZarMediaCallbacks::LocalSource, const std::vector<std::shared_ptr<const ZarCodec>>& codecs) {
  auto chosen = std::ranges::find_if(codecs, [](const auto& codec) { return ZarCodecIsChosenFirst(*codec); });
  if (chosen != codecs.end()) return chosen - codecs.begin();

  // Read anew for each selection, so a preference set during a call counts from the next selection
  // on.
  const std::string preferred = DarodEndpointGetPreferredAudioCodec_();
  // The shown name is compared, not the codec's own name, and it has to match exactly, including
  // upper and lower case.
  chosen = std::ranges::find(codecs, preferred, [](const auto& codec) { return ZarCodecGetShownName(*codec); });
  if (chosen != codecs.end())
    ZAR_LOG(DeridUzuvizLog, Info,
            "VorizUzavSelectCodecCallback, preferred audio codec name : %s, mime type : %s, clock rate : %u",
            preferred.c_str(), (*chosen)->name.c_str(), (*chosen)->clockRate);
  return chosen - codecs.begin();
}

// For the log, the endpoint stands for its user: it has one at a time.

void logEncoder(const DarodEndpoint& endpoint, const ZarSourceDescription& source, const ZarCodec& codec) {
  const std::string name = ZarCodecGetShownName(codec);
  // Sources of other types, such as video, get the shorter line without clock rate and channels.
  if (source.type == ZAR_SOURCETYPE_InteractiveAudio)
    ZAR_LOG(
        DeridUzuvizLog, Info,
        "VorizUzavOnEncoderCreated, user : %p, for DarodRemoteSpeakerStream : %s, codec name : %s, codec mime : %s, "
        "clock rate : %u, number of channels : %u",
        static_cast<const void*>(&endpoint), source.name.c_str(), name.c_str(), codec.name.c_str(), codec.clockRate,
        codec.channels);
  else
    ZAR_LOG(DeridUzuvizLog, Info, "VorizUzavOnEncoderCreated %p for DarodRemoteRendererStream:%s codec:%s",
            static_cast<const void*>(&endpoint), source.name.c_str(), name.c_str());
}

void logDecoder(const DarodEndpoint& endpoint, const ZarRemoteSource& source, const ZarCodec& codec) {
  const auto description = ZarRemoteSourceGetDescription(source);
  ZAR_LOG(DeridUzuvizLog, Info,
          "VorizUzavOnDecoderCreated [user : %p] [sourceType : %s] [name : %s] [source : %s] [codec : %s] [mime type : "
          "%s]",
          static_cast<const void*>(&endpoint), ZarSourceTypeGetName(description->type),
          ZarRemoteParticipantGetIdentity(*ZarRemoteSourceGetParticipant(source)).displayName.c_str(),
          description->name.c_str(), ZarCodecGetShownName(codec).c_str(), codec.name.c_str());
}

}  // namespace

// Fills in the callbacks through which media events reach the endpoint. They hold it weakly: a
// shared pointer would keep the endpoint alive for as long as the callbacks exist. Events that
// come after its end find nothing to lock and are ignored, apart from the codec selection, which
// needs no endpoint, and the inner decoder callback.
void DarodEndpointRouteMediaCallbacks(const std::shared_ptr<DarodEndpoint>& endpoint, ZarMediaCallbacks& callbacks) {
  const std::weak_ptr weak = endpoint;
  callbacks.selectCodec = selectCodec;
  callbacks.encoderCreated = [weak](ZarMediaCallbacks::LocalSource source, const auto& encoder) {
    // The shared pointer keeps the endpoint alive until this callback is done.
    const auto alive = weak.lock();
    if (!alive) return;
    const ZarSourceDescription description = ZarLocalSourceGetDescription(*source);
    logEncoder(*alive, description, encoder->codec());
    // Microphones are configured again once an audio encoder has been created; other encoders are
    // only logged.
    if (description.type == ZAR_SOURCETYPE_InteractiveAudio) DarodEndpointReconfigureLocalMicrophones_(*alive);
  };
  callbacks.resources.update = [weak] {
    if (const auto alive = weak.lock()) DarodEndpointReconfigureLocalVideoSources_(*alive);
  };
  // Has to come before the next assignment, which wraps the decoderCreated found at that point.
  // The other way round, a callback set in this call would replace the wrapper and the log line
  // would be lost.
  DarodRouteMediaCallbacks(callbacks);
  callbacks.decoderCreated = [weak, then = std::move(callbacks.decoderCreated)](ZarMediaCallbacks::RemoteSource source,
                                                                                const ZarCodec& codec) {
    // Called without a check, so decoderCreated must have been set before it was wrapped. It runs
    // even when the endpoint has gone; only the logging depends on that.
    then(source, codec);
    if (const auto alive = weak.lock()) logDecoder(*alive, *source, codec);
  };
}
