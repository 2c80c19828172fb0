// Files of a test: a folder of its own, and what stands in a file.
#pragma once

#include <filesystem>
#include <string>
#include <string_view>

#include "platform/scratchfolder/scratchfolder.h"

namespace test {

using ovra5::platform::ScratchFolder;

/// An empty file that lasts as long as the process and never touches a disk, for thousands of writes.
std::filesystem::path fileInMemory();

std::string readFile(const std::filesystem::path& path);
void writeFile(const std::filesystem::path& path, std::string_view content);

}  // namespace test
