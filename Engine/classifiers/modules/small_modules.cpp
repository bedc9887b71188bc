/*
 * Two readers that use the classify_parts entry and never look at pixels. One looks the letter up
 * among the known letters of a PDF, the other judges by box size or by the shape of the first
 * clump. Each appends exactly one candidate with score 0, a reject if it knows no better.
 */
#include <algorithm>
#include <memory>

#include "Core/ocrclass/letters/clump_shape.h"
#include "Core/ocrclass/places/box_grid.h"
#include "Core/ocrclass/records/letter.h"
#include "Engine/classifiers/modules/modules.h"

namespace zenk {

namespace {

using PDF_LETTERS = BOX_GRID<const KNOWN_LETTER_BOX>;

constexpr i32 CERTAIN = 0;  // score

// The share of a PDF letter that lies in the box.
f32 covered_share(const KNOWN_LETTER_BOX& letter, const I2BOX& box) {
  const I2BOX own = grid_box(letter);
  const i32 width = std::min(own.x1, box.x1) - std::max(own.x0, box.x0),
            height = std::min(own.y1, box.y1) - std::max(own.y0, box.y0);
  const i32 area = own.width() * own.height();
  // Both sides are tested because two negative ones, from boxes that lie apart diagonally, would
  // multiply to a positive area. A letter of 10 by 20 with 6 by 20 inside the box has a share of
  // 0.6.
  return width > 0 && height > 0 && area > 0 ? static_cast<f32>(width * height) / static_cast<f32>(area) : 0.0f;
}

void read_pdf_letter(const PDF_LETTERS& letters, const LETTER_TO_READ& letter, CHOICE_LIST& found) {
  constexpr u16 FIRST_CHARACTER = ' ';
  u16 code = CODE_REJECT;
  // More than half of the known letter must lie in the box; of equal shares the first stays.
  f32 largest = 0.5f;
  for (const KNOWN_LETTER_BOX* known : letters.overlapping(letter.letter.box)) {
    const f32 share = covered_share(*known, letter.letter.box);
    if (share <= largest) continue;
    largest = share;
    // A code below the space still raises `largest`, but leaves the character found so far.
    if (known->code >= FIRST_CHARACTER) code = known->code;
  }
  found.append_at_end(new CHOICE(choice_init(CHOICE::PDF, CERTAIN, code)));
}

i32 read_rough_shape(const LETTER_TO_READ& letter, std::span<POLY_STEP* const>, CHOICE_LIST& found) {
  constexpr i32 DOT = 12;  // pixels; smaller ones are dots
  const LETTER_REC& record = letter.letter;
  // Holds only for a letter without a clump: otherwise the clump's shape replaces it.
  u16 code = record.box.width() < DOT && record.box.height() < DOT ? u16{'.'} : u16{CODE_REJECT};
  if (record.first_clump) code = clump_shape_code(*record.first_clump);
  found.append_at_end(new CHOICE(choice_init(CHOICE::ARABIC, CERTAIN, code)));
  return 1;
}

}  // namespace

CLASSIFIER_ENTRIES pdf_module(const CLetterCont& letters) {
  // The entry's lambda shares ownership, so the grid lives as long as the entries do.
  const auto grid = std::make_shared<PDF_LETTERS>();
  grid_build_boxes(*grid, letters.letters());
  return {.control = [](const CLASSIFIER_SETTINGS&) { return u32{CHOICE::PDF}; },
          .classify_parts =
              [grid](const LETTER_TO_READ& letter, std::span<POLY_STEP* const>, CHOICE_LIST& found) {
                read_pdf_letter(*grid, letter, found);
                return 1;
              }};
}

CLASSIFIER_ENTRIES dummy_module() {
  return {.control = [](const CLASSIFIER_SETTINGS&) { return u32{CHOICE::ARABIC}; },
          .classify_parts = read_rough_shape};
}

}  // namespace zenk
