// Which of the host's rules are none, and what the others stand for.
#include <gtest/gtest.h>

#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/region.h"
#include "Orvel/finish/page_rules.h"

namespace zenk {
namespace {

class PageRules : public testing::Test {
 protected:
  PageRules() {
    auto* image = new CImage;
    EXPECT_TRUE(image->Create(2000, 2000, 1));
    image->SetParentPage(&page_);
    page_.Attach(IMAGE_PAGE_PARSE, image);
  }
  void add(i32 x1, i32 y1, i32 x2, i32 y2) {
    RLINE rule;
    rule.x1 = x1, rule.y1 = y1, rule.x2 = x2, rule.y2 = y2, rule.width = 2;
    rule.flags = x2 - x1 > y2 - y1 ? RLINE_HORIZONTAL : RLINE_VERTICAL;
    page_.InsertLine(-1, rule);
  }

  CPage page_;
};

TEST_F(PageRules, DoNotLieInLargeLettersAndPictures) {
  POLY_REGN text;
  const auto add_clump = [&text](const I2BOX& box) {
    auto* clump = new CLUMP;
    clump->box = box;
    text.clumps.append_at_end(clump);
  };
  add_clump({100, 100, 160, 160});
  add_clump({300, 100, 361, 160});  // more than a fifth of an inch
  POLY_REGN picture;
  picture.type = PICTURE_REGN;
  vect_set_points(picture, {1000, 1000}, {{0, 500}, {500, 0}, {0, -500}, {-500, 0}});

  add(105, 130, 155, 130);
  add(305, 130, 355, 130);      // a stroke of the large letter
  add(1100, 1200, 1400, 1200);  // in the picture
  add(900, 1300, 1400, 1300);   // runs into it
  add(1300, 1050, 1300, 1450);
  remove_fake_rules(PIXELS(*page_.GetImage(IMAGE_PAGE_PARSE)), {&text}, {&picture});
  ASSERT_EQ(page_.LineCount(), 2);
  EXPECT_EQ(page_.Line(0).x1, 105);
  EXPECT_EQ(page_.Line(1).x1, 900);
}

TEST_F(PageRules, AreToldByTheTextAboveThem) {
  for (int i = 0; i < 5; ++i) {
    LETTER letter;
    letter.code = 'n';
    letter.left = static_cast<u16>(500 + 30 * i), letter.top = 470, letter.width = 25, letter.height = 30;
    letter.baseline = 500;
    if (i == 4) letter.marks = MARK_LINE_END;
    page_.GetLetters().AddLetter(&letter);
  }
  add(500, 506, 645, 506);   // an underline
  add(800, 900, 1200, 900);  // begins at the next one
  add(800, 600, 800, 1200);
  add(560, 472, 560, 498);  // a stroke of a letter
  const std::vector<PAGE_RULE> rules = classify_page_rules(page_);
  ASSERT_EQ(rules.size(), 4u);
  EXPECT_EQ(rules[0].flags, PAGE_RULE::HORIZONTAL | PAGE_RULE::STARTS_UNDER_TEXT | PAGE_RULE::ENDS_UNDER_TEXT);
  EXPECT_EQ(rules[1].flags, PAGE_RULE::HORIZONTAL | PAGE_RULE::LEFT_MEETS);
  EXPECT_EQ(rules[2].flags, PAGE_RULE::VERTICAL | PAGE_RULE::FAKE);
  EXPECT_EQ(rules[3].flags, u32{PAGE_RULE::VERTICAL});
}

}  // namespace
}  // namespace zenk
