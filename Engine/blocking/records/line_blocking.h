// What blocking knows of a text line: its clumps, the straight lines along their bottoms and tops, and its text sizes.
//
// Every line that blocking makes carries one BK_LINE. Between Make Lines and the core stage the line owns its letters;
// afterwards they stand in their region again (attach_clumps_to_lines), and the lists here are empty.
#pragma once

#include <memory>
#include <vector>

#include "Core/ocrclass/base/extender.h"
#include "Core/ocrclass/base/owned_list.h"
#include "Core/ocrclass/letters/line_piece.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/text_line.h"
#include "Engine/blocking/records/text_size.h"
#include "host/base/statistics.h"
#include "host/base/types.h"

namespace zenk {

inline constexpr f64 NOT_FITTED = -32767.0;  // slope and offsets before the first fit

struct BK_LINE final : EXTENDER {
  i32 left = 32767, right = -32767;  // ends of its clumps
  i32 clump_count = 0;               // after a fit: its points
  i32 width_sum = 0;                 // of the clumps
  i32 alnum_count = 0;               // clumps that are letters or digits
  i32 display_number = 0;
  bool begins_at_step = false;  // cut off the line before it, whose baseline is another one
  i32 search_block = 0;         // while lines are being made: LINE_BLOCKS
  f64 mean_height = 0;          // of the clumps' bands
  f64 median_height = 0;        // the same of the last fit
  // Where the clumps reach when the line is turned level about its left end. While lines are being made; after
  // bk_line_fit_band the band of the line at the place that its caller gave.
  f64 top = 0, bottom = 0;
  f64 end_bottom = 0;  // bottom of the clump that came last to the right end

  // y = slope * x + offset, along the clumps' bottoms and along their tops. Stale once clumps come or go.
  f64 slope = NOT_FITTED, bottom_offset = NOT_FITTED, top_offset = NOT_FITTED;
  f64 bottom_rms = 0;
  f64 off_line_share = 0;  // share of the letters that stand more than a pixel off the bottom line
  LINLSQ bottom_fit, saved_bottom_fit, top_fit;

  OWNED_DLIST<CLUMP> clumps;             // from left to right
  OWNED_DLIST<CLUMP> underlines;         // what hangs below the line, parked until the underlines are restored
  OWNED_DLIST<CLUMP> set_apart;          // rules and tall pieces that are no letters; given back later
  OWNED_DLIST<LineGapRecord> baseboxes;  // of the clumps; each goes before its clump does
  TEXT_SIZES size_candidates;
  TEXT_SIZES text_sizes;  // the first one is the line's size: ask text_size_of

  struct COLUMN_PROFILE {
    i32 ink = 0;
    i16 cut = 0;
    i32 edges = 0;
  };
  std::vector<COLUMN_PROFILE> profile;  // one for each column of the line
  std::vector<PITCH_CUT> cell_cuts;     // between the characters of a line of fixed pitch

  LINE_REC* const owner;

  explicit BK_LINE(LINE_REC& line) : owner(&line) {}
  f64 bottom_at(f64 x) const { return slope * x + bottom_offset; }
  f64 top_at(f64 x) const { return slope * x + top_offset; }
  f64 height() const { return bottom_offset - top_offset; }
  i32 width() const { return right - left; }
};

inline BK_LINE& blocking_of(LINE_REC& line) { return static_cast<BK_LINE&>(*line.bk_line); }
inline const BK_LINE& blocking_of(const LINE_REC& line) { return static_cast<const BK_LINE&>(*line.bk_line); }

// Whether one was cut off the other where the baseline changes.
inline bool meet_at_step(const BK_LINE& a, const BK_LINE& b) {
  return a.left < b.left ? b.begins_at_step && b.left >= a.right : a.begins_at_step && a.left >= b.right;
}

// A line with its BK_LINE, in no list yet.
std::unique_ptr<LINE_REC> make_text_line(POLY_REGN* region);

// The height of a clump in its line: of the line's body there, without ascenders and descenders.
inline i32 band_height(const CLUMP& clump) { return clump.band_bottom - clump.band_top; }

// For sorting clumps from left to right.
inline i32 clump_left_order(const CLUMP& a, const CLUMP& b) {
  if (const i32 order = a.box.x0 - b.box.x0) return order;
  if (const i32 order = a.box.x1 - b.box.x1) return order;
  return a.box.y1 != b.box.y1 ? a.box.y1 - b.box.y1 : a.box.y0 - b.box.y0;
}

// Whether the clump is a letter or a digit. Goes by its first reading; a clump without any counts by its shape.
bool reads_as_alnum(const CLUMP& clump);

// Fewer than two clumps, or less than half of its width is covered.
bool bk_line_is_sparse(const BK_LINE& line);

}  // namespace zenk
