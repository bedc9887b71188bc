// Cutting outlines: into pieces along a straight cut or a chain of chop points, which segment_closing.h closes again.
//
// A cut is a line of pixel corners. It parts the ink on both sides of it wherever it runs through ink from one edge to
// another, so the new outlines hold exactly the pixels of the old one. Left and right are those of somebody who walks
// along the cut.
#pragma once

#include <memory>
#include <span>
#include <vector>

#include "Core/ocrclass/base/owned_list.h"
#include "Core/ocrclass/records/chain_outline.h"
#include "host/base/geometry.h"
#include "host/base/lists.h"
#include "host/base/types.h"

namespace zenk {

// Step codes, one a byte, that grow cheaply at both ends.
class STEP_RUN {
 public:
  std::size_t size() const { return codes_.size() - begin_; }
  bool empty() const { return size() == 0; }
  std::span<u8> codes() { return {codes_.data() + begin_, size()}; }
  std::span<const u8> codes() const { return {codes_.data() + begin_, size()}; }
  u8 back() const { return codes_.back(); }

  // Both return the new room.
  std::span<u8> extend(std::size_t n);
  std::span<u8> extend_front(std::size_t n);
  void append(std::span<const u8> codes);
  void prepend(std::span<const u8> codes);

 private:
  std::vector<u8> codes_;
  std::size_t begin_ = 0;
};

// One end of a cut piece. A piece carries its steps and stands where they begin; its end marker has none and stands
// where they end. The two are partners, and every list of ends is sorted by their place along the cut.
struct OUTLINE_SEGMENT : DLIST_PTR {
  I2COORD start;
  STEP_RUN steps;
  OUTLINE_SEGMENT* partner = nullptr;  // null: the other end was deleted
  f32 key = 0;                         // place along the cut
  bool mark = false;                   // scratch of line removal
  OWNED_DLIST<CHOP_PT> chops;          // those strictly inside the piece, numbered from its first step

  OUTLINE_SEGMENT() = default;
  ~OUTLINE_SEGMENT() {
    if (partner) partner->partner = nullptr;
  }
  OUTLINE_SEGMENT(const OUTLINE_SEGMENT&) = delete;
  OUTLINE_SEGMENT& operator=(const OUTLINE_SEGMENT&) = delete;
  bool is_piece() const { return !steps.empty(); }
};
using SEGMENT_LIST = OWNED_DLIST<OUTLINE_SEGMENT>;

struct SEGMENT_END {
  i32 index;  // of the outline's point
  I2COORD point;
  f32 key;
};
// Makes the piece from one point of the outline on to another, around its end if need be, and enters it and its marker.
// Null, and nothing made, for a piece without steps; `to` = `from` + the outline's count is once around. Both lists may
// be the same.
OUTLINE_SEGMENT* make_segment_pair(const POLY_STEP& outline, const SEGMENT_END& from, const SEGMENT_END& to,
                                   SEGMENT_LIST& pieces, SEGMENT_LIST& markers);
// So many steps from a point on, around the chain's end if need be.
void append_outline_steps(const POLY_STEP& outline, i32 from, i32 steps, std::vector<u8>& codes);
void outline_segment_from_stretch(OUTLINE_SEGMENT& segment, const POLY_STEP& outline, const SEGMENT_END& from, i32 to);
// By rising key. Ends that come in the order of the cut, or against it, cost nothing to place.
void segment_insert_sorted(OUTLINE_SEGMENT* segment, SEGMENT_LIST& list);
std::unique_ptr<OUTLINE_SEGMENT> outline_segment_copy(const OUTLINE_SEGMENT& segment);  // start, steps and key

// The steps of a straight line over pixel corners, appended to `codes`. The way back takes the same corners.
void append_straight_steps(I2COORD vector, std::vector<u8>& codes);

// Both take over an outline that stands in no list, with all below it, and append it to one of the lists: whole, or as
// closed outlines on both sides. It stays whole unless the cut parts it. Holes are cut along with it, and what lies in
// an opened hole is cut, or left whole, by itself. New outlines have the old one's parent, colour and marks.
void cut_outline_segments(std::unique_ptr<POLY_STEP> outline, I2COORD point, I2COORD vector, POLY_LIST& left,
                          POLY_LIST& right);
// Along a chain, whose points come back without an outline when it was cut; false when it stays whole, as it does when
// the chain starts elsewhere. `vector` only tells the sides of a whole one; it should run as the chain does.
bool rebuild_outlines_from_segments(std::unique_ptr<POLY_STEP> outline, DLIST<CHOP_PT>& chain, I2COORD vector,
                                    POLY_LIST& left, POLY_LIST& right);

}  // namespace zenk
