// What a gap between two letters of the text is: none, a space, or one that the dictionary may take either way.
//
// A gap is measured against what its font keeps between letters and between words. Figures are judged by their pitch,
// marks between figures by the cells around them.
#pragma once

#include <optional>
#include <vector>

#include "Core/ocrclass/records/candidate.h"
#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/word_lattice.h"
#include "Engine/classifiers/pack/gap_scores.h"

namespace zenk {

struct LangPack;

// A letter of the chosen text, and what stands before it.
struct TEXT_LETTER {
  LETTER_REC* letter;
  CHOICE* choice;
  WORD_ALT* word;
  int word_index, letter_index;  // in the region's chosen words
  CLUMP* space = nullptr;        // between it and the letter before; null: they touch
  bool after_joint = false;      // between the parts of a compound
  bool starts_line = false;

  u16 code() const { return choice->count == 1 ? choice_code(*choice, 0) : u16{0}; }
  i32 font() const { return word->first_word->word_value; }
  const LINE_REC* line() const { return word->first_word->line; }
};
std::vector<TEXT_LETTER> letters_of_text(const POLY_REGN& region);

enum class CHANGE { NONE, SPLIT, INSERT_PROBABLE, INSERT_WEAK, GRADE_PROBABLE, GRADE_WEAK, JOIN, LEADER };

class GAP_JUDGE {
 public:
  GAP_JUDGE(const POLY_REGN& region, const LangPack& pack, const std::vector<TEXT_LETTER>& text)
      : region_(region), pack_(pack), text_(text) {}

  // Each for the gap before a letter of the text.
  bool may_change(std::size_t i) const;
  CHANGE by_font(std::size_t i) const;        // with all that the fonts of the page have shown
  CHANGE by_gap(std::size_t i) const;         // by the gaps around it alone
  CHANGE compound_test(std::size_t i) const;  // at a joint
  CHANGE leader_test(std::size_t i) const;    // beside a row of dots
  bool is_in_cells(std::size_t i) const;      // of a typewriter face, beside a mark
  // `letter_gap`: between the letters of a word set wide; 0: what the font keeps.
  CHANGE gap_test(std::size_t i, f32 letter_gap = 0) const;

  // Whether a space is none by its width. `may_be_tight`: words may stand closer on this line than they usually do.
  bool is_too_narrow(std::size_t i, bool may_be_tight = true) const;

  CENTRE_DISTANCE distance(const TEXT_LETTER& left, const TEXT_LETTER& right) const;

 private:
  struct GAP;  // one gap, measured
  std::optional<GAP> measure(std::size_t i, f32 letter_gap = 0) const;
  i32 gap_between(const TEXT_LETTER& left, const TEXT_LETTER& right) const;
  bool is_set_off(std::size_t i) const;
  bool is_bound(std::size_t i) const;
  bool is_in_time(std::size_t i) const;
  bool is_at_quote(std::size_t i) const;
  bool is_behind_note_number(std::size_t i) const;
  f64 gap_expected(const TEXT_LETTER& left, const TEXT_LETTER& right, f64 gap) const;
  bool is_in_word(std::size_t stroke, bool ends_word) const;
  f64 room_beside_one(std::size_t i, bool behind) const;
  f64 digit_pitch(const TEXT_LETTER& one) const;
  f64 step_limit(std::size_t i, f64 pitch) const;
  bool are_digits(const TEXT_LETTER& left, const TEXT_LETTER& right, f64 pitch) const;
  CHANGE digit_pitch_test(std::size_t i, f64 pitch) const;
  CHANGE punct_digit_test(std::size_t first, std::size_t at, f64 pitch) const;
  bool parts_list(std::size_t comma) const;
  bool stands_apart(const TEXT_LETTER& left, const TEXT_LETTER& mark, const TEXT_LETTER& right, f64 pitch) const;
  std::size_t mark_beside(std::size_t i) const;
  CHANGE by_mark(std::size_t mark, std::size_t i) const;

  const POLY_REGN& region_;
  const LangPack& pack_;
  const std::vector<TEXT_LETTER>& text_;
};

}  // namespace zenk
