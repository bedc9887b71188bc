// Finding whole rules: seeds first, then each rule once from there to both of its ends.
//
// Rows are united to slabs of a 75th of an inch. What is long in a slab, or goes on upright through many of them, is a
// seed. What was followed from one is wiped out of the slabs below.
#include "host/whole_rules.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <optional>
#include <span>
#include <utility>

#include "host/bit_rows.h"
#include "host/rule_tracing.h"

namespace zenk {
namespace {

// Rules of one direction, for those across to ask where they meet them.
class Crossings {
 public:
  Crossings(const std::vector<Stroke>& rules, i32 side) : bands_(static_cast<std::size_t>(side / BAND + 1)) {
    for (const Stroke& rule : rules) {
      const auto [low, high] = std::minmax({rule.at(rule.from), rule.at(rule.to)});
      for (i32 k = band_of(low); k <= band_of(high); ++k) bands_[static_cast<std::size_t>(k)].push_back(rule);
    }
  }
  // The last place on the way from `first` to `last` where a rule has its middle that a stroke with this end meets.
  std::optional<i32> last_one(const Stroke& stroke, i32 end, i32 first, i32 last) const {
    constexpr i32 NEAR = 3;
    const f64 at = stroke.at(end), aside = stroke.thickness / 2 + NEAR;
    const i32 low = std::min(first, last), high = std::max(first, last);
    std::optional<i32> result;
    for (i32 k = band_of(low); k <= band_of(high); ++k)
      for (const Stroke& rule : bands_[static_cast<std::size_t>(k)]) {
        const i32 place = static_cast<i32>(std::lround(rule.at(at)));
        if (at < rule.from - aside || at > rule.to + aside || place < low || place > high) continue;
        if (!result || std::abs(place - last) < std::abs(*result - last)) result = place;
      }
    return result;
  }

 private:
  static constexpr i32 BAND = 64;
  i32 band_of(f64 place) const {
    return std::clamp(static_cast<i32>(place) / BAND, 0, static_cast<i32>(bands_.size()) - 1);
  }
  std::vector<std::vector<Stroke>> bands_;
};

class Search {
 public:
  explicit Search(const CImage& bw)
      : bw_(bw),
        row_limits_(bw.x_res),
        column_limits_(bw.y_res),
        rows_(bw, row_limits_),
        columns_(bw, column_limits_),
        slab_rows_(std::max(1, bw.y_res / SLABS_AN_INCH)),
        words_(words_for(bw.width)),
        slab_(static_cast<std::size_t>(words_)),
        upright_(slab_.size()) {
    for (std::vector<u64>& group : groups_) group.resize(slab_.size());
  }

  std::vector<WholeRule> run() {
    for (i32 top = 0, slab = 0; top < bw_.height; top += slab_rows_, ++slab) {
      const i32 bottom = std::min(top + slab_rows_, bw_.height);
      unite(top, bottom);
      add_to_group(slab);
      if (slab % GROUP == GROUP - 1 && slab >= GROUP * GROUPS - 1) find_columns(top - GROUP * GROUPS / 2 * slab_rows_);
      find_rows(top, bottom);
    }
    const auto all = [](const Stroke&) { return true; };
    finish(known_rows_, all), finish(known_columns_, all);
    decide(rows_, doubtful_rows_, found_rows_), decide(columns_, doubtful_columns_, found_columns_);
    const Crossings rows(found_rows_, bw_.height), columns(found_columns_, bw_.width);
    end_at_crossings(found_rows_, columns, row_limits_), end_at_crossings(found_columns_, rows, column_limits_);
    add_short_ones(short_rows_, columns, found_rows_), add_short_ones(short_columns_, rows, found_columns_);
    std::vector<WholeRule> rules;
    for (const Stroke& s : found_rows_) rules.push_back(rule_of(s, true));
    for (const Stroke& s : found_columns_) rules.push_back(rule_of(s, false));
    return rules;
  }

 private:
  static constexpr i32 SLABS_AN_INCH = 75, SEEDS_AN_INCH = 8;
  static constexpr i32 GROUP = 4, GROUPS = 3;  // slabs; an upright seed goes through three groups

