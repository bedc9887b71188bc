// How the text of a scan lies, told from the boxes of its letters: which way its lines run, and how they bend.
//
// A letter is compared with the one before it in its line, and with the one above it. Nothing here needs straight lines
// or sharp letters, and a page takes one or two milliseconds.
#pragma once

#include <functional>
#include <optional>
#include <vector>

#include "host/image/image.h"
#include "host/image/text_bend.h"

namespace zenk {

class TEXT_LAY {
 public:
  // `bw` must stay.
  TEXT_LAY(const CImage& bw, f64 dpi);
  // What was asked about: `bw`, with dark grounds inverted, so that their light letters are ink like others.
  const CImage& ink() const { return inverted_ ? *inverted_ : bw_.get(); }

  // How much more speaks for lines that run up or down than for others, in standard deviations.
  f64 lines_run_down() const;
  const std::vector<tagRECT>& letters() const { return letters_; }
  // For each of them, which one stands before it in its line; -1 for none.
  const std::vector<i32>& before() const { return before_; }
  // What a turn by so many degrees, clockwise, leaves of the lines' bend. Empty when that is hardly anything, or when
  // there are too few letters to tell.
  TEXT_BEND bend(f32 degrees) const;

 private:
  static constexpr i32 NONE = -1;

  std::reference_wrapper<const CImage> bw_;
  std::optional<CImage> inverted_;
  std::vector<tagRECT> letters_;     // and dots
  std::vector<i32> before_, above_;  // for each of them, which one lies next to its left and above it, or NONE
  i32 width_, height_;
  f64 dpi_;
};

}  // namespace zenk
