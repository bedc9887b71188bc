/*
 * Reports that no tags were projected and leaves the context untouched.
 */
#include "Orvel/tagged_pdf.h"

namespace zenk {

bool project_tags_to_zones(LocateOrvelCtx&) { return false; }
void apply_tagged_zones(LocateOrvelCtx&) {}

}  // namespace zenk
