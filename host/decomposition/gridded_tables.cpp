// Tables whose cells are drawn: from the page's rule lines to table zones.
//
// Rules that touch make a group; their positions are the edges of a grid. Grid cells without a rule between them are
// one cell of the table, and what no rule closes off belongs to the outside. A full rectangle of at least two closed
// cells is a table.
#include <algorithm>
#include <array>
#include <optional>

#include "host/base/log.h"
#include "host/base/merging_sets.h"
#include "host/decomposition/decomposition.h"
#include "host/decomposition/field_labels.h"
#include "host/image/image_ops.h"

namespace zenk {
namespace {

constexpr i32 REACH_DIVISOR = 30;  // rules this part of an inch apart touch; edges this near are one
constexpr i32 SMALLEST_LINE = 12;  // a line of text is at least this part of an inch high
constexpr i32 COVERED_PERCENT = 80;
constexpr i32 PLAIN_LINE = 1;
constexpr std::size_t MAX_GRID_CELLS = 1'000'000;  // of a page that is all lines

// A rule along one axis: horizontal ones run in x and stand at a y, vertical ones the other way round.
struct GridRule {
  i32 at, from, to, width;
};
enum Axis { HORIZONTAL, VERTICAL };
using Rules = std::array<std::vector<GridRule>, 2>;

// A host may have drawn the lines anywhere. No page reaches beyond 16 bits, so sums of places need no care from here
// on.
Rules rules_of(const CPage& page) {
  const auto place = [](i32 value) { return std::clamp(value, -32768, 32767); };
  Rules rules;
  for (int i = 0; i < page.LineCount(); ++i) {
    const RLINE& line = page.Line(i);
    const int direction = line.flags & RLINE_DIRECTION;
    const i32 x1 = place(line.x1), y1 = place(line.y1), x2 = place(line.x2), y2 = place(line.y2);
    if (direction == RLINE_HORIZONTAL) rules[HORIZONTAL].push_back({(y1 + y2) / 2, x1, x2, line.width});
    if (direction == RLINE_VERTICAL) rules[VERTICAL].push_back({(x1 + x2) / 2, y1, y2, line.width});
  }
  return rules;
}

i32 part_of_inch(const CPage& page, i32 divisor) {
  tagSIZE dpi{300, 300};
  GetImgDPI(page, IMAGE_PAGE_PARSE, dpi);
  return std::max(dpi.cx / divisor, 2);
}
i32 reach_of(const CPage& page) { return part_of_inch(page, REACH_DIVISOR); }

// Groups of rules that touch across, in the order of their first horizontal rule. Vertical rules are searched by their
// x, so a page of many rules costs no more than its crossings.
std::vector<Rules> touching_groups(Rules rules, i32 reach) {
  auto& [rows, columns] = rules;
  std::stable_sort(columns.begin(), columns.end(), [](const GridRule& a, const GridRule& b) { return a.at < b.at; });
  MERGING_SETS sets(rows.size() + columns.size());
  const i32 first_column = static_cast<i32>(rows.size());
  for (i32 i = 0; i < first_column; ++i) {
    const GridRule& row = rows[i];
    auto column = std::lower_bound(columns.begin(), columns.end(), row.from - reach,
                                   [](const GridRule& rule, i32 x) { return rule.at < x; });
    for (; column != columns.end() && column->at <= row.to + reach; ++column)
      if (column->from - reach <= row.at && row.at <= column->to + reach)
        sets.merge(i, first_column + static_cast<i32>(column - columns.begin()));
  }
  std::vector<Rules> groups;
  std::vector<i32> group_of(rows.size() + columns.size(), -1);
  for (i32 i = 0; i < static_cast<i32>(group_of.size()); ++i) {
    i32& group = group_of[sets.find(i)];
    if (group < 0) group = static_cast<i32>(groups.size()), groups.emplace_back();
    if (i < first_column)
      groups[group][HORIZONTAL].push_back(rows[i]);
    else
      groups[group][VERTICAL].push_back(columns[i - first_column]);
  }
  return groups;
}

// One axis of a grid: its edges, and for each edge how wide the rule on each piece between two cross edges is (0:
// none).
struct GridAxis {
  std::vector<i32> edges;
  std::vector<std::vector<u8>> sides;  // [edge][piece]
};

// Positions nearer than `reach` to the first of them are one edge, at their mean. `rules` come back sorted by edge.
std::vector<i32> find_edges(std::vector<GridRule>& rules, i32 reach, std::vector<i32>& edge_of_rule) {
  std::stable_sort(rules.begin(), rules.end(), [](const GridRule& a, const GridRule& b) { return a.at < b.at; });
  std::vector<i32> edges;
  for (std::size_t i = 0; i < rules.size();) {
    i64 sum = 0;
    std::size_t end = i;
    for (; end < rules.size() && rules[end].at - rules[i].at <= reach; ++end) {
      sum += rules[end].at;
      edge_of_rule.push_back(static_cast<i32>(edges.size()));
    }
    edges.push_back(static_cast<i32>(sum / static_cast<i64>(end - i)));
    i = end;
  }
  return edges;
}

// Which pieces of the edges the rules draw, between neighbouring edges of the other axis.
std::vector<std::vector<u8>> find_sides(const std::vector<GridRule>& rules, const std::vector<i32>& edge_of_rule,
                                        std::size_t edges, const std::vector<i32>& cross_edges) {
  const std::size_t pieces = cross_edges.size() - 1;
  std::vector<std::vector<u8>> sides(edges, std::vector<u8>(pieces));
  std::vector<i32> covered(pieces), covered_to(pieces);
  for (std::size_t i = 0; i < rules.size();) {
    std::size_t end = i;
    while (end < rules.size() && edge_of_rule[end] == edge_of_rule[i]) ++end;
    std::vector<GridRule> on_edge(rules.begin() + i, rules.begin() + end);
    std::stable_sort(on_edge.begin(), on_edge.end(),
                     [](const GridRule& a, const GridRule& b) { return a.from < b.from; });
    std::fill(covered.begin(), covered.end(), 0);
    std::copy(cross_edges.begin(), cross_edges.end() - 1, covered_to.begin());
    std::vector<u8>& side = sides[edge_of_rule[i]];
    for (const GridRule& rule : on_edge) {
      auto piece = std::upper_bound(cross_edges.begin(), cross_edges.end(), rule.from) - cross_edges.begin() - 1;
      for (piece = std::max<std::ptrdiff_t>(piece, 0);
           piece < static_cast<std::ptrdiff_t>(pieces) && cross_edges[piece] < rule.to; ++piece) {
        const i32 to = std::min(rule.to, cross_edges[piece + 1]);
        covered[piece] += std::max(to - std::max(rule.from, covered_to[piece]), 0);
        covered_to[piece] = std::max(covered_to[piece], to);
        if (100 * covered[piece] >= COVERED_PERCENT * (cross_edges[piece + 1] - cross_edges[piece]))
          side[piece] = static_cast<u8>(std::clamp(rule.width, std::max<i32>(side[piece], 1), 255));
      }
    }
    i = end;
  }
  return sides;
}

// Looks in the image for the sides that no rule draws: rules shorter than the page's search takes, and rough ones.
class SideFinder {
 public:
  SideFinder(const CImage& bw, i32 reach) : bw_(bw), reach_(reach) {}

