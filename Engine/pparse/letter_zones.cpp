/*
 * Succeeds on a page without letters and returns ERR_NOT_BUILT otherwise.
 */
#include "Engine/pparse/letter_zones.h"

namespace zenk {

RECERR segment_text(CPage& page) { return page.GetLetters().Count() == 0 ? ERR_OK : ERR_NOT_BUILT; }

}  // namespace zenk
