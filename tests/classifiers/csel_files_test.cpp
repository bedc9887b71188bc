// csel's files: what was written reads back, and nothing that is damaged does.
#include <gtest/gtest.h>

#include "Engine/classifiers/csel/csel_files.h"
#include "Engine/classifiers/csel/shape_library.h"
#include "host/base/strings.h"

namespace zenk {
namespace {

// Two classes, a ring and a bar, with a test between them.
SHAPE_TABLES two_shapes() {
  SHAPE_TABLES tables{.surest = 100, .last = 4000, .limit = 5000};
  tables.classes = {{.code = 'l', .zones = 0xffff, .first = 0, .count = 1},
                    {.code = 'o', .zones = 0xffff, .first = 1, .count = 1}};
  tables.tests = {{.a = 0, .b = 1, .shift = 3, .weights = {1, -2, 3}, .bias = -70000}};
  tables.clusters.resize(2);
  for (u8 c = 0; c < 2; ++c) {
    SHAPE_CLUSTER& cluster = tables.clusters[c];
    cluster.shape_class = c, cluster.constant = 300;
    cluster.mean.fill(c ? 20 : 50), cluster.weight.fill(40);
    cluster.holes = {static_cast<u8>(c ? 100 : 0), static_cast<u8>(c ? 0 : 100), 100};
  }
  return tables;
}

std::vector<u8> file_of(const SHAPE_TABLES& tables) { return csel_file_of_sections(shape_sections(tables), 0); }

TEST(CselFiles, ReadBackWhatWasWritten) {
  const std::vector<u8> file = file_of(two_shapes());
  SHAPE_TABLES tables;
  ASSERT_TRUE(read_shapes(csel_file_sections(file), tables));
  EXPECT_EQ(file_of(tables), file);
  EXPECT_EQ(tables.tests[0].bias, -70000);
  EXPECT_EQ(tables.tests[0].weights[1], -2);
}

TEST(CselFiles, RefuseDamage) {
  const std::vector<u8> file = file_of(two_shapes());
  const auto reads = [](std::span<const u8> bytes) {
    SHAPE_TABLES tables;
    return read_shapes(csel_file_sections(bytes), tables);
  };
  ASSERT_TRUE(reads(file));
  for (std::size_t size = 0; size < file.size(); ++size) EXPECT_FALSE(reads({file.data(), size})) << size;
  // A few bytes hold nothing: the language's name, which a fallback may differ in, and what stands behind the check
  // sum.
  int harmless = 0;
  for (std::size_t bit = 0; bit < 8 * file.size(); ++bit) {
    std::vector<u8> damaged = file;
    damaged[bit / 8] ^= static_cast<u8>(1 << bit % 8);
    harmless += reads(damaged);
  }
  EXPECT_LT(harmless, 8 * 24);
}

// Sections that pass the check sum, with numbers that would lead the search out of its tables.
TEST(CselFiles, RefuseNumbersOutOfRange) {
  const auto refused = [](auto&& spoil) {
    SHAPE_TABLES tables = two_shapes(), read;
    spoil(tables);
    return !read_shapes(csel_file_sections(file_of(tables)), read);
  };
  EXPECT_FALSE(refused([](SHAPE_TABLES&) {}));
  EXPECT_TRUE(refused([](SHAPE_TABLES& t) { t.classes[1].first = 0; }));
  EXPECT_TRUE(refused([](SHAPE_TABLES& t) { t.classes[1].count = 2; }));
  EXPECT_TRUE(refused([](SHAPE_TABLES& t) { t.classes[0].code = 479; }));
  EXPECT_TRUE(refused([](SHAPE_TABLES& t) { t.clusters[1].shape_class = 0; }));
  EXPECT_TRUE(refused([](SHAPE_TABLES& t) { t.clusters[0].weight[5] = 200; }));
  EXPECT_TRUE(refused([](SHAPE_TABLES& t) { t.clusters[0].constant = 40000; }));
  EXPECT_TRUE(refused([](SHAPE_TABLES& t) { t.tests[0].b = 2; }));
  EXPECT_TRUE(refused([](SHAPE_TABLES& t) { t.tests[0].shift = 64; }));
  EXPECT_TRUE(refused([](SHAPE_TABLES& t) { t.last = t.surest; }));
}

}  // namespace
}  // namespace zenk
