#include "Core/ocrclass/records/chain_outline.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <utility>
#include <vector>

#include "Core/ocrclass/records/region.h"
#include "host/base/statistics.h"
#include "host/image/image_ops.h"

namespace zenk {

namespace {

constexpr bool opposite(int a, int b) { return (a ^ b) == 2; }

// What the middle one of five steps in a row adds to the measures of a chain, each in a field of its own.
constexpr u32 STRAIGHT = 0x1;  // most of the five go one way, and the rest hardly leave it
constexpr u32 FAIR = 0x10;     // the rest leave it to one side
constexpr u32 TURN = 0x100;    // times the quarter turns to the next step, plus one
// Index: the five codes, two bits each, the first one lowest.
constexpr std::array<u16, 1024> WINDOWS = [] {
  std::array<u16, 1024> table{};
  for (u32 window = 0; window < table.size(); ++window) {
    const auto code = [window](int i) { return static_cast<int>(window >> 2 * i & 3); };
    int count[4] = {};
    for (int i = 0; i < 5; ++i) ++count[code(i)];
    u32 sum = TURN * ((code(3) - code(2) + 1) & 3);
    for (int d = 0; d < 4; ++d)
      if (count[d] >= 3 && count[d ^ 2] <= 1) sum += count[d ^ 1] <= 1 && count[d ^ 3] <= 1 ? STRAIGHT : FAIR;
    table[window] = static_cast<u16>(sum);
  }
  return table;
}();

struct CHAIN_SHAPE {
  i32 straight = 0;  // steps in straight runs
  i32 fair = 0;      // steps in runs that bend a little
  i32 turns = 0;     // quarter turns, summed
};

// Measures the chain around its end; four steps at a time where all of their neighbours lie in two bytes.
CHAIN_SHAPE measure_chain(const POLY_STEP& outline) {
  const i32 n = outline.count;
  CHAIN_SHAPE shape;
  if (n == 0) return shape;
  const auto add = [&shape](u32 sums) {
    shape.straight += static_cast<i32>(sums & 15);
    shape.fair += static_cast<i32>(sums >> 4 & 15);
    shape.turns += static_cast<i32>(sums >> 8);
  };
  const auto code = [&](i32 i) {
    while (i < 0) i += n;
    while (i >= n) i -= n;
    return static_cast<u32>(step_code_at(outline, i));
  };
  const u8* bytes = outline.steps.data();
  u32 before = code(-2) | code(-1) << 2;
  i32 i = 0;
  for (; i + 6 <= n; i += 4, ++bytes) {
    const u32 eight = before | bytes[0] << 4 | (bytes[1] & 15u) << 12;
    add(WINDOWS[eight & 1023] + WINDOWS[eight >> 2 & 1023] + WINDOWS[eight >> 4 & 1023] + WINDOWS[eight >> 6]);
    before = bytes[0] >> 4;
  }
  // The last ones, with what follows behind the chain's end: at most nine.
  u32 codes = before;
  for (i32 k = i; k < n + 2; ++k) codes |= code(k) << 2 * (k - i + 2);
  for (; i < n; ++i, codes >>= 2) add(WINDOWS[codes & 1023]);
  shape.turns -= n;
  return shape;
}

void pack_codes(POLY_STEP& outline, std::span<const u8> codes) {
  outline.count = 0;  // should there be no memory
  u8* bytes = outline.steps.resize(static_cast<i32>(codes.size()));
  outline.count = static_cast<i32>(codes.size());
  const auto code = [&codes](std::size_t i) { return codes[i] & 3; };
  std::size_t i = 0;
  for (; i + 4 <= codes.size(); i += 4)
    *bytes++ = static_cast<u8>(code(i) | code(i + 1) << 2 | code(i + 2) << 4 | code(i + 3) << 6);
  for (int shift = 0; i < codes.size(); ++i, shift += 2) *bytes = static_cast<u8>(*bytes | code(i) << shift);
}

// Whether a step runs back at once, around the chain's end as well.
bool has_returns(const POLY_STEP& outline) {
  const i32 n = outline.count;
  const u8* bytes = outline.steps.data();
  // In a pair of neighbours that differ by 2, only the upper bit differs.
  const auto returns = [](u32 codes) {
    const u32 difference = codes ^ codes >> 2;
    return difference >> 1 & ~difference & 0x5555;
  };
  u32 found = 0;
  i32 i = 0;
  for (; i + 8 <= n; i += 4, ++bytes) found |= returns(bytes[0] | bytes[1] << 8) & 0x55;
  for (; i < n; ++i) found |= opposite(step_code_at(outline, i), step_code_at(outline, i + 1 < n ? i + 1 : 0));
  return found != 0;
}

// Takes such steps out.
std::span<u8> without_returns(std::span<u8> codes, i32& x, i32& y) {
  std::size_t n = 0;
  for (const u8 code : codes) {
    if (n > 0 && opposite(codes[n - 1], code))
      --n;
    else
      codes[n++] = code;
  }
  std::size_t j = 0;
  for (; j < n / 2 && opposite(codes[j], codes[n - 1 - j]); ++j) {
    x += step_vector(codes[j]).x;
    y += step_vector(codes[j]).y;
  }
  return codes.subspan(j, n - 2 * j);
}

// What every setter does first.
void begin_chain(POLY_STEP& outline, I2COORD start) {
  poly_delete_children(outline.children);
  outline.parent = nullptr;
  outline.flags = 0;
  outline.height = 0;
  outline.start = start;
}

// Where four steps lead, how far they reach on the way, and the area between them and their first row.
struct FOUR_STEPS {
  i8 x = 0, y = 0;
  i8 x0 = 0, y0 = 0, x1 = 0, y1 = 0;
  i8 area = 0;
};
constexpr std::array<FOUR_STEPS, 256> FOURS = [] {
  std::array<FOUR_STEPS, 256> table{};
  for (int codes = 0; codes < 256; ++codes) {
    FOUR_STEPS& s = table[codes];
    for (int shift = 0; shift < 8; shift += 2) {
      const I2COORD v = step_vector(codes >> shift);
      s.area = static_cast<i8>(s.area + v.x * s.y);
      s.x = static_cast<i8>(s.x + v.x), s.y = static_cast<i8>(s.y + v.y);
      s.x0 = std::min(s.x0, s.x), s.x1 = std::max(s.x1, s.x);
      s.y0 = std::min(s.y0, s.y), s.y1 = std::max(s.y1, s.y);
    }
  }
  return table;
}();

void set_box_and_area(POLY_STEP& outline, i32 x, i32 y) {
  i64 area = 0;
  i32 x0 = x, y0 = y, x1 = x, y1 = y;
  const auto add = [&](const FOUR_STEPS& s) {
    x0 = std::min(x0, x + s.x0), x1 = std::max(x1, x + s.x1);
    y0 = std::min(y0, y + s.y0), y1 = std::max(y1, y + s.y1);
    area += static_cast<i64>(s.x) * y + s.area;
    x += s.x, y += s.y;
  };
  const u8* bytes = outline.steps.data();
  for (i32 i = 0; i + 4 <= outline.count; i += 4) add(FOURS[*bytes++]);
  for (i32 i = outline.count & ~3; i < outline.count; ++i) {
    const I2COORD v = step_vector_at(outline, i);
    area += static_cast<i64>(v.x) * y;
    x += v.x, y += v.y;
    x0 = std::min(x0, x), x1 = std::max(x1, x);
    y0 = std::min(y0, y), y1 = std::max(y1, y);
  }
  outline.box = I2BOX(x0, y0, x1, y1);
  outline.area = static_cast<i32>(area);
  poly_set_flag(outline, POLY_INVERSE, area < 0);
}

constexpr i32 LONG_RUN = 5000;  // so much of it straight makes a line of any outline on a page

void set_shape(POLY_STEP& outline, i32 long_run) {
  const CHAIN_SHAPE shape = measure_chain(outline);
  outline.measure = shape.straight;
  const auto above = [&](i32 steps, f64 share) { return static_cast<f32>(steps) > dblmuldbl(outline.count, share); };
  if (above(shape.straight, 0.9) || shape.straight > long_run)
    outline.shape_class = 2;
  else
    outline.shape_class = above(shape.straight + shape.fair, 0.85) ? 1 : 0;
  poly_set_flag(outline, POLY_INVALID, shape.turns != (outline.area < 0 ? -4 : 4));
}

void copy_chops(POLY_STEP& copy, POLY_STEP& source) {
  copy.chops_postponed = source.chops_postponed;
  chop_list_copy(source.chops, copy.chops);
  for (CHOP_PT* chop : copy.chops) chop->outline = &copy;
}

}  // namespace

u8* STEP_CODES::resize(i32 steps) {
  const i32 size = bytes_for(steps);
  if (size != size_) {
    clear();
    if (size > NEAR) far_ = new u8[size];
    size_ = size;
  }
  if (size > 0) data()[size - 1] = 0;
  return data();
}

POLY_STEP::~POLY_STEP() = default;

void outline_get_steps(const POLY_STEP& outline, i32 first, std::span<u8> out) {
  static constexpr auto UNPACKED = [] {
    std::array<std::array<u8, 4>, 256> table{};
    for (std::size_t codes = 0; codes < 256; ++codes)
      for (std::size_t k = 0; k < 4; ++k) table[codes][k] = codes >> 2 * k & 3;
    return table;
  }();
  std::size_t i = 0;
  for (; i < out.size() && first % 4 != 0; ++i) out[i] = static_cast<u8>(step_code_at(outline, first++));
  for (const u8* bytes = outline.steps.data() + first / 4; i + 4 <= out.size(); i += 4, first += 4, ++bytes)
    std::memcpy(&out[i], UNPACKED[*bytes].data(), 4);
  for (; i < out.size(); ++i) out[i] = static_cast<u8>(step_code_at(outline, first++));
}

i32 outline_set_chain(POLY_STEP& outline, I2COORD start, std::span<u8> codes) {
  i32 x = start.x, y = start.y;
  begin_chain(outline, start);
  pack_codes(outline, codes);
  if (has_returns(outline)) {
    for (u8& code : codes) code &= 3;
    pack_codes(outline, without_returns(codes, x, y));
    outline.start = {clamp_i16(x), clamp_i16(y)};
  }
  set_box_and_area(outline, x, y);
  set_shape(outline, 2147483647);
  return outline.count;
}

void outline_from_contour(POLY_STEP& outline, const ContourTree& tree, const Contour& contour) {
  begin_chain(outline, {contour.start_x, contour.box.y1});
  outline.count = 0;  // should there be no memory
  u8* bytes = outline.steps.resize(static_cast<i32>(contour.steps));
  std::memcpy(bytes, tree.packed_codes(contour), static_cast<std::size_t>(outline.steps.size()));
  outline.count = static_cast<i32>(contour.steps);
  outline.box = contour.box;
  outline.area = contour.hole ? -contour.area : contour.area;
  poly_set_flag(outline, POLY_INVERSE, contour.hole);
  set_shape(outline, LONG_RUN);
}

std::span<u8> outline_setup_steps(POLY_STEP& outline, I2COORD start, const I2BOX& box, i32 area, i32 measure, i32 n) {
  begin_chain(outline, start);
  outline.box = box;
  outline.area = area;
  outline.measure = measure;
  outline.count = 0;  // should there be no memory
  u8* bytes = outline.steps.resize(n);
  outline.count = n;
  return {bytes, static_cast<std::size_t>(outline.steps.size())};
}

void outline_measure_shape(POLY_STEP& outline) { set_shape(outline, LONG_RUN); }

void outline_assign(POLY_STEP& outline, const POLY_STEP& source) {
  poly_delete_children(outline.children);
  outline.parent = source.parent;
  outline.height = source.height;
  outline.flags = source.flags;
  outline.colour = source.colour;
  outline.start = source.start;
  outline.box = source.box;
  outline.area = source.area;
  outline.measure = source.measure;
  outline.count = 0;  // should there be no memory
  std::memcpy(outline.steps.resize(source.count), source.steps.data(), static_cast<std::size_t>(source.steps.size()));
  outline.count = source.count;
}

std::unique_ptr<POLY_STEP> outline_copy(POLY_STEP& source) {
  auto root = std::make_unique<POLY_STEP>();
  outline_assign(*root, source);
  copy_chops(*root, source);
  std::vector<POLY_STEP*> copies{root.get()};
  std::vector<std::pair<POLY_STEP*, POLY_STEP*>> open{{&source, root.get()}};  // whose children are still to be copied
  while (!open.empty()) {
    const auto [from, to] = open.back();
    open.pop_back();
    for (POLY_BASE* child : from->children) {
      if (POLY_STEP* outline = as_outline(child)) {
        auto* copy = new POLY_STEP;
        to->children.append_at_end(copy);
        outline_assign(*copy, *outline);
        copy_chops(*copy, *outline);
        copy->parent = to;
        copies.push_back(copy);
        if (!outline->children.empty()) open.emplace_back(outline, copy);
      } else if (const POLY_REGN* region = as_region(child)) {
        auto* copy = new POLY_REGN;
        to->children.append_at_end(copy);
        region_copy(*copy, *region);
        copy->parent = to;
      }
    }
  }
  for (POLY_STEP* copy : copies) chop_list_relink(copy->chops);
  return root;
}

}  // namespace zenk
