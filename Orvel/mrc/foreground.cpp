/*
 * Turns the text mask into foreground layers. The selector is traced into objects, which get
 * colours and are gathered in rows; the resulting PRINT can be asked whether it looks like text
 * and whether it is faint. From there rows of one colour become masks with a flat colour each, or
 * the whole selector becomes one mask over a small colour image, with or without a PRINT. Both
 * ways append to `state.layers`, but the first also redraws the selector.
 */
#include "Orvel/mrc/foreground.h"

#include <algorithm>
#include <cstdlib>
#include <memory>
#include <utility>

#include "Engine/cpparse/palettes/colour_distance.h"
#include "Orvel/mrc/object_colour.h"
#include "Orvel/mrc/selector.h"
#include "Orvel/mrc/selector_objects.h"
#include "Orvel/services/outline_rendering.h"
#include "host/image/image_ops.h"
#include "host/image/masked_layer.h"
#include "thresholds/layer_thresholds.h"

namespace zenk {

// --- Print ---

RECERR mrc_foreground_rows(const LAYER_STATE& state, PRINT& print) {
  // Values of the host's setting: 0 keeps even dropped objects, 1 leaves those out, and above 1
  // rows smaller than 4 pixels both ways go as well.
  enum { ALL_STAY, SPECKS_STAY };
  print = {};
  trace_with_lines(state.selector, print.outlineTree);
  flag_step_outlines(print.outlineTree);
  print.objects = mrc_object_tree(print.outlineTree);
  mrc_object_black_flags(state.selector, print.objects);
  CImage distance;
  if (const RECERR code = mrc_distance_image(state.selector, distance)) return code;
  mrc_drop_tree(print.objects, distance, state.colours);

  std::vector<MRC_COLOUR_ENTRY> entries;
  for (u32 i = 0; i < print.objects.size(); ++i) {
    const MRC_OBJECT& object = print.objects[i];
    if (object.state == OBJECT_STATE::DROPPED && imf_MRC_dropoutsmallobject != ALL_STAY) continue;
    // Grows in step with `entries`: rows hold places in `entries`, and `inked` leads from there
    // back to the object. If object 3 is left out, entry 3 is object 4.
    print.inked.push_back(i);
    entries.push_back({.box = to_rect(object.outline->box),
                       .colour = object.colour,
                       .size = object.ink(),
                       .has_colour = object.state == OBJECT_STATE::COLOURED || object.state == OBJECT_STATE::DROPPED,
                       .is_faint = object.state == OBJECT_STATE::FAINT,
                       .is_rule = poly_test_flag(*object.outline, POLY_PART_OF_LINE)});
  }
  print.rows = mrc_row_colours(entries, state.selector.x_res);
  if (imf_MRC_dropoutsmallobject > SPECKS_STAY) mrc_small_object_dropout(print.rows);
  return ERR_OK;
}

bool PRINT::is_text() const {
  constexpr std::size_t FEW_OBJECTS = 50, WORD = 4;
  constexpr u64 MOST_INK = 60, MOST_OBJECTS = 70;  // percent
  // An empty palette must end here, as there would be no main colour to look up below.
  if (objects.size() < FEW_OBJECTS || rows.palette.empty()) return false;
  std::vector<u64> pixels(rows.palette.size());
  u64 all = 0, alike = 0, in_words = 0;
  // Takes in objects that stand in no row, so leftover ink counts against text.
  for (const MRC_OBJECT& object : objects) all += object.ink();
  for (const MRC_ROW& row : rows.rows) {
    for (const u32 entry : row.entries) pixels[row.colour] += objects[inked[entry]].ink();
    if (row.entries.size() >= WORD) in_words += row.entries.size();
  }
  const std::size_t main = static_cast<std::size_t>(std::ranges::max_element(pixels) - pixels.begin());
  for (std::size_t i = 0; i < pixels.size(); ++i)
    if (palette_colors_close_perceptual(rows.palette, i, main, cpparse_colorpairdistance)) alike += pixels[i];
  // Either one colour has most of the ink, or most objects stand in rows of four or more and close
  // colours make up the ink. With 72 of 100 objects in such rows, a main colour at 45 percent and
  // close ones at 20 more, the second test passes.
  return 100 * pixels[main] >= MOST_INK * all ||
         (100 * in_words >= MOST_OBJECTS * objects.size() && 100 * alike >= MOST_INK * all);
}

bool PRINT::is_faint() const {
  constexpr u64 GREYS = 80;  // between ink and paper, in the mean
  u64 contrast = 0, pixels = 0;
  for (const MRC_OBJECT& object : objects) {
    contrast += u64{object.ink()} * static_cast<u64>(std::abs(luminance(object.colour) - luminance(object.paper)));
    pixels += object.ink();
  }
  // The mean weighted by ink, without a division: 900 pixels at a contrast of 60 and 100 at 200
  // give 74000, less than 80000, so faint. Without ink it is false.
  return contrast < pixels * GREYS;
}

// --- Rows ---

namespace {

constexpr i32 NO_GROUP = -1;

// What becomes one layer. `colour` is a place in the palette of the rows; the outlines are
// borrowed from the PRINT, which must outlive the group.
struct ROW_GROUP {
  tagRECT box;
  i32 colour;
  std::vector<POLY_BASE*> outlines;
};

// Rows of one colour, from top to bottom, until a wide gap.
std::vector<ROW_GROUP> group_rows(const PRINT& print, i32 height) {
  // A fifth of the page, but no less than 400 pixels: 660 for a height of 3300, 400 for one of
  // 1500.
  const i32 gap = std::max(400, height / 5);
  std::vector<ROW_GROUP> groups;
  std::vector<i32> last(print.rows.palette.size(), NO_GROUP);  // of each colour
  for (const MRC_ROW& row : print.rows.rows) {
    i32& group = last[row.colour];
    // Each colour has its own open group, so black text runs on past a red heading. This relies on
    // rows sorted by their top. With a gap of 660 and a group ending at 1000, a row at 1600 joins
    // and one at 1700 starts anew.
    if (group == NO_GROUP || row.box.top - groups[group].box.bottom > gap)
      group = static_cast<i32>(groups.size()), groups.push_back({row.box, row.colour, {}});
    groups[group].box = united(groups[group].box, row.box);
    for (const u32 entry : row.entries) groups[group].outlines.push_back(print.objects[print.inked[entry]].outline);
  }
  return groups;
}

}  // namespace

RECERR mrc_row_layers(LAYER_STATE& state, const PRINT& print) {
  // The copy lends its size and resolution to each drawing. The selector is emptied and put
  // together again from the groups, so ink that is in no row disappears from it.
  CImage drawn = state.selector;
  state.selector.ClearRect(nullptr);
  for (const ROW_GROUP& group : group_rows(print, drawn.height)) {
    drawn.ClearRect(nullptr);
    PIXELS bitmap(drawn);
    render_objects_with_holes(group.outlines, bitmap);
    if (const RECERR code = OrImgs(state.selector, drawn)) return code;
    // Cut to the group's box, which is also the layer's place; the two must agree.
    std::unique_ptr<CImage> mask(drawn.MapImg(group.box));
    if (!mask) return GetImgErrorCode();
    state.layers.push_back({.image = nullptr,
                            .mask = std::move(mask),
                            .place = group.box,
                            .colour = packed_colour(print.rows.palette[group.colour]),
                            .kind = LAYER_KIND_FOREGROUND});
  }
  return ERR_OK;
}

// --- One mask ---

RECERR grow(CImage& mask, i32 pixels) {
  // Each pass adds a pixel in all eight directions: three make a single dot 7 by 7. Zero or less
  // leaves the mask as it is.
  for (i32 i = 0; i < pixels; ++i)
    if (const RECERR code = ImgDilatation8(mask)) return code;
  return ERR_OK;
}

namespace {

// Where strokes show their own colour: their edges are mixed with the paper. What has no core counts as a whole.
RECERR stroke_cores(const CImage& selector, CImage& cores) {
  constexpr i32 REACH = 4;  // pixels from a core to the farthest edge of its stroke
  cores = selector;
  // A stroke one or two pixels wide has no pixel left after this; one of five keeps its middle
  // three.
  if (const RECERR code = ImgErosion4(cores)) return code;
  CImage strokes = cores, thin = selector;
  if (const RECERR code = grow(strokes, REACH)) return code;
  if (const RECERR code = AndImgs(strokes, selector)) return code;
  // `strokes` lies wholly within the selector, so this leaves just the ink that no core reaches.
  if (const RECERR code = XorImgs(thin, strokes)) return code;
  return OrImgs(cores, thin);
}

// Drawn text has one colour from edge to edge, scanned text has none twice.
bool is_drawn(const CImage& selector, const CImage& colours) {
  // Changes are counted from one ink pixel to the next, line by line. Text in a single colour
  // makes one at most, while the mixed edges of a scan pass the limit within a few lines, which
  // ends the search early.
  constexpr i32 MOST_CHANGES = 13;
  i32 changes = 0;
  u32 last = 0;
  for (i32 y = 0; y < selector.height && changes <= MOST_CHANGES; ++y)
    for (i32 x = 0; x < selector.width; ++x) {
      if (!selector.GetPixel(x, y)) continue;
      const u32 colour = colours.GetPixel(x, y);
      changes += colour != last, last = colour;
    }
  return changes <= MOST_CHANGES;
}

// The engine's own way: pixels that hold ink show it, the others take the colours beside them.
RECERR foreground_by_neighbours(const LAYER_STATE& state, tagSIZE size, CImage& image) {
  enum STRETCH { NEAREST = 0, MEAN = 3 };
  constexpr i32 MASKED_MEANS = 2;
  CImage known;
  if (!state.selector.GetImageArea(known, nullptr, &size, NEAREST)) return GetImgErrorCode();
  if (const bool drawn = is_drawn(state.selector, state.colours); drawn || state.fgMethod < MASKED_MEANS) {
    // Drawn text is sampled like the mask above, so that a known pixel has a pure ink colour; a
    // mean would blend in the paper.
    if (!state.colours.GetImageArea(image, nullptr, &size, drawn ? NEAREST : MEAN)) return GetImgErrorCode();
  } else if (const RECERR code = CreateLayer(state.selector, state.colours, size, MASK_SIDE::INK, image)) {
    return code;
  }
  return fill_from_neighbours(image, known);
}

// The boxes of the objects in their colours; between them the colours spread.
RECERR mrc_paint_objects(const PRINT& print, const CImage& selector, CImage& image) {
  // Needs an image that already has its size and depth. The mask starts empty, so everything
  // outside the boxes is filled anew, whatever the image held there.
  CImage known;
  if (!known.Create(image.width, image.height, 1)) return GetImgErrorCode();
  for (const u32 i : print.inked) {
    const MRC_OBJECT& object = print.objects[i];
    if (object.state != OBJECT_STATE::COLOURED) continue;
    tagRECT box = scaled(to_rect(object.outline->box), selector, image);
    // The extra pixel on each side keeps small objects from vanishing when their boxes are scaled
    // down; the clipping keeps the writes below inside the image.
    box = intersection({box.left - 1, box.top - 1, box.right + 1, box.bottom + 1}, image.bounds());
    known.SetRect(&box);
    const RGB8 c = object.colour;
    for (i32 y = box.top; y < box.bottom; ++y)
      for (i32 x = box.left; x < box.right; ++x) {
        u8* const to = image.row(y) + x * image.bpp / 8;
        if (image.bpp == 8)
          to[0] = static_cast<u8>(luminance(c));
        else
          to[0] = c.r, to[1] = c.g, to[2] = c.b;
      }
  }
  return fill_from_neighbours(image, known);
}

}  // namespace

RECERR mrc_make_foreground(LAYER_STATE& state, tagSIZE size, const PRINT* print) {
  constexpr i32 BY_HOST = 4;
  // No ink means no layer, and that is a success.
  if (IsImgEmpty(state.selector)) return ERR_OK;
  auto image = std::make_unique<CImage>();
  // A PRINT takes this way whatever the method, because painting the objects needs the image made
  // here.
  if (print || state.fgMethod < BY_HOST) {
    if (const RECERR code = foreground_by_neighbours(state, size, *image)) return code;
    if (print)
      if (const RECERR code = mrc_paint_objects(*print, state.selector, *image)) return code;
  } else {
    CImage cores;
    // Only the cores give colour, or edges mixed with paper would make the ink paler.
    if (const RECERR code = stroke_cores(state.selector, cores)) return code;
    if (const RECERR code = CreateLayer(cores, state.colours, size, MASK_SIDE::INK, *image)) return code;
  }
  // The mask is a copy, so later changes to the selector don't reach the layer.
  state.layers.push_back({.image = std::move(image),
                          .mask = std::make_unique<CImage>(state.selector),
                          .place = state.colours.bounds(),
                          .kind = LAYER_KIND_FOREGROUND});
  return ERR_OK;
}

}  // namespace zenk
