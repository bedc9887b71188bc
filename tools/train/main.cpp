// train FOLDER [STEP...]: makes what the engine knows, all of it or the steps that are named.
#include <algorithm>
#include <cstdio>
#include <exception>
#include <string>
#include <string_view>

#include "tools/train/word_files.h"

namespace {

// In the order in which they must run: each may read what those above have made.
struct Step {
  std::string_view name;
  void (*run)(const std::string& knowledge);
};
constexpr Step STEPS[] = {
    {"words", zenk::make_word_files},
};

}  // namespace

int main(int count, char** arguments) {
  const auto named = [&](std::string_view step) {
    return count == 2 || std::any_of(arguments + 2, arguments + count, [&](const char* a) { return a == step; });
  };
  if (count < 2) {
    std::fprintf(stderr, "train FOLDER [STEP...]; steps:");
    for (const Step& step : STEPS) std::fprintf(stderr, " %s", std::string(step.name).c_str());
    std::fputc('\n', stderr);
    return 2;
  }
  try {
    for (const Step& step : STEPS)
      if (named(step.name)) step.run(arguments[1]);
  } catch (const std::exception& failure) {
    std::fprintf(stderr, "%s\n", failure.what());
    return 1;
  }
  return 0;
}
