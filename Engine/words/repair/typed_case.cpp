#include "Engine/words/repair/typed_case.h"

#include <algorithm>
#include <cmath>
#include <string_view>
#include <vector>

#include "Core/ocrclass/records/candidate.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/text_line.h"
#include "Core/ocrclass/records/word_lattice.h"
#include "host/text/characters.h"

namespace zenk {

namespace {

constexpr std::u16string_view SMALL = u"aemnru", TALL = u"bdhkABDEFGHKLNRT", DESCENDING = u"gqp";
constexpr std::u16string_view ALIKE_ON_LINE = u"cmosuvwxz", ALIKE_BELOW = u"py";

bool is_one_of(u16 code, std::u16string_view codes) { return codes.find(static_cast<char16_t>(code)) != codes.npos; }

bool is_typed(const WORD_ALT& word) {
  const LINE_REC* line = word.first_word ? word.first_word->line : nullptr;
  return line && line_test_flags(*line, LINE_REC::FIXED_PITCH);
}

u16 code_of(const WORD_ENTRY& entry) {
  return entry.letter && entry.choice && entry.choice->count == 1 ? choice_code(*entry.choice, 0) : u16{0};
}

// Where the letters next to this one stand, or the line's own without any.
f64 baseline_beside(const std::vector<WORD_ENTRY>& entries, std::size_t at) {
  constexpr std::size_t NEAR = 3;
  f64 sum = 0;
  int count = 0;
  for (std::size_t i = at > NEAR ? at - NEAR : 0; i < std::min(entries.size(), at + NEAR + 1); ++i)
    if (const u16 code = code_of(entries[i]); i != at && (is_one_of(code, SMALL) || is_one_of(code, TALL)))
      sum += entries[i].letter->box.y1, ++count;
  return count > 0 ? sum / count : entries[at].letter->first_clump->baseline;
}

f64 middle_of(std::vector<i32> values, std::size_t enough = 8) {
  if (values.size() < enough) return 0;
  const auto middle = values.begin() + static_cast<std::ptrdiff_t>(values.size() / 2);
  std::ranges::nth_element(values, middle);
  return *middle;
}

}  // namespace

TYPED_CASE::TYPED_CASE(const POLY_REGN& region) {
  std::vector<i32> small, tall, below;
  std::size_t capitals = 0;
  for (const REGION_WORD& word : region.chosen_words) {
    if (!word.reading || word_alt_test_flag(*word.alternative, WORD_ALT::EXCLUDED) || !is_typed(*word.alternative))
      continue;
    for (const WORD_ENTRY& entry : word.reading->entries) {
      const u16 code = code_of(entry);
      if (!code) continue;
      const I2BOX& box = entry.letter->box;
      if (is_one_of(code, SMALL)) small.push_back(box.height());
      if (is_one_of(code, TALL)) tall.push_back(box.height());
      capitals += is_one_of(code, TALL) && ChrUIsUpper(code);
      if (is_one_of(code, DESCENDING)) below.push_back(box.y1 - entry.letter->first_clump->baseline);
    }
    note_inner_tails(*word.reading);
  }
  constexpr f64 OF_A_CAPITAL = 0.75;
  constexpr std::size_t FEW_SMALL = 8;
  small_ = middle_of(small), tall_ = middle_of(tall), descent_ = middle_of(below);
  has_only_capitals_ = capitals > FEW_SMALL * small.size();
  if (small_ <= 0) small_ = OF_A_CAPITAL * tall_;
}

// Inside a word no capital is to be expected, so that its letters show where their type stands.
void TYPED_CASE::note_inner_tails(const WORD_CHOICE& reading) {
  const std::vector<WORD_ENTRY>& entries = reading.entries;
  for (std::size_t i = 2; i < entries.size(); ++i) {
    const std::size_t type = ALIKE_BELOW.find(static_cast<char16_t>(ChrUConv2Lower(code_of(entries[i]))));
    if (type == ALIKE_BELOW.npos || !ChrUIsLower(code_of(entries[i - 1])) || !ChrUIsLower(code_of(entries[i - 2])))
      continue;
    const I2BOX& box = entries[i].letter->box;
    tails_[type].push_back(static_cast<i32>(box.y0 + box.y1 - 2 * baseline_beside(entries, i)));
  }
}

u16 TYPED_CASE::settle(const REGION_WORD& word, std::size_t at) const {
  constexpr f64 SURE = 0.15;
  const std::vector<WORD_ENTRY>& entries = word.reading->entries;
  const u16 code = code_of(entries[at]), lower = ChrUConv2Lower(code), upper = ChrUConv2Upper(code);
  const bool is_alike = is_one_of(lower, ALIKE_ON_LINE) || is_one_of(lower, ALIKE_BELOW);
  if (!is_alike || tall_ <= 0 || !is_typed(*word.alternative)) return code;
  const f64 size = size_of(*entries[at].letter, lower, baseline_beside(entries, at));
  std::size_t letters = 0, capitals = 0, before = 0;  // before it up to a hyphen
  for (std::size_t i = 0; i < entries.size(); ++i) {
    const u16 other = i == at ? u16{0} : code_of(entries[i]);
    if (i < at) before = ChrUIsAlpha(other) ? before + 1 : 0;
    letters += ChrUIsAlpha(other), capitals += ChrUIsUpper(other);
  }
  // Dirt makes small letters taller, and letters with a tail are hard to place, so that the others count, too.
  if (letters > 1 && 2 * capitals > letters) return size > SURE ? upper : lower;
  if (has_only_capitals_ && size > 0.5 - SURE) return upper;
  if (before > 1) return size < 1 - SURE ? lower : code;
  if (std::abs(size - 0.5) < SURE) return code;
  if (size < 0.5) return lower;
  return before == 0 && is_one_of(lower, ALIKE_ON_LINE) ? upper : code;
}

// From 0, a small letter, to 1, a capital; between them when that cannot be told.
f64 TYPED_CASE::size_of(const LETTER_REC& letter, u16 lower, f64 baseline) const {
  constexpr f64 UNKNOWN = 0.5, LEAST_DIFFERENCE = 3;  // pixels
  const f64 difference = tall_ - small_, above_small = letter.box.height() - small_;
  if (small_ <= 0 || difference < LEAST_DIFFERENCE || above_small > 1.5 * difference) return UNKNOWN;
  if (is_one_of(lower, ALIKE_ON_LINE)) return above_small / difference;
  // What lacks its tail, or its top, has no place.
  if (!is_one_of(lower, ALIKE_BELOW) || descent_ <= 0 || above_small < difference / 2) return UNKNOWN;
  // A type stands off its line with both of its letters.
  constexpr std::size_t FEW = 3;
  const std::vector<i32>& tails = tails_[ALIKE_BELOW.find(static_cast<char16_t>(lower))];
  const f64 usual = descent_ - small_, own = middle_of(tails, FEW);
  return (letter.box.y0 + letter.box.y1 - 2 * baseline - (own != 0 ? own : usual)) / (-tall_ - usual);
}

}  // namespace zenk
