/*
 * Turns a page laid out in points into a scan: one-bit planes for text, rules, pictures and
 * specks, their union, an optional colour or grey image, and a description of what was printed
 * where. Elements are set first; this paints tints and pictures at once but only collects rules,
 * lines and zones. Rules are then painted before letters, since each letter is tested against
 * them. Dirt follows, then the union of the planes, and last the ageing of the colour or grey
 * image. Rules, dirt and grain draw on one random generator, so their order is part of the result.
 */
#include "drawn/drawn_page.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <stdexcept>

#include "drawn/ink.h"
#include "drawn/pictures.h"
#include "drawn/typesetting.h"

namespace zenk::drawn {
namespace {

constexpr f64 kCellMargin = 4;     // points between a table's rule and the text beside it
constexpr f64 kHeaderTone = 0.18;  // behind the first row of a shaded table
constexpr u8 kLight = 160;         // green of a colour from which letters are cut out of the ground

// Grows a box by another; the empty one counts for nothing.
void unite(tagRECT& box, const tagRECT& other) {
  if (other.is_empty()) return;
  if (box.is_empty())
    box = other;
  else
    box = {std::min(box.left, other.left), std::min(box.top, other.top), std::max(box.right, other.right),
           std::max(box.bottom, other.bottom)};
}

Raster flat_colour(RGB8 colour) { return {1, 1, {colour}}; }
// Darkness 0 is white and 1 is black: 0.18 gives a grey of 209.
Raster flat_tone(f64 darkness) {
  const u8 grey = static_cast<u8>(std::clamp(1 - darkness, 0.0, 1.0) * 255 + 0.5);
  return flat_colour({grey, grey, grey});
}

// Rule ink within a pixel of the letter's own. Looks at eight pixels at once: `near` holds the columns before, at and
// after each of them.
bool touches(const CImage& rules, const tagRECT& box, const u8* bits) {
  // The bits come in rows of whole bytes, as paint_letter stores them, so one byte is taken for
  // each step of eight pixels.
  for (i32 y = box.top; y < box.bottom; ++y) {
    for (i32 x = box.left; x < box.right; x += 8) {
      const u32 own = *bits++;
      for (i32 beside = y - 1; own && beside <= y + 1; ++beside) {
        // Sixteen pixels from x - 1 on. Bit 7 of own is pixel x, and after the shift by 8 the
        // three terms bring pixels x - 1, x and x + 1 to that bit. Whatever lands above bit 7 is
        // masked away by own.
        const u32 near = eight_pixels(rules, x - 1, beside) << 8 | eight_pixels(rules, x + 7, beside);
        if (own & (near | near << 1 | near << 2) >> 8) return true;
      }
    }
  }
  return false;
}

// Unlike unite, this knows no empty area: one of zeros would pull the result to the page's corner.
// Callers start from a real area.
Area united(const Area& a, const Area& b) {
  const f64 x = std::min(a.x, b.x), y = std::min(a.y, b.y);
  return {x, y, std::max(a.x + a.width, b.x + b.width) - x, std::max(a.y + a.height, b.y + b.height) - y};
}

Area grown(const Area& a, f64 by) { return {a.x - by, a.y - by, a.width + 2 * by, a.height + 2 * by}; }

// The hundredth of a point forgives rounding in the sums on the right and at the bottom. Left and
// top are compared as they were given.
bool holds(const Area& outer, const Area& inner) {
  return outer.x <= inner.x && outer.y <= inner.y && inner.x + inner.width <= outer.x + outer.width + 0.01 &&
         inner.y + inner.height <= outer.y + outer.height + 0.01;
}

// Turns the page about its middle. The matrix alone would turn it about the origin, so the offset
// brings the middle back to its scaled place: at 144 dpi the middle of a page of 420 x 595 points
// lands on (420, 595) at any skew. The scan does not grow with the skew, so corners may leave it.
Placing place(const Page& page, const Scan& scan) {
  const f64 scale = scan.dpi / 72.0, angle = scan.skew * M_PI / 180;
  const f64 c = std::cos(angle) * scale, s = std::sin(angle) * scale;
  Placing p{c, -s, s, c, 0, 0};
  const Point middle{page.width / 2, page.height / 2}, turned = p(middle);
  p.x0 = middle.x * scale - turned.x, p.y0 = middle.y * scale - turned.y;
  return p;
}

// One page on its way to the scan: what is printed is set first, then painted layer by layer, then described.
class Printer {
 public:
  // Page and scan are kept by reference and must outlive the printer.
  Printer(const Page& page, const Scan& scan);
  // Works once, for it moves the drawing out of the printer.
  Drawing print();

 private:
  // The element's address tells a text which obstacles are its own columns.
  struct Obstacle {
    const Element* element;
    Area area;  // with its clearance
  };
  // Still in points; paint_rules carries it over to pixels.
  struct SetRule {
    RuleKind kind;
    Point from, to;
    Stroke stroke;
  };
  // The lines are a half-open range of the setter's lines, empty for a picture. An area without
  // width marks a zone whose extent comes from its lines.
  struct SetZone {
    ZoneKind kind;
    Direction direction;
    size_t first_line = 0, end_line = 0;
    Area area;  // of a picture or table
    i32 story = -1;
  };

