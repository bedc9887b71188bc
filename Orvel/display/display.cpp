/*
 * Shows no views: both answer 0 at once. One to three module values are set to 1, the extras to 0.
 */
#include "Orvel/display/display.h"

#include <algorithm>

namespace zenk {

i32 show_page_view(const char*, CPage*, void*, i32) { return 0; }
i32 show_module_view(CPage*, u32, u32) { return 0; }
void close_page_view() {}
void draw_module_glyph(const VOQ_GLYPH*) {}

u32 module_controls(u16* values, i32 count, u32& a, u32& b, u32& c) {
  if (count >= 1 && count <= 3) std::fill_n(values, count, u16{1});
  return a = b = c = 0;
}

}  // namespace zenk
