#include "Engine/words/breaks/gap_strategies.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <limits>
#include <optional>
#include <string_view>

#include "Core/ocrclass/letters/clump_measures.h"
#include "Core/ocrclass/letters/clump_slant.h"
#include "Core/ocrclass/records/candidate.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/text_line.h"
#include "Engine/blocking/records/line_blocking.h"
#include "Engine/blocking/records/region_blocking.h"
#include "Engine/words/breaks/cell_runs.h"
#include "host/text/characters.h"

namespace zenk {

namespace {

// Between x-line and baseline.
I2BOX body_of(const CLUMP& clump) {
  I2BOX body{std::numeric_limits<i16>::max(), 0, std::numeric_limits<i16>::min(), 0};
  if (clump.x_line != NOT_SET && clump.x_line < clump.baseline)
    clump_x_extent_in_yband(clump, clump.x_line, clump.baseline, body);
  return body.x0 < body.x1 ? body : clump.box;
}

// The tail of an italic "f" or "j" reaches below the letter before it, or across the space between two words.
f64 tail_before(const CLUMP& clump) {
  const LETTER_REC* letter = clump.letters.front();
  const CHOICE* first = letter ? letter->candidates.front() : nullptr;
  const u16 code = first ? choice_code(*first, 0) : u16{0};
  return code == 'f' || code == 'j' || code == u'ј' ? std::max(body_of(clump).x0 - clump.box.x0, 0) : 0;
}

i32 gap_between(const CLUMP& left, const CLUMP& right) { return right.box.x0 - left.box.x1; }

// By limits in pixels: below the first there is no break, from the last on a sure one.
class LIMIT_STRATEGY : public LINE_STRATEGY {
 public:
  using LINE_STRATEGY::LINE_STRATEGY;
  GAP_CLASS classify_gap(i32, const CLUMP& left, i32, const CLUMP& right) override {
    return classify(gap_between(left, right));
  }

 protected:
  GAP_CLASS classify(f64 gap) const {
    if (gap < weak_) return GAP_NONE;
    if (gap < probable_) return GAP_WEAK;
    return gap < sure_ ? GAP_PROBABLE : GAP_SURE;
  }
  void set_limits(f64 unit, f64 weak, f64 probable, f64 sure) {
    weak_ = unit * weak;
    probable_ = unit * probable;
    sure_ = unit * sure;
  }

 private:
  f64 weak_ = 0, probable_ = 0, sure_ = 0;
};

// A gap counts only as far as it reaches from the nearest border of a cell: a narrow letter leaves room in its own.
class FIXED_PITCH_STRATEGY final : public LIMIT_STRATEGY {
 public:
  explicit FIXED_PITCH_STRATEGY(const LINE_GAP_STATS& stats)
      : LIMIT_STRATEGY(stats), codes_(line_code_array_build(stats.bk_line.clumps, stats.xh)) {
    set_limits(stats.pitch, LEAST_GAP, 0.72, SURE_GAP);
    cell_ = stats.bk_line.cell_cuts.begin();
  }
  GAP_CLASS classify_gap(i32 i, const CLUMP& left, i32 j, const CLUMP& right) override {
    if (hangs_low(right) && !is_blank(left, right, SURE_GAP, 1.85)) return GAP_NONE;
    const GAP_CLASS gap_class = by_cells(left, right);
    if (gap_class != GAP_NONE) return is_blank(left, right, SURE_GAP, 1.6) ? GAP_SURE : gap_class;
    switch (comma_of_pen(i, left, j)) {
      case PEN::CERTAIN:
        return GAP_SURE;
      case PEN::POSSIBLE:
        return GAP_WEAK;
      default:
        if (!is_blank(left, right, 0.5, 1.35)) return GAP_NONE;
        return is_shifted(left, right) ? GAP_SURE : GAP_WEAK;
    }
  }

 private:
  static constexpr f64 LEAST_GAP = 0.61, SURE_GAP = 0.78;  // cells

