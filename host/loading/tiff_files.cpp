/*
 * Counts the pages of a TIFF file and reads one of them into a Leptonica picture. The chain of
 * page directories is followed here with small reads, and the places are kept for the file asked
 * last, so that libtiff can be opened right at the wanted page. libtiff gets its bytes through
 * TIFF_SOURCE, which also counts complaints. After the sizes are checked, the pixels come by one
 * of four ways: by Leptonica itself, as plain rows, as ink tiles, or as colours. Except on the
 * first way, resolution and orientation are applied here at the end.
 */
#include "host/loading/tiff_files.h"

#include <sys/stat.h>
#include <tiffio.h>
#include <unistd.h>

#include <algorithm>
#include <cstdarg>
#include <cstring>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <tuple>
#include <unordered_set>
#include <vector>

namespace zenk {
namespace {

// --- Where the pages stand ---

// The numbers of an open file, in its byte order.
class TIFF_NUMBERS {
 public:
  explicit TIFF_NUMBERS(int file) : file_(file) {
    u8 order = 0;
    // Must be known before the first call of at(), which turns the bytes by it.
    little_ = ::pread(file, &order, 1, 0) == 1 && order == 'I';
    constexpr u64 BIG = 43;
    is_big = at(2, 2) == BIG;
  }
  // 0 behind the end of the file.
  u64 at(u64 place, int bytes) const {
    u8 read[8];
    // pread leaves the position of the file alone, which the caller's FILE shares. A number cut
    // off by the end counts as 0 too, and find_pages takes that as the end or as a directory
    // without entries.
    if (::pread(file_, read, static_cast<std::size_t>(bytes), static_cast<off_t>(place)) != bytes) return 0;
    u64 value = 0;
    // The highest byte comes first: 2A 00 in a little-endian file is taken from behind and gives
    // 42.
    for (int i = 0; i < bytes; ++i) value = value << 8 | read[little_ ? bytes - 1 - i : i];
    return value;
  }

  bool is_big;  // the kind for files beyond 4 GB

 private:
  int file_;
  bool little_;
};

using PLACES = std::vector<u64>;  // of the pages' directories
constexpr u64 LOST = 0;           // the last one, when the file goes on, but not to a page

// The library would read all that each page says of itself, and damaged files can have a million that lie over each
// other.
PLACES find_pages(int file, u64 file_size) {
  const TIFF_NUMBERS numbers(file);
  // The two kinds differ in the width of places and counts, in the size of an entry, and in where
  // the head names the first directory: at byte 4, or at byte 8 in big files.
  const int place_size = numbers.is_big ? 8 : 4, count_size = numbers.is_big ? 8 : 2;
  const u64 entry_size = numbers.is_big ? 20 : 12;
  PLACES pages;
  std::unordered_set<u64> seen;  // damaged files may lead back
  for (u64 place = numbers.at(numbers.is_big ? 8 : 4, place_size); place != 0;) {
    const u64 entries = numbers.at(place, count_size);
    // More entries than the file has room for are damage, and the limit also keeps the product
    // below from overflowing. A place seen before would lead round in a circle.
    if (entries == 0 || entries > file_size / entry_size || !seen.insert(place).second) {
      // Counted as a page, so that the caller learns that something is missing. A file whose first
      // directory is bad has no pages instead.
      if (!pages.empty()) pages.push_back(LOST);
      break;
    }
    pages.push_back(place);
    // The place of the next directory stands behind the entries: for one at 8 with 10 entries of
    // 12 bytes, at 8 + 2 + 120 = 130.
    place = numbers.at(place + static_cast<u64>(count_size) + entries * entry_size, place_size);
  }
  return pages;
}

// Hosts read one page after the other: going through all before it each time would take the square of their number.
std::shared_ptr<const PLACES> pages_of(int file) {
  struct KNOWN_FILE {
    struct stat status {};
    std::shared_ptr<const PLACES> pages;

    bool is(const struct stat& other) const {
      const auto facts = [](const struct stat& s) {
        // A file that was replaced or written again differs in one of these, so its old places are
        // not used for it. `pages` is null until the first file was asked for.
        return std::tuple(s.st_dev, s.st_ino, s.st_size, s.st_mtim.tv_sec, s.st_mtim.tv_nsec);
      };
      return pages && facts(status) == facts(other);
    }
  };
  static std::mutex mutex;
  static KNOWN_FILE last;
  struct stat status {};
  if (::fstat(file, &status) != 0) return std::make_shared<const PLACES>();
  // Held while the pages are searched too: threads that ask for the same file walk through it
  // once, and the others wait.
  const std::lock_guard lock(mutex);
  if (!last.is(status))
    last = {status, std::make_shared<const PLACES>(find_pages(file, static_cast<u64>(status.st_size)))};
  // Callers share the list, so it stays alive for them when another file takes its place here.
  return last.pages;
}

// --- One page ---

// The file as libtiff sees it. Also counts what the codec complains of.
struct TIFF_SOURCE {
  // Borrowed from the caller and never closed here. libtiff keeps the address of this object as
  // its handle, so it must outlive the TIFF.
  int file;
  u64 size = 0, at = 0;
  int complaints = 0;

