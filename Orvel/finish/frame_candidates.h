// Which of the boxes that page parse found are frames around text.
//
// A frame holds whole texts: its box shrinks, or grows a little, until none crosses it. Boxes that are the border of a
// table or of a picture are no frames, nor are two rules side by side.
#pragma once

#include <array>
#include <span>
#include <vector>

#include "Core/ocrclass/places/box_index.h"
#include "host/base/geometry.h"
#include "host/base/types.h"
#include "host/page/page.h"

namespace zenk {

struct POLY_REGN;

// Of one block, in the order of the blocks.
struct FrameCandidate {
  enum STATE : u32 { UNSET = 0, KEPT = 1, DROPPED = 4, WIDENED = 8, CROSSED = 0x10 };  // the last two for some steps

  i32 inner_count = 0;    // rectangles of text inside
  u32 color_index = 256;  // poly_color
  u32 state = DROPPED;    // whatever is not DROPPED is kept
  tagRECT outer;          // the box and all text that crosses it; empty when none does
  tagRECT content;        // around the text inside
  tagRECT box;

  bool is_kept() const { return state != DROPPED; }
};

enum class ZONE_KIND { TEXT, TABLES_AND_PICTURES };

// The rectangles of a page's zones by where they lie. Zones may lose parts meanwhile, and get colours, but none may
// come or go.
class ZONE_RECTS {
 public:
  explicit ZONE_RECTS(CPage& page);
  CPage& page() const { return page_; }

  // Calls visit(zone, rectangle) for each that overlaps the area, by rising zones. A visitor may change the zone: each
  // one's rectangles are those that it has when its turn comes.
  template <class VISIT>
  void for_each(const tagRECT& area, ZONE_KIND kind, VISIT&& visit) const {
    for (const i32 i : zones_at(area, kind)) {
      const std::vector<tagRECT> rects = page_.OCRZone(i).rects;
      for (const tagRECT& rect : rects)
        if (!intersection(rect, area).is_empty()) visit(i, rect);
    }
  }
  std::vector<i32> zones_at(const tagRECT& area, ZONE_KIND kind) const;

 private:
  CPage& page_;
  BoxIndex index_;
};

// Overlaps, but does not lie inside.
bool rect_crosses(const tagRECT& rect, const tagRECT& box);
// Neither holds the other.
bool rects_partially_overlap(const tagRECT& a, const tagRECT& b);
// The parts of `a` outside of `b`: above, left, right, below. How many there are.
int subtract_rect(const tagRECT& a, const tagRECT& b, std::array<tagRECT, 4>& out);

int count_crossing_rects(const tagRECT& box, const ZONE_RECTS& rects, ZONE_KIND kind);
// Measures the text in and across a box.
void collect_frame_text_rects(const tagRECT& box, const ZONE_RECTS& rects, FrameCandidate& candidate);
// Cuts the box until nothing of the kind crosses it; what the frame holds stays inside.
void shrink_frame_box(FrameCandidate& candidate, const ZONE_RECTS& rects, ZONE_KIND kind);

// The colour of an index: of the palette, 768 bytes, or a grey without one. NO_COLOUR beyond 255.
u32 palette_colour(const u8* palette, u32 index);

// Whether a region may become a frame at all. One that only repeats the box around it may not.
bool may_be_frame(const POLY_REGN& region, const u8* palette, bool retain);
bool repeats_parent(const POLY_REGN& region);

// The candidates after all checks. The colour of one that covers the whole page of a user's zone goes to `page_colour`.
std::vector<FrameCandidate> find_frames(std::span<POLY_REGN* const> blocks, const u8* palette, CPage& page, bool retain,
                                        u32& page_colour);

// Whether two frames are one: 1 when `a` lies inside, 2 when `b` does.
int frames_equal_test(const tagRECT& a, const tagRECT& b);
// Drops the inner one of each two equal frames of one colour.
void drop_equal_frames(std::span<FrameCandidate> candidates);
// Gives text without a colour that reaches into the box black letters, or white ones.
void paint_text_zones_in_box(const tagRECT& box, const ZONE_RECTS& rects, bool white);

}  // namespace zenk
