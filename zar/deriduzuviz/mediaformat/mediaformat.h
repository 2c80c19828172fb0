// The formats of samples and pixels as the application names them, and as frames and devices do.
#pragma once

#include <string>

#include "platform/frames/fourcc.h"
#include "zar/deriduzuviz/videoframe.h"

/// Null for an unknown code. Case matters.
DarodMediaFormat DarodMediaFormatFromFourCC(ZarFourCC code);
/// "NULL" for a value that is none.
ZarFourCC DarodMediaFormatToFourCC(DarodMediaFormat format);
/// "DAROD_MEDIAFORMAT_I420"; "Unknown" for a value that is none.
std::string DarodMediaFormatToString(DarodMediaFormat format);
