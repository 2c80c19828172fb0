#include "src/ktclientimpl/adapterevents.h"

#include "src/ktclientimpl/clientcore.h"

namespace ovra5 {

using core::conference::DeridUzuvizAsyncErrorType;
using core::conference::LocalMicrophoneAudioEnergy;

std::optional<KtErrorInfo_tag> describe(DeridUzuvizAsyncErrorType error) {
  using enum DeridUzuvizAsyncErrorType;
  constexpr struct {
    DeridUzuvizAsyncErrorType error;
    KtErrorCategory category;
    std::int32_t number;
  } kRows[] = {
      {LocalCameraMuteFailed, KT_CATEGORY_CAMERA_MUTE, 1120100},
      {LocalCameraUnmuteFailed, KT_CATEGORY_CAMERA_MUTE, 1120110},
      {LocalMicrophoneMuteFailed, KT_CATEGORY_MICROPHONE_MUTE, 1120120},
      {LocalMicrophoneUnmuteFailed, KT_CATEGORY_MICROPHONE_MUTE, 1120130},
      {LocalSpeakerMuteFailed, KT_CATEGORY_SPEAKER_MUTE, 1120140},
      {LocalSpeakerUnmuteFailed, KT_CATEGORY_SPEAKER_MUTE, 1120150},
      {LocalCameraSelectFailed, KT_CATEGORY_CAMERA_SELECTION, 1120200},
      {LocalMicrophoneSelectFailed, KT_CATEGORY_MICROPHONE_SELECTION, 1120210},
      {LocalSpeakerSelectFailed, KT_CATEGORY_SPEAKER_SELECTION, 1120220},
      {LocalMonitorSelectFailed, KT_CATEGORY_MONITOR_SELECTION, 1120230},
      {LocalWindowShareSelectFailed, KT_CATEGORY_WINDOW_SELECTION, 1120240},
      {VirtualWindowShareSelectFailed, KT_CATEGORY_WINDOW_SELECTION, 1120250},
      {LocalCameraFrameListenStartFailed, KT_CATEGORY_FRAMES, 1120300},
      {LocalCameraFrameListenStopFailed, KT_CATEGORY_FRAMES, 1120310},
      {LocalMonitorFrameListenStartFailed, KT_CATEGORY_FRAMES, 1120320},
      {LocalMonitorFrameListenStopFailed, KT_CATEGORY_FRAMES, 1120330},
      {LocalWindowShareFrameListenStartFailed, KT_CATEGORY_FRAMES, 1120340},
      {LocalWindowShareFrameListenStopFailed, KT_CATEGORY_FRAMES, 1120350},
      {RemoteCameraFrameListenStartFailed, KT_CATEGORY_FRAMES, 1120360},
      {RemoteCameraFrameListenStopFailed, KT_CATEGORY_FRAMES, 1120370},
      {RemoteWindowShareFrameListenStartFailed, KT_CATEGORY_FRAMES, 1120380},
      {RemoteWindowShareFrameListenStopFailed, KT_CATEGORY_FRAMES, 1120390},
  };
  for (const auto& row : kRows) {
    if (row.error == error) return KtErrorInfo_tag{row.category, KT_LEVEL_CONFERENCE, row.number, {}, {}};
  }
  return std::nullopt;
}

void followAdapter(ClientCore& core, const ManagerLifecycle::Run& run, core::conference::IRxDeridUzuviz& adapter) {
  pipeline({nullptr, run}, adapter.rxAsyncError().observe_on(core.coordination), core.weak_from_this(),
           [](ClientCore& self, DeridUzuvizAsyncErrorType error) {
             if (const auto record = describe(error))
               self.sinks->client.notify(&IClientEventSink::onAsyncError, *record);
           });
  // Reported for every recorded frame, so it stays on the stack's own thread.
  pipeline({nullptr, run}, adapter.rxLocalMicrophoneAudioEnergy(), core.weak_from_this(),
           [](ClientCore& self, const LocalMicrophoneAudioEnergy& sample) {
             self.sinks->audioEnergy.notify(&IAudioEnergyEventSink::onLocalMicrophoneAudioEnergy, sample,
                                            sample.energy);
           });
}

}  // namespace ovra5
