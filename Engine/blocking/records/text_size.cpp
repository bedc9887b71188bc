/*
 * Measures letter heights from histograms, tests whether two sizes agree, finds the nearest known
 * size and merges samples into lists. Heights are kept as count, mean and sum of squares, so
 * records can be tested and merged without the single values. MEASURE names such fields by member
 * pointers, which lets one routine serve several measures. A negative count marks a tentative
 * reading: searches skip it, and matching against known sizes settles it or leaves it open.
 * xheight_list_add ties this together by searching, testing, then merging or inserting.
 */
#include "Engine/blocking/records/text_size.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <optional>

#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/text_line.h"
#include "Engine/blocking/records/line_blocking.h"
#include "Engine/blocking/records/region_blocking.h"

namespace zenk {

namespace {

// One of the measures of a size.
struct MEASURE {
  i32 XheightRecord::*count;
  f64 XheightRecord::*mean;
  f64 XheightRecord::*squares = nullptr;
};
constexpr MEASURE X_HEIGHT{&XheightRecord::x_count, &XheightRecord::x_mean, &XheightRecord::x_squares};
constexpr MEASURE CAP_HEIGHT{&XheightRecord::cap_count, &XheightRecord::cap_mean, &XheightRecord::cap_squares};
constexpr MEASURE DESCENDER{&XheightRecord::desc_count, &XheightRecord::desc_mean};
constexpr MEASURE KERN{&XheightRecord::kern_count, &XheightRecord::kern_mean};

// For measures with squares only, as that pointer is not checked. The sign of the count is
// dropped, so tentative samples weigh like firm ones.
SIZE_SAMPLE sample_of(const XheightRecord& size, const MEASURE& measure) {
  return {size.*measure.mean, size.*measure.squares, std::abs(size.*measure.count)};
}

void measure_band(XheightRecord& size, const MEASURE& measure, i32 centre, i32 low, i32 high,
                  const HISTOGRAM* preferred, const HISTOGRAM& heights) {
  constexpr i32 PREFERRED_WEIGHT = 4;
  i64 count = 0, sum = 0, squares = 0;
  // The range is cut to that of heights, so preferred values outside it do not count. The i64
  // counter can step past the highest i32.
  for (i64 value = std::max(low, heights.lo()); value <= std::min(high, heights.hi()); ++value) {
    const i32 height = static_cast<i32>(value);
    const i64 n = heights.count(height) + (preferred ? PREFERRED_WEIGHT * preferred->count(height) : 0);
    count += n, sum += value * n, squares += value * value * n;
  }
  size.*measure.count = static_cast<i32>(count);
  size.*measure.mean = count > 0 ? static_cast<f64>(sum) / static_cast<f64>(count) : centre;
  size.*measure.squares = static_cast<f64>(squares);
}

}  // namespace

std::unique_ptr<XheightRecord> xheight_copy(const XheightRecord& size) {
  auto copy = std::make_unique<XheightRecord>(size);
  copy->word = nullptr;
  return copy;
}

void xheight_measure_band(XheightRecord& size, i32 centre, const HISTOGRAM* preferred, const HISTOGRAM& heights,
                          f64 tolerance) {
  // Both ends round down: a centre of 25 with a tolerance of 0.1 takes 22 to 27.
  measure_band(size, X_HEIGHT, centre, static_cast<i32>((1 - tolerance) * centre),
               static_cast<i32>((1 + tolerance) * centre), preferred, heights);
}

void cap_measure_band(XheightRecord& size, i32 centre, const HISTOGRAM* preferred, const HISTOGRAM& heights,
                      f64 tolerance) {
  // Both ends round up here: the same 25 and 0.1 take 23 to 28.
  measure_band(size, CAP_HEIGHT, centre, static_cast<i32>(std::ceil((1 - tolerance) * centre)),
               static_cast<i32>(std::ceil((1 + tolerance) * centre)), preferred, heights);
}

// --- Comparing ---

bool same_mean_test(const SIZE_SAMPLE& a, const SIZE_SAMPLE& b) {
  const i64 freedom = static_cast<i64>(a.count) + b.count - 2;
  // One sample shows no scatter, so nothing speaks against a match.
  if (a.count < 2 || b.count < 2 || freedom < 1) return true;
  const f64 scatter = a.squares - a.count * a.mean * a.mean + (b.squares - b.count * b.mean * b.mean);
  const f64 variance = scatter / static_cast<f64>(freedom) * (1.0 / a.count + 1.0 / b.count);
  // Clean print has letters of one height, and no variance at all.
  if (!(variance > 0)) return std::abs(a.mean - b.mean) < 1e-6;
  // Ten samples each give a freedom of 18 and a limit of about 2.10. Means of 20 and 21 with a
  // scatter of 36 have a variance of 0.4, and 1 / 0.63 = 1.58 passes.
  const f32 most = 2.45f / (static_cast<f32>(freedom) - 0.78f) + 1.96f;  // near the quantile for 5 %
  return most >= std::abs(a.mean - b.mean) / std::sqrt(variance);
}

// A missing record, or a measure absent on either side, raises no objection; measures that both
// have must agree.
bool xheight_compatible(const XheightRecord& a, const XheightRecord* b) {
  if (!b) return true;
  if (a.x_count != 0 && b->x_count != 0 && !same_mean_test(sample_of(a, X_HEIGHT), sample_of(*b, X_HEIGHT)))
    return false;
  return a.cap_count == 0 || b->cap_count == 0 || same_mean_test(sample_of(a, CAP_HEIGHT), sample_of(*b, CAP_HEIGHT));
}

// --- Searching ---

namespace {

constexpr f64 X_LIMIT = 1.1, CAP_LIMIT = 1.1, CAP_LIMIT_IN_ONE_LIST = 1.125, DESCENDER_LIMIT = 1.1;

// The size whose measure is nearest by ratio; of equals the first.
class NearestSize {
 public:
  NearestSize(f64 height, const MEASURE& measure, f64 limit) : height_(height), measure_(measure), score_(limit) {}

