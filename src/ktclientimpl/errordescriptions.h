// What an error record says to people.
#pragma once

#include "ktlite/types.h"

namespace ovra5 {

/// The record with a description in plain words, if it has none. Only the application gets these: what the service
/// is told stays as the service or the transfer has put it.
KtErrorInfo_tag withDescription(KtErrorInfo_tag error);

}  // namespace ovra5
