#include "Engine/words/search/trigram_beam.h"

#include <algorithm>
#include <array>
#include <cstddef>
#include <memory>
#include <memory_resource>
#include <span>
#include <utility>
#include <vector>

#include "Core/ocrclass/records/candidate.h"
#include "Core/ocrclass/records/letter.h"
#include "Engine/classifiers/pack/word_alternatives.h"
#include "Engine/words/records/word_steps.h"
#include "Engine/words/search/trigram_table.h"
#include "host/text/characters.h"

namespace zenk {
namespace {

constexpr int MAX_READINGS = 50, MAX_WIDTH = 100;
constexpr std::size_t MOST_IN_BEAM = 1024;
constexpr f64 REJECTED = -524288, IMPOSSIBLE_STEP = 300000, BROKEN_WORD = 3000000;
constexpr f32 FAR_BEHIND = 5 * 81920;  // 100,000 times less likely than another way to the same place

// The last two codes of a way through the word: all of it that later codes can see.
struct TAIL {
  u16 before = CODE_NULL, last = CODE_SPACE;

  bool is_full() const { return before != CODE_NULL; }
  void push(u16 code) {
    before = last;
    last = code;
  }
  bool operator==(const TAIL&) const = default;
};

// A way through the word's first letters: the one before it, and one letter more.
struct WAY {
  static constexpr int NONE = -1;

  int from = NONE;
  u32 steps = 0;
  f32 score = 0;
  TAIL tail;
  LETTER_REC* letter = nullptr;
  CHOICE* choice = nullptr;
};

// A way that is being made with the candidate at hand.
struct NEXT_WAY {
  f32 score, mean;
  u32 steps;
  u32 before;  // which of the ways to its place it goes on from

  NEXT_WAY() = default;
  NEXT_WAY(f64 sum, u32 all_steps, u32 way_before)
      : score(static_cast<f32>(sum)),
        mean(all_steps ? score / static_cast<f32>(all_steps) : score),
        steps(all_steps),
        before(way_before) {}
};

// The best of a row that holds so many, best first.
template <class T>
struct BEST_ROW {
  std::span<T> places;
  u32 count = 0;

  bool is_full() const { return count > 0 && count == places.size(); }
  const T& last() const { return places[count - 1]; }
  std::span<const T> items() const { return places.first(count); }
  // Before all that it is `better` than; of a full row the last one falls out.
  template <class F>
  void put(const T& item, F better) {
    u32 at = is_full() ? count - 1 : count++;
    for (; at > 0 && better(item, places[at - 1]); --at) places[at] = places[at - 1];
    places[at] = item;
  }
};

class BEAM {
 public:
  BEAM(const BEAM_WEIGHTS& weights, i32 language, const WORD_STEPS& word, int wanted, int width)
      : word_(word),
        table_(trigram_table()),
        weights_(weights),
        by_letter_(weights.letters > 0),
        trigram_weight_(by_letter_ ? weights.letters : weights.kinds),
        language_(language),
        ending_(static_cast<std::size_t>(word_.length() + 1), &memory_),
        made_(2 * static_cast<std::size_t>(wanted), &memory_),
        extended_{made_} {
    const std::size_t places = static_cast<std::size_t>(width), all = places * ending_.size();
    BEST* best = std::pmr::polymorphic_allocator<BEST>(&memory_).allocate(all);
    for (BEST_ROW<BEST>& row : ending_) row.places = {std::exchange(best, best + places), places};
    ways_.reserve(all);
    tails_.reserve(places);
    before_.reserve(places);
    terms_.reserve(places);
  }

  // The best ways to read the whole word, best first.
  std::vector<int> run() {
    if (word_.length() < 1) return {};
    for (int place = 0; place < word_.length(); ++place) {
      if (!go_to(place)) continue;
      for (const WORD_STEPS::LETTER& letter : word_.letters_from(place))
        for (const WORD_STEP& step : word_.steps_of(letter))
          if (!is_skipped(*step.choice, word_.clump(place))) extend(letter, step, place);
    }
    extended_.count = 0;
    const std::span<const BEST> whole = ending_.back().items();
    for (std::size_t i = 0; i < whole.size(); ++i) {
      const WAY& way = ways_[whole[i].way];
      const i32 language = way.from == WAY::NONE ? language_ : LANG_ALL;
      keep({way.score + static_cast<f32>(end_term(way.tail, language)), way.steps, static_cast<u32>(i)});
    }
    std::vector<int> found;
    for (const NEXT_WAY& closed : extended_.items()) found.push_back(static_cast<int>(whole[closed.before].way));
    return found;
  }
  std::vector<WORD_ENTRY> entries(int last) const {
    std::vector<WORD_ENTRY> entries;
    for (int i = last; i != WAY::NONE && entries.size() < MOST_IN_BEAM;) {
      const WAY& way = ways_[static_cast<std::size_t>(i)];
      entries.push_back({way.letter, way.choice});
      i = way.from;
    }
    std::reverse(entries.begin(), entries.end());
    return entries;
  }

