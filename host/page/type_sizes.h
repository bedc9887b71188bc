// How large the type of a page is.
//
// A size is that of the body which letters were cast on, and no letter shows it: makers of fonts fill it more or less.
// Three things tell about it. How high capitals are. How much room the other letters take beside them: a family whose
// ascenders and descenders reach far has small capitals for its size. And how far lines are apart, which is a fifth
// more than the size unless somebody chose otherwise. Typewriters are simpler: the width of their cells tells.
#pragma once

#include <map>
#include <span>
#include <vector>

#include "host/base/types.h"
#include "host/page/letters.h"

namespace zenk {

enum class FACE { unknown, serif, sans, fixed };

class TYPE_SIZES {
 public:
  explicit TYPE_SIZES(i32 resolution) : resolution_(resolution) {}

  // The words of a page in their order. `cap_height`, in pixels, tells types of one face apart.
  void add(std::span<const LETTER> word, FACE face, i32 cap_height);
  // 0 when the height or the resolution is 0. Needs all words.
  f64 points(FACE face, i32 cap_height) const;

 private:
  struct MEAN {
    i64 sum = 0, count = 0;
    void add(i32 value) { sum += value, ++count; }
    f64 value() const { return count ? static_cast<f64>(sum) / static_cast<f64>(count) : 0; }
  };
  struct TYPE {
    MEAN capitals, ascenders, descenders, cells;
    std::vector<i32> line_distances;
    i64 letters = 0;

    f64 cap_height(i32 usual) const;
  };
  using KEY = std::pair<FACE, i32>;

  KEY main_type_near(KEY key) const;
  const std::pair<const KEY, TYPE>* largest_of(FACE face) const;
  static f64 body_by_proportions(const TYPE& type, FACE face, f64 cap_height);
  f64 body(const TYPE& type, FACE face, f64 cap_height) const;

  const i32 resolution_;  // dots per inch
  std::map<KEY, TYPE> types_;
  struct {
    KEY type;
    i32 baseline = 0, zone = -1;
  } line_before_, line_;
  bool starts_line_ = true;
};

}  // namespace zenk
