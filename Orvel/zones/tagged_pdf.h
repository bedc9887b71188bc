// Zones from the tags of a PDF page.
#pragma once

namespace zenk {

struct LocateOrvelCtx;

// False when the page's tags say nothing of its layout: it is then parsed like any other.
bool project_tags_to_zones(LocateOrvelCtx& context);
void AddZone_Tables(LocateOrvelCtx& context);      // after recognition
void apply_tagged_zones(LocateOrvelCtx& context);  // into the outline tree

}  // namespace zenk
