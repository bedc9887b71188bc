/*
 * Finds which characters a glyph resembles by searching the template sets that suit its size and
 * the page's resolution. There are two ways in: one takes the glyph as it is, the other the core
 * of a bold glyph, and both add to the caller's list and rank it. For the whole glyph, tests on
 * single grid pixels strike out look-alikes between search and ranking. They do so by setting
 * scores to 0, so they have to run before the ranking, which keeps the best match of a code and
 * drops weak ones.
 */
#include "Engine/classifiers/zlv/shapes/template_match.h"

#include <algorithm>
#include <array>
#include <bit>

namespace zenk {

namespace {

constexpr u16 POUND = 0xa3, YEN = 0xa5;
constexpr u32 LOW_RESOLUTION = 3;

void search_sets(ZLV_ENGINE& engine, const ZLV_SEARCH& search, i32 mode, ZLV_MATCH_LIST& list) {
  enum { ORDINARY, SMALL, COARSE };
  constexpr std::size_t ENOUGH = 400, ENOUGH_SMALL = 300;
  const bool is_coarse = engine.page_params[ZLV_RESOLUTION_MODE] == LOW_RESOLUTION;
  // Low resolution uses the three upper levels: mode 1 becomes level 4.
  const i32 level = is_coarse ? mode + 3 : mode;
  const auto try_set = [&](std::size_t set, std::size_t enough) {
    // The size counts what the list held before, so a set is skipped once earlier ones have
    // brought enough.
    if (list.matches.size() < enough) zlv_search_template_set(search, engine.template_sets[set], level, enough, list);
  };
  // A small glyph searches set SMALL alone on ordinary pages, but SMALL, ORDINARY and COARSE, in
  // this order, at low resolution.
  if (search.sample.is_small) try_set(SMALL, ENOUGH_SMALL);
  if (!search.sample.is_small)
    try_set(ORDINARY, ENOUGH);
  else if (is_coarse)
    try_set(ORDINARY, ENOUGH_SMALL);
  if (is_coarse) try_set(COARSE, ENOUGH);
}

// --- Look-alikes ---

// The glyph's grid, by the bytes in which templates keep it (see ZLV_TEMPLATE_ENTRY).
struct GRID_PIXELS {
  const ZLV_GLYPH_CONTEXT& glyph;
  const std::array<u8, ZLV_GRID_PIXELS / 8>& bits;

