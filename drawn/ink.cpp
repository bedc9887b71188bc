/*
 * Turns letters, rules, drawings and toned pictures into pixels of 1-bit planes and, where wanted,
 * of a grey or colour canvas. Cairo paints shapes as 8-bit coverage on one shared patch; a
 * threshold turns that into bits, while the raw coverage gives the canvas its soft edges. Letters
 * pass through two caches, outlines by font and glyph and then stamps by place within a pixel, and
 * are handed back rather than placed. Halftones bypass the patch and are worked out pixel by
 * pixel. Painting changes the patch and the caches, so one Press cannot serve two threads at once,
 * and coverage must be read before the patch is cleared again.
 */
#include "drawn/ink.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <new>
#include <numeric>

namespace zenk::drawn {
namespace {

// Must be a power of two, since stamp() masks with kPhases - 1. The stamp key has four bits for
// the 4 * 4 = 16 phases, so a larger value needs a wider field there.
constexpr i32 kPhases = 4;         // places of a glyph within a pixel, on each axis
constexpr f64 kOutlineEm = 1000;   // size at which outlines are kept
// A power of two as well, because halftone() wraps its cell coordinates with a mask.
constexpr i32 kScreenSteps = 64;   // steps of the halftone cell on each axis
constexpr f64 kScreenAngle = 0.7;  // radians; close to the 45 degrees of printers, and in no step with the pixels

// Coverage runs from 0, which keeps `below`, to 255, which gives exactly `ink`. Black at 128 on
// white: 255 + (0 - 255) * 128 / 255 = 127.
u8 mix(u8 below, u8 ink, i32 coverage) { return static_cast<u8>(below + (ink - below) * coverage / 255); }

// Rows of coverage as bits, cut to the ink.
Stamp cut_out(const u8* coverage, i32 width, i32 height, i32 stride, i32 limit) {
  // The bounds start inside out, so that the first row with ink sets all of them and a blank patch
  // leaves left >= right.
  i32 top = height, bottom = 0, left = width, right = 0;
  for (i32 y = 0; y < height; ++y) {
    const u8* row = coverage + static_cast<std::ptrdiff_t>(y) * stride;
    i32 first = 0, last = width;
    while (first < width && row[first] < limit) ++first;
    // Also guards the loop below, which has no bound of its own and stops only at a pixel that
    // reaches the limit.
    if (first == width) continue;
    while (row[last - 1] < limit) --last;
    left = std::min(left, first), right = std::max(right, last);
    top = std::min(top, y), bottom = y + 1;
  }
  Stamp stamp;
  // Without ink the stamp keeps no bits, which ink_patch() takes as the sign that nothing was
  // drawn.
  if (left >= right) return stamp;
  stamp.x = left, stamp.y = top, stamp.width = right - left, stamp.height = bottom - top;
  stamp.bits.resize(static_cast<size_t>(stamp.stride()) * static_cast<size_t>(stamp.height));
  u8* out = stamp.bits.data();
  for (i32 y = top; y < bottom; ++y, out += stamp.stride()) {
    const u8* row = coverage + static_cast<std::ptrdiff_t>(y) * stride + left;
    // The leftmost pixel is the highest bit. The bits past the width stay 0, and over_plane()
    // relies on that.
    for (i32 x = 0; x < stamp.width; ++x) out[x / 8] |= static_cast<u8>((row[x] >= limit) << (7 - x % 8));
  }
  return stamp;
}

// Calls `change(byte of the plane, bits)` for every byte that the rows reach.
template <class F>
void over_plane(CImage& plane, i32 x, i32 y, i32 width, i32 height, const u8* bits, F change) {
  // Nothing is clipped here, so the ink has to lie within the plane. At x = 13 the shift is 5: a
  // full byte puts 0x07 into byte 1 of the row and 0xf8 into byte 2. With a shift of 0 the rest is
  // always 0.
  const i32 shift = x & 7, stride = (width + 7) / 8;
  for (i32 r = 0; r < height; ++r, bits += stride) {
    u8* to = plane.row(y + r) + (x >> 3);
    for (i32 i = 0; i < stride; ++i) {
      change(to[i], static_cast<u8>(bits[i] >> shift));
      // Bits past the row's end are 0, so the byte after the last one is touched only where there is ink for it.
      if (const u8 rest = static_cast<u8>(bits[i] << (8 - shift))) change(to[i + 1], rest);
    }
  }
}

// How dark a tone must be for a pixel to be ink, by its place in the halftone cell: dots grow from the middle.
const std::array<u8, kScreenSteps * kScreenSteps>& screen_limits() {
  // Built once, on first use; the language makes this initialization safe between threads.
  static const auto limits = [] {
    std::array<f64, kScreenSteps * kScreenSteps> height{};
    for (size_t i = 0; i < height.size(); ++i) {
      const f64 u = static_cast<f64>(i % kScreenSteps) / kScreenSteps,
                v = static_cast<f64>(i / kScreenSteps) / kScreenSteps;
      // Highest at the cell's origin and, as the cell repeats, at all four corners; lowest in its
      // centre. A dot therefore grows around a corner shared by four cells.
      height[i] = std::cos(2 * M_PI * u) + std::cos(2 * M_PI * v);
    }
    std::array<i32, kScreenSteps * kScreenSteps> order{};
    std::iota(order.begin(), order.end(), 0);
    // Places of equal height can differ in the last digits of their cosines. The tolerance treats
    // them as equal and the stable sort keeps them in index order, so rounding does not decide
    // which comes first.
    std::stable_sort(order.begin(), order.end(), [&](i32 a, i32 b) { return height[a] > height[b] + 1e-9; });
    std::array<u8, kScreenSteps * kScreenSteps> result{};
    // Spreads the ranks evenly over 1 to 254: darkness 0 never gives ink and 255 always does.
    // Darkness 128 reaches the first 2065 of the 4096 places, about half.
    for (size_t i = 0; i < order.size(); ++i) result[order[i]] = static_cast<u8>(1 + i * 254 / order.size());
    return result;
  }();
  return limits;
}

}  // namespace

// --- Planes and canvas ---

u32 eight_pixels(const CImage& plane, i32 x, i32 y) {
  // The pixel at x comes out as the highest bit, and whatever lies outside the plane's bytes reads
  // as 0. x may be negative: at -3 the byte is -1 and the offset 5, so three zeros come first and
  // then the five leftmost pixels of the row.
  if (y < 0 || y >= plane.height) return 0;
  const u8* row = plane.row(y);
  const i32 byte = x >> 3, end = (plane.width + 7) / 8;
  const u32 first = byte >= 0 && byte < end ? row[byte] : 0,
            second = byte + 1 >= 0 && byte + 1 < end ? row[byte + 1] : 0;
  return (first << 8 | second) >> (8 - (x & 7)) & 0xff;
}

// The caller clips, as for clear_bits(): ink_patch() cuts its box to the page first.
void add_bits(CImage& plane, i32 x, i32 y, i32 width, i32 height, const u8* bits) {
  over_plane(plane, x, y, width, height, bits, [](u8& byte, u8 ink) { byte |= ink; });
}

// Clears pixels wherever `bits` has ink, no matter which shape had set them.
void clear_bits(CImage& plane, i32 x, i32 y, i32 width, i32 height, const u8* bits) {
  over_plane(plane, x, y, width, height, bits, [](u8& byte, u8 ink) { byte &= static_cast<u8>(~ink); });
}

// Does not check x and y; blend() and halftone() keep them inside the image.
void Canvas::set(i32 x, i32 y, RGB8 ink, i32 coverage) {
  u8* p = image_->row(y) + x * (image_->bpp / 8);
  if (image_->bpp == 8) {
    *p = mix(*p, grey_of(ink), coverage);
  } else {
    p[0] = mix(p[0], ink.r, coverage), p[1] = mix(p[1], ink.g, coverage), p[2] = mix(p[2], ink.b, coverage);
  }
}

void Canvas::blend(i32 x, i32 y, i32 width, i32 height, const u8* coverage, i32 stride, RGB8 ink) {
  // Starts at -y or -x where the patch hangs over the upper or left edge, so negative positions
  // are allowed.
  for (i32 r = std::max(0, -y); r < std::min(height, image_->height - y); ++r) {
    const u8* from = coverage + static_cast<std::ptrdiff_t>(r) * stride;
    for (i32 c = std::max(0, -x); c < std::min(width, image_->width - x); ++c)
      if (from[c]) set(x + c, y + r, ink, from[c]);
  }
}

// --- Coverage, painted by Cairo on a piece of paper that is used again and again ---

struct Press::Patch {
  // The size of the surface, which only grows. A smaller job uses its upper left corner, and what
  // lies beyond that may still hold old ink.
  i32 width = 0, height = 0;
  cairo_surface_t* surface = nullptr;
  cairo_t* cairo = nullptr;
  u8* pixels = nullptr;
  i32 stride = 0;

