// draw_page: writes a ready-made page as an image, and beside it what stands on it.
#include <leptonica/allheaders.h>

#include <cstdlib>
#include <cstring>
#include <exception>
#include <fstream>
#include <iostream>
#include <memory>
#include <stdexcept>
#include <string>

#include "Engine/analysis/box_file.h"
#include "drawn/page_truth.h"
#include "drawn/sample_pages.h"

using namespace zenk;

namespace {

constexpr const char* kUsage =
    "usage: draw_page PAGE OUT.png|OUT.tif [options]\n"
    "Writes the page, its zones as OUT.zones and its text as OUT.txt.\n"
    "  --dpi N        resolution, 300 unless given\n"
    "  --skew D       degrees, clockwise\n"
    "  --specks P     dirt, in percent of the page's pixels\n"
    "  --darkness D   0 to 1; below 0.5 thin strokes break, above it letters grow together\n"
    "  --grey         16 grey levels instead of black and white\n"
    "  --colour       24 bits, a little blurred\n"
    "  --truth        also the letters with their boxes, as OUT.xy and OUT.lcs, and the text with its type, as "
    "OUT.gtxt\n"
    "  --boxes        the zones, lines, letters and rules drawn over the page, in colour\n"
    "Pages:";

struct PixDeleter {
  void operator()(PIX* pix) const { pixDestroy(&pix); }
};
using PixPtr = std::unique_ptr<PIX, PixDeleter>;

// Copies an image into Leptonica's form. Pixels of 24 bits go one by one into 32-bit words,
// because Leptonica has its colours there; smaller depths are copied as whole rows of bytes and
// then swapped.
PixPtr to_pix(const CImage& image) {
  PixPtr pix(pixCreate(image.width, image.height, image.bpp == 24 ? 32 : image.bpp));
  if (!pix) throw std::bad_alloc();
  pixSetResolution(pix.get(), image.x_res, image.y_res);
  for (i32 y = 0; y < image.height; ++y) {
    const u8* from = image.row(y);
    // wpl is the length of a row in 32-bit words, padding included. The product is taken in a wide
    // type, so large pages do not overflow it.
    l_uint32* to = pixGetData(pix.get()) + static_cast<std::ptrdiff_t>(y) * pixGetWpl(pix.get());
    // composeRGBPixel builds whole machine words, which is why colour pages must miss the byte
    // swap below.
    if (image.bpp == 24)
      for (i32 x = 0; x < image.width; ++x, from += 3) composeRGBPixel(from[0], from[1], from[2], to + x);
    else
      std::memcpy(to, image.row(y), static_cast<size_t>((image.width * image.bpp + 7) / 8));
  }
  if (image.bpp != 24) pixEndianByteSwap(pix.get());  // Leptonica keeps rows in machine words
  return pix;
}

// The page in colour with all boxes over it: zones red, lines blue, letters green, rules orange; a letter that touches
// a rule is violet.
PixPtr with_boxes(const drawn::Drawing& drawing) {
  PixPtr pix(pixConvertTo32(to_pix(drawing.bw).get()));
  // Draws around the box instead of on it: with `away` 1 a letter at left 100 and 20 wide gets a
  // frame that starts at 99 and is 22 wide.
  auto frame = [&](const tagRECT& r, i32 away, i32 width, i32 red, i32 green, i32 blue) {
    BOX* box = boxCreate(r.left - away, r.top - away, r.width() + 2 * away, r.height() + 2 * away);
    pixRenderBoxArb(pix.get(), box, width, static_cast<l_uint8>(red), static_cast<l_uint8>(green),
                    static_cast<l_uint8>(blue));
    boxDestroy(&box);
  };
  for (const drawn::Letter& l : drawing.letters)
    l.touches_rule ? frame(l.box, 1, 1, 200, 0, 220) : frame(l.box, 1, 1, 0, 170, 60);
  for (const drawn::Line& l : drawing.lines) frame(l.box, 3, 1, 40, 90, 255);
  for (const drawn::DrawnRule& r : drawing.rule_lines) frame(r.box, 1, 1, 255, 140, 0);
  // Zones come last, so their thick frames stay on top where boxes meet.
  for (const drawn::Zone& z : drawing.zones)
    for (const tagRECT& r : z.rects) frame(r, 5, 3, 230, 0, 0);
  return pix;
}

void write_text(const std::string& path, const std::string& text) {
  std::ofstream file(path, std::ios::binary);
  file << text;
  // Flushing here brings a write error to light; the destructor of the stream would swallow it.
  if (!file.flush()) throw std::runtime_error(path + ": cannot be written");
}

void write_truth(const std::string& stem, const drawn::Drawing& drawing) {
  CLetterCont letters;
  letters.Attach(drawn::letters_of(drawing));
  if (OcrWriteLcs(letters, (stem + ".lcs").c_str()) ||
      xy_file_write_host_letters((stem + ".xy").c_str(), letters.letters(), 0, {0, 0}))
    throw std::runtime_error(stem + ": the letters cannot be written");
  write_text(stem + ".gtxt", drawn::marked_text_of(drawing));
}

void run(int argc, char** argv) {
  const std::string name = argv[1], path = argv[2];
  drawn::Scan scan;
  bool boxes = false, truth = false;
  for (int i = 3; i < argc; ++i) {
    const std::string option = argv[i];
    // Moves the loop's own `i` on, so the value is not taken for an option next. The index is
    // tested first, since `end` stays null when no value is left; `*end` refuses a tail, as in
    // "300x".
    auto number = [&] {
      char* end = nullptr;
      const f64 value = ++i < argc ? std::strtod(argv[i], &end) : 0;
      if (i >= argc || end == argv[i] || *end) throw std::runtime_error(option + " needs a number");
      return value;
    };
    if (option == "--dpi")
      scan.dpi = static_cast<i32>(number());
    else if (option == "--skew")
      scan.skew = number();
    else if (option == "--specks")
      scan.specks = number() / 100;
    else if (option == "--darkness")
      scan.darkness = number();
    else if (option == "--grey")
      scan.grey = true;
    else if (option == "--colour")
      scan.colour = true, scan.blur = 1;
    else if (option == "--truth")
      truth = true;
    else if (option == "--boxes")
      boxes = true;
    else
      throw std::runtime_error("unknown option " + option);
  }

  const drawn::SamplePage* page = nullptr;
  for (const drawn::SamplePage& p : drawn::sample_pages())
    if (name == p.name) page = &p;
  if (!page) throw std::runtime_error("there is no page '" + name + "'");
  // Once the type has passed the test below, `dot` is a real position, and the other names can be
  // cut from it: out/a.tif leads to out/a.zones and out/a.txt. The test minds case, so .PNG is
  // refused.
  const size_t dot = path.rfind('.');
  const std::string type = dot == std::string::npos ? "" : path.substr(dot);
  const bool tiff = type == ".tif" || type == ".tiff";
  if (!tiff && type != ".png") throw std::runtime_error(path + ": the name must end in .png or .tif");

  const drawn::Drawing drawing = drawn::draw(page->make(), scan);
  // Boxes take precedence over grey and colour, as with_boxes() starts from the black-and-white
  // drawing.
  PixPtr pix = boxes ? with_boxes(drawing)
                     : to_pix(scan.colour ? drawing.colour
                              : scan.grey ? drawing.grey
                                          : drawing.bw);
  // Brings grey to 4 bits with 16 levels and no colour map. The new image is made before reset()
  // frees the old one; a null result is caught before writing.
  if (scan.grey && !boxes) pix.reset(pixThresholdTo4bpp(pix.get(), 16, 0));
  // G4 can hold only 1 bit a pixel, so deeper pages go into TIFF with ZIP.
  const int format = !tiff ? IFF_PNG : pixGetDepth(pix.get()) == 1 ? IFF_TIFF_G4 : IFF_TIFF_ZIP;
  // pixWrite returns 0 on success. The files beside the image come only after it, so a failure
  // here writes none of them.
  if (!pix || pixWrite(path.c_str(), pix.get(), format)) throw std::runtime_error(path + ": cannot be written");
  write_text(path.substr(0, dot) + ".zones", drawn::zones_of(drawing));
  write_text(path.substr(0, dot) + ".txt", drawn::text_of(drawing));
  if (truth) write_truth(path.substr(0, dot), drawing);
}

}  // namespace

int main(int argc, char** argv) {
  if (argc < 3) {
    std::cerr << kUsage;
    for (const drawn::SamplePage& page : drawn::sample_pages()) std::cerr << ' ' << page.name;
    std::cerr << '\n';
    return 2;
  }
  try {
    run(argc, argv);
  } catch (const std::exception& error) {
    std::cerr << "draw_page: " << error.what() << '\n';
    return 1;
  }
  return 0;
}
