#include "host/scan/text_lay.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <new>
#include <numeric>
#include <optional>
#include <span>

#include "host/image/image_ops.h"
#include "host/image/ink_labels.h"

namespace zenk {
namespace {

// The near and the far side of a box along an axis.
struct SIDES {
  i32 tagRECT::*near, tagRECT::*far;
  i32 length(const tagRECT& box) const { return box.*far - box.*near; }
};
constexpr SIDES ACROSS{&tagRECT::left, &tagRECT::right}, DOWN{&tagRECT::top, &tagRECT::bottom};

i32 larger_side(const tagRECT& box) { return std::max(ACROSS.length(box), DOWN.length(box)); }

// For each box the last one before it along an axis that stands at the height of its middle. `extent` is the image's
// size across the axis.
std::vector<i32> boxes_before(std::span<const tagRECT> boxes, SIDES along, SIDES beside, i32 extent, i32 none) {
  constexpr i32 STEP = 4;  // pixels
  std::vector<i32> order(boxes.size()), before(boxes.size());
  std::vector<i32> last(static_cast<std::size_t>(extent / STEP + 1), none);
  std::iota(order.begin(), order.end(), 0);
  std::ranges::sort(order, {}, [&](i32 i) { return std::pair(boxes[i].*along.near, i); });
  for (const i32 i : order) {
    const i32 from = boxes[i].*beside.near, to = boxes[i].*beside.far;
    before[i] = last[(from + to) / 2 / STEP];
    std::fill(last.begin() + from / STEP, last.begin() + (to - 1) / STEP + 1, i);
  }
  return before;
}

// --- Bends ---

constexpr i32 SMALLEST_LETTER = 50;  // so many in an inch

// Two letters of one height in a line: how the line leans between them.
struct LEAN {
  f64 x = 0, y = 0;
  f64 slope = 0;   // dy / dx
  f64 weight = 0;  // far apart they tell more
};

// The dots of a drawing have one size, and follow its lines.
bool are_dots(const tagRECT& a, const tagRECT& b) {
  const auto is_near = [size = a.height()](i32 x, i32 y) { return 8 * std::abs(x - y) <= size; };
  return is_near(a.width(), a.height()) && is_near(b.width(), a.width()) && is_near(b.height(), a.height());
}

// From a letter to the farthest one before it that tells: over a few words, if it can be. Its place is in pixels.
LEAN lean_before(std::span<const tagRECT> letters, std::span<const i32> before, i32 letter) {
  constexpr i32 REACH = 10;  // letters
  constexpr f64 STEEPEST = 0.12;
  const tagRECT& a = letters[letter];
  const i32 height = DOWN.length(a);
  LEAN lean;
  for (i32 step = 0, at = letter; step < REACH; ++step) {
    const i32 next = before[at];
    if (next < 0 || letters[at].left - letters[next].right > 2 * height) break;
    at = next;
    const tagRECT& b = letters[at];
    const f64 distance = (a.left + a.right - b.left - b.right) / 2.0;
    const f64 sink = (a.top + a.bottom - b.top - b.bottom) / 2.0;
    const bool are_alike = 12 * std::abs(height - DOWN.length(b)) <= height + 12;
    if (!are_alike || are_dots(a, b) || 2 * distance < height || std::abs(sink) > STEEPEST * distance + height / 6.0)
      continue;
    lean = {(a.left + b.right) / 2.0, (a.top + b.bottom) / 2.0, sink / distance, distance * distance};
  }
  return lean;
}

// The leans of a page as a smooth function of the place, which runs from -1 to 1 over the text.
class LEAN_FIT {
 public:
  explicit LEAN_FIT(std::span<const LEAN> leans) : all_(leans.size()) {
    constexpr i32 ROUNDS = 5;
    constexpr f64 FIRST_LIMIT = 0.2, LEAST_LIMIT = 0.01, DEVIATIONS = 2.5;
    f64 limit = FIRST_LIMIT;
    for (i32 round = 0; round < ROUNDS; ++round) limit = std::max(DEVIATIONS * improve(leans, limit), LEAST_LIMIT);
  }
  // Whether most leans go with the others. Where they do not, the letters are none, or stand in no lines.
  bool holds() const { return agreeing_ >= FEWEST_AGREEING && 4 * agreeing_ >= 3 * all_; }
  // Of a line in the middle of the text, and what that grows by from there to the text's lower edge.
  f64 middle_slope(f64 x) const { return terms_[0] + x * (terms_[1] + x * (terms_[2] + x * terms_[3])); }
  f64 slope_growth(f64 x) const { return terms_[4] + x * (terms_[5] + x * terms_[6]); }

 private:
  static constexpr std::size_t TERMS = 7;

