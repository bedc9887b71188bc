// Finding whole rules: seeds first, then each rule once from there to both of its ends.
//
// Rows are united to slabs of a 75th of an inch. What is long in a slab, or goes on upright through many of them, is a
// seed. What was followed from one is wiped out of the slabs below.
#include "host/decomposition/whole_rules.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <functional>
#include <optional>
#include <utility>

#include "host/base/bit_rows.h"
#include "host/decomposition/rule_tracing.h"

namespace zenk {
namespace {

// Rules of one direction, by where they run. They are referred to.
class RuleIndex {
 public:
  explicit RuleIndex(i32 side) : bands_(static_cast<std::size_t>(side / BAND + 1)) {}

  void add(Stroke& rule) {
    const auto [low, high] = std::minmax({rule.at(rule.from), rule.at(rule.to)});
    for (i32 k = band_of(low); k <= band_of(high); ++k) bands_[k].push_back(&rule);
  }
  // One that a stroke of the same direction lies on, in part at least.
  Stroke* find_under(const Stroke& stroke) const {
    const auto [low, high] = std::minmax({stroke.at(stroke.from), stroke.at(stroke.to)});
    for (i32 k = band_of(low - stroke.thickness); k <= band_of(high + stroke.thickness); ++k)
      for (Stroke* rule : bands_[k]) {
        const i32 from = std::max(rule->from, stroke.from), to = std::min(rule->to, stroke.to),
                  middle = (from + to) / 2;
        const f64 apart = std::abs(rule->at(middle) - stroke.at(middle));
        if (from < to && apart <= (rule->thickness + stroke.thickness) / 2) return rule;
      }
    return nullptr;
  }
  // Where a stroke across that ends there meets the middle of one; the last such place on the way from `first` to
  // `last`.
  std::optional<i32> last_met(const Stroke& stroke, i32 end, i32 first, i32 last) const {
    constexpr i32 NEAR = 3;
    const f64 at = stroke.at(end), aside = stroke.thickness / 2 + NEAR;
    const i32 low = std::min(first, last), high = std::max(first, last);
    std::optional<i32> result;
    for (i32 k = band_of(low); k <= band_of(high); ++k)
      for (const Stroke* rule : bands_[k]) {
        const i32 place = static_cast<i32>(std::lround(rule->at(at)));
        if (at < rule->from - aside || at > rule->to + aside || place < low || place > high) continue;
        if (!result || std::abs(place - last) < std::abs(*result - last)) result = place;
      }
    return result;
  }

 private:
  static constexpr i32 BAND = 64;
  i32 band_of(f64 place) const {
    return std::clamp(static_cast<i32>(place) / BAND, 0, static_cast<i32>(bands_.size()) - 1);
  }
  std::vector<std::vector<Stroke*>> bands_;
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
        above_(slab_.size()),
        both_(slab_.size()),
        upright_(slab_.size()) {
    for (std::vector<u64>& group : groups_) group.resize(slab_.size());
  }

  std::vector<WholeRule> run(bool (*stopped)()) {
    for (i32 top = 0, slab = 0; top < bw_.height; top += slab_rows_, ++slab) {
      if (stopped && stopped()) return {};
      const i32 bottom = std::min(top + slab_rows_, bw_.height);
      unite(top, bottom);
      add_to_group(slab);
      if (slab % GROUP == GROUP - 1 && slab >= GROUP * GROUPS - 1) find_columns(top - GROUP * GROUPS / 2 * slab_rows_);
      find_rows(top, bottom);
    }
    const auto all = [](const Stroke&) { return true; };
    finish(known_rows_, all), finish(known_columns_, all);
    decide(rows_, doubtful_rows_, found_rows_), decide(columns_, doubtful_columns_, found_columns_);
    RuleIndex rows(bw_.height), columns(bw_.width);
    join_parts(found_rows_, rows);
    std::erase_if(found_columns_, [&](const Stroke& s) { return is_stem(s, rows); });
    join_parts(found_columns_, columns);
    end_at_crossings(found_rows_, columns, row_limits_), end_at_crossings(found_columns_, rows, column_limits_);
    keep_joining_ones(short_rows_, columns), keep_joining_ones(short_columns_, rows);
    std::vector<WholeRule> rules;
    for (const std::vector<Stroke>* some : {&found_rows_, &short_rows_, &found_columns_, &short_columns_})
      for (const Stroke& s : *some) rules.push_back(rule_of(s, some == &found_rows_ || some == &short_rows_));
    return rules;
  }

