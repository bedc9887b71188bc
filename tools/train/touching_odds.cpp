// Step `touching-odds`: what tells that a word whose letters touch is another one than was read.
//
// On scans with their true text, each such word has a likeliest other one in the dictionary. Where one of both is the
// true word, a logistic regression over the signs of touching_words.h tells which.
#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <cstdio>
#include <map>
#include <string>
#include <utility>
#include <vector>

#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/word_reading.h"
#include "Engine/words/repair/touching_words.h"
#include "Engine/words/text_repair.h"
#include "Orvel/records/page_context.h"
#include "host/text/characters.h"
#include "host/text/word_machines.h"
#include "tools/train/counting_pages.h"
#include "tools/train/step.h"
#include "tools/train/true_scans.h"

namespace zenk::train {
namespace {

// Pairs travel from in_processes as plain u32 numbers, so this must stay trivially copyable and a
// whole number of u32 long, or the bit_cast to PairNumbers does not compile.
struct Pair {
  TOUCHING_EVIDENCE evidence;
  f32 is_other;  // 1 where the other word is the true one, 0 where the read one is
};
using PairNumbers = std::array<u32, sizeof(Pair) / sizeof(u32)>;

// Only the ends are stripped: "(don't)," becomes "don't", and a word of marks alone becomes empty.
std::u16string without_marks(std::u16string_view word) {
  while (!word.empty() && !ChrUIsAlNum(word.front())) word.remove_prefix(1);
  while (!word.empty() && !ChrUIsAlNum(word.back())) word.remove_suffix(1);
  return std::u16string(word);
}

// Joins the finds to the true text through the addresses of letters, so the page they were found
// on must still exist. Each letter of a judged word is a key, so a find is matched even if its
// first letter is not the first of that word.
void collect_pairs(const TrueScan& scan, CPage& page, const std::vector<TOUCHING_FIND>& finds,
                   std::vector<u32>& numbers) {
  if (!page.engine_ctx) return;
  DIFF_PAGE read;
  gt_from_results(read, page.engine_ctx->text_blocks, true);
  std::map<const LETTER_REC*, std::u16string> truths;  // by any letter of the word
  for (const JudgedWord& word : judge_words(scan, read))
    for (i32 i = word.letters.first; i < word.letters.end; ++i)
      truths[read.letters[static_cast<std::size_t>(i)].letter] = without_marks(word.truth);
  for (const TOUCHING_FIND& find : finds) {
    const auto known = truths.find(find.first_letter);
    // When the truth is neither of the two words, the pair says nothing about the choice between
    // them.
    if (known == truths.end() || (known->second != find.was && known->second != find.found)) continue;
    const auto pair = std::bit_cast<PairNumbers>(Pair{find.evidence, known->second == find.found ? 1.f : 0.f});
    numbers.insert(numbers.end(), pair.begin(), pair.end());
  }
}

// By steps downhill, which a handful of signs needs no more for.
TOUCHING_EVIDENCE fit_odds(const std::vector<Pair>& pairs) {
  // The odds start at zero and the number of steps is fixed, without any chance in it, so the same
  // pairs in the same order take the same path.
  constexpr i32 STEPS = 20'000;
  constexpr f64 PACE = 0.05;
  std::array<f64, TOUCHING_SIGNS> odds{};
  for (i32 step = 0; step < STEPS; ++step) {
    std::array<f64, TOUCHING_SIGNS> slope{};
    for (const Pair& pair : pairs) {
      f64 sum = 0;
      for (std::size_t i = 0; i < odds.size(); ++i) sum += odds[i] * pair.evidence[i];
      // The truth less the predicted probability: with all odds at zero the prediction is 0.5, so
      // a pair whose other word is true pulls with 0.5 and one whose read word is true with -0.5.
      const f64 error = pair.is_other - 1 / (1 + std::exp(-sum));
      for (std::size_t i = 0; i < odds.size(); ++i) slope[i] += error * pair.evidence[i];
    }
    // The mean over the pairs keeps the step size independent of how many there are.
    for (std::size_t i = 0; i < odds.size(); ++i) odds[i] += PACE * slope[i] / static_cast<f64>(pairs.size());
  }
  TOUCHING_EVIDENCE rounded;
  for (std::size_t i = 0; i < odds.size(); ++i) rounded[i] = static_cast<f32>(std::round(100 * odds[i]) / 100);
  return rounded;
}

void make_odds(const TrainingJob& job) {
  const std::vector<TrueScan> scans = true_scans(job.scans);
  const std::vector<u32> numbers = in_processes(job.threads, static_cast<i32>(scans.size()), [&](i32 item) {
    const TrueScan& scan = scans[static_cast<std::size_t>(item)];
    std::vector<u32> found;
    std::vector<TOUCHING_FIND> finds;
    // Has to be set before the scan is read: this function only notes the finds while a page is
    // read, and collect_pairs judges them afterwards.
    leave_out_repair("touching words", [&](std::span<POLY_REGN* const> regions, PFSM_FACTORY& dictionary) {
      for (TOUCHING_FIND& find : find_touching_words(regions, dictionary)) finds.push_back(std::move(find));
    });
    // Handing over the finds also empties the list, so that letters of one reading are not looked
    // up in the next.
    read_in_all_ways(
        scan, [&](CPage& page) { collect_pairs(scan, page, std::exchange(finds, {}), found); }, [](CPage&) {});
    return found;
  });
  std::vector<Pair> pairs;
  // collect_pairs inserts whole pairs only, so the numbers divide evenly into them.
  for (std::size_t i = 0; i < numbers.size(); i += std::tuple_size_v<PairNumbers>) {
    PairNumbers pair;
    std::copy_n(numbers.begin() + static_cast<std::ptrdiff_t>(i), pair.size(), pair.begin());
    pairs.push_back(std::bit_cast<Pair>(pair));
  }
  show_progress("%zu pairs of words", pairs.size());

  std::string text =
      "// Written by `train touching-odds`: what each sign adds to the logarithm of the odds that another word stands "
      "there.\n"
      "#pragma once\n\n"
      "#include \"Engine/words/repair/touching_words.h\"\n\n"
      "namespace zenk {\n\n"
      "inline constexpr TOUCHING_EVIDENCE TOUCHING_ODDS{";
  const TOUCHING_EVIDENCE odds = fit_odds(pairs);
  for (std::size_t i = 0; i < odds.size(); ++i) {
    char number[16];
    // Two decimals, as fit_odds rounded them, and then the suffix of a float literal: "0.25f,
    // -1.50f".
    std::snprintf(number, sizeof number, "%s%.2ff", i ? ", " : "", static_cast<f64>(odds[i]));
    text += number;
  }
  text += "};\n\n}  // namespace zenk\n";
  job.write("../Engine/words/repair/touching_odds.h", {reinterpret_cast<const u8*>(text.data()), text.size()});
}

// The last argument marks the step as extra, so it runs only when named; it needs scans with their
// true text.
const Step step{"touching-odds", 96, "when words with touching letters are others (a source: build again)", make_odds,
                true};

}  // namespace
}  // namespace zenk::train