  // Four pixels of a row: the first, the second or the last ones.
  i32 four(i32 row, i32 block) const {
    // Row 5, block 1 lies in byte 6 + 2 + 0 = 8, in the lower half because the row is odd. The
    // leftmost pixel is the highest bit.
    const u8 two_rows = bits[static_cast<std::size_t>(row / 4 * 6 + block * 2 + row % 4 / 2)];
    return row % 2 == 0 ? two_rows >> 4 : two_rows & 15;
  }
  bool has(std::size_t byte, u8 pixels) const { return (bits[byte] & pixels) != 0; }
  bool has_all(std::size_t byte, u8 pixels) const { return (bits[byte] & pixels) == pixels; }
};

// A yen sign's bars stand out of its stem: the left edge goes out and comes back in the middle rows.
bool has_yen_bars(const GRID_PIXELS& grid) {
  const auto paper_on_left = [&](i32 row) {
    // Puts the row's first six pixels into one number, whose bit width tells where ink begins: ink
    // from column 2 on has width 4, and 6 - 4 = 2. Without ink the answer is 6.
    return 6 - static_cast<i32>(std::bit_width(static_cast<u32>(grid.four(row, 0) << 2 | grid.four(row, 1) >> 2)));
  };
  i32 inwards = 0, outwards = 0;
  bool leaps_out = false;
  for (i32 row = 4; row < 9; ++row) {
    // Positive when the next row begins farther left. Margins of 5, 5, 2, 5, 5, 5 give the steps
    // 0, 3, -3, 0, 0: a leap outwards and a return, hence bars.
    const i32 step = paper_on_left(row) - paper_on_left(row + 1);
    inwards += step < 0;
    outwards += step > 0;
    leaps_out |= step > 1;
  }
  return (leaps_out || outwards > 1) && inwards > 0;
}

// A "T" shows paper below its bar on both sides.
bool has_top_bar(const GRID_PIXELS& grid) {
  const u8 top = grid.bits[0];
  // Ink at the left of the top row, paper in the outer three columns of the bottom row on both
  // sides. The added 4 carries into the upper half when row 1 begins with two pixels of ink: 0x8c
  // becomes 0x90 and passes.
  const bool is_bar = (top & 0xe0) != 0 && ((top + 4) & 0x70) != 0 && !grid.has(13, 0x0e) && !grid.has(17, 0x07);
  // Two neighbouring pixels among the top row's first three, and its last two columns inked.
  const bool is_joined = (top & top << 1 & 0xc0) != 0 && grid.has_all(4, 0x30);
  return is_bar && (is_joined || grid.has_all(4, 0x60));
}

// What a character never looks like. Its match falls to 0 then.
struct SHAPE_CHECK {
  u16 code;
  bool (*is_other)(const GRID_PIXELS& grid);
};
// A true answer speaks against the code. For '4' that is ink in the top left corner; for 'B' paper
// there, unless the last three columns have ink in both row 2 and row 3.
constexpr std::array<SHAPE_CHECK, 6> SHAPE_CHECKS{{
    {'4', [](const GRID_PIXELS& grid) { return grid.has(0, 0x80); }},
    {'5',
     [](const GRID_PIXELS& grid) {
       // Ink at the right and paper at the left of the upper rows: the stroke lies on the wrong
       // side for a "5".
       return grid.has(5, 0x33) && grid.has(10, 0x30) && !grid.has(1, 0x0e) && !grid.has(6, 0xee);
     }},
    {'3',
     [](const GRID_PIXELS& grid) {  // closed on the left
       // Ink among the first four columns in all rows from 2 to 9 leaves no opening.
       for (i32 row = 2; row < 10; ++row)
         if (grid.four(row, 0) == 0) return false;
       return true;
     }},
    {'s',
     [](const GRID_PIXELS& grid) {
       const bool is_tall = 2 * (grid.glyph.height() - 1) > 3 * (grid.glyph.width() - 1);
       // In a tall glyph, ink in column 0 from row 5 to row 8 closes the side that an "s" leaves
       // open.
       return is_tall && grid.has_all(7, 0x88) && grid.has(6, 0x08) && grid.has(12, 0x80);
     }},
    {'B', [](const GRID_PIXELS& grid) { return !grid.has(0, 0x80) && !(grid.has(5, 0x07) && grid.has(5, 0x70)); }},
    {'b',
     [](const GRID_PIXELS& grid) {
       // Counts ink in column 0 of rows 2 to 7. Four or more, with paper in both left corners and
       // ink in the middle of the top row, make a round shape rather than a stem.
       const i32 on_left = grid.has(1, 0x80) + grid.has(1, 0x08) + grid.has(6, 0x80) + grid.has(6, 0x08) +
                           grid.has(7, 0x80) + grid.has(7, 0x08);
       return !grid.has(0, 0x80) && !grid.has(13, 0x08) && grid.bits[2] > 15 && on_left >= 4;
     }},
}};

void settle_look_alikes(const ZLV_ENGINE& engine, const GRID_PIXELS& grid, ZLV_MATCH_LIST& list) {
  const auto has = [&](u16 code) {
    return std::ranges::find(list.matches, code, &ZLV_MATCH_CANDIDATE::character) != list.matches.end();
  };
  const auto reject = [&](u16 code) {
    for (ZLV_MATCH_CANDIDATE& match : list.matches)
      if (match.character() == code) match.score = 0;
  };
  if (has('Y') && has(YEN)) reject(has_yen_bars(grid) ? 'Y' : YEN);
  if (has('T') && has('I') && has_top_bar(grid)) reject('I');
  // In code pages 1250 and 1251 the code 0xa3 is a letter, so the test for the pound sign must not
  // touch it.
  const bool is_western = engine.code_page() != 1250 && engine.code_page() != 1251;
  if (is_western && grid.has(0, 0xc8)) reject(POUND);
  for (const SHAPE_CHECK& check : SHAPE_CHECKS)
    if (has(check.code) && check.is_other(grid)) reject(check.code);
}

// A "1" has one run of ink in each of its upper rows.
bool is_no_one(const GRID_PIXELS& grid) {
  const auto is_one_run = [&](i32 row) {
    const i32 pixels = grid.four(row, 0) << 4 | grid.four(row, 1);
    // Keeps the pixels that have no ink to their left, one for each run: 01100110 leaves 01000100,
    // two runs. A row without ink passes as well.
    return std::popcount(static_cast<u32>(pixels & ~(pixels >> 1))) <= 1;
  };
  return !is_one_run(1) || (!is_one_run(2) && !is_one_run(3));
}

}  // namespace

i32 zlv_match_templates_checked(ZLV_ENGINE& engine, const ZLV_GLYPH_CONTEXT& glyph, i32 mode, ZLV_MATCH_LIST& list) {
  ZLV_SAMPLE sample;
  if (!zlv_make_sample(engine, glyph.image, false, sample)) return 0;
  const ZLV_SEARCH search{engine, sample, glyph.width(), glyph.height()};
  // Refers to the sample's bits, so the sample must outlive it.
  const GRID_PIXELS grid{glyph, sample.entry.bits};
  list.slant = sample.slant;
  search_sets(engine, search, mode, list);
  settle_look_alikes(engine, grid, list);
  zlv_rank_match_candidates(search, list);
  if (list.matches.empty()) return 0;
  ZLV_MATCH_CANDIDATE& best = list.matches.front();
  // Comes after the ranking, since it concerns the winner. The list is not sorted again: the "1"
  // stays in front with score 0.
  if (best.character() == '1' && glyph.script >= 2 && is_no_one(grid)) best.score = 0;
  return best.score;
}

i32 zlv_match_templates(ZLV_ENGINE& engine, const ZLV_GLYPH_CONTEXT& glyph, i32 mode, ZLV_MATCH_LIST& list) {
  ZLV_SAMPLE sample;
  if (!zlv_make_eroded_sample(engine, glyph.image, sample)) return 0;
  // Read before the search adds to the list. The codes '1', 'i', 'l' and 't' make the search take
  // a further tenth off its scores.
  const u16 first = list.matches.empty() ? u16{0} : list.matches.front().character();
  const ZLV_SEARCH search{.engine = engine,
                          .sample = sample,
                          .glyph_width = glyph.width(),
                          .glyph_height = glyph.height(),
                          .is_core = true,
                          .has_bar_on_top = first == '1' || first == 'i' || first == 'l' || first == 't'};
  list.slant = sample.slant;
  search_sets(engine, search, mode, list);
  // Matches from earlier searches are ranked again together with the new ones.
  zlv_rank_match_candidates(search, list);
  return list.matches.empty() ? 0 : list.matches.front().score;
}

}  // namespace zenk
