// Scans with their true text, on which is counted how far the engine is right.
//
// A folder of them has PAGE.png (or .jpg, .tif), PAGE.txt with what is printed there, and pages.tsv, whose rows begin
// with PAGE and the code of its language.
#pragma once

#include <functional>
#include <span>
#include <string>
#include <vector>

#include "Engine/truth/texts/gt_page.h"
#include "host/base/types.h"
#include "host/page/page.h"

namespace zenk::train {

struct TrueScan {
  std::string image;
  i32 language = 0;
};

// Throws when there are none.
std::vector<TrueScan> true_scans(std::span<const std::string> folders);

struct JudgedWord {
  LETTER_RANGE letters;  // of the page that was read
  bool is_right = false;
  std::u16string truth;   // empty when it was not read as one word
  std::u16string joined;  // the words that were read as this one, with spaces
  std::u16string torn;    // of the first of two that were read in the place of one: that
};
std::vector<JudgedWord> judge_words(const TrueScan& scan, DIFF_PAGE& read);

// Reads the scan in the ways between which a host chooses, the first as the page suggests. `as_recognised` still finds
// the engine's records on the page, `as_printed` the letters that a host gets.
using PageUser = std::function<void(CPage& page)>;
void read_in_all_ways(const TrueScan& scan, const PageUser& as_recognised, const PageUser& as_printed);

}  // namespace zenk::train
