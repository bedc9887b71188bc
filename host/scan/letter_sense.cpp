#include "host/scan/letter_sense.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <memory>
#include <new>

#include "host/text/letter_reader.h"
#include "host/text/pcc.h"

namespace zenk {

namespace {

// What speaks for one of two answers, less what speaks for the other. Marks that look exactly alike say the same, and
// only the first few count: the screen of a dark ground may leave hundreds of them.
class BALANCE {
 public:
  void add(f64 more) {
    constexpr i32 MOST_ALIKE = 8;
    if (++alike_[more] > MOST_ALIKE) return;
    sum_ += more, squares_ += more * more;
  }
  f64 deviations() const { return sum_ / std::sqrt(squares_ + 1); }

 private:
  std::map<f64, i32> alike_;  // how often each came
  f64 sum_ = 0, squares_ = 0;
};

// How surely it is some letter when it is turned by so many quarters; the logarithm of a share. Where the letter stands
// in its line is not told.
f64 sense(const LetterReader& reader, const CImage& letter, i32 quarters) {
  constexpr f32 NONE = 0.05f;
  CImage turned;
  if (!letter.RotateImageArea(turned, nullptr, 1 + quarters)) throw std::bad_alloc();
  const LetterAnswer best =
      reader.read({.width = turned.width, .height = turned.height, .stride = turned.stride, .rows = turned.row(0)})
          .answers[0];
  return std::log(best.letter >= LetterModel::FIRST_TEXT ? std::max(best.share, NONE) : NONE);
}

}  // namespace

i32 quarters_to_upright(const TEXT_LAY& lay, const std::vector<i32>& languages) {
  constexpr i32 SMALLEST = 12;  // pixels
  constexpr std::size_t ROUND = 50, MOST = 500;
  constexpr f64 SURE = 2.5, BEYOND_DOUBT = 5;  // standard deviations
  const std::shared_ptr<const LetterReader> reader = read_letter_file(languages);
  std::vector<tagRECT> letters;
  std::ranges::copy_if(lay.letters(), std::back_inserter(letters),
                       [](const tagRECT& box) { return std::max(box.width(), box.height()) >= SMALLEST; });
  if (!reader) letters.clear();

  const f64 by_boxes = lay.lines_run_down();
  const bool is_known = std::abs(by_boxes) > 2 * BEYOND_DOUBT;
  BALANCE downwards, on_head, to_left;  // rather than across, upright, and to the right
  const auto runs_down = [&] { return by_boxes + downwards.deviations(); };
  const auto are_clear = [&] {
    const BALANCE& side = runs_down() > 0 ? to_left : on_head;
    return std::abs(runs_down()) > BEYOND_DOUBT && std::abs(side.deviations()) > BEYOND_DOUBT;
  };
  // Each round takes letters from all over the page.
  const std::size_t rounds = letters.size() / ROUND + 1;
  for (std::size_t round = 0, read = 0; round < rounds && read < MOST && !are_clear(); ++round)
    for (std::size_t i = round; i < letters.size(); i += rounds, ++read) {
      CImage letter;
      if (!lay.ink().GetImageArea(letter, &letters[i], nullptr, 0)) throw std::bad_alloc();
      std::array<f64, 4> senses{};
      for (i32 quarters = 0; quarters < 4; ++quarters)
        if (!is_known || quarters % 2 == (by_boxes > 0)) senses[quarters] = sense(*reader, letter, quarters);
      on_head.add(senses[2] - senses[0]), to_left.add(senses[3] - senses[1]);
      if (!is_known) downwards.add(std::max(senses[1], senses[3]) - std::max(senses[0], senses[2]));
    }
  if (runs_down() > SURE) return to_left.deviations() > 0 ? 3 : 1;
  return on_head.deviations() > SURE ? 2 : 0;
}

}  // namespace zenk
