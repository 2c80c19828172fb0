// VP8 and VP9, by libvpx.

#include <algorithm>
#include <array>
#include <chrono>
#include <list>
#include <vector>

#include <vpx/vp8cx.h>
#include <vpx/vp8dx.h>
#include <vpx/vpx_decoder.h>
#include <vpx/vpx_encoder.h>

#include "platform/codecs/videocodec.h"

namespace {

constexpr int kMicroseconds = 1'000'000;
constexpr int kCoarsest = 63;
constexpr unsigned kKeyFramePercent = 900;  // of an average frame: 0.3 s of the link at 30 frames a second
constexpr double kFullThread = 0.6;         // of the frame interval: beyond it a thread may fall behind
constexpr int kFramesAveraged = 16;

// By effort. A negative speed of VP8 is fixed; a positive one would follow the load of the machine.
constexpr std::array kVp8Speeds{-12, -8, -6}, kVp9Speeds{9, 8, 8};

class Context {
 public:
  Context() = default;
  Context(const Context&) = delete;
  Context& operator=(const Context&) = delete;
  ~Context() { vpx_codec_destroy(&context_); }  // harmless when it was never set up

  vpx_codec_ctx_t* get() { return &context_; }

 private:
  vpx_codec_ctx_t context_{};
};

class Compressor final : public ZarPictureCompressor {
 public:
  static std::unique_ptr<Compressor> open(bool isVp9, const Setup& setup, const Rate& rate) {
    auto compressor = std::make_unique<Compressor>();
    vpx_codec_iface_t* const codec = isVp9 ? vpx_codec_vp9_cx() : vpx_codec_vp8_cx();
    vpx_codec_enc_cfg_t& config = compressor->config_;
    if (vpx_codec_enc_config_default(codec, &config, 0) != VPX_CODEC_OK) return nullptr;
    config.g_w = setup.size.width;
    config.g_h = setup.size.height;
    config.g_threads = isVp9 ? 1 : setup.threads;
    compressor->mostThreads_ = setup.threads;
    config.g_timebase = {1, kMicroseconds};
    config.g_lag_in_frames = 0;
    config.kf_mode = VPX_KF_DISABLED;
    config.rc_end_usage = VPX_CBR;
    config.rc_min_quantizer = 2;
    config.rc_max_quantizer = 56;
    // After a costly picture, such as a new page, VP9 would leave out many of a share. There the shaper does enough.
    config.rc_dropframe_thresh = isVp9 && setup.isScreen ? 0 : 30;
    config.rc_undershoot_pct = 50;
    config.rc_buf_initial_sz = 500;  // milliseconds
    config.rc_buf_optimal_sz = 600;
    config.rc_buf_sz = 1000;
    compressor->note(rate);

    vpx_codec_ctx_t* const context = compressor->context_.get();
    if (vpx_codec_enc_init(context, codec, &config, 0) != VPX_CODEC_OK) return nullptr;
    vpx_codec_control(context, VP8E_SET_CPUUSED, (isVp9 ? kVp9Speeds : kVp8Speeds)[std::min(setup.effort, 2u)]);
    vpx_codec_control(context, VP8E_SET_MAX_INTRA_BITRATE_PCT, kKeyFramePercent);
    vpx_codec_control(context, VP8E_SET_STATIC_THRESHOLD, 1u);
    if (isVp9) {
      vpx_codec_control(context, VP9E_SET_TUNE_CONTENT, setup.isScreen ? VP9E_CONTENT_SCREEN : VP9E_CONTENT_DEFAULT);
      vpx_codec_control(context, VP9E_SET_AQ_MODE, 3u);  // refreshes a part of the picture with each frame
      vpx_codec_control(context, VP9E_SET_ROW_MT, setup.threads > 1 ? 1u : 0u);
    } else {
      vpx_codec_control(context, VP8E_SET_SCREEN_CONTENT_MODE, setup.isScreen ? 1u : 0u);
    }
    return compressor;
  }

