#pragma once

#include <atomic>

#include "platform/screen/portal.h"
#include "tests/kit/process.h"
#include "tests/zar/deriduzuviz/devices/fakes.h"

namespace test {

/// A desktop portal that also has windows, on a session bus of its own, which the environment names from now on. The
/// pictures are those of the portal that was there before.
class FakePortal {
 public:
  FakePortal();

  /// The person chooses. Until then the question stays open.
  void answer();

  /// What it was asked for, such as "SelectSources types=2".
  Shared<std::vector<std::string>> calls;

 private:
  static int onCall(sd_bus_message* call, void* portal, sd_bus_error*);
  int handle(sd_bus_message* call);
  /// `results` are those of `sd_bus_message_append`, after the types.
  void respond(const std::string& request, auto... results);
  void run(ZarWaiter& waiter);

  const std::shared_ptr<ZarWaiter> waiter_ = std::make_shared<ZarWaiter>();
  ZarPortal real_;
  Process busDaemon_;
  sd_bus* bus_ = nullptr;
  int requests_ = 0;
  std::string question_, asker_;
  std::atomic<bool> isAnswered_ = false;
  std::unique_ptr<ZarActivity> thread_;
};

}  // namespace test
