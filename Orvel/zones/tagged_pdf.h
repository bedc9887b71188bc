// Zones from the tags of a PDF page.
#pragma once

namespace zenk {

class CPage;
struct LocateOrvelCtx;

// Whether `project_tags_to_zones` will answer yes. It costs a look at each letter.
bool is_laid_out_by_tags(const CPage& page);
// False when the page's tags say nothing of its layout: it is then parsed like any other.
bool project_tags_to_zones(LocateOrvelCtx& context);
// Into the outline tree, before the page is parsed.
void apply_tagged_zones(LocateOrvelCtx& context);
// Numbers all blocks that the parse has found, so that they are read in the order of the tags. What has none follows
// the block that it stands below.
void number_tagged_blocks(LocateOrvelCtx& context);
// After recognition: a zone for each table, next to those of its cells.
void AddZone_Tables(LocateOrvelCtx& context);

}  // namespace zenk
