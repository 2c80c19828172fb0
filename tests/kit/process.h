#pragma once

#include "platform/process/process.h"

namespace test {

using ovra5::platform::freePort;
using ovra5::platform::isListening;
using ovra5::platform::Process;
using ovra5::platform::run;

}  // namespace test
