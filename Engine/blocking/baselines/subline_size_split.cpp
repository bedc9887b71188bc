#include "Engine/blocking/baselines/subline_size_split.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <memory>
#include <optional>
#include <vector>

#include "Core/ocrclass/letters/letter_operations.h"
#include "Core/ocrclass/letters/vertical_position.h"
#include "Core/ocrclass/records/letter.h"
#include "Engine/blocking/baselines/baseline_fit.h"
#include "Engine/blocking/baselines/xheight_measure.h"
#include "host/text/characters.h"

namespace zenk {
namespace {

constexpr i32 ENOUGH_TO_SPLIT = 3;   // that agree on a new size, or that fit neither
constexpr f64 HEIGHT_SPREAD = 0.15;  // of letters of one size, in letter heights
constexpr f64 FAR_OFF = 3;           // a foot that far from the last one's, in spreads, belongs to another baseline
constexpr f32 UNBOUNDED = std::numeric_limits<f32>::max();

struct RANGE {
  f32 lo = 0, hi = UNBOUNDED;

  bool holds(f32 height) const { return height >= lo && height <= hi; }
  f32 middle() const { return (lo + hi) / 2; }
  void narrow(const RANGE& to) { lo = std::max(lo, to.lo), hi = std::min(hi, to.hi); }
};

enum class SAMPLE { x, cap, either };

// The heights that an "x" and a capital of one size may have, as the letters so far tell.
struct SIZE {
  RANGE x, cap;
  i32 letters = 0, x_letters = 0;

  // Where a letter's height must lie: one that may be either reaches from the lowest "x" to the highest capital.
  RANGE range_of(SAMPLE sample) const {
    return sample == SAMPLE::x ? x : sample == SAMPLE::cap ? cap : RANGE{x.lo, cap.hi};
  }
  void add(SAMPLE sample, f32 height, f32 spread) {
    constexpr f32 least = LEAST_CAP_RATIO, most = MOST_CAP_RATIO;
    const RANGE near{height - spread, height + spread};
    const bool is_first = letters == 0;
    ++letters;
    x_letters += sample == SAMPLE::x;
    switch (sample) {
      case SAMPLE::x:
        if (is_first) cap = {least * height, most * height};
        x.narrow(near);
        break;
      case SAMPLE::cap:
        if (is_first) x = {height / most, height / least};
        cap.narrow(near);
        break;
      case SAMPLE::either:
        if (is_first) x.lo = height / most, cap.hi = most * height;
        x.hi = std::min(x.hi, near.hi);
        cap.lo = std::max(cap.lo, near.lo);
        break;
    }
  }
};

struct LETTER_HEIGHT {
  SAMPLE sample;
  f32 height;
};

// What a letter tells of its size.
std::optional<LETTER_HEIGHT> height_by_reading(const LineGapRecord& piece, const CHOICE& choice,
                                               const LETTER_REC& letter) {
  const std::optional<REFERENCE_LINES> lines = choice_expected_extent(choice, piece.box.y1, letter);
  if (!lines) return {};
  const bool has_cap = lines->cap != lines->base, has_x = lines->x != lines->base;
  if (!has_cap && !has_x) return {};
  const i32 top = has_cap ? lines->cap : lines->x;
  return LETTER_HEIGHT{has_cap && has_x ? SAMPLE::either
                       : has_cap        ? SAMPLE::cap
                                        : SAMPLE::x,
                       static_cast<f32>(lines->base - top)};
}

// The clump after the widest gap between two letters; null when both are of one clump.
CLUMP* widest_gap_between(const BK_LINE& line, CLUMP* from, const CLUMP* to) {
  CLUMP* best = nullptr;
  i32 widest = std::numeric_limits<i32>::min();
  for (CLUMP* clump = from; clump && clump != to;) {
    CLUMP* next = line.clumps.get_next(clump);
    if (next && next->box.x0 - clump->box.x1 > widest) widest = next->box.x0 - clump->box.x1, best = next;
    clump = next;
  }
  return best;
}

// Follows the sizes of a line's letters from left to right.
class SIZE_WALK {
 public:
  explicit SIZE_WALK(const BK_LINE& line) : line_(line), spread_(static_cast<f32>(HEIGHT_SPREAD * line.mean_height)) {}

  // The clump before which the line is to be cut, once the letter has shown it.
  CLUMP* add(const LineGapRecord& piece, const LETTER_HEIGHT& letter) {
    compare(piece, letter);
    if (next_.letters < ENOUGH_TO_SPLIT && misfits_ < ENOUGH_TO_SPLIT) return nullptr;
    const bool sizes_agree =
        size_.letters >= ENOUGH_TO_SPLIT && next_.x_letters == 0 && each_in_other(next_.cap, size_.x);
    const bool was_capitals = size_.x_letters == 0 && each_in_other(size_.cap, next_.x);
    if (size_.letters < ENOUGH_TO_SPLIT || was_capitals) {
      size_ = next_;
    } else if (!sizes_agree && are_far_apart() &&
               first_of_next_->box.x0 - last_->box.x1 >= std::min(next_.x.lo, size_.x.lo)) {
      if (CLUMP* cut = widest_gap_between(line_, last_->clump, first_of_next_->clump)) return cut;
    }
    last_ = &piece;
    forget_next();
    return nullptr;
  }

