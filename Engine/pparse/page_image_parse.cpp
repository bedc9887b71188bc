/*
 * Takes one page image from raw outlines to sorted text and nontext regions, with the job's tree
 * as the state that the steps change in place. decomp_image sets the order: load and clean the
 * outlines, take rule lines out, find clumps, parse each top node into a region, then sort. A job
 * marked as pdf_page takes a separate road, where pdf_parse stands in for the clump search and the
 * region parse. A tree that comes ready skips tracing, line removal and clump search. Cancelling
 * is asked about between steps and leaves the tree as far as it got.
 */
#include "Engine/pparse/page_image_parse.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <cstring>
#include <string>

#include "Core/debug/debug_log.h"
#include "Core/ocrclass/characters/font_statistics.h"
#include "Core/ocrclass/outlines/image_outlines.h"
#include "Core/ocrclass/outlines/smoothness_view.h"
#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/regions/region_tree.h"
#include "Core/ocrclass/regions/tree_check.h"
#include "Engine/analysis/page_tree_file.h"
#include "Engine/pparse/clumps/clump_finder.h"
#include "Engine/pparse/clumps/dust_removal.h"
#include "Engine/pparse/clumps/shape_measures.h"
#include "Engine/pparse/neighbours/dot_screens.h"
#include "Engine/pparse/pdf/page_background.h"
#include "Engine/pparse/pdf/pdf_parse.h"
#include "Engine/pparse/records/parse_views.h"
#include "Engine/pparse/region_parse.h"
#include "Engine/pparse/regions/region_fixups.h"
#include "Engine/pparse/rules/line_removal.h"
#include "host/base/log.h"
#include "host/base/strings.h"
#include "host/base/wanted_files.h"
#include "host/image/image_ops.h"
#include "host/page/page.h"
#include "thresholds/layer_thresholds.h"
#include "thresholds/page_parse_thresholds.h"