  void look_at(const DLIST<XheightRecord>& sizes) {
    for (XheightRecord* size : sizes) {
      if (size->*measure_.count <= 0 || size->*measure_.mean <= 0) continue;
      const f64 ratio = height_ / (size->*measure_.mean);
      // Too small and too large count alike: ratios of 0.9 and 1.1 both score 1.1. A first find
      // may equal the limit; later ones must be strictly better.
      const f64 score = ratio >= 1 ? ratio : 2 - ratio;
      if (found ? score < score_ : score <= score_) found = size, score_ = score;
    }
  }
  // The best score carries over from list to list, so the result is the nearest of the lines taken
  // together.
  void look_at(const DLIST<LINE_REC>& lines) {
    for (const LINE_REC* line : lines)
      if (line->bk_line) look_at(blocking_of(*line).text_sizes);
  }
  void look_at(std::span<POLY_REGN* const> regions) {
    for (const POLY_REGN* region : regions)
      if (const BK_REGN* text = blocking_of(*region)) look_at(text->text_sizes);
  }

  XheightRecord* found = nullptr;

 private:
  const f64 height_;
  const MEASURE measure_;
  f64 score_;
};

template <class SIZES>
XheightRecord* nearest(f64 height, const MEASURE& measure, f64 limit, const SIZES& sizes) {
  NearestSize search(height, measure, limit);
  search.look_at(sizes);
  return search.found;
}

// Looks one height up both as x and as capitals, taken from the x-height if that has more
// tentative samples. When both are found, the signs of the counts are turned in the caller's
// record: -12 and -5 become 12 and 5, and the x match wins.
template <class SIZES>
XheightRecord* match(XheightRecord& size, const SIZES& sizes) {
  const bool by_x = size.x_count < 0 && size.x_count < size.cap_count;  // more samples: both counts are negative
  const f64 height = by_x ? size.x_mean : size.cap_mean;
  XheightRecord *as_x = nearest_xheight(height, sizes), *as_cap = nearest_cap(height, sizes);
  if (!as_x) return as_cap;
  if (!as_cap) return as_x;
  size.cap_count = -size.cap_count;
  if (size.x_count >= 0) return as_cap;
  size.x_count = -size.x_count;
  return size.x_count > size.cap_count ? as_x : as_cap;
}

}  // namespace

XheightRecord* nearest_xheight(f64 height, const DLIST<XheightRecord>& sizes) {
  return nearest(height, X_HEIGHT, X_LIMIT, sizes);
}
XheightRecord* nearest_xheight(f64 height, const DLIST<LINE_REC>& lines) {
  return nearest(height, X_HEIGHT, X_LIMIT, lines);
}
XheightRecord* nearest_xheight(f64 height, std::span<POLY_REGN* const> regions) {
  return nearest(height, X_HEIGHT, X_LIMIT, regions);
}
// A height of 27 against 24 has a ratio of 1.125: near enough within one list, too far across
// lines or regions.
XheightRecord* nearest_cap(f64 height, const DLIST<XheightRecord>& sizes) {
  return nearest(height, CAP_HEIGHT, CAP_LIMIT_IN_ONE_LIST, sizes);
}
XheightRecord* nearest_cap(f64 height, const DLIST<LINE_REC>& lines) {
  return nearest(height, CAP_HEIGHT, CAP_LIMIT, lines);
}
XheightRecord* nearest_cap(f64 height, std::span<POLY_REGN* const> regions) {
  return nearest(height, CAP_HEIGHT, CAP_LIMIT, regions);
}
XheightRecord* nearest_descender(f64 height, const DLIST<XheightRecord>& sizes) {
  return nearest(height, DESCENDER, DESCENDER_LIMIT, sizes);
}

XheightRecord* xheight_match(XheightRecord& size, const DLIST<XheightRecord>& sizes) { return match(size, sizes); }
XheightRecord* xheight_match(XheightRecord& size, const DLIST<LINE_REC>& lines) { return match(size, lines); }
XheightRecord* xheight_match(XheightRecord& size, std::span<POLY_REGN* const> regions) { return match(size, regions); }

// --- Merging ---

namespace {

// Adds the samples of a measure. Past a million the old ones start to fade.
void merge_measure(XheightRecord& target, const XheightRecord& source, const MEASURE& measure) {
  constexpr i32 MOST_SAMPLES = 1000000;
  const i32 added = source.*measure.count;
  if (added <= 0) return;
  i32& count = target.*measure.count;
  f64& mean = target.*measure.mean;
  const i64 all = static_cast<i64>(count) + added;
  if (all <= 0) return;
  // Uses the old count, so it must come before the update: 30 samples at 20 and 10 at 22 give
  // 20.5.
  mean = (added * (source.*measure.mean) + count * mean) / static_cast<f64>(all);
  if (measure.squares) target.*measure.squares += source.*measure.squares;
  if (all <= MOST_SAMPLES) {
    count = static_cast<i32>(all);
    return;
  }
  // Halving count and squares together keeps the spread but gives later samples more weight.
  count = static_cast<i32>(all / 2);
  if (measure.squares) target.*measure.squares /= 2;
}

void drop_tentative_measures(XheightRecord& size) {
  // One negative count discards both measures. The means may stay, since a count of 0 gives them
  // no weight in the next merge.
  if (size.x_count >= 0 && size.cap_count >= 0) return;
  size.x_count = size.cap_count = 0;
  size.x_squares = size.cap_squares = 0;
}

// Capitals stand clear of an "x". Where means have come too close they move apart, the one with fewer samples farther.
void keep_caps_above_x(XheightRecord& size) {
  constexpr f64 LEAST_RATIO = 1.19;
  const f64 least_cap = LEAST_RATIO * size.x_mean + 1;
  if (size.cap_mean >= least_cap || (LEAST_RATIO - 1) * size.x_mean <= 1) return;
  const f64 all = static_cast<f64>(size.x_count) + size.cap_count;
  // Take x 20 from 30 samples and capitals 22 from 10: least_cap is 24.8, lower is 10 * 2.8 / 40 =
  // 0.7, so x becomes 19.3 and capitals 24.1.
  const f64 lower = size.cap_count * (least_cap - size.cap_mean) / all;
  const f64 ratio = (least_cap - lower) / size.cap_mean;
  size.x_mean -= lower;
  size.cap_mean = least_cap - lower;
  size.cap_squares = size.cap_squares * ratio * ratio + 0.125;
}

}  // namespace

void xheight_merge(XheightRecord& target, const XheightRecord& source) {
  for (const MEASURE& measure : {X_HEIGHT, CAP_HEIGHT}) {
    if (source.*measure.count <= 0) continue;
    drop_tentative_measures(target);
    merge_measure(target, source, measure);
  }
  if (target.x_count > 0 && target.cap_count > 0) keep_caps_above_x(target);
  merge_measure(target, source, DESCENDER);
  merge_measure(target, source, KERN);
  target.flags |= source.flags;
}

namespace {

// What a size matches in a list, and the size as that match reads it.
class SizeMatch {
 public:
  // Settles tentative readings in its own copy, so the caller's size keeps its counts. What gets
  // merged must therefore be size(), not the original.
  SizeMatch(const XheightRecord& size, const TEXT_SIZES& list) : size_(size), list_(list) {
    if (size_.x_count > 0)
      as_x = compatible(nearest_xheight(size_.x_mean, list_));
    else if (size_.x_count < 0)
      read_tentative_x();
    // Sees the counts as read_tentative_x left them: a measure moved to capitals is now positive
    // and is looked up again.
    if (size_.cap_count > 0)
      as_cap = compatible(nearest_cap(size_.cap_mean, list_));
    else if (size_.cap_count < 0 && size_.x_count == 0)
      read_tentative_cap();
  }

