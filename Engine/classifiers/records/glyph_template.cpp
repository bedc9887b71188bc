/*
 * Cuts letters out of an image as packed rows, derives the two masks from their ink, and looks for
 * an earlier print of the same letter. The store keeps sizes, keys and templates in parallel
 * lists, where one place means one template, so changes of order or removals have to reach all of
 * them. A search goes from cheap tests to costly ones: sizes for the whole list first, then class,
 * flags and amount of ink, and the masks last. The latest used stands at the back, so searches run
 * backwards and room is made from the front.
 */
#include "Engine/classifiers/records/glyph_template.h"

#include <algorithm>
#include <array>
#include <cstdlib>

#include "Core/ocrclass/base/bit_strings.h"
#include "host/base/bit_rows.h"
#include "host/base/wide_code.h"
#include "host/image/image.h"

namespace zenk {
namespace {

constexpr i32 TOO_WIDE = 192, TOO_HIGH = 128;

// A letter's rows, one behind the other, with paper in front and behind. Each row ends with a free bit, so that rows
// can be worked on together, eight bytes at a time.
class PLANE {
 public:
  // A letter has at most 191 columns and 127 rows, so 24 bytes a row, and `outside` has a row
  // more: 24 * 128 bytes is just enough.
  static constexpr i32 LONGEST_ROW = TOO_WIDE / 8, MOST = LONGEST_ROW * TOO_HIGH, STEP = sizeof(u64);

  // Clears only what surrounds the letter; the caller fills the part between. The margins let
  // join_rows read a row above the first and below the last, and whole words past the end.
  explicit PLANE(i32 size) : size_(size) {
    std::fill_n(bytes_.begin(), FRONT, u8{0});
    std::fill_n(at(size), FRONT + STEP, u8{0});
  }
  u8* at(i32 byte) { return bytes_.data() + FRONT + byte; }
  const u8* at(i32 byte) const { return bytes_.data() + FRONT + byte; }

  // Each pixel joined with its neighbours on both sides, by "or" or by "and".
  template <class JOIN>
  PLANE join_sideways(JOIN join) const {
    PLANE joined(size_);
    for (i32 i = 0; i < size_; i += STEP) {
      // The last pixel of the byte before and the first of the byte behind are brought in, so that
      // neighbours are found across the border of two words.
      const u64 word = load_word(at(i)), before = *at(i - 1), behind = *at(i + STEP);
      store_word(joined.at(i), join(join(word, word >> 1 | before << 63), word << 1 | behind >> 7));
    }
    // The last word may have written up to seven bytes past the end, where join_rows expects
    // paper.
    std::fill_n(joined.at(size_), STEP, u8{0});
    return joined;
  }
  // The same with those above and below, for bytes `from` to `to`.
  template <class JOIN>
  std::vector<u8> join_rows(i32 row, i32 from, i32 to, JOIN join) const {
    PLANE joined(to);
    // For `core`, a letter of one row has `from` beyond `to` and gets an empty mask; one of two
    // rows gets a single clear row.
    std::fill_n(joined.at(0), std::min(from, to), u8{0});
    for (i32 i = from; i < to; i += STEP)
      store_word(joined.at(i), join(load_word(at(i - row)), load_word(at(i)), load_word(at(i + row))));
    return {joined.at(0), joined.at(to)};
  }

