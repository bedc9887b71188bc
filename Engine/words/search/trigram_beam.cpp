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
#include "Engine/words/search/letter_readings.h"
#include "Engine/words/search/trigram_table.h"
#include "host/text/characters.h"

namespace zenk {
namespace {

constexpr int MAX_READINGS = 50, MAX_WIDTH = 100;
constexpr std::size_t MAX_LETTERS = 1024;
constexpr f64 REJECTED = -524288, IMPOSSIBLE = 300000, BROKEN_WORD = 3000000;

// The last codes of a way through the word.
struct WINDOW {
  std::array<u16, 3> codes{};
  int count = 0;

  void push(u16 code) {
    if (count == 3) {
      codes[0] = codes[1];
      codes[1] = codes[2];
      --count;
    }
    codes[count++] = code;
  }
};

// A way that may be kept: what it would add to `from`.
struct EXTENSION {
  const WORD_HYPOTHESIS* from = nullptr;
  WINDOW window;
  u32 steps = 0;
  f32 score = 0;

  f32 mean() const { return steps ? score / static_cast<f32>(steps) : score; }
};

class BEAM {
 public:
  BEAM(const BEAM_WEIGHTS& weights, i32 language, CLUMP& start, CLUMP& end, const POLY_REGN& region, int wanted,
       int width)
      : span_(start, end, region.clumps),
        weights_(weights),
        language_(language),
        kept_(2 * static_cast<std::size_t>(wanted)),
        width_(width) {
    clear();
  }
  ~BEAM() { clear(); }
  BEAM(const BEAM&) = delete;
  BEAM& operator=(const BEAM&) = delete;

  // The best ways to read the whole word, best first.
  std::vector<EXTENSION> run() {
    if (span_.length() < 1) return {};
    for (int place = 0; place < span_.length(); ++place) {
      const auto best = hypotheses_top_n(span_[place].hypotheses, width_);
      if (place > 0 && best.empty()) continue;
      for (LETTER_REC* letter : span_[place].letters) {
        const int end = span_.end_of(*letter, place);
        if (end < 0) continue;
        for (CHOICE* choice : letter->candidates) {
          if (!choice->is_combined()) break;
          if (!is_skipped(*choice, span_[place])) extend(best, *letter, *choice, place, end);
        }
      }
    }
    std::vector<EXTENSION> closed;
    for (const WORD_HYPOTHESIS* h : hypotheses_top_n(span_[span_.length()].hypotheses, width_)) {
      EXTENSION extension{h, window_of(*h), h->state, h->score};
      const u16 space = CODE_SPACE;
      extension.score += static_cast<f32>(trigram_term({&space, 1}, extension.window, h->prev ? LANG_ALL : language_));
      keep(closed, extension);
    }
    return closed;
  }

 private:
  void clear() {
    for (int i = 0; i <= span_.length(); ++i) span_[i].hypotheses.delete_all();
  }

  static bool is_skipped(const CHOICE& choice, const CLUMP& first) {
    const bool weak_space = clump_space_kind(first) == 1 || clump_space_kind(first) == 2;
    return choice.test(CHOICE::Dup | CHOICE::DA) || (weak_space && choice_code(choice, 0) == CODE_SPACE);
  }
  static WINDOW window_of(const WORD_HYPOTHESIS& h) {
    WINDOW window;
    window.push(h.code_a);
    if (h.code_b) window.push(h.code_b);
    return window;
  }

