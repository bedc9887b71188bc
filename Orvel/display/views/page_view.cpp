/*
 * Paints one page into the developer's window in layers and finds the record that lies under a
 * click. page_view_draw_page gathers what the page and its engine context hold into PAGE_PARTS,
 * and page_view_draw lays them over the image: cell map, regions, letters, outline lists, host
 * zones, and last the frame of the picked record. The record in kept carries the window number,
 * the layer above the image and the class dump from one drawing to the next, so a redraw in the
 * same window can leave the image alone. The inspection loop finds clicked clumps through
 * record_at_point and shows copies.
 */
#include "Orvel/display/views/page_view.h"

#include <algorithm>
#include <memory>
#include <string>
#include <utility>

#include "Core/debug/outline_views.h"
#include "Core/ocrclass/outlines/polygon_points.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/engine_state.h"
#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/text_line.h"
#include "Core/ocrclass/records/vector_polygon.h"
#include "Engine/pparse/neighbours/neighbour_views.h"
#include "Engine/pparse/records/parse_views.h"
#include "Orvel/display/views/letter_overlay.h"
#include "Orvel/display/views/page_painter.h"
#include "Orvel/display/views/zone_views.h"
#include "Orvel/records/page_context.h"
#include "host/base/threshold.h"
#include "host/image/debug_window.h"
#include "host/text/languages.h"
#include "thresholds/startup.h"

