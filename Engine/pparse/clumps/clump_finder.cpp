#include "Engine/pparse/clumps/clump_finder.h"

#include <algorithm>
#include <cstdlib>
#include <limits>
#include <optional>
#include <vector>

#include "Core/ocrclass/outlines/outline_drawing.h"
#include "Core/ocrclass/outlines/outline_profiles.h"
#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/engine_state.h"
#include "Core/ocrclass/records/region.h"
#include "Engine/pparse/clumps/aligned_clumps.h"
#include "Engine/pparse/clumps/shape_measures.h"
#include "Engine/pparse/clumps/strike_lines.h"
#include "Engine/pparse/records/decomp_flags.h"
#include "Engine/pparse/records/parse_views.h"
#include "host/base/count_ink.h"
#include "host/base/settings.h"
#include "host/base/statistics.h"
#include "thresholds/page_parse_thresholds.h"

namespace zenk {

namespace {

// How far the sides of a rectangle may waver, for outline_is_rectangular. A rectangle on a skewed page leans as much as
// it is high, or wide.
I2COORD rectangle_margins(const I2BOX& box, f64 share = 1) {
  constexpr f64 WAVER = 0.035;
  const auto margin = [&](i32 side) { return static_cast<i16>(static_cast<f32>(side * WAVER * share + 1)); };
  return {margin(box.height()), margin(box.width())};
}
bool is_rectangle(const POLY_BASE& node, I2COORD margins) {
  const POLY_STEP* outline = as_outline(&node);
  return outline && outline_is_rectangular(*outline, margins);
}

// --- Frames around regions of the page ---

// A region that frames its content, as a zone or a colour area does.
const POLY_REGN* as_frame(const POLY_BASE* node) {
  const POLY_REGN* region = as_region(node);
  return region && region->type == CONT_REGN && region_test_flags(*region, POLY_REGN::FRAME) ? region : nullptr;
}

// True when another frame covers nearly all of this one: what lies between the two is no text.
bool is_covered(const POLY_REGN& frame, const DLIST<POLY_BASE>& nodes) {
  constexpr i32 MANY_NODES = 10;
  constexpr i32 INSET = 20;  // pixels
  if (nodes.size() >= MANY_NODES) return false;
  I2BOX inside = frame.box;
  inside.outset(-INSET);
  for (const POLY_BASE* node : nodes)
    if (as_frame(node) && node->box.contains(inside)) return true;
  return false;
}

// True for a corner of the frame's own edge, or a sliver of one side.
bool is_piece_of_frame(const POLY_STEP& outline, const I2BOX& frame) {
  constexpr i32 LONG = 8;  // pixels
  const I2BOX& box = outline.box;
  const bool at_side = box.x0 == frame.x0 || box.x1 == frame.x1, at_end = box.y0 == frame.y0 || box.y1 == frame.y1;
  if (at_end && box.height() < 2 && box.width() < LONG) return true;
  if (at_side && box.width() < 2 && box.height() < LONG) return true;
  if (!at_side || !at_end) return false;
  i32 left = 0, right = 0, top = 0, bottom = 0;
  for_each_step(outline, [&](i32 x, i32 y, int) {
    if (x == box.x0)
      ++left;
    else if (x == box.x1)
      ++right;
    if (y == box.y0)
      ++top;
    else if (y == box.y1)
      ++bottom;
  });
  const auto runs_along = [](bool shared, i32 points, i32 side) { return shared && points > side / 2; };
  return (runs_along(box.x0 == frame.x0, left, box.height()) || runs_along(box.x1 == frame.x1, right, box.height())) &&
         (runs_along(box.y0 == frame.y0, top, box.width()) || runs_along(box.y1 == frame.y1, bottom, box.width()));
}

// --- The ink around a hole ---

// An outline without what lies in its holes, drawn once for all questions about it: asking the outlines themselves
// would cost one walk over all of them for each hole.
class SURROUNDINGS {
 public:
  explicit SURROUNDINGS(const POLY_STEP& outline) : box_(outline.box) {
    const i32 width = box_.width() + 2 * MARGIN, height = box_.height() + 2;
    if (!ink_.allocate(width, height, 1, 300, 300)) throw std::bad_alloc();
    const auto draw = [&](const POLY_STEP& o) {
      outline_draw_into_pixels(o, o.box.x0 - box_.x0 + MARGIN, o.box.y0 - box_.y0 + 1, ink_);
    };
    draw(outline);
    for (const POLY_BASE* child : outline.children)
      if (const POLY_STEP* hole = as_outline(child)) draw(*hole);
    pixels_parity_fill(ink_);
  }