  void extend(const std::vector<const WORD_HYPOTHESIS*>& best, LETTER_REC& letter, CHOICE& choice, int place, int end) {
    const CLUMP& clump = span_[place];
    const bool is_space = clump_space_kind(clump) != 0;
    f64 own = weights_.confidence > 0 ? weights_.confidence * lp_alternative_letter_score(choice, letter) : 0.0;
    const u16 first = choice_code(choice, 0);
    if (first == CODE_SPLIT || first == CODE_JOIN || first == CODE_REJECT) own -= IMPOSSIBLE;

    std::vector<EXTENSION> kept;
    if (place == 0) {
      EXTENSION extension;
      extension.window.push(CODE_SPACE);
      extension.score = static_cast<f32>(trigram_term(choice_codes(choice), extension.window, LANG_ALL) + own);
      extension.steps = extension.window.count > 1 && !is_space;
      kept.push_back(extension);
    }
    for (const WORD_HYPOTHESIS* h : best) {
      EXTENSION extension{h, window_of(*h), h->state, 0};
      f64 score = h->score + own;
      const bool hyphen = (h->code_b ? h->code_b : h->code_a) == u'-';
      if (clump_test_flags(clump, CLUMP::LINE_END) && !hyphen) score -= BROKEN_WORD;
      extension.score = static_cast<f32>(score + trigram_term(choice_codes(choice), extension.window, LANG_ALL));
      extension.steps += extension.window.count == 3 && !is_space;
      keep(kept, extension);
    }
    for (const EXTENSION& extension : kept) {
      auto h = std::make_unique<WORD_HYPOTHESIS>();
      const WINDOW& window = extension.window;
      const std::size_t last = static_cast<std::size_t>(window.count - 1);
      h->code_a = window.codes[last > 0 ? last - 1 : 0];
      h->code_b = last > 0 ? window.codes[last] : u16{0};
      h->state = extension.steps;
      h->score = extension.score;
      h->prev = extension.from;
      h->choice = &choice;
      h->letter = &letter;
      span_[end].hypotheses.push_front(h.release());
    }
  }

  // Puts the extension into its place by mean score, or drops it when enough better ones are there.
  void keep(std::vector<EXTENSION>& kept, const EXTENSION& extension) const {
    const auto better = [](const EXTENSION& a, const EXTENSION& b) { return a.mean() > b.mean(); };
    if (kept.size() == kept_) {
      if (!better(extension, kept.back())) return;
      kept.pop_back();
    }
    kept.insert(std::upper_bound(kept.begin(), kept.end(), extension, better), extension);
  }

  // How well the codes follow those of the window, which takes them in.
  f64 trigram_term(std::span<const u16> codes, WINDOW& window, i32 language) const {
    const bool by_letter = weights_.letters > 0;
    f64 sum = 0;
    for (const u16 code : codes) {
      if (code == CODE_NULL || code == CODE_BREAK) return 0;
      if (code == CODE_REJECT) return REJECTED * (by_letter ? weights_.letters : weights_.kinds);
      window.push(code);
      if (window.count == 3)
        sum += trigram_score(window.codes[0], window.codes[1], window.codes[2], language, by_letter ? 2 : 1);
    }
    return codes.empty() ? 0 : sum / static_cast<f64>(codes.size()) * (by_letter ? weights_.letters : weights_.kinds);
  }

  WORD_SPAN span_;
  BEAM_WEIGHTS weights_;
  i32 language_;
  std::size_t kept_;  // extensions of one candidate
  int width_;
};

}  // namespace

int trigram_beam(const LangPack& pack, i32 language, const BEAM_WEIGHTS& weights, CLUMP& start, CLUMP& end,
                 POLY_REGN& region, int wanted, int width, READING_LIST& readings) {
  wanted = std::clamp(wanted, 1, MAX_READINGS);
  BEAM beam(weights, language, start, end, region, wanted, std::clamp(width, 1, MAX_WIDTH));
  int made = 0;
  for (const EXTENSION& way : beam.run()) {
    if (made == wanted) break;
    std::vector<WORD_ENTRY> entries;
    for (const WORD_HYPOTHESIS* h = way.from; h && entries.size() < MAX_LETTERS; h = h->prev)
      entries.push_back({h->letter, h->choice});
    std::reverse(entries.begin(), entries.end());
    auto reading = std::make_unique<WORD_CHOICE>();
    reading->origin = WORD_CHOICE::VITERBI;
    if (!word_choice_resize(*reading, entries)) continue;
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
