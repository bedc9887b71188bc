/*
 * Gives a page seven letters, three of them with code 0, and checks where their end marks land
 * once those are removed and the ends are set anew from the zones.
 */
#include "host/page/recognition.h"

#include <gtest/gtest.h>

#include <vector>

namespace zenk {
namespace {

TEST(RecognitionTest, EndMarksSurviveRemovedLettersAndFollowTheZones) {
  CPage page;
  const struct {
    u16 code, zone, marks;
  } given[] = {{0, 0, MARK_LINE_END},  // nothing before it to take the mark
               {'a', 0, 0},
               {0, 0, MARK_CELL_END},
               {0, 0, MARK_LINE_END | 0x200},  // the direction is no end
               {'b', 0, MARK_ZONE_END | MARK_PAGE_END},
               {'c', 0, 0},
               {'d', 2, MARK_PARAGRAPH_END}};
  for (const auto& g : given) {
    LETTER letter;
    letter.code = g.code, letter.zone = g.zone, letter.marks = g.marks;
    page.GetLetters().AddLetter(&letter);
  }
  PurifyLettersNull("test", page);
  SetMakeUpEOFFlags(page);

  std::vector<u16> marks;
  for (const LETTER& letter : page.GetLetters().letters()) marks.push_back(letter.marks);
  constexpr u16 ZONE = MARK_ZONE_END | MARK_LINE_END | MARK_WORD_END;
  // The a takes over the ends of both removed letters behind it, without 0x200. The b loses its
  // zone and page ends because c follows in the same zone; c and d each close a zone, and d the
  // page.
  EXPECT_EQ(marks,
            (std::vector<u16>{MARK_CELL_END | MARK_LINE_END, 0, ZONE, ZONE | MARK_PARAGRAPH_END | MARK_PAGE_END}));
}

}  // namespace
}  // namespace zenk
