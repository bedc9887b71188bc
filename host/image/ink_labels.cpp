#include "host/image/ink_labels.h"

#include <algorithm>
#include <utility>

#include "host/base/bit_rows.h"

namespace zenk {
namespace {

struct RUN {
  i32 from, to;
  u32 piece;
};

// Calls use(y, run) for each run of ink, row by row. A piece that begins takes the next free number, and join(a, b)
// tells the one with which two pieces that meet go on. Which numbers are given depends on the image alone.
template <class JOIN, class USE>
void label_runs(const CImage& ink, JOIN join, USE use) {
  const i32 words = words_for(ink.width);
  std::vector<u64> row(static_cast<std::size_t>(words));
  std::vector<RUN> above, runs;
  u32 next_number = 0;
  for (i32 y = 0; y < ink.height; ++y) {
    read_bits(ink.row(y), 0, ink.width, row.data());
    runs.clear();
    auto near = above.begin();  // those before it end too far left
    for_each_run(row.data(), words, [&](i32 from, i32 to) {
      while (near != above.end() && near->to < from) ++near;
      const auto touches = [&](auto run) { return run != above.end() && run->from <= to; };
      u32 piece = touches(near) ? near->piece : next_number++;
      if (touches(near))
        for (auto other = near + 1; touches(other); ++other)
          if (other->piece != piece) piece = join(piece, other->piece);
      runs.push_back({from, to, piece});
      use(y, runs.back());
      return true;
    });
    std::swap(above, runs);
  }
}

// The bytes of a run, and its bits in the first and the last one.
struct RUN_BYTES {
  i32 first, last;
  u8 head, tail;

  explicit RUN_BYTES(const RUN& run)
      : first(run.from / 8),
        last((run.to - 1) / 8),
        head(static_cast<u8>(0xff >> run.from % 8)),
        tail(static_cast<u8>(0xff80 >> (run.to - 1) % 8)) {}
};

bool has_ink(const u8* row, const RUN& run) {
  const RUN_BYTES at(run);
  if (at.first == at.last) return row[at.first] & at.head & at.tail;
  const auto is_set = [](u8 byte) { return byte != 0; };
  return row[at.first] & at.head || row[at.last] & at.tail || std::any_of(row + at.first + 1, row + at.last, is_set);
}

void draw_run(const RUN& run, u8* row) {
  const RUN_BYTES at(run);
  if (at.first == at.last) {
    row[at.first] |= at.head & at.tail;
    return;
  }
  row[at.first] |= at.head, row[at.last] |= at.tail;
  std::fill(row + at.first + 1, row + at.last, u8{0xff});
}

tagRECT around_both(const tagRECT& a, const tagRECT& b) {
  return {std::min(a.left, b.left), std::min(a.top, b.top), std::max(a.right, b.right), std::max(a.bottom, b.bottom)};
}

}  // namespace

INK_LABELS::INK_LABELS(const CImage& ink, const CImage* seeds) : ink_(ink) {
  constexpr tagRECT NOTHING{MAX_IMAGE_SIDE, MAX_IMAGE_SIDE, 0, 0};
  const auto find = [this](u32 piece) {
    while (joined_[piece] != piece) piece = joined_[piece] = joined_[joined_[piece]];
    return piece;
  };
  const auto join = [&](u32 a, u32 b) {
    a = find(a), b = find(b);
    return joined_[std::max(a, b)] = std::min(a, b);
  };
  label_runs(ink, join, [&](i32 y, const RUN& run) {
    if (run.piece == joined_.size()) {
      joined_.push_back(run.piece);
      pieces_.push_back({NOTHING, !seeds});
    }
    PIECE& piece = pieces_[run.piece];
    piece.box = around_both(piece.box, {run.from, y, run.to, y + 1});
    piece.counts = piece.counts || has_ink(seeds->row(y), run);
  });
  for (u32 number = 0; number < joined_.size(); ++number) {
    const u32 piece = joined_[number] = joined_[joined_[number]];  // always a lower number, which is settled
    if (piece == number) continue;
    PIECE &whole = pieces_[piece], &part = pieces_[number];
    whole = {around_both(whole.box, part.box), whole.counts || part.counts};
    part = {NOTHING, false};
  }
}

std::vector<tagRECT> INK_LABELS::boxes() const {
  std::vector<tagRECT> boxes;
  for (const PIECE& piece : pieces_)
    if (piece.counts) boxes.push_back(piece.box);
  return boxes;
}

bool INK_LABELS::draw(CImage& out) const {
  CImage drawn;
  if (!drawn.Create(ink_.width, ink_.height, ink_.x_res, ink_.y_res, 1)) return false;
  const auto first = [](u32 a, u32) { return a; };  // all numbers of a piece lead to it by now
  label_runs(ink_, first, [&](i32 y, const RUN& run) {
    if (pieces_[joined_[run.piece]].counts) draw_run(run, drawn.row(y));
  });
  out = std::move(drawn);
  return true;
}

}  // namespace zenk
