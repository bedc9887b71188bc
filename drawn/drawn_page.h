// Pages with known answers: draws a page from its description and tells where every letter, line, zone and rule stands.
//
// A Page says what is printed, a Scan how it was scanned. Lengths of a page are points (1/72 inch) from its upper left
// corner, y grows downwards; write `20 * mm` for millimetres. Nothing in the layout depends on the scan, so the same
// page can be had in any resolution, turned or dirty. Equal descriptions give equal pixels on every machine: only the
// fonts that are asked for are used, without hinting, and a missing one is an error.
//
//   drawn::Page page;
//   page.add(drawn::Text{.paragraphs = {{.text = "Total <u>amount</u>"}}, .columns = {{60, 60, 200, 100}}});
//   drawn::Drawing drawing = drawn::draw(page, {.dpi = 600, .skew = 1.5});
//
// draw() keeps no state between calls and may run on several threads at once.
#pragma once

#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "host/base/geometry.h"
#include "host/base/types.h"
#include "host/image/image.h"

namespace zenk::drawn {

constexpr f64 mm = 72 / 25.4;

struct Point {
  f64 x = 0, y = 0;
};
struct Area {
  f64 x = 0, y = 0, width = 0, height = 0;
};

// --- What is printed ---

struct Font {
  std::string family = "Liberation Serif";  // of fonts-liberation2 or fonts-dejavu, named in full
  f64 size = 10;                            // points
  bool bold = false, italic = false;

  bool operator==(const Font&) const = default;
};

enum class Align { justified, left, centre, right };

struct Paragraph {
  // UTF-8. <b>, <i>, <u> and <span size="..."> work as in Pango's markup, so < and & are written &lt; and &amp;. Soft
  // hyphens (U+00AD) mark where a word may be broken.
  std::string text;
  Font font;
  Align align = Align::justified;
  f64 leading = 1.2;     // from baseline to baseline, in font sizes
  f64 indent = 0;        // of every line, on the left
  f64 first_indent = 0;  // of the first line, beside `indent`
  f64 space_above = 0;   // not at the top of a column
  std::string label;     // a bullet or number, left of the first line, within `indent`
  bool heading = false;  // never the last line of a column
  RGB8 colour;           // light letters are cut out of what lies below them
};

// Where a line runs, and the next one lies. Stacked letters stand upright, one below the other.
enum class Direction {
  across,   // to the right; next line below
  down,     // downwards, letters turned clockwise; next line to the left
  up,       // upwards, letters turned counter-clockwise; next line to the right
  stacked,  // downwards; next line to the left
};

enum class ZoneKind { text, heading, caption, side_note, page_number, field, table, picture };

// Paragraphs that fill one column after the other, around the pictures, tables and panels that reach into a column.
// What finds no room is left out. Each column is a zone, or several where a picture parts it.
struct Text {
  std::vector<Paragraph> paragraphs;
  std::vector<Area> columns;
  ZoneKind kind = ZoneKind::text;
  Direction direction = Direction::across;
  // Distance that other texts keep from its columns. Negative: they do not mind it, and it gives way to what is around.
  f64 clearance = -1;
  i32 story = -1;  // texts that are read as one share a number; -1: it stands alone
};

enum class Pattern { solid, dashed, dotted, doubled };

struct Stroke {
  f64 width = 0.5;  // points; never thinner than a pixel
  Pattern pattern = Pattern::solid;
  f64 broken = 0;  // share of the length that is missing, in short gaps
  f64 rough = 0;   // how far the edges wander, in widths
  RGB8 colour;
};

struct Rule {
  Point from, to;
  Stroke stroke;
};

// Rows with a cell for each text; a paragraph's markup works here, too.
struct Table {
  Area area;
  std::vector<f64> shares;   // widths of the columns, in any unit; empty: all equal
  std::vector<f64> heights;  // the same of the rows
  std::vector<std::vector<std::string>> rows;
  Font font{.family = "Liberation Sans", .size = 9};
  std::vector<Align> aligns;  // of each column; left where there is none
  Stroke stroke;
  bool grid = true;                                     // false: only above and below the table and its first row
  bool sides = true;                                    // false: such a grid is open on the left and right
  bool shaded = false;                                  // a grey tone behind the first row
  f64 stripes = 0;                                      // tone behind every second row after it
  std::vector<std::vector<std::optional<RGB8>>> fills;  // colours behind the cells, row by row
  f64 screen = 85;                                      // halftone dots to the inch, of both
  f64 text_shift = 0;      // moves the text down from the middle of its row, onto the rule or across it
  f64 clearance = 3 * mm;  // distance that texts keep
};

// A field of a form, parted by short strokes, with a letter in each place.
struct Comb {
  Area area;
  i32 places = 10;
  std::string text;
  Font font{.family = "Liberation Mono", .size = 11};
  Stroke stroke;
  f64 teeth = 0.4;      // height of the strokes, as a share of the field's; 1 makes boxes
  bool framed = false;  // false: only the rule below
};

enum class Motif { landscape, machine, chart };

// A photograph, printed in halftone dots, or a line drawing.
struct Picture {
  Area area;
  Motif motif = Motif::landscape;
  f64 screen = 85;         // halftone dots to the inch
  f64 fade = 0;            // share of the ink that a pale print lacks; from 0.5 on no two dots touch
  u32 seed = 1;            // another landscape
  f64 clearance = 3 * mm;  // distance that texts keep; negative: they run across
};

// An area in one tone, behind what is added after it. Text whose columns lie inside stays there, others flow around.
struct Panel {
  Area area;
  f64 tone = 1;                // 1 black, 0 paper; halftone dots in between
  std::optional<RGB8> colour;  // in place of the tone
  f64 screen = 85;
  f64 clearance = 3 * mm;
};

using Element = std::variant<Text, Table, Comb, Picture, Panel, Rule>;

struct Page {
  f64 width = 210 * mm, height = 297 * mm;
  std::vector<Element> elements;  // in reading order; text lies on rules, rules on pictures and panels

