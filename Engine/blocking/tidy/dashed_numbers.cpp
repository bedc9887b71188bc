/*
 * Looks for a small text of one line with a dash on either side, and merges the three into one
 * text. find_pieces() only collects candidates, so that join_dashed_number() can count them before
 * it changes anything.
 */
#include "Engine/blocking/tidy/dashed_numbers.h"

#include <vector>

#include "Core/ocrclass/places/box_index.h"
#include "Engine/blocking/lines/dashed_number.h"
#include "Engine/blocking/tidy/regions/region_merge.h"

namespace zenk {

namespace {

struct PIECES {
  POLY_REGN *figures, *left, *right;
};

bool is_free_line(const POLY_REGN& text) { return text.lines.size() == 1 && text.text_state == STATE_UNDECIDED; }

// At 300 dpi the height must be 25 to 75 pixels, and a text 30 high may be up to 60 wide.
bool may_be_figures(const POLY_REGN& text, i32 dpi) {
  constexpr i32 LOWEST = 12, HIGHEST = 4;  // shares of an inch
  const i32 width = text.box.width(), height = text.box.height();
  return is_free_line(text) && LOWEST * height >= dpi && HIGHEST * height <= dpi && width <= 2 * height;
}

std::vector<PIECES> find_pieces(const REGION_LIST& texts, i32 dpi) {
  BoxIndex index;
  // Other texts get an empty box instead of being left out, so that an index number is also the
  // position in the list.
  index.assign(static_cast<i32>(texts.size()), [&](i32 i) {
    const POLY_REGN& text = *texts[static_cast<std::size_t>(i)];
    return is_free_line(text) ? I2BOX(text.box) : I2BOX();
  });
  std::vector<PIECES> found;
  for (POLY_REGN* text : texts) {
    if (!may_be_figures(*text, dpi)) continue;
    const I2BOX& box = text->box;
    PIECES pieces{text, nullptr, nullptr};
    I2BOX around = box;
    around.x0 = static_cast<i16>(box.x0 - DASH_GAP * box.height()),
    around.x1 = static_cast<i16>(box.x1 + DASH_GAP * box.height());
    index.for_each(around, [&](i32 i) {
      POLY_REGN* const other = texts[static_cast<std::size_t>(i)];
      // If several dashes stand on one side, the last one visited is kept.
      if (is_dash_beside(other->box, box)) (other->box.x0 < box.x0 ? pieces.left : pieces.right) = other;
    });
    if (pieces.left && pieces.right) found.push_back(pieces);
  }
  return found;
}

}  // namespace

void join_dashed_number(REGION_LIST& texts, i32 dpi, bool one_line_regions) {
  const std::vector<PIECES> found = find_pieces(texts, dpi);
  if (found.size() != 1) return;  // a table has many
  // The pieces are pointers, not positions, because each merge shortens the list.
  const auto [figures, left, right] = found.front();
  merge_regions(*figures, *left, texts, one_line_regions);
  merge_regions(*figures, *right, texts, one_line_regions);
}

}  // namespace zenk
