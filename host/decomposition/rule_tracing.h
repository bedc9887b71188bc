// Follows a rule of a 1-bit image from a point in it to both of its ends.
//
// `place` runs along the rule, `at` across it, downwards or to the right. The pixels around its course make planes,
// shifted so that the rule runs level in them. A few operations on whole words then tell for 64 places where it is
// filled, where it lies clean on the paper, and how far its middle is off. Private to host/.
#pragma once

#include <cstdlib>
#include <optional>
#include <utility>

#include "host/base/bit_rows.h"
#include "host/image/image.h"

namespace zenk {

struct TraceLimits {
  explicit TraceLimits(i32 resolution);
  i32 length;      // of the shortest rule
  i32 thickness;   // of the heaviest one
  i32 gap;         // the longest without ink
  i32 beside;      // pixels beside a rule; halftone has ink in them on both sides
  i32 dots;        // the longest row of its dots that touch
  i32 dots_apart;  // its dots are closer, the strokes of letters are not
};

// What runs through a point, and what it is. Letters on a rule and rows of touching letters look much the same until
// the slope of the page is known.
struct Stroke {
  enum Verdict { NOTHING, SHORT, UNLIKELY, LIKELY, RULE };  // a short one may be a rule between others
  i32 from = 0, to = 0;
  i32 far_from = 0, far_to = 0;  // where ink goes on to, though little of it may be the rule's own
  f64 start = 0, slope = 0;      // of its middle, at place 0
  f64 thickness = 0;
  Verdict verdict = NOTHING;
  bool is_double = false;  // another stroke runs beside most of it

  i32 length() const { return to - from; }
  f64 at(f64 place) const { return start + slope * place; }
  void join(const Stroke& part);  // goes on to the ends of a part of it, and keeps the thickness
};

// The pixels of an image, seen along its rows or its columns. Beyond it is paper.
template <bool VERTICAL>
class InkAlong {
 public:
  explicit InkAlong(const CImage& image)
      : length(VERTICAL ? image.height : image.width), image_(image), bytes_((image.width + 7) / 8) {}

  bool has(i32 place, i32 at) const {
    const i32 x = VERTICAL ? at : place, y = VERTICAL ? place : at;
    return x >= 0 && y >= 0 && x < image_.width && y < image_.height && image_.row(y)[x / 8] << x % 8 & 0x80;
  }
  // The ink that goes across through a pixel, no more of it than `most` + 1; empty where the pixel is paper.
  std::pair<i32, i32> span(i32 place, i32 at, i32 most) const;

  // The 64 places from 64 * `word` on. `at` is no farther from `middle` than REACH, and a few pixels for its slope.
  u64 places(i32 word, i32 at, i32 middle) {
    if (!VERTICAL) {
      if (at < 0 || at >= image_.height) return 0;
      return 8 * word + 8 <= bytes_ ? load_word(image_.row(at) + 8 * word) : pixels(at, 64 * word);
    }
    if (word != word_ || std::abs(middle - first_ - 32) > 2) read_columns(word, middle);
    return at >= first_ && at < first_ + 64 ? columns_[at - first_] : 0;
  }
  static constexpr i32 REACH = 29;

  const i32 length;

 private:
  u64 pixels(i32 y, i32 x) const;
  void read_columns(i32 word, i32 middle);

  const CImage& image_;
  const i32 bytes_;            // of a row
  i32 word_ = -1, first_ = 0;  // what is in `columns_`
  u64 columns_[64];
};

template <bool VERTICAL>
class RuleTracer {
 public:
  RuleTracer(const CImage& image, const TraceLimits& limits) : ink(image), limits_(limits) {}

  // Follows what runs through a pixel. Nothing when that is too thick, or lies in a picture.
  std::optional<Stroke> trace(i32 place, i32 at);
  // Follows it again, with what is known of the page by now.
  Stroke trace_again(const Stroke& stroke);

  // The slope of the longest rule so far, or what was expected before there was any.
  f64 slope() const { return slope_; }
  void expect(f64 slope) {
    if (longest_ == 0) slope_ = slope, knows_slope_ = true;
  }

  InkAlong<VERTICAL> ink;

 private:
  struct Course {
    f64 at, slope;
    i32 known;  // places that told the slope
  };
  // For the line through all that was clean, around the place of the start.
  struct Sums {
    f64 weight = 0, x = 0, y = 0, xx = 0, xy = 0;
    void add(f64 w, f64 px, f64 py) { weight += w, x += w * px, y += w * py, xx += w * px * px, xy += w * px * py; }
    std::pair<f64, f64> line() const;  // its middle there, and the slope
  };
  // What some places show; bits as in the image.
  struct View {
    u64 filled = 0, solid = 0, clean = 0, crossed = 0;  // crossed ones have ink far beyond both edges
    i32 ink_above = 0, ink_below = 0;                   // filled places with ink near the edge
    i32 other_above = 0, other_below = 0;               // of them beside the other stroke of a double rule
    i32 dots = 0;                                       // or strokes, beside both edges
    i32 weight = 0, ink = 0;                            // places that were measured, and the pixels in them
    f64 off = 0;                                        // of their middle against the course
  };
  class EndSearch;

  std::pair<i32, i32> without_dots(i32 place, i32 from, i32 to);
  std::optional<Stroke> follow(const Course& start, i32 place, f64 thickness);
  template <i32 WAY>
  void follow(Course course, EndSearch& end);
  template <i32 WAY>
  View look_on(Course& course, i32 place, i32& count);
  View look(i32 from, i32 count, f64 middle, f64 slope);
  f64 read_planes(u64* level, i32 reach, i32 from, i32 count, f64 middle, f64 slope);
  i32 without_letter(const Stroke& stroke, i32 end, i32 way) const;
  Stroke::Verdict judge(const Stroke& stroke, const EndSearch& ahead, const EndSearch& back) const;

  const TraceLimits& limits_;
  f64 slope_ = 0;
  bool knows_slope_ = false;
  i32 longest_ = 0;
  // Of what is followed.
  i32 start_ = 0;
  f64 ink_ = 0, places_ = 0;  // pixels and places that were measured: the thickness
  Sums sums_;
  i32 filled_ = 0, solid_ = 0;                    // places
  i32 ink_above_ = 0, ink_below_ = 0, dots_ = 0;  // of them with ink near the edge; what makes it
  i32 other_above_ = 0, other_below_ = 0;         // of these beside the other stroke of a double rule
};

extern template class InkAlong<false>;
extern template class InkAlong<true>;
extern template class RuleTracer<false>;
extern template class RuleTracer<true>;

}  // namespace zenk
