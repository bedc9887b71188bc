// The table of character sets: a text file that says for each language which codes go in and out.
//
//   Table =Sets
//   Languages = "english" 0, 1, 0,
//     41, A
//     42, B
//   " "
//     DF, sharp s
//   "german" 0, 2, 0, ...
//
// Each entry has a name in quotes, three numbers, and two lists of hexadecimal codes: the included ones up to a quote,
// and the excluded ones from the next quote to that of the next name. What stands behind a code's comma is a comment.
#pragma once

#include <map>
#include <string>
#include <vector>

#include "Engine/classifiers/zlv/records/file_streams.h"
#include "host/base/types.h"

namespace zenk {

struct ZLV_ENGINE;

struct ZLV_CHARSET_ENTRY {
  std::string name;
  u16 kind = 0;    // 1: the language has no set of its own
  i32 third = -1;  // kept
  std::vector<u8> included, excluded;
};
using ZLV_CHARSET_TABLE = std::map<i32, ZLV_CHARSET_ENTRY>;  // by engine language, 0 to 89

// A damaged file leaves no table.
i32 zlv_load_charset_table(ZLV_ENGINE& engine, CIoObj& stream);
void zlv_release_charset_table(ZLV_ENGINE& engine);
std::string zlv_charset_table_text(const ZLV_CHARSET_TABLE& table);  // the file

}  // namespace zenk