  bool setRate(const Rate& rate) override {
    note(rate);
    return vpx_codec_enc_config_set(context_.get(), &config_) == VPX_CODEC_OK;
  }

  unsigned threads() const override { return config_.g_threads; }

  std::optional<Output> compress(const ZarVideoFrame& picture, std::chrono::microseconds, bool key) override {
    vpx_image_t image;
    vpx_img_wrap(&image, VPX_IMG_FMT_I420, picture.width, picture.height, 1,
                 const_cast<std::uint8_t*>(picture.planes[0].data));
    for (std::size_t plane = 0; plane < picture.planes.size(); ++plane) {
      image.planes[plane] = const_cast<std::uint8_t*>(picture.planes[plane].data);
      image.stride[plane] = static_cast<int>(picture.planes[plane].pitch);
    }
    addThreadIfNeeded();
    const auto begun = std::chrono::steady_clock::now();
    // libvpx derives the bit budget from the timestamps, and would spend that of a whole pause on the frame after it.
    // So they advance evenly.
    if (vpx_codec_encode(context_.get(), &image, time_, interval_, key ? VPX_EFLAG_FORCE_KF : 0, VPX_DL_REALTIME) !=
        VPX_CODEC_OK)
      return std::nullopt;
    time_ += interval_;
    const std::chrono::duration<double, std::micro> took = std::chrono::steady_clock::now() - begun;
    averageTime_ += (took.count() - averageTime_) / kFramesAveraged;

    Output output;
    vpx_codec_iter_t position = nullptr;
    while (const vpx_codec_cx_pkt_t* packet = vpx_codec_get_cx_data(context_.get(), &position)) {
      if (packet->kind != VPX_CODEC_CX_FRAME_PKT) continue;
      output.bytes = {static_cast<const std::uint8_t*>(packet->data.frame.buf), packet->data.frame.sz};
      output.key = packet->data.frame.flags & VPX_FRAME_IS_KEY;
    }
    int quantiser = 0;
    vpx_codec_control(context_.get(), VP8E_GET_LAST_QUANTIZER_64, &quantiser);
    output.coarseness = static_cast<double>(quantiser) / kCoarsest;
    return output;
  }

 private:
  void note(const Rate& rate) {
    config_.rc_target_bitrate = std::max(rate.bitsPerSecond / 1000, 1u);
    config_.rc_overshoot_pct = std::clamp(rate.peakPercent, 100u, 200u) - 100;
    interval_ = static_cast<unsigned long>(kMicroseconds / rate.framesPerSecond);
  }

  /// A second thread costs a quarter more processor time, so VP9 gets one only when encoding is about to fall behind;
  /// that causes no key frame. libvpx can't change the number for VP8, which has all threads from the start.
  void addThreadIfNeeded() {
    if (config_.g_threads >= mostThreads_ || averageTime_ < kFullThread * static_cast<double>(interval_)) return;
    ++config_.g_threads;
    averageTime_ = 0;
    vpx_codec_enc_config_set(context_.get(), &config_);
  }

  Context context_;
  vpx_codec_enc_cfg_t config_{};
  vpx_codec_pts_t time_ = 0;
  unsigned long interval_ = 0;
  unsigned mostThreads_ = 1;
  double averageTime_ = 0;  // that a frame takes, in microseconds
};

/// Limits what a VP9 frame can cost. It may name a new size, and hold any number of pictures of 140 bytes that take
/// many milliseconds each. Both show only when the library asks for memory.
class FrameMemory {
 public:
  void beginFrame() { taken_ = 0; }

  static int take(void* self, std::size_t size, vpx_codec_frame_buffer_t* taken) {
    constexpr std::size_t kSideWithBorders = kZarLargestCodedSide + 512;
    constexpr int kMostPictures = 8;  // that a frame of several layers may have
    auto& memory = *static_cast<FrameMemory*>(self);
    auto& blocks = memory.blocks_;
    if (size > kSideWithBorders * kSideWithBorders * 3 / 2 || ++memory.taken_ > kMostPictures) return -1;
    auto block = std::ranges::find(blocks, false, &Block::used);
    if (block == blocks.end()) block = blocks.emplace(blocks.end());
    block->used = true;
    block->bytes.resize(std::max(size, block->bytes.size()));
    *taken = {block->bytes.data(), block->bytes.size(), &*block};
    return 0;
  }

