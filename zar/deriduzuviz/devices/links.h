// The streams that a source has in its sinks.
#pragma once

#include <algorithm>
#include <memory>
#include <utility>
#include <vector>

/// A list that never changes: adding and removing make a new one. So a copy is cheap, and can be walked without the
/// lock that guards the original.
template <class Sink, class Stream>
class DarodLinks {
 public:
  struct Link {
    std::shared_ptr<Sink> sink;
    std::shared_ptr<Stream> stream;
  };

  auto begin() const { return links_->begin(); }
  auto end() const { return links_->end(); }
  bool empty() const { return links_->empty(); }

  std::shared_ptr<Stream> streamIn(const Sink& sink) const {
    const auto found = std::ranges::find(*links_, &sink, [](const Link& link) { return link.sink.get(); });
    return found == end() ? nullptr : found->stream;
  }

  /// False when the sink has a stream already.
  bool add(const Link& link) {
    if (streamIn(*link.sink)) return false;
    auto longer = *links_;
    longer.push_back(link);
    links_ = std::make_shared<const std::vector<Link>>(std::move(longer));
    return true;
  }

  /// Gives the link, empty when there was none, for the caller to drop after unlocking.
  [[nodiscard]] Link remove(const Sink& sink) {
    Link removed;
    std::vector<Link> others;
    for (const Link& link : *this) (link.sink.get() == &sink ? removed : others.emplace_back()) = link;
    links_ = std::make_shared<const std::vector<Link>>(std::move(others));
    return removed;
  }

 private:
  std::shared_ptr<const std::vector<Link>> links_ = std::make_shared<const std::vector<Link>>();
};
