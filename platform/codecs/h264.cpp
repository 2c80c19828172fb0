// H.264, by openh264.

#include <algorithm>
#include <array>
#include <utility>
#include <vector>

#include <wels/codec_api.h>

#include "platform/codecs/h264syntax.h"
#include "platform/codecs/videocodec.h"

namespace {

constexpr int kFinest = 12, kCoarsest = 48;
constexpr std::array kComplexities{LOW_COMPLEXITY, MEDIUM_COMPLEXITY, HIGH_COMPLEXITY};

class Compressor final : public ZarPictureCompressor {
 public:
  bool open(const Setup& setup, const Rate& rate) {
    ISVCEncoder* created = nullptr;
    if (WelsCreateSVCEncoder(&created) != 0) return false;
    encoder_.reset(created);
    int quiet = WELS_LOG_QUIET;
    encoder_->SetOption(ENCODER_OPTION_TRACE_LEVEL, &quiet);

    SEncParamExt parameters;
    encoder_->GetDefaultParams(&parameters);
    SSpatialLayerConfig& layer = parameters.sSpatialLayers[0];
    parameters.iUsageType = setup.isScreen ? SCREEN_CONTENT_REAL_TIME : CAMERA_VIDEO_REAL_TIME;
    parameters.iPicWidth = layer.iVideoWidth = static_cast<int>(setup.size.width);
    parameters.iPicHeight = layer.iVideoHeight = static_cast<int>(setup.size.height);
    parameters.iTargetBitrate = layer.iSpatialBitrate = static_cast<int>(rate.bitsPerSecond);
    parameters.fMaxFrameRate = layer.fFrameRate = static_cast<float>(rate.framesPerSecond);
    parameters.iMaxBitrate = layer.iMaxSpatialBitrate = UNSPECIFIED_BIT_RATE;
    parameters.iRCMode = RC_BITRATE_MODE;
    parameters.bEnableFrameSkip = true;
    parameters.iMinQp = kFinest;
    parameters.iMaxQp = kCoarsest;
    parameters.iComplexityMode = kComplexities[std::min(setup.effort, 2u)];
    parameters.uiIntraPeriod = 0;
    parameters.bEnableSceneChangeDetect = false;
    parameters.eSpsPpsIdStrategy = CONSTANT_ID;
    parameters.iMultipleThreadIdc = static_cast<unsigned short>(threads_ = setup.threads);
    if (setup.threads > 1) {  // it shares out the work by slices
      layer.sSliceArgument.uiSliceMode = SM_FIXEDSLCNUM_SLICE;
      layer.sSliceArgument.uiSliceNum = setup.threads;
    }
    return encoder_->InitializeExt(&parameters) == cmResultSuccess;
  }

  bool setRate(const Rate& rate) override {
    SBitrateInfo target{SPATIAL_LAYER_ALL, static_cast<int>(rate.bitsPerSecond)};
    auto frameRate = static_cast<float>(rate.framesPerSecond);
    return encoder_->SetOption(ENCODER_OPTION_FRAME_RATE, &frameRate) == cmResultSuccess &&
           encoder_->SetOption(ENCODER_OPTION_BITRATE, &target) == cmResultSuccess;
  }

  unsigned threads() const override { return threads_; }

  std::optional<Output> compress(const ZarVideoFrame& picture, std::chrono::microseconds time, bool key) override {
    SSourcePicture source{};
    source.iColorFormat = videoFormatI420;
    source.iPicWidth = static_cast<int>(picture.width);
    source.iPicHeight = static_cast<int>(picture.height);
    source.uiTimeStamp = std::chrono::duration_cast<std::chrono::milliseconds>(time).count();
    for (std::size_t plane = 0; plane < picture.planes.size(); ++plane) {
      source.pData[plane] = const_cast<std::uint8_t*>(picture.planes[plane].data);
      source.iStride[plane] = static_cast<int>(picture.planes[plane].pitch);
    }
    if (key) encoder_->ForceIntraFrame(true);
    SFrameBSInfo coded{};
    if (encoder_->EncodeFrame(&source, &coded) != cmResultSuccess) return std::nullopt;
    if (coded.eFrameType == videoFrameTypeSkip) return Output{};

    bytes_.clear();
    for (const SLayerBSInfo& layer : std::span(coded.sLayerInfo, coded.iLayerNum)) {
      std::size_t size = 0;
      for (const int unit : std::span(layer.pNalLengthInByte, layer.iNalCount)) size += unit;
      bytes_.insert(bytes_.end(), layer.pBsBuf, layer.pBsBuf + size);
    }
    SEncoderStatistics statistics{};
    encoder_->GetOption(ENCODER_OPTION_GET_STATISTICS, &statistics);
    const double coarseness = (static_cast<double>(statistics.uiAverageFrameQP) - kFinest) / (kCoarsest - kFinest);
    return Output{bytes_, coded.eFrameType == videoFrameTypeIDR, std::clamp(coarseness, 0.0, 1.0)};
  }

