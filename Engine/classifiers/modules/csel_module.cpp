/*
 * Connects csel to the classifier slot. The entries share one CSEL_MODULE; control has to run
 * before any letter is read, because it makes the engine, and shutdown drops that engine again. To
 * classify, a letter's image becomes bits and then a glyph, csel answers in class codes, and the
 * answers are corrected, widened by look-alikes and added to the list as choices. Forced scoring
 * takes the same path up to the glyph, but measures one given candidate.
 */
#include <algorithm>
#include <array>
#include <memory>
#include <span>

#include "Core/ocrclass/characters/character_classes.h"
#include "Core/ocrclass/characters/character_codes.h"
#include "Core/ocrclass/letters/glyph_bits.h"
#include "Core/ocrclass/letters/letter_operations.h"
#include "Core/ocrclass/letters/vertical_position.h"
#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/engine_state.h"
#include "Core/ocrclass/records/letter.h"
#include "Engine/classifiers/csel/csel_engine.h"
#include "Engine/classifiers/csel/csel_files.h"
#include "Engine/classifiers/modules/modules.h"
#include "host/base/settings.h"
#include "host/text/characters.h"
#include "host/text/languages.h"
#include "thresholds/recognition_thresholds.h"

namespace zenk {

namespace {

// Lower is better. An answer above 63 is still handed on, but with 126.
constexpr i32 LAST_ANSWER = 63, NO_ANSWER = 126;  // scores

struct CSEL_MODULE {
  std::unique_ptr<CSEL_ENGINE> engine;  // null until it starts
  i32 language = 0;                     // a script group
  i32 resolution = 300;                 // dots per inch
};

// --- Starting ---

// Languages whose letters csel tells best go first.
int priority(u32 language) { return language_row(static_cast<i32>(language)).has(LANGUAGE::CLEAR_TO_CSEL); }

i32 language_for(std::span<const u32> languages, i32 current) {
  // This setting, unless negative, decides alone; without it, an empty list keeps the current
  // group.
  const i32 spelling = sts_SpellLang;
  if (spelling >= 0) return language_script_group(static_cast<u32>(spelling));
  if (languages.empty()) return current;
  u32 best = languages.front();
  for (const u32 language : languages.subspan(1)) {
    const int more = priority(language) - priority(best);
    // English goes with any other language: their letters include its own.
    if (best == LANG_ENGLISH || more > 0 || (more == 0 && language < best)) best = language;
  }
  return language_script_group(best);
}

u32 control(CSEL_MODULE& module, const CLASSIFIER_SETTINGS& settings) {
  module.language = language_for(settings.languages, module.language);
  // The engine outlives repeated calls; only the page is set up anew, with the language and
  // resolution stored by then.
  if (!module.engine) module.engine = std::make_unique<CSEL_ENGINE>();
  // 0 means not given and keeps the former value, at first 300.
  if (settings.resolution) module.resolution = static_cast<i32>(settings.resolution);
  csel_page_init(*module.engine, module.language, module.resolution);
  return CHOICE::CSEL;
}

// --- Answers ---

struct PAIR_OF_LOOK_ALIKES {
  u16 code;  // class codes
  std::array<u16, 2> others;
};
// Rows work one way: 'o' brings in 'O' and '0', while '0' brings in only 'O'. An unused second
// place is 0, which add_look_alikes skips.
constexpr PAIR_OF_LOOK_ALIKES LOOK_ALIKES_TABLE[] = {
    {'-', {'_'}},      {'0', {'O'}}, {'O', {'0'}}, {'o', {'O', '0'}}, {'1', {'I', 'l'}}, {'I', {'1', 'l'}},
    {'l', {'1', 'I'}}, {'<', {244}}, {'>', {245}}, {'c', {'C'}},      {'i', {160}},      {'j', {'J'}},
    {'m', {'M'}},      {'p', {'P'}}, {'s', {'S'}}, {'u', {'U'}},      {'v', {'V'}},      {'w', {'W'}},
    {'x', {'X'}},      {'y', {'Y'}}, {'z', {'Z'}}, {132, {133}},      {251, {386}},      {291, {292}},
    {337, {338}},      {345, {346}}, {378, {379}}, {413, {414}},      {417, {418}},      {427, {428}}};

// Adds what csel does not tell from its answers, each as sure as the answer that it looks like.
void add_look_alikes(CSEL_RESULT& result) {
  constexpr int MOST_ANSWERS = 9;
  // Counted before anything is added, so that look-alikes do not bring in their own.
  const int own = result.size();
  for (int i = 0; i < own; ++i) {
    const CSEL_CANDIDATE answer = result[i];
    const auto* row = std::ranges::find(LOOK_ALIKES_TABLE, answer.code, &PAIR_OF_LOOK_ALIKES::code);
    if (row == std::end(LOOK_ALIKES_TABLE)) continue;
    for (const u16 other : row->others) {
      // A code already in the list keeps its place and score: with 'O' and '0' both answered,
      // neither is added again.
      const bool is_new = other != 0 && std::ranges::find(result, other, &CSEL_CANDIDATE::code) == result.end();
      if (is_new && result.size() < MOST_ANSWERS) result.push_back({other, answer.score});
    }
  }
}

// csel has one shape for 'o', 'O' and '0'. A zero is the narrowest of them, so it goes first where the letter is
// narrow; one that is too small for its line goes last all the same.
void sort_round_letters(CSEL_RESULT& result, const I2BOX& box) {
  const auto letter = std::ranges::find_if(result, [](CSEL_CANDIDATE c) { return c.code == 'o' || c.code == 'O'; });
  const auto zero = std::ranges::find(result, '0', &CSEL_CANDIDATE::code);
  // Narrow is less than three quarters of the height: 20 by 30 is, as 80 < 90.
  const bool is_narrow = 4 * box.width() < 3 * box.height();
  // Only an equal score lets the zero pass. It moves to the first round letter's place and those
  // between shift back by one: o, O, 0 becomes 0, o, O.
  if (is_narrow && letter < zero && zero != result.end() && letter->score == zero->score)
    std::rotate(letter, zero, zero + 1);
}

// An 'l' with a small part amid its right half is none: a letter grew together with its neighbour.
bool is_l_with_a_part_beside(const LETTER_TO_READ& letter) {
  const LETTER_REC& record = letter.letter;
  const auto [left, top, right, bottom] = record.box;
  int beside = 0, strokes = 0;
  const auto count = [&](const I2BOX& part) {
    // The part must lie within the middle half of the height: in a letter from row 0 to 40,
    // strictly between rows 10 and 30.
    const bool is_small = part.y0 > (3 * top + bottom) / 4 && part.y1 < (top + 3 * bottom) / 4;
    beside += part.x0 > (left + right) / 2 && is_small && (part.width() > 2 || part.height() >= 3);
    // The 'l' itself: it ends within the left three quarters and is taller than 80 percent of the
    // letter.
    strokes += part.x1 < (left + 3 * right) / 4 && 10 * part.height() > 8 * (bottom - top);
  };
  // Parts are the clumps if there are several, otherwise the outlines of the only one.
  if (record.clump_count > 1)
    for (const CLUMP* clump : LETTER_CLUMPS(record, letter.clumps)) count(clump->box);
  else
    for (const POLY_STEP* outline : record.first_clump->outlines) count(outline->box);
  return beside == 1 && strokes == 1;
}

GLYPH_BITS bits_of(const LETTER_REC& letter, const PIXELS& image) {
  const CLUMP& clump = *letter.first_clump;
  const i32 top = letter.box.y0;
  // The image starts at the top of the letter's box, so the page's line positions are made
  // relative to that row.
  return glyph_bitmap_from_pixels(image, clump.baseline - top, clump.x_line - top, clump.cap_line - top,
                                  clump.descender_line - top);
}

void keep_style(LETTER_REC& letter, const CSEL_GLYPH& glyph, const CSEL_RESULT& result) {
  // No answer gives 0, which clears both flags. So this runs before classify returns on an empty
  // result, lest flags of an earlier reading stay.
  const i32 style = result.empty() ? 0 : csel_style_test(glyph, result[0].code);
  letter_set_flags(letter, LETTER_REC::ALT_ABOVE, style > 0);
  letter_set_flags(letter, LETTER_REC::ALT_BELOW, style < 0);
}

i32 classify(CSEL_ENGINE& engine, const LETTER_TO_READ& letter, const PIXELS& image, CHOICE_LIST& found) {
  LETTER_REC& record = letter.letter;
  if (!record.first_clump || image.empty()) return 0;
  const GLYPH_BITS bits = bits_of(record, image);
  const CSEL_GLYPH glyph = csel_fill_result(bits);
  CSEL_RESULT result = csel_classify_message(engine, glyph);
  if (csel_letterl_fix && !result.empty() && result[0].code == 'l' && is_l_with_a_part_beside(letter)) {
    // The rejection replaces all answers; its 255 becomes 126 below.
    result.clear();
    result.push_back({CODE_REJECT, 255});
  }
  csel_context_check(engine, glyph, result);
  keep_style(record, glyph, result);
  if (result.empty()) return 0;

  // Judged by csel's own first answer, before look-alikes and the zero rule can change the order.
  letter_set_flags(record, LETTER_REC::MISPLACED, choice_code_misplaced(result[0].code, record));
  add_look_alikes(result);
  sort_round_letters(result, record.box);
  const bool is_dot_matrix = clump_test_flags(*record.first_clump, CLUMP::DOT_MATRIX);
  // A copy, so turning a code into '#' changes the choice but not `result`.
  for (auto [code, score] : result) {
    if (code == '1' && csel_num1_fix && glyph_touches_sides(bits)) continue;
    if (is_dot_matrix && (code == '*' || code == '4')) code = '#';
    choice_for_code(found, code, score <= LAST_ANSWER ? score : NO_ANSWER, CHOICE::CSEL);
  }
  // Reached with an empty list when, for example, the only answer was a '1' that touches the
  // sides.
  if (found.empty()) choice_list_add(found, choice_init(CHOICE::CSEL, NO_ANSWER, CODE_REJECT));
  // Counts the answers with their look-alikes, including any '1' skipped above.
  return result.size();
}

// Leaves its score in the candidate.
i32 score_pairs(CSEL_ENGINE& engine, const LETTER_TO_READ& letter, const PIXELS& image, CHOICE& scored) {
  constexpr i32 CANNOT_SCORE = 124;
  // Set first, so that each way out below leaves a valid score.
  scored.csel_score = CANNOT_SCORE;
  const auto [code, left] = choice_text_in_codepage(scored, 0, true);
  if (!letter.letter.first_clump || image.empty() || left != 0 || code == CODE_REJECT || code >= CLASS_CODES) return 1;
  const GLYPH_BITS bits = bits_of(letter.letter, image);
  const i32 raw = csel_classify_as_code(engine, code, csel_fill_result(bits));
  // Maps raw -2800 and below to 0, and 1000 to 38. From 9700 on the result exceeds 124 and the
  // preset stays, which also keeps the value within an i8.
  const i32 score = std::max(0, (raw + 2800) / 100);
  if (score <= CANNOT_SCORE) scored.csel_score = static_cast<i8>(score);
  return 1;
}

}  // namespace

CLASSIFIER_ENTRIES csel_module() {
  // Each entry holds a share of the module, so it lives as long as the last of them. The language
  // is read at the call, so trained_file follows the latest control.
  const auto module = std::make_shared<CSEL_MODULE>();
  return {
      .control = [module](const CLASSIFIER_SETTINGS& settings) { return control(*module, settings); },
      .trained_file = [module] { return csel_file_path(module->language); },
      .classify_image = [module](const LETTER_TO_READ& letter, const PIXELS& image,
                                 CHOICE_LIST& found) { return classify(*module->engine, letter, image, found); },
      .classify_image_forced = [module](const LETTER_TO_READ& letter, const PIXELS& image, CHOICE& scored,
                                        CHOICE_LIST&) { return score_pairs(*module->engine, letter, image, scored); },
      .shutdown = [module] { module->engine.reset(); }};
}

}  // namespace zenk
