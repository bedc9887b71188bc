#include "Engine/words/search/trigram_beam.h"

#include <algorithm>
#include <array>
#include <memory>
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

// The last codes of a way through the word.
struct WINDOW {
  std::array<TRIGRAM_CODE, 3> codes{};
  int count = 0;

  void push(const TRIGRAM_CODE& code) {
    if (count == 3) {
      codes[0] = codes[1];
      codes[1] = codes[2];
      --count;
    }
    codes[count++] = code;
  }
  // All that later codes can see.
  WINDOW tail() const { return count < 3 ? *this : WINDOW{{codes[1], codes[2]}, 2}; }
  bool operator==(const WINDOW&) const = default;
};

// A way through the word's first letters: the one before it, and one letter more.
struct WAY {
  static constexpr int NONE = -1;

  int from = NONE;
  u32 steps = 0;
  f32 score = 0, mean = 0;
  WINDOW window;
  LETTER_REC* letter = nullptr;
  CHOICE* choice = nullptr;

  void set_score(f64 sum) {
    score = static_cast<f32>(sum);
    mean = steps ? score / static_cast<f32>(steps) : score;
  }
};

struct BEST {
  f32 score;
  int way;
};

class BEAM {
 public:
  BEAM(const BEAM_WEIGHTS& weights, i32 language, CLUMP& start, CLUMP& end, const POLY_REGN& region, int wanted,
       int width)
      : span_(start, end, region.clumps),
        table_(trigram_table()),
        weights_(weights),
        language_(language),
        kept_(2 * static_cast<std::size_t>(wanted)),
        width_(static_cast<std::size_t>(width)),
        ending_(static_cast<std::size_t>(span_.length() + 1)) {
    ways_.reserve(width_ * ending_.size());
    extended_.reserve(kept_ + 1);
  }

  // The best ways to read the whole word, best first. The last letter of each is that of the way before it.
  std::vector<WAY> run() {
    if (span_.length() < 1) return {};
    for (int place = 0; place < span_.length(); ++place) {
      take_best(place);
      if (place > 0 && best_.empty()) continue;
      for (LETTER_REC* letter : span_[place].letters) {
        const int end = span_.end_of(*letter, place);
        if (end < 0) continue;
        for (CHOICE* choice : letter->candidates) {
          if (!choice->is_combined()) break;
          if (!is_skipped(*choice, span_[place])) extend(*letter, *choice, place, end);
        }
      }
    }
    take_best(span_.length());
    std::vector<WAY> closed;
    for (const BEST& best : best_) {
      WAY way = ways_[static_cast<std::size_t>(best.way)];
      const TRIGRAM_CODE space = CODE_SPACE;
      const i32 language = way.from == WAY::NONE ? language_ : LANG_ALL;
      way.set_score(way.score + static_cast<f32>(trigram_term({&space, 1}, way.window, language)));
      way.from = best.way;
      keep(closed, way);
    }
    return closed;
  }
  std::vector<WORD_ENTRY> entries(const WAY& closed) const {
    std::vector<WORD_ENTRY> entries;
    for (int i = closed.from; i != WAY::NONE && entries.size() < MAX_LETTERS;) {
      const WAY& way = ways_[static_cast<std::size_t>(i)];
      entries.push_back({way.letter, way.choice});
      i = way.from;
    }
    std::reverse(entries.begin(), entries.end());
    return entries;
  }

 private:
  static bool is_skipped(const CHOICE& choice, const CLUMP& first) {
    const bool weak_space = clump_space_kind(first) == 1 || clump_space_kind(first) == 2;
    return choice.test(CHOICE::Dup | CHOICE::DA) || (weak_space && choice_code(choice, 0) == CODE_SPACE);
  }

  // The best ways that end here, and how they end: few differ in that.
  void take_best(int place) {
    best_.swap(ending_[static_cast<std::size_t>(place)]);
    most_steps_ = 0;
    tails_.clear();
    tail_of_.clear();
    for (const BEST& best : best_) {
      const WINDOW& window = ways_[static_cast<std::size_t>(best.way)].window;
      most_steps_ = std::max(most_steps_, ways_[static_cast<std::size_t>(best.way)].steps + 1);
      const auto known = std::find(tails_.begin(), tails_.end(), window);
      tail_of_.push_back(static_cast<std::size_t>(known - tails_.begin()));
      if (known == tails_.end()) tails_.push_back(window);
    }
  }

  // Keeps a way when it is among the best that end there; of equal ones the latest.
  void add_ending(std::vector<BEST>& ending, const WAY& way) {
    if (!can_end(ending, way.score)) return;
    if (ending.size() == width_) ending.pop_back();
    const auto better = [](const BEST& one, f32 score) { return one.score > score; };
    const BEST one{way.score, static_cast<int>(ways_.size())};
    ending.insert(std::lower_bound(ending.begin(), ending.end(), way.score, better), one);
    ways_.push_back(way);
  }
  bool can_end(const std::vector<BEST>& ending, f32 score) const {
    return ending.size() < width_ || score >= ending.back().score;
  }