 private:
  static constexpr i32 FRONT = 2 * LONGEST_ROW;
  i32 size_;
  std::array<u8, MOST + 4 * FRONT + 2 * STEP> bytes_;
};

// Joining sideways and then by rows takes in the 3 by 3 square around a pixel. `outside` needs a
// row below the letter because the widened ink reaches there. `core` can have nothing in the first
// and last row, so its first is cleared and the last left out.
void make_masks(GLYPH_TEMPLATE& glyph) {
  const i32 row = glyph.row_bytes, all = static_cast<i32>(glyph.ink.size());
  PLANE ink(all);
  std::ranges::copy(glyph.ink, ink.at(0));
  glyph.outside =
      ink.join_sideways([](u64 a, u64 b) { return a | b; }).join_rows(row, 0, all + row, [](u64 a, u64 b, u64 c) {
        return ~(a | b | c);
      });
  glyph.core =
      ink.join_sideways([](u64 a, u64 b) { return a & b; }).join_rows(row, row, all - row, [](u64 a, u64 b, u64 c) {
        return a & b & c;
      });
}

// The rows of an area, each in `row_bytes` bytes with paper behind the last pixel.
std::vector<u8> copy_rows(const PIXELS& image, i32 x, i32 y, i32 width, i32 height, i32 row_bytes) {
  // The eight spare bytes take what the word written for the last row has too much; they are cut
  // off at the end.
  std::vector<u8> rows(static_cast<std::size_t>(row_bytes * height + 8));
  u8* to = rows.data();
  const i32 shift = x % 8;
  // Most letters are narrow enough for one word a row. What it writes too much, the next row covers.
  const bool is_word = shift + width <= 64 && row_bytes <= 8 && x / 8 + 8 <= image.x_size() / 8;
  for (i32 row = 0; row < height; ++row, to += row_bytes) {
    if (is_word)
      store_word(to, load_word(image.image_data(0, y + row) + x / 8) << shift & leading_ones(width));
    else
      bits_copy_clear_rest(to, image.image_data(0, y + row), x, width, row_bytes);
  }
  rows.erase(rows.end() - 8, rows.end());
  return rows;
}

// Marks those whose sides differ from the given ones by a pixel at most. No template has a side of more than a byte.
ZENK_WIDE void mark_size(const u8* widths, i32 width, const u8* heights, i32 height, std::size_t count,
                         u8* __restrict fits) {
  // One comparison covers both limits, since the difference wraps around: for a width of 20,
  // stored widths 19 to 21 give 0 to 2, while 18 gives 255.
  const u8 narrowest = static_cast<u8>(width - 1), lowest = static_cast<u8>(height - 1);
  for (std::size_t i = 0; i < count; ++i)
    fits[i] = (static_cast<u8>(widths[i] - narrowest) <= 2) & (static_cast<u8>(heights[i] - lowest) <= 2);
}

// Nearly as much ink, in percent of the stored one's. False when that has none.
constexpr bool ink_matches(i32 stored, i32 found) {
  constexpr i32 LEAST = 87, MOST = 115;
  // For 200 stored pixels, 174 to 231 match.
  return 100 * found >= LEAST * stored && 100 * found < (MOST + 1) * stored;
}
bool masks_match(const GLYPH_TEMPLATE& stored, const GLYPH_TEMPLATE& found) {
  return tm_masks_compatible(found, stored) && tm_masks_compatible(stored, found);
}

}  // namespace

std::optional<GLYPH_TEMPLATE> make_glyph_template(const PIXELS& image, i32 x, i32 y, i32 width, i32 height) {
  if (width < 1 || height < 1 || width >= TOO_WIDE || height >= TOO_HIGH || x < 0 || y < 0 ||
      x + width > image.x_size() || y + height > image.y_size())
    return {};
  GLYPH_TEMPLATE glyph;
  glyph.width = static_cast<i16>(width), glyph.height = static_cast<i16>(height);
  glyph.x = static_cast<i16>(x), glyph.y = static_cast<i16>(y);
  // At least one column stays free: 7 columns take one byte, 8 take two.
  glyph.row_bytes = width / 8 + 1;
  glyph.ink = copy_rows(image, x, y, width, height, glyph.row_bytes);
  // Counts whole rows, which is right because copy_rows leaves the bits behind the last pixel
  // clear.
  glyph.ink_count = bits_count(glyph.ink.data(), static_cast<i32>(glyph.ink.size()));
  make_masks(glyph);
  return glyph;
}

bool tm_masks_compatible(const GLYPH_TEMPLATE& a, const GLYPH_TEMPLATE& b) {
  // What lies beyond b's masks is not looked at, so the answer means little unless the sizes
  // differ by a pixel at most. The callers here test that first.
  const i32 bytes = std::min((a.width + 7) / 8, b.row_bytes);
  for (i32 y = 0; y < std::min<i32>(a.height, b.height + 1); ++y)
    for (i32 i = 0; i < bytes; i += 8) {
      const i32 count = std::min(bytes - i, 8), at = y * b.row_bytes + i;
      const u64 ink = load_part(&a.ink[y * a.row_bytes + i], count);
      if (ink & load_part(&b.outside[at], count)) return false;
      if (y < b.height - 1 && (~ink & load_part(&b.core[at], count))) return false;
    }
  return true;
}

bool glyph_sizes_match(const GLYPH_TEMPLATE& a, const GLYPH_TEMPLATE& b) {
  return std::abs(a.height - b.height) <= 1 && std::abs(a.width - b.width) <= 1 && a.class_byte == b.class_byte;
}
bool glyph_templates_match(const GLYPH_TEMPLATE& stored, const GLYPH_TEMPLATE& found) {
  return glyph_sizes_match(stored, found) && ink_matches(stored.ink_count, found.ink_count) &&
         masks_match(stored, found);
}

const GLYPH_TEMPLATE* TEMPLATE_STORE::find(const GLYPH_TEMPLATE& glyph, u8 flag_mask) {
  // `fits_` is scratch space, filled anew by each search, and therefore not among the lists that
  // change_lists keeps in step.
  fits_.resize(keys_.size());
  mark_size(widths_.data(), glyph.width, heights_.data(), glyph.height, fits_.size(), fits_.data());
  const auto match = std::find_if(fits_.rbegin(), fits_.rend(), [&](const u8& fits) {
    if (!fits) return false;
    const std::size_t place = static_cast<std::size_t>(&fits - fits_.data());
    const KEY& key = keys_[place];
    return key.class_byte == glyph.class_byte && (key.flags & flag_mask) &&
           ink_matches(key.ink_count, glyph.ink_count) && masks_match(*glyphs_[place], glyph);
  });
  if (match == fits_.rend()) return nullptr;
  const std::ptrdiff_t place = fits_.rend() - match - 1;
  // Moves the match to the back and the later ones down by one, in all lists alike. The template
  // itself stays where it is in memory, as only its pointer moves.
  change_lists([place](auto& list) { std::rotate(list.begin() + place, list.begin() + place + 1, list.end()); });
  GLYPH_TEMPLATE& found = *glyphs_.back();
  if (found.hits < 0xffff) ++found.hits;
  return &found;
}

void TEMPLATE_STORE::remove(std::size_t place) {
  // The size has to be read before the template is destroyed.
  used_ -= glyphs_[place]->size();
  change_lists([place](auto& list) { list.erase(list.begin() + static_cast<std::ptrdiff_t>(place)); });
}

void TEMPLATE_STORE::make_room(std::size_t size) {
  // After a removal the next template moves into the same place, so `oldest` advances only past
  // kept ones. If all are kept, the loop ends and the store may exceed its budget.
  for (std::size_t oldest = 0; used_ + size > budget_ && oldest < keys_.size();)
    if (keys_[oldest].flags == GLYPH_TEMPLATE::KEPT)
      ++oldest;
    else
      remove(oldest);
}

u16 TEMPLATE_STORE::next_index() {
  constexpr u16 LAST_INDEX = 32767;
  return last_index_ = last_index_ == LAST_INDEX ? u16{1} : static_cast<u16>(last_index_ + 1);
}

const GLYPH_TEMPLATE& TEMPLATE_STORE::store(GLYPH_TEMPLATE glyph) {
  make_room(glyph.size());
  glyph.index = next_index();
  used_ += glyph.size();
  widths_.push_back(static_cast<u8>(glyph.width));
  heights_.push_back(static_cast<u8>(glyph.height));
  keys_.push_back({glyph.class_byte, glyph.flags, glyph.ink_count});
  // Comes last, because the lines before still read the glyph that is moved away here.
  glyphs_.push_back(std::make_unique<GLYPH_TEMPLATE>(std::move(glyph)));
  return *glyphs_.back();
}

void TEMPLATE_STORE::remove_if(const std::function<bool(const GLYPH_TEMPLATE&)>& is_removed) {
  // Runs backwards, so that a removal shifts only places already visited.
  for (std::size_t i = keys_.size(); i-- > 0;)
    if (is_removed(*glyphs_[i])) remove(i);
}

void TEMPLATE_STORE::renumber() {
  last_index_ = 0;
  for (const auto& glyph : glyphs_ | std::views::reverse) glyph->index = next_index();
}

void TEMPLATE_STORE::clear() {
  change_lists([](auto& list) { list.clear(); });
  used_ = 0, last_index_ = 0;
}

}  // namespace zenk
