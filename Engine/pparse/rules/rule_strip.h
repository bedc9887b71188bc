// The surroundings of a rule as layers of ink that run along it, in bit strings.
//
// A strip has places along the rule and layers across it, from the upper or left side on. 64 places at a time lie in
// words, one for each layer; from word to word the layers follow a slanted rule. Upright rules lie in a strip as if
// they were turned; nothing behind it needs to know.
#pragma once

#include <algorithm>
#include <span>
#include <vector>

#include "host/image/image.h"

namespace zenk {

constexpr i32 PLACES = 64;  // in a word, the first one in the most significant bit

// The places from one to another one of a word; both may lie outside.
constexpr u64 places_between(i32 from, i32 to) {
  from = std::max(from, 0), to = std::min(to, PLACES);
  return from >= to ? 0 : ~u64{0} >> from & ~u64{0} << (PLACES - to);
}
// Calls visit(word, mask) for the words that hold the places from one to another one.
template <class VISIT>
void for_each_word(i32 from, i32 to, VISIT&& visit) {
  for (i32 word = from / PLACES; word * PLACES < to; ++word)
    visit(word, places_between(from - word * PLACES, to - word * PLACES));
}

// A straight line with one pixel at each place.
class PIXEL_LINE {
 public:
  PIXEL_LINE() = default;
  // Through the middle of place 0, at most one pixel up or down from place to place.
  PIXEL_LINE(f64 start, f64 slope) : start_(static_cast<i64>(start * ONE)), slope_(static_cast<i64>(slope * ONE)) {}

  i32 pixel(i32 place) const { return static_cast<i32>((start_ + slope_ * place) >> BITS); }
  f64 at(f64 place) const { return (static_cast<f64>(start_) + static_cast<f64>(slope_) * place) / ONE; }
  // How far it has come into the pixel, 0 to 1.
  f32 part(i32 place) const {
    return static_cast<f32>(static_cast<u32>(start_ + slope_ * place)) / static_cast<f32>(ONE);
  }
  f64 slope() const { return static_cast<f64>(slope_) / ONE; }

  PIXEL_LINE shifted(f64 away) const {
    PIXEL_LINE line = *this;
    line.start_ += static_cast<i64>(away * ONE);
    return line;
  }
  // About place 0.
  PIXEL_LINE turned(f64 slope) const {
    PIXEL_LINE line = *this;
    line.slope_ += static_cast<i64>(slope * ONE);
    return line;
  }

 private:
  friend class LINE_STEPS;
  static constexpr int BITS = 32;
  static constexpr f64 ONE = 4294967296.0;
  i64 start_ = 0, slope_ = 0;
};

// Goes along a line from step to step.
class LINE_STEPS {
 public:
  explicit LINE_STEPS(const PIXEL_LINE& line);
  i32 end() const { return end_; }  // of the places that have the same pixel; beyond any image at the last one
  i32 pixel() const { return pixel_; }
  void next() {
    const i64 value = line_.start_ + line_.slope_ * end_;
    pixel_ = static_cast<i32>(value >> PIXEL_LINE::BITS);
    // From one step to the next one it is always as far, or one place more.
    const i64 then = value + line_.slope_ * period_;
    end_ += static_cast<i32>(then >> PIXEL_LINE::BITS) != pixel_ ? period_ : period_ + 1;
  }

 private:
  PIXEL_LINE line_;
  i32 pixel_ = 0, end_ = 0, period_ = 0;
};

class RULE_STRIP {
 public:
  // So many layers from the line on, below or right of it; `first` is where place 0 lies along the rule.
  void read(const PIXELS& page, bool is_row, i32 first, i32 places, const PIXEL_LINE& line, i32 layers);
  // Turns ink to paper and back, where `pixels` says so: words in the order of the strip's own.
  void toggle(PIXELS& page, std::span<const u64> pixels) const;

  i32 places() const { return places_; }
  i32 layers() const { return layers_; }
  i32 words() const { return (places_ + PLACES - 1) / PLACES; }
  // The layers of a word's places, one word for each, and the pixel where the first one lies.
  const u64* word(i32 i) const { return &ink_[i * layers_]; }
  i32 top(i32 i) const { return line_.pixel(i * PLACES + PLACES / 2); }
  std::size_t size() const { return ink_.size(); }

  bool is_row() const { return is_row_; }
  i32 first_place() const { return first_; }
  const PIXEL_LINE& line() const { return line_; }

 private:
  bool is_row_ = true;
  i32 first_ = 0, places_ = 0, layers_ = 0;
  PIXEL_LINE line_;
  std::vector<u64> ink_;
};

}  // namespace zenk
