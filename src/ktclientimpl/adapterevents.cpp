#include "src/ktclientimpl/adapterevents.h"

#include "src/ktclientimpl/clientcore.h"

namespace ovra5 {

using core::conference::DeridUzuvizAsyncErrorType;
using core::conference::LocalMicrophoneAudioEnergy;

std::optional<KtErrorInfo_tag> describe(DeridUzuvizAsyncErrorType error) {
  constexpr std::pair<std::int32_t, std::int32_t> kDevices[] = {
      {11000, 1120100}, {11000, 1120110}, {11001, 1120120}, {11001, 1120130}, {11002, 1120140}, {11002, 1120150},
      {11010, 1120200}, {11011, 1120210}, {11012, 1120220}, {11013, 1120230}, {11014, 1120240}, {11014, 1120250}};
  constexpr int kFirstFrameError = std::size(kDevices), kLast = 21;
  const int number = static_cast<int>(error);
  if (number < 0 || number > kLast) return std::nullopt;
  if (number >= kFirstFrameError) return KtErrorInfo_tag{30100, 3, 1120300 + 10 * (number - kFirstFrameError), {}, {}};
  return KtErrorInfo_tag{kDevices[number].first, 3, kDevices[number].second, {}, {}};
}

void followAdapter(ClientCore& core, const ManagerLifecycle::Run& run, core::conference::IRxDeridUzuviz& adapter) {
  pipeline({nullptr, run}, adapter.rxAsyncError().observe_on(core.coordination), core.weak_from_this(),
           [](ClientCore& self, DeridUzuvizAsyncErrorType error) {
             if (const auto record = describe(error))
               self.sinks->client.notify(&IClientEventSink::onAsyncError, *record);
           });
  // Comes with every frame that is recorded, and so on the stack's own thread.
  pipeline({nullptr, run}, adapter.rxLocalMicrophoneAudioEnergy(), core.weak_from_this(),
           [](ClientCore& self, const LocalMicrophoneAudioEnergy& sample) {
             self.sinks->audioEnergy.notify(&IAudioEnergyEventSink::onLocalMicrophoneAudioEnergy,
                                            KtAudioEnergy_tag{sample.id, sample.energy}, sample.energy);
           });
}

}  // namespace ovra5