  ~Patch() { release(); }
  void release() {
    if (cairo) cairo_destroy(cairo);
    if (surface) cairo_surface_destroy(surface);
    // Emptied so that a second release, by the destructor or after a failed clear(), does not free
    // them again.
    cairo = nullptr, surface = nullptr;
  }
  // Blank paper of at least that size.
  void clear(i32 w, i32 h) {
    // Both sides keep at least their former size, so jobs that are wide and tall by turns do not
    // cause a new surface each time. A new surface is blank already, hence the early return.
    if (w > width || h > height || !cairo) {
      release();
      width = std::max({w, width, 64}), height = std::max({h, height, 64});
      surface = cairo_image_surface_create(CAIRO_FORMAT_A8, width, height);
      if (cairo_surface_status(surface) != CAIRO_STATUS_SUCCESS) throw std::bad_alloc();
      cairo = cairo_create(surface);
      pixels = cairo_image_surface_get_data(surface);
      stride = cairo_image_surface_get_stride(surface);
      return;
    }
    // Cairo asks for a flush before its pixels are touched directly and for mark_dirty afterwards.
    cairo_surface_flush(surface);
    for (i32 y = 0; y < h; ++y)
      std::memset(pixels + static_cast<std::ptrdiff_t>(y) * stride, 0, static_cast<size_t>(w));
    cairo_surface_mark_dirty(surface);
  }
};

// The coverage needed for ink falls as darkness rises: 0.5 gives 128, 0 gives 255 and 1 gives 1.
// It never reaches 0, at which blank paper would count as ink.
Press::Press(const Placing& placing, i32 dpi, f64 darkness, CImage* on_canvas)
    : canvas(on_canvas),
      placing_(placing),
      scale_(dpi / 72.0),
      ink_limit_(std::clamp(static_cast<i32>((1 - darkness) * 255 + 0.5), 1, 255)),
      patch_(std::make_unique<Patch>()) {}

Press::~Press() {
  for (auto& [key, path] : outlines_) cairo_path_destroy(path);
  for (auto& [number, font] : outline_fonts_) cairo_scaled_font_destroy(font);
}

// --- Letters ---

const cairo_path_t* Press::outline(const SetFont& font, i32 font_number, u32 glyph) {
  // The font number fills the upper 32 bits and the glyph the lower. The path stays owned by the
  // Press until its destructor.
  cairo_path_t*& path = outlines_[static_cast<u64>(font_number) << 32 | glyph];
  if (path) return path;
  cairo_scaled_font_t*& outline_font = outline_fonts_[font_number];
  if (!outline_font) {
    cairo_matrix_t size, identity;
    cairo_matrix_init_scale(&size, kOutlineEm, kOutlineEm);
    cairo_matrix_init_identity(&identity);
    cairo_font_options_t* options = cairo_font_options_create();
    cairo_font_options_set_hint_style(options, CAIRO_HINT_STYLE_NONE);
    cairo_font_options_set_hint_metrics(options, CAIRO_HINT_METRICS_OFF);
    // Belongs to the Pango font and is not released here; only its face is used, at the common
    // size and without hinting.
    cairo_scaled_font_t* set = pango_cairo_font_get_scaled_font(PANGO_CAIRO_FONT(font.pango));
    outline_font = cairo_scaled_font_create(cairo_scaled_font_get_font_face(set), &size, &identity, options);
    cairo_font_options_destroy(options);
  }
  // Only makes sure that a context exists. The path is copied out of it, so it outlives a later
  // change of surface.
  patch_->clear(1, 1);
  cairo_t* cairo = patch_->cairo;
  cairo_save(cairo);
  cairo_identity_matrix(cairo);
  cairo_set_scaled_font(cairo, outline_font);
  cairo_new_path(cairo);
  const cairo_glyph_t at_origin{glyph, 0, 0};
  cairo_glyph_path(cairo, &at_origin, 1);
  path = cairo_copy_path(cairo);
  cairo_new_path(cairo);
  cairo_restore(cairo);
  return path;
}

const Stamp& Press::stamp(const SetFont& font, i32 font_number, Turn turn, const SetGlyph& glyph, i32& x, i32& y) {
  const Point origin = placing_(glyph.origin);
  // Rounds the origin to quarters of a pixel and splits it into a whole pixel and a phase. 12.6
  // becomes 50 steps, pixel 12 and phase 2. -0.3 becomes -1 step, phase 3 and pixel -1, since the
  // mask keeps the phase positive and makes the division exact.
  const i32 steps_x = static_cast<i32>(std::floor(origin.x * kPhases + 0.5));
  const i32 steps_y = static_cast<i32>(std::floor(origin.y * kPhases + 0.5));
  const i32 phase_x = steps_x & (kPhases - 1), phase_y = steps_y & (kPhases - 1);
  x = (steps_x - phase_x) / kPhases, y = (steps_y - phase_y) / kPhases;
  // Phase in bits 0 to 3, turn from 4, glyph from 8, font from 40. Size is not part of the key, so
  // a font number must always stand for the same font in the same size. Placing and ink limit are
  // fixed for each Press.
  const u64 key = static_cast<u64>(font_number) << 40 | static_cast<u64>(glyph.glyph) << 8 |
                  static_cast<u64>(turn) << 4 | static_cast<u64>(phase_y * kPhases + phase_x);
  const auto [entry, is_new] = stamps_.try_emplace(key);
  Stamp& stamp = entry->second;
  if (!is_new) return stamp;

  const cairo_path_t* path = outline(font, font_number, glyph.glyph);
  const f64 size = font.font.size / kOutlineEm;
  cairo_matrix_t m;
  // Only the phase is used as offset, so one stamp serves all places with that phase. The rotation
  // is applied to the outline before the page's skew; Turn::right is clockwise, as y grows
  // downwards.
  cairo_matrix_init(&m, placing_.xx * size, placing_.yx * size, placing_.xy * size, placing_.yy * size, 0, 0);
  if (turn != Turn::none) cairo_matrix_rotate(&m, turn == Turn::right ? M_PI / 2 : -M_PI / 2);
  m.x0 = static_cast<f64>(phase_x) / kPhases, m.y0 = static_cast<f64>(phase_y) / kPhases;

  // Takes in the control points of curves too. A curve stays within the hull of its points, so the
  // box may be too large but never cuts the letter.
  f64 left = 1e9, top = 1e9, right = -1e9, bottom = -1e9;
  for (int i = 0; i < path->num_data; i += path->data[i].header.length) {
    for (int k = 1; k < path->data[i].header.length; ++k) {
      f64 px = path->data[i + k].point.x, py = path->data[i + k].point.y;
      cairo_matrix_transform_point(&m, &px, &py);
      left = std::min(left, px), right = std::max(right, px), top = std::min(top, py), bottom = std::max(bottom, py);
    }
  }
  // A glyph without an outline, such as a space, stays in the cache as an empty stamp.
  if (left >= right) return stamp;
  const i32 x0 = static_cast<i32>(std::floor(left)), y0 = static_cast<i32>(std::floor(top));
  const i32 width = static_cast<i32>(std::ceil(right)) - x0, height = static_cast<i32>(std::ceil(bottom)) - y0;
  patch_->clear(width, height);
  cairo_t* cairo = patch_->cairo;
  m.x0 -= x0, m.y0 -= y0;
  cairo_set_matrix(cairo, &m);
  cairo_new_path(cairo);
  cairo_append_path(cairo, path);
  cairo_set_antialias(cairo, CAIRO_ANTIALIAS_GRAY);
  cairo_fill(cairo);
  cairo_surface_flush(patch_->surface);

  // Replaces the whole stamp, so the offsets and the soft fields can be set only after it.
  stamp = cut_out(patch_->pixels, width, height, patch_->stride, ink_limit_);
  stamp.x += x0, stamp.y += y0;
  // The soft copy keeps the full box, as faint edges reach beyond the thresholded bits. Its rows
  // are packed without padding.
  if (canvas.wanted()) {
    stamp.soft_x = x0, stamp.soft_y = y0, stamp.soft_width = width, stamp.soft_height = height;
    for (i32 r = 0; r < height; ++r) {
      const u8* row = patch_->pixels + static_cast<std::ptrdiff_t>(r) * patch_->stride;
      stamp.coverage.insert(stamp.coverage.end(), row, row + width);
    }
  }
  return stamp;
}

// --- Rules and drawings ---

// Paints on a patch that stands for the box, and moves the ink to the plane and the canvas.
tagRECT Press::ink_patch(CImage* plane, const tagRECT& wanted, cairo_antialias_t edges, const RGB8* colour,
                         const std::function<void(cairo_t*)>& draw) {
  // With no plane the canvas sets the bounds, so it must exist then. The box returned is that of
  // the ink in the plane, and is empty if there is no plane.
  const CImage& page = plane ? *plane : *canvas.image();
  const tagRECT box = intersection(wanted, page.bounds());
  if (box.is_empty()) return {};
  patch_->clear(box.width(), box.height());
  cairo_t* cairo = patch_->cairo;
  cairo_save(cairo);
  cairo_matrix_t m;
  // Lets `draw` work in points of the page, while the box's corner falls on the patch's origin.
  cairo_matrix_init(&m, placing_.xx, placing_.yx, placing_.xy, placing_.yy, placing_.x0 - box.left,
                    placing_.y0 - box.top);
  cairo_set_matrix(cairo, &m);
  cairo_set_antialias(cairo, edges);
  cairo_new_path(cairo);
  draw(cairo);
  // Cairo's save and restore do not cover the path, so it is dropped by hand.
  cairo_new_path(cairo);
  cairo_restore(cairo);
  cairo_surface_flush(patch_->surface);
  if (colour) canvas.blend(box.left, box.top, box.width(), box.height(), patch_->pixels, patch_->stride, *colour);
  if (!plane) return {};
  const Stamp ink = cut_out(patch_->pixels, box.width(), box.height(), patch_->stride, ink_limit_);
  if (ink.bits.empty()) return {};
  const i32 x = box.left + ink.x, y = box.top + ink.y;
  add_bits(*plane, x, y, ink.width, ink.height, ink.bits.data());
  return {x, y, x + ink.width, y + ink.height};
}

tagRECT Press::rule(CImage& plane, Point from, Point to, const Stroke& stroke, Dice& dice) {
  const f64 length = std::hypot(to.x - from.x, to.y - from.y);
  if (length <= 0) return {};
  const Point along{(to.x - from.x) / length, (to.y - from.y) / length}, aside{-along.y, along.x};
  // A trifle more than a pixel, so that the band always finds a pixel's middle. At 300 dpi a pixel
  // is 0.24 points, and a rule of 0.1 becomes 0.24024 wide.
  const f64 pixel = 1 / scale_, width = std::max(stroke.width, 1.001 * pixel);

  struct Piece {
    f64 from, to;
  };
  std::vector<Piece> pieces;
  // Solid and doubled rules make one piece of the full length. Dashes of a 0.5 point rule are 3
  // points long with gaps of 1.8; dots stay at least two pixels apart.
  f64 on = length, off = 0;
  if (stroke.pattern == Pattern::dashed) on = std::max(5 * width, 3.0), off = on * 0.6;
  if (stroke.pattern == Pattern::dotted) on = width, off = std::max(width, 2 * pixel);
  for (f64 at = 0; at < length; at += on + off) pieces.push_back({at, std::min(at + on, length)});
  // Gaps average 1.5 points, and the runs between them are sized to match: for 0.2 missing, 1.5 *
  // 0.8 / 0.2 = 6 points, and 1.5 of every 7.5 is 0.2. The cap of 0.95 keeps runs longer than
  // zero, so the loop advances.
  if (stroke.broken > 0) {
    std::vector<Piece> left;
    // Gaps of 0.5 to 2.5 points, at distances that leave out the wanted share.
    const f64 mean_run = 1.5 * (1 - std::min(stroke.broken, 0.95)) / std::min(stroke.broken, 0.95);
    f64 run_from = 0;
    size_t piece = 0;
    while (run_from < length) {
      const f64 run_to = run_from + mean_run * (0.3 + 1.4 * dice.unit());
      while (piece < pieces.size() && pieces[piece].to <= run_from) ++piece;
      // `piece` itself stays put, because the next run may cut the same piece again; a solid rule
      // is a single piece for all runs.
      for (size_t i = piece; i < pieces.size() && pieces[i].from < run_to; ++i)
        left.push_back({std::max(run_from, pieces[i].from), std::min(run_to, pieces[i].to)});
      run_from = run_to + 0.5 + 2 * dice.unit();
    }
    pieces.swap(left);
  }

  // Each piece is a band whose edges may wander.
  std::vector<Point> points;
  // For each band the index after its last point in `points`.
  std::vector<size_t> ends;
  // Goes along one edge and back along the other, which closes the outline, with a point about
  // every typographic point if the edges are rough. Dice are thrown even when rough is 0, so
  // leaving that out would shift all later throws.
  auto band = [&](const Piece& p, f64 middle) {
    const i32 steps = stroke.rough > 0 ? std::max(1, static_cast<i32>(p.to - p.from)) : 1;
    for (const f64 side : {-0.5, 0.5}) {
      for (i32 i = 0; i <= steps; ++i) {
        const f64 at = p.from + (p.to - p.from) * (side < 0 ? i : steps - i) / steps;
        const f64 away = middle + side * width * (1 + stroke.rough * (2 * dice.unit() - 1));
        points.push_back({from.x + along.x * at + aside.x * away, from.y + along.y * at + aside.y * away});
      }
    }
    ends.push_back(points.size());
  };
  for (const Piece& p : pieces) {
    if (stroke.pattern == Pattern::doubled) {
      // Leaves a gap of 2 * apart - width between the bands: two widths, or three pixels if that
      // is more.
      const f64 apart = std::max(1.5 * width, width / 2 + 1.5 * pixel);
      band(p, -apart), band(p, apart);
    } else {
      band(p, 0);
    }
  }
  // Wide enough for the outer edge of a doubled rule with its wandering; ink outside this area
  // would be cut off.
  const f64 reach = width * (3 + stroke.rough) + 2 * pixel;
  const Area area{std::min(from.x, to.x) - reach, std::min(from.y, to.y) - reach, std::abs(from.x - to.x) + 2 * reach,
                  std::abs(from.y - to.y) + 2 * reach};
  // Replays points fixed beforehand, so that both passes below show the same damage.
  auto draw = [&](cairo_t* cairo) {
    size_t i = 0;
    for (const size_t end : ends) {
      for (cairo_new_sub_path(cairo); i < end; ++i) cairo_line_to(cairo, points[i].x, points[i].y);
      cairo_close_path(cairo);
    }
    cairo_fill(cairo);
  };
  // Without soft edges a pixel counts by its middle, so that a rule of a pixel's width never falls between two rows.
  const tagRECT box = placing_.bounds(area);
  // Soft edges go to the canvas only. The plane's pass has coverage of 0 or 255, so the ink limit,
  // and with it darkness, does not change rules.
  if (canvas.wanted()) ink_patch(nullptr, box, CAIRO_ANTIALIAS_GRAY, &stroke.colour, draw);
  return ink_patch(&plane, box, CAIRO_ANTIALIAS_NONE, nullptr, draw);
}

// Unlike rules, drawings reach the plane with soft edges, so the ink limit decides how thin
// strokes come out.
tagRECT Press::drawing(CImage& plane, const Area& area, const std::function<void(cairo_t*)>& draw) {
  constexpr RGB8 BLACK;
  return ink_patch(&plane, placing_.bounds(area), CAIRO_ANTIALIAS_GRAY, canvas.wanted() ? &BLACK : nullptr, draw);
}

// --- Tones ---

void Press::halftone(CImage& plane, const Area& area, const Raster& picture, f64 screen) {
  const tagRECT box = intersection(placing_.bounds(area), plane.bounds());
  const auto& limits = screen_limits();
  std::vector<u8> darkness;
  for (const RGB8& c : picture.pixels) darkness.push_back(static_cast<u8>(255 - grey_of(c)));

  // Back from pixels to points; all that is needed grows evenly along a row, in 16.16 fixed point.
  const f64 det = placing_.xx * placing_.yy - placing_.xy * placing_.yx;
  // At 85 dots to the inch, 85 / 72 * 64 makes about 75.6 steps to the point.
  const f64 one = 65536, cells = screen / 72 * kScreenSteps;  // steps of the screen to the point
  const f64 to_x = picture.width / area.width, to_y = picture.height / area.height;
  // The inverse of Placing.
  auto to_page = [&](f64 px, f64 py) {
    px -= placing_.x0, py -= placing_.y0;
    return Point{(placing_.yy * px - placing_.xy * py) / det, (placing_.xx * py - placing_.yx * px) / det};
  };
  const f64 c = std::cos(kScreenAngle), s = std::sin(kScreenAngle);
  struct Place {
    i64 x, y, u, v;
  };
  auto place = [&](Point p) {
    // The picture is measured from the area's corner but the screen from the page's, so
    // neighbouring areas with the same screen share one pattern of dots.
    return Place{static_cast<i64>(std::floor((p.x - area.x) * to_x * one)),
                 static_cast<i64>(std::floor((p.y - area.y) * to_y * one)),
                 static_cast<i64>(std::floor((p.x * c + p.y * s) * cells * one)),
                 static_cast<i64>(std::floor((p.y * c - p.x * s) * cells * one))};
  };
  const Point p0 = to_page(0, 0), p1 = to_page(1, 0);
  const Point step{p1.x - p0.x, p1.y - p0.y};
  const Place d{static_cast<i64>(step.x * to_x * one), static_cast<i64>(step.y * to_y * one),
                static_cast<i64>((step.x * c + step.y * s) * cells * one),
                static_cast<i64>((step.y * c - step.x * s) * cells * one)};
  const i64 end_x = static_cast<i64>(picture.width) << 16, end_y = static_cast<i64>(picture.height) << 16;
  for (i32 y = box.top; y < box.bottom; ++y) {
    // Worked out anew for each row, from the pixel's middle. The steps are cut to 1/65536, an
    // error that adds up to less than 0.16 over 10000 pixels and would otherwise grow from row to
    // row.
    Place at = place(to_page(box.left + 0.5, y + 0.5));
    u8* row = plane.row(y);
    for (i32 x = box.left; x < box.right; ++x, at.x += d.x, at.y += d.y, at.u += d.u, at.v += d.v) {
      // On a turned page the box is larger than the area, and its corners are passed over here.
      if (at.x < 0 || at.y < 0 || at.x >= end_x || at.y >= end_y) continue;
      const size_t source = static_cast<size_t>((at.y >> 16) * picture.width + (at.x >> 16));
      // The mask also wraps negative coordinates: step -1 becomes 63.
      const size_t cell =
          static_cast<size_t>((at.v >> 16 & (kScreenSteps - 1)) * kScreenSteps + (at.u >> 16 & (kScreenSteps - 1)));
      if (darkness[source] >= limits[cell]) row[x >> 3] |= static_cast<u8>(0x80 >> (x & 7));
      // The canvas gets the full tone without dots, and covers what was there before.
      if (canvas.wanted()) canvas.set(x, y, picture.pixels[source], 255);
    }
  }
}

}  // namespace zenk::drawn