  void complete(GridAxis& axis, const std::vector<i32>& cross_edges, bool vertical) const {
    for (std::size_t edge = 0; edge < axis.edges.size(); ++edge)
      for (std::size_t piece = 0; piece + 1 < cross_edges.size(); ++piece)
        if (!axis.sides[edge][piece])
          axis.sides[edge][piece] = width_of(axis.edges[edge], cross_edges[piece], cross_edges[piece + 1], vertical);
  }

 private:
  // The width of a rule that runs along the edge from one cross edge to the next, 0 without one.
  u8 width_of(i32 at, i32 from, i32 to, bool vertical) const {
    constexpr i32 MAX_WIDTH_DIVISOR = 20;
    const i32 low = at - reach_, high = at + reach_ + 1, max_width = std::max(bw_.x_res / MAX_WIDTH_DIVISOR, 2);
    const tagRECT strip = vertical ? tagRECT{low, from, high, to} : tagRECT{from, low, to, high};
    std::vector<RECLINE> found;
    ImgSearchLine(bw_, vertical, &strip, found, (to - from) * COVERED_PERCENT / 100, 0, max_width, COVERED_PERCENT);
    const i32 width = found.empty() ? width_of_steps(strip, vertical, max_width) : found.front().width;
    return static_cast<u8>(std::clamp(width, 0, 255));
  }

