#include "Engine/blocking/tidy/columns/text_gutters.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <span>
#include <unordered_map>
#include <unordered_set>

#include "Core/ocrclass/places/box_index.h"
#include "Engine/blocking/grid/make_lines.h"
#include "Engine/blocking/tidy/regions/cut_around.h"
#include "Engine/blocking/tidy/regions/region_merge.h"
#include "Engine/blocking/tidy/regions/region_places.h"
#include "host/text/characters.h"

namespace zenk {

namespace {

i32 shift_at(i32 y, f64 skew) { return static_cast<i32>(std::lround(y * skew)); }

// The texts in one frame, straightened.
class GutterSearch {
 public:
  GutterSearch(std::span<const POLY_REGN* const> texts, f64 skew) {
    for (const POLY_REGN* text : texts)
      for (const LINE_REC* line : text->lines) {
        LINE& own = lines_.emplace_back();
        own.size = text_size_of(blocking_of(*line), *blocking_of(*text)).x;
        for (const CLUMP* clump : blocking_of(*line).clumps) {
          I2BOX letter = clump->box;
          letter.shift(shift_at(letter.y0, skew), 0);
          own.letters.push_back(letter);
          own.box |= letter;
        }
        std::ranges::sort(own.letters, {}, &I2BOX::x0);
      }
    if (std::ssize(lines_) < LEAST_LINES) return;
    const auto middle = lines_.begin() + std::ssize(lines_) / 2;
    std::ranges::nth_element(lines_, middle, {}, &LINE::size);
    size_ = middle->size;
    std::ranges::stable_sort(lines_, {}, &LINE::middle);
    std::vector<I2BOX> letters;
    for (const LINE& line : lines_) letters.insert(letters.end(), line.letters.begin(), line.letters.end());
    letter_gap_ = usual_gap();
    letters_.assign(static_cast<i32>(letters.size()), [&letters](i32 i) { return letters[i]; });
  }

  // Tries the edges at which most lines begin.
  void find(const POLY_BASE* frame, std::vector<TEXT_GUTTER>& gutters) const {
    if (size_ <= 0) return;
    for (const WIDTH& width : WIDTHS) find(width, frame, gutters);
  }

 private:
  // Behind numbers at each line there may be less than a space; more lines must keep that free.
  struct WIDTH {
    f64 narrowest;    // heights of an "x"
    f64 letter_gaps;  // as many of them are narrower
    std::ptrdiff_t least_lines, least_at_edge;
    bool has_numbers;
  };
  static constexpr WIDTH WIDTHS[] = {{0.7, 3, 10, 8, false}, {0.35, 2, 16, 14, true}};
  static constexpr std::ptrdiff_t LEAST_LINES = WIDTHS[0].least_lines;
  // Heights of an "x".
  static constexpr f64 SAME_EDGE = 0.5;
  static constexpr f64 BESIDE = 15;  // how far a line may be from a gutter

  struct LINE {
    I2BOX box = {};
    std::vector<I2BOX> letters = {};  // from left to right
    f64 size = 0;
    i32 middle() const { return middle_of(box).y; }
  };

  // Typed letters stand further apart than printed ones: between them, too, a lane is free in line after line.
  f64 least_width(const WIDTH& width) const {
    return std::max(width.narrowest * size_, width.letter_gaps * letter_gap_);
  }

  f64 usual_gap() const {
    std::vector<i32> gaps;
    for (const LINE& line : lines_)
      for (std::size_t i = 1; i < line.letters.size(); ++i)
        gaps.push_back(std::max(0, -line.letters[i - 1].h_overlap(line.letters[i])));
    if (gaps.empty()) return 0;
    const auto middle = gaps.begin() + std::ssize(gaps) / 2;
    std::ranges::nth_element(gaps, middle);
    return *middle;
  }

  void find(const WIDTH& width, const POLY_BASE* frame, std::vector<TEXT_GUTTER>& gutters) const {
    const std::vector<I2BOX> begins = begins_of_text(least_width(width));
    std::vector<std::size_t> ends;  // of what begins at the edge of each
    for (std::size_t first = 0, end = 0; first < begins.size(); ++first) {
      while (end < begins.size() && begins[end].x0 <= begins[first].x0 + SAME_EDGE * size_) ++end;
      ends.push_back(end);
    }
    for (std::size_t at = 0; at < begins.size();) {
      std::size_t best = at;
      for (std::size_t i = at; i < ends[at]; ++i)
        if (ends[i] - i > ends[best] - best) best = i;
      const std::span<const I2BOX> edge(begins.begin() + static_cast<std::ptrdiff_t>(best), ends[best] - best);
      if (std::ssize(edge) >= width.least_at_edge) find_before(edge, width, frame, gutters);
      at = ends[best];
    }
  }

