#include "Engine/words/repair/gap_judge.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <string_view>

#include "Core/ocrclass/characters/font_statistics.h"
#include "Core/ocrclass/letters/clump_measures.h"
#include "Core/ocrclass/letters/letter_operations.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/engine_state.h"
#include "Core/ocrclass/records/text_line.h"
#include "Engine/classifiers/pack/language_pack.h"
#include "host/text/characters.h"
#include "host/text/languages.h"
#include "host/text/letter_shapes.h"
#include "thresholds/recognition_thresholds.h"

namespace zenk {

namespace {

constexpr f64 DECIDES = 1.45;    // difference of two z scores
constexpr f64 FAR_OUT = 2.5;     // z score of a gap that is no letter gap
constexpr f64 THIN_SPACE = 0.9;  // of a word gap, before marks and inside quotes
constexpr f64 BOUND_MARK = 1.3;  // the same before marks that always belong to the word before them
constexpr f64 MORE_THAN_PITCH = 1.25, LEAST_MORE_THAN_PITCH = 1.125;

bool is_separator(u16 code) { return code == ',' || code == '-' || code == '.'; }
int grade(const TEXT_LETTER& one) { return one.space ? clump_space_kind(*one.space) : 0; }

// What to do where a word ends, and where it goes on.
CHANGE part(const TEXT_LETTER& right) { return grade(right) == 3 ? CHANGE::NONE : CHANGE::SPLIT; }
CHANGE keep_whole(const TEXT_LETTER& right) { return right.space ? CHANGE::JOIN : CHANGE::NONE; }

i32 word_length(const TEXT_LETTER& one) {
  const WORD_CHOICE* reading = one.word->readings.front();
  return reading ? word_choice_text_length(*reading) : 0;
}

// By how much this line is set wider than its font.
f64 line_excess(const TEXT_LETTER& one, const FONTSTAT& font) {
  for (const FONT_SAMPLE& sample : one.line()->stat_entries)
    if (sample.font == static_cast<u32>(one.font())) return std::max(sample.mean - font.letter_gap, 0.0f);
  return 0;
}

// How far a gap lies from the two kinds of gaps, in their spreads.
struct Z_SCORES {
  f64 above_letters, below_words;
  f64 evidence() const { return above_letters - below_words; }  // for a word gap; below 0: against
  bool is_word_gap(f64 by = DECIDES) const { return evidence() >= by; }
  bool is_letter_gap() const { return -evidence() >= DECIDES; }
};

}  // namespace

std::vector<TEXT_LETTER> letters_of_text(const POLY_REGN& region) {
  std::vector<TEXT_LETTER> text;
  CLUMP* space = nullptr;
  bool starts_line = true;
  int word_index = -1;
  for (const REGION_WORD& chosen : region.chosen_words) {
    ++word_index;
    const std::u16string& display = word_choice_display_text(*chosen.reading);
    std::size_t place = 0;  // in the display text, which has the joints
    int letter_index = -1;
    for (const WORD_ENTRY& entry : chosen.reading->entries) {
      ++letter_index;
      if (!entry.letter || !entry.choice || !entry.letter->first_clump) continue;
      CLUMP& first = *entry.letter->first_clump;
      if (clump_space_kind(first)) {
        space = &first;
        starts_line |= clump_test_flags(first, CLUMP::LINE_END | CLUMP::TAB);
        ++place;
        continue;
      }
      const bool joint = place < display.size() && display[place] == '|' && choice_code(*entry.choice, 0) != '|';
      if (joint) ++place;
      place += entry.choice->count;
      text.push_back(
          {entry.letter, entry.choice, chosen.alternative, word_index, letter_index, space, joint, starts_line});
      space = nullptr;
      starts_line = false;
    }
    if (CLUMP* end = chosen.alternative->last_word->end_clump; end && clump_space_kind(*end)) {
      space = end;
      starts_line |= clump_test_flags(*end, CLUMP::LINE_END | CLUMP::TAB);
    }
  }
  return text;
}

bool GAP_JUDGE::may_change(std::size_t i) const {
  const TEXT_LETTER &left = text_[i - 1], &right = text_[i];
  const auto is_left_alone = [](const TEXT_LETTER& one) {
    return word_alt_test_flag(*one.word, WORD_ALT::EXCLUDED) || !one.line() ||
           line_test_flags(*one.line(), LINE_REC::FIXED_PITCH);
  };
  if (right.starts_line || is_left_alone(left) || is_left_alone(right)) return false;
  const auto is_in_cell = [](const TEXT_LETTER& one) {
    return clump_test_flags(*one.letter->first_clump, CLUMP::IN_CELL);
  };
  if (!right.space && is_in_cell(left) && is_in_cell(right)) return false;
  // A space that some rule has settled, as the joint of a compound, stays.
  const LETTER_REC* space = right.space ? right.space->letters.front() : nullptr;
  return !(space && letter_test_flags(*space, LETTER_REC::FORCED)) && right.letter->box.x1 > left.letter->box.x0;
}

CHANGE GAP_JUDGE::by_font(std::size_t i) const {
  const TEXT_LETTER &left = text_[i - 1], &right = text_[i];
  if (right.after_joint && spacing_compound_fix) return compound_test(i);
  if (is_behind_note_number(i)) return part(right);
  if (is_too_narrow(i)) return CHANGE::JOIN;
  const f64 pitch = digit_pitch(left);
  if (spacing_punc_fix && pitch > 0) {
    // A mark between two figures: both its sides are one question.
    if (is_separator(left.code()) && i >= 2 && may_change(i - 1) && ChrUIsDigit(text_[i - 2].code()) &&
        ChrUIsDigit(right.code()))
      return punct_digit_test(i - 2, i, pitch);
    if (is_separator(right.code()) && i + 1 < text_.size() && may_change(i + 1) && ChrUIsDigit(left.code()) &&
        ChrUIsDigit(text_[i + 1].code()))
      return punct_digit_test(i - 1, i, pitch);
  }
  if (const std::size_t mark = mark_beside(i); mark && text_[mark].code() == '-') return by_mark(mark, i);
  // Where a font's figures are not all of one width, these may be.
  const f64 own = pitch > 0 ? pitch : lp_digit_pitch(region_, left.word_index, left.letter_index, left.font());
  return are_digits(left, right, own) ? digit_pitch_test(i, own) : gap_test(i);
}

CHANGE GAP_JUDGE::by_gap(std::size_t i) const {
  const TEXT_LETTER &left = text_[i - 1], &right = text_[i];
  if (right.after_joint && spacing_compound_fix) return compound_test(i);
  if (is_too_narrow(i)) return CHANGE::JOIN;
  if (const std::size_t mark = mark_beside(i)) return by_mark(mark, i);
  const f64 pitch = lp_digit_pitch(region_, left.word_index, left.letter_index, left.font());
  return are_digits(left, right, pitch) ? digit_pitch_test(i, pitch) : gap_test(i);
}

// --- Letters ---

struct GAP_JUDGE::GAP {
  f64 width = 0, expected = 0;  // expected: with the usual widths of letters that leave room beside them
  GAP_SCORE score;
  Z_SCORES a{}, b{};  // of these two

