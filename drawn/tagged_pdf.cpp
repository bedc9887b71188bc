/*
 * Draws one PDF page with cairo and wraps parts of it in the tags that the caller opens and
 * closes. The surface and its pen live from the constructor to the destructor, and the drawing
 * methods work on that pen. A stack of element names pairs each end with the latest begin, so
 * elements are closed in reverse order, and before the object goes.
 */
#include "drawn/tagged_pdf.h"

#include <cairo-pdf.h>

#include <stdexcept>
#include <utility>

namespace zenk::drawn {

struct TaggedPdf::Drawing {
  std::unique_ptr<cairo_surface_t, void (*)(cairo_surface_t*)> file;
  std::unique_ptr<cairo_t, void (*)(cairo_t*)> pen;
  // cairo wants the name again where a tag ends.
  std::vector<std::string> open;  // elements
};

TaggedPdf::TaggedPdf(const std::string& path, f64 width, f64 height) {
  cairo_surface_t* const file = cairo_pdf_surface_create(path.c_str(), width, height);
  drawing_.reset(new Drawing{{file, cairo_surface_destroy}, {cairo_create(file), cairo_destroy}, {}});
  // A pen made for a surface that failed is in error itself, so one check covers both.
  if (cairo_status(drawing_->pen.get()) != CAIRO_STATUS_SUCCESS) throw std::runtime_error("cannot write " + path);
  cairo_select_font_face(drawing_->pen.get(), "Liberation Serif", CAIRO_FONT_SLANT_NORMAL, CAIRO_FONT_WEIGHT_NORMAL);
}

// The pen lets go of the file before the file is finished, which writes out what is left.
TaggedPdf::~TaggedPdf() {
  cairo_show_page(drawing_->pen.get());
  drawing_->pen.reset();
  cairo_surface_finish(drawing_->file.get());
}

void TaggedPdf::begin(const char* element) {
  cairo_tag_begin(drawing_->pen.get(), element, nullptr);
  drawing_->open.emplace_back(element);
}

void TaggedPdf::end() {
  // Needs an open element, as back() of an empty list is undefined.
  cairo_tag_end(drawing_->pen.get(), drawing_->open.back().c_str());
  drawing_->open.pop_back();
}

void TaggedPdf::text(f64 x, f64 baseline, const std::string& line, f64 size) {
  cairo_set_font_size(drawing_->pen.get(), size);
  cairo_move_to(drawing_->pen.get(), x, baseline);
  cairo_show_text(drawing_->pen.get(), line.c_str());
}

void TaggedPdf::lines(f64 x, f64 baseline, const std::vector<std::string>& lines, f64 size) {
  constexpr f64 LEADING = 1.2;
  for (const std::string& line : lines) {
    text(x, baseline, line, size);
    baseline += LEADING * size;
  }
}

void TaggedPdf::picture(f64 x, f64 y, f64 width, f64 height) {
  constexpr int SIDE = 64;
  cairo_t* const pen = drawing_->pen.get();
  cairo_surface_t* const image = cairo_image_surface_create(CAIRO_FORMAT_RGB24, SIDE, SIDE);
  for (int row = 0; row < SIDE; ++row)
    for (int column = 0; column < SIDE; ++column) {
      u32* const pixels =
          reinterpret_cast<u32*>(cairo_image_surface_get_data(image) +
                                 static_cast<std::ptrdiff_t>(row) * cairo_image_surface_get_stride(image));
      // The pattern adds 0 to 127 to each channel. The largest sum, 0x50 + 127 = 207, stays within
      // its byte, so none carries into the next channel.
      pixels[column] = static_cast<u32>(0x304050 + 0x010101 * ((row * column) % 128));
    }
  // cairo must be told of pixels that were written past it.
  cairo_surface_mark_dirty(image);
  cairo_save(pen);
  cairo_translate(pen, x, y);
  // One pixel of the image becomes width / 64 by height / 64 points; the restore below keeps this
  // scale from later drawing.
  cairo_scale(pen, width / SIDE, height / SIDE);
  cairo_set_source_surface(pen, image, 0, 0);
  cairo_paint(pen);
  cairo_restore(pen);
  cairo_surface_destroy(image);
}

void TaggedPdf::rule(f64 x1, f64 y1, f64 x2, f64 y2) {
  cairo_t* const pen = drawing_->pen.get();
  cairo_set_line_width(pen, 0.5);
  cairo_move_to(pen, x1, y1);
  cairo_line_to(pen, x2, y2);
  cairo_stroke(pen);
}

}  // namespace zenk::drawn