  // Wherever text begins behind a gap that could be a gutter, from left to right.
  std::vector<I2BOX> begins_of_text(f64 narrowest) const {
    std::vector<I2BOX> begins;
    for (const LINE& line : lines_) {
      i32 end = -32767;
      for (const I2BOX& letter : line.letters) {
        if (letter.x0 - end >= narrowest) begins.push_back(letter);
        end = std::max<i32>(end, letter.x1);
      }
    }
    std::ranges::stable_sort(begins, {}, &I2BOX::x0);
    return begins;
  }

  struct USUAL_END {
    i32 x;
    bool has_numbers = false;  // behind it, one for each line
  };
  // Where the lines beside these letters end. Numbers end later.
  USUAL_END usual_end_before(std::span<const I2BOX> edge) const {
    const i32 reach = static_cast<i32>(BESIDE * size_);
    std::vector<i32> ends;
    std::vector<std::pair<i32, i32>> gap_ends;  // 1 where one that a number may follow begins, -1 behind it
    for (const I2BOX& first : edge) {
      std::vector<I2BOX> before;
      letters_.for_each(I2BOX(first.x0 - reach, first.y0, first.x0, first.y1),
                        [&](i32 i) { before.push_back(letters_[i]); });
      std::ranges::sort(before, std::greater(), &I2BOX::x1);
      if (before.empty() || before.front().x1 > first.x0) continue;
      ends.push_back(before.front().x1);
      add_gaps_before_figures(before, gap_ends);
    }
    if (ends.empty()) return {edge.front().x0};
    std::ranges::sort(gap_ends);
    std::ptrdiff_t open = 0;
    for (const auto& [x, change] : gap_ends)
      if (open += change; 5 * open >= 4 * std::ssize(ends)) return {x, true};
    const auto usual = ends.begin() + 7 * std::ssize(ends) / 10;
    std::ranges::nth_element(ends, usual);
    return {*usual};
  }

  void add_gaps_before_figures(std::span<const I2BOX> letters, std::vector<std::pair<i32, i32>>& gap_ends) const {
    constexpr std::size_t MOST_FIGURES = 4;
    // In all lines. A dash stands closer to its figures.
    const i32 narrowest = static_cast<i32>(std::max(0.25 * size_, 1.5 * letter_gap_));
    for (std::size_t i = 0; i < MOST_FIGURES && i + 2 < letters.size(); ++i) {
      const i32 gap = letters[i].x0 - letters[i + 1].x1, usual = letters[i + 1].x0 - letters[i + 2].x1;
      if (gap < narrowest || 2 * gap < 3 * usual) continue;  // typed letters all stand far apart
      gap_ends.emplace_back(letters[i + 1].x1, 1);
      gap_ends.emplace_back(letters[i].x0 - narrowest + 1, -1);
    }
  }

  // Follows the lane before an edge down the page, from each letter that lies across it to the next.
  void find_before(std::span<const I2BOX> edge, const WIDTH& least, const POLY_BASE* frame,
                   std::vector<TEXT_GUTTER>& gutters) const {
    constexpr i32 ALL = 32767;
    constexpr f64 HEADING = 1.6;  // times larger; it may have a space there
    const i32 width = static_cast<i32>(least_width(least)), right = edge.front().x0;
    const auto [left, has_numbers] = usual_end_before(edge);
    if (least.has_numbers && !has_numbers) return;
    std::vector<I2BOX> in_lane;
    letters_.for_each(I2BOX(right - width, -ALL, right - width / 4, ALL),
                      [&](i32 i) { in_lane.push_back(letters_[i]); });
    for (const LINE& line : lines_)
      if (line.size > HEADING * size_ && line.box.x0 < right - width && line.box.x1 > right)
        in_lane.push_back(line.box);
    std::ranges::stable_sort(in_lane, {}, &I2BOX::y0);

    i32 top = -ALL, bottom = -ALL;  // of the lane; of the last thing that stands in it
    std::ptrdiff_t filled = 0;      // lines
    const auto end_at = [&](i32 end) {
      if (end - top < least.least_lines * size_) return;
      TEXT_GUTTER gutter{frame, I2BOX(right - width, top, right - 1, end), left, least.has_numbers};
      const auto is_known = [&gutter, this](const TEXT_GUTTER& other) {
        return other.frame == gutter.frame && std::abs(other.lane.x1 - gutter.lane.x1) < size_ &&
               other.lane.v_overlap(gutter.lane) > 0;
      };
      if (is_gutter(gutter.lane, filled, least) && std::ranges::none_of(gutters, is_known)) gutters.push_back(gutter);
    };
    for (const I2BOX& letter : in_lane) {
      if (letter.x0 >= left - 1 && letter.x1 < right + width / 2) {
        filled += letter.y0 >= bottom;
        bottom = std::max<i32>(bottom, letter.y1);
        continue;
      }
      end_at(letter.y0);
      top = std::max<i32>(top, letter.y1);
      filled = 0;
    }
    end_at(ALL);
  }

