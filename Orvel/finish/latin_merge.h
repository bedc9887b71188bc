// Latin words on pages of Asian text, read again by this engine.
//
// A page may carry the letters of a second recognition. Where the two differ, the rules for runs decide what is Latin;
// the ink of all that is goes to a page of its own, which is read, and the new letters take the place of the old ones.
#pragma once

#include <span>
#include <vector>

#include "host/page/page.h"

namespace zenk {

// Locates and reads a page; it stands above this layer.
using READ_PAGE = RECERR (*)(CPage& page);

// Merges the second reading that the page carries into `letters`; without one: nothing. On a failure the letters stay
// as they are.
RECERR merge_latin_letters_of(CPage& page, CLetterCont& letters, READ_PAGE read);

// --- The steps ---

// Sets the area marks of both readings; `image` tells where ink hangs together.
void mark_latin_runs(const CImage& image, std::vector<LETTER>& latin, std::vector<LETTER>& asian);
// Leaves LATIN for what is to be read again, spaces between such letters included, and NOT_LATIN for all others.
void normalise_area_marks(std::vector<LETTER>& latin, std::vector<LETTER>& asian);
void set_area_mark(std::vector<LETTER>& letters, std::span<const i32> places, u8 mark);
// Reads the marked letters again. They leave both lists, and what was read joins `asian`.
RECERR merge_latin_areas(CPage& page, std::vector<LETTER>& asian, std::vector<LETTER>& latin, READ_PAGE read,
                         CLetterCont& read_again);
// By zone, line and place.
std::vector<LETTER> merge_latin_letters(const std::vector<LETTER>& asian, const std::vector<LETTER>& read_again);

}  // namespace zenk
