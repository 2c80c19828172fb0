// The rules by which a room follows the router's selection and asks for pictures.
#pragma once

#include <algorithm>
#include <cstddef>
#include <optional>
#include <vector>

#include "zar/records/media/constraints.h"
#include "zar/records/media/showrequest.h"

/// The selected participants by position. Changes name positions, so one who leaves leaves a gap until the next change.
template <class Handle>
class DarodRoomSlots {
 public:
  struct Change {
    Handle participant;
    std::optional<std::size_t> position;  ///< nothing: no longer selected
  };

  void apply(const std::vector<Change>& changes, std::size_t count) {
    slots_.resize(count);
    for (const Change& change : changes) remove(change.participant);
    for (const Change& change : changes) {
      if (change.position && *change.position < count) slots_[*change.position] = change.participant;
    }
  }

  void remove(const Handle& participant) { std::ranges::replace(slots_, participant, Handle{}); }

  /// Without the gaps.
  std::vector<Handle> selected() const {
    std::vector<Handle> all = slots_;
    std::erase(all, Handle{});
    return all;
  }

 private:
  std::vector<Handle> slots_;
};

/// In `pixelRateMode` the router is told no frame rate. A camera that is shown statically gets only one of the two.
ZarShowRequest DarodRoomShowRequestOf(const ZarVideoSinkConfiguration& configuration, bool isStaticCamera,
                                      bool pixelRateMode);

/// Each request for a slot goes to the server, so one whose height differs by less than 40 percent is dropped.
bool DarodRoomShowThrottleDrops(const ZarShowRequest& earlier, const ZarShowRequest& request);
