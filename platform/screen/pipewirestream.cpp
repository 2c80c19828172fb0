#include "platform/screen/pipewirestream.h"

#include <pipewire/pipewire.h>
#include <spa/param/video/format-utils.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <stdexcept>
#include <string>
#include <system_error>

#include "platform/library/library.h"

namespace {

struct Library : ZarLibrary {
  Library() : ZarLibrary("libpipewire-0.3.so.0") {
    if (isComplete()) init(nullptr, nullptr);
  }

#define FUNCTION(name) decltype(&pw_##name) const name = find<decltype(pw_##name)>("pw_" #name)
  FUNCTION(init);
  FUNCTION(loop_new);
  FUNCTION(loop_destroy);
  FUNCTION(context_new);
  FUNCTION(context_destroy);
  FUNCTION(context_connect_fd);
  FUNCTION(core_disconnect);
  FUNCTION(proxy_destroy);
  FUNCTION(properties_new);
  FUNCTION(stream_new);
  FUNCTION(stream_destroy);
  FUNCTION(stream_add_listener);
  FUNCTION(stream_connect);
  FUNCTION(stream_update_params);
  FUNCTION(stream_dequeue_buffer);
  FUNCTION(stream_queue_buffer);
#undef FUNCTION
};

const Library& pipeWire() {
  static const Library library;
  return library;
}

template <class Part>
using Owned = std::unique_ptr<Part, void (*)(Part*)>;

template <class Pointer>
Pointer expect(Pointer part) {
  if (!part) throw std::system_error(errno, std::generic_category(), "PipeWire");
  return part;
}

void expect(int result) {
  if (result < 0) throw std::system_error(-result, std::generic_category(), "PipeWire");
}

/// Room for the description of what we take.
struct Builder {
  std::uint8_t room[1024];
  spa_pod_builder pods{};

  Builder() { spa_pod_builder_init(&pods, room, sizeof room); }
};

/// Offers no format modifiers: with them, the pictures would lie in a graphics card's memory. The highest rate is that
/// of the fastest share, whatever is wanted now: after a change PipeWire 1.4 gives a buffer that nobody has filled.
const spa_pod* describeFormat(Builder& builder) {
  const spa_rectangle usual{1920, 1080}, least{1, 1}, most{kZarMaxPictureSide, kZarMaxPictureSide};
  const spa_fraction none{0, 1}, fastest{30, 1};
  return static_cast<const spa_pod*>(spa_pod_builder_add_object(
      &builder.pods, SPA_TYPE_OBJECT_Format, SPA_PARAM_EnumFormat,                                    //
      SPA_FORMAT_mediaType, SPA_POD_Id(SPA_MEDIA_TYPE_video),                                         //
      SPA_FORMAT_mediaSubtype, SPA_POD_Id(SPA_MEDIA_SUBTYPE_raw),                                     //
      SPA_FORMAT_VIDEO_format,                                                                        //
      SPA_POD_CHOICE_ENUM_Id(5, SPA_VIDEO_FORMAT_BGRx, SPA_VIDEO_FORMAT_BGRx, SPA_VIDEO_FORMAT_BGRA,  //
                             SPA_VIDEO_FORMAT_RGBx, SPA_VIDEO_FORMAT_RGBA),                           //
      SPA_FORMAT_VIDEO_size, SPA_POD_CHOICE_RANGE_Rectangle(&usual, &least, &most),                   //
      SPA_FORMAT_VIDEO_framerate, SPA_POD_CHOICE_RANGE_Fraction(&none, &none, &fastest),              //
      SPA_FORMAT_VIDEO_maxFramerate, SPA_POD_CHOICE_RANGE_Fraction(&fastest, &none, &fastest)));
}

class Stream final : public ZarPipeWireStream {
 public:
  Stream(int connection, std::uint32_t node, std::function<void(const ZarVideoFrame&)> onPicture)
      : node_(node),
        onPicture_(std::move(onPicture)),
        loop_(expect(pipeWire().loop_new(nullptr)),
              [](pw_loop* loop) {
                pw_loop_leave(loop);
                pipeWire().loop_destroy(loop);
              }),
        context_(nullptr, [](pw_context* context) { pipeWire().context_destroy(context); }),
        core_(nullptr, [](pw_core* core) { pipeWire().core_disconnect(core); }),
        registry_(nullptr, [](pw_proxy* registry) { pipeWire().proxy_destroy(registry); }),
        stream_(nullptr, [](pw_stream* stream) { pipeWire().stream_destroy(stream); }) {
    pw_loop_enter(loop_.get());
    context_.reset(pipeWire().context_new(loop_.get(), nullptr, 0));
    if (!context_) close(connection);
    core_.reset(expect(pipeWire().context_connect_fd(expect(context_.get()), connection, nullptr, 0)));

    coreEvents_.version = PW_VERSION_CORE_EVENTS;
    coreEvents_.error = [](void* self, std::uint32_t id, int, int result, const char* message) {
      if (id == PW_ID_CORE && result == -EPIPE) static_cast<Stream*>(self)->end(message);
    };
    pw_core_add_listener(core_.get(), &coreListener_, &coreEvents_, this);
    // The stream itself is only paused when its node goes.
    registryEvents_.version = PW_VERSION_REGISTRY_EVENTS;
    registryEvents_.global_remove = [](void* self, std::uint32_t id) {
      if (id == static_cast<Stream*>(self)->node_) static_cast<Stream*>(self)->end("the desktop has ended the sharing");
    };
    auto* const registry = expect(pw_core_get_registry(core_.get(), PW_VERSION_REGISTRY, 0));
    registry_.reset(reinterpret_cast<pw_proxy*>(registry));
    pw_registry_add_listener(registry, &registryListener_, &registryEvents_, this);

    auto* const properties = pipeWire().properties_new(PW_KEY_MEDIA_TYPE, "Video", PW_KEY_MEDIA_CATEGORY, "Capture",
                                                       PW_KEY_MEDIA_ROLE, "Screen", nullptr);
    stream_.reset(expect(pipeWire().stream_new(core_.get(), "ktlite", properties)));
    streamEvents_.version = PW_VERSION_STREAM_EVENTS;
    streamEvents_.state_changed = [](void* self, pw_stream_state, pw_stream_state state, const char* error) {
      if (state == PW_STREAM_STATE_ERROR) static_cast<Stream*>(self)->end(error ? error : "the stream has failed");
    };
    streamEvents_.param_changed = [](void* self, std::uint32_t id, const spa_pod* value) {
      if (id == SPA_PARAM_Format && value) static_cast<Stream*>(self)->onFormat(*value);
    };
    streamEvents_.process = [](void* self) { static_cast<Stream*>(self)->onBuffers(); };
    pipeWire().stream_add_listener(stream_.get(), &streamListener_, &streamEvents_, this);
    Builder builder;
    const spa_pod* format = describeFormat(builder);
    // Left to itself, the session manager would go on with another source: a camera, perhaps.
    constexpr auto kFlags = static_cast<pw_stream_flags>(PW_STREAM_FLAG_AUTOCONNECT | PW_STREAM_FLAG_MAP_BUFFERS |
                                                         PW_STREAM_FLAG_DONT_RECONNECT);
    expect(pipeWire().stream_connect(stream_.get(), PW_DIRECTION_INPUT, node, kFlags, &format, 1));
  }

