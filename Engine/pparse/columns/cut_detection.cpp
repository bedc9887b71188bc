#include "Engine/pparse/columns/cut_detection.h"

#include <algorithm>
#include <array>
#include <optional>
#include <span>

#include "Engine/pparse/records/decomp_flags.h"
#include "host/base/count_ink.h"
#include "host/base/statistics.h"
#include "thresholds/page_parse_thresholds.h"

namespace zenk {

namespace {

// Text sizes are a quarter of its height in pixels: half as many cells, four times as many pixels.
constexpr f64 SIZE_TO_CELLS = 0.5;
constexpr f32 SIZE_TO_PIXELS = 4;
constexpr f32 UNKNOWN_SIZE = 5;
constexpr f64 TINY_TEXT = 2.5;     // up to this size a single cell may part columns
constexpr f64 SMALL_TEXT = 0.025;  // so much of the text may be smaller than the size that sets the window

constexpr f64 LEAST_LENGTH = 0.5;  // of a cut, as a share of what makes a valley
constexpr f32 VALLEY_FLOOR = 0.05;

// Text that a lane may hold: cells for each one of its length, and of its width, when it grows over text.
constexpr f64 INK = 0.06, INK_GROWN_OVER = 0.3;

constexpr f32 HORIZONTAL_WIDTH = 1.75;  // least width, in text sizes
constexpr f32 SIZE_CHANGE = 2;          // a change of size counts as so much width
constexpr f64 TEXT_BESIDE = 0.1;        // share of a cut's length that must have text on a side
// The shorter a vertical cut, the wider it must be: by this, divided by its length in text sizes.
constexpr f32 SHORT_WIDENING = 6.5, LEAST_SHORTNESS = 0.1;

struct Limits {
  f64 horizontal_depth, vertical_depth, vertical_width;
};
Limits limits(const CUT_OPTIONS& options) {
  if (options.flags & DECOMP_EAST_ASIAN)
    return {colcuts_hcut_fraction_Chinese, colcuts_vcut_fraction_Chinese, colcuts_vblank_minwidth_Chinese};
  return {colcuts_hcut_fraction_Latin, colcuts_vcut_fraction_Latin, colcuts_vblank_minwidth_Latin};
}

// Of a gap between columns beside text of that size, in cells.
f32 least_gap(const CUT_OPTIONS& options, f64 size) {
  constexpr f64 ESTIMATE_TO_CELLS = 0.25;
  if (options.gap_estimate != 0) return dblmuldbl(options.gap_estimate, ESTIMATE_TO_CELLS);
  return dblmuldbl(size * limits(options).vertical_width, SIZE_TO_CELLS);
}

// Along a cut, half open.
struct Span {
  i32 from, to;
  i32 length() const { return to - from; }
};
// The lines of a lane, both ends included.
struct Band {
  i32 first, last;
  i32 width() const { return last - first + 1; }
};

bool may_meet(const CUT_SEARCH& search, const Span& span) {
  return search.meets < 0 || (static_cast<f32>(span.from) <= search.meets && search.meets <= static_cast<f32>(span.to));
}

template <Axis AXIS>
i32 ink_of_line(const CUT_AREA& area, i32 line, const Span& span) {
  return area.lines(AXIS).count(line, span.from, span.to);
}
// Of the lane's cells at one place along it.
template <Axis AXIS>
i32 ink_at(const CUT_AREA& area, i32 at, const Band& band) {
  return area.lines(across(AXIS)).count(at, band.first, band.last + 1);
}
template <Axis AXIS>
i32 ink_of_band(const CUT_AREA& area, const Band& band, const Span& span) {
  i32 ink = 0;
  for (i32 line = band.first; line <= band.last; ++line) ink += ink_of_line<AXIS>(area, line, span);
  return ink;
}

// --- Valleys of a profile ---

struct Valley {
  i32 bottom;
  i32 before, after;  // the peaks on both sides
  Band band;          // its floor
};

// The valley whose bottom, or a level stretch on the way down to it, begins or ends at a place.
std::optional<Valley> find_profile_valley(std::span<const f32> profile, i32 at, f64 depth) {
  const f32* const q = profile.data();
  const i32 last = static_cast<i32>(profile.size()) - 1;
  const bool begins = q[at - 1] > q[at] && q[at + 1] >= q[at], ends = q[at - 1] == q[at] && q[at + 1] > q[at];
  if (!begins && !ends) return std::nullopt;
  i32 bottom = at;
  while (bottom + 1 < last && q[bottom + 1] <= q[bottom]) ++bottom;
  i32 before = bottom - 1, after = bottom + 1;
  while (before > 0 && q[before] <= q[before - 1]) --before;
  while (after < last && q[after + 1] >= q[after]) ++after;

  const f32 height_before = before < 1 ? q[before] : (q[before] + q[before - 1]) / 2;
  const f32 height_after = after < last - 1 ? (q[after] + q[after + 1]) / 2 : q[after];
  const f32 top = std::max(height_before, height_after);
  if ((top - q[bottom]) / top <= static_cast<f32>(depth)) return std::nullopt;

  const f32 floor_before = q[bottom] + VALLEY_FLOOR * (q[before] - q[bottom]);
  const f32 floor_after = q[bottom] + VALLEY_FLOOR * (q[after] - q[bottom]);
  Band band{bottom, bottom};
  while (band.first - 1 > before && q[band.first - 1] < floor_before) --band.first;
  while (band.last + 1 < after && q[band.last + 1] < floor_after) ++band.last;
  return Valley{bottom, before, after, band};
}

// --- Lanes ---

// Adds the lines beside a lane while they hold nearly no text, the emptier one first. `limit`: the text that it may
// take in by that. The box's outermost lines stay out of it.
template <Axis AXIS>
void grow_band(const CUT_AREA& area, const I2BOX& box, const Span& span, i64 limit, int level, Band& band) {
  constexpr i64 OUTSIDE = INT32_MAX;
  const f32 most = dblmuldbl(span.length() * INK, level);
  for (i64 taken = 0;;) {
    const i64 before =
        box_lo(box, across(AXIS)) < band.first - 1 ? ink_of_line<AXIS>(area, band.first - 1, span) : OUTSIDE;
    const i64 after =
        band.last + 2 < box_hi(box, across(AXIS)) ? ink_of_line<AXIS>(area, band.last + 1, span) : OUTSIDE;
    const auto fits = [&](i64 ink) { return ink != OUTSIDE && taken + ink <= limit && static_cast<f32>(ink) < most; };
    const bool add_after = after <= before && fits(after);
    if (add_after) ++band.last, taken += after;
    const bool add_before = before <= after && fits(before);
    if (add_before) --band.first, taken += before;
    if (!add_after && !add_before) return;
  }
}
constexpr auto grow_horizontal_band = grow_band<Axis::X>;
constexpr auto grow_vertical_band = grow_band<Axis::Y>;

// The longest stretch of a lane without any text, the first of equal ones.
template <Axis AXIS>
Span longest_blank_run(const CUT_AREA& area, const Band& band, const Span& span) {
  Span longest{span.from, span.from};
  for (i32 from = span.from, at = span.from; at < span.to; ++at) {
    if (ink_at<AXIS>(area, at, band) > 0) from = at + 1;
    if (at + 1 - from > longest.length()) longest = {from, at + 1};
  }
  return longest;
}

// What such a run can grow to at most, when none beside it is longer: with `n` cells of text it takes in at most `n`
// runs more, and that is little text for a length of n / INK only.
f64 longest_growth(i32 run) {
  const f64 share = 1 - INK - INK * run;
  return share > 0 ? run / share : INT32_MAX;
}

// What a run would take in beside it: the next text, and the blank cells behind that.
struct Extension {
  i32 length = 0;
  i64 ink = 0;  // sum of the squares of each place's cells
};
template <Axis AXIS>
Extension extension(const CUT_AREA& area, const Band& band, i32 at, i32 end) {
  Extension result;
  const i32 step = at < end ? 1 : -1;
  for (bool blank = false; at != end; at += step) {
    const i64 ink = ink_at<AXIS>(area, at, band);
    if (blank && ink > 0) break;
    blank = ink == 0;
    result.ink += ink * ink;
    ++result.length;
  }
  return result;
}

// Lengthens a run across text as long as that is little, on the side where it is less.
template <Axis AXIS>
void extend_run(const CUT_AREA& area, const Band& band, const Span& span, Span& run) {
  const auto before_run = [&] { return extension<AXIS>(area, band, run.from - 1, span.from - 1); };
  const auto after_run = [&] { return extension<AXIS>(area, band, run.to, span.to); };
  Extension before = before_run(), after = after_run();
  for (i64 taken = 0;;) {
    const auto fits = [&](const Extension& e) {
      return static_cast<f32>(e.ink) < static_cast<f32>(band.width()) * dblmuldbl(INK_GROWN_OVER, e.length) &&
             static_cast<f32>(taken + e.ink) < dblmuldbl(INK, run.length() + e.length);
    };
    const i64 cost_before = before.ink * after.length, cost_after = after.ink * before.length;
    if (cost_before <= cost_after && fits(before)) {
      run.from -= before.length, taken += before.ink;
      before = before_run();
    } else if (cost_before >= cost_after && fits(after)) {
      run.to += after.length, taken += after.ink;
      after = after_run();
    } else {
      return;
    }
  }
}

// --- Cuts ---

// The text beside a lane.
struct SideText {
  i64 cells = 0, sizes = 0;
  i32 lines = 0;  // that were looked at

