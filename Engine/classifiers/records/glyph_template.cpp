#include "Engine/classifiers/records/glyph_template.h"

#include <algorithm>
#include <cstdlib>

#include "Core/ocrclass/base/bit_strings.h"
#include "host/image/image.h"

namespace zenk {
namespace {

// Each pixel of a row joined with its two neighbours, by "or" or by "and". Beyond the row is paper.
template <class JOIN>
void join_neighbours(const u8* row, i32 length, u8* joined, JOIN join) {
  for (i32 i = 0; i < length; ++i) {
    const int before = i > 0 ? row[i - 1] : 0, after = i + 1 < length ? row[i + 1] : 0;
    joined[i] = static_cast<u8>(join(join(row[i], row[i] >> 1 | (before & 1) << 7), row[i] << 1 | after >> 7));
  }
}

// The same for whole planes: widened or thinned rows.
template <class JOIN>
std::vector<u8> join_sideways(const GLYPH_TEMPLATE& glyph, JOIN join) {
  std::vector<u8> joined(glyph.ink.size());
  for (std::size_t at = 0; at < joined.size(); at += static_cast<std::size_t>(glyph.row_bytes))
    join_neighbours(&glyph.ink[at], glyph.row_bytes, &joined[at], join);
  return joined;
}

void make_masks(GLYPH_TEMPLATE& glyph) {
  const std::size_t row = static_cast<std::size_t>(glyph.row_bytes), all = glyph.ink.size();
  const std::vector<u8> wide = join_sideways(glyph, [](int a, int b) { return a | b; });
  glyph.outside.resize(all + row);
  for (std::size_t i = 0; i < all + row; ++i) {
    const int above = i >= row ? wide[i - row] : 0, here = i < all ? wide[i] : 0,
              below = i + row < all ? wide[i + row] : 0;
    glyph.outside[i] = static_cast<u8>(~(above | here | below));
  }
  const std::vector<u8> thin = join_sideways(glyph, [](int a, int b) { return a & b; });
  glyph.core.resize(all - row);
  for (std::size_t i = row; i < all - row; ++i) glyph.core[i] = thin[i - row] & thin[i] & thin[i + row];
}

}  // namespace

std::optional<GLYPH_TEMPLATE> make_glyph_template(const PIXELS& image, i32 x, i32 y, i32 width, i32 height) {
  constexpr i32 TOO_WIDE = 192, TOO_HIGH = 128;
  if (width < 1 || height < 1 || width >= TOO_WIDE || height >= TOO_HIGH || x < 0 || y < 0 ||
      x + width >= image.x_size() || y + height >= image.y_size())
    return {};
  GLYPH_TEMPLATE glyph;
  glyph.width = static_cast<i16>(width), glyph.height = static_cast<i16>(height);
  glyph.x = static_cast<i16>(x), glyph.y = static_cast<i16>(y);
  glyph.row_bytes = width / 8 + 1;
  glyph.ink.resize(static_cast<std::size_t>(glyph.row_bytes * height));
  for (i32 row = 0; row < height; ++row)
    bits_copy_clear_rest(&glyph.ink[row * glyph.row_bytes], image.image_data(0, y + row), x, width, glyph.row_bytes);
  glyph.ink_count = bits_count(glyph.ink.data(), static_cast<i32>(glyph.ink.size()));
  make_masks(glyph);
  return glyph;
}

bool tm_masks_compatible(const GLYPH_TEMPLATE& a, const GLYPH_TEMPLATE& b) {
  const std::size_t bytes = static_cast<std::size_t>(std::min((a.width + 7) / 8, b.row_bytes));
  for (i32 y = 0; y < std::min<i32>(a.height, b.height + 1); ++y) {
    const u8* ink = &a.ink[y * a.row_bytes];
    const std::size_t row = static_cast<std::size_t>(y * b.row_bytes);
    for (std::size_t i = 0; i < bytes; ++i)
      if ((ink[i] & b.outside[row + i]) || (y < b.height - 1 && (~ink[i] & b.core[row + i]))) return false;
  }
  return true;
}

bool glyph_templates_match(const GLYPH_TEMPLATE& stored, const GLYPH_TEMPLATE& found) {
  constexpr i32 LEAST_INK = 87, MOST_INK = 115;  // percent of the stored one's
  if (std::abs(stored.height - found.height) > 1 || std::abs(stored.width - found.width) > 1 ||
      stored.class_byte != found.class_byte || stored.ink_count == 0)
    return false;
  const i32 share = found.ink_count * 100 / stored.ink_count;
  return share >= LEAST_INK && share <= MOST_INK && tm_masks_compatible(found, stored) &&
         tm_masks_compatible(stored, found);
}

const GLYPH_TEMPLATE* TEMPLATE_STORE::find(const GLYPH_TEMPLATE& glyph, u8 flag_mask) {
  const auto match = std::ranges::find_if(templates_, [&](const GLYPH_TEMPLATE& stored) {
    return (stored.flags & flag_mask) && glyph_templates_match(stored, glyph);
  });
  if (match == templates_.end()) return nullptr;
  if (match->hits < 0xffff) ++match->hits;
  templates_.splice(templates_.begin(), templates_, match);
  return &templates_.front();
}

void TEMPLATE_STORE::make_room(std::size_t size) {
  for (auto last = templates_.end(); used_ + size > budget_ && last != templates_.begin();) {
    --last;
    if (last->flags == GLYPH_TEMPLATE::KEPT) continue;
    used_ -= last->size();
    last = templates_.erase(last);
  }
}

const GLYPH_TEMPLATE& TEMPLATE_STORE::store(GLYPH_TEMPLATE glyph) {
  constexpr u16 LAST_INDEX = 32767;
  make_room(glyph.size());
  last_index_ = last_index_ == LAST_INDEX ? u16{1} : static_cast<u16>(last_index_ + 1);
  glyph.index = last_index_;
  used_ += glyph.size();
  return templates_.emplace_front(std::move(glyph));
}

void TEMPLATE_STORE::clear() {
  templates_.clear();
  used_ = 0, last_index_ = 0;
}

}  // namespace zenk
