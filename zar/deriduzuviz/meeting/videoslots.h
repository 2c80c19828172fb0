// The rules by which a room follows the router's selection and asks for pictures.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <map>
#include <optional>
#include <utility>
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

/// In `pixelRateMode` the router is told no frame rate. A camera that is shown statically gets only one of the two, and
/// no more than 15 frames a second below `mediumSize` pixels.
ZarShowRequest DarodRoomShowRequestOf(const ZarVideoSinkConfiguration& configuration, bool isStaticCamera,
                                      bool pixelRateMode, std::uint64_t mediumSize = 0);

/// Each request for a slot goes to the server, so not all of them are sent.
class DarodRoomShowThrottle {
 public:
  enum class Kind {
    None,
    Timed,       ///< after the first, the latest once a second
    WindowSize,  ///< those whose height differs by 40 percent or more
  };

  explicit DarodRoomShowThrottle(Kind kind) : kind_(kind) {}

  /// Whether it goes out now. One without parameters has no size to compare.
  bool admit(std::uint32_t slot, const std::optional<ZarShowRequest>& request);
  /// The next one for this slot goes out in any case.
  void forget(std::uint32_t slot);
  /// By slot: those that were kept back and are to go out.
  std::map<std::uint32_t, std::optional<ZarShowRequest>> takeWaiting() { return std::exchange(waiting_, {}); }

  Kind kind() const { return kind_; }

 private:
  Kind kind_;
  std::map<std::uint32_t, ZarShowRequest> sent_;
  std::map<std::uint32_t, std::optional<ZarShowRequest>> waiting_;
};
