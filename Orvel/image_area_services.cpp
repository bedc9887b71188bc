/*
 * Each of these services returns ERR_NOT_BUILT at once and leaves its image, outputs and callback
 * untouched.
 */
#include "Orvel/image_area_services.h"

namespace zenk {

RECERR line_removal_main(CImage&, const IMAGE_AREA*, RLINE**, i32*, u32, u32, const RLINE*, i32) {
  return ERR_NOT_BUILT;
}

RECERR segment_image(CImage&, const IMAGE_AREA*, CLUMP_CALLBACK, void*) { return ERR_NOT_BUILT; }

RECERR remove_incomplete_objects(CImage&, const tagRECT&, u32) { return ERR_NOT_BUILT; }

}  // namespace zenk