  // A rule of a skewed page runs in steps, and letters of a tight table stand on it: the search finds no long runs in
  // one cell's piece of it. Yet its ink hardly leaves a narrow band, while a row of letters has gaps in each.
  i32 width_of_steps(const tagRECT& strip, bool vertical, i32 max_width) const {
    constexpr i32 BAND_DIVISOR = 60;
    const tagRECT area = intersection(strip, bw_.bounds());
    const i32 length = vertical ? area.height() : area.width(), across = vertical ? area.width() : area.height();
    const i32 band = std::max(bw_.x_res / BAND_DIVISOR, 2);
    if (area.is_empty() || across < band) return 0;
    const auto has_ink = [&](i32 along, i32 y) {
      return bw_.GetPixel(area.left + (vertical ? y : along), area.top + (vertical ? along : y)) != 0;
    };
    std::vector<i32> filled(static_cast<std::size_t>(across - band + 1));  // places with ink in the band from there on
    for (i32 along = 0; along < length; ++along)
      for (i32 y = 0, open = 0; y < across; ++y) {  // bands up to `open` know of ink in this place
        if (!has_ink(along, y)) continue;
        const i32 end = std::min(y + 1, across - band + 1);
        for (open = std::max(open, y - band + 1); open < end; ++open) ++filled[open];
      }
    const auto best = std::max_element(filled.begin(), filled.end());
    if (100 * *best < COVERED_PERCENT * length) return 0;

    // Black areas fill bands, too.
    std::vector<i32> widths;
    const i32 first = static_cast<i32>(best - filled.begin());
    for (i32 along = 0; along < length; ++along) {
      i32 top = first;
      while (top < first + band && !has_ink(along, top)) ++top;
      if (top == first + band) continue;
      i32 bottom = top + 1;
      while (top > 0 && has_ink(along, top - 1)) --top;
      while (bottom < across && has_ink(along, bottom)) ++bottom;
      widths.push_back(bottom - top);
    }
    const auto middle = widths.begin() + static_cast<std::ptrdiff_t>(widths.size() / 2);
    std::nth_element(widths.begin(), middle, widths.end());
    return *middle <= std::min(max_width, across / 2) ? *middle : 0;
  }

  const CImage& bw_;
  i32 reach_;
};

// Where rules run on beyond the last one that crosses them, the grid gets an edge without sides. Ends that no line of
// text has room beside are ragged, or letters that touch the frame.
void add_open_ends(Rules& rules, i32 line_height) {
  Rules ends;
  for (int axis : {HORIZONTAL, VERTICAL}) {
    const std::vector<GridRule>&along = rules[axis], &across = rules[1 - axis];
    if (along.empty() || across.empty()) continue;
    const auto by_place = [](const GridRule& a, const GridRule& b) { return a.at < b.at; };
    const auto [first, last] = std::minmax_element(across.begin(), across.end(), by_place);
    i32 from = first->at, to = last->at;
    for (const GridRule& rule : along) from = std::min(from, rule.from), to = std::max(to, rule.to);
    if (from < first->at - line_height) ends[1 - axis].push_back({from, 0, 0, 0});
    if (to > last->at + line_height) ends[1 - axis].push_back({to, 0, 0, 0});
  }
  for (int axis : {HORIZONTAL, VERTICAL}) rules[axis].insert(rules[axis].end(), ends[axis].begin(), ends[axis].end());
}

// Many tables have no rules on their sides, or none below the last row. They end where the rules that part their rows
// and columns end together. Rules between the columns of a newspaper do that, too, but what they part is higher than
// the rows of a table.
void close_open_ends(Rules& rules, i32 line_height) {
  constexpr i32 HIGHEST = 30, USUALLY_HIGHEST = 18;  // lines of text in a row
  constexpr i32 TOGETHER = 60;                       // percent of the rules; of some a part is not found
  std::vector<i32> heights;
  for (const GridRule& rule : rules[HORIZONTAL]) heights.push_back(rule.at);
  if (heights.size() < 2 || rules[VERTICAL].empty()) return;
  std::ranges::sort(heights);
  for (std::size_t i = 0; i + 1 < heights.size(); ++i) heights[i] = heights[i + 1] - heights[i];
  heights.pop_back();
  std::ranges::sort(heights);
  const i32 highest = heights.back();
  if (highest > HIGHEST * line_height || heights[heights.size() / 2] > USUALLY_HIGHEST * line_height) return;

  // The side where the rules along an axis end beyond the last one across; `way` leads out of the table.
  const auto open_side = [&](Axis along, i32 GridRule::*end, i32 way, i32 farthest) -> std::optional<GridRule> {
    const std::vector<GridRule>& across = rules[1 - along];
    GridRule side{rules[along].front().*end, across.front().from, across.front().to, 0};
    i32 last = across.front().at;
    for (const GridRule& rule : rules[along]) side.at = way * std::max(way * side.at, way * rule.*end);
    for (const GridRule& rule : across) {
      last = way * std::max(way * last, way * rule.at);
      side.from = std::min(side.from, rule.from), side.to = std::max(side.to, rule.to);
    }
    if (const i32 room = way * (side.at - last); room <= line_height || room > farthest) return {};
    const auto together = std::ranges::count_if(
        rules[along], [&](const GridRule& rule) { return std::abs(rule.*end - side.at) <= line_height; });
    if (100 * together < TOGETHER * std::ssize(rules[along])) return {};
    return side;
  };
  const i32 highest_open = std::max(2 * highest, USUALLY_HIGHEST * line_height);
  const auto top = open_side(VERTICAL, &GridRule::from, -1, highest_open),
             bottom = open_side(VERTICAL, &GridRule::to, 1, highest_open);
  if (top && bottom && heights.size() == 1) return;  // the axes of a drawing
  for (const auto& side : {top, bottom})
    if (side) rules[HORIZONTAL].push_back(*side);
  const auto left = open_side(HORIZONTAL, &GridRule::from, -1, INT32_MAX),
             right = open_side(HORIZONTAL, &GridRule::to, 1, INT32_MAX);
  if (left && right) rules[VERTICAL].insert(rules[VERTICAL].end(), {*left, *right});
}

// Whether most of a row of pixels is ink. Light letters leave more of it than a line of dark ones has.
bool is_dark(const CImage& bw, i32 y, i32 from, i32 to) {
  i32 ink = 0;
  for (i32 x = from; x < to; ++x) ink += bw.GetPixel(x, y) != 0;
  return 2 * ink > to - from;
}

struct Grid {
  static constexpr i32 MAX_CELLS = 4000;  // of a grid that is worth a look at the image for each side

