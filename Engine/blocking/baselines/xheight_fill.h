// Completes a text size that was measured on few letters, from sizes like it around it.
//
// What stands nearest counts first: the text of the same region, the page, other regions. What is left open after that
// follows from the usual proportions of type.
#pragma once

#include <span>

#include "Core/ocrclass/records/text_line.h"
#include "Engine/blocking/records/text_size.h"
#include "host/base/types.h"

namespace zenk {

struct POLY_REGN;

inline constexpr i32 ENOUGH_SAMPLES = 10;
// Proportions of type: a capital is 27 high where an "x" is 20, and a descender half as deep as that.
inline constexpr f64 CAP_OF_X = 27.0 / 20, DESCENDER_OF_X = 0.5;

// Where sizes are looked for, in this order. The lists may be the same; the last one takes a size of 20 pixels when
// none holds any.
struct SIZE_SOURCES {
  TEXT_SIZES &first, &second, &third;
  std::span<POLY_REGN* const> regions;  // searched before the third list
};

inline bool has_few_samples(const XheightRecord& size) {
  return size.x_count < ENOUGH_SAMPLES || size.cap_count < ENOUGH_SAMPLES || size.desc_count < ENOUGH_SAMPLES;
}
void fill_from_neighbours(XheightRecord& size, const SIZE_SOURCES& sources);
// Adds what `size` has too few samples of. True once it is complete.
bool fill_text_size(XheightRecord& size, const XheightRecord* source);
// The size with most samples, in the first list that has one with enough, made complete.
XheightRecord& best_text_size(const SIZE_SOURCES& sources);

}  // namespace zenk
