#include <algorithm>

#include "fuzz/input_file.h"
#include "host/loading/page_load.h"

using namespace zenk;

// All pages of a file, as a host reads them. Large ones are left out: there the time goes into pixels.
extern "C" int LLVMFuzzerTestOneInput(const u8* bytes, std::size_t size) {
  constexpr std::size_t MOST_BYTES = 20'000;
  constexpr int MOST_PAGES = 3;
  if (size > MOST_BYTES) return 0;
  const INPUT_FILE file(bytes, size);
  for (int page = 0; page < std::min(CountPages(file.path()), MOST_PAGES); ++page) {
    std::unique_ptr<CPage> loaded;
    const RECERR code = LoadPage(file.path(), page, {}, loaded);
    if ((code == ERR_OK) != (loaded != nullptr)) __builtin_trap();
  }
  return 0;
}