 private:
  std::unique_ptr<ISVCEncoder, void (*)(ISVCEncoder*)> encoder_{nullptr, WelsDestroySVCEncoder};
  std::vector<std::uint8_t> bytes_;
  unsigned threads_ = 1;
};

/// Refuses frames that are small but slow to decode: an unchanged picture, or one more slice that repeats it, has 17
/// bytes and takes milliseconds, so thousands would fit into one frame.
bool holdsOnePicture(std::span<const ZarH264Unit> units, std::size_t size) {
  constexpr std::size_t kMostSmallSlices = 32, kLargeSlice = 1000;  // senders cut for their threads, or for the network
  std::array<bool, kZarH264MostLayers> begun{};
  std::size_t slices = 0;
  return std::ranges::all_of(units, [&](ZarH264Unit unit) {
    const auto slice = ZarH264ReadSlice(unit);
    if (!slice) return true;
    return ++slices <= kMostSmallSlices + size / kLargeSlice &&
           !(slice->isFirst && std::exchange(begun[slice->layer], true));
  });
}

bool namesFittingSizes(std::span<const ZarH264Unit> units) {
  return std::ranges::all_of(units, [](ZarH264Unit unit) {
    const std::uint8_t type = ZarH264UnitType(unit[0]);
    if (type != kZarH264SequenceParameters && type != kZarH264SubsetParameters) return true;
    const auto size = ZarH264CodedSize(unit);
    return size && size->width <= kZarLargestCodedSide && size->height <= kZarLargestCodedSide;
  });
}

class Decompressor final : public ZarPictureDecompressor {
 public:
  bool open() {
    ISVCDecoder* created = nullptr;
    if (WelsCreateDecoder(&created) != 0) return false;
    decoder_.reset(created);
    int quiet = WELS_LOG_QUIET;
    decoder_->SetOption(DECODER_OPTION_TRACE_LEVEL, &quiet);
    SDecodingParam parameters{};
    parameters.uiTargetDqLayer = 255;
    parameters.eEcActiveIdc = ERROR_CON_DISABLE;
    parameters.sVideoProperty = {sizeof parameters.sVideoProperty, VIDEO_BITSTREAM_SVC};
    return decoder_->Initialize(&parameters) == cmResultSuccess;
  }

  Output decompress(std::span<const std::uint8_t> bytes) override {
    const auto units = ZarH264SplitUnits(bytes);
    if (bytes.empty() || !namesFittingSizes(units) || !holdsOnePicture(units, bytes.size())) return {};
    std::array<std::uint8_t*, 3> planes{};
    SBufferInfo info{};
    if (decoder_->DecodeFrameNoDelay(bytes.data(), static_cast<int>(bytes.size()), planes.data(), &info) != dsErrorFree)
      return {};
    if (info.iBufferStatus != 1) return {.sound = true};
    const SSysMEMBuffer& layout = info.UsrData.sSystemBuffer;
    const auto plane = [&](int i) {
      return ZarVideoPlane{planes[i], static_cast<std::uint32_t>(layout.iStride[i > 0])};
    };
    return ZarDecodedPictureCopy(
        {static_cast<std::uint32_t>(layout.iWidth), static_cast<std::uint32_t>(layout.iHeight)},
        {plane(0), plane(1), plane(2)}, pool_);
  }

 private:
  std::unique_ptr<ISVCDecoder, void (*)(ISVCDecoder*)> decoder_{nullptr, WelsDestroyDecoder};
  ZarBufferPool pool_;
};

}  // namespace

std::unique_ptr<ZarPictureCompressor> ZarH264Compressor(const ZarPictureCompressor::Setup& setup,
                                                        const ZarPictureCompressor::Rate& rate) {
  auto compressor = std::make_unique<Compressor>();
  return compressor->open(setup, rate) ? std::move(compressor) : nullptr;
}

std::unique_ptr<ZarPictureDecompressor> ZarH264Decompressor() {
  auto decompressor = std::make_unique<Decompressor>();
  return decompressor->open() ? std::move(decompressor) : nullptr;
}
