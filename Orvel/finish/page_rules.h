// The host's rule lines against what the engine knows of the page.
//
// The host searches the image for rules before anybody knows where text and pictures are, so it takes strokes of large
// letters and edges in pictures for rules, too.
#pragma once

#include <vector>

#include "host/page/page.h"

namespace zenk {

struct POLY_REGN;

// A rule line of the page, copied for a closer look.
struct PAGE_RULE {
  enum FLAG : u32 {
    HORIZONTAL = 1,
    VERTICAL = 2,
    LEFT_MEETS = 4,  // a vertical rule at that end
    RIGHT_MEETS = 8,
    STARTS_UNDER_TEXT = 32,
    ENDS_UNDER_TEXT = 64,
    FAKE = 128,
  };
  i32 x1 = 0, y1 = 0, x2 = 0, y2 = 0;
  i32 width = 0;
  u32 style = 0;
  i32 index = 0;  // in the page
  u32 flags = 0;  // FLAG
};

// Horizontal rules by their y1, all others by their x1. Sides of boxes and frames are left out.
void collect_page_rules(const CPage& page, std::vector<PAGE_RULE>& horizontal, std::vector<PAGE_RULE>& vertical);

// Deletes the page's rules that lie in large letters, in pictures, or in zones that are not to be read. The image must
// know its page.
void remove_fake_rules(const PIXELS& image, const std::vector<POLY_REGN*>& text_blocks,
                       const std::vector<POLY_REGN*>& nontext_blocks);

// The boxes of the horizontal rules that the engine found, in an array of D_RmAlloc; their number. Null without any.
i32 horizontal_rule_rects(CPage& page, tagRECT*& rects);

// Tells which rules begin or end at others or under text, and which short ones stand within lines of text. The
// horizontal ones by their y1, then the others by their x1; `underline_display_classifyrules` shows them. An analysis
// for developers: no step needs it.
std::vector<PAGE_RULE> classify_page_rules(CPage& page);

}  // namespace zenk
