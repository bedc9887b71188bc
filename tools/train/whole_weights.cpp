// Step `whole-weights`: what counts how much where words of a scan are looked at as a whole.
//
// Each doubtful word of a scan with known text is a case: of the texts that it may have, one or none is right. The
// weights are those that make the right ones likeliest.
#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdio>

#include "Engine/truth/differences/diff_all.h"
#include "Engine/truth/texts/truth_files.h"
#include "Orvel/locate_zones.h"
#include "Orvel/post_process.h"
#include "Orvel/recognize.h"
#include "host/base/settings.h"
#include "host/loading/page_reading.h"
#include "host/loading/whole_words.h"
#include "tools/train/counting_pages.h"
#include "tools/train/step.h"
#include "tools/train/true_scans.h"

namespace zenk::train {
namespace {

using Features = std::array<f32, WHOLE_WORD_FEATURES>;

struct Way {
  // Measured against the first way of the same case, so the order of ways in a case matters.
  Features features;
  bool is_right = false;
};
using Case = std::vector<Way>;  // the first way is the page's own

// Both sides of a comparison go through this, so that characters for which plain_code gives the
// same code count as equal.
std::u16string plain(std::u16string text) {
  for (char16_t& c : text) c = static_cast<char16_t>(plain_code(c));
  return text;
}

// Reads the scan once, finds the true text of each word, and makes cases of doubtful single words
// and of neighbours that may be one torn word. A scan that cannot be read gives no cases and does
// not stop the others.
std::vector<Case> cases_of(const TrueScan& scan) {
  LoadOptions options;
  options.languages = {scan.language}, options.auto_turn = true, options.whole_words = false;
  const PAGE_READER read = [&](CPage& page) -> RECERR {
    page.SetEnabledLanguages({&scan.language, 1});
    if (const RECERR code = locate_zones(page, page.GetPageDescriptor(), 0, nullptr, nullptr)) return code;
    if (const RECERR code = __OrvelRecognize(page, nullptr, nullptr, nullptr, page.GetLetters(), 0)) return code;
    return __OrvelPostProcess(static_cast<u32>(kGetSID()), page, false, false, false, 0);
  };
  std::unique_ptr<CPage> page;
  const SCAN_SOURCE source = scan_of_file(scan.image.c_str(), 0);
  CImage greys;
  if (ReadPage(source, options, read, page, nullptr) || source.unpack(greys)) return {};
  DIFF_PAGE text;
  gt_letters_from_lcs(text, page->GetLetters().letters());
  const std::vector<JudgedWord> judged = judge_words(scan, text);

  // Without blanks and ends of lines both have the same letters.
  WHOLE_WORDS whole(greys, *page);
  std::vector<const JudgedWord*> truths;
  // `at` counts letters of `text`, blanks included, and `next` counts judged words; both only move
  // forward. For "the word" the first place takes letters 0 to 2, the blank at 3 is skipped, and
  // at 4 the judged word that ended at 3 is left behind for the next.
  std::size_t at = 0, next = 0;
  for (const WHOLE_WORDS::PLACE& word : whole.words()) {
    while (is_separator(text.letters.at(at).code)) ++at;
    while (next < judged.size() && judged[next].letters.end <= static_cast<i32>(at)) ++next;
    // One entry for each place, even without a judged word, so that truths[i] belongs to
    // whole.words()[i]. The pointers go into `judged`, which must not change from here on.
    truths.push_back(next < judged.size() ? &judged[next] : nullptr);
    at += word.end - word.first;
  }
  std::vector<Case> cases;
  // If the page is right, its own text serves as the truth, and `truth` is not looked at.
  // Otherwise it may be that no way matches; such cases are dropped by Fit.
  const auto add = [&](const WHOLE_WORDS::PLACE& place, f32 odds, const std::u16string& truth, bool is_right) {
    const std::vector<WHOLE_WORDS::TEXT> texts = whole.texts_of(place);
    // With a single text there is nothing to choose between.
    if (texts.size() < 2) return;
    Case& ways = cases.emplace_back();
    for (const WHOLE_WORDS::TEXT& way : texts)
      ways.push_back({features_of(way, texts.front(), odds),
                      is_right ? plain(way.text) == plain(texts.front().text) : plain(way.text) == plain(truth)});
  };
  for (std::size_t i = 0; i < truths.size(); ++i) {
    const WHOLE_WORDS::PLACE& word = whole.words()[i];
    const JudgedWord* const truth = truths[i];
    if (!truth) continue;
    const std::u16string& other_text = truth->truth.empty() ? truth->joined : truth->truth;
    // A wrong word without any known true text is left out, as none of its ways could be marked as
    // right.
    if (whole.is_doubtful(word) && (truth->is_right || !other_text.empty()))
      add(word, whole.odds_of(word), other_text, truth->is_right);
    const JudgedWord* const other = i + 1 < truths.size() ? truths[i + 1] : nullptr;
    const std::optional<WHOLE_WORDS::PLACE> pair = whole.torn(i);
    // A pair teaches something in two cases: both words are right, so joining them would be a
    // mistake, or the truth has one word in their place. Then `torn` is filled, which is why its
    // being empty marks the page's own text as right below.
    if (!pair || !other || (!(truth->is_right && other->is_right) && truth->torn.empty())) continue;
    add(*pair, whole.odds_of(word) + whole.odds_of(whole.words()[i + 1]), truth->torn, truth->torn.empty());
  }
  return cases;
}

class Fit {
 public:
  explicit Fit(std::vector<Case> cases) : cases_(std::move(cases)) {
    // Without a right way the slopes would only push away from what the ways have, towards
    // nothing.
    std::erase_if(cases_, [](const Case& ways) { return std::ranges::none_of(ways, &Way::is_right); });
  }

