// The page descriptor: what the host says that a page may hold.
#pragma once

#include "host/base/types.h"

namespace zenk {

// Its low three bytes stand for text, tables and other blocks: 1 no, 2 yes, 4 to be found out. What is ruled out is
// still looked for in the user's zones.
enum PAGE_DESCRIPTOR : u32 {
  KINDS = 0xffffff,
  PLAIN_PAGE = 0x040404,
  ZONES_ONLY = 0x010101,
  TEXT_KIND = 0x0000ff,
  NO_TEXT = 0x000001,
  TABLE_KIND = 0x00ff00,
  NO_TABLES = 0x000100,
  OTHER_KINDS = 0xff0000,
  NO_OTHERS = 0x010000,
  FORM_PAGE = 0x1000000,
  KEEP_TABLE_TEXT = 0x2000000,  // texts of a table make zones of their own
  NO_COLOUR_PARSE = 0x20000000,
};

}  // namespace zenk