  const XheightRecord& size() const { return size_; }
  XheightRecord *as_x = nullptr, *as_cap = nullptr;

 private:
  XheightRecord* compatible(XheightRecord* found) const { return xheight_compatible(size_, found) ? found : nullptr; }
  void move_measure(const MEASURE& from, const MEASURE& to) {
    size_.*to.mean = size_.*from.mean;
    size_.*to.squares = size_.*from.squares;
    size_.*to.count = std::abs(size_.*from.count);
  }

  void read_tentative_x() {
    // Tentative counts are negative, so the lower one has more samples.
    const i32 x = size_.x_count, cap = size_.cap_count;
    as_x = compatible(nearest_xheight(size_.x_mean, list_));
    as_cap = cap < 0 ? compatible(nearest_cap(size_.cap_mean, list_)) : nullptr;
    if (as_x && as_cap == as_x) {
      size_.x_count = -x, size_.cap_count = -cap;
    } else if (as_x && x < cap) {
      size_.x_count = -x, as_cap = nullptr;
    } else if (as_cap && cap < x) {
      size_.cap_count = -cap, as_x = nullptr;
    } else if (XheightRecord* caps = x <= cap ? compatible(nearest_cap(size_.x_mean, list_)) : nullptr) {
      // Neither reading held as it stood, so the measure with at least as many samples is tried as
      // the other kind.
      move_measure(X_HEIGHT, CAP_HEIGHT);
      as_cap = caps, as_x = nullptr;
    } else if (XheightRecord* small = cap <= x ? compatible(nearest_xheight(size_.cap_mean, list_)) : nullptr) {
      move_measure(CAP_HEIGHT, X_HEIGHT);
      as_x = small, as_cap = nullptr;
    } else {
      as_x = as_cap = nullptr;
    }
  }

