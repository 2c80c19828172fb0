// The engine's picture of the devices that the conferencing stack reports. Two objects with the same id stand for the
// same device.
#pragma once

#include <memory>
#include <string>

#include <boost/shared_ptr.hpp>

#include "src/darod/participant.h"

struct DarodLocalMonitor;
struct DarodLocalWindowShare;

namespace ovra5::core::conference {

class Device {
 public:
  Device(std::string id, std::string name) : id_(std::move(id)), name_(std::move(name)) {}
  virtual ~Device() = default;

  const std::string& getId() const { return id_; }
  const std::string& getName() const { return name_; }

 private:
  const std::string id_, name_;
};

class LocalDevice : public Device {
 public:
  using Device::Device;
};

class LocalCamera : public LocalDevice {
 public:
  using LocalDevice::LocalDevice;
};
class LocalMicrophone : public LocalDevice {
 public:
  using LocalDevice::LocalDevice;
};
class LocalSpeaker : public LocalDevice {
 public:
  using LocalDevice::LocalDevice;
};

class LocalMonitor : public LocalDevice {
 public:
  struct Rect {
    int left = 0, top = 0, right = 0, bottom = 0;
  };

  LocalMonitor(std::string id, std::string name, std::shared_ptr<DarodLocalMonitor> monitor);
  Rect getScreenRect() const;  ///< as it is now

 private:
  const std::shared_ptr<DarodLocalMonitor> monitor_;
};

class LocalWindowShare : public LocalDevice {
 public:
  explicit LocalWindowShare(std::shared_ptr<DarodLocalWindowShare> window);
  virtual std::string getUpdatedName() const;  ///< the window's title now; `getName` keeps the first one
  virtual std::string getApplicationName() const;

 private:
  const std::shared_ptr<DarodLocalWindowShare> window_;
};

/// A source whose pictures the engine supplies itself.
class VirtualVideoSource : public LocalDevice {
 public:
  using LocalDevice::LocalDevice;
};
class VirtualWindowShare : public VirtualVideoSource {
 public:
  using VirtualVideoSource::VirtualVideoSource;
};

class RemoteDevice : public Device {
 public:
  RemoteDevice(std::string id, std::string name, boost::shared_ptr<Participant> participant)
      : Device(std::move(id), std::move(name)), participant_(std::move(participant)) {}
  const boost::shared_ptr<Participant>& getParticipant() const { return participant_; }

 private:
  const boost::shared_ptr<Participant> participant_;
};

class RemoteCamera : public RemoteDevice {
 public:
  using RemoteDevice::RemoteDevice;
};
class RemoteWindowShare : public RemoteDevice {
 public:
  using RemoteDevice::RemoteDevice;
};

}  // namespace ovra5::core::conference