  // Gradient descent in the manner of Adam over all cases at once. It starts from zero and draws
  // no random numbers, so the same cases in the same order give the same weights.
  std::array<f64, WHOLE_WORD_FEATURES> run() {
    constexpr i32 STEPS = 600;
    constexpr f64 RATE = 0.04, DECAY = 1e-4;
    std::array<f64, WHOLE_WORD_FEATURES> weights{}, means{}, squares{};
    for (i32 step = 1; step <= STEPS; ++step) {
      std::array<f64, WHOLE_WORD_FEATURES> slopes{};
      for (const Case& ways : cases_) add_slopes(ways, weights, slopes);
      for (std::size_t i = 0; i < weights.size(); ++i) {
        // The mean over the cases keeps the slope independent of their number. DECAY pulls weights
        // towards zero, so that they do not grow without end where the right ways can be told
        // apart perfectly.
        const f64 slope = slopes[i] / static_cast<f64>(cases_.size()) + DECAY * weights[i];
        means[i] += 0.1 * (slope - means[i]), squares[i] += 0.01 * (slope * slope - squares[i]);
        // Both averages start at zero and are too small at first; the divisors make up for that.
        // In step 1 means[i] is 0.1 * slope and is divided by 0.1, so the weight moves by about
        // RATE against the sign of the slope, whatever its size.
        const f64 mean = means[i] / (1 - std::pow(0.9, step)), square = squares[i] / (1 - std::pow(0.99, step));
        weights[i] -= RATE * mean / (std::sqrt(square) + 1e-9);
      }
    }
    return weights;
  }

  // Words that the best way mends and spoils, when it must lead by so much.
  std::pair<i32, i32> judge(const std::array<f64, WHOLE_WORD_FEATURES>& weights, f64 margin) const {
    std::pair<i32, i32> counts;
    for (const Case& ways : cases_) {
      const auto weight = [&](const Way& way) { return weight_of(way, weights); };
      const auto best = std::ranges::max_element(ways, {}, weight);
      // max_element gives the first of equals, so a tie leaves the page's own text. With weights
      // of 1.0 for that and 1.2 for the best, the word is exchanged at a margin of 0 but not at
      // 0.3.
      if (best == ways.begin() || weight(*best) < weight(ways.front()) + margin) continue;
      counts.first += best->is_right && !ways.front().is_right;
      counts.second += !best->is_right && ways.front().is_right;
    }
    return counts;
  }
  std::size_t size() const { return cases_.size(); }