 private:
  // Headings that run into a text are. A word that dirt or wear makes taller is not.
  bool are_far_apart() const {
    constexpr f32 LEAST = 1.35f;
    const auto x_height = [](const SIZE& size) { return size.x.hi == UNBOUNDED ? size.x.lo : size.x.middle(); };
    const f32 a = x_height(size_), b = x_height(next_);
    return std::max(a, b) > LEAST * std::min(a, b);
  }
  static bool each_in_other(const RANGE& a, const RANGE& b) { return b.holds(a.middle()) && a.holds(b.middle()); }
  void forget_next() {
    next_ = {};
    misfits_ = 0;
  }

  void compare(const LineGapRecord& piece, const LETTER_HEIGHT& letter) {
    const auto [sample, height] = letter;
    const bool fits = size_.range_of(sample).holds(height);
    const bool fits_next = next_.letters > 0 && next_.range_of(sample).holds(height);
    if (fits && !(sample == SAMPLE::either && fits_next)) {
      size_.add(sample, height, spread_);
      last_ = &piece;
      forget_next();
      return;
    }
    const i32 step = last_ ? piece.box.y1 - last_->box.y1 : 0;
    if (fits || std::abs(step) >= FAR_OFF * spread_) return;
    if (next_.letters >= 2 || fits_next) {
      if (fits_next && height > next_.range_of(sample).lo)
        next_.add(sample, height, spread_), misfits_ = 0;
      else
        ++misfits_;
      return;
    }
    forget_next();
    next_.add(sample, height, spread_);
    first_of_next_ = &piece;
  }

  const BK_LINE& line_;
  const f32 spread_;
  SIZE size_, next_;  // of the line so far, and one that may follow
  i32 misfits_ = 0;   // letters that fit neither, since the last that did
  const LineGapRecord *last_ = nullptr, *first_of_next_ = nullptr;
};

// Whether the tallest letters stand so far above the small ones that a reading is worth its time. Beside capitals and
// ascenders a line of one size has none so high.
bool may_have_two_sizes(const BK_LINE& line) {
  constexpr std::size_t FEWEST = 6, TALL = 3;  // letters
  constexpr f64 FAR_ABOVE = 1.8;
  std::vector<i32> heights;
  for (const LineGapRecord* piece : line.baseboxes) heights.push_back(piece->box.height());
  if (heights.size() < FEWEST) return false;
  std::ranges::sort(heights);
  return heights[heights.size() - TALL] >= FAR_ABOVE * heights[heights.size() / 4];
}

class LINE_CUTTER {
 public:
  LINE_CUTTER(POLY_REGN& region, const LETTER_GLIMPSE& glimpse)
      : region_(region), text_(*blocking_of(region)), glimpse_(glimpse) {}

  // Cuts the line once at most; what is cut off follows in the region, and is looked at next.
  void split_by_size(LINE_REC& record) const {
    const BK_LINE& line = blocking_of(record);
    const bool reads = glimpse_ && may_have_two_sizes(line);
    SIZE_WALK walk(line);
    for (const LineGapRecord* piece : line.baseboxes) {
      const std::optional<LETTER_HEIGHT> letter = height_of(*piece, line, reads);
      if (!letter) continue;
      if (CLUMP* cut = walk.add(*piece, *letter)) return cut_text_line(record, *cut, text_);
    }
  }

 private:
  std::optional<LETTER_HEIGHT> height_of(const LineGapRecord& piece, const BK_LINE& line, bool reads) const {
    const LETTER_REC* const known = letter_first_main(piece.clump->letters);
    if (const CHOICE* choice = known ? letter_top_choice(*known) : nullptr)
      return piece.bottom_class == BOTTOM_BASE ? height_by_reading(piece, *choice, *known) : std::nullopt;
    if (!reads) return {};
    const std::unique_ptr<LETTER_REC> letter =
        letter_free_standing(*piece.clump, line.clumps.get_next(piece.clump), line.clumps);
    const u16 code = letter ? glimpse_(*piece.clump, line.clumps, region_) : u16{CODE_NULL};
    if (!ChrUIsAlNum(code)) return {};  // what is left of a halftone looks like signs
    CHOICE choice;
    choice_set_code(choice, code);
    return height_by_reading(piece, choice, *letter);
  }

  POLY_REGN& region_;
  const BK_REGN& text_;
  const LETTER_GLIMPSE& glimpse_;
};

}  // namespace

void split_sublines_by_size(std::span<POLY_REGN* const> regions, const LETTER_GLIMPSE& glimpse, bool one_line_regions) {
  for (POLY_REGN* region : regions) {
    if (bk_regn_test_flag(*blocking_of(*region), BK_REGN::SUBLINES_DONE)) continue;
    if (one_line_regions && region->lines.size() != 1) continue;
    const LINE_CUTTER cutter(*region, glimpse);
    for (LINE_REC* line = region->lines.front(); line; line = region->lines.get_next(line)) cutter.split_by_size(*line);
  }
}

}  // namespace zenk
