/*
 * Gives the blocks that the tags name a place among the regions that the page already has, and
 * settles what overlaps. The tree is read into shapes first; groups, tables, figures and
 * paragraphs are then placed through one shared parse, where a block that loses its place is
 * marked as dropped and skipped from then on. The order matters: tables can drop groups, groups
 * are judged by the members that are left, and figures are then cleared of the groups and tables
 * that remain. Making the regions comes last.
 */
#include "Engine/tagged/zone_survey.h"

#include <algorithm>
#include <utility>

#include "Core/ocrclass/records/region.h"
#include "Engine/pcon/rectangles/polygon_rectangles.h"
#include "Engine/tagged/figure_shapes.h"
#include "Engine/tagged/paragraph_boxes.h"
#include "Engine/tagged/tagged_regions.h"
#include "Engine/tagged/tagged_views.h"
#include "thresholds/layer_thresholds.h"

namespace zenk {
namespace {

constexpr i32 MARGIN = 5;  // pixels between a table and a figure

// Counted in 64 bits, as 50000 by 50000 pixels come to 2500000000, more than a signed 32-bit
// number holds.
i64 area_of(const tagRECT& box) { return i64{box.width()} * box.height(); }

void show(const TaggedPdfParse& parse, const char* stage) {
  if (pparse_PDF_tagged_debugdetailwin) show_tagged_blocks(parse, stage);
}

// --- Regions that are there ---

bool find_page_region(TaggedPdfParse& parse, const POLY_LIST& tree) {
  for (POLY_BASE* top : tree)
    if (POLY_REGN* region = as_region(top)) {
      parse.page_region = TAG_REGION{.region = region, .is_page = true};
      // The root takes blocks that meet no container if it is a container itself and text or
      // tables are not ruled out. An undecided state is enough.
      parse.leftovers_to_page =
          region->type == CONT_REGN && (region->text_state != STATE_NO || region->table_state != STATE_NO);
      return true;
    }
  return false;
}

void collect_regions(TaggedPdfParse& parse) {
  POLY_REGN* const page = parse.page_region->region;
  std::vector<tagRECT> containers, others;
  poly_tree_visit(*page, [&](POLY_BASE& node) {
    POLY_REGN* region = as_region(&node);
    // The page and box regions get no record here: the page already stands in page_region, and a
    // box counts neither as a container nor as an obstacle.
    if (!region || region == page || region->type == BOX_REGN) return region != nullptr;
    const std::vector<tagRECT> rects = polygon_rectangles(*region);
    const bool is_container = region->type == CONT_REGN;
    TAG_REGION& record = (is_container ? parse.containers : parse.other_regions).emplace_back();
    record.region = region;
    record.shape = SSFT_Shape(rects);
    record.box = record.shape.GetBoundRectangle();
    std::vector<tagRECT>& all = is_container ? containers : others;
    all.insert(all.end(), rects.begin(), rects.end());
    return true;
  });
  parse.container_shape = SSFT_Shape(containers);
  parse.other_shape = SSFT_Shape(others);
}

// The first container around the box; the page for what no container meets. Null: it has no place.
TAG_REGION* place_of(TaggedPdfParse& parse, const tagRECT& box) {
  // A box across the edge of a container gets no place, not even on the page. With a container
  // from 0 to 100, a box from 20 to 80 lies inside, one from 50 to 150 yields null, and one from
  // 120 to 150 goes to the page if that takes leftovers.
  if (!parse.container_shape.IsIntersect(box)) return parse.leftovers_to_page ? &*parse.page_region : nullptr;
  const auto around = std::ranges::find_if(
      parse.containers, [&box](const TAG_REGION& container) { return container.shape.IsContain(box); });
  return around != parse.containers.end() ? &*around : nullptr;
}

// --- Groups and tables ---

void place_groups(TaggedPdfParse& parse) {
  for (TAG_GROUP& group : parse.groups) {
    if (!parse.other_shape.IsIntersect(group.box)) group.container = place_of(parse, group.box);
    group.dropped = !group.container;
  }
}

// What is no table after all keeps its text and its place in the order.
void make_paragraph_of(TaggedPdfParse& parse, TAG_TABLE& table) {
  table.dropped = true;
  if (table.letters.empty()) return;
  TAG_PARA& paragraph = parse.paragraphs.emplace_back();
  paragraph.key = table.key, paragraph.group = table.group, paragraph.section = table.section;
  paragraph.order = table.order;
  // The letters move out of the table, and the paragraph's box is united from them, not taken over
  // from the table.
  paragraph.letters = std::move(table.letters);
  for (const tagRECT& letter : paragraph.letters) paragraph.box = united(paragraph.box, letter);
  paragraph.shape = SSFT_Shape(paragraph.box);
}

// Of two tables that overlap the outer or larger one stays.
void settle_with_later(TaggedPdfParse& parse, std::size_t index) {
  TAG_TABLE& table = parse.tables[index];
  for (std::size_t i = index + 1; i < parse.tables.size() && !table.dropped; ++i) {
    TAG_TABLE& later = parse.tables[i];
    if (later.dropped || !table.shape.IsIntersect(later.box)) continue;
    // Containment goes before area, and of two equal areas the earlier table stays. With 600
    // against 900 and neither inside the other, this table becomes a paragraph and the loop ends.
    const bool later_goes = table.shape.IsContain(later.box) ||
                            (!later.shape.IsContain(table.box) && area_of(table.box) >= area_of(later.box));
    make_paragraph_of(parse, later_goes ? later : table);
  }
}

void place_tables(TaggedPdfParse& parse) {
  for (std::size_t i = 0; i < parse.tables.size(); ++i) {
    TAG_TABLE& table = parse.tables[i];
    if (table.dropped || table.letters.empty()) continue;
    if (parse.other_shape.IsIntersect(table.box)) {
      const bool lies_in_one = std::ranges::any_of(
          parse.other_regions, [&table](const TAG_REGION& region) { return region.shape.IsContain(table.box); });
      // Inside a single region the table goes together with its text, as that region already
      // covers it; across an edge its letters are kept as a paragraph.
      if (lies_in_one)
        table.dropped = true;
      else
        make_paragraph_of(parse, table);
      continue;
    }
    table.container = place_of(parse, table.box);
    if (!table.container) {
      // A table across a container's edge keeps its text as a paragraph. One that meets no
      // container gets here when the page takes no leftovers, and it goes with its text.
      if (parse.container_shape.IsIntersect(table.box))
        make_paragraph_of(parse, table);
      else
        table.dropped = true;
      continue;
    }
    // Foreign groups go before the table has passed its last test, so they stay dropped even if it
    // becomes a paragraph below.
    for (TAG_GROUP& group : parse.groups)
      if (&group != table.group && table.shape.IsIntersect(group.box)) group.dropped = true;
    // Paragraphs made of earlier tables count here as well, so a table around one of those becomes
    // a paragraph too.
    const bool holds_paragraph = std::ranges::any_of(
        parse.paragraphs, [&table](const TAG_PARA& paragraph) { return table.shape.IsContain(paragraph.box); });
    if (holds_paragraph)
      make_paragraph_of(parse, table);
    else
      settle_with_later(parse, i);
  }
}

void settle_groups(TaggedPdfParse& parse) {
  for (std::size_t i = 0; i < parse.groups.size(); ++i) {
    TAG_GROUP& group = parse.groups[i];
    for (std::size_t n = i + 1; n < parse.groups.size() && !group.dropped; ++n) {
      TAG_GROUP& later = parse.groups[n];
      if (later.dropped || !meet(group.box, later.box)) continue;
      const bool later_goes = lies_inside(later.box, group.box) ||
                              (!lies_inside(group.box, later.box) && area_of(group.box) >= area_of(later.box));
      (later_goes ? later : group).dropped = true;
    }
    if (group.dropped) continue;
    // Dropped members do not count, which is why tables and figures must have been placed by now.
    const auto members = [&group](const auto& blocks) {
      return std::ranges::count_if(blocks, [&](const TAG_BLOCK& b) { return !b.dropped && b.group == &group; });
    };
    // A frame around a table is the table's own.
    group.dropped = members(parse.tables) == 1 && members(parse.figures) == 0 && members(parse.paragraphs) == 0;
    if (!group.dropped) parse.group_shape.Insert(group.box);
  }
}

// --- Figures ---

void place_figure(TaggedPdfParse& parse, std::size_t index) {
  TAG_FIGURE& figure = parse.figures[index];
  figure.shape.Remove(parse.other_shape);
  fit_box(figure);
  if (figure.dropped) return;
  for (TAG_REGION& container : parse.containers) {
    if (!container.shape.IsIntersect(figure.box)) continue;
    if (container.shape.IsContain(figure.box))
      figure.container = &container;
    else
      split_by_container(parse, figure, container);
  }
  if (!figure.container && parse.leftovers_to_page) figure.container = &*parse.page_region;
  figure.dropped = !figure.container;
  // Where two figures overlap, the later one keeps the common part, and no margin is left between
  // them.
  for (std::size_t i = index + 1; i < parse.figures.size() && !figure.dropped; ++i)
    if (const TAG_FIGURE& later = parse.figures[i]; !later.dropped && meet(figure.box, later.box))
      cut_from_figure(figure, later.shape, 0);
}

void clear_figure_of_others(TaggedPdfParse& parse, std::size_t index) {
  TAG_FIGURE& figure = parse.figures[index];
  // The figure's own group may overlap it; a foreign one splits it. Both loops test the figure
  // again at each step, because a cut may use it up.
  for (TAG_GROUP& group : parse.groups)
    if (!figure.dropped && !group.dropped && &group != figure.group && figure.shape.IsIntersect(group.box))
      split_by_group(parse, figure, group);
  for (const TAG_TABLE& table : parse.tables)
    if (!figure.dropped && !table.dropped && figure.shape.IsIntersect(table.box))
      cut_from_figure(figure, table.shape, MARGIN);
}

template <class STEP>
void for_each_figure(TaggedPdfParse& parse, STEP step) {
  for (std::size_t i = 0; i < parse.figures.size(); ++i)  // the list grows
    if (!parse.figures[i].dropped) step(parse, i);
}

// --- Paragraphs ---

void place_paragraphs(TaggedPdfParse& parse) {
  add_paragboxes(parse);
  if (parse.paragraph_boxes.empty()) return;
  cut_paragraphs_from_figures(parse);
  show(parse, "Added paragboxes");
  std::vector<tagRECT> tables;
  for (const TAG_TABLE& table : parse.tables)
    if (!table.dropped) tables.push_back(table.box);
  parse.blocked_shape = SSFT_Shape(tables);
  parse.blocked_shape.Union(parse.other_shape);
  separate_paragboxes(parse);
  show(parse, "Added paragboxes");
  complete_paragboxes(parse);
  show(parse, "Complete paragboxes");
}

}  // namespace

void survey_tagged_zones(TaggedPdfParse& parse, POLY_LIST& tree) {
  if (!parse.image || tree.empty()) return;
  if (pparse_PDF_tagged_debugdetailwin) show_tagged_regions(parse, tree);
  if (!find_page_region(parse, tree)) return;
  collect_regions(parse);
  // With no container and a page that takes no leftovers, no block could get a place.
  if (!parse.leftovers_to_page && parse.containers.empty()) return;
  place_groups(parse);
  place_tables(parse);
  for_each_figure(parse, place_figure);
  settle_groups(parse);
  for_each_figure(parse, clear_figure_of_others);
  show(parse, "Surveyed zones");
  place_paragraphs(parse);
  tidy_figures(parse);
  make_tagged_regions(parse);
  if (pparse_PDF_tagged_debugresultwin) show_tagged_regions(parse, tree);
}

}  // namespace zenk
