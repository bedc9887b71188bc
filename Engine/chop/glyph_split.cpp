#include "Engine/chop/glyph_split.h"

namespace zenk {

i32 split_glyph(GLYPH_RECORD&, i32, u8, i32[4]) { return -1; }

}  // namespace zenk
