/*
 * Puts placeholder letters into a page's text where pictures lie within it. Pictures below text
 * regions are gathered from the outline tree, then tried one by one: first as the content of empty
 * table cells, which are merged if the picture spans several, and otherwise as a letter in a line
 * of a flow zone. Both ways edit the page's one letter sequence, which is taken to be ordered by
 * zone and cell, so indices shift with each insertion and end marks have to move to whichever
 * letter now comes last.
 */
#include "Orvel/finish/picture_placeholders.h"

#include <algorithm>
#include <memory>
#include <optional>
#include <unordered_set>
#include <utility>
#include <vector>

#include "Core/ocrclass/records/region.h"

namespace zenk {
namespace {

bool is_space(const LETTER& letter) { return letter.code == SPACE_CODE; }

// Zone, cell and whatever else is not set here come from the neighbouring letter, so it must be
// one from the place where the picture goes. Of its marks only the direction survives; the caller
// supplies the ends. Positions are clamped to 16 bits: a left of -5 becomes 0.
LETTER placeholder_like(const LETTER& letter, const tagRECT& box, u32 marks) {
  LETTER picture = letter;
  picture.left = static_cast<u16>(std::clamp(box.left, 0, 0xFFFF));
  picture.top = static_cast<u16>(std::clamp(box.top, 0, 0xFFFF));
  picture.width = static_cast<u16>(std::max(box.width(), 0));
  picture.height = static_cast<u16>(std::max(box.height(), 0));
  picture.code = PICTURE_PLACEHOLDER;
  picture.leader_kind = 0, picture.spaces = 0, picture.alternatives = 0, picture.line_start = 0;
  picture.marks = static_cast<u16>((letter.marks & MARK_DIRECTION) | marks);
  return picture;
}

// The only zone that passes the test and is no picture itself.
template <class TEST>
std::optional<int> only_zone(const CPage& page, TEST&& holds) {
  std::optional<int> found;
  for (int i = 0; i < page.OCRZoneCount(); ++i) {
    if (!holds(page.OCRZone(i))) continue;
    // A second match makes the choice ambiguous, and a graphic zone that matches rules out the
    // others too; either gives no zone.
    if (found || page.OCRZone(i).type == WT_GRAPHIC) return std::nullopt;
    found = i;
  }
  return found;
}

// Shared edges count as inside.
bool contains(const tagRECT& rect, const I2BOX& box) {
  return rect.left <= box.x0 && rect.top <= box.y0 && box.x1 <= rect.right && box.y1 <= rect.bottom;
}

// --- Cells ---

// The picture without its edges: it may reach over a rule a little.
tagRECT core_of(const CPage& page, const I2BOX& box) {
  tagSIZE dpi;
  if (GetImgDPI(page, IMAGE_PAGE_PARSE, dpi) != ERR_OK) dpi = {300, 300};
  // The margin is a tenth of an inch but at most a twentieth of the side: at 300 dpi a box 400
  // wide loses 20 pixels on the left and right, one 1000 wide loses 30.
  const i32 x = std::min(dpi.cx / 10, box.width() / 20), y = std::min(dpi.cy / 10, box.height() / 20);
  return {box.x0 + x, box.y0 + y, box.x1 - x, box.y1 - y};
}

// A side is inner if it is not on the edge of the merged rectangle. It needs both a width and a
// style to count as a rule. The order left, top, right, bottom is that of the side arrays.
bool has_rule_inside(const CELL_INFO& cell, const tagRECT& merged) {
  const tagRECT& r = cell.rect;
  const bool is_inner[] = {r.left != merged.left, r.top != merged.top, r.right != merged.right,
                           r.bottom != merged.bottom};
  for (int side = 0; side < 4; ++side)
    if (is_inner[side] && cell.side_width[side] != 0 && cell.side_style[side] != 0) return true;
  return false;
}

// The first of the cells takes the place of all.
void merge_cells(CZone& zone, const std::vector<int>& taken, const tagRECT& merged) {
  // `taken` must be ascending, since `next` walks through it along with the cells. For 2, 3 and 5,
  // cell 2 gets the merged rectangle, 3 and 5 are dropped, and 4 becomes 3. Letters are not
  // renumbered here; the caller has to do that.
  std::vector<CELL_INFO> cells;
  CELL_INFO cell;
  std::size_t next = 0, whole = 0;
  for (int i = 0; zone.table->GetCellInfo(i, cell); ++i) {
    const bool is_taken = next < taken.size() && taken[next] == i;
    if (is_taken && next++ > 0) {
      // A side of the whole is that of the cells along it.
      for (const auto& [side, inner, outer] : {std::tuple(0, cell.rect.left, merged.left),
                                               {1, cell.rect.top, merged.top},
                                               {2, cell.rect.right, merged.right},
                                               {3, cell.rect.bottom, merged.bottom}})
        if (inner == outer) {
          // Where several cells lie along one outer side, the last of them decides how it looks.
          cells[whole].side_width[side] = cell.side_width[side];
          cells[whole].side_style[side] = cell.side_style[side];
          cells[whole].side_colour[side] = cell.side_colour[side];
        }
      continue;
    }
    if (is_taken) whole = cells.size(), cell.rect = merged;
    cells.push_back(cell);
  }
  zone.table = std::make_shared<CTable>(std::move(cells), zone.table->row_edges(), zone.table->column_edges());
}

}  // namespace

// Widened before multiplying, as 50000 by 50000 would already overflow 32 bits.
i64 rect_box_overlap_area(const tagRECT& rect, const I2BOX& box) {
  const tagRECT shared = intersection(rect, to_rect(box));
  return shared.is_empty() ? 0 : i64{shared.width()} * shared.height();
}

// Adds up the overlap with the zone's single rectangles; a place covered by two of them would
// count twice.
i64 zone_box_overlap_area(const CZone& zone, const I2BOX& box) {
  i64 area = 0;
  for (const tagRECT& rect : zone.rects) area += rect_box_overlap_area(rect, box);
  return area;
}

// Returns the index of the one cell that now lies under the box, or -1 if the cells there cannot
// be joined. All checks come before the first change, so after -1 the zone and the letters are as
// before, though `merged` may have been written. On success `merged` is in page coordinates and
// `position` is where a letter of that cell belongs.
int merge_cells_under_box(CPage& page, int index, const I2BOX& box, tagRECT& merged, int& position) {
  CZone& zone = page.OCRZone(index);
  const tagRECT core = core_of(page, box);
  std::vector<int> taken;
  i64 area = 0;
  CELL_INFO cell;
  for (int i = 0; zone.table->GetCellInfo(i, cell); ++i) {
    // Cell rectangles are relative to the zone, the picture's box to the page.
    const tagRECT on_page{cell.rect.left + zone.rect.left, cell.rect.top + zone.rect.top,
                          cell.rect.right + zone.rect.left, cell.rect.bottom + zone.rect.top};
    if (on_page.left > core.right || core.left > on_page.right || on_page.top > core.bottom ||
        core.top > on_page.bottom)
      continue;
    if (cell.type != 0) return -1;
    merged = taken.empty() ? cell.rect : united(merged, cell.rect);
    area += i64{cell.rect.width()} * cell.rect.height();
    taken.push_back(i);
  }
  // The cells must fill their common rectangle. Two of 100 by 50 side by side give 10000 on both
  // counts; three in an L give 15000 against 20000 and are refused.
  if (taken.empty() || area != i64{merged.width()} * merged.height()) return -1;
  std::vector<LETTER>& letters = page.GetLetters().letters();
  // Cells that already hold letters are not taken. The binary search works because `taken` was
  // filled in ascending order.
  for (const LETTER& letter : letters)
    if (letter.zone == index && std::ranges::binary_search(taken, static_cast<int>(letter.cell))) return -1;
  for (const int i : taken)
    if (zone.table->GetCellInfo(i, cell) && has_rule_inside(cell, merged)) return -1;

  const int first = taken.front();
  if (taken.size() > 1) merge_cells(zone, taken, merged);
  for (LETTER& letter : letters) {
    if (letter.zone != index) continue;
    // Counts the merged cells before the letter's own; all but the first of them have vanished.
    // With 2, 3 and 5 merged, a letter of cell 4 has two before it and moves to 3, one of cell 6
    // has three and moves to 4. This must match the order that `merge_cells` produced.
    const auto before = std::ranges::upper_bound(taken, static_cast<int>(letter.cell)) - taken.begin();
    if (before > 1) letter.cell -= static_cast<u32>(before - 1);
  }
  const auto follows = [&](const LETTER& letter) {
    return letter.zone > index || (letter.zone == index && static_cast<int>(letter.cell) > first);
  };
  // The first letter of a later cell or zone, or the end of the text if none follows.
  position = static_cast<int>(std::ranges::find_if(letters, follows) - letters.begin());
  merged = {merged.left + zone.rect.left, merged.top + zone.rect.top, merged.right + zone.rect.left,
            merged.bottom + zone.rect.top};
  return first;
}

bool place_picture_in_cell(CPage& page, const POLY_REGN& picture) {
  const I2BOX& box = picture.box;
  const std::optional<int> zone = only_zone(page, [&box](const CZone& z) { return contains(z.rect, box); });
  if (!zone || page.OCRZone(*zone).type != WT_TABLE || !page.OCRZone(*zone).table) return false;
  CLetterCont& text = page.GetLetters();
  // Without a letter in the zone there would be none to copy the placeholder's zone and other
  // properties from.
  const bool has_letters = std::ranges::any_of(text.letters(), [&](const LETTER& l) { return l.zone == *zone; });
  tagRECT cell;
  int at = 0;
  const int first = has_letters ? merge_cells_under_box(page, *zone, box, cell, at) : -1;
  if (first < 0) return false;

  std::vector<LETTER>& letters = text.letters();
  const auto is_of_zone = [&](int i) { return i >= 0 && i < text.Count() && letters[i].zone == *zone; };
  // If the letter at the position is not of this zone, the new cell comes after all of the zone's
  // letters, and the one before is its last. It is a copy, since the insertions below move the
  // letters.
  const LETTER beside = letters[is_of_zone(at) ? at : at - 1];
  LETTER filling = placeholder_like(beside, intersection(to_rect(box), cell), MARK_WORD_END | MARK_LAYOUT_END);
  filling.cell = static_cast<u32>(first);
  LETTER gap = filling;
  // A space of no width at the picture's right edge closes the cell: it carries the line and cell
  // ends, while the picture itself only ends a word.
  gap.left = static_cast<u16>(right_of(filling)), gap.width = 0, gap.code = SPACE_CODE, gap.spaces = 1;
  gap.marks = static_cast<u16>((filling.marks & MARK_DIRECTION) | MARK_LINE_END | MARK_CELL_END | MARK_LAYOUT_END);
  // What ended with the letter before ends with the picture now.
  if (is_of_zone(at - 1) && !is_of_zone(at)) {
    constexpr u16 OUTER = MARK_ZONE_END | MARK_PAGE_END;
    gap.marks |= letters[at - 1].marks & OUTER;
    letters[at - 1].marks &= static_cast<u16>(~OUTER);
  }
  tagRECT before, here;
  // Fetched after the merge, which may have put a new table into the zone.
  const CTable& table = *page.OCRZone(*zone).table;
  // The row's end moves on only if the letter before is in a cell with the same top; otherwise it
  // closes an earlier row and keeps its mark.
  if (is_of_zone(at - 1) && letters[at - 1].marks & MARK_ROW_END && table.GetCellRect(first, here) &&
      table.GetCellRect(static_cast<int>(letters[at - 1].cell), before) && before.top == here.top) {
    gap.marks |= MARK_ROW_END;
    letters[at - 1].marks &= static_cast<u16>(~MARK_ROW_END);
  }
  text.InsertLetter(at, filling);
  text.InsertLetter(at + 1, gap);
  return true;
}

void insert_placeholder_before(CPage& page, const I2BOX& box, int letter) {
  CLetterCont& text = page.GetLetters();
  LETTER& next = text.letters().at(static_cast<std::size_t>(letter));
  LETTER picture = placeholder_like(next, to_rect(box), MARK_WORD_END);
  // The picture now begins the line if the letter did. This has to happen before the insertion,
  // after which `next` may no longer refer to a valid letter.
  picture.line_start = std::exchange(next.line_start, u8{0});
  text.InsertLetter(letter, picture);
}

void insert_placeholder_after(CPage& page, const I2BOX& box, int letter) {
  CLetterCont& text = page.GetLetters();
  LETTER& last = text.letters().at(static_cast<std::size_t>(letter));
  // Read before the outer ends are cleared from the letter, so that the placeholder can take them
  // over.
  const u16 ends = last.marks & MARK_ENDS;
  last.marks &= static_cast<u16>(~MARK_OUTER_ENDS);
  text.InsertLetter(letter + 1, placeholder_like(last, to_rect(box), ends | MARK_WORD_END));
}

// Looks for the zone's single line at the picture's height and the letters on either side of the
// picture. Nothing changes if there is no such line, if a second one also reaches the box, or if a
// neighbour touches the picture.
bool insert_placeholder_in_line(CPage& page, int zone, const I2BOX& box) {
  constexpr u16 LINE_ENDS = MARK_LINE_END | MARK_ZONE_END | MARK_CELL_END;
  constexpr i32 LEAST_GAP = 8;  // parts of the picture's height
  CLetterCont& text = page.GetLetters();
  std::vector<LETTER>& letters = text.letters();
  int previous = -1, next = -1;
  bool has_line = false;
  for (int i = 0; i < text.Count(); ++i) {
    const LETTER& first = letters[i];
    // Height is tested on the letter that opens the walk; the inner loop then takes the rest up to
    // the line's end, whatever their height.
    if (first.zone != zone || first.top + first.height < box.y0 || first.top > box.y1) continue;
    if (has_line) return false;
    has_line = true;
    for (;; ++i) {
      const LETTER& letter = letters[i];
      if (!is_space(letter)) {
        if (letter.left < box.x0)
          previous = i;
        else if (next < 0)
          next = i;
      }
      if (letter.marks & LINE_ENDS || i + 1 == text.Count()) break;
    }
  }
  // For a picture 80 high, a gap must be wider than 10 to be given a space.
  const auto is_gap = [&box](i32 from, i32 to) { return to - from > box.height() / LEAST_GAP; };
  if (!has_line || (previous >= 0 && right_of(letters[previous]) >= box.x0) ||
      (next >= 0 && letters[next].left <= box.x1))
    return false;
  if (next >= 0) {
    const int gap = next - 1;
    // A space before the next letter, in the same zone and cell, means that the picture falls into
    // a gap between words, which must be divided around it.
    const bool is_split =
        gap >= 0 && is_space(letters[gap]) && letters[gap].zone == zone && letters[gap].cell == letters[next].cell;
    insert_placeholder_before(page, box, next);
    // The placeholder took index `next`, so the letter that was there is one further on.
    const i32 next_left = letters[next + 1].left;
    if (!is_split) {  // it begins the line
      if (is_gap(box.x1, next_left)) text.InsertSpace(next + 1, static_cast<u16>(box.x1), 1, false);
      return true;
    }
    const LETTER whole = text.letters()[gap];
    const i32 end = std::max(right_of(whole), next_left);  // those of drawn pages only tell where they begin
    if (is_gap(box.x1, end)) {
      // A gap from 100 to 200 with a picture from 130 to 160 becomes a space of 30 before it and
      // one of 40 behind it.
      LETTER behind = whole;
      behind.left = static_cast<u16>(box.x1), behind.width = static_cast<u16>(end - box.x1);
      text.InsertLetter(next + 1, behind);
    }
    if (whole.left < box.x0)
      text.letters()[gap].width = static_cast<u16>(box.x0 - whole.left);
    else
      text.DeleteLetter(gap);
    return true;
  }
  if (previous < 0) return true;
  if (letters[previous].marks & LINE_ENDS || previous + 1 >= text.Count()) {
    const i32 end = right_of(letters[previous]);
    insert_placeholder_after(page, box, previous);
    // Goes in at the placeholder's index and pushes it on, so the order is letter, space, picture,
    // with the line's ends on the picture.
    if (is_gap(end, box.x0)) text.InsertSpace(previous + 1, static_cast<u16>(end), 1, false);
    return true;
  }
  LETTER& gap = letters[previous + 1];
  if (!is_space(gap) || gap.width != 0) return true;
  // The space of no width stays behind the picture and now starts at its right edge. It is moved
  // first because the insertion may invalidate the reference.
  gap.left = static_cast<u16>(box.x1);
  insert_placeholder_after(page, box, previous);
  return true;
}

bool place_picture_in_flow(CPage& page, const POLY_REGN& picture) {
  const I2BOX& box = picture.box;
  const i64 area = i64{box.width()} * box.height();
  // Besides the bounding rectangle, the zone's single rectangles must cover the whole box, which
  // matters for zones that are not plain rectangles.
  const std::optional<int> zone =
      only_zone(page, [&](const CZone& z) { return contains(z.rect, box) && zone_box_overlap_area(z, box) >= area; });
  return zone && page.OCRZone(*zone).type == WT_FLOW && insert_placeholder_in_line(page, *zone, box);
}

void place_pictures_in_text(CPage& page, POLY_LIST& outline_tree, std::span<POLY_REGN* const> text_blocks,
                            std::span<POLY_REGN* const> nontext_blocks) {
  constexpr i32 LEAST_SIDE = 9;
  if (text_blocks.empty()) return;
  const std::unordered_set<const POLY_BASE*> blocks(nontext_blocks.begin(), nontext_blocks.end());
  std::unordered_set<const POLY_BASE*> in_text;  // nodes below a region of text
  std::vector<const POLY_REGN*> pictures;
  for (POLY_BASE* top : outline_tree)
    poly_tree_visit(*top, [&](POLY_BASE& node) {
      const POLY_REGN* region = as_region(&node);
      const POLY_REGN* above = as_region(node.parent);
      // A node counts as in text at any depth below a text region. This relies on parents being
      // visited before their children, and only nodes with children need remembering.
      const bool lies_in_text = (above && above->type == TEXT_REGN) || in_text.contains(node.parent);
      if (lies_in_text && !node.children.empty()) in_text.insert(&node);
      // Pictures that are blocks of their own are left out, as are those with a side under 9
      // pixels.
      if (region && lies_in_text && (region->type == GRAPHIC_REGN || region->type == PICTURE_REGN) &&
          std::min(node.box.width(), node.box.height()) >= LEAST_SIDE && !blocks.contains(&node))
        pictures.push_back(region);
    });
  // Placed only after the visit is over. A failed try at a cell leaves the text as it was, so the
  // flow can still be tried.
  for (const POLY_REGN* picture : pictures)
    if (!place_picture_in_cell(page, *picture)) place_picture_in_flow(page, *picture);
}

}  // namespace zenk
