// What the clumps of a text line say so far, a code for each: enough to know numbers and punctuation when gaps are
// judged, before there are words.
#pragma once

#include <vector>

#include "host/base/lists.h"
#include "host/base/types.h"

namespace zenk {

struct CLUMP;

class LINE_CODES {
 public:
  LINE_CODES() = default;
  explicit LINE_CODES(std::vector<u32> codes) : codes_(std::move(codes)) {}

  i32 count() const { return static_cast<i32>(codes_.size()); }
  // All that follow answer 0 or false for an index outside the line.
  u32 code_at(i32 i) const { return i >= 0 && i < count() ? codes_[i] : 0; }
  void code_set(i32 i, u32 code) {
    if (i >= 0 && i < count()) codes_[i] = code;
  }

  bool is_digit_code(i32 i) const { return code_at(i) >= '0' && code_at(i) <= '9'; }
  bool is_number_symbol(i32 i) const;  // stands in numbers, or is taken for a digit
  bool is_number_char(i32 i) const { return is_digit_code(i) || is_number_symbol(i); }
  bool is_period(i32 i) const { return code_at(i) == '.'; }
  bool is_ascii_alnum(i32 i) const;
  bool is_closing_punct(i32 i) const;
  bool is_opening_punct(i32 i) const;
  // A digit, or a symbol with a number beside it.
  bool in_number_context(i32 i) const { return is_digit_code(i) || (is_number_symbol(i) && in_number_run(i)); }
  // Whether what stands around it is a number, whatever it is itself.
  bool in_number_run(i32 i) const;

 private:
  std::vector<u32> codes_;
};

// `x_height` in pixels tells what stands too high for its code: a small "o" is a capital, a comma an apostrophe.
LINE_CODES line_code_array_build(const DLIST<CLUMP>& clumps, f64 x_height);

}  // namespace zenk
