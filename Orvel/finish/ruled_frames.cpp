/*
 * Rebuilds frames from loose rules on a page. Free pieces of lines are first joined into chains,
 * rows and columns apart, and indexed by the ends where they begin. From each column that can be a
 * left side, the search follows a row at its foot to a right side, then looks for an upper row or
 * a title in its place. The narrowest candidate is kept if the page has no such frame yet and it
 * surrounds text. The indexes hold positions in the chain vectors, so these stay unchanged once
 * built.
 */
#include "Orvel/finish/ruled_frames.h"

#include <algorithm>
#include <cstdlib>
#include <optional>

#include "Core/ocrclass/places/box_index.h"

namespace zenk {

namespace {

constexpr u32 DOTTED = 4;         // a style of lines
constexpr u32 SIDE_OF_FRAME = 5;  // a kind of them: page parse has seen a part of a frame

// Pieces of one rule. It may lean: `at_from` and `at_to` tell where it stands across at its ends.
struct CHAIN {
  // `from` and `to` run along the rule, the `at_` pair across it. `covered` is the length without
  // the gaps between pieces.
  i32 from = 0, to = 0, at_from = 0, at_to = 0, covered = 0, width = 0;
  // Numbers of the page's lines. While chains are being built, an empty list marks a piece that is
  // already used up.
  std::vector<int> lines;

  i32 length() const { return to - from; }
  i32 middle() const { return (at_from + at_to) / 2; }
  // Also works beyond the ends: a chain from 0 to 1000 that goes from 100 to 110 across gives 105
  // at 500 and 112 at 1200.
  i32 at(i32 place) const {
    return length() > 0 ? at_from + static_cast<i32>(i64{at_to - at_from} * (place - from) / length()) : at_from;
  }
};

template <bool VERTICAL>
CHAIN chain_of(const RLINE& line, int number) {
  // Swaps the axes for upright lines, so that the code for joining need not know the direction.
  CHAIN chain = VERTICAL ? CHAIN{line.y1, line.y2, line.x1, line.x2} : CHAIN{line.x1, line.x2, line.y1, line.y2};
  chain.covered = chain.length();
  chain.width = line.width;
  chain.lines = {number};
  return chain;
}

// Joins what stands in one line. Each piece looks at those that begin behind it only.
template <bool VERTICAL>
std::vector<CHAIN> find_chains(const CPage& page, i32 dpi) {
  // These are divisors: at 300 dpi a gap may reach about 150 pixels, and a piece may be 6 pixels
  // aside.
  constexpr i32 WIDEST_GAP = 2, ASIDE = 50;  // shares of an inch
  std::vector<CHAIN> pieces;
  for (int i = 0; i < page.LineCount(); ++i) {
    const RLINE& line = page.Line(i);
    const bool is_vertical = (line.flags & RLINE_DIRECTION) == RLINE_VERTICAL;
    const bool is_free =
        (line.flags & ~u32{RLINE_DIRECTION}) == 0 && (line.kind == 0 || line.kind == SIDE_OF_FRAME);  // of no frame yet
    if (is_free && is_vertical == VERTICAL && line.style < DOTTED) pieces.push_back(chain_of<VERTICAL>(line, i));
  }
  // Must come before the index is filled, which refers to pieces by their sorted positions. It
  // also lets each chain begin with its earliest piece.
  std::ranges::stable_sort(pieces, {}, &CHAIN::from);
  BoxIndex index;  // of the places where pieces begin
  index.assign(static_cast<i32>(pieces.size()), [&pieces](i32 i) {
    const CHAIN& piece = pieces[static_cast<u32>(i)];
    // Across is x and along is y here, for rows too; the query below uses the same order.
    return I2BOX(piece.at_from, piece.from, piece.at_from + 1, piece.from + 1);
  });
  std::vector<CHAIN> chains;
  for (std::size_t i = 0; i < pieces.size(); ++i) {
    if (pieces[i].lines.empty()) continue;
    CHAIN chain = std::move(pieces[i]);
    // A moved vector is not sure to be empty, and emptiness is what marks the piece as used.
    pieces[i].lines.clear();
    for (bool grows = true; grows;) {
      grows = false;
      // At least 2 pixels, since at low resolutions the share would shrink to less: 72 / 50 gives
      // 1.
      const i32 aside = std::max(dpi / ASIDE, 2);
      i32 next = -1;
      // Looks from a little before the end of the chain to half an inch beyond it. The box is
      // wider than the tolerance because a leaning chain may expect its next piece somewhat aside
      // of its end.
      index.for_each(
          {chain.at_to - 2 * aside, chain.to - aside, chain.at_to + 2 * aside + 1, chain.to + dpi / WIDEST_GAP},
          [&](i32 j) {
            const CHAIN& piece = pieces[static_cast<u32>(j)];
            // Only a chain of more than two inches is long enough for its lean to be carried on; a
            // shorter one expects the next piece level with its end.
            const i32 expected = chain.length() > 2 * dpi ? chain.at(piece.from) : chain.at_to;
            const bool fits =
                !piece.lines.empty() && piece.to > chain.to && std::abs(piece.at_from - expected) <= aside;
            // Of the pieces that fit, the one that begins first is joined, so that none between is
            // jumped over. Each must reach beyond the chain, which makes every round lengthen it
            // and the loop come to an end.
            if (fits && (next < 0 || piece.from < pieces[static_cast<u32>(next)].from)) next = j;
          });
      if (next < 0) continue;
      CHAIN& piece = pieces[static_cast<u32>(next)];
      // Overlaps count once and gaps not at all: with the chain ending at 500, a piece from 480 to
      // 600 adds 100, one from 520 to 600 adds 80.
      chain.covered += piece.to - std::max(piece.from, chain.to);
      chain.to = piece.to, chain.at_to = piece.at_to;
      chain.lines.insert(chain.lines.end(), piece.lines.begin(), piece.lines.end());
      piece.lines.clear();
      grows = true;
    }
    chains.push_back(std::move(chain));
  }
  return chains;
}

class FRAME_SEARCH {
 public:
  // The chains are made in the initialisers, because the indexes filled in the body refer to them.
  FRAME_SEARCH(const CPage& page, tagSIZE dpi)
      : page_(page),
        corner_{dpi.cx / 8, dpi.cy / 8},
        dpi_(dpi),
        rows_(find_chains<false>(page, dpi.cx)),
        columns_(find_chains<true>(page, dpi.cy)) {
    zones_.assign(page.OCRZoneCount(), [&page](i32 i) { return to_box(page.OCRZone(i).rect); });
    frames_.assign(page.FrameCount(), [&page](i32 i) { return to_box(page.Frame(i).rect); });
    // Rows are found by their left ends, columns by their upper ends, each as a box of one pixel
    // in page coordinates.
    row_ends_.assign(static_cast<i32>(rows_.size()), [this](i32 i) {
      const CHAIN& row = rows_[static_cast<u32>(i)];
      return I2BOX(row.from, row.at_from, row.from + 1, row.at_from + 1);
    });
    column_tops_.assign(static_cast<i32>(columns_.size()), [this](i32 i) {
      const CHAIN& column = columns_[static_cast<u32>(i)];
      return I2BOX(column.at_from, column.from, column.at_from + 1, column.from + 1);
    });
  }

