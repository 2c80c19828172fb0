// What an error's numbers mean, for people.
#pragma once

#include <string>

#include "ktlite/ktlite.h"

std::string describe(const KtErrorInfo_tag& error);
