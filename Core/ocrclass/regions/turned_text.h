// Which way vertical text runs.
#pragma once

namespace zenk {

struct POLY_REGN;

// Whether the lines of a region of vertical text run up the page, the next one on the right. Turned letters tell; text
// whose letters stand upright, one below the other, always runs down.
bool vertical_text_runs_up(const POLY_REGN& region);

}  // namespace zenk
