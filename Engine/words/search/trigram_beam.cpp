#include "Engine/words/search/trigram_beam.h"

#include <algorithm>
#include <array>
#include <memory>
#include <span>
#include <vector>

#include "Core/ocrclass/records/candidate.h"
#include "Core/ocrclass/records/letter.h"
#include "Engine/classifiers/pack/segmentation_scores.h"
#include "Engine/classifiers/pack/word_alternatives.h"
#include "Engine/words/records/word_span.h"
#include "Engine/words/search/trigram_table.h"
#include "host/text/characters.h"

namespace zenk {
namespace {

constexpr int MAX_READINGS = 50, MAX_WIDTH = 100;
constexpr std::size_t MAX_LETTERS = 1024;
constexpr f64 REJECTED = -524288, IMPOSSIBLE = 300000, BROKEN_WORD = 3000000;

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
  f32 score = 0, mean = 0;
  int from = WAY::NONE;
  u32 steps = 0;
  TAIL tail;  // before the candidate

  void set_score(f64 sum) {
    score = static_cast<f32>(sum);
    mean = steps ? score / static_cast<f32>(steps) : score;
  }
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
  BEAM(const BEAM_WEIGHTS& weights, i32 language, CLUMP& start, CLUMP& end, const POLY_REGN& region, int wanted,
       int width)
      : span_(start, end, region.clumps),
        table_(trigram_table()),
        weights_(weights),
        by_letter_(weights.letters > 0),
        trigram_weight_(by_letter_ ? weights.letters : weights.kinds),
        language_(language),
        best_(static_cast<std::size_t>(width * (span_.length() + 1))),
        ending_(static_cast<std::size_t>(span_.length() + 1)),
        made_(2 * static_cast<std::size_t>(wanted)),
        extended_{made_} {
    const std::size_t places = static_cast<std::size_t>(width);
    for (std::size_t i = 0; i < ending_.size(); ++i) ending_[i].places = std::span(best_).subspan(i * places, places);
    ways_.reserve(best_.size());
    tails_.reserve(places);
    tail_of_.reserve(places);
    terms_.reserve(places);
  }

