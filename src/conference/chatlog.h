#pragma once

#include <string>
#include <vector>

#include <boost/shared_ptr.hpp>

#include "ktlite/signallingrecords.h"

namespace picojson {
class value;
}

namespace ovra5 {

/// One chat message; never changed. Throws where the JSON is malformed.
struct ChatLogCluster : KtChatLog_tag {
  ChatLogCluster(const picojson::value& event, const std::string& ownId);
  ChatLogCluster(const ChatLogCluster&) = delete;
  ChatLogCluster& operator=(const ChatLogCluster&) = delete;

  std::string ownMessage, ownFrom, ownDisplayName;  ///< behind the text members
};

/// The meeting's chat in the order of arrival.
using ChatLogStorage = std::vector<boost::shared_ptr<const ChatLogCluster>>;

/// The chat so far, as the message that establishes the session carries it. Throws where it is malformed.
ChatLogStorage readChatLog(const picojson::value& chatData, const std::string& ownId);

}  // namespace ovra5
