// Views of a page between its stages, for the developer. Off unless the threshold zenk_show_page is set.
#pragma once

#include "host/page/page.h"

namespace zenk {

struct VOQ_GLYPH;

void begin_page_view(CPage& page);  // the stages that follow are about this page
// Shows the page and waits; answers the level of detail that is shown, 0 when nothing was.
i32 show_page_view(const char* title, CPage* page, void* view, i32 level);
i32 show_module_view(CPage* page, u32 extra_a, u32 extra_b);  // the same for a stage of the host's own module
void leave_page_view();  // any thread may call it while a stage waits: the job goes on
void close_page_view();
void draw_module_glyph(const VOQ_GLYPH* glyph);
void close_module_windows();
// The developer's settings for the host's module: 1 to 3 of its `values`, and three more.
u32 module_controls(u16* values, i32 count, u32& a, u32& b, u32& c);

}  // namespace zenk