  void collect_obstacles();
  void set(const Text& text, const Element& element);
  void set(const Table& table, const Element&);
  void set(const Comb& comb, const Element&);
  void set(const Picture& picture, const Element&);
  void set(const Panel& panel, const Element&);
  void set(const Rule& rule, const Element&);
  // Only collects, because underlines are known only after all text is set and letters need the
  // finished plane of rules.
  void add_rule(RuleKind kind, Point from, Point to, const Stroke& stroke) {
    rules_.push_back({kind, from, to, stroke});
  }

  void paint_paper();
  void paint_rules();
  void paint_letters();
  bool paint_letter(const SetLetter& set, Letter& letter);
  void set_zone_area(const SetZone& set, Zone& zone, std::span<const SetLine*> lines) const;
  void paint_dirt();
  void age_canvas();
  void blur_canvas();
  // The three numbers name a table's cell; -1 stands for a fill that belongs to none.
  void fill(const Area& area, RGB8 colour, f64 screen, i32 zone = -1, i32 row = -1, i32 column = -1);

  const Page& page_;
  const Scan& scan_;
  Drawing out_;
  CImage* canvas_ = nullptr;  // the colour or grey image, whichever is painted
  // Shared by rules, specks, the black edge and the grain. One more throw in an early step changes
  // everything random after it.
  Dice dice_;
  TextSetter setter_;
  // Made at the end of the constructor, as it needs the placing and the canvas that are worked out
  // there.
  std::unique_ptr<Press> press_;
  std::vector<Obstacle> obstacles_;
  std::vector<SetRule> rules_;
  std::vector<SetZone> zones_;
};

Printer::Printer(const Page& page, const Scan& scan) : page_(page), scan_(scan), dice_(scan.seed) {
  const f64 width = page.width * scan.dpi / 72, height = page.height * scan.dpi / 72;
  // Written as a negated condition so that a size that is not a number is refused as well.
  if (!(width >= 1 && height >= 1 && width <= 32767 && height <= 32767))
    throw std::runtime_error("a page of " + std::to_string(width) + " x " + std::to_string(height) + " pixels");
  // Rounded to the nearest pixel: 595 points at 300 dpi are 2479.17 pixels and become 2479.
  const i32 w = static_cast<i32>(width + 0.5), h = static_cast<i32>(height + 0.5);
  auto create = [&](CImage& image, i32 bits) {
    if (!image.Create(w, h, scan.dpi, scan.dpi, bits)) throw std::bad_alloc();
  };
  for (CImage* plane : {&out_.bw, &out_.text, &out_.rules, &out_.pictures, &out_.specks}) create(*plane, 1);
  if (scan.colour) create(*(canvas_ = &out_.colour), 24);
  if (scan.grey) create(out_.grey, 8);
  // With both images wanted only the colour one is painted, and age_canvas derives the grey one
  // from it.
  if (!canvas_ && scan.grey) canvas_ = &out_.grey;
  out_.placing = place(page, scan);
  press_ = std::make_unique<Press>(out_.placing, scan.dpi, scan.darkness, canvas_);
}

Drawing Printer::print() {
  if (canvas_) paint_paper();
  // Before any element is set, because a text also gives way to elements that come after it on the
  // page.
  collect_obstacles();
  for (const Element& element : page_.elements) std::visit([&](const auto& e) { set(e, element); }, element);
  // Comes after all elements, whose texts may have left underlines, and before the letters, which
  // are tested against this plane.
  paint_rules();
  paint_letters();
  paint_dirt();
  // The union waits until here because light letters have cut their shapes out of the pictures by
  // now. Going byte by byte relies on the planes having one size and depth, and so one stride.
  for (i32 y = 0; y < out_.bw.height; ++y) {
    const u8 *text = out_.text.row(y), *rules = out_.rules.row(y), *pictures = out_.pictures.row(y),
             *specks = out_.specks.row(y);
    u8* all = out_.bw.row(y);
    for (i32 i = 0; i < out_.bw.stride; ++i) all[i] = text[i] | rules[i] | pictures[i] | specks[i];
  }
  // Blur, shadow and grain touch the canvas alone; the one-bit planes stay sharp.
  if (canvas_) age_canvas();
  for (const SetFont& font : setter_.fonts) out_.fonts.push_back(font.font);
  return std::move(out_);
}

// --- What stands where ---

void Printer::collect_obstacles() {
  // A negative clearance means that text may run over the element. Zero still makes it an
  // obstacle, without a margin.
  auto add = [&](const Element& element, const Area& area, f64 clearance) {
    if (clearance >= 0) obstacles_.push_back({&element, grown(area, clearance)});
  };
  for (const Element& element : page_.elements) {
    if (const auto* text = std::get_if<Text>(&element)) {
      for (const Area& column : text->columns) add(element, column, text->clearance);
    } else if (const auto* table = std::get_if<Table>(&element)) {
      add(element, table->area, table->clearance);
    } else if (const auto* picture = std::get_if<Picture>(&element)) {
      add(element, picture->area, picture->clearance);
    } else if (const auto* panel = std::get_if<Panel>(&element)) {
      add(element, panel->area, panel->clearance);
    }
  }
}

void Printer::set(const Text& text, const Element& element) {
  // What an obstacle holds wholly was put onto it, and what is an obstacle itself gives way to none.
  std::vector<Area> in_the_way;
  for (const Obstacle& o : obstacles_) {
    const bool beneath =
        std::all_of(text.columns.begin(), text.columns.end(), [&](const Area& c) { return holds(o.area, c); });
    if (o.element != &element && !beneath && text.clearance < 0) in_the_way.push_back(o.area);
  }
  const size_t first = setter_.lines.size();
  setter_.set_text(text, in_the_way);
  // The first line set must start a zone, or the text would be added to the zone of an earlier
  // element.
  for (size_t i = first; i < setter_.lines.size(); ++i) {
    if (setter_.lines[i].starts_zone) zones_.push_back({text.kind, text.direction, i, i, {}, text.story});
    zones_.back().end_line = i + 1;
  }
}

// Tints are painted at once, the cells' text goes to the setter and the rules are collected. A
// table without rows or cells leaves nothing, not even a zone.
void Printer::set(const Table& table, const Element&) {
  const Area& a = table.area;
  size_t columns = 0;
  for (const auto& row : table.rows) columns = std::max(columns, row.size());
  if (table.rows.empty() || columns == 0) return;
  // Gives one edge more than there are parts. A missing share counts as 1: three columns over 200
  // points with the shares {2} get their edges at 0, 100, 150 and 200 from the start.
  const auto edges_of = [](f64 start, f64 length, size_t count, const std::vector<f64>& shares) {
    const auto share = [&](size_t i) { return i < shares.size() ? shares[i] : 1.0; };
    f64 sum = 0;
    for (size_t i = 0; i < count; ++i) sum += share(i);
    std::vector<f64> edges{start};
    for (size_t i = 0; i < count; ++i) edges.push_back(edges.back() + length * share(i) / sum);
    return edges;
  };
  const std::vector<f64> edges = edges_of(a.x, a.width, columns, table.shares);
  const std::vector<f64> tops = edges_of(a.y, a.height, table.rows.size(), table.heights);
  const auto height_of = [&](size_t row) { return tops[row + 1] - tops[row]; };

  const auto shade = [&](size_t row, f64 tone) {
    press_->halftone(out_.pictures, {a.x, tops[row], a.width, height_of(row)}, flat_tone(tone), table.screen);
  };
  if (table.shaded) shade(0, kHeaderTone);
  // Rows 2, 4, 6 and so on. Row 0 is the header, and row 1 stays plain to set it off.
  for (size_t r = 2; r < table.rows.size() && table.stripes > 0; r += 2) shade(r, table.stripes);
  // Fills may cover fewer rows or columns than the table has. The table's own entry in zones_
  // follows at the end of this method, so the size of the list is already its place there.
  for (size_t r = 0; r < std::min(table.rows.size(), table.fills.size()); ++r)
    for (size_t c = 0; c < std::min(columns, table.fills[r].size()); ++c)
      if (const std::optional<RGB8>& colour = table.fills[r][c])
        fill({edges[c], tops[r], edges[c + 1] - edges[c], height_of(r)}, *colour, table.screen,
             static_cast<i32>(zones_.size()), static_cast<i32>(r), static_cast<i32>(c));
  const size_t first = setter_.lines.size();
  for (size_t r = 0; r < table.rows.size(); ++r) {
    const f64 y = tops[r];
    // Without a grid only the top, the line below the first row and the bottom are ruled.
    if (r < 2 || table.grid) add_rule(RuleKind::table, {a.x, y}, {a.x + a.width, y}, table.stroke);
    for (size_t c = 0; c < table.rows[r].size(); ++c)
      setter_.set_cell({edges[c] + kCellMargin, y, edges[c + 1] - edges[c] - 2 * kCellMargin, height_of(r)},
                       table.rows[r][c], table.font, c < table.aligns.size() ? table.aligns[c] : Align::left,
                       table.text_shift, static_cast<i32>(r), static_cast<i32>(c));
  }
  add_rule(RuleKind::table, {a.x, a.y + a.height}, {a.x + a.width, a.y + a.height}, table.stroke);
  // Three columns have four edges. With sides all four are ruled, without them only edges 1 and 2.
  if (table.grid)
    for (size_t c = table.sides ? 0 : 1; c + (table.sides ? 0 : 1) < edges.size(); ++c)
      add_rule(RuleKind::table, {edges[c], a.y}, {edges[c], a.y + a.height}, table.stroke);
  zones_.push_back({ZoneKind::table, Direction::across, first, setter_.lines.size(), a});
}

void Printer::set(const Comb& comb, const Element&) {
  const Area& a = comb.area;
  const f64 bottom = a.y + a.height;
  const size_t first = setter_.lines.size();
  setter_.set_comb(comb);
  // A comb in which nothing is written leaves its rules but no zone.
  if (setter_.lines.size() > first)
    zones_.push_back({ZoneKind::field, Direction::across, first, setter_.lines.size(), {}});
  add_rule(RuleKind::comb, {a.x, bottom}, {a.x + a.width, bottom}, comb.stroke);
  if (comb.framed) add_rule(RuleKind::comb, {a.x, a.y}, {a.x + a.width, a.y}, comb.stroke);
  // There is one tooth more than places. Inner teeth rise by a share of the height: 0.5 of 20
  // points is 10. In a framed comb the two outer ones reach the top. With no places only the left
  // one is drawn, and the divisor of at least 1 keeps its position defined.
  for (i32 i = 0; i <= comb.places; ++i) {
    const f64 x = a.x + a.width * i / std::max(1, comb.places);
    const bool side = i == 0 || i == comb.places;
    add_rule(RuleKind::comb, {x, side && comb.framed ? a.y : bottom - a.height * comb.teeth}, {x, bottom}, comb.stroke);
  }
}

void Printer::set(const Picture& picture, const Element&) {
  const Area& a = picture.area;
  // One pixel of the scan in points, 0.24 at 300 dpi, so that the drawn lines are 1.2 pixels wide
  // at any resolution.
  const f64 pixel = 72.0 / scan_.dpi;
  if (picture.motif == Motif::landscape) {
    Raster view = landscape(a.width, a.height, picture.seed);
    // Moves a channel towards white by the given share: 55 at a fade of 0.5 becomes 155.
    auto fade = [&](u8& c) { c = static_cast<u8>(255 - (255 - c) * (1 - picture.fade)); };
    if (picture.fade > 0)
      for (RGB8& c : view.pixels) fade(c.r), fade(c.g), fade(c.b);
    press_->halftone(out_.pictures, a, view, picture.screen);
  } else {
    press_->drawing(out_.pictures, a, [&](cairo_t* cairo) {
      if (picture.motif == Motif::machine)
        draw_machine(cairo, a, 1.2 * pixel);
      else
        draw_chart(cairo, a, 1.2 * pixel, picture.seed);
    });
  }
  // The empty range of lines makes paint_letters pass straight on to the area.
  zones_.push_back({ZoneKind::picture, Direction::across, 0, 0, a});
}

// A panel makes no zone. Only one with a colour is listed among the fills; a grey tone just leaves
// its dots.
void Printer::set(const Panel& panel, const Element&) {
  if (panel.colour)
    fill(panel.area, *panel.colour, panel.screen);
  else
    press_->halftone(out_.pictures, panel.area, flat_tone(panel.tone), panel.screen);
}

void Printer::fill(const Area& area, RGB8 colour, f64 screen, i32 zone, i32 row, i32 column) {
  press_->halftone(out_.pictures, area, flat_colour(colour), screen);
  // Recorded as the upright box around the turned area, cut to the page.
  out_.fills.push_back({intersection(out_.placing.bounds(area), out_.bw.bounds()), colour, zone, row, column});
}

void Printer::set(const Rule& rule, const Element&) { add_rule(RuleKind::rule, rule.from, rule.to, rule.stroke); }

// --- Ink ---

void Printer::paint_paper() {
  for (i32 y = 0; y < canvas_->height; ++y) {
    u8* row = canvas_->row(y);
    if (canvas_->bpp == 8) {
      std::fill_n(row, canvas_->width, grey_of(scan_.paper));
    } else {
      for (i32 x = 0; x < canvas_->width; ++x, row += 3)
        row[0] = scan_.paper.r, row[1] = scan_.paper.g, row[2] = scan_.paper.b;
    }
  }
}

// Underlines join the other rules here, at the end of the list, and so take their random throws
// last.
void Printer::paint_rules() {
  for (const SetUnderline& u : setter_.underlines) add_rule(RuleKind::underline, u.from, u.to, {.width = u.width});
  for (const SetRule& r : rules_) {
    const tagRECT box = press_->rule(out_.rules, r.from, r.to, r.stroke, dice_);
    // A rule that left no ink is not described.
    if (box.is_empty()) continue;
    const f64 scale = scan_.dpi / 72.0;
    // The box is that of the ink, while the ends are the placed points themselves. The width is at
    // least a pixel: 0.2 points at 150 dpi would be 0.42 and is given as 1.
    out_.rule_lines.push_back({r.kind, box, out_.placing(r.from), out_.placing(r.to),
                               std::max(1.0, r.stroke.width * scale), r.stroke.pattern, r.stroke.colour});
  }
}

// Puts the letter's ink together from its glyphs. False when there is none, or when it would cross the page's edge.
bool Printer::paint_letter(const SetLetter& set, Letter& letter) {
  struct Part {
    const Stamp* stamp;
    i32 x, y;
  };
  // Room for eight glyphs with ink; further ones are not drawn. The parts hold pointers to stamps
  // while more stamps are fetched, so the press must not move those it has handed out.
  Part parts[8];
  i32 count = 0;
  for (i32 g = set.first_glyph; g < set.first_glyph + set.glyphs && count < 8; ++g) {
    Part& part = parts[count];
    part.stamp = &press_->stamp(setter_.fonts[static_cast<size_t>(set.font)], set.font, set.turn,
                                setter_.glyphs[static_cast<size_t>(g)], part.x, part.y);
    const Stamp& s = *part.stamp;
    // A glyph without ink does not raise the count, so the next one takes over its place in the
    // array.
    if (s.bits.empty()) continue;
    const i32 x = part.x + s.x, y = part.y + s.y;
    unite(letter.box, {x, y, x + s.width, y + s.height});
    ++count;
  }
  const tagRECT& box = letter.box;
  // Leaves before anything is painted or stored, so a refused letter has no trace in the planes or
  // the buffer.
  if (count == 0 || box.left < 0 || box.top < 0 || box.right > out_.text.width || box.bottom > out_.text.height)
    return false;

  // The letter's own image, as a plane of its size.
  const i32 stride = (box.width() + 7) / 8;
  // Kept as an offset, because the buffer moves when it grows for later letters.
  const size_t start = out_.letter_bits.size();
  out_.letter_bits.resize(start + static_cast<size_t>(stride) * static_cast<size_t>(box.height()));
  CImage own;
  own.Attach(out_.letter_bits.data() + start, box.width(), box.height(), stride, 1, scan_.dpi, scan_.dpi);
  letter.light = set.colour.g >= kLight;
  letter.colour = set.colour;
  for (i32 i = 0; i < count; ++i) {
    // The same glyph goes twice onto the drawing: as hard bits into the letter's own plane, and
    // with soft edges onto the canvas.
    const Stamp& s = *parts[i].stamp;
    add_bits(own, parts[i].x + s.x - box.left, parts[i].y + s.y - box.top, s.width, s.height, s.bits.data());
    if (canvas_)
      press_->canvas.blend(parts[i].x + s.soft_x, parts[i].y + s.soft_y, s.soft_width, s.soft_height, s.coverage.data(),
                           s.soft_width, set.colour);
  }
  const u8* bits = out_.letter_bits.data() + start;
  // A light letter is a hole in the pictures and adds nothing to the text plane. Its own bits are
  // stored all the same.
  if (letter.light)
    clear_bits(out_.pictures, box.left, box.top, box.width(), box.height(), bits);
  else
    add_bits(out_.text, box.left, box.top, box.width(), box.height(), bits);
  letter.bits = static_cast<i32>(start);
  letter.touches_rule = touches(out_.rules, box, bits);
  return true;
}

// Walks zones, lines and letters in the order they were set and numbers only what left ink. The
// number of a zone, line or word is the size of its list before it is pushed, so nothing may be
// pushed in between.
void Printer::paint_letters() {
  for (const SetZone& set_zone : zones_) {
    Zone zone{.kind = set_zone.kind,
              .direction = set_zone.direction,
              .first_line = static_cast<i32>(out_.lines.size()),
              .story = set_zone.story};
    std::vector<const SetLine*> lines;
    const i32 zone_number = static_cast<i32>(out_.zones.size());
    for (size_t l = set_zone.first_line; l < set_zone.end_line; ++l) {
      const SetLine& set_line = setter_.lines[l];
      const i32 line_number = static_cast<i32>(out_.lines.size());
      Line line{.zone = zone_number,
                .first_word = static_cast<i32>(out_.words.size()),
                .from = out_.placing(set_line.from),
                .to = out_.placing(set_line.to),
                .size = set_line.size * scan_.dpi / 72,
                .row = set_line.row,
                .column = set_line.column,
                .hyphenated = set_line.hyphenated,
                .ends_paragraph = set_line.ends_paragraph};
      bool new_word = true;
      for (i32 i = set_line.first_letter; i < set_line.first_letter + set_line.letters; ++i) {
        const SetLetter& set_letter = setter_.letters[static_cast<size_t>(i)];
        // The mark stays up until a letter is really painted. If the first letter of a word is
        // refused, the next one opens the word instead, and no letter can end up in the word
        // before.
        new_word |= set_letter.starts_word;
        Letter letter{
            .character = set_letter.character, .line = line_number, .zone = zone_number, .font = set_letter.font};
        if (!paint_letter(set_letter, letter)) continue;
        if (new_word)
          out_.words.push_back({.line = line_number, .first_letter = static_cast<i32>(out_.letters.size())});
        new_word = false;
        Word& word = out_.words.back();
        letter.word = static_cast<i32>(out_.words.size()) - 1;
        ++word.letters;
        unite(word.box, letter.box);
        unite(line.box, letter.box);
        out_.letters.push_back(letter);
      }
      line.words = static_cast<i32>(out_.words.size()) - line.first_word;
      // A line without ink is dropped and its number goes to the next. Both lists grow together,
      // so that lines[i] belongs to entry first_line + i of the drawing's lines, as set_zone_area
      // expects.
      if (line.words == 0) continue;
      out_.lines.push_back(line);
      lines.push_back(&set_line);
    }
    zone.lines = static_cast<i32>(out_.lines.size()) - zone.first_line;
    set_zone_area(set_zone, zone, lines);
    // An area that lies wholly off the page, or a text of which nothing was painted, makes no
    // zone.
    if (!zone.rects.empty()) out_.zones.push_back(std::move(zone));
  }
}

// Text ends at its ink. On a turned page an area is cut into slices, so that the boxes of two columns stay apart.
void Printer::set_zone_area(const SetZone& set, Zone& zone, std::span<const SetLine*> lines) const {
  constexpr f64 kSlice = 12;  // points
  auto add_slices = [&](const Area& a) {
    if (scan_.skew == 0) {
      zone.rects.push_back(intersection(out_.placing.bounds(a), out_.bw.bounds()));
      return;
    }
    // An area of 100 points is cut into 8 slices of 12.5, and one below 12 points stays whole. At
    // a skew of 2 degrees a column 500 points high leans by 17 points, but a slice of 12 only by
    // 0.4.
    const i32 count = std::max(1, static_cast<i32>(a.height / kSlice));
    for (i32 i = 0; i < count; ++i)
      zone.rects.push_back(intersection(
          out_.placing.bounds({a.x, a.y + a.height * i / count, a.width, a.height / count}), out_.bw.bounds()));
  };
  if (set.area.width > 0) {
    add_slices(set.area);
  } else {
    // Each run of neighbouring lines with the same stretch becomes an area of its own. The inner
    // loop takes at least one line, so the outer one always moves on.
    for (size_t i = 0; i < lines.size();) {
      Area area = lines[i]->strip;
      tagRECT ink;
      const i32 stretch = lines[i]->stretch;
      for (; i < lines.size() && lines[i]->stretch == stretch; ++i) {
        area = united(area, lines[i]->strip);
        unite(ink, out_.lines[static_cast<size_t>(zone.first_line) + i].box);
      }
      // On a straight page the ink's own box is exact. On a turned one that box would lean into
      // the neighbouring column, so the strips the lines were set in are sliced instead, with a
      // point to spare on each side.
      if (scan_.skew == 0)
        zone.rects.push_back(ink);
      else
        add_slices(grown(area, 1));
    }
  }
  // Parts beyond the page's edge have come out empty from the intersection.
  std::erase_if(zone.rects, [](const tagRECT& r) { return r.is_empty(); });
  for (const tagRECT& r : zone.rects) unite(zone.box, r);
}

// Specks, and the lid's shadow along the page's edges.
void Printer::paint_dirt() {
  CImage& plane = out_.specks;
  auto dot = [&](i32 x, i32 y) {
    // Only the far edges need a test, as no caller passes negative places.
    if (x >= plane.width || y >= plane.height) return;
    plane.row(y)[x >> 3] |= static_cast<u8>(0x80 >> (x & 7));
    if (canvas_) press_->canvas.set(x, y, {}, 200);
  };
  // The mean of the sizes 1 to 4 thrown below. It turns the share of dirty pixels into a number of
  // specks: 0.001 of a million pixels makes 400.
  constexpr f64 kMeanSize = 2.5;
  const f64 pixels = static_cast<f64>(plane.width) * plane.height;
  for (i64 left = static_cast<i64>(pixels * scan_.specks / kMeanSize); left > 0; --left) {
    const i32 x = static_cast<i32>(dice_.below(static_cast<u32>(plane.width)));
    const i32 y = static_cast<i32>(dice_.below(static_cast<u32>(plane.height)));
    const u32 size = 1 + dice_.below(4), shape = dice_.below(4);
    // Steps around a square of two by two pixels, through (0,0), (0,1), (1,1) and (1,0), starting
    // at the thrown shape. Each pixel therefore touches the one before, and a speck holds
    // together.
    for (u32 i = 0; i < size; ++i)
      dot(x + static_cast<i32>((i + shape) >> 1 & 1), y + static_cast<i32>((i + shape + 1) >> 1 & 1));
  }
  if (scan_.black_edge > 0) {
    const i32 edge = static_cast<i32>(scan_.black_edge * scan_.dpi / 72);
    // With an edge of 40 pixels on a page 1000 high the stripe is 40 wide at the top and 20 at the
    // bottom, plus 0 to 2 for the tear.
    for (i32 y = 0; y < plane.height; ++y) {
      // The stripe leans a little, and its border is torn.
      const i32 width = edge * (2 * plane.height - y) / (2 * plane.height) + static_cast<i32>(dice_.below(3));
      // The lowest rows, half an edge high, are black over the whole width.
      const i32 end = y >= plane.height - edge / 2 ? plane.width : width;
      for (i32 x = 0; x < end; ++x) dot(x, y);
    }
  }
}

// A Gaussian blur split into two passes of one dimension, which gives the same shape as a square
// window for far less work.
void Printer::blur_canvas() {
  CImage& image = *canvas_;
  // Three deviations to each side hold nearly all of the bell: a blur of 1 takes 7 weights.
  const i32 channels = image.bpp / 8, reach = static_cast<i32>(std::ceil(3 * scan_.blur));
  std::vector<f32> weights;
  f32 sum = 0;
  for (i32 i = -reach; i <= reach; ++i)
    sum += weights.emplace_back(static_cast<f32>(std::exp(-i * i / (2 * scan_.blur * scan_.blur))));
  // With a sum of 1, even paper keeps its tone.
  for (f32& w : weights) w /= sum;
  // Each line of pixels in turn, first along the rows, then along the columns.
  const auto blur_lines = [&](i32 lines, i32 length, const auto& pixel) {
    // A copy of the line, longer by the reach at both ends, where the edge pixel is repeated.
    // Reading from the image itself would mix in pixels that are already blurred.
    std::vector<f32> line(static_cast<size_t>(length + 2 * reach));
    for (i32 l = 0; l < lines; ++l) {
      for (i32 i = -reach; i < length + reach; ++i)
        line[static_cast<size_t>(i + reach)] = *pixel(l, std::clamp(i, 0, length - 1));
      for (i32 i = 0; i < length; ++i) {
        // Starts at a half so that the cast rounds to the nearest value.
        f32 value = 0.5f;
        for (size_t k = 0; k < weights.size(); ++k) value += weights[k] * line[static_cast<size_t>(i) + k];
        *pixel(l, i) = static_cast<u8>(value);
      }
    }
  };
  for (i32 c = 0; c < channels; ++c) {
    blur_lines(image.height, image.width, [&](i32 y, i32 x) { return image.row(y) + x * channels + c; });
    blur_lines(image.width, image.height, [&](i32 x, i32 y) { return image.row(y) + x * channels + c; });
  }
}

// Uneven light and noise, and the grey image of a colour page.
void Printer::age_canvas() {
  CImage& image = *canvas_;
  // Comes before the grain, which it would otherwise smooth away.
  if (scan_.blur > 0) blur_canvas();
  const i32 channels = image.bpp / 8, row_bytes = image.width * channels;
  if (scan_.shadow > 0 || scan_.grain > 0) {
    for (i32 y = 0; y < image.height; ++y) {
      u8* row = image.row(y);
      const f64 down = static_cast<f64>(y) / image.height;
      for (i32 i = 0; i < row_bytes; ++i) {
        const f64 across = static_cast<f64>(i) / row_bytes;
        // Darkest in the lower right corner: a shadow of 0.3 takes 7.5% in the middle of the page
        // and nothing along the top and left edges.
        f64 value = row[i] * (1 - scan_.shadow * down * across);
        // Four bytes of one throw: a sum that is near enough to a normal distribution, with a deviation of 1.
        if (scan_.grain > 0) {
          const u32 r = dice_.next();
          // Four bytes average 4 * 127.5 = 510, and their sum has a deviation of 147.8, so grain
          // is the deviation in grey levels. Each channel has its own throw, which makes the noise
          // on a colour page coloured.
          const i32 sum = static_cast<i32>((r & 255) + (r >> 8 & 255) + (r >> 16 & 255) + (r >> 24)) - 510;
          value += scan_.grain * sum / 147.8;
        }
        // Noise on white or black would leave the range of a byte without the clamp.
        row[i] = static_cast<u8>(std::clamp(value + 0.5, 0.0, 255.0));
      }
    }
  }
  // Derived after the ageing, so both images carry the same blur, shadow and noise.
  if (canvas_ == &out_.colour && scan_.grey) {
    for (i32 y = 0; y < image.height; ++y) {
      const u8* from = image.row(y);
      u8* to = out_.grey.row(y);
      for (i32 x = 0; x < image.width; ++x, from += 3) to[x] = grey_of({from[0], from[1], from[2]});
    }
  }
}

}  // namespace

// --- What a drawing answers ---

Page& Page::add(Element element) {
  // Returns the page itself, so that calls can be chained.
  elements.push_back(std::move(element));
  return *this;
}

Page& Page::add_frame(const Area& a, const Stroke& stroke) {
  // Clockwise from the top left.
  const Point corners[] = {{a.x, a.y}, {a.x + a.width, a.y}, {a.x + a.width, a.y + a.height}, {a.x, a.y + a.height}};
  // Horizontal ones to the right, vertical ones downwards.
  add(Rule{corners[0], corners[1], stroke}).add(Rule{corners[3], corners[2], stroke});
  return add(Rule{corners[0], corners[3], stroke}).add(Rule{corners[1], corners[2], stroke});
}

// The smallest upright box of whole pixels around the four turned corners. It is not cut to the
// page; callers do that.
tagRECT Placing::bounds(const Area& a) const {
  f64 left = 1e9, top = 1e9, right = -1e9, bottom = -1e9;
  for (const Point corner :
       {Point{a.x, a.y}, {a.x + a.width, a.y}, {a.x, a.y + a.height}, {a.x + a.width, a.y + a.height}}) {
    const Point p = (*this)(corner);
    left = std::min(left, p.x), right = std::max(right, p.x), top = std::min(top, p.y), bottom = std::max(bottom, p.y);
  }
  // A corner that rounding has put a hair past a pixel's edge does not take in another pixel.
  return {static_cast<i32>(std::floor(left + 1e-6)), static_cast<i32>(std::floor(top + 1e-6)),
          static_cast<i32>(std::ceil(right - 1e-6)), static_cast<i32>(std::ceil(bottom - 1e-6))};
}

PIXELS Drawing::letter_image(const Letter& letter) const {
  PIXELS view;
  // The row length must be worked out just as paint_letter does it, in whole bytes.
  const tagRECT& b = letter.box;
  view.assign(b.width(), b.height(), (b.width() + 7) / 8, 1, const_cast<u8*>(letter_bits.data()) + letter.bits, false,
              bw.x_res, bw.y_res);
  return view;
}

// Counts the letter's pixels that are also set in the image, leaving out those that lie on a rule.
// Letter bits f0 over rule bits 30 in a black image leave c0, two pixels. The image must share the
// page's coordinates.
i32 Drawing::ink_off_rules(const Letter& letter, const CImage& image) const {
  i32 count = 0;
  const u8* bits = letter_bits.data() + letter.bits;
  for (i32 y = letter.box.top; y < letter.box.bottom; ++y)
    for (i32 x = letter.box.left; x < letter.box.right; x += 8)
      count += std::popcount(*bits++ & ~eight_pixels(rules, x, y) & eight_pixels(image, x, y));
  return count;
}

// Throws when the page's size in pixels is out of range or an image cannot be created.
Drawing draw(const Page& page, const Scan& scan) { return Printer(page, scan).print(); }

// Writes the letters as UTF-8 in reading order: words parted by spaces, zones by an empty line,
// and the cells of a table row by tabs.
std::string text_of(const Drawing& drawing) {
  std::string text;
  auto add_letter = [&](char32_t c) {
    if (c < 0x80) {
      text += static_cast<char>(c);
    } else if (c < 0x800) {
      text += {static_cast<char>(0xc0 | c >> 6), static_cast<char>(0x80 | (c & 63))};
    } else if (c < 0x10000) {
      // Three bytes carry 4, 6 and 6 bits: U+20AC becomes e2 82 ac.
      text += {static_cast<char>(0xe0 | c >> 12), static_cast<char>(0x80 | (c >> 6 & 63)),
               static_cast<char>(0x80 | (c & 63))};
    } else {
      text += {static_cast<char>(0xf0 | c >> 18), static_cast<char>(0x80 | (c >> 12 & 63)),
               static_cast<char>(0x80 | (c >> 6 & 63)), static_cast<char>(0x80 | (c & 63))};
    }
  };
  const Line* last = nullptr;
  for (const Line& line : drawing.lines) {
    // Lines outside tables have a negative row and never share one.
    const bool in_row = last && last->zone == line.zone && line.row >= 0 && last->row == line.row;
    if (last && last->zone != line.zone)
      text += "\n\n";
    else if (last && !in_row)
      text += '\n';
    // Empty cells keep their place.
    const i32 from = in_row ? last->column : 0;
    // A second line in the same cell is joined by a space. Otherwise there is one tab for each
    // column passed: text in columns 0 and 3 is parted by three. Lines of a row must come in the
    // order of their columns, or the number of tabs would be negative.
    if (in_row && from == line.column)
      text += ' ';
    else if (line.row >= 0)
      text.append(static_cast<size_t>(line.column - from), '\t');
    for (i32 w = 0; w < line.words; ++w) {
      const Word& word = drawing.words[static_cast<size_t>(line.first_word + w)];
      if (w > 0) text += ' ';
      for (i32 i = 0; i < word.letters; ++i)
        add_letter(drawing.letters[static_cast<size_t>(word.first_letter + i)].character);
    }
    last = &line;
  }
  // A drawing without lines gives an empty string.
  if (last) text += '\n';
  return text;
}

// One line for each rectangle: left, top, width, height, type and the zone's number from 1.
// Rectangles of the same zone share the number, which is how a sliced zone can be put together
// again.
std::string zones_of(const Drawing& drawing) {
  std::string text;
  for (size_t i = 0; i < drawing.zones.size(); ++i) {
    const ZoneKind kind = drawing.zones[i].kind;
    const char* type = kind == ZoneKind::picture ? "Graphic" : kind == ZoneKind::table ? "Table" : "Text";
    for (const tagRECT& r : drawing.zones[i].rects)
      text += std::to_string(r.left) + ' ' + std::to_string(r.top) + ' ' + std::to_string(r.width()) + ' ' +
              std::to_string(r.height()) + ' ' + type + ' ' + std::to_string(i + 1) + '\n';
  }
  return text;
}

}  // namespace zenk::drawn
