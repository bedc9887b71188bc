/*
 * Remembers answers by a 12-bit key made from a letter's cells. The key is the index into the map,
 * while the ring is searched for keys that differ in one bit at most; size, zone, holes and cells
 * must then agree as well. start_page() has to come first, since a tolerance of 0 makes both ways
 * of storing do nothing. Lower scores are the better ones.
 */
#include "Engine/classifiers/csel/quick_lookup.h"

#include <algorithm>
#include <cstdlib>
#include <numeric>
#include <string_view>

#include "Core/ocrclass/records/candidate.h"

namespace zenk {
namespace {

// Strokes and small marks: what they are hangs on more than their cells.
bool bquick_ambiguous(u16 code) {
  // Codes from 128 on are ruled out before the cast, which would turn 296 into '('.
  constexpr std::string_view AMBIGUOUS = "()*,-./I[]il";
  return code < 128 && AMBIGUOUS.find(static_cast<char>(code)) != AMBIGUOUS.npos;
}

// Whether the cells of two letters differ by less than a third of one that is all ink here and all paper there. At half
// of one, a 'b' with an open bowl would pass for an 'h'.
bool same_cells(const GLYPH_FEATURES& a, const GLYPH_FEATURES& b) {
  // That is 833 as a sum of squares: a single cell may be off by 28 (784) but not by 29 (841).
  constexpr i32 THIRD = 50 * 50 / 3;
  i32 sum = 0;
  for (std::size_t i = 0; i < GLYPH_FEATURES::CELLS; ++i) {
    const i32 off = a.values[i] - b.values[i];
    sum += off * off;
  }
  return sum < THIRD;
}

bool same_place(const GLYPH_FEATURES& glyph, u8 zone, u8 holes) { return glyph.zone == zone && glyph.holes == holes; }

}  // namespace

u16 bquick_key(const GLYPH_FEATURES& glyph) {
  // A field spans two rows of cells and columns 0 and 1, column 2, or columns 3 and 4. It is set
  // when its cells average 30 of 50. Ink in the two left columns alone sets bit 0 of each row:
  // 0x249.
  constexpr int FIELD_ROWS = 4, HALF = 30;
  const auto& cells = glyph.values;
  u32 key = 0;
  for (int row = 0; row < FIELD_ROWS; ++row) {
    const u8* upper = &cells[static_cast<std::size_t>(2 * row * GLYPH_FEATURES::COLUMNS)];
    const u8* lower = upper + GLYPH_FEATURES::COLUMNS;
    const u32 left = upper[0] + upper[1] + lower[0] + lower[1] >= 4 * HALF;
    const u32 middle = upper[2] + lower[2] >= 2 * HALF;
    const u32 right = upper[3] + upper[4] + lower[3] + lower[4] >= 4 * HALF;
    key |= (left | middle << 1 | right << 2) << 3 * row;
  }
  return static_cast<u16>(key);
}

CELL_MASKS bquick_masks(const GLYPH_FEATURES& glyph) {
  // A cell that is clear in either letter must be dark in both or in neither. So 5 does not fit
  // 30, but 20 fits 30, as neither is clear.
  constexpr u8 PAPER = 10, INK = 39, DARK = 25;
  CELL_MASKS masks;
  for (int i = 0; i < GLYPH_FEATURES::CELLS; ++i) {
    const u8 value = glyph.values[i];
    masks.clear |= u64{value < PAPER || value > INK} << i;
    masks.dark |= u64{value >= DARK} << i;
  }
  return masks;
}

void QUICK_LOOKUP::start_page(i32 resolution, i32 language) {
  constexpr i32 ENGLISH = 0, BRITISH = 3;
  constexpr u8 SURE = 3, ANY = 255;
  last_first_ = language == ENGLISH || language == BRITISH ? ANY : SURE;
  constexpr i32 HUNDREDTH = 100;
  // 300 dots per inch allow 3 pixels, and low resolutions still allow 1.
  tolerance_ = resolution > 0 ? std::max(resolution / HUNDREDTH, 1) : 0;
  std::ranges::fill(ars_map_, ARS_ENTRY());
  node_ring_init();
}

bool QUICK_LOOKUP::same_size(const GLYPH_FEATURES& glyph, i32 width, i32 height) const {
  return std::abs(glyph.width - width) <= tolerance_ && std::abs(glyph.height - height) <= tolerance_;
}

std::optional<CSEL_CANDIDATE> QUICK_LOOKUP::bquick_entry(const GLYPH_FEATURES& glyph) const {
  const ARS_ENTRY& entry = ars_entry(bquick_key(glyph));
  // Entries with rivals or conflicts stay in the map, since later answers are measured against
  // them, but they give no answer.
  const bool can_answer = entry.is_valid && entry.is_single && !entry.is_conflict;
  if (!can_answer || !same_size(glyph, entry.width, entry.height) || !same_place(glyph, entry.zone, entry.holes) ||
      bquick_ambiguous(entry.answer.code) || !entry.masks.fits(bquick_masks(glyph)))
    return std::nullopt;
  return entry.answer;
}

void QUICK_LOOKUP::bquick_store(const GLYPH_FEATURES& glyph, const CSEL_RESULT& result) {
  if (tolerance_ == 0 || result.empty() || result[0].code == CODE_REJECT) return;
  const CSEL_CANDIDATE answer = result[0];
  ARS_ENTRY& entry = ars_map_[bquick_key(glyph)];
  if (!entry.is_valid && answer.score > last_first_) return;
  if (entry.is_valid) {
    if (bquick_ambiguous(answer.code) && !bquick_ambiguous(entry.answer.code)) return;
    // A worse answer is dropped before the codes are compared, so it cannot cause a conflict.
    if (answer.score > entry.answer.score) return;
    if (answer.code != entry.answer.code) {
      // The old answer stays, and the mark lasts until the next page, because the renewal below
      // carries it over.
      entry.is_conflict = true;
      return;
    }
  }
  entry = {.masks = bquick_masks(glyph),
           .width = glyph.width,
           .height = glyph.height,
           .answer = answer,
           .zone = glyph.zone,
           .holes = glyph.holes,
           .is_valid = true,
           .is_single = result.size() == 1,
           .is_conflict = entry.is_conflict};
}

std::optional<CSEL_CANDIDATE> QUICK_LOOKUP::recent_match(const GLYPH_FEATURES& glyph) {
  const u16 key = bquick_key(glyph);
  for (std::size_t place = 0; place < count_; ++place) {
    // Taking away the lowest set bit leaves something only when the keys differ in two bits or
    // more.
    const u32 other_bits = keys_[place] ^ key;
    if (other_bits & (other_bits - 1)) continue;  // two or more
    const RECENT_LETTER& letter = ring_[order_[place]];
    if (!same_size(glyph, letter.glyph.width, letter.glyph.height) ||
        !same_place(glyph, letter.glyph.zone, letter.glyph.holes) || !same_cells(glyph, letter.glyph))
      continue;
    // Only places move, not the letters in ring_, so `letter` still refers to the match.
    node_ring_to_front(place);
    return letter.answer;
  }
  return std::nullopt;
}

void QUICK_LOOKUP::recent_push(const GLYPH_FEATURES& glyph, const CSEL_RESULT& result) {
  if (tolerance_ == 0 || result.size() != 1 || result[0].code == CODE_REJECT || bquick_ambiguous(result[0].code))
    return;
  // Until the ring is full, the last place holds a slot not used since the page started. Its
  // letter and key are overwritten next.
  node_ring_to_front(RECENT - 1);  // the oldest one
  ring_[order_[0]] = {glyph, result[0]};
  keys_[0] = bquick_key(glyph);
  count_ = std::min(count_ + 1, RECENT);
}

void QUICK_LOOKUP::node_ring_init() {
  std::iota(order_.begin(), order_.end(), u8{0});
  count_ = 0;
}

// The letters in front of `place` move back by one. Both arrays must turn alike, so that keys_[p]
// stays the key of ring_[order_[p]].
void QUICK_LOOKUP::node_ring_to_front(std::size_t place) {
  std::rotate(order_.begin(), order_.begin() + static_cast<std::ptrdiff_t>(place),
              order_.begin() + static_cast<std::ptrdiff_t>(place) + 1);
  std::rotate(keys_.begin(), keys_.begin() + static_cast<std::ptrdiff_t>(place),
              keys_.begin() + static_cast<std::ptrdiff_t>(place) + 1);
}

}  // namespace zenk
