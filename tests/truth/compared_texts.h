// Two texts as the sides of a comparison, read from files as a developer's are.
#pragma once

#include <gtest/gtest.h>

#include <fstream>
#include <string>
#include <string_view>

#include "Engine/truth/differences/diff_all.h"
#include "Engine/truth/texts/truth_files.h"
#include "host/base/strings.h"
#include "tests/temporary_folder.h"

namespace zenk {

// The page is loaded from a real file in a folder of its own, since load_gt_file takes a path. The
// name matters, because its extension goes with the form of the bytes.
inline std::string problem_of(std::string_view bytes, const std::string& name, DIFF_PAGE& page) {
  const TEMPORARY_FOLDER folder;
  const std::string path = folder.file(name);
  // The stream is a temporary that closes at the end of this statement, so the bytes are on disk
  // before the load. Binary mode keeps "\r\n" and zero bytes as given.
  std::ofstream(path, std::ios::binary) << bytes;
  std::string problem;
  const i32 status = load_gt_file(page, path.c_str(), problem);
  EXPECT_EQ(status, problem.empty() ? 0 : -1);
  return problem;
}

struct COMPARED_TEXTS {
  DIFF_PAGE truth, read;
  DIFF_ALL set;

  COMPARED_TEXTS(std::string_view true_text, std::string_view read_text) {
    EXPECT_EQ(problem_of(true_text, "truth.txt", truth), "");
    EXPECT_EQ(problem_of(read_text, "read.txt", read), "");
    // Both pages must be loaded by now, as the comparison fills `set` from them.
    gt_diff_run(set, truth, read);
  }
  i32 count(i32 counter) const { return std::abs(set.str.count(counter)); }
};

}  // namespace zenk