  f32 size() const { return cells == 0 ? UNKNOWN_SIZE : static_cast<f32>(sizes) / static_cast<f32>(cells); }
};
template <Axis AXIS>
SideText text_beside(const CUT_AREA& area, const Span& span, i32 first, i32 end) {
  SideText text;
  text.lines = std::max(end - first, 0);
  const I2BOX cells = axis_box(AXIS, span.from, span.to, first, end);
  for (i32 y = cells.y0; y < cells.y1; ++y) {
    const u8* sizes = area.sizes.row(y);
    for (i32 x = cells.x0; x < cells.x1; ++x)
      text.cells += sizes[x] % CUT_UNKNOWN_SIZE != 0, text.sizes += sizes[x] % CUT_UNKNOWN_SIZE;
  }
  return text;
}

template <Axis AXIS>
Band band_of(const ZONE_PART& cut) {
  const f32 place = cut_place(cut, AXIS), half = cut.thickness / 2;
  return {static_cast<i32>(place - half + 0.5f), static_cast<i32>(place + half - 0.5f)};
}

template <Axis AXIS>
void measure_cut(const CUT_AREA& area, const I2BOX& box, ZONE_PART& cut) {
  const Span span{static_cast<i32>(cut_start(cut, AXIS)), static_cast<i32>(cut_end(cut, AXIS))};
  const i32 top = box_lo(box, across(AXIS)), bottom = box_hi(box, across(AXIS));
  const Band old = band_of<AXIS>(cut);
  Band band = old;
  cut.ink = ink_of_band<AXIS>(area, old, span);
  grow_band<AXIS>(area, box, span, cut.ink, cut.level, band);

  // As many lines on each side as the lane is wide.
  const i32 above = std::min(old.first, band.first) - 1, below = std::max(old.last, band.last) + 1;
  const i32 width = static_cast<i32>(cut.thickness);
  const SideText upper = text_beside<AXIS>(area, span, std::max(above - width + 1, top), above + 1);
  const SideText lower = text_beside<AXIS>(area, span, below, std::min(below + width, bottom));
  const f32 least = dblmuldbl(span.length(), TEXT_BESIDE);
  const bool has_upper = static_cast<f32>(upper.cells) >= least, has_lower = static_cast<f32>(lower.cells) >= least;
  if (has_upper && has_lower) {
    const f32 size = std::min(upper.size(), lower.size());
    if (!approximately_equal_double(cut.min_size, size, CUT_SIZES_ALIKE)) cut.first_length = cut.length;
    cut.min_size = size;
    cut.size_diff = std::max(upper.size(), lower.size()) - size;
  } else if (cut.min_size < 0) {
    const bool take_lower = !has_upper && (has_lower || lower.cells > upper.cells);
    cut.min_size = take_lower ? lower.size() : upper.size();
    cut.first_length = cut.length;
    cut.size_diff = 0;
  }

  cut.ink_ratio = 1;
  for (const SideText* side : {&upper, &lower})
    if (cut.ink > 0 && side->cells > 0 && approximately_equal_double(cut.min_size, side->size(), CUT_SIZES_ALIKE)) {
      cut.ink_ratio = static_cast<f32>(side->cells) / static_cast<f32>(span.length() * side->lines);
      break;
    }
  const f32 place = cut_place(cut, AXIS);
  cut.thickness = 2 * std::min(place - static_cast<f32>(band.first), static_cast<f32>(band.last + 1) - place);
}

template <Axis AXIS>
bool lies_inside(const I2BOX& box, const ZONE_PART& cut) {
  const f32 place = cut_place(cut, AXIS), half = cut.thickness / 2;
  return static_cast<f32>(box_lo(box, across(AXIS))) < place - half &&
         place + half < static_cast<f32>(box_hi(box, across(AXIS)));
}
bool is_empty_enough(const ZONE_PART& cut) {
  return static_cast<f32>(cut.ink) <
         dblmuldbl(cut.length, INK) * cut.thickness * static_cast<f32>(cut.level) * cut.ink_ratio;
}

// The gaps between the words next to a vertical cut, in the rows that have text on both sides of it, not farther apart
// than `widest` cells.
struct WordGaps {
  i32 rows = 0;
  std::vector<i32> widths = {};  // cells
};
WordGaps gaps_beside(const CUT_AREA& area, const ZONE_PART& cut, i32 widest) {
  constexpr i32 LETTER_GAP = 1;  // cells
  constexpr i32 WORDS_EACH_SIDE = 3;
  const i32 place = static_cast<i32>(cut_place(cut, Axis::Y)), columns = area.sizes.width();
  WordGaps gaps;
  for (i32 y = static_cast<i32>(cut_start(cut, Axis::Y)); y < static_cast<i32>(cut_end(cut, Axis::Y)); ++y) {
    const u8* row = area.sizes.row(y);
    const auto next = [&](i32 x, i32 step, bool text) {
      while (0 <= x && x < columns && (row[x] != 0) != text) x += step;
      return x;
    };
    const i32 left = next(place, -1, true), right = next(place, 1, true);
    if (left < 0 || right >= columns || right - left > widest) continue;
    ++gaps.rows;
    for (const i32 step : {-1, 1}) {
      i32 words = 0;
      for (i32 x = step < 0 ? left : right; words < WORDS_EACH_SIDE;) {
        const i32 end = next(x, step, false);
        x = next(end, step, true);
        if (x < 0 || x >= columns) break;
        if (std::abs(x - end) <= LETTER_GAP) continue;
        gaps.widths.push_back(std::abs(x - end));
        ++words;
      }
    }
  }
  return gaps;
}

bool is_word_gap(const ZONE_PART& cut, WordGaps gaps) {
  constexpr f32 HARDLY_WIDER = 1.5;
  if (gaps.widths.empty() || static_cast<i32>(gaps.widths.size()) < gaps.rows) return false;
  // The narrower ones: between ascenders, gaps span several words.
  const auto usual = gaps.widths.begin() + static_cast<std::ptrdiff_t>(gaps.widths.size() / 4);
  std::ranges::nth_element(gaps.widths, usual);
  return cut.thickness < HARDLY_WIDER * static_cast<f32>(*usual);
}

// Makes the cuts of a lane, or of its longest run and what remains beside that. `nearly_empty` answers how much text
// the lane may still take in, when it can stand as a whole.
template <Axis AXIS, class NEARLY_EMPTY>
void make_cuts(const CUT_AREA& area, const CUT_SEARCH& search, Band lane, i32 least_length, DLIST<ZONE_PART>& cuts,
               NEARLY_EMPTY nearly_empty) {
  std::vector<Span> spans{{box_lo(search.box, AXIS), box_hi(search.box, AXIS)}};
  const auto add_rest = [&](const Span& rest) {
    if (rest.length() > least_length && may_meet(search, rest)) spans.push_back(rest);
  };
  while (!spans.empty()) {
    const Span span = spans.back();
    spans.pop_back();
    Span run = span;
    Band band = lane;
    if (const std::optional<i64> limit = nearly_empty(span)) {
      grow_band<AXIS>(area, search.box, span, *limit, search.level, band);
    } else {
      run = longest_blank_run<AXIS>(area, band, span);
      if (longest_growth(run.length()) < least_length) continue;  // nor can any other here
      grow_band<AXIS>(area, search.box, run, 0, search.level, band);
      extend_run<AXIS>(area, band, span, run);
      add_rest({span.from, run.from});
      add_rest({run.to, span.to});
    }
    if (run.length() < least_length || !may_meet(search, run)) continue;
    ZONE_PART cut;
    const f32 place = static_cast<f32>(band.first + band.last + 1) / 2;
    coordinate(cut.p1, AXIS) = static_cast<f32>(run.from), coordinate(cut.p2, AXIS) = static_cast<f32>(run.to);
    coordinate(cut.p1, across(AXIS)) = coordinate(cut.p2, across(AXIS)) = place;
    cut.thickness = static_cast<f32>(band.width());
    cut.length = cut.first_length = static_cast<f32>(run.length());
    cut.kind = AXIS == Axis::X ? PART_HORIZONTAL : PART_VERTICAL;
    cut.level = static_cast<u8>(search.level);
    cut.min_size = -1, cut.ink = -1;
    measure_cut<AXIS>(area, search.box, cut);
    const auto strength = AXIS == Axis::X ? horizontal_cut_strength : vertical_cut_strength;
    if (strength(area, search.box, cut) == 0 || (AXIS == Axis::Y && vertical_cut_parts_words(area, cut))) continue;
    cuts.append_at_end(zone_part_from(cut));
  }
}

void make_horizontal_cut(const CUT_AREA& area, const CUT_SEARCH& search, Band lane, i32 least_length,
                         DLIST<ZONE_PART>& cuts) {
  make_cuts<Axis::X>(area, search, lane, least_length, cuts, [&](const Span& span) -> std::optional<i64> {
    const i32 ink = ink_of_band<Axis::X>(area, lane, span);
    const f32 most = static_cast<f32>(lane.width()) * dblmuldbl(INK, span.length()) * static_cast<f32>(search.level);
    return static_cast<f32>(ink) < most ? std::optional<i64>(ink) : std::nullopt;
  });
}

// Text that reaches into a gap between columns on rows that follow each other counts more and more: it is a letter, not
// dirt.
void make_vertical_cut(const CUT_AREA& area, const CUT_SEARCH& search, Band lane, i32 least_length,
                       DLIST<ZONE_PART>& cuts) {
  make_cuts<Axis::Y>(area, search, lane, least_length, cuts, [&](const Span& span) -> std::optional<i64> {
    const f32 most = static_cast<f32>(lane.width()) * dblmuldbl(INK, span.length());
    i64 sum = 0, term = 0;
    for (i32 y = span.from; y < span.to && static_cast<f32>(sum) < most; ++y) {
      const i64 ink = ink_at<Axis::Y>(area, y, lane);
      term = ink * ink * std::max<i64>(term, 1);
      sum += term;
    }
    return static_cast<f32>(sum) < most ? std::optional(sum) : std::nullopt;
  });
}

// --- The search ---

// The size of nearly the smallest text in a box.
f64 small_text_size(const CUT_AREA& area, const I2BOX& box) {
  std::array<std::array<i32, 256>, 2> cells{};  // neighbours are alike: one counter would have to wait for itself
  for (i32 y = box.y0; y < box.y1; ++y) {
    const u8* row = area.sizes.row(y);
    for (i32 x = box.x0; x < box.x1; ++x) ++cells[x & 1][row[x]];
  }
  HISTOGRAM sizes;
  sizes.set_min_max(1, CUT_UNKNOWN_SIZE - 1);
  for (std::size_t size = 1; size < CUT_UNKNOWN_SIZE; ++size)
    sizes.add(static_cast<i32>(size), cells[0][size] + cells[1][size]);
  if (sizes.total_count() < 1) return static_cast<f64>(UNKNOWN_SIZE);
  return sizes.nth_item(dblmuldbl(sizes.total_count() - 1, SMALL_TEXT));
}

// Makes a cut in each valley of the profile that is deep enough; `window` lines count as one.
template <Axis AXIS>
void cut_valleys(const CUT_AREA& area, const CUT_SEARCH& search, i32 window, i32 least_length, f64 depth,
                 DLIST<ZONE_PART>& cuts) {
  const i32 first = box_lo(search.box, across(AXIS)), lines = box_extent(search.box, across(AXIS));
  const i32 before = (window - 1) / 2, after = window / 2;
  std::vector<f32> shares = area.lines(AXIS).window_profile(first, first + lines, window, box_lo(search.profile, AXIS),
                                                            box_hi(search.profile, AXIS));
  // A place for each line and one more; where no window fits, the nearest one holds.
  shares.insert(shares.begin(), static_cast<std::size_t>(before), shares.front());
  shares.resize(static_cast<std::size_t>(lines) + 1, shares.back());

  i32 last_bottom = -1;
  for (i32 i = 1; i < lines; ++i) {
    const std::optional<Valley> valley = find_profile_valley(shares, i, depth / search.level);
    if (!valley || valley->bottom == last_bottom) continue;
    last_bottom = valley->bottom;
    Band band = valley->band;
    if (search.profile.contains(search.box)) {
      band = {band.first - before, band.last + after};
    } else if (band.width() >= 2 * window) {
      band = {band.first + after, band.last - after};
    }
    band = {first + std::max(band.first, valley->before + 1), first + std::min(band.last, valley->after - 1)};
    const auto make_cut = AXIS == Axis::X ? make_horizontal_cut : make_vertical_cut;
    make_cut(area, search, band, least_length, cuts);
  }
}

template <Axis AXIS>
i32 least_cut_length(const CUT_SEARCH& search, f64 depth) {
  const f32 length = dblmuldbl(box_extent(search.profile, AXIS) * depth, LEAST_LENGTH);
  return std::max(static_cast<i32>(length) / search.level, 2);
}

}  // namespace

CUT_AREA::CUT_AREA(const CellMap& text, const CUT_OPTIONS& cut_options)
    : options(cut_options),
      box(0, 0, text.width(), text.height()),
      sizes(text),
      rows(text.height(), text.width()),
      columns(text.width(), text.height()) {
  for (i32 y = 0; y < text.height(); ++y)
    for (i32 x = 0; x < text.width(); ++x)
      if (text.row(y)[x]) rows.set(y, x), columns.set(x, y);
}

void find_horizontal_cuts(const CUT_AREA& area, const CUT_SEARCH& search, DLIST<ZONE_PART>& cuts) {
  if (search.box.is_empty() || search.profile.is_empty()) return;
  const f64 depth = limits(area.options).horizontal_depth;
  const f64 size = small_text_size(area, {search.profile.x0, search.box.y0, search.profile.x1, search.box.y1});
  const i32 window = std::max(static_cast<i32>(size * HORIZONTAL_WIDTH * SIZE_TO_CELLS) / search.level, 2);
  const i32 least_length = least_cut_length<Axis::X>(search, depth);
  if (search.box.height() < 2 * window || search.box.width() < least_length) return;
  cut_valleys<Axis::X>(area, search, window, least_length, depth, cuts);
}

void find_vertical_cuts(const CUT_AREA& area, const CUT_SEARCH& search, DLIST<ZONE_PART>& cuts) {
  if (search.box.is_empty() || search.profile.is_empty()) return;
  const f64 depth = limits(area.options).vertical_depth;
  const f64 size = small_text_size(area, {search.box.x0, search.profile.y0, search.box.x1, search.profile.y1});
  const f64 length = search.box.height() / size;
  const f64 width = static_cast<f64>(least_gap(area.options, size)) * ((length + SHORT_WIDENING) / length);
  const i32 window = std::max(static_cast<i32>(width), size <= TINY_TEXT ? 1 : 2);
  const i32 least_length = least_cut_length<Axis::Y>(search, depth);
  if (search.box.width() < 2 * window || search.box.height() < std::max(window, least_length)) return;
  cut_valleys<Axis::Y>(area, search, window, least_length, depth, cuts);
}

void measure_horizontal_cut(const CUT_AREA& area, const I2BOX& box, ZONE_PART& cut) {
  measure_cut<Axis::X>(area, box, cut);
}
void measure_vertical_cut(const CUT_AREA& area, const I2BOX& box, ZONE_PART& cut) {
  measure_cut<Axis::Y>(area, box, cut);
}

i32 horizontal_cut_strength(const CUT_AREA&, const I2BOX& box, const ZONE_PART& cut) {
  const f32 width = (cut.size_diff * SIZE_TO_PIXELS * SIZE_CHANGE + cut.thickness * CELL_SIZE) * cut.level;  // pixels
  const f32 size = cut.min_size * SIZE_TO_PIXELS;
  const bool holds = lies_inside<Axis::X>(box, cut) && is_empty_enough(cut) && size * HORIZONTAL_WIDTH <= width;
  return holds ? static_cast<i32>(width / size) : 0;
}

i32 vertical_cut_strength(const CUT_AREA& area, const I2BOX& box, const ZONE_PART& cut) {
  if (!lies_inside<Axis::Y>(box, cut) || !is_empty_enough(cut)) return 0;
  const f32 length = std::max(cut.first_length / cut.min_size - 1, LEAST_SHORTNESS);
  const f32 width = (length + SHORT_WIDENING) / length * least_gap(area.options, static_cast<f64>(cut.min_size));
  if (static_cast<f32>(static_cast<i32>(width)) > cut.thickness) return 0;
  const i32 lines = std::max(static_cast<i32>(cut.length / cut.min_size), 1);
  return std::max(static_cast<i32>(static_cast<f32>(lines) * cut.thickness / width), 1);
}

bool vertical_cut_parts_words(const CUT_AREA& area, const ZONE_PART& cut) {
  constexpr f32 MOST_LINES = 6;
  // A lane twice as wide as the letters are high is no such gap.
  if (cut.thickness >= cut.min_size || cut.length > MOST_LINES * cut.min_size) return false;
  return is_word_gap(cut, gaps_beside(area, cut, area.sizes.width()));
}
bool vertical_cut_parts_one_line(const CUT_AREA& area, const ZONE_PART& cut) {
  constexpr f32 LINE = 2;  // with the space above it, in text sizes
  if (cut.length > LINE * cut.min_size) return false;
  const WordGaps gaps = gaps_beside(area, cut, static_cast<i32>(2 * cut.thickness));
  return static_cast<f32>(gaps.rows) <= cut.min_size && is_word_gap(cut, gaps);
}

}  // namespace zenk