namespace zenk {

namespace {

// What stays from one drawing to the next.
struct KEPT {
  u32 window = 0;         // MANWIN::number of the one whose image is drawn
  std::size_t layer = 0;  // above it
  std::unique_ptr<MANWIN> class_dump;
};
ProcessObject<KEPT> kept;

// Clears either what lies above the image or the whole window, as redraw_sign asks. A positive one
// keeps the image if the window is the one drawn last. A negative one forces a full redraw and is
// turned positive here, so that -1 redraws the image once and 1 then keeps it. At 0 the window is
// wiped and no image is drawn.
void draw_ground(DISPLAY_CONTROLS& controls, MANWIN& window, const CImage* image) {
  if (kept.get().window == window.number() && controls.redraw_sign > 0) {
    window.clear_from(kept.get().layer);
    return;
  }
  window.clear_from(0);
  if (controls.redraw_sign != 0 && image) window.image(0, 0, *image);
  constexpr i32 FAINT = 1;
  if (zenk_show_def & FAINT) window.fade(0.1f);
  controls.redraw_sign = static_cast<i8>(controls.redraw_sign < 0 ? -controls.redraw_sign : controls.redraw_sign);
  // The layer is read after the image and the fade, so that a later clear_from leaves both in
  // place.
  kept.get().window = window.number(), kept.get().layer = window.layer();
}

void draw_cell_map(MANWIN& window, const CellMap& map) {
  window.text_size(6);
  for (i32 y = 0; y < map.height(); ++y)
    for (i32 x = 0; x < map.width(); ++x) {
      const u8 cell = map.row(y)[x];
      if (cell == 0) continue;
      window.text_color(cell == 1 ? 8 : 3);
      window.move(static_cast<f32>(map.origin().x + x * CELL_SIZE + 2),
                  static_cast<f32>(map.origin().y + y * CELL_SIZE + 1));
      window.text("S");
    }
}

// By who has decided what the letter says: a combination of classifiers, one of them, or nobody.
void draw_text_letters(MANWIN& window, const POLY_REGN& region) {
  for (const CLUMP* clump : region.clumps)
    for (const LETTER_REC* letter : clump->letters) {
      if (!letter_test_flags(*letter, LETTER_REC::CHOSEN)) continue;
      const CHOICE* choice = letter_top_choice(*letter);
      window.pen_color(!choice ? 3 : choice->is_combined() ? 6 : 17);
      window.rectangle(letter->box);
    }
}

void draw_outline_lists(MANWIN& window, std::span<const POLY_LIST* const> lists) {
  constexpr i32 PENS[] = {6, 17, 3, 5, 6, 7, 3, 9, 10, 7};
  for (std::size_t i = 0; i < lists.size(); ++i)
    for (const POLY_BASE* node : *lists[i]) display_outline(*node, window, PENS[i % std::size(PENS)]);
}

// --- The host's page ---

std::string zone_label(const CZone& zone, const char* prefix, int index) {
  constexpr const char* TYPES[] = {"Flow", "Table", "Graphic", "Auto", "Ignore", nullptr, "Vertical", "Left", "Right"};
  const bool is_known = zone.type >= 0 && zone.type < static_cast<i32>(std::size(TYPES)) && TYPES[zone.type];
  // Parts with nothing special to say are left out. With prefix USR, index 0, type 1, seq 2 and
  // filling_method 3 the label begins USR zone 0 Table (2) fm=3; a filling_method of 1 adds
  // nothing, nor does a module of 0 or ENGINE_MODULE.
  std::string label =
      std::string(prefix) + "zone " + std::to_string(index) + " " + (is_known ? TYPES[zone.type] : "Unknown");
  if (zone.seq) label += " (" + std::to_string(zone.seq) + ")";
  if (zone.filling_method > 1) label += " fm=" + std::to_string(zone.filling_method);
  if (zone.module && zone.module != ENGINE_MODULE) label += " rm=" + std::to_string(zone.module);
  const char* separator = " ";
  for (const i32 language : zone.languages) {
    if (language < 0) break;
    if (const char* name = language_row(language).name) label += separator + std::string(name);
    separator = ", ";
  }
  return label;
}

void draw_zone(MANWIN& window, const CZone& zone, const char* prefix, int index) {
  constexpr f32 LABEL = 24;
  const i32 pen = zone_pen(zone.type);
  window.pen_color(pen);
  draw_zone_outline(zone, window);
  window.text_color(pen);
  window.text_size(LABEL);
  window.move(static_cast<f32>(zone.rect.left), std::max(static_cast<f32>(zone.rect.top), LABEL));
  window.text(zone_label(zone, prefix, index));
  if (zone.type == WT_TABLE) table_view_draw(zone, window);
}

void draw_host_page(MANWIN& window, const CPage& page) {
  for (int i = 0; i < page.UserZoneCount(); ++i) draw_zone(window, page.UserZone(i), "USR ", i);
  for (int i = 0; i < page.OCRZoneCount(); ++i) draw_zone(window, page.OCRZone(i), "", i);
  window.pen_color(17);
  for (int i = 0; i < page.FrameCount(); ++i) window.rectangle(to_box(page.Frame(i).rect));
  window.pen_color(19);
  for (int i = 0; i < page.LineCount(); ++i) {
    const RLINE& line = page.Line(i);
    window.move(static_cast<f32>(line.x1), static_cast<f32>(line.y1));
    window.draw(static_cast<f32>(line.x2), static_cast<f32>(line.y2));
  }
}

}  // namespace

void page_view_reset() { kept.get() = {}; }

// 1 to 6 ask for one image, and null comes back if the page lacks it: 3 is BY_NUMBER[2],
// IMAGE_PREPROCESSED. 255 takes the first one present in the order of FIRST_OF. Other values, 0
// among them, give null.
const CImage* page_view_image(const DISPLAY_CONTROLS& controls, const CPage& page) {
  constexpr int BY_NUMBER[] = {IMAGE_OCR,       IMAGE_PAGE_PARSE, IMAGE_PREPROCESSED,
                               IMAGE_TEMPORARY, IMAGE_PDF_INPUT,  IMAGE_LAYER};
  constexpr int FIRST_OF[] = {IMAGE_OCR,          IMAGE_PAGE_PARSE, IMAGE_LAYER,
                              IMAGE_PREPROCESSED, IMAGE_TEMPORARY,  IMAGE_PDF_INPUT};
  constexpr u8 ANY = 255;
  if (controls.image >= 1 && controls.image <= std::size(BY_NUMBER))
    return page.GetImage(BY_NUMBER[controls.image - 1]);
  if (controls.image == ANY)
    for (const int index : FIRST_OF)
      if (const CImage* image = page.GetImage(index)) return image;
  return nullptr;
}

void page_view_draw(DISPLAY_CONTROLS& controls, MANWIN* window, const PAGE_PARTS& parts, const PICKED_RECORD& picked) {
  if (!window) return page_view_reset();
  draw_ground(controls, *window, parts.image);
  const I2BOX& page_box = engine_state().page_box;
  const I2BOX& focus = engine_state().debug_focus_box;
  window->pen_color(3);
  if (!page_box.is_empty()) window->rectangle(page_box);
  window->pen_color(6);
  if (page_box.contains(focus)) window->rectangle(focus);
  if (controls.cell_map && parts.cell_map && !parts.cell_map->empty()) draw_cell_map(*window, *parts.cell_map);

  VIEW_JOB job{.controls = controls, .window = *window, .page = page_box, .picked = picked.record};
  // The dump window travels from kept into the job, where VIEW_JOB::dump() finds it or makes one
  // on demand, and back again at the end. It is emptied here, so that old text does not mix with
  // that of this drawing, and without a report it is dropped.
  std::unique_ptr<MANWIN>& class_dump = kept.get().class_dump;
  if (!controls.report) class_dump.reset();
  if (class_dump) class_dump->clear();
  job.class_dump = std::move(class_dump);
  if (parts.outline_tree)
    for (POLY_BASE* node : *parts.outline_tree)
      if (POLY_REGN* region = as_region(node)) region_view_draw(job, *region);
  if (controls.text_letters)
    for (const POLY_REGN* region : parts.text_blocks) draw_text_letters(*window, *region);
  if (std::ranges::any_of(controls.outline_lists, [](u8 wanted) { return wanted != 0; }))
    draw_outline_lists(*window, parts.outline_lists);
  if (parts.page) {
    if (controls.zones) draw_host_page(*window, *parts.page);
    letter_overlay_draw(controls, *window, *parts.page, parts.captured);
  }
  if (job.class_dump) job.class_dump->update();
  class_dump = std::move(job.class_dump);
  window->pen_color(3);
  if (picked.record) window->rectangle(picked.box);
  window->update();
}

void page_view_draw_page(DISPLAY_CONTROLS& controls, MANWIN* window, CPage& page, const PICKED_RECORD& picked,
                         std::span<const CAPTURED_LETTER> captured) {
  PAGE_PARTS parts{.page = &page, .image = page_view_image(controls, page), .captured = captured};
  // The parts point into the context, so it must outlive the drawing. Without a context the image
  // and the host's zones can still be drawn.
  if (LocateOrvelCtx* const context = page.engine_ctx) {
    parts.cell_map = &context->cell_map;
    parts.outline_lists = {&context->columns, &context->signatures, &context->colour_tree};
    parts.outline_tree = &context->outline_tree;
    parts.text_blocks = context->text_blocks;
  }
  page_view_draw(controls, window, parts, picked);
}

void table_view_draw(const CZone& zone, MANWIN& window) {
  constexpr i32 LABEL = 10;
  display_table_cells(zone, window);
  const int cells = zone.table ? zone.table->GetCellNumber() : 0;
  window.text_color(5);
  window.text_size(LABEL);
  for (int i = 0; i < cells; ++i) {
    tagRECT cell;
    if (!zone.table->GetCellRect(i, cell)) continue;
    // Cell rectangles count from the corner of the zone: a cell at left 40 in a zone at 100 gets
    // its number at 140.
    window.move(static_cast<f32>(zone.rect.left + cell.left), static_cast<f32>(zone.rect.top + cell.top + LABEL));
    window.text(std::to_string(i));
  }
}

// --- What lies at a point ---

POLY_BASE* object_at_point(I2COORD point, const DLIST<POLY_BASE>& tree) {
  POLY_BASE* found = nullptr;
  // Goes down one level per round. The first node around the point is taken and its later siblings
  // are not tried, even if nothing inside it holds the point; the region found last is then the
  // answer. An outline ends the search, so outlines inside it are not looked at.
  for (const DLIST<POLY_BASE>* level = &tree; level;) {
    const DLIST<POLY_BASE>* inner = nullptr;
    for (POLY_BASE* node : *level) {
      const POLY_VECT* const polygon = as_polygon(node);
      if (!node->box.contains(point) || (polygon && vect_point_inside(*polygon, point) == 0)) continue;
      found = node;
      inner = as_region(node) ? &node->children : nullptr;
      break;
    }
    level = inner;
  }
  return found;
}

namespace {

PICKED_RECORD cut_near(I2COORD point, const CLUMP& clump) {
  PICKED_RECORD nearest;
  i32 least = 0;
  for_chops(clump, [&](const CHOP_PT& chop) {
    const I2COORD away = chop.position - point;
    const i32 distance = away.x * away.x + away.y * away.y;
    // The test on record lets the first cut in whatever its distance. Squared distances suffice to
    // compare, and >= keeps the earlier of two equals: after 25, 9 and 9 the second cut stays.
    if (nearest.record && distance >= least) return;
    const auto [x, y] = chop.position;
    nearest = {&chop, I2BOX(x - 1, y - 1, x + 1, y + 1)}, least = distance;
  });
  return nearest;
}

}  // namespace

PICKED_RECORD record_at_point(i32 report, I2COORD point, std::span<POLY_REGN* const> text_blocks) {
  const auto at = [point](const auto& records) -> PICKED_RECORD {
    for (const auto* record : records)
      if (record->box.contains(point)) return {record, record->box};
    return {};
  };
  for (const POLY_REGN* region : text_blocks) {
    if (!region->box.contains(point)) continue;
    PICKED_RECORD found = report == REPORT_LINE    ? at(region->lines)
                          : report == REPORT_WORD  ? at(region->words)
                          : report >= REPORT_CLUMP ? at(region->clumps)
                                                   : PICKED_RECORD{region, region->box};
    // For a cut the clump is found first and then swapped for its nearest cut. The cast relies on
    // REPORT_CUT not lying below REPORT_CLUMP, as otherwise the record would be a region. A clump
    // without cuts leaves the record null, and the search goes on in the next region.
    if (found.record && report == REPORT_CUT) found = cut_near(point, *static_cast<const CLUMP*>(found.record));
    if (found.record) return found;
  }
  return {};
}

std::unique_ptr<POLY_REGN> region_for_trial(const POLY_REGN& region, const CLUMP** clump) {
  auto copy = std::make_unique<POLY_REGN>();
  copy->box = region.box;
  // The caller's pointer is nulled before the loop and set again when its clump is copied, so it
  // comes back null if the clump is not of this region or is left out by its space kind.
  const CLUMP* const wanted = clump ? std::exchange(*clump, nullptr) : nullptr;
  for (const CLUMP* of_region : region.clumps) {
    if (clump_space_kind(*of_region) != 0) continue;
    std::unique_ptr<CLUMP> trial = clump_copy(*of_region);
    if (of_region == wanted) *clump = trial.get();
    copy->clumps.append_at_end(trial.release());
  }
  return copy;
}

namespace {

NHOOD_VIEW view_of(INSPECTION kind) {
  switch (kind) {
    case INSPECT_GREENBELT:
      return nhood_view_greenbelt;
    case INSPECT_VOTE:
      return nhood_view_line_vote;
    case INSPECT_ROWS:
      return nhood_view_row_repeats;
    case INSPECT_COLUMNS:
      return nhood_view_column_repeats;
    // INSPECT_PROFILE comes here, as does a value without a case of its own.
    default:
      return nhood_view_profile;
  }
}

}  // namespace

void object_inspect_loop(INSPECTION kind, MANWIN& window, std::span<POLY_REGN* const> text_blocks,
                         const PIXELS& image) {
  while (true) {
    const MW_EVENT event = window.await_event(MW_EVENT::CLICK | MW_EVENT::SELECTION);
    if (event.type != MW_EVENT::CLICK && event.type != MW_EVENT::SELECTION) return;
    const I2COORD point{clamp_i16(static_cast<i32>(event.x0)), clamp_i16(static_cast<i32>(event.y0))};
    const auto* clump = static_cast<const CLUMP*>(record_at_point(REPORT_CLUMP, point, text_blocks).record);
    const auto region =
        std::ranges::find_if(text_blocks, [&](const POLY_REGN* r) { return clump && object_in_region(clump, *r); });
    // A click beside the clumps ends the loop here: clump is null, so the predicate fails for
    // every region.
    if (region == text_blocks.end()) return;
    // From here clump means the copy, or null for a clump that region_for_trial leaves out. In
    // that case nothing is shown and the loop waits for the next click. The copy is no const
    // object, which makes the const_cast below lawful.
    const std::unique_ptr<POLY_REGN> copy = region_for_trial(**region, &clump);
    const ParseViews views(&image);
    if (ParseView* view = clump ? show_parse_image_window("Neighbours of a letter") : nullptr)
      show_neighbourhood(*view, *copy, const_cast<CLUMP&>(*clump), image.y_resolution(), view_of(kind));
  }
}

void object_inspect_page(INSPECTION kind, MANWIN& window, const CPage& page) {
  if (!page.engine_ctx) return;
  // The first image of one bit per pixel in this order is used, and nothing happens if there is
  // none.
  for (const int index : {IMAGE_OCR, IMAGE_PAGE_PARSE, IMAGE_TEMPORARY})
    if (CImage* image = page.GetImage(index); image && image->bpp == 1)
      return object_inspect_loop(kind, window, page.engine_ctx->text_blocks, PIXELS(*image));
}

}  // namespace zenk
