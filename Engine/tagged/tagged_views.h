// Debug windows of a page that is laid out by its tags. They change no result.
#pragma once

#include "Core/ocrclass/records/outline_node.h"
#include "Engine/tagged/records/tag_records.h"

namespace zenk {

// Paragraphs with their lines and letters, tables with their cells (green), figures (yellow), groups (crossed), as they
// are behind that stage.
void show_tagged_blocks(const TaggedPdfParse& parse, const char* stage);
// All regions of the tree, coloured by their depth.
void show_tagged_regions(const TaggedPdfParse& parse, const POLY_LIST& tree);

}  // namespace zenk
