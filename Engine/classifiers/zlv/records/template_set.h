// Templates: small pictures of characters, and the trees that say which to look at first.
#pragma once

#include <array>
#include <vector>

#include "host/base/types.h"

namespace zenk {

inline constexpr int ZLV_GRID = 12, ZLV_GRID_PIXELS = ZLV_GRID * ZLV_GRID;

// As it stands in files. The grid is cut into nine blocks of 4 x 4 pixels, two bytes each: four rows of blocks from the
// top would be bytes 0, 1, 6, 7 ... of `bits`; zlv_pack_bitmap (match_sample) knows the order.
struct ZLV_TEMPLATE_ENTRY {
  u16 code = 0;  // the low 9 bits are the character, the upper 4 are marks
  std::array<u8, ZLV_GRID_PIXELS / 8> bits{};
  u8 limit = 0;     // the distance that its own characters keep
  u8 aspect = 0;    // bits 0 to 3: 8 * width / height; 4 to 6: tolerance; 7: wide
  u16 network = 0;  // the class network that settles its look-alikes, 0 none

  u16 character() const { return code & 0x1ff; }
};
static_assert(sizeof(ZLV_TEMPLATE_ENTRY) == 24);

struct ZLV_TREE_NODE {
  enum : u8 { LEAF = 1, TWO_LIMITS = 4 };
  u8 kind = 0;
  std::vector<u16> templates;     // of a leaf: places in the set, each below its count
  std::vector<u8> weights;        // of a split: ZLV_GRID_PIXELS
  i32 a = 0, b = 0;               // a with TWO_LIMITS only; b is not 0 then
  std::array<u32, 2> children{};  // places in ZLV_TEMPLATE_SET::tree, behind the node's own
};

struct ZLV_TEMPLATE_SET {
  std::vector<ZLV_TREE_NODE> tree;  // the root first; empty: every template is looked at
  std::vector<ZLV_TEMPLATE_ENTRY> templates;
  std::vector<u8> visited;  // for each template the stamp of the last search that saw it
  u8 stamp = 255;
};

}  // namespace zenk
