#include "host/text/glyph_crumbs.h"

#include <algorithm>
#include <numeric>

#include "host/base/bit_rows.h"
#include "host/base/scratch.h"

namespace zenk {
namespace {

struct Run {
  i32 y = 0, from = 0, to = 0;
  i32 piece = 0;  // another run of the same piece; its first run names itself
};

// The glyph's ink row by row, each run with the piece that it belongs to. Pixels that meet at a corner hang together.
class Pieces {
  static constexpr size_t USUAL_RUNS = 160;
  SCRATCH<USUAL_RUNS*(sizeof(Run) + sizeof(i32))> scratch_;

 public:
  explicit Pieces(const LetterImage& glyph) {
    u64 words[MAX_ROW_WORDS];
    runs.reserve(USUAL_RUNS);
    size_t above = 0;  // the first run of the row before that reaches so far to the right
    for (i32 y = 0; y < glyph.height; ++y) {
      const size_t row = runs.size();
      read_bits(glyph.rows + static_cast<std::ptrdiff_t>(y) * glyph.stride, 0, glyph.width, words);
      for_each_run(words, words_for(glyph.width), [&](i32 from, i32 to) {
        const i32 number = static_cast<i32>(runs.size());
        runs.push_back({y, from, to, number});
        while (above < row && runs[above].to < from) ++above;
        for (size_t i = above; i < row && runs[i].from <= to; ++i) join(static_cast<i32>(i), number);
        return true;
      });
      above = row;
    }
    sizes.resize(runs.size());
    for (Run& run : runs) {
      run.piece = first_of(run.piece);
      sizes[static_cast<size_t>(run.piece)] += run.to - run.from;
    }
  }

  std::pmr::vector<Run> runs{scratch_.memory()};
  std::pmr::vector<i32> sizes{scratch_.memory()};  // pixels of each piece, at the place of its first run; else 0

 private:
  i32 first_of(i32 run) {
    while (runs[static_cast<size_t>(run)].piece != run) {
      i32& piece = runs[static_cast<size_t>(run)].piece;
      run = piece = runs[static_cast<size_t>(piece)].piece;
    }
    return run;
  }
  void join(i32 a, i32 b) {
    a = first_of(a), b = first_of(b);
    runs[static_cast<size_t>(std::max(a, b))].piece = std::min(a, b);
  }
};

}  // namespace

CleanGlyph::CleanGlyph(const LetterImage& glyph) {
  constexpr i32 CRUMB_SHARE = 20;  // a crumb has less than one part in so many of the ink
  const Pieces pieces(glyph);
  const i32 ink = std::accumulate(pieces.sizes.begin(), pieces.sizes.end(), 0);
  const auto is_crumb = [&](i32 size) { return size > 0 && size * CRUMB_SHARE < ink; };
  if (std::none_of(pieces.sizes.begin(), pieces.sizes.end(), is_crumb)) return;
  const auto stays = [&](const Run& run) { return !is_crumb(pieces.sizes[static_cast<size_t>(run.piece)]); };
  i32 left = glyph.width, right = 0, top = glyph.height, bottom = 0;
  for (const Run& run : pieces.runs)
    if (stays(run)) {
      left = std::min(left, run.from), right = std::max(right, run.to);
      top = std::min(top, run.y), bottom = run.y + 1;
    }
  if (left >= right) return;  // nothing but crumbs
  const i32 stride = (right - left + 7) / 8;
  rows_.resize(static_cast<size_t>(stride) * static_cast<size_t>(bottom - top));
  for (const Run& run : pieces.runs) {
    if (!stays(run)) continue;
    u8* const row = &rows_[static_cast<size_t>((run.y - top) * stride)];
    for (i32 x = run.from - left; x < run.to - left; ++x) row[x / 8] |= static_cast<u8>(0x80 >> x % 8);
  }
  image_ = glyph;
  image_.width = right - left, image_.height = bottom - top, image_.stride = stride;
  image_.rows = rows_.data(), image_.baseline -= static_cast<f32>(top);
}

}  // namespace zenk
