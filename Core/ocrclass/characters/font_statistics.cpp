#include "Core/ocrclass/characters/font_statistics.h"

#include <cmath>
#include <cstdlib>

#include "thresholds/startup.h"

namespace zenk {

namespace {

// The font that lends its gaps to one without: of the same kind, well measured, and nearest in height. Without any the
// font itself.
const FONTSTAT& nearest_with_samples(const FONTSTAT_TABLE& table, const FONTSTAT& font) {
  constexpr i32 ENOUGH_GAPS = 10;
  const FONTSTAT* best = nullptr;
  f32 best_distance = 0;
  for (const std::unique_ptr<FONTSTAT>& other : table.fonts) {
    if (!other || other->word_gap_count < ENOUGH_GAPS || other->letter_gap_count < ENOUGH_GAPS) continue;
    if ((other->mark_vote > 0) != (font.mark_vote > 0) || (other->italic_vote > 0) != (font.italic_vote > 0)) continue;
    const f32 distance = std::abs(other->x_height.mean - font.x_height.mean);
    const bool nearer = !best || distance < best_distance ||
                        (distance == best_distance && other->word_gap_count > best->word_gap_count);
    if (nearer) best = other.get(), best_distance = distance;
  }
  return best ? *best : font;
}

ProcessObject<FONTSTAT_TABLE> fonts_of_page;

}  // namespace

FONTSTAT_TABLE& page_fonts() { return fonts_of_page.get(); }

void fontstat_table_clear(FONTSTAT_TABLE& table) {
  table.classes.clear();
  table.fonts.clear();
}

const FONTSTAT* fontstat_get(const FONTSTAT_TABLE& table, i32 index) {
  return index >= 1 && index < table.count() ? table.fonts[static_cast<std::size_t>(index)].get() : nullptr;
}

i32 fontstat_serif_vote(const FONTSTAT_TABLE& table, i32 index) {
  constexpr i32 UNCLEAR_VOTE = 8;
  const FONTSTAT* font = fontstat_get(table, index);
  return font && std::abs(font->serif_vote) > UNCLEAR_VOTE ? font->serif_vote : 0;
}

f32 fontstat_gap_estimate(const FONTSTAT_TABLE& table, i32 index) {
  const FONTSTAT* font = fontstat_get(table, index);
  if (!font) return 0;
  if (font->word_gap_count > 0 && font->letter_gap_count > 0) return font->word_gap;
  const FONTSTAT& like = nearest_with_samples(table, *font);
  const bool lends = &like != font && like.x_height.mean > 0;
  return lends ? font->x_height.mean * like.word_gap / like.x_height.mean : font->word_gap;
}

}  // namespace zenk