  GAP_CLASS by_cells(const CLUMP& left, const CLUMP& right) {
    f64 gap = gap_between(left, right);
    if (gap >= stats_.pitch) return GAP_SURE;
    const auto& cells = stats_.bk_line.cell_cuts;
    while (cell_ != cells.end() && cell_->position < left.box.x1) ++cell_;
    for (; cell_ != cells.end() && cell_->position < right.box.x0; ++cell_)
      gap = std::min<f64>(gap, std::max(right.box.x0 - cell_->position, cell_->position - left.box.x1));
    return classify(gap);
  }
  // `gap`, and `step` from the middle of a letter to that of the next, in cells.
  bool is_blank(const CLUMP& left, const CLUMP& right, f64 gap, f64 step) const {
    const i32 twice_step = right.box.x0 + right.box.x1 - left.box.x0 - left.box.x1;
    return gap_between(left, right) >= gap * stats_.pitch && twice_step >= 2 * step * stats_.pitch;
  }
  // Commas stand anywhere in their cell, and where one was typed over, further from the word than others.
  bool hangs_low(const CLUMP& mark) const {
    return mark.baseline != NOT_SET && mark.baseline - mark.box.y0 < 0.7 * stats_.xh &&
           mark.box.y1 - mark.baseline > 0.2 * stats_.xh;
  }
  // A word that was typed again, or after the paper was moved, stands between the cells of those before, as a whole. A
  // single letter may do so by itself.
  bool is_shifted(const CLUMP& left, const CLUMP& right) const {
    const auto is_between_cells = [&](const CLUMP* a, const CLUMP* b) {
      if (!a || !b) return true;
      const f64 cells = (b->box.x0 + b->box.x1 - a->box.x0 - a->box.x1) / (2.0 * stats_.pitch);
      return std::abs(cells - std::floor(cells) - 0.5) <= 0.25;
    };
    const DLIST<CLUMP>& clumps = stats_.bk_line.clumps;
    return is_between_cells(clumps.get_prev(&left), &right) && is_between_cells(&left, clumps.get_next(&right));
  }
  // A pen puts forgotten commas into the blank between two words, of any shape, but always below the line. Those that
  // reach further down than a typed one are certain.
  enum class PEN { NO, POSSIBLE, CERTAIN };
  PEN comma_of_pen(i32 i, const CLUMP& left, i32 j) const {
    if (!is_small_letter(codes_.code_at(i - 1)) || !is_small_letter(codes_.code_at(j))) return PEN::NO;
    const f64 top = (left.baseline - left.box.y0) / stats_.xh, bottom = (left.baseline - left.box.y1) / stats_.xh;
    const bool hangs =
        left.baseline != NOT_SET && top < 0.5 && bottom < -0.25 && 3 * left.box.width() < 2 * stats_.pitch;
    if (hangs && bottom < -0.5 && codes_.code_at(i) != ',') return PEN::CERTAIN;
    return hangs || codes_.code_at(i) == ',' ? PEN::POSSIBLE : PEN::NO;
  }
  static bool is_small_letter(u32 code) { return ChrUIsLower(static_cast<u16>(code)); }

