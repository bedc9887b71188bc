// Windows for the debug views. There is no window system: creation answers null, and callers draw nothing.
#pragma once

#include "host/image.h"
#include "host/types.h"

namespace zenk {

class MANWIN {
 public:
  static MANWIN* create_window(const char* /*title*/, i32 /*width*/, i32 /*height*/) { return nullptr; }
  static MANWIN* create_text_window(const char* /*title*/) { return nullptr; }
};

}  // namespace zenk