 private:
  static f64 weight_of(const Way& way, const std::array<f64, WHOLE_WORD_FEATURES>& weights) {
    f64 sum = 0;
    for (std::size_t i = 0; i < weights.size(); ++i) sum += weights[i] * way.features[i];
    return sum;
  }
  // Towards more of what the right ways have, and less of what all have, each as far as it is held for likely.
  static void add_slopes(const Case& ways, const std::array<f64, WHOLE_WORD_FEATURES>& weights,
                         std::array<f64, WHOLE_WORD_FEATURES>& slopes) {
    std::vector<f64> shares;
    f64 largest = -1e9, all = 0, right = 0;
    for (const Way& way : ways) largest = std::max(largest, shares.emplace_back(weight_of(way, weights)));
    for (std::size_t k = 0; k < ways.size(); ++k) {
      // Only differences between weights matter. Taking off the largest keeps exp from overflowing
      // and makes the best share 1, so `all` cannot be zero.
      shares[k] = std::exp(shares[k] - largest);
      all += shares[k];
      if (ways[k].is_right) right += shares[k];
    }
    // The shares of right ways can all underflow to zero, and the division below needs more than
    // that.
    right = std::max(right, 1e-30);
    for (std::size_t k = 0; k < ways.size(); ++k) {
      // Two ways of equal weight, the first one right, have shares of 1 each, so `all` is 2 and
      // `right` is 1. The slopes are 0.5 - 1 = -0.5 and 0.5 - 0 = 0.5, and as run() subtracts
      // them, the features of the first gain. A feature that is the same in all ways cancels out.
      const f64 slope = shares[k] / all - (ways[k].is_right ? shares[k] / right : 0);
      for (std::size_t i = 0; i < slopes.size(); ++i) slopes[i] += slope * ways[k].features[i];
    }
  }

  std::vector<Case> cases_;
};

void make_weights(const TrainingJob& job) {
  const std::vector<TrueScan> scans = true_scans(job.scans);
  // Of each case the number of its ways, then for each whether it is right, and its features.
  const std::vector<u32> numbers = in_processes(job.threads, static_cast<i32>(scans.size()), [&](i32 item) {
    std::vector<u32> answer;
    for (const Case& ways : cases_of(scans[static_cast<std::size_t>(item)])) {
      answer.push_back(static_cast<u32>(ways.size()));
      for (const Way& way : ways) {
        answer.push_back(way.is_right);
        // The bits are passed on, not a rounded value, so each feature comes back exactly.
        for (const f32 feature : way.features) answer.push_back(std::bit_cast<u32>(feature));
      }
    }
    return answer;
  });
  std::vector<Case> cases;
  // Nothing but the leading number of ways tells where a case ends: one with two ways takes 3 + 2
  // * WHOLE_WORD_FEATURES numbers. This loop and the writing above must change together.
  for (auto at = numbers.begin(); at != numbers.end();) {
    Case& ways = cases.emplace_back(*at++);
    for (Way& way : ways) {
      way.is_right = *at++ != 0;
      for (f32& feature : way.features) feature = std::bit_cast<f32>(*at++);
    }
  }
  Fit fit(std::move(cases));
  const auto weights = fit.run();
  // The margins only serve the report; the weights that are written do not depend on them.
  for (const f64 margin : {0., 0.3, 1.}) {
    const auto [mended, spoilt] = fit.judge(weights, margin);
    show_progress("%zu words, %d mended and %d spoilt with a margin of %.1f", fit.size(), mended, spoilt, margin);
  }
  std::string text =
      "// Written by `train whole-weights`: what each feature of a text counts, where words are looked at as a whole.\n"
      "#pragma once\n\n"
      "#include \"host/base/types.h\"\n\n"
      "namespace zenk {\n\n"
      "// clang-format off\n"
      "inline constexpr f32 WHOLE_WORD_WEIGHTS[] = {";
  constexpr std::size_t IN_ROW = 7;
  for (std::size_t i = 0; i < weights.size(); ++i) {
    char number[20];
    // Weights stand in the order of the features, seven in a row. A first weight of 0.5 becomes a
    // new line, four blanks and "0.500f,".
    std::snprintf(number, sizeof number, "%s%.3ff,", i % IN_ROW ? " " : "\n    ", weights[i]);
    text += number;
  }
  text += "\n};\n// clang-format on\n\n}  // namespace zenk\n";
  job.write("../host/loading/whole_word_weights.h", {reinterpret_cast<const u8*>(text.data()), text.size()});
}

const Step step{"whole-weights", 96, "what counts where words are looked at as a whole (a source: build again)",
                make_weights, true};

}  // namespace
}  // namespace zenk::train