  // The mean width of the strokes in a box; the largest number where there is no edge.
  f64 stroke_width(const I2BOX& box) const {
    const i32 left = std::max(box.x0, box_.x0) - box_.x0 + MARGIN, right = std::min(box.x1, box_.x1) - box_.x0 + MARGIN;
    const i32 top = std::max(box.y0, box_.y0) - box_.y0 + 1, bottom = std::min(box.y1, box_.y1) - box_.y0 + 1;
    i64 area = 0, edges = 0;
    for (i32 y = top; y <= bottom; ++y) {
      const u8 *row = ink_.image_data(0, y), *above = ink_.image_data(0, y - 1);
      for (i32 i = left / 8; i <= right / 8; ++i) {
        const u32 columns = pixels_from(left, i) & ~pixels_from(right, i);
        edges += count_ink((row[i] ^ above[i]) & columns);
        if (y == bottom) continue;
        const u32 edges_on_left = row[i] ^ (row[i] >> 1 | row[i - 1] << 7);
        edges += count_ink(edges_on_left & pixels_from(left, i) & ~pixels_from(right + 1, i));
        area += count_ink(row[i] & columns);
      }
    }
    return edges == 0 ? std::numeric_limits<f64>::max() : 2.0 * static_cast<f64>(area) / static_cast<f64>(edges);
  }

 private:
  static constexpr i32 MARGIN = 8;  // of paper on both sides, a byte
  // The pixels of byte `i` that lie at `x` or right of it.
  static constexpr u32 pixels_from(i32 x, i32 i) { return 0xffu >> std::clamp(x - 8 * i, 0, 8); }

  I2BOX box_;
  PIXELS ink_;
};

// --- The walk ---

// Nodes that are to be judged: the children of `parent`, or the top nodes.
struct OPEN_LIST {
  DLIST<POLY_BASE>* nodes;
  const POLY_BASE* parent;
  bool in_table;  // inside a TABLE_REGN, at any depth
};

enum class VERDICT : u8 {
  NEITHER,
  CONTAINER,
  CLUMP,
  STRUCK_CLUMP,  // a clump that can do without the line through it
};
constexpr ViewColour VERDICT_COLOURS[] = {ViewColour::red, ViewColour::blue, ViewColour::green, ViewColour::violet};

// What an outline is judged by.
struct TRAITS {
  static constexpr i32 MANY_GRANDCHILDREN = 3;

  const POLY_STEP& outline;
  i32 width = outline.box.width(), height = outline.box.height();
  f64 compactness = clump_compactness(outline);
  // Holes by size, and the islands in them that are as high as letters. Counting ends at MANY_GRANDCHILDREN.
  i32 small_children = 0, big_children = 0, tall_grandchildren = 0;

  explicit TRAITS(const POLY_STEP& o);
  bool is_rectangular() const { return is_rectangle(outline, rectangle_margins(outline.box)); }
};

class CLUMP_FINDER {
 public:
  CLUMP_FINDER(const PIXELS& image, u32 flags);
  void search(POLY_LIST& tree);

 private:
  void walk(DLIST<POLY_BASE>& nodes);
  void open_containers(DLIST<POLY_BASE>& nodes);

  VERDICT judge(POLY_STEP& outline);
  VERDICT judge_leaf(const TRAITS& traits);
  VERDICT judge_with_holes(POLY_STEP& outline, const TRAITS& traits);
  VERDICT judge_letter(POLY_STEP& outline, const TRAITS& traits) const;
  VERDICT judge_wide(POLY_STEP& outline, const TRAITS& traits) const;

