// Cutting and scaling images: the stretch modes of GetImageArea.
//
// The modes that choose a pixel (0 nearest, 1 darkest, 2 lightest) divide the source into one cell for each target
// pixel; mode 3 weighs source pixels by the area they cover, or interpolates where the image grows. Work is linear in
// the source's pixels, for 1-bit images in its words.
#include <algorithm>
#include <new>
#include <span>
#include <vector>

#include "host/base/bit_rows.h"
#include "host/image/image.h"

namespace zenk {
namespace {

enum StretchMode { NEAREST_PIXEL = 0, KEEP_INK = 1, LOSE_INK = 2, AREA_MEAN = 3 };

// The source pixels [start, end) of each target pixel; none is empty.
struct Cell {
  i32 start, end;
};
std::vector<Cell> divide(i32 source, i32 target) {
  std::vector<Cell> cells(static_cast<std::size_t>(target));
  for (i32 i = 0; i < target; ++i) {
    const i32 start = static_cast<i32>(i64{i} * source / target);
    cells[i] = {start, std::max(start + 1, static_cast<i32>((i64{i} + 1) * source / target))};
  }
  return cells;
}

bool any_bit(const u64* words, Cell cell) {
  const i32 first = cell.start / 64, last = (cell.end - 1) / 64;
  const u64 from = ~u64{0} >> (cell.start % 64), to = leading_ones((cell.end - 1) % 64 + 1);
  if (first == last) return words[first] & from & to;
  u64 found = (words[first] & from) | (words[last] & to);
  for (i32 i = first + 1; i < last; ++i) found |= words[i];
  return found;
}

// To lose ink is to keep paper, so that mode works on the complement.
void choose_bits(const CImage& source, const tagRECT& area, int mode, CImage& out) {
  std::vector<Cell> columns = divide(area.width(), out.width), rows = divide(area.height(), out.height);
  if (mode == NEAREST_PIXEL) {
    for (Cell& c : columns) c.end = c.start + 1;
    for (Cell& r : rows) r.end = r.start + 1;
  }
  const u64 flip = mode == LOSE_INK ? ~u64{0} : 0;
  const i32 word_count = words_for(area.width());
  u64 row[MAX_ROW_WORDS], joined[MAX_ROW_WORDS], target[MAX_ROW_WORDS];
  for (i32 y = 0; y < out.height; ++y) {
    std::fill_n(joined, word_count, 0);
    for (i32 from = rows[y].start; from < rows[y].end; ++from) {
      read_bits(source.row(area.top + from), area.left, area.width(), row);
      for (i32 i = 0; i < word_count; ++i) joined[i] |= row[i] ^ flip;
    }
    for (i32 x = 0; x < out.width; x += 64) {
      const i32 count = std::min(64, out.width - x);
      u64 word = 0;
      for (i32 i = 0; i < count; ++i) word = word << 1 | static_cast<u64>(any_bit(joined, columns[x + i]));
      target[x / 64] = (word << (64 - count)) ^ (flip & leading_ones(count));
    }
    write_bits(out.row(y), 0, out.width, target);
  }
}

void choose_bytes(const CImage& source, const tagRECT& area, int mode, CImage& out) {
  const std::vector<Cell> columns = divide(area.width(), out.width), rows = divide(area.height(), out.height);
  const i32 channels = source.bpp / 8;
  const std::size_t bytes = static_cast<std::size_t>(area.width()) * channels;
  const auto choose = [mode](u8 a, u8 b) { return mode == KEEP_INK ? std::min(a, b) : std::max(a, b); };
  std::vector<u8> joined(bytes);
  for (i32 y = 0; y < out.height; ++y) {
    const u8* from = source.row(area.top + rows[y].start) + area.left * channels;
    if (mode != NEAREST_PIXEL && rows[y].end > rows[y].start + 1) {
      std::copy_n(from, bytes, joined.data());
      for (i32 i = rows[y].start + 1; i < rows[y].end; ++i) {
        const u8* next = source.row(area.top + i) + area.left * channels;
        for (std::size_t k = 0; k < bytes; ++k) joined[k] = choose(joined[k], next[k]);
      }
      from = joined.data();
    }
    u8* to = out.row(y);
    for (const Cell& cell : columns) {
      for (i32 c = 0; c < channels; ++c) {
        u8 value = from[cell.start * channels + c];
        if (mode != NEAREST_PIXEL)
          for (i32 x = cell.start + 1; x < cell.end; ++x) value = choose(value, from[x * channels + c]);
        *to++ = value;
      }
    }
  }
}

// What each target pixel takes from the source pixels of one axis: `weights` of the pixels from `first` on.
struct Mix {
  i32 first = 0;
  std::span<const u32> weights;
};
class MixTable {
 public:
  MixTable(i32 source, i32 target) : mixes_(static_cast<std::size_t>(target)) {
    const bool grows = target > source;
    weights_.reserve(grows ? 2 * static_cast<std::size_t>(target) : static_cast<std::size_t>(source) + 2 * target);
    total_ = grows ? 2 * target : source;
    for (i32 i = 0; i < target; ++i) grows ? interpolate(i, source, target) : weigh_by_overlap(i, source, target);
  }
  const Mix& operator[](i32 i) const { return mixes_[i]; }
  i32 total() const { return total_; }  // sum of the weights of every target pixel

