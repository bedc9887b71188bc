/*
 * Gives words a font index by pricing a few fonts against each word's heights, slant, marks and
 * strokes. One pass revisits words whose font differs from a neighbour's, the other serves words
 * whose index is 0. Both walk a region in word order and write the index at once, so a settled
 * word acts as left neighbour for the next. Both measure the word through FONT_CHOICE, which has
 * to see the neighbours before other fonts, because that step can change which heights count as
 * measured.
 */
#include "Engine/words/fonts/odd_words.h"

#include <cmath>
#include <limits>

#include "Core/ocrclass/records/clump.h"
#include "Engine/words/fonts/font_scores.h"
#include "Engine/words/fonts/word_heights.h"
#include "Engine/words/fonts/word_marks.h"

namespace zenk {

namespace {

using REGIONS = std::span<POLY_REGN* const>;

constexpr i32 WORST_SCORE = -2;  // of a font that may be taken without any other

// To the word's neighbours; where a line ends the other side counts as near when the word goes on there.
i32 gap_over(const CLUMP* space, i32 gap) {
  // A continued line end gives -FAR, nearer than a real gap; another line end gives FAR, which
  // cannot win a strict comparison.
  constexpr i32 FAR = std::numeric_limits<i32>::max();
  if (!space || !clump_test_flags(*space, CLUMP::LINE_END)) return gap;
  return clump_space_kind(*space) == 1 ? -FAR : FAR;
}
// Without a previous word or its closing clump the side is as far as can be, so a missing
// neighbour is not preferred.
i32 gap_before(const WORD_REC& word, const POLY_REGN& region) {
  const WORD_REC* before = region.words.get_prev(&word);
  return before && before->end_clump ? gap_over(before->end_clump, word.box.x0 - before->box.x1)
                                     : std::numeric_limits<i32>::max();
}
// Measured to the right edge of the clump that closes the word, so the next word itself is not
// needed.
i32 gap_after(const WORD_REC& word) {
  return word.end_clump ? gap_over(word.end_clump, word.end_clump->box.x1 - word.box.x1)
                        : std::numeric_limits<i32>::max();
}

// A word, and the best of the fonts that it has been compared with.
class FONT_CHOICE {
 public:
  // Heights come first because the misfit check in consider() reads them and their cost. The grid
  // is not const: looking up a thin cell stores a smoothed mean in it.
  FONT_CHOICE(WORD_REC& word, const LangPack& pack, STROKE_GRID& grid, const POLY_REGN& region)
      : word_(word, pack, region) {
    fontmgr_word_heights(word_);
    word_.drift = fontmgr_grid_lookup(grid, word_.alternative.box.x0, word_.alternative.box.y0).mean;
  }

  FONTSTAT* best() const { return best_; }
  i32 score() const { return score_; }
  const FONT_WORD& word() const { return word_; }

  void compare_neighbours(FONTSTAT* before, FONTSTAT* after) {
    // A word that shows no heights takes those of its neighbours.
    const i32 bonus = word_.shows_no_height() ? 2 : 0;
    // With the bonus of 2 a neighbour that costs 3 still scores -1 and can be taken; without it
    // the limit is a cost of 1.
    consider(before, bonus);
    const bool after_is_nearer = gap_after(word_.word) < gap_before(word_.word, word_.region);
    // On equal scores the right neighbour replaces the left only if it is strictly nearer, say 12
    // pixels against 20.
    consider(after, bonus, best_ == before && after_is_nearer);
    // From here on the word counts as measured: any font must have its heights.
    if (bonus > 0) word_.heights.no_x = word_.heights.no_size = false;
  }
  // Null fonts and fonts that clash in slant, marks or heights drop out before scoring, whatever
  // their bonus.
  void consider(FONTSTAT* font, i32 bonus = 0, bool wins_over_equal = false) {
    if (!font || fontmgr_italic_conflict(word_, *font) || fontmgr_mark_conflict(word_, *font) ||
        fontmgr_word_misfits_font(word_, *font))
      return;
    const i32 score = bonus - fontmgr_word_font_score(word_, *font);
    // The first font must beat WORST_SCORE strictly, so it needs at least -1. Later ones need more
    // than the best so far, unless the tie rule applies.
    if (score > score_ || (best_ && wins_over_equal && score == score_)) best_ = font, score_ = score;
  }
  // The result goes to the caller alone; best() and score() still describe the fonts given to
  // consider().
  FONTSTAT* search(i32 italic_hint, const FONTSTAT_TABLE& table) {
    return fontmgr_best_font_in_table(word_, score_, italic_hint, table);
  }

