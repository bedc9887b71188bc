/*
 * Pairs the letters or cuts of two outline trees and counts how they differ. In both classes the
 * entry method turns the regions of each side into items, lets find_partners link them by a test
 * of their geometry and hands over to compare_own_items; the check methods judge the outcome.
 * Items point back into the trees through source, so the regions have to outlive them, up to the
 * last call of display.
 */
#include "Engine/truth/differences/diff_groups.h"

#include <cstdlib>
#include <string>

#include "Core/ocrclass/letters/letter_image.h"
#include "Core/ocrclass/records/candidate.h"
#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/region.h"
#include "Engine/chop/chop_scoring.h"
#include "host/image/debug_window.h"
#include "host/text/characters.h"

namespace zenk {

namespace {

// A name's index is the value of its counter, so the order has to follow COUNTER. The assert
// notices a missing name, but not two that have changed places.
constexpr const char* GROUP_NAMES[] = {
    "g_ok",      "g_gttotal",  "g_matchtotal", "g_add",        "g_drop",       "g_split_in",  "g_split_out",
    "g_join_in", "g_join_out", "g_misclv_in",  "g_misclv_out", "g_misclv_grp", "g_seg_total", "g_err_total",
    "g_add_sp",  "g_drop_sp",  "g_case",       "g_misrec",     "g_pitch",      "g_inv",       "g_bold",
    "g_under",   "g_ital",     "g_serif",      "g_asc",        "g_mean",       "g_base",      "g_desc"};
static_assert(std::size(GROUP_NAMES) == DIFF_GRP::COUNTERS);
constexpr const char* CHOP_NAMES[] = {"c_ok",         "c_gttotal",    "c_matchtotal", "c_add",       "c_drop",
                                      "c_split_in",   "c_split_out",  "c_join_in",    "c_join_out",  "c_misclv_in",
                                      "c_misclv_out", "c_misclv_grp", "c_seg_total",  "c_err_total", "c_add_ok",
                                      "c_drop_ok",    "c_add_early",  "c_drop_early", "c_add_late",  "c_drop_late",
                                      "c_add_bad",    "c_drop_bad",   "c_typechange"};
static_assert(std::size(CHOP_NAMES) == DIFF_CHOP::COUNTERS);

// --- Letters ---

const LETTER_REC& letter_of(const DIFF_ITEM& item) { return *static_cast<const LETTER_REC*>(item.source); }
bool is_space(const LETTER_REC& letter) { return clump_space_kind(*letter.first_clump) != 0; }

// Without a letter flagged as chosen the last one stands in, so null means a clump that has no
// letters.
LETTER_REC* chosen_letter(const CLUMP& clump) {
  LETTER_REC* last = nullptr;
  for (LETTER_REC* letter : clump.letters) {
    if (letter_test_flags(*letter, LETTER_REC::CHOSEN)) return letter;
    last = letter;
  }
  return last;
}

// `number` tells the region, whose clumps a letter is drawn from.
void collect_letters(REGION_SPAN regions, DIFF_ITEMS& items) {
  items.clear();
  for (std::size_t i = 0; i < regions.size(); ++i)
    for (const CLUMP* clump = regions[i]->clumps.front(); clump;) {
      const LETTER_REC* letter = chosen_letter(*clump);
      const CLUMP* next = letter && letter->end_clump != clump ? letter->end_clump : nullptr;
      if (letter && letter->first_clump) {
        auto item = std::make_unique<DIFF_ITEM>();
        item->box = letter->box;
        item->source = letter;
        item->number = static_cast<i32>(i);
        items.push_back(std::move(item));
      }
      // A letter can span several clumps, so the walk goes on at its end_clump: from clump 3 with
      // end_clump 5, clump 4 is skipped. A letter without end_clump runs to the end of the region
      // and ends the walk. One whose end_clump is this same clump moves on by one, or the loop
      // would stay here.
      clump = next || (letter && !letter->end_clump) ? next : regions[i]->clumps.get_next(clump);
    }
  number_items(items);
}

// One common black pixel is enough. The loops run over the shared part of both boxes in page
// coordinates, and each box's corner is taken off to index its own image. Pixels are single bits
// with the leftmost one highest: x = 10 tests 0x80 >> 2 = 0x20.
bool shares_ink(const LETTER_REC& a, const POLY_REGN& region_a, const LETTER_REC& b, const POLY_REGN& region_b) {
  const PIXELS image_a = letter_render_pixels(a, region_a.clumps), image_b = letter_render_pixels(b, region_b.clumps);
  const auto is_ink = [](const PIXELS& image, i32 x, i32 y) {
    return x < image.x_size() && y < image.y_size() && *image.image_data(x, y) & 0x80 >> x % 8;
  };
  for (i32 y = std::max(a.box.y0, b.box.y0); y < std::min(a.box.y1, b.box.y1); ++y)
    for (i32 x = std::max(a.box.x0, b.box.x0); x < std::min(a.box.x1, b.box.x1); ++x)
      if (is_ink(image_a, x - a.box.x0, y - a.box.y0) && is_ink(image_b, x - b.box.x0, y - b.box.y0)) return true;
  return false;
}

// A share of either box will do, so that a narrow space inside a wide one still matches: 4 by 10
// within 20 by 10 have 40 in common, less than 70 but more than 14.
bool overlap_well(const I2BOX& a, const I2BOX& b) {
  constexpr f32 SHARE = 0.35f;
  const auto area = [](const I2BOX& box) { return static_cast<f32>(box.width() * box.height()); };
  const auto common = static_cast<f32>(a.h_overlap(b) * a.v_overlap(b));
  return common >= SHARE * area(a) || common >= SHARE * area(b);
}

// Gives the text of the other side: for a true item what the engine read, for an engine item the
// truth. A partner without candidates adds nothing.
std::u16string codes_of_partners(const DIFF_ITEM& item) {
  std::u16string codes;
  for (const DIFF_LINK& link : item.links)
    if (const CHOICE* choice = letter_of(*link.partner).candidates.front()) codes += choice_codes_string(*choice);
  return codes;
}

// --- Cuts ---

const CHOP_PT& chop_of(const DIFF_ITEM& item) { return *static_cast<const CHOP_PT*>(item.source); }

void collect_cuts(REGION_SPAN regions, DIFF_ITEMS& items) {
  items.clear();
  for (const POLY_REGN* region : regions)
    for (const CLUMP* clump : region->clumps)
      for (const POLY_STEP* outline : clump->outlines)
        for (const CHOP_PT* chop : outline->chops) {
          if (chop->direction != -1) continue;
          const CHOP_PT* end = chop_chain_end(*chop);
          auto item = std::make_unique<DIFF_ITEM>();
          // An upright or level cut has a box without width or height, so it is widened by one
          // here; chop_compare takes that off again before it tests for touching.
          item->box = I2BOX(chop->position, end ? end->position : chop->position);
          item->box.outset(1);
          item->source = chop;
          items.push_back(std::move(item));
        }
  number_items(items);
}

}  // namespace

DIFF_GRP::DIFF_GRP() : ERR_COUNT(GROUP_NAMES, SEGMENTATION_COUNTERS) {}

void DIFF_GRP::group_compare(const DIFF_PAGE& gt_page, const DIFF_PAGE& engine_page, REGION_SPAN gt_regions,
                             REGION_SPAN engine_regions) {
  collect_letters(gt_regions, gt_items_);
  collect_letters(engine_regions, engine_items_);
  find_partners(gt_items_, engine_items_, [&](const DIFF_ITEM& gt_item, const DIFF_ITEM& engine_item) {
    const LETTER_REC &truth = letter_of(gt_item), &read = letter_of(engine_item);
    // A space pairs with nothing but a space. Having no ink to share, spaces are compared by their
    // boxes.
    if (is_space(truth) != is_space(read)) return false;
    if (is_space(truth)) return overlap_well(truth.box, read.box);
    return truth.box == read.box ||
           shares_ink(truth, *gt_regions[gt_item.number], read, *engine_regions[engine_item.number]);
  });
  compare_own_items(gt_page, engine_page);
}

void DIFF_GRP::display(MANWIN& window, MANWIN*) const {
  constexpr i32 SAME = 17, DIFFERENT = 8;
  const auto first_code = [](const DIFF_ITEM& item) {
    const CHOICE* choice = letter_of(item).candidates.front();
    return choice && choice->count > 0 ? ChrUConv2Lower(choice->codes[0]) : u16{0};
  };
  window.brush_color(MANWIN::HOLLOW);
  for (const auto* errors : {&gt_errors_, &engine_errors_})
    for (const DIFF_ITEM* item : *errors) {
      if (!is_enabled(item->error)) continue;
      const bool agree = !item->links.empty() && first_code(*item) == first_code(*item->links.front().partner);
      window.pen_color(agree ? SAME : DIFFERENT);
      window.rectangle(item->box);
    }
  window.update();
}

bool DIFF_GRP::check_match(DIFF_ITEM* gt_item, DIFF_ITEM& engine_item) {
  if (!gt_item || gt_item->links.empty()) return false;
  i32 error = 0;
  // Each enabled cause is counted, but the item carries the last one noted: a letter off in both
  // case and baseline raises both counters and is marked BASELINE.
  const auto note = [&](i32 cause) {
    if (!is_enabled(cause)) return;
    ++counter(cause);
    error = cause;
  };
  const std::u16string read = codes_of_partners(*gt_item), truth = codes_of_partners(engine_item);
  if (truth != read) {
    // Equal texts pass whatever the grouping, so an "fi" divided into f and i goes on to the
    // comparison of lines and style. Differing texts are judged here for a plain pair alone.
    if (gt_item->state != DIFF_ITEM::PAIR) return false;
    const bool same_letter =
        truth.size() == 1 && read.size() == 1 && ChrUConv2Lower(truth[0]) == ChrUConv2Lower(read[0]);
    note(same_letter ? CASE_ONLY : MISREAD);
    // Only a wrong text costs the match; the differences noted below leave COUNT_MATCH_TOTAL as it
    // is.
    if (error) --counter(COUNT_MATCH_TOTAL);
  }
  const CLUMP &a = *letter_of(*gt_item).first_clump, &b = *letter_of(engine_item).first_clump;
  const auto differs = [&](u32 flag) { return clump_test_flags(a, flag) != clump_test_flags(b, flag); };
  const auto is_off = [](i32 line_a, i32 line_b) { return std::abs(line_a - line_b) > 1; };
  if (differs(CLUMP::LETTER_LIKE)) note(PITCH);  // which means fixed pitch by now
  if (differs(CLUMP::INVERSE)) note(INVERSE);
  if ((a.underline_size > 0) != (b.underline_size > 0)) note(UNDERLINE);
  if (is_off(a.cap_line, b.cap_line)) note(CAP_LINE);
  if (is_off(a.x_line, b.x_line)) note(X_LINE);
  if (is_off(a.baseline, b.baseline)) note(BASELINE);
  if (is_off(a.descender_line, b.descender_line)) note(DESCENDER_LINE);
  mark(*gt_item, engine_item, error ? DIFF_ITEM::PAIR : DIFF_ITEM::RIGHT, error);
  return !error;
}

bool DIFF_GRP::check_space(DIFF_ITEM& item, i32 space_counter) {
  const int kind = clump_space_kind(*letter_of(item).first_clump);
  if (kind == 0) return false;
  // Kind 1 is explained away without a count, other kinds of space are errors. Both return true,
  // while false means that the item is no space.
  if (kind == 1) {
    item.state = DIFF_ITEM::EXPLAINED;
  } else {
    ++counter(space_counter);
    --counter(COUNT_MATCH_TOTAL);
  }
  return true;
}

DIFF_CHOP::DIFF_CHOP() : ERR_COUNT(CHOP_NAMES, SEGMENTATION_COUNTERS) {}

void DIFF_CHOP::chop_compare(const DIFF_PAGE& gt_page, const DIFF_PAGE& engine_page, REGION_SPAN gt_regions,
                             REGION_SPAN engine_regions) {
  collect_cuts(gt_regions, gt_items_);
  collect_cuts(engine_regions, engine_items_);
  find_partners(gt_items_, engine_items_, [](const DIFF_ITEM& gt_item, const DIFF_ITEM& engine_item) {
    I2BOX a = gt_item.box, b = engine_item.box;
    a.outset(-1);
    b.outset(-1);
    return I2BOX_touches(a, b);
  });
  compare_own_items(gt_page, engine_page);
}

void DIFF_CHOP::display(MANWIN& window, MANWIN*) const {
  constexpr i32 TRUE_CUT = 7, OWN_CUT = 3;
  const auto draw = [&](const std::vector<DIFF_ITEM*>& errors, i32 colour) {
    window.pen_color(colour);
    for (const DIFF_ITEM* item : errors) {
      if (!is_enabled(item->error)) continue;
      const CHOP_PT &start = chop_of(*item), *const end = chop_chain_end(start);
      window.move(start.position.x, start.position.y);
      if (end) window.draw(end->position.x, end->position.y);
      window.mark(start.position.x, start.position.y);
    }
  };
  draw(gt_errors_, TRUE_CUT);
  draw(engine_errors_, OWN_CUT);
  window.update();
}

bool DIFF_CHOP::check_match(DIFF_ITEM* gt_item, DIFF_ITEM& engine_item) {
  if (!gt_item || gt_item->state != DIFF_ITEM::PAIR) return false;
  const bool changed = is_enabled(TYPE_CHANGE) && chop_of(*gt_item).type != chop_of(engine_item).type;
  if (changed) ++counter(TYPE_CHANGE);
  // A cut in the right place stays RIGHT even if its type differs. The change then goes along as
  // the cause, and the result is false.
  mark(*gt_item, engine_item, DIFF_ITEM::RIGHT, changed ? i32{TYPE_CHANGE} : COUNT_OK);
  return !changed;
}

// Cuts have a counter for each of their four types, and each of these one for the other side beside it.
bool DIFF_CHOP::check_alone(DIFF_ITEM& item, i32 first_counter) {
  // A dropped cut of type 2 counts at DROPPED + 4, an added one at ADDED + 4. Types outside 0 to 3
  // are clamped, so as not to run into TYPE_CHANGE at ADDED + 8.
  const i32 cause = first_counter + 2 * std::clamp<i32>(chop_of(item).type, 0, 3);
  if (!is_enabled(cause)) {
    item.state = DIFF_ITEM::EXPLAINED;
    return false;
  }
  ++counter(cause);
  --counter(COUNT_MATCH_TOTAL);
  return true;
}

}  // namespace zenk