 private:
  static constexpr i32 SLABS_AN_INCH = 75;
  static constexpr i32 GROUP = 4, GROUPS = 3;  // slabs; an upright seed goes through three groups

  template <class TRACER>
  static void decide(TRACER& tracer, const std::vector<Stroke>& doubtful, std::vector<Stroke>& found) {
    for (const Stroke& stroke : doubtful)
      if (const Stroke again = tracer.trace_again(stroke); again.verdict >= Stroke::LIKELY) found.push_back(again);
  }
  // The way from some seeds misses an end. What lies on each other is one rule.
  static void join_parts(std::vector<Stroke>& rules, RuleIndex& index) {
    std::ranges::stable_sort(rules, std::greater{}, &Stroke::length);
    auto kept = rules.begin();
    for (const Stroke& part : rules) {
      if (Stroke* rule = index.find_under(part)) {
        rule->join(part);
      } else {
        *kept = part;
        index.add(*kept++);
      }
    }
    rules.erase(kept, rules.end());
  }
  // A rule that reaches another one, or nearly does, ends in its middle.
  static void end_at_crossings(std::vector<Stroke>& rules, const RuleIndex& across, const TraceLimits& limits) {
    const i32 near = limits.gap / 2;
    for (Stroke& rule : rules) {
      rule.from = across.last_met(rule, rule.from, rule.from + near, rule.far_from - near).value_or(rule.from);
      rule.to = across.last_met(rule, rule.to, rule.to - near, rule.far_to + near).value_or(rule.to);
    }
  }
  // A short stroke is a rule when it reaches from one to another.
  static void keep_joining_ones(std::vector<Stroke>& strokes, const RuleIndex& across) {
    constexpr i32 NEAR = 3;
    auto kept = strokes.begin();
    for (Stroke& s : strokes) {
      const std::optional<i32> from = across.last_met(s, s.from, s.from + NEAR, s.from - NEAR);
      const std::optional<i32> to = across.last_met(s, s.to, s.to - NEAR, s.to + NEAR);
      if (!from || !to) continue;
      s.from = *from, s.to = *to;
      *kept++ = s;
    }
    strokes.erase(kept, strokes.end());
  }
  // Whether it is a stem in a headline: others of its line stand beside it on the same baseline. Text beside a rule is
  // lower, a picture goes on beyond its end, and the uprights of a table stand on a rule.
  bool is_stem(const Stroke& s, const RuleIndex& rows) const {
    constexpr f64 HIGHEST_INCHES = 1.6;
    constexpr i32 NEAR = 3;
    const i32 height = s.length(), reach = height * 4 / 5, aside = static_cast<i32>(s.thickness) / 2 + 3;
    if (height > HIGHEST_INCHES * bw_.y_res) return false;
    if (rows.last_met(s, s.from, s.from + NEAR, s.from - NEAR) || rows.last_met(s, s.to, s.to - NEAR, s.to + NEAR))
      return false;
    const i32 middle = static_cast<i32>(s.at((s.from + s.to) / 2));
    return has_letters(s, middle + aside, middle + reach) || has_letters(s, middle - reach, middle - aside);
  }
  // Whether ink between two columns reaches from the foot of the stem up to the height of small letters, but neither
  // far above nor far below it.
  bool has_letters(const Stroke& s, i32 left, i32 right) const {
    left = std::max(left, 0), right = std::min(right, bw_.width);
    if (left >= right) return false;
    std::vector<u64> row(static_cast<std::size_t>(words_for(right - left)));
    const auto has_ink = [&](i32 y) {
      if (y < 0 || y >= bw_.height) return false;
      read_bits(bw_.row(y), left, right - left, row.data());
      return std::ranges::any_of(row, [](u64 word) { return word != 0; });
    };
    const i32 height = s.length(), foot = s.to - height / 20 - 1;
    i32 top = foot, bottom = foot;
    while (top > s.from - height / 2 && has_ink(top)) --top;
    while (bottom < s.to + height / 2 && has_ink(bottom)) ++bottom;
    return foot - top > height * 2 / 5 && top > s.from - height / 2 && bottom < s.to + height / 2;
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
      u64 any = 0;
      for (i32 y = top; y < bottom; ++y, p += bw_.stride) any |= load_word(p);
      slab_[i] = any;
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
    std::vector<u64>& group = groups_[slab / GROUP % GROUPS];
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
        if (const auto stroke = columns_.trace(y, near)) known_columns_.push_back(*stroke);
        return;
      }
  }
  // Whether there is ink where every rule has some that reaches equally far up and down. Most letters are lower.
  bool goes_on(i32 x, i32 y, i32 way) const {
    constexpr i32 ASIDE = 3;
    for (const i32 slabs : {8, 6})
      for (i32 near = x - ASIDE; near <= x + ASIDE; ++near)
        if (columns_.ink.has(y + way * slabs * slab_rows_, near)) return true;
    return false;
  }

