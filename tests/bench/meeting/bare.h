// What no client could do without: the codecs, libyuv, voice processing and SRTP, on the synthetic devices' frames.
#pragma once

#include <chrono>
#include <cstdint>

/// Shares of one processor core.
struct BareCosts {
  double sending = 0;    ///< with the self view
  double receiving = 0;  ///< all pictures and sounds together
};

struct BareMeeting {
  bool isModern = false;  ///< VP9 and Opus in place of H.264 and Speex
  int pictures = 0, sounds = 0;
  std::uint32_t shownLines = 0, ownShownLines = 0;
};

/// A new encoder and decoder of H.264, and one picture of 720p through them. Most of it is memory that is touched
/// first.
std::chrono::duration<double> measureBareFirstPicture();

/// The share of a core that the synthetic camera at 720p30, microphone and speaker take with nobody listening. Nothing
/// else in this process may be running.
double measureDevices(std::chrono::seconds time);

/// Sends 720p30 and receives 360p30, at a meeting's pace: a loop that never pauses would keep caches warm that a
/// client can't.
BareCosts measureBare(const BareMeeting& meeting, std::chrono::seconds time);
