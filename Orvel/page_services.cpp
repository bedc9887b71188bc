/*
 * Answers without reading its arguments: the RECERR functions give ERR_NOT_BUILT and set no
 * output, signature_count gives 0 and zone_line_count gives -1.
 */
#include "Orvel/page_services.h"

namespace zenk {

RECERR page_margins(LocateOrvelCtx&, i32[4]) { return ERR_NOT_BUILT; }
RECERR report_frames(LocateOrvelCtx&, FRAME_CALLBACK, void*) { return ERR_NOT_BUILT; }
RECERR page_parse_letters(LocateOrvelCtx&, CLetterCont*&) { return ERR_NOT_BUILT; }
i32 signature_count(const LocateOrvelCtx&) { return 0; }
RECERR signature_image(LocateOrvelCtx&, u32, CPage*&, tagRECT&) { return ERR_NOT_BUILT; }
i32 zone_line_count(const CZone&) { return -1; }

}  // namespace zenk
