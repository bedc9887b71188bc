/*
 * Both functions ignore their arguments: one does nothing, the other returns 0.
 */
#include "Engine/pparse/box_typing.h"

namespace zenk {

void type_boxes(ParseJob&, POLY_REGN&, i32) {}

i64 region_inverse_balance(const POLY_REGN&) { return 0; }

}  // namespace zenk
