// The outline tree: every outline of a page is a node, and what lies directly inside it are its children.
//
// Holes hang below their outline, the outlines inside a hole below the hole, regions below what encloses them. A node
// owns its children; deleting it deletes all that lies below. Trees are as deep and as wide as the page makes them
// (speckled pages: a hundred thousand nodes), so nothing here recurses.
//
// Points are pixel corners, y grows downwards. An area is positive for an outline that runs counter-clockwise on the
// page; holes run clockwise and have a negative area.
#pragma once

#include <type_traits>
#include <vector>

#include "host/base/geometry.h"
#include "host/base/lists.h"
#include "host/base/scratch.h"
#include "host/base/types.h"

namespace zenk {

struct POLY_BASE;

enum POLY_KIND : u8 {
  POLYT_BASE,
  POLYT_STEP,  // chain-coded outline, POLY_STEP
  POLYT_VECT,  // polygon, POLY_VECT
  POLYT_REGN,  // region, POLY_REGN
};

// Bit numbers of POLY_BASE::flags. Several at once: poly_mask.
enum POLY_FLAG : u8 {
  POLY_INVERSE,          // negative area: a hole, or an outline of light on dark
  POLY_CLUMP,            // the outline is a clump's
  POLY_PART_OF_LINE,     // a piece of a rule line
  POLY_INVALID,          // the chain crosses itself: it does not turn once around its area
  POLY_WRAPS_CENTRE,     // the centre of the box lies inside; cached, see the next bit
  POLY_WRAPS_TESTED,     // POLY_WRAPS_CENTRE is known
  POLY_LINE_GRAPHIC,     // a drawing made of lines
  POLY_MAY_BE_ROUNDING,  // a frame that may have rounded corners
  POLY_PPARSED,          // page parse has been here; of a colour polygon: a region was made of it
  POLY_COLOR,            // `colour` is an index
  POLY_NOTRULE,          // can be no rule line
  POLY_HOLE,             // an outline without a colour of its own
  POLY_MASKED,           // an outline of the mask, with a colour
  POLY_CHOP,             // made by cutting a character
  POLY_SURE_LINE,        // a rule line beyond doubt
  POLY_UNDERLINED,       // a character with its underline
};
constexpr u16 poly_mask(POLY_FLAG bit) { return static_cast<u16>(1u << bit); }

// Bit numbers of POLY_BASE::flags2. Colour polygons and rule-line analysis use the low two in their own sense.
enum POLY_FLAG2 : u8 {
  POLY2_REGULAR = 0,
  POLY2_RECTANGULAR = 1,
  POLY2_REGROUPED = 0,  // taken while pieces are regrouped
  POLY2_NO_LINE = 1,    // never a line candidate
  POLY2_COMB_TOOTH = 2,
  POLY2_DISSOLVED = 3,    // by the frame clean-up of grey and colour pages
  POLY2_COLOURLESS = 3,   // of a colour polygon: a hole that holds nothing, or a shade
  POLY2_SPLIT_TABLE = 4,  // lower part of a split table
  POLY2_SIGNATURE_A = 8,
  POLY2_SIGNATURE_B = 9,
  POLY2_TURNED_HOLE = 10,  // of a colour polygon: it was a hole, and has the area of an outer one now
};

// Values of poly_color beyond the indices 0 to 255.
inline constexpr i32 POLY_NO_COLOR = 256;
inline constexpr i32 POLY_MIXED_COLOR = 257;

// Deletes every node of the list with all that lies below it. Safe at any depth.
void poly_delete_children(DLIST<POLY_BASE>& list);

// A list that owns its nodes. A plain DLIST<POLY_BASE> only holds them.
class POLY_LIST : public DLIST<POLY_BASE> {
 public:
  POLY_LIST() = default;
  ~POLY_LIST() { poly_delete_children(*this); }
  POLY_LIST(POLY_LIST&&) noexcept = default;
  POLY_LIST& operator=(POLY_LIST&& other) noexcept {
    if (this != &other) {
      poly_delete_children(*this);
      DLIST<POLY_BASE>::operator=(std::move(other));
    }
    return *this;
  }
};

struct POLY_BASE : DLIST_PTR {
  POLY_LIST children;
  POLY_BASE* parent = nullptr;  // the enclosing node; null for a top node
  const POLY_KIND kind;
  u8 height = 0;       // level counted from below: 0 for a leaf
  u8 shape_class = 0;  // of a chain: 2 mostly straight, 1 fairly, 0 other; of a rule line's outline: its ZONE_PART_KIND
  u8 colour = 0;       // read it with poly_color
  I2COORD start;       // first point
  I2BOX box;           // of the outline and of the children added to it
  u16 flags = 0;       // POLY_FLAG
  u16 flags2 = 0;      // POLY_FLAG2
  i32 area = 0;        // signed, without the children
  i32 measure = 0;     // straight steps of a chain, perimeter of a polygon
  i32 count = 0;       // steps of a chain, vectors of a polygon

