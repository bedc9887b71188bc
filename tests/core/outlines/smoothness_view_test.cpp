/*
 * Checks the votes that mark an outline as smooth or rough, the reading of marks from a text file,
 * and the verdicts handed to a drawing callback. Marks are indexed by turn window, with
 * TURN_WINDOWS entries, and the same vector serves for voting, for the file and for drawing.
 */
#include "Core/ocrclass/outlines/smoothness_view.h"

#include <gtest/gtest.h>

#include <cstdio>
#include <fstream>

#include "host/base/strings.h"
#include "tests/core/traced_bitmap.h"
#include "tests/temporary_folder.h"

namespace zenk {
namespace {

std::string lines_of_marks(const std::vector<u8>& marks) {
  std::string text;
  for (std::size_t i = 0; i < marks.size(); ++i) {
    text += marks[i] ? '1' : '0';
    // Fifty marks go on a line, and the line break takes the place of the comma.
    text += i % 50 == 49 ? '\n' : ',';
  }
  return text;
}

TEST(SmoothnessView, EveryStepHasItsWindow) {
  const TRACED traced(bitmap_of(std::vector<std::string>(20, std::string(60, '#'))));
  const POLY_STEP& box = *traced.outlines.at(0);
  std::vector<u8> marks(TURN_WINDOWS);
  marks[0] = 1;  // straight on
  WINDOW_VOTES votes;
  EXPECT_TRUE(outline_turn_window_votes(box, marks, votes, true));
  // The box has 2 * (60 + 20) = 160 steps, with one vote each. Near each of the four corners 8
  // windows contain the turn and are unmarked, which leaves 128 marked.
  EXPECT_EQ(votes.marked + votes.unmarked, 160);
  EXPECT_EQ(votes.unmarked, 4 * 8);
  const TRACED small(bitmap_of(std::vector<std::string>(5, std::string(10, '#'))));
  // An outline of 30 steps is too short to be voted on.
  EXPECT_FALSE(outline_turn_window_votes(*small.outlines.at(0), marks, votes, true));
}

TEST(SmoothnessView, OutlinesAreDrawnByTheMarksOfAFile) {
  std::vector<u8> marks(TURN_WINDOWS);
  for (std::size_t w = 0; w < marks.size(); w += 7) marks[w] = 1;
  const TEMPORARY_FOLDER folder;
  const std::string path = folder.file("turn_window_marks.txt");
  // The unnamed stream closes at the end of the statement, so the text is in the file before it is
  // read.
  std::ofstream(path) << lines_of_marks(marks);
  EXPECT_EQ(read_turn_window_marks(path.c_str()), marks);
  // The line break separates marks like a comma, which puts the last 1 at index 3. Entries that
  // the file doesn't give are 0, and so are all of them once it is gone.
  std::ofstream(path) << "1,0,1\n1\n";
  marks.assign(TURN_WINDOWS, 0);
  marks[0] = marks[2] = marks[3] = 1;
  EXPECT_EQ(read_turn_window_marks(path.c_str()), marks);
  std::remove(path.c_str());
  EXPECT_EQ(read_turn_window_marks(path.c_str()), std::vector<u8>(TURN_WINDOWS));

  // A frame too large to be judged, a bar, a comb and a dot in it.
  std::vector<std::string> rows(600, std::string(600, '.'));
  const auto fill = [&](std::size_t x0, std::size_t y0, std::size_t x1, std::size_t y1, std::size_t step = 1) {
    for (std::size_t y = y0; y < y1; ++y)
      for (std::size_t x = x0; x < x1; x += step) rows[y][x] = '#';
  };
  fill(0, 0, 600, 2), fill(0, 598, 600, 600), fill(0, 0, 2, 600), fill(598, 0, 600, 600);
  fill(20, 20, 200, 40);
  // A solid row with 50 teeth below it, each one pixel wide and 3 high, gives an edge that keeps
  // turning.
  fill(20, 100, 120, 101), fill(20, 101, 120, 104, 2);
  fill(20, 200, 22, 202);
  const TRACED traced(bitmap_of(rows));
  std::vector<SMOOTHNESS> drawn;
  outlines_show_smoothness(traced.list, marks, [&](const POLY_STEP&, SMOOTHNESS s) { drawn.push_back(s); });
  // Three verdicts for the bar, the comb and the dot; the callback isn't called for the frame.
  EXPECT_EQ(drawn, (std::vector{SMOOTHNESS::SMOOTH, SMOOTHNESS::ROUGH, SMOOTHNESS::NOT_JUDGED}));
}

}  // namespace
}  // namespace zenk
