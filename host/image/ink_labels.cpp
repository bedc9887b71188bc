/*
 * Finds the connected pieces of ink in a 1-bit image, diagonal contact included, and can draw them
 * again. The constructor walks the rows once: label_row numbers each run by what it touches in the
 * row above, and join notes which numbers turn out to be one piece. A final pass settles the
 * numbers and gathers boxes and `counts` under the lowest. The draw methods need the kept runs,
 * which boxes_of does without.
 */
#include "host/image/ink_labels.h"

#include <algorithm>
#include <utility>

#include "host/base/bit_rows.h"
#include "host/base/wide_code.h"

namespace zenk {
namespace {

// The first and the last word of a run of pixels, and its bits there.
struct RUN_WORDS {
  i32 first, last;
  u64 head, tail;

  // `to` lies just behind the run, which must not be empty. From 60 to 70 gives words 0 and 1,
  // with the lowest 4 bits of the first and the highest 6 of the second.
  RUN_WORDS(i32 from, i32 to)
      : first(from / 64), last((to - 1) / 64), head(~u64{0} >> from % 64), tail(~u64{0} << (63 - (to - 1) % 64)) {}
};

bool has_ink(const u64* row, const RUN_WORDS& at) {
  if (at.first == at.last) return row[at.first] & at.head & at.tail;
  const auto is_set = [](u64 word) { return word != 0; };
  return row[at.first] & at.head || row[at.last] & at.tail || std::any_of(row + at.first + 1, row + at.last, is_set);
}

void draw_run(const RUN_WORDS& at, u64* row) {
  if (at.first == at.last) {
    row[at.first] |= at.head & at.tail;
    return;
  }
  row[at.first] |= at.head, row[at.last] |= at.tail;
  std::fill(row + at.first + 1, row + at.last, ~u64{0});
}

tagRECT around_both(const tagRECT& a, const tagRECT& b) {
  return {std::min(a.left, b.left), std::min(a.top, b.top), std::max(a.right, b.right), std::max(a.bottom, b.bottom)};
}

}  // namespace

// The number that a piece goes on with when it meets another: the lower one.
u32 INK_LABELS::join(u32 a, u32 b) {
  // Links each number on the way to its grandparent, which shortens later searches.
  const auto find = [this](u32 piece) {
    while (joined_[piece] != piece) piece = joined_[piece] = joined_[joined_[piece]];
    return piece;
  };
  a = find(a), b = find(b);
  // Links lead to lower numbers only; the search ends because of that, and the constructor's final
  // pass relies on it.
  return joined_[std::max(a, b)] = std::min(a, b);
}

// Numbers the runs of a row; answers where they end in `runs`, which has room for them. A run takes the number of the
// piece that it touches in the row above; one that touches none begins a piece.
ZENK_WIDE INK_LABELS::RUN* INK_LABELS::label_row(i32 y, const u64* row, const u64* seeds, std::span<const RUN> above,
                                                 RUN* runs) {
  // `near` only moves right, and stays on a run that may also touch the next one here. Ends are
  // exclusive, so [2, 5) above and [5, 8) here touch diagonally, at pixels 4 and 5.
  const RUN *near = above.data(), *const above_end = near + above.size();  // those before it end too far left
  for_each_run(row, words_for(ink_.width), [&](i32 from, i32 to) {
    while (near != above_end && near->to < from) ++near;
    u32 piece;
    if (near == above_end || near->from > to) {
      piece = static_cast<u32>(joined_.size());
      joined_.push_back(piece);
      pieces_.push_back({{from, y, to, y + 1}, !seeds});
    } else {
      // This number may already be joined to another; its box still grows here, and the
      // constructor merges it later.
      piece = near->piece;
      for (const RUN* other = near + 1; other != above_end && other->from <= to; ++other)
        if (other->piece != piece) piece = join(piece, other->piece);
      tagRECT& box = pieces_[piece].box;
      box.left = std::min(box.left, from), box.right = std::max(box.right, to), box.bottom = y + 1;
    }
    // With seeds, a piece counts once one of its runs covers a seed pixel.
    if (seeds && !pieces_[piece].counts) pieces_[piece].counts = has_ink(seeds, {from, to});
    *runs++ = {static_cast<u16>(from), static_cast<u16>(to), piece};
    return true;
  });
  return runs;
}

INK_LABELS::INK_LABELS(const CImage& ink, const CImage* seeds) : INK_LABELS(ink, seeds, KEPT::ALL_RUNS) {}

INK_LABELS::INK_LABELS(const CImage& ink, const CImage* seeds, KEPT kept) : ink_(ink) {
  std::vector<u64> row(static_cast<std::size_t>(words_for(ink.width))), seed_row(row.size());
  std::vector<RUN> above, here(32 * row.size() + 1);  // no row has more runs
  row_begins_.reserve(static_cast<std::size_t>(ink.height) + 1);
  for (i32 y = 0; y < ink.height; ++y) {
    read_bits(ink.row(y), 0, ink.width, row.data());
    if (seeds) read_bits(seeds->row(y), 0, ink.width, seed_row.data());
    const RUN* const end = label_row(y, row.data(), seeds ? seed_row.data() : nullptr, above, here.data());
    above.assign(std::as_const(here).data(), end);
    // Without the runs only the boxes are of use: draw_row would have no rows to look up.
    if (kept == KEPT::LAST_ROW) continue;
    row_begins_.push_back(runs_.size());
    runs_.insert(runs_.end(), above.begin(), above.end());
  }
  // Closes the last row, so that the runs of row y lie between entries y and y + 1.
  row_begins_.push_back(runs_.size());
  for (u32 number = 0; number < joined_.size(); ++number) {
    // Links 0, 0, 1 become 0, 0, 0: number 2 points to 1, which by then points to 0.
    const u32 piece = joined_[number] = joined_[joined_[number]];  // always a lower number, which is settled
    if (piece == number) continue;
    PIECE &whole = pieces_[piece], &part = pieces_[number];
    whole = {around_both(whole.box, part.box), whole.counts || part.counts};
    // Keeps boxes() from listing the piece twice; INK_COLOURS skips such numbers by their empty
    // box.
    part.box = {MAX_IMAGE_SIDE, MAX_IMAGE_SIDE, 0, 0}, part.counts = false;
  }
}

// Ordered by the row in which each piece begins, since numbers are given from the top down and the
// lowest one stays.
std::vector<tagRECT> INK_LABELS::boxes() const {
  std::vector<tagRECT> boxes;
  for (const PIECE& piece : pieces_)
    if (piece.counts) boxes.push_back(piece.box);
  return boxes;
}

std::vector<tagRECT> INK_LABELS::boxes_of(const CImage& ink) {
  return INK_LABELS(ink, nullptr, KEPT::LAST_ROW).boxes();
}

template <class F>
void INK_LABELS::draw_row(i32 y, i32 left, const F& is_drawn, std::vector<u64>& row) const {
  std::ranges::fill(row, 0);
  const std::size_t end = row_begins_[static_cast<std::size_t>(y) + 1];
  for (std::size_t run = row_begins_[static_cast<std::size_t>(y)]; run < end; ++run)
    if (is_drawn(joined_[runs_[run].piece])) draw_run({runs_[run].from - left, runs_[run].to - left}, row.data());
}

// `piece` must be a settled number, because draw_row compares settled ones. Other pieces that
// reach into the box are left out.
bool INK_LABELS::draw_piece(u32 piece, CImage& out) const {
  const tagRECT& box = pieces_[piece].box;
  if (!out.Create(box.width(), box.height(), ink_.x_res, ink_.y_res, 1)) return false;
  std::vector<u64> row(static_cast<std::size_t>(words_for(box.width())));
  for (i32 y = box.top; y < box.bottom; ++y) {
    draw_row(
        y, box.left, [piece](u32 other) { return other == piece; }, row);
    write_bits(out.row(y - box.top), 0, box.width(), row.data());
  }
  return true;
}

bool INK_LABELS::draw(CImage& out) const {
  // `out` is replaced only at the end, so it stays as it was if the image cannot be created.
  CImage drawn;
  if (!drawn.Create(ink_.width, ink_.height, ink_.x_res, ink_.y_res, 1)) return false;
  std::vector<u64> row(static_cast<std::size_t>(words_for(ink_.width)));
  for (i32 y = 0; y < ink_.height; ++y) {
    draw_row(
        y, 0, [this](u32 piece) { return pieces_[piece].counts; }, row);
    write_bits(drawn.row(y), 0, ink_.width, row.data());
  }
  out = std::move(drawn);
  return true;
}

}  // namespace zenk