  GridAxis rows, columns;  // rows: edges at a y, one piece for each column
  i32 row_count() const { return static_cast<i32>(rows.edges.size()) - 1; }
  i32 column_count() const { return static_cast<i32>(columns.edges.size()) - 1; }

  Grid(Rules rules, i32 reach, i32 line_height) {
    close_open_ends(rules, line_height);
    add_open_ends(rules, line_height);
    std::vector<i32> edge_of_row, edge_of_column;
    rows.edges = find_edges(rules[HORIZONTAL], reach, edge_of_row);
    columns.edges = find_edges(rules[VERTICAL], reach, edge_of_column);
    if (empty()) return;
    rows.sides = find_sides(rules[HORIZONTAL], edge_of_row, rows.edges.size(), columns.edges);
    columns.sides = find_sides(rules[VERTICAL], edge_of_column, columns.edges.size(), rows.edges);
  }
  // For a grid of ordinary size: each side that is not there yet costs a look at the image.
  void complete(const CImage* bw, i32 reach) {
    if (!bw || row_count() * column_count() > MAX_CELLS) return;
    const SideFinder finder(*bw, reach);
    finder.complete(rows, columns.edges, false);
    finder.complete(columns, rows.edges, true);
  }
  // Rules of two tables side by side may have been taken for one, if the gap between them is as narrow as that of a
  // worn rule. But there the gaps stand one below the other.
  void part_tables(const CImage* bw, i32 line_height, i32 reach) {
    constexpr i32 WIDEST = 2;  // lines of text
    if (!bw || row_count() * column_count() > MAX_CELLS) return;
    for (std::size_t column = 0; column + 1 < columns.edges.size(); ++column) {
      const i32 left = columns.edges[column], right = columns.edges[column + 1];
      if (right - left > WIDEST * line_height) continue;
      const auto is_drawn = [&](std::size_t edge) {
        const i32 x = (left + right) / 2, y = rows.edges[edge];
        if (x < 0 || x >= bw->width || !rows.sides[edge][column]) return false;
        for (i32 near = std::max(y - reach, 0); near <= std::min(y + reach, bw->height - 1); ++near)
          if (bw->GetPixel(x, near)) return true;
        return false;
      };
      std::size_t drawn = 0;
      for (std::size_t edge = 0; edge < rows.edges.size(); ++edge) drawn += is_drawn(edge);
      if (2 * drawn < rows.edges.size())
        for (std::vector<u8>& side : rows.sides) side[column] = 0;
    }
  }
  // A dark first row has no rules: its lower edge passes for the table's upper one.
  void add_dark_first_row(const CImage* bw, i32 line_height) {
    constexpr i32 HIGHEST = 6;  // lines of text
    if (!bw || column_count() < 2) return;
    const tagRECT above = intersection(
        {columns.edges.front(), rows.edges.front() - HIGHEST * line_height, columns.edges.back(), rows.edges.front()},
        bw->bounds());
    i32 top = above.bottom;
    while (top > above.top && is_dark(*bw, top - 1, above.left, above.right)) --top;
    if (top == above.top || above.bottom - top < line_height) return;
    rows.edges.insert(rows.edges.begin(), top);
    rows.sides.insert(rows.sides.begin(), std::vector<u8>(static_cast<std::size_t>(column_count()), 1));
    for (std::vector<u8>& side : columns.sides) side.insert(side.begin(), side.front());
  }
  bool empty() const {
    return row_count() < 1 || column_count() < 1 ||
           static_cast<std::size_t>(row_count()) * static_cast<std::size_t>(column_count()) > MAX_GRID_CELLS;
  }
};

// A block of grid cells, ends exclusive.
struct Block {
  i32 row0 = INT32_MAX, column0 = INT32_MAX, row1 = 0, column1 = 0, cells = 0;
  void add(i32 row, i32 column) {
    row0 = std::min(row0, row), column0 = std::min(column0, column);
    row1 = std::max(row1, row + 1), column1 = std::max(column1, column + 1);
    ++cells;
  }
  bool is_full() const { return cells == (row1 - row0) * (column1 - column0); }
};

// The grid's cells sorted into the cells that the rules draw, and these into blocks that lie together.
class DrawnCells {
 public:
  explicit DrawnCells(const Grid& grid)
      : rows_(grid.row_count()),
        columns_(grid.column_count()),
        cell_of_(rows_ * columns_ + 1),
        place_of_(rows_ * columns_ + 1, -1) {
    const i32 outside = rows_ * columns_;
    const auto at = [&](i32 row, i32 column) {
      const bool inside = row >= 0 && row < rows_ && column >= 0 && column < columns_;
      return inside ? row * columns_ + column : outside;
    };
    for (i32 edge = 0; edge <= rows_; ++edge)
      for (i32 column = 0; column < columns_; ++column)
        if (!grid.rows.sides[edge][column]) cell_of_.merge(at(edge - 1, column), at(edge, column));
    for (i32 edge = 0; edge <= columns_; ++edge)
      for (i32 row = 0; row < rows_; ++row)
        if (!grid.columns.sides[edge][row]) cell_of_.merge(at(row, edge - 1), at(row, edge));
    outside_ = cell_of_.find(outside);
  }

