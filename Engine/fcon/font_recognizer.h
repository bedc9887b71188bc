// Finds out how the letters of a page are set, and writes it into them.
#pragma once

#include <span>

#include "Engine/classifiers/records/cps_record.h"

namespace zenk {

class CPage;

// What is written into the page's letters.
enum FONT_ATTRIBUTE : u8 {
  SET_SMALL_CAPS = 0x1,
  SET_PITCH = 0x2,
  ADD_PITCH = 0x4,  // only where it is missing or plainly wrong
  SET_FACE = 0x8,
  ADD_FACE = 0x10,  // only where it is missing
  SET_BOLD = 0x20,
  SET_ITALIC = 0x40,
  SET_SIZE = 0x80,
};

// The records are those of the page's letters. A page with letters of Hebrew, Arabic, Asian scripts and the like gets
// atmflag4LETTER alone. On an exception the letters are as they were.
void fconForLETTER(CPage& page, std::span<const CPS> records, u8 attributes);

// Spaces are set as the letter before them, or behind them at the start of a line.
void atmflag4LETTER(CPage& page);

}  // namespace zenk
