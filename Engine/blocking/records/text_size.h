// Text sizes: how tall an "x" and a capital are in a piece of text, and how deep its descenders go.
//
// Each measure is a mean over a number of samples. Lines and regions keep a list of sizes, one for each that they are
// set in, those with most samples first. A negative number of samples marks a tentative measure: the height was
// measured, but whether it is that of an "x" or of a capital is still open, as on a line of capitals.
#pragma once

#include <memory>
#include <span>

#include "Core/ocrclass/base/owned_list.h"
#include "host/base/geometry.h"
#include "host/base/lists.h"
#include "host/base/statistics.h"
#include "host/base/types.h"

namespace zenk {

struct LINE_REC;
struct LineGapRecord;
struct POLY_REGN;
struct WORD_REC;

struct XheightRecord : DLIST_PTR {
  enum FLAG : u32 { X = 0x1, C = 0x2, D = 0x4, SC = 0x8 };

  I2BOX box;  // the text that was measured
  // Pixels; each is good only when its count is not 0.
  f64 kern_mean = 0, x_mean = 0, cap_mean = 0, desc_mean = 0;
  f64 x_squares = 0, cap_squares = 0;  // sums of the squared samples
  i32 kern_count = 0, x_count = 0, cap_count = 0, desc_count = 0;
  LineGapRecord *first_piece = nullptr, *last_piece = nullptr;  // not owned; set by those who refine x-heights
  WORD_REC* word = nullptr;                                     // not owned; stays behind when a size is copied
  u32 flags = 0;                                                // FLAG
};
using TEXT_SIZES = OWNED_DLIST<XheightRecord>;

inline bool text_size_flag(const XheightRecord& size, u32 mask) { return (size.flags & mask) != 0; }
inline void text_size_set_flag(XheightRecord& size, u32 mask, bool on = true) {
  size.flags = on ? size.flags | mask : size.flags & ~mask;
}
std::unique_ptr<XheightRecord> xheight_copy(const XheightRecord& size);  // without the word

// Measure count, mean and squares over the heights within `tolerance` (a share) of `centre`. A sample of `preferred`
// (or null) counts four times more. Without samples the mean is the centre.
void xheight_measure_band(XheightRecord& size, i32 centre, const HISTOGRAM* preferred, const HISTOGRAM& heights,
                          f64 tolerance);
void cap_measure_band(XheightRecord& size, i32 centre, const HISTOGRAM* preferred, const HISTOGRAM& heights,
                      f64 tolerance);

// Whether two samples may have one mean: Student's test at 5 %.
struct SIZE_SAMPLE {
  f64 mean = 0, squares = 0;
  i32 count = 0;
};
bool same_mean_test(const SIZE_SAMPLE& a, const SIZE_SAMPLE& b);
bool xheight_compatible(const XheightRecord& a, const XheightRecord* b);  // true without b

void xheight_merge(XheightRecord& target, const XheightRecord& source);

// Merges the size into the one of the list that it matches, else puts a copy of it into the list. With `classify_only`
// a match leaves the list as it is.
void xheight_list_add(const XheightRecord& size, TEXT_SIZES& list, bool classify_only = false);
// Sorts sizes that lack a measure into the others, or drops them; at least one size stays.
void xheight_list_tidy(TEXT_SIZES& list, bool drop_only = false);

// The size whose measure is nearest to `height`, within about 10 %; null when there is none. Sizes are looked up in one
// list, in those of all lines, or in those of all regions.
XheightRecord* nearest_xheight(f64 height, const DLIST<XheightRecord>& sizes);
XheightRecord* nearest_xheight(f64 height, const DLIST<LINE_REC>& lines);
XheightRecord* nearest_xheight(f64 height, std::span<POLY_REGN* const> regions);
XheightRecord* nearest_cap(f64 height, const DLIST<XheightRecord>& sizes);
XheightRecord* nearest_cap(f64 height, const DLIST<LINE_REC>& lines);
XheightRecord* nearest_cap(f64 height, std::span<POLY_REGN* const> regions);
XheightRecord* nearest_descender(f64 height, const DLIST<XheightRecord>& sizes);

// The nearest size for a tentative one. Where both readings of its height find one, its samples count as settled from
// then on.
XheightRecord* xheight_match(XheightRecord& size, const DLIST<XheightRecord>& sizes);
XheightRecord* xheight_match(XheightRecord& size, const DLIST<LINE_REC>& lines);
XheightRecord* xheight_match(XheightRecord& size, std::span<POLY_REGN* const> regions);

}  // namespace zenk
