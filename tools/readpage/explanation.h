// What the engine thinks of one word of a page, for whoever wonders about its text.
#pragma once

#include <string>

#include "host/loading/page_load.h"
#include "host/page/page.h"
#include "tools/readpage/options.h"

namespace readpage {

// A page is read first, then the word is found on it, and last the reading that the word comes from is gone through
// once more, with all that the engine tells of it.
class Explanation {
 public:
  Explanation(zenk::CPage& printed, const zenk::LoadReport& report, FILE_POINT point);

  const zenk::PAGE_READING& reading() const { return reading_; }
  // Before that page is read: has the engine's debug windows write about the place, into a folder of their own unless
  // ZENK_DEBUG_DIR names one.
  void begin(const zenk::CPage& page) const;
  // Afterwards: what the readings say, what the engine thinks of its word, and the names of all files.
  std::string end() const;

 private:
  FILE_POINT point_;
  zenk::PAGE_READING reading_;
  std::string heading_;
};

}  // namespace readpage