  void include(int descriptor) override {
    expect(pw_loop_add_io(
        loop_.get(), descriptor, SPA_IO_IN, false, [](void*, int, std::uint32_t) {}, nullptr));
  }

  int descriptor() const override { return pw_loop_get_fd(loop_.get()); }

  void process() override {
    expect(pw_loop_iterate(loop_.get(), 0));
    if (!failure_.empty()) throw std::runtime_error(failure_);
  }

 private:
  // What PipeWire calls must not throw.
  void end(const std::string& why) noexcept {
    if (failure_.empty()) failure_ = why;
  }

  /// At the beginning, and for another size.
  void onFormat(const spa_pod& value) noexcept {
    if (spa_format_video_raw_parse(&value, &format_) < 0) return end("the pictures have an unknown format");
    Builder builder;
    const spa_pod* parameters[] = {
        static_cast<const spa_pod*>(spa_pod_builder_add_object(
            &builder.pods, SPA_TYPE_OBJECT_ParamBuffers, SPA_PARAM_Buffers,  //
            SPA_PARAM_BUFFERS_dataType, SPA_POD_CHOICE_FLAGS_Int(1 << SPA_DATA_MemPtr | 1 << SPA_DATA_MemFd))),
        static_cast<const spa_pod*>(spa_pod_builder_add_object(  //
            &builder.pods, SPA_TYPE_OBJECT_ParamMeta, SPA_PARAM_Meta, SPA_PARAM_META_type,
            SPA_POD_Id(SPA_META_VideoCrop), SPA_PARAM_META_size, SPA_POD_Int(sizeof(spa_meta_region)))),
        static_cast<const spa_pod*>(spa_pod_builder_add_object(  //
            &builder.pods, SPA_TYPE_OBJECT_ParamMeta, SPA_PARAM_Meta, SPA_PARAM_META_type,
            SPA_POD_Id(SPA_META_VideoTransform), SPA_PARAM_META_size, SPA_POD_Int(sizeof(spa_meta_videotransform))))};
    pipeWire().stream_update_params(stream_.get(), parameters, std::size(parameters));
  }