  explicit TIFF_SOURCE(int of_file) : file(of_file) {
    struct stat status {};
    if (::fstat(file, &status) == 0) size = static_cast<u64>(status.st_size);
  }

  tmsize_t read(u8* to, tmsize_t wanted) {
    tmsize_t done = 0;
    // pread may give less than was wanted. At the end or on an error the bytes so far are
    // returned, and libtiff notices the short count.
    while (done < wanted) {
      const ssize_t got =
          ::pread(file, to + done, static_cast<std::size_t>(wanted - done), static_cast<off_t>(at) + done);
      if (got <= 0) break;
      done += got;
    }
    at += static_cast<u64>(done);
    return done;
  }
  u64 seek(u64 to, int from) { return at = to + (from == SEEK_CUR ? at : from == SEEK_END ? size : 0); }
};

TIFF_SOURCE& of(thandle_t handle) { return *static_cast<TIFF_SOURCE*>(handle); }

struct TiffCloser {
  void operator()(TIFF* tiff) const { TIFFClose(tiff); }
};
using TiffPtr = std::unique_ptr<TIFF, TiffCloser>;

// At its first page, or at the one whose place is named.
TiffPtr open_tiff(TIFF_SOURCE& source, std::optional<u64> place) {
  const std::unique_ptr<TIFFOpenOptions, decltype(&TIFFOpenOptionsFree)> options(TIFFOpenOptionsAlloc(),
                                                                                 TIFFOpenOptionsFree);
  if (!options) return nullptr;
  // Converts to a plain function pointer because it captures nothing. The counter therefore comes
  // in as the user pointer that is set below.
  constexpr auto COUNT = [](TIFF*, void* counter, const char*, const char*, std::va_list) {
    ++*static_cast<int*>(counter);
    return 1;  // nothing is printed
  };
  TIFFOpenOptionsSetErrorHandlerExtR(options.get(), COUNT, &source.complaints);
  // Set for this one open file, not for the whole library, so that pages read at the same time in
  // other threads do not mix their counts.
  TIFFOpenOptionsSetWarningHandlerExtR(options.get(), COUNT, &source.complaints);
  // No single buffer may be larger than four bytes for each of MAX_PIXELS. Sizes made up by a
  // damaged head then fail instead of taking the memory.
  TIFFOpenOptionsSetMaxSingleMemAlloc(options.get(), MAX_PIXELS * sizeof(u32));
  // Without mapping: a mapped file that somebody shortens ends the process.
  constexpr const char *AT_FIRST_PAGE = "rm", *AT_NO_PAGE = "rmh";
  // With "h" libtiff reads just the head of the file and no directory, so a damaged first page
  // does not stop a later one from being read. TIFFSetSubDirectory must then follow before any
  // field is asked for.
  TiffPtr tiff(TIFFClientOpenExt(
      "", place ? AT_NO_PAGE : AT_FIRST_PAGE, &source,
      [](thandle_t handle, void* to, tmsize_t size) { return of(handle).read(static_cast<u8*>(to), size); },
      [](thandle_t, void*, tmsize_t) -> tmsize_t { return 0; },
      [](thandle_t handle, toff_t to, int from) -> toff_t { return of(handle).seek(to, from); },
      [](thandle_t) { return 0; },  // the file is the caller's
      [](thandle_t handle) -> toff_t { return of(handle).size; }, [](thandle_t, void**, toff_t*) { return 0; },
      [](thandle_t, void*, toff_t) {}, options.get()));
  if (tiff && place && !TIFFSetSubDirectory(tiff.get(), *place)) return nullptr;
  return tiff;
}

template <class T>
T tiff_field(TIFF* tiff, u32 tag) {
  // Stays zero for a field that is missing and has no default. T must be exactly the type that
  // libtiff writes for the tag, because the pointer passes through variable arguments, where the
  // compiler checks nothing.
  T value{};
  TIFFGetFieldDefaulted(tiff, tag, &value);
  return value;
}

struct TIFF_KIND {
  i32 width, height, bits, samples;
  u16 photometric;
  bool tiled, has_palette;