  const LINE_CODES codes_;
  decltype(BK_LINE::cell_cuts)::const_iterator cell_;
};

// Fixed pitch without cells: by the height of its letters.
class MEDIAN_HEIGHT_STRATEGY final : public LIMIT_STRATEGY {
 public:
  explicit MEDIAN_HEIGHT_STRATEGY(const LINE_GAP_STATS& stats) : LIMIT_STRATEGY(stats) {
    const LINE_CODES codes = line_code_array_build(stats.bk_line.clumps, stats.xh);
    std::vector<f64>& heights = stats.gap_buffer;
    heights.clear();
    i32 i = 0;
    for (const CLUMP* clump : stats.bk_line.clumps)
      if (codes.is_ascii_alnum(i++)) heights.push_back(clump->box.height());
    // Without a letter or digit every gap would be a sure break.
    set_limits(heights.empty() ? stats.xh : median_of(heights), 0.5, 0.8, 1.0);
  }
};

// The usual word gap of a line, in x-heights, from the gaps that are no space between letters.
struct KERN_GAP_ESTIMATE {
  i32 count = 0;
  f64 gap = 0;
};

KERN_GAP_ESTIMATE kern_gap_estimate(const LINE_GAP_STATS& stats) {
  constexpr f64 SLANTED_SHARE = 0.37, LEAST_SLANT = 0.01, SLANT_GAP = 0.2, TIMES_KERN = 2.5, WIDEST = 2.1;
  i32 clumps = 0, slanted = 0;
  f64 x = 0, y = 0;
  for (CLUMP* clump : stats.bk_line.clumps) {
    const I2COORD slant = clump_slant(*clump);
    const f64 length = std::hypot(slant.x, slant.y);
    ++clumps;
    slanted += slant.x >= 1;
    if (length > 0) x += slant.x / length, y -= slant.y / length;
  }
  const f64 ratio = y != 0 ? x / y : 0;
  const bool is_slanted = clumps > 0 && slanted > SLANTED_SHARE * clumps && ratio > LEAST_SLANT;
  const f64 least = ((is_slanted ? SLANT_GAP * ratio : 0) + stats.kern_rel) * TIMES_KERN;

  std::vector<f64>& gaps = stats.gap_buffer;
  gaps.clear();
  const CLUMP* before = nullptr;
  i32 index = 0;
  for (const CLUMP* clump : stats.bk_line.clumps) {
    if (before && !(stats.typed && stats.typed->are_together(index - 1, index))) {
      const f64 gap = gap_between(*before, *clump) / stats.xh;
      if (gap >= least && gap <= WIDEST) gaps.push_back(gap);
    }
    before = clump;
    ++index;
  }
  const i32 count = static_cast<i32>(gaps.size());
  return {count, count > 0 ? median_of(gaps) : stats.region.x_height / 2};
}

// Proportional print: by the space that its letters keep, with allowance for shapes that leave room beside them.
class KERN_GAP_STRATEGY final : public LINE_STRATEGY {
 public:
  explicit KERN_GAP_STRATEGY(const LINE_GAP_STATS& stats)
      : LINE_STRATEGY(stats), codes_(line_code_array_build(stats.bk_line.clumps, stats.xh)) {
    constexpr f64 TIMES_KERN = 1.7, LESS_WHEN_JOINED = 0.2, JOINED = 0.06, SURE_TIMES_KERN = 2.1;
    constexpr i32 ENOUGH_GAPS = 2;
    low_ = TIMES_KERN * stats.kern_rel;
    const KERN_GAP_ESTIMATE words = kern_gap_estimate(stats);
    if (words.count >= ENOUGH_GAPS) {
      const f64 times = stats.joininess <= JOINED ? TIMES_KERN : TIMES_KERN - LESS_WHEN_JOINED;
      low_ = std::max(0.5 * words.gap, times * stats.kern_rel);
    }
    high_ = (SURE_TIMES_KERN - TIMES_KERN) * stats.kern_rel + low_;
  }

  GAP_CLASS classify_gap(i32 i, const CLUMP& left, i32 j, const CLUMP& right) override {
    const f64 gap = gap_between(left, right) / stats_.xh;
    const f64 corrected = gap + corrections(i, left, j, right);
    if (corrected < low_) return GAP_NONE;
    if (corrected < high_) return GAP_WEAK;
    return gap >= high_ ? GAP_SURE : GAP_PROBABLE;
  }

