// Text lines of drawn pages, as they come from the host: each is whole, holds no letter of another one, and its
// baseline runs under its letters.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <map>
#include <set>

#include "Engine/blocking/lines/line_clump_links.h"
#include "Engine/blocking/pitch/cell_slicing.h"
#include "Engine/blocking/pitch/pitch_decision.h"
#include "drawn/dot_matrix.h"
#include "drawn/sample_pages.h"
#include "drawn/sample_text.h"
#include "tests/blocking/read_page.h"

namespace zenk {
namespace {

// Sums over several pages, so that limits can be set as shares of all their lines. A line that
// shares a found line with another row counts as broken too.
struct LINE_SCORES {
  std::size_t lines = 0, broken = 0;
  std::vector<f64> baselines;  // how far each letter's lies from the true one
};

// Takes each drawn letter to the clump found at its place and notes which found line holds it. A
// drawn line is good when its letters lead to just one found line and that line holds letters of a
// single row.
void add_scores(const drawn::Page& drawn_page, const drawn::Scan& scan, LINE_SCORES& scores) {
  const drawn::Drawing drawing = drawn::draw(drawn_page, scan);
  const ReadPage page(drawing.bw);
  std::vector<std::set<const BK_LINE*>> found(drawing.lines.size());
  std::map<const BK_LINE*, std::vector<f64>> rows;  // baselines of what was drawn
  for (const drawn::Letter& letter : drawing.letters) {
    const CLUMP* const clump = page.letter_at(letter.box);
    // A lost letter adds nothing, but a line that loses all its letters keeps an empty set and is
    // counted as broken below.
    if (!clump) continue;
    const drawn::Line& line = drawing.lines[letter.line];
    const drawn::Point from = page.seen(line.from), to = page.seen(line.to);
    // The lower limit of 1 keeps the division sound for a line that has hardly any width.
    const f64 x = (clump->box.x0 + clump->box.x1) / 2.0, slope = (to.y - from.y) / std::max(1.0, to.x - from.x);
    found[letter.line].insert(clump->line_link);
    // Height of the letter's true baseline, carried back to x = 0. Letters of one row agree in it
    // wherever they stand, so its spread within a found line tells whether rows were mixed.
    rows[clump->line_link].push_back(from.y - slope * from.x);
    scores.baselines.push_back(std::abs(clump->baseline - (from.y + slope * (x - from.x))));
  }
  scores.lines += found.size();
  for (const auto& lines : found) {
    constexpr f64 ONE_ROW = 10;  // pixels: entries of a table may stand in one line
    const bool is_whole = lines.size() == 1;
    // `lines.begin()` may be read only when the set has an element, so `is_whole` must be tested
    // first.
    const bool is_alone =
        is_whole && std::ranges::max(rows[*lines.begin()]) - std::ranges::min(rows[*lines.begin()]) < ONE_ROW;
    scores.broken += !is_alone;
  }
}

TEST(DrawnLines, AreWholeAndApart) {
  constexpr drawn::Scan CLEAN{.dpi = 300}, DIRTY{.dpi = 300, .skew = 2, .specks = 0.01}, SMALL{.dpi = 150, .skew = -2};
  LINE_SCORES scores;
  for (const drawn::Scan& scan : {CLEAN, DIRTY, SMALL}) {
    add_scores(drawn::columns_page(3), scan, scores);
    add_scores(drawn::letter_page(), scan, scores);
    add_scores(drawn::news_page(), scan, scores);
  }
  // Division of whole numbers: one broken line is allowed for each full 300, and none below that.
  EXPECT_LE(scores.broken, scores.lines / 300);
  std::ranges::sort(scores.baselines);
  // This is the median, so a few letters that lie far off do not decide.
  EXPECT_LT(scores.baselines[scores.baselines.size() / 2], 2);
}

// Pages that lie on their side: two columns, with paragraphs that end in short lines.
TEST(DrawnLines, OfUprightTextAreWhole) {
  for (const drawn::Direction direction : {drawn::Direction::up, drawn::Direction::down}) {
    drawn::Writer writer(3);
    drawn::Text text{.columns = {{60, 50, 460, 330}, {60, 410, 460, 330}}, .direction = direction};
    for (int i = 0; i < 16; ++i) text.paragraphs.push_back({.text = writer.paragraph(2 + i % 3), .font = {.size = 10}});
    drawn::Page drawn_page;
    drawn_page.add(text);
    const drawn::Drawing drawing = drawn::draw(drawn_page);
    const ReadPage page(drawing.bw);
    // Both maps are needed: `found` shows a drawn line that was split or lost, `drawn_lines` a
    // found line that swallowed several drawn ones.
    std::vector<std::set<const BK_LINE*>> found(drawing.lines.size());
    std::map<const BK_LINE*, std::set<i32>> drawn_lines;
    for (const drawn::Letter& letter : drawing.letters)
      if (const CLUMP* const clump = page.letter_at(letter.box)) {
        found[letter.line].insert(clump->line_link);
        drawn_lines[clump->line_link].insert(letter.line);
      }
    const auto broken = std::ranges::count_if(found, [](const auto& lines) { return lines.size() != 1; });
    const auto mixed = std::ranges::count_if(drawn_lines, [](const auto& line) { return line.second.size() > 1; });
    // With few lines on the page, the limit of one bad line below would say little.
    EXPECT_GT(drawing.lines.size(), 50u);
    EXPECT_LE(broken + mixed, 1);
  }
}

// An initial of two lines reaches from the top of the first to the foot of the second, as two letters that touch do.
TEST(DrawnLines, InitialsStayWhole) {
  drawn::Page drawn_page;
  drawn_page.add(
      drawn::Text{.paragraphs = {{.text = "I", .font = {.size = 28}, .align = drawn::Align::left, .leading = 0.75}},
                  .columns = {{60, 57.8, 10, 22}},
                  .clearance = 0});
  drawn_page.add(drawn::Text{.paragraphs = {{.text = PROSE}}, .columns = {{60, 56, 200, 300}}});
  const drawn::Drawing drawing = drawn::draw(drawn_page);
  const ReadPage page(drawing.bw);
  const auto initial = std::ranges::find(drawing.letters, U'I', &drawn::Letter::character);
  ASSERT_NE(initial, drawing.letters.end());
  const CLUMP* const clump = page.letter_at(initial->box);
  ASSERT_TRUE(clump);
  // `letter_at` may find a clump even if the initial was cut where the two lines meet, but such a
  // piece would be lower than the drawn letter.
  EXPECT_EQ(clump->box.height(), initial->box.bottom - initial->box.top);
}

// They are as long and as thick as rules.
TEST(DrawnLines, KeepTheDashesOfHeadlines) {
  const drawn::Font font{.family = "Liberation Sans", .size = 24, .bold = true};
  drawn::Page drawn_page;
  drawn_page.add(
      drawn::Text{.paragraphs = {{.text = "On the third day\u2014", .font = font, .align = drawn::Align::left},
                                 {.text = "the fourth of July\u2014", .font = font, .align = drawn::Align::left},
                                 {.text = PROSE}},
                  .columns = {{60, 56, 300, 300}}});
  const drawn::Drawing drawing = drawn::draw(drawn_page);
  const ReadPage page(drawing.bw);
  for (const drawn::Letter& letter : drawing.letters) {
    if (letter.character != U'\u2014') continue;
    // A dash that was taken for a rule would leave no clump at its place.
    EXPECT_TRUE(page.letter_at(letter.box)) << letter.box.top;
  }
}

// Share of the letters that stand in text of fixed pitch.
f64 share_of_fixed_pitch(std::span<POLY_REGN* const> texts) {
  // The stages run in a fixed order: split the regions by pitch, detect the pitch, slice the
  // clumps, merge. The count walks `texts` and not the subsets, so the merge must come before it.
  // All this changes the regions in place, which some callers rely on.
  for (POLY_REGN* region : texts) lines_take_clumps(*region);
  PITCH_SUBSETS subsets;
  split_regions_by_pitch(texts, subsets);
  detect_fixed_pitch(subsets.regions, 300);
  eggslice_regions(subsets.regions);
  merge_regions_by_pitch(subsets);
  i32 fixed = 0, all = 0;
  for (const POLY_REGN* region : texts)
    for (const LINE_REC* line : region->lines) {
      const i32 letters = blocking_of(*line).clumps.size();
      all += letters;
      if (line_test_flags(*line, LINE_REC::FIXED_PITCH)) fixed += letters;
    }
  // Weighted by letters, so a short line counts for little. Without any letters the result is 0.
  return static_cast<f64>(fixed) / std::max(1, all);
}

TEST(DrawnLines, TypewritingIsToldFromPrint) {
  drawn::Drawing letter = drawn::draw(drawn::letter_page(), {.darkness = 0.8});  // letters touch
  const ReadPage typed(letter.bw);
  // This call also slices touching letters apart in the regions, so the count below must come
  // after it.
  EXPECT_GT(share_of_fixed_pitch(typed.texts), 0.98);
  i32 letters = 0;
  for (const POLY_REGN* region : typed.texts)
    for (const LINE_REC* line : region->lines) letters += blocking_of(*line).clumps.size();
  // The share alone would not show bad cuts. The clumps must also number within 1% of the letters
  // drawn.
  EXPECT_NEAR(letters, static_cast<f64>(letter.letters.size()), 0.01 * static_cast<f64>(letter.letters.size()));

  // Dots that stand apart are joined to letters. Those that touch along a row and not across break and join letters;
  // the gaps between words stay whole cells wide.
  drawn::Page printed;
  drawn::Writer writer(1);
  printed.add(drawn::Text{.paragraphs = {{.text = writer.paragraph(20),
                                          .font = {.family = "Liberation Mono"},
                                          .align = drawn::Align::left}},
                          .columns = {{60, 50, 440, 500}}});
  for (const f64 dot : {0.75, 1.2})
    EXPECT_GT(share_of_fixed_pitch(ReadPage(drawn::dot_matrix(printed, dot)).texts), 0.98) << dot;

  for (const drawn::Page& page : {drawn::columns_page(2), drawn::list_page(), drawn::news_page()})
    EXPECT_LT(share_of_fixed_pitch(ReadPage(drawn::draw(page).bw).texts), 0.01);
}

// Makes what the rows have twice as wide, from the column `left` on.
void double_width(CImage& ink, i32 top, i32 bottom, i32 left) {
  for (i32 y = top; y < bottom; ++y) {
    u8* const row = ink.row(y);
    // The copy is needed because each source lies at or left of its target. With `left` 10, pixel
    // 12 is overwritten before 14 and 15 read it.
    const std::vector<u8> old(row, row + ink.stride);
    for (i32 x = left; x < ink.width; ++x) {
      // Each pair of pixels takes one old pixel: with `left` 10, x 10 and 11 read 10, while 12 and
      // 13 read 11. The highest bit of a byte is its leftmost pixel, so x 10 is bit 0x20 of byte
      // 1.
      const i32 from = left + (x - left) / 2, bit = 0x80 >> x % 8;
      const bool is_ink = old[static_cast<std::size_t>(from / 8)] & 0x80 >> from % 8;
      // White pixels are written as well, or old ink would stay between the widened strokes. What
      // no longer fits at the right is dropped.
      row[x / 8] = static_cast<u8>(is_ink ? row[x / 8] | bit : row[x / 8] & ~bit);
    }
  }
}

// Receipts set their total so. In the cells of the other lines each of its letters would become two.
TEST(DrawnLines, OfDoubleWidthHaveTheirOwnCells) {
  const drawn::Font font{.family = "Liberation Mono", .size = 10};
  drawn::Text rows{.columns = {{40, 30, 260, 200}}};
  for (const char* row :
       {"Wholemeal bread           3.20", "Butter, unsalted          2.85", "Strawberry jam            4.10",
        "Coffee, roasted          11.40", "Sub Total                21.55", "TOTAL 21.55"})
    rows.paragraphs.push_back({.text = row, .font = font, .align = drawn::Align::left});
  drawn::Page page{.width = 320, .height = 200};
  page.add(rows);
  drawn::Drawing receipt = drawn::draw(page);
  // Letters number their lines from 0, hence the 1.
  const auto last_line = [&](const drawn::Letter& letter) { return letter.line + 1 == std::ssize(receipt.lines); };
  i32 top = receipt.bw.height, bottom = 0, left = receipt.bw.width, letters = 0;
  for (const drawn::Letter& letter : receipt.letters)
    if (last_line(letter)) {
      top = std::min(top, letter.box.top), bottom = std::max(bottom, letter.box.bottom);
      left = std::min(left, letter.box.left), ++letters;
    }
  double_width(receipt.bw, top, bottom, left);
  const ReadPage read(receipt.bw);
  // Called for what it does to the regions: it sets the flag and slices the clumps that are
  // checked below.
  share_of_fixed_pitch(read.texts);
  // The total is the lowest line of the page, the one with the largest `y0`.
  const LINE_REC* total = nullptr;
  for (const POLY_REGN* region : read.texts)
    for (const LINE_REC* line : region->lines)
      if (!total || line->box.y0 > total->box.y0) total = line;
  ASSERT_TRUE(total);
  EXPECT_TRUE(line_test_flags(*total, LINE_REC::FIXED_PITCH));
  // `letters` was counted in the drawing before widening, which makes letters wider but no more of
  // them.
  EXPECT_EQ(blocking_of(*total).clumps.size(), letters);
}

// A machine has filled in the form, but its labels are print.
TEST(DrawnLines, LabelsOfAFormAreNoTypewriting) {
  drawn::Page page{.width = 560, .height = 200};
  const char* const fields[][5] = {
      {"1a. EXPORTER (Name and address)", "CALDWELL PUMP CO.", "77 FOUNDRY ST.", "TOLEDO, OHIO", "U.S.A."},
      {"2. DATE OF EXPORTATION", "3-18-79"},
      {"3. BILL OF LADING NO.", "L-40882"}};
  f64 x = 30, typed = 0, all = 0;
  for (const auto& field : fields) {
    f64 y = 30;
    for (const char* text : field) {
      // Fields with fewer than five texts end in null pointers.
      if (!text) continue;
      // Only the first text of a field stands at 30, since `y` grows after each one.
      const bool is_label = y == 30;
      page.add(
          drawn::Text{.paragraphs = {{.text = text,
                                      .font = {is_label ? "Liberation Sans" : "Liberation Mono", is_label ? 7 : 10.0},
                                      .align = drawn::Align::left}},
                      .columns = {{x, y, 160, 16}},
                      .clearance = 0});
      y += is_label ? 10 : 15;
      // Spaces leave no clump, so they must not count here either.
      const auto letters = static_cast<f64>(std::ranges::count_if(std::string(text), [](char c) { return c != ' '; }));
      all += letters;
      if (!is_label) typed += letters;
    }
    x += 170;
  }
  const ReadPage read(drawn::draw(page, {.dpi = 300}).bw);
  // Of the 121 letters 58 are typed, so the share should be about 0.48. Labels taken for
  // typewriting would raise it, and typed lines taken for print would lower it.
  EXPECT_NEAR(share_of_fixed_pitch(read.texts), typed / all, 0.03);
}

}  // namespace
}  // namespace zenk
