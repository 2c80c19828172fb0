#pragma once

#include <cstddef>
#include <deque>
#include <string>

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

  std::string ownMessage, ownFrom, ownDisplayName;  ///< what the text members of the record point to
};

/// The meeting's chat in the order of arrival. Once it takes more than 64 MB, each new message pushes out the oldest
/// ones; the newest always stays.
class ChatLogStorage {
 public:
  using Message = boost::shared_ptr<const ChatLogCluster>;

  void addMessage(const Message& message);
  const std::deque<Message>& messages() const { return messages_; }

 private:
  std::deque<Message> messages_;
  std::size_t bytes_ = 0;  ///< of them all
};

/// The chat so far, as the message that establishes the session carries it, without malformed entries. Throws where
/// there is no list.
ChatLogStorage readChatLog(const picojson::value& chatData, const std::string& ownId);

}  // namespace ovra5
