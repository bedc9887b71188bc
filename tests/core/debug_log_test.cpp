// Lines of the debug log are numbered image by image; without a name there is no log.
#include "Core/debug/debug_log.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <sstream>

#include "Core/ocrclass/records/engine_state.h"
#include "tests/temporary_folder.h"

namespace zenk {
namespace {

std::string text_of(const std::filesystem::path& path) {
  std::ostringstream all;
  all << std::ifstream(path).rdbuf();
  return all.str();
}

TEST(DebugLog, NumbersStartOverWithEachImage) {
  const TEMPORARY_FOLDER folder;
  const std::filesystem::path path = folder.path() / "debug.log";
  // A new name takes effect with the reopening, so the two go together.
  const auto turn = [&](const char* name) { debugLogFname = name, debug_log_reopen(); };
  turn(path.c_str());
  engine_set_file_name("scans/one.tif");
  // This line is missing from the expected text: opening the log again starts the file afresh.
  debug_log_write_text("of an earlier run\n");
  turn("");
  debug_log_reset_number();
  // It uses up number 0 without being written, which is why the first line in the file is number
  // 1.
  debug_log_write_text("nobody asked\n");  // counts only

  turn(path.c_str());
  EXPECT_EQ(debug_log_printf("%s has %d pages\n", "it", 2), 15);
  debug_log_write();
  debug_log_write_wide(u"größer\n");
  engine_set_file_name("scans/two.tif");
  debug_log_write_text("x\n");
  debug_log_wide(u"unnumbered\n");
  debug_log_write_text("y\n");
  // The text is cut to 1022 letters and a line break, and -1 reports the cut; the shortened text
  // is still written by the next call.
  EXPECT_EQ(debug_log_printf("%s\n", std::string(2000, 'z').c_str()), -1);
  debug_log_buffer();
  // Unnumbered text leaves the line open, so the next number lands in the middle of it.
  debug_log_text("end");
  debug_log_write_text("\n");

  EXPECT_EQ(text_of(path),
            "1: it has 2 pages\n2: größer\n0: x\nunnumbered\n1: y\n" + std::string(1022, 'z') + "\nend2: \n");
  turn("");
  std::filesystem::remove(path);
  debug_log_write_text("nobody asks any more\n");
  EXPECT_FALSE(std::filesystem::exists(path));
}

}  // namespace
}  // namespace zenk
