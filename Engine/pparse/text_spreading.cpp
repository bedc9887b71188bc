/*
 * Stages that leave the context just as they find it.
 */
#include "Engine/pparse/text_spreading.h"

namespace zenk {

void spread_text(StageContext&) {}
void pdf_settle_clumps(StageContext&) {}

}  // namespace zenk
