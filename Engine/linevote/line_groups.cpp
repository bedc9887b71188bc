// Which lines lie on one straight line.
#include "Engine/linevote/line_voter.h"

namespace zenk {

namespace {

constexpr f64 NEAR = 0.6 / 25.4, AS_WIDE = 2 / 25.4;  // inches

}  // namespace

// Whether a zone begins or ends between two places of a line.
bool CLineVoter::edge_between(const RLINE& line, i32 from, i32 to, int direction) const {
  const std::vector<RLINE>& edges = edges_[1 - direction];  // seen along them, the line's places are exchanged
  const i32 first = std::min(line.y1, line.y2), last = std::max(line.y1, line.y2);
  for (auto edge = std::ranges::upper_bound(edges, from, {}, &RLINE::y1); edge != edges.end() && edge->y1 < to; ++edge)
    if (edge->x1 <= last && edge->x2 >= first) return true;
  return false;
}

// The longest lines come first, and take in what lies on them.
void CLineVoter::GroupLines(int direction) {
  std::vector<VOTER_LINE>& lines = candidates_[direction];
  GROUPS& groups = table_[direction];
  const tagSIZE dpi = oriented(dpi_, direction), size = oriented(size_, direction);
  const i32 near = static_cast<i32>(dpi.cy * NEAR), as_wide = static_cast<i32>(dpi.cy * AS_WIDE);
  i32 lean = 0;
  for (const VOTER_LINE& l : lines) lean = std::max(lean, std::abs(l.line.y2 - l.line.y1));

  std::vector<std::size_t> by_length(lines.size());
  for (std::size_t i = 0; i < lines.size(); ++i) by_length[i] = i;
  std::ranges::stable_sort(by_length, std::greater{}, [&](std::size_t i) { return length_of(lines[i].line); });
  std::vector<bool> taken(lines.size());
  for (const std::size_t s : by_length) {
    if (taken[s]) continue;
    taken[s] = true;
    const RLINE& seed = lines[s].line;
    const LINE_EQUATION equation(seed);
    GROUP group{lines[s]};
    const auto joins = [&](const VOTER_LINE& l) {
      const RLINE& c = l.line;
      if (std::abs(equation.near(c.x1) - c.y1) > near || std::abs(equation.near(c.x2) - c.y2) > near ||
          std::abs(c.width - seed.width) > as_wide)
        return false;
      if (c.x2 < seed.x1) return !edge_between(seed, c.x2, seed.x1, direction);
      return c.x1 <= seed.x2 || !edge_between(seed, seed.x2, c.x1, direction);
    };
    // Lines stand by their place across: no other one can lie on this one from here on.
    const i32 lowest = std::min(equation.near(0), equation.near(size.cx)) - near - lean,
              highest = std::max(equation.near(0), equation.near(size.cx)) + near + lean;
    const auto look_at = [&](std::size_t i) {
      if (!taken[i] && joins(lines[i])) taken[i] = true, group.push_back(lines[i]);
    };
    for (std::size_t i = s; i-- > 0 && lines[i].line.y1 >= lowest;) look_at(i);
    for (std::size_t i = s + 1; i < lines.size() && lines[i].line.y1 <= highest; ++i) look_at(i);
    std::ranges::stable_sort(group, {}, [](const VOTER_LINE& l) { return std::pair(l.line.x1, l.line.y2); });
    groups.push_back(std::move(group));
  }
  std::ranges::stable_sort(groups, {}, [](const GROUP& g) { return std::pair(g.front().line.y1, g.front().line.x2); });
  lines.clear();
}

}  // namespace zenk
