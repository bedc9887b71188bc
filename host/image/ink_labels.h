// The pieces of ink of a 1-bit image: what hangs together over edges and corners. Private to host/.
//
// A row is read as runs of ink. A run takes the number of the piece that it touches in the row above; where it touches
// several, these become one. Nothing is traced or erased, so a page takes a few milliseconds; it has some 100,000 runs.
#pragma once

#include <span>
#include <vector>

#include "host/image/image.h"

namespace zenk {

class INK_LABELS {
 public:
  // With `seeds`, an image of the same size whose ink is a part of this one's, only pieces count that hold some of it.
  // `ink` must stay.
  explicit INK_LABELS(const CImage& ink, const CImage* seeds = nullptr);

  // The box of each piece, in no order that tells anything.
  std::vector<tagRECT> boxes() const;
  // The same where nothing else is wanted: no runs are kept.
  static std::vector<tagRECT> boxes_of(const CImage& ink);
  // The pieces as an image of their own; false without memory.
  bool draw(CImage& out) const;
  // One piece alone, as an image of the size of its box.
  bool draw_piece(u32 piece, CImage& out) const;

  // Calls visit(y, from, to, piece) for each run of ink, row by row. Pieces have numbers below this limit, though not
  // every number has a piece.
  u32 piece_limit() const { return static_cast<u32>(joined_.size()); }
  bool is_piece(u32 number) const { return pieces_[number].counts; }
  const tagRECT& box(u32 piece) const { return pieces_[piece].box; }
  template <class VISIT>
  void visit_runs(VISIT&& visit) const {
    for (std::size_t y = 0; y + 1 < row_begins_.size(); ++y)
      for (std::size_t i = row_begins_[y]; i < row_begins_[y + 1]; ++i)
        visit(static_cast<i32>(y), i32{runs_[i].from}, i32{runs_[i].to}, joined_[runs_[i].piece]);
  }

 private:
  enum class KEPT { ALL_RUNS, LAST_ROW };
  INK_LABELS(const CImage& ink, const CImage* seeds, KEPT kept);

  struct RUN {
    u16 from, to;
    u32 piece;
  };
  struct PIECE {
    tagRECT box;
    bool counts;
  };

  RUN* label_row(i32 y, const u64* row, const u64* seeds, std::span<const RUN> above, RUN* runs);
  // The row from the column `left` on, with the ink of the pieces that `is_drawn` names.
  template <class F>
  void draw_row(i32 y, i32 left, const F& is_drawn, std::vector<u64>& row) const;
  u32 join(u32 a, u32 b);

  const CImage& ink_;
  std::vector<RUN> runs_;                // row by row
  std::vector<std::size_t> row_begins_;  // and where they end
  std::vector<u32> joined_;    // for each number that a piece was given on the way, the one that it has in the end
  std::vector<PIECE> pieces_;  // by these; others are empty
};

}  // namespace zenk