  // The cell that a grid cell belongs to, -1 outside the table.
  i32 cell(i32 row, i32 column) {
    const i32 found = cell_of_.find(row * columns_ + column);
    return found == outside_ ? -1 : found;
  }

  // Blocks of closed cells that lie side by side.
  std::vector<Block> blocks() {
    MERGING_SETS joined(rows_ * columns_);
    for (i32 row = 0; row < rows_; ++row)
      for (i32 column = 0; column < columns_; ++column) {
        if (cell(row, column) < 0) continue;
        const i32 here = row * columns_ + column;
        if (column > 0 && cell(row, column - 1) >= 0) joined.merge(here, here - 1);
        if (row > 0 && cell(row - 1, column) >= 0) joined.merge(here, here - columns_);
      }
    std::vector<Block> all(rows_ * columns_), found;
    for (i32 i = 0; i < rows_ * columns_; ++i)
      if (cell(i / columns_, i % columns_) >= 0) all[joined.find(i)].add(i / columns_, i % columns_);
    std::copy_if(all.begin(), all.end(), std::back_inserter(found), [](const Block& block) { return block.cells > 0; });
    return found;
  }

  // The cells of a block in reading order; nothing when one of them is no rectangle.
  std::vector<Block> cells_in(const Block& block) {
    std::vector<Block> cells;
    for (i32 row = block.row0; row < block.row1; ++row)
      for (i32 column = block.column0; column < block.column1; ++column) {
        i32& place = place_of_[cell(row, column)];
        if (place < 0) place = static_cast<i32>(cells.size()), cells.emplace_back();
        cells[place].add(row, column);
      }
    const bool all_full = std::all_of(cells.begin(), cells.end(), [](const Block& found) { return found.is_full(); });
    return all_full ? cells : std::vector<Block>();
  }