 private:
  struct BEST {
    f32 score;
    u32 way;
  };
  // A way to the place that is being read.
  struct BEFORE {
    f32 score;
    u32 steps, way, tail;
  };
  struct ENDING {
    TAIL tail;
    TRIGRAM_ROW row;  // of what follows it, once it is full
  };

  static bool is_skipped(const CHOICE& choice, const CLUMP& first) {
    const bool weak_space = clump_space_kind(first) == 1 || clump_space_kind(first) == 2;
    return choice.test(CHOICE::DA) || (weak_space && choice_code(choice, 0) == CODE_SPACE);
  }

  // Looks at the ways that end here, and how they end: few differ in that. False when there are none.
  bool go_to(int place) {
    tails_.clear();
    before_.clear();
    if (place == 0) {
      tails_.emplace_back();
      return true;
    }
    most_steps_ = 0;
    for (const BEST& best : ending_[static_cast<std::size_t>(place)].items()) {
      const WAY& way = ways_[best.way];
      most_steps_ = std::max(most_steps_, way.steps + 1);
      const auto known = std::ranges::find(tails_, way.tail, &ENDING::tail);
      before_.push_back({way.score, way.steps, best.way, static_cast<u32>(known - tails_.begin())});
      if (known == tails_.end())
        tails_.push_back({way.tail, trigram_row(table_, way.tail.before, way.tail.last, mode())});
    }
    return !before_.empty();
  }

  void extend(const WORD_STEPS::LETTER& letter, const WORD_STEP& step, int place) {
    const CLUMP& clump = word_.clump(place);
    const CHOICE& choice = *step.choice;
    const bool is_space = clump_space_kind(clump) != 0, is_line_end = clump_test_flags(clump, CLUMP::LINE_END);
    f64 own = weights_.confidence > 0 ? weights_.confidence * step.score : 0.0;
    const u16 first = choice_code(choice, 0);
    if (first == CODE_SPLIT || first == CODE_JOIN || first == CODE_REJECT) own -= IMPOSSIBLE_STEP;

    // What follows a word's letters can only lower the score.
    BEST_ROW<BEST>& ending = ending_[static_cast<std::size_t>(letter.end)];
    if (place > 0 && !can_end(ending, static_cast<f32>(before_.front().score + own))) return;

    const std::span<const u16> codes = codes_read(choice);
    const f64 best_term = follow(choice, codes);
    const auto is_step = [&](const TAIL& tail) { return !is_space && codes.size() + tail.is_full() >= 2; };
    extended_.count = 0;
    if (place == 0) keep({terms_.front() + own, !is_space && !codes.empty(), 0});
    for (std::size_t i = 0; i < before_.size(); ++i) {
      const BEFORE& from = before_[i];
      f64 score = from.score + own;
      if (extended_.is_full() && !may_be_kept(score + best_term)) break;
      const TAIL& tail = tails_[from.tail].tail;
      if (is_line_end && tail.last != u'-') score -= BROKEN_WORD;
      keep({score + terms_[from.tail], from.steps + is_step(tail), static_cast<u32>(i)});
    }
    for (const NEXT_WAY& way : extended_.items()) {
      if (!can_end(ending, way.score)) continue;
      ending.put({way.score, static_cast<u32>(ways_.size())},  // of equal ones the latest stands first
                 [](const BEST& a, const BEST& b) { return a.score >= b.score; });
      const bool is_first = place == 0;
      TAIL tail = tails_[is_first ? 0 : before_[way.before].tail].tail;
      for (const u16 code : codes) tail.push(code);
      const int from = is_first ? WAY::NONE : static_cast<int>(before_[way.before].way);
      ways_.push_back({from, way.steps, way.score, tail, letter.letter, step.choice});
    }
  }

  static bool can_end(const BEST_ROW<BEST>& ending, f32 score) {
    if (ending.count > 0 && score < ending.places.front().score - FAR_BEHIND) return false;
    return !ending.is_full() || score >= ending.last().score;
  }
  // Whether a way of at most this score can still be among the best. The ways before it come by falling score.
  bool may_be_kept(f64 most) const {
    const f32 score = static_cast<f32>(most);
    return (score < 0 ? score / static_cast<f32>(most_steps_) : score) > extended_.last().mean;
  }
  // Puts the way into its place by mean score, or drops it when enough better ones are there.
  void keep(const NEXT_WAY& way) {
    if (extended_.is_full() && !(way.mean > extended_.last().mean)) return;
    extended_.put(way, [](const NEXT_WAY& a, const NEXT_WAY& b) { return a.mean > b.mean; });
  }