  explicit POLY_BASE(POLY_KIND k = POLYT_BASE) : kind(k) {}
  virtual ~POLY_BASE();
  POLY_BASE(const POLY_BASE&) = delete;
  POLY_BASE& operator=(const POLY_BASE&) = delete;
};

// --- Fields ---

inline bool poly_test_flag(const POLY_BASE& node, POLY_FLAG bit) { return node.flags >> bit & 1; }
inline void poly_set_flag(POLY_BASE& node, POLY_FLAG bit, bool on = true) {
  node.flags = static_cast<u16>((node.flags & ~poly_mask(bit)) | static_cast<u32>(on) << bit);
}
inline u16 poly_flags(const POLY_BASE& node) { return node.flags; }

inline bool poly_test_flag2(const POLY_BASE& node, int bit) { return node.flags2 >> bit & 1; }
inline void poly_set_flag2(POLY_BASE& node, int bit, bool on = true) {
  node.flags2 = static_cast<u16>((node.flags2 & ~(1u << bit)) | static_cast<u32>(on) << bit);
}
inline u16 poly_flags2(const POLY_BASE& node) { return node.flags2; }
inline void poly_set_flags2(POLY_BASE& node, u16 flags) { node.flags2 = flags; }
// `width` bits of flags2 from bit `position` up.
inline u32 poly_flags2_field(const POLY_BASE& node, int position, int width) {
  return node.flags2 >> position & ((1u << width) - 1);
}
inline void poly_set_flags2_field(POLY_BASE& node, int position, int width, u32 value) {
  const u32 mask = (1u << width) - 1;
  node.flags2 = static_cast<u16>((node.flags2 & ~(mask << position)) | (value & mask) << position);
}

inline int poly_shape_class(const POLY_BASE& node) { return node.shape_class; }
inline void poly_set_shape_class(POLY_BASE& node, int value) { node.shape_class = static_cast<u8>(value); }
inline void poly_set_height(POLY_BASE& node, i32 height) { node.height = static_cast<u8>(std::clamp(height, 0, 127)); }
inline void poly_set_parent(POLY_BASE& node, POLY_BASE* parent) { node.parent = parent; }
inline i32 poly_second_measure(const POLY_BASE& node) { return node.measure; }
// A colour index, POLY_NO_COLOR or POLY_MIXED_COLOR. Setting any other value changes nothing.
i32 poly_color(const POLY_BASE& node);
void poly_set_color(POLY_BASE& node, i32 colour);

// --- Tree ---

// Both append to the node's children and become their owner; `child` must stand in no list, `list` is left empty. Boxes
// grow and heights rise up to the root.
void poly_add_child(POLY_BASE& node, POLY_BASE* child);
void poly_add_children(POLY_BASE& node, DLIST<POLY_BASE>& list);
inline void poly_add_box(POLY_BASE& node, const I2BOX& box) { node.box |= box; }
// Sets the heights of the node and of everything below it: 0 for a leaf, else one more than the highest child, at most
// 127. Returns the node's own, which may be more.
i32 set_outline_heights(POLY_BASE& node);
// Gives every node of a tree that colour.
void set_tree_code(DLIST<POLY_BASE>& nodes, i32 colour);
// Moves start point and box of the node and of everything below it.
void poly_shift(POLY_BASE& node, I2COORD offset);

// Calls `visit(node)` for the root and everything below it: parents first, children in list order. A visitor that
// returns bool decides whether to go below the node. It may change a node, and the node's children, but not the lists
// in which the node and its ancestors stand.
template <class ROOT, class VISIT>
void poly_tree_visit(ROOT& root, VISIT&& visit) {
  using NODE = std::conditional_t<std::is_const_v<ROOT>, const POLY_BASE, POLY_BASE>;
  const auto enter = [&](NODE& node) {
    if constexpr (std::is_same_v<decltype(visit(node)), bool>) {
      return visit(node);
    } else {
      visit(node);
      return true;
    }
  };
  if (!enter(root) || root.children.empty()) return;
  constexpr std::size_t USUAL_DEPTH = 8;
  SCRATCH<USUAL_DEPTH * sizeof(NODE*)> scratch;
  std::pmr::vector<NODE*> path(scratch.memory());  // the ancestors of `node`
  path.reserve(USUAL_DEPTH);
  path.push_back(&root);
  NODE* node = root.children.front();
  while (true) {
    if (enter(*node) && !node->children.empty()) {
      path.push_back(node);
      node = node->children.front();
      continue;
    }
    while (!(node = path.back()->children.get_next(node))) {
      node = path.back();
      path.pop_back();
      if (path.empty()) return;
    }
  }
}

// --- Measures ---

// Steps of a chain, perimeter of a polygon.
inline i32 poly_length(const POLY_BASE& node) { return node.kind == POLYT_STEP ? node.count : node.measure; }
i32 poly_length_with_children(const POLY_BASE& node);  // the whole subtree
i32 poly_area_with_children(const POLY_BASE& node);    // own area and that of the direct children: ink without holes
// The same with only those children whose absolute area exceeds the limit.
i32 poly_area_with_children_b(const POLY_BASE& node, i32 limit);
// Area of the subtree in which regions count only as tables, boxes and cells (as positive areas) or containers.
i32 poly_area_of_text(const POLY_BASE& node);
// Length of the outline and of its holes, the sum over k holes divided by sqrt(k); 0 holes: the length. The first
// counts the holes of more than `limit` absolute area; the second leaves out specks and takes large holes in full.
f32 outline_perimeter_measure(const POLY_BASE& node, i32 limit);
f32 outline_perimeter_with_holes(const POLY_BASE& node);
// The same kind of sum over the second measures, for children whose measure exceeds 100.
f32 poly_measure_with_children(const POLY_BASE& node);
// Mean of the absolute areas of those direct children that exceed the limit; 0 without any.
f64 mean_child_size_above_limit(const POLY_BASE& node, i32 limit);

I2COORD poly_vector_at(const POLY_BASE& node, i32 i);  // step or vector i
// Order for sorting lists: larger absolute area first.
i32 poly_compare_abs_area_desc(const POLY_BASE& a, const POLY_BASE& b);

}  // namespace zenk
