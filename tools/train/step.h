// The steps of training. Each source file of this folder makes some files of knowledge/ and registers its step:
//
//   void make_words(const TrainingJob& job) { ... job.write("words/en.txt", text) ... }
//   const Step step{"words", 10, "word lists and trigrams", make_words};
//
// Without names on the command line all steps run that are not `extra`, in the order of their numbers: first what needs
// no other step, then what is counted on it. A step writes the same bytes on every machine, with any number of threads.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "host/base/types.h"

namespace zenk::train {

struct TrainingJob {
  std::string knowledge;  // the folder that steps write to, with "/" at its end
  i32 threads = 1;
  bool quick = false;              // a tenth of the samples, to try an idea
  bool learn_on = false;           // a network goes on from the file that lies there
  std::string family;              // the only one to draw pictures of; empty: all
  std::string letters;             // a file of letters from real pages to learn from, too; empty: none
  std::vector<std::string> scans;  // folders of real pages with their true text, as true_scans.h describes them

  // Puts a whole file into the folder; throws when that fails.
  void write(const std::string& name, std::span<const u8> bytes) const;
};

struct Step {
  const char* name;
  i32 order;
  const char* makes;  // a few words for the list of steps
  void (*run)(const TrainingJob& job);
  bool extra = false;  // runs only when it is named

  Step(const char* step_name, i32 place, const char* what, void (*function)(const TrainingJob&),
       bool only_named = false);
  Step(const Step&) = delete;
  Step& operator=(const Step&) = delete;
};

// A line that tells how far a step is; on a terminal each replaces the one before.
[[gnu::format(printf, 1, 2)]] void show_progress(const char* format, ...);

}  // namespace zenk::train