  void onBuffers() noexcept {
    while (pw_buffer* const buffer = pipeWire().stream_dequeue_buffer(stream_.get())) {
      try {
        if (const auto picture = ZarPipeWireFrameOf(*buffer->buffer, format_, pool_)) onPicture_(*picture);
      } catch (const std::exception& failure) {
        end(failure.what());
      }
      pipeWire().stream_queue_buffer(stream_.get(), buffer);
    }
  }

  spa_hook coreListener_{}, registryListener_{}, streamListener_{};
  pw_core_events coreEvents_{};
  pw_registry_events registryEvents_{};
  pw_stream_events streamEvents_{};

  const std::uint32_t node_;
  const std::function<void(const ZarVideoFrame&)> onPicture_;
  ZarBufferPool pool_;
  spa_video_info_raw format_{};
  std::string failure_;

  // Destroyed from the last to the first: each needs those before it, and may use the members above until it ends.
  const Owned<pw_loop> loop_;
  Owned<pw_context> context_;
  Owned<pw_core> core_;
  Owned<pw_proxy> registry_;
  Owned<pw_stream> stream_;
};

}  // namespace

std::optional<ZarVideoFrame> ZarPipeWireFrameOf(const spa_buffer& buffer, const spa_video_info_raw& format,
                                                ZarBufferPool& pool) {
  if (buffer.n_datas == 0 || !buffer.datas[0].data) return std::nullopt;
  const spa_data& data = buffer.datas[0];
  const spa_chunk chunk = *data.chunk;  // the other side may write there at any time
  if (chunk.flags & SPA_CHUNK_FLAG_CORRUPTED || chunk.stride < 0 || chunk.offset > data.maxsize) return std::nullopt;
  const std::span pixels(static_cast<const std::uint8_t*>(data.data) + chunk.offset,
                         std::min(chunk.size, data.maxsize - chunk.offset));
  const bool isRed = format.format == SPA_VIDEO_FORMAT_RGBx || format.format == SPA_VIDEO_FORMAT_RGBA;
  auto picture = ZarVideoFrameWrap(isRed ? ZarFourCCOf("RGBA") : kZarBGRA, {format.size.width, format.size.height},
                                   pixels, nullptr, chunk.stride);
  const auto* const crop = static_cast<const spa_meta_region*>(
      spa_buffer_find_meta_data(&buffer, SPA_META_VideoCrop, sizeof(spa_meta_region)));
  if (picture && crop && spa_meta_region_is_valid(crop)) {
    const auto& [position, size] = crop->region;
    picture = ZarVideoFrameCrop(*picture, {static_cast<std::uint32_t>(position.x),
                                           static_cast<std::uint32_t>(position.y), size.width, size.height});
  }
  const auto own = picture ? ZarVideoFrameAllocate(picture->format, picture->size(), pool) : std::nullopt;
  if (!own) return std::nullopt;

  // The pictures of a monitor that is turned or mirrored come as they lie in its memory.
  const auto* const transform = static_cast<const spa_meta_videotransform*>(
      spa_buffer_find_meta_data(&buffer, SPA_META_VideoTransform, sizeof(spa_meta_videotransform)));
  const std::uint32_t way = transform ? transform->transform : 0;
  const bool isMirrored = (way & SPA_META_TRANSFORMATION_Flipped) != 0;
  using Pixel = std::array<std::uint8_t, 4>;
  for (std::size_t y = 0; y < picture->height; ++y) {
    const auto* const from = reinterpret_cast<const Pixel*>(picture->planes[0].data + y * picture->planes[0].pitch);
    auto* const to = reinterpret_cast<Pixel*>(own->data(0) + y * own->pitch(0));
    isMirrored ? std::reverse_copy(from, from + picture->width, to) : std::copy_n(from, picture->width, to);
  }
  auto copied = own->frame;
  copied.times = ZarFrameTimes::now();
  const unsigned quarters = isMirrored ? 4 - way % 4 : way % 4;  // a mirror turns the other way
  return quarters % 4 == 0 ? copied : ZarVideoFrameRotate(copied, quarters * 90, pool);
}

bool ZarPipeWireStream::isAvailable() { return pipeWire().isComplete(); }

std::unique_ptr<ZarPipeWireStream> ZarPipeWireStream::open(int connection, std::uint32_t node,
                                                           std::function<void(const ZarVideoFrame&)> onPicture) {
  return std::make_unique<Stream>(connection, node, std::move(onPicture));
}
