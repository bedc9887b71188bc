// train: makes the files of knowledge/. `script/train` installs what it needs and runs it.
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <exception>
#include <filesystem>
#include <stdexcept>
#include <thread>

#include "host/base/strings.h"
#include "tools/train/step.h"

namespace zenk::train {
namespace {

// Filled before main() by the steps' own files.
std::vector<const Step*>& all_steps() {
  static std::vector<const Step*> steps;
  return steps;
}

void print_usage() {
  std::puts(
      "usage: train [--quick] [--learn-on] [--threads N] [--into FOLDER] [--family NAME] [--letters FILE]\n"
      "             [--scans FOLDER]... [STEP...]\n\n"
      "Makes what the engine knows. Without names all steps run but those in brackets.\n");
  for (const Step* step : all_steps())
    std::printf("  %-12s %s\n", (step->extra ? "(" + std::string(step->name) + ")" : step->name).c_str(), step->makes);
}

// Pages are read with the files of the folder that steps write to. What it lacks it gets from the usual one.
void read_with(const std::string& folder) {
  namespace fs = std::filesystem;
  fs::create_directories(folder);
  if (fs::equivalent(TRAIN_KNOWLEDGE, folder)) return;
  fs::copy(TRAIN_KNOWLEDGE, folder, fs::copy_options::recursive | fs::copy_options::skip_existing);
  setenv("ZENK_DATA", folder.c_str(), 1);
}

void run_steps(int count, char** arguments) {
  TrainingJob job{.knowledge = TRAIN_KNOWLEDGE,
                  .threads = static_cast<i32>(std::clamp(std::thread::hardware_concurrency(), 1u, 64u))};
  std::vector<const Step*> wanted;
  for (int i = 1; i < count; ++i) {
    const std::string argument = arguments[i];
    const bool has_value = i + 1 < count;
    if (argument == "--help") return print_usage();
    if (argument == "--quick") {
      job.quick = true;
    } else if (argument == "--learn-on") {
      job.learn_on = true;
    } else if (argument == "--threads" && has_value) {
      job.threads = std::clamp(std::atoi(arguments[++i]), 1, 64);
    } else if (argument == "--into" && has_value) {
      job.knowledge = arguments[++i];
    } else if (argument == "--family" && has_value) {
      job.family = arguments[++i];
    } else if (argument == "--letters" && has_value) {
      job.letters = arguments[++i];
    } else if (argument == "--scans" && has_value) {
      job.scans.push_back(arguments[++i]);
    } else {
      const auto found = std::find_if(all_steps().begin(), all_steps().end(),
                                      [&](const Step* step) { return argument == step->name; });
      if (found == all_steps().end()) {
        print_usage();
        throw std::runtime_error("no such step: " + argument);
      }
      wanted.push_back(*found);
    }
  }
  if (!job.knowledge.ends_with('/')) job.knowledge += '/';
  read_with(job.knowledge);
  if (wanted.empty())
    std::copy_if(all_steps().begin(), all_steps().end(), std::back_inserter(wanted),
                 [](const Step* step) { return !step->extra; });
  for (const Step* step : wanted) {
    const auto start = std::chrono::steady_clock::now();
    std::printf("%s: %s\n", step->name, step->makes);
    std::fflush(stdout);
    step->run(job);
    const std::chrono::duration<f64> seconds = std::chrono::steady_clock::now() - start;
    show_progress("%s: %.0f s", step->name, seconds.count());
    std::puts("");
  }
}

}  // namespace

Step::Step(const char* step_name, i32 place, const char* what, void (*function)(const TrainingJob&), bool only_named)
    : name(step_name), order(place), makes(what), run(function), extra(only_named) {
  auto& steps = all_steps();
  steps.insert(std::upper_bound(steps.begin(), steps.end(), this,
                                [](const Step* a, const Step* b) {
                                  return a->order != b->order ? a->order < b->order : std::strcmp(a->name, b->name) < 0;
                                }),
               this);
}

void TrainingJob::write(const std::string& name, std::span<const u8> bytes) const {
  const std::string path = knowledge + name;
  std::error_code error;
  std::filesystem::create_directories(std::filesystem::path(path).parent_path(), error);
  if (!replace_file(path, bytes.data(), bytes.size())) throw std::runtime_error("cannot write " + path);
}

void show_progress(const char* format, ...) {
  static const bool on_terminal = isatty(STDOUT_FILENO) == 1;
  va_list arguments;
  va_start(arguments, format);
  std::fputs(on_terminal ? "\r  " : "  ", stdout);
  std::vprintf(format, arguments);
  std::fputs(on_terminal ? "\033[K" : "\n", stdout);
  std::fflush(stdout);
  va_end(arguments);
}

}  // namespace zenk::train

int main(int count, char** arguments) try {
  zenk::train::run_steps(count, arguments);
} catch (const std::exception& error) {
  std::fprintf(stderr, "\n%s\n", error.what());
  return 1;
}