 private:
  // In numbers figures stand in cells of one width, so that narrow ones leave gaps.
  f64 left_kern_correction(i32 i) const {
    if (!codes_.in_number_context(i) || !codes_.is_number_char(i + 1)) return 0;
    return codes_.code_at(i) == '2' || codes_.code_at(i) == '7' ? -0.05 : narrow_figure(codes_.code_at(i));
  }
  f64 right_kern_correction(i32 j) const {
    return codes_.in_number_context(j) && codes_.is_number_char(j - 1) ? narrow_figure(codes_.code_at(j)) : 0;
  }
  static f64 narrow_figure(u32 code) {
    switch (code) {
      case '1':
      case 'l':
      case '.':
      case ',':
        return -0.15;
      case '3':
        return -0.03;
      case '5':
        return -0.05;
      default:
        return 0;
    }
  }

  f64 corrections(i32 i, const CLUMP& left, i32 j, const CLUMP& right) const {
    const u32 a = codes_.code_at(i), b = codes_.code_at(j);
    f64 sum = left_kern_correction(i) + right_kern_correction(j);
    if (codes_.is_closing_punct(j)) sum -= 0.1;
    if (codes_.is_opening_punct(i)) sum -= 0.1;
    if (b == 'T' && left.box.y0 - right.box.y0 > 0.3 * stats_.xh) sum += 0.12;  // the letter stands below its arm
    if (reach_over_each_other(a, b)) sum += 0.1;
    if (a == 'M' && (b == 'M' || b == 'N')) sum -= 0.06;
    // The top of an "f" hangs over its neighbour; what counts is its stem.
    if (a == 'f') sum += overhang(left.box.x1, body_of(left).x1);
    return sum + tail_before(right) / stats_.xh;
  }
  // "CORSET AND": a space between such capitals looks no wider than other gaps between letters.
  static bool reach_over_each_other(u32 a, u32 b) {
    constexpr std::u32string_view WIDE_ABOVE = U"TVWY", WIDE_BELOW = U"AL";
    const auto is_one_of = [](u32 code, std::u32string_view codes) { return codes.find(code) != codes.npos; };
    return (b == 'A' && (is_one_of(a, WIDE_ABOVE) || a == 'F' || a == 'P')) ||
           (is_one_of(a, WIDE_BELOW) && is_one_of(b, WIDE_ABOVE));
  }
  f64 overhang(i32 outer, i32 inner) const { return std::max(outer - inner, 0) / stats_.xh; }

