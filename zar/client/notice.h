// Every "added" that an owner hears has exactly one "removed", and a part goes before the whole that it belongs to.
#pragma once

#include <functional>
#include <memory>
#include <utility>
#include <vector>

class ZarNoticeLink;
using ZarNotice = std::shared_ptr<const ZarNoticeLink>;

/// Stands for something that has been announced. When its last holder lets go, it withdraws that, and only then lets
/// go of its parents, the last one first.
class ZarNoticeLink {
 public:
  ZarNoticeLink(std::vector<ZarNotice> parents, std::function<void()> withdraw)
      : parents_(std::move(parents)), withdraw_(std::move(withdraw)) {}
  ZarNoticeLink(const ZarNoticeLink&) = delete;
  ZarNoticeLink& operator=(const ZarNoticeLink&) = delete;

  ~ZarNoticeLink() {
    withdraw_();
    while (!parents_.empty()) parents_.pop_back();
  }

 private:
  std::vector<ZarNotice> parents_;
  const std::function<void()> withdraw_;
};
