#include "Engine/words/repair/edge_marks.h"

#include <algorithm>
#include <vector>

#include "Core/ocrclass/records/candidate.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/word_lattice.h"
#include "Engine/words/readings/chosen_text.h"
#include "host/text/characters.h"

namespace zenk {

namespace {

bool is_apostrophe(const WORD_ENTRY& entry) {
  const u16 code = code_of(entry);
  return code == '\'' || code == 0x2018 || code == 0x2019;
}
bool is_letter(const WORD_ENTRY& entry) { return ChrUIsAlpha(code_of(entry)); }

bool parts_sentence(u16 code) { return code == ',' || code == ':' || code == ';'; }

// Of its box, in squares of the x-height; 0 unknown.
f32 size_of(const WORD_ENTRY& entry) {
  const CLUMP& clump = *entry.letter->first_clump;
  const auto x_height = static_cast<f32>(clump.baseline - clump.x_line);
  const I2BOX& box = entry.letter->box;
  return x_height > 0 ? static_cast<f32>(box.width() * box.height()) / (x_height * x_height) : 0;
}

// An apostrophe rises above the small letters.
bool hangs_low(const WORD_ENTRY& entry) { return entry.letter->box.y0 >= entry.letter->first_clump->x_line; }

// The middle size of those inside words; 0 when there are too few.
f32 usual_apostrophe(std::span<POLY_REGN* const> regions) {
  constexpr std::size_t ENOUGH = 3;
  std::vector<f32> sizes;
  for_chosen_words(regions, [&sizes](const CHOSEN_WORD& word) {
    const std::vector<WORD_ENTRY>& entries = word.reading.entries;
    for (std::size_t i = 1; i + 1 < entries.size(); ++i)
      if (is_apostrophe(entries[i]) && is_letter(entries[i - 1]) && is_letter(entries[i + 1]))
        sizes.push_back(size_of(entries[i]));
  });
  if (sizes.size() < ENOUGH) return 0;
  const auto middle = sizes.begin() + std::ssize(sizes) / 2;
  std::ranges::nth_element(sizes, middle);
  return *middle;
}

}  // namespace

void drop_stray_edge_marks(std::span<POLY_REGN* const> regions) {
  constexpr f32 SMALL = 0.5f;
  const f32 usual = usual_apostrophe(regions);
  for_chosen_words(regions, [usual](const CHOSEN_WORD& word) {
    WORD_CHOICE& reading = word.reading;
    if (reading.entries.size() < 3) return;
    const std::size_t last = reading.entries.size() - 1;
    const auto is_stray = [&](std::size_t mark, std::size_t beside) {
      const WORD_ENTRY& entry = reading.entries[mark];
      return is_letter(reading.entries[beside]) && is_apostrophe(entry) &&
             (size_of(entry) < SMALL * usual || hangs_low(entry));
    };
    const bool has_stray_end = is_stray(last, last - 1);
    // No small word begins with a comma; before others one may stand for its own.
    if (is_stray(0, 1) || (code_of(reading.entries[0]) == ',' && ChrUIsLower(code_of(reading.entries[1]))))
      read_letter_as(reading, 0, CODE_NULL, CHOICE::EDGE_MARKS);
    // Nor does one end with two such marks.
    const bool has_two_ends = parts_sentence(code_of(reading.entries[last])) &&
                              parts_sentence(code_of(reading.entries[last - 1])) &&
                              is_letter(reading.entries[last - 2]);
    if (has_stray_end || has_two_ends) read_letter_as(reading, last, CODE_NULL, CHOICE::EDGE_MARKS);
  });
}

}  // namespace zenk
