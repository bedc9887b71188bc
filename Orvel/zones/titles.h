// Titles: lines of large letters above the text, found before page parse, which easily breaks them up.
//
// The host's own search looks for them on a reduced picture of the page; what it finds is confirmed by the components
// that lie there. Without such a search there are none, and the step costs nothing.
#pragma once

#include <span>
#include <vector>

#include "host/page/page.h"

namespace zenk {

RECERR find_title_zones(CPage& page, std::vector<tagRECT>& titles);
// Makes zones of them, but for those that clash with a zone. `kind`: the descriptor's low byte.
RECERR add_title_zones(CPage& page, u8 kind, const std::vector<tagRECT>& titles);

// --- The steps ---

// A page that is only read where the user says so, and he names no place for titles.
bool no_title_search(const CPage& page);
// Clears what the user's zones leave no titles in. True when nothing is left to look at.
bool restrict_title_image(CImage& image, const CPage& page, u32 descriptor);

struct TITLE_CANDIDATE {
  tagRECT rect;
  bool keep = true;
};
// The search on the image, reduced by `factor`; `stretch` is how (CImage::GetImageArea).
RECERR run_title_decomposition(const CImage& image, u32 options, int stretch, i32& factor,
                               std::vector<TITLE_CANDIDATE>& found);

// A component, and what the tests make of it.
struct TITLE_COMPONENT {
  enum MARK : u16 { DROPPED = 0, KEPT = 1, LOWER_RIGHT = 2, NARROW_END = 3 };
  tagRECT rect;
  u16 mark = KEPT;
};
using TITLE_COMPONENTS = std::vector<TITLE_COMPONENT>;

// Takes in a component, up to 500; single pixels are passed over. False: no more.
bool collect_title_component(const tagRECT& rect, TITLE_COMPONENTS& components);
// Whether the components in a candidate make a line of title letters.
bool title_components_test(const CImage& image, const tagRECT& candidate, bool large, TITLE_COMPONENTS components);
bool heights_vary(std::span<const TITLE_COMPONENT> components);
// Adds what stands right above each rectangle.
void segment_above_rects(const CImage& image, std::span<const tagRECT> rects, TITLE_COMPONENTS& components);
bool intersect_title_rects(tagRECT& common, const tagRECT& a, const tagRECT& b);  // zeros, and false, without any
std::size_t compact_components(TITLE_COMPONENTS& components);                     // without the dropped ones
void sort_components_by_left(TITLE_COMPONENTS& components);

}  // namespace zenk
