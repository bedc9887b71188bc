#include "Engine/blocking/records/line_blocking.h"

#include "Core/ocrclass/letters/clump_measures.h"
#include "Core/ocrclass/records/letter.h"
#include "host/text/characters.h"

namespace zenk {

std::unique_ptr<LINE_REC> make_text_line(POLY_REGN* region) {
  auto line = std::make_unique<LINE_REC>();
  line->region = region;
  line->bk_line = std::make_unique<BK_LINE>(*line);
  return line;
}

namespace {

// A letter that nobody has read yet is as tall as its line's body or somewhat taller, and no plain bar or dot.
bool has_shape_of_letter(const CLUMP& clump) {
  constexpr f64 LEAST_HEIGHT = 0.6, MOST_HEIGHT = 2;  // in bodies
  constexpr f32 LEAST_SHAPE_FACTOR = 2;
  const i32 body = band_height(clump), height = clump.box.height();
  return body > 0 && height >= LEAST_HEIGHT * body && height <= MOST_HEIGHT * body && !clump.outlines.empty() &&
         clump_shape_factor(clump) > LEAST_SHAPE_FACTOR;
}

}  // namespace

bool reads_as_alnum(const CLUMP& clump) {
  const LETTER_REC* letter = clump.letters.front();
  const CHOICE* reading = letter ? letter->candidates.front() : nullptr;
  if (!reading) return has_shape_of_letter(clump);
  return !reading->test(CHOICE::BadSL) && ChrUIsAlNum(choice_code(*reading, 0));
}

bool bk_line_is_sparse(const BK_LINE& line) {
  constexpr f64 LEAST_COVERAGE = 0.5;
  return line.clump_count < 2 || line.width_sum < LEAST_COVERAGE * line.width();
}

}  // namespace zenk
