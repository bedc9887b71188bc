// Letters of a page that was read become patterns.
#pragma once

#include <optional>
#include <vector>

#include "Orvel/display/patterns/pattern_store.h"
#include "host/page/letters.h"

namespace zenk {

// A letter's ink, from a 1-bit image of the page. `box` is what is left of the letter's box without empty rows and
// columns at its sides; a letter of one pixel's width or height keeps them. Empty when the box lies outside.
PIXELS letter_bitmap(const CImage& page, const LETTER& letter, I2BOX& box);
PATTERN_HEADER letter_pattern_header(const LETTER& letter, const I2BOX& box);  // `box` as above

// What lies under a box that the developer draws.
struct PICKED_LETTERS {
  LETTER letter;   // the first, with the box of all of them; or, for a narrow one, as it is
  i32 index = -1;  // of the first
};
enum class PICK : u8 { ALL, FIRST_AS_SPACE };  // a first letter narrower than half its height counts as a space
std::optional<PICKED_LETTERS> letters_under_box(const I2BOX& box, const CLetterCont& letters, PICK pick = PICK::ALL);

// The page's letters in the store "GEN", each look of a character once. For each letter the number of its pattern, and
// how many letters of the page have that; a space has none.
struct CAPTURED_LETTER {
  u32 pattern = PATTERN_HEADER::NO_ID;
  u32 count = 0;
};
std::vector<CAPTURED_LETTER> capture_page_letters(const CImage& page, const CLetterCont& letters);
void show_captured_pattern(u32 number);

// The letter as a pattern to work on, beside the master collection.
void capture_current_letter(const CImage& page, const LETTER& letter);
// Into the master collection at once. False for a letter without a picture, or too large for a file.
bool capture_letter_to_master(const CImage& page, const LETTER& letter);
// `baseline` is a row of the bitmap, and `size` the height of capitals.
bool capture_bitmap_to_master(PIXELS bitmap, u16 code, i16 baseline, i16 size);
// The same for a picture that letter_bitmap has cut out.
enum class CAPTURE : u8 { TO_WORK_ON, TO_MASTER };
bool capture_letter_pattern(CAPTURE to, const LETTER& letter, const I2BOX& box, PIXELS bitmap);

}  // namespace zenk
