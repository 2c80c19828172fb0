#include "src/conference/chatlog.h"

#include <boost/make_shared.hpp>

#include "base/json/binding.h"
#include "src/conference/readeach.h"

namespace json = ovra5::json;
using ovra5::ChatLogCluster;

template <>
constexpr auto json::rows<ChatLogCluster> = std::tuple(json::row(&ChatLogCluster::ownMessage, "data/message"),
                                                       json::row(&ChatLogCluster::ownFrom, "from"),
                                                       json::row(&ChatLogCluster::ownDisplayName, "data/displayname"),
                                                       json::row(&ChatLogCluster::timestamp, "data/timestamp",
                                                                 json::signedDigits));

namespace ovra5 {
namespace {

std::size_t sizeOf(const ChatLogCluster& message) {
  return sizeof message + message.ownMessage.size() + message.ownFrom.size() + message.ownDisplayName.size();
}

}  // namespace

ChatLogCluster::ChatLogCluster(const picojson::value& event, const std::string& ownId) {
  json::read(*this, event);
  isOwnMessage = ownFrom == ownId;
  message = ownMessage.c_str();
  from = ownFrom.c_str();
  displayName = ownDisplayName.c_str();
}

void ChatLogStorage::addMessage(const Message& message) {
  constexpr std::size_t kMostBytes = 64 << 20;
  messages_.push_back(message);
  bytes_ += sizeOf(*message);
  for (; bytes_ > kMostBytes && messages_.size() > 1; messages_.pop_front()) bytes_ -= sizeOf(*messages_.front());
}

ChatLogStorage readChatLog(const picojson::value& chatData, const std::string& ownId) {
  ChatLogStorage log;
  readEach("chatData", chatData.get("data"),
           [&](const picojson::value& entry) { log.addMessage(boost::make_shared<ChatLogCluster>(entry, ownId)); });
  return log;
}

}  // namespace ovra5
