// Ready-made pages: what a reader meets in offices, papers and books, for tests, benchmarks and samples.
//
// Each is an ordinary Page, so a caller may add to it before it is drawn.
#pragma once

#include <span>

#include "drawn/drawn_page.h"

namespace zenk::drawn {

// A handsome page for people to try: a title, two columns, a picture with its caption, a list and a table.
Page report_page();
// One to four columns below a heading, with a picture that they flow around, its caption, a table, side notes and a
// page number.
Page columns_page(i32 columns, u32 seed = 1);
// A newspaper's front page: headings of many sizes, light letters on dark ground, photographs, rules between columns.
Page news_page(u32 seed = 1);
// One large table. A shift of 5 points puts the letters onto the rules, more lets them cross.
Page table_page(const Stroke& stroke = {}, f64 text_shift = 0, u32 seed = 1);
// A landscape card to look things up: three columns of small tables below headings, open on their sides. Their letters
// stand on the rules below them, or touch those above when the shift is negative.
Page reference_page(f64 text_shift = 0, u32 seed = 1);
// Labels, fields with combs, boxes to tick, underlined words.
Page form_page(const Stroke& stroke = {}, u32 seed = 1);
// A typewritten letter without anything but text.
Page letter_page(u32 seed = 1);
// A draft with wide spacing for remarks between its lines. Word processors call 2.3 double and 1.7 one and a half.
Page manuscript_page(f64 leading = 2, u32 seed = 1);
// Lists with numbers, letters, bullets and dashes, which hang left of their texts.
Page list_page(u32 seed = 1);
// Columns of letters that stand one below the other, beside ordinary text.
Page vertical_page(u32 seed = 1);
// Text that lies on its side beside what it belongs to: a photograph's credit, the label along a table's edge, a note
// in the outer margin that runs down.
Page labels_page(u32 seed = 1);
// A photograph of about so many halftone dots, with a few lines of text.
Page halftone_page(i32 dots = 100000, u32 seed = 1);
// Text on grey: a heading in a band, a framed story, a table with every second row tinted, a form's strips of labels;
// beside them plain text and a photograph. So many halftone dots to the inch.
Page tints_page(f64 tone = 0.2, f64 screen = 85, u32 seed = 1);
// Tables without rules whose columns and heads stand on grey in turn: four of different tones, below a line of text
// each.
Page shaded_tables_page(f64 screen = 85, u32 seed = 1);
// Coloured headings and words, boxes and tables with their fills, frames and rules in colour; no two pages have the
// same colours.
Page colours_page(u32 seed = 1);

struct SamplePage {
  const char* name;
  Page (*make)();
};
// All of them by name, as tools offer them.
std::span<const SamplePage> sample_pages();

}  // namespace zenk::drawn
