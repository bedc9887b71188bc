#include "Engine/cpparse/colour_decomposition.h"

namespace zenk {

bool color_decomp_image(const COLOUR_SOURCE&, POLY_LIST&, std::vector<u8>&, CImage*) { return false; }

RECERR reduce_color_image(const CImage& image, i32 factor, bool smooth, CImage& reduced) {
  constexpr int NEAREST = 0, AREA_MEAN = 3;
  const tagSIZE size{std::max(image.width / factor, 1), std::max(image.height / factor, 1)};
  if (!image.GetImageArea(reduced, nullptr, &size, smooth ? AREA_MEAN : NEAREST)) return GetImgErrorCode();
  reduced.x_res = reduced.y_res = image.x_res / factor;
  return ERR_OK;
}

void edge_image(const CImage&, CellMap&) {}
void remove_lines_from_edge_map(CellMap&, tagSIZE) {}

}  // namespace zenk
