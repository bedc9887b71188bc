// How much sense the text of a page makes: what tells a good reading of it from a worse one.
#pragma once

#include <functional>

#include "host/page/letters.h"

namespace zenk {

struct TEXT_SENSE {
  i32 known = 0, unknown = 0;  // letters in words that a dictionary has, and in those that none has

  // Unknown words may be names, but a reading with more letters is not better when they spell nothing.
  i32 value() const { return 2 * known - unknown; }
  // From 0 to 1.
  f32 share() const { return known + unknown > 0 ? static_cast<f32>(known) / static_cast<f32>(known + unknown) : 1; }
};

// Of all letters, or of those that `counts` says yes to.
TEXT_SENSE sense_of(const CLetterCont& letters, const std::function<bool(const LETTER&)>& counts = nullptr);

}  // namespace zenk
