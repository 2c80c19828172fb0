// Every schema of the system, for tests that hold for all of them.
#pragma once

#include <span>

#include "base/xml/record.h"

std::span<const xml::Schema* const> allSchemas();