  // Whether there is running text on both sides, and the one behind begins at the lane, which then ends with it.
  bool is_gutter(I2BOX& lane, std::ptrdiff_t filled, const WIDTH& least) const {
    constexpr std::ptrdiff_t LONG = 9;  // letters
    constexpr f64 INDENTED = 3;         // heights of an "x" up to a first or last line that begins elsewhere
    const i32 reach = static_cast<i32>(BESIDE * size_), edge = lane.x1 + 1 + static_cast<i32>(SAME_EDGE * size_);
    std::ptrdiff_t before = 0, long_before = 0, behind = 0, long_behind = 0, at_edge = 0;
    I2BOX at_lane;
    for (auto line = std::ranges::upper_bound(lines_, i32{lane.y0}, {}, &LINE::middle);
         line != lines_.end() && line->middle() < lane.y1; ++line) {
      const auto middle = std::ranges::lower_bound(line->letters, (lane.x0 + lane.x1) / 2, {}, &I2BOX::x0);
      const std::span<const I2BOX> on_left(line->letters.begin(), middle), on_right(middle, line->letters.end());
      if (!on_left.empty() && on_left.back().x1 > lane.x0 - reach) {
        ++before;
        long_before += count_unbroken(on_left.rbegin(), on_left.rend()) >= LONG;
      }
      if (on_right.empty() || on_right.front().x0 >= lane.x1 + reach) continue;
      ++behind;
      if (count_unbroken(on_right.begin(), on_right.end()) < LONG) continue;
      ++long_behind;
      if (on_right.front().x0 > edge) continue;
      ++at_edge;
      at_lane |= line->box;
    }
    lane.y0 = std::max<i32>(lane.y0, at_lane.y0 - static_cast<i32>(INDENTED * size_));
    lane.y1 = std::min<i32>(lane.y1, at_lane.y1 + static_cast<i32>(INDENTED * size_));
    const std::ptrdiff_t fewer = std::min(before, behind);
    return fewer >= least.least_lines && 2 * long_before > before && 2 * long_behind > behind &&
           at_edge >= least.least_at_edge && 2 * at_edge > behind && 3 * filled <= fewer;
  }

  // How many letters follow each other up to the next wide space.
  template <class ITERATOR>
  std::ptrdiff_t count_unbroken(ITERATOR from, ITERATOR to) const {
    constexpr f64 WIDE = 2;  // heights of an "x"
    const auto is_wide = [this](const I2BOX& a, const I2BOX& b) { return -a.h_overlap(b) > WIDE * size_; };
    const auto end = std::adjacent_find(from, to, is_wide);
    return end - from + (end != to);
  }

  std::vector<LINE> lines_;  // from top to bottom
  BoxIndex letters_;
  f64 size_ = 0;        // of most lines
  f64 letter_gap_ = 0;  // between the letters of a word
};

// Deals texts out to both sides of a gutter, and to the numbers in it.
class GutterCut {
 public:
  GutterCut(const TEXT_GUTTER& gutter, const REGION_LIST& texts, const LETTER_GLIMPSE& glimpse, f64 skew)
      : gutter_(gutter), skew_(skew) {
    if (glimpse) find_numbers(texts, glimpse);
  }

  bool is_gutter() const { return !gutter_.needs_numbers || !numbers_.empty(); }

  struct SIDES {
    bool before = false, inside = false, behind = false;
    bool are_several() const { return before + inside + behind > 1; }
    bool are_numbers() const { return inside && !are_several(); }
    bool operator==(const SIDES&) const = default;
  };
  SIDES sides_of(const POLY_REGN& text) const {
    SIDES sides;
    if (text.parent != gutter_.frame || text.text_state == STATE_YES || !blocking_of(text)) return sides;
    for (const LINE_REC* line : text.lines) {
      if (!meets(*line)) continue;
      for (const CLUMP* clump : blocking_of(*line).clumps) {
        const PLACE place = place_of(*clump);
        (place == LEFT ? sides.before : place == INSIDE ? sides.inside : sides.behind) = true;
      }
    }
    return sides;
  }

