// The classes of characters that have a rule set each, in the order in which they are asked.
#pragma once

#include <array>
#include <bitset>

#include "Engine/classifiers/sisits/records/verdict.h"

namespace zenk {

struct CHARACTER_CLASS {
  std::string_view label;  // its characters, in the classifier's codes
  VERIFIER verify;
};
inline constexpr std::size_t CHARACTER_CLASSES = 89;
extern const std::array<CHARACTER_CLASS, CHARACTER_CLASSES> character_classes;

using CLASS_SET = std::bitset<CHARACTER_CLASSES>;

inline constexpr i32 NO_CLASS = -1;
i32 sisits_code_class(char code);  // the class whose label holds the character
CLASS_SET classes_of(std::string_view characters);

// --- What a class never looks like ---

// Rough measures of a letter: its strokes by rows and columns, and where it has bays.
struct GLYPH_FEATURES {
  static constexpr i32 COUNT = 25, VALUES = 20;
  std::array<i32, COUNT> value;  // -1: the letter has none
};
GLYPH_FEATURES glyph_features(const GLYPH_VIEWS& glyph);

// The values that letters of a class have; the trainer writes them.
struct FEATURE_RANGE {
  u8 from = 0, to = GLYPH_FEATURES::VALUES - 1;
};
using FEATURE_ROW = std::array<FEATURE_RANGE, GLYPH_FEATURES::COUNT>;
extern const std::array<FEATURE_ROW, CHARACTER_CLASSES> feature_rows;

// The classes to which a letter with such measures may belong.
CLASS_SET classes_with(const GLYPH_FEATURES& features);

}  // namespace zenk
