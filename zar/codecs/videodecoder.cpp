#include <algorithm>
#include <deque>
#include <mutex>

#include "base/zarlog/pacedlog.h"
#include "base/zartask/callbackgate.h"
#include "base/zartask/handle.h"
#include "base/zartask/notifier.h"
#include "base/zartask/threadpool.h"
#include "base/zartimer/timer.h"
#include "zar/codecs/frameassembler.h"
#include "zar/codecs/shells.h"
#include "zar/rateshaper/trackers.h"

using namespace std::chrono_literals;
using Counter = ZarDecoderContext::Counter;

namespace {

// A retransmission that arrives at the last moment releases half a second of frames at once.
constexpr std::size_t kMostWaitingFrames = 64, kMostWaitingBytes = 16 << 20;

// When the first of so many frames has waited for so long, the processor is too slow for the stream, and the pictures
// would lag ever further behind the sound. A key frame is asked for, which takes the place of all that wait. The number
// spares a share, which has few frames and large key frames.
constexpr std::size_t kFewestLateFrames = 15;
constexpr auto kMostLateness = 1s;

std::size_t sizeOf(const ZarFrameAssembler::Frame& frame) {
  std::size_t size = 0;
  for (const ZarPayload& payload : frame.payloads) size += payload->size();
  return size;
}

class VideoDecoder final : public ZarDecoder, public std::enable_shared_from_this<VideoDecoder> {
 public:
  VideoDecoder(const ZarVideoCodecRow& row, std::weak_ptr<ZarDecoderContext> context,
               std::shared_ptr<ovra5::Clock> clock)
      : row_(row), context_(std::move(context)), clock_(std::move(clock)), assembler_(*row.payload) {}

  void start() {
    worker_ = std::make_unique<ZarWorker>("ZarVideoDecoder", kMostWaitingFrames + 1);
    timer_ = ZarTimerConstruct(clock_, [weak = weak_from_this()] {
      if (const auto self = weak.lock()) self->tick();
    });
  }

  void stop() {
    const auto worker = takeWorker();
    if (!worker || gate_.close(ZarThread::kPatience)) return;
    ZAR_LOG(ZarCodecLog, Warning, "Leaving the %s decoder behind: it is still delivering a frame", row_.name);
    worker->abandon();
  }

  void retire(std::shared_ptr<ZarDecoder> reference) override {
    const auto worker = takeWorker();
    if (!worker) return;
    gate_.close(0s);
    worker->post([reference = std::move(reference)] {});  // released on the worker, after a frame that it is delivering
    worker->abandon();
  }

  std::size_t nackWindow() const override { return ZarFrameAssembler::kWindow; }
  std::uint32_t cpuFactor() const override { return row_.decodeFactor; }

  void receive(const ZarRtpPacket& packet) override {
    const auto self = shared_from_this();  // the context may drop the decoder from inside
    const ZarNotifier::Lock guard(notifier_, lock_);
    apply(assembler_.add(packet, clock_->now()));
  }

 private:
  struct Waiting {
    ZarFrameAssembler::Frame frame;
    ovra5::Clock::Time since;
  };

  std::unique_ptr<ZarWorker> takeWorker() {
    const std::lock_guard guard(lock_);
    return std::exchange(worker_, nullptr);
  }

  void tick() {
    const ZarNotifier::Lock guard(notifier_, lock_);
    armedFor_.reset();
    apply(assembler_.tick(clock_->now()));
  }

  void apply(ZarFrameAssembler::Actions actions) {
    if (!worker_) return;
    const bool wasLate = isLate_;
    bool dropping = false;
    for (auto& frame : std::exchange(actions.frames, {}))
      dropping = (dropping && !frame.key) || !queue(std::move(frame));
    if (isLate_ != wasLate) actions.wantsKey = isLate_ || actions.wantsKey == true;
    if (!actions.ask.empty() || !actions.clear.empty() || actions.wantsKey || actions.lost || actions.reordered)
      notifier_.post([this, actions = std::move(actions)] { tell(actions); });
    if (isLate_ && !wasLate)
      ZAR_LOG_PACED(ZarCodecLog, Warning, "The %s decoder can't keep up; waiting for a key frame", row_.name);
    if (dropping) return apply(assembler_.awaitKey());
    // A timer that comes too early sets itself again, which is cheaper than moving it with every packet.
    if (const auto due = assembler_.nextTick(); due && (!armedFor_ || *due < *armedFor_))
      ZarTimerStartAt(*timer_, armedFor_.emplace(*due));
  }

