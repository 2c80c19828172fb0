// Drives a fuzz target without libFuzzer: replays the files given on the command line, then deterministic mutations
// of them, so that every ordinary test run (and the sanitizer runs most of all) exercises the parser.
#include <algorithm>
#include <chrono>
#include <cstdint>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <random>
#include <string>
#include <vector>

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size);

namespace {

void run(const std::string& input) {
  // A copy of exactly this size lets the address sanitizer see a read past the end.
  const std::vector<std::uint8_t> bytes(input.begin(), input.end());
  LLVMFuzzerTestOneInput(bytes.data(), bytes.size());
}

std::string mutate(std::string text, const std::vector<std::string>& seeds, std::mt19937& random) {
  const auto below = [&](std::size_t limit) { return limit == 0 ? 0 : random() % limit; };
  for (auto rounds = 1 + below(4); rounds > 0; --rounds) {
    const auto at = below(text.size() + 1);
    switch (below(6)) {
      case 0:
        text.insert(text.begin() + static_cast<std::ptrdiff_t>(at), static_cast<char>(random()));
        break;
      case 1:
        if (at < text.size()) text[at] = static_cast<char>(random());
        break;
      case 2:
        text.erase(at, 1 + below(16));
        break;
      case 3:
        text.resize(at);
        break;
      case 4:
        text.insert(at, text.substr(below(text.size() + 1), below(64)));
        break;
      default: {
        const auto& other = seeds[below(seeds.size())];
        text = text.substr(0, at) + other.substr(below(other.size() + 1));
      }
    }
  }
  return text;
}

}  // namespace

int main(int argc, char** argv) {
  std::vector<std::string> seeds{""};
  for (int i = 1; i < argc; ++i) {
    for (const auto& entry : std::filesystem::recursive_directory_iterator(argv[i])) {
      if (!entry.is_regular_file()) continue;
      std::ifstream file(entry.path(), std::ios::binary);
      seeds.emplace_back(std::istreambuf_iterator<char>(file), std::istreambuf_iterator<char>());
    }
  }
  std::sort(seeds.begin(),
            seeds.end());  // a folder's order differs from machine to machine, and so would the mutations
  for (const auto& seed : seeds) run(seed);
  constexpr int kMutations = 5000;
  // Under a sanitizer on a busy machine a slow target does with the first part of them.
  const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(20);
  std::mt19937 random(1);
  int mutations = 0;
  for (; mutations < kMutations && std::chrono::steady_clock::now() < end; ++mutations)
    run(mutate(seeds[random() % seeds.size()], seeds, random));
  std::printf("%zu seeds, %d mutations\n", seeds.size() - 1, mutations);
}
