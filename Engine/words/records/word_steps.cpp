#include "Engine/words/records/word_steps.h"

#include <algorithm>
#include <limits>

#include "Engine/classifiers/pack/segmentation_scores.h"

namespace zenk {
namespace {

constexpr f64 TEN_TIMES = 81920;           // less likely
constexpr f64 HOPELESS = 2.5 * TEN_TIMES;  // than what the letters say, by all of them together
constexpr f64 UNPROVEN = -2 * TEN_TIMES;   // score of a look-alike
constexpr f64 ANYTHING = -1e9;             // no score lies below
constexpr f64 UNREACHED = -std::numeric_limits<f64>::infinity();

// Gaps have no outlines that could speak for them.
bool is_gap(const CHOICE& choice) {
  const u16 code = choice_code(choice, 0);
  return code == CODE_BREAK || code == CODE_SPACE;
}
bool is_control(const CHOICE& choice) {
  const u16 code = choice_code(choice, 0);
  return code == CODE_SPLIT || code == CODE_JOIN || code == CODE_REJECT;
}

}  // namespace

WORD_STEPS::WORD_STEPS(CLUMP& start, const CLUMP& end, const DLIST<CLUMP>& clumps) : span_(start, end, clumps) {
  constexpr std::size_t USUAL_LETTERS = 24, USUAL_STEPS = 160;
  letters_.reserve(USUAL_LETTERS);
  steps_.reserve(USUAL_STEPS);
  first_.reserve(static_cast<std::size_t>(length()) + 2);
  for (int place = 0; place < length(); ++place) {
    first_.push_back(static_cast<u32>(letters_.size()));
    for (LETTER_REC* letter : span_[place].letters)
      if (const int behind = span_.end_of(*letter, place); behind >= 0) add(*letter, behind);
  }
  first_.push_back(static_cast<u32>(letters_.size()));
  if (length() > 0) weigh();
}

void WORD_STEPS::add(LETTER_REC& letter, int end) {
  const std::size_t first = steps_.size();
  for (CHOICE* choice : letter.candidates) {
    if (!choice->is_combined()) break;  // they stand ahead of the others
    if (!choice->test(CHOICE::Dup)) steps_.push_back({choice, lp_alternative_letter_score(*choice, letter)});
  }
  letters_.push_back({&letter, end, static_cast<u32>(first), static_cast<u32>(steps_.size() - first)});
}

// The score that a word's letters need on average, by what they say when nothing but their looks counts.
f64 WORD_STEPS::least_score() const {
  struct PLAIN {
    f64 sum = UNREACHED, weight = 0;
    int letters = 0;
  };
  std::vector<PLAIN> best(static_cast<std::size_t>(length()) + 1);  // from a place on
  best.back().sum = 0;
  for (int place = length() - 1; place >= 0; --place)
    for (const LETTER& letter : letters_from(place)) {
      const std::span<const WORD_STEP> steps = steps_of(letter);
      const auto step = std::ranges::find_if_not(steps, [](const WORD_STEP& s) { return is_control(*s.choice); });
      if (step == steps.end()) continue;
      const PLAIN& rest = best[static_cast<std::size_t>(letter.end)];
      const f64 weight = is_gap(*step->choice) ? 0 : letter.letter->outline_length;
      const f64 sum = rest.sum + weight * step->score;
      PLAIN& known = best[static_cast<std::size_t>(place)];
      if (sum > known.sum) known = {sum, rest.weight + weight, rest.letters + 1};
    }
  const PLAIN& plain = best.front();
  return plain.weight > 0 ? plain.sum / plain.weight - HOPELESS / plain.letters : ANYTHING;
}

void WORD_STEPS::weigh() {
  const f64 least = least_score();
  best_.assign(static_cast<std::size_t>(length()) + 1, UNREACHED);
  best_.back() = 0;
  for (int place = length() - 1; place >= 0; --place)
    for (const LETTER& letter : letters_from(place))
      for (WORD_STEP& step : std::span(steps_).subspan(letter.first_step, letter.step_count)) {
        // Look-alikes are cut anew to prove them, and may turn out surer than they are now. Few do.
        const bool is_unproven = step.choice->source == CHOICE::AMBI && !step.choice->test(CHOICE::DA);
        const f64 score = is_unproven ? UNPROVEN : step.score;
        if (!is_gap(*step.choice)) step.gain = static_cast<f32>(letter.letter->outline_length * (score - least));
        f64& best = best_[static_cast<std::size_t>(place)];
        best = std::max(best, step.gain + best_from(letter.end));
      }
}

}  // namespace zenk
