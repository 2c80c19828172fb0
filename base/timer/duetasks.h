// The tasks of a clock in the order in which they fall due. Guarded by its owner.
#pragma once

#include <map>
#include <memory_resource>
#include <optional>
#include <utility>

#include "base/timer/clock.h"

namespace ovra5 {

class DueTasks {
 public:
  Clock::TaskId add(Clock::Time due, Clock::Task task) {
    const Clock::TaskId id{due, ++lastNumber_};
    tasks_.emplace(id, std::move(task));
    return id;
  }

  /// Gives the task back, so that its owner can destroy it without holding a lock; empty when there is none.
  Clock::Task remove(const Clock::TaskId& id) {
    auto node = tasks_.extract(id);
    return node ? std::move(node.mapped()) : nullptr;
  }

  std::optional<Clock::TaskId> first() const {
    return tasks_.empty() ? std::nullopt : std::optional(tasks_.begin()->first);
  }

 private:
  std::pmr::unsynchronized_pool_resource nodes_;  // so that a timer which is set again and again allocates nothing
  std::pmr::map<Clock::TaskId, Clock::Task> tasks_{&nodes_};
  std::uint64_t lastNumber_ = 0;
};

}  // namespace ovra5
