// What stands on a drawn page, in the forms that a comparison reads beside plain text.
#pragma once

#include <string>
#include <vector>

#include "drawn/drawn_page.h"
#include "host/page/letters.h"

namespace zenk::drawn {

// The letters as a host keeps them, with a space between words and marks where lines, zones and the page end.
std::vector<LETTER> letters_of(const Drawing& drawing);
// Marked-up text (.gtxt) in UTF-8: bold and italic letters, and the kind of each font.
std::string marked_text_of(const Drawing& drawing);

}  // namespace zenk::drawn
