/*
 * Writes a page as a PDF of stacked layers: sharp masks as fax data, colours and pictures as JPEG.
 * layered_pdf() gets the layers, either the bare scan as one mask or a set split by the engine,
 * and write_layers() packs them and places them on the page. PdfFile collects the objects and
 * notes where each begins, for the table at the end. Object numbers start at 1, so the helpers
 * return 0 for a failure.
 */
#include "tools/readpage/layered_pdf.h"

#include <leptonica/allheaders.h>
#include <tiffio.h>

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <span>
#include <vector>

#include "host/base/settings.h"
#include "host/page/layers.h"
#include "zenk/zenk.h"

namespace readpage {
namespace {

using namespace zenk;

// The paper of a scan is noise to those who read it; the colours of text hold no edges.
constexpr int BACKGROUND_QUALITY = 40, FOREGROUND_QUALITY = 40, PICTURE_QUALITY = 50;
constexpr int PICTURE_DPI = 150;

// Cuts the result at 399 characters, so anything of open length, such as names or data, is joined
// on outside it.
std::string format(const char* pattern, ...) {
  char text[400];
  va_list values;
  va_start(values, pattern);
  std::vsnprintf(text, sizeof text, pattern, values);
  va_end(values);
  return text;
}

// --- Pixels, packed ---

// A file of libtiff that is a string.
struct MemoryFile {
  std::string bytes;
  // May lie past the end after a seek: reading there gives nothing, and writing fills the gap with
  // zeros.
  std::size_t at = 0;

  static MemoryFile& of(thandle_t handle) { return *static_cast<MemoryFile*>(handle); }
  static tmsize_t read(thandle_t handle, void* to, tmsize_t size) {
    MemoryFile& file = of(handle);
    // The inner minimum keeps the unsigned difference from wrapping: at 12 in a file of 10 bytes
    // it is 10 - 10, not 10 - 12.
    const std::size_t count =
        std::min(static_cast<std::size_t>(size), file.bytes.size() - std::min(file.at, file.bytes.size()));
    if (count > 0) std::memcpy(to, file.bytes.data() + file.at, count);
    file.at += count;
    return static_cast<tmsize_t>(count);
  }
  static tmsize_t write(thandle_t handle, void* from, tmsize_t size) {
    MemoryFile& file = of(handle);
    const auto count = static_cast<std::size_t>(size);
    // Only ever grows, since libtiff also goes back to overwrite fields in the middle.
    if (file.bytes.size() < file.at + count) file.bytes.resize(file.at + count);
    std::memcpy(file.bytes.data() + file.at, from, count);
    file.at += count;
    return size;
  }
  static toff_t seek(thandle_t handle, toff_t offset, int whence) {
    MemoryFile& file = of(handle);
    // The offset is unsigned; a negative one arrives wrapped, and the addition wraps it back.
    const toff_t base = whence == SEEK_SET ? 0 : whence == SEEK_CUR ? file.at : file.bytes.size();
    return file.at = base + offset;
  }
  static int close(thandle_t) { return 0; }
  static toff_t size(thandle_t handle) { return of(handle).bytes.size(); }
};

// CCITT group 4; empty on failure. libtiff has the encoder, and its file holds nothing else worth keeping.
std::string fax_rows(const CImage& mask) {
  // Declared before the handle, so it is still there when TIFFClose() writes its last bytes into
  // it.
  MemoryFile file;
  const std::unique_ptr<TIFF, void (*)(TIFF*)> tiff(
      TIFFClientOpen("mask", "w", &file, MemoryFile::read, MemoryFile::write, MemoryFile::seek, MemoryFile::close,
                     MemoryFile::size, nullptr, nullptr),
      TIFFClose);
  if (!tiff) return {};
  TIFFSetField(tiff.get(), TIFFTAG_IMAGEWIDTH, mask.width);
  TIFFSetField(tiff.get(), TIFFTAG_IMAGELENGTH, mask.height);
  TIFFSetField(tiff.get(), TIFFTAG_BITSPERSAMPLE, 1);
  TIFFSetField(tiff.get(), TIFFTAG_SAMPLESPERPIXEL, 1);
  TIFFSetField(tiff.get(), TIFFTAG_PHOTOMETRIC, PHOTOMETRIC_MINISWHITE);
  TIFFSetField(tiff.get(), TIFFTAG_COMPRESSION, COMPRESSION_CCITTFAX4);
  // One strip for the whole image, so that the fax data is a single unbroken piece.
  TIFFSetField(tiff.get(), TIFFTAG_ROWSPERSTRIP, mask.height);
  // Rounded up to whole bytes: 1001 pixels take 126. The rows are then copied close together, as
  // the strip needs them, whatever distance the image keeps between them.
  const std::size_t bytes = static_cast<std::size_t>(mask.width + 7) / 8;
  std::vector<u8> rows;
  rows.reserve(bytes * static_cast<std::size_t>(mask.height));
  for (i32 y = 0; y < mask.height; ++y) rows.insert(rows.end(), mask.row(y), mask.row(y) + bytes);
  if (TIFFWriteEncodedStrip(tiff.get(), 0, rows.data(), static_cast<tmsize_t>(rows.size())) < 0) return {};
  // Puts out what libtiff still holds back, before the strip's place and length are asked for.
  TIFFFlushData(tiff.get());
  return file.bytes.substr(TIFFGetStrileOffset(tiff.get(), 0), TIFFGetStrileByteCount(tiff.get(), 0));
}

std::string jpeg(const CImage& image, int quality) {
  struct PixDeleter {
    void operator()(PIX* pix) const { pixDestroy(&pix); }
  };
  const bool is_grey = image.bpp == 8;
  const std::unique_ptr<PIX, PixDeleter> pix(pixCreate(image.width, image.height, is_grey ? 8 : 32));
  if (!pix) return {};
  for (i32 y = 0; y < image.height; ++y) {
    // Leptonica counts the length of a row in 32-bit words, which suits the pointer's type.
    l_uint32* const to = pixGetData(pix.get()) + static_cast<std::ptrdiff_t>(y) * pixGetWpl(pix.get());
    const u8* from = image.row(y);
    for (i32 x = 0; x < image.width; ++x) {
      if (is_grey)
        SET_DATA_BYTE(to, x, from[x]);
      else
        composeRGBPixel(from[3 * x], from[3 * x + 1], from[3 * x + 2], to + x);
    }
  }
  l_uint8* data = nullptr;
  std::size_t size = 0;
  const bool made = pixWriteMemJpeg(&data, &size, pix.get(), quality, 1) == 0;
  // The encoder's buffer comes from malloc. It is owned before the string is made, so it is freed
  // on every way out; a null pointer does no harm.
  const std::unique_ptr<l_uint8, void (*)(void*)> owner(data, std::free);
  return made ? std::string(data, data + size) : std::string();
}

// --- The file ---

class PdfFile {
 public:
  // The number of the new object.
  int add(const std::string& dictionary) { return add_object("<<" + dictionary + ">>"); }
  // Length counts the data alone, without the line break before endstream.
  int add_stream(const std::string& dictionary, const std::string& data) {
    return add_object("<<" + dictionary + format("/Length %zu>>\nstream\n", data.size()) + data + "\nendstream");
  }
  // The number that the next object will get, which lets an object refer to one not yet written.
  // In finish() it is also the size of the table, as entry 0 counts.
  int next() const { return static_cast<int>(offsets_.size()) + 1; }

