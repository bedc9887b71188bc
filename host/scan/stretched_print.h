// Words in letters twice as wide, or twice as high, as the others of their page. Printers of receipts set shop names
// and totals so: they print each dot of a letter twice. No classifier knows such shapes.
#pragma once

#include <vector>

#include "host/image/image.h"

namespace zenk {

class CPage;

// Gives such words the shape of the others, in the ink that is read. In the end the ink is as it was, and what was read
// stands where it is printed. The page must live as long.
class STRETCHED_PRINT {
 public:
  explicit STRETCHED_PRINT(CPage& page);
  ~STRETCHED_PRINT();
  STRETCHED_PRINT(const STRETCHED_PRINT&) = delete;
  STRETCHED_PRINT& operator=(const STRETCHED_PRINT&) = delete;

 private:
  struct WORDS {
    tagRECT printed, shown;
  };
  struct PATCH {
    int image;
    tagRECT place;
    CImage ink;
  };

  CPage& page_;
  std::vector<WORDS> words_;
  std::vector<PATCH> patches_;  // what the words have covered
};

}  // namespace zenk
