#include "Engine/classifiers/zlv/checks/bar_glyph_check.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <numeric>
#include <optional>
#include <span>
#include <string_view>
#include <utility>
#include <vector>

#include "Engine/classifiers/zlv/checks/candidate_list.h"

namespace zenk {

namespace {

constexpr i32 NO_INK = -1;

// For each row its first and last column of ink, from the glyph's left.
struct EDGES {
  std::vector<i32> left, right;
};

// Calls add(row, first column, last column) for the glyph's runs of ink.
template <class ADD>
void for_runs(const ZLV_GLYPH_CONTEXT& glyph, ADD add) {
  for (const ZLV_GLYPH_PART& part : glyph.parts) {
    if (part.flags & ZLV_GLYPH_PART::NO_EXTENTS) continue;
    for (const ZLV_RUN& run : part.runs)
      if (run.row >= glyph.top && run.row <= glyph.bottom)
        add(run.row - glyph.top, std::max(run.first, glyph.left) - glyph.left,
            std::min(run.last, glyph.right) - glyph.left);
  }
  if (!glyph.parts.empty()) return;
  for (i32 y = 0; y < glyph.height(); ++y)
    for (i32 x = 0; x < glyph.width(); ++x)
      if (glyph.image.row(y)[x] != 0) add(y, x, x);
}

std::vector<i32> zlv_row_left_extents(const ZLV_GLYPH_CONTEXT& glyph) {
  std::vector<i32> left(static_cast<std::size_t>(glyph.height()), NO_INK);
  for_runs(glyph, [&](i32 y, i32 first, i32) { left[y] = left[y] == NO_INK ? first : std::min(left[y], first); });
  return left;
}

std::vector<i32> zlv_row_right_extents(const ZLV_GLYPH_CONTEXT& glyph) {
  std::vector<i32> right(static_cast<std::size_t>(glyph.height()), NO_INK);
  for_runs(glyph, [&](i32 y, i32, i32 last) { right[y] = std::max(right[y], last); });
  return right;
}

// --- Two parallel lines along the stroke ---

struct FRACTION {
  i64 numerator = 0, denominator = 1;

  i64 rounded() const {  // to the nearest, halves away from 0
    const i64 n = std::abs(numerator), d = std::abs(denominator);
    const i64 magnitude = (d + 2 * n) / (2 * d);
    return (numerator < 0) == (denominator < 0) ? magnitude : -magnitude;
  }
};

// Sixteenths are as fine as an edge's place need be.
FRACTION zlv_fraction_normalize(FRACTION value) {
  constexpr i64 FINEST = 16, LARGEST = 1 << 26;
  const bool is_negative = (value.numerator < 0) != (value.denominator < 0);
  i64 n = std::abs(value.numerator), d = std::abs(value.denominator);
  if (const i64 common = std::gcd(n, d); n != 0 && common > 1) n /= common, d /= common;
  if (d > FINEST) {
    while (d >= LARGEST) n >>= 1, d >>= 1;
    n = n * FINEST / d;
    d = FINEST;
  }
  return {is_negative ? -n : n, d};
}

struct STROKE_LINES {
  FRACTION slope, left, right;  // columns a row; columns at row 0