  void tell(const ZarFrameAssembler::Actions& actions) {
    const auto pass = gate_.enter();
    const auto context = pass ? context_.lock() : nullptr;
    if (!context) return;
    for (const std::uint16_t sequence : actions.clear) context->clearNack(sequence);
    for (const std::uint16_t sequence : actions.ask) context->sendNack(sequence);
    if (actions.wantsKey == true) context->sendFir();
    if (actions.wantsKey == false) context->clearFir();
    if (actions.lost) context->count(Counter::Lost, actions.lost);
    if (actions.reordered) context->count(Counter::Reordered, actions.reordered);
  }

  bool queue(ZarFrameAssembler::Frame frame) {
    const std::size_t size = sizeOf(frame);
    const auto now = clock_->now();
    const bool isFull = waiting_.size() == kMostWaitingFrames || waitingBytes_ + size > kMostWaitingBytes;
    isLate_ =
        isLate_ || isFull || (waiting_.size() >= kFewestLateFrames && now - waiting_.front().since > kMostLateness);
    if (isLate_ && frame.key) {
      isLate_ = false;
      waiting_.clear();
      waitingBytes_ = 0;
    } else if (isFull) {
      return false;
    }
    waiting_.push_back({std::move(frame), now});
    waitingBytes_ += size;
    if (waiting_.size() <= tasks_) return true;  // left over from frames that were left out
    ++tasks_;
    return worker_->post([self = shared_from_this()] { self->work(); });
  }

  void work() {
    const auto pass = gate_.enter();
    if (!pass) return;
    ZarFrameAssembler::Frame frame;
    {
      const std::lock_guard guard(lock_);
      --tasks_;
      if (waiting_.empty()) return;
      frame = std::move(waiting_.front().frame);
      waiting_.pop_front();
      waitingBytes_ -= sizeOf(frame);
    }
    const auto output = decompress(frame);
    {
      const ZarNotifier::Lock guard(notifier_, lock_);
      if (!worker_) return;
      if (!output.sound && std::ranges::none_of(waiting_, [](const auto& each) { return each.frame.key; }))
        apply(assembler_.awaitKey());
    }
    const auto context = output.sound ? context_.lock() : nullptr;
    if (!context) return;
    if (!output.picture) return context->decoded(false);
    const auto now = clock_->now();
    ZAR_LOG(ZarCodecLog, Debug, "The %s decoder shows the frame with timestamp %u; its clock runs at %u Hz", row_.name,
            frame.timestamp, ZarClockRateTrackerGetRate(clockRate_, frame.timestamp, now));
    ZarClockRateTrackerAddSample(clockRate_, frame.timestamp, now);
    ZarVideoFrame picture = *output.picture;
    picture.times = {context->elapsedTime(frame.timestamp, kZarVideoClockRate),
                     context->presentationTime(frame.timestamp)};
    context->frame(std::move(picture));
  }

  /// After a failure there is no decompressor, up to the next key frame.
  ZarPictureDecompressor::Output decompress(const ZarFrameAssembler::Frame& frame) {
    if (!decompressor_ && frame.key) decompressor_ = row_.decompressor();
    if (!decompressor_) return {};
    std::vector<ZarByteView> payloads;
    for (const ZarPayload& payload : frame.payloads) payloads.emplace_back(*payload);
    const auto bytes = row_.payload->join(payloads);
    const auto output = bytes ? decompressor_->decompress(*bytes) : ZarPictureDecompressor::Output();
    if (!output.sound) {
      ZAR_LOG_PACED(ZarCodecLog, Warning, "The %s frame with timestamp %u can't be decoded", row_.name,
                    frame.timestamp);
      decompressor_.reset();
    }
    return output;
  }

  const ZarVideoCodecRow& row_;
  const std::weak_ptr<ZarDecoderContext> context_;
  const std::shared_ptr<ovra5::Clock> clock_;
  ZarCallbackGate gate_;
  ZarNotifier notifier_;
  // The worker's.
  std::unique_ptr<ZarPictureDecompressor> decompressor_;
  ZarClockRateTracker clockRate_;

  std::mutex lock_;
  ZarFrameAssembler assembler_;
  std::unique_ptr<ZarWorker> worker_;  // null once stopped
  std::deque<Waiting> waiting_;        // for the worker
  std::size_t waitingBytes_ = 0;
  std::size_t tasks_ = 0;  // that the worker is yet to begin, at least one for each that waits
  bool isLate_ = false;    // up to the next key frame
  std::optional<ovra5::Clock::Time> armedFor_;
  std::shared_ptr<ZarTimer> timer_;
};

}  // namespace

std::shared_ptr<ZarDecoder> ZarVideoDecoderConstruct(const ZarVideoCodecRow& row,
                                                     std::weak_ptr<ZarDecoderContext> context,
                                                     std::shared_ptr<ovra5::Clock> clock) {
  const auto decoder = std::make_shared<VideoDecoder>(row, std::move(context), std::move(clock));
  decoder->start();
  return ZarHandleConstruct(decoder, [](VideoDecoder& dropped) { dropped.stop(); });
}
