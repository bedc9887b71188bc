/*
 * Adds no cut to the lists and leaves a measured cut as it was.
 */
#include "Engine/pparse/cut_detection.h"

namespace zenk {

void find_horizontal_cuts(CUT_AREA&, const I2BOX&, const I2BOX&, int, DLIST<ZONE_PART>&) {}
void find_vertical_cuts(CUT_AREA&, const I2BOX&, const I2BOX&, int, DLIST<ZONE_PART>&) {}

void measure_horizontal_cut(const CUT_AREA&, const I2BOX&, ZONE_PART&) {}
void measure_vertical_cut(const CUT_AREA&, const I2BOX&, ZONE_PART&) {}
// Whatever the cut, the answer is 0, which stands for one that does not part its text.
i32 horizontal_cut_strength(const CUT_AREA&, const I2BOX&, const ZONE_PART&) { return 0; }
i32 vertical_cut_strength(const CUT_AREA&, const I2BOX&, const ZONE_PART&) { return 0; }

}  // namespace zenk
