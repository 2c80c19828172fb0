#pragma once

#include "platform/process/wait.h"

namespace test {

using ovra5::platform::waitFor;

}  // namespace test
