// Texts by name, for what has no record of its own.
#pragma once

#include <map>
#include <string>

using ZarProperties = std::map<std::string, std::string>;