  REGION_LIST cut(POLY_REGN& text) {
    std::unordered_map<const CLUMP*, i16> heights;  // a line stays on one side of the gutter's ends
    for (const LINE_REC* line : text.lines)
      for (const CLUMP* clump : blocking_of(*line).clumps) heights[clump] = middle_of(line->box).y;
    take_lines_apart(text);
    const auto place = [&](const CLUMP& clump) {
      const auto height = heights.find(&clump);
      return I2COORD{place_of(clump), height != heights.end() ? height->second : middle_of(clump.box).y};
    };
    return cut_around(text, I2BOX(INSIDE, gutter_.lane.y0, INSIDE, gutter_.lane.y1), place, emptied_);
  }

 private:
  enum PLACE : i16 { LEFT, INSIDE, RIGHT };

  bool meets(const LINE_REC& line) const {
    const i32 y = middle_of(line.box).y;
    return gutter_.lane.y0 < y && y < gutter_.lane.y1;
  }
  PLACE place_of(const CLUMP& clump) const {
    const I2COORD at = middle_of(clump.box);
    if (numbers_.contains(&clump)) return INSIDE;
    return 2 * (at.x + shift_at(at.y, skew_)) < gutter_.lane.x0 + gutter_.lane.x1 ? LEFT : RIGHT;
  }

  // Words that stand behind the usual end of the lines are numbers when most look so, and they are in a column. At the
  // ends of ragged lines, as those of an index, they stand anywhere. Among other figures they are a part of a listing.
  void find_numbers(const REGION_LIST& texts, const LETTER_GLIMPSE& glimpse) {
    std::vector<I2BOX> boxes;
    std::ptrdiff_t sure = 0, beside = 0, figures_beside = 0;
    for (POLY_REGN* text : texts) {
      if (sides_of(*text) == SIDES()) continue;
      for (const LINE_REC* line : text->lines) {
        const std::vector<CLUMP*> word = meets(*line) ? word_inside(*line) : std::vector<CLUMP*>();
        if (word.empty()) continue;
        I2BOX box;
        for (const CLUMP* figure : word) box |= figure->box;
        box.shift(shift_at(box.y0, skew_), 0);
        boxes.push_back(box);
        sure += std::ranges::all_of(
            word, [&](CLUMP* figure) { return looks_like_figure(glimpse(*figure, blocking_of(*line).clumps, *text)); });
        numbers_.insert(word.begin(), word.end());
        const std::array<CLUMP*, 2> neighbours = letters_beside(*line);
        // Across a wide gutter stands another text; before it, figures are the beginning of these numbers.
        for (CLUMP* letter : std::span(neighbours).first(gutter_.needs_numbers ? 2 : 1)) {
          if (!letter) continue;
          ++beside;
          figures_beside += is_figure(glimpse(*letter, blocking_of(*line).clumps, *text));
        }
      }
    }
    const auto left = [](const I2BOX& box) { return 2 * box.x0; };
    const auto right = [](const I2BOX& box) { return 2 * box.x1; };
    const auto middle = [](const I2BOX& box) { return box.x0 + box.x1; };
    const bool are_in_column = are_aligned(boxes, left) || are_aligned(boxes, right) || are_aligned(boxes, middle);
    if (3 * sure < 2 * std::ssize(boxes) || !are_in_column || 2 * figures_beside > beside) numbers_.clear();
  }
  template <class PLACE_OF>
  static bool are_aligned(std::vector<I2BOX>& boxes, PLACE_OF place_of) {
    constexpr std::ptrdiff_t FEWEST = 3;
    if (std::ssize(boxes) < FEWEST) return false;
    const auto usual = boxes.begin() + std::ssize(boxes) / 2;
    std::ranges::nth_element(boxes, usual, {}, place_of);
    const i32 place = place_of(*usual), slack = usual->height() / 4;
    const auto is_there = [&](const I2BOX& box) { return std::abs(place_of(box) - place) <= slack; };
    return 4 * std::ranges::count_if(boxes, is_there) >= 3 * std::ssize(boxes);
  }

