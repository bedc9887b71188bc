#include "Engine/classifiers/slot/candidate_rules.h"

#include <algorithm>
#include <cassert>
#include <string_view>

#include "Core/ocrclass/letters/clump_measures.h"
#include "Core/ocrclass/letters/letter_operations.h"
#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/engine_state.h"
#include "Core/ocrclass/records/letter.h"
#include "Engine/classifiers/slot/classifier_module.h"
#include "Engine/classifiers/slot/page_characters.h"
#include "host/text/characters.h"
#include "host/text/letter_shapes.h"

namespace zenk {

namespace {

constexpr i32 HOPELESS = 126;  // score

enum SIGN : u16 {
  INVERTED_EXCLAMATION = 0xA1,
  DEGREE = 0xB0,
  DOTTED_CAPITAL_I = 0x130,
  LEFT_QUOTES = 0x201C,
  RIGHT_QUOTES = 0x201D,
  LOW_QUOTES = 0x201E,
  BULLET = 0x2022,
};

// As internal codes have it; a space for none.
u8 accent_of(u16 code) {
  constexpr u16 NOT_LATIN = 0x80;
  const u16 internal = U2I(code);
  if (!(internal & NOT_LATIN)) return static_cast<u8>(internal >> 8);
  return is_one_of(code, u"ёЁїЇϊϋΪΫ") ? ':' : letter_shape(code) & MARK_ABOVE ? '\'' : ' ';
}

}  // namespace

CANDIDATE_RULES::CANDIDATE_RULES(const LETTER_TO_READ& letter, u32 source, const CHOICE_LIST& found)
    : letter_(letter),
      source_(source),
      box_(letter.letter.box),
      lines_(clump_reference_lines(*letter.letter.first_clump)),
      middle_((lines_.base + lines_.x) / 2) {
  assert(letter.letter.first_clump->baseline != NOT_SET);
  for (const CHOICE* choice : found) {
    if (choice->count != 1) continue;
    if (is_alike_in_both_cases(choice->codes[0]) && alike_count_ < alike_.size())
      alike_[alike_count_++] = letter_without_marks(choice->codes[0]);
  }
}

// Nothing but an accent stands above a Greek vowel, and in some faces it is as small as a dot.
void CANDIDATE_RULES::correct_greek_accent(CHOICE& choice) const {
  constexpr std::u16string_view PLAIN = u"αεηιουω", ACCENTED = u"άέήίόύώ";
  constexpr i32 LEAST = 5;  // its height, as a part of that of small letters
  if (choice.count != 1) return;
  const bool is_iota = choice.codes[0] == 'i' && language_group_mask() & LANG_GROUP_GREEK;
  const std::size_t at = PLAIN.find(is_iota ? u'ι' : choice.codes[0]);
  if (at == PLAIN.npos) return;
  const PARTS_ABOVE parts = letter_parts_above(letter_.letter, letter_.clumps);
  if (parts.count == 1 && LEAST * parts.first->box.height() >= lines_.base - lines_.x)
    choice_set_code(choice, ACCENTED[at]);
}

bool CANDIDATE_RULES::apply(CHOICE& choice) {
  correct_greek_accent(choice);
  const u16 code = correct_by_place(choice, choice.codes[0]);

  const bool is_round = code == 'O' || code == '0';
  if (is_round && round_) choice.score = round_->score = std::min(choice.score, round_->score);
  if (code == '0' && box_.y0 > lines_.x && letter_is_compact(letter_.letter, letter_.clumps))
    choice_set_code(choice, BULLET);
  correct_signs(choice, code);
  return is_round && !round_;
}

std::optional<int> CANDIDATE_RULES::body_top(u8 accent) const {
  const PARTS_ABOVE parts = letter_parts_above(letter_.letter, letter_.clumps);
  // Accents that the page's languages don't know are not read, but stand there all the same.
  if (accent == ' ') return parts.count > 0 && parts.body_top < box_.y1 ? parts.body_top : box_.y0;
  const bool has_two_parts = accent == ':' || accent == '"';
  if (parts.count == 0 || (parts.count == 1 && has_two_parts)) return std::nullopt;
  return parts.body_top;
}

// The code that the rules for signs go by: what was read, but for its case.
u16 CANDIDATE_RULES::correct_by_place(CHOICE& choice, u16 code) const {
  const auto& [cap, x, baseline, descender] = lines_;
  const u16 base = letter_without_marks(code);
  const u8 accent = accent_of(code);
  const int top = box_.y0, bottom = box_.y1;

  if (bottom < middle_ && top < x && is_one_of(code & 0xff, u"oO0")) {
    choice_set_code(choice, DEGREE);
  } else if (is_alike_in_both_cases(code)) {
    const std::optional<int> body = body_top(accent);
    if (!body) return code;
    // An accent on the line's only capital is taken for the cap line.
    const int half_rise = accent == ' ' ? (x - cap) / 2 : std::min((x - cap) / 2, (baseline - x) / 4);
    if (bottom < baseline) return set_case(choice, code, bottom - *body >= baseline - x + half_rise);
    const int least_top = accent == ' ' ? (cap + x) / 2 : std::max((cap + x) / 2, x - (baseline - x) / 4);
    if (std::count(alike_.begin(), alike_.end(), base) == 1) return set_case(choice, code, *body <= least_top);
  } else if (is_one_of(base, u"iIіІ") && code != base && code != DOTTED_CAPITAL_I) {
    // "ї" and "Ї": what stands below the marks.
    if (const std::optional<int> body = body_top(accent))
      return set_case(choice, code, *body <= std::max((cap + x) / 2, x - (baseline - x) / 4));
  } else if (letter_shape(code) & ALIKE_BELOW) {
    // What rises above the small letters against what hangs below the line. Worn print loses the tails of small ones.
    const int least_rise = (x - cap) / 4;
    if (const std::optional<int> body = body_top(accent))
      return set_case(choice, code, x - *body > std::max(bottom - baseline, least_rise));
  } else if (code == 'J' || code == 'j') {
    const PARTS_ABOVE parts = letter_parts_above(letter_.letter, letter_.clumps);
    if (parts.count == 1 && parts.first->box.width() < 2 * parts.first->box.height())
      choice_set_code(choice, 'j');
    else if (parts.count == 0 && bottom <= (descender + baseline) / 2)
      choice_set_code(choice, 'J');
  } else if (code == '-' || code == '_') {
    choice_set_code(choice, baseline - x <= 3 * (baseline - top) ? '-' : '_');
    if (2 * (bottom - top) > baseline - x)
      choice_set_code(choice, CODE_REJECT);
    else if (8 * (baseline - bottom) <= baseline - x && 3 * box_.width() <= 4 * (bottom - top))
      choice_set_code(choice, '.');  // as thick as long, and on the baseline: the large full stop of a typewriter
  } else if (code == ',') {
    if (bottom < middle_) choice_set_code(choice, '\'');
  } else if (code == '\'' || code == '`') {
    if (top > middle_) choice_set_code(choice, ',');
  } else if (code == '9' && top > (cap + baseline) / 2 && clump_hole_count(*letter_.letter.first_clump) == 0) {
    choice_set_code(choice, ',');
  }
  return code;
}

u16 CANDIDATE_RULES::set_case(CHOICE& choice, u16 code, bool upper) const {
  const u16 changed = upper ? ChrUConv2Upper(code) : ChrUConv2Lower(code);
  choice_set_code(choice, changed);
  return changed;
}

void CANDIDATE_RULES::correct_signs(CHOICE& choice, u16 code) const {
  const int top = box_.y0;
  const bool is_csel = source_ == CHOICE::CSEL;
  if (letter_.letter.clump_count >= 2) {
    if (is_one_of(code, u"'^`")) choice_set_code(choice, '"');
    const bool is_quote = code == ',' || code == '"' || code == LEFT_QUOTES || code == RIGHT_QUOTES;
    if (is_quote && top > middle_) choice_set_code(choice, LOW_QUOTES);
  }
  if (!is_csel) {
    if (is_one_of(code, u"1Il") && top > (lines_.cap + lines_.base) / 2) {
      choice_set_code(choice, CODE_REJECT);
      choice.score = HOPELESS;
    }
    return;
  }
  if (code == '"' && top < middle_ && middle_ < box_.y1) choice_set_code(choice, CODE_REJECT);
  if (code > 126 && !is_character_of_page(code)) {
    choice_set_code(choice, code == INVERTED_EXCLAMATION ? u16{'i'} : u16{CODE_REJECT});
    choice.score = HOPELESS;
  }
}

}  // namespace zenk