  // The best ways to read the whole word, best first.
  std::vector<int> run() {
    if (span_.length() < 1) return {};
    for (int place = 0; place < span_.length(); ++place) {
      if (!go_to(place)) continue;
      for (LETTER_REC* letter : span_[place].letters) {
        const int end = span_.end_of(*letter, place);
        if (end < 0) continue;
        for (CHOICE* choice : letter->candidates) {
          if (!choice->is_combined()) break;
          if (!is_skipped(*choice, span_[place])) extend(*letter, *choice, place, end);
        }
      }
    }
    extended_.count = 0;
    for (const BEST& best : ending_.back().items()) {
      const WAY& way = ways_[best.way];
      const i32 language = way.from == WAY::NONE ? language_ : LANG_ALL;
      NEXT_WAY closed{.from = static_cast<int>(best.way), .steps = way.steps};
      closed.set_score(way.score + static_cast<f32>(end_term(way.tail, language)));
      keep(closed);
    }
    std::vector<int> found;
    for (const NEXT_WAY& closed : extended_.items()) found.push_back(closed.from);
    return found;
  }
  std::vector<WORD_ENTRY> entries(int last) const {
    std::vector<WORD_ENTRY> entries;
    for (int i = last; i != WAY::NONE && entries.size() < MAX_LETTERS;) {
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
  struct ENDING {
    TAIL tail;
    TRIGRAM_ROW row;  // of what follows it, once it is full
  };

  static bool is_skipped(const CHOICE& choice, const CLUMP& first) {
    const bool weak_space = clump_space_kind(first) == 1 || clump_space_kind(first) == 2;
    return choice.test(CHOICE::Dup | CHOICE::DA) || (weak_space && choice_code(choice, 0) == CODE_SPACE);
  }

  // Looks at the ways that end here, and how they end: few differ in that. False when there are none.
  bool go_to(int place) {
    tails_.clear();
    tail_of_.clear();
    before_ = ending_[static_cast<std::size_t>(place)].items();
    if (place == 0) {
      tails_.emplace_back();
      return true;
    }
    most_steps_ = 0;
    for (const BEST& best : before_) {
      const WAY& way = ways_[best.way];
      most_steps_ = std::max(most_steps_, way.steps + 1);
      const auto known = std::ranges::find(tails_, way.tail, &ENDING::tail);
      tail_of_.push_back(static_cast<u32>(known - tails_.begin()));
      if (known == tails_.end())
        tails_.push_back({way.tail, trigram_row(table_, way.tail.before, way.tail.last, mode())});
    }
    return !before_.empty();
  }

  void extend(LETTER_REC& letter, CHOICE& choice, int place, int end) {
    const CLUMP& clump = span_[place];
    const bool is_space = clump_space_kind(clump) != 0, is_line_end = clump_test_flags(clump, CLUMP::LINE_END);
    f64 own = weights_.confidence > 0 ? weights_.confidence * lp_alternative_letter_score(choice, letter) : 0.0;
    const u16 first = choice_code(choice, 0);
    if (first == CODE_SPLIT || first == CODE_JOIN || first == CODE_REJECT) own -= IMPOSSIBLE;

    // What follows a word's letters can only lower the score.
    BEST_ROW<BEST>& ending = ending_[static_cast<std::size_t>(end)];
    if (place > 0 && !can_end(ending, static_cast<f32>(before_.front().score + own))) return;

    const std::span<const u16> codes = codes_read(choice);
    const f64 best_term = follow(choice, codes);
    const auto is_step = [&](const TAIL& tail) { return !is_space && codes.size() + tail.is_full() >= 2; };
    extended_.count = 0;
    if (place == 0) {
      NEXT_WAY way{.steps = !is_space && !codes.empty()};
      way.set_score(terms_.front() + own);
      keep(way);
    }
    for (std::size_t i = 0; i < before_.size(); ++i) {
      if (extended_.is_full() && !may_be_kept(before_[i].score + own + best_term)) break;
      const WAY& from = ways_[before_[i].way];
      f64 score = from.score + own;
      if (is_line_end && from.tail.last != u'-') score -= BROKEN_WORD;
      NEXT_WAY way{
          .from = static_cast<int>(before_[i].way), .steps = from.steps + is_step(from.tail), .tail = from.tail};
      way.set_score(score + terms_[tail_of_[i]]);
      keep(way);
    }
    for (const NEXT_WAY& way : extended_.items()) {
      if (!can_end(ending, way.score)) continue;
      ending.put({way.score, static_cast<u32>(ways_.size())},  // of equal ones the latest stands first
                 [](const BEST& a, const BEST& b) { return a.score >= b.score; });
      TAIL tail = way.tail;
      for (const u16 code : codes) tail.push(code);
      ways_.push_back({way.from, way.steps, way.score, tail, &letter, &choice});
    }
  }

  static bool can_end(const BEST_ROW<BEST>& ending, f32 score) {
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

  WORD_SPAN span_;
  const TRIGRAM_SCORES& table_;
  BEAM_WEIGHTS weights_;
  bool by_letter_;
  f32 trigram_weight_;
  i32 language_;
  std::vector<WAY> ways_;
  std::vector<BEST> best_;              // room for the best ways to each place
  std::vector<BEST_ROW<BEST>> ending_;  // by place

  // Of the place that is being read: the best ways to it, and their different endings.
  std::span<const BEST> before_;
  u32 most_steps_ = 0;  // behind one more letter
  std::vector<ENDING> tails_;
  std::vector<u32> tail_of_;
  // Scratch of one candidate.
  std::vector<f64> terms_;  // by ending
  std::vector<NEXT_WAY> made_;
  BEST_ROW<NEXT_WAY> extended_;  // the best ways on with it
};

}  // namespace

int trigram_beam(const LangPack& pack, i32 language, const BEAM_WEIGHTS& weights, CLUMP& start, CLUMP& end,
                 POLY_REGN& region, int wanted, int width, READING_LIST& readings) {
  wanted = std::clamp(wanted, 1, MAX_READINGS);
  BEAM beam(weights, language, start, end, region, wanted, std::clamp(width, 1, MAX_WIDTH));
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
