/*
 * Draws the intermediate results of page parse over a copy of the page image, for a developer to
 * look at. A ParseViews object makes itself current for its lifetime; the show functions ask for a
 * view by title and draw nothing when there is none. Views with the same title are shared, so
 * several calls can add to one picture. Nothing is put out until the ParseViews object ends, when
 * each view goes to a window or a PNG file. Such objects nest through one global pointer and must
 * end in reverse order.
 */
#include "Engine/pparse/records/parse_views.h"

#include <algorithm>
#include <array>
#include <cctype>
#include <cstdlib>

#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/engine_state.h"
#include "Core/ocrclass/records/vector_polygon.h"
#include "Engine/pparse/records/cell_map.h"
#include "host/base/strings.h"
#include "host/image/debug_window.h"
#include "thresholds/job_thresholds.h"

namespace zenk {

namespace {

// A pixel is a colour in the low four bits, a tone of it unless it is drawn, and remembers the page's ink.
constexpr u8 DRAWN = 0x10, INK = 0x20;

// Indexed by the low four bits of a pixel, which hold the numeric value of a ViewColour, so the
// order here must follow that type. Index 0 is also the colour of a pixel that nothing has
// touched.
constexpr RGB8 COLOURS[] = {{255, 255, 255}, {0, 0, 0},      {225, 25, 30}, {245, 130, 0},
                            {225, 190, 0},   {0, 150, 45},   {0, 175, 200}, {25, 75, 225},
                            {130, 50, 190},  {240, 90, 180}, {140, 85, 40}, {130, 130, 130}};

// Ink shows through everything.
RGB8 shown(u8 pixel) {
  // Values past the end of the table take its last colour, grey.
  const RGB8 colour = COLOURS[std::min<std::size_t>(pixel & 15, std::size(COLOURS) - 1)];
  const auto mixed = [&colour](i32 percent, i32 other) {
    const auto mix = [&](u8 c) { return static_cast<u8>((c * percent + other * (100 - percent)) / 100); };
    return RGB8{mix(colour.r), mix(colour.g), mix(colour.b)};
  };
  if (pixel & DRAWN) return pixel & INK ? mixed(55, 0) : colour;
  // Tints keep ink and paper apart: the green (0, 150, 45) becomes (165, 218, 181) on paper. Ink
  // without any tint comes out as a grey of 108.
  return pixel & INK ? mixed(25, 60) : mixed(35, 255);
}

// Digits of 3 x 5 pixels, row by row from the top; the last one is the minus sign.
constexpr u16 DIGITS[] = {075557, 026227, 071747, 071717, 055711, 074717, 074757, 071111, 075757, 075717, 000700};

// Null while no ParseViews object lives; otherwise the innermost one, which does not belong to
// this pointer.
ParseViews* current_views = nullptr;

// "Search N'Hood" becomes "search-n-hood".
std::string file_name_of(const std::string& title) {
  std::string name;
  for (const char c : title) {
    if (std::isalnum(static_cast<unsigned char>(c))) {
      name += static_cast<char>(std::tolower(static_cast<unsigned char>(c)));
    } else if (!name.empty() && name.back() != '-') {
      // A run of other characters gives one hyphen, and none at the start. Titles that differ only
      // in case or punctuation get the same file name.
      name += '-';
    }
  }
  while (name.ends_with('-')) name.pop_back();
  return name;
}

// A developer who wanted to watch, and does not, has no use for files.
bool has_spectator() { return MANWIN::are_watched() || !zenk_watch_page; }

}  // namespace

ParseView::ParseView(const PIXELS& image)
    : width_(image.x_size()),
      height_(image.y_size()),
      x_res_(image.x_resolution()),
      y_res_(image.y_resolution()),
      pixels_(static_cast<std::size_t>(width_) * static_cast<std::size_t>(height_)) {
  u8* to = pixels_.data();
  for (i32 y = 0; y < height_; ++y) {
    const u8* row = image.image_data(0, y);
    // The leftmost of eight pixels is the highest bit of its byte.
    for (i32 x = 0; x < width_; ++x) *to++ = row[x / 8] << x % 8 & 0x80 ? INK : 0;
  }
}

void ParseView::dot(i32 x, i32 y, ViewColour colour) {
  // Shapes may reach beyond the page; the other drawing methods rely on this test or clip for
  // themselves.
  if (x < 0 || y < 0 || x >= width_ || y >= height_) return;
  u8& pixel = pixels_[static_cast<std::size_t>(y) * static_cast<std::size_t>(width_) + static_cast<std::size_t>(x)];
  // The last dot drawn wins, but the ink bit survives, as shown() needs it for the mixing.
  pixel = static_cast<u8>((pixel & INK) | DRAWN | static_cast<u8>(colour));
}

void ParseView::line(I2COORD from, I2COORD to, ViewColour colour) {
  // At least one step, so that a line from a point to itself does not divide by zero. The products
  // below are taken in 64 bits, because two differences of 16-bit coordinates can exceed 32 bits
  // when multiplied.
  const i32 dx = to.x - from.x, dy = to.y - from.y, steps = std::max({std::abs(dx), std::abs(dy), 1});
  for (i32 i = 0; i <= steps; ++i)
    dot(from.x + static_cast<i32>(i64{dx} * i / steps), from.y + static_cast<i32>(i64{dy} * i / steps), colour);
}

void ParseView::rectangle(const I2BOX& box, ViewColour colour) {
  if (box.is_empty()) return;
  // The box is half open, so its last column and row are x1 - 1 and y1 - 1.
  for (i32 x = box.x0; x < box.x1; ++x) dot(x, box.y0, colour), dot(x, box.y1 - 1, colour);
  for (i32 y = box.y0; y < box.y1; ++y) dot(box.x0, y, colour), dot(box.x1 - 1, y, colour);
}

void ParseView::fill(const I2BOX& box, ViewColour colour) {
  for (i32 y = std::max<i32>(box.y0, 0); y < std::min<i32>(box.y1, height_); ++y)
    for (i32 x = std::max<i32>(box.x0, 0); x < std::min<i32>(box.x1, width_); ++x) {
      u8& pixel = pixels_[static_cast<std::size_t>(y) * static_cast<std::size_t>(width_) + static_cast<std::size_t>(x)];
      // Drawn pixels are left alone, so a fill may come after the lines that cross it. A later
      // fill replaces the tint of an earlier one.
      if (!(pixel & DRAWN)) pixel = static_cast<u8>((pixel & INK) | static_cast<u8>(colour));
    }
}

void ParseView::outline(const POLY_BASE& node, ViewColour colour) {
  if (const POLY_STEP* chain = as_outline(&node)) {
    for_each_step(*chain, [&](i32 x, i32 y, int) { dot(x, y, colour); });
  } else if (const POLY_VECT* polygon = as_polygon(&node)) {
    for_each_vector(*polygon, [&](i32 x, i32 y, I2COORD v) {
      line({clamp_i16(x), clamp_i16(y)}, {clamp_i16(x + v.x), clamp_i16(y + v.y)}, colour);
    });
  }
}

void ParseView::number(I2COORD corner, i32 value, ViewColour colour) {
  // At 300 dpi the scale is 2: digits are 6 x 10 pixels, 8 apart, and start 12 above the corner,
  // which leaves 2 pixels free below them.
  const i32 scale = std::max(x_res_ / 150, 1);
  i32 x = corner.x;
  const i32 y = corner.y - 6 * scale;
  for (const char c : std::to_string(value)) {
    const u16 rows = DIGITS[c == '-' ? 10 : c - '0'];
    // Bit 14 is the upper left pixel and bit 0 the lower right one; each becomes a square of scale
    // x scale dots.
    for (i32 bit = 0; bit < 15; ++bit)
      if (rows >> (14 - bit) & 1)
        for (i32 i = 0; i < scale * scale; ++i)
          dot(x + bit % 3 * scale + i % scale, y + bit / 3 * scale + i / scale, colour);
    x += 4 * scale;
  }
}

CImage ParseView::picture() const {
  std::array<u8, 768> palette{};
  // Four bits of colour and the two flags make 64 possible pixel values, so the palette entries
  // above them are not used.
  for (std::size_t i = 0; i < 64; ++i) {
    const RGB8 colour = shown(static_cast<u8>(i));
    palette[3 * i] = colour.r, palette[3 * i + 1] = colour.g, palette[3 * i + 2] = colour.b;
  }
  CImage image;
  // The pixels serve directly as palette indices; rows follow each other without padding, so the
  // stride equals the width.
  image.Attach(const_cast<u8*>(pixels_.data()), width_, height_, width_, 8, x_res_, y_res_);
  image.SetPalette(palette.data());
  return image;
}

bool ParseView::save(const std::string& path) const { return picture().Save(path.c_str()) == 0; }

void ParseView::show(const char* title) const {
  if (const std::unique_ptr<MANWIN> window = MANWIN::create_window(title, {0, 0, width_, height_}))
    window->image(0, 0, picture());
}

// Without a spectator the image is dropped, and every request for a view then returns null. The
// object still becomes current, and so hides an outer one.
ParseViews::ParseViews(const PIXELS* image)
    : image_(has_spectator() ? image : nullptr), outer_(std::exchange(current_views, this)) {}

ParseViews::~ParseViews() {
  // Comes before the early return, so that the outer object is current again even when nothing was
  // drawn.
  current_views = outer_;
  if (entries_.empty()) return;
  // An exception that left a destructor would end the program.
  try {
    const char* stem = current_file_stem();
    // With a stem of "scan", the view titled "cuts" is saved as "scan-cuts.png" in the debug
    // folder.
    const std::string start = debug_folder() + (stem ? stem : "page") + "-";
    for (const auto& entry : entries_)
      if (MANWIN::are_watched())
        entry->view.show(entry->title.c_str());
      else
        entry->view.save(start + file_name_of(entry->title) + ".png");
  } catch (...) {
    // A picture for the developer is worth no failure of the page.
  }
}

// The result stays valid until the current ParseViews object ends: each entry is allocated by
// itself, so a growing list does not move it.
ParseView* show_parse_image_window(const char* title) {
  if (!current_views || !current_views->image_) return nullptr;
  auto& entries = current_views->entries_;
  const auto found = std::find_if(entries.begin(), entries.end(), [title](const auto& e) { return e->title == title; });
  if (found != entries.end()) return &(*found)->view;
  // The image is copied at the first request for a title, so the view shows the ink as it stood
  // then.
  entries.push_back(std::make_unique<ParseViews::Entry>(ParseViews::Entry{title, ParseView(*current_views->image_)}));
  return &entries.back()->view;
}

// --- What page parse shows ---

ViewColour kind_colour(int kind) {
  // A cell may have several kinds, and the first match decides: text with noise, 1 + 4 = 5, is
  // green. Spread and direction bits alone give none.
  if (kind & CELL_SEPARATOR) return ViewColour::blue;
  if (kind & CELL_GRAPHIC) return ViewColour::red;
  if (kind & CELL_TEXT) return ViewColour::green;
  if (kind & CELL_MAYBE) return ViewColour::yellow;
  return kind & CELL_NOISE ? ViewColour::violet : ViewColour::none;
}

namespace {

// From cells, or halves and thirds of them, to page pixels.
I2COORD from_cells(f32 x, f32 y, I2COORD origin) {
  // Fractions of a pixel are cut off after scaling: 2.5 cells are 20 pixels from the origin.
  return {clamp_i16(static_cast<i32>(x * CELL_SIZE) + origin.x), clamp_i16(static_cast<i32>(y * CELL_SIZE) + origin.y)};
}

template <class DRAW>
void for_each_clump_in(const char* title, const DLIST<CLUMP>& clumps, DRAW draw) {
  if (ParseView* view = show_parse_image_window(title))
    for (const CLUMP* clump : clumps) draw(*view, *clump);
}

}  // namespace

void show_map_cells(const char* title, const CellMap& map) {
  ParseView* view = show_parse_image_window(title);
  if (!view) return;
  for (i32 y = 0; y < map.height(); ++y)
    for (i32 x = 0; x < map.width(); ++x) {
      const u8 cell = map.row(y)[x];
      // Empty cells keep the plain page. Those with only spread or direction bits have no kind
      // colour and are filled in grey below, so that they still show.
      if (cell == 0) continue;
      const ViewColour colour = kind_colour(cell);
      const i32 left = map.origin().x + x * CELL_SIZE, top = map.origin().y + y * CELL_SIZE;
      view->fill({left, top, left + CELL_SIZE, top + CELL_SIZE},
                 colour == ViewColour::none ? ViewColour::grey : colour);
    }
}

void show_clumps_window(const char* title, const DLIST<CLUMP>& clumps) {
  // Indexed by the direction code, which must therefore be 0, 1 or 2.
  constexpr ViewColour BY_DIRECTION[] = {ViewColour::blue, ViewColour::green, ViewColour::red};
  for_each_clump_in(title, clumps, [&](ParseView& view, const CLUMP& clump) {
    view.rectangle(clump.box, BY_DIRECTION[clump_direction_code(clump)]);
  });
}

void show_clump_kinds(const char* title, const DLIST<CLUMP>& clumps) {
  for_each_clump_in(title, clumps, [](ParseView& view, const CLUMP& clump) {
    view.rectangle(clump.box, clump.aux ? kind_colour(clump.aux) : ViewColour::grey);
  });
}

void show_line_scores(const char* title, const DLIST<CLUMP>& clumps) {
  for_each_clump_in(title, clumps, [](ParseView& view, const CLUMP& clump) {
    // A clump with an empty band gets its score but no bar.
    if (clump.band_top < clump.band_bottom)
      view.fill({clump.box.x0, clump.band_top, clump.box.x1, clump.band_bottom}, ViewColour::cyan);
    view.number(clump.box.top_left(), clump.line_score, clump.line_score >= 2 ? ViewColour::green : ViewColour::red);
  });
}

void show_colcuts(const DLIST<ZONE_PART>& cuts, I2COORD origin) {
  ParseView* view = show_parse_image_window("colcuts");
  if (!view) return;
  for (const ZONE_PART* cut : cuts) {
    const bool vertical = cut->kind == PART_VERTICAL;
    const ViewColour colour = vertical ? ViewColour::red : ViewColour::blue;
    const f32 half = cut->thickness / 2, dx = vertical ? half : 0, dy = vertical ? 0 : half;
    // In pieces, as it may lean.
    constexpr i32 PIECES = 16;
    // A cut from (10, 0) to (12, 32) has steps of 0.125 and 2 cells, so piece 8 starts at (11,
    // 16). Each piece is an upright box, and a leaning cut becomes a staircase.
    const F4COORD step{(cut->p2.x - cut->p1.x) / PIECES, (cut->p2.y - cut->p1.y) / PIECES};
    for (i32 i = 0; i < PIECES; ++i) {
      const f32 x = cut->p1.x + step.x * static_cast<f32>(i), y = cut->p1.y + step.y * static_cast<f32>(i);
      // Half the thickness goes to each side of the cut's middle line, across its direction; the
      // other side of the box is one step long.
      view->fill(I2BOX(from_cells(x - dx, y - dy, origin),
                       from_cells(vertical ? x + dx : x + step.x, vertical ? y + step.y : y + dy, origin)),
                 colour);
    }
    // Drawn at full strength, so the exact line stands out from its tinted width, and later fills
    // cannot cover it.
    view->line(from_cells(cut->p1.x, cut->p1.y, origin), from_cells(cut->p2.x, cut->p2.y, origin), colour);
  }
}

void show_cuts(std::span<const CUT_RUN> cuts, I2COORD origin) {
  ParseView* view = show_parse_image_window("cuts");
  if (!view) return;
  for (const CUT_RUN& cut : cuts) {
    // Runs are relative to the map, so the origin is added: with origin 0, row 3 from column 2 to
    // 5 becomes the box from (16, 24) to (40, 32).
    const i32 x = origin.x, y = origin.y + cut.y * CELL_SIZE;
    view->rectangle({x + cut.x0 * CELL_SIZE, y, x + cut.x1 * CELL_SIZE, y + CELL_SIZE}, ViewColour::red);
  }
}

// Chains of steps are red and other nodes blue; ParseView::outline draws nothing for a node that
// is neither a chain nor a polygon.
void draw_region_tree(ParseView& view, const POLY_BASE& node) {
  poly_tree_visit(node, [&view](const POLY_BASE& n) {
    view.outline(n, n.kind == POLYT_STEP ? ViewColour::red : ViewColour::blue);
  });
}

void show_region_list(const char* title, std::span<POLY_BASE* const> nodes) {
  if (ParseView* view = show_parse_image_window(title))
    for (const POLY_BASE* node : nodes) draw_region_tree(*view, *node);
}

}  // namespace zenk
