// Groups of characters that look alike. A rule set that cannot tell them apart answers with the group.
//
// Characters are written in the classifier's own codes (`Core/ocrclass/characters/character_codes` says what those from
// 0x80 on are), and the order of the groups makes their codes.
#pragma once

#include <string_view>

#include "host/base/types.h"

namespace zenk {

inline constexpr i32 LOOK_ALIKES_FIRST = 256;  // the code of the first group
inline constexpr std::string_view LOOK_ALIKES[] = {
    "cC",           "kK",          "mM",    "pP",    "sS",           "uU",    "vV",  "wW",  "xX",      "zZ",
    "sS5",          "oO0\xB7\x85", "Q\x9B", "b6",    "9\x9C",        "ij;",   "l1",  "lI1", "ij;\xA7", "9q",
    ".,`'",         "',",          "lZ",    "gB8",   "yY",           "17",    "-_",  ",'`", "lI1/",    "sB8",
    "J)",           "2zZ",         "gB8s",  "g8",    "a8",           "sS$",   "l1]", "l1[", "\x83,'",  "\x82`",
    "\x94\x93\x92", "\x9D\x9E",    "i\x9A", "B\x96", "\xD3\xDB\x36", "n\"",   "i1",  "Jj",  "s5",      "7?",
    "G6",           "Xx%",         "Il",    ":|",    ".\"",          "-_\x84"};

// The code of the group with that label.
consteval i32 look_alikes(std::string_view label) {
  i32 group = 0;
  while (LOOK_ALIKES[group] != label) ++group;  // a label that no group has does not compile
  return LOOK_ALIKES_FIRST + group;
}

}  // namespace zenk
