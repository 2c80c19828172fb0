#pragma once

#include <functional>
#include <mutex>
#include <stdexcept>
#include <string>
#include <utility>
#include <vector>

#include <boost/system/system_error.hpp>

#include "src/network/websocket.h"
#include "tests/kit/wait.h"

namespace test {

namespace network = ovra5::core::network::utilities;

/// One connection, and what its handlers heard: "open", "fail", "close", "end". Its message handler throws.
class RecordedConnection {
 public:
  using Messages = std::vector<std::pair<int, std::string>>;  ///< opcode and payload
  using Prepare = std::function<void(network::IWebsocketConnection&)>;

 private:
  // Shared with the handlers, which may be running when a test has seen enough.
  struct Record {
    std::mutex mutex;
    std::string events;
    Messages messages;
  };
  const std::shared_ptr<Record> record_ = std::make_shared<Record>();

 public:
  RecordedConnection(network::WebsocketClient& client, const std::string& uri, const Prepare& prepare = {})
      : connection(client.createConnection(uri)) {
    const auto on = [this](const char* name) {
      return [record = record_, name](const auto&) {
        const std::lock_guard lock(record->mutex);
        record->events += name;
      };
    };
    connection->setOpenHandler(on("open "));
    connection->setFailHandler(on("fail "));
    connection->setCloseHandler(on("close "));
    connection->setTerminationHandler(on("end"));
    connection->setMessageHandler([record = record_](const auto&, const auto& message) {
      const std::lock_guard lock(record->mutex);
      if (record->events != "open ") record->events += "message ";
      record->messages.emplace_back(message->getOpcode(), message->getPayload());
      throw std::runtime_error("handlers may fail");
    });
    if (prepare) prepare(*connection);
    client.connect(connection);
  }

  std::string events() const {
    const std::lock_guard lock(record_->mutex);
    return record_->events;
  }
  Messages messages() const {
    const std::lock_guard lock(record_->mutex);
    return record_->messages;
  }
  /// Waits for these events, or for the end.
  bool has(const std::string& expected) const {
    waitFor([&] { return events() == expected || events().ends_with("end"); }, std::chrono::seconds(40));
    return events() == expected;
  }

  const std::shared_ptr<network::IWebsocketConnection> connection;
};

inline void send(network::IWebsocketConnection& connection, const std::string& text, int opcode = 1) {
  connection.send(text.data(), text.size(), opcode);
}

template <class Call>
std::string errorOf(Call call) {
  try {
    call();
  } catch (const boost::system::system_error& e) {
    return e.code().message();
  } catch (const std::exception& e) {
    return e.what();
  }
  return "none";
}

}  // namespace test
