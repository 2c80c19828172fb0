#pragma once

#include <optional>

#include "base/lifecycle/managerlifecycle.h"
#include "ktlite/types.h"
#include "src/darod/irxderiduzuviz.h"

namespace ovra5 {

struct ClientCore;

/// How the application is told that the conferencing stack refused something; nothing for an unknown error.
std::optional<KtErrorInfo_tag> describe(core::conference::DeridUzuvizAsyncErrorType error);

/// Passes on what the conferencing stack reports beside meetings and shares, for one run of the logic.
void followAdapter(ClientCore& core, const ManagerLifecycle::Run& run, core::conference::IRxDeridUzuviz& adapter);

}  // namespace ovra5
