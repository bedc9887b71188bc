#include "Engine/words/fonts/odd_words.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "Core/ocrclass/letters/clump_measures.h"
#include "Core/ocrclass/records/clump.h"
#include "Engine/words/fonts/font_scores.h"
#include "Engine/words/fonts/word_marks.h"
#include "host/text/characters.h"

namespace zenk {

namespace {

using REGIONS = std::span<POLY_REGN* const>;

constexpr i32 WORST_SCORE = -2;  // of a font that may be taken without any other

FONT_RECORD* font_at(const FONT_LIST& fonts, i32 index) {
  return index > 0 && static_cast<std::size_t>(index) <= fonts.size() ? fonts[static_cast<std::size_t>(index) - 1].get()
                                                                      : nullptr;
}

// To the word's neighbours; where a line ends the other side counts as near when the word goes on there.
i32 gap_over(const CLUMP* space, i32 gap) {
  constexpr i32 FAR = std::numeric_limits<i32>::max();
  if (!space || !clump_test_flags(*space, CLUMP::LINE_END)) return gap;
  return clump_space_kind(*space) == 1 ? -FAR : FAR;
}
i32 gap_before(const WORD_REC& word, const POLY_REGN& region) {
  const WORD_REC* before = region.words.get_prev(&word);
  return before && before->end_clump ? gap_over(before->end_clump, word.box.x0 - before->box.x1)
                                     : std::numeric_limits<i32>::max();
}
i32 gap_after(const WORD_REC& word) {
  return word.end_clump ? gap_over(word.end_clump, word.end_clump->box.x1 - word.box.x1)
                        : std::numeric_limits<i32>::max();
}

f32 stroke_width_of(const std::vector<WORD_LETTER>& letters) {
  f32 sum = 0, n = 0;
  for (const WORD_LETTER& one : letters) {
    if (!ChrUIsAlNum(one.code)) continue;
    sum += static_cast<f32>(std::abs(clump_area(*one.clump))) / static_cast<f32>(std::max(clump_length(*one.clump), 1));
    ++n;
  }
  return n > 0 ? sum / n : 0.0f;
}

// A word, and the best of the fonts that it has been compared with.
class FONT_CHOICE {
 public:
  FONT_CHOICE(WORD_REC& word, const LangPack& pack, STROKE_GRID& grid, const POLY_REGN& region)
      : word_(word),
        region_(region),
        heights_(word, pack, region),
        measured_(heights_.measure()),
        print_{.word = word,
               .alternative = *word.alternatives.front(),
               .heights = heights_,
               .measured = measured_,
               .drift = grid.lookup(word.box.x0, word.box.y0).mean,
               .pack = pack,
               .region = region,
               .italic = word_italic_vote(*word.alternatives.front(), region),
               .is_letter_like = clump_test_flags(*word.first_clump, CLUMP::LETTER_LIKE)} {}

  FONT_RECORD* best() const { return best_; }
  i32 score() const { return score_; }
  const WORD_IN_PRINT& print() const { return print_; }
  f32 stroke_width() const { return stroke_width_of(heights_.letters()); }

  void compare_neighbours(FONT_RECORD* before, FONT_RECORD* after) {
    consider(before, bonus());
    if (after && consider_score(after, bonus()) == score_ && best_ == before && best_ &&
        gap_after(word_) < gap_before(word_, region_))
      best_ = after;
    consider(after, bonus());
    // From here on the word counts as measured: any font must have its heights.
    measured_.heights.no_x = measured_.heights.no_size = false;
  }
  void consider(FONT_RECORD* font, i32 more = 0) {
    if (!font) return;
    const i32 score = consider_score(font, more);
    if (score > score_) best_ = font, score_ = score;
  }
  FONT_RECORD* search(i32 italic_hint, const FONT_LIST& fonts) const {
    return fontmgr_best_font_in_table(print_, score_, italic_hint, fonts);
  }

 private:
  // A word that shows no heights takes those of its neighbours.
  i32 bonus() const { return measured_.heights.no_x && measured_.heights.no_size ? 2 : 0; }
  i32 consider_score(FONT_RECORD* font, i32 more) {
    const bool may_be = !fontmgr_italic_conflict(print_, font->font) && !fontmgr_mark_conflict(print_, font->font) &&
                        !fontmgr_word_misfits_font(heights_, measured_, font->font);
    return may_be ? more - fontmgr_word_font_score(print_, *font) : std::numeric_limits<i32>::min();
  }

