#include "Engine/linevote/vote_lines.h"

#include "Engine/linevote/double_lines.h"

namespace zenk {

RECERR vote_lines(CPage& page, DLIST<POLY_BASE>&, std::span<POLY_REGN* const>, const u8*) {
  merge_double_lines(page);
  return ERR_OK;
}

void save_image_lines(const PIXELS&) {}

}  // namespace zenk
