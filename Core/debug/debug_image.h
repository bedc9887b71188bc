// Debug windows that show the page: the image set here, else the one that the current page is recognised from.
#pragma once

#include <functional>
#include <memory>

#include "host/base/geometry.h"
#include "host/image/debug_window.h"

namespace zenk {

class PIXELS;

// Null: none. Must stay until another one is set.
void set_debug_image(const PIXELS* image);

// A window over the page; null without an image, or while there are no windows.
std::unique_ptr<MANWIN> create_image_window(const char* name);
// Shows a box of the page, with what `draw` adds, and waits; the event that ended it.
MW_EVENT create_box_window(const char* name, const I2BOX& box, const std::function<void(MANWIN&)>& draw = {});

}  // namespace zenk