  template <class TRACER>
  static void decide(TRACER& tracer, const std::vector<Stroke>& doubtful, std::vector<Stroke>& found) {
    for (const Stroke& stroke : doubtful)
      if (const Stroke again = tracer.trace_again(stroke); again.verdict >= Stroke::LIKELY) found.push_back(again);
  }
  // A rule that reaches another one, or nearly does, ends in its middle.
  static void end_at_crossings(std::vector<Stroke>& rules, const Crossings& crossings, const TraceLimits& limits) {
    const i32 near = limits.gap / 2;
    for (Stroke& rule : rules) {
      rule.from = crossings.last_one(rule, rule.from, rule.from + near, rule.far_from - near).value_or(rule.from);
      rule.to = crossings.last_one(rule, rule.to, rule.to - near, rule.far_to + near).value_or(rule.to);
    }
  }
  // A short stroke is a rule when it reaches from one to another.
  static void add_short_ones(std::vector<Stroke>& strokes, const Crossings& crossings, std::vector<Stroke>& rules) {
    constexpr i32 NEAR = 3;
    for (Stroke& s : strokes) {
      const std::optional<i32> from = crossings.last_one(s, s.from, s.from + NEAR, s.from - NEAR);
      const std::optional<i32> to = crossings.last_one(s, s.to, s.to - NEAR, s.to + NEAR);
      if (!from || !to) continue;
      s.from = *from, s.to = *to;
      rules.push_back(s);
    }
  }
  static WholeRule rule_of(const Stroke& s, bool is_row) {
    const auto point = [&](i32 place) {
      const f32 along = static_cast<f32>(place), across = static_cast<f32>(s.at(place));
      return is_row ? F4COORD{along, across} : F4COORD{across, along};
    };
    return {point(s.from), point(s.to), static_cast<f32>(s.thickness), is_row};
  }

  void unite(i32 top, i32 bottom) {
    const i32 whole = bw_.width / 64;
    for (i32 i = 0; i < whole; ++i) {
      const u8* p = bw_.row(top) + 8 * i;
      u64 any = load_word(p);
      for (i32 y = top + 1; y < bottom; ++y) any |= load_word(p += bw_.stride);
      slab_[static_cast<std::size_t>(i)] = any;
    }
    if (whole == words_) return;
    slab_.back() = 0;
    for (i32 y = top; y < bottom; ++y) {
      u64 word = 0;
      read_bits(bw_.row(y), 64 * whole, bw_.width - 64 * whole, &word);
      slab_.back() |= word;
    }
  }

  // What goes through all slabs of a group. Each pixel counts for the one behind it, too: rules lean.
  void add_to_group(i32 slab) {
    std::vector<u64>& group = groups_[static_cast<std::size_t>(slab / GROUP % GROUPS)];
    if (slab % GROUP == 0) std::ranges::fill(group, ~u64{0});
    u64 before = 0;
    for (std::size_t i = 0; i < slab_.size(); ++i) {
      group[i] &= slab_[i] | slab_[i] >> 1 | before << 63;
      before = slab_[i];
    }
  }

  void find_columns(i32 y) {
    u64 any = 0;
    for (std::size_t i = 0; i < slab_.size(); ++i) any |= upright_[i] = groups_[0][i] & groups_[1][i] & groups_[2][i];
    if (!any) return;
    wipe_columns(y);
    if (!found_rows_.empty()) columns_.expect(-rows_.slope());
    // Many side by side are halftone.
    i32 before = -bw_.width, from = before, to = before;
    const auto next = [&](i32 next_from, i32 next_to) {
      const bool in_halftone = from - before <= column_limits_.beside && next_from - to <= column_limits_.beside;
      if (from >= 0 && !in_halftone && to - from <= column_limits_.thickness + 2) seed_column((from + to - 1) / 2, y);
      before = to, from = next_from, to = next_to;
      return true;
    };
    for_each_run(upright_.data(), words_, next);
    next(2 * bw_.width, 2 * bw_.width);
  }
  void seed_column(i32 x, i32 y) {
    if (!goes_on(x, y, -1) || !goes_on(x, y, 1)) return;
    for (const i32 near : {x, x - 1, x + 1})
      if (columns_.ink.has(y, near)) {
        if (const auto stroke = columns_.trace(y, near)) add(*stroke, known_columns_);
        return;
      }
  }
  // Whether there is ink where every rule has some that reaches equally far up and down. Most letters are lower.
  bool goes_on(i32 x, i32 y, i32 way) const {
    constexpr i32 ASIDE = 3;
    for (const i32 slabs : {10, 8})
      for (i32 near = x - ASIDE; near <= x + ASIDE; ++near)
        if (columns_.ink.has(y + way * slabs * slab_rows_, near)) return true;
    return false;
  }

  void find_rows(i32 top, i32 bottom) {
    const i32 least = std::max(bw_.x_res / SEEDS_AN_INCH, 1);
    bool wiped = false;
    for_each_long_run(slab_.data(), words_, least, [&](i32, i32) { wiped = true; });
    if (!wiped) return;
    wipe_rows(top, bottom);
    for_each_long_run(slab_.data(), words_, least, [&](i32 from, i32 to) {
      if (const auto stroke = seed_row(from, to, top, bottom)) {
        add(*stroke, known_rows_);
        wipe(slab_, stroke->from, stroke->to);
      }
    });
  }
  // Letters and rules that cross only add to its height, so it is sought where that is least.
  std::optional<Stroke> seed_row(i32 from, i32 to, i32 top, i32 bottom) {
    constexpr i32 PARTS[] = {3, 5, 7, 10, 13};  // 16ths; the teeth of a comb stand at even parts
    struct Place {
      i32 height, x, y;
      auto operator<=>(const Place&) const = default;
    };
    std::array<Place, std::size(PARTS)> places;
    for (std::size_t i = 0; i < places.size(); ++i) {
      const i32 x = from + (to - from) * PARTS[i] / 16;
      places[i] = {row_limits_.thickness + 1, x, top};
      for (i32 y = top; y < bottom; ++y) {
        const auto [first, end] = rows_.ink.span(x, y, row_limits_.thickness);
        if (first < end) places[i] = std::min(places[i], {end - first, x, y});
        y = std::max(y, end);
      }
    }
    std::ranges::sort(places);
    for (const Place& place : places) {
      if (place.height > row_limits_.thickness) break;
      if (const auto stroke = rows_.trace(place.x, place.y)) return stroke;
    }
    return {};
  }

