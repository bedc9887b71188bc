#include "host/image/ink_bricks.h"

#include <algorithm>
#include <vector>

#include "host/base/wide_code.h"

namespace zenk {
namespace {

constexpr i32 WORD = 32;  // pixels, the leftmost one in the highest bit

// The words that begin `shift` pixels further.
ZENK_WIDE void move_words(const u32* words, i32 shift, std::size_t count, u32* __restrict out) {
  for (std::size_t i = 0; i < count; ++i) out[i] = words[i] << shift | words[i + 1] >> 1 >> (WORD - 1 - shift);
}

// Whether there is ink at a pixel or at the one that lies `shift` pixels behind that of `further`, or at both.
template <bool BOTH>
ZENK_WIDE void join_words(const u32* words, const u32* further, i32 shift, std::size_t count, u32* __restrict out) {
  for (std::size_t i = 0; i < count; ++i) {
    const u32 other = further[i] << shift | further[i + 1] >> 1 >> (WORD - 1 - shift);
    out[i] = BOTH ? words[i] & other : words[i] | other;
  }
}

// An image as one long row of pixels, with so much paper between and around its rows that none reaches another.
class BRICK_WORK {
 public:
  BRICK_WORK(PIX* ink, i32 width, i32 height)
      : ink_(ink),
        columns_(width),
        rows_(height),
        stride_((pixGetWidth(ink) + 2 * width) / WORD + 2),
        begin_(WORD * stride_ * (2 * height + 1)) {
    const i64 rows = pixGetHeight(ink) + 4 * i64{height} + 2;
    words_.resize(static_cast<std::size_t>(rows * stride_)), joined_ = words_;
    const i32 from_words = pixGetWpl(ink);
    for (i32 y = 0; y < pixGetHeight(ink); ++y) {
      const l_uint32* const from = pixGetData(ink) + static_cast<std::ptrdiff_t>(y) * from_words;
      u32* const to = words_.data() + begin_ / WORD + y * stride_;
      std::copy_n(from, from_words, to);
      to[from_words - 1] &= last_word();
    }
  }

  void grow() {
    fold<false>();
    begin_ -= columns_ - 1 - columns_ / 2 + (rows_ - 1 - rows_ / 2) * WORD * stride_;
  }
  void wear() {
    fold<true>();
    begin_ -= columns_ / 2 + rows_ / 2 * WORD * stride_;
  }

  PixPtr image() const {
    PixPtr result = checked(pixCreateTemplateNoInit(ink_));
    const i32 words = pixGetWpl(ink_), shift = static_cast<i32>(begin_ % WORD);
    for (i32 y = 0; y < pixGetHeight(ink_); ++y) {
      const u32* const from = words_.data() + begin_ / WORD + y * stride_;
      l_uint32* const to = pixGetData(result.get()) + static_cast<std::ptrdiff_t>(y) * words;
      move_words(from, shift, static_cast<std::size_t>(words), to);
      to[words - 1] &= last_word();
    }
    return result;
  }

 private:
  u32 last_word() const { return ~u32{0} << (WORD - 1 - (pixGetWidth(ink_) - 1) % WORD); }

  // Each pixel gets what the rectangle holds that begins there.
  template <bool BOTH>
  void fold() {
    fold<BOTH>(columns_, 1);
    fold<BOTH>(rows_, WORD * stride_);
  }
  template <bool BOTH>
  void fold(i32 size, i64 apart) {
    for (i32 have = 1, more = 0; have < size; have += more) {
      more = std::min(have, size - have);
      const i64 pixels = more * apart;
      const std::size_t further = static_cast<std::size_t>(pixels / WORD), count = words_.size() - further - 1;
      join_words<BOTH>(words_.data(), words_.data() + further, static_cast<i32>(pixels % WORD), count, joined_.data());
      std::fill(joined_.begin() + static_cast<std::ptrdiff_t>(count), joined_.end(), 0);  // paper
      std::swap(words_, joined_);
    }
  }

  PIX* ink_;
  i32 columns_, rows_;  // of the rectangle
  i64 stride_;          // words
  i64 begin_;           // where the first pixel of the image is
  std::vector<u32> words_, joined_;
};

}  // namespace

PixPtr grow_ink(PIX* ink, i32 width, i32 height) {
  BRICK_WORK work(ink, width, height);
  work.grow();
  return work.image();
}

PixPtr wear_ink(PIX* ink, i32 width, i32 height) {
  BRICK_WORK work(ink, width, height);
  work.wear();
  return work.image();
}

PixPtr open_ink(PIX* ink, i32 width, i32 height) {
  BRICK_WORK work(ink, width, height);
  work.wear();
  work.grow();
  return work.image();
}

PixPtr close_ink(PIX* ink, i32 width, i32 height) {
  BRICK_WORK work(ink, width, height);
  work.grow();
  work.wear();
  return work.image();
}

}  // namespace zenk
