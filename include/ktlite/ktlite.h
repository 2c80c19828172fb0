// Everything an application needs.
#pragma once

#include "ktlite/devices.h"
#include "ktlite/dovanportal.h"
#include "ktlite/eventsinks.h"
#include "ktlite/ktclient.h"
#include "ktlite/layoutpolicy.h"
#include "ktlite/statistics.h"
#include "ktlite/videorenderer.h"
#include "ktlite/videosubscriber.h"
