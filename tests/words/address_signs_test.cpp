/*
 * Builds words whose letters have chosen shapes and places, runs settle_address_signs over them
 * and compares the text that comes out. A callback given to CHOSEN_WORDS::add sets up the geometry
 * of a word before the repair looks at it. Most tests pair a case that must change with a close
 * one that must not, so they mark out from both sides where a sign is accepted.
 */
#include "Engine/words/repair/address_signs.h"

#include <gtest/gtest.h>

#include <memory>
#include <vector>

#include "Core/ocrclass/outlines/image_outlines.h"
#include "Core/ocrclass/records/chain_outline.h"
#include "tests/words/lattice.h"

namespace zenk {
namespace {

// Rows grow downwards: the strokes begin at 10, above the x line, and end at 46, a little below
// the baseline.
constexpr i16 BASELINE = 40, X_LINE = 20, TOP = 10, BOTTOM = 46;

// A straight stroke that leans to the right by a part of its height, or to the left.
std::unique_ptr<POLY_STEP> make_stroke(f64 lean) {
  constexpr std::size_t WIDTH = 4;
  constexpr u8 RIGHT = 0, UP = 1, LEFT = 2, DOWN = 3;
  std::vector<u8> codes, back;
  // The outline runs down one side, right along the foot, up the other side and back left along
  // the top. At each row the side is shifted until it has moved by the whole part of |lean| * row:
  // with 0.42 the last row, 35, gives 14.7 and so 14 steps. A positive lean shifts left on the way
  // down, which draws a "/".
  for (i32 row = 0, moved = 0; row < BOTTOM - TOP; ++row) {
    codes.push_back(DOWN), back.push_back(UP);
    for (; moved < static_cast<i32>(std::abs(lean) * row); ++moved)
      codes.push_back(lean > 0 ? LEFT : RIGHT), back.push_back(lean > 0 ? RIGHT : LEFT);
  }
  codes.insert(codes.end(), WIDTH, RIGHT);
  // `back` holds the opposite of each step, and taking it in reverse order retraces the side
  // exactly, so the outline closes.
  codes.insert(codes.end(), back.rbegin(), back.rend());
  codes.insert(codes.end(), WIDTH, LEFT);
  auto outline = std::make_unique<POLY_STEP>();
  outline_set_chain(*outline, {100, TOP}, codes);
  return outline;
}

// The word with such a stroke in the place of one letter.
std::string read(std::u16string_view word, std::size_t at, f64 lean) {
  // The clump gets a bare pointer to the stroke, which therefore has to live until text_after is
  // done.
  const std::unique_ptr<POLY_STEP> stroke = make_stroke(lean);
  CHOSEN_WORDS page;
  page.add(word, [&](LATTICE& letters) {
    for (CLUMP* clump : letters.clumps) clump->baseline = BASELINE, clump->x_line = X_LINE;
    letters.clumps[at]->outlines.push_back(stroke.get());
    letters.clumps[at]->box = stroke->box;
  });
  return page.text_after(settle_address_signs);
}

TEST(AddressSigns, AreStraightSlantedStrokes) {
  // The lean decides, not the letter that was read: an "f" with 0.48 becomes a slash, while the
  // "f" of "life" with 0.35 stays. A lean to the left gives a backslash, and an upright stroke
  // changes nothing.
  EXPECT_EQ(read(u"(etc)apt", 4, 0.42), "(etc/apt ");
  EXPECT_EQ(read(u"Nsection", 0, -0.42), "\\section ");
  EXPECT_EQ(read(u"GNUfLinux", 3, 0.48), "GNU/Linux ");
  EXPECT_EQ(read(u"life", 2, 0.35), "life ");  // in italics
  EXPECT_EQ(read(u"a1", 1, 0), "a1 ");
}

TEST(AddressSigns, UnderscoresFillACell) {
  // The first underscore is 15 wide. With an end of 59 the two cover 29 together and are merged
  // into one; with 86 they cover 56 and both stay.
  const auto read_underscores = [](i16 end) {
    CHOSEN_WORDS page;
    page.add(u"a__b", [end](LATTICE& letters) {
      for (CLUMP* clump : letters.clumps) clump->baseline = BASELINE, clump->x_line = X_LINE;
      letters.clumps[1]->letters.front()->box = {30, 42, 45, 44};
      letters.clumps[2]->letters.front()->box = {45, 42, end, 44};
    });
    return page.text_after(settle_address_signs);
  };
  EXPECT_EQ(read_underscores(59), "a_b ");
  EXPECT_EQ(read_underscores(86), "a__b ");
}

TEST(AddressSigns, ProgramsCloseTheirBrackets) {
  CHOSEN_WORDS page;
  for (const std::u16string_view word : {u"bake[28D;", u"[tooth)", u"[3D", u"[see", u"a[3D]"})
    page.add(word, [](LATTICE&) {});
  // The "D" of "[28D;" stands for "])", and a "[" whose partner is ")" turns into "!". A bracket
  // that is merely left open, as in "[3D", is no reason for a change, nor is one that is already
  // closed.
  EXPECT_EQ(page.text_after(settle_address_signs), "bake[28]); !tooth) [3D [see a[3D] ");
}

// The "H" at index 6 becomes "//" because of what stands before it. The upright stroke lies on the
// "w" after it.
TEST(AddressSigns, FollowTheScheme) { EXPECT_EQ(read(u"https:Hwww", 7, 0), "https://www "); }

TEST(AddressSigns, StandTallInMailAddresses) {
  const auto read_tall = [](std::u16string_view word, i16 top) {
    CHOSEN_WORDS page;
    page.add(word, [top](LATTICE& letters) {
      for (CLUMP* clump : letters.clumps) clump->baseline = BASELINE, clump->x_line = X_LINE;
      // The last clump only marks the end of the word and has no letter, so the loop stops before
      // it. Index 3 is the "e" in the place of the "@".
      for (std::size_t i = 0; i + 1 < letters.clumps.size(); ++i)
        letters.clumps[i]->letters.front()->box.y0 = i == 3 ? top : X_LINE;
    });
    return page.text_after(settle_address_signs);
  };
  // With its top at 10 the letter rises above the x line at 20 and becomes "@"; at 20 it is an
  // ordinary "e". Without an ending like ".org" even the tall one stays.
  EXPECT_EQ(read_tall(u"anneweb.org,", 10), "ann@web.org, ");
  EXPECT_EQ(read_tall(u"anneweb.org,", X_LINE), "anneweb.org, ");
  EXPECT_EQ(read_tall(u"annewebs", 10), "annewebs ");
}

TEST(AddressSigns, LieOnTheLine) {
  const auto read_flat = [](i16 top, i16 width = 16) {
    CHOSEN_WORDS page;
    page.add(u"a-b", [top, width](LATTICE& letters) {
      for (CLUMP* clump : letters.clumps) clump->baseline = BASELINE, clump->x_line = X_LINE;
      // The mark is 3 high. From 42 it lies below the baseline and is an underscore; from 37 and
      // only 4 wide it ends at 40, on the baseline, and is a full stop. At 28 it stays a hyphen in
      // either width.
      letters.clumps[1]->letters.front()->box = {20, top, static_cast<i16>(20 + width), static_cast<i16>(top + 3)};
    });
    return page.text_after(settle_address_signs);
  };
  EXPECT_EQ(read_flat(42), "a_b ");
  EXPECT_EQ(read_flat(28), "a-b ");
  EXPECT_EQ(read_flat(37, 4), "a.b ");
  EXPECT_EQ(read_flat(28, 4), "a-b ");
}

}  // namespace
}  // namespace zenk
