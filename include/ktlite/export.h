#pragma once

/// Marks what libktlite shows to the application; everything else in it is hidden.
#define KTLITE_API __attribute__((visibility("default")))
