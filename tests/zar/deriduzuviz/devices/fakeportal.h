#pragma once

#include "platform/screen/desktopportal.h"
#include "tests/kit/process.h"
#include "tests/zar/deriduzuviz/devices/fakes.h"

namespace test {

/// A desktop portal that also has windows, on a session bus of its own, which the environment names from now on. The
/// pictures are those of the portal that was there before.
class FakePortal {
 public:
  FakePortal();

  /// The user answers the open question, and from now on each at once. Until then questions stay open.
  void answer();
  /// The desktop ends the sharing.
  void endSharing();
  /// It goes away, now or right after its next reply, and comes again.
  void leave();
  void leaveAfterReply();
  void comeBack();

  /// What it was asked for, such as "SelectSources types=2".
  Shared<std::vector<std::string>> calls;

 private:
  static int onCall(sd_bus_message* call, void* portal, sd_bus_error*);
  int handle(sd_bus_message* call);
  void perform(std::function<void()> order);
  /// `results` are those of `sd_bus_message_append`, after the types.
  void respond(const std::string& request, auto... results);
  void run(ZarWaiter& waiter);

  const std::shared_ptr<ZarWaiter> waiter_ = std::make_shared<ZarWaiter>();
  ZarDesktopPortal real_;
  Process busDaemon_;
  sd_bus* bus_ = nullptr;
  Shared<std::vector<std::function<void()>>> orders_;
  int requests_ = 0;
  std::string question_, asker_;
  bool isAnswered_ = false, leavesNext_ = false;
  std::optional<std::uint32_t> node_;
  std::unique_ptr<ZarActivity> thread_;
};

}  // namespace test
