/*
 * Opens debug windows over an image of the page; for a box it also draws a frame, zooms to it and
 * waits for an event. The image set by the caller goes first, else the current page's is taken,
 * and one template serves both types. Without an image or a window the result is null, which the
 * box window turns into an empty event.
 */
#include "Core/debug/debug_image.h"

#include "Core/ocrclass/records/engine_state.h"
#include "host/page/page.h"

namespace zenk {
namespace {

constinit const PIXELS* debug_image = nullptr;

template <class IMAGE>
std::unique_ptr<MANWIN> window_over(const char* name, const IMAGE& image, i32 width, i32 height) {
  std::unique_ptr<MANWIN> window = MANWIN::create_window(name, {0, 0, width + 1, height + 1});
  if (window) window->image(0, 0, image);
  return window;
}

}  // namespace

void set_debug_image(const PIXELS* image) { debug_image = image; }

std::unique_ptr<MANWIN> create_image_window(const char* name) {
  if (debug_image) return window_over(name, *debug_image, debug_image->x_size(), debug_image->y_size());
  CPage* const page = engine_state().page;
  const CImage* const image = page ? page->GetImage(4) : nullptr;
  return image ? window_over(name, *image, image->width, image->height) : nullptr;
}

MW_EVENT create_box_window(const char* name, const I2BOX& box, const std::function<void(MANWIN&)>& draw) {
  const std::unique_ptr<MANWIN> window = create_image_window(name);
  if (!window) return {};
  I2BOX frame = box;
  // Grown by one on each side, so that the frame does not cover the box's own edge.
  frame.outset(1);
  window->pen_color(7);
  window->rectangle(frame);
  window->zoom_rectangle(frame);
  if (draw) draw(*window);
  window->update();
  return window->await_event(MW_EVENT::CLICK | MW_EVENT::SELECTION | MW_EVENT::KEY);
}

}  // namespace zenk
