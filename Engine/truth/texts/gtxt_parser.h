// Marked-up true text (.gtxt): the characters of a page with their type, and a report of what is doubtful in them.
//
// The text begins with its kind. Without one it is plain, and nothing in it is markup. "#QEVGroundTruth" knows escapes
// and characters in braces, which may or may not be printed; "#QEVRichGroundTruth" and "#QEVRichResult" also know
// markups such as <b>, <p> and <S 30>. Checks report and go on; only wrong optional italics or bold type end the text.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "host/base/types.h"

namespace zenk {

struct GTXT_ENTRY {
  enum ALIGNMENT : u8 { NO_ALIGNMENT, LEFT, RIGHT, CENTRED, JUSTIFIED };
  enum LINE_END : u8 { PLAIN_END, FORCED_END, PARAGRAPH_END };
  enum FONT : u8 { NO_FONT, SERIF, FIXED_SERIF, SANS_SERIF, FIXED_SANS_SERIF };  // up to 11, which tell nothing here

  u16 code = 0;  // UTF-16; a line feed ends a line
  u16 style = 0;
  u16 size = 0;
  u16 zone = 0;  // from 1; 0 before the first one
  u8 font = NO_FONT;
  u8 alignment = NO_ALIGNMENT;
  u8 line_end = PLAIN_END;
  bool optional = false;
};

struct GTXT {
  std::vector<GTXT_ENTRY> entries;
  std::string report;          // a line for each remark; errors begin with "***", doubts with "???"
  std::string first_error;     // without its place; empty when there is none
  std::size_t error_line = 0;  // of the text, from 1
};

GTXT gtxt_digest(std::u16string_view text);

}  // namespace zenk
