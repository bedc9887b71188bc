// A page of 1000 x 1000 pixels whose letters have tags, as a PDF file gives them.
#pragma once

#include <gtest/gtest.h>

#include <memory>
#include <string>

#include "Core/ocrclass/records/region.h"
#include "Engine/tagged/tag_projection.h"
#include "Engine/tagged/zone_survey.h"
#include "host/image/image.h"
#include "host/page/page.h"
#include "host/page/pdf_info.h"

namespace zenk {

struct TAGGED_PAGE {
  PDF_INFO info;
  CPage page;
  PIXELS pixels;
  TaggedPdfParse parse;
  POLY_LIST tree;

  TAGGED_PAGE() {
    info.is_tagged = true;
    auto* image = new CImage;
    image->Create(1000, 1000, 1);
    page.Attach(IMAGE_PAGE_PARSE, image);
    pixels.assign(*image);
    POLY_REGN& root = add_region(CONT_REGN, {0, 0, 1000, 1000});
    root.text_state = root.table_state = root.block_state = STATE_UNDECIDED;
  }

  // The host's own regions; the first is the page.
  POLY_REGN& add_region(REGION_TYPE type, const I2BOX& box) {
    auto region = std::make_unique<POLY_REGN>();
    vect_set_box(*region, box);
    region->type = type;
    POLY_REGN& added = *region;
    if (tree.empty())
      tree.append_at_end(region.release());
    else
      poly_add_child(*tree.front(), region.release());
    return added;
  }

  // A tag for the letters that follow. One of the same element goes on with it.
  PDF_TAG& tag(u64 element, u16 type = PDF_TAG::PARAGRAPH, u64 cell = 0) {
    PDF_TAG& added = info.tags.emplace_back();
    added.element = element, added.type = type, added.cell = cell;
    return added;
  }
  // Letters of 10 x 10 pixels, side by side from (x, y) on.
  void line(i32 x, i32 y, int letters = 5) {
    for (int i = 0; i < letters; ++i) {
      PDF_LETTER& letter = info.letters.emplace_back();
      letter.box = {x + 10 * i, y, x + 10 * i + 10, y + 10};
      letter.x = static_cast<f32>(letter.box.left), letter.next_x = letter.x + 10;
      letter.y = letter.next_y = static_cast<f32>(letter.box.bottom);
      letter.size = 14, letter.code = 'x';
      letter.tag = static_cast<u16>(info.tags.size());
    }
  }
  void paragraph(u64 element, i32 x, i32 y, int lines, int letters = 5) {
    tag(element);
    for (int i = 0; i < lines; ++i) line(x, y + 15 * i, letters);
  }

  bool project() {
    page.SetPdfInfo(std::make_unique<PDF_INFO>(info));
    return project_tags_to_zones(parse, pixels);
  }

  // What the survey has added: "T2 10,20-60,45" is a text with order 2 and its box, "C" a cell, "P" a picture, "B" a
  // group, "A" an area for other blocks.
  std::string survey() {
    if (!project()) return "no tags";
    survey_tagged_zones(parse, tree);
    std::string found;
    poly_tree_visit(*tree.front(), [&found](const POLY_BASE& node) {
      const POLY_REGN& region = *as_region(&node);
      if (!region_test_flags(region, POLY_REGN::FROM_TAGS | POLY_REGN::TABLE_CELL)) return;
      const bool is_cell = region_test_flags(region, POLY_REGN::TABLE_CELL);
      found += found.empty() ? "" : " ";
      found += is_cell                       ? 'C'
               : region.type == TEXT_REGN    ? 'T'
               : region.type == PICTURE_REGN ? 'P'
               : region.type == BOX_REGN     ? 'B'
                                             : 'A';
      if (region.reading_order >= 0) found += std::to_string(region.reading_order);
      const I2BOX& box = region.box;
      found += ' ' + std::to_string(box.x0) + ',' + std::to_string(box.y0) + '-' + std::to_string(box.x1) + ',' +
               std::to_string(box.y1);
    });
    return found;
  }
};

}  // namespace zenk
