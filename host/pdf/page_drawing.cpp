/*
 * Draws a PDF page through the Splash library and notes on the way what stands on it: letters,
 * rules, pictures and marked content. The library calls the overridden methods as it goes through
 * the page; they record what matters and hand the call on if the layer shows it. `groups_` holds
 * the shift from a transparency group to the page, and `inner_drawings_` is above 0 inside glyph
 * drawings and pattern tiles, whose parts are not recorded. `startPage` must come first, and
 * `endPage` mends the letters once all are known.
 */
#include "host/pdf/page_drawing.h"

#include <GfxFont.h>
#include <splash/SplashFont.h>
#include <splash/SplashPath.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <ctime>
#include <limits>
#include <memory>
#include <string_view>

#include "host/page/letters.h"
#include "host/pdf/pdf_tags.h"

namespace zenk {
namespace {

constexpr int HIDDEN = 3;  // text rendering mode: neither filled nor stroked

// Not const, because the library's constructor takes a plain pointer to it.
SplashColor paper = {255, 255, 255, 255};

// A box that grows; coordinates from files may be anything, and are cut to those of pages.
struct EXTENT {
  // Starts inside out, so the first point sets all four sides. `top`, `right` and `bottom` are
  // made from `left`, which must stay the first member.
  f64 left = std::numeric_limits<f64>::max(), top = left, right = -left, bottom = -left;
  void add(f64 x, f64 y) {
    left = std::min(left, x), right = std::max(right, x);
    top = std::min(top, y), bottom = std::max(bottom, y);
  }
  tagRECT rect() const {
    // The cut has to come before the cast: a f64 outside the range of an i32 has no defined
    // result.
    const auto pixel = [](f64 value) {
      return static_cast<i32>(std::clamp<f64>(value, -MAX_IMAGE_SIDE, MAX_IMAGE_SIDE));
    };
    return {pixel(std::floor(left)), pixel(std::floor(top)), pixel(std::ceil(right)), pixel(std::ceil(bottom))};
  }
};

constexpr std::size_t MOST_RULES = 20000;             // maps have no end of them
constexpr f64 THICKEST_RULE = 12, LEAST_FIGURE = 40;  // pixels
// Thin and clearly longer than thick: a bar 2 pixels thick must be 12 long, one of 5 must be 20,
// and one above 12 is no rule at any length.
bool is_rule(f64 length, f64 thickness) {
  constexpr f64 LEAST_LENGTH = 12, LEAST_RATIO = 4;
  return thickness <= THICKEST_RULE && length >= std::max(LEAST_LENGTH, LEAST_RATIO * thickness);
}

// The font's name is asked beside its flags, which may not tell. It is searched anywhere, as
// embedded fonts carry a prefix: "ABCDEF+CMBX10" counts as bold. CMBX and CMTI are the bold and
// the italic of Computer Modern.
u16 attributes_of(const GfxFont& font) {
  const std::string name = font.getName().value_or("");
  const auto is_named = [&name](const char* part) { return name.find(part) != std::string::npos; };
  const bool bold = font.isBold() || is_named("Bold") || is_named("Black") || is_named("Heavy") || is_named("CMBX");
  const bool italic = font.isItalic() || is_named("Italic") || is_named("Oblique") || is_named("CMTI");
  u32 attributes = (bold ? LETTER_BOLD : LETTER_REGULAR) | (italic ? LETTER_ITALIC : LETTER_UPRIGHT);
  attributes |= font.isFixedWidth() ? LETTER_FIXED_PITCH : LETTER_PROPORTIONAL;
  attributes |= font.isSerif() ? LETTER_SERIF : LETTER_SANS_SERIF;
  return static_cast<u16>(attributes);
}

// Red goes into the lowest byte, as in `WORD_FONT`: pure red is 0x0000FF.
u32 packed(const GfxRGB& rgb) { return colToByte(rgb.r) | colToByte(rgb.g) << 8 | colToByte(rgb.b) << 16; }

// A picture fills a unit square whose y axis points up, while that of the bitmap points down. So
// the fourth number is negative when the picture stands upright; turned and mirrored ones fail
// here.
bool is_upright(const GfxState& state) {
  constexpr f64 LEAN = 0.5;  // pixels
  const f64* ctm = state.getCTM();
  return ctm[0] > 0 && ctm[3] < 0 && std::abs(ctm[1]) < LEAN && std::abs(ctm[2]) < LEAN;
}

// The greys or bits of a picture with one component. Empty for all others.
CImage plain_pixels(Stream& stream, int width, int height, GfxImageColorMap& colours) {
  CImage image;
  const int bits = colours.getBits();
  if (colours.getNumPixelComps() != 1 || bits > 8 || !image.Create(width, height, bits == 1 ? 1 : 8)) return {};
  // The colour map is asked once for every value a pixel can have, 2 for one bit and 256 for
  // eight, instead of once for every pixel.
  std::array<u8, 256> greys{};
  for (int value = 0; value < 1 << bits; ++value) {
    const auto component = static_cast<unsigned char>(value);
    GfxGray grey;
    colours.getGray(&component, &grey);
    greys[static_cast<std::size_t>(value)] = colToByte(grey);
  }
  ImageStream lines(&stream, width, 1, bits);
  lines.reset();
  for (i32 y = 0; y < height; ++y) {
    const unsigned char* line = lines.getLine();
    // A line that cannot be read discards the whole picture, so callers do not get half of one.
    if (!line) return {};
    u8* row = image.row(y);
    for (i32 x = 0; x < width; ++x) {
      // In images of one bit a set bit is black, and the leftmost pixel is the highest bit: x = 10
      // sets 0x20 in byte 1. Light pixels are not written, so the rows must begin as 0.
      const u8 grey = greys[line[x]];
      if (bits > 1)
        row[x] = grey;
      else if (grey < 128)
        row[x / 8] |= static_cast<u8>(0x80 >> x % 8);
    }
  }
  lines.close();
  return image;
}

// The file in the stream, when other readers see the same picture in it: upright, with ordinary colours. Else nothing.
std::vector<u8> plain_jpeg(Stream& stream, GfxImageColorMap& colours) {
  constexpr std::size_t HEADERS = 1 << 16;
  static constexpr std::string_view CAMERA = "Exif";  // says which side is up, which counts for nothing in a PDF file
  const GfxColorSpaceMode mode = colours.getColorSpace()->getMode();
  // A JPEG file does not know the colour space and decoding range that the PDF gives it. Four
  // components, or a range from 1 to 0 that inverts the picture, would look different elsewhere.
  const bool is_plain = (mode == csDeviceGray || mode == csCalGray || mode == csDeviceRGB || mode == csCalRGB ||
                         (mode == csICCBased && colours.getNumPixelComps() != 4)) &&
                        colours.getDecodeLow(0) == 0 && colours.getDecodeHigh(0) == 1;
  if (!is_plain) return {};
  std::vector<u8> bytes = jpeg_file(stream);
  const auto headers_end = bytes.begin() + static_cast<std::ptrdiff_t>(std::min(bytes.size(), HEADERS));
  // Spoiling one letter of the mark makes readers pass over the block, and no length in the file
  // changes. The search ends after 64 KB, as the mark stands among the headers and compressed data
  // may contain the same bytes by chance.
  if (const auto camera = std::search(bytes.begin(), headers_end, CAMERA.begin(), CAMERA.end()); camera != headers_end)
    *camera = 0;
  return bytes;
}

bool is_space(u32 code) { return code == ' ' || code == 0xA0 || (code >= 0x2000 && code <= 0x200B) || code == 0x3000; }

// Signs of symbol fonts that stand in the private area of Unicode, ligatures as their letters, and no control
// characters.
std::u32string plain_codes(const Unicode* unicode, int count) {
  // In the order of their codes from 0xFB00 on; the last two both read "st". The result can thus
  // be longer than the input: one ligature gives up to three letters. Codes that cannot be text
  // become `UNKNOWN_LETTER` rather than vanish, so their letter is still counted.
  static constexpr const char32_t* LIGATURES[] = {U"ff", U"fi", U"fl", U"ffi", U"ffl", U"st", U"st"};
  std::u32string codes;
  for (int i = 0; i < count; ++i) {
    const u32 code = unicode[i];
    if (code >= 0xFB00 && code <= 0xFB06)
      codes += LIGATURES[code - 0xFB00];
    else if (code == 0xAD)
      codes += U'-';
    else if (code == 0xF0B7 || code == 0xF095 || code == 0xF09F)
      codes += U'\u2022';
    else if (code == 0xF0A7)
      codes += U'\u25AA';
    else if (code == 0xF0FC)
      codes += U'\u2713';
    else if (code >= 0xF020 && code < 0xF07F)
      codes += static_cast<char32_t>(code - 0xF000);
    else if (code < 0x20 || (code >= 0x7F && code < 0xA0) || (code >= 0xD800 && code < 0xE000) || code > 0x10FFFF)
      codes += static_cast<char32_t>(UNKNOWN_LETTER);
    else
      codes += static_cast<char32_t>(code);
  }
  return codes;
}

}  // namespace

// Gives the compressed file as it is embedded, by reading the stream below the JPEG decoder. Empty
// when the picture's outermost filter is not JPEG.
std::vector<u8> jpeg_file(Stream& picture) {
  constexpr int PIECE = 1 << 16;
  constexpr std::size_t MOST = 200'000'000;
  Stream* file = picture.getKind() == strDCT ? picture.getNextStream() : nullptr;
  if (!file) return {};
  std::vector<u8> bytes;
  file->reset();
  // A piece that comes back short is the last one. An error may be reported as a negative count,
  // which is taken as 0. The limit is tested before each piece, so the result can exceed it by
  // less than 64 KB.
  for (int read = PIECE; read == PIECE && bytes.size() < MOST;) {
    const std::size_t size = bytes.size();
    bytes.resize(size + PIECE);
    read = file->doGetChars(PIECE, bytes.data() + size);
    bytes.resize(size + static_cast<std::size_t>(std::max(read, 0)));
  }
  file->close();
  return bytes;
}

// Counts the processor time of the calling thread. Waiting does not use it up, and times taken in
// different threads cannot be compared.
WORKING_TIME::time_point WORKING_TIME::now() {
  timespec time{};
  clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
  return time_point(std::chrono::seconds(time.tv_sec) + std::chrono::nanoseconds(time.tv_nsec));
}

// Rows of the bitmap are padded to multiples of 4 bytes. For the layer of drawings the library is
// told to skip text, both level and turned.
PAGE_DRAWING::PAGE_DRAWING(SplashColorMode mode, PDF_LAYER layer, CLOCK::time_point deadline)
    : SplashOutputDev(mode, 4, false, paper), layer_(layer), deadline_(deadline) {
  setSkipText(layer == PDF_LAYER::DRAWING, layer == PDF_LAYER::DRAWING);
}

void PAGE_DRAWING::make_black(GfxState& state) {
  constexpr GfxColor BLACK{};
#if ZENK_POPPLER_YEAR < 25
  // The space is changed before the colour, because zeros are black in grey but white in CMYK. The
  // state takes over the new object.
  state.setFillColorSpace(new GfxDeviceGrayColorSpace);
#else
  state.setFillColorSpace(std::make_unique<GfxDeviceGrayColorSpace>());
#endif
  state.setFillColor(&BLACK);
  state.setFillOpacity(1);
  // The library keeps its own copy of colour and opacity for filling, which follows the state only
  // when told.
  updateFillColor(&state);
  updateFillOpacity(&state);
}

void PAGE_DRAWING::startPage(int page_number, GfxState* state, XRef* xref) {
  SplashOutputDev::startPage(page_number, state, xref);
  // Kept from the start of the page, since the state's matrix changes with everything that is
  // drawn.
  if (state) std::copy_n(state->getCTM(), to_page.size(), to_page.begin());
  contents.begin_page(parents_of_page(*document, page_number), xref);
}

void PAGE_DRAWING::endPage() {
  // `sources_` has one entry for each letter up to here. Mending parts ligatures and removes
  // spaces, after which the two lists no longer match, so the sources are dropped.
  mend_letters(letters, sources_);
  sources_.clear();
  SplashOutputDev::endPage();
}

// --- Letters ---

void PAGE_DRAWING::add_letter(const GfxState& state, PDF_LETTER letter, CharCode code, const Unicode* unicode,
                              int count) {
  const std::u32string codes = plain_codes(unicode, count);
  if (codes.size() == 1 && is_space(codes[0])) {
    // A space makes no letter. The flag waits for the next letter that is kept, even if others are
    // left out in between.
    behind_space_ = true;
    return;
  }
  const bool is_seen = std::isfinite(letter.x) && std::isfinite(letter.y) && std::isfinite(letter.next_x) &&
                       std::isfinite(letter.next_y) && letter.size > 0 && letter.size < MAX_IMAGE_SIDE;
  const f64 middle_x = (letter.box.left + letter.box.right) / 2.0,
            middle_y = (letter.box.top + letter.box.bottom) / 2.0;
  // The middle of the letter decides, so one that is cut by the edge of the page stays if more
  // than half of it is inside.
  if (!is_seen || middle_x < 0 || middle_y < 0 || middle_x >= getBitmapWidth() || middle_y >= getBitmapHeight()) return;
  f64 left, top, right, bottom;
  state.getClipBBox(&left, &top, &right, &bottom);
  const f64 shift_x = groups_.empty() ? 0 : groups_.back().x, shift_y = groups_.empty() ? 0 : groups_.back().y;
  constexpr f64 EDGE = 1;
  // The clip is in the coordinates of the current group, the letter already in those of the page,
  // hence the shift. One pixel of tolerance keeps letters whose middle lies on the edge.
  if (middle_x < left + shift_x - EDGE || middle_x > right + shift_x + EDGE || middle_y < top + shift_y - EDGE ||
      middle_y > bottom + shift_y + EDGE)
    return;
  // Invisible text, as scanned pages often have behind the picture, is counted but not kept.
  if (state.getRender() == HIDDEN) {
    ++hidden_letters;
    return;
  }
  const f32 across = letter.next_x - letter.x, down = letter.next_y - letter.y;
  // Counts the directions of writing: 0 to the right, 1 up, 2 to the left, 3 down. As y grows
  // downwards, a step of 0 across and -12 down counts as up.
  ++quarters[std::abs(across) >= std::abs(down) ? (across >= 0 ? 0 : 2) : (down < 0 ? 1 : 3)];
  letter.behind_space = std::exchange(behind_space_, false);
  GfxRGB rgb;
  state.getFillRGB(&rgb);
  letter.colour = packed(rgb);
  letter.tag = contents.current();
  LETTER_SOURCE source{.code = code};
  if (const GfxFont* font = state.getFont().get()) {
    letter.attributes = attributes_of(*font);
    source.font = font->getID()->num;
    source.is_drawing = font->getType() == fontType3, source.is_glyph = font->isCIDFont();
    if (!source.is_drawing && font->getWMode() == 0) {
      f64 x, y, page_x, page_y;
      // The spacing goes from text units to those of the page in two steps, so that it can be
      // subtracted from `next_x` and `next_y`. Vertical fonts and drawn ones leave it 0, and
      // `mend_letters` then takes nothing back from them.
      state.textTransformDelta(state.getCharSpace() * state.getHorizScaling(), 0, &x, &y);
      state.transformDelta(x, y, &page_x, &page_y);
      source.spacing_x = static_cast<f32>(page_x), source.spacing_y = static_cast<f32>(page_y);
    }
  }
  letter.code = UNKNOWN_LETTER;
  // A letter the file gives no code for is kept as unknown, as its place and size are still of
  // use.
  if (codes.empty()) letters.push_back(letter);
  for (const char32_t character : codes) {
    if (is_space(character)) continue;
    letter.code = character;
    letters.push_back(letter);
    // All letters of a ligature share one box and one step. For "fi" the f alone can stand behind
    // a space, and the i is marked as part of it.
    letter.behind_space = false, letter.in_ligature = true;
  }
  // Adds a copy of the source for each letter just pushed, be it none, one or three. `letters`
  // must not grow anywhere else while the page is drawn, or the pairs shift.
  sources_.resize(letters.size(), source);
}

void PAGE_DRAWING::drawChar(GfxState* state, double x, double y, double dx, double dy, double origin_x, double origin_y,
                            CharCode code, int bytes, const Unicode* unicode, int count) {
  if (is_late()) return;
  if (layer_ == PDF_LAYER::TEXT) make_black(*state);
  SplashOutputDev::drawChar(state, x, y, dx, dy, origin_x, origin_y, code, bytes, unicode, count);
  // Text in glyph drawings, pattern tiles and soft masks is drawn but is not text of the page.
  if (inner_drawings_ > 0 || (!groups_.empty() && groups_.back().is_mask)) return;

  const f64 shift_x = groups_.empty() ? 0 : groups_.back().x, shift_y = groups_.empty() ? 0 : groups_.back().y;
  // From the units of the state to the pixels of the page; inside a group the state leads just to
  // the group's own corner.
  const auto place = [&](f64 from_x, f64 from_y, f64& to_x, f64& to_y) {
    state->transform(from_x, from_y, &to_x, &to_y);
    to_x += shift_x, to_y += shift_y;
  };
  f64 from_x, from_y, to_x, to_y, up_x, up_y, high_x, high_y;
  place(x, y, from_x, from_y);
  place(x + dx, y + dy, to_x, to_y);
  // The step from the baseline to the height of the type, as it lies on the page. Its length is
  // the size in pixels, also for turned or stretched text.
  state->textTransformDelta(0, state->getFontSize(), &up_x, &up_y);
  state->transformDelta(up_x, up_y, &high_x, &high_y);

  EXTENT ink;
  SplashFont* font = getCurrentFont();
  // The path is a copy that belongs to the caller. Its points give the box of the ink, which is
  // tighter than the step to the next letter.
  const std::unique_ptr<SplashPath> path(font ? font->getGlyphPath(static_cast<int>(code)) : nullptr);
  for (int i = 0; path && i < path->getLength(); ++i) {
    f64 point_x, point_y, page_x, page_y;
    unsigned char flags;
    path->getPoint(i, &point_x, &point_y, &flags);
    place(x - origin_x + point_x, y - origin_y + point_y, page_x, page_y);
    ink.add(page_x, page_y);
  }
  if (!path || path->getLength() == 0) {
    constexpr f64 CAPITAL = 0.7;  // of the type's size
    // Without an outline the box runs along the baseline and up to the height of a capital: type
    // of 20 pixels gets a box 14 high.
    for (const f64 height : {0.0, CAPITAL}) {
      ink.add(from_x + height * high_x, from_y + height * high_y);
      ink.add(to_x + height * high_x, to_y + height * high_y);
    }
  }
  add_letter(*state,
             {.box = ink.rect(),
              .x = static_cast<f32>(from_x),
              .y = static_cast<f32>(from_y),
              .next_x = static_cast<f32>(to_x),
              .next_y = static_cast<f32>(to_y),
              .size = static_cast<f32>(std::hypot(high_x, high_y))},
             code, unicode, count);
}

// Its letters are small drawings. The state leads from their units to the page already.
bool PAGE_DRAWING::beginType3Char(GfxState* state, double x, double y, double dx, double dy, CharCode code,
                                  const Unicode* unicode, int count) {
  // True tells the library that the letter is done, so it does not run the glyph's drawing.
  if (is_late() || layer_ == PDF_LAYER::DRAWING) return true;
  if (layer_ == PDF_LAYER::TEXT) make_black(*state);
  if (const GfxFont* font = state->getFont().get(); font && !font->isCIDFont() && inner_drawings_ == 0) {
    const f64* matrix = font->getFontMatrix();
    // The width comes in text units, but the state now expects those of the glyph. Dividing by the
    // font's matrix leads back: a width of 0.5 with a scale of 0.001 is 500 units. A scale of 0 is
    // taken as 1.
    const f64 unit_x = matrix[0] != 0 ? 1 / matrix[0] : 1, unit_y = matrix[3] != 0 ? 1 / matrix[3] : 1;
    const f64 width = static_cast<const Gfx8BitFont*>(font)->getWidth(static_cast<unsigned char>(code));
    f64 along_x, along_y, high_x, high_y;
    state->transformDelta(width * unit_x, 0, &along_x, &along_y);
    state->transformDelta(0, unit_y, &high_x, &high_y);
    const f64* ctm = state->getCTM();
    const f64 left = ctm[4] + (groups_.empty() ? 0 : groups_.back().x);
    const f64 base = ctm[5] + (groups_.empty() ? 0 : groups_.back().y);
    constexpr f64 CAPITAL = 0.7;
    EXTENT ink;
    for (const f64 height : {0.0, CAPITAL}) {
      ink.add(left + height * high_x, base + height * high_y);
      ink.add(left + along_x + height * high_x, base + along_y + height * high_y);
    }
    add_letter(*state,
               {.box = ink.rect(),
                .x = static_cast<f32>(left),
                .y = static_cast<f32>(base),
                .next_x = static_cast<f32>(left + along_x),
                .next_y = static_cast<f32>(base + along_y),
                .size = static_cast<f32>(std::hypot(high_x, high_y))},
               code, unicode, count);
  }
  const bool is_drawn = SplashOutputDev::beginType3Char(state, x, y, dx, dy, code, unicode, count);
  // False means that the library now runs the glyph's drawing through this same object, and calls
  // `endType3Char` behind it. Until then its fills and pictures must not pass for rules and
  // figures of the page.
  inner_drawings_ += !is_drawn;
  return is_drawn;
}

void PAGE_DRAWING::endType3Char(GfxState* state) {
  inner_drawings_ -= inner_drawings_ > 0;
  SplashOutputDev::endType3Char(state);
}

// --- Everything else ---

bool PAGE_DRAWING::functionShadedFill(GfxState* state, GfxFunctionShading* shading) {
  // In all four of these, true means that nothing is left to do. After a false the library would
  // build the shade from many small fills, so layers without shades must say true.
  return !draws_shades() || SplashOutputDev::functionShadedFill(state, shading);
}
bool PAGE_DRAWING::axialShadedFill(GfxState* state, GfxAxialShading* shading, double from, double to) {
  return !draws_shades() || SplashOutputDev::axialShadedFill(state, shading, from, to);
}
bool PAGE_DRAWING::radialShadedFill(GfxState* state, GfxRadialShading* shading, double from, double to) {
  return !draws_shades() || SplashOutputDev::radialShadedFill(state, shading, from, to);
}
bool PAGE_DRAWING::gouraudTriangleShadedFill(GfxState* state, GfxGouraudTriangleShading* shading) {
  return !draws_shades() || SplashOutputDev::gouraudTriangleShadedFill(state, shading);
}

// The lines of a path that is stroked, or the bars of one that is filled.
void PAGE_DRAWING::add_rules(const GfxState& state, bool is_stroke) {
  constexpr f64 LEAN = 1;  // pixels
  constexpr u32 WHITE = 0xFFFFFF;
  if (inner_drawings_ > 0 || (!groups_.empty() && groups_.back().is_mask)) return;
  // The list is full. The page then counts as one with figures, and no more paths are examined.
  if (rules.size() >= MOST_RULES) {
    has_figures = true;
    return;
  }
  GfxRGB rgb;
  is_stroke ? state.getStrokeRGB(&rgb) : state.getFillRGB(&rgb);
  // White on white paper cannot be seen, and as a cover it is no rule.
  if (packed(rgb) == WHITE) return;
  // Even a hairline counts as one pixel thick: a width of 0.2 gives a half of 0.5. Filled shapes
  // have their full size already and get nothing added.
  const f64 half = is_stroke ? std::clamp(state.getTransformedLineWidth() / 2, 0.5, THICKEST_RULE) : 0;
  const f64 shift_x = groups_.empty() ? 0 : groups_.back().x, shift_y = groups_.empty() ? 0 : groups_.back().y;
  EXTENT clip;
  state.getClipBBox(&clip.left, &clip.top, &clip.right, &clip.bottom);
  // Cut to what can be seen. Other areas are figures, unless they are as small as a letter.
  const auto add = [&](EXTENT e, bool may_be_rule) {
    // Path and clip are both in the group's coordinates, so they are cut first and shifted
    // afterwards.
    e.left = std::max(e.left, clip.left) + shift_x, e.right = std::min(e.right, clip.right) + shift_x;
    e.top = std::max(e.top, clip.top) + shift_y, e.bottom = std::min(e.bottom, clip.bottom) + shift_y;
    const f64 width = e.right - e.left, height = e.bottom - e.top;
    const f64 length = std::max(width, height), thickness = std::min(width, height);
    // Negative when the clip leaves nothing. A thickness of exactly 0 goes on, since a filled bar
    // without height may still be a rule.
    if (thickness < 0) return;
    if (may_be_rule && is_rule(length, thickness))
      rules.push_back(e.rect());
    else
      has_figures |= !is_stroke && length >= LEAST_FIGURE;
  };
  const GfxPath* path = state.getPath();
  for (int i = 0; i < path->getNumSubpaths() && rules.size() < MOST_RULES; ++i) {
    const GfxSubpath* part = path->getSubpath(i);
    EXTENT whole;
    f64 last_x = 0, last_y = 0;
    for (int k = 0; k < part->getNumPoints() && rules.size() < MOST_RULES; ++k) {
      f64 x, y;
      state.transform(part->getX(k), part->getY(k), &x, &y);
      whole.add(x, y);
      if (is_stroke && k > 0) {
        EXTENT line;
        // Half the width is added on all sides, the ends included: a line from 10,50 to 110,50
        // that is 2 thick covers 9,49 to 111,51.
        line.add(std::min(x, last_x) - half, std::min(y, last_y) - half);
        line.add(std::max(x, last_x) + half, std::max(y, last_y) + half);
        const bool is_curved = part->getCurve(k) || part->getCurve(k - 1);
        // A segment is a rule if it is level or upright to within a pixel and neither of its
        // points belongs to a curve. Other strokes leave no trace here, as `add` counts just
        // filled areas as figures.
        add(line, !is_curved && std::min(std::abs(x - last_x), std::abs(y - last_y)) < LEAN);
      }
      last_x = x, last_y = y;
    }
    // A filled part is judged by the box around it, and each part of the path for itself, so a
    // grid filled in one go gives its bars singly.
    if (!is_stroke && part->getNumPoints() > 1) add(whole, true);
  }
}

void PAGE_DRAWING::stroke(GfxState* state) {
  if (!draws_figures()) return;
  add_rules(*state, true);
  SplashOutputDev::stroke(state);
}
void PAGE_DRAWING::fill(GfxState* state) {
  if (!draws_figures()) return;
  add_rules(*state, false);
  SplashOutputDev::fill(state);
}
void PAGE_DRAWING::eoFill(GfxState* state) {
  if (!draws_figures()) return;
  add_rules(*state, false);
  SplashOutputDev::eoFill(state);
}

bool PAGE_DRAWING::tilingPatternFill(GfxState* state, Gfx* gfx, Catalog* catalog, GfxTilingPattern* pattern,
                                     const double* matrix, int x0, int y0, int x1, int y1, double x_step,
                                     double y_step) {
  if (!draws_figures()) return true;
  has_figures = true;
  // The library draws the tile through this object. Its contents are repeated all over the area,
  // so they are not recorded; `has_figures` stands for them.
  ++inner_drawings_;
  const bool done =
      SplashOutputDev::tilingPatternFill(state, gfx, catalog, pattern, matrix, x0, y0, x1, y1, x_step, y_step);
  --inner_drawings_;
  // The library draws the tiles one by one when this says no: a damaged file may have billions of them.
  constexpr f64 MOST_TILES = 1e5;
  // Casting before subtracting keeps huge bounds from overflowing. An area of 400 by 300 tiles is
  // 120000, above the limit, and is reported as done even if the library refused it.
  return done || (static_cast<f64>(x1) - x0) * (static_cast<f64>(y1) - y0) > MOST_TILES;
}

// A group is drawn by itself, and its coordinates begin at its own corner.
void PAGE_DRAWING::beginTransparencyGroup(GfxState* state, const double* box, GfxColorSpace* blending, bool isolated,
                                          bool knockout, bool for_soft_mask) {
  GROUP group = groups_.empty() ? GROUP{0, 0, false} : groups_.back();
  const f64 x = state->getCTM()[4], y = state->getCTM()[5];
  SplashOutputDev::beginTransparencyGroup(state, box, blending, isolated, knockout, for_soft_mask);
  // The library moves the matrix to the group's corner, and the difference is the shift. It adds
  // to that of the group around it: with 100 outside, a move from 30 to -20 makes 150. Hence one
  // reading before the call and one after.
  group.x += x - state->getCTM()[4], group.y += y - state->getCTM()[5];
  // Groups inside a mask belong to it as well.
  group.is_mask |= for_soft_mask;
  groups_.push_back(group);
}

void PAGE_DRAWING::endTransparencyGroup(GfxState* state) {
  if (!groups_.empty()) groups_.pop_back();
  SplashOutputDev::endTransparencyGroup(state);
}

// Records a picture and tells whether it is to be drawn. False has two meanings: it is not wanted
// or too large, and then nothing is recorded, or it is a large one that is left out, and then it
// is in `pictures`. `drawImage` tells them apart by the length of that list.
bool PAGE_DRAWING::add_picture(const GfxState& state, int columns, int rows, bool is_black_and_white) {
  // No scan is so large, nor drawn so large: a damaged file says so, and the library would go through all of it.
  constexpr f64 MOST_PIXELS = 1e9, LONGEST_SIDE = 1e5;
  const f64* ctm = state.getCTM();
  // A picture is a unit square in its own coordinates, so the lengths of the matrix's two axes are
  // its drawn width and height, also when it is turned.
  const f64 drawn_width = std::hypot(ctm[0], ctm[1]), drawn_height = std::hypot(ctm[2], ctm[3]);
  if (!draws_figures() || static_cast<f64>(columns) * rows > MOST_PIXELS ||
      !(std::max(drawn_width, drawn_height) < LONGEST_SIDE))
    return false;
  if (inner_drawings_ > 0) return true;
  EXTENT extent;
  for (const auto& [x, y] : {std::pair(0, 0), {1, 0}, {0, 1}, {1, 1}}) {
    f64 page_x, page_y;
    state.transform(x, y, &page_x, &page_y);
    extent.add(page_x, page_y);
  }
  f64 left, top, right, bottom;
  state.getClipBBox(&left, &top, &right, &bottom);
  const f64 x = groups_.empty() ? 0 : groups_.back().x, y = groups_.empty() ? 0 : groups_.back().y;
  const PDF_PICTURE picture{.left = std::max(left, extent.left) + x,
                            .top = std::max(top, extent.top) + y,
                            .right = std::min(right, extent.right) + x,
                            .bottom = std::min(bottom, extent.bottom) + y,
                            .columns = columns,
                            .rows = rows,
                            .width = drawn_width,
                            .height = drawn_height,
                            .is_black_and_white = is_black_and_white};
  // The clip hides all of it. It may be drawn, which changes nothing, but is not listed.
  if (picture.left >= picture.right || picture.top >= picture.bottom) return true;
  // Some programs draw rules as pictures of one pixel.
  const f64 thickness = std::min(picture.right - picture.left, picture.bottom - picture.top);
  const f64 length = std::max(picture.right - picture.left, picture.bottom - picture.top);
  // Once the list of rules is full, a thin picture is treated as an ordinary one.
  if (is_rule(length, thickness) && rules.size() < MOST_RULES) {
    rules.push_back(EXTENT{picture.left, picture.top, picture.right, picture.bottom}.rect());
    return true;
  }
  has_figures |= length >= LEAST_FIGURE;
  pictures.push_back(picture);
  contents.add_picture(EXTENT{picture.left, picture.top, picture.right, picture.bottom}.rect());
  // More than half of the bitmap: on a page of 1000 by 1400 pixels that is above 700000.
  const bool is_large = 2 * picture.area() > static_cast<f64>(getBitmapWidth()) * getBitmapHeight();
  has_left_out |= leaves_out_large_pictures && is_large;
  if (leaves_out_large_pictures && is_large) return false;
  return true;
}

void PAGE_DRAWING::drawImageMask(GfxState* state, Object* ref, Stream* stream, int width, int height, bool invert,
                                 bool interpolate, bool is_inline) {
  if (add_picture(*state, width, height, true))
    SplashOutputDev::drawImageMask(state, ref, stream, width, height, invert, interpolate, is_inline);
}
void PAGE_DRAWING::drawImage(GfxState* state, Object* ref, Stream* stream, int width, int height,
                             GfxImageColorMap* colours, bool interpolate, const int* mask_colours, bool is_inline) {
  const std::size_t known = pictures.size();
  const bool is_jpeg_file = ref && ref->isRef() && !is_inline && stream->getKind() == strDCT;
  if (add_picture(*state, width, height, colours->getBits() == 1)) {
    // Smaller photographs that are drawn are remembered by their object, which inline pictures
    // lack.
    if (leaves_out_large_pictures && is_jpeg_file && pictures.size() > known) photographs.insert(ref->getRef());
    SplashOutputDev::drawImage(state, ref, stream, width, height, colours, interpolate, mask_colours, is_inline);
  } else if (leaves_out_large_pictures && pictures.size() > known && !mask_colours && !is_inline &&
             is_upright(*state)) {
    // The large picture was recorded but left out, so its own data is kept instead of a resampled
    // drawing. A JPEG file is preferred; otherwise the pixels are taken if they have one
    // component, and both may stay empty. Turned or masked pictures do not qualify, because the
    // raw data would differ from what the page shows.
    scan_file = plain_jpeg(*stream, *colours);
    if (scan_file.empty()) scan_pixels = plain_pixels(*stream, width, height, *colours);
  }
}
void PAGE_DRAWING::drawMaskedImage(GfxState* state, Object* ref, Stream* stream, int width, int height,
                                   GfxImageColorMap* colours, bool interpolate, Stream* mask, int mask_width,
                                   int mask_height, bool mask_invert, bool mask_interpolate) {
  // The mask may be finer than the picture, so the larger of the two sides counts for the limits,
  // here and for soft masks.
  if (add_picture(*state, std::max(width, mask_width), std::max(height, mask_height), false))
    SplashOutputDev::drawMaskedImage(state, ref, stream, width, height, colours, interpolate, mask, mask_width,
                                     mask_height, mask_invert, mask_interpolate);
}
void PAGE_DRAWING::drawSoftMaskedImage(GfxState* state, Object* ref, Stream* stream, int width, int height,
                                       GfxImageColorMap* colours, bool interpolate, Stream* mask, int mask_width,
                                       int mask_height, GfxImageColorMap* mask_colours, bool mask_interpolate) {
  if (add_picture(*state, std::max(width, mask_width), std::max(height, mask_height), false))
    SplashOutputDev::drawSoftMaskedImage(state, ref, stream, width, height, colours, interpolate, mask, mask_width,
                                         mask_height, mask_colours, mask_interpolate);
}

}  // namespace zenk