  void read_tentative_cap() {
    as_x = compatible(nearest_xheight(size_.cap_mean, list_));
    as_cap = compatible(nearest_cap(size_.cap_mean, list_));
    if (as_x && as_cap) {  // could be either
      // The size stays unsettled, and since the list is not empty xheight_list_add drops it.
      as_x = as_cap = nullptr;
    } else if (as_cap) {
      size_.cap_count = -size_.cap_count;
    } else if (as_x) {
      move_measure(CAP_HEIGHT, X_HEIGHT);
      size_.cap_count = 0;
    }
  }

  XheightRecord size_;
  const TEXT_SIZES& list_;
};

// A full tie counts as fewer, so a new size goes in before its equals.
bool has_fewer_samples(const XheightRecord& a, const XheightRecord& b) {
  return a.x_count != b.x_count ? a.x_count < b.x_count : a.cap_count <= b.cap_count;
}

}  // namespace

void xheight_list_add(const XheightRecord& size, TEXT_SIZES& list, bool classify_only) {
  if (size.x_count == 0 && size.cap_count == 0) return;
  const SizeMatch match(size, list);
  XheightRecord* const target = match.as_x ? match.as_x : match.as_cap;
  // classify_only holds back just the merge; a size that matches nothing can still be added below.
  if (target) {
    if (classify_only) return;
    xheight_merge(*target, match.size());
    // The new size fits two records and so joins them. The second is folded in, then unlinked
    // before it is deleted.
    if (XheightRecord* other = match.as_cap; other && other != target) {
      xheight_merge(*target, *other);
      list.unlink(other);
      delete other;
    }
    return;
  }
  // Tentative sizes may start an empty list but do not join others unmatched.
  if (size.x_count <= 0 && size.cap_count <= 0 && !list.empty()) return;
  XheightRecord* next = list.front();
  while (next && !has_fewer_samples(*next, size)) next = list.get_next(next);
  XheightRecord* const copy = xheight_copy(size).release();
  if (next)
    list.insert_before(next, copy);
  else
    list.append_at_end(copy);
}

void xheight_list_tidy(TEXT_SIZES& list, bool drop_only) {
  TEXT_SIZES incomplete;
  for (DLIST_ITERATOR size(list); *size;) {
    if (size->x_count < 1 || size->cap_count < 1)
      incomplete.append_at_end(size.remove());
    else
      ++size;
  }
  // If no record was complete, the first one is made firm by dropping its signs, so the list is
  // not left empty and the rest have something to match.
  if (list.empty() && !incomplete.empty()) {
    XheightRecord* const first = incomplete.pop_front();
    for (const MEASURE& measure : {KERN, X_HEIGHT, CAP_HEIGHT, DESCENDER})
      first->*measure.count = std::abs(first->*measure.count);
    list.append_at_end(first);
  }
  // With drop_only the rest do not return. Otherwise they are merged where they match, or added as
  // copies if they have a firm count.
  if (drop_only) return;
  for (const XheightRecord* size : incomplete) xheight_list_add(*size, list);
}

}  // namespace zenk
