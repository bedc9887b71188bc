#include "Orvel/zones/tagged_pdf.h"

namespace zenk {

bool project_tags_to_zones(LocateOrvelCtx&) { return false; }
void AddZone_Tables(LocateOrvelCtx&) {}
void apply_tagged_zones(LocateOrvelCtx&) {}

}  // namespace zenk
