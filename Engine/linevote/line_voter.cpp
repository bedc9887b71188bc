/*
 * Brings the page's own lines together with those the engine found and gives the page one cleaned
 * list. Candidates are collected by direction, oriented so that x runs along them, and sorted;
 * grouping then moves them into the table, on which the later steps work. Zone sides are kept as
 * edges, which stop lines from being grouped across them. Writing back takes from the table just
 * the lines that have the page's state and drops doubles among them.
 */
#include "Engine/linevote/line_voter.h"

#include "Engine/linevote/page_lines.h"
#include "host/image/debug_window.h"
#include "thresholds/layer_thresholds.h"

namespace zenk {

namespace {

tagSIZE dpi_of(const CPage& page) {
  tagSIZE dpi;
  // Without a known resolution 300 dpi is assumed, so that distances in inches still give pixels.
  return GetImgDPI(page, IMAGE_PAGE_PARSE, dpi) == ERR_OK ? dpi : tagSIZE{300, 300};
}

// The sides of a zone's rectangles that are no side of another one.
void add_outer_sides(const CZone& zone, int direction, i32 index, std::vector<RLINE>& edges) {
  struct SIDE {
    i32 at, from, to;
  };
  std::vector<SIDE> sides;
  // Keeps what just one of two overlapping sides covers, since the shared part lies inside the
  // zone. Sides 0-100 and 60-100 leave 0-60; 0-100 and 20-60 leave 0-20 and 60-100. Sides that
  // only touch, as 0-100 and 100-150, become one.
  const auto merge = [&sides](const SIDE& side) {
    const auto known = std::ranges::find_if(
        sides, [&](const SIDE& s) { return s.at == side.at && s.from <= side.to && side.from <= s.to; });
    if (known == sides.end()) {
      sides.push_back(side);
      return;
    }
    // What only one of the two has, at both ends.
    const SIDE first{side.at, std::min(known->from, side.from), std::max(known->from, side.from)},
        last{side.at, std::min(known->to, side.to), std::max(known->to, side.to)};
    if (first.from == first.to)
      *known = last;
    else if (last.from == last.to)
      *known = first;
    else if (first.to == last.from)
      *known = {side.at, first.from, last.to};
    else
      *known = first, sides.push_back(last);
  };
  for (const tagRECT& rect : zone.rects) {
    const tagRECT r = oriented(rect, direction);
    merge({r.top, r.left, r.right});
    merge({r.bottom, r.left, r.right});
  }
  // Equal sides have cancelled to an empty stretch, which is left out. The zone's index goes along
  // with each edge.
  for (const SIDE& s : sides)
    if (s.from < s.to)
      edges.push_back({.x1 = s.from,
                       .y1 = s.at,
                       .x2 = s.to,
                       .y2 = s.at,
                       .width = 0,
                       .style = 0,
                       .colour = NO_COLOUR,
                       .flags = 0,
                       .extra = static_cast<u32>(index)});
}

// Whether two lines are one: at the same place, or both solid and beside each other at one of their ends.
bool is_same(const RLINE& a, const RLINE& b) {
  constexpr u32 SOLID = 1;
  if (a.x1 == b.x1 && a.y1 == b.y1 && a.x2 == b.x2 && a.y2 == b.y2) return true;
  // Lines of other styles are the same only if all their ends agree.
  if (a.style != SOLID || b.style != SOLID || !overlap_along(a, b)) return false;
  // Widths 10 and 12 have a mean of 11, so the distance must be below 10 pixels; thin lines get 4.
  const i32 width = (a.width + b.width) / 2, near = width < 6 ? 4 : width - 1;
  return std::abs(a.y1 - b.y1) < near || std::abs(a.y2 - b.y2) < near;
}

// The engine sees each half of a double rule that the page has as one.
void drop_halves_of_double_lines(std::vector<VOTER_LINE>& lines) {
  constexpr u32 DOUBLE = 2;
  constexpr i32 BESIDE = 2;  // pixels
  std::vector<RLINE> doubles;
  for (const VOTER_LINE& l : lines)
    if (l.state == VOTER_LINE::OF_PAGE && l.line.style == DOUBLE) doubles.push_back(l.line);
  if (doubles.empty()) return;
  std::erase_if(lines, [&doubles](const VOTER_LINE& l) {
    return l.state == VOTER_LINE::OF_ENGINE && std::ranges::any_of(doubles, [&l](const RLINE& d) {
             const i32 middle = (l.line.x1 + l.line.x2) / 2;
             return middle >= d.x1 && middle <= d.x2 &&
                    std::abs(LINE_EQUATION(d).near(middle) - (l.line.y1 + l.line.y2) / 2) <= d.width / 2 + BESIDE;
           });
  });
}

}  // namespace

CLineVoter::CLineVoter(const CPage& page)
    : size_(page.GetImgSize(IMAGE_PAGE_PARSE)), dpi_(dpi_of(page)), textual_pdf_(page.isTextualPdf()), page_(page) {
  const CLetterCont& letters = const_cast<CPage&>(page).GetLetters();
  if (letters.Count() > 1)
    for (const int direction : {LEVEL, UPRIGHT})
      words_[direction] = oriented(DecompCreateWordRects(letters), direction);
}

// Each step is finished for both directions before the next begins. ComputeCrossings reads the
// groups of the other direction, so its result depends on the step reached.
void CLineVoter::Run(const DLIST<POLY_BASE>& outline_tree, const u8* palette) {
  const std::size_t of_engine = CollectCandidates(outline_tree, palette);
  for (const int direction : {LEVEL, UPRIGHT}) GroupLines(direction);
  // With nothing from the engine the page's lines are grouped but neither moved nor split.
  if (of_engine == 0) return;
  for (const int direction : {LEVEL, UPRIGHT}) MovePageLines(table_[direction]);
  for (const int direction : {LEVEL, UPRIGHT}) SplitThickLines(direction);
  for (const int direction : {LEVEL, UPRIGHT})
    for (GROUP& group : table_[direction]) AdjustPageLineEnds(group);
  for (const int direction : {LEVEL, UPRIGHT})
    for (GROUP& group : table_[direction]) AddEngineLines(group, direction);
}

std::size_t CLineVoter::CollectCandidates(const DLIST<POLY_BASE>& outline_tree, const u8* palette) {
  const auto add = [this](const RLINE& line, VOTER_LINE::STATE state) {
    // Whatever is not marked vertical is treated as level, also a line without a direction.
    const int direction = (line.flags & RLINE_DIRECTION) == RLINE_VERTICAL ? UPRIGHT : LEVEL;
    candidates_[direction].push_back({oriented(line, direction), state});
  };
  for (int i = 0; i < page_.LineCount(); ++i) add(page_.Line(i), VOTER_LINE::OF_PAGE);
  // Counted before halves of double lines are dropped, so it can be above zero though no engine
  // line is left.
  std::size_t count = 0;
  for (const POLY_BASE* node : outline_tree)
    for (const RLINE& line : engine_lines(*node, page_, palette)) add(line, VOTER_LINE::OF_ENGINE), ++count;
  for (std::vector<VOTER_LINE>& lines : candidates_) drop_halves_of_double_lines(lines);
  if (count > 0) add_zone_edges();
  // GroupLines stops its search at the first line too far across, which is right only in this
  // order.
  for (std::vector<VOTER_LINE>& lines : candidates_)
    std::ranges::stable_sort(lines, {}, [](const VOTER_LINE& l) { return std::pair(l.line.y1, l.line.x2); });
  return count;
}

void CLineVoter::add_zone_edges() {
  for (const int direction : {LEVEL, UPRIGHT}) {
    for (int i = 0; i < page_.OCRZoneCount(); ++i) add_outer_sides(page_.OCRZone(i), direction, i, edges_[direction]);
    // edge_between looks up edges by y1 with a binary search. Edges are added to the list without
    // clearing it first.
    std::ranges::stable_sort(edges_[direction], {}, &RLINE::y1);
  }
}

// The line must be oriented for the given direction. The other line has to span this one's place
// across, but the result may lie beyond this one's ends: a line from 0 to 500 also gets a crossing
// at 700.
std::vector<LINE_CROSSING> CLineVoter::ComputeCrossings(const RLINE& line, int direction) const {
  std::vector<LINE_CROSSING> crossings;
  const LINE_EQUATION own(line);
  for (const GROUP& group : table_[1 - direction])
    for (const VOTER_LINE& other : group) {
      const bool reaches = other.line.x1 <= std::max(line.y1, line.y2) && other.line.x2 >= std::min(line.y1, line.y2);
      if (!reaches) continue;
      const LINE_EQUATION equation(other.line);
      // Zero means that the two are parallel as seen on the page, and there is no place to give.
      const f64 turn = 1 - equation.slope * own.slope;
      if (turn != 0)
        crossings.push_back({rounded((equation.slope * own.offset + equation.offset) / turn), other.line.width});
    }
  std::ranges::stable_sort(crossings, {}, &LINE_CROSSING::along);
  return crossings;
}

void CLineVoter::write_back(CPage& page) const {
  std::vector<RLINE> all;
  for (const int direction : {UPRIGHT, LEVEL}) {
    // From the last place across to the first: what is the same stands among the last few.
    std::vector<RLINE> kept;
    i32 lean = 0, width = 0;
    for (const GROUP& group : table_[direction])
      for (const VOTER_LINE& l : group)
        lean = std::max(lean, std::abs(l.line.y2 - l.line.y1)), width = std::max<i32>(width, l.line.width);
    // Lines that are the same at one end can differ at y1 by both leans and about a width. Kept
    // lines further off than this need no comparison, which keeps the backward search short.
    const i32 far = 2 * lean + width + millimetre();
    for (auto group = table_[direction].rbegin(); group != table_[direction].rend(); ++group)
      for (auto l = group->rbegin(); l != group->rend(); ++l) {
        // The state alone decides: a line still marked as the engine's is not written.
        if (l->state != VOTER_LINE::OF_PAGE) continue;
        const RLINE& line = l->line;
        // Of two that are the same the longer stays, in the place of the one already kept; at
        // equal length the later one replaces it.
        auto known = kept.rbegin();
        while (known != kept.rend() && known->y1 - line.y1 <= far && !is_same(*known, line)) ++known;
        if (known == kept.rend() || known->y1 - line.y1 > far)
          kept.push_back(line);
        else if (length_of(*known) <= length_of(line))
          *known = line;
      }
    // Turns upright lines back into the page's own coordinates.
    for (const RLINE& line : kept) all.push_back(oriented(line, direction));
  }
  page.DeleteLine(-1);
  for (const RLINE& line : all) page.InsertLine(-1, line);
}

void CLineVoter::ShowLines() const {
  const auto window = MANWIN::create_window("Lines & rects", {0, 0, size_.cx + 1, size_.cy + 1});
  if (!window) return;
  if (const CImage* image = page_.GetImage(IMAGE_PAGE_PARSE)) window->image(0, 0, *image);
  window->text_size(40);
  for (const int direction : {LEVEL, UPRIGHT})
    for (std::size_t i = 0; i < table_[direction].size(); ++i)
      for (const VOTER_LINE& l : table_[direction][i]) {
        const RLINE line = oriented(l.line, direction);
        const i32 pen = direction == LEVEL ? 3 : 7;
        window->pen_color(pen);
        window->text_color(pen);
        window->move(line.x1, line.y1 - 30);
        // The number is that of the group, so lines grouped together show the same one. Both
        // directions count from 0 and differ by pen.
        window->textf("%zu", i);
        // Returns from the label to the line's start before drawing.
        window->move(line.x1, line.y1);
        window->draw(line.x2, line.y2);
      }
}

}  // namespace zenk
