#include "host/loading/image_files.h"

#include <png.h>

#include <algorithm>
#include <array>
#include <csetjmp>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <string_view>
#include <vector>
// After cstdio, whose names they use.
#include <jerror.h>
#include <jpeglib.h>

#include "host/base/log.h"
#include "host/base/memory.h"
#include "host/base/wide_code.h"
#include "host/loading/page_load.h"
#include "host/loading/tiff_files.h"

namespace zenk {
namespace {

// Bytes of pixels for a byte of the file. No codec for grey or colour packs tighter; a header that claims more lies.
constexpr i64 MAX_EXPANSION = 4096;

struct FileCloser {
  void operator()(std::FILE* file) const { std::fclose(file); }
};
using FilePtr = std::unique_ptr<std::FILE, FileCloser>;

enum class FileKind { unknown, tiff, png, jpeg, pnm };

FileKind kind_of(std::string_view head) {
  using namespace std::string_view_literals;
  if (head.starts_with("II*\0"sv) || head.starts_with("MM\0*"sv) || head.starts_with("II+\0"sv) ||
      head.starts_with("MM\0+"sv))
    return FileKind::tiff;
  if (head.starts_with("\x89PNG\r\n\x1a\n"sv)) return FileKind::png;
  if (head.starts_with("\xff\xd8\xff"sv)) return FileKind::jpeg;
  if (head.size() > 2 && head[0] == 'P' && head[1] >= '1' && head[1] <= '6') return FileKind::pnm;
  return FileKind::unknown;
}

// An open image file. Only ordinary files count: a pipe or a device may never end.
struct ImageFile {
  FilePtr file;
  i64 size = 0;
  FileKind kind = FileKind::unknown;

