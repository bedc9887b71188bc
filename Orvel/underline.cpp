/*
 * Reports zero horizontal rules and leaves the caller's pointer untouched.
 */
#include "Orvel/underline.h"

namespace zenk {

i32 horizontal_rule_rects(CPage&, tagRECT*&) { return 0; }

}  // namespace zenk
