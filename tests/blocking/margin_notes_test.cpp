/*
 * Builds one text region of eight short lines, puts a wide or tall box before the first letters of
 * some lines, and runs remove_margin_notes over it. What is checked is the number of clumps left
 * in each line. Five means that the note is gone or never was there, six that it stayed.
 */
#include "Engine/blocking/noise/margin_notes.h"

#include <gtest/gtest.h>

#include <vector>

#include "Engine/blocking/records/region_blocking.h"
#include "tests/core/boxed_clumps.h"

namespace zenk {
namespace {

// How many clumps of each line are left, of eight lines of five letters with `notes` before the first of them.
std::vector<i32> clumps_left(const std::vector<I2BOX>& notes) {
  constexpr i16 X_HEIGHT = 10, SPACING = 30, LEFT = 200;
  BOXED_CLUMPS boxed({});
  POLY_REGN& region = boxed.region;
  region.type = TEXT_REGN;
  make_blocking_record(region).med_size = X_HEIGHT;
  // A clump belongs to one list at a time here, so it leaves the list of the region before it
  // joins its line.
  const auto add = [&](LINE_REC& line, const I2BOX& box) {
    CLUMP& clump = boxed.add(box);
    region.clumps.unlink(&clump);
    blocking_of(line).clumps.append_at_end(&clump);
  };
  for (i16 i = 0; i < 8; ++i) {
    LINE_REC& line = *make_text_line(&region).release();
    region.lines.append_at_end(&line);
    const i16 top = static_cast<i16>(100 + i * SPACING);
    // Notes fill the lines from the top, and their heights count from the top of the line: -8 in
    // the third line is 160 - 8 = 152.
    if (i < std::ssize(notes)) {
      const I2BOX& note = notes[static_cast<std::size_t>(i)];
      add(line, {note.x0, static_cast<i16>(top + note.y0), note.x1, static_cast<i16>(top + note.y1)});
    }
    for (i16 x = LEFT; x < LEFT + 60; x += 12)
      add(line, {x, top, static_cast<i16>(x + 10), static_cast<i16>(top + 10)});
  }
  POLY_REGN* const texts[] = {&region};
  remove_margin_notes(texts);
  std::vector<i32> left;
  for (const LINE_REC* line : region.lines) left.push_back(blocking_of(*line).clumps.size());
  return left;
}

TEST(MarginNotes, LeaveTheLinesOfType) {
  EXPECT_EQ(clumps_left({{100, -8, 160, 14}, {90, -10, 150, 12}, {100, -6, 180, 18}}), std::vector<i32>(8, 5));
  // Large figures of a list, and a column of short words.
  EXPECT_EQ(clumps_left({{150, -10, 162, 12}, {150, -10, 162, 12}, {150, -10, 162, 12}}),
            (std::vector<i32>{6, 6, 6, 5, 5, 5, 5, 5}));
  EXPECT_EQ(clumps_left({{100, -4, 160, 10}, {100, -4, 150, 10}, {100, -4, 155, 10}}),
            (std::vector<i32>{6, 6, 6, 5, 5, 5, 5, 5}));
}

}  // namespace
}  // namespace zenk
