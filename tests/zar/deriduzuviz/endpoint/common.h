// What the endpoint's tests are written with.
#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tests/kit/wait.h"
#include "tests/zar/deriduzuviz/kit/scriptedroom.h"

using namespace std::chrono_literals;
using namespace test;
using testing::ElementsAre;
using testing::IsEmpty;
using Type = DarodDeviceType;
