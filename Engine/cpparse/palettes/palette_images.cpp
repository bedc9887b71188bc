/*
 * Joins the pixels of an indexed image with a palette kept apart from it, then saves the result as
 * it is or turns it into 24 bits for a window; show_palette_image does either, both or neither, as
 * two thresholds say.
 */
#include "Engine/cpparse/palettes/palette_images.h"

#include <string>

#include "host/image/image_ops.h"
#include "thresholds/colour_thresholds.h"

namespace zenk {

void attach_indexed_image(const CImage& indexed, const PALETTE& palette, CImage& to) {
  to.Attach(indexed.data, indexed.width, indexed.height, indexed.stride, indexed.bpp, indexed.x_res, indexed.y_res);
  to.SetPalette(&palette[0].r);
}

int save_palette_image(const CImage& indexed, const PALETTE& palette, const char* path) {
  CImage view;
  attach_indexed_image(indexed, palette, view);
  return view.Save(path);
}

void display_palette_image(const CImage& indexed, const PALETTE& palette, const char* title) {
  CImage view, colours;
  attach_indexed_image(indexed, palette, view);
  // The window gets a separate 24-bit image; when the transform fails, no window opens and the
  // caller is not told.
  if (ImgTransform(view, nullptr, nullptr, 24, colours) == ERR_OK) colours.Display(title);
}

void show_palette_image(const CImage& indexed, const PALETTE& palette, const char* name) {
  if (cpparse_savepalettaimage)
    save_palette_image(indexed, palette, ("c:\\temp\\" + std::string(name) + ".tif").c_str());
  if (cpparse_displaypalettaimage) display_palette_image(indexed, palette, name);
}

}  // namespace zenk
