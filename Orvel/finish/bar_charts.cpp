/*
 * Looks for bar charts among the filled frames and the rules of a page. Frames free of text and
 * rules not flagged as horizontal become bars, sorted by their left edge. Bars with a common foot
 * are gathered into groups from left to right, and a group is kept if it has two filled bars or
 * rules of several heights. Its box then takes in the rules that touch it, and at the end it must
 * be nearly free of text.
 */
#include "Orvel/finish/bar_charts.h"

#include <algorithm>

#include "Engine/pcon/rectangles/rectangle_sets.h"

namespace zenk {

namespace {

tagRECT grown(const tagRECT& r, i32 by) { return {r.left - by, r.top - by, r.right + by, r.bottom + by}; }

tagRECT box_of(const RLINE& line) {
  return {std::min(line.x1, line.x2), std::min(line.y1, line.y2), std::max(line.x1, line.x2) + 1,
          std::max(line.y1, line.y2) + 1};
}

struct BAR {
  tagRECT box;
  bool is_filled = false;  // else it is a side of one that is not, or a rule
};

// From the left to the right.
std::vector<BAR> find_bars(const CPage& page) {
  std::vector<BAR> bars;
  for (int i = 0; i < page.FrameCount(); ++i) {
    const CELL_INFO& frame = page.Frame(i);
    // A frame without a fill colour is no bar; after that, one overlapping zone of another type
    // than WT_GRAPHIC is enough to reject it.
    bool is_empty = frame.fill != NO_COLOUR;
    for (int zone = 0; zone < page.OCRZoneCount() && is_empty; ++zone)
      is_empty = page.OCRZone(zone).type == WT_GRAPHIC || intersection(page.OCRZone(zone).rect, frame.rect).is_empty();
    if (is_empty) bars.push_back({frame.rect, true});
  }
  for (int i = 0; i < page.LineCount(); ++i)
    if (const RLINE& line = page.Line(i); !(line.flags & RLINE_HORIZONTAL)) bars.push_back({box_of(line)});
  std::ranges::sort(bars, {}, [](const BAR& bar) { return bar.box.left; });
  return bars;
}

// The rules of a table are of one height.
bool make_chart(const std::vector<BAR>& bars, i32 near) {
  constexpr i64 FEWEST_FILLED = 2;
  constexpr std::size_t FEWEST_RULES = 5, FEWEST_HEIGHTS = 3;
  if (std::ranges::count_if(bars, &BAR::is_filled) >= FEWEST_FILLED) return true;
  std::vector<i32> tops;
  for (const BAR& bar : bars) tops.push_back(bar.box.top);
  std::ranges::sort(tops);
  const auto is_near = [near](i32 a, i32 b) { return b - a <= near; };
  // With dpi 300, near is 10: tops at 100, 104 and 200 count as two heights, too few for a chart.
  tops.erase(std::unique(tops.begin(), tops.end(), is_near), tops.end());
  return bars.size() >= FEWEST_RULES && tops.size() >= FEWEST_HEIGHTS;
}

bool is_free_of_text(const CPage& page, const tagRECT& area) {
  i64 covered = 0;
  for (int i = 0; i < page.OCRZoneCount(); ++i)
    if (page.OCRZone(i).type != WT_GRAPHIC) covered += rect_list_overlap_area({&area, 1}, page.OCRZone(i).rects);
  return 10 * covered < rect_overlap_area(area, area);
}

}  // namespace

std::vector<tagRECT> find_bar_charts(const CPage& page, i32 dpi) {
  const i32 near = dpi / 30;
  std::vector<BAR> bars = find_bars(page), group;
  std::vector<tagRECT> charts;
  while (!bars.empty()) {
    // Copied, because erase_if moves other bars into bars[0] while the test still needs the foot.
    // The first bar passes its own test, so each round removes at least one and the loop ends.
    const i32 foot = bars[0].box.bottom;
    tagRECT chart = bars[0].box;
    group.clear();
    std::erase_if(bars, [&](const BAR& bar) {
      const bool stands_beside = std::abs(bar.box.bottom - foot) <= near && bar.box.left - chart.right <= dpi;
      if (stands_beside) chart = united(chart, bar.box), group.push_back(bar);
      return stands_beside;
    });
    if (!make_chart(group, near)) continue;
    // Repeated until nothing is added, since a rule that has joined may bring the box near to
    // another one.
    for (tagRECT before{}; before != chart;) {
      before = chart;
      for (int i = 0; i < page.LineCount(); ++i) {
        const tagRECT line = box_of(page.Line(i));
        // A chart of 300 by 200 takes rules up to 600 long, so a rule across the page does not
        // stretch it.
        const bool is_short = std::max(line.width(), line.height()) <= 2 * std::max(chart.width(), chart.height());
        if (is_short && !intersection(grown(before, near), line).is_empty()) chart = united(chart, line);
      }
    }
    if (is_free_of_text(page, chart)) charts.push_back(chart);
  }
  return charts;
}

}  // namespace zenk
