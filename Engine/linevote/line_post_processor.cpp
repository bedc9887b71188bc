/*
 * Cuts the ends of ruled lines back to a crossing when the stretch beyond it turns out to be no
 * line. The constructor takes oriented copies from the page, so that x runs along the line in both
 * directions and one code serves both. Crossings are found for both directions before any end is
 * cut; lines without crossings are not trimmed. Each cut is decided by the page's words first and
 * then, if switched on, by samples of the image. The page changes only when the lines are written
 * back.
 */
#include "Engine/linevote/line_post_processor.h"

#include "host/image/debug_window.h"
#include "thresholds/layer_thresholds.h"

namespace zenk {

namespace {

// What samples along a stretch have shown.
struct STRETCH {
  i32 samples = 0;
  i32 with_gap = 0;
  i32 as_wide = 0;   // with about as much ink as the line is wide
  i32 on_both = 0;   // with ink on both sides, and all of the line's width
  i32 lopsided = 0;  // in a row, with ink on one side only

  // For a width of 10, ink of 5 and 4 pixels counts as wide enough, because 9 is within 6 of 10.
  void add(const LinePostProcessor::ACROSS& a, i32 width) {
    constexpr i32 NEAR = 6, LITTLE = 9, SURE_RUN = 10;
    const i32 ink = a.ink[0] + a.ink[1], gap = a.gap[0] + a.gap[1];
    ++samples;
    with_gap += gap != 0;
    as_wide += ink != 0 && std::abs(ink - width) <= NEAR;
    on_both += a.ink[0] != 0 && a.ink[1] != 0 && std::abs(gap + ink - width) <= NEAR;
    // Ink of 2 and 12 pixels is lopsided, as 12 >= 5 * 2; 2 and 8 is not.
    const bool is_lopsided =
        (a.ink[0] < LITTLE && a.ink[1] >= 5 * a.ink[0]) || (a.ink[1] < LITTLE && a.ink[0] >= 5 * a.ink[1]);
    // A run shorter than 10 is dropped at the first even sample. A longer one is kept and goes on
    // counting.
    if (is_lopsided)
      ++lopsided;
    else if (lopsided < SURE_RUN)
      lopsided = 0;
  }
  // A line that was found a little beside its ink has it on one side all along.
  void settle(int direction) {
    // With 30 samples on a level line, 10 of them wide enough, there are 20 others; 19 lopsided
    // ones are just the 95 percent needed, and the count becomes 29.
    const i32 others = samples - as_wide;
    if (others > (direction == UPRIGHT ? 10 : 8) && lopsided >= 10 && 100 * lopsided >= 95 * others)
      as_wide += lopsided;
  }
  // No samples give 0 instead of a division by zero.
  f64 share(i32 count) const { return samples ? f64{1.0} * count / samples : 0; }
};

}  // namespace

LinePostProcessor::LinePostProcessor(CPage& page) : page_(page), image_(page.GetImage(IMAGE_PAGE_PARSE)) {
  for (int i = 0; i < page.LineCount(); ++i) {
    const u16 way = page.Line(i).flags & RLINE_DIRECTION;
    if (way != RLINE_HORIZONTAL && way != RLINE_VERTICAL) continue;
    const int direction = way == RLINE_VERTICAL ? UPRIGHT : LEVEL;
    lines_[direction].push_back({oriented(page.Line(i), direction)});
  }
  // FindCrossings searches these lists by y1 and needs this order.
  for (std::vector<PP_LINE>& lines : lines_)
    std::ranges::stable_sort(lines, {}, [](const PP_LINE& l) { return l.line.y1; });
  // With fewer than two letters there are no words, and only the image can justify a cut.
  if (page.GetLetters().Count() >= 2)
    for (const int direction : {LEVEL, UPRIGHT})
      words_[direction] = oriented(DecompCreateWordRects(page.GetLetters()), direction);
}

void LinePostProcessor::Run() {
  for (const int direction : {UPRIGHT, LEVEL}) FindCrossings(direction);
  for (const int direction : {UPRIGHT, LEVEL}) TrimEnds(direction);
}

void LinePostProcessor::write_back() {
  page_.DeleteLine(-1);
  for (const int direction : {UPRIGHT, LEVEL})
    for (auto line = lines_[direction].rbegin(); line != lines_[direction].rend(); ++line)
      if (line->line.x1 != line->line.x2 || line->line.y1 != line->line.y2)
        page_.InsertLine(-1, oriented(line->line, direction));
}

void LinePostProcessor::FindCrossings(int direction) {
  const std::vector<PP_LINE>& others = lines_[1 - direction];
  // A leaning line may be crossed away from its y1, so the search is widened by the largest lean.
  // If that is 7, lines from 8 before this one's start to 8 behind its end are looked at.
  i32 lean = 1;  // how far the others run across themselves
  for (const PP_LINE& other : others) lean = std::max(lean, std::abs(other.line.y2 - other.line.y1) + 1);
  for (PP_LINE& crossed : lines_[direction]) {
    const RLINE& line = crossed.line;
    const LINE_EQUATION own(line);
    const i32 first = std::min(line.y1, line.y2), last = std::max(line.y1, line.y2);
    crossed.crossings.clear();
    const auto begin = std::ranges::lower_bound(others, line.x1 - lean, {}, [](const PP_LINE& l) { return l.line.y1; });
    for (auto other = begin; other != others.end() && other->line.y1 <= line.x2 + lean; ++other) {
      // Seen along the other line, this one's places are exchanged.
      if (other->line.x1 > last + 1 || other->line.x2 < first - 1) continue;
      const LINE_EQUATION equation(other->line);
      // One line gives y from x, the other x from y; putting the first into the second and solving
      // for x gives the quotient below. With own slope 0 and offset 100, and the other's 0.01 and
      // 50, the place along is 0.01 * 100 + 50 = 51. Zero means that they never meet in one point.
      const f64 turn = 1 - equation.slope * own.slope;
      if (turn == 0) continue;
      const f64 along = (equation.slope * own.offset + equation.offset) / turn;
      const i32 x = rounded(along), y = rounded(own.at(along));
      // One pixel of slack lets lines count as crossing that just fail to touch.
      if (x < line.x1 - 1 || x > line.x2 + 1 || y < first - 1 || y > last + 1) continue;
      crossed.crossings.push_back({x, y, other->line.width});
    }
    // trim walks in from both ends and erases by position, so it needs this order.
    std::ranges::stable_sort(crossed.crossings, {}, &PP_CROSSING::along);
  }
}

void LinePostProcessor::TrimEnds(int direction) {
  for (std::size_t i = 0; i < lines_[direction].size(); ++i)
    if (!lines_[direction][i].crossings.empty()) trim(direction, i);
}

// Works inwards from the start, then from the end. A crossing close to an end is stepped over, as
// the line simply ends there; the next one is tested, and after a cut the search goes on from the
// new end. The first stretch that holds stops the work on that side.
void LinePostProcessor::trim(int direction, std::size_t index) {
  PP_LINE& l = lines_[direction][index];
  std::vector<PP_CROSSING>& crossings = l.crossings;
  const auto reach = [](const PP_CROSSING& c) { return (c.width >> 1) + 4; };
  const auto chop = [&](std::size_t k, SIDE side) {
    return direction == UPRIGHT ? ChopVerticalEnd(index, k, side) : ChopHorizontalEnd(index, k, side);
  };
  std::size_t k = 0;
  while (true) {
    if (k == crossings.size()) return;
    const PP_CROSSING& c = crossings[k];
    // Crossings in the far half are left to the second pass. Each cut moves the start, and so the
    // middle as well.
    if (l.line.x2 - c.along < c.along - l.line.x1) break;  // nearer to the end
    if (std::abs(l.line.x1 - c.along) < reach(c)) {
      ++k;
      continue;
    }
    if (!chop(k, START)) break;
    // The crossing of the cut becomes the first one and lies on the new start, so the search goes
    // on with the second.
    crossings.erase(crossings.begin(), crossings.begin() + static_cast<std::ptrdiff_t>(k));
    k = 1;
  }
  // Those before this one lie at the start and must not be tried as ends.
  const std::size_t least = k;
  for (k = crossings.size(); k-- > least;) {
    const PP_CROSSING& c = crossings[k];
    if (std::abs(l.line.x2 - c.along) < reach(c)) continue;
    if (!chop(k, END)) return;
    crossings.resize(k + 1);
  }
}

bool LinePostProcessor::chop_end(int direction, std::size_t index, std::size_t k, SIDE side) {
  PP_LINE& l = lines_[direction][index];
  const PP_CROSSING at = l.crossings[k];
  // The image is sampled only if the words have not decided already.
  const bool ends_there = OvershootCrossesWord(l.line, at, direction, side) ||
                          (postprocess_Lines_UseBWtoChop && image_ && image_ends_there(l, k, direction, side));
  if (!ends_there) return false;
  if (side == START)
    l.line.x1 = at.along, l.line.y1 = at.across;
  else
    l.line.x2 = at.along, l.line.y2 = at.across;
  return true;
}

bool LinePostProcessor::OvershootCrossesWord(const RLINE& line, const PP_CROSSING& at, int direction, SIDE side) const {
  constexpr f64 LEAST = 0.6 / 25.4, LONG = 2.5;  // of an inch; of a word's length
  // At 300 dpi both ways this is 600 * 0.6 / 25.4, cut to 14 pixels; smaller words are ignored.
  // When it is 0, only words without extent are.
  const i32 least = page_.isTextualPdf() || !image_ ? 0 : static_cast<i32>((image_->x_res + image_->y_res) * LEAST);
  const i32 from = side == START ? line.x1 : at.along, to = side == START ? at.along : line.x2, half = line.width >> 1;
  const LINE_EQUATION equation(line);
  return std::ranges::any_of(words_[direction], [&](const tagRECT& word) {
    if (word.width() < std::max(least, 1) || word.height() < std::max(least, 1)) return false;
    if (from > word.right || to < word.left) return false;
    const i32 y1 = equation.near(word.left), y2 = equation.near(word.right);
    // The line's edge may reach one pixel into the word at either side and still count as passing
    // it.
    const bool is_before = y1 + half <= word.top + 1 && y2 + half <= word.top + 1;
    const bool is_behind = y1 - half >= word.bottom - 1 && y2 - half >= word.bottom - 1;
    // A stretch of 150 pixels through a word 80 long is 1.9 times its length and gives a cut; one
    // of 240 is 3 times and does not.
    return !is_before && !is_behind && f64{1.0} * (to - from) / word.width() < LONG;
  });
}

LinePostProcessor::ACROSS LinePostProcessor::measure_across(i32 along, i32 across, u16 width, int direction) const {
  ACROSS found;
  const i32 reach = (width >> 1) + 3, limit = direction == UPRIGHT ? image_->width : image_->height;
  for (const int side : {0, 1}) {
    i32 pending = 0;
    // The point itself belongs to the second side, which therefore looks one pixel further. A
    // width of 6 gives 6 pixels on one side and 7 on the other.
    for (i32 n = 0; n < reach + side; ++n) {
      const i32 at = side == 0 ? across - 1 - n : across + n;
      if (at < 0 || at >= limit) break;
      const u32 pixel = direction == UPRIGHT ? image_->GetPixel(at, along) : image_->GetPixel(along, at);
      if (pixel == 1) {
        ++found.ink[side];
        // A gap counts only once ink follows it, so what lies beyond the last ink is not part of
        // the line.
        found.gap[side] += std::exchange(pending, 0);
      } else if (pixel == 0) {
        break;
      } else {
        ++pending;
      }
    }
  }
  return found;
}

// Compares the stretch beyond the crossing with the line's body: it is no line when ink is missing there alone.
bool LinePostProcessor::image_ends_there(const PP_LINE& l, std::size_t k, int direction, SIDE side) const {
  constexpr i32 SAMPLES = 30;
  const std::vector<PP_CROSSING>& crossings = l.crossings;
  const auto reach = [](const PP_CROSSING& c) { return (c.width >> 1) + 3; };
  const LINE_EQUATION equation(l.line);
  // Samples there would measure the ink of the crossing line.
  const auto is_near_crossing = [&](i32 at) {
    return std::ranges::any_of(crossings, [&](const PP_CROSSING& c) { return std::abs(at - c.along) < reach(c); });
  };
  const auto sample = [&](i32 from, i32 to) {
    STRETCH stretch;
    const i32 way = to >= from ? 1 : -1;
    // From 100 to 700 the step is 20, which gives 30 samples; short stretches are sampled at each
    // pixel. The sign lets the walk go either way.
    const i32 step = std::max(std::abs(to - from) / SAMPLES, 1) * way;
    for (i32 at = from + way; way * (to - at) >= 0; at += step) {
      if (is_near_crossing(at)) continue;
      stretch.add(measure_across(at, rounded(equation.at(at)), l.line.width, direction), l.line.width);
    }
    stretch.settle(direction);
    return stretch;
  };
  const PP_CROSSING& c = crossings[k];
  const i32 h = reach(c);
  STRETCH beyond, body;
  if (side == START) {
    // The stretch beyond ends at the neighbouring crossing, whereas the body runs to the line's
    // other end.
    beyond = sample(c.along - h, k > 0 ? crossings[k - 1].along + reach(crossings[k - 1]) : l.line.x1);
    body = sample(c.along + h, l.line.x2);
  } else {
    beyond =
        sample(c.along + h, k + 1 < crossings.size() ? crossings[k + 1].along - reach(crossings[k + 1]) : l.line.x2);
    body = sample(c.along - h, l.line.x1);
  }
  // The first test is for broken lines, where both stretches have gaps. In the second, a body with
  // 24 of 30 samples wide enough and 21 of 30 beyond gives a cut; 22 beyond would not. An empty
  // body never leads to one.
  const bool in_gaps = beyond.share(beyond.with_gap) >= 0.6 && body.share(body.with_gap) >= 0.6 &&
                       body.share(body.on_both) >= 0.8 && beyond.share(beyond.on_both) < 0.725;
  return in_gaps || (body.share(body.as_wide) >= 0.8 && beyond.share(beyond.as_wide) < 0.725);
}

// Draws only the words, those that level lines are tested against.
void LinePostProcessor::ShowLinesAndRects() const {
  if (!image_) return;
  const auto window = MANWIN::create_window("Lines & rects", {0, 0, image_->width + 1, image_->height + 1});
  if (!window) return;
  window->image(0, 0, *image_);
  window->pen_color(6);
  for (const tagRECT& word : words_[LEVEL]) window->rectangle(to_box(word));
}

}  // namespace zenk
