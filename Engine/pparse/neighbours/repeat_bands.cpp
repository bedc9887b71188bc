#include "Engine/pparse/neighbours/repeat_bands.h"

#include <algorithm>
#include <cmath>
#include <memory>
#include <optional>
#include <string_view>
#include <vector>

#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/engine_state.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/zone_part.h"
#include "Engine/pparse/clumps/clump_classify.h"
#include "host/base/statistics.h"

namespace zenk {

namespace {

// What differs between rows and columns of marks.
struct BandKind {
  Axis axis;
  u32 flags, sure_flag;  // of the clumps that the search for repeats has found
  u32 part_kind;         // also the class of a member and the shape class of its outline
  std::size_t least_members;
};
constexpr BandKind ROW{Axis::X, CLUMP::ROW_RUN | CLUMP::ROW_RUN_SURE, CLUMP::ROW_RUN_SURE, PART_HORIZONTAL, 4};
constexpr BandKind COLUMN{Axis::Y, CLUMP::COLUMN_RUN | CLUMP::COLUMN_RUN_SURE, CLUMP::COLUMN_RUN_SURE, PART_VERTICAL,
                          6};

i32 centre(const I2BOX& box, Axis axis) { return (box_lo(box, axis) + box_hi(box, axis)) / 2; }

bool matches(f64 a, f64 b, f64 difference = 4.0) {
  return std::abs(a - b) < difference || approximately_equal_double(a, b, 1.2);
}

// One run of marks, followed from a seed in both directions. Lengths run along it, thicknesses across.
class Run {
 public:
  Run(const NHOOD_GRAPH& graph, const BandKind& kind, CLUMP& seed)
      : graph_(graph), kind_(kind), seed_(entry_of(seed)), lo_(lo(seed_)), hi_(hi(seed_)) {}

  // False when there is no mark next to the seed.
  bool follow();
  // A band record, or null when the marks are not straight and regular.
  std::unique_ptr<ZONE_PART> make_band();
  void reject();
  const std::vector<CLUMP*>& members() const { return members_; }

 private:
  i32 lo(const NHOOD_ENTRY& entry) const { return box_lo(entry.box, kind_.axis); }
  i32 hi(const NHOOD_ENTRY& entry) const { return box_hi(entry.box, kind_.axis); }
  i32 middle(const NHOOD_ENTRY& entry) const { return centre(entry.box, kind_.axis); }
  f64 mean_length() const { return static_cast<f64>(lengths_) / count_; }
  f64 mean_thickness() const { return static_cast<f64>(thicknesses_) / count_; }

  const NHOOD_ENTRY* search(const NHOOD_ENTRY& from, i32 a, i32 b, i32 slack) const;
  bool find_pitch();
  const NHOOD_ENTRY* next_of(const NHOOD_ENTRY& mark, i32 step) const;
  void walk(i32 step);
  void drop_strangers();
  struct CentreLine {
    f64 slope, offset;
    f64 at(i32 position) const { return slope * position + offset; }
  };
  std::optional<CentreLine> centre_line() const;
  bool has_letter_beside(const NHOOD_ENTRY& stroke, i32 step) const;
  bool stands_in_lines() const;
  bool is_text() const;
  bool are_marks() const;

