#include "Engine/cpparse/colour_consolidation.h"

namespace zenk {

u32 consolidate_image(PIXELS&, u32, PIXELS&, u32*, i32, u32*&) { return 0; }
u32 consolidate_palette(COLOUR_ITEM*, i32, u32*, i32) { return 0; }

}  // namespace zenk
