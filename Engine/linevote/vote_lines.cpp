#include "Engine/linevote/vote_lines.h"

namespace zenk {

RECERR vote_lines(CPage&, DLIST<POLY_BASE>&, std::span<POLY_REGN* const>, const u8*) { return ERR_OK; }

void save_image_lines(const PIXELS&) {}

}  // namespace zenk
