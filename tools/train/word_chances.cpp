// Step `word-chances`: how often words are right on scans, by how sure their letters are, and how often those are that
// the last repairs have read otherwise.
#include <algorithm>
#include <array>
#include <cstdio>
#include <set>
#include <string>
#include <vector>

#include "Core/ocrclass/records/candidate.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/word_reading.h"
#include "Orvel/records/page_context.h"
#include "host/loading/text_sense.h"
#include "host/text/word_chances.h"
#include "tools/train/counting_pages.h"
#include "tools/train/step.h"
#include "tools/train/true_scans.h"

namespace zenk::train {
namespace {

// Measures the reader against scans whose true text is known and writes the results as a C++
// header of percentages. Each scan is read in several ways in a worker process; two callbacks
// judge the words and the repaired letters and add to one `Counts`. As results travel between
// processes as plain numbers, `Counts` is turned into an array of `u32` and back, and the parent
// adds up equal places. Only then are the sums turned into percentages, so scans with many words
// weigh more.
struct Count {
  u32 all = 0, right = 0;

  void add(bool is_right) { ++all, right += is_right; }
};

// May hold nothing but `u32` values, since it is cast to an array of them. The number of kinds
// comes from the present `WORD_CHANCES`, the very table that this step writes anew.
struct Counts {
  std::array<Count, std::size(WORD_CHANCES)> words;
  Count repaired;
};
constexpr std::size_t NUMBERS = sizeof(Counts) / sizeof(u32);

// Marks the letters of right words, then looks up the mark at the first letter of each word on the
// page. `at` must stay in step with the page, so it skips separators that only `read` has.
void count_words(const TrueScan& scan, CPage& page, Counts& counts) {
  DIFF_PAGE read;
  gt_letters_from_lcs(read, page.GetLetters().letters());
  std::vector<bool> are_right(read.letters.size());
  for (const JudgedWord& word : judge_words(scan, read))
    if (word.is_right) std::fill_n(are_right.begin() + word.letters.first, word.letters.length(), true);
  // Without blanks and ends of lines both have the same letters.
  std::size_t at = 0;
  for_each_word(page.GetLetters(), [&](std::span<const LETTER> word) {
    while (is_separator(read.letters.at(at).code)) ++at;
    counts.words[kind_of_word(word)].add(are_right[at]);
    at += word.size();
  });
}

// Collects the letters whose chosen entry carries a repair, then finds them again by address in
// the judged words.
void count_repairs(const TrueScan& scan, CPage& page, Counts& counts) {
  if (!page.engine_ctx) return;
  const std::span<POLY_REGN* const> regions = page.engine_ctx->text_blocks;
  std::set<const LETTER_REC*> repaired;
  for (const POLY_REGN* region : regions)
    for (const REGION_WORD& word : region->chosen_words)
      if (word.reading)
        for (const WORD_ENTRY& entry : word.reading->entries)
          if (entry.choice && entry.choice->repair) repaired.insert(entry.letter);
  DIFF_PAGE read;
  gt_from_results(read, regions, true);
  for (const JudgedWord& word : judge_words(scan, read))
    for (i32 i = word.letters.first; i < word.letters.end; ++i) {
      const GT_LETTER& letter = read.letters[static_cast<std::size_t>(i)];
      if (!repaired.contains(letter.letter)) continue;
      // Letters can be paired by place only if the true word is as long as the read one. Otherwise
      // a repaired letter in a wrong word counts as wrong.
      const bool has_partner = std::ssize(word.truth) == word.letters.length();
      const auto place = static_cast<std::size_t>(i - word.letters.first);
      counts.repaired.add(word.is_right || (has_partner && plain_code(word.truth[place]) == plain_code(letter.code)));
    }
}

// Rounds to the nearest whole: 2 of 3 gives (200 + 1) / 3 = 67. A kind without words gives 0.
std::string percent(const Count& count) {
  return std::to_string((100 * count.right + count.all / 2) / std::max(count.all, 1u));
}

void make_chances(const TrainingJob& job) {
  const std::vector<TrueScan> scans = true_scans(job.scans);
  const std::vector<u32> numbers = in_processes(job.threads, static_cast<i32>(scans.size()), [&](i32 item) {
    const TrueScan& scan = scans[static_cast<std::size_t>(item)];
    Counts counts;
    read_in_all_ways(
        scan, [&](CPage& page) { count_repairs(scan, page, counts); },
        [&](CPage& page) { count_words(scan, page, counts); });
    const auto answer = std::bit_cast<std::array<u32, NUMBERS>>(counts);
    return std::vector<u32>(answer.begin(), answer.end());
  });
  std::array<u32, NUMBERS> sums{};
  // Relies on exactly `NUMBERS` values from each scan; the order of scans does not matter.
  for (std::size_t i = 0; i < numbers.size(); ++i) sums[i % NUMBERS] += numbers[i];
  const auto counts = std::bit_cast<Counts>(sums);

  std::string text =
      "// Written by `train word-chances`: of 100 words of a kind, and of 100 letters that the last repairs have read\n"
      "// otherwise, how many are right on scans.\n"
      "#pragma once\n\n"
      "#include \"host/base/types.h\"\n\n"
      "namespace zenk {\n\n"
      "// clang-format off\n"
      "inline constexpr u8 WORD_CHANCES[] = {";
  constexpr std::size_t IN_ROW = 12;
  for (std::size_t kind = 0; kind < counts.words.size(); ++kind)
    text += (kind % IN_ROW ? " " : "\n    ") + percent(counts.words[kind]) + ",";
  text += "\n};\n// clang-format on\ninline constexpr u8 REPAIR_CHANCE = " + percent(counts.repaired) +
          ";\n\n}  // namespace zenk\n";
  job.write("../host/text/word_chances.h", {reinterpret_cast<const u8*>(text.data()), text.size()});
}

const Step step{"word-chances", 95, "how often words are right on scans (a source: build again)", make_chances, true};

}  // namespace
}  // namespace zenk::train
