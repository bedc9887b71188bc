// What a developer sees of a page while its words are read: the place that `debug_focus` names, in all debug windows
// that are open, and the page as `page_views` asks for it. Costs nothing while both are empty.
#pragma once

#include <span>

namespace zenk {

struct LocateOrvelCtx;
struct POLY_REGN;

// Before there are words: the focus takes in the ink around the place, up to wide gaps.
void focus_on_ink(std::span<POLY_REGN* const> text_blocks);
// As soon as there are words: the one at the place.
void focus_on_word(std::span<POLY_REGN* const> text_blocks);
// When all are read.
void show_reading(const LocateOrvelCtx& context);

}  // namespace zenk