  bool is_wide() const { return width > score.threshold && expected > score.threshold; }
  bool parts_letters() const { return a.above_letters > FAR_OUT && b.above_letters > FAR_OUT; }
  bool is_far() const { return parts_letters() && is_wide(); }
  // The weaker of two that agree.
  f64 evidence() const {
    const f64 x = a.evidence(), y = b.evidence();
    return x > 0 && y > 0 ? std::min(x, y) : x < 0 && y < 0 ? std::max(x, y) : 0;
  }
};

std::optional<GAP_JUDGE::GAP> GAP_JUDGE::measure(std::size_t i, f32 letter_gap) const {
  const TEXT_LETTER &left = text_[i - 1], &right = text_[i];
  const std::optional<GAP_SCORE> score = gap_score(pack_, {*left.choice, *left.letter, *left.word},
                                                   {*right.choice, *right.letter, *right.word}, region_, 0, letter_gap);
  if (!score) return std::nullopt;
  GAP gap{.score = *score};
  gap.width = gap_between(left, right) + (language_group_mask() & LANG_GROUP_CYRILLIC ? 0 : score->pair_gap) -
              room_beside_one(i - 1, true) - room_beside_one(i, false);
  gap.expected = gap_expected(left, right, gap.width);
  const auto z = [&](f64 width) {
    return Z_SCORES{(width - score->letter_mean) / std::max(score->letter_spread, 0.1f),
                    (score->space_mean - width) / std::max(score->space_spread, 0.1f)};
  };
  gap.a = z(gap.width), gap.b = z(gap.expected);
  return gap;
}

// In pixels. The arm of an "f" hangs over the space behind it.
i32 GAP_JUDGE::gap_between(const TEXT_LETTER& left, const TEXT_LETTER& right) const {
  const i32 gap = gap_with_slant(*left.letter, left.font(), *right.letter, right.font(), region_.clumps);
  if (left.code() != 'f') return gap;
  const CLUMP& clump = *left.letter->first_clump;
  I2BOX body;
  letter_box_in_yrange(*left.letter, clump.x_line, clump.baseline, region_.clumps, body);
  return body.x0 < body.x1 ? std::max(gap, right.letter->box.x0 - body.x1) : gap;
}

// Whether a space is narrower than any that parts words, however few letters the font has shown. French sets its marks
// off by such ones. Lines set tight have narrower ones, which are still wider than any gap between letters.
bool GAP_JUDGE::is_too_narrow(std::size_t i, bool may_be_tight) const {
  constexpr f64 NARROWEST = 0.3, NARROWEST_OF_TIGHT_LINES = 0.2;  // x-heights
  const TEXT_LETTER &left = text_[i - 1], &right = text_[i];
  const bool is_set_off = language_row(pack_.current_language).has(LANGUAGE::SPACED_MARKS) &&
                          (ChrUIsPunct(left.code()) || ChrUIsPunct(right.code()));
  if (!right.space || is_set_off) return false;
  const CLUMP& clump = *left.letter->first_clump;
  const std::optional<GAP> gap = measure(i);
  if (!gap) return false;
  // Figures stand in wide cells, also behind the capitals of a code: "B17".
  const bool may_be_word = ChrUIsDigit(right.code()) ? ChrUIsLower(left.code()) : ChrUIsAlpha(right.code());
  const bool is_tight = may_be_tight && gap->parts_letters() && may_be_word;
  return std::max(gap->width, gap->expected) <
         (is_tight ? NARROWEST_OF_TIGHT_LINES : NARROWEST) * (clump.baseline - clump.x_line);
}

CHANGE GAP_JUDGE::gap_test(std::size_t i, f32 letter_gap) const {
  const TEXT_LETTER &left = text_[i - 1], &right = text_[i];
  const std::optional<GAP> gap = measure(i, letter_gap);
  if (!gap) return CHANGE::NONE;
  if (gap->width < THIN_SPACE * gap->score.space_mean && is_set_off(i)) return keep_whole(right);
  if (gap->width < BOUND_MARK * gap->score.space_mean && (is_bound(i) || is_in_time(i) || is_in_cells(i)))
    return keep_whole(right);
  if (right.space) {
    if (gap->a.is_word_gap() || gap->b.is_word_gap()) return part(right);
    // In lines set tight, words stand closer than elsewhere on the page, but still apart.
    if (gap->a.is_letter_gap() && gap->b.is_letter_gap() && !gap->parts_letters()) return CHANGE::JOIN;
    if (gap->is_far()) return grade(right) == 2 ? CHANGE::NONE : CHANGE::GRADE_PROBABLE;
    return grade(right) == 1 ? CHANGE::NONE : CHANGE::GRADE_WEAK;
  }
  if (gap->a.is_letter_gap() || gap->b.is_letter_gap()) return CHANGE::NONE;
  const u16 l = left.code(), r = right.code();
  if (gap->is_far() && l != '-' && r != '-' && l != ',' && l != '$' && r != '$') {
    const bool is_sure = gap->a.is_word_gap(3 * DECIDES) && gap->b.is_word_gap(3 * DECIDES) && l != '(' && r != ')' &&
                         (ChrUIsDigit(l) || ChrUIsDigit(r)) && word_length(left) > 2;
    return is_sure ? CHANGE::SPLIT : CHANGE::INSERT_PROBABLE;
  }
  if (gap->a.is_word_gap() && gap->b.is_word_gap()) return CHANGE::SPLIT;
  return gap->is_wide() ? CHANGE::INSERT_WEAK : CHANGE::NONE;
}

// Whether a mark stands there behind a word, or one before it. Old print and fixed pitch leave thin spaces, which are
// no word gaps in any language but French.
bool GAP_JUDGE::is_set_off(std::size_t i) const {
  constexpr std::u16string_view OPENING = u"([“„‘‚«", CLOSING = u".,;:!?)]”»", STOPS = u".,;:!?", QUOTES = u"\"'’”";
  if (language_row(pack_.current_language).has(LANGUAGE::SPACED_MARKS)) return false;
  const u16 l = text_[i - 1].code(), r = text_[i].code();
  const bool ends_word = i + 1 == text_.size() || text_[i + 1].space || text_[i + 1].starts_line;
  return (is_one_of(l, OPENING) && ChrUIsAlNum(r)) || (is_one_of(r, CLOSING) && ChrUIsAlNum(l)) ||
         (is_one_of(l, STOPS) && is_one_of(r, QUOTES) && ends_word) || is_at_quote(i);
}

// Whether a colon stands there in the middle between two figures: in typewriter faces it has as much room on both sides
// as a space takes elsewhere.
bool GAP_JUDGE::is_in_time(std::size_t i) const {
  constexpr f64 PART = 0.15;  // of the distance between the figures
  const std::size_t colon = text_[i].code() == ':' ? i : i - 1;
  if (text_[colon].code() != ':' || colon == 0 || colon + 1 >= text_.size() || text_[colon].starts_line ||
      text_[colon + 1].starts_line || !ChrUIsDigit(text_[colon - 1].code()) || !ChrUIsDigit(text_[colon + 1].code()))
    return false;
  const auto middle = [this](std::size_t k) { return letter_centre_x(*text_[k].letter, region_.clumps); };
  const f64 before = middle(colon) - middle(colon - 1), behind = middle(colon + 1) - middle(colon);
  return std::abs(before - behind) <= PART * (before + behind);
}

// Whether the gap lies beside a mark of a file name or an address in a typewriter face: the letters around it stand a
// cell apart, and so does the mark. Behind one that ends a word there is more room than before it. Initials and their
// stops may stand as evenly, but have capitals and no other letters between.
bool GAP_JUDGE::is_in_cells(std::size_t i) const {
  constexpr f64 PART = 0.12;  // of a cell
  constexpr std::size_t BEFORE = 3, BEHIND = 2;
  const auto is_mark = [&](std::size_t k) { return is_one_of(text_[k].code(), u".:/"); };
  if (!(is_mark(i - 1) || is_mark(i)) || i < BEFORE || i + BEHIND > text_.size()) return false;
  const auto middle = [this](std::size_t k) { return letter_centre_x(*text_[k].letter, region_.clumps); };
  const std::size_t first = i - BEFORE, last = i + BEHIND - 1;
  const f64 cell = (middle(last) - middle(first)) / static_cast<f64>(last - first);
  int stops = text_[first].code() == '.';
  for (std::size_t k = first + 1; k <= last; ++k) {
    stops += text_[k].code() == '.';
    const bool is_other = !is_mark(k) && !ChrUIsLower(text_[k].code());
    if (text_[k].starts_line || is_other || std::abs(middle(k) - middle(k - 1) - cell) > PART * cell) return false;
  }
  return stops < 2;
}

// Whether a comma or a full stop stands there, which no language parts from its word or number. A row of them is a
// leader.
bool GAP_JUDGE::is_bound(std::size_t i) const {
  const u16 l = text_[i - 1].code(), r = text_[i].code();
  if ((r != ',' && r != '.') || !ChrUIsAlNum(l)) return false;
  if (i + 1 == text_.size()) return true;
  const TEXT_LETTER& next = text_[i + 1];
  return next.space || next.starts_line ? next.code() != r : ChrUIsDigit(l) && ChrUIsDigit(next.code());
}

// Whether a quote that stands between spaces belongs to the other side of that gap: to the word that its shape opens or
// closes, or to the nearer one.
bool GAP_JUDGE::is_at_quote(std::size_t i) const {
  const auto is_quote = [&](std::size_t k) { return text_[k].code() == '"'; };
  if (is_quote(i - 1) == is_quote(i)) return false;
  const std::size_t before = is_quote(i) ? i : i - 1, after = before + 1;  // the gaps beside it
  const auto width = [&](std::size_t gap) {
    const bool is_edge = gap == 0 || gap == text_.size() || text_[gap].starts_line;
    const std::optional<GAP> measured = is_edge ? std::nullopt : measure(gap);
    return measured ? measured->width : std::numeric_limits<f64>::max();
  };
  const bool is_free = (before == 0 || text_[before].starts_line || text_[before].space) &&
                       (after == text_.size() || text_[after].starts_line || text_[after].space);
  if (!is_free) return false;
  // The heavy end of an opening quote lies below, in German that of a closing one.
  const int side = language_row(pack_.current_language).has(LANGUAGE::LOW_FIRST_QUOTES)
                       ? 0
                       : clump_quote_wider_part(*text_[before].letter->first_clump);
  return side != 0 ? (side < 0) == (i == after) : width(i) < width(i == before ? after : before);
}

// Whether a line begins there with the raised number of a footnote. Its text follows it closely, but is no part of it.
bool GAP_JUDGE::is_behind_note_number(std::size_t i) const {
  constexpr std::size_t LONGEST = 3;
  constexpr f32 LEAST_RISE = 0.4f;  // x-heights
  const auto is_raised = [&](std::size_t k) {
    const CLUMP& clump = *text_[k].letter->first_clump;
    return static_cast<f32>(clump.baseline - text_[k].letter->box.y1) >=
           LEAST_RISE * static_cast<f32>(clump.baseline - clump.x_line);
  };
  const u16 next = i + 1 < text_.size() ? text_[i + 1].code() : u16{0};
  const bool may_be_slanted_I = text_[i].code() == '/' && ChrUIsLower(next);  // "/bid." in italics
  if ((!ChrUIsAlpha(text_[i].code()) && !may_be_slanted_I) || is_raised(i)) return false;
  for (std::size_t k = i; k-- > 0 && i - k <= LONGEST;) {
    if (!ChrUIsDigit(text_[k].code()) || !is_raised(k)) return false;
    if (text_[k].starts_line) return true;
  }
  return false;
}

// Whether a stroke that may be a "1" ends the word before a number, as in "Hall 7", or begins the one behind it.
bool GAP_JUDGE::is_in_word(std::size_t stroke, bool ends_word) const {
  while (ends_word ? stroke > 0 : stroke + 1 < text_.size()) {
    const TEXT_LETTER& later = text_[ends_word ? stroke : stroke + 1];
    if (later.space || later.starts_line) return false;
    stroke += ends_word ? -1 : 1;
    if (const u16 code = text_[stroke].code(); !is_one_of(code, u"IlO")) return ChrUIsLower(code);
  }
  return false;
}

// A "1" stands in a cell as wide as that of other figures, and leaves room there behind it, or before it.
f64 GAP_JUDGE::room_beside_one(std::size_t i, bool behind) const {
  constexpr f64 PITCH = 1.1;       // x-heights, where the font has shown no figures
  constexpr f64 USUAL_ROOM = 0.1;  // beside any figure, in parts of the pitch
  const TEXT_LETTER &one = text_[i], &beside = text_[behind ? i + 1 : i - 1];
  // The number of a note follows its word closely, and stands higher.
  const bool is_level = 3 * (one.letter->box.y1 - beside.letter->box.y1) < one.letter->box.height();
  const bool is_one = one.code() == '1' || (is_one_of(one.code(), u"Il") && ChrUIsDigit(beside.code()) &&
                                            !(is_level && is_in_word(i, behind)));
  if (!is_one) return 0;
  const CLUMP& clump = *one.letter->first_clump;
  f64 pitch = digit_pitch(one);
  if (pitch <= 0) pitch = lp_digit_pitch(region_, one.word_index, one.letter_index, one.font());
  if (pitch <= 0) pitch = PITCH * (clump.baseline - clump.x_line);
  const f64 centre = letter_centre_x(*one.letter, region_.clumps);
  const f64 room = behind ? centre + pitch / 2 - one.letter->box.x1 : one.letter->box.x0 - (centre - pitch / 2);
  return std::max(0.0, room - USUAL_ROOM * pitch);
}

// Letters that leave room inside their boxes, as "r" and "j", count with the width of their class.
f64 GAP_JUDGE::gap_expected(const TEXT_LETTER& left, const TEXT_LETTER& right, f64 gap) const {
  const auto width_of = [&](const TEXT_LETTER& one, std::u16string_view codes) -> f64 {
    const f64 box = one.letter->box.width();
    if (one.code() == 0 || !is_one_of(one.code(), codes)) return box;
    const f32 usual = fontstat_class_width_nearest(page_fonts(), LangPackClassOf(pack_, *one.choice), *one.word).mean;
    return usual != 0 ? usual : box;
  };
  const I2BOX &a = left.letter->box, &b = right.letter->box;
  return (b.x1 - width_of(right, u"jy")) - (a.x0 + width_of(left, u"cfrt")) + (gap - (b.x0 - a.x1));
}

// --- Figures ---

CENTRE_DISTANCE GAP_JUDGE::distance(const TEXT_LETTER& left, const TEXT_LETTER& right) const {
  return letter_centre_distance(*left.letter, *left.choice, *right.letter, *right.choice, region_.clumps);
}

f64 GAP_JUDGE::digit_pitch(const TEXT_LETTER& one) const {
  const FONTSTAT* font = fontstat_get(page_fonts(), one.font());
  return font && font->digit_pair_vote >= 0 && font->digit_pitch_count > 0 ? font->digit_pitch : 0;
}

// The widest step between two figures of one number, for those before and behind the gap. In a line of numbers the gaps
// between them make it look set wide; it is so where the next figures stand as far apart as these, as below a bar code.
f64 GAP_JUDGE::step_limit(std::size_t i, f64 pitch) const {
  const TEXT_LETTER& left = text_[i - 1];
  const FONTSTAT* font = fontstat_get(page_fonts(), left.font());
  const f64 least = LEAST_MORE_THAN_PITCH * pitch;
  if (!font || font->digit_step_count == 0) return std::max(MORE_THAN_PITCH * pitch, least);
  const f64 widest = (pitch + 3 * font->digit_step) / 4;
  const auto stand_close = [&](std::size_t k) {
    return k > 0 && k < text_.size() && !text_[k].starts_line && are_digits(text_[k - 1], text_[k], pitch) &&
           distance(text_[k - 1], text_[k]).boxes < widest;
  };
  const f64 limit = (pitch + font->digit_step) / 2 + line_excess(left, *font);
  return std::max(stand_close(i - 1) || stand_close(i + 1) ? std::min(limit, widest) : limit, least);
}

bool GAP_JUDGE::are_digits(const TEXT_LETTER& left, const TEXT_LETTER& right, f64 pitch) const {
  return pitch > 0 && ChrUIsDigit(left.code()) && ChrUIsDigit(right.code()) && left.letter->box.width() <= pitch &&
         right.letter->box.width() <= pitch;
}

CHANGE GAP_JUDGE::digit_pitch_test(std::size_t i, f64 pitch) const {
  const TEXT_LETTER &left = text_[i - 1], &right = text_[i];
  const CENTRE_DISTANCE d = distance(left, right);
  const f64 limit = step_limit(i, pitch), sum = d.strokes + d.boxes;
  const bool both = d.strokes >= limit && d.boxes >= limit;
  if (right.space) return both || sum >= 2 * limit ? part(right) : CHANGE::JOIN;
  return both || sum > 2 * limit ? CHANGE::SPLIT : CHANGE::NONE;
}

// For the gap before `at`, with figures at `first` and two places further on.
CHANGE GAP_JUDGE::punct_digit_test(std::size_t first, std::size_t at, f64 pitch) const {
  constexpr int BY_GAPS = 1;
  const TEXT_LETTER &left = text_[first], &right = text_[first + 2];
  // The mark may be of a font that is measured, and the figure before it not.
  const FONTSTAT* known = fontstat_get(page_fonts(), left.font());
  if (!known) return gap_test(at);
  const FONTSTAT& font = *known;
  const CENTRE_DISTANCE d = distance(left, right);
  const f64 step =
      font.digit_step_count > 0 ? font.digit_step / 2 + pitch + line_excess(left, font) : (MORE_THAN_PITCH + 1) * pitch;
  const bool is_near = d.strokes + d.boxes <= 2 * std::max(step, (LEAST_MORE_THAN_PITCH + 1) * pitch);
  const bool keep_cells = font.digit_punct_vote >= 1 && (font.digit_step_count < 1 || font.digit_step >= 1.75 * pitch);
  const auto is_apart = [&] { return stands_apart(left, text_[first + 1], right, pitch); };
  const bool is_one_number =
      is_near && (spacing_punc_fix == BY_GAPS ? !is_apart() : keep_cells && !(parts_list(first + 1) && is_apart()));
  return is_one_number ? keep_whole(text_[at]) : gap_test(at);
}

// Whether a comma between two figures is none of a number, as in "1994, 112": it parts neither thousands nor decimals.
bool GAP_JUDGE::parts_list(std::size_t comma) const {
  constexpr std::size_t GROUP = 3;
  if (text_[comma].code() != ',') return false;
  std::size_t begin = comma, end = comma + 1;
  while (begin > 0 && !text_[begin].space && !text_[begin].starts_line && ChrUIsDigit(text_[begin - 1].code())) --begin;
  while (end < text_.size() && ChrUIsDigit(text_[end].code()) && (end == comma + 1 || !text_[end].space)) ++end;
  const std::size_t before = comma - begin, behind = end - comma - 1;
  const bool has_decimals = !language_row(pack_.current_language).has(LANGUAGE::DECIMAL_POINT) && behind < GROUP;
  return before > GROUP || (behind != GROUP && !has_decimals);
}

// Whether a mark stands farther from the cells of the figures around it than half of what parts words and letters.
bool GAP_JUDGE::stands_apart(const TEXT_LETTER& left, const TEXT_LETTER& mark, const TEXT_LETTER& right,
                             f64 pitch) const {
  const FONTSTAT& font = *fontstat_get(page_fonts(), left.font());
  const auto centre = [&](const TEXT_LETTER& one) {
    return one.code() == '1' ? letter_centre_x(*one.letter, region_.clumps)
                             : (one.letter->box.x0 + one.letter->box.x1) / 2.0;
  };
  const f64 before = mark.letter->box.x0 - std::max<f64>(centre(left) + pitch / 2, left.letter->box.x1);
  const f64 after = std::min<f64>(centre(right) - pitch / 2, right.letter->box.x0) - mark.letter->box.x1;
  return std::max(before, after) > 0.5 * (font.word_gap + font.letter_gap + line_excess(left, font));
}

// --- By the gaps alone ---

// The mark on one side of the gap, when it stands alone between letters or figures; 0 without one.
std::size_t GAP_JUDGE::mark_beside(std::size_t i) const {
  const auto is_mark = [&](std::size_t k) { return ChrUIsPunct(text_[k].code()); };
  if (is_mark(i - 1) == is_mark(i)) return 0;
  const std::size_t mark = is_mark(i) ? i : i - 1;
  const bool is_alone = mark > 0 && mark + 1 < text_.size() && !is_mark(mark - 1) && !is_mark(mark + 1) &&
                        may_change(mark) && may_change(mark + 1);
  return is_alone ? mark : 0;
}

// Both sides of a mark are judged together: the clearer one first, and the other by it. Behind a dash that a tab or a
// line set wide has moved away from its word, a usual space is one all the same.
CHANGE GAP_JUDGE::by_mark(std::size_t mark, std::size_t i) const {
  constexpr f64 TOLERANCE = 0.25;  // of the wider gap
  const std::optional<GAP> before = measure(mark), after = measure(mark + 1);
  if (!before || !after) return CHANGE::NONE;
  const auto clearness = [](const GAP& gap) { return std::abs(gap.evidence()); };
  const bool before_is_first = clearness(*before) >= clearness(*after);
  const GAP &first = before_is_first ? *before : *after, &other = before_is_first ? *after : *before;
  const bool first_parts = first.evidence() > 0 && first.width >= first.score.threshold;
  const bool other_parts =
      first_parts ? other.width >= (1 - TOLERANCE) * std::min<f64>(first.width, other.score.space_mean)
      : other.evidence() > FAR_OUT
          ? other.width >= other.score.threshold
          : other.a.above_letters > std::max(first.a.above_letters, 0.0) + FAR_OUT && other.evidence() > 0;
  const bool parts = (i == mark) == before_is_first ? first_parts : other_parts;
  return parts ? part(text_[i]) : keep_whole(text_[i]);
}

// --- Compounds and leaders ---

CHANGE GAP_JUDGE::compound_test(std::size_t i) const {
  constexpr f64 TIMES = 2, OF_X = 0.125;
  const CLUMP& clump = *text_[i - 1].letter->first_clump;
  const f64 usual = (clump.baseline - clump.x_line) * OF_X;
  const auto gap_before = [&](std::size_t k) -> f64 {
    const bool counts = k >= 1 && k < text_.size() && !text_[k].starts_line && !text_[k].space;
    return counts ? gap_with_slant(*text_[k - 1].letter, text_[k - 1].font(), *text_[k].letter, text_[k].font(),
                                   region_.clumps)
                  : usual;
  };
  const std::optional<GAP> score = measure(i);
  const f64 gap = gap_before(i), letters = score ? score->score.letter_mean : usual;
  const bool stands_out = gap > TIMES * gap_before(i - 1) && gap > TIMES * gap_before(i + 1) && gap > TIMES * usual &&
                          gap > usual + letters;
  return stands_out || (score && gap > score->score.threshold) ? CHANGE::SPLIT : CHANGE::NONE;
}

CHANGE GAP_JUDGE::leader_test(std::size_t i) const {
  const TEXT_LETTER &left = text_[i - 1], &right = text_[i];
  const bool is_beside_leader =
      word_alt_test_flag(*left.word, WORD_ALT::EXCLUDED) != word_alt_test_flag(*right.word, WORD_ALT::EXCLUDED);
  if (!right.space || right.starts_line || !is_beside_leader) return CHANGE::NONE;
  const std::optional<GAP> gap = measure(i);
  const bool is_narrow = gap && gap->width < gap->score.threshold && gap->expected < gap->score.threshold;
  return is_narrow ? CHANGE::LEADER : CHANGE::NONE;
}

}  // namespace zenk
