/*
 * Shows a scan in a debug window as large as the image, and builds nothing when no windows are
 * wanted.
 */
#include "host/scan/scan_views.h"

#include <string>

#include "host/image/debug_window.h"

namespace zenk {

void show_scan(const char* name, const CImage& image) {
  if (!MANWIN::are_wanted()) return;
  const std::string title = std::string("scan-") + name;
  if (const auto window = MANWIN::create_window(title.c_str(), {0, 0, image.width, image.height}))
    window->image(0, 0, image);
}

}  // namespace zenk