  // Fits the terms to the leans that come within the limit of the fit before; returns how far these are off on average.
  f64 improve(std::span<const LEAN> leans, f64 limit) {
    constexpr f64 STIFFNESS = 1e-4;  // keeps terms small that nothing tells about
    std::array<std::array<f64, TERMS + 1>, TERMS> rows{};
    f64 squares = 0, weights = 0;
    agreeing_ = 0;
    for (const LEAN& lean : leans) {
      const f64 off = lean.slope - middle_slope(lean.x) - lean.y * slope_growth(lean.x);
      if (std::abs(off) > limit) continue;
      ++agreeing_;
      squares += off * off * lean.weight, weights += lean.weight;
      const f64 x = lean.x, y = lean.y;
      const std::array<f64, TERMS + 1> values{1, x, x * x, x * x * x, y, y * x, y * x * x, lean.slope};
      for (std::size_t i = 0; i < TERMS; ++i)
        for (std::size_t k = 0; k <= TERMS; ++k) rows[i][k] += lean.weight * values[i] * values[k];
    }
    if (weights == 0) return limit;
    for (std::size_t i = 0; i < TERMS; ++i) rows[i][i] += STIFFNESS * weights;
    for (std::size_t i = 0; i < TERMS; ++i)
      for (std::size_t other = 0; other < TERMS; ++other) {
        if (other == i) continue;
        const f64 share = rows[other][i] / rows[i][i];
        for (std::size_t k = i; k <= TERMS; ++k) rows[other][k] -= share * rows[i][k];
      }
    for (std::size_t i = 0; i < TERMS; ++i) terms_[i] = rows[i][TERMS] / rows[i][i];
    return std::sqrt(squares / weights);
  }