 private:
  FONT_WORD word_;
  FONTSTAT* best_ = nullptr;
  i32 score_ = WORST_SCORE;
};

// Which way a word's serifs speak for a font: 1 for, -1 against, 0 neither.
int serif_verdict(const SERIF_COUNTS& counts, const FONTSTAT& font) {
  // Only a word whose letters all agree has a say. Three serif letters and no sans give 1; against
  // a font with a negative vote the verdict is -1.
  const int word = counts.serif > 0 && counts.sans == 0 ? 1 : counts.sans > 0 && counts.serif == 0 ? -1 : 0;
  const int vote = (font.serif_vote > 0) - (font.serif_vote < 0);
  return word * vote;
}

// A null neighbour is one that is absent or shares the word's font. The result is null only when
// own, before and after are all null and the search finds nothing.
FONTSTAT* settle_odd_word(WORD_REC& word, FONTSTAT* before, FONTSTAT* after, const LangPack& pack, STROKE_GRID& grid,
                          const POLY_REGN& region, FONTSTAT_TABLE& table) {
  FONT_CHOICE choice(word, pack, grid, region);
  FONTSTAT* own = fontstat_get(table, word.word_value);
  i32 italic_hint = 0;
  // The neighbours' slant guides the search only if the word has no vote and they do not
  // contradict each other. A sum of 0 gives -1, while 0 stays for no hint.
  if (choice.word().italic_vote == 0 && (!before || !after || fontmgr_italic_compatible(*before, *after)))
    italic_hint = (before ? before->italic_vote : 0) + (after ? after->italic_vote : 0) > 0 ? 1 : -1;

  choice.compare_neighbours(before, after);
  // Considered last and without bonus, the word's present font loses ties to a neighbour, which
  // favours uniform runs.
  choice.consider(own);
  FONTSTAT* best = choice.best();
  // The whole table is searched only when none of the near fonts reaches 1; if nothing is found,
  // the earlier best stands.
  if (choice.score() < 1)
    if (FONTSTAT* found = choice.search(italic_hint, table)) best = found;

  const f32 width = fontmgr_word_stroke_means(choice.word()).width;
  const auto distance = [width](const FONTSTAT& font) { return std::abs(width - font.stroke_width.mean); };
  if (best) {
    const SERIF_COUNTS serifs = word_serif_counts(choice.word().alternative, region);
    // A neighbour overrules the best font only if its strokes are nearer in width and the serifs
    // speak both for it and against the best. The left one is asked first.
    for (FONTSTAT* neighbour : {before, after})
      if (neighbour && distance(*neighbour) < distance(*best) && serif_verdict(serifs, *neighbour) > 0 &&
          serif_verdict(serifs, *best) < 0)
        return neighbour;
    return best;
  }
  // No font passed the checks, so the present font stays; failing that, a neighbour is used.
  if (own) return own;
  if (!before) return after;
  // A negative product means one font is bolder and the other lighter than the reference; a 0 on
  // either side counts as no difference. Only then does stroke width decide.
  const bool weights_differ = after && static_cast<i64>(before->rel_boldness) * after->rel_boldness < 0;
  return weights_differ && distance(*after) <= distance(*before) ? after : before;
}

}  // namespace

// In a run of fonts 3, 5, 3 the middle word differs on both sides. Once it is settled as 3, the
// last word equals its left neighbour and is left alone.
void fontmgr_odd_words(REGIONS regions, const LangPack& pack, STROKE_GRID& grid, FONTSTAT_TABLE& table) {
  for (POLY_REGN* region : regions) {
    i32 before = 0;
    for (WORD_REC* word : region->words) {
      if (!word->first_clump || !word->alternatives.front()) continue;
      const WORD_REC* next = region->words.get_next(word);
      const i32 own = word->word_value, after = next && next->first_clump ? next->word_value : 0;
      // Index 0 stands for no neighbour here, so it does not count as a difference.
      const bool differs_before = before != 0 && own != before, differs_after = after != 0 && own != after;
      if (differs_before || differs_after) {
        FONTSTAT* font =
            settle_odd_word(*word, differs_before ? fontstat_get(table, before) : nullptr,
                            differs_after ? fontstat_get(table, after) : nullptr, pack, grid, *region, table);
        if (font) word->word_value = font->font_index;
      }
      // Taken after settling, so the next word compares itself with the new font.
      before = word->word_value;
    }
  }
}

void fontmgr_fill_fontless_words(REGIONS regions, const LangPack& pack, STROKE_GRID& grid, FONTSTAT_TABLE& table) {
  // Limits the look ahead for a right neighbour with a font; the end of the region or a word
  // without clumps ends it sooner.
  constexpr int WORDS_AHEAD = 9;
  for (POLY_REGN* region : regions) {
    FONTSTAT* before = nullptr;
    for (WORD_REC* word : region->words) {
      if (!word->first_clump || !word->alternatives.front()) continue;
      if (word->word_value == 0) {
        FONTSTAT* after = nullptr;
        const WORD_REC* next = word;
        for (int i = 0; i < WORDS_AHEAD && !after; ++i) {
          next = region->words.get_next(next);
          if (!next || !next->first_clump) break;
          after = fontstat_get(table, next->word_value);
        }
        FONT_CHOICE choice(*word, pack, grid, *region);
        choice.compare_neighbours(before, after);
        // The table's answer comes first. The best neighbour, then the left, then the right one
        // fill in only when the search returns null.
        FONTSTAT* font = choice.search(0, table);
        for (FONTSTAT* other : {choice.best(), before, after})
          if (!font) font = other;
        if (font) word->word_value = font->font_index;
      }
      // Moves on only when a font is found, so the last known one carries over words that stay
      // without.
      if (FONTSTAT* font = fontstat_get(table, word->word_value)) before = font;
    }
  }
}

}  // namespace zenk