  // Searches the slab, and together with the one above: a rule that runs in steps may go to and fro between them.
  void find_rows(i32 top, i32 bottom) {
    const i32 least = row_limits_.length * 3 / 8;
    const auto join = [&] {
      for (std::size_t i = 0; i < slab_.size(); ++i) both_[i] = above_[i] | slab_[i];
    };
    join();
    if (has_long_run(both_, least)) {
      find_rows(slab_, least, top, bottom);
      join();
      find_rows(both_, 2 * least, std::max(0, top - slab_rows_), bottom);
    }
    above_.swap(slab_);
  }
  bool has_long_run(const std::vector<u64>& rows, i32 least) const {
    bool has_any = false;
    for_each_long_run(rows.data(), words_, least, [&](i32, i32) { has_any = true; });
    return has_any;
  }
  void find_rows(std::vector<u64>& rows, i32 least, i32 top, i32 bottom) {
    if (!has_long_run(rows, least)) return;
    wipe_rows(rows, top, bottom);
    for_each_long_run(rows.data(), words_, least, [&](i32 from, i32 to) {
      wipe(rows, from, to);
      if (const auto stroke = seed_row(from, to, top, bottom)) {
        known_rows_.push_back(*stroke);
        wipe(rows, stroke->from, stroke->to);
      }
    });
  }
  // Letters and rules that cross only add to its height, so it is sought where that is least. Halftone dots beside it
  // may be lower, but do not fill their row.
  std::optional<Stroke> seed_row(i32 from, i32 to, i32 top, i32 bottom) {
    // Upright rules of a table and the teeth of a comb stand at even parts: hardly ever at several of these.
    constexpr i32 ALL = 37, PARTS[] = {7, 11, 17, 23, 30};
    struct Place {
      bool is_alone;  // as a dot is
      i32 height, x, y;
      auto operator<=>(const Place&) const = default;
    };
    std::array<Place, std::size(PARTS)> places;
    for (std::size_t i = 0; i < places.size(); ++i) {
      const i32 x = from + (to - from) * PARTS[i] / ALL;
      places[i] = {true, row_limits_.thickness + 1, x, top};
      for (i32 y = top; y < bottom; ++y) {
        const auto [first, end] = rows_.ink.span(x, y, row_limits_.thickness);
        if (first < end && end - first <= row_limits_.thickness)
          places[i] = std::min(places[i], {!fills_a_row(x, first, end), end - first, x, y});
        y = std::max(y, end);
      }
    }
    std::ranges::sort(places);
    for (const Place& place : places) {
      if (place.height > row_limits_.thickness) continue;
      if (const auto stroke = rows_.trace(place.x, place.y)) return stroke;
    }
    return {};
  }

