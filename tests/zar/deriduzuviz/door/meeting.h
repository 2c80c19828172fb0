// A meeting to be joined through the door. Each of the two that can stand behind it has its own.
#pragma once

#include <memory>
#include <string>

#include "zar/deriduzuviz/connector.h"

namespace test {

class DoorMeeting {
 public:
  /// This computer has one camera from then on.
  static std::unique_ptr<DoorMeeting> make();
  virtual ~DoorMeeting() = default;

  virtual bool connect(VirezIzidizira& connector, VirezIzidiziraConnectionEvents events) = 0;
  /// Connects to an address at which there is no service.
  virtual bool connectInVain(VirezIzidizira& connector, VirezIzidiziraConnectionEvents events) = 0;

  /// Another participant joins, with a camera.
  virtual void otherComes(const std::string& name) = 0;
  virtual void otherGoes() = 0;
};

}  // namespace test
