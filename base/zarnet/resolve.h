#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/address.hpp>

/// Finds the addresses of a host on a thread of its own, since the system's look-up cannot be interrupted, and gives
/// them to `found` on `context`, which does not wait for it. Numeric addresses are found at once.
void ZarSocketResolve(std::shared_ptr<boost::asio::io_context> context, const std::string& host,
                      std::function<void(int status, std::vector<boost::asio::ip::address>)> found);
