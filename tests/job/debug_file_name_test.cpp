/*
 * Checks how the placeholders of a debug file name are filled from the page's path and number, and
 * that a counting placeholder moves on by one from call to call.
 */
#include "Orvel/display/debug_file_name.h"

#include <gtest/gtest.h>

namespace zenk {
namespace {

TEST(DebugFileName, FollowsThePage) {
  CPage page;
  page.SetPathName("/scans/old/letter.png");
  // On page 7, %003% gives 7 + 3 padded to 010, and %3%%% is 10 followed by a plain 7.
  page.SetPage(7);
  const struct {
    const char *pattern, *name;
  } cases[] = {
      {"", ""},
      {"/tmp/*.tif", "/tmp/letter.tif"},
      {"*/*_%003%.*", "/scans/old/letter_010.png"},
      {"%3%%%", "107"},
      {"%3%", "10"},
      {"half a %", "half a %"},
      {"100%5 off", "100%5 off"},
  };
  for (const auto& c : cases) EXPECT_EQ(expand_debug_file_name(c.pattern, page), c.name) << c.pattern;
  EXPECT_EQ(expand_debug_file_name("*.*", CPage()), "scanned.");

  const int first = std::stoi(expand_debug_file_name("%1+%", page));
  EXPECT_EQ(std::stoi(expand_debug_file_name("%1+%", page)), first + 1);
}

}  // namespace
}  // namespace zenk
