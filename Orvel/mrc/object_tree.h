// The objects of a selector: an outline with its holes, and in these further objects.
#pragma once

#include <algorithm>
#include <array>
#include <optional>
#include <span>
#include <vector>

#include "Core/ocrclass/records/chain_outline.h"
#include "host/image/image.h"

namespace zenk {

enum class OBJECT_STATE : u8 {
  DROPPED,     // belongs to the paper
  COLOURED,    // has a colour of its own
  COLOURLESS,  // covers its whole surroundings: it takes the colour of its row
  FAINT,       // so, too; alone it belongs to the paper
};

struct MRC_OBJECT {
  POLY_STEP* outline = nullptr;
  i32 parent = -1;        // the object around it, which stands before it in the list
  i32 children = 0;       // objects directly inside
  i32 area = 0;           // within the outline, pixels
  i32 hole_area = 0;      // of that, in its holes
  i32 net_size = 0;       // ink, with that of all objects inside
  bool is_alone = false;  // no other object reaches into its box
  OBJECT_STATE state = OBJECT_STATE::DROPPED;
  RGB8 colour, paper;  // of the object, and of what is around it

  i32 own_size() const { return area - hole_area; }
  u32 ink() const { return static_cast<u32>(std::max(own_size(), 1)); }
};

// The clumps and pieces of lines of a tree, whose outlines must stay.
std::vector<MRC_OBJECT> mrc_object_tree(const POLY_LIST& outlines);
// Finds those that are alone. `selector` is the image of the objects.
void mrc_object_black_flags(const CImage& selector, std::span<MRC_OBJECT> objects);

// How deep pixels lie in the ink: 1 at its edge, up to 127; PAPER_AWAY is paper, and 0 paper that touches ink: its
// colour is mixed.
inline constexpr u8 PAPER_AWAY = 128;
RECERR mrc_distance_image(const CImage& selector, CImage& distance);

// How deep a stroke is in its middle, from how many of its pixels lie how deep. Nothing for what is thick and frayed,
// as spots in photographs are; letters of that size have straight edges.
using DEPTH_COUNTS = std::array<u32, PAPER_AWAY>;
std::optional<i32> mrc_object_thickness(const DEPTH_COUNTS& depths, i32 resolution);

}  // namespace zenk
