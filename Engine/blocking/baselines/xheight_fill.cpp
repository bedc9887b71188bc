#include "Engine/blocking/baselines/xheight_fill.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "Engine/blocking/baselines/xheight_measure.h"

namespace zenk {
namespace {

constexpr f64 DEFAULT_X = 20;    // pixels, of a page without any letter that could be measured
constexpr f64 ROUNDING = 0.125;  // keeps a sum of squares above that of equal samples

bool is_complete(const XheightRecord& size) {
  return !has_few_samples(size) && size.kern_count >= ENOUGH_SAMPLES && size.cap_mean >= LEAST_CAP_RATIO * size.x_mean;
}
bool has_both_heights(const XheightRecord& size) {
  return size.x_count >= ENOUGH_SAMPLES && size.cap_count >= ENOUGH_SAMPLES &&
         size.cap_mean >= LEAST_CAP_RATIO * size.x_mean;
}

// --- From the proportions of type ---

void derive_descender(XheightRecord& size) {
  if (size.desc_count > 0) return;
  size.desc_mean = DESCENDER_OF_X * size.x_mean;
  size.desc_count = ENOUGH_SAMPLES;
}
void derive_x(XheightRecord& size) {
  size.x_mean = size.cap_mean / CAP_OF_X;
  size.x_count = ENOUGH_SAMPLES;
  size.x_squares = size.x_mean * size.x_mean * ENOUGH_SAMPLES + 1;
}
void derive_cap(XheightRecord& size) {
  size.cap_mean = CAP_OF_X * size.x_mean;
  size.cap_count = ENOUGH_SAMPLES;
  size.cap_squares = size.cap_mean * size.cap_mean * ENOUGH_SAMPLES + 1;
}
// What is still missing, from the one height that is known.
void derive_rest(XheightRecord& size, bool from_x) {
  if (!has_both_heights(size)) from_x ? derive_cap(size) : derive_x(size);
  derive_descender(size);
}

// --- Samples of two sizes together ---

// Adds as many samples as are missing, so that what the size measured itself keeps its weight. Their number.
i32 add_samples(f64& mean, i32& count, f64 other_mean, i32 other_count) {
  const i32 added = std::min(other_count, ENOUGH_SAMPLES - count);
  if (added <= 0) return 0;
  mean = (added * other_mean + count * mean) / (static_cast<f64>(added) + count);
  count += added;
  return added;
}
void add_height(f64& mean, i32& count, f64& squares, f64 other_mean, i32 other_count, f64 other_squares) {
  if (other_count <= 0) return;
  if (count < 0) count = 0, squares = 0;
  if (const i32 added = add_samples(mean, count, other_mean, other_count))
    squares += other_squares * added / other_count + ROUNDING;
}

// Moves the two heights apart when they are nearer than those of any type, the less certain one more.
void part_heights(XheightRecord& size) {
  const f64 least = LEAST_CAP_RATIO * size.x_mean + 1;
  if (size.x_count <= 0 || size.cap_count <= 0 || size.cap_mean >= least || (LEAST_CAP_RATIO - 1) * size.x_mean <= 1)
    return;
  const f64 missing = least - size.cap_mean, all = static_cast<f64>(size.x_count) + size.cap_count;
  const f64 cap = size.cap_mean + missing * size.x_count / all;
  size.x_mean -= missing * size.cap_count / all;
  if (size.cap_mean > 0) size.cap_squares = size.cap_squares * (cap / size.cap_mean) * (cap / size.cap_mean) + ROUNDING;
  size.cap_mean = cap;
}

// Fills `size` from the nearest one of each source in turn. True once it is complete.
template <class Search>
bool fill_from_each(XheightRecord& size, const SIZE_SOURCES& sources, Search search) {
  return fill_text_size(size, search(sources.first)) || fill_text_size(size, search(sources.second)) ||
         fill_text_size(size, search(sources.regions)) || fill_text_size(size, search(sources.third));
}

bool is_tentative(const XheightRecord& size) { return size.x_count < 0 || size.cap_count < 0; }

}  // namespace

bool fill_text_size(XheightRecord& size, const XheightRecord* source) {
  if (!source) return false;
  // A size may find itself in the lists: its own samples then count twice.
  const XheightRecord other = *source;
  add_height(size.x_mean, size.x_count, size.x_squares, other.x_mean, other.x_count, other.x_squares);
  add_height(size.cap_mean, size.cap_count, size.cap_squares, other.cap_mean, other.cap_count, other.cap_squares);
  add_samples(size.desc_mean, size.desc_count, other.desc_mean, other.desc_count);
  add_samples(size.kern_mean, size.kern_count, other.kern_mean, other.kern_count);
  part_heights(size);
  return is_complete(size);
}

XheightRecord& best_text_size(const SIZE_SOURCES& sources) {
  const std::array<TEXT_SIZES*, 3> lists{&sources.first, &sources.second, &sources.third};
  const auto samples = [](const XheightRecord& size) {
    return std::max(size.x_mean > 0 ? size.x_count : 0, size.cap_mean > 0 ? size.cap_count : 0);
  };
  XheightRecord* best = nullptr;
  std::size_t level = 0;
  for (; level < lists.size(); ++level) {
    for (XheightRecord* size : *lists[level])
      if (samples(*size) > (best ? samples(*best) : 0)) best = size;
    if (best && samples(*best) >= ENOUGH_SAMPLES) break;
  }
  if (!best) {
    best = new XheightRecord;
    best->x_mean = DEFAULT_X;
    best->x_count = ENOUGH_SAMPLES;
    best->x_squares = DEFAULT_X * DEFAULT_X * ENOUGH_SAMPLES + 1;
    sources.third.append_at_end(best);
  }
  if (!has_few_samples(*best)) return *best;
  for (++level; level < lists.size(); ++level) {
    const bool by_cap = best->x_count < best->cap_count;
    if (fill_text_size(
            *best, by_cap ? nearest_cap(best->cap_mean, *lists[level]) : nearest_xheight(best->x_mean, *lists[level])))
      return *best;
  }
  derive_rest(*best, best->x_count >= ENOUGH_SAMPLES);
  return *best;
}

void fill_from_neighbours(XheightRecord& size, const SIZE_SOURCES& sources) {
  // Without a settled height the size first looks for one that it matches.
  if (is_tentative(size) || (size.x_count == 0 && size.cap_count == 0)) {
    const auto match = [&size](const auto& sizes) {
      if (is_tentative(size)) return xheight_match(size, sizes);
      return size.x_count >= std::max(1, size.cap_count) ? nearest_xheight(size.x_mean, sizes)
                                                         : nearest_cap(size.cap_mean, sizes);
    };
    if (fill_from_each(size, sources, match)) return;
    size.x_count = std::abs(size.x_count);
    size.cap_count = std::abs(size.cap_count);
    if (size.x_count == 0 && size.cap_count == 0 && fill_text_size(size, &best_text_size(sources))) return;
  }
  if (is_complete(size)) return;

  const bool by_x = size.x_count > 0 && (size.x_count >= ENOUGH_SAMPLES || size.x_count > size.cap_count);
  const auto nearest = [&size, by_x](const auto& sizes) {
    return by_x ? nearest_xheight(size.x_mean, sizes) : nearest_cap(size.cap_mean, sizes);
  };
  if (!fill_from_each(size, sources, nearest)) derive_rest(size, by_x);
}

}  // namespace zenk
