#include "Engine/analysis/box_file.h"
#include "fuzz/input_file.h"

using namespace zenk;

extern "C" int LLVMFuzzerTestOneInput(const u8* bytes, std::size_t size) {
  const INPUT_FILE file(bytes, size);
  std::vector<XY_BOX> boxes;
  if (xy_file_read(file.path(), boxes) < 0) return 0;
  std::vector<const XY_BOX*> objects;
  for (const XY_BOX& box : boxes) objects.push_back(&box);
  BOX_GRID<const XY_BOX> grid;
  grid.build(objects);
  if (!boxes.empty()) grid_neighbours(grid, grid_box(boxes.front()));
  return 0;
}