  // From the left side along a lower one to the right side. The upper one may be a title.
  std::vector<RULED_FRAME> run() {
    std::vector<RULED_FRAME> found;
    for (const CHAIN& left : columns_) {
      if (!is_side(left, dpi_.cy)) continue;
      // Only this one faces the last two tests; if it fails them, no wider frame is tried for the
      // same left side.
      std::optional<RULED_FRAME> best;  // the narrowest
      rows_from(left.at_to, left.to, [&](const CHAIN& bottom) {
        if (bottom.length() < dpi_.cx / 2) return;
        // The right side must begin level with the top of the left one, above the right end of the
        // lower row.
        column_tops_.for_each(corner_at(bottom.to, left.from), [&](i32 i) {
          const CHAIN& right = columns_[static_cast<u32>(i)];
          // Both sides must end at about the same height too, within an eighth of an inch.
          if (std::abs(right.to - left.to) > corner_.cy || !is_side(right, dpi_.cy)) return;
          std::optional<RULED_FRAME> frame = frame_between(left, right);
          if (frame && (!best || frame->rect.right < best->rect.right)) best = std::move(frame);
        });
      });
      if (best && is_new(best->rect) && is_around_text(best->rect)) found.push_back(std::move(*best));
    }
    return found;
  }

 private:
  static bool is_side(const CHAIN& chain, i32 dpi) {
    // At least half an inch long, with gaps of no more than a quarter: at 300 dpi a side of 150
    // pixels needs 113 covered.
    return 2 * chain.length() >= dpi && 4 * chain.covered >= 3 * chain.length();
  }

  I2BOX corner_at(i32 x, i32 y) const {
    // The far edges are exclusive, hence the 1.
    return {x - corner_.cx, y - corner_.cy, x + corner_.cx + 1, y + corner_.cy + 1};
  }
  template <class VISIT>
  void rows_from(i32 x, i32 y, VISIT&& visit) const {
    row_ends_.for_each(corner_at(x, y), [&](i32 i) { visit(rows_[static_cast<u32>(i)]); });
  }

