// Who is who on a stream.
#pragma once

#include <string>

/// Whether `from` can answer what was asked of `to`. `own` is the full address of the stream, for whose account the
/// server answers, as for itself, and it needn't say who it is.
bool ZarXmppCanAnswer(const std::string& from, const std::string& to, const std::string& own);
