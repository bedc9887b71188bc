// Draws one page of a PDF file, and notes on the way what the file says of it: its letters and its pictures.
//
// Only the sources of this folder include it: it needs the PDF library's own headers.
#pragma once

#include <SplashOutputDev.h>

#include <array>
#include <chrono>
#include <set>
#include <vector>

#include "host/image/image.h"
#include "host/page/pdf_info.h"
#include "host/pdf/letter_sources.h"
#include "host/pdf/marked_content.h"

namespace zenk {

struct PDF_PICTURE {
  f64 left = 0, top = 0, right = 0, bottom = 0;  // what can be seen of it, in pixels of the page
  i32 columns = 0, rows = 0;                     // its own pixels
  f64 width = 0, height = 0;                     // as large as it is drawn
  bool is_black_and_white = false;
  f64 area() const { return (right - left) * (bottom - top); }
};

// What is drawn: the text alone comes in black, whatever its colours are.
enum class PDF_LAYER { ALL, TEXT, DRAWING };

// The time that this thread has worked: a busy machine is no reason to give a page up.
struct WORKING_TIME {
  using duration = std::chrono::nanoseconds;
  using rep = duration::rep;
  using period = duration::period;
  using time_point = std::chrono::time_point<WORKING_TIME>;
  static constexpr bool is_steady = true;
  static time_point now();
};

// The JPEG file that a picture of a PDF file is; empty when it is none.
std::vector<u8> jpeg_file(Stream& picture);

class PAGE_DRAWING : public SplashOutputDev {
 public:
  using CLOCK = WORKING_TIME;
  PAGE_DRAWING(SplashColorMode mode, PDF_LAYER layer, CLOCK::time_point deadline);

  std::vector<PDF_LETTER> letters;  // that can be seen; their tags are places in `contents`
  MARKED_CONTENTS contents;
  PDFDoc* document = nullptr;
  std::array<f64, 6> to_page{};  // from the units of the file
  std::vector<PDF_PICTURE> pictures;
  std::vector<tagRECT> rules;  // lines and thin bars, level or upright
  // To find out what a page is, pictures of half of its size need no unpacking.
  bool leaves_out_large_pictures = false, has_left_out = false;
  std::vector<u8> scan_file;  // the last of these, when it is a JPEG file that shows all as it is
  CImage scan_pixels;         // or its pixels, when they have one component
  std::set<Ref> photographs;  // the other JPEG files: the library draws damaged ones without a word
  bool has_figures = false;   // pictures, or areas of a colour
  int hidden_letters = 0;     // such as scanning programs lay over their pictures
  int quarters[4] = {};       // letters by the way that their lines run: to the right, up, to the left, down
  // What comes too late is not drawn.
  bool is_late() { return late_ = late_ || CLOCK::now() > deadline_; }
  // Pages need some dozens at a time, and each takes 5 KB: a small file may ask for a million.
  bool has_too_many_states() const { return has_too_many_states_; }

  void startDoc(PDFDoc* file) {
    document = file;
    SplashOutputDev::startDoc(file);
  }
  void startPage(int page_number, GfxState* state, XRef* xref) override;
  void endPage() override;
  void saveState(GfxState* state) override {
    constexpr int MOST_STATES = 10'000;
    has_too_many_states_ |= ++saved_states_ > MOST_STATES;
    SplashOutputDev::saveState(state);
  }
  void restoreState(GfxState* state) override {
    --saved_states_;
    SplashOutputDev::restoreState(state);
  }
  void beginMarkedContent(const char* name, Dict* properties) override { contents.begin(name, properties); }
  void endMarkedContent(GfxState*) override { contents.end(); }
#if ZENK_POPPLER_YEAR < 25
  void beginForm(Ref form) override { contents.begin_form(form); }
  void endForm(Ref) override { contents.end_form(); }
#else
  void beginForm(Object*, Ref form) override { contents.begin_form(form); }
  void endForm(Object*, Ref) override { contents.end_form(); }
#endif

  void drawChar(GfxState* state, double x, double y, double dx, double dy, double origin_x, double origin_y,
                CharCode code, int bytes, const Unicode* unicode, int count) override;
  bool beginType3Char(GfxState* state, double x, double y, double dx, double dy, CharCode code, const Unicode* unicode,
                      int count) override;
  void endType3Char(GfxState* state) override;

  bool functionShadedFill(GfxState* state, GfxFunctionShading* shading) override;
  bool axialShadedFill(GfxState* state, GfxAxialShading* shading, double from, double to) override;
  bool radialShadedFill(GfxState* state, GfxRadialShading* shading, double from, double to) override;
  bool gouraudTriangleShadedFill(GfxState* state, GfxGouraudTriangleShading* shading) override;
  void stroke(GfxState* state) override;
  void fill(GfxState* state) override;
  void eoFill(GfxState* state) override;
  bool tilingPatternFill(GfxState* state, Gfx* gfx, Catalog* catalog, GfxTilingPattern* pattern, const double* matrix,
                         int x0, int y0, int x1, int y1, double x_step, double y_step) override;
  void beginTransparencyGroup(GfxState* state, const double* box, GfxColorSpace* blending, bool isolated, bool knockout,
                              bool for_soft_mask) override;
  void endTransparencyGroup(GfxState* state) override;

  void drawImageMask(GfxState* state, Object* ref, Stream* stream, int width, int height, bool invert, bool interpolate,
                     bool is_inline) override;
  void drawImage(GfxState* state, Object* ref, Stream* stream, int width, int height, GfxImageColorMap* colours,
                 bool interpolate, const int* mask_colours, bool is_inline) override;
  void drawMaskedImage(GfxState* state, Object* ref, Stream* stream, int width, int height, GfxImageColorMap* colours,
                       bool interpolate, Stream* mask, int mask_width, int mask_height, bool mask_invert,
                       bool mask_interpolate) override;
  void drawSoftMaskedImage(GfxState* state, Object* ref, Stream* stream, int width, int height,
                           GfxImageColorMap* colours, bool interpolate, Stream* mask, int mask_width, int mask_height,
                           GfxImageColorMap* mask_colours, bool mask_interpolate) override;

 private:
  struct GROUP {
    f64 x, y;  // from the group's corner to the page's
    bool is_mask;
  };
  void add_letter(const GfxState& state, PDF_LETTER letter, CharCode code, const Unicode* unicode, int count);
  void add_rules(const GfxState& state, bool is_stroke);
  bool add_picture(const GfxState& state, int columns, int rows, bool is_black_and_white);  // false: leave it out

  // Whether anything but text is wanted, and in time. What a letter draws of itself is text.
  bool draws_figures() { return !is_late() && (layer_ != PDF_LAYER::TEXT || inner_drawings_ > 0); }
  bool draws_shades() { return draws_figures() && (has_figures = true); }
  void make_black(GfxState& state);

  const PDF_LAYER layer_;
  const CLOCK::time_point deadline_;
  bool late_ = false, behind_space_ = false;
  bool has_too_many_states_ = false;
  int saved_states_ = 0;
  int inner_drawings_ = 0;  // letters and patterns that are small drawings themselves
  std::vector<GROUP> groups_;
  std::vector<LETTER_SOURCE> sources_;  // of `letters`
};

}  // namespace zenk
