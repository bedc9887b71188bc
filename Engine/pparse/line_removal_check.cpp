/*
 * Answers 0 for whatever it is given and changes none of it.
 */
#include "Engine/pparse/line_removal_check.h"

namespace zenk {

i32 check_line_removal_failure(LineScan&, const LineCut&, POLY_STEP&, LINE_LISTS&, LINE_LISTS&, OutlineParts&,
                               POLY_LIST&) {
  return 0;
}

}  // namespace zenk