  Page& add(Element element);
  Page& add_frame(const Area& area, const Stroke& stroke = {});
};

// --- How it was scanned ---

struct Scan {
  i32 dpi = 300;
  f64 skew = 0;        // degrees, clockwise, about the page's middle
  f64 specks = 0;      // share of the page's pixels that is dirt, in specks of 1 to 4 pixels
  f64 darkness = 0.5;  // below, thin strokes break; above, letters grow together. Between 0 and 1
  f64 black_edge = 0;  // points; width of the black stripe that a lid leaves on the left and below
  u32 seed = 1;        // of specks and damage to rules
  // For the grey and the colour image, which are made only where asked for.
  bool grey = false, colour = false;
  RGB8 paper{255, 255, 255};
  f64 shadow = 0;  // share of the light that is missing in the lower right corner
  f64 grain = 0;   // noise, in grey levels
  f64 blur = 0;    // deviation of a soft lens, in pixels
};

// --- The answers. All boxes are pixels of the scan, half open; indices point into the Drawing's lists ---

struct Letter {
  char32_t character = 0;
  tagRECT box;  // of exactly its ink, touching letters apart
  i32 word = 0, line = 0, zone = 0, font = 0;
  bool light = false;         // paper-coloured on a dark ground
  bool touches_rule = false;  // rule ink beside or below its own, corners included
  RGB8 colour;
  i32 bits = 0;  // where its pixels begin in Drawing::letter_bits
};

struct Word {
  tagRECT box;
  i32 line = 0, first_letter = 0, letters = 0;
};

struct Line {
  tagRECT box;
  i32 zone = 0, first_word = 0, words = 0;
  Point from, to;             // the baseline; of stacked letters the line through their middles
  f64 size = 0;               // of its largest font, in pixels
  i32 row = -1, column = -1;  // of a table's cell
  bool hyphenated = false;    // its last letter is a hyphen that parts a word
  bool ends_paragraph = false;
};

struct Zone {
  ZoneKind kind = ZoneKind::text;
  Direction direction = Direction::across;
  tagRECT box;
  std::vector<tagRECT> rects;  // the exact area, from top to bottom; narrow slices where the page is turned
  i32 first_line = 0, lines = 0;
  i32 story = -1;  // as its Text has it
};

enum class RuleKind { rule, underline, table, comb };

struct DrawnRule {
  RuleKind kind = RuleKind::rule;
  tagRECT box;
  Point from, to;  // ends of its middle line
  f64 width = 0;
  Pattern pattern = Pattern::solid;
  RGB8 colour;
};

// An area in one colour: a panel's, or behind a table's cell.
struct Fill {
  tagRECT box;
  RGB8 colour;
  i32 zone = -1, row = -1, column = -1;  // of a cell
};

// Turns points of the page into pixels of the scan.
struct Placing {
  f64 xx = 1, xy = 0, yx = 0, yy = 1, x0 = 0, y0 = 0;

  Point operator()(Point p) const { return {xx * p.x + xy * p.y + x0, yx * p.x + yy * p.y + y0}; }
  tagRECT bounds(const Area& area) const;
};

struct Drawing {
  CImage bw;                             // 1 bit: the four below together
  CImage text, rules, pictures, specks;  // 1 bit; what a letter shares with a rule is set in both
  CImage grey, colour;                   // 8 and 24 bit, empty unless asked for

  std::vector<Zone> zones;  // in reading order, like all below
  std::vector<Line> lines;
  std::vector<Word> words;
  std::vector<Letter> letters;  // without the spaces
  std::vector<DrawnRule> rule_lines;
  std::vector<Fill> fills;
  std::vector<Font> fonts;
  Placing placing;
  std::vector<u8> letter_bits;  // each letter's box, rows padded to bytes

  // The letter's own pixels, as large as its box. The view ends with the drawing.
  PIXELS letter_image(const Letter& letter) const;
  // How many pixels of the letter lie outside all rules and are ink in `image`. With `bw` that is what rule removal
  // must leave alone; with the image after it, what it has left.
  i32 ink_off_rules(const Letter& letter, const CImage& image) const;
};

// Throws std::runtime_error when a font or a letter in it is missing, or the scan would be too large.
Drawing draw(const Page& page, const Scan& scan = {});

// The text in reading order, lines as on the page: an empty line between zones, tabs between a table's cells.
std::string text_of(const Drawing& drawing);
// A line for each rectangle of a zone: left, top, width, height, type (Text, Table, Graphic), zone number from 1.
std::string zones_of(const Drawing& drawing);

}  // namespace zenk::drawn
