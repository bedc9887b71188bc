// Counting ink, finding its runs, and joining two images pixel by pixel. Everything works on words of 64 pixels.
#include <algorithm>

#include "host/base/bit_rows.h"
#include "host/image/image_ops.h"

namespace zenk {
namespace {

// Gives `use(words, y)` each row of an area of a 1-bit image.
template <class F>
void for_each_row(const CImage& image, const tagRECT& area, F use) {
  // One buffer serves every row, so `use` must finish with the words before it returns, and the
  // area must fit into MAX_ROW_WORDS of them.
  u64 words[MAX_ROW_WORDS];
  for (i32 y = area.top; y < area.bottom; ++y) {
    read_bits(image.row(y), area.left, area.width(), words);
    use(words, y);
  }
}

template <class F>
RECERR join(CImage& target, const CImage& other, F operation) {
  if (target.empty() || other.empty() || target.bpp != 1 || other.bpp != 1) return SetImgErrorCode(ERR_NO_IMAGE);
  // Pixels of the target outside the common area stay as they are, even for an AND.
  const tagRECT common = intersection(target.bounds(), other.bounds());
  u64 mine[MAX_ROW_WORDS];
  for_each_row(other, common, [&](const u64* words, i32 y) {
    read_bits(target.row(y), 0, common.right, mine);
    for (i32 i = 0; i < words_for(common.right); ++i) mine[i] = operation(mine[i], words[i]);
    write_bits(target.row(y), 0, common.right, mine);
  });
  return ERR_OK;
}

}  // namespace

int GetRuns(const PIXELS& image, i32 row, i32 x_from, i32 x_to, int max_runs, i16 (*runs)[2]) {
  x_from = std::max(x_from, 0), x_to = std::min(x_to, image.x_size());
  if (image.empty() || image.bits_per_pixel() != 1 || row < 0 || row >= image.y_size() || x_from >= x_to) return 0;
  u64 words[MAX_ROW_WORDS];
  const i32 count = x_to - x_from;
  read_bits(image.image_data(0, row), x_from, count, words);
  int found = 0;
  for_each_run(words, words_for(count), [&](i32 from, i32 to) {
    // Stops before the first write when max_runs is 0; otherwise the return below ends the walk
    // once `runs` is full.
    if (found == max_runs) return false;
    runs[found][0] = static_cast<i16>(x_from + from);
    // Ends are exclusive and cut to x_to. With x_from 10, a run from 3 to 7 in the words becomes
    // 13 to 17.
    runs[found][1] = static_cast<i16>(std::min(x_from + to, x_to));
    return ++found < max_runs;
  });
  return found;
}

RECERR ImageHistogram(const CImage& image, const tagRECT* area, u32* counts) {
  if (image.bpp > 8) return SetImgErrorCode(ERR_NO_IMAGE);
  // Cleared before the area is checked, so an empty area fails with zeros in `counts`, while more
  // than 8 bits per pixel leave it untouched. The caller needs room for 2 entries at 1 bit, else
  // for 256.
  std::fill_n(counts, image.bpp == 1 ? 2 : 256, 0);
  const tagRECT cut = area ? intersection(*area, image.bounds()) : image.bounds();
  if (image.empty() || cut.is_empty()) return SetImgErrorCode(ERR_NO_IMAGE);
  if (image.bpp == 1) {
    for_each_row(image, cut, [&](const u64* words, i32) {
      for (i32 i = 0; i < words_for(cut.width()); ++i) counts[1] += static_cast<u32>(count_ink(words[i]));
    });
    // Paper is what ink leaves of the area: 100 by 20 pixels with 300 of ink give 1700. The
    // product is taken in 64 bits so that it cannot overflow.
    counts[0] = static_cast<u32>(i64{cut.width()} * cut.height() - counts[1]);
  } else {
    // Neighbours tend to be equal, and a count must be stored before it can grow again: they take turns.
    u32 parts[4][256] = {};
    for (i32 y = cut.top; y < cut.bottom; ++y) {
      const u8* row = image.row(y);
      for (i32 x = cut.left; x < cut.right; ++x) ++parts[x & 3][row[x]];
    }
    for (int i = 0; i < 256; ++i) counts[i] = parts[0][i] + parts[1][i] + parts[2][i] + parts[3][i];
  }
  return ERR_OK;
}

std::vector<u32> ImageProfileH(const CImage& image) {
  // Images that are not 1-bit get a zero for each column, not an empty profile.
  std::vector<u32> profile(static_cast<std::size_t>(image.width));
  if (image.empty() || image.bpp != 1) return profile;
  for_each_row(image, image.bounds(), [&](const u64* words, i32) {
    for (i32 i = 0; i < words_for(image.width); ++i)
      for (u64 word = words[i]; word;) {
        const int bit = std::countl_zero(word);
        // Clears the leftmost ink pixel just found, so the loop runs once for each ink pixel and
        // skips paper. Bit 5 of word 1 counts for column 69.
        word ^= u64{1} << 63 >> bit;
        ++profile[i * 64 + bit];
      }
  });
  return profile;
}

bool IsImgEmpty(const CImage& image) {
  if (image.empty()) return true;
  const u8 paper = image.bpp == 1 ? 0 : 255;
  // At 1 bit a width of 20 has 2 whole bytes; the 4 pixels left over are tested apart.
  const i32 whole_bytes = image.width * image.bpp / 8;
  for (i32 y = 0; y < image.height; ++y) {
    const u8* row = image.row(y);
    if (std::any_of(row, row + whole_bytes, [paper](u8 byte) { return byte != paper; })) return false;
    // The shift drops the padding bits, which may hold anything: for a width of 20 it is 4, and
    // the upper 4 bits remain.
    if (image.bpp == 1 && image.width % 8 && row[whole_bytes] >> (8 - image.width % 8)) return false;
  }
  return true;
}

RECERR AndImgs(CImage& target, const CImage& other) {
  return join(target, other, [](u64 a, u64 b) { return a & b; });
}
RECERR OrImgs(CImage& target, const CImage& other) {
  return join(target, other, [](u64 a, u64 b) { return a | b; });
}
RECERR XorImgs(CImage& target, const CImage& other) {
  return join(target, other, [](u64 a, u64 b) { return a ^ b; });
}

RECERR ImageInvert(CImage& image) {
  if (image.empty()) return SetImgErrorCode(ERR_NO_IMAGE);
  image.InvertRect(nullptr);
  return ERR_OK;
}

}  // namespace zenk