  // How far a line lies right of an edge.
  i64 zlv_edge_residual(const FRACTION& line, i32 row, i32 column) const {
    const i64 d = slope.denominator * line.denominator;
    return FRACTION{slope.numerator * row * line.denominator + line.numerator * slope.denominator - column * d, d}
        .rounded();
  }
  i64 beyond_left(const EDGES& edges, i32 row) const { return zlv_edge_residual(left, row, edges.left[row]); }
  i64 beyond_right(const EDGES& edges, i32 row) const { return -zlv_edge_residual(right, row, edges.right[row]); }
};

struct ROWS {
  i32 begin = 0, end = 0;
};

// Where an edge is upright but for one step of a pixel: the smaller and the larger column.
std::optional<std::pair<i32, i32>> upright_edge(const std::vector<i32>& edge, ROWS rows) {
  const auto [least, most] = std::minmax_element(edge.begin() + rows.begin, edge.begin() + rows.end);
  if (*least == NO_INK || *most - *least > 1) return std::nullopt;
  return std::pair{*least, *most};
}

std::optional<STROKE_LINES> zlv_fit_edges_lsq(const EDGES& edges, ROWS rows) {
  constexpr i64 FEWEST = 4;  // rows
  i64 count = 0, lefts = 0, rights = 0, products = 0, places = 0, squares = 0;
  for (i64 y = rows.begin; y < rows.end; ++y) {
    const i64 left = edges.left[y], right = edges.right[y];
    if (left == NO_INK) continue;
    ++count;
    lefts += left;
    rights += right;
    products += (left + right) * y;
    places += y;
    squares += y * y;
  }
  if (count < FEWEST) return std::nullopt;
  i64 n = count * products - (lefts + rights) * places, d = 2 * (count * squares - places * places);
  if (const i64 common = std::gcd(n, d); common > 1) n /= common, d /= common;
  const auto line = [&](i64 sum) { return zlv_fraction_normalize({d * sum - n * places, count * d}); };
  return STROKE_LINES{{n, d}, line(lefts), line(rights)};
}

// Leaves out the rows at both ends that do not keep to the lines. True when all do.
bool zlv_mark_edge_outliers(const EDGES& edges, const STROKE_LINES& lines, ROWS& rows) {
  const auto is_outlier = [&](i32 y) {
    return edges.left[y] == NO_INK || std::abs(lines.beyond_left(edges, y)) > 1 ||
           std::abs(lines.beyond_right(edges, y)) > 1;
  };
  i32 outliers = 0;
  for (i32 y = rows.begin; y < rows.end; ++y) outliers += is_outlier(y);
  while (rows.begin < rows.end && is_outlier(rows.begin)) ++rows.begin;
  while (rows.end > rows.begin && is_outlier(rows.end - 1)) --rows.end;
  return outliers == 0;
}

// Fits the middle third of the stroke; once more without the rows at its ends when these do not keep to the lines.
std::optional<STROKE_LINES> zlv_fit_bar_edges(const EDGES& edges) {
  const i32 height = static_cast<i32>(edges.left.size()), shortest = height < 16 ? 4 : height / 4;
  ROWS rows{height / 3, 2 * height / 3};
  for (const bool may_trim : {true, false}) {
    if (rows.begin >= rows.end) return std::nullopt;
    const auto left = upright_edge(edges.left, rows), right = upright_edge(edges.right, rows);
    if (left && right) return STROKE_LINES{{0, 1}, {left->first, 1}, {right->second, 1}};
    const auto lines = zlv_fit_edges_lsq(edges, rows);
    if (!lines) return std::nullopt;
    const i32 fitted = rows.end - rows.begin;
    if (zlv_mark_edge_outliers(edges, *lines, rows)) return lines;
    const i32 left_over = rows.end - rows.begin;
    if (!may_trim || left_over == fitted || left_over < shortest) return std::nullopt;
  }
  return std::nullopt;
}

// --- What the ends of the stroke say ---

constexpr std::string_view LIKE_CAPITAL = "?";  // an "I" is unlikely, yet possible

// The characters that the glyph's ends speak against, by what sticks out at the top left and right and at the bottom
// left and right: nothing 0, much 1, a little 2.
constexpr auto zlv_lookalike_strings = [] {
  std::array<std::string_view, 81> strings{};
  const auto at = [&](int a, int b, int c, int d) -> std::string_view& {
    return strings[((a * 3 + b) * 3 + c) * 3 + d];
  };
  at(0, 0, 0, 0) = "1";
  at(1, 0, 0, 0) = "I";
  at(1, 0, 0, 1) = "I1";
  at(1, 0, 1, 1) = "I";
  at(1, 1, 1, 1) = "l1i";
  at(2, 0, 1, 1) = at(2, 0, 1, 2) = at(2, 0, 2, 1) = at(2, 0, 2, 2) = LIKE_CAPITAL;
  return strings;
}();

std::optional<std::string_view> zlv_bar_profile_class(const ZLV_GLYPH_CONTEXT& glyph) {
  constexpr i32 TALLEST = 1024;  // rows
  const i32 height = glyph.height(), band = height / 4;
  if (height > TALLEST) return std::nullopt;
  const EDGES edges{zlv_row_left_extents(glyph), zlv_row_right_extents(glyph)};
  const auto lines = zlv_fit_bar_edges(edges);
  if (!lines) return std::nullopt;

  std::array<i64, 4> beyond{-1, -1, -1, -1};
  const auto measure = [&](i32 begin, i32 end, i64& left, i64& right) {
    for (i32 y = begin; y < end; ++y) {
      if (edges.left[y] == NO_INK) continue;
      left = std::max({left, i64{0}, lines->beyond_left(edges, y)});
      right = std::max({right, i64{0}, lines->beyond_right(edges, y)});
    }
  };
  measure(0, band, beyond[0], beyond[1]);
  measure(height - band, height, beyond[2], beyond[3]);
  const i64 most = std::ranges::max(beyond), half = std::max<i64>(most / 2, 1);
  std::size_t place = 0;
  for (const i64 value : beyond) place = place * 3 + (most <= 1 || value < half ? 0 : value == half ? 2 : 1);
  return zlv_lookalike_strings[place];
}

// Takes the bars out of the list and answers the characters that are to go behind the others.
std::optional<std::string_view> zlv_collect_bar_candidates(ZLV_GLYPH_CONTEXT& glyph, bool doubts_capitals,
                                                           std::vector<ZLV_CANDIDATE>& bars) {
  constexpr std::string_view BARS = "1?Iil";
  const auto is_bar = [&](const ZLV_CANDIDATE& candidate) {
    return candidate.codes.size() == 1 && BARS.find(static_cast<char>(candidate.codes[0])) != BARS.npos;
  };
  if (std::ranges::none_of(glyph.candidates, is_bar)) return std::nullopt;
  const auto doubtful = zlv_bar_profile_class(glyph);
  if (!doubtful) return std::nullopt;
  const bool has_feet_all_round = doubtful->ends_with('i');
  std::vector<ZLV_CANDIDATE> others;
  for (ZLV_CANDIDATE& candidate : glyph.candidates) {
    const bool is_capital = candidate.codes.is('I');
    if (!is_bar(candidate) || (candidate.codes.is('i') && !has_feet_all_round)) {
      others.push_back(candidate);
    } else if (!is_capital || !doubtful->starts_with('I')) {  // such a capital is gone for good
      if (is_capital && doubts_capitals && doubtful->starts_with('1')) candidate.score -= candidate.score / 10;
      bars.push_back(candidate);
    }
  }
  glyph.candidates = std::move(others);
  return doubtful == LIKE_CAPITAL ? "I" : doubtful;
}

void zlv_reinsert_candidates(ZLV_GLYPH_CONTEXT& glyph, std::span<const ZLV_CANDIDATE> bars) {
  for (const ZLV_CANDIDATE& bar : bars) zlv_merge_candidate(glyph, bar);
}

}  // namespace

void zlv_bar_glyph_check(const ZLV_ENGINE& engine, ZLV_GLYPH_CONTEXT& glyph, bool doubts_capitals) {
  for (const u32 code : {'l', '1', 'I'})
    if (!engine.charset->has(code)) return;
  std::vector<ZLV_CANDIDATE> bars;
  const auto doubtful = zlv_collect_bar_candidates(glyph, doubts_capitals, bars);
  if (!doubtful) return;

  // The scores stay in their order; only who has which changes.
  std::vector<u16> scores;
  for (ZLV_CANDIDATE& bar : bars) {
    scores.push_back(bar.score);
    if (doubtful->find(static_cast<char>(bar.codes[0])) != doubtful->npos) bar.flags |= ZLV_CANDIDATE::DEMOTED;
  }
  std::ranges::stable_partition(bars, [](const ZLV_CANDIDATE& bar) { return !(bar.flags & ZLV_CANDIDATE::DEMOTED); });
  for (std::size_t i = 0; i < bars.size(); ++i) bars[i].score = scores[i];
  zlv_reinsert_candidates(glyph, bars);
}

}  // namespace zenk
