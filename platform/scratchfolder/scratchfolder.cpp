#include "platform/scratchfolder/scratchfolder.h"

#include <cstdlib>
#include <stdexcept>
#include <string>

namespace ovra5::platform {

namespace fs = std::filesystem;

ScratchFolder::ScratchFolder() {
  std::string name = fs::temp_directory_path() / "ktlite-XXXXXX";
  if (!mkdtemp(name.data())) throw std::runtime_error("no scratch folder: " + name);
  path_ = name;
}

ScratchFolder::~ScratchFolder() {
  std::error_code ignored;
  fs::remove_all(path_, ignored);
}

}  // namespace ovra5::platform