  const LINE_CODES codes_;
  f64 low_ = 0, high_ = 0;  // x-heights
};

// Clumps in rows of equal marks, as dot leaders, belong to each other and to no letter.
bool is_marked(const CLUMP& clump) { return clump_test_flags(clump, CLUMP::ROW_RUN); }
std::optional<GAP_CLASS> marked_clump_gap_class(const CLUMP& left, const CLUMP& right) {
  if (!is_marked(left) && !is_marked(right)) return std::nullopt;
  return is_marked(left) && is_marked(right) ? GAP_NONE : GAP_SURE;
}

void set_kern(LINE_GAP_STATS& stats, f64 kern) {
  stats.kern = kern;
  stats.kern_floor = std::max(kern, 2.0);
  stats.kern_rel = std::max(stats.kern_floor / stats.xh, 0.08);
}

// In a sum as "42 x 98 =" most gaps part words, and the usual one tells nothing of its letters.
void look_at_narrow_gaps(LINE_GAP_STATS& stats) {
  constexpr f64 WIDEST_KERN = 0.4;  // x-heights
  if (stats.fixed_pitch || stats.kern_rel <= WIDEST_KERN) return;
  std::vector<f64>& gaps = stats.gap_buffer;
  gaps.clear();
  const CLUMP* before = nullptr;
  for (const CLUMP* clump : stats.bk_line.clumps) {
    if (before) gaps.push_back(std::max(gap_between(*before, *clump), 0));
    before = clump;
  }
  if (gaps.empty()) return;
  const auto quarter = gaps.begin() + std::ssize(gaps) / 4;
  std::ranges::nth_element(gaps, quarter);
  if (3 * *quarter < 2 * stats.kern) set_kern(stats, *quarter);
}

}  // namespace

LINE_GAP_STATS line_gap_stats_init(const POLY_REGN& region, const LINE_REC& line, std::vector<f64>& gap_buffer) {
  const BK_LINE& bk_line = blocking_of(line);
  LINE_GAP_STATS stats{.region = region, .line = line, .bk_line = bk_line, .gap_buffer = gap_buffer};
  const BK_REGN* text = blocking_of(region);
  if (text) stats.xh = std::max(text_size_of(bk_line, *text).x, 1.0);
  const XheightRecord* size = bk_line.text_sizes.front();
  set_kern(stats, size ? size->kern_mean : 0);
  stats.fixed_pitch = line_test_flags(line, LINE_REC::FIXED_PITCH);
  const auto in_a_cell = [](const CLUMP* clump) { return !is_marked(*clump); };
  const auto letters = std::count_if(bk_line.clumps.begin(), bk_line.clumps.end(), in_a_cell);
  stats.few_cells = letters >= 1 && static_cast<f64>(bk_line.cell_cuts.size()) < 0.5 * static_cast<f64>(letters);
  look_at_narrow_gaps(stats);
  stats.pitch = line.pitch;
  stats.joininess = region.joininess;
  stats.splittiness = region.splittiness;
  return stats;
}

void leave_out_typed_words(LINE_GAP_STATS& stats, const CELL_RUNS& typed) {
  constexpr std::size_t ENOUGH = 8;
  if (typed.empty()) return;
  stats.typed = &typed;
  std::vector<f64>& gaps = stats.gap_buffer;
  gaps.clear();
  const CLUMP* before = nullptr;
  i32 index = 0;
  for (const CLUMP* clump : stats.bk_line.clumps) {
    if (before && !typed.are_together(index - 1, index)) gaps.push_back(gap_between(*before, *clump));
    before = clump;
    ++index;
  }
  if (gaps.size() >= ENOUGH) set_kern(stats, std::min(stats.kern, median_of(gaps)));
}

std::unique_ptr<LINE_STRATEGY> make_line_strategy(const LINE_GAP_STATS& stats) {
  if (!stats.fixed_pitch) return std::make_unique<KERN_GAP_STRATEGY>(stats);
  if (stats.few_cells) return std::make_unique<MEDIAN_HEIGHT_STRATEGY>(stats);
  return std::make_unique<FIXED_PITCH_STRATEGY>(stats);
}

GAP_CLASS gap_class_between(LINE_STRATEGY& strategy, i32 left_index, const CLUMP& left, i32 right_index,
                            const CLUMP& right) {
  if (gap_between(left, right) + tail_before(right) <= 0) return GAP_NONE;
  if (const std::optional<GAP_CLASS> marked = marked_clump_gap_class(left, right)) return *marked;

  const GAP_CLASS gap_class = strategy.classify_gap(left_index, left, right_index, right);
  const LETTER_REC* letter = right.letters.front();
  const CHOICE* first = letter ? letter->candidates.front() : nullptr;
  const i32 usual = strategy.stats().region.Width;
  // A typewriter's dashes are as wide as its letters.
  const i32 widest_hyphen = std::max(3 * usual / 2, strategy.stats().fixed_pitch ? strategy.stats().pitch : 0);
  const bool before_dash = first && choice_code(*first, 0) == '-' && usual > 0 && right.box.width() > widest_hyphen;
  return gap_class == GAP_NONE && before_dash ? GAP_WEAK : gap_class;
}

f64 median_of(std::vector<f64>& values) {
  if (values.empty()) return 0;
  const auto middle = values.begin() + static_cast<std::ptrdiff_t>((values.size() - 1) / 2);
  std::nth_element(values.begin(), middle, values.end());
  if (values.size() % 2) return *middle;
  return (*middle + *std::min_element(middle + 1, values.end())) / 2;
}

}  // namespace zenk
