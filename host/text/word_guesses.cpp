/*
 * Searches step by step through the picture for the likeliest texts, following a few beginnings at
 * once. Beginnings form a tree in `beginnings_`, linked by index, with the empty text at 0;
 * `kept_` holds the shares of those still followed. `take` computes the shares after one more step
 * into `next_`, prunes them and scales them back into `kept_`. `best` finally walks from the
 * surviving beginnings back to the root to spell them out.
 */
#include "host/text/word_guesses.h"

#include <algorithm>

#include "host/base/steady_math.h"

namespace zenk {
namespace {

// A beginning of a text, and the machine behind it.
struct BEGINNING {
  i32 before = -1;  // the one without the last character
  i32 kind = WordClasses::NOTHING;
  PFSM_HANDLE machine;
  i32 first_longer = 0, next_beside = 0;  // those with one character more; 0: none
  // `place` counts only while `step` is the current one, so nothing needs resetting between steps.
  i32 step = -1, place = 0;               // where it stands among the shares of that step
};

// How likely the steps so far show a beginning: ending in nothing, or in its last character, which may go on.
struct SHARE {
  i32 beginning = 0;
  f64 closed = 0, open = 0;
  f64 all() const { return closed + open; }
};

class SEARCH {
 public:
  SEARCH(const WordView& view, const PFSM* machine) : view_(view), has_machine_(machine) {
    beginnings_.reserve(1000);
    beginnings_.push_back({.machine = PFSM_HANDLE(machine)});
    // Before the first step the empty text is certain, and no character is open.
    kept_.push_back({.closed = 1});
  }

  void run() {
    for (i32 step = 0; step < view_.steps() && !kept_.empty(); ++step) take(step);
  }

  std::vector<WordGuess> best(std::size_t count) const {
    std::vector<WordGuess> guesses;
    for (const SHARE& share : kept_) {
      if (guesses.size() == count) break;
      const BEGINNING& whole = beginnings_[static_cast<std::size_t>(share.beginning)];
      // Drops the empty text and beginnings at which the machine accepts no end. The others come
      // best first, as `take` sorted them.
      if (share.beginning == 0 || (has_machine_ && !whole.machine.at_end())) continue;
      WordGuess& guess = guesses.emplace_back();
      guess.chance = static_cast<f32>(log_sum_ + steady_log(std::max(share.all(), 1e-300)));
      // Collects the characters from last to first, hence the reversal.
      for (i32 at = share.beginning; at > 0; at = beginnings_[static_cast<std::size_t>(at)].before)
        guess.text += view_.classes().character(beginnings_[static_cast<std::size_t>(at)].kind);
      std::ranges::reverse(guess.text);
    }
    return guesses;
  }

 private:
  static constexpr std::size_t WIDEST = 10;  // beginnings that are followed

  void take(i32 step) {
    constexpr f32 UNLIKELY = -7;      // logarithm; below it a character is not there
    constexpr f64 HARDLY_ANY = 1e-4;  // of the likeliest beginning: those that are not followed
    likely_.clear();
    const i32 first = has_machine_ ? WordClasses::GAP : WordClasses::FIRST_CHARACTER;
    for (i32 kind = first; kind < view_.classes().count(); ++kind)
      if (view_.at(step, kind) > UNLIKELY) likely_.push_back({kind, steady_exp(view_.at(step, kind))});
    // The floor keeps the factor above 0, about 1e-261, even for a logarithm of minus infinity.
    const f64 nothing = steady_exp(std::max(-600.f, view_.at(step, WordClasses::NOTHING)));
    next_.clear();
    for (const SHARE& share : kept_) {
      const i32 last = beginnings_[static_cast<std::size_t>(share.beginning)].kind;
      // `same` must be finished before the loop below: further calls of `next_of` may grow `next_`
      // and move its elements.
      SHARE& same = next_of(share.beginning, step);
      same.closed += share.all() * nothing;
      if (share.beginning > 0) same.open += share.open * steady_exp(std::max(-600.f, view_.at(step, last)));
      for (const auto& [kind, chance] : likely_) {
        // A repeated character counts as a new one only after a step of nothing; otherwise it is
        // the old one going on. With closed 0.3 and open 0.5, a second "l" after "l" starts from
        // 0.3, any other character from 0.8.
        const f64 from = kind == last ? share.closed : share.all();
        // The best kept share is scaled to 1, so this compares with the likeliest. It also spares
        // the machine a question: 0.01 * 0.005 is dropped here.
        if (from * chance < HARDLY_ANY) continue;
        if (const i32 longer = longer_by(share.beginning, kind); longer > 0)
          next_of(longer, step).open += from * chance;
      }
    }
    const auto end = next_.begin() + static_cast<std::ptrdiff_t>(std::min(next_.size(), WIDEST));
    std::ranges::partial_sort(next_, end, std::greater(), &SHARE::all);
    next_.erase(end, next_.end());
    const f64 most = next_.empty() ? 0 : next_.front().all();
    kept_.clear();
    if (!(most > 1e-280)) return;
    // Scaling keeps long products from sinking to 0; `log_sum_` gathers what was divided out, and
    // `best` adds it again.
    for (const SHARE& share : next_)
      if (share.all() > HARDLY_ANY * most) kept_.push_back({share.beginning, share.closed / most, share.open / most});
    log_sum_ += steady_log(most);
  }

  // Ways that lead to the same beginning in one step meet in one share, where their chances add
  // up.
  SHARE& next_of(i32 beginning, i32 step) {
    BEGINNING& known = beginnings_[static_cast<std::size_t>(beginning)];
    if (known.step != step) {
      known.step = step, known.place = static_cast<i32>(next_.size());
      next_.push_back({.beginning = beginning});
    }
    return next_[static_cast<std::size_t>(known.place)];
  }

  // 0 where the machine has no such word.
  i32 longer_by(i32 beginning, i32 kind) {
    const BEGINNING& shorter = beginnings_[static_cast<std::size_t>(beginning)];
    for (i32 i = shorter.first_longer; i > 0;) {
      const BEGINNING& known = beginnings_[static_cast<std::size_t>(i)];
      // Refused characters are in the list too, with an unset machine, so the machine is asked
      // once for each.
      if (known.kind == kind) return known.machine.is_set() || !has_machine_ ? i : 0;
      i = known.next_beside;
    }
    PFSM_HANDLE machine;
    if (kind == WordClasses::GAP) {
      // After a complete word the machine starts afresh; elsewhere it stays unset, and the gap is
      // refused.
      if (shorter.machine.at_end()) machine = beginnings_.front().machine;
    } else if (has_machine_) {
      machine = PFSM_HANDLE(shorter.machine.advance(view_.classes().character(kind)));
    }
    // `first_longer` is read before `push_back`, which may move the elements and leave `shorter`
    // dangling.
    const i32 number = static_cast<i32>(beginnings_.size()), beside = shorter.first_longer;
    beginnings_.push_back({.before = beginning, .kind = kind, .machine = machine, .next_beside = beside});
    beginnings_[static_cast<std::size_t>(beginning)].first_longer = number;
    return machine.is_set() || !has_machine_ ? number : 0;
  }

  const WordView& view_;
  const bool has_machine_;
  std::vector<BEGINNING> beginnings_;
  std::vector<SHARE> kept_, next_;
  std::vector<std::pair<i32, f64>> likely_;
  f64 log_sum_ = 0;
};

}  // namespace

std::vector<WordGuess> guess_words(const WordView& view, const PFSM* machine, std::size_t count) {
  SEARCH search(view, machine);
  search.run();
  return search.best(count);
}

}  // namespace zenk
