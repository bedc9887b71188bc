// Box files: a fixed record for each character of a page, with its box, its line's levels and its code. They serve as
// the truth that a recognition is compared with, and to look at what one has chosen; text files of the same letters go
// beside them.
//
// All numbers in them are big-endian, and the bit fields of a word begin at its top.
#pragma once

#include <span>
#include <vector>

#include "Core/ocrclass/places/box_grid.h"
#include "host/base/types.h"
#include "host/page/letters.h"

namespace zenk {

class BIT_SERIAL;
struct CHOICE;
struct LETTER_REC;
struct POLY_REGN;

// What stands before a letter.
enum XY_SPACING : u16 { XY_NO_SPACE, XY_SPACE, XY_TAB, XY_NEW_LINE };

// Which letters of a region count: the first one of each clump that has one of the flags, and its first candidate that
// has one of the others; 0 asks for none.
struct CHOSEN_LETTERS {
  u32 letter_flags = 0;
  u8 choice_flags = 0;
  u16 unread = 0;  // what boxes say of a letter without candidates; 0: it is left out
};

// All return 0, or -1 on failure.
int xy_file_open(const char* path, std::size_t count, BIT_SERIAL& stream);  // creates it, with its header
int xy_file_write_list(const char* path, std::span<const XY_BOX> boxes);
int xy_file_write_regions(const char* path, std::span<POLY_REGN* const> regions, CHOSEN_LETTERS which);
// The page's skew is `slope` thousandths; boxes are turned about the point. Spaces have no record of their own.
int xy_file_write_host_letters(const char* path, std::span<const LETTER> letters, i32 slope, I2COORD about);
// Appends the boxes of a file, as many as it holds in full.
int xy_file_read(const char* path, std::vector<XY_BOX>& boxes);

// Appends the boxes of a page file's reference letters. Their number, or -1.
int xy_list_from_outline_tree_file(const char* path, std::vector<XY_BOX>& boxes);

// The record of a letter's code number `code`, which becomes that of the next one, or -1 behind the last.
XY_BOX xy_record_from_letter(const LETTER_REC& letter, XY_SPACING spacing, const CHOICE* choice, int& code);

// The same letters as UTF-8 text.
int result_text_dump(const char* path, std::span<POLY_REGN* const> regions, CHOSEN_LETTERS which);

}  // namespace zenk
