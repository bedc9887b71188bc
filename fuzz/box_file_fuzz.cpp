#include "Engine/analysis/box_file.h"
#include "fuzz/input_file.h"

using namespace zenk;

extern "C" int LLVMFuzzerTestOneInput(const u8* bytes, std::size_t size) {
  const INPUT_FILE file(bytes, size);
  std::vector<XY_BOX> boxes;
  if (xy_file_read(file.path(), boxes) < 0) return 0;
  if (boxes.size() > size / 36) __builtin_trap();
  return 0;
}