 private:
  // In units of 1 / target of a source pixel, so that all numbers are whole.
  void weigh_by_overlap(i32 i, i32 source, i32 target) {
    const i64 start = i64{i} * source, end = start + source;
    const std::size_t begin = weights_.size();
    const i32 first = static_cast<i32>(start / target);
    for (i64 k = first; k * target < end; ++k)
      weights_.push_back(static_cast<u32>(std::min(end, (k + 1) * target) - std::max(start, k * target)));
    mixes_[i] = {first, {weights_.data() + begin, weights_.size() - begin}};
  }
  // Between the two source pixels whose centres lie round the target pixel's centre, in units of 1 / (2 * target).
  void interpolate(i32 i, i32 source, i32 target) {
    const i64 unit = 2 * i64{target};
    const i64 centre = std::clamp<i64>((2 * i64{i} + 1) * source - target, 0, (source - 1) * unit);
    const i32 first = static_cast<i32>(centre / unit);
    const std::size_t begin = weights_.size();
    weights_.push_back(static_cast<u32>(unit - centre % unit));
    if (centre % unit) weights_.push_back(static_cast<u32>(centre % unit));
    mixes_[i] = {first, {weights_.data() + begin, weights_.size() - begin}};
  }

  std::vector<Mix> mixes_;
  std::vector<u32> weights_;  // reserved whole: the mixes point into it
  i32 total_ = 0;
};

// Grey values of a piece of a 1-bit row, ink 0 and paper 255.
void expand_bits(const u8* row, i32 x, i32 count, u8* grey) {
  u64 words[MAX_ROW_WORDS];
  read_bits(row, x, count, words);
  for (i32 i = 0; i < count; ++i) grey[i] = words[i / 64] << (i % 64) >> 63 ? 0 : 255;
}

void mix_area(const CImage& source, const tagRECT& area, CImage& out) {
  const MixTable columns(area.width(), out.width), rows(area.height(), out.height);
  const i32 channels = out.bpp / 8;
  const std::size_t bytes = static_cast<std::size_t>(area.width()) * channels;
  const f64 scale = 1.0 / (static_cast<f64>(columns.total()) * rows.total());
  std::vector<u8> grey(source.bpp == 1 ? bytes : 0);
  std::vector<u32> sums(bytes);
  for (i32 y = 0; y < out.height; ++y) {
    std::fill(sums.begin(), sums.end(), 0);
    i32 from_y = area.top + rows[y].first;
    for (const u32 weight : rows[y].weights) {
      const u8* from = source.row(from_y++);
      if (source.bpp == 1) {
        expand_bits(from, area.left, area.width(), grey.data());
        from = grey.data();
      } else {
        from += area.left * channels;
      }
      for (std::size_t i = 0; i < bytes; ++i) sums[i] += weight * from[i];
    }
    u8* to = out.row(y);
    for (i32 x = 0; x < out.width; ++x) {
      for (i32 c = 0; c < channels; ++c) {
        u64 sum = 0;
        const u32* from = sums.data() + columns[x].first * channels + c;
        for (const u32 weight : columns[x].weights) sum += u64{weight} * *from, from += channels;
        *to++ = static_cast<u8>(static_cast<f64>(sum) * scale + 0.5);
      }
    }
  }
}

}  // namespace

bool CImage::GetImageArea(CImage& out, const tagRECT* area, const tagSIZE* size, int stretch) const {
  const tagRECT cut = area ? intersection(*area, bounds()) : bounds();
  if (empty() || cut.is_empty()) return SetImgErrorCode(ERR_NO_IMAGE), false;
  const tagSIZE target = size ? *size : tagSIZE{cut.width(), cut.height()};
  const bool scales = target != tagSIZE{cut.width(), cut.height()};
  if (stretch < NEAREST_PIXEL || stretch > AREA_MEAN || !palette_.empty()) stretch = NEAREST_PIXEL;
  try {
    CImage result;
    if (!result.Create(target.cx, target.cy, x_res, y_res, stretch == AREA_MEAN && bpp == 1 ? 8 : bpp)) return false;
    if (stretch == AREA_MEAN && (scales || bpp == 1)) {
      mix_area(*this, cut, result);
    } else if (!scales) {
      result.CopyRect(*this, &cut, {0, 0});
    } else if (bpp == 1) {
      choose_bits(*this, cut, stretch, result);
    } else {
      choose_bytes(*this, cut, stretch, result);
    }
    result.palette_ = palette_;
    out = std::move(result);
    return true;
  } catch (const std::bad_alloc&) {
    return SetImgErrorCode(ERR_NO_MEMORY), false;
  }
}

}  // namespace zenk