  static constexpr std::size_t FEWEST_AGREEING = 150;
  std::array<f64, TERMS> terms_{};
  std::size_t all_, agreeing_ = 0;
};

// How sharply rows of letters stand out from the gaps between them, where the letters' middles lie at these heights:
// the same ink in fewer rows counts more.
template <class F>
f64 sharpness_of_rows(std::span<const tagRECT> letters, i32 height, F&& middle_at) {
  std::vector<f64> ink(static_cast<std::size_t>(height) + 1);
  for (const tagRECT& letter : letters) {
    const i32 half = DOWN.length(letter) / 2, middle = middle_at(letter);
    const i32 from = std::clamp(middle - half, 0, height), to = std::clamp(middle + half, 0, height);
    ink[from] += letter.width(), ink[to] -= letter.width();  // what changes there
  }
  std::partial_sum(ink.begin(), ink.end(), ink.begin());
  return std::transform_reduce(ink.begin(), ink.end(), 0.0, std::plus(), [](f64 row) { return row * row; });
}

// Letters that hang below the line lean as bent lines do where the same word stands in row after row. Such rows are
// level, though, and lose by it when the bend is taken out. `turned` is the slope (dy / dx) that the page's turn adds.
bool makes_rows_sharper(const TEXT_BEND& bend, std::span<const tagRECT> letters, i32 height, f64 turned) {
  const auto turned_middle = [turned](const tagRECT& letter) {
    return (letter.top + letter.bottom) / 2 + static_cast<i32>(std::lround(turned * (letter.left + letter.right) / 2));
  };
  const auto straight_middle = [&](const tagRECT& letter) {
    const i32 x = (letter.left + letter.right) / 2, y = (letter.top + letter.bottom) / 2;
    return turned_middle(letter) - static_cast<i32>(std::lround(bend.sink_at(x, y)));
  };
  return sharpness_of_rows(letters, height, straight_middle) > sharpness_of_rows(letters, height, turned_middle);
}

// --- Dark grounds ---

// Pieces as large as a line of text, and mostly ink.
std::vector<tagRECT> dark_grounds(const CImage& bw, std::span<const tagRECT> pieces, f64 dpi) {
  constexpr f64 LEAST_WIDTH = 0.5, LEAST_HEIGHT = 0.12;  // inches
  std::vector<tagRECT> grounds;
  for (const tagRECT& piece : pieces) {
    if (piece.width() < LEAST_WIDTH * dpi || piece.height() < LEAST_HEIGHT * dpi) continue;
    u32 counts[2];
    ImageHistogram(bw, &piece, counts);
    if (5 * u64{counts[1]} > 3 * (u64{counts[0]} + counts[1])) grounds.push_back(piece);
  }
  return grounds;
}

void invert_ground(CImage& bw, const tagRECT& ground, i32 dpi) {
  const i32 edge = dpi / 50;  // rough where the ground was printed in dots: that would leave crumbs
  const tagRECT inner{ground.left + edge, ground.top + edge, ground.right - edge, ground.bottom - edge};
  CImage print;
  if (!bw.GetImageArea(print, &inner, nullptr, 0)) throw std::bad_alloc();
  print.InvertRect(nullptr);
  bw.ClearRect(&ground);
  bw.CopyRect(print, nullptr, {clamp_i16(inner.left), clamp_i16(inner.top)});
}

// The boxes that have the size of letters, or of dots.
std::vector<tagRECT> letters_in(const std::vector<tagRECT>& pieces, f64 dpi) {
  const f64 smallest = dpi / 120, largest = dpi / 3;
  std::vector<tagRECT> letters;
  for (const tagRECT& box : pieces)
    if (larger_side(box) > smallest && larger_side(box) < largest) letters.push_back(box);
  return letters;
}

}  // namespace

TEXT_LAY::TEXT_LAY(const CImage& bw, f64 dpi) : bw_(bw), width_(bw.width), height_(bw.height), dpi_(dpi) {
  const std::vector<tagRECT> pieces = INK_LABELS::boxes_of(bw);
  letters_ = letters_in(pieces, dpi);
  if (const std::vector<tagRECT> grounds = dark_grounds(bw, pieces, dpi); !grounds.empty()) {
    CImage inverted = bw;
    for (const tagRECT& ground : grounds) invert_ground(inverted, ground, static_cast<i32>(dpi));
    // Dark letters tell enough where there are some. Light ones leave only what they enclose, which is half as many.
    std::vector<tagRECT> letters = letters_in(INK_LABELS::boxes_of(inverted), dpi);
    if (2 * letters.size() > 3 * letters_.size()) letters_ = std::move(letters), inverted_ = std::move(inverted);
  }
  before_ = boxes_before(letters_, ACROSS, DOWN, height_, NONE);
  above_ = boxes_before(letters_, DOWN, ACROSS, width_, NONE);
}

f64 TEXT_LAY::lines_run_down() const {
  i32 across = 0, down = 0;  // letters that stand closer to their neighbour in that direction
  for (std::size_t i = 0; i < letters_.size(); ++i) {
    if (before_[i] == NONE || above_[i] == NONE || SMALLEST_LETTER * larger_side(letters_[i]) < dpi_) continue;
    const i32 left = letters_[i].left - letters_[before_[i]].right, up = letters_[i].top - letters_[above_[i]].bottom;
    across += left < up, down += up < left;
  }
  return (down - across) / std::sqrt(down + across + 1.0);
}

TEXT_BEND TEXT_LAY::bend(f32 degrees) const {
  I2BOX text;
  std::vector<LEAN> leans;
  for (std::size_t i = 0; i < letters_.size(); ++i) {
    const LEAN lean = lean_before(letters_, before_, static_cast<i32>(i));
    if (lean.weight == 0 || SMALLEST_LETTER * larger_side(letters_[i]) < dpi_) continue;
    leans.push_back(lean);
    text |= I2COORD{clamp_i16(static_cast<i32>(lean.x)), clamp_i16(static_cast<i32>(lean.y))};
  }
  if (leans.empty()) return {};

  const f64 middle_x = (text.x0 + text.x1) / 2.0, middle_y = (text.y0 + text.y1) / 2.0;
  const f64 half_width = text.width() / 2.0 + 1, half_height = text.height() / 2.0 + 1;
  for (LEAN& lean : leans) lean.x = (lean.x - middle_x) / half_width, lean.y = (lean.y - middle_y) / half_height;
  const LEAN_FIT fit(leans);
  if (!fit.holds()) return {};

  TEXT_BEND bend;
  bend.top = text.y0, bend.bottom = text.y1;
  const f64 turned = std::tan(degrees * M_PI / 180);
  f64 sink = 0, growth = 0, lean_left = 0;
  for (i32 x = 0; x < width_; ++x) {
    const f64 place = (x - middle_x) / half_width;
    bend.sinks.push_back(static_cast<f32>(sink));
    bend.growth.push_back(static_cast<f32>(growth));
    if (std::abs(place) > 1) continue;  // beside the text
    const f64 slope = fit.middle_slope(place) + turned, slope_growth = fit.slope_growth(place);
    sink += slope;
    growth += slope_growth / half_height;
    lean_left += (std::abs(slope - slope_growth) + std::abs(slope) + std::abs(slope + slope_growth)) / 3;
  }
  // Moved by parts of a pixel, letters lose their edges: a slight bend does less harm.
  constexpr f64 LEAST_LEAN = 0.012;  // dy / dx, on average
  if (lean_left < LEAST_LEAN * text.width()) return {};
  const std::size_t middle = static_cast<std::size_t>(middle_x);
  const f32 middle_sink = bend.sinks[middle], middle_growth = bend.growth[middle];
  for (f32& value : bend.sinks) value -= middle_sink;
  for (f32& value : bend.growth) value -= middle_growth;
  return makes_rows_sharper(bend, letters_, height_, turned) ? bend : TEXT_BEND();
}

}  // namespace zenk
