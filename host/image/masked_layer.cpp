/*
 * Makes reduced pictures of one side of a mask, and has helpers that fill, mix and smooth grey or
 * colour images in place. CreateLayer lets several threads average the chosen source pixels into a
 * Level of floats, where pixels without any stay unknown. fill_unknown then halves that level down
 * to a single pixel and goes back up, each step giving unknown pixels the colours of the coarser
 * one. fill_from_neighbours works without such levels, spreading known pixels over the image
 * itself in two passes.
 */
#include "host/image/masked_layer.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <utility>
#include <vector>

#include "host/base/bit_rows.h"
#include "host/base/threads.h"
#include "host/image/grey_smoothing.h"
#include "host/image/image_ops.h"

namespace zenk {

namespace {

// The colour means something only where the weight is above 0.
struct Known {
  std::array<f32, 3> colour{};
  f32 weight = 0;  // 0: not known, 1: known
};

struct Level {
  i32 width, height;
  std::vector<Known> pixels;
  Level(i32 w, i32 h) : width(w), height(h), pixels(static_cast<std::size_t>(w) * static_cast<std::size_t>(h)) {}
  Known* row(i32 y) { return pixels.data() + static_cast<std::ptrdiff_t>(y) * width; }
  const Known* row(i32 y) const { return pixels.data() + static_cast<std::ptrdiff_t>(y) * width; }
};

// Means of the chosen pixels, one target row after the other.
template <int CHANNELS>
class MaskedMeans {
 public:
  MaskedMeans(const CImage& mask, const CImage& source, MASK_SIDE side, Level& out)
      : mask_(mask), source_(source), flip_(side == MASK_SIDE::PAPER ? ~u64{0} : 0), out_(out) {
    column_.resize(static_cast<std::size_t>(source.width));
    // The target column of each source column: from 10 to 4 columns they are 0 0 0 1 1 2 2 2 3 3.
    for (i32 x = 0; x < source.width; ++x) column_[x] = static_cast<i32>(i64{x} * out.width / source.width);
  }

  RECERR run() {
    std::array<void*, 8> workers;
    workers.fill(this);
    return ImgStartMultiThreadFunction(&work, std::span(workers).first(ImgEnterMultiThread()));
  }

 private:
  struct Sum {
    // 32 bits hold the sum of 16,843,009 pixels of value 255; one target pixel must not gather
    // more.
    std::array<u32, CHANNELS> colour{};
    u32 count = 0;
  };

  static RECERR work(void* means) {
    auto& self = *static_cast<MaskedMeans*>(means);
    std::vector<Sum> sums(static_cast<std::size_t>(self.out_.width));
    // The shared counter hands each row to one thread, which alone writes it, so no lock is
    // needed. It is not set back: an object can run once.
    for (i32 y; (y = self.next_++) < self.out_.height;) self.make_row(y, sums);
    return ERR_OK;
  }

  void make_row(i32 y, std::vector<Sum>& sums) const {
    const auto first_row = [this](i32 row) { return static_cast<i32>(i64{row} * source_.height / out_.height); };
    std::fill(sums.begin(), sums.end(), Sum{});
    u64 words[MAX_ROW_WORDS];
    // From 10 to 4 rows, target row 1 takes source rows 2 to 4. When enlarging, the range can be
    // empty, and the maximum makes it one row.
    for (i32 from = first_row(y), end = std::max(from + 1, first_row(y + 1)); from < end; ++from) {
      read_bits(mask_.row(from), 0, source_.width, words);
      for (i32 x = 0; x < source_.width; x += 64) {
        // Flipping also sets the bits behind the row's end, which would have pixels read from
        // beyond it. Of a width of 70, the second word keeps 6 bits.
        const u64 chosen = (words[x / 64] ^ flip_) & leading_ones(std::min(64, source_.width - x));
        add_pixels(source_.row(from), x, chosen, sums);
      }
    }
    Known* const to = out_.row(y);
    for (i32 x = 0; x < out_.width; ++x) {
      if (sums[x].count == 0) continue;
      for (int c = 0; c < CHANNELS; ++c)
        to[x].colour[c] = static_cast<f32>(sums[x].colour[c]) / static_cast<f32>(sums[x].count);
      to[x].weight = 1;
    }
  }

  void add_pixels(const u8* row, i32 x, u64 chosen, std::vector<Sum>& sums) const {
    while (chosen) {
      // Takes a run of set bits at a time: 00111010 at the start of a word gives start 2 with
      // length 3, then start 6 with length 1. `chosen` is not 0 here, so the shift stays below 64.
      const int start = std::countl_zero(chosen), length = std::countl_one(chosen << start);
      for (i32 i = x + start; i < x + start + length; ++i) {
        Sum& sum = sums[column_[i]];
        for (int c = 0; c < CHANNELS; ++c) sum.colour[c] += row[i * CHANNELS + c];
        ++sum.count;
      }
      chosen &= ~(leading_ones(length) >> start);
    }
  }

