// What a csel engine knows between two letters: the shapes of its languages, and what it read before.
#pragma once

#include <array>
#include <map>

#include "Core/ocrclass/characters/character_classes.h"
#include "Engine/classifiers/csel/csel_engine.h"
#include "Engine/classifiers/csel/quick_lookup.h"
#include "Engine/classifiers/csel/shape_library.h"

namespace zenk {

struct LANGUAGE_SHAPES {
  SHAPE_LIBRARY shapes;
  SHAPE_SELECTION in_language;                                 // classes with a character of the language ...
  std::array<SHAPE_SELECTION, GLYPH_FEATURES::ZONES> in_zone;  // ... and those of them that stand in each zone
  std::array<i16, CLASS_CODES> class_of{};                     // the class that holds a class code; -1: none
};

struct CSEL_STATE {
  i32 language = -1;                         // of the page; -1 before the first one
  const LANGUAGE_SHAPES* known = nullptr;    // of this language
  std::map<i32, LANGUAGE_SHAPES> languages;  // all so far: a page of several goes from one to the other and back
  QUICK_LOOKUP read_before;
};

// Throws HaltError when they cannot be had.
LANGUAGE_SHAPES csem_init(i32 language);

// The classes that stand between the lines where the glyph stands.
const SHAPE_SELECTION& choose_libset(const LANGUAGE_SHAPES& known, const GLYPH_FEATURES& glyph);
// 0 surest to 63, above it for shapes that are no answer.
i32 csel_score(const SHAPE_TABLES& tables, i32 distance);

}  // namespace zenk