  std::string finish(int catalog) {
    // Taken before the table is added, since startxref must point at its first byte.
    const std::size_t table = bytes_.size();
    bytes_ += format("xref\n0 %d\n0000000000 65535 f \n", next());
    // Each entry must be exactly 20 bytes long, so the space before the line break has to stay.
    for (const std::size_t offset : offsets_) bytes_ += format("%010zu 00000 n \n", offset);
    return bytes_ + format("trailer\n<</Size %d/Root %d 0 R>>\nstartxref\n%zu\n%%%%EOF\n", next(), catalog, table);
  }

 private:
  int add_object(const std::string& body) {
    // The offset must be noted before the object is added. The count afterwards is the object's
    // number.
    offsets_.push_back(bytes_.size());
    bytes_ += format("%zu 0 obj\n", offsets_.size()) + body + "\nendobj\n";
    return static_cast<int>(offsets_.size());
  }

  std::string bytes_ = "%PDF-1.5\n%\xE2\xE3\xCF\xD3\n";
  std::vector<std::size_t> offsets_;
};

std::string image_dictionary(const CImage& image) {
  return format("/Type/XObject/Subtype/Image/Width %d/Height %d", image.width, image.height);
}

// Ink paints, paper does not: also where the mask stands alone, and is painted in one colour.
int add_mask(PdfFile& file, const CImage& mask) {
  const std::string data = fax_rows(mask);
  if (data.empty()) return 0;
  // K -1 stands for group 4. BlackIs1 is left at its default, so black decodes to 0, which is the
  // sample that paints in an image mask.
  return file.add_stream(image_dictionary(mask) + format("/ImageMask true/BitsPerComponent 1/Filter/CCITTFaxDecode"
                                                         "/DecodeParms<</K -1/Columns %d/Rows %d>>",
                                                         mask.width, mask.height),
                         data);
}

int add_picture(PdfFile& file, const MrcLayer& layer, int mask) {
  const int quality = layer.kind == LAYER_KIND_BACKGROUND   ? BACKGROUND_QUALITY
                      : layer.kind == LAYER_KIND_FOREGROUND ? FOREGROUND_QUALITY
                                                            : PICTURE_QUALITY;
  const CImage* image = layer.image;
  CImage reduced;
  // Only pictures are reduced. At 300 dpi a width of 2480 becomes 2480 * 150 / 300 = 1240. Their
  // size on the page stays, as write_layers() takes it from the layer's edges, and if the
  // reduction fails the full image is used.
  if (layer.kind == LAYER_KIND_IMAGETTE && image->x_res > PICTURE_DPI) {
    constexpr int AREA_MEAN = 3;
    const tagSIZE size{std::max(image->width * PICTURE_DPI / image->x_res, 1),
                       std::max(image->height * PICTURE_DPI / image->x_res, 1)};
    if (image->GetImageArea(reduced, nullptr, &size, AREA_MEAN)) image = &reduced;
  }
  const std::string data = jpeg(*image, quality);
  if (data.empty()) return 0;
  const char* const space = layer.image->bpp == 8 ? "DeviceGray" : "DeviceRGB";
  return file.add_stream(image_dictionary(*image) +
                             format("/ColorSpace/%s/BitsPerComponent 8/Filter/DCTDecode", space) +
                             (mask ? format("/Mask %d 0 R", mask) : ""),
                         data);
}

RECERR write_layers(std::span<const MrcLayer> layers, const CPage& page, f64 true_resolution, std::string& pdf) {
  constexpr f64 POINTS_PER_INCH = 72;
  const CImage& scan = *page.GetImage(IMAGE_PREPROCESSED);
  // The value is a factor on the scan's own x_res and y_res, not dots per inch: with 1 and an
  // x_res of 300 a pixel is 72 / 300 = 0.24 points wide.
  const f64 points = POINTS_PER_INCH / true_resolution;
  const f64 x_scale = points / std::max(scan.x_res, 1), y_scale = points / std::max(scan.y_res, 1);
  const f64 height = scan.height * y_scale;
  PdfFile file;
  std::string drawing, names;
  // What is drawn later covers what is there, so the kinds go from the back to the front, whatever
  // their order in the set.
  for (const LAYER_KIND kind : {LAYER_KIND_BACKGROUND, LAYER_KIND_IMAGETTE, LAYER_KIND_FOREGROUND})
    for (const MrcLayer& layer : layers) {
      if (layer.kind != kind) continue;
      const int mask = layer.mask ? add_mask(file, *layer.mask) : 0;
      // With an image the mask only cuts it out; without one the mask itself is drawn, in the
      // layer's colour. A layer with neither ends up as 0 and fails below.
      const int object = layer.image ? add_picture(file, layer, mask) : mask;
      if (!object || (layer.mask && !mask)) return ERR_NO_MEMORY;
      names += format("/L%d %d 0 R", object, object);
      drawing += "q ";
      // Red is in the lowest byte: 0xFF8000 gives 0.000 0.502 1.000.
      if (!layer.image)
        drawing += format("%.3f %.3f %.3f rg ", (layer.colour & 255) / 255.0, (layer.colour >> 8 & 255) / 255.0,
                          (layer.colour >> 16 & 255) / 255.0);
      // An image fills a square of one by one point, so the matrix holds its width and height,
      // then its lower left corner. PDF counts upwards, hence the page's height less the bottom
      // edge.
      drawing +=
          format("%.3f 0 0 %.3f %.3f %.3f cm /L%d Do Q\n", (layer.right - layer.left) * x_scale,
                 (layer.bottom - layer.top) * y_scale, layer.left * x_scale, height - layer.bottom * y_scale, object);
    }
  // The page names its parent before that is written, so both numbers are worked out ahead. No
  // other object may be added between these lines and the two that follow.
  const int content = file.add_stream("", drawing), leaf = file.next(), pages = leaf + 1;
  file.add(format("/Type/Page/Parent %d 0 R/MediaBox[0 0 %.3f %.3f]/Contents %d 0 R/Resources<</XObject<<", pages,
                  scan.width * x_scale, height, content) +
           names + ">>>>");
  file.add(format("/Type/Pages/Count 1/Kids[%d 0 R]", leaf));
  pdf = file.finish(file.add(format("/Type/Catalog/Pages %d 0 R", pages)));
  return ERR_OK;
}

}  // namespace

RECERR layered_pdf(CPage& page, f64 true_resolution, std::string& pdf) {
  CImage* const scan = page.GetImage(IMAGE_PREPROCESSED);
  if (!scan) return ERR_NO_IMAGE;
  if (scan->bpp == 1) {  // a page of ink alone is a single layer
    const MrcLayer ink{.right = static_cast<f64>(scan->width),
                       .bottom = static_cast<f64>(scan->height),
                       .mask = scan,
                       .colour = 0,
                       .kind = LAYER_KIND_FOREGROUND};
    return write_layers({&ink, 1}, page, true_resolution, pdf);
  }
  const SettingsScope settings;
  zTorSetIntSettingU8(settings.id(), "Kernel.Mrc.MultiSelectorLayer", 1);  // most text has one colour
  MrcLayerSet* set = nullptr;
  if (const RECERR code = GetMrcLayersNew(&page, REQUEST_ALL_LAYERS, nullptr, &set)) return code;
  // The layers lie in the set, so it is deleted only after write_layers() has returned.
  const std::unique_ptr<MrcLayerSet, RECERR (*)(MrcLayerSet*)> owner(set, DeleteMrcLayers);
  return write_layers({set->layers, static_cast<std::size_t>(set->count)}, page, true_resolution, pdf);
}

}  // namespace readpage
