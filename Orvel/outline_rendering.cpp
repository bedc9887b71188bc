/*
 * Returns ERR_NOT_BUILT at once and leaves the page as it is.
 */
#include "Orvel/outline_rendering.h"

namespace zenk {

RECERR render_ocr_image(CPage&, bool) { return ERR_NOT_BUILT; }

}  // namespace zenk
