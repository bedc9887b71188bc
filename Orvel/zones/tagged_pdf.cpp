/*
 * Ties the tag projection to the steps of page parse. The projection creates the record in the
 * context that the zone and table steps dereference, so it must run before them. Numbering works
 * on the parsed blocks alone and gives unnumbered ones a place next to tagged neighbours.
 */
#include "Orvel/zones/tagged_pdf.h"

#include "Core/ocrclass/records/region.h"
#include "Engine/tagged/tag_projection.h"
#include "Engine/tagged/zone_survey.h"
#include "Orvel/records/page_context.h"
#include "Orvel/zones/tagged_tables.h"

namespace zenk {

bool is_laid_out_by_tags(const CPage& page) {
  CImage* const image = page.GetImage(IMAGE_PAGE_PARSE);
  if (!image) return false;
  PIXELS pixels;
  pixels.assign(*image);
  // A trial run: the parse is thrown away and only the answer is kept.
  TaggedPdfParse parse;
  return project_tags_to_zones(parse, pixels);
}

bool project_tags_to_zones(LocateOrvelCtx& context) {
  context.tagged_pdf = std::make_unique<TaggedPdfParse>();
  return project_tags_to_zones(*context.tagged_pdf, context.pixels);
}

void apply_tagged_zones(LocateOrvelCtx& context) { survey_tagged_zones(*context.tagged_pdf, context.outline_tree); }

void number_tagged_blocks(LocateOrvelCtx& context) {
  std::vector<const POLY_REGN*> tagged;
  for (const POLY_REGN* region : context.text_blocks)
    if (region_test_flags(*region, POLY_REGN::FROM_TAGS | POLY_REGN::TABLE_CELL) && region->reading_order > 0)
      tagged.push_back(region);
  // Ahead of the block that it stands above, else behind the one that it stands below.
  const auto order_of = [&tagged](const I2BOX& box) {
    const POLY_REGN *above = nullptr, *below = nullptr;
    for (const POLY_REGN* region : tagged) {
      if (region->box.h_overlap(box) <= 0) continue;
      // Sums of both edges compare the centres without halving: 90 to 130 gives 220 and counts as
      // above 100 to 140 with 240.
      const bool is_above = region->box.y0 + region->box.y1 <= box.y0 + box.y1;
      if (is_above && (!above || region->box.y1 > above->box.y1)) above = region;
      if (!is_above && (!below || region->box.y0 < below->box.y0)) below = region;
    }
    // Above a block numbered 12 the answer is 11. Without any neighbour in the same columns it is
    // 0.
    return below ? below->reading_order - 1 : above ? above->reading_order : 0;
  };
  for (const auto& blocks : {context.text_blocks, context.nontext_blocks})
    for (POLY_REGN* region : blocks)
      if (region->reading_order < 0) region->reading_order = order_of(region->box);
}

void AddZone_Tables(LocateOrvelCtx& context) { add_tagged_tables(*context.tagged_pdf, context.page); }

}  // namespace zenk
