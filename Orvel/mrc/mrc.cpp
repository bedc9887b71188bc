#include "Orvel/mrc/mrc.h"

namespace zenk {

void build_imagettes(LocateOrvelCtx&) {}

RECERR get_mrc_layers(CPage&, u16, const tagRECT*, MrcLayerSet*&) { return ERR_NOT_BUILT; }
RECERR delete_mrc_layers(MrcLayerSet&) { return ERR_NOT_BUILT; }
RECERR delete_mrc_info(MrcClass&) { return ERR_NOT_BUILT; }
RECERR consolidate_background(CPage&, i32, const CImage&, i32, CImage*&) { return ERR_NOT_BUILT; }
RECERR load_memory_layers(const MrcMemLayerSet&, CPage*&) { return ERR_NOT_BUILT; }
RECERR delete_memory_layers(MrcMemLayerSet&) { return ERR_NOT_BUILT; }

}  // namespace zenk
