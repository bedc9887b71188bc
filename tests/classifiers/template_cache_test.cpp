/*
 * Checks how letters on a page get the numbers of shared templates. The fixture paints strokes on
 * a blank page and passes records with their boxes to the numbering, which writes an index into
 * each record. Similar shapes must share an index, and boxes that cannot be copied keep 0. The
 * numbering works on a store common to all tests, so the fixture empties it first; the last test
 * uses a small store of its own to watch templates being dropped.
 */
#include "Engine/classifiers/csel/template_cache.h"

#include <gtest/gtest.h>

#include <vector>

#include "Engine/classifiers/records/glyph_template.h"
#include "host/base/log.h"
#include "host/image/image.h"

namespace zenk {
namespace {

class TemplateCache : public testing::Test {
 protected:
  TemplateCache() {
    page.allocate(400, 200, 1, 300, 300);
    tm_clear_templates();
  }
  void paint(i32 left, i32 top, i32 width, i32 height) {
    for (i32 y = top; y < top + height; ++y)
      for (i32 x = left; x < left + width; ++x) *page.image_data(x, y) |= static_cast<u8>(0x80 >> x % 8);
  }
  // An upright stroke with a bar at its foot.
  CPS letter(i32 x, i32 y, i32 stroke = 4) {
    // The box is 12 by 20 for any stroke up to 12 wide, so letters of different strokes differ in
    // ink but not in size.
    paint(x, y, stroke, 20);
    paint(x, y + 16, 12, 4);
    return {.x = static_cast<i16>(x), .y = static_cast<u16>(y), .width = 12, .height = 20, .code = 'L'};
  }
  // Takes the records by value, since the numbering writes into them and the tests use theirs
  // again. The closing END record is added here and its index removed from the result.
  std::vector<i16> indices(std::vector<CPS> records) {
    records.push_back({.x = static_cast<i16>(CPS::END)});
    setTemplIdx2CPS(page, records);
    std::vector<i16> found;
    for (const CPS& record : records) found.push_back(record.template_index);
    found.pop_back();
    return found;
  }
  PIXELS page;
};

TEST_F(TemplateCache, LettersThatLookAlikeShareAnIndex) {
  const CPS first = letter(10, 10), elsewhere = letter(43, 60), thicker = letter(81, 10, 5), other = letter(120, 10, 9);
  const CPS space{.width = 12, .height = 20, .code = CPS::SPACE};
  // The first letters start at different bits of a byte, 10 % 8 = 2 and 43 % 8 = 3, and still
  // share index 1. One more column of stroke is tolerated, five more are not. The space gets 0 and
  // uses up no number.
  EXPECT_EQ(indices({first, elsewhere, space, thicker, other, first}), (std::vector<i16>{1, 1, 0, 1, 2, 1}));
  CPS known = first;
  // An index that is already set is kept.
  known.template_index = 7;
  EXPECT_EQ(indices({known}), std::vector<i16>{7});
  tm_clear_templates();
  EXPECT_EQ(indices({other}), std::vector<i16>{1});
}

TEST_F(TemplateCache, LeavesOutWhatItCannotCopy) {
  const auto box = [](i16 x, u16 y, u16 width, u16 height) {
    return CPS{.x = x, .y = y, .width = width, .height = height, .code = 'a'};
  };
  // Two boxes are too large, two end exactly on the page's edge, as 390 + 10 = 400, and one starts
  // left of it. All five get 0.
  EXPECT_EQ(
      indices({box(0, 0, 192, 20), box(0, 0, 20, 128), box(390, 0, 10, 10), box(0, 190, 10, 10), box(-3, 0, 10, 10)}),
      std::vector<i16>(5));
}

TEST_F(TemplateCache, APageWithinAPageIsAnError) {
  const CPS start{.x = static_cast<i16>(CPS::PAGE_START)}, end{.x = static_cast<i16>(CPS::PAGE_END)};
  EXPECT_NO_THROW(indices({start, end, start}));
  EXPECT_THROW(indices({start, start}), HaltError);
}

TEST_F(TemplateCache, TheLeastRecentlyUsedGoFirst) {
  letter(10, 10), letter(50, 10, 9);
  const auto a = make_glyph_template(page, 10, 10, 12, 20), b = make_glyph_template(page, 50, 10, 12, 20);
  ASSERT_TRUE(a && b);
  // Room for exactly two templates of this size.
  TEMPLATE_STORE store(2 * a->size());
  store.store(*a), store.store(*b);
  // Finding counts as use, so `b` is now the older one and makes room for the third. Its number 2
  // is not given out again.
  ASSERT_EQ(store.find(*a, 7)->index, 1);
  EXPECT_EQ(store.store(*b).index, 3);
  EXPECT_NE(store.find(*a, 7), nullptr) << "it was used last";
  EXPECT_EQ(store.templates().size(), 2u);
}

}  // namespace
}  // namespace zenk
