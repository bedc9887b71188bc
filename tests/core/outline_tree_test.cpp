/*
 * Checks outlines stored as chains of steps, the tree they form with their holes, and the chop
 * points attached to them. Chains are written as strings of digits, which codes_of turns into
 * codes and digits_of reads back from a stored outline. The tree tests cover what adding a child
 * passes up to its ancestors, the order of visits, very deep nesting, copies, and sums over
 * children. The chop point tests look at sorting and at links, which can be turned down by the
 * point they lead to.
 */
#include <gtest/gtest.h>

#include <numeric>
#include <string>

#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/region.h"

namespace zenk {
namespace {

// A digit is one step: 0 goes right, 1 up, 2 left and 3 down, with rows counted downwards. So
// "3012" goes around a pixel of ink, and "0321" goes the other way, around a hole.
std::vector<u8> codes_of(const std::string& digits) {
  std::vector<u8> codes;
  for (const char c : digits) codes.push_back(static_cast<u8>(c - '0'));
  return codes;
}

std::string digits_of(const POLY_STEP& outline) {
  std::string digits;
  for_each_step(outline, [&](i32, i32, int code) { digits += static_cast<char>('0' + code); });
  return digits;
}

std::string repeated(const std::string& part, int times) {
  std::string all;
  while (times-- > 0) all += part;
  return all;
}

TEST(OutlineTree, AChainIsStoredWithoutStepsThatReturn) {
  const struct {
    const char* what;
    std::string given, kept;
    I2COORD start;
    I2BOX box;
    i32 area;
    bool invalid;
  } cases[] = {
      {"a pixel", "3012", "3012", {0, 0}, {0, 0, 1, 1}, 1, false},
      {"a hole", "0321", "0321", {0, 0}, {0, 0, 1, 1}, -1, false},
      {"a spike in a side",
       "30"
       "02"
       "12",
       "3012",
       {0, 0},
       {0, 0, 1, 1},
       1,
       false},
      {"a spike across the start",
       "03"
       "3012"
       "12",
       "3012",
       {1, 1},
       {1, 1, 2, 2},
       1,
       false},
      {"nothing but a spike", "0022", "", {0, 0}, {0, 0, 0, 0}, 0, true},
      {"nothing", "", "", {0, 0}, {0, 0, 0, 0}, 0, true},
  };
  for (const auto& c : cases) {
    POLY_STEP outline;
    std::vector<u8> codes = codes_of(c.given);
    // The return value is the number of steps kept. Steps that cancel out may also meet across the
    // ends of the chain: in "03301212" the final 1 and 2 undo the initial 0 and 3, so the outline
    // starts at (1, 1), where the spike met the pixel.
    EXPECT_EQ(outline_set_chain(outline, {0, 0}, codes), static_cast<i32>(c.kept.size())) << c.what;
    EXPECT_EQ(digits_of(outline), c.kept) << c.what;
    EXPECT_EQ(outline.start, c.start) << c.what;
    EXPECT_EQ(outline.box, c.box) << c.what;
    EXPECT_EQ(outline.area, c.area) << c.what;
    EXPECT_EQ(poly_test_flag(outline, POLY_INVERSE), c.area < 0) << c.what;
    EXPECT_EQ(poly_test_flag(outline, POLY_INVALID), c.invalid) << c.what;
  }
}

TEST(OutlineTree, ShapeClassTellsStraightFromRaggedOutlines) {
  const struct {
    std::string chain;
    int shape_class;
  } cases[] = {
      {repeated("3", 50) + repeated("0", 50) + repeated("1", 50) + repeated("2", 50), 2},
      {repeated("30", 50) + repeated("1", 50) + repeated("2", 50), 1},   // one side is a staircase
      {repeated("33001100", 50) + "33" + repeated("2", 200) + "11", 0},  // one side is a comb
  };
  for (const auto& c : cases) {
    POLY_STEP outline;
    std::vector<u8> codes = codes_of(c.chain);
    outline_set_chain(outline, {100, 100}, codes);
    EXPECT_EQ(outline.shape_class, c.shape_class) << c.chain;
  }
}

TEST(OutlineTree, WalkerGoesBothWaysAroundTheStart) {
  POLY_STEP outline;
  std::vector<u8> codes = codes_of("333000111222");
  outline_set_chain(outline, {5, 7}, codes);
  OUTLINE_WALKER at(outline);
  // Stepping back from the start undoes the last step, a 2, and so leads to (6, 7) with index 11.
  // Twelve steps forward are a full round to that same place, and one more reaches the start
  // again.
  at.previous();
  EXPECT_EQ((I2COORD{6, 7}), (I2COORD{static_cast<i16>(at.x), static_cast<i16>(at.y)}));
  EXPECT_EQ(at.index, 11);
  for (int i = 0; i < 12; ++i) at.next();
  at.next();
  EXPECT_EQ(at.index, 0);
  EXPECT_EQ(at.x, 5);
  EXPECT_EQ(at.y, 7);
}

TEST(OutlineTree, HeightsAndBoxesRiseToTheRoot) {
  POLY_BASE root;
  auto* a = new POLY_BASE;
  auto* b = new POLY_BASE;
  auto* c = new POLY_BASE;
  c->box = {10, 20, 30, 40};
  // The nodes are linked from the top down, so the last call has to carry the box and the height
  // through every ancestor.
  poly_add_child(root, a);
  poly_add_child(*a, b);
  poly_add_child(*b, c);
  EXPECT_EQ(root.height, 3);
  EXPECT_EQ(root.box, c->box);
  auto* high = new POLY_BASE;
  // One level above 255 would be 256, so the height has to stop at 255 instead of starting again
  // from 0.
  high->height = 255;
  poly_add_child(*b, high);
  EXPECT_EQ(b->height, 255);
  EXPECT_EQ(root.height, 255);
}

TEST(OutlineTree, VisitGoesParentsFirstAndMaySkip) {
  POLY_BASE root;
  root.area = 1;
  POLY_BASE* left = new POLY_BASE;
  POLY_BASE* right = new POLY_BASE;
  poly_add_child(root, left);
  poly_add_child(root, right);
  for (POLY_BASE* parent : {left, left, right}) poly_add_child(*parent, new POLY_BASE);
  i32 number = 0;
  // The numbers are 1 for the root, 2 for left, 3 and 4 for its children, 5 for right and 6 for
  // its child.
  poly_tree_visit(root, [&](POLY_BASE& node) { node.area = ++number; });
  EXPECT_EQ(left->children.back()->area, 4);
  EXPECT_EQ(right->children.back()->area, 6);
  i32 sum = 0;
  poly_tree_visit(root, [&](const POLY_BASE& node) {
    sum += node.area;
    // Returning false keeps the visit out of the node's children, though the node itself has been
    // counted; 3 and 4 are missing from the sum.
    return &node != left;
  });
  EXPECT_EQ(sum, 1 + 2 + 5 + 6);
}

// A page of rings inside rings, or a file, can nest as deeply as it likes.
TEST(OutlineTree, DepthCostsNoStack) {
  auto root = std::make_unique<POLY_STEP>();
  std::vector<u8> codes = codes_of("3012");
  outline_set_chain(*root, {0, 0}, codes);
  POLY_BASE* innermost = root.get();
  // With 300001 levels, a function that called itself once for each would exhaust the stack.
  // Shifting, copying, deleting and summing all have to get by without that.
  for (int i = 0; i < 300000; ++i) {
    auto* child = new POLY_STEP;
    outline_assign(*child, *root);
    child->parent = innermost;
    innermost->children.append_at_end(child);
    innermost = child;
  }
  poly_shift(*root, {3, 4});
  const std::unique_ptr<POLY_STEP> copy = outline_copy(*root);
  // The original goes before the copy is looked at, so the copy cannot lean on any of its nodes.
  root.reset();
  EXPECT_EQ(poly_length_with_children(*copy), 4 * 300001);
  EXPECT_EQ(copy->children.front()->box, I2BOX(3, 4, 4, 5));
}

TEST(OutlineTree, ACopyLinksItsChopPointsAmongEachOther) {
  POLY_STEP source;
  std::vector<u8> codes = codes_of("333000111222");
  outline_set_chain(source, {0, 0}, codes);
  auto* hole = new POLY_STEP;
  codes = codes_of("0321");
  outline_set_chain(*hole, {1, 1}, codes);
  poly_add_child(source, hole);
  CHOP_PT& a = chop_pt_create({0, 1}, 1, false, source, 1, source.chops);
  // An index counts around the outline: with the hole's 4 steps, -4 is the same place as 0.
  CHOP_PT& b = chop_pt_create({1, 1}, -1, false, *hole, -4, hole->chops);
  EXPECT_EQ(b.index, 0);
  chop_pt_set_partner(a, &b, 5);

  const std::unique_ptr<POLY_STEP> copy = outline_copy(source);
  const POLY_STEP* copied_hole = as_outline(copy->children.front());
  ASSERT_EQ(copy->chops.size(), 1);
  EXPECT_EQ(copy->chops.front()->outline, copy.get());
  // The partners belong to different outlines of the tree, so a copied link must lead to the copy
  // of the other point, while the source keeps its own links.
  EXPECT_EQ(copy->chops.front()->partner, copied_hole->chops.front());
  EXPECT_EQ(copied_hole->chops.front()->partner, copy->chops.front());
  EXPECT_EQ(a.partner, &b);
}

TEST(OutlineTree, ChopPointsOfSeveralOutlinesSortByFirstAppearance) {
  POLY_STEP outlines[2];
  std::vector<u8> codes = codes_of("33001122");
  for (POLY_STEP& outline : outlines) outline_set_chain(outline, {0, 0}, codes);
  for (const int first : {0, 1}) {
    // The outline met first in the list comes first, and its points are ordered by index: 2 and 6,
    // then the other outline's 3. Swapping the outlines shows that their place in memory plays no
    // part.
    OWNED_DLIST<CHOP_PT> list;
    chop_pt_create({}, 0, false, outlines[first], 6, list);
    chop_pt_create({}, 0, false, outlines[1 - first], 3, list);
    chop_pt_create({}, 0, false, outlines[first], 2, list);
    list.sort(compare_chop_outline_index(list));
    std::string order;
    for (const CHOP_PT* chop : list) order += std::to_string(chop->index);
    EXPECT_EQ(order, "263");
  }
}

TEST(OutlineTree, ACostlierLinkLeavesThePartnerAlone) {
  CHOP_PT a, b, c;
  chop_pt_set_partner(a, &b, 5);
  // At an equal cost b keeps the partner it has, while c still points to b. Only the lower cost of
  // 4 wins b over.
  chop_pt_set_partner(c, &b, 5);
  EXPECT_EQ(b.partner, &a);
  EXPECT_EQ(c.partner, &b);
  chop_pt_set_partner(c, &b, 4);
  EXPECT_EQ(b.partner, &c);
  EXPECT_EQ(chop_pt_pair_kind(c), 0);

  chop_pt_set_next(a, &b, 3);
  chop_pt_set_next(c, &b, 3);
  // Both links are counted, including the one that b does not answer, and withdrawing a link takes
  // it off the count.
  EXPECT_EQ(b.incoming, 2);
  EXPECT_EQ(b.next_chop, &a);
  chop_pt_set_next(a, nullptr, 0);
  EXPECT_EQ(b.incoming, 1);
}

TEST(OutlineTree, PerimeterCountsHolesByTheRootOfTheirNumber) {
  POLY_STEP outline;
  std::vector<u8> codes = codes_of(repeated("3", 40) + repeated("0", 40) + repeated("1", 40) + repeated("2", 40));
  outline_set_chain(outline, {0, 0}, codes);
  EXPECT_EQ(outline_perimeter_with_holes(outline), 160);
  for (const int side : {1, 4, 4, 4, 4}) {
    auto* hole = new POLY_STEP;
    codes = codes_of(repeated("0", side) + repeated("3", side) + repeated("2", side) + repeated("1", side));
    outline_set_chain(*hole, {2, 2}, codes);
    poly_add_child(outline, hole);
  }
  // The four larger holes have 16 steps each, 64 together, which are divided by the root of 4,
  // giving 160 + 32 = 192.
  EXPECT_EQ(outline_perimeter_with_holes(outline), 160 + 64 / 2);  // the single pixel is a speck
  EXPECT_EQ(poly_area_with_children(outline), 1600 - 1 - 64);
  EXPECT_EQ(poly_area_with_children_b(outline, 1), 1600 - 64);
}

TEST(OutlineTree, ColoursOfANode) {
  POLY_BASE node;
  EXPECT_EQ(poly_color(node), POLY_NO_COLOR);
  // The same node is used throughout, so each colour must replace the one before, and the last
  // must clear the flag that 0 had set.
  for (const i32 colour : {7, 255, POLY_MIXED_COLOR, 0, POLY_NO_COLOR}) {
    poly_set_color(node, colour);
    EXPECT_EQ(poly_color(node), colour);
    EXPECT_EQ(poly_test_flag(node, POLY_COLOR), colour < POLY_NO_COLOR);
  }
  poly_set_color(node, 300);
  EXPECT_EQ(poly_color(node), POLY_NO_COLOR);
}

TEST(OutlineTree, HeightsAreSetFromBelow) {
  POLY_STEP root;
  auto* leaf = new POLY_STEP;
  auto* chain = new POLY_STEP;
  root.children.append_at_end(leaf);
  root.children.append_at_end(chain);
  leaf->height = 9;
  POLY_BASE* node = chain;
  for (i32 i = 0; i < 199; ++i) {
    node->children.append_at_end(new POLY_STEP);
    node = node->children.front();
  }
  // The returned height is the true one, 200, whereas the stored ones stop at 127. The leaf's old
  // 9 must be replaced by 0, as it has no children.
  EXPECT_EQ(set_outline_heights(root), 200);
  EXPECT_EQ(root.height, 127);
  EXPECT_EQ(leaf->height, 0);
  i32 height = 199;
  // The loop ends because front() gives null for the last node, which has no children.
  for (node = chain; node; node = node->children.front(), --height) EXPECT_EQ(node->height, std::min(height, 127));
}

}  // namespace
}  // namespace zenk
