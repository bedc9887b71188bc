/*
 * Checks that samples read from bytes are kept when a damaged record follows them, and that a
 * histogram is split only where a wide enough gap parts two groups.
 */
#include "Engine/fcon/bold/bold_samples.h"

#include <gtest/gtest.h>

#include "Engine/fcon/bold/density_histograms.h"

namespace zenk {
namespace {

TEST(BoldSamples, KeepsWhatStandsBeforeADamagedRecord) {
  // Numbers of two bytes have the low byte first: 1, 0 is a count of one sample, and 0x2c, 1 is
  // 0x012c, its ink of 300.
  const std::vector<u8> good = {'s', 'e', 'b', 'e', 'a', 0, 1, 0, 20, 22, 5, 0x2c, 1};
  const std::vector<u8> bad_records[] = {{'s', 'e', 'x', 'y', 'a', 0, 0, 0},        // no such style
                                         {'s', 'a', 'r', 'e', 'a', 0, 0xff, 0xff},  // a count below 0
                                         {'s', 'a', 'r', 'e', 'a', 0, 2, 0, 1, 1},  // more samples than there are
                                         {'s', 'a'}};
  for (const std::vector<u8>& bad : bad_records) {
    std::vector<u8> file = good;
    file.insert(file.end(), bad.begin(), bad.end());
    BOLD_SAMPLES samples;
    samples.read(file);
    const auto list = samples.of(BOLD_SAMPLES::SERIF | BOLD_SAMPLES::BOLD, character_class('a'));
    ASSERT_EQ(list.size(), 1u);
    EXPECT_EQ(list[0].ink, 300);
    EXPECT_TRUE(samples.of(0, character_class('a')).empty());
  }
}

TEST(DensityHistograms, PartTwoPopulations) {
  const auto split = [](std::initializer_list<std::pair<i32, i32>> filled) {
    PERCENT_BINS bins{};
    for (const auto& [bin, count] : filled) bins[bin] = count;
    return histogram_split(bins, 5, false);
  };
  // Bins 42 to 51 are empty, and the split is the last of them, just below the upper group. In the
  // next case only bin 42 is empty, which parts nothing.
  EXPECT_EQ(split({{40, 9}, {41, 5}, {52, 8}, {53, 3}}).at, 51);
  EXPECT_EQ(split({{40, 9}, {41, 5}, {43, 8}}).at, -1) << "one population";
  EXPECT_EQ(split({{10, 1}, {40, 9}, {41, 5}, {43, 8}}).lowest, 40) << "a stray is passed over";
  EXPECT_EQ(split({}).at, -1);
}

}  // namespace
}  // namespace zenk