namespace zenk {

namespace {

// One visitor serves all tops, so it can gather counts across them. What it returns reaches
// poly_tree_visit alone: a false under one top does not keep the next tops from being visited.
template <class VISIT>
void for_each_node(const POLY_LIST& tree, VISIT&& visit) {
  for (POLY_BASE* top : tree) poly_tree_visit(*top, visit);
}

// --- Specks ---

struct SPECKLE_STATISTICS {
  std::array<i32, 16> by_area{};  // outlines of each absolute area; larger ones do not count
  // POLYT_STEP nodes with more steps than the caller's bound.
  i32 long_outlines = 0;
};

SPECKLE_STATISTICS speckle_statistics(const POLY_LIST& tree, i32 long_from) {
  SPECKLE_STATISTICS specks;
  for_each_node(tree, [&](const POLY_BASE& node) {
    // Areas carry a sign, so the absolute value is the index: -3 and 3 both land in by_area[3],
    // and 16 is the first area left out. Nodes of every kind count here, while only POLYT_STEP
    // nodes can count as long.
    const std::size_t area = static_cast<std::size_t>(std::abs(node.area));
    if (area < specks.by_area.size()) ++specks.by_area[area];
    specks.long_outlines += node.kind == POLYT_STEP && node.count > long_from;
  });
  return specks;
}

// Rounds down, then caps: ratio 0.5 of size 301 is 150, and a limit of 100 makes that 100.
i32 share_of(f64 ratio, i32 size, i32 limit) { return std::min(static_cast<i32>(size * ratio), limit); }

SPECKLE_STATISTICS count_specks(const ParseJob& job) {
  // Width and height together stand for the size of the page, so the length from which an outline
  // counts as long grows with the page until the limit holds it.
  const i32 around = job.image.x_size() + job.image.y_size();
  return speckle_statistics(
      job.tree, share_of(pparse_speckle_minperimeter_thrratio, around, pparse_speckle_minperimeter_thrlimit));
}

bool are_many_lone_pixels(const PIXELS& image, i64 count) {
  // The first factor is made floating point, so the product of the sides cannot overflow 32 bits.
  return static_cast<f64>(count) > static_cast<f64>(image.x_size()) * image.y_size() * pparse_speckle_area1_arearatio;
}

// Whether the whole page is parsed, and so noisy that this shows before anything is traced.
bool is_plainly_speckled(const ParseJob& job) {
  if (job.tree_ready || job.tree.size() != 1) return false;
  const POLY_BASE& region = *job.tree.front();
  // The area must equal that of the box as well: a region with a cut corner can have the page's
  // box without covering the page.
  const bool is_whole_page = region.children.empty() &&
                             region.box == I2BOX(0, 0, job.image.x_size(), job.image.y_size()) &&
                             i64{region.box.width()} * region.box.height() == std::abs(i64{region.area});
  return is_whole_page && are_many_lone_pixels(job.image, CountLonePixels(job.image));
}

// Whether the page is to be cleaned before it is worth a parse.
bool is_speckled(const PIXELS& image, const SPECKLE_STATISTICS& specks) {
  constexpr i32 SMALL_IMAGE = 2000;  // width and height together: long outlines say nothing there
  const i32 width = image.x_size(), height = image.y_size();
  // Outlines of area 1 are judged first and at any image size; the long ones below matter only on
  // larger images.
  if (are_many_lone_pixels(image, specks.by_area[1])) return true;
  const i32 many =
      share_of(pparse_speckle_minperimeter_cntratio, std::min(width, height), pparse_speckle_minperimeter_cntlimit);
  return width + height > SMALL_IMAGE && specks.long_outlines > many;
}

// Deletes outlines, with all that lies inside, and searches what stays.
template <class PREDICATE>
void remove_outlines(POLY_LIST& tree, PREDICATE&& goes) {
  // An explicit stack replaces recursion. A child list is pushed only once its node is kept, and
  // nodes are deleted only from the list being walked, so no pointer on the stack outlives its
  // node.
  std::vector<POLY_LIST*> open{&tree};
  while (!open.empty()) {
    POLY_LIST& nodes = *open.back();
    open.pop_back();
    for (DLIST_ITERATOR<POLY_BASE> it(nodes); !it.at_end();) {
      if (it->kind == POLYT_STEP && goes(**it)) {
        // Removing already moves the iterator on, so the increment below is skipped.
        delete it.remove();
        continue;
      }
      if (!it->children.empty()) open.push_back(&it->children);
      ++it;
    }
  }
}

// Only POLYT_STEP nodes can go, so regions stay in the tree and keep their places.
void remove_all_outlines(POLY_LIST& tree) {
  remove_outlines(tree, [](const POLY_BASE&) { return true; });
}

void remove_small_outlines(POLY_LIST& tree, i32 least_area) {
  remove_outlines(tree, [least_area](const POLY_BASE& node) {
    // Pieces marked as part of a line stay whatever their size, but the search still goes into
    // their children.
    return std::abs(node.area) < least_area && !poly_test_flag(node, POLY_PART_OF_LINE);
  });
}

// The area from which on there are few enough outlines, when those of up to 14 pixels are taken together.
i32 least_area_to_keep(const PIXELS& image, std::array<i32, 16> by_area) {
  constexpr i64 MANY = 55000, PIXELS_EACH = 50;
  // One outline per 50 pixels, at most 55000: an image of 1000 by 1000 gets 20000, one of 2550 by
  // 3300 gets the cap.
  const i64 limit = std::min(i64{image.x_size()} * image.y_size() / PIXELS_EACH, MANY);
  // Sums from the top down, so by_area[i] becomes the count of areas i to 14. With a limit of
  // 20000, 15000 outlines of area 1 and 8000 of area 2 give 23000, 23000, 8000: the first sum
  // under the limit is at 2, and area 1 goes. A result of 0 means that nothing needs to go. The
  // array is a copy, so the caller's counts stay as they were.
  for (std::size_t i = by_area.size() - 2; i-- > 0;) by_area[i] += by_area[i + 1];
  return static_cast<i32>(std::ranges::find_if(by_area, [limit](i32 n) { return n < limit; }) - by_area.begin());
}

// --- Outlines ---

bool tree_has_flagged_region(const POLY_LIST& tree) {
  bool found = false;
  for_each_node(tree, [&found](const POLY_BASE& node) {
    const POLY_REGN* region = as_region(&node);
    found |= region && region_test_flags(*region, POLY_REGN::FRAME);
    return !found;
  });
  return found;
}

// Small outlines are too rough to tell what they are; these take them for fairly straight ones.
void mark_small_outline_shapes(const POLY_LIST& tree) {
  constexpr i32 SMALL = 16;  // pixels
  for_each_node(tree, [](POLY_BASE& node) {
    // Only nodes still at class 0 are touched, so a class set earlier survives. Both sides must be
    // under 16: a thin stroke 3 wide and 40 high is left alone.
    const bool is_small = node.shape_class == 0 && node.box.height() < SMALL && node.box.width() < SMALL;
    if (is_small) poly_set_shape_class(node, 1);
    return !is_small;
  });
}

void count_outline_tree(const POLY_LIST& tree) {
  i64 area = 0, steps = 0;
  i32 inverse = 0, nodes = 0, leaves = 0;
  for_each_node(tree, [&](const POLY_BASE& node) {
    // Signs are kept here, unlike in the speck counts, so areas of opposite sign offset each other
    // in the total.
    area += node.area;
    steps += node.count;
    inverse += poly_test_flag(node, POLY_INVERSE);
    ++nodes;
    leaves += node.children.empty();
  });
  _Info_total_area = static_cast<i32>(area);
  _Info_total_inverse = inverse;
  _Info_total_nodes = nodes;
  _Info_total_steps = static_cast<i32>(steps);
  _Info_total_leaves = leaves;
  _Info_total_parents = nodes - leaves;
  debug_log_printf(
      "Tree count:total_area=%d, total_inverse=%d, total_nodes=%d, total_steps=%d, total_leaves=%d, "
      "total_parents=%d\n",
      _Info_total_area.value, _Info_total_inverse.value, _Info_total_nodes.value, _Info_total_steps.value,
      _Info_total_leaves.value, _Info_total_parents.value);
  debug_log_write();
}

void take_lines_out(const ParseJob& job) {
  u32 flags = 0;
  if (job.vertical_text()) flags |= LINES_SKIP_SMALL;
  if (job.flags & DECOMP_WHOLE_LETTERS) flags |= LINES_SKIP_LETTERS;
  for (POLY_BASE* top : job.tree) {
    // Heights are set before the cancel check and before analyse_lines, the same order that
    // remove_lines_in_tree keeps.
    set_outline_heights(*top);
    if (job.cancelled()) return;
    // Only what lies below a top is searched, so the top node itself is never taken for a line.
    // Lines that are found go to job.lines.
    if (!top->children.empty()) analyse_lines(job.image, top->children, flags, job.lines);
  }
}

// --- Views ---

bool shows_page() { return zenk_show_page || imf_MRC_savelayers; }

// Outlines of clumps green, those without children that are none orange, all others red; regions blue.
void show_page(const char* title, const POLY_LIST& tree) {
  ParseView* view = shows_page() ? show_parse_image_window(title) : nullptr;
  if (!view) return;
  for_each_node(tree, [view](const POLY_BASE& node) {
    const bool is_clump = poly_test_flag(node, POLY_CLUMP);
    view->outline(node, node.kind != POLYT_STEP ? ViewColour::blue
                        : is_clump              ? ViewColour::green
                        : node.children.empty() ? ViewColour::orange
                                                : ViewColour::red);
    return !is_clump;
  });
}

// Text green, in reading order; tables blue, pictures red, all other blocks orange.
void show_regions(const ParseJob& job) {
  ParseView* view = shows_page() ? show_parse_image_window("Regions") : nullptr;
  if (!view) return;
  i32 number = 0;
  for (const POLY_REGN* region : job.text_regions) {
    view->outline(*region, ViewColour::green);
    // The counter goes up before use, so numbers start at 1 and follow the order of the list.
    view->number(region->box.top_left(), ++number, ViewColour::green);
  }
  for (const POLY_REGN* region : job.nontext_regions)
    view->outline(*region, region->type == TABLE_REGN                                     ? ViewColour::blue
                           : region->type == GRAPHIC_REGN || region->type == PICTURE_REGN ? ViewColour::red
                                                                                          : ViewColour::orange);
}

void show_smoothness(const POLY_LIST& tree) {
  ParseView* view = pparse_display_smoothness ? show_parse_image_window("Smoothness") : nullptr;
  if (!view) return;
  clumps_debug_from_file(tree, [view](const POLY_STEP& outline, SMOOTHNESS how) {
    view->outline(outline, how == SMOOTHNESS::SMOOTH  ? ViewColour::green
                           : how == SMOOTHNESS::ROUGH ? ViewColour::red
                                                      : ViewColour::grey);
  });
}

// The page with its clumps by the direction of their text. A file name of "*" stands for that of the page.
void save_clump_image(const ParseJob& job) {
  std::string path = _save_tiffclump.value;
  const std::size_t name = static_cast<std::size_t>(find_name(path.c_str()) - path.c_str());
  if (path.compare(name, 2, "*.") == 0 || path.substr(name) == "*") {
    const CPage* page = job.image.get_cpage();
    // Without a page name there is nothing to put in place of the star, and no image is saved.
    if (!page || !page->GetPathName()) return;
    const char* page_name = find_name(page->GetPathName());
    // Only the star is replaced. What follows it in the setting, such as .tif, stays as the
    // extension, and the folder before it stays as well.
    path.replace(name, 1, page_name, static_cast<std::size_t>(find_ext(page_name) - page_name));
  }
  ParseView view(job.image);
  for_each_node(job.tree, [&view](const POLY_BASE& node) {
    // Indexed by the direction code, which must therefore be 0, 1 or 2; a new code needs an entry
    // here.
    constexpr ViewColour BY_DIRECTION[] = {ViewColour::green, ViewColour::green, ViewColour::red};
    if (const POLY_REGN* region = as_region(&node))
      for (const CLUMP* clump : region->clumps) view.fill(clump->box, BY_DIRECTION[clump_direction_code(*clump)]);
  });
  tell_unless(view.save(path), path.c_str());
}

// --- Steps ---

// False when the page is to be cleaned first.
bool load_outlines(ParseJob& job) {
  // This test reads the pixels alone, so a hopeless page is turned away before the cost of tracing
  // it.
  if (job.despeckle_test && is_plainly_speckled(job)) return false;
  // Asked before loading, so the answer is about the tree as the caller handed it in.
  const bool has_frames = tree_has_flagged_region(job.tree);
  if (!job.tree_ready) {
    ZENK_LOG(LOG_PAGE_PARSE, 6, "Load outlines into tree.\n");
    load_outlines_into_tree(job.image, job.tree, job.pdf_page);
    // True although the work is not done: false is kept for noisy pages, and decomp_image asks
    // about cancelling itself.
    if (job.cancelled()) return true;
  }
  if (has_frames) remove_region_edge_slivers(job.tree);
  SPECKLE_STATISTICS specks = count_specks(job);
  if (job.cancelled()) return true;
  if (job.despeckle_test && is_speckled(job.image, specks)) {
    remove_all_outlines(job.tree);
    return false;
  }
  // Dust is removed only from outlines traced here; a ready tree keeps its own, though the area
  // limit below still applies to it.
  bool has_changed = !job.tree_ready && remove_dust(job.tree, job.image.x_size(), job.image.y_size(),
                                                    job.image.x_resolution(), job.flags & DECOMP_VERTICAL);
  if (job.cancelled()) return true;
  // The counts by area decide the next step, so they are taken again once dust has gone.
  if (has_changed) specks = count_specks(job);
  if (const i32 least_area = least_area_to_keep(job.image, specks.by_area); least_area > 0) {
    remove_small_outlines(job.tree, least_area);
    has_changed = true;
  }
  // Outlines have gone, so heights worked out with them present would no longer fit the tree.
  if (has_changed)
    for (POLY_BASE* top : job.tree) set_outline_heights(*top);
  if (job.cancelled()) return true;
  if (!job.tree_ready && !job.lenient())
    job.screens = find_dot_screens(job.tree, job.image.x_size(), job.image.y_size(), job.image.x_resolution());
  return true;
}

void find_clumps(ParseJob& job) {
  if (job.mark_small_shapes) mark_small_outline_shapes(job.tree);
  if (debug_log_is_on()) count_outline_tree(job.tree);
  show_page("Extract edges", job.tree);
  // Lines go before the clump search, so that letters touching a rule are cut free of it by the
  // time clumps are formed.
  if (!job.tree_ready) take_lines_out(job);
  if (job.cancelled()) return;
  // Done for ready trees too, which leave only after this step and the smoothness view.
  for (POLY_BASE* top : job.tree) mark_line_graphics(*top, job.image.x_resolution());
  show_smoothness(job.tree);
  if (job.tree_ready) return;
  ZENK_LOG(LOG_PAGE_PARSE, 6, "Find clumps in outline tree.\n");
  find_clumps_in_outline_tree(job.tree, job.image, job.flags);
  show_page("Find Clumps", job.tree);
}

void load_pdf_letters(ParseJob& job) {
  const CPage* page = job.image.get_cpage();
  job.textual_pdf = page && page->isTextualPdf();
  if (!job.textual_pdf) return;
  // The map covers the full image, so its cells share the page's coordinates. It is built only for
  // a textual PDF; otherwise the job's map is left as it came.
  job.pdf_letters = CellMap(I2BOX(0, 0, job.image.x_size(), job.image.y_size()));
  paint_pdf_letters_into_map(*page, job.pdf_letters);
  if (pparse_PDF_displayletters) show_map_cells("PDF letters", job.pdf_letters);
}

void parse_regions(ParseJob& job) {
  for (DLIST_ITERATOR<POLY_BASE> it(job.tree); !it.at_end() && !job.cancelled(); ++it) {
    POLY_BASE* node = *it;
    POLY_BASE* region = parse_region(job, *node);
    // Getting the same node back means that it was handled in place, and there is nothing to swap.
    if (region == node) continue;
    // The new region goes in while the old node still marks the place, so the order of the tops is
    // kept. Only then is the node unlinked and deleted.
    it.insert(region);
    job.tree.unlink(node);
    delete node;
  }
}

void sort_regions(ParseJob& job) {
  ZENK_LOG(LOG_PAGE_PARSE, 6, "Sort and extract regions.\n");
  // Has to come first, since the steps below that take the two lists rely on their being filled
  // here.
  region_tree_regroup(job.tree, job.text_regions, job.nontext_regions, job.keep_table_text);
  clip_tree_polygons(job.tree, {0, 0, job.image.x_size(), job.image.y_size()});
  // Which repairs run depends on where the tree came from. A ready tree gets its thin regions
  // retyped, a freshly traced one its big graphics consolidated, and the PDF road has neither its
  // frames dissolved nor its graphics consolidated.
  if (job.tree_ready) retype_thin_regions(job.text_regions, job.nontext_regions, job.image.x_resolution());
  if (!job.pdf_page) dissolve_frames(job.tree, job.text_regions);
  if (job.cancelled()) return;
  if (!job.tree_ready && !job.pdf_page) consolidate_big_graphics(job.text_regions, job.nontext_regions);
  // The tree has been regrouped and clipped by now, so heights are worked out anew for whoever
  // reads it next.
  for (POLY_BASE* top : job.tree) set_outline_heights(*top);
  clear_region_clump_marks(job.text_regions);
  show_regions(job);
}

// Areas of a colour are no rules to begin with. On a drawn page they may be, but for those that make a pattern.
void allow_rules(POLY_LIST& tree) {
  for (POLY_BASE* top : tree) poly_tree_visit(*top, [](POLY_BASE& node) { poly_set_flag(node, POLY_NOTRULE, false); });
}

// The road of a page that a PDF file drew: it is clean, and its text is known.
void parse_drawn_page(ParseJob& job) {
  // Found once and passed on, so that the page colour and pdf_parse work from the same index.
  const i32 background = page_background_index(job.image);
  load_outlines_into_tree(job.image, job.tree, false);
  if (job.cancelled()) return;
  // Clears POLY_NOTRULE on all nodes, so it must run before any step that sets the flag anew; run
  // later, it would wipe those marks out.
  allow_rules(job.tree);
  mark_stripes(job.tree, job.image);
  set_page_colour(job.tree, job.image, background);
  mark_dense_outlines(job.tree, job.image);
  check_outline_tree(job.tree, "load outlines");
  take_lines_out(job);
  if (job.cancelled()) return;
  pdf_parse(job, background);
  if (job.cancelled()) return;
  check_outline_tree(job.tree, "parse drawing");
  sort_regions(job);
}

}  // namespace

void decomp_image(ParseJob& job) {
  ZENK_LOG(LOG_PAGE_PARSE, 6, "Decomp image.\n");
  if (job.cancelled()) return;
  if (job.pdf_page) return parse_drawn_page(job);
  // False means only that the page is too noisy. A cancelled load returns true and is caught by
  // the check that follows.
  if (!load_outlines(job)) {
    job.speckled = true;
    return;
  }
  if (job.cancelled()) return;
  check_outline_tree(job.tree, "load outlines");
  if (_save_outline_tree_in_decomp_image.is_set())
    tell_unless(save_outline_tree(_save_outline_tree_in_decomp_image.value, job.tree, FONTSTAT_TABLE()) == 0,
                _save_outline_tree_in_decomp_image.value);
  find_clumps(job);
  if (job.cancelled()) return;
  // parse_regions hands the whole job on, so the letter map is filled before it starts.
  load_pdf_letters(job);
  check_outline_tree(job.tree, "find clumps");
  parse_regions(job);
  if (job.cancelled()) return;
  check_outline_tree(job.tree, "parse regions");
  if (_save_tiffclump.is_set() && !job.clump_callback) save_clump_image(job);
  sort_regions(job);
  check_outline_tree(job.tree, "sort regions");
  ZENK_LOG(LOG_PAGE_PARSE, 6, "Done decomp image.\n");
}

void remove_lines_in_tree(const PIXELS& image, POLY_LIST& tree, u32 mode, i32 line_width,
                          const DLIST<ZONE_PART>* given_lines) {
  enum MODE : u32 { THIN = 1, LONG = 2, HORIZONTAL = 4, VERTICAL = 8, DARK = 0x20, LIGHT = 0x40 };
  u32 flags = LINES_NO_SURROUNDINGS;
  SEGMENT_PARAMS parameters;
  // Mode 1 wins when 1 and 2 are both set.
  if (mode & THIN) {
    flags |= LINES_TRY_ALL;
    parameters = {.partner_factor = 1.5, .line_width = 2};
  } else if (mode & LONG) {
    flags |= LINES_SKIP_SMALL;
    // A fifth of an inch: 60 pixels at 300 dpi.
    parameters.line_width = image.x_resolution() / 5;
  }
  // A single direction limits the search; both bits or neither leave both directions open.
  if ((mode & (HORIZONTAL | VERTICAL)) == HORIZONTAL) flags |= LINES_HORIZONTAL_ONLY;
  if ((mode & (HORIZONTAL | VERTICAL)) == VERTICAL) flags |= LINES_VERTICAL_ONLY;
  // With both colour bits set, dark wins.
  if (mode & (DARK | LIGHT)) flags |= mode & DARK ? LINES_POSITIVE_ONLY : LINES_NEGATIVE_ONLY;
  if (given_lines) flags |= LINES_GIVEN_ONLY;
  // A width from the caller overrides the one that the mode chose.
  if (line_width != 0) parameters.line_width = line_width;
  // Without wishes of its own, a caller gets the search of page parse, which takes whole rules first.
  const bool has_wishes = mode & (THIN | LONG) || line_width != 0;

  load_outlines_into_tree(image, tree, false);
  for (POLY_BASE* top : tree) {
    set_outline_heights(*top);
    // The collection is null, so the found lines are not handed back. Mode 4 alone also passes
    // null parameters, while mode 2 or a width of its own passes those built above.
    analyse_lines(image, top->children, flags, nullptr, given_lines, has_wishes ? &parameters : nullptr);
  }
}

}  // namespace zenk
