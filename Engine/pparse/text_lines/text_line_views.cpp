/*
 * Draws the lines, blocks or characters of a set as rectangles and numbers, to show what the
 * passes have made of them. Each shown set gets its view by title from show_parse_image_window,
 * and without a view nothing is drawn. `turned` picks the style, and the drawing helpers pass
 * boxes through on_page before they reach the view. The sets are only read, so a picture may be
 * asked for between passes.
 */
#include "Engine/pparse/text_lines/text_line_views.h"

#include "Engine/pparse/records/parse_views.h"
#include "thresholds/page_parse_thresholds.h"

namespace zenk {

namespace {

// How a set is drawn: horizontal and vertical text must tell apart where they lie upon each other.
struct STYLE {
  ViewColour line, xline, baseline, block, character, joined_character;
};
constexpr STYLE ALONG_LINES{ViewColour::green, ViewColour::yellow, ViewColour::cyan,
                            ViewColour::green, ViewColour::green,  ViewColour::red};
constexpr STYLE ACROSS_LINES{ViewColour::violet, ViewColour::orange, ViewColour::blue,
                             ViewColour::red,    ViewColour::cyan,   ViewColour::orange};

// Exchanging x and y undoes itself, so what turned the boxes also turns them back: {10, 20, 110,
// 40} becomes {20, 10, 40, 110}.
I2BOX on_page(const CL_SET& set, const I2BOX& box) { return set.turned ? transpose_box(box) : box; }

void draw_row(ParseView& view, const CL_SET& set, const I2BOX& line, i32 y, ViewColour colour) {
  // An unknown level is -1 and gets no stroke.
  if (y <= 0) return;
  // Built flat in the set's own coordinates and turned afterwards. In a turned set, level 30 of a
  // line from 10 to 110 thus runs down the page at x = 30.
  const I2BOX row = on_page(set, {line.x0, y, line.x1, y});
  view.line(row.top_left(), row.bottom_right(), colour);
}

void draw_lines(ParseView& view, const CL_SET& set, const STYLE& style) {
  for (const auto& line : set.lines) {
    // Absorbed lines stay in the list until it is compacted. TextMap::set_merged empties their box
    // in the map only, so the old one would still be drawn here.
    if (line->merged()) continue;
    const I2BOX box = on_page(set, line->box);
    view.rectangle(box, style.line);
    // Shown as stored: -1 is a unit that is still to be made anew.
    view.number(box.top_left(), line->size_unit, ViewColour::red);
    if (!(clumpline_display_lines & 2)) continue;
    draw_row(view, set, line->box, line->xline, style.xline);
    draw_row(view, set, line->box, line->baseline, style.baseline);
  }
}

void draw_blocks(ParseView& view, const CL_SET& set, const STYLE& style) {
  for (const auto& block : set.blocks) {
    for (const CL_LINE* line : block->lines) {
      // The switch values are bits, so 6 draws both characters and lines.
      if (clumpline_display_blocks & 4)
        for (const CL_CHAR* character : line->chars) view.rectangle(on_page(set, character->box), ViewColour::grey);
      if (clumpline_display_blocks & 2) view.rectangle(on_page(set, line->box), ViewColour::blue);
    }
    const I2BOX box = on_page(set, block->box);
    view.rectangle(box, style.block);
    constexpr i32 NEXT = 40;  // pixels from one number to the next
    i32 x = box.x0;
    // From left to right: with the box at x = 100 they stand at 100, 140 and 180, however wide the
    // block is.
    for (const i32 value : {block->line_size, block->line_height, block->line_gap}) {
      view.number({clamp_i16(x), box.y0}, value, style.block);
      x += NEXT;
    }
  }
}

void draw_chars(ParseView& view, const CL_SET& set, const STYLE& style) {
  // A character without clumps has nothing to show and is passed over. From two clumps on it takes
  // the colour for joined ones.
  for (const auto& character : set.chars)
    if (!character->clumps.empty())
      view.rectangle(on_page(set, character->box),
                     character->clumps.size() == 1 ? style.character : style.joined_character);
}

void show_clump_lines_transposed(ParseView& view, const CL_SET& set) { draw_lines(view, set, ACROSS_LINES); }
void show_clump_blocks_transposed(ParseView& view, const CL_SET& set) { draw_blocks(view, set, ACROSS_LINES); }

}  // namespace

void show_clump_lines(const char* title, const CL_SET& set) {
  ParseView* view = show_parse_image_window(title);
  if (!view) return;
  if (set.turned) {
    show_clump_lines_transposed(*view, set);
  } else {
    draw_lines(*view, set, ALONG_LINES);
  }
}
void show_clump_lines_both(const char* title, const CL_SET& page, const CL_SET& turned) {
  for (const CL_SET* set : {&page, &turned}) show_clump_lines(title, *set);
}

void show_clump_blocks(const char* title, const CL_SET& set) {
  ParseView* view = show_parse_image_window(title);
  if (!view) return;
  if (set.turned) {
    show_clump_blocks_transposed(*view, set);
  } else {
    draw_blocks(*view, set, ALONG_LINES);
  }
}
void show_clump_blocks_both(const char* title, const CL_SET& page, const CL_SET& turned) {
  for (const CL_SET* set : {&page, &turned}) show_clump_blocks(title, *set);
}

void show_block_overlaps(const CL_SET& page, const CL_SET& turned) {
  // The page's map is searched in page coordinates, so the turned box is exchanged first. The
  // first hit draws both sets whole and returns, so further overlaps do not draw them again.
  for (const auto& block : turned.blocks)
    if (page.block_map.any(transpose_box(block->box), [](const CL_BLOCK&) { return true; }))
      return show_clump_blocks_both("overlapping blocks", page, turned);
}

void show_clump_chars(const CL_SET& set) {
  if (ParseView* view = show_parse_image_window("characters"))
    draw_chars(*view, set, set.turned ? ACROSS_LINES : ALONG_LINES);
}
void show_clump_chars_both(const CL_SET& page, const CL_SET& turned) {
  for (const CL_SET* set : {&page, &turned}) show_clump_chars(*set);
}

}  // namespace zenk