  explicit TIFF_KIND(TIFF* tiff)
      : width(clamped(tiff_field<u32>(tiff, TIFFTAG_IMAGEWIDTH))),
        height(clamped(tiff_field<u32>(tiff, TIFFTAG_IMAGELENGTH))),
        bits(tiff_field<u16>(tiff, TIFFTAG_BITSPERSAMPLE)),
        samples(tiff_field<u16>(tiff, TIFFTAG_SAMPLESPERPIXEL)),
        photometric(photometric_of(tiff)),
        tiled(TIFFIsTiled(tiff) != 0) {
    // libtiff lends pointers to its own tables. Here it matters only whether there are any.
    u16* colours[3];
    has_palette = TIFFGetField(tiff, TIFFTAG_COLORMAP, &colours[0], &colours[1], &colours[2]) != 0;
  }
  // Two samples are grey with one more channel, such as alpha. The two lowest photometric values
  // are white at 0 and black at 0.
  bool is_grey() const { return samples <= 2 && photometric <= PHOTOMETRIC_MINISBLACK; }
  bool is_one_of_bits(i32 wanted) const { return is_grey() && samples == 1 && bits == wanted && !has_palette; }

 private:
  // A size beyond the range of i32 would turn negative. One above the limit keeps it too large for
  // the check that follows.
  static i32 clamped(u32 size) { return static_cast<i32>(std::min<u32>(size, MAX_IMAGE_SIDE + 1)); }
  // Some fax programs do not say that ink is 1.
  static u16 photometric_of(TIFF* tiff) {
    // Asked without defaults, because it must be known whether the file says it at all.
    u16 value = 0;
    if (TIFFGetField(tiff, TIFFTAG_PHOTOMETRIC, &value)) return value;
    const u16 codec = tiff_field<u16>(tiff, TIFFTAG_COMPRESSION);
    const bool is_fax = codec >= COMPRESSION_CCITTRLE && codec <= COMPRESSION_CCITTFAX4;
    return is_fax ? PHOTOMETRIC_MINISWHITE : PHOTOMETRIC_MINISBLACK;
  }
};

// One bit or byte a pixel, as they stand in the file.
RECERR read_rows(TIFF* tiff, PIX* pix) {
  const tmsize_t row_size = static_cast<tmsize_t>(pixGetWpl(pix)) * 4;
  // A scanline longer than the row would be written over the next one. It may be shorter: 100
  // pixels of one bit take 13 bytes in the file and 16 in the picture, whose rows end on 4 bytes.
  if (TIFFScanlineSize(tiff) > row_size) return ERR_FILE;
  u8* const pixels = reinterpret_cast<u8*>(pixGetData(pix));
  for (i32 y = 0; y < pixGetHeight(pix); ++y)
    if (TIFFReadScanline(tiff, pixels + y * row_size, static_cast<u32>(y), 0) < 0) return ERR_FILE;
  return ERR_OK;
}

// One bit a pixel, tile by tile: as colour it would take 32 times the memory.
RECERR read_ink_tiles(TIFF* tiff, PIX* pix) {
  const u32 tile_width = tiff_field<u32>(tiff, TIFFTAG_TILEWIDTH),
            tile_height = tiff_field<u32>(tiff, TIFFTAG_TILELENGTH);
  const u32 width = static_cast<u32>(pixGetWidth(pix)), height = static_cast<u32>(pixGetHeight(pix));
  // Tiles are copied by whole bytes, so each must begin at a multiple of 8 pixels.
  if (tile_width % 8 != 0) return ERR_FILE;
  const std::size_t row_size = static_cast<std::size_t>(pixGetWpl(pix)) * 4, tile_row = tile_width / 8;
  std::vector<u8> tile(static_cast<std::size_t>(TIFFTileSize(tiff)));
  // The loop below takes this many bytes from the buffer, whatever libtiff says of the tile's
  // size.
  if (tile.size() < tile_row * tile_height) return ERR_FILE;
  u8* const pixels = reinterpret_cast<u8*>(pixGetData(pix));
  for (u32 y = 0; y < height; y += tile_height)
    for (u32 x = 0; x < width; x += tile_width) {
      if (TIFFReadTile(tiff, tile.data(), x, y, 0, 0) < 0) return ERR_FILE;
      // Tiles at the right edge stick out. A row of 100 pixels has 16 bytes: with tiles 96 wide,
      // the second begins at byte 12 and gives 4 of its 12 bytes.
      const std::size_t bytes = std::min(tile_row, row_size - x / 8);
      for (u32 row = 0; row < std::min(tile_height, height - y); ++row)
        std::memcpy(pixels + (y + row) * row_size + x / 8, tile.data() + row * tile_row, bytes);
    }
  return ERR_OK;
}

// Every other kind, as colour on white paper.
RECERR read_colours(TIFF* tiff, PIX* pix) {
  struct Image : TIFFRGBAImage {
    bool begun;
    explicit Image(TIFF* source) : TIFFRGBAImage{}, begun(false) {
      constexpr int STOP_AT_DAMAGE = 1;
      char reason[1024];
      begun = TIFFRGBAImageBegin(this, source, STOP_AT_DAMAGE, reason);
    }
    // Ends only what was begun, on each way out of the function.
    ~Image() {
      if (begun) TIFFRGBAImageEnd(this);
    }
  } image(tiff);
  if (!image.begun) return ERR_FILE;
  // With both the same, libtiff leaves the rows in the order of the file.
  image.orientation = image.req_orientation = ORIENTATION_TOPLEFT;  // turned by the caller
  const std::span<u32> pixels(pixGetData(pix), static_cast<std::size_t>(pixGetWidth(pix)) * pixGetHeight(pix));
  if (!TIFFRGBAImageGet(&image, pixels.data(), static_cast<u32>(pixGetWidth(pix)), static_cast<u32>(pixGetHeight(pix))))
    return ERR_FILE;
  for (u32& pixel : pixels) {  // colours are multiplied with their alpha already
    // What the alpha leaves free is filled with white: with an alpha of 128, a colour of 100
    // becomes 100 + 127 = 227.
    const u32 paper = 255 - TIFFGetA(pixel);
    const auto on_paper = [paper](u32 colour) { return std::min(colour + paper, 255u); };
    // From libtiff's order of channels to Leptonica's, which has red in the highest byte. The
    // lowest byte stays 0.
    pixel = on_paper(TIFFGetR(pixel)) << 24 | on_paper(TIFFGetG(pixel)) << 16 | on_paper(TIFFGetB(pixel)) << 8;
  }
  return ERR_OK;
}

RECERR read_pixels(TIFF* tiff, const TIFF_KIND& kind, PixPtr& pix) {
  // One bit is kept in rows and in tiles, 8 bits of grey in rows only. Everything else that comes
  // here goes through colours.
  const bool is_ink = kind.is_one_of_bits(1), is_rows = !kind.tiled && (is_ink || kind.is_one_of_bits(8));
  pix.reset(pixCreate(kind.width, kind.height, is_ink ? 1 : is_rows ? 8 : 32));
  if (!pix) return ERR_NO_MEMORY;
  if (!is_ink && !is_rows) {
    if (const RECERR error = read_colours(tiff, pix.get())) return error;
    // In a grey picture the three colours are equal, so one of them holds it all at a quarter of
    // the memory. The new picture is made before reset lets go of the old one.
    if (kind.is_grey()) pix.reset(pixGetRGBComponent(pix.get(), COLOR_RED));
    return pix ? ERR_OK : ERR_NO_MEMORY;
  }
  if (const RECERR error = is_rows ? read_rows(tiff, pix.get()) : read_ink_tiles(tiff, pix.get())) return error;
  // The rows were filled byte by byte, but Leptonica counts pixels from the top of 32-bit words.
  // This swaps on little-endian machines only.
  pixEndianByteSwap(pix.get());
  // Leptonica has ink as 1 in pictures of one bit, but black as 0 in those of 8 bits. Files that
  // say the opposite are inverted.
  const u16 as_kept = is_ink ? PHOTOMETRIC_MINISWHITE : PHOTOMETRIC_MINISBLACK;
  if (kind.photometric != as_kept) pixInvert(pix.get(), pix.get());
  // After the inversion, because the bits behind the end of a row would be turned as well.
  pixSetPadBits(pix.get(), 0);
  return ERR_OK;
}

void read_resolution(TIFF* tiff, PIX* pix) {
  const f64 unit = tiff_field<u16>(tiff, TIFFTAG_RESOLUTIONUNIT) == RESUNIT_CENTIMETER ? CM_PER_INCH : 1;
  const auto per_inch = [&](u32 tag) {
    // Half is added to round: 118.11 per centimetre is 299.9994 per inch and becomes 300. The
    // limit comes before the cast, which is undefined for numbers beyond i32.
    return static_cast<i32>(std::min(std::max(0., tiff_field<f32>(tiff, tag) * unit + 0.5), 1e6));  // 0 for no number
  };
  const i32 x_res = per_inch(TIFFTAG_XRESOLUTION), y_res = per_inch(TIFFTAG_YRESOLUTION);
  // If one direction is missing, the other stands for both. With neither it stays 0.
  pixSetResolution(pix, x_res ? x_res : y_res, y_res ? y_res : x_res);
}

}  // namespace

int count_tiff_pages(std::FILE* file) { return static_cast<int>(pages_of(::fileno(file))->size()); }

RECERR read_tiff_page(std::FILE* file, const char* path, int page, READ_PICTURE& out) {
  std::optional<u64> place;
  // libtiff finds the first page by itself, so the chain is not followed for it.
  if (page > 0) {
    const auto pages = pages_of(::fileno(file));
    if (static_cast<std::size_t>(page) >= pages->size()) return ERR_FILE;
    place = (*pages)[static_cast<std::size_t>(page)];
    if (place == LOST) return ERR_FILE;
  }
  TIFF_SOURCE source(::fileno(file));
  const TiffPtr tiff = open_tiff(source, place);
  if (!tiff) return ERR_FILE;
  const TIFF_KIND kind(tiff.get());
  const i64 file_size = static_cast<i64>(source.size), bits = i64{kind.bits} * kind.samples;
  RECERR error = check_size(kind.width, kind.height, bits, file_size);
  // A whole tile is held in memory while it is read, so its size from the file has to pass the
  // same check.
  if (!error && kind.tiled)
    error = check_size(tiff_field<u32>(tiff.get(), TIFFTAG_TILEWIDTH), tiff_field<u32>(tiff.get(), TIFFTAG_TILELENGTH),
                       bits, file_size);
  if (error) return error;
  // Palettes and odd depths in rows: Leptonica knows what they stand for. It turns them upright, too.
  if (kind.samples == 1 && !kind.tiled && !kind.is_one_of_bits(1) && !kind.is_one_of_bits(8)) {
    out.pix.reset(pixReadTiff(path, page));
    return out.pix ? ERR_OK : ERR_FILE;
  }
  source.complaints = 0;  // what is wrong with the head does no harm
  error = read_pixels(tiff.get(), kind, out.pix);
  if (error) return error;
  // libtiff can complain of damaged rows and still deliver them, so a page may be read with ERR_OK
  // and have errors here.
  out.codec_errors = source.complaints;
  // Before the turn, because the file gives both resolutions for the pixels as they are stored.
  read_resolution(tiff.get(), out.pix.get());
  const u16 orientation = tiff_field<u16>(tiff.get(), TIFFTAG_ORIENTATION);
  // Values outside 1 to 8 mean nothing in the standard and count as upright.
  out.pix = upright(std::move(out.pix), orientation >= 1 && orientation <= 8 ? orientation : 1);
  return out.pix ? ERR_OK : ERR_NO_MEMORY;
}

}  // namespace zenk