  bool is_thread(const POLY_STEP& outline) const;
  bool is_in_small_shape();
  bool has_content(const TRAITS& traits) const;
  bool is_ring_around_dot(const TRAITS& traits) const;
  bool is_solid(const TRAITS& traits) const;
  bool is_letter_shape(const TRAITS& traits);
  bool is_label(const TRAITS& traits) const;
  bool holes_clump_test(const TRAITS& traits) const;
  bool box_with_content_test(const TRAITS& traits) const;
  bool thin_frame_ink_test(const POLY_STEP& outline);

  // Lengths as parts of an inch.
  bool is_below(i32 length, f64 inches) const { return static_cast<f32>(length) < dblmuldbl(inches, res_); }
  // What is lower than a line of text, or as narrow, is never a box; what is less wide than a word needs more than the
  // shape of one.
  static constexpr f64 TEXT_HEIGHT = 0.105, WORD_WIDTH = 0.333;

  const PIXELS& image_;
  const i32 res_;
  const u32 flags_;
  const bool segmentation_;  // text may run downwards: large characters are told from frames
  const bool strikes_;       // lines through words are taken out

  std::vector<OPEN_LIST> open_;
  // Of the list at hand.
  const POLY_BASE* parent_ = nullptr;
  const POLY_STEP* around_ = nullptr;  // the parent when it is an outline
  bool in_table_ = false;
  std::optional<SURROUNDINGS> surroundings_;
  std::optional<bool> is_in_small_shape_;
  std::vector<POLY_BASE*> containers_;  // in list order
};

CLUMP_FINDER::CLUMP_FINDER(const PIXELS& image, u32 flags)
    : image_(image),
      res_(image.x_resolution()),
      flags_(flags),
      segmentation_(flags & DECOMP_VERTICAL),
      strikes_(!(flags & (DECOMP_VERTICAL | DECOMP_WHOLE_LETTERS | DECOMP_TREE_READY | DECOMP_TABLES)) &&
               sts_DecompRecognizeStrikethroughText) {}

void CLUMP_FINDER::search(POLY_LIST& tree) {
  open_.push_back({&tree, nullptr, false});
  while (!open_.empty()) {
    const OPEN_LIST list = open_.back();
    open_.pop_back();
    parent_ = list.parent;
    around_ = as_outline(parent_);
    in_table_ = list.in_table;
    if (around_ && is_thread(*around_)) continue;
    walk(*list.nodes);
    if (engine_state().cancelled()) return;
    if (segmentation_) find_aligned_clumps(*list.nodes, res_, containers_, flags_);
    open_containers(*list.nodes);
  }
}

// Puts other nodes in the place of one, and deletes that with all that is still below it.
void replace_node(DLIST<POLY_BASE>& nodes, POLY_BASE& node, DLIST<POLY_BASE>& others) {
  for (POLY_BASE* other : others) other->parent = node.parent;
  DLIST_ITERATOR<POLY_BASE> at(nodes);
  at.set_at(nodes, &node);
  at.insert_list(others);
  delete at.remove();
}

void CLUMP_FINDER::open_containers(DLIST<POLY_BASE>& nodes) {
  for (POLY_BASE* node : containers_) {
    POLY_REGN* region = as_region(node);
    if (!poly_test_flag(*node, POLY_CLUMP)) {
      if (!node->children.empty())
        open_.push_back({&node->children, node, in_table_ || (region && region->type == TABLE_REGN)});
    } else if (region) {
      replace_node(nodes, *region, region->children);
    }
  }
}

// A fine line that winds along, such as a scribble or a piece of a map: the paper between its turns is no letter.
bool CLUMP_FINDER::is_thread(const POLY_STEP& outline) const {
  constexpr i32 DEEP = 3;
  constexpr f64 THIN = 8;  // pixels
  constexpr i32 LONG = 50;
  const i32 height = outline.box.height();
  if (poly_test_flag(outline, POLY_INVERSE) || outline.height >= DEEP || height >= 2 * res_) return false;
  return clump_stroke_width(outline) < THIN && clump_compactness(outline) > (height < res_ ? LONG : 2 * LONG);
}

// Of more specks than a page has letters, the small ones are no longer taken for smooth shapes.
void doubt_specks(const DLIST<POLY_BASE>& nodes) {
  constexpr i32 TOO_MANY = 100000;
  constexpr i32 SMALL = 4;  // pixels
  if (nodes.size() <= TOO_MANY) return;
  const auto is_smooth = [](const POLY_BASE* node) { return node->kind == POLYT_STEP && node->shape_class == 1; };
  i32 count = 0;
  for (const POLY_BASE* node : nodes) count += is_smooth(node);
  if (count <= TOO_MANY) return;
  for (POLY_BASE* node : nodes)
    if (is_smooth(node) && node->box.width() < SMALL && node->box.height() < SMALL) poly_set_shape_class(*node, 0);
}

void CLUMP_FINDER::walk(DLIST<POLY_BASE>& nodes) {
  surroundings_.reset();
  is_in_small_shape_.reset();
  containers_.clear();
  doubt_specks(nodes);
  const POLY_REGN* frame = as_frame(parent_);
  const bool is_drawing = around_ && poly_test_flag(*around_, POLY_LINE_GRAPHIC);
  const bool leave_all =
      (around_ && poly_test_flag(*around_, POLY_PART_OF_LINE)) || (frame && is_covered(*frame, nodes));
  ParseView* view = pparse_display_olmetric ? show_parse_image_window("find_clumps_in_outline_tree") : nullptr;

  POLY_BASE* next = nullptr;
  for (POLY_BASE* node = nodes.front(); node && !engine_state().cancelled(); node = next) {
    next = nodes.get_next(node);
    POLY_STEP* outline = as_outline(node);
    if (!outline || is_drawing) {
      containers_.push_back(node);
      continue;
    }
    if (leave_all || poly_test_flag(*outline, POLY_PART_OF_LINE)) continue;
    const bool is_small = outline->box.width() < res_ / 4 && outline->box.height() < res_ / 4;
    if (frame && is_small && is_piece_of_frame(*outline, frame->box)) continue;

    const VERDICT verdict = judge(*outline);
    if (view) view->outline(*outline, VERDICT_COLOURS[static_cast<int>(verdict)]);
    if (verdict == VERDICT::CONTAINER) containers_.push_back(outline);
    if (verdict < VERDICT::CLUMP) continue;
    poly_set_flag(*outline, POLY_CLUMP);
    if (verdict != VERDICT::STRUCK_CLUMP) continue;
    POLY_LIST letters = split_at_strike_line(*outline, image_);
    if (!letters.empty()) replace_node(nodes, *outline, letters);  // they are clumps already, and not judged again
  }
}

TRAITS::TRAITS(const POLY_STEP& o) : outline(o) {
  constexpr i32 SMALL = 5;  // pixels
  const i32 letter_height = std::clamp(height / 5, SMALL, 2 * SMALL);
  const auto is_tall = [&](const POLY_BASE* node) { return node->box.height() >= letter_height; };
  for (const POLY_BASE* child : outline.children) {
    for (const POLY_BASE* grandchild : child->children)
      if (is_tall(grandchild) && ++tall_grandchildren == MANY_GRANDCHILDREN) return;
    ++(is_tall(child) ? big_children : small_children);
  }
}

VERDICT CLUMP_FINDER::judge(POLY_STEP& outline) {
  const TRAITS traits(outline);
  if (has_content(traits)) return VERDICT::CONTAINER;
  return outline.children.empty() ? judge_leaf(traits) : judge_with_holes(outline, traits);
}

// True when what stands in the holes is worth a look of its own. A letter in a ring, such as a copyright sign, is not.
bool CLUMP_FINDER::has_content(const TRAITS& traits) const {
  if (traits.tall_grandchildren == 0) return false;
  if (traits.tall_grandchildren < TRAITS::MANY_GRANDCHILDREN) {
    if (is_below(traits.height, TEXT_HEIGHT)) return false;
    if (is_below(traits.width, WORD_WIDTH)) {
      const i32 box_area = traits.height * traits.width;
      const bool is_full = std::abs(poly_area_with_children(traits.outline)) > box_area / 2;
      i32 least_area = static_cast<i32>(2 * WORD_WIDTH * TEXT_HEIGHT * res_ * res_);
      if (is_full) least_area /= 4;
      if (segmentation_) least_area *= 4;
      if (box_area < least_area || !traits.is_rectangular()) return false;
    }
  }
  return !segmentation_ || !is_ring_around_dot(traits);
}

bool CLUMP_FINDER::is_ring_around_dot(const TRAITS& traits) const {
  constexpr f64 ROUND = 1.25, FILLED = 1.2;
  if (traits.outline.children.size() != 1 || !approximately_equal_int(traits.width, traits.height, ROUND)) return false;
  const POLY_BASE& hole = *traits.outline.children.front();
  const i32 width = hole.box.width(), height = hole.box.height();
  const f64 stroke = clump_stroke_width(hole);
  return approximately_equal_int(width, height, ROUND) &&
         approximately_equal_int(width * height, std::abs(hole.area), FILLED) && stroke >= traits.width / 16 &&
         stroke <= traits.width / 5;
}

VERDICT CLUMP_FINDER::judge_leaf(const TRAITS& traits) {
  constexpr f64 RAGGED = 45;
  if (traits.compactness >= RAGGED) return VERDICT::NEITHER;
  const bool is_narrow = is_below(traits.width, WORD_WIDTH),
             is_box_size = !is_below(traits.height, TEXT_HEIGHT) && !is_below(traits.width, TEXT_HEIGHT);
  bool is_clump = false;
  switch (traits.outline.shape_class) {
    case 0:
      is_clump = !is_in_small_shape();
      break;
    case 1:
      is_clump = !segmentation_ || !is_solid(traits);
      break;
    case 2:
      if (!is_box_size)
        is_clump = true;
      else if (in_table_)
        is_clump = is_narrow && !traits.is_rectangular();
      else
        is_clump = traits.height < 4 * res_ && (is_narrow || (traits.width < 4 * res_ && !traits.is_rectangular()));
      break;
    default:
      break;
  }
  return is_clump ? VERDICT::CLUMP : VERDICT::NEITHER;
}

// Dirt in the hole of a character is no clump. A small letter in the narrow cell of a table looks as ragged, but the
// cell is a rectangle.
bool CLUMP_FINDER::is_in_small_shape() {
  if (!is_in_small_shape_)
    is_in_small_shape_ = around_ && around_->box.width() <= res_ / 2 &&
                         !outline_is_rectangular(*around_, rectangle_margins(around_->box));
  return *is_in_small_shape_;
}

// A large blot, thicker than the strokes of any character of its size.
bool CLUMP_FINDER::is_solid(const TRAITS& traits) const {
  constexpr f64 LARGE = 0.5;  // inches
  constexpr f64 STROKES = 5.5;
  if (is_below(traits.height, LARGE) && is_below(traits.width, LARGE)) return false;
  const i32 depth = outline_max_inner_distance_alloc(traits.outline);
  return static_cast<f32>(std::max(traits.width, traits.height)) <= dblmuldbl(STROKES, depth) || depth >= res_ / 4;
}

VERDICT CLUMP_FINDER::judge_with_holes(POLY_STEP& outline, const TRAITS& traits) {
  constexpr f64 SMALL_CHILD = 0.1;  // as a share of a big one
  constexpr f64 UPRIGHT_BAR = 0.05, FLAT_BAR = 25;
  constexpr f64 RAGGED = 75;
  constexpr i32 FEW_CHILDREN = 3, FEW_CHILDREN_OF_GLYPH = 9, MANY_SMALL = 100;
  const i32 width = traits.width, height = traits.height;
  const f64 aspect = static_cast<f64>(width) / height;
  const i32 few = segmentation_ ? FEW_CHILDREN_OF_GLYPH : FEW_CHILDREN;
  const bool may_be_page = height >= res_ || 2 * height <= width || traits.big_children > few;
  const bool is_full_of_holes =
      4 * std::max(aspect, 1 / aspect) < traits.big_children + SMALL_CHILD * traits.small_children;
  if ((is_full_of_holes && may_be_page) || aspect <= UPRIGHT_BAR ||
      traits.small_children >= std::max(width / 3, MANY_SMALL) ||
      (segmentation_ && traits.big_children > 4 && !holes_clump_test(traits)) || is_label(traits))
    return VERDICT::CONTAINER;
  const bool is_compact = traits.compactness < RAGGED || flags_ & DECOMP_TREE_READY;
  return aspect < FLAT_BAR && is_compact && is_letter_shape(traits) ? judge_letter(outline, traits)
                                                                    : judge_wide(outline, traits);
}

// A small box with characters cut out of it, such as a year in a chart. They stand in a row and closer to each other
// than to the box's edges; the holes of letters that touch are two strokes apart.
bool CLUMP_FINDER::is_label(const TRAITS& traits) const {
  constexpr i32 ENOUGH = 3;                             // characters in a light box, which may run into a rule
  constexpr f64 LEAST_HEIGHT = 0.3, MOST_HEIGHT = 0.8;  // of the characters, in heights of the box
  const I2BOX& box = traits.outline.box;
  if (segmentation_ || traits.big_children < 2 || traits.width <= traits.height) return false;
  std::vector<I2BOX> characters;
  for (const POLY_BASE* child : traits.outline.children) {
    if (child->box.height() < LEAST_HEIGHT * traits.height) continue;
    if (child->box.height() > MOST_HEIGHT * traits.height || is_rectangle(*child, rectangle_margins(child->box)))
      return false;
    characters.push_back(child->box);
  }
  if (characters.size() < 2) return false;
  std::ranges::sort(characters, {}, &I2BOX::x0);
  const i32 level = traits.height / 12 + 1;
  const I2BOX& first = characters.front();
  const i32 margin = std::min(first.y0 - box.y0, box.y1 - first.y1);
  for (std::size_t i = 1; i < characters.size(); ++i) {
    const I2BOX& character = characters[i];
    if (std::abs(character.y0 - first.y0) > level || std::abs(character.y1 - first.y1) > level ||
        character.x0 - characters[i - 1].x1 >= margin)
      return false;
  }
  return (std::ssize(characters) >= ENOUGH && poly_test_flag(traits.outline, POLY_INVERSE)) || traits.is_rectangular();
}

bool CLUMP_FINDER::is_letter_shape(const TRAITS& traits) {
  constexpr f64 LARGE = 0.5, HUGE_HEIGHT = 2.9;  // inches
  constexpr f32 LEAST_COMPACTNESS = 2;
  const POLY_STEP& outline = traits.outline;
  switch (outline.shape_class) {
    case 0:
      return true;
    case 1:
      if (!segmentation_ || (is_below(traits.height, LARGE) && is_below(traits.width, LARGE))) return true;
      if (traits.height >= 2 * res_ || traits.width >= 2 * res_) return false;
      return outline_compactness(outline) > LEAST_COMPACTNESS &&
             !(box_with_content_test(traits) && thin_frame_ink_test(outline));
    case 2: {
      const bool is_narrow = is_below(traits.width, WORD_WIDTH);
      if (!is_below(traits.height, HUGE_HEIGHT)) return false;
      if (is_below(traits.height, TEXT_HEIGHT) || is_below(traits.width, TEXT_HEIGHT)) return true;
      if (in_table_) return is_narrow && !traits.is_rectangular();
      return !box_with_content_test(traits) || (is_narrow && !thin_frame_ink_test(outline));
    }
    default:
      return false;
  }
}

VERDICT CLUMP_FINDER::judge_letter(POLY_STEP& outline, const TRAITS& traits) const {
  constexpr f64 WORD_ASPECT = 2.666;
  const bool is_struck = strikes_ && static_cast<f64>(traits.width) / traits.height > WORD_ASPECT &&
                         subtree_free_of_line_parts(outline.children) && outline_strike_line_test(outline, res_);
  return is_struck ? VERDICT::STRUCK_CLUMP : VERDICT::CLUMP;
}

// A long low shape is a word, or words, when a line holds it together.
VERDICT CLUMP_FINDER::judge_wide(POLY_STEP& outline, const TRAITS& traits) const {
  constexpr i32 WORDS_ASPECT = 5;
  constexpr f64 LONG = 20;
  const i32 width = traits.width, height = traits.height, shape = outline.shape_class;
  const bool may_be_words = width > WORDS_ASPECT * height && traits.compactness > LONG && (shape == 1 || shape == 2) &&
                            height >= res_ / 10 && height < res_ / 3;
  if (!may_be_words) return VERDICT::CONTAINER;
  if (outline_underline_test(outline)) return VERDICT::CLUMP;
  if (!outline_strike_line_test(outline, res_)) return VERDICT::CONTAINER;
  return strikes_ ? VERDICT::STRUCK_CLUMP : VERDICT::CLUMP;
}

// False for a surface with many slits in it. The slits of a heavy character are straight.
bool CLUMP_FINDER::holes_clump_test(const TRAITS& traits) const {
  constexpr i32 FEW = 4;
  const i32 long_side = res_ / 20, short_side = res_ / 75;
  const I2COORD margins = rectangle_margins(traits.outline.box, 0.5);
  const f64 stroke = clump_stroke_width(traits.outline);
  i32 considered = 0, slits = 0, rectangles = 0;
  for (const POLY_BASE* hole : traits.outline.children) {
    const i32 width = hole->box.width(), height = hole->box.height();
    if (std::max(width, height) <= long_side || std::min(width, height) <= short_side) continue;
    ++considered;
    slits += stroke > 2 * clump_stroke_width(*hole);
    rectangles += is_rectangle(*hole, margins);
  }
  if (considered < FEW || slits < considered / 2) return true;
  return rectangles >= 2 * traits.outline.children.size() / 3 && stroke > std::max(traits.width, traits.height) / 12;
}

// True for a rectangle, and where characters may look like one only when its holes reach to its sides or are of any
// other shape.
bool CLUMP_FINDER::box_with_content_test(const TRAITS& traits) const {
  if (!traits.is_rectangular()) return false;
  if (!segmentation_) return true;
  const DLIST<POLY_BASE>& holes = traits.outline.children;
  if (holes.empty()) return false;
  const I2BOX& box = traits.outline.box;
  const i32 x_margin = traits.width / 12, y_margin = traits.height / 12;
  I2BOX content;
  for (const POLY_BASE* hole : holes) content |= hole->box;
  if (content.x0 - box.x0 < x_margin || box.x1 - content.x1 < x_margin || content.y0 - box.y0 < y_margin ||
      box.y1 - content.y1 < y_margin)
    return true;
  const I2COORD margins = rectangle_margins(box);
  for (const POLY_BASE* hole : holes)
    if (!is_rectangle(*hole, margins)) return true;
  return false;
}

// True when the ink around a large hole is a grid of thin lines, not a panel with a letter cut out.
bool CLUMP_FINDER::thin_frame_ink_test(const POLY_STEP& outline) {
  constexpr i32 REACH = 50;  // pixels
  constexpr f64 THIN = 8;    // pixels
  if (!around_ || std::abs(outline.area) < res_ * res_ / 10) return false;
  if (!surroundings_) surroundings_.emplace(*around_);
  I2BOX box = outline.box;
  box.outset(REACH);
  return surroundings_->stroke_width(box) < THIN;
}

}  // namespace

void find_clumps_in_outline_tree(POLY_LIST& tree, const PIXELS& image, u32 flags) {
  CLUMP_FINDER(image, flags).search(tree);
}

bool subtree_free_of_line_parts(const DLIST<POLY_BASE>& nodes) {
  bool is_free = true;
  for (const POLY_BASE* top : nodes)
    poly_tree_visit(
        *top, [&](const POLY_BASE& node) { return is_free = is_free && !poly_test_flag(node, POLY_PART_OF_LINE); });
  return is_free;
}

}  // namespace zenk
