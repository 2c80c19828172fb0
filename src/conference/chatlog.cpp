#include "src/conference/chatlog.h"

#include <boost/make_shared.hpp>

#include "base/json/binding.h"

namespace json = ovra5::json;
using ovra5::ChatLogCluster;

template <>
constexpr auto json::rows<ChatLogCluster> = std::tuple(json::row(&ChatLogCluster::ownMessage, "data/message"),
                                                       json::row(&ChatLogCluster::ownFrom, "from"),
                                                       json::row(&ChatLogCluster::ownDisplayName, "data/displayname"),
                                                       json::row(&ChatLogCluster::timestamp, "data/timestamp",
                                                                 json::signedDigits));

namespace ovra5 {

ChatLogCluster::ChatLogCluster(const picojson::value& event, const std::string& ownId) {
  json::read(*this, event);
  isOwnMessage = ownFrom == ownId;
  message = ownMessage.c_str();
  from = ownFrom.c_str();
  displayName = ownDisplayName.c_str();
}

ChatLogStorage readChatLog(const picojson::value& chatData, const std::string& ownId) {
  const auto& entries = chatData.get("data").get<picojson::array>();
  ChatLogStorage log;
  constexpr std::size_t kRoomForNewMessages = 100;
  log.reserve(entries.size() * 2 + kRoomForNewMessages);
  for (const auto& entry : entries) log.push_back(boost::make_shared<ChatLogCluster>(entry, ownId));
  return log;
}

}  // namespace ovra5