  // The rule that runs from one upright side to the other, where these end; null without one.
  const CHAIN* row_between(const CHAIN& left, const CHAIN& right, bool upper) const {
    constexpr i32 MOST_OF_IT = 60;  // percent
    const i32 x0 = upper ? left.at_from : left.at_to, y0 = upper ? left.from : left.to;
    const i32 x1 = upper ? right.at_from : right.at_to, y1 = upper ? right.from : right.to;
    const CHAIN* found = nullptr;
    // The index answers for the left end; the right end is checked here. A row must cover 60
    // percent of the distance, so 600 of 1000 pixels, and the one that covers most wins.
    rows_from(x0, y0, [&](const CHAIN& row) {
      if (std::abs(row.to - x1) <= corner_.cx && std::abs(row.at_to - y1) <= corner_.cy &&
          100 * row.covered >= MOST_OF_IT * (x1 - x0) && (!found || row.covered > found->covered))
        found = &row;
    });
    return found;
  }

  // Text that stands in the line of the upper side, with most of its width.
  bool has_title(const CHAIN& left, const CHAIN& right) const {
    const i32 x0 = left.at_from, x1 = right.at_from, y = (left.from + right.from) / 2;
    i32 covered = 0;
    // A strip one pixel high at the mean height of the two tops.
    zones_.for_each({x0, y, x1, y + 1}, [&](i32 i) {
      const CZone& zone = page_.OCRZone(i);
      const bool is_between = zone.type == WT_FLOW && zone.rect.left > x0 && zone.rect.right < x1;
      if (is_between) covered += zone.rect.width();
    });
    // Widths of zones add up, so a title in several parts counts as a whole. Between sides 500
    // pixels apart it needs more than 250.
    return 2 * covered > x1 - x0;
  }

  std::optional<RULED_FRAME> frame_between(const CHAIN& left, const CHAIN& right) const {
    const CHAIN *const top = row_between(left, right, true), *const bottom = row_between(left, right, false);
    // The lower side is indispensable; the upper one can be replaced by a title. The lower row is
    // chosen anew here and need not be the one that led to the right side.
    if (!bottom || (!top && !has_title(left, right))) return std::nullopt;
    RULED_FRAME frame;
    // Leaning rules count with their middles. Under a title, the upper edge is the mean of the two
    // tops.
    frame.rect = {left.middle(), top ? top->middle() : (left.from + right.from) / 2, right.middle(), bottom->middle()};
    frame.rules[0] = left.lines, frame.rules[2] = right.lines, frame.rules[3] = bottom->lines;
    // Stays empty when a title takes the place of the upper rule.
    if (top) frame.rules[1] = top->lines;
    return frame;
  }

  bool is_new(const tagRECT& rect) const {
    const i32 near = dpi_.cx / 30;
    bool is_known = false;
    frames_.for_each(to_box(rect), [&](i32 i) {
      const tagRECT& frame = page_.Frame(i).rect;
      // All four sides must agree within a thirtieth of an inch, 10 pixels at 300 dpi; a frame
      // nested in a known one is still new.
      is_known |= std::abs(frame.left - rect.left) <= near && std::abs(frame.top - rect.top) <= near &&
                  std::abs(frame.right - rect.right) <= near && std::abs(frame.bottom - rect.bottom) <= near;
    });
    return !is_known;
  }

  // Text inside, and nothing across the upright sides; a table has its own border.
  bool is_around_text(const tagRECT& rect) const {
    bool holds_text = false, is_crossed = false;
    zones_.for_each(to_box(rect), [&](i32 i) {
      const CZone& zone = page_.OCRZone(i);
      const i32 slack = dpi_.cx / 30;
      for (const tagRECT& r : zone.rects) {
        const tagRECT common = intersection(r, rect);
        if (common.is_empty()) continue;
        // The top is not tested, so that a title may rise above the upper side. More than a third
        // of its height must be inside: 11 of 30 pixels will do, 10 will not.
        const bool is_inside = r.left >= rect.left - slack && r.right <= rect.right + slack &&
                               r.bottom <= rect.bottom + slack && 3 * common.height() > r.height();
        if (!zone.HoldsText()) continue;
        // One table, or one text rectangle that sticks out at the left, right or bottom, is enough
        // to reject the frame, whatever else it holds.
        if (zone.type == WT_TABLE || !is_inside) is_crossed = true;
        holds_text |= is_inside;
      }
    });
    return holds_text && !is_crossed;
  }

  const CPage& page_;
  const tagSIZE corner_;  // room for a rounded one
  const tagSIZE dpi_;
  // Constant, so pointers from row_between and the positions in the indexes stay valid throughout
  // the search.
  const std::vector<CHAIN> rows_, columns_;
  BoxIndex zones_, frames_, row_ends_, column_tops_;
};

}  // namespace

std::vector<RULED_FRAME> find_ruled_frames(const CPage& page, tagSIZE dpi) { return FRAME_SEARCH(page, dpi).run(); }

}  // namespace zenk
