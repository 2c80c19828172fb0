// Who is who on a stream.
#pragma once

#include <string>

/// Whether a response from `from` can answer a request to `to`. `own` is the stream's full address. The server answers
/// for itself and for our account, and may then leave `from` empty.
bool ZarXmppCanAnswer(const std::string& from, const std::string& to, const std::string& own);
