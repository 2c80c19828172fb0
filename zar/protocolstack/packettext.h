// What may be seen of a packet.
#pragma once

#include <string>
#include <string_view>

/// The text of a packet for a log line: keys, passwords and tokens are replaced by asterisks, everything else stands as
/// it was sent or received. Also for text that isn't well-formed or that breaks off.
std::string ZarPacketTextForLog(std::string_view text);
