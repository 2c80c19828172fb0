// A picture of the application's own, shared in the meeting.
#pragma once

#include <string>

#include "ktlite/ktlite.h"

/// Begins the share. The others see nothing until `drawWhiteboard`.
void shareWhiteboard(ovra5::KtClient& client);
/// Sends a board with this text. False when the engine doesn't take it.
bool drawWhiteboard(ovra5::KtClient& client, const std::string& text);
