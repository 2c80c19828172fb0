// What the client tells the meeting service about itself.
#pragma once

#include <mutex>
#include <string>

#include "ktlite/types.h"

namespace ovra5 {

struct ClientCore;

class Notices {
 public:
  explicit Notices(ClientCore& core) : core_(core) {}

  // ---- what failures are reported with; nothing is reported before it is switched on
  void setEnabled(bool isEnabled);
  void setOsName(const std::string& name);
  void setOsVersion(const std::string& version);
  void setAppVersion(const std::string& version);
  void setDevice(const std::string& device);

  /// Reports a failure, unless it is one that everyday use brings. Nobody waits for the answer.
  void noticeStatusRequest(const std::string& event, const KtErrorInfo_tag& reason);

  /// Names the media router in use, if the service wants to know.
  void sendUpdateClientData();

 private:
  struct Texts {
    std::string osName, osVersion, appVersion, device;
  };
  void set(std::string Texts::*member, std::string text);

  ClientCore& core_;
  std::mutex mutex_;
  bool isEnabled_ = false;
  Texts texts_;
};

}  // namespace ovra5
