/*
 * Erodes a copy of the ink to find pieces with a core left, then removes those pieces whole by
 * XOR.
 */
#include "host/image/solid_ink.h"

#include "host/image/image_ops.h"
#include "host/image/ink_labels.h"

namespace zenk {

RECERR remove_solid_pieces(CImage& ink, i32 thickness) {
  CImage cores = ink, solid;
  // A thickness of 9 gives 4 passes.
  for (i32 i = 0; i < thickness / 2; ++i)
    if (const RECERR code = ImgErosion8(cores)) return code;
  if (IsImgEmpty(cores)) return ERR_OK;
  return INK_LABELS(ink, &cores).draw(solid) ? XorImgs(ink, solid) : GetImgErrorCode();
}

}  // namespace zenk