  // --- What is known ---

  // Of two that lie on each other only the longer one is a rule: the way from some seeds misses an end.
  static void add(const Stroke& stroke, std::vector<Stroke>& known) {
    known.push_back(stroke);
    Stroke& added = known.back();
    for (Stroke& other : std::span(known).first(known.size() - 1)) {
      Stroke& shorter = added.to - added.from > other.to - other.from ? other : added;
      const i32 from = std::max(added.from, other.from), to = std::min(added.to, other.to), middle = (from + to) / 2;
      const bool is_same = 2 * (to - from) > shorter.to - shorter.from &&
                           std::abs(added.at(middle) - other.at(middle)) <= (added.thickness + other.thickness) / 2;
      if (is_same) shorter.verdict = Stroke::NOTHING;
    }
  }
  // Drops what the search has passed, and keeps the rules among it.
  template <class F>
  void finish(std::vector<Stroke>& known, F is_passed) {
    const bool is_row = &known == &known_rows_;
    std::erase_if(known, [&](const Stroke& s) {
      if (!is_passed(s)) return false;
      if (s.verdict == Stroke::RULE)
        (is_row ? found_rows_ : found_columns_).push_back(s);
      else if (s.verdict == Stroke::SHORT)
        (is_row ? short_rows_ : short_columns_).push_back(s);
      else if (s.verdict != Stroke::NOTHING)
        (is_row ? doubtful_rows_ : doubtful_columns_).push_back(s);
      return true;
    });
  }

  static constexpr f64 ROUGH = 3;  // pixels beyond the edge of a stroke that may be its own

  static void wipe(std::vector<u64>& row, i32 from, i32 to) {
    from = std::max(from, 0), to = std::min(to, 64 * static_cast<i32>(row.size()));
    for (i32 k = from / 64; 64 * k < to; ++k)
      row[static_cast<std::size_t>(k)] &= leading_ones(from - 64 * k) | ~leading_ones(std::min(to - 64 * k, 64));
  }
  void wipe_rows(i32 top, i32 bottom) {
    finish(known_rows_,
           [=](const Stroke& s) { return std::max(s.at(s.from), s.at(s.to)) + s.thickness / 2 + ROUGH < top; });
    for (const Stroke& s : known_rows_) {
      // The places where it runs through these rows.
      const f64 aside = s.thickness / 2 + ROUGH, high = top - aside, low = bottom + aside;
      if (std::max(s.at(s.from), s.at(s.to)) < high || std::min(s.at(s.from), s.at(s.to)) > low) continue;
      f64 from = s.from, to = s.to;
      if (const f64 rise = std::abs(s.slope) * (to - from); rise > 1) {
        const auto [first, last] = std::minmax({(high - s.start) / s.slope, (low - s.start) / s.slope});
        from = std::max(from, first), to = std::min(to, last);
      }
      if (from < to) wipe(slab_, static_cast<i32>(from), static_cast<i32>(to) + 1);
    }
  }
  void wipe_columns(i32 y) {
    finish(known_columns_, [=](const Stroke& s) { return s.to < y; });
    for (const Stroke& s : known_columns_) {
      const f64 aside = s.thickness / 2 + ROUGH;
      if (s.from <= y) wipe(upright_, static_cast<i32>(s.at(y) - aside), static_cast<i32>(s.at(y) + aside) + 1);
    }
  }

  const CImage& bw_;
  const TraceLimits row_limits_, column_limits_;
  RuleTracer<false> rows_;
  RuleTracer<true> columns_;
  const i32 slab_rows_, words_;
  std::vector<u64> slab_, upright_;
  std::array<std::vector<u64>, GROUPS> groups_;
  std::vector<Stroke> known_rows_, known_columns_;  // that reach further down
  std::vector<Stroke> doubtful_rows_, doubtful_columns_, short_rows_, short_columns_;
  std::vector<Stroke> found_rows_, found_columns_;
};

}  // namespace

std::vector<WholeRule> FindWholeRules(const CImage& bw) {
  if (bw.empty() || bw.bpp != 1) return {};
  return Search(bw).run();
}

}  // namespace zenk