  static int giveBack(void*, vpx_codec_frame_buffer_t* taken) {
    if (taken->priv) static_cast<Block*>(taken->priv)->used = false;
    return 0;
  }

 private:
  struct Block {
    std::vector<std::uint8_t> bytes;
    bool used = false;
  };
  std::list<Block> blocks_;
  int taken_ = 0;  // for the present frame
};

class Decompressor final : public ZarPictureDecompressor {
 public:
  explicit Decompressor(vpx_codec_iface_t* codec) : codec_(codec) {}

  static std::unique_ptr<Decompressor> open(vpx_codec_iface_t* codec) {
    auto decompressor = std::make_unique<Decompressor>(codec);
    vpx_codec_ctx_t* const context = decompressor->context_.get();
    const vpx_codec_dec_cfg_t config{.threads = 1, .w = 0, .h = 0};
    if (vpx_codec_dec_init(context, codec, &config, 0) != VPX_CODEC_OK) return nullptr;
    if (vpx_codec_get_caps(codec) & VPX_CODEC_CAP_EXTERNAL_FRAME_BUFFER)
      vpx_codec_set_frame_buffer_functions(context, FrameMemory::take, FrameMemory::giveBack, &decompressor->memory_);
    return decompressor;
  }

  Output decompress(std::span<const std::uint8_t> bytes) override {
    const auto size = static_cast<unsigned>(bytes.size());
    vpx_codec_stream_info_t info{.sz = sizeof info, .w = 0, .h = 0, .is_kf = 0};
    if (bytes.empty()) return {};
    vpx_codec_peek_stream_info(codec_, bytes.data(), size, &info);  // fails for frames that name no size
    if (info.w > kZarLargestCodedSide || info.h > kZarLargestCodedSide) return {};
    memory_.beginFrame();
    if (vpx_codec_decode(context_.get(), bytes.data(), size, nullptr, 0) != VPX_CODEC_OK) return {};

    vpx_codec_iter_t position = nullptr;
    const vpx_image_t* image = vpx_codec_get_frame(context_.get(), &position);
    if (!image) return {.sound = true};
    int corrupted = 0;
    vpx_codec_control(context_.get(), VP8D_GET_FRAME_CORRUPTED, &corrupted);
    if (corrupted || image->fmt != VPX_IMG_FMT_I420) return {};
    const auto plane = [&](int i) {
      return ZarVideoPlane{image->planes[i], static_cast<std::uint32_t>(image->stride[i])};
    };
    return ZarDecodedPictureCopy({image->d_w, image->d_h}, {plane(0), plane(1), plane(2)}, pool_);
  }

 private:
  vpx_codec_iface_t* const codec_;
  FrameMemory memory_;  // outlives the context
  Context context_;
  ZarBufferPool pool_;
};

}  // namespace

std::unique_ptr<ZarPictureCompressor> ZarVp8Compressor(const ZarPictureCompressor::Setup& setup,
                                                       const ZarPictureCompressor::Rate& rate) {
  return Compressor::open(false, setup, rate);
}

std::unique_ptr<ZarPictureCompressor> ZarVp9Compressor(const ZarPictureCompressor::Setup& setup,
                                                       const ZarPictureCompressor::Rate& rate) {
  return Compressor::open(true, setup, rate);
}

std::unique_ptr<ZarPictureDecompressor> ZarVp8Decompressor() { return Decompressor::open(vpx_codec_vp8_dx()); }
std::unique_ptr<ZarPictureDecompressor> ZarVp9Decompressor() { return Decompressor::open(vpx_codec_vp9_dx()); }
