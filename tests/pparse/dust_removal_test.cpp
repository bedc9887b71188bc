/*
 * Checks which outlines remove_dust takes out of a page and when it declines. The fixture builds a
 * region of bare boxes without an image, scatters specks with add_dust, and runs remove(). Results
 * are read from the parent pointers and the region's list of children.
 */
#include "Engine/pparse/clumps/dust_removal.h"

#include <gtest/gtest.h>

#include <random>

#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/region.h"

namespace zenk {
namespace {

constexpr i32 RESOLUTION = 300, WIDTH = 2400, HEIGHT = 3000;

struct DustyPage : testing::Test {
  POLY_LIST tree;
  // The lambda runs while the fixture is built and appends to the tree, so tree must be declared
  // before page.
  POLY_REGN& page = [this]() -> POLY_REGN& {
    auto* region = new POLY_REGN;
    tree.append_at_end(region);
    return *region;
  }();

  POLY_STEP* add(const I2BOX& box) {
    auto* outline = new POLY_STEP;
    outline->box = box;
    outline->area = box.width() * box.height();
    poly_add_child(page, outline);
    return outline;
  }
  void add_dust(i32 count, const I2BOX& where) {
    // A fixed seed and a plain remainder put the specks in the same places with every standard
    // library, which uniform_int_distribution would not promise.
    std::mt19937 random(1);
    for (i32 i = 0; i < count; ++i) {
      const i32 x = where.x0 + static_cast<i32>(random() % static_cast<u32>(where.width()));
      const i32 y = where.y0 + static_cast<i32>(random() % static_cast<u32>(where.height()));
      add({x, y, x + 2, y + 2});
    }
  }
  bool remove() { return remove_dust(tree, WIDTH, HEIGHT, RESOLUTION); }
  i32 count_in(const I2BOX& box) const {
    i32 count = 0;
    for (const POLY_BASE* node : page.children) count += box.contains(node->box);
    return count;
  }
};

TEST_F(DustyPage, KeepsLettersWithTheirDotsAndPictures) {
  add_dust(20000, {0, 0, WIDTH, HEIGHT});
  const I2BOX picture(1200, 1500, 1800, 2100);  // dots as close as a coarse screen has them
  for (i32 y = picture.y0; y < picture.y1; y += 4)
    for (i32 x = picture.x0; x < picture.x1; x += 4) add({x, y, x + 2, y + 2});
  POLY_STEP* stem = add({300, 310, 304, 330});
  POLY_STEP* dot = add({300, 302, 303, 305});
  POLY_STEP* full_stop = add({313, 325, 318, 330});
  EXPECT_TRUE(remove());
  EXPECT_EQ(stem->parent, &page);
  EXPECT_EQ(dot->parent, &page);
  EXPECT_EQ(full_stop->parent, &page);
  EXPECT_GE(count_in(picture), 150 * 150);
  // Of 22500 picture dots, 20000 specks and 3 marks, fewer than 25500 may remain, so over 17000
  // must go. About 1000 specks fall inside the picture: 600 x 600 pixels at one per 360.
  EXPECT_LT(page.children.size(), 150 * 150 + 3000);  // some dust lies in the picture and at its edge
}

TEST_F(DustyPage, IsOneWithDustAllOverIt) {
  add_dust(10000, {0, 0, WIDTH, HEIGHT / 2});
  EXPECT_FALSE(remove());
  EXPECT_EQ(page.children.size(), 10000);
}

}  // namespace
}  // namespace zenk
