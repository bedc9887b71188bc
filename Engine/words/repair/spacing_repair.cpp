#include "Engine/words/repair/spacing_repair.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <vector>

#include "Core/ocrclass/characters/font_statistics.h"
#include "Core/ocrclass/letters/letter_operations.h"
#include "Core/ocrclass/records/candidate.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/engine_state.h"
#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/text_line.h"
#include "Core/ocrclass/records/word_lattice.h"
#include "Engine/classifiers/pack/gap_scores.h"
#include "Engine/classifiers/pack/language_pack.h"
#include "Engine/words/repair/word_surgery.h"
#include "Engine/words/search/word_search.h"
#include "host/text/characters.h"
#include "thresholds/recognition_thresholds.h"

namespace zenk {

namespace {

constexpr f64 DECIDES = 1.45;    // difference of two z scores
constexpr f64 FAR_OUT = 2.5;     // z score of a gap that is no letter gap
constexpr f64 THIN_SPACE = 0.9;  // of a word gap, before marks and inside quotes
constexpr f64 MORE_THAN_PITCH = 1.25, LEAST_MORE_THAN_PITCH = 1.125;

// A letter of the chosen text, and what stands before it.
struct TEXT_LETTER {
  LETTER_REC* letter;
  CHOICE* choice;
  WORD_ALT* word;
  CLUMP* space = nullptr;    // between it and the letter before; null: they touch
  bool after_joint = false;  // between the parts of a compound
  bool starts_line = false;

