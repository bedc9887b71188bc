// Fits the baseline of text lines: straight through the letters that stand on it, bent where the line bends.
#pragma once

#include <span>

#include "Core/ocrclass/records/text_line.h"
#include "Engine/blocking/records/region_blocking.h"
#include "host/base/types.h"

namespace zenk {

// Fits a line through the feet of all its letters, or of one subline. Few letters take the slope that the line has.
inline constexpr i32 NOT_OF_ONE_SUBLINE = -1;
void fit_straight(BK_LINE& line, i32 min_size, i32 letters, i32 subline = NOT_OF_ONE_SUBLINE);
void set_straight_baseline(LINE_REC& line);  // from the line's fit

// Sets each letter's residual, its distance below the line's baseline, and the curve's error, the mean distance.
void baseline_residual_mean(LINE_REC& line);

// Cuts the line before the clump. Both parts are fitted anew; the right one follows in the region.
void cut_text_line(LINE_REC& line, CLUMP& before, const BK_REGN& text);

// Fits the baseline to the main subline, and says of each letter whether it stands there. A line of two columns that
// are set apart in height is cut; the new line follows it, still to be fitted.
void fit_line_sublines(LINE_REC& line, const BK_REGN& text);
// The same for a line that has changed since its region's baselines were fitted. The piece that this cut off, or null.
LINE_REC* fit_changed_line(LINE_REC& line);
void fit_baselines(std::span<POLY_REGN* const> text_regions);  // of regions whose sublines are not done

}  // namespace zenk