  void extend(LETTER_REC& letter, CHOICE& choice, int place, int end) {
    const CLUMP& clump = span_[place];
    const bool is_space = clump_space_kind(clump) != 0, is_line_end = clump_test_flags(clump, CLUMP::LINE_END);
    f64 own = weights_.confidence > 0 ? weights_.confidence * lp_alternative_letter_score(choice, letter) : 0.0;
    const u16 first = choice_code(choice, 0);
    if (first == CODE_SPLIT || first == CODE_JOIN || first == CODE_REJECT) own -= IMPOSSIBLE;

    // What follows a word's letters can only lower the score.
    std::vector<BEST>& ending = ending_[static_cast<std::size_t>(end)];
    if (place > 0 && !can_end(ending, static_cast<f32>(best_.front().score + own))) return;

    codes_.assign(choice_codes(choice).begin(), choice_codes(choice).end());
    WAY way;
    way.letter = &letter;
    way.choice = &choice;
    extended_.clear();
    if (place == 0) {
      way.window.push(CODE_SPACE);
      const f64 term = trigram_term(codes_, way.window, LANG_ALL);
      way.steps = way.window.count > 1 && !is_space;
      way.set_score(term + own);
      extended_.push_back(way);
    }
    following_.clear();
    f64 best_term = 0;
    for (const WINDOW& tail : tails_) {
      FOLLOWING& next = following_.emplace_back();
      next.window = tail;
      next.term = trigram_term(codes_, next.window, LANG_ALL);
      best_term = &next == &following_.front() ? next.term : std::max(best_term, next.term);
    }
    for (std::size_t i = 0; i < best_.size(); ++i) {
      const bool is_full = extended_.size() == kept_;
      if (is_full && !may_be_kept(best_[i].score + own + best_term)) break;
      const WAY& from = ways_[static_cast<std::size_t>(best_[i].way)];
      const FOLLOWING& next = following_[tail_of_[i]];
      f64 score = from.score + own;
      if (is_line_end && from.window.codes[from.window.count - 1].code != u'-') score -= BROKEN_WORD;
      way.steps = from.steps + (next.window.count == 3 && !is_space);
      way.set_score(score + next.term);
      if (is_full && !(way.mean > extended_.back().mean)) continue;
      way.from = best_[i].way;
      way.window = next.window;
      keep(extended_, way);
    }
    for (WAY& one : extended_) {
      one.window = one.window.tail();
      add_ending(ending, one);
    }
  }

  // Whether a way of at most this score can still be among the best. The ways before it come by falling score.
  bool may_be_kept(f64 most) const {
    const f32 score = static_cast<f32>(most);
    return (score < 0 ? score / static_cast<f32>(most_steps_) : score) > extended_.back().mean;
  }

  // Puts the way into its place by mean score, or drops it when enough better ones are there.
  void keep(std::vector<WAY>& kept, const WAY& way) const {
    if (kept.size() == kept_) {
      if (!(way.mean > kept.back().mean)) return;
      kept.pop_back();
    }
    const auto better = [](const WAY& a, const WAY& b) { return a.mean > b.mean; };
    kept.insert(std::upper_bound(kept.begin(), kept.end(), way, better), way);
  }

  // How well the codes follow those of the window, which takes them in.
  f64 trigram_term(std::span<const TRIGRAM_CODE> codes, WINDOW& window, i32 language) const {
    const bool by_letter = weights_.letters > 0;
    f64 sum = 0;
    for (const TRIGRAM_CODE& code : codes) {
      if (code.code == CODE_NULL || code.code == CODE_BREAK) return 0;
      if (code.code == CODE_REJECT) return REJECTED * (by_letter ? weights_.letters : weights_.kinds);
      window.push(code);
      if (window.count == 3)
        sum += trigram_score(table_, window.codes[0], window.codes[1], window.codes[2], language, by_letter ? 2 : 1);
    }
    return codes.empty() ? 0 : sum / static_cast<f64>(codes.size()) * (by_letter ? weights_.letters : weights_.kinds);
  }

  struct FOLLOWING {
    WINDOW window;
    f64 term = 0;
  };

  WORD_SPAN span_;
  const TRIGRAM_SCORES& table_;
  BEAM_WEIGHTS weights_;
  i32 language_;
  std::size_t kept_;  // ways on with one candidate
  std::size_t width_;
  std::vector<WAY> ways_;
  std::vector<std::vector<BEST>> ending_;  // the best of these by the place where they end, best first

  // Of the place that is being read: the best ways to it, best first, and their different ends.
  std::vector<BEST> best_;
  u32 most_steps_ = 0;  // behind one more letter
  std::vector<WINDOW> tails_;
  std::vector<std::size_t> tail_of_;
  // Scratch of one candidate.
  std::vector<TRIGRAM_CODE> codes_;
  std::vector<FOLLOWING> following_;
  std::vector<WAY> extended_;
};

}  // namespace

int trigram_beam(const LangPack& pack, i32 language, const BEAM_WEIGHTS& weights, CLUMP& start, CLUMP& end,
                 POLY_REGN& region, int wanted, int width, READING_LIST& readings) {
  wanted = std::clamp(wanted, 1, MAX_READINGS);
  BEAM beam(weights, language, start, end, region, wanted, std::clamp(width, 1, MAX_WIDTH));
  int made = 0;
  for (const WAY& way : beam.run()) {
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