  u16 code() const { return choice->count == 1 ? choice_code(*choice, 0) : u16{0}; }
  i32 font() const { return word->first_word->word_value; }
  const LINE_REC* line() const { return word->first_word->line; }
};

enum class CHANGE { NONE, SPLIT, INSERT_PROBABLE, INSERT_WEAK, GRADE_PROBABLE, GRADE_WEAK, JOIN };

struct DECISION {
  std::size_t at;  // the letter behind the gap
  CHANGE change;
  WORD_REC* word;  // where the letter before it stands; its reading may go with a change further on
};

bool is_separator(u16 code) { return code == ',' || code == '-' || code == '.'; }

std::vector<TEXT_LETTER> letters_of_text(const POLY_REGN& region) {
  std::vector<TEXT_LETTER> text;
  CLUMP* space = nullptr;
  bool starts_line = true;
  for (const REGION_WORD& chosen : region.chosen_words) {
    const std::u16string& display = word_choice_display_text(*chosen.reading);
    std::size_t place = 0;  // in the display text, which has the joints
    for (const WORD_ENTRY& entry : chosen.reading->entries) {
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
      text.push_back({entry.letter, entry.choice, chosen.alternative, space, joint, starts_line});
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

class SPACING {
 public:
  SPACING(POLY_REGN& region, PFSM_FACTORY* dictionary)
      : region_(region), dictionary_(dictionary), pack_(language_pack()), text_(letters_of_text(region)) {}

  bool repair(bool compounds_only) {
    std::vector<DECISION> decisions;
    for (std::size_t i = 1; i < text_.size(); ++i) {
      if (engine_state().cancelled()) return false;
      if (!may_change(i)) continue;
      const CHANGE change = compounds_only ? (text_[i].after_joint ? compound_test(i) : CHANGE::NONE) : judge(i);
      if (change != CHANGE::NONE) decisions.push_back({i, change, text_[i - 1].word->first_word});
    }
    // From the end, so that what stands before stays as it was when it was judged.
    REMOVED_LETTERS removed;
    bool changed = false;
    for (auto at = decisions.rbegin(); at != decisions.rend(); ++at) changed |= apply(*at, removed);
    if (!compounds_only && !changed) changed = part_at_capitals(removed);
    removed.forget(region_);
    return changed;
  }

 private:
  bool may_change(std::size_t i) const {
    const TEXT_LETTER &left = text_[i - 1], &right = text_[i];
    const auto is_left_alone = [](const TEXT_LETTER& one) {
      return word_alt_test_flag(*one.word, WORD_ALT::EXCLUDED) || !one.line() ||
             line_test_flags(*one.line(), LINE_REC::FIXED_PITCH);
    };
    if (right.starts_line || is_left_alone(left) || is_left_alone(right)) return false;
    // A space that some rule has settled, as the joint of a compound, stays.
    const LETTER_REC* space = right.space ? right.space->letters.front() : nullptr;
    return !(space && letter_test_flags(*space, LETTER_REC::FORCED)) && right.letter->box.x1 > left.letter->box.x0;
  }

  CHANGE judge(std::size_t i) const {
    const TEXT_LETTER &left = text_[i - 1], &right = text_[i];
    if (right.after_joint && spacing_compound_fix) return compound_test(i);
    const f64 pitch = digit_pitch(left);
    if (spacing_punc_fix && pitch > 0) {
      // A mark between two figures: both its sides are one question.
      if (is_separator(left.code()) && i >= 2 && may_change(i - 1) && ChrUIsDigit(text_[i - 2].code()) &&
          ChrUIsDigit(right.code()))
        return separator_test(i - 2, i, pitch);
      if (is_separator(right.code()) && i + 1 < text_.size() && may_change(i + 1) && ChrUIsDigit(left.code()) &&
          ChrUIsDigit(text_[i + 1].code()))
        return separator_test(i - 1, i, pitch);
    }
    if (pitch > 0 && ChrUIsDigit(left.code()) && ChrUIsDigit(right.code()) && left.letter->box.width() <= pitch &&
        right.letter->box.width() <= pitch)
      return digit_test(left, right, pitch);
    return gap_test(left, right);
  }

  // --- Letters ---

  // How far a gap lies from the two kinds of gaps, in their spreads.
  struct Z_SCORES {
    f64 above_letters, below_words;
    bool is_word_gap(f64 by = DECIDES) const { return above_letters - below_words >= by; }
    bool is_letter_gap() const { return below_words - above_letters >= DECIDES; }
  };

  CHANGE gap_test(const TEXT_LETTER& left, const TEXT_LETTER& right) const {
    const std::optional<GAP_SCORE> score = gap_score(pack_, {*left.choice, *left.letter, *left.word},
                                                     {*right.choice, *right.letter, *right.word}, region_, 0, 0);
    if (!score) return CHANGE::NONE;
    constexpr u32 SPECIAL_SCRIPTS = 4;
    const f64 adjustment = language_group_mask() & SPECIAL_SCRIPTS ? 0 : score->pair_gap;
    const f64 gap = gap_with_slant(*left.letter, left.font(), *right.letter, right.font(), region_.clumps) + adjustment;
    const f64 expected = expected_gap(left, right, gap);
    const auto z = [&](f64 g) {
      return Z_SCORES{(g - score->letter_mean) / std::max(score->letter_spread, 0.1f),
                      (score->space_mean - g) / std::max(score->space_spread, 0.1f)};
    };
    const Z_SCORES a = z(gap), b = z(expected);
    const bool is_far =
        a.above_letters > FAR_OUT && b.above_letters > FAR_OUT && gap > score->threshold && expected > score->threshold;
    if (gap < THIN_SPACE * score->space_mean && is_set_off(left, right))
      return right.space ? CHANGE::JOIN : CHANGE::NONE;
    if (right.space) {
      if (a.is_word_gap() || b.is_word_gap()) return clump_space_kind(*right.space) == 3 ? CHANGE::NONE : CHANGE::SPLIT;
      if (a.is_letter_gap() && b.is_letter_gap()) return CHANGE::JOIN;
      const int grade = clump_space_kind(*right.space);
      if (is_far) return grade == 2 ? CHANGE::NONE : CHANGE::GRADE_PROBABLE;
      return grade == 1 ? CHANGE::NONE : CHANGE::GRADE_WEAK;
    }
    if (a.is_letter_gap() || b.is_letter_gap()) return CHANGE::NONE;
    const u16 l = left.code(), r = right.code();
    if (is_far && l != '-' && r != '-' && l != ',' && l != '$' && r != '$') {
      const bool is_sure = a.is_word_gap(3 * DECIDES) && b.is_word_gap(3 * DECIDES) && l != '(' && r != ')' &&
                           (ChrUIsDigit(l) || ChrUIsDigit(r)) && word_length(left) > 2;
      return is_sure ? CHANGE::SPLIT : CHANGE::INSERT_PROBABLE;
    }
    if (a.is_word_gap() && b.is_word_gap()) return CHANGE::SPLIT;
    return gap > score->threshold && expected > score->threshold ? CHANGE::INSERT_WEAK : CHANGE::NONE;
  }
  // Whether the right one is a mark behind a word, or the left one a mark before it. Old print leaves thin spaces
  // there, which are no word gaps in any language but French.
  bool is_set_off(const TEXT_LETTER& left, const TEXT_LETTER& right) const {
    constexpr std::u16string_view OPENING = u"([“„‘‚«", CLOSING = u".,;:!?)]”»", STOPS = u".,;:!?", QUOTES = u"\"'’”";
    if (pack_.current_language == LANG_FRENCH) return false;
    const auto is_one_of = [](std::u16string_view marks, u16 code) {
      return marks.find(static_cast<char16_t>(code)) != marks.npos;
    };
    const u16 l = left.code(), r = right.code();
    const TEXT_LETTER* next = &right == &text_.back() ? nullptr : &right + 1;
    const bool ends_word = !next || next->space || next->starts_line;
    return (is_one_of(OPENING, l) && ChrUIsAlNum(r)) || (is_one_of(CLOSING, r) && ChrUIsAlNum(l)) ||
           (is_one_of(STOPS, l) && is_one_of(QUOTES, r) && ends_word);
  }
  static i32 word_length(const TEXT_LETTER& one) {
    const WORD_CHOICE* reading = one.word->readings.front();
    return reading ? word_choice_text_length(*reading) : 0;
  }

  // Letters that leave room inside their boxes, as "r" and "j", count with the width of their class.
  f64 expected_gap(const TEXT_LETTER& left, const TEXT_LETTER& right, f64 gap) const {
    const auto width_of = [&](const TEXT_LETTER& one, std::u16string_view codes) -> f64 {
      const f64 box = one.letter->box.width();
      if (one.code() == 0 || codes.find(static_cast<char16_t>(one.code())) == std::u16string_view::npos) return box;
      const f32 usual = fontstat_class_width_nearest(page_fonts(), LangPackClassOf(pack_, *one.choice), *one.word).mean;
      return usual != 0 ? usual : box;
    };
    const I2BOX &a = left.letter->box, &b = right.letter->box;
    return (b.x1 - width_of(right, u"jy")) - (a.x0 + width_of(left, u"cfrt")) + (gap - (b.x0 - a.x1));
  }

  // --- Figures ---

  f64 digit_pitch(const TEXT_LETTER& one) const {
    const FONTSTAT* font = fontstat_get(page_fonts(), one.font());
    return font && font->digit_pair_vote >= 0 && font->digit_pitch_count > 0 ? font->digit_pitch : 0;
  }
  // By how much this line is set wider than its font.
  static f64 line_excess(const TEXT_LETTER& one, const FONTSTAT& font) {
    for (const FONT_SAMPLE& sample : one.line()->stat_entries)
      if (sample.font == static_cast<u32>(one.font())) return std::max(sample.mean - font.letter_gap, 0.0f);
    return 0;
  }
  f64 step_limit(const TEXT_LETTER& one, f64 pitch) const {
    const FONTSTAT& font = *fontstat_get(page_fonts(), one.font());
    const f64 limit =
        font.digit_step_count > 0 ? (pitch + font.digit_step) / 2 + line_excess(one, font) : MORE_THAN_PITCH * pitch;
    return std::max(limit, LEAST_MORE_THAN_PITCH * pitch);
  }
  CENTRE_DISTANCE distance(const TEXT_LETTER& left, const TEXT_LETTER& right) const {
    return letter_centre_distance(*left.letter, *left.choice, *right.letter, *right.choice, region_.clumps);
  }

  CHANGE digit_test(const TEXT_LETTER& left, const TEXT_LETTER& right, f64 pitch) const {
    const CENTRE_DISTANCE d = distance(left, right);
    const f64 limit = step_limit(left, pitch);
    const bool both = d.strokes >= limit && d.boxes >= limit;
    if (right.space) {
      if (!both && d.strokes + d.boxes < 2 * limit) return CHANGE::JOIN;
      return clump_space_kind(*right.space) == 3 ? CHANGE::NONE : CHANGE::SPLIT;
    }
    return both || d.strokes + d.boxes > 2 * limit ? CHANGE::SPLIT : CHANGE::NONE;
  }

  // For the gap before `at`, with figures at `first` and two places further on.
  CHANGE separator_test(std::size_t first, std::size_t at, f64 pitch) const {
    const TEXT_LETTER &left = text_[first], &right = text_[first + 2];
    const FONTSTAT& font = *fontstat_get(page_fonts(), left.font());
    const CENTRE_DISTANCE d = distance(left, right);
    const f64 limit = std::max(font.digit_step_count > 0 ? font.digit_step / 2 + pitch + line_excess(left, font)
                                                         : (MORE_THAN_PITCH + 1) * pitch,
                               (LEAST_MORE_THAN_PITCH + 1) * pitch);
    const bool is_one_number = font.digit_punct_vote >= 1 && d.strokes + d.boxes <= 2 * limit &&
                               (font.digit_step_count < 1 || font.digit_step >= 1.75 * pitch);
    if (is_one_number) return text_[at].space ? CHANGE::JOIN : CHANGE::NONE;
    return gap_test(text_[at - 1], text_[at]);
  }

  // --- Compounds and capitals ---

  CHANGE compound_test(std::size_t i) const {
    constexpr f64 TIMES = 2, OF_X = 0.125;
    const TEXT_LETTER &left = text_[i - 1], &right = text_[i];
    const CLUMP& clump = *left.letter->first_clump;
    const f64 usual = (clump.baseline - clump.x_line) * OF_X;
    const auto gap_before = [&](std::size_t k) -> f64 {
      const bool counts = k >= 1 && k < text_.size() && !text_[k].starts_line && !text_[k].space;
      return counts ? gap_with_slant(*text_[k - 1].letter, text_[k - 1].font(), *text_[k].letter, text_[k].font(),
                                     region_.clumps)
                    : usual;
    };
    const std::optional<GAP_SCORE> score = gap_score(pack_, {*left.choice, *left.letter, *left.word},
                                                     {*right.choice, *right.letter, *right.word}, region_, 0, 0);
    const f64 gap = gap_before(i), letters = score ? score->letter_mean : usual;
    const bool stands_out = gap > TIMES * gap_before(i - 1) && gap > TIMES * gap_before(i + 1) && gap > TIMES * usual &&
                            gap > usual + letters;
    return stands_out || (score && gap > score->threshold) ? CHANGE::SPLIT : CHANGE::NONE;
  }

  // "JohnSmith": a capital behind small letters, when both parts are words.
  bool part_at_capitals(REMOVED_LETTERS& removed) {
    if (!spacing_multiword_fix || region_.multiword_gate != 0 || !dictionary_) return false;
    for (const REGION_WORD& chosen : region_.chosen_words) {
      const std::vector<WORD_ENTRY>& entries = chosen.reading->entries;
      if (word_alt_test_flag(*chosen.alternative, WORD_ALT::EXCLUDED) || entries.size() < 4 ||
          word_choice_test_flags(*chosen.reading, WORD_CHOICE::HEAD))
        continue;
      const auto code = [&](std::size_t i) { return entries[i].choice ? choice_code(*entries[i].choice, 0) : u16{0}; };
      if (!ChrUIsUpper(code(0)) || !ChrUIsLower(code(1))) continue;
      std::size_t at = 2;
      while (at + 1 < entries.size() && ChrUIsLower(code(at))) ++at;
      if (at + 1 >= entries.size() || !ChrUIsUpper(code(at)) || !ChrUIsLower(code(at + 1))) continue;
      LETTER_REC *left = entries[at - 1].letter, *right = entries[at].letter;
      if (!left || !right || left->end_clump != right->first_clump) continue;
      WORD_REC& word = *chosen.alternative->first_word;
      if (!is_word(*word.first_clump, *right->first_clump) ||
          !is_word(*right->first_clump, *chosen.alternative->last_word->end_clump))
        continue;
      // Printed without a space, as the names of firms are: two words, and nothing between them.
      CLUMP* space = word_split_alternative(3, word, *left, *right, region_, removed);
      if (!space) continue;
      if (LETTER_REC* letter = space->letters.front())
        for (CHOICE* choice : letter->candidates)
          if (choice_code(*choice, 0) == CODE_SPACE) choice_set_code(*choice, CODE_BREAK);
      return true;
    }
    return false;
  }
  bool is_word(CLUMP& start, CLUMP& end) {
    READING_LIST readings;
    word_search_run(pack_, start, end, {}, region_, *dictionary_, readings);
    return !readings.empty();
  }

  // --- Carrying out ---

  bool apply(const DECISION& decision, REMOVED_LETTERS& removed) {
    const TEXT_LETTER &left = text_[decision.at - 1], &right = text_[decision.at];
    WORD_REC& word = *decision.word;
    switch (decision.change) {
      case CHANGE::SPLIT:
        word_split(word, *left.letter, *right.letter, region_, removed);
        return true;
      case CHANGE::INSERT_PROBABLE:
        return word_split_alternative(2, word, *left.letter, *right.letter, region_, removed) != nullptr;
      case CHANGE::INSERT_WEAK:
        return word_split_alternative(1, word, *left.letter, *right.letter, region_, removed) != nullptr;
      case CHANGE::GRADE_PROBABLE:
      case CHANGE::GRADE_WEAK:
        space_set_grade(decision.change == CHANGE::GRADE_PROBABLE ? 2 : 1, *right.space);
        return true;
      case CHANGE::JOIN:
        for (WORD_REC* at = &word; at && at->first_clump; at = region_.words.get_next(at))
          if (at->end_clump == right.space) {
            word_join(*at, region_, removed);
            return true;
          }
        return false;
      default:
        return false;
    }
  }

  POLY_REGN& region_;
  PFSM_FACTORY* dictionary_;
  const LangPack& pack_;
  const std::vector<TEXT_LETTER> text_;
};

}  // namespace

bool fix_spacing(POLY_REGN& region, PFSM_FACTORY& dictionary) { return SPACING(region, &dictionary).repair(false); }

bool fix_compounds(POLY_REGN& region) { return SPACING(region, nullptr).repair(true); }

}  // namespace zenk
