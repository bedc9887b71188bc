/*
 * Searches the page for lines, with the mask if it is not empty.
 */
#include "Orvel/line_detection.h"

#include "host/decomposition.h"

namespace zenk {

RECERR LineDetection(CPage& page, const CImage&, CImage& mask, CImage&, u32) {
  return mask.empty() ? DecompSearchLines(page, 0, nullptr) : DecompSearchLinesEx(page, mask);
}

}  // namespace zenk
