/*
 * Hands what the media library reports to the object it concerns. An event of a remote source goes
 * through a lookup of the participant that owns the source, and is dropped when there is none; an
 * encoder goes straight to the stream behind its local source. Nothing is kept here but the
 * encoder callback that was set before, which runs last.
 */
#include "zar/deriduzuviz/participants/roomorcall.h"

#include <utility>

#include "zar/client/callbacks.h"
#include "zar/codecs/encoder.h"
#include "zar/deriduzuviz/log.h"
#include "zar/deriduzuviz/participants/participant.h"
#include "zar/deriduzuviz/participants/remoterenderer.h"
#include "zar/deriduzuviz/participants/remotespeaker.h"

namespace {

using RemoteSource = ZarMediaCallbacks::RemoteSource;

/// Null, with a warning, for one that its owner has refused as a duplicate.
std::shared_ptr<DarodParticipant> participantOf(RemoteSource source, const char* callback) {
  const auto& remote = *ZarRemoteSourceGetParticipant(*source);
  auto participant = DarodParticipantOf(remote);
  // The callers test the result and drop the event, so the frames of a refused participant cost
  // one warning apiece and go no further.
  if (!participant)
    ZAR_LOG(DeridUzuvizLog, Warning, "%s DUPLICATE %s", callback,
            ZarRemoteParticipantGetIdentity(remote).displayName.c_str());
  return participant;
}

}  // namespace

void DarodRouteMediaCallbacks(ZarMediaCallbacks& callbacks) {
  callbacks.remoteSourceAdded = [](RemoteSource source) {
    if (const auto participant = participantOf(source, "RemoteSourceAddedCallback"))
      DarodParticipantAddRemoteSource(*participant, source);
  };
  callbacks.remoteSourceUpdated = [](RemoteSource source) {
    if (const auto participant = participantOf(source, "RemoteSourceUpdatedCallback"))
      DarodParticipantUpdateRemoteSource(*participant, *source);
  };
  callbacks.remoteSourceRemoved = [](RemoteSource source) {
    if (const auto participant = participantOf(source, "RemoteSourceRemovedCallback"))
      DarodParticipantRemoveRemoteSource(*participant, *source);
  };
  callbacks.mediaReceived = [](RemoteSource source, const ZarMediaFrame& frame) {
    if (const auto participant = participantOf(source, "MediaReceivedCallback"))
      DarodParticipantAddFrame_(*participant, *source, frame);
  };
  callbacks.decoderCreated = [](RemoteSource source, const ZarCodec& codec) {
    if (const auto participant = participantOf(source, "DecoderCreatedCallback"))
      DarodParticipantOnDecoderCreated_(*participant, *source, codec);
  };
  // The capture is initialised before the assignment, so the earlier callback is saved before it
  // is replaced. Routing the same callbacks twice would wrap the first routing and notify the
  // stream twice for one encoder.
  callbacks.encoderCreated = [then = std::move(callbacks.encoderCreated)](ZarMediaCallbacks::LocalSource source,
                                                                          const std::shared_ptr<ZarEncoder>& encoder) {
    // The type says which kind of stream the source's user data is.
    if (ZarLocalSourceGetDescription(*source).type == ZAR_SOURCETYPE_InteractiveAudio) {
      // A speaker's stream is told the codec alone; the other kind is given the shared encoder
      // itself.
      DarodRemoteSpeakerStreamOnEncoderCreated_(*source, encoder->codec());
    } else {
      DarodRemoteRendererStreamOnEncoderCreated(*source, encoder);
    }
    if (then) then(source, encoder);
  };
  callbacks.resources.encoderConfig = DarodRemoteRendererStreamUpdateEncoderConfiguration;
}
