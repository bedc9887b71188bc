/*
 * Turns bitmaps, prototypes and the prototype tree into pictures and puts them into windows, or
 * writes a line to the log. The functions for learning and for search first ask whether the
 * character is traced, then which options the model has set, and pass prototype and sample on to
 * the drawing functions. These read bitmaps through PLACED, so that bitmaps of different sizes can
 * be laid on each other by their middles. The tree is measured before it is drawn, and both walks
 * must step by the same widths. Without a window the drawing ends quietly.
 */
#include "Engine/classifiers/amm/debug_views.h"

#include <algorithm>
#include <memory>
#include <string>

#include "host/base/log.h"
#include "host/base/strings.h"
#include "host/image/debug_window.h"
#include "thresholds/amm_thresholds.h"

namespace zenk {

namespace {

constexpr u32 ANY_EVENT = MW_EVENT::CLICK | MW_EVENT::SELECTION | MW_EVENT::KEY;
constexpr i32 DPI = 300, GAP = 8;  // pixels between drawings

// Places in a bitmap are counted from its middle, so that they are the same in all.
struct PLACED {
  // Held by reference, so the bitmap must outlive this view of it.
  const AMM_BITMAP& bitmap;
  i32 t = 0;  // rows by which it is raised

  i32 half_width() const { return bitmap.row_words() * 16; }
  i32 half_height() const { return bitmap.rows() / 2; }
  // The right and lower ends are exclusive: a bitmap two words wide reaches from x = -32 to x =
  // 31. The shift moves the rows that are read, so a positive t brings a lower row of the bitmap
  // up to y.
  bool reaches(i32 x, i32 y) const {
    return x >= -half_width() && x < half_width() && y + t >= -half_height() && y + t < half_height();
  }
  // The leftmost pixel is the highest bit of its word. With two words in a row, x = -32 is bit 31
  // of word 0 and x = 0 is bit 31 of word 1. Places beyond the bitmap give `outside`, so the
  // caller decides whether they count as set.
  bool at(i32 x, i32 y, bool outside) const {
    if (!reaches(x, y)) return outside;
    const i32 bit = x + half_width(), row = y + t + half_height();
    return bitmap.word(bit / 32, row) >> (31 - bit % 32) & 1;
  }
};

bool is_traced(const CHOICE& character, i32 traced) {
  // The traced number holds two codes, the first in its low 16 bits and the second above them; 0
  // traces nothing. A character of one code is compared with the low half alone: 0x00620061 traces
  // "ab" and also "a". The unsigned type keeps the sign out of the shifted upper half.
  const u32 codes = static_cast<u32>(traced);
  return traced != 0 && choice_code(character, 0) == (codes & 0xffff) &&
         (character.count < 2 || choice_code(character, 1) == codes >> 16);
}

// Waits for a click, a selection or a key before it returns, so pictures that are shown in turn
// appear one after the other.
void show(const std::string& name, const PIXELS& image) {
  const auto window = MANWIN::create_window(name.c_str(), {0, 0, image.x_size() + 1, image.y_size() + 1});
  if (!window) return;
  window->image(0, 0, image);
  window->await_event(ANY_EVENT);
}

void show_pair(const AMM_PROTO& proto, const AMM_SAMPLE& sample) {
  show("Prototype", amm_proto_to_pixels(proto));
  show("Sample", amm_sample_to_pixels(sample));
}

template <class GREY>
PIXELS draw_grey(i32 width, i32 height, GREY grey_at) {
  PIXELS image;
  image.allocate(width, height, 8, DPI, DPI);
  for (i32 y = 0; y < height; ++y)
    for (i32 x = 0; x < width; ++x) *image.image_data(x, y) = grey_at(x, y);
  return image;
}

// A pixel in core alone becomes 0, one in neither plane 80, one in background alone 80 + 160 =
// 240. If both planes claimed a pixel it would be 160, which tells it from the other three.
u8 grey_of(bool is_background, bool is_core) {
  constexpr int PAPER = 160, NO_INK = 80;
  return static_cast<u8>((is_background ? PAPER : 0) + (is_core ? 0 : NO_INK));
}

i32 cell_width(const AMM_PROTO& proto) { return proto.core.row_words() * 32; }

// Counts rows of pictures, not just nodes: members hang one row below their node, so a leaf with
// members has depth 2 and its parent 3. Members and children of the same node share that row,
// hence the larger of both and not their sum.
i32 tree_depth(const AMM_TREE_NODE& node) {
  i32 below = !node.members.empty();
  for (const auto& child : node.children) below = std::max(below, tree_depth(*child));
  return 1 + below;
}

// Draws what the whole branch has in common in the middle of `width`, then its members and
// children side by side one level lower. `width` must come from amm_tree_width for the same node,
// or the branches would run into their neighbours.
void draw_node(MANWIN& window, const AMM_TREE_NODE& node, i32 left, i32 top, i32 width, i32 level) {
  AMM_PROTO common;
  common.core = node.all.core;
  common.background = node.all.background;
  const PIXELS image = amm_proto_to_pixels(common);
  const i32 middle = left + width / 2, next = top + level;
  window.image(static_cast<f32>(middle - image.x_size() / 2), static_cast<f32>(top), image);
  // From the middle of the lower edge of this node's picture to the upper edge of the row below.
  const auto line_to = [&](i32 x) {
    window.move(static_cast<f32>(middle), static_cast<f32>(top + image.y_size()));
    window.draw(static_cast<f32>(x), static_cast<f32>(next));
  };
  i32 x = left;
  for (const AMM_PROTO* member : node.members) {
    const i32 cell = cell_width(*member);
    const PIXELS picture = amm_proto_to_pixels(*member);
    line_to(x + cell / 2);
    window.image(static_cast<f32>(x), static_cast<f32>(next), picture);
    // The small picture stands right under the large one. A level is twice the rows of the root's
    // bitmap and 16 more, so both fit when the member has as many rows.
    window.image(static_cast<f32>(x), static_cast<f32>(next + picture.y_size()), amm_proto_images_to_pixels(*member));
    x += cell + GAP;
  }
  // x goes on from where the members ended, so children stand to the right of them.
  for (const auto& child : node.children) {
    const i32 child_width = amm_tree_width(*child);
    line_to(x + child_width / 2);
    draw_node(window, *child, x, next, child_width, level);
    x += child_width + GAP;
  }
}

}  // namespace

// --- While letters are learned and found ---

void amm_log_proto(const AMM_PROTO& proto) {
  ZENK_LOG(LOG_GENERAL, 6, "amm: prototype %d of %s has %d samples, %d sure and %d unsure pixels\n", proto.id,
           utf8(choice_code_label(proto.set->character)).c_str(), proto.sample_count, proto.core_count,
           proto.uncertain_count);
}

void amm_show_learning(const AMM_MODEL& model, const AMM_PROTO_SET& set, const AMM_SAMPLE& sample,
                       const AMM_PROTO* taker) {
  // The class is asked first, so an untraced character opens no window whatever the options say.
  if (!is_traced(set.character, amm_trace_learn_class)) return;
  if (model.amm_options & AMM_MODEL::SHOW_TRIED)
    for (const auto& proto : set.protos) show_pair(*proto, sample);
  // Without a taker there is no prototype to lay beside the sample, and this last pair is left
  // out.
  if (taker && (amm_trace_learning || model.amm_options & AMM_MODEL::SHOW_LEARNED)) show_pair(*taker, sample);
}

void amm_show_search(const AMM_MODEL& model, const AMM_PROTO_SET& set, const AMM_SAMPLE& sample,
                     const AMM_PROTO* match) {
  if (!is_traced(set.character, amm_trace_match_class)) return;
  if (model.amm_options & AMM_MODEL::SHOW_COMPARISONS)
    for (const auto& proto : set.protos) amm_show_alignments(*proto, sample);
  if (match && model.amm_options & AMM_MODEL::SHOW_BEST) amm_show_alignments(*match, sample);
}

void amm_show_alignments(const AMM_PROTO& proto, const AMM_SAMPLE& sample) {
  i32 number = 0;
  for (const AMM_ALIGNMENT& alignment : amm_alignments(sample, proto.phase))
    amm_show_shift(proto, sample, number++, alignment);
}

void amm_show_shift(const AMM_PROTO& proto, const AMM_SAMPLE& sample, i32 number, const AMM_ALIGNMENT& alignment) {
  const std::string title = "Shift=(" + std::to_string(alignment.is_second) + "," + std::to_string(alignment.t) + ")";
  const CImage picture = amm_overlay_rgb(proto, alignment.t, alignment.bitmap(sample));
  const auto window = MANWIN::create_window(title.c_str(), {0, -2, picture.width + 1, picture.height + 1});
  if (!window) return;
  window->image(0, 0, picture);
  // A set bit of the sample is paper, as in the overlay. The first count is therefore sure ink
  // where the sample is bare, the second sure paper where the sample has ink, and R in the text is
  // the sum of both.
  const i32 on_core = amm_count_and(proto.core, alignment.t, alignment.bitmap(sample)),
            on_paper = amm_count_and_not(proto.background, alignment.t, alignment.bitmap(sample));
  window->text_size(2);
  window->text_color(6);
  window->textf("P %d, R=%d+%d=%d", number, on_core, on_paper, on_core + on_paper);
  window->await_event(ANY_EVENT);
}

// --- Prototypes ---

void amm_show_proto_callback(INT_THRESHOLD* number) {
  // Goes through the line sets alone, and an id that none of their prototypes has shows nothing.
  for (const auto& set : amm_model().amm_bl_sets)
    for (const auto& proto : set->protos)
      if (proto->id == number->value)
        show("Proto " + std::to_string(proto->id) + " in char " + utf8(choice_code_label(set->character)),
             amm_proto_to_pixels(*proto));
}

void amm_show_prototypes() {
  constexpr i32 WIDTH = 1200, LABEL = 60, NUMBER = 12, BELOW = 20;  // pixels
  // The height needed is not known before everything is drawn, so the window starts very tall and
  // the zoom at the end cuts it down to the rows in use.
  const auto window = MANWIN::create_window("AMM prototypes", {0, 0, WIDTH, 32767});
  if (!window) return;
  i32 top = GAP;
  for (const auto& set : amm_model().amm_bl_sets) {
    // The row starts with the height of the label, so that a set with few or low pictures still
    // leaves room for it.
    i32 x = LABEL, row = 2 * NUMBER;
    window->text_size(2 * NUMBER);
    window->move(GAP, static_cast<f32>(top + row));
    window->text(utf8(choice_code_label(set->character)));
    window->text_size(NUMBER);
    for (const auto& proto : set->protos) {
      const PIXELS image = amm_proto_to_pixels(*proto);
      // Wraps before a picture would cross the right edge. Pictures 64 wide take 72 each from 60
      // on: the 15th ends at 1132, the 16th would end at 1204 and opens a new row. The old row's
      // height has to be added to top before it is cleared.
      if (x + image.x_size() > WIDTH) x = LABEL, top += row + GAP, row = 0;
      window->image(static_cast<f32>(x), static_cast<f32>(top), image);
      row = std::max(row, image.y_size() + BELOW);
      window->move(static_cast<f32>(x), static_cast<f32>(top + image.y_size() + BELOW));
      window->textf("%d", proto->sample_count);
      x += image.x_size() + GAP;
    }
    top += row + GAP;
  }
  window->zoom_rectangle({0, 0, WIDTH, top});
}

void amm_show_tree() {
  if (const AMM_TREE_NODE* root = amm_model().tree_root.get()) amm_tree_view(*root);
}

void amm_tree_view(const AMM_TREE_NODE& root) {
  // The level is taken from the root and used for every node. With 48 rows it is 2 * 48 + 16 =
  // 112, which leaves 64 rows for the lines under a node's picture.
  const i32 level = 2 * root.all.core.rows() + 2 * GAP, width = amm_tree_width(root);
  const auto window = MANWIN::create_window("AMMTree", {0, 0, width + 1, tree_depth(root) * level + 1});
  if (!window) return;
  draw_node(*window, root, 0, 0, width, level);
  window->await_event(ANY_EVENT);
}

// Adds a gap after each part, just as draw_node steps. Two members 64 wide make 2 * 72 = 144, and
// a parent of two such nodes 2 * (144 + 8) = 304. A node with nothing below it has width 0.
i32 amm_tree_width(const AMM_TREE_NODE& node) {
  i32 width = 0;
  for (const AMM_PROTO* member : node.members) width += cell_width(*member) + GAP;
  for (const auto& child : node.children) width += amm_tree_width(*child) + GAP;
  return width;
}

// --- Their pictures ---

PIXELS amm_bitmap_to_pixels(const AMM_BITMAP& bitmap) {
  PIXELS image;
  image.allocate(bitmap.row_words() * 32, bitmap.rows(), 1, DPI, DPI);
  // Takes the words apart from the highest byte down, so the picture is the same whatever the byte
  // order of the machine.
  for (i32 y = 0; y < bitmap.rows(); ++y)
    for (i32 i = 0; i < bitmap.row_words() * 4; ++i)
      *image.image_data(i * 8, y) = static_cast<u8>(bitmap.word(i / 4, y) >> (24 - i % 4 * 8) & 0xff);
  return image;
}

PIXELS amm_proto_to_pixels(const AMM_PROTO& proto) {
  // The picture has the size of core; where background is smaller, its missing pixels count as
  // sure paper.
  const PLACED core{proto.core}, background{proto.background};
  return draw_grey(2 * core.half_width(), 2 * core.half_height(), [&](i32 x, i32 y) {
    const i32 from_middle = x - core.half_width(), row = y - core.half_height();
    return grey_of(background.at(from_middle, row, true), core.at(from_middle, row, false));
  });
}

PIXELS amm_proto_images_to_pixels(const AMM_PROTO& proto) {
  constexpr i32 SIDE = 16;
  // A cell is sure ink or sure paper when all its four pixels are. A cell across an edge is
  // neither and becomes the grey of unsure pixels.
  const AMM_THUMBNAIL core = amm_bitmap_thumbnail(proto.core, 0, true),
                      background = amm_bitmap_thumbnail(proto.background, 0xff, true);
  const auto is_set = [](const AMM_THUMBNAIL& bits, i32 x, i32 y) { return bits[2 * y + x / 8] >> (7 - x % 8) & 1; };
  return draw_grey(SIDE, SIDE, [&](i32 x, i32 y) { return grey_of(is_set(background, x, y), is_set(core, x, y)); });
}

AMM_THUMBNAIL amm_bitmap_thumbnail(const AMM_BITMAP& bitmap, u8 outside, bool all) {
  constexpr i32 SIDE = 16;
  const PLACED placed{bitmap};
  AMM_THUMBNAIL bits{};
  for (i32 y = 0; y < SIDE; ++y)
    for (i32 x = 0; x < SIDE; ++x) {
      i32 set = 0;
      // Each cell covers 2 by 2 pixels, and the 16 cells reach from -16 to 15: cell 0 takes -16
      // and -15, cell 15 takes 14 and 15.
      for (i32 pixel = 0; pixel < 4; ++pixel)
        set += placed.at(2 * x + pixel % 2 - SIDE, 2 * y + pixel / 2 - SIDE, outside != 0);
      // Two bytes a row, leftmost bit highest: x = 9, y = 3 is bit 0x40 of byte 7.
      if (all ? set == 4 : set > 0) bits[2 * y + x / 8] |= static_cast<u8>(0x80 >> x % 8);
    }
  return bits;
}

RGB8 amm_bits_to_rgb(bool set) { return set ? RGB8{255, 255, 0} : RGB8{0, 255, 255}; }

RGB8 amm_planes_to_rgb(bool first, bool second) {
  if (first) return {255, 0, 255};
  return second ? RGB8{0, 255, 0} : RGB8{128, 128, 128};
}

// For the overlay, with core, background and the sample's paper: on core, ink is black and paper
// red; on background, paper is white and ink blue. Unsure pixels are light or dark grey. Core goes
// first if both planes are set.
RGB8 amm_three_planes_to_rgb(bool first, bool second, bool third) {
  const u8 value = third ? 255 : 0;
  if (first) return {value, 0, 0};
  if (second) return {value, value, 255};
  return third ? RGB8{192, 192, 192} : RGB8{64, 64, 64};
}

// Where only one of both reaches, other colours say so.
CImage amm_overlay_rgb(const AMM_PROTO& proto, i32 t, const AMM_BITMAP& sample) {
  const PLACED core{proto.core}, background{proto.background}, letter{sample, t};
  // The shifted sample needs |t| more rows on one side. With half a height of 24 and t = 3 it
  // covers rows -27 to 20, and 24 + 3 holds both ends.
  const i32 across = std::max(core.half_width(), letter.half_width()),
            down = std::max(core.half_height(), letter.half_height() + std::abs(t));
  CImage picture;
  if (!picture.Create(2 * across, 2 * down, 24)) return picture;
  for (i32 y = -down; y < down; ++y)
    for (i32 x = -across; x < across; ++x) {
      const bool is_paper = letter.at(x, y, true), is_core = core.at(x, y, false), is_bare = background.at(x, y, true);
      // The order matters: a place that neither bitmap reaches falls under the first case and is
      // coloured as paper of the sample, since reading outside it gives true.
      const RGB8 colour = !core.reaches(x, y)     ? amm_bits_to_rgb(is_paper)
                          : !letter.reaches(x, y) ? amm_planes_to_rgb(is_core, is_bare)
                                                  : amm_three_planes_to_rgb(is_core, is_bare, is_paper);
      u8* const pixel = picture.row(y + down) + 3 * (x + across);
      pixel[0] = colour.r, pixel[1] = colour.g, pixel[2] = colour.b;
    }
  return picture;
}

}  // namespace zenk
