// What a remote renderer and a remote speaker both are: the far end of one room or call, as a place to send to.
#pragma once

#include <functional>
#include <memory>
#include <string>

#include "zar/deriduzuviz/participants/roomorcall.h"

struct DarodFarEnd;
DarodFarEnd& DarodFarEndOf(DarodRemoteRenderer& renderer);
DarodFarEnd& DarodFarEndOf(DarodRemoteSpeaker& speaker);

/// That of its room or call; it is also its id.
std::string DarodFarEndGetName(const DarodFarEnd& farEnd);

/// For good: nothing is shared or sent any more. Waits for the frames that other threads are handing over.
void DarodFarEndDisable(DarodFarEnd& farEnd);

// A paused renderer takes no camera, but still shares; a paused speaker takes no sound. Each is false when it changes
// nothing.

/// A moderator's. A second pause can only take `clientCanResume` away.
bool DarodFarEndPauseByModerator(DarodFarEnd& farEnd, bool clientCanResume);
bool DarodFarEndResumeByModerator(DarodFarEnd& farEnd);
/// The user's own, which the moderator may have forbidden.
bool DarodFarEndResume(DarodFarEnd& farEnd);

bool DarodFarEndIsPaused(const DarodFarEnd& farEnd);
bool DarodFarEndIsClientCanResume(const DarodFarEnd& farEnd);

// For the attachments.

/// It is called after a pause or a resume, to tell the devices.
void DarodFarEndSetPauseListener(DarodFarEnd& farEnd, std::function<void()> listener);
/// Devices are sent there from now on, or no longer.
void DarodFarEndLogAttached(const DarodFarEnd& farEnd, bool attached);

// ---- Called by tests alone ----

/// When the media has ended; the devices are not told.
void DarodFarEndClearPause(DarodFarEnd& farEnd);
