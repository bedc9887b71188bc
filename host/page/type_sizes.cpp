/*
 * Sorts words into types by face and capital height, and gathers letter heights, cell widths and
 * line distances for each type. `points` then lets a rare height count as a frequent neighbour,
 * takes the body from the face's most used type and scales it by the capitals. Fixed pitch with
 * enough cells goes by their width instead. Words have to come in page order, as line distances
 * are taken from one line to the next.
 */
#include "host/page/type_sizes.h"

#include <algorithm>
#include <cmath>
#include <string_view>

#include "host/text/languages.h"
#include "host/text/letter_shapes.h"

namespace zenk {
namespace {

constexpr i64 ENOUGH = 10;  // letters for a mean
constexpr f64 POINTS_PER_INCH = 72;

}  // namespace

void TYPE_SIZES::add(std::span<const LETTER> word, FACE face, i32 cap_height) {
  const KEY key{face, cap_height};
  TYPE& type = types_[key];
  type.letters += std::ssize(word);
  for (std::size_t i = 0; i < word.size(); ++i) {
    const LETTER& letter = word[i];
    const u16 code = latin_twin(static_cast<char16_t>(letter.code));
    if (is_one_of(code, u"BDEFHIKLMNPRTXZ")) type.capitals.add(letter.height);
    if (is_one_of(code, u"bdhkl")) type.ascenders.add(letter.height);
    if (is_one_of(code, u"pq")) type.descenders.add(letter.top + letter.height - letter.baseline);
    // Twice the way from centre to centre, which keeps half pixels whole: letters at 100 and 120,
    // 10 and 14 wide, give 44 for 22 pixels.
    if (i + 1 < word.size()) type.cells.add(2 * (word[i + 1].left - letter.left) + word[i + 1].width - letter.width);
  }

  if (starts_line_) line_ = {key, word[0].baseline, word[0].zone};
  starts_line_ = (word.back().marks & MARK_LINE_END) != 0;
  if (!starts_line_) return;
  // A line goes by the type, baseline and zone of its first word. A change of type or zone, or a
  // jump back up the page, gives no distance.
  if (line_.type == line_before_.type && line_.zone == line_before_.zone && line_.baseline > line_before_.baseline)
    types_[line_.type].line_distances.push_back(line_.baseline - line_before_.baseline);
  line_before_ = line_;
}

f64 TYPE_SIZES::TYPE::cap_height(i32 usual) const {
  constexpr i64 A_FEW = 3;
  return capitals.count >= A_FEW ? capitals.value() : usual;
}

// Words of one type differ by a pixel: a few of them count as what most are.
TYPE_SIZES::KEY TYPE_SIZES::main_type_near(KEY key) const {
  constexpr i64 FAR_MORE = 4;
  KEY best = key;
  const auto of = types_.find(key);
  // A neighbour wins with more than four times the letters: 10 letters at height 30 yield to 41 at
  // height 31, but not to 40.
  i64 most = of == types_.end() ? 0 : of->second.letters * FAR_MORE;
  for (const i32 step : {-1, 1}) {
    const auto near = types_.find({key.first, key.second + step});
    if (near != types_.end() && near->second.letters > most) most = near->second.letters, best = near->first;
  }
  return best;
}

const std::pair<const TYPE_SIZES::KEY, TYPE_SIZES::TYPE>* TYPE_SIZES::largest_of(FACE face) const {
  const std::pair<const KEY, TYPE>* largest = nullptr;
  for (const auto& one : types_)
    if (one.first.first == face && (!largest || one.second.letters > largest->second.letters)) largest = &one;
  return largest;
}

f64 TYPE_SIZES::body_by_proportions(const TYPE& type, FACE face, f64 cap_height) {
  struct SHARES {
    f64 capital, ascender_to_descender;
  };
  constexpr SHARES USUAL[] = {{0.69, 0.94}, {0.675, 0.94}, {0.71, 0.935}, {0.61, 0.84}};  // by face
  const SHARES usual = USUAL[static_cast<int>(face)];
  const f64 by_capitals = cap_height / usual.capital;
  // With few ascenders or descenders the capitals decide alone. Otherwise both are averaged: serif
  // capitals of 27 give 40, a reach of 39.5 gives 42, and the body is 41.
  if (type.ascenders.count < ENOUGH || type.descenders.count < ENOUGH / 2) return by_capitals;
  const f64 reach = type.ascenders.value() + type.descenders.value();
  return (by_capitals + reach / usual.ascender_to_descender) / 2;
}

f64 TYPE_SIZES::body(const TYPE& type, FACE face, f64 cap_height) const {
  const f64 size = body_by_proportions(type, face, cap_height);
  constexpr std::size_t FEWEST_LINES = 5;
  if (type.line_distances.size() < FEWEST_LINES) return size;
  // A copy, as the search for the median reorders it. Distances far from the median are left out
  // of the mean: at 50, those below 48 or above 52.
  std::vector<i32> distances = type.line_distances;
  const auto middle = distances.begin() + std::ssize(distances) / 2;
  std::ranges::nth_element(distances, middle);
  MEAN distance;
  for (const i32 one : distances)
    if (std::abs(one - *middle) <= 1 + *middle / 50) distance.add(one);

  // Where nobody chose the distance, it is a fifth more than a size of whole or half points.
  constexpr f64 LINES_BY_SIZE = 1.2, EXACT = 0.006, FARTHEST = 0.15;
  const f64 by_lines = distance.value() / LINES_BY_SIZE;
  const f64 step = resolution_ / POINTS_PER_INCH / 2;
  const f64 likely = std::round(by_lines / step) * step;
  const bool is_usual = std::abs(by_lines - likely) < EXACT * likely && std::abs(likely - size) < FARTHEST * size;
  return is_usual ? likely : size;
}

f64 TYPE_SIZES::points(FACE face, i32 height) const {
  const KEY key = main_type_near({face, height});
  const auto found = types_.find(key);
  if (height <= 0 || resolution_ <= 0 || found == types_.end()) return 0;
  const TYPE& type = found->second;
  const f64 to_points = POINTS_PER_INCH / resolution_;
  constexpr f64 CELL = 0.6;
  // A cell of 30 pixels at 300 dots per inch means a body of 50, or 12 points.
  if (face == FACE::fixed && type.cells.count >= ENOUGH) return type.cells.value() / 2 / CELL * to_points;

  // Headings and notes are mostly of the family that the text is set in, which shows more of itself there.
  const f64 cap_height = type.cap_height(key.second);
  // Not null, since `found` is of this face.
  const auto* main = largest_of(face);
  const f64 of_main = main->second.cap_height(main->first.second);
  return body(main->second, face, of_main) * cap_height / of_main * to_points;
}

}  // namespace zenk
