// Thresholds are globals of many files: stored values must reach them whenever they are built.
#include "host/base/threshold.h"

#include <gtest/gtest.h>

#include <cstring>
#include <memory>

namespace zenk {
namespace {

// Names match without regard to case. A stored value replaces the current one but not `initial`,
// and a text that is no whole number leaves the default in force.
TEST(ThresholdTest, StoredValueReachesOneBuiltLater) {
  preset_threshold("test_later", "17");
  preset_threshold("test_later_text", "c:\\temp\\page.txt");
  preset_threshold("test_later_bad", "17 pixels");
  const INT_THRESHOLD number("Test_Later", 3), bad("test_later_bad", 3), unnamed(nullptr, 3);
  EXPECT_EQ(number, 17);
  EXPECT_EQ(number.initial, 3);
  EXPECT_EQ(get_int_value("TEST_LATER"), 17);
  EXPECT_EQ(bad, 3);
  EXPECT_EQ(unnamed, 3);
  const ARRAY_THRESHOLD text("test_later_text", nullptr, 8);
  // A capacity of 8 holds 7 characters and the closing zero.
  EXPECT_STREQ(text.value, "c:\\temp") << "cut to the capacity";
  EXPECT_EQ(text.fresh, 1);
}

TEST(ThresholdTest, TextsOfEachType) {
  const THRESHOLD_TYPE levels("test_levels", "enum:OFF,ON,SHOW");
  struct Row {
    const char *type, *text;
    bool accepted;
    i32 value;
  };
  // An enum takes a name or its number; bits add up, so "a, c" is 1 + 4 = 5. A refused text must
  // leave the default of 5 untouched, the number too large for 32 bits included.
  const Row rows[] = {
      {nullptr, " -12 ", true, -12},           {nullptr, "12x", false, 5},
      {nullptr, "99999999999", false, 5},      {nullptr, "", false, 5},
      {"enum: a,b,c", "c", true, 2},           {"enum: a,b,c", "d", false, 5},
      {"enum: a,b,c", "1", true, 1},           {"bits:a,b,c", "c", true, 4},
      {"bits:a,b,c", "a, c", true, 5},         {"bits:a,b,c", "a,x", false, 5},
      {"test_levels", "SHOW", true, 2},        {"test_levels", "HIDE", false, 5},
      {"test_unknown_type", "SHOW", false, 5},
  };
  for (const Row& row : rows) {
    // Built anew for each row under the same name, so that no row starts from the value of the one
    // before.
    INT_THRESHOLD threshold("test_typed", 5, row.type);
    EXPECT_EQ(set_value("test_typed", row.text), row.accepted) << row.text;
    EXPECT_EQ(threshold, row.value) << row.text;
  }
  DOUBLE_THRESHOLD fraction("test_fraction", 0.5);
  EXPECT_TRUE(set_value("test_fraction", "1e-3"));
  EXPECT_FALSE(set_value("test_fraction", "half"));
  EXPECT_FALSE(set_value("test_fraction", "nan")) << "every limit would count as kept";
  EXPECT_EQ(fraction, 1e-3);
  EXPECT_FALSE(set_value("test_gone", "1"));
  EXPECT_EQ(get_value("test_gone"), nullptr);
}

TEST(ThresholdTest, NamedTypeMayComeAfterItsThreshold) {
  preset_threshold("test_early", "SHOW");
  const INT_THRESHOLD early("test_early", 0, "test_late_levels");
  // "SHOW" has no meaning until its type is known, so the default holds; building the type then
  // applies the waiting text.
  EXPECT_EQ(early, 0);
  const THRESHOLD_TYPE levels("test_late_levels", "enum:OFF,ON,SHOW");
  EXPECT_EQ(early, 2);
}

// The callback captures nothing, so what it reports has to live outside the test's local
// variables.
INT_THRESHOLD* changed = nullptr;

TEST(ThresholdTest, ChangesCallBackOnceAndTextsAreCut) {
  static int calls;
  // Set again here because a static keeps its count if the test is repeated in one process.
  calls = 0;
  const auto callback = [](INT_THRESHOLD* threshold) { changed = threshold, ++calls; };
  INT_THRESHOLD threshold("test_callback", 0);
  threshold.add_callback(callback);
  // Adding the same callback twice must count as once, and a single removal is enough.
  threshold.add_callback(callback);
  threshold = 4;
  EXPECT_EQ(calls, 1);
  EXPECT_EQ(changed, &threshold);
  threshold.remove_callback(callback);
  threshold = 5;
  EXPECT_EQ(calls, 1);

  ARRAY_THRESHOLD text(nullptr, "abcdef", 4);
  EXPECT_STREQ(text.value, "abc");
  // Source and target overlap here, so the copy must not spoil characters it has yet to read.
  EXPECT_STREQ(text = text.value + 1, "bc") << "the new text may lie in the old one";
  EXPECT_STREQ(text = nullptr, "");
  EXPECT_FALSE(text.is_set());
}

TEST(ThresholdTest, NearestNames) {
  const INT_THRESHOLD count("test_speck_count", 0), size("test_speck_size", 0);
  using Names = std::vector<std::string>;
  // Both names contain the text, whatever its case, and the shorter one is expected first. Such
  // exact lists also depend on which other thresholds the program holds.
  EXPECT_EQ(nearest_threshold_names("Speck_"), (Names{"test_speck_size", "test_speck_count"}));
  // Two swapped letters and a missing one still lead to a single name; a text that resembles
  // nothing must still bring some suggestion.
  EXPECT_EQ(nearest_threshold_names("tset_spek_count"), (Names{"test_speck_count"}));
  EXPECT_FALSE(nearest_threshold_names("?").empty());
}

}  // namespace
}  // namespace zenk