  const CImage& mask_;
  const CImage& source_;
  const u64 flip_;
  Level& out_;
  std::vector<i32> column_;
  std::atomic<i32> next_ = 0;
};

Level halved(const Level& fine) {
  Level coarse((fine.width + 1) / 2, (fine.height + 1) / 2);
  for (i32 y = 0; y < coarse.height; ++y)
    for (i32 x = 0; x < coarse.width; ++x) {
      Known& mean = coarse.row(y)[x];
      for (i32 dy = 0; dy < 2 && 2 * y + dy < fine.height; ++dy)
        for (i32 dx = 0; dx < 2 && 2 * x + dx < fine.width; ++dx) {
          const Known& part = fine.row(2 * y + dy)[2 * x + dx];
          for (int c = 0; c < 3; ++c) mean.colour[c] += part.weight * part.colour[c];
          // Unknown pixels add nothing: 100 and 200 beside two unknown ones make 300 / 2 = 150.
          mean.weight += part.weight;
        }
      if (mean.weight == 0) continue;
      for (f32& value : mean.colour) value /= mean.weight;
      // Without this limit, a block with four known pixels would outweigh one with a single known
      // pixel in the next level.
      mean.weight = std::min(mean.weight, 1.0f);
    }
  return coarse;
}

// Gives the unknown pixels the colours of the coarser level, smoothly.
void fill_from(const Level& coarse, Level& fine) {
  // The centre of a fine pixel lies a quarter of a coarse pixel away from that of the coarse one
  // above it, hence 3/4 and 1/4 in each direction.
  constexpr f32 NEAR = 0.75f, FAR = 0.25f;
  // The second nearest coarse pixel lies on the side of the fine one: 4 looks to 1, 5 to 3. At the
  // edges it is the nearest itself.
  const auto neighbour = [](i32 at, i32 size) { return std::clamp(at / 2 + (at % 2 ? 1 : -1), 0, size - 1); };
  for (i32 y = 0; y < fine.height; ++y) {
    const Known* const near_row = coarse.row(y / 2);
    const Known* const far_row = coarse.row(neighbour(y, coarse.height));
    for (i32 x = 0; x < fine.width; ++x) {
      Known& pixel = fine.row(y)[x];
      if (pixel.weight > 0) continue;
      const i32 near = x / 2, far = neighbour(x, coarse.width);
      for (int c = 0; c < 3; ++c)
        pixel.colour[c] = NEAR * (NEAR * near_row[near].colour[c] + FAR * near_row[far].colour[c]) +
                          FAR * (NEAR * far_row[near].colour[c] + FAR * far_row[far].colour[c]);
      pixel.weight = 1;
    }
  }
}

void fill_unknown(Level& image) {
  constexpr f32 MIDDLE_GREY = 128;
  std::vector<Level> levels;
  // A level of 5 x 3 is followed by 3 x 2, 2 x 1 and 1 x 1. Growing the vector may move its
  // levels, so `last` is set anew after each push.
  for (const Level* last = &image; last->width > 1 || last->height > 1; last = &levels.back())
    levels.push_back(halved(*last));
  Level& top = levels.empty() ? image : levels.back();
  // The single pixel is unknown only if nothing was known anywhere; its grey then spreads to all.
  if (top.pixels[0].weight == 0) top.pixels[0] = {{MIDDLE_GREY, MIDDLE_GREY, MIDDLE_GREY}, 1};
  // From coarse to fine, since fill_from takes every coarse pixel as filled.
  for (std::size_t i = levels.size(); i-- > 0;) fill_from(levels[i], i > 0 ? levels[i - 1] : image);
}

}  // namespace

RECERR CreateLayer(const CImage& mask, const CImage& source, tagSIZE size, MASK_SIDE side, CImage& out) {
  const bool fits = mask.bpp == 1 && mask.width == source.width && mask.height == source.height;
  if (source.empty() || !fits || source.bpp == 1) return SetImgErrorCode(ERR_NO_IMAGE);
  CImage made;
  // Keeps the size on paper: 300 dpi at 2480 pixels become 75 at 620.
  const auto resolution = [](i32 dpi, i32 from, i32 to) {
    return std::max<i32>(1, static_cast<i32>(i64{dpi} * to / from));
  };
  if (!made.Create(size.cx, size.cy, resolution(source.x_res, source.width, size.cx),
                   resolution(source.y_res, source.height, size.cy), source.bpp))
    return GetImgErrorCode();
  Level level(size.cx, size.cy);
  const RECERR code = source.bpp == 8 ? MaskedMeans<1>(mask, source, side, level).run()
                                      : MaskedMeans<3>(mask, source, side, level).run();
  if (code) return code;
  fill_unknown(level);
  const int channels = source.bpp / 8;
  for (i32 y = 0; y < size.cy; ++y) {
    u8* to = made.row(y);
    for (i32 x = 0; x < size.cx; ++x)
      for (int c = 0; c < channels; ++c) *to++ = static_cast<u8>(level.row(y)[x].colour[c] + 0.5f);
  }
  out = std::move(made);
  return ERR_OK;
}

RECERR fill_from_neighbours(CImage& image, CImage& known) {
  constexpr u8 MIDDLE_GREY = 128;
  const bool fits = known.bpp == 1 && known.width == image.width && known.height == image.height;
  if (image.empty() || !fits || image.bpp == 1) return SetImgErrorCode(ERR_NO_IMAGE);
  const i32 bytes = image.bpp / 8;
  if (IsImgEmpty(known)) {
    for (i32 y = 0; y < image.height; ++y) std::fill_n(image.row(y), image.width * bytes, MIDDLE_GREY);
    return ERR_OK;
  }
  const auto fill = [&](i32 x, i32 y) {
    if (known.GetPixel(x, y)) return;
    std::array<const u8*, 4> beside;
    u32 count = 0;
    for (const auto& [to_x, to_y] : {std::pair(x, y - 1), {x, y + 1}, {x - 1, y}, {x + 1, y}})
      if (known.GetPixel(to_x, to_y)) beside[count++] = image.row(to_y) + to_x * bytes;
    if (count == 0) return;
    for (i32 c = 0; c < bytes; ++c) {
      // Half the count rounds to the nearest: 10 and 11 give (1 + 21) / 2 = 11.
      u32 sum = count / 2;
      for (u32 i = 0; i < count; ++i) sum += beside[i][c];
      image.row(y)[x * bytes + c] = static_cast<u8>(sum / count);
    }
    // Marked at once, so that the next pixel of the same pass can build on it.
    known.row(y)[x / 8] |= static_cast<u8>(0x80 >> x % 8);
  };
  // Back and forth; what lies above the first known pixel is reached from below.
  for (const bool upwards : {false, true})
    for (i32 i = 0; i < image.height; ++i)
      for (i32 j = 0; j < image.width; ++j) {
        const i32 y = upwards ? image.height - 1 - i : i;
        // Neighbouring rows run in opposite directions, and each row runs the other way in the
        // second pass. So pixels that came before the first known one in its row are reached too.
        fill((y % 2 != 0) != upwards ? image.width - 1 - j : j, y);
      }
  return ERR_OK;
}

RECERR MergeImages(CImage& image, i32 weight, const CImage& other, i32 other_weight) {
  constexpr i32 WHOLE = 1024;
  const bool fits = image.width == other.width && image.height == other.height && image.bpp == other.bpp;
  if (image.empty() || !fits || image.bpp == 1) return SetImgErrorCode(ERR_NO_IMAGE);
  for (i32 y = 0; y < image.height; ++y) {
    u8* const to = image.row(y);
    // Weights that add up to 1024 keep the brightness: 512 and 512 make 150 of 100 and 201.
    // Others, even negative ones, are cut off at 0 and 255.
    for (i32 i = 0; i < image.width * image.bpp / 8; ++i)
      to[i] = static_cast<u8>(std::clamp((weight * to[i] + other_weight * other.row(y)[i]) / WHOLE, 0, 255));
  }
  return ERR_OK;
}

RECERR Bilateral(CImage& image, f32 noise) {
  constexpr int ROUNDS = 3;
  if (image.empty() || image.bpp == 1) return SetImgErrorCode(ERR_NO_IMAGE);
  const int channels = image.bpp / 8;
  CImage plane;
  // Channels are smoothed one by one as grey planes, each round starting from the result of the
  // one before.
  for (int c = 0; c < channels; ++c) {
    if (!plane.Create(image.width, image.height, image.x_res, image.y_res, 8)) return GetImgErrorCode();
    for (i32 y = 0; y < image.height; ++y)
      for (i32 x = 0; x < image.width; ++x) plane.row(y)[x] = image.row(y)[x * channels + c];
    for (int i = 0; i < ROUNDS; ++i)
      if (!smooth_grey(plane, noise, plane)) return GetImgErrorCode();
    for (i32 y = 0; y < image.height; ++y)
      for (i32 x = 0; x < image.width; ++x) image.row(y)[x * channels + c] = plane.row(y)[x];
  }
  return ERR_OK;
}

}  // namespace zenk
