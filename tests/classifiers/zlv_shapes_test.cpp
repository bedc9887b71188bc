/*
 * Checks the steps that turn a glyph's pixels into what zlv compares, and then the comparing
 * itself. Pictures written as text become images, which are scaled or reworked and then measured
 * as outline and gap features or made into samples with a packed bitmap. Further tests take
 * distances between templates, run a small network, and send networks and trees through a writer
 * and back through a stream. The tests share constant pictures and helpers but no state, so their
 * order does not matter.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>

#include "Engine/classifiers/zlv/records/zlv_state.h"
#include "Engine/classifiers/zlv/shapes/contour_features.h"
#include "Engine/classifiers/zlv/shapes/gap_features.h"
#include "Engine/classifiers/zlv/shapes/image_scaling.h"
#include "Engine/classifiers/zlv/shapes/match_sample.h"
#include "Engine/classifiers/zlv/shapes/network_files.h"
#include "Engine/classifiers/zlv/shapes/template_search.h"
#include "tests/classifiers/zlv_pictures.h"

namespace zenk {
namespace {

using Rows = std::vector<std::string>;

// 8 by 8, with strokes two pixels thick and the opening on the right. It is the same upside down,
// and mirrored it opens on the left.
const Rows LETTER_C{"..#####.", ".##...##", "##......", "##......", "##......", "##......", ".##...##", "..#####."};

Rows solid(std::size_t width, std::size_t height) { return Rows(height, std::string(width, '#')); }

// The size of the target tells zlv_scale_image how far to scale, so the result is made before the
// call.
ZLV_IMAGE scaled(const ZLV_IMAGE& source, i32 width, i32 height) {
  ZLV_IMAGE result(width, height);
  EXPECT_TRUE(zlv_scale_image(source, result));
  return result;
}

TEST(ZlvScaling, KeepsWhatIsMostlyInk) {
  EXPECT_EQ(zlv_rows(scaled(zlv_picture(LETTER_C), 8, 8)), LETTER_C);
  // Each point is 7 by 7 pixels here, so the 56 by 56 image has to shrink back to the very picture
  // it was made from.
  EXPECT_EQ(zlv_rows(scaled(zlv_picture(LETTER_C, 7), 8, 8)), LETTER_C);
  EXPECT_EQ(zlv_rows(scaled(zlv_picture(solid(24, 24)), 12, 12)), solid(12, 12));
  const Rows dot{"...", ".#.", "..."}, larger{".........", ".........", ".........", "...###...", "...###...",
                                              "...###...", ".........", ".........", "........."};
  EXPECT_EQ(zlv_rows(scaled(zlv_picture(dot), 9, 9)), larger);
  // A source without ink gives false and must not touch the target; the one set pixel would show
  // it.
  ZLV_IMAGE unchanged(2, 2);
  unchanged.pixels[3] = 1;
  EXPECT_FALSE(zlv_scale_image(ZLV_IMAGE(5, 5), unchanged));
  EXPECT_EQ(unchanged.pixels[3], 1);
}

TEST(ZlvScaling, NarrowGlyphsKeepTheirBars) {
  // A stem that leans by two pixels, with a foot.
  ZLV_IMAGE stem(40, 60);
  // y / 25 is 0, 1 and 2 down the stem, so its left edge moves from 20 to 19 at row 25 and to 18
  // at row 50, while it stays four pixels wide.
  for (i32 y = 0; y < 60; ++y)
    for (i32 x = 20 - y / 25; x < 24 - y / 25; ++x) stem.row(y)[x] = 1;
  for (i32 y = 57; y < 60; ++y) std::fill_n(stem.row(y), 40, u8{1});
  zlv_rework_narrow_glyph(stem);
  EXPECT_LT(stem.height, 30);
  const Rows rows = zlv_rows(stem);
  // The height falls from 60 to below 30, yet the foot keeps its three full rows: it is not
  // thinned along with the stem.
  EXPECT_EQ(std::count(rows.begin(), rows.end(), std::string(stem.width, '#')), 3);
  std::vector<std::size_t> starts;
  // Leaves out the three rows of the foot, which start at the left edge and would hide how far the
  // stem still leans.
  for (std::size_t i = 0; i + 3 < rows.size(); ++i) starts.push_back(rows[i].find('#'));
  EXPECT_LE(*std::ranges::max_element(starts) - *std::ranges::min_element(starts), 1u) << testing::PrintToString(rows);
}

TEST(ZlvFeatures, AnOutlineFillsTheCellsThatItRunsThrough) {
  std::array<u8, ZLV_BASE_FEATURES> features{};
  ASSERT_TRUE(zlv_base_features(zlv_picture(solid(10, 10)), features));
  // The outline of a 10 by 10 block has 4 * 10 - 4 = 36 pixels.
  EXPECT_EQ(features.back(), 92);  // 36 pixels around 10 rows
  // The features lie as 3 by 3 cells of 8 directions each: cell (1, 2) begins at 24 + 16 = 40. A
  // solid block has outline in the outer cells and none in the middle one.
  const auto cell = [&](int row, int column) {
    const auto begin = features.begin() + 24 * row + 8 * column;
    return std::accumulate(begin, begin + 8, 0);
  };
  EXPECT_EQ(cell(1, 1), 0);
  for (const auto& [row, column] : {std::pair{0, 1}, {1, 0}, {1, 2}, {2, 1}}) EXPECT_GT(cell(row, column), 0);
  // Row 0, column 1, direction 0. The bottom edge below is direction 4, the opposite one, because
  // the walk around the block comes back there.
  EXPECT_GT(features[8 * 1 + 0], 0);   // to the right along the top
  EXPECT_GT(features[48 + 8 + 4], 0);  // to the left along the bottom
  EXPECT_TRUE(zlv_base_features(zlv_picture({"#", "#"}), features));
  EXPECT_FALSE(zlv_base_features(ZLV_IMAGE(20, 20), features));
  Rows specks;
  // Five rows of five blocks, each 6 by 6 with a blank between them: 5 * 6 + 4 = 34 pixels wide.
  for (int i = 0; i < 5; ++i) {
    for (int y = 0; y < 6; ++y) specks.push_back("######.######.######.######.######");
    specks.push_back(std::string(34, '.'));
  }
  EXPECT_FALSE(zlv_base_features(zlv_picture(specks), features));  // 25 pieces are no letter
}

TEST(ZlvFeatures, BaysShowWhereTheyOpen) {
  std::array<u8, ZLV_FEATURES> features;
  const auto gaps = [&](const Rows& rows) {
    EXPECT_TRUE(zlv_make_feature_vector(zlv_picture(rows, 4), features));
    // The 18 gap values follow the base features, 9 for each side. A solid block has no bay, so
    // they are all 0.
    return std::vector<int>(features.begin() + ZLV_BASE_FEATURES, features.end());
  };
  EXPECT_EQ(gaps(solid(10, 10)), std::vector<int>(18, 0));
  Rows mirrored = LETTER_C;
  for (std::string& row : mirrored) std::ranges::reverse(row);
  const auto open_right = gaps(LETTER_C), open_left = gaps(mirrored);
  // The first half of the walk goes down the right side, the second one up the left side.
  const auto deepest = [](const std::vector<int>& bins) { return std::ranges::max_element(bins) - bins.begin(); };
  // Bins 0 to 8 belong to the right side and 9 to 17 to the left, so mirroring the letter has to
  // move the deepest bay to the other half.
  EXPECT_LT(deepest(open_right), 5);
  EXPECT_GE(deepest(open_left), 9);
  EXPECT_GT(std::ranges::max(open_right), 100);
}

TEST(ZlvFeatures, AnyImageIsMeasured) {
  // Slopes, single rows and stray pixels: no ray may leave the image.
  u32 random = 1;
  // Takes the upper 16 bits, since the lowest bits of such a generator repeat after a few steps.
  // The fixed start gives the same images in each run.
  const auto next = [&] { return random = random * 1664525 + 1013904223, random >> 16; };
  std::array<u8, ZLV_FEATURES> features;
  for (int i = 0; i < 3000; ++i) {
    ZLV_IMAGE image(static_cast<i32>(1 + next() % 40), static_cast<i32>(1 + next() % 40));
    const u32 density = 1 + next() % 9;
    // A density of 1 to 9 out of ten gives anything from stray pixels to nearly solid blocks. The
    // result of the measuring is ignored, as false is a proper answer for some of them.
    for (u8& pixel : image.pixels) pixel = next() % 10 < density;
    zlv_make_feature_vector(image, features);
  }
}

TEST(ZlvSample, DescribesAGlyph) {
  ZLV_ENGINE engine;
  ZLV_SAMPLE sample;
  ASSERT_TRUE(zlv_make_sample(engine, zlv_picture(solid(16, 22)), false, sample));
  EXPECT_EQ(sample.aspect(), 5);
  EXPECT_FALSE(sample.is_small);
  EXPECT_EQ(sample.positions.size(), 144u);
  EXPECT_EQ(sample.slant, 22);
  EXPECT_FALSE(zlv_make_sample(engine, zlv_picture(solid(1, 20)), false, sample));
  EXPECT_FALSE(zlv_make_sample(engine, zlv_picture(solid(40, 2)), false, sample));
  ASSERT_TRUE(zlv_make_sample(engine, zlv_picture(solid(9, 11)), false, sample));
  EXPECT_TRUE(sample.is_small);

  std::array<u8, ZLV_GRID_PIXELS> grid, back;
  // The pattern repeats after 7 pixels, which divides neither a byte nor a row of 12, so a bit
  // packed into the wrong place shows up.
  for (std::size_t i = 0; i < grid.size(); ++i) grid[i] = i * i % 7 < 3;
  zlv_pack_bitmap(grid, sample.entry);
  zlv_unpack_bitmap(sample.entry, back);
  EXPECT_EQ(back, grid);
}

TEST(ZlvSample, OnlyBoldGlyphsAreEroded) {
  ZLV_ENGINE engine;
  ZLV_SAMPLE sample;
  // A solid block is bold enough at 40 pixels wide but not at 11, nor is the C, whose strokes are
  // 10 pixels thick.
  EXPECT_TRUE(zlv_make_eroded_sample(engine, zlv_picture(solid(40, 40)), sample));
  EXPECT_FALSE(zlv_make_eroded_sample(engine, zlv_picture(solid(11, 40)), sample));
  EXPECT_FALSE(zlv_make_eroded_sample(engine, zlv_picture(LETTER_C, 5), sample));
}

TEST(ZlvTemplates, TouchingDifferencesWeighMore) {
  std::array<u8, ZLV_GRID_PIXELS> grid{};
  ZLV_TEMPLATE_ENTRY none, some;
  zlv_pack_bitmap(grid, none);
  const auto distance = [&](std::initializer_list<std::size_t> pixels) {
    grid.fill(0);
    for (const std::size_t pixel : pixels) grid[pixel] = 1;
    zlv_pack_bitmap(grid, some);
    return zlv_template_distance(none, some);
  };
  EXPECT_EQ(distance({}), 0);
  EXPECT_EQ(distance({0, 5, 143}), 3);
  // Two pixels that differ, and one more because they are neighbours. Pixels 0 and 12 touch as
  // well, one above the other in a grid 12 wide.
  EXPECT_EQ(distance({0, 1}), 3);
  EXPECT_EQ(distance({0, 12}), 3);
  // Neighbours count within blocks of 4 by 4, and the border between two blocks runs between
  // columns 3 and 4.
  EXPECT_EQ(distance({3, 4}), 2);    // in two blocks
  EXPECT_EQ(distance({36, 48}), 2);  // the same, one above the other
  grid.fill(1);
  zlv_pack_bitmap(grid, some);
  // Each block has 12 pairs side by side and 12 one above the other, so 24, and there are 9
  // blocks: 144 + 216 = 360.
  EXPECT_EQ(zlv_template_distance(none, some), 144 + 9 * 24);
}

// Without biases, and with a scale at which a weight of 8 passes its input on unchanged: 8 * 24576
// = 196608. The forward test below relies on this.
ZLV_LAYER layer(i32 inputs, i32 outputs, std::vector<i8> weights) {
  return {.inputs = inputs,
          .outputs = outputs,
          .biases = std::vector<i8>(static_cast<std::size_t>(outputs)),
          .weights = std::move(weights),
          .scale = 196608 / 8};
}

TEST(ZlvNetwork, ActivationsFollowTheCurve) {
  // The curve is odd and rises to 499, which it reaches at 496; larger sums stay there.
  const std::pair<i32, i32> known[]{{0, 0},     {1, 2},     {2, 5},     {10, 29},   {25, 73},   {50, 143},
                                    {100, 264}, {150, 354}, {200, 414}, {250, 451}, {300, 473}, {400, 492},
                                    {450, 496}, {495, 498}, {496, 499}, {511, 499}, {9000, 499}};
  for (const auto& [sum, activation] : known) {
    EXPECT_EQ(zlv_activation(sum), activation) << sum;
    EXPECT_EQ(zlv_activation(-sum), -activation) << sum;
  }
}

TEST(ZlvNetwork, SurvivesItsFileForm) {
  // Weights go output by output: the first output takes input 0, the second takes input 1 negated,
  // and input 2 has no weight. With 100, 0 and 7 the last layer sees activation(100) = 264 and 0.
  ZLV_NETWORK network{
      .header = 3, .layers = {layer(3, 2, {8, 0, 0, 0, -8, 0}), layer(2, 1, {8, 8})}, .codes = {0x8041}};
  ZLV_WRITER out;
  zlv_write_network(out, network);
  // Reading moves a stream on, so each way of reading gets its own.
  CIoObj plain(out.bytes()), with_group(out.bytes()), cut(std::span(out.bytes()).first(20));
  ZLV_NETWORK read = zlv_read_network(plain);
  EXPECT_EQ(read.codes, std::vector<u16>{0x41});
  // Asked for the group, the reader keeps the high bits of the code; otherwise 0x8041 comes back
  // as 0x41.
  EXPECT_EQ(zlv_read_network(with_group, true).codes, std::vector<u16>{0x8041});
  EXPECT_THROW(zlv_read_network(cut), ZLV_ERROR);
  const i16 input[]{100, 0, 7};
  ASSERT_EQ(zlv_network_forward(input, read), ZLV_OK);
  EXPECT_EQ(read.activations, std::vector<i32>{zlv_activation(zlv_activation(100))});
  EXPECT_EQ(zlv_network_forward(std::span(input).first(2), read), ZLV_BAD_LIMIT);

  // A byte below 100 is the number of layers, and codes have one byte then.
  const u8 short_form[]{1, 0, 0, 1, 1, 0, 5, 0x10, 0, 'A'}, three_layers[]{3, 0};
  CIoObj old(short_form), deep(three_layers);
  EXPECT_EQ(zlv_read_network(old).codes, std::vector<u16>{'A'});
  EXPECT_THROW(zlv_read_network(deep), ZLV_ERROR);
}

TEST(ZlvTemplates, TreesSurviveTheirFileForm) {
  const auto leaf = [](u16 place) {
    ZLV_TREE_NODE node;
    node.kind = ZLV_TREE_NODE::LEAF;
    node.templates = {place};
    return node;
  };
  const auto split = [](i32 b, u32 first, u32 second) {
    ZLV_TREE_NODE node;
    node.weights.assign(ZLV_GRID_PIXELS, 1);
    node.b = b;
    node.children = {first, second};
    return node;
  };
  // Nodes stand parent first, then the whole first branch, then the second: the root's second
  // child is 4 because places 1 to 3 belong to its first. Reading has to number them the same way
  // for the children to match.
  const std::vector<ZLV_TREE_NODE> tree{split(-7, 1, 4), split(5, 2, 3), leaf(1), leaf(2), leaf(3)};
  ZLV_WRITER out;
  zlv_write_tree_node(out, tree);
  CIoObj stream(out.bytes()), cut(std::span(out.bytes()).first(300));
  const auto read = zlv_read_tree_node(stream);
  // The reader has to take just what the writer gave, no less.
  EXPECT_TRUE(stream.at_end());
  ASSERT_EQ(read.size(), tree.size());
  for (std::size_t i = 0; i < tree.size(); ++i) {
    EXPECT_EQ(read[i].children, tree[i].children);
    EXPECT_EQ(read[i].templates, tree[i].templates);
    EXPECT_EQ(read[i].b, tree[i].b);
  }
  EXPECT_THROW(zlv_read_tree_node(cut), ZLV_ERROR);
}

}  // namespace
}  // namespace zenk