  explicit ImageFile(const char* path) {
    std::error_code error;
    if (!path || !std::filesystem::is_regular_file(path, error)) return;
    size = static_cast<i64>(std::filesystem::file_size(path, error));
    file.reset(std::fopen(path, "rb"));
    if (error || !file) return;
    char head[8];
    kind = kind_of({head, std::fread(head, 1, sizeof head, file.get())});
    std::rewind(file.get());
  }
};

// --- Where a camera says which way is up ---

// The orientation (1 to 8) in the first directory of an Exif block, 1 when it has none.
int exif_orientation(std::span<const u8> block) {
  constexpr std::size_t TIFF_START = 6, ENTRY_SIZE = 12;
  constexpr u32 ORIENTATION_TAG = 0x112;
  if (block.size() < TIFF_START + 8 || std::memcmp(block.data(), "Exif\0\0", TIFF_START) != 0) return 1;
  const std::span<const u8> tiff = block.subspan(TIFF_START);
  const bool little = tiff[0] == 'I';
  const auto number = [&](std::size_t at, int bytes) -> u32 {
    u32 value = 0;
    if (at + bytes > tiff.size()) return 0;
    for (int i = 0; i < bytes; ++i) value = value << 8 | tiff[at + (little ? bytes - 1 - i : i)];
    return value;
  };
  const std::size_t directory = number(4, 4);
  const u32 entries = number(directory, 2);
  for (u32 i = 0; i < entries; ++i) {
    const std::size_t entry = directory + 2 + i * ENTRY_SIZE;
    if (entry + ENTRY_SIZE > tiff.size()) break;
    if (number(entry, 2) != ORIENTATION_TAG) continue;
    const u32 value = number(entry + 8, 2);
    return value >= 1 && value <= 8 ? static_cast<int>(value) : 1;
  }
  return 1;
}

// --- PNG ---

// Dots per inch from the chunk that holds the size of a pixel, 0 without one. Stands before the first pixels.
void read_png_resolution(std::FILE* file, i32& x_res, i32& y_res) {
  x_res = y_res = 0;
  std::fseek(file, 8, SEEK_SET);
  u8 chunk[8], data[9];
  const auto big_endian = [](const u8* p) { return static_cast<u32>(p[0]) << 24 | p[1] << 16 | p[2] << 8 | p[3]; };
  while (std::fread(chunk, 1, sizeof chunk, file) == sizeof chunk && std::memcmp(chunk + 4, "IDAT", 4) != 0) {
    const u32 length = big_endian(chunk);
    if (std::memcmp(chunk + 4, "pHYs", 4) == 0 && length == sizeof data) {
      constexpr u8 PER_METRE = 1;
      if (std::fread(data, 1, sizeof data, file) != sizeof data || data[8] != PER_METRE) return;
      const auto per_inch = [&](const u8* p) {
        return static_cast<i32>(std::min(big_endian(p) * CM_PER_INCH / 100 + 0.5, 1e6));
      };
      x_res = per_inch(data), y_res = per_inch(data + 4);
      return;
    }
    constexpr u32 MAX_LENGTH = 0x7fffffff;
    if (length > MAX_LENGTH || std::fseek(file, static_cast<long>(length) + 4, SEEK_CUR) != 0) return;
  }
}

RECERR read_png(ImageFile& source, bool colour, READ_PICTURE& out) {
  constexpr long BIT_DEPTH_PLACE = 24;
  u8 bit_depth = 8, colour_type = 0;
  std::fseek(source.file.get(), BIT_DEPTH_PLACE, SEEK_SET);
  if (std::fread(&bit_depth, 1, 1, source.file.get()) != 1 || std::fread(&colour_type, 1, 1, source.file.get()) != 1)
    return ERR_FILE;
  i32 x_res = 0, y_res = 0;
  read_png_resolution(source.file.get(), x_res, y_res);
  std::rewind(source.file.get());

  struct Image : png_image {
    Image() : png_image{} { version = PNG_IMAGE_VERSION; }
    ~Image() { png_image_free(this); }
  } image;
  if (!png_image_begin_read_from_stdio(&image, source.file.get())) return ERR_FILE;
  const bool has_colour = image.format & PNG_FORMAT_FLAG_COLOR, has_alpha = image.format & PNG_FORMAT_FLAG_ALPHA;
  constexpr i32 SAMPLES[7] = {1, 1, 3, 1, 2, 1, 4};  // by the header's colour type
  if (const RECERR error = check_size(image.width, image.height, bit_depth * SAMPLES[colour_type % 7], source.size))
    return error;
  // Leptonica keeps R, G, B, A from the high byte of a word down, and grey bytes in the order of big-endian words.
  const bool grey = !has_colour && !has_alpha;
  image.format = grey ? PNG_FORMAT_GRAY : PNG_FORMAT_ABGR;
  PixPtr pix(pixCreateNoInit(static_cast<i32>(image.width), static_cast<i32>(image.height), grey ? 8 : 32));
  if (!pix) return ERR_NO_MEMORY;
  if (!png_image_finish_read(&image, nullptr, pixGetData(pix.get()), pixGetWpl(pix.get()) * 4, nullptr))
    return ERR_FILE;
  if (grey) pixEndianByteSwap(pix.get());
  if (has_alpha) pixSetSpp(pix.get(), 4);
  pixSetResolution(pix.get(), x_res, y_res);
  if (grey && bit_depth == 1) {
    constexpr i32 MIDDLE = 128;
    pix.reset(pixThresholdToBinary(pix.get(), MIDDLE));
  }
  return take_picture(std::move(pix), colour, out) ? ERR_OK : ERR_NO_MEMORY;
}

// --- JPEG ---

// Errors jump out of the codec; between here and there lie only plain C frames and objects without destructors.
struct JpegErrors {
  jpeg_error_mgr base;
  std::jmp_buf escape;
  i32 damage;  // places where pixels are missing
  bool ended_early;
  bool no_memory;
  bool cancelled;
};
JpegErrors& errors_of(j_common_ptr codec) { return *reinterpret_cast<JpegErrors*>(codec->err); }

// What the codec calls on its way.
struct JpegProgress {
  jpeg_progress_mgr base;
  bool (*stopped)();
};

// Each scan of a progressive file goes over the whole picture, and takes no more than a few bytes: a small file could
// keep the codec busy for hours. Programs write some ten of them.
void watch_jpeg(j_common_ptr codec) {
  constexpr int MOST_SCANS = 100;
  const auto stopped = reinterpret_cast<JpegProgress*>(codec->progress)->stopped;
  errors_of(codec).cancelled = stopped && stopped();
  if (errors_of(codec).cancelled || reinterpret_cast<j_decompress_ptr>(codec)->input_scan_number > MOST_SCANS)
    std::longjmp(errors_of(codec).escape, 1);
}

struct JpegState {
  jpeg_decompress_struct codec;
  JpegErrors errors;
  JpegProgress progress;
  PIX* pix;
  PIX* greys;  // beside the colours, where the file keeps them apart
  int orientation;
};

void start_jpeg(JpegState& state, std::FILE* file) {
  state.codec.err = jpeg_std_error(&state.errors.base);
  state.errors.base.error_exit = [](j_common_ptr codec) {
    errors_of(codec).no_memory = codec->err->msg_code == JERR_OUT_OF_MEMORY;
    std::longjmp(errors_of(codec).escape, 1);
  };
  // Only a file that ends before its picture does is refused. Much else is harmless.
  state.errors.base.emit_message = [](j_common_ptr codec, int level) {
    if (level >= 0) return;
    switch (codec->err->msg_code) {
      case JWRN_JPEG_EOF:
        errors_of(codec).ended_early = true;
        break;
      case JWRN_HIT_MARKER:
      case JWRN_HUFF_BAD_CODE:
      case JWRN_MUST_RESYNC:
        ++errors_of(codec).damage;
        break;
      case JWRN_EXTRANEOUS_DATA: {
        constexpr int MANY = 100;  // bytes that nobody wanted: pixels were read out of step
        errors_of(codec).damage += codec->err->msg_parm.i[0] >= MANY;
      }
    }
  };
  state.errors.base.output_message = [](j_common_ptr) {};
  jpeg_create_decompress(&state.codec);
  state.progress.base.progress_monitor = watch_jpeg;
  state.codec.progress = &state.progress.base;
  jpeg_stdio_src(&state.codec, file);
  jpeg_save_markers(&state.codec, JPEG_APP0 + 1, 0xffff);
}

// Rows of the codec into a row of words (R, G, B from the high byte down) or of big-endian bytes. Four components are
// inks; most programs store how much light they leave.
void put_row(const u8* from, u32* row, i32 width, int components, bool inks_as_light) {
  if (components == 1) {
    for (; width >= 4; width -= 4, from += 4, ++row) {
      std::memcpy(row, from, 4);
      *row = __builtin_bswap32(*row);
    }
    for (i32 x = 0; x < width; ++x) SET_DATA_BYTE(row, x, from[x]);
    return;
  }
  const u32 invert = components == 4 && !inks_as_light ? 255 : 0;
  for (i32 x = 0; x < width; ++x, from += components) {
    u32 r = from[0] ^ invert, g = from[1] ^ invert, b = from[2] ^ invert;
    if (components == 4) {
      const u32 black = from[3] ^ invert;
      r = r * black / 255, g = g * black / 255, b = b * black / 255;
    }
    row[x] = r << 24 | g << 16 | b << 8;
  }
}

// The greys and colours of a row whose pixels are a grey and two differences from it.
ZENK_WIDE void put_grey_and_colours(const u8* __restrict from, u8* __restrict greys, u32* __restrict colours,
                                    i32 width) {
  constexpr i32 ONE = 1 << 16, HALF = ONE / 2;
  constexpr i32 RED = 91881, GREEN_OF_BLUE = 22554, GREEN_OF_RED = 46802, BLUE = 116130;  // 1.402, .344, .714, 1.772
  for (i32 x = 0; x < width; ++x) {
    const i32 grey = from[3 * x], to_blue = from[3 * x + 1] - 128, to_red = from[3 * x + 2] - 128;
    const i32 r = std::clamp(grey + ((RED * to_red + HALF) >> 16), 0, 255);
    const i32 g = std::clamp(grey + ((HALF - GREEN_OF_BLUE * to_blue - GREEN_OF_RED * to_red) >> 16), 0, 255);
    const i32 b = std::clamp(grey + ((BLUE * to_blue + HALF) >> 16), 0, 255);
    greys[x] = static_cast<u8>(grey);
    colours[x] =
        static_cast<u32>(r) << L_RED_SHIFT | static_cast<u32>(g) << L_GREEN_SHIFT | static_cast<u32>(b) << L_BLUE_SHIFT;
  }
}

// Decodes into state.pix. Only plain data lives in this frame: errors jump over it.
RECERR decode_jpeg(JpegState& state, std::FILE* file, i64 file_size, bool colour) {
  if (setjmp(state.errors.escape))
    return state.errors.cancelled ? ERR_CANCELLED : state.errors.no_memory ? ERR_NO_MEMORY : ERR_FILE;
  start_jpeg(state, file);
  jpeg_decompress_struct& codec = state.codec;
  if (jpeg_read_header(&codec, TRUE) != JPEG_HEADER_OK) return ERR_FILE;
  const RECERR size_error = check_size(codec.image_width, codec.image_height, 8 * codec.num_components, file_size);
  if (size_error) return size_error;
  // A block of 8 x 8 pixels takes at least a bit.
  if (static_cast<i64>(codec.image_width) * codec.image_height / 512 > file_size) return ERR_FILE;
  for (jpeg_saved_marker_ptr marker = codec.marker_list; marker; marker = marker->next)
    if (state.orientation == 1) state.orientation = exif_orientation({marker->data, marker->data_length});

  const bool four_inks = codec.jpeg_color_space == JCS_CMYK || codec.jpeg_color_space == JCS_YCCK;
  const bool grey = codec.num_components == 1 || (!colour && codec.jpeg_color_space == JCS_YCbCr);
  const bool both = colour && codec.jpeg_color_space == JCS_YCbCr;
  codec.out_color_space = four_inks ? JCS_CMYK : grey ? JCS_GRAYSCALE : both ? JCS_YCbCr : JCS_RGB;
  jpeg_start_decompress(&codec);
  const i32 width = static_cast<i32>(codec.output_width), height = static_cast<i32>(codec.output_height);
  state.pix = pixCreateNoInit(width, height, grey ? 8 : 32);
  if (both) state.greys = pixCreateNoInit(width, height, 8);
  if (!state.pix || (both && !state.greys)) return ERR_NO_MEMORY;
  const auto new_row = [&codec](int components) {
    return (*codec.mem->alloc_sarray)(reinterpret_cast<j_common_ptr>(&codec), JPOOL_IMAGE,
                                      codec.output_width * components, 1);
  };
  const JSAMPARRAY row = new_row(codec.output_components), greys = both ? new_row(1) : nullptr;
  // The codec looks a little ahead, so a file that lacks no more than its end mark runs out in its last rows.
  constexpr i32 LOOK_AHEAD_ROWS = 32;
  for (i32 y = 0; y < height; ++y) {
    if (jpeg_read_scanlines(&codec, row, 1) != 1) return ERR_FILE;
    if (state.errors.ended_early && y < height - LOOK_AHEAD_ROWS) return ERR_FILE;
    const auto row_of = [y](PIX* pix) { return pixGetData(pix) + static_cast<std::ptrdiff_t>(y) * pixGetWpl(pix); };
    if (both) {
      put_grey_and_colours(row[0], greys[0], row_of(state.pix), width);
      put_row(greys[0], row_of(state.greys), width, 1, false);
    } else {
      put_row(row[0], row_of(state.pix), width, codec.output_components, codec.saw_Adobe_marker);
    }
  }
  constexpr int PER_INCH = 1, PER_CENTIMETRE = 2;
  const f64 unit = codec.density_unit == PER_INCH ? 1 : codec.density_unit == PER_CENTIMETRE ? CM_PER_INCH : 0;
  for (PIX* const pix : {state.pix, state.greys})
    if (pix)
      pixSetResolution(pix, static_cast<i32>(codec.X_density * unit + 0.5),
                       static_cast<i32>(codec.Y_density * unit + 0.5));
  return ERR_OK;
}

RECERR read_jpeg(ImageFile& source, bool colour, bool (*stopped)(), READ_PICTURE& out) {
  JpegState state{};
  state.orientation = 1;
  state.progress.stopped = stopped;
  const RECERR result = decode_jpeg(state, source.file.get(), source.size, colour);
  jpeg_destroy_decompress(&state.codec);
  PixPtr pix(state.pix), greys(state.greys);
  if (result) return result;
  out.codec_errors = state.errors.damage;
  if (greys)
    out.pix = std::move(greys), out.colours = std::move(pix);
  else if (!take_picture(std::move(pix), colour, out))
    return ERR_NO_MEMORY;
  const bool has_colours = out.colours != nullptr;
  out.pix = upright(std::move(out.pix), state.orientation);
  out.colours = upright(std::move(out.colours), state.orientation);
  return out.pix && has_colours == (out.colours != nullptr) ? ERR_OK : ERR_NO_MEMORY;
}

// --- TIFF and PNM ---

RECERR read_tiff(ImageFile& source, const char* path, int page, bool colour, READ_PICTURE& out) {
  if (const RECERR error = read_tiff_page(source.file.get(), path, page, out)) return error;
  return take_picture(std::move(out.pix), colour, out) ? ERR_OK : ERR_NO_MEMORY;
}

RECERR read_pnm(ImageFile& source, const char* path, bool colour, READ_PICTURE& out) {
  i32 width = 0, height = 0, bits = 0, samples = 0, kind = 0;
  if (readHeaderPnm(path, &width, &height, nullptr, &kind, &bits, &samples)) return ERR_FILE;
  if (const RECERR error = check_size(width, height, static_cast<i64>(bits) * samples, source.size)) return error;
  // Neither the plain nor the raw kinds pack their pixels.
  const bool plain_text = kind <= 3;
  const i64 row = plain_text ? static_cast<i64>(width) * samples : (static_cast<i64>(width) * bits * samples + 7) / 8;
  if (row * height > source.size) return ERR_FILE;
  PixPtr pix(pixReadStream(source.file.get(), 0));
  if (!pix) return ERR_FILE;
  return take_picture(std::move(pix), colour, out) ? ERR_OK : ERR_NO_MEMORY;
}

// --- Colours ---

ZENK_WIDE void mix_greys(const u32* __restrict colours, i32 width, u8* __restrict greys) {
  constexpr u32 RED = 77, GREEN = 150, BLUE = 29, HALF = 128;  // of 256
  for (i32 x = 0; x < width; ++x) {
    const u32 pixel = colours[x];
    const u32 r = pixel >> L_RED_SHIFT & 255, g = pixel >> L_GREEN_SHIFT & 255, b = pixel >> L_BLUE_SHIFT & 255;
    greys[x] = static_cast<u8>((RED * r + GREEN * g + BLUE * b + HALF) >> 8);
  }
}

// Null without memory.
PixPtr greys_of(PIX* colours) {
  const i32 width = pixGetWidth(colours), height = pixGetHeight(colours);
  PixPtr greys(pixCreateNoInit(width, height, 8));
  if (!greys) return greys;
  pixCopyResolution(greys.get(), colours);
  std::vector<u8> row(static_cast<std::size_t>(width));
  for (i32 y = 0; y < height; ++y) {
    const auto row_of = [y](PIX* pix) { return pixGetData(pix) + static_cast<std::ptrdiff_t>(y) * pixGetWpl(pix); };
    mix_greys(row_of(colours), width, row.data());
    put_row(row.data(), row_of(greys.get()), width, 1, false);
  }
  return greys;
}

}  // namespace

RECERR check_size(i64 width, i64 height, i64 bits_per_pixel, i64 file_size) {
  if (width <= 0 || height <= 0) return ERR_FILE;
  if (width > MAX_IMAGE_SIDE || height > MAX_IMAGE_SIDE || width * height > MAX_PIXELS) return ERR_IMAGE_SIZE;
  const bool packs_without_limit = bits_per_pixel == 1;  // a blank fax line takes one bit; the page is small anyway
  if (!packs_without_limit && width * height * bits_per_pixel / 8 / MAX_EXPANSION > file_size) return ERR_FILE;
  return ERR_OK;
}

PixPtr upright(PixPtr pix, int orientation) {
  struct Turn {
    int quarters;  // clockwise
    bool mirror;   // left to right, afterwards
  };
  static constexpr Turn TURNS[9] = {{0, false}, {0, false}, {0, true}, {2, false}, {2, true},
                                    {1, true},  {1, false}, {3, true}, {3, false}};
  const Turn turn = TURNS[orientation];
  if (pix && turn.quarters) pix.reset(pixRotateOrth(pix.get(), turn.quarters));
  if (pix && turn.mirror) pix.reset(pixFlipLR(nullptr, pix.get()));
  return pix;
}

bool take_picture(PixPtr pix, bool colour, READ_PICTURE& out) {
  if (pix && pixGetColormap(pix.get())) pix.reset(pixRemoveColormap(pix.get(), REMOVE_CMAP_BASED_ON_SRC));
  if (!pix) return false;
  put_on_white(pix.get());
  const i32 depth = pixGetDepth(pix.get());
  if (depth == 1 || depth == 8)
    out.pix = std::move(pix);
  else if (depth == 32)
    out.pix = greys_of(pix.get());
  else
    out.pix.reset(pixConvertTo8(pix.get(), 0));
  if (depth == 32 && colour) out.colours = std::move(pix);
  return out.pix != nullptr;
}

RECERR read_image_file(const char* path, int page, bool colour, bool (*stopped)(), READ_PICTURE& out) try {
  ImageFile source(path);
  if (!source.file || page < 0 || (page > 0 && source.kind != FileKind::tiff)) return ERR_FILE;
  keep_freed_memory();  // the codecs take a scan's worth, too
  switch (source.kind) {
    case FileKind::tiff:
      return read_tiff(source, path, page, colour, out);
    case FileKind::png:
      return read_png(source, colour, out);
    case FileKind::jpeg:
      return read_jpeg(source, colour, stopped, out);
    case FileKind::pnm:
      return read_pnm(source, path, colour, out);
    case FileKind::unknown:
      break;
  }
  return ERR_FILE;
} catch (...) {
  return error_of_exception(__FILE__, __LINE__);
}

int CountPages(const char* path) try {
  const ImageFile source(path);
  if (!source.file || source.kind == FileKind::unknown) return 0;
  return source.kind == FileKind::tiff ? count_tiff_pages(source.file.get()) : 1;
} catch (...) {
  error_of_exception(__FILE__, __LINE__);
  return 0;
}

}  // namespace zenk
