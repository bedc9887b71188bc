// Pages on which answers are counted, in fonts that no classifier was trained on, and the way to read them.
#pragma once

#include <functional>
#include <span>
#include <vector>

#include "drawn/drawn_page.h"
#include "host/base/types.h"

namespace zenk {
struct POLY_REGN;
}

namespace zenk::train {

enum class PageFonts : u8 {
  count,
  judge,  // that nothing was counted on, either
};

// Draws page `number`; the same for the same number.
drawn::Drawing counting_page(i32 number, PageFonts fonts = PageFonts::count);

// Takes the page through zone location and recognition. `before_reading` runs when the engine is set up, `read` with
// the text blocks as they stand afterwards. False when the engine refused the page.
bool read_page(const drawn::Drawing& drawing, const std::function<void()>& before_reading,
               const std::function<void(std::span<POLY_REGN* const>)>& read);

// Does `work(item)` for all items in processes of their own, since the engine reads one page at a time, and joins what
// they answer in the order of the items. One that dies is told of and left out.
std::vector<u32> in_processes(i32 processes, i32 items, const std::function<std::vector<u32>(i32 item)>& work);

}  // namespace zenk::train
