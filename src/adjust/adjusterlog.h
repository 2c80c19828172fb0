// The lines of the log that tell how each of the adjuster's results came about.
#pragma once

#include "src/adjust/adjusterrules.h"

namespace ovra5::core::conference::adjust {

void logCameraQuality(const AdjusterInputs& inputs, const Adjusted& adjusted);
void logSendBitRate(const AdjusterInputs& inputs, const Adjusted& adjusted);
void logReceiveBitRate(const AdjusterInputs& inputs, const Adjusted& adjusted);
void logViewCounts(const AdjusterInputs& inputs, const Adjusted& adjusted);

}  // namespace ovra5::core::conference::adjust
