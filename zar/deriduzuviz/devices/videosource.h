// What cameras, monitors, windows and virtual sources have in common: they give their pictures to the renderers that
// they have been added to, and capture while one of those needs them.
//
//   DarodVideoSourceAddToRemoteRenderer(DarodVideoSourceOf(*camera), renderer);
//
// Every operation of a device may come from any thread, also from inside one of its frames. Starting and stopping
// follow later, on the host's worker; an operation that leads to them is false when the host takes no more tasks.
#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>

#include "zar/deriduzuviz/devices/sinks.h"

struct DarodVideoSource;

DarodVideoSource& DarodVideoSourceOf(DarodLocalCamera& camera);
DarodVideoSource& DarodVideoSourceOf(DarodLocalMonitor& monitor);
DarodVideoSource& DarodVideoSourceOf(DarodLocalWindowShare& window);
DarodVideoSource& DarodVideoSourceOf(DarodVirtualVideoSource& source);
DarodVideoSource& DarodVideoSourceOf(DarodVirtualWindowShare& share);

/// Adding a renderer twice leaves one stream; removing one that isn't there is no failure.
bool DarodVideoSourceAddToRemoteRenderer(DarodVideoSource& source,
                                         const std::shared_ptr<DarodRemoteVideoSink>& renderer);
bool DarodVideoSourceRemoveFromRemoteRenderer(DarodVideoSource& source, const DarodRemoteVideoSink& renderer);
bool DarodVideoSourceAddToLocalRenderer(DarodVideoSource& source, const std::shared_ptr<DarodLocalVideoSink>& renderer);
bool DarodVideoSourceRemoveFromLocalRenderer(DarodVideoSource& source, const DarodLocalVideoSink& renderer);
bool DarodVideoSourceSetPositionInLocalRenderer(DarodVideoSource& source, const DarodLocalVideoSink& renderer,
                                                std::int32_t x, std::int32_t y, std::uint32_t width,
                                                std::uint32_t height, std::chrono::nanoseconds frameInterval);

/// While withheld, its pictures reach only local renderers. This takes no lock and calls nobody.
void DarodVideoSourceSetWithheld(DarodVideoSource& source, bool withheld);

/// Has the source look again at what its streams need. A request that is still waiting is not queued again.
bool DarodVideoSourceReconfigure(DarodVideoSource& source);

/// For good, when its device has gone or the endpoint ends: the capture stops before this returns, the source leaves
/// its local renderers, and it reports nothing any more. Its name and id can still be read.
void DarodVideoSourceDisable(DarodVideoSource& source);

/// Nothing while it doesn't capture.
std::optional<DarodLocalVideoSourceStats> DarodVideoSourceGetStats(DarodVideoSource& source);

// ---- Called by tests alone ----

/// For the streams that it has now.
void DarodVideoSourceSetLowLatencyProfile(DarodVideoSource& source, bool on);
