// Files of a test: a folder of its own, and what stands in a file.
#pragma once

#include <filesystem>
#include <string>
#include <string_view>

namespace test {

/// An empty folder that goes away with everything in it.
class ScratchFolder {
 public:
  ScratchFolder();
  ~ScratchFolder();
  ScratchFolder(const ScratchFolder&) = delete;
  ScratchFolder& operator=(const ScratchFolder&) = delete;

  const std::filesystem::path& path() const { return path_; }
  std::filesystem::path operator/(const std::filesystem::path& name) const { return path_ / name; }

 private:
  std::filesystem::path path_;
};

/// An empty file that lasts as long as the process and never touches a disk, for thousands of writes.
std::filesystem::path fileInMemory();

std::string readFile(const std::filesystem::path& path);
void writeFile(const std::filesystem::path& path, std::string_view content);

}  // namespace test