  const WORD_REC& word_;
  const POLY_REGN& region_;
  WORD_HEIGHTS heights_;
  MEASURED_WORD measured_;
  const WORD_IN_PRINT print_;
  FONT_RECORD* best_ = nullptr;
  i32 score_ = WORST_SCORE;
};

// Which way a word's serifs speak for a font: 1 for, -1 against, 0 neither.
int serif_verdict(const SERIF_COUNTS& counts, const FONTSTAT& font) {
  const int word = counts.serif > 0 && counts.sans == 0 ? 1 : counts.sans > 0 && counts.serif == 0 ? -1 : 0;
  const int vote = (font.serif_vote > 0) - (font.serif_vote < 0);
  return word * vote;
}

FONT_RECORD* settle_odd_word(WORD_REC& word, FONT_RECORD* before, FONT_RECORD* after, const LangPack& pack,
                             STROKE_GRID& grid, const POLY_REGN& region, const FONT_LIST& fonts) {
  FONT_CHOICE choice(word, pack, grid, region);
  FONT_RECORD* own = font_at(fonts, word.word_value);
  i32 italic_hint = 0;
  const i32 a = before ? before->font.italic_vote : 0, b = after ? after->font.italic_vote : 0;
  if (choice.print().italic == 0 && !((a > 0 && b < 0) || (a < 0 && b > 0))) italic_hint = a + b > 0 ? 1 : -1;

  choice.compare_neighbours(before, after);
  choice.consider(own);
  FONT_RECORD* best = choice.best();
  if (choice.score() < 1)
    if (FONT_RECORD* found = choice.search(italic_hint, fonts)) best = found;

  const f32 width = choice.stroke_width();
  const auto distance = [width](const FONT_RECORD& font) { return std::abs(width - font.font.stroke_width.mean); };
  if (best) {
    const SERIF_COUNTS serifs = word_serif_counts(choice.print().alternative, region);
    for (FONT_RECORD* neighbour : {before, after})
      if (neighbour && distance(*neighbour) < distance(*best) && serif_verdict(serifs, neighbour->font) > 0 &&
          serif_verdict(serifs, best->font) < 0)
        return neighbour;
    return best;
  }
  if (own) return own;
  if (!before) return after;
  const bool weights_differ = after && static_cast<i64>(before->font.rel_boldness) * after->font.rel_boldness < 0;
  return weights_differ && distance(*after) <= distance(*before) ? after : before;
}

}  // namespace

void fontmgr_odd_words(REGIONS regions, const LangPack& pack, STROKE_GRID& grid, FONT_LIST& fonts) {
  for (POLY_REGN* region : regions) {
    i32 before = 0;
    for (WORD_REC* word : region->words) {
      if (!word->first_clump || !word->alternatives.front()) continue;
      const WORD_REC* next = region->words.get_next(word);
      const i32 own = word->word_value, after = next && next->first_clump ? next->word_value : 0;
      const bool differs_before = before != 0 && own != before, differs_after = after != 0 && own != after;
      if (differs_before || differs_after) {
        FONT_RECORD* font =
            settle_odd_word(*word, differs_before ? font_at(fonts, before) : nullptr,
                            differs_after ? font_at(fonts, after) : nullptr, pack, grid, *region, fonts);
        if (font) word->word_value = font->index;
      }
      before = word->word_value;
    }
  }
}

void fontmgr_fill_fontless_words(REGIONS regions, const LangPack& pack, STROKE_GRID& grid, FONT_LIST& fonts) {
  constexpr int WORDS_AHEAD = 9;
  for (POLY_REGN* region : regions) {
    FONT_RECORD* before = nullptr;
    for (WORD_REC* word : region->words) {
      if (!word->first_clump || !word->alternatives.front()) continue;
      if (word->word_value == 0) {
        FONT_RECORD* after = nullptr;
        const WORD_REC* next = word;
        for (int i = 0; i < WORDS_AHEAD && !after; ++i) {
          next = region->words.get_next(next);
          if (!next || !next->first_clump) break;
          after = font_at(fonts, next->word_value);
        }
        FONT_CHOICE choice(*word, pack, grid, *region);
        choice.compare_neighbours(before, after);
        FONT_RECORD* font = choice.search(0, fonts);
        for (FONT_RECORD* other : {choice.best(), before, after})
          if (!font) font = other;
        if (font) word->word_value = font->index;
      }
      if (FONT_RECORD* font = font_at(fonts, word->word_value)) before = font;
    }
  }
}

}  // namespace zenk
