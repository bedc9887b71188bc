// Whether a PDF page is laid out by its tags, and what they come to.
//
// Files from word processors say of each letter which paragraph, table or figure it belongs to. Where that is so for
// the whole page, and the letters run in a plausible order, nobody needs to guess its blocks from the picture.
#pragma once

#include "Engine/tagged/records/tag_records.h"

namespace zenk {

// Fills the paragraphs, tables, figures and groups of `parse` from the letters and tags of the image's page. False when
// the page is to be handled like any other: it is no page of a tagged file, a letter has no tag, or the tags contradict
// the letters. The image must stay as long as `parse`.
bool project_tags_to_zones(TaggedPdfParse& parse, const PIXELS& image);

}  // namespace zenk
