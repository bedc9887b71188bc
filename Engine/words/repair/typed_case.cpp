#include "Engine/words/repair/typed_case.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <optional>
#include <string_view>
#include <vector>

#include "Core/ocrclass/letters/letter_operations.h"
#include "Core/ocrclass/records/candidate.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/text_line.h"
#include "Core/ocrclass/records/word_lattice.h"
#include "Engine/words/readings/chosen_text.h"
#include "host/text/characters.h"
#include "host/text/languages.h"
#include "host/text/letter_shapes.h"

namespace zenk {

namespace {

constexpr std::u16string_view WITH_TAIL = u"py";  // and what looks like them

bool is_small_of_own_shape(u16 code) { return is_small_on_line(code) && !(letter_shape(code) & ALIKE); }
// What differs from its capital by its height alone.
bool is_alike_on_line(u16 code) {
  return is_alike_in_both_cases(code) && !(letter_shape(code) & (FOOT_BELOW | MARK_BELOW));
}
std::size_t type_with_tail(u16 code) { return WITH_TAIL.find(latin_twin(static_cast<char16_t>(ChrUConv2Lower(code)))); }
bool is_alike_below(u16 code) { return type_with_tail(code) != WITH_TAIL.npos; }

// Of the word's line; -1 when it was not typed.
i32 pitch_of(const WORD_ALT& word) {
  const LINE_REC* line = word.first_word ? word.first_word->line : nullptr;
  return line && line_test_flags(*line, LINE_REC::FIXED_PITCH) ? line->pitch : -1;
}

bool stands_on_line(u16 code) {
  return is_small_of_own_shape(code) || is_tall_of_own_shape(code) || is_alike_on_line(code);
}

// Where the letters next to this one stand, or the line's own without any.
f64 baseline_beside(const std::vector<WORD_ENTRY>& entries, std::size_t at) {
  constexpr std::size_t NEAR = 3;
  f64 sum = 0;
  int count = 0;
  for (std::size_t i = at > NEAR ? at - NEAR : 0; i < std::min(entries.size(), at + NEAR + 1); ++i)
    if (const u16 code = code_of(entries[i]); i != at && stands_on_line(code))
      sum += entries[i].letter->box.y1, ++count;
  return count > 0 ? sum / count : entries[at].letter->first_clump->baseline;
}

// The other letters of the word, or of its part between hyphens.
struct LETTERS_AROUND {
  std::size_t letters = 0, capitals = 0;
  std::size_t before = 0;  // right before it
};
LETTERS_AROUND letters_around(const std::vector<WORD_ENTRY>& entries, std::size_t at) {
  LETTERS_AROUND around;
  for (std::size_t i = 0; i < entries.size(); ++i) {
    if (i == at) continue;
    const u16 code = code_of(entries[i]);
    if (is_one_of(code, u"-/(")) {
      if (i > at) break;
      around = {};
    }
    if (i < at) around.before = ChrUIsAlpha(code) ? around.before + 1 : 0;
    around.letters += ChrUIsAlpha(code), around.capitals += ChrUIsUpper(code);
  }
  return around;
}

f64 middle_of(std::vector<i32> values, std::size_t enough = 8) {
  if (values.size() < enough) return 0;
  const auto middle = values.begin() + static_cast<std::ptrdiff_t>(values.size() / 2);
  std::ranges::nth_element(values, middle);
  return *middle;
}

// From which size on a word begins with a capital. Where a letter's tail lies says less than its height, so that the
// text around it, and what it was read as, count for more.
f64 least_capital(bool has_tail, FIRST_LETTER expected, bool was_capital) {
  struct WEIGHTS {
    f64 middle, small, capital, was_capital;
  };
  constexpr WEIGHTS ON_LINE{0.5, 0.2, -0.2, -0.2}, BELOW{0.6, 0.4, -0.1, -0.4};
  const WEIGHTS& weights = has_tail ? BELOW : ON_LINE;
  return weights.middle + (was_capital ? weights.was_capital : 0) +
         (expected == FIRST_LETTER::SMALL     ? weights.small
          : expected == FIRST_LETTER::CAPITAL ? weights.capital
                                              : 0);
}

// The letter without its accents. Empty where these touch it, as many typed ones do, and a small letter looks tall.
I2BOX body_of(const CHOSEN_WORD& word, std::size_t at) {
  const WORD_ENTRY& entry = word.reading.entries[at];
  I2BOX box = entry.letter->box;
  if (!(letter_shape(code_of(entry)) & MARK_ABOVE)) return box;
  const PARTS_ABOVE parts = letter_parts_above(*entry.letter, word.region.clumps);
  if (parts.count == 0 || ChrUIsLower(code_of(entry))) return {};
  box.y0 = static_cast<i16>(parts.body_top);
  return box;
}

}  // namespace

TYPED_CASE::TYPED_CASE(std::span<POLY_REGN* const> regions) {
  for_chosen_words(regions, [this](const CHOSEN_WORD& word) {
    if (const i32 pitch = pitch_of(word.alternative); pitch >= 0) machine_for(pitch).note(word.reading);
  });
  for (MACHINE& machine : machines_) machine.settle();
  std::erase_if(machines_, [](const MACHINE& machine) { return machine.tall_height <= 0; });
}

TYPED_CASE::MACHINE& TYPED_CASE::machine_for(i32 pitch) {
  constexpr i32 PARTS = 16;  // of the pitch, by which lines of one machine differ
  for (MACHINE& machine : machines_)
    if (PARTS * std::abs(machine.pitch - pitch) <= pitch) return machine;
  return machines_.emplace_back(MACHINE{.pitch = pitch});
}

void TYPED_CASE::MACHINE::note(const WORD_CHOICE& reading) {
  for (const WORD_ENTRY& entry : reading.entries) {
    const u16 code = code_of(entry);
    if (!code) continue;
    const I2BOX& box = entry.letter->box;
    if (is_small_of_own_shape(code)) small.push_back(box.height());
    if (is_tall_of_own_shape(code)) tall.push_back(box.height());
    capitals += is_tall_of_own_shape(code) && ChrUIsUpper(code);
    if ((letter_shape(code) & EDGES) == (TOP_AT_SMALL | FOOT_BELOW))
      below.push_back(box.y1 - entry.letter->first_clump->baseline);
  }
  note_inner_tails(reading.entries);
}

// Inside a word no capital is to be expected, so that its letters show where their type stands.
void TYPED_CASE::MACHINE::note_inner_tails(const std::vector<WORD_ENTRY>& entries) {
  for (std::size_t i = 2; i < entries.size(); ++i) {
    const std::size_t type = type_with_tail(code_of(entries[i]));
    if (type == WITH_TAIL.npos || !ChrUIsLower(code_of(entries[i - 1])) || !ChrUIsLower(code_of(entries[i - 2])))
      continue;
    const I2BOX& box = entries[i].letter->box;
    tails[type].push_back(static_cast<i32>(box.y0 + box.y1 - 2 * baseline_beside(entries, i)));
  }
}

void TYPED_CASE::MACHINE::settle() {
  constexpr f64 OF_A_CAPITAL = 0.75;
  constexpr std::size_t FEW_SMALL = 8, FEW_TAILS = 3;
  small_height = middle_of(small), tall_height = middle_of(tall), descent = middle_of(below);
  has_only_capitals = capitals > FEW_SMALL * small.size();
  if (small_height <= 0) small_height = OF_A_CAPITAL * tall_height;
  // A type stands off its line with both of its letters.
  for (std::size_t type = 0; type < tail.size(); ++type) {
    const f64 own = middle_of(tails[type], FEW_TAILS);
    tail[type] = own != 0 ? own : descent - small_height;
  }
}

u16 TYPED_CASE::settle(const CHOSEN_WORD& word, std::size_t at, FIRST_LETTER expected) const {
  constexpr f64 SURE = 0.15;
  const std::vector<WORD_ENTRY>& entries = word.reading.entries;
  const u16 code = code_of(entries[at]), lower = ChrUConv2Lower(code), upper = ChrUConv2Upper(code);
  const bool is_alike = is_alike_on_line(lower) || is_alike_below(lower);
  const i32 pitch = is_alike ? pitch_of(word.alternative) : -1;
  if (pitch < 0 || machines_.empty()) return code;
  const auto distance = [pitch](const MACHINE& other) { return std::abs(other.pitch - pitch); };
  const MACHINE& machine = *std::ranges::min_element(machines_, {}, distance);
  const std::optional<f64> size = machine.size_of(body_of(word, at), lower, baseline_beside(entries, at));
  const auto [letters, capitals, before] = letters_around(entries, at);
  // Dirt makes small letters taller, and letters with a tail are hard to place, so that the others count, too.
  if (letters > 1 && 2 * capitals > letters) return size.value_or(1) > SURE ? upper : lower;
  if (machine.has_only_capitals && size.value_or(1) > 0.5 - SURE) return upper;
  const bool behind_small = before > 0 && ChrUIsLower(code_of(entries[at - 1]));
  if (behind_small && (is_alike_below(lower) || size.value_or(0) < 1 - SURE)) return lower;
  if (!size || (before > 0 && std::abs(*size - 0.5) < SURE)) return code;
  if (before > 0) return *size < 0.5 ? lower : code;
  if (at > 1) expected = FIRST_LETTER::EITHER;  // behind a hyphen; a quote may stand before the first one
  return *size > least_capital(is_alike_below(lower), expected, ChrUIsUpper(code)) ? upper : lower;
}

// From 0, a small letter, to 1, a capital.
std::optional<f64> TYPED_CASE::MACHINE::size_of(const I2BOX& box, u16 lower, f64 baseline) const {
  constexpr f64 LEAST_DIFFERENCE = 3;  // pixels
  const f64 difference = tall_height - small_height, above_small = box.height() - small_height;
  if (box.is_empty() || small_height <= 0 || difference < LEAST_DIFFERENCE || above_small > 1.5 * difference)
    return std::nullopt;
  if (is_alike_on_line(lower)) return above_small / difference;
  // What lacks its tail, or its top, has no place.
  if (!is_alike_below(lower) || descent <= 0 || above_small < difference / 2) return std::nullopt;
  const f64 usual = tail[type_with_tail(lower)];
  return (box.y0 + box.y1 - 2 * baseline - usual) / (-tall_height - (descent - small_height));
}

}  // namespace zenk