  const NHOOD_GRAPH& graph_;
  const BandKind& kind_;
  const NHOOD_ENTRY seed_;
  i32 pitch_ = 0, seed_gap_ = 0;
  i32 lo_, hi_;               // ends of the run
  i32 count_ = 1, gaps_ = 0;  // marks, with those that are missing or run together
  i32 lengths_ = 0, thicknesses_ = 0;
  f64 mean_gap_ = 0;
  f64 length_ = 0, thickness_ = 0;  // of a mark, once all are found
  std::vector<CLUMP*> members_;
  const CLUMP* beyond_hole_ = nullptr;  // the last one on the left that was found behind a missing one
};

// The clump nearest to a, on the way to b.
const NHOOD_ENTRY* Run::search(const NHOOD_ENTRY& from, i32 a, i32 b, i32 slack) const {
  const Axis side = across(kind_.axis);
  return nhood_nearest(graph_, kind_.axis, from, true, a, b, box_lo(from.box, side) - slack,
                       box_hi(from.box, side) + slack);
}

bool Run::find_pitch() {
  constexpr f64 FIRST_REACH = 7.5 + 1.0;
  constexpr i32 LEAST_SIZE = 20, LARGEST_PITCH = 15;  // pixels; clump sizes
  const i32 at = middle(seed_), thickness = box_extent(seed_.box, across(kind_.axis));
  const i32 size = std::max(thickness, hi_ - lo_);
  const i32 buckets = kind_.axis == Axis::X ? graph_.cols : graph_.rows;
  const NHOOD_ENTRY *before = nullptr, *after = nullptr;
  for (i32 reach = static_cast<i32>(FIRST_REACH * std::max(thickness, LEAST_SIZE)); !before && !after; reach *= 2) {
    before = search(seed_, at, at - reach, 0);
    after = search(seed_, at, at + reach, 0);
    if (!before && !after && 2 * reach >= buckets) return false;
  }
  const auto is_marked = [this](const NHOOD_ENTRY* e) { return e && clump_test_flags(*e->clump, kind_.flags); };
  constexpr i32 NONE = 32767;
  pitch_ = NONE;
  if (is_marked(after)) {
    pitch_ = middle(*after) - at;
    seed_gap_ = lo(*after) - hi_;
  }
  if (is_marked(before) && at - middle(*before) < pitch_) {
    pitch_ = at - middle(*before);
    seed_gap_ = lo_ - hi(*before);
  }
  return pitch_ != NONE && pitch_ <= size * LARGEST_PITCH;
}

bool Run::follow() {
  if (!find_pitch()) return false;
  members_.push_back(seed_.clump);
  lengths_ = hi_ - lo_;
  thicknesses_ = box_extent(seed_.box, across(kind_.axis));
  mean_gap_ = seed_gap_;
  walk(-1);
  walk(1);
  length_ = mean_length();
  thickness_ = mean_thickness();
  drop_strangers();
  return true;
}

// The mark that follows at the pitch or, when there is none, somewhat farther.
const NHOOD_ENTRY* Run::next_of(const NHOOD_ENTRY& mark, i32 step) const {
  const i32 near = static_cast<i32>(0.8 * seed_gap_), far = static_cast<i32>(1.2 * pitch_);
  const i32 wide = std::max(static_cast<i32>(2.2 * pitch_), 2 * pitch_ + 4);
  const i32 front = step < 0 ? lo(mark) : hi(mark), back = step < 0 ? hi(mark) : lo(mark);
  const auto usable = [&](const NHOOD_ENTRY* next) {
    return next && !next->clump->outlines.empty() && clump_class(*next->clump) != static_cast<int>(kind_.part_kind) &&
           (lo(*next) - lo(mark)) * step > 0 && (hi(*next) - hi(mark)) * step > 0;
  };
  // Both ways from left to right.
  const auto between = [&](i32 a, i32 b) { return search(mark, std::min(a, b), std::max(a, b), 1); };
  const NHOOD_ENTRY* next = between(front + step * near, front + step * far);
  if (usable(next)) return next;
  if (next && step > 0) return nullptr;
  next = between(back + step * near, front + step * wide);
  return usable(next) ? next : nullptr;
}

void Run::walk(i32 step) {
  i32 shift = 0;  // from the middle of two marks that run together to the farther one
  NHOOD_ENTRY mark = seed_;
  while (const NHOOD_ENTRY* next = next_of(mark, step)) {
    const i32 length = hi(*next) - lo(*next), thickness = box_extent(next->box, across(kind_.axis));
    const i32 distance = (middle(*next) - middle(mark)) * step - shift;
    const f64 mean = mean_length();
    if (!matches(thickness, mean_thickness())) return;
    shift = 0;
    if (matches(length, mean) && matches(distance, pitch_)) {
      ++count_, ++gaps_;
      lengths_ += length;
      thicknesses_ += thickness;
    } else if (matches(length, 2 * mean + mean_gap_, 6.0) && matches(distance, 1.5 * pitch_)) {
      count_ += 2, gaps_ += 2;
      lengths_ += static_cast<i32>(2 * mean);
      thicknesses_ += 2 * thickness;
      shift = pitch_ / 2;
    } else if (matches(length, mean) && matches(distance, 2 * pitch_)) {
      lengths_ += length + static_cast<i32>(mean);
      thicknesses_ += thickness + static_cast<i32>(mean_thickness());
      count_ += 2, gaps_ += 2;
      if (step < 0) beyond_hole_ = next->clump;
    } else {
      return;
    }
    (step < 0 ? lo_ : hi_) = step < 0 ? lo(*next) : hi(*next);
    mean_gap_ = static_cast<f64>(hi_ - lo_ - lengths_) / gaps_;
    members_.push_back(next->clump);
    mark = *next;
  }
}

// A first mark that stands apart is none, and lines that were found before keep theirs.
void Run::drop_strangers() {
  std::stable_sort(members_.begin(), members_.end(), [this](const CLUMP* a, const CLUMP* b) {
    return box_lo(a->box, kind_.axis) < box_lo(b->box, kind_.axis);
  });
  const CLUMP *first = members_.front(), *last = members_.back();
  if (first == beyond_hole_) {
    members_.erase(members_.begin());
    count_ -= 2;
  }
  std::erase_if(members_, [&](const CLUMP* member) {
    if (clump_class(*member) != PART_HORIZONTAL && clump_class(*member) != PART_VERTICAL) return false;
    if (member == first || member == last) --count_;
    return true;
  });
}

bool reads_as_stroke(const CLUMP& clump) {
  const u16 code = clump_first_code(clump);
  return code != 0 && code < 128 && std::string_view("1(){}[]").find(static_cast<char>(code)) != std::string_view::npos;
}

void Run::reject() {
  const bool text = is_text();
  for (CLUMP* member : members_) {
    clump_set_flags(*member, CLUMP::RUN_REJECTED);
    if (text) clump_set_flags(*member, kind_.sure_flag, false);
  }
}

// The line through the centres; none when they do not keep to it, or it does not run along the axis.
std::optional<Run::CentreLine> Run::centre_line() const {
  const Axis axis = kind_.axis, side = across(axis);
  const f64 n = static_cast<f64>(members_.size());
  f64 x = 0, y = 0, xx = 0, xy = 0;
  for (const CLUMP* member : members_) {
    const f64 at = centre(member->box, axis), lane = centre(member->box, side);
    x += at, y += lane, xx += at * at, xy += at * lane;
  }
  const f64 spread = n * xx - x * x;
  if (spread == 0) return std::nullopt;
  const CentreLine line{(n * xy - y * x) / spread, (y * xx - xy * x) / spread};
  f64 off_line = 0;
  for (const CLUMP* member : members_)
    off_line += std::abs(line.at(centre(member->box, axis)) - centre(member->box, side));
  const bool straight = off_line < 0.3 * n * thickness_ || (n > 100 && off_line < 0.7 * n * thickness_);
  if (std::abs(line.slope) >= 0.05 || !straight) return std::nullopt;
  return line;
}

// Whether one of the nearest letters on that side of a column's stroke stands on the same baseline: the next one may
// hang lower, as a "p" does.
bool Run::has_letter_beside(const NHOOD_ENTRY& stroke, i32 step) const {
  constexpr i32 REACH = 40, LETTERS = 3;  // lengths of a stroke: a list has its text or its figures far from its marks
  const I2BOX& box = stroke.box;
  const i32 edge = step < 0 ? box.x0 : box.x1, end = edge + step * REACH * box.height();
  i32 from = edge;
  for (i32 i = 0; i < LETTERS; ++i) {
    const NHOOD_ENTRY* const next = nhood_nearest_sideways(graph_, stroke, true, from, end, box.y0, box.y1);
    if (!next) return false;
    const bool is_level = 5 * std::abs(next->box.y1 - box.y1) <= box.height();
    if (is_level && 2 * next->box.height() >= box.height()) return true;
    from = centre(next->box, Axis::X);
  }
  return false;
}

// Letters that begin their lines, or stand in them below each other: "I", "l".
bool Run::stands_in_lines() const {
  i64 before = 0, behind = 0;
  for (CLUMP* member : members_) {
    const NHOOD_ENTRY stroke = entry_of(*member);
    before += has_letter_beside(stroke, -1);
    behind += has_letter_beside(stroke, 1);
  }
  return 4 * std::max(before, behind) >= 3 * static_cast<i64>(members_.size());
}

// A column of ones or brackets, as tables have, or of other letters.
bool Run::is_text() const {
  if (kind_.axis == Axis::X) return false;
  const auto strokes =
      std::count_if(members_.begin(), members_.end(), [](const CLUMP* m) { return reads_as_stroke(*m); });
  return 2 * strokes > static_cast<i64>(members_.size()) || stands_in_lines();
}

// Rows hold marks that were found as such, or dashes.
bool Run::are_marks() const {
  if (kind_.axis == Axis::Y) return !is_text();
  const auto n = static_cast<i64>(members_.size());
  const auto count_if = [this](auto test) { return std::count_if(members_.begin(), members_.end(), test); };
  const i64 sure = count_if([this](const CLUMP* m) { return clump_test_flags(*m, kind_.sure_flag); });
  const i64 found = count_if([this](const CLUMP* m) { return clump_test_flags(*m, kind_.flags); });
  return 3 * sure >= 2 * n || n - found <= 1 || length_ >= 3.0 * thickness_;
}

std::unique_ptr<ZONE_PART> Run::make_band() {
  if (members_.size() < kind_.least_members) return nullptr;
  const std::optional<CentreLine> line = centre_line();
  if (!line || !are_marks()) return nullptr;
  const Axis axis = kind_.axis;
  auto band = std::make_unique<ZONE_PART>();
  band->box = {};
  for (CLUMP* member : members_) {
    band->box |= member->box;
    POLY_STEP& outline = *member->outlines.front();
    clump_set_class(*member, static_cast<int>(kind_.part_kind));
    poly_set_shape_class(outline, static_cast<int>(kind_.part_kind));
    poly_set_flag(outline, POLY_PART_OF_LINE);
    band->outlines.push_back(&outline);
  }
  std::stable_sort(band->outlines.begin(), band->outlines.end(), [axis](const POLY_STEP* a, const POLY_STEP* b) {
    return box_lo(a->box, axis) < box_lo(b->box, axis);
  });
  const auto end_point = [&](i32 at) {
    F4COORD point;
    coordinate(point, axis) = static_cast<f32>(at);
    coordinate(point, across(axis)) = static_cast<f32>(line->at(at));
    return point;
  };
  band->p1 = end_point(box_lo(members_.front()->box, axis));
  band->p2 = end_point(box_hi(members_.back()->box, axis));
  band->length = coordinate(band->p2, axis) - coordinate(band->p1, axis);
  band->thickness = static_cast<f32>(thickness_);
  band->kind = kind_.part_kind;
  band->piece_size = static_cast<i32>(length_ + 0.5);
  band->piece_count = count_;
  band->style = length_ > 2 * thickness_ ? 1 : 2;
  return band;
}

POLY_REGN* region_above(const POLY_BASE& node) {
  POLY_BASE* above = node.parent;
  while (above && above->kind != POLYT_REGN) above = above->parent;
  return as_region(above);
}

void repeat_band(const NHOOD_GRAPH& graph, const BandKind& kind, CLUMP& seed) {
  if (!clump_test_flags(seed, kind.flags) || clump_test_flags(seed, CLUMP::RUN_REJECTED)) return;
  if (seed.outlines.empty() || !poly_test_flag(*seed.outlines.front(), POLY_CLUMP)) return;
  Run run(graph, kind, seed);
  if (!run.follow()) return;
  std::unique_ptr<ZONE_PART> band = run.make_band();
  if (!band) return run.reject();
  POLY_REGN* region = region_above(*run.members().back()->outlines.front());
  if (!region) return;
  for (POLY_STEP* outline : band->outlines) poly_set_flag(*outline, POLY_CLUMP, false);
  region->rule_parts.append_at_end(band.release());
}

void row_repeat_band(const NHOOD_GRAPH& graph, CLUMP& seed) { repeat_band(graph, ROW, seed); }
void column_repeat_band(const NHOOD_GRAPH& graph, CLUMP& seed) { repeat_band(graph, COLUMN, seed); }

}  // namespace

void nhood_repeats(NHOOD_GRAPH& graph) {
  for (const auto follow : {row_repeat_band, column_repeat_band})
    for_each_clump(graph, [&graph, follow](CLUMP& clump) {
      follow(graph, clump);
      return !engine_state().cancelled();
    });
}

}  // namespace zenk