  // The candidate's codes up to one that says what to do with the letter.
  static std::span<const u16> codes_read(const CHOICE& choice) {
    const std::span<const u16> codes = choice_codes(choice);
    const auto end = std::ranges::find_if(
        codes, [](u16 code) { return code == CODE_NULL || code == CODE_BREAK || code == CODE_REJECT; });
    return {codes.begin(), end};
  }

  // How well the candidate follows each of the endings. The best term.
  f64 follow(const CHOICE& choice, std::span<const u16> codes) {
    terms_.clear();
    if (codes.size() < choice.count || codes.empty()) {
      const bool is_reject = choice_code(choice, static_cast<int>(codes.size())) == CODE_REJECT;
      terms_.assign(tails_.size(), is_reject ? REJECTED * trigram_weight_ : 0);
      return terms_.front();
    }
    const CHAR_METRIC first = char_metric_class(codes.front());
    if (codes.size() == 1) {
      for (const ENDING& ending : tails_)
        terms_.push_back(ending.tail.is_full() ? ending.row.score(first) * f64{trigram_weight_} : 0);
      return std::ranges::max(terms_);
    }
    for (const ENDING& ending : tails_) {
      f64 sum = ending.tail.is_full() ? ending.row.score(first) : 0;
      TAIL tail = ending.tail;
      for (std::size_t i = 1; i < codes.size(); ++i) {
        tail.push(codes[i - 1]);
        if (tail.is_full()) sum += trigram_score(table_, tail.before, tail.last, codes[i], LANG_ALL, mode());
      }
      terms_.push_back(sum / static_cast<f64>(codes.size()) * trigram_weight_);
    }
    return std::ranges::max(terms_);
  }
  // How well the word ends there.
  f64 end_term(const TAIL& tail, i32 language) const {
    const f64 score = tail.is_full() ? trigram_score(table_, tail.before, tail.last, CODE_SPACE, language, mode()) : 0;
    return score * trigram_weight_;
  }
  int mode() const { return by_letter_ ? 2 : 1; }

  const WORD_STEPS& word_;
  const TRIGRAM_SCORES& table_;
  BEAM_WEIGHTS weights_;
  bool by_letter_;
  f32 trigram_weight_;
  i32 language_;
  // A word is soon read, and most are short: what the search keeps has room beside it.
  std::array<std::byte, 12 * 1024> room_;
  std::pmr::monotonic_buffer_resource memory_{room_.data(), room_.size()};
  std::pmr::vector<WAY> ways_{&memory_};
  std::pmr::vector<BEST_ROW<BEST>> ending_;  // the best ways to each place

  // Of the place that is being read: the best ways to it, and their different endings.
  std::pmr::vector<BEFORE> before_{&memory_};
  u32 most_steps_ = 0;  // behind one more letter
  std::pmr::vector<ENDING> tails_{&memory_};
  // Scratch of one candidate.
  std::pmr::vector<f64> terms_{&memory_};  // by ending
  std::pmr::vector<NEXT_WAY> made_;
  BEST_ROW<NEXT_WAY> extended_;  // the best ways on with it
};

}  // namespace

int trigram_beam(const LangPack& pack, i32 language, const BEAM_WEIGHTS& weights, CLUMP& start, CLUMP& end,
                 POLY_REGN& region, int wanted, int width, READING_LIST& readings) {
  return trigram_beam(pack, language, weights, WORD_STEPS(start, end, region.clumps), wanted, width, readings);
}

int trigram_beam(const LangPack& pack, i32 language, const BEAM_WEIGHTS& weights, const WORD_STEPS& word, int wanted,
                 int width, READING_LIST& readings) {
  wanted = std::clamp(wanted, 1, MAX_READINGS);
  BEAM beam(weights, language, word, wanted, std::clamp(width, 1, MAX_WIDTH));
  int made = 0;
  for (const int way : beam.run()) {
    if (made == wanted) break;
    auto reading = std::make_unique<WORD_CHOICE>();
    reading->origin = WORD_CHOICE::VITERBI;
    if (!word_choice_resize(*reading, beam.entries(way))) continue;
    bool known = false;
    for (const WORD_CHOICE* other : readings) known |= word_choice_same_text(*other, *reading);
    if (known) continue;
    lp_word_alternative_score(pack, *reading);
    reading->rank = ++made;
    readings.append_at_end(reading.release());
  }
  return made;
}

}  // namespace zenk