  // Whether one of the rows is filled beside a place.
  bool fills_a_row(i32 x, i32 first, i32 end) const {
    constexpr i32 BESIDE = 6;  // pixels
    const i32 from = std::max(x - BESIDE, 0), count = std::min(x + BESIDE + 1, bw_.width) - from;
    for (i32 y = first; y < end; ++y) {
      u64 ink;
      read_bits(bw_.row(y), from, count, &ink);
      if (ink == leading_ones(count)) return true;
    }
    return false;
  }

  // --- What is known ---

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
  static constexpr f64 CLOSE = 1;  // the same where another stroke runs beside it

  static void wipe(std::vector<u64>& row, i32 from, i32 to) {
    from = std::max(from, 0), to = std::min(to, 64 * static_cast<i32>(row.size()));
    for (i32 k = from / 64; 64 * k < to; ++k)
      row[k] &= leading_ones(from - 64 * k) | ~leading_ones(std::min(to - 64 * k, 64));
  }
  void wipe_rows(std::vector<u64>& rows, i32 top, i32 bottom) {
    finish(known_rows_,
           [=](const Stroke& s) { return std::max(s.at(s.from), s.at(s.to)) + s.thickness / 2 + ROUGH < top; });
    for (const Stroke& s : known_rows_) {
      // The places where it runs through these rows. What is no rule may lie close to one.
      const f64 rough = s.verdict == Stroke::NOTHING ? 0 : s.is_double ? CLOSE : ROUGH;
      const f64 aside = s.thickness / 2 + rough, high = top - aside, low = bottom + aside;
      if (std::max(s.at(s.from), s.at(s.to)) < high || std::min(s.at(s.from), s.at(s.to)) > low) continue;
      f64 from = s.from, to = s.to;
      if (const f64 rise = std::abs(s.slope) * (to - from); rise > 1) {
        const auto [first, last] = std::minmax({(high - s.start) / s.slope, (low - s.start) / s.slope});
        from = std::max(from, first), to = std::min(to, last);
      }
      if (from < to) wipe(rows, static_cast<i32>(from), static_cast<i32>(to) + 1);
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
  std::vector<u64> slab_, above_, both_, upright_;  // pixels of this slab, the one above, both; and what goes through
  std::array<std::vector<u64>, GROUPS> groups_;
  std::vector<Stroke> known_rows_, known_columns_;  // that reach further down
  std::vector<Stroke> doubtful_rows_, doubtful_columns_, short_rows_, short_columns_;
  std::vector<Stroke> found_rows_, found_columns_;
};

// What an image looks like, as a number that no other is likely to have.
u64 print_of(const CImage& bw) {
  std::vector<u64> row(static_cast<std::size_t>(words_for(bw.width)));
  u64 print = 0;
  for (const i32 size : {bw.width, bw.height, bw.x_res, bw.y_res}) print = print << 16 ^ static_cast<u64>(size);
  for (i32 y = 0; y < bw.height; ++y) {
    read_bits(bw.row(y), 0, bw.width, row.data());
    for (const u64 word : row) print = std::rotl((print ^ word) * 0x9e3779b97f4a7c15, 29);
  }
  return print;
}

}  // namespace

std::vector<WholeRule> FindWholeRules(const CImage& bw, bool (*stopped)()) {
  if (bw.empty() || bw.bpp != 1) return {};
  return Search(bw).run(stopped);
}

std::vector<WholeRule> WholeRulesOf(const CImage& bw, bool (*stopped)()) {
  struct Answer {
    u64 print = 0;
    std::vector<WholeRule> rules;
  };
  thread_local Answer last;
  if (bw.empty() || bw.bpp != 1) return {};
  const u64 print = print_of(bw);
  if (print == last.print) return last.rules;
  std::vector<WholeRule> rules = FindWholeRules(bw, stopped);
  if (!stopped || !stopped()) last = {print, rules};
  return rules;
}

}  // namespace zenk