 private:
  i32 rows_, columns_;
  MERGING_SETS cell_of_;
  i32 outside_ = 0;
  std::vector<i32> place_of_;  // of each cell, by its name, among those of its block
};

// The table of a block, with places counted from the block's own corner.
std::shared_ptr<CTable> table_of(const Grid& grid, const Block& block, const std::vector<Block>& cells) {
  const i32 left = grid.columns.edges[block.column0], top = grid.rows.edges[block.row0];
  std::vector<CELL_INFO> infos;
  for (const Block& cell : cells) {
    CELL_INFO& info = infos.emplace_back();
    info.rect = {grid.columns.edges[cell.column0] - left, grid.rows.edges[cell.row0] - top,
                 grid.columns.edges[cell.column1] - left, grid.rows.edges[cell.row1] - top};
    const u8 widths[4] = {grid.columns.sides[cell.column0][cell.row0], grid.rows.sides[cell.row0][cell.column0],
                          grid.columns.sides[cell.column1][cell.row0], grid.rows.sides[cell.row1][cell.column0]};
    for (int side = 0; side < 4; ++side) {
      info.side_width[side] = widths[side];
      info.side_style[side] = widths[side] ? PLAIN_LINE : 0;
    }
  }
  // Edges at which no cell ends are those of a box beside the table.
  const auto edges_of = [&cells](i32 Block::*first, i32 Block::*end, const GridAxis& axis, i32 corner) {
    std::vector<i32> edges;
    for (const Block& cell : cells)
      for (const i32 edge : {cell.*first, cell.*end}) edges.push_back(axis.edges[edge] - corner);
    std::ranges::sort(edges);
    edges.erase(std::ranges::unique(edges).begin(), edges.end());
    return edges;
  };
  std::vector<i32> row_edges = edges_of(&Block::row0, &Block::row1, grid.rows, top);
  std::vector<i32> column_edges = edges_of(&Block::column0, &Block::column1, grid.columns, left);
  return std::make_shared<CTable>(std::move(infos), std::move(row_edges), std::move(column_edges));
}

// Whether a rule between two cells of the block runs on beyond it: the table goes on there, without a frame.
bool runs_on(const GridAxis& axis, i32 first_edge, i32 last_edge, i32 first_piece, i32 end_piece) {
  for (i32 edge = first_edge + 1; edge < last_edge; ++edge) {
    const std::vector<u8>& sides = axis.sides[edge];
    if (first_piece > 0 && sides[first_piece - 1] && sides[first_piece]) return true;
    if (end_piece < static_cast<i32>(sides.size()) && sides[end_piece] && sides[end_piece - 1]) return true;
  }
  return false;
}

// Whether there is a box for each letter of a word: three or more in one row, none wider than high.
bool is_comb(const Grid& grid, const std::vector<Block>& cells) {
  constexpr std::size_t LEAST = 3;
  return cells.size() >= LEAST && std::all_of(cells.begin(), cells.end(), [&](const Block& cell) {
           const i32 width = grid.columns.edges[cell.column1] - grid.columns.edges[cell.column0];
           const i32 height = grid.rows.edges[cell.row1] - grid.rows.edges[cell.row0];
           return cell.row0 == cells.front().row0 && cell.row1 == cells.front().row1 && width <= height;
         });
}

// Whether text has room in one cell at most: a frame inside a frame parts the room between them into a ring of cells.
bool is_frame(const Grid& grid, const std::vector<Block>& cells, i32 line_height) {
  return std::ranges::count_if(cells, [&](const Block& cell) {
           const i32 width = grid.columns.edges[cell.column1] - grid.columns.edges[cell.column0];
           const i32 height = grid.rows.edges[cell.row1] - grid.rows.edges[cell.row0];
           return std::min(width, height) >= line_height;
         }) < 2;
}

bool is_in_user_table(const CPage& page, const tagRECT& rect) {
  for (int i = 0; i < page.UserZoneCount(); ++i) {
    const tagRECT common = intersection(page.UserZone(i).rect, rect);
    if (page.UserZone(i).type == WT_TABLE && !common.is_empty() &&
        2 * i64{common.width()} * common.height() > i64{rect.width()} * rect.height())
      return true;
  }
  return false;
}

// A table and the boxes right above or below it, which share nothing but the rule between them. Only the block itself
// when a cell or an upright rule goes on from one row to a wider or narrower one: a corner of the table is missing.
std::vector<Block> stacked_blocks(const Grid& grid, DrawnCells& drawn, const Block& block) {
  std::vector<Block> parts;
  for (i32 row = block.row0; row < block.row1; ++row) {
    Block found;
    for (i32 column = block.column0; column < block.column1; ++column)
      if (drawn.cell(row, column) >= 0) found.add(row, column);
    if (!found.is_full()) return {block};
    Block* above = parts.empty() ? nullptr : &parts.back();
    if (above && above->column0 == found.column0 && above->column1 == found.column1) {
      above->row1 = row + 1, above->cells += found.cells;
      continue;
    }
    for (i32 edge = block.column0; above && edge <= block.column1; ++edge)
      if (grid.columns.sides[edge][row - 1] && grid.columns.sides[edge][row]) return {block};
    for (i32 column = found.column0; above && column < found.column1; ++column)
      if (drawn.cell(row - 1, column) == drawn.cell(row, column)) return {block};
    parts.push_back(found);
  }
  return parts;
}

// A column of boxes with a label beside each: a table of two columns. What is left between two boxes goes to both.
std::optional<CZone> form_of(const CImage* bw, const Grid& grid, const Block& block, i32 line_height) {
  if (!bw || block.column1 - block.column0 > 1) return {};
  const i32 x0 = grid.columns.edges[block.column0], x1 = grid.columns.edges[block.column1];
  std::vector<tagRECT> boxes;
  for (i32 row = block.row0; row < block.row1; ++row)
    if (const i32 top = grid.rows.edges[row], bottom = grid.rows.edges[row + 1]; bottom - top >= line_height)
      boxes.push_back({x0, top, x1, bottom});
  const std::optional<i32> left = find_field_labels(*bw, boxes);
  if (!left) return {};

  constexpr i32 MARGIN = 2;  // pixels
  CZone zone;
  zone.AddRect(std::max(*left - MARGIN, 0), boxes.front().top, x1, boxes.back().bottom);
  const tagRECT& area = zone.rect;
  std::vector<i32> row_edges{0};
  for (std::size_t i = 1; i < boxes.size(); ++i)
    row_edges.push_back((boxes[i - 1].bottom + boxes[i].top) / 2 - area.top);
  row_edges.push_back(area.height());
  const std::vector<i32> column_edges{0, x0 - area.left, area.width()};
  std::vector<CELL_INFO> cells;
  for (std::size_t row = 0; row < boxes.size(); ++row)
    for (const std::size_t column : {0, 1}) {
      CELL_INFO& cell = cells.emplace_back();
      cell.rect = {column_edges[column], row_edges[row], column_edges[column + 1], row_edges[row + 1]};
      for (int side = 0; column == 1 && side < 4; ++side) cell.side_width[side] = 1, cell.side_style[side] = PLAIN_LINE;
    }
  zone.table = std::make_shared<CTable>(std::move(cells), std::move(row_edges), column_edges);
  return zone;
}

void insert_tables(CPage& page, const Grid& grid, i32 line_height) {
  DrawnCells drawn(grid);
  std::vector<Block> blocks;
  for (const Block& block : drawn.blocks()) {
    const std::vector<Block> parts = block.is_full() ? std::vector{block} : stacked_blocks(grid, drawn, block);
    blocks.insert(blocks.end(), parts.begin(), parts.end());
  }
  for (const Block& block : blocks) {
    if (!block.is_full() || runs_on(grid.rows, block.row0, block.row1, block.column0, block.column1) ||
        runs_on(grid.columns, block.column0, block.column1, block.row0, block.row1))
      continue;
    const std::vector<Block> cells = drawn.cells_in(block);
    if (is_frame(grid, cells, line_height) || is_comb(grid, cells)) continue;  // the latter is a field of a form
    CZone zone = form_of(page.GetImage(IMAGE_PAGE_PARSE), grid, block, line_height).value_or(CZone());
    zone.type = WT_TABLE;
    zone.module = ENGINE_MODULE;
    if (!zone.table) {
      zone.AddRect(grid.columns.edges[block.column0], grid.rows.edges[block.row0], grid.columns.edges[block.column1],
                   grid.rows.edges[block.row1]);
      zone.table = table_of(grid, block, cells);
    }
    if (is_in_user_table(page, zone.rect)) continue;
    page.InsertOCRZone(page.OCRZoneCount(), zone);
  }
}

constexpr Axis AXES[] = {HORIZONTAL, VERTICAL};

// An area by its axes: where rules along an axis begin and end, and between which places they stand.
struct Span {
  i32 from, to, first, last;
  Span(const tagRECT& area, Axis axis)
      : from(axis == HORIZONTAL ? area.left : area.top),
        to(axis == HORIZONTAL ? area.right : area.bottom),
        first(axis == HORIZONTAL ? area.top : area.left),
        last(axis == HORIZONTAL ? area.bottom : area.right) {}
  bool crosses(const GridRule& rule) const {
    return rule.at > first && rule.at < last && rule.from < to && rule.to > from;
  }
};

// The frame that a zone's rules draw, when it fills most of the zone and none of them runs on beyond it.
std::optional<tagRECT> frame_inside(const Rules& page_rules, const tagRECT& zone, i32 reach) {
  Rules rules;
  for (const Axis axis : AXES)
    std::ranges::copy_if(page_rules[axis], std::back_inserter(rules[axis]),
                         [span = Span(zone, axis)](const GridRule& rule) { return span.crosses(rule); });
  if (rules[HORIZONTAL].size() < 2 || rules[VERTICAL].size() < 2) return std::nullopt;
  const auto [top, bottom] = std::ranges::minmax(rules[HORIZONTAL], {}, &GridRule::at);
  const auto [left, right] = std::ranges::minmax(rules[VERTICAL], {}, &GridRule::at);
  const tagRECT frame{left.at, top.at, right.at, bottom.at};
  if (2 * frame.width() < zone.width() || 2 * frame.height() < zone.height()) return std::nullopt;
  for (const Axis axis : AXES) {
    const Span span(frame, axis);
    i32 drawn_first = 0, drawn_last = 0;  // of its two sides along the axis
    for (const GridRule& rule : rules[axis]) {
      if (rule.from < span.from - reach || rule.to > span.to + reach) return std::nullopt;
      if (rule.at <= span.first + reach) drawn_first += rule.to - rule.from;
      if (rule.at >= span.last - reach) drawn_last += rule.to - rule.from;
    }
    if (100 * std::min(drawn_first, drawn_last) < COVERED_PERCENT * (span.to - span.from)) return std::nullopt;
  }
  return frame;
}

// The rules inside a zone, and the zone's own sides. Who draws a zone by hand leaves some room around the table: its
// frame stands for the zone's sides, and so does a rule too near to them for a row of text.
Rules rules_inside(const Rules& page_rules, const tagRECT& zone, i32 reach) {
  tagRECT table{zone.left + reach, zone.top + reach, zone.right - reach, zone.bottom - reach};
  if (const std::optional<tagRECT> frame = frame_inside(page_rules, zone, reach)) table = *frame;
  Rules inside;
  for (const Axis axis : AXES) {
    const Span all(zone, axis), inner(table, axis);
    const auto end_of = [&](i32 place) {
      return place <= inner.from + reach ? all.from : place >= inner.to - reach ? all.to : place;
    };
    inside[axis] = {{all.first, all.from, all.to, 0}, {all.last, all.from, all.to, 0}};
    for (const GridRule& rule : page_rules[axis])
      if (all.crosses(rule) && rule.at > inner.first + reach && rule.at < inner.last - reach)
        inside[axis].push_back({rule.at, end_of(rule.from), end_of(rule.to), rule.width});
  }
  return inside;
}

// The tables that the user has drawn a zone around stay, whatever rules there are in them.
void insert_user_tables(CPage& page) {
  for (int i = 0; i < page.UserZoneCount(); ++i) {
    CZone zone = page.UserZone(i);
    if (zone.type != WT_TABLE) continue;
    zone.module = ENGINE_MODULE;
    zone.user_zone = zone.order = i;
    zone.zflags |= ZONE_FROM_USER;
    page.InsertOCRZone(page.OCRZoneCount(), zone);
  }
}

}  // namespace

RECERR FindGriddedTables(CPage& page, u32 /*descriptor*/, bool) {
  const i32 reach = reach_of(page), line_height = part_of_inch(page, SMALLEST_LINE);
  insert_user_tables(page);
  for (const Rules& group : touching_groups(rules_of(page), reach)) {
    Grid grid(group, reach, line_height);
    if (grid.empty()) continue;
    grid.complete(page.GetImage(IMAGE_PAGE_PARSE), reach);
    grid.part_tables(page.GetImage(IMAGE_PAGE_PARSE), line_height, reach);
    grid.add_dark_first_row(page.GetImage(IMAGE_PAGE_PARSE), line_height);
    insert_tables(page, grid, line_height);
  }
  return ERR_OK;
}

RECERR TableParse(CPage& page, bool) {
  const i32 reach = reach_of(page), line_height = part_of_inch(page, SMALLEST_LINE);
  const Rules page_rules = rules_of(page);
  for (int i = 0; i < page.OCRZoneCount(); ++i) {
    CZone& zone = page.OCRZone(i);
    if (zone.type != WT_TABLE || zone.table) continue;
    const Grid grid(rules_inside(page_rules, zone.rect, reach), reach, line_height);
    std::vector<Block> cells;
    Block whole;
    if (!grid.empty()) {
      DrawnCells drawn(grid);
      whole = {0, 0, grid.row_count(), grid.column_count(), 0};
      cells = drawn.cells_in(whole);
    }
    if (!cells.empty()) {
      zone.table = table_of(grid, whole, cells);
      continue;
    }
    CELL_INFO all;
    all.rect = {0, 0, zone.rect.width(), zone.rect.height()};
    zone.table =
        std::make_shared<CTable>(std::vector{all}, std::vector{0, all.rect.bottom}, std::vector{0, all.rect.right});
  }
  return ERR_OK;
}

TITLE_SEARCH DecompForTitle = nullptr;
RECERR DecompLocateFast(CPage&, int, int, int) { return ERR_OK; }

RECERR DotTypeDetection(CPage&, int& method, int& value) {
  constexpr int ORDINARY_PRINT = 1;
  method = ORDINARY_PRINT;
  value = 0;
  return ERR_OK;
}

}  // namespace zenk
