// The steps of the vote. Each goes over groups of lines in their order along, and changes those of the page.
#include "Engine/linevote/line_voter.h"
#include "thresholds/layer_thresholds.h"

namespace zenk {

namespace {

bool is_of_page(const VOTER_LINE& l) { return l.state == VOTER_LINE::OF_PAGE; }

}  // namespace

// --- Lines of the page that the engine has seen beside them ---

void CLineVoter::MovePageLines(GROUPS& groups) {
  // A page line stays where it is when an engine line overlaps it in its own group. Otherwise the
  // nearest group that shares some of its length is tried on each side, and the line is replaced
  // by the copies that moved_onto yields, which can be one on either side.
  for (std::size_t g = 0; g < groups.size(); ++g)
    for (std::size_t i = 0; i < groups[g].size();) {
      const VOTER_LINE line = groups[g][i];
      const auto from =
          groups[g].begin() + static_cast<std::ptrdiff_t>(i == 0 ? std::min<std::size_t>(1, groups[g].size()) : i - 1);
      // The search starts one line back, since a line that began earlier may still reach over this
      // one.
      const bool is_confirmed = std::any_of(from, groups[g].end(), [&](const VOTER_LINE& l) {
        return !is_of_page(l) && overlap_along(l.line, line.line);
      });
      if (!is_of_page(line) || is_confirmed) {
        ++i;
        continue;
      }
      // Groups stand by their place across: only those within the line's width can hold what lies under it.
      const i32 reach = line.line.width + std::abs(line.line.y2 - line.line.y1) + millimetre();
      bool is_moved = false;
      for (const int way : {-1, 1}) {
        for (std::ptrdiff_t other = static_cast<std::ptrdiff_t>(g) + way; other >= 0 && other < std::ssize(groups);
             other += way) {
          GROUP& group = groups[static_cast<std::size_t>(other)];
          // Groups emptied by earlier moves are still in the list, and front() on them would be
          // undefined.
          if (group.empty()) continue;
          if (std::abs(group.front().line.y1 - line.line.y1) > reach) break;
          if (group.front().line.x1 >= line.line.x2 || group.back().line.x2 <= line.line.x1) continue;
          if (const std::optional<VOTER_LINE> copy = moved_onto(group, line)) {
            const auto place = std::find_if(group.rbegin(), group.rend(),
                                            [&](const VOTER_LINE& l) { return l.line.x1 >= line.line.x1; });
            if (place != group.rend()) group.insert(std::prev(place.base()), *copy), is_moved = true;
          }
          // Only the first group that shares a stretch with the line is asked, whether or not it
          // takes the line.
          break;
        }
      }
      if (is_moved)
        groups[g].erase(groups[g].begin() + static_cast<std::ptrdiff_t>(i));
      else
        ++i;
    }
  // Done last, because erasing a group within the loops would shift the indices g and other.
  std::erase_if(groups, [](const GROUP& group) { return group.empty(); });
}

// The line where the engine's lines of the group have it, as wide as these; nothing when they do not lie under it.
std::optional<VOTER_LINE> CLineVoter::moved_onto(const GROUP& group, const VOTER_LINE& l) const {
  const LINE_EQUATION equation(l.line);
  const auto place = [&equation](i32 along) { return std::max(static_cast<i32>(equation.at(along) + 0.5), 0); };
  const i32 half = l.line.width / 2;
  i32 widths = 0, count = 0, at_start = 0, at_end = 0;
  for (const VOTER_LINE& other : group) {
    const RLINE& o = other.line;
    if (o.x1 >= l.line.x2) break;
    if (is_of_page(other)) {
      // Another page line already covers part of this stretch, so moving here would put two on top
      // of each other.
      if (o.x2 > l.line.x1) return std::nullopt;
      continue;
    }
    // An engine line that sticks out at either end is taken for a different rule, and the move is
    // given up.
    if (o.x1 < l.line.x1 || o.x2 > l.line.x2) return std::nullopt;
    const i32 start = o.y1 - place(o.x1), end = o.y2 - place(o.x2);
    // One end within half the width is enough. With width 6, shifts of 2 and 5 still count, shifts
    // of 4 and 5 do not.
    if (std::abs(start) > half && std::abs(end) > half) continue;
    // The start follows the first engine line that fits and the end the last one, so the copy may
    // lean differently from the original. Its extent along stays as it was.
    if (count == 0) at_start = start;
    at_end = end;
    widths += o.width;
    ++count;
  }
  if (count == 0) return std::nullopt;
  VOTER_LINE copy = l;
  copy.line.y1 += at_start;
  copy.line.y2 += at_end;
  // Mean width, rounded: widths 3 and 4 give (14 + 2) / 4 = 4.
  copy.line.width = static_cast<u16>((2 * widths + count) / (2 * count));
  return copy;
}

// --- Thick lines that are boxes around a line of text ---

void CLineVoter::SplitThickLines(int direction) {
  constexpr i32 THICK = 20;
  constexpr f64 TEXT = 0.6 / 25.4;  // of both resolutions: 1.2 mm
  const i32 least = textual_pdf_ ? 0 : static_cast<i32>((dpi_.cx + dpi_.cy) * TEXT);
  GROUPS& groups = table_[direction];
  GROUPS edges;
  for (GROUP& group : groups)
    for (std::size_t i = 0; i < group.size();) {
      const RLINE line = group[i].line;
      if (!is_of_page(group[i]) || line.width < THICK) {
        ++i;
        continue;
      }
      const LINE_EQUATION equation(line);
      const i32 half = line.width / 2;
      // The smallest room above and below the words is sought, so both start from a large value.
      f64 before = size_.cy, after = size_.cy;
      bool holds_all = true, holds_text = false;
      for (const tagRECT& word : words_[direction]) {
        const f64 left = equation.at(word.left), right = equation.at(word.right);
        if (line.x1 > word.right || line.x2 < word.left || (left < word.top && right < word.top) ||
            (left > word.bottom && right > word.bottom))
          continue;
        // One pixel of slack on either side: a line of width 30 at 100 holds words from 84 to 116.
        // A single word that pokes out keeps the line whole.
        const auto holds = [&](f64 at) { return at - half - 1 <= word.top && at + half + 1 >= word.bottom; };
        if (!holds(left) || !holds(right)) {
          holds_all = false;
          break;
        }
        before = std::min(before, word.top - (left - half - 1));
        after = std::min(after, left + half + 1 - word.bottom);
        // At least one word must exceed the least size both ways; specks alone do not make a thick
        // line a box.
        holds_text |= word.width() > least && word.height() > least;
      }
      if (!holds_all || !holds_text) {
        ++i;
        continue;
      }
      // As thick as the lines that cross it, as far as the text leaves room.
      f64 mean = 0;
      const std::vector<LINE_CROSSING> crossings = ComputeCrossings(line, direction);
      for (const LINE_CROSSING& c : crossings) mean += c.width;
      if (!crossings.empty()) mean /= static_cast<f64>(crossings.size());
      // For a room of 10, no crossing lines give 5, a mean of 4 gives 4, and a mean of 14 gives 9.
      // The result is at least 1, even without room.
      const auto width_in = [mean](f64 room) {
        const i32 width = mean == 0     ? static_cast<i32>(room) / 2
                          : mean > room ? static_cast<i32>(room - 1)
                                        : static_cast<i32>(mean);
        return std::max(width, 1);
      };
      VOTER_LINE first = group[i], last = group[i];
      first.line.width = static_cast<u16>(width_in(before));
      last.line.width = static_cast<u16>(width_in(after));
      // Moves the centres so that the outer edges stay in place. A line of width 30 at 100 with
      // new widths of 4 gives centres at 87 and 113.
      const i32 to_first = first.line.width / 2 - half, to_last = half - last.line.width / 2;
      first.line.y1 += to_first, first.line.y2 += to_first;
      last.line.y1 += to_last, last.line.y2 += to_last;
      // Collected apart, since adding to the groups here could invalidate the loop over them.
      edges.push_back({first});
      edges.push_back({last});
      group.erase(group.begin() + static_cast<std::ptrdiff_t>(i));
    }
  if (edges.empty()) return;
  // Must come before the sort, whose key reads the front of each group.
  std::erase_if(groups, [](const GROUP& group) { return group.empty(); });
  std::ranges::move(edges, std::back_inserter(groups));
  // Restores the order across, which MovePageLines relies on when it stops at the first group out
  // of reach.
  std::ranges::stable_sort(groups, {}, [](const GROUP& g) { return std::pair(g.front().line.y1, g.front().line.x2); });
}

// --- Ends ---

void CLineVoter::AdjustPageLineEnds(GROUP& group) const {
  const i32 near = millimetre();
  for (std::size_t i = 0; i < group.size(); ++i) {
    if (!is_of_page(group[i]) || group[i].line.width == 0) continue;
    RLINE& line = group[i].line;
    const auto own = group.begin() + static_cast<std::ptrdiff_t>(i);
    // A line that ends within the reach of an earlier page line is left alone.
    if (std::any_of(group.begin(), own, [&](const VOTER_LINE& l) { return is_of_page(l) && l.line.x2 > line.x2; }))
      continue;

    // Goes back over the engine lines directly before, up to the previous page line. Each step
    // compares with the new start: with near at 11, a line from 100 takes on 40 to 95 and then 0
    // to 35, and starts at 0.
    for (std::size_t k = i; k-- > 0 && !is_of_page(group[k]);) {
      const RLINE& before = group[k].line;
      if (line.x1 - before.x2 < near && before.x1 < line.x1) line.x1 = before.x1, line.y1 = before.y1;
    }

    const auto is_next = [](const VOTER_LINE& l) { return is_of_page(l); };
    const auto next = std::find_if(own + 1, group.end(), is_next);
    for (std::size_t k = i; k-- > 0;) {
      const RLINE& before = group[k].line;
      // An engine line that would carry the end up to the next page line is not used here; joining
      // the two is left to the steps below, which also compare styles.
      const bool runs_into_next = next != group.end() && before.x2 >= next->line.x1;
      if (!is_of_page(group[k]) && before.x2 > line.x2 && !runs_into_next) line.x2 = before.x2, line.y2 = before.y2;
    }
    // Worn rules come in pieces: over small gaps the engine's lines lead to the page's next one.
    i32 x = line.x2, y = line.y2;
    // x moves on with each piece, so a gap is measured from the furthest end so far and many small
    // gaps can be bridged in a row.
    for (auto l = own + 1; l != next; ++l)
      if (l->line.x1 - x < near && l->line.x2 > x) x = l->line.x2, y = l->line.y2;
    const bool reaches_next = next != group.end() && next->line.x1 - x < near && next->line.style == line.style;
    if (reaches_next && next->line.x2 > x) x = next->line.x2, y = next->line.y2;
    if (x > line.x2) line.x2 = x, line.y2 = y;
    if (reaches_next) {
      group.erase(next);
      // Stays on the same line, now longer. At i == 0 the unsigned index wraps, and the loop's
      // increment brings it back to 0.
      --i;  // it may reach the one after that
    }
  }
}

// --- Lines that the engine alone has seen ---

void CLineVoter::AddEngineLines(GROUP& group, int direction) const {
  constexpr u32 UNDERLINE = 2, DASHED = 3, DOTTED = 4;
  const i32 near = millimetre();
  // Thresholds are in inches and become pixels with the resolution along the line: 0.5 inch at 300
  // dpi is 150. Styles other than dashed and dotted use the solid limits.
  const auto least_length = [&](u32 style) {
    const bool is_level = direction == LEVEL;
    const f32 inches = style == DASHED   ? (is_level ? f32{postprocess_Lines_MinLengths_Dashed_Horizontal}
                                                     : f32{postprocess_Lines_MinLengths_Dashed_Vertical})
                       : style == DOTTED ? (is_level ? f32{postprocess_Lines_MinLengths_Dotted_Horizontal}
                                                     : f32{postprocess_Lines_MinLengths_Dotted_Vertical})
                                         : (is_level ? f32{postprocess_Lines_MinLengths_Solid_Horizontal}
                                                     : f32{postprocess_Lines_MinLengths_Solid_Vertical});
    return static_cast<i32>(inches * static_cast<f32>(is_level ? dpi_.cx : dpi_.cy));
  };
  // Starts below 0, so that a line beginning at 0 is not taken as covered.
  i32 covered = -1;  // up to here the page has lines
  for (std::size_t i = 0; i < group.size();) {
    const RLINE first = group[i].line;
    if (is_of_page(group[i])) {
      covered = std::max(covered, first.x2);
      ++i;
      continue;
    }
    if (first.x1 < covered) {
      ++i;
      continue;
    }
    const auto next_of_page = std::find_if(group.begin() + static_cast<std::ptrdiff_t>(i), group.end(), is_of_page);
    RLINE line = first;
    std::size_t k = i;
    for (; k < group.size() && !is_of_page(group[k]); ++k) {
      const RLINE& piece = group[k].line;
      if (k > i && piece.x1 - line.x2 > near) break;
      const bool runs_into_next = next_of_page != group.end() && next_of_page->line.x1 < piece.x2;
      // A later piece that would run into the next page line is skipped without ending the run.
      // The first piece is taken whole.
      if (k > i && piece.x2 > line.x2 && runs_into_next) continue;
      // The end and width come from the piece that reaches furthest; style, kind and colour remain
      // those of the first.
      if (piece.x2 >= line.x2) line.x2 = piece.x2, line.y2 = piece.y2, line.width = piece.width;
    }
    line.extra = 0;
    const bool is_underline = direction == LEVEL && line.kind == UNDERLINE;
    if (length_of(line) >= least_length(line.style) && !is_underline) {
      // Marked as the page's, because only such lines reach it. The engine's pieces stay in the
      // group behind the new line.
      group.insert(group.begin() + static_cast<std::ptrdiff_t>(i), {line, VOTER_LINE::OF_PAGE});
      covered = line.x2;
      // The insertion moved the pieces up by one: with i = 2 and k = 5 they now stand at 3 to 5,
      // and 6 is the next unseen line.
      i = k + 1;
    } else {
      // Only the first piece is given up; the next one starts a run of its own.
      ++i;
    }
  }
}

}  // namespace zenk
