// Where the answer to a command goes.
#pragma once

#include <cstdint>
#include <memory>

struct ZarCsConnMgrConn;

/// May be kept for as long as one likes: an answer on a connection that has closed meanwhile just fails.
struct ZarCsContactMgrReplyInfo {
  std::shared_ptr<ZarCsConnMgrConn> connection{};
  std::uint32_t requestNum = 0;
};
