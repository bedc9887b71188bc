// A letter that is one upright stroke: its stem, and the arms at its four ends.
//
// Which arms there are tells a bare stem from one with serifs and from a one with its flag; how long they are tells a
// slanted stem's end from an arm.
#pragma once

#include <array>
#include <optional>

#include "Engine/classifiers/glyphs/glyph_views.h"

namespace zenk {

struct UPRIGHT_STROKE {
  enum ARM : i32 { TOP_LEFT, BOTTOM_LEFT, TOP_RIGHT, BOTTOM_RIGHT, ARMS };

  bool has_head = false, has_foot = false;  // rows of two strokes above or below the stem
  i32 slant = 0;
  std::optional<GLYPH_VIEWS> straightened;  // empty: the letter stands upright
  i32 width = 0, left = 0, right = 0;       // columns of the stem
  std::array<i32, ARMS> arms{};   // columns that they reach beyond the stem; below 0: the stem's end is cut off
  i32 longest = 0, shortest = 0;  // arms
  i32 pattern = 0;                // bits of the arms that count
  bool flag_falls = false;        // the upper left arm falls away, as that of a one

  // What the measures are of.
  const GLYPH_VIEWS& glyph(const GLYPH_VIEWS& original) const { return straightened ? *straightened : original; }
};

// Empty: the letter has another shape.
std::optional<UPRIGHT_STROKE> upright_stroke_of(const GLYPH_VIEWS& glyph);

// Arms that differ by less than a pixel's chance.
bool arms_are_alike(i32 a, i32 b);

}  // namespace zenk
