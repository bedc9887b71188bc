// All forms of true text: the first byte of the input chooses one, the rest is the file.
#include <cstdlib>

#include "Engine/truth/texts/truth_files.h"
#include "fuzz/input_file.h"

using namespace zenk;

extern "C" int LLVMFuzzerTestOneInput(const u8* bytes, std::size_t size) {
  if (size == 0) return 0;
  constexpr const char* FORMS[] = {".txt", ".gtxt", ".lcs", ".xy", ".cg"};
  const INPUT_FILE file(bytes + 1, size - 1);
  // The ending tells the form, so the file needs a name of its own.
  const std::string path =
      "/tmp/truth-" + std::to_string(::getpid()) + FORMS[static_cast<std::size_t>(bytes[0]) % std::size(FORMS)];
  ::unlink(path.c_str());
  if (::symlink(file.path(), path.c_str()) != 0) std::abort();
  DIFF_PAGE page;
  std::string problem;
  const i32 status = load_gt_file(page, path.c_str(), problem);
  ::unlink(path.c_str());

  if ((status == 0) != problem.empty()) __builtin_trap();
  if (status != 0 && !page.letters.empty()) __builtin_trap();
  bool after_separator = true;
  for (const GT_LETTER& letter : page.letters) {
    const bool separates = is_separator(letter.code);
    if (separates && after_separator) __builtin_trap();
    after_separator = separates;
  }
  if (!page.letters.empty() && page.letters.back().code != BLOCK_BREAK) __builtin_trap();
  return 0;
}
