/*
 * Answers questions about the measured fonts of a page: gaps, slant, serifs and the widths of
 * single characters. Place 0 of a filled table is a null font that stands for an unknown one, so
 * look-ups by index give zero or an empty measure for 0 and for an index outside.
 * fontstat_table_take must have filled the table before fontstat_table_append can add to it. Where
 * a font lacks gap samples or a word has no font, the nearest x-height picks a substitute.
 */
#include "Core/ocrclass/characters/font_statistics.h"

#include <cmath>
#include <cstdlib>

#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/word_lattice.h"
#include "thresholds/startup.h"

namespace zenk {

namespace {

ProcessObject<FONTSTAT_TABLE> fonts_of_page;

// The font whose x-height is nearest to that of the clump's line, of those that `is_eligible` takes.
template <class F>
i32 nearest_height(const FONTSTAT_TABLE& table, const CLUMP& clump, F is_eligible) {
  const f32 height = static_cast<f32>(clump.baseline - clump.x_line);
  i32 best = 0;
  f32 best_distance = 0;
  for (i32 i = 1; i < table.count(); ++i) {
    const FONTSTAT* font = fontstat_get(table, i);
    if (!font || !is_eligible(*font)) continue;
    const f32 distance = std::abs(font->x_height.mean - height);
    // Index 0 is never a real font, so it can mean that none has been found yet. At equal distance
    // the lower index stays.
    if (best == 0 || distance < best_distance) best = i, best_distance = distance;
  }
  return best;
}

// The mean of one kind of gap: the font's own, or in proportion to the x-height that of the font most alike.
f32 gap_estimate(const FONTSTAT_TABLE& table, i32 index, f32 FONTSTAT::*gap) {
  const FONTSTAT* font = fontstat_get(table, index);
  if (!font) return 0;
  // Both kinds of gap must have been sampled, even though only one is asked for.
  if (font->word_gap_count > 0 && font->letter_gap_count > 0) return font->*gap;
  const FONTSTAT& like = fontstat_nearest_with_samples(table, *font);
  // The search returns the font itself when no other qualifies, and then there is nothing to scale
  // from.
  const bool lends = &like != font && like.x_height.mean > 0;
  // A font with x-height 20 that borrows from one with x-height 25 and gap 10 gets 20 * 10 / 25 =
  // 8.
  return lends ? font->x_height.mean * (like.*gap) / like.x_height.mean : font->*gap;
}

const CLUMP* first_clump(const WORD_ALT& word) { return word.first_word ? word.first_word->first_clump : nullptr; }

bool has_width(const FONTSTAT& font, i32 character) {
  const std::size_t at = static_cast<std::size_t>(character);
  return character >= 0 && at < font.class_width.size() && font.class_width[at].count != 0;
}

auto of_kind(const CLUMP& clump) {
  return [is_letter = clump_test_flags(clump, CLUMP::LETTER_LIKE | CLUMP::IN_CELL)](const FONTSTAT& font) {
    return (font.mark_vote > 0) == is_letter;
  };
}

}  // namespace

FONTSTAT::FONTSTAT(i32 index, i32 class_count) {
  font_index = index;
  const std::size_t classes = static_cast<std::size_t>(class_count);
  class_width.resize(classes);
  class_boldness.resize(classes);
  class_drift.resize(classes);
  class_width_hists.resize(classes);
}

FONTSTAT_TABLE& page_fonts() { return fonts_of_page.get(); }

void fontstat_table_clear(FONTSTAT_TABLE& table) {
  table.classes.clear();
  table.fonts.clear();
}

void fontstat_table_take(FONTSTAT_TABLE& table, FONT_LIST fonts, const CLASSIND& classes) {
  fontstat_table_clear(table);
  classind_reserve(table.classes, classind_count(classes));
  // set_at keeps each class under its own number, where index_of would merge two classes with
  // equal codes. `classes` must not be the table's own index, which has just been emptied.
  for (i32 i = 0; i < classind_count(classes); ++i) classind_set_at(table.classes, i, *classes.entry(i));
  table.fonts = std::move(fonts);
  // The first font of the list thereby gets index 1.
  table.fonts.insert(table.fonts.begin(), nullptr);
}

i32 fontstat_table_append(FONTSTAT_TABLE& table, std::unique_ptr<FONTSTAT> font) {
  // Without the null font in place 0 the new font would take index 0, which means none. It is
  // destroyed instead of added.
  if (table.fonts.empty()) return 0;
  font->font_index = table.count();
  table.fonts.push_back(std::move(font));
  return table.count() - 1;
}

void fontstat_copy_scalars(FONTSTAT& target, const FONTSTAT& source) {
  static_cast<FONT_NUMBERS&>(target) = source;
  target.representative = nullptr;
  // With these arrays empty has_width is false for any character, so the target reports empty
  // widths until they are filled again.
  for (std::vector<FONT_MEASURE>* classes : {&target.class_width, &target.class_boldness, &target.class_drift})
    classes->clear();
  target.class_width_hists.clear();
}

const FONTSTAT* fontstat_get(const FONTSTAT_TABLE& table, i32 index) {
  return index >= 1 && index < table.count() ? table.fonts[index].get() : nullptr;
}

i32 fontstat_serif_vote(const FONTSTAT_TABLE& table, i32 index) {
  constexpr i32 UNCLEAR_VOTE = 8;
  const FONTSTAT* font = fontstat_get(table, index);
  // A vote of 8 counts as 0, one of -9 is returned as it is.
  return font && std::abs(font->serif_vote) > UNCLEAR_VOTE ? font->serif_vote : 0;
}

f32 fontstat_gap_estimate(const FONTSTAT_TABLE& table, i32 index) {
  return gap_estimate(table, index, &FONTSTAT::word_gap);
}

f32 fontstat_gap_estimate_b(const FONTSTAT_TABLE& table, i32 index) {
  return gap_estimate(table, index, &FONTSTAT::letter_gap);
}

bool fontstat_is_italic(const FONTSTAT_TABLE& table, i32 index) {
  const FONTSTAT* font = fontstat_get(table, index);
  return font && font->italic_vote > 0;
}

f32 fontstat_width_of(const FONTSTAT_TABLE& table, i32 index) {
  const FONTSTAT* font = fontstat_get(table, index);
  return font ? font->digit_pitch : 0;
}

I2COORD fontstat_slant_pair(const FONTSTAT* font) {
  // A mean of at least 1 keeps the second number from rounding to 0: 3.6 gives {1, -4}.
  const bool leans = font && font->italic_vote >= 1 && font->italic_slant.count != 0 && font->italic_slant.mean >= 1.0f;
  if (!leans) return {0, -1};
  return {1, static_cast<i16>(-static_cast<i32>(font->italic_slant.mean + 0.5f))};
}

i32 fontstat_nearest_height(const FONTSTAT_TABLE& table, const CLUMP& clump) {
  return nearest_height(table, clump, [](const FONTSTAT&) { return true; });
}

// The result is either `font` itself or a font of the table, so the reference must not outlive
// them.
const FONTSTAT& fontstat_nearest_with_samples(const FONTSTAT_TABLE& table, const FONTSTAT& font) {
  constexpr i32 ENOUGH_GAPS = 10;
  const FONTSTAT* best = nullptr;
  f32 best_distance = 0;
  for (const std::unique_ptr<FONTSTAT>& other : table.fonts) {
    if (!other || other->word_gap_count < ENOUGH_GAPS || other->letter_gap_count < ENOUGH_GAPS) continue;
    if ((other->mark_vote > 0) != (font.mark_vote > 0) || (other->italic_vote > 0) != (font.italic_vote > 0)) continue;
    const f32 distance = std::abs(other->x_height.mean - font.x_height.mean);
    // At equal distance the font with more word gaps wins.
    const bool nearer = !best || distance < best_distance ||
                        (distance == best_distance && other->word_gap_count > best->word_gap_count);
    if (nearer) best = other.get(), best_distance = distance;
  }
  return best ? *best : font;
}

FONT_MEASURE fontstat_class_width(const FONTSTAT_TABLE& table, i32 character, i32 index) {
  const FONTSTAT* font = fontstat_get(table, index);
  return font && has_width(*font, character) ? font->class_width[character] : FONT_MEASURE{};
}

FONT_MEASURE fontstat_class_width_nearest(const FONTSTAT_TABLE& table, i32 character, const WORD_ALT& word) {
  i32 font = word.font_index;
  const CLUMP* clump = first_clump(word);
  // The substitute is picked without regard to the character, so the measure can still be empty.
  // fontstat_class_width_any considers only fonts that have a width for it.
  if (font == 0 && clump) font = nearest_height(table, *clump, of_kind(*clump));
  return fontstat_class_width(table, character, font);
}

FONT_MEASURE fontstat_class_width_any(const FONTSTAT_TABLE& table, i32 character, const WORD_ALT& word) {
  const CLUMP* clump = first_clump(word);
  // A font that the word already has is used even when it lacks the character; no other is put in
  // its place.
  if (word.font_index != 0 || !clump) return fontstat_class_width(table, character, word.font_index);
  const i32 measured = nearest_height(table, *clump, [&, is_of_kind = of_kind(*clump)](const FONTSTAT& font) {
    return is_of_kind(font) && has_width(font, character);
  });
  return fontstat_class_width(table, character, measured);
}

}  // namespace zenk