  // Nothing where it is a part of a longer one.
  std::vector<CLUMP*> word_inside(const LINE_REC& line) const {
    constexpr std::size_t MOST_FIGURES = 4;
    std::vector<CLUMP*> word;
    i32 from = 32767, end = -1;  // end of the text before it
    bool follows_dash = false;   // as the last year of "1959-2017"
    for (CLUMP* clump : blocking_of(line).clumps) {
      const I2BOX& box = clump->box;
      const i32 shift = shift_at(box.y0, skew_);
      const bool is_mark = 3 * box.height() < line.box.height();
      if (box.x0 + shift < gutter_.left) {
        if (box.x1 > end) follows_dash = is_mark && box.width() > box.height();
        end = std::max<i32>(end, box.x1);
      } else if (!is_mark && box.x1 + shift <= gutter_.lane.x1 + 1) {
        word.push_back(clump);
        from = std::min<i32>(from, box.x0);
      }
    }
    const i32 gap = (follows_dash ? 2 : 8) * (from - end);
    return word.size() <= MOST_FIGURES && gap > line.box.height() ? word : std::vector<CLUMP*>();
  }
  // The last before the gutter and the first behind it.
  std::array<CLUMP*, 2> letters_beside(const LINE_REC& line) const {
    CLUMP *before = nullptr, *behind = nullptr;
    for (CLUMP* clump : blocking_of(line).clumps) {
      const I2BOX& box = clump->box;
      const i32 shift = shift_at(box.y0, skew_);
      if (3 * box.height() < line.box.height()) continue;
      if (box.x0 + shift < gutter_.left) {
        if (!before || box.x1 > before->box.x1) before = clump;
      } else if (box.x1 + shift > gutter_.lane.x1 + 1) {
        if (!behind || box.x0 < behind->box.x0) behind = clump;
      }
    }
    return {before, behind};
  }
  static bool is_figure(u16 code) { return u'0' <= code && code <= u'9'; }
  // A worn "0" may look like a bracket.
  static bool looks_like_figure(u16 code) {
    constexpr std::u16string_view FIGURES = u"0123456789()lIoO";
    return FIGURES.find(static_cast<char16_t>(code)) != FIGURES.npos;
  }

  const TEXT_GUTTER& gutter_;
  const f64 skew_;
  std::unordered_set<const CLUMP*> numbers_;
  DISSOLVED emptied_;
};

}  // namespace

std::vector<TEXT_GUTTER> find_text_gutters(const REGION_LIST& texts, f64 skew) {
  std::vector<std::vector<const POLY_REGN*>> by_frame;
  std::unordered_map<const POLY_BASE*, std::size_t> places;
  for (const POLY_REGN* text : texts) {
    if (!text->parent || !blocking_of(*text)) continue;
    const auto [place, is_new] = places.try_emplace(text->parent, by_frame.size());
    if (is_new) by_frame.emplace_back();
    by_frame[place->second].push_back(text);
  }
  std::vector<TEXT_GUTTER> gutters;
  for (const std::vector<const POLY_REGN*>& inside : by_frame)
    GutterSearch(inside, skew).find(inside.front()->parent, gutters);
  return gutters;
}

bool split_at_gutters(REGION_LIST& texts, REGION_LIST& numbers, const LETTER_GLIMPSE& glimpse, const SPLIT_PASS& pass,
                      i32 dpi) {
  bool any = false;
  for (const TEXT_GUTTER& gutter : find_text_gutters(texts, pass.skew)) {
    GutterCut cut(gutter, texts, glimpse, pass.skew);
    if (!cut.is_gutter()) continue;
    REGION_LIST parts, inside;
    std::erase_if(texts, [&](POLY_REGN* text) {
      if (!cut.sides_of(*text).are_several()) return false;
      const REGION_LIST pieces = cut.cut(*text);
      parts.insert(parts.end(), pieces.begin(), pieces.end());
      return true;
    });
    if (!parts.empty()) {
      any = true;
      MakeLines(parts, dpi, &pass.skew);
      Boxup(parts, nullptr, pass.one_line_regions, pass.flags);
      texts.insert(texts.end(), parts.begin(), parts.end());
    }
    std::erase_if(texts, [&](POLY_REGN* text) {
      const bool are_numbers = cut.sides_of(*text).are_numbers();
      if (are_numbers) inside.push_back(text);
      return are_numbers;
    });
    if (inside.empty()) continue;
    std::ranges::stable_sort(inside, {}, [](const POLY_REGN* text) { return text->box.y0; });
    while (inside.size() > 1) merge_regions(*inside[0], *inside[1], inside, pass.one_line_regions);
    numbers.push_back(inside[0]);
  }
  return any;
}

}  // namespace zenk
