// The way of a decoded picture from the media session's callback to the application's listener.
#include <benchmark/benchmark.h>

#include "tests/zar/deriduzuviz/kit/scriptedroom.h"
#include "zar/client/callbacks.h"
#include "zar/deriduzuviz/devices/videoframe.h"

namespace {

void bareCall(benchmark::State& state) {
  const DarodVideoFrame frame(test::pictureOf({1280, 720}));
  const std::function<void(const DarodVideoFrame&)> listener = [](const DarodVideoFrame& got) {
    benchmark::DoNotOptimize(DarodVideoFrameGetDataY(got));
  };
  for (auto _ : state) listener(frame);
}
BENCHMARK(bareCall);

void toItsListener(benchmark::State& state) {
  test::Desk desk;
  desk.listen();
  const auto room = test::ScriptedRoom::join(desk);
  const auto source = room->admit("Bob").add(ZAR_SOURCETYPE_InteractiveVideo, "camera");
  desk.reports();

  const auto height = static_cast<std::uint32_t>(state.range(0));
  const ZarMediaFrame frame = test::pictureOf({height * 16 / 9, height});
  const std::uint8_t* seen = nullptr;
  DarodEndpointRegisterRemoteFrameListener<DarodRemoteCamera>(
      *desk.endpoint,
      [&](const auto&, const auto&, const DarodVideoFrame& got) { seen = DarodVideoFrameGetDataY(got); },
      desk.get<DarodRemoteCamera>("Bob (camera)"), 640, 360, {});
  ZarMediaCallbacks callbacks;
  DarodRouteMediaCallbacks(callbacks);
  for (auto _ : state) callbacks.mediaReceived(source, frame);
  if (seen != std::get<ZarVideoFrame>(frame).planes[0].data) state.SkipWithError("the listener got other pixels");
}
BENCHMARK(toItsListener)->Arg(180)->Arg(1080);

}  // namespace
