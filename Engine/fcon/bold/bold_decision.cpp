/*
 * Decides which letters of a galley are bold and marks them. Evidence is gathered from letters
 * first, by strokes if a threshold allows it and by density, then words are built and judged by
 * rules for words, zones and lines, and bold_write_back brings the words' verdict back to the
 * letters. The stages share one FCON_BOLD_CTX, whose counts the later ones can read, so their
 * order is part of the method. The same run also evens out what was read of serifs and notes a
 * style for lines that nearly agree on one.
 */
#include "Engine/fcon/bold/bold_decision.h"

#include <algorithm>

#include "Engine/fcon/bold/bold_views.h"
#include "Engine/fcon/bold/density_stage.h"
#include "Engine/fcon/bold/letter_weight_tests.h"
#include "Engine/fcon/bold/line_bold_rules.h"
#include "Engine/fcon/bold/stroke_split.h"
#include "Engine/fcon/bold/upright_test.h"
#include "Engine/fcon/bold/word_bold_rules.h"
#include "host/page/letters.h"
#include "thresholds/recognition_thresholds.h"

namespace zenk {
namespace {

constexpr u16 STYLES = LETTER_SERIF | LETTER_SANS_SERIF;

// What was read of each letter's serifs gives way to what most letters of its font say.
void font_style_vote(GALLEY& galley, const FCON_PAGE_CTX& page) {
  struct VOTES {
    i32 serif = 0, sans = 0;
  };
  std::vector<VOTES> votes(page.fonts.size());
  for (const GALLEY_LETTER& letter : galley.letters) {
    votes[letter.font].serif += letter.recognised & LETTER_SERIF ? 1 : 0;
    votes[letter.font].sans += letter.recognised & LETTER_SANS_SERIF ? 1 : 0;
  }
  for (GALLEY_LETTER& letter : galley.letters) {
    const auto [serif, sans] = votes[letter.font];
    // One side needs more than twice the votes of the other: 9 to 4 makes the font serif, 8 to 4
    // leaves its letters with neither bit.
    const i32 style = serif > 2 * sans ? LETTER_SERIF : sans > 2 * serif ? LETTER_SANS_SERIF : 0;
    letter.recognised = static_cast<u16>((letter.recognised & ~STYLES) | style);
  }
}

// Words that are bold up to a hyphen, as "Bold-" at the head of an entry.
bool is_bold_before_hyphen(const GALLEY_WORD& word, std::span<const GALLEY_LETTER> letters) {
  const i32 before = word.bold_prefix, behind = word.length - before;
  constexpr i32 SHORTEST = 6, LONG = 8;
  // At least three letters from the hyphen on also keep the subspan below within the word.
  if (before < SHORTEST || behind < 3 || word.has(GALLEY_WORD::ENDS_LINE)) return false;
  const auto bold = [](std::span<const GALLEY_LETTER> some) {
    return static_cast<i32>(std::ranges::count_if(some, [](const auto& l) { return l.has(GALLEY_LETTER::BOLD); }));
  };
  const i32 bold_before = bold(letters.first(before));
  // The letter at `before` is the hyphen and is not asked. With a prefix of 8 in a word of 12,
  // seven bold letters are enough and letters 9 to 11 must have none; a prefix of 7 must be bold
  // throughout.
  return (bold_before == before || (bold_before == before - 1 && before >= LONG)) &&
         bold(letters.subspan(before + 1)) == 0;
}

// A line in which nearly all words share a style is all in that style.
void set_line_style(GALLEY& galley, const FCON_PAGE_CTX& page, std::span<const GALLEY_WORD> line) {
  const i32 count = static_cast<i32>(line.size());
  i32 italic = 0, serif = 0, sans = 0;
  for (const GALLEY_WORD& word : line) {
    const FCON_FONT& font = page.font(word.font_group);
    italic += font.is_italic();
    serif += font.style == FCON_FONT::SERIF, sans += font.style == FCON_FONT::SANS;
  }
  // Of 10 words exactly 9 will do: 8 are too few, and with 10 there is no odd word to bring into
  // line. Below 6 words no number satisfies both conditions.
  const auto nearly_all = [&](i32 words) { return words < count && words > 4 * count / 5; };
  const i32 style = (nearly_all(italic) ? LETTER_ITALIC : 0) | (nearly_all(sans)    ? LETTER_SANS_SERIF
                                                                : nearly_all(serif) ? LETTER_SERIF
                                                                                    : 0);
  if (!style) return;
  for (const GALLEY_WORD& word : line)
    for (GALLEY_LETTER& letter : galley.of(word)) letter.line_style = static_cast<u16>(style);
}

void bold_write_back(GALLEY& galley, const FCON_PAGE_CTX& page) {
  std::size_t line = 0;
  for (std::size_t i = 0; i < galley.words.size(); ++i) {
    const GALLEY_WORD& word = galley.words[i];
    const std::span<GALLEY_LETTER> letters = galley.of(word);
    const bool splits = is_bold_before_hyphen(word, letters);
    for (i32 k = 0; k < word.length; ++k)
      letters[k].set(GALLEY_LETTER::BOLD, splits ? k < word.bold_prefix : word.has(GALLEY_WORD::BOLD));
    // The start is remembered until the word that ends the line, when the words between them are
    // judged together.
    if (word.has(GALLEY_WORD::STARTS_LINE)) line = i;
    if (word.has(GALLEY_WORD::ENDS_LINE))
      set_line_style(galley, page, std::span(galley.words).subspan(line, i + 1 - line));
  }
}

// Answers whether the page has one font, in which nothing is surely regular.
bool test_letters(FCON_BOLD_CTX& context, i32 page_density) {
  constexpr i32 USUAL_DENSITY = 45;
  // A page darker or lighter than usual shifts the tests by at most 20: a density of 70 is 25
  // above and counts as 20.
  const i32 adjustment = std::clamp(page_density - USUAL_DENSITY, -20, 20);
  for (GALLEY_LETTER& letter : context.galley.letters)
    letter.set(GALLEY_LETTER::BOLD_EVIDENCE | GALLEY_LETTER::REGULAR_EVIDENCE, false);
  // Must run before the next line, which asks whether a regular letter was found.
  letter_regular_test(context, adjustment);
  // Entry 0 of the fonts stands for no font, so two entries mean one real font.
  const bool is_single_font = context.page.fonts.size() == 2 && context.regular_marks == 0;
  letter_bold_test(context, is_single_font ? 0 : adjustment);
  return is_single_font;
}

}  // namespace

void fcon_bold_decide(GALLEY& galley, FCON_PAGE_CTX& page, const CPage& page_handle) {
  constexpr i32 LOWEST = 200, HIGHEST = 599, FINE = 300;  // dpi
  // Outside 200 to 599 dpi the galley is left untouched, its serif bits included.
  if (galley.resolution < LOWEST || galley.resolution > HIGHEST) return;
  FCON_BOLD_CTX context(galley, page);
  font_style_vote(galley, page);
  const i32 page_density = page_mean_density(galley);
  constexpr i32 IN_CLEAN_PRINT = 2;  // strokes of worn letters are as wide as those of bold ones
  // 0 turns the stroke tests off, 2 makes them depend on the galley's is_clean, and other values
  // turn them on.
  const bool by_strokes = fcon_bold_new == IN_CLEAN_PRINT ? galley.is_clean : fcon_bold_new != 0;
  const bool is_single_font = by_strokes && test_letters(context, page_density);
  if (by_strokes) show_bold_marks(galley);
  letter_density_bold(context);
  if (galley.resolution < FINE) font_float_split_bold(context);
  galley_words_build(galley);
  font_stroke_bold(context);
  // Built anew, so that the rules below work on words made after font_stroke_bold has run.
  galley_words_build(galley);
  if (zconv_debug_italic) {
    letter_upright_test(context);
    for (GALLEY_WORD& word : galley.words) word_upright_vote(word, galley);
    show_upright_marks(galley);
  }
  word_bold_dump(galley, "w1.dat");
  word_bold_rules(context, page_handle);
  word_bold_dump(galley, "w2.dat");
  if (by_strokes) {
    constexpr f32 DARKER = 1.15f;
    // With a single font there is no regular one to compare with, so the letters' own evidence is
    // brought in before zones are balanced.
    if (is_single_font) zone_bold_by_letters(context);
    zone_bold_balance(context, page_density);
    zone_italic_rule(context);
    line_bold_contrast(context, DARKER);
  }
  word_bold_dump(galley, "w3.dat");
  // Has to be last: until here the rules' verdict stands in the words, and this overwrites the
  // letters' BOLD flags with it.
  bold_write_back(galley, page);
}

}  // namespace zenk
