/*
 * Draws regions with their lines, rules and labels, and tells of a picked region or line in the
 * class dump. region_view_draw walks a region and those nested in it with a stack of its own and
 * calls draw_region for each, which labels it, draws its parts and hands lines, clumps and words
 * to their own views. VIEW_JOB ties these calls together: it counts the regions, remembers how far
 * labels at the top edge have reached, and holds the dump window. region_stat_label builds the
 * label text, asking the region's own figures first and those of blocking after.
 */
#include <algorithm>
#include <cstdio>
#include <vector>

#include "Core/debug/outline_views.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/text_line.h"
#include "Core/ocrclass/records/zone_part.h"
#include "Engine/blocking/records/region_blocking.h"
#include "Orvel/display/views/page_painter.h"

namespace zenk {

namespace {

constexpr f32 REGION_LABEL = 30;

bool is_box_type(u32 type) { return type >= 8 && type <= 11; }

i32 pen_of_type(u32 type) {
  switch (type) {
    case 4:
      return 2;
    case 5:
      return 17;
    case 8:
      return 19;
    case 9:
      return 13;
    case 10:
      return 15;
    case 11:
      return 6;
    default:
      return static_cast<i32>(type) + 2;
  }
}

template <class... VALUES>
std::string formatted(const char* format, VALUES... values) {
  // Longer text is cut to 159 characters. The format is a plain string, so whoever adds a call
  // must match the values to it: an i32 for %d, an f64 for %g.
  char text[160];
  std::snprintf(text, sizeof text, format, values...);
  return text;
}

std::string own_statistic(const POLY_REGN& region, i32 which, i32 n) {
  switch (which) {
    case 1:
      return formatted("%d Pitch=%d", n, region.Pitch);
    case 2:
      return formatted("%d Width=%d", n, region.Width);
    case 3:
      return formatted("%d portness=%d", n, region.portness);
    case 4:
      return formatted("%d textline=%d", n, region.textline);
    case 5:
      return formatted("%d x_height=%g", n, f64{region.x_height});
    case 6:
      return formatted("%d joininess=%g", n, f64{region.joininess});
    case 7:
      return formatted("%d splittiness=%g", n, f64{region.splittiness});
    case 8:
      return formatted("%d noisiness=%g", n, f64{region.noisiness});
    case 9:
      return formatted("%d thickness=%g", n, f64{region.thickness});
    case 10:
      return formatted("%d dot_area=%g", n, f64{region.dot_area});
    case 11:
      return formatted("%d max_noise_area=%d", n, region.max_noise_area);
    case 12:
      return formatted("%d mean_dot_size=%g", n, f64{region.mean_dot_size});
    default:
      return {};
  }
}

std::string blocking_statistic(const POLY_REGN& region, const BK_REGN& text, i32 which, i32 n) {
  // There are two tables because a pointer to an i32 member cannot stand for one to an f64 member.
  // A statistic of 23 finds its row in WHOLES and, for region 4 with a clump_count of 120, gives 4
  // clump_count=120. Number 13 combines several figures and is put together apart from the tables.
  struct WHOLE {
    i32 which;
    const char* format;
    i32 REGION_STATISTICS::*value;
  };
  struct REAL {
    i32 which;
    const char* format;
    f64 REGION_STATISTICS::*value;
  };
  using S = REGION_STATISTICS;
  constexpr WHOLE WHOLES[] = {{14, "%d non_junk=%d", &S::non_junk},       {16, "%d med_size=%d", &S::med_size},
                              {17, "%d min_size=%d", &S::min_size},       {23, "%d clump_count=%d", &S::clump_count},
                              {24, "%d char_count=%d", &S::char_count},   {25, "%d sp_gaps=%d", &S::sp_gaps},
                              {26, "%d viable_gaps=%d", &S::viable_gaps}, {27, "%d dm_gaps=%d", &S::dm_gaps},
                              {32, "%d good_blanks=%d", &S::good_blanks}};
  constexpr REAL REALS[] = {{15, "%d nj_frac=%g", &S::nj_frac},
                            {18, "%d spacing=%g", &S::spacing},
                            {19, "%d dot_matrix=%g", &S::dot_matrix},
                            {20, "%d min_pitch=%g", &S::min_pitch},
                            {21, "%d max_pitch=%g", &S::max_pitch},
                            {22, "%d fixed_pitch=%g", &S::fixed_pitch},
                            {28, "%d fixed_good=%g", &S::fixed_good},
                            {29, "%d chop_good=%g", &S::chop_good},
                            {30, "%d FP_metric=%g", &S::FP_metric},
                            {31, "%d digit_frac=%g", &S::digit_frac},
                            {33, "%d fp_ev=%g", &S::fp_ev},
                            {34, "%d chop_good2=%g", &S::chop_good2},
                            {35, "%d blank_good=%g", &S::blank_good},
                            {36, "%d ev_var=%g", &S::ev_var},
                            {37, "%d var=%g", &S::var}};
  if (which == 13) {
    // The share is printed as a percentage: a spread of 0.125 gives bw=12.50%. For an empty box it
    // is 0.
    const f64 black = region.box.is_empty() ? 0 : 100.0 * text.spread;
    return formatted("%d p=%g (%.2f,%.2f), err=%.2f, bw=%.2f%%, fpm=%g", n, text.pitch_median, text.min_pitch,
                     text.max_pitch, text.var, black, text.FP_metric);
  }
  for (const WHOLE& w : WHOLES)
    if (w.which == which) return formatted(w.format, n, text.*w.value);
  for (const REAL& r : REALS)
    if (r.which == which) return formatted(r.format, n, text.*r.value);
  return {};
}

void draw_label(VIEW_JOB& job, const I2BOX& box, const std::string& label, i32 colour) {
  // Regions that start above 30 have their labels stacked downwards: with starts of 5 and 10 the
  // first label goes to 30, which becomes label_bottom, and the second to 60. The label of a
  // region at 200 stays at 200 and leaves label_bottom alone. The inner max keeps the upper bound
  // from falling below the lower, which std::clamp does not allow, when the page is short or its
  // box empty.
  const f32 top = std::clamp(static_cast<f32>(box.y0), job.label_bottom + REGION_LABEL,
                             std::max(static_cast<f32>(job.page.y1), job.label_bottom + REGION_LABEL));
  job.window.text_size(REGION_LABEL);
  job.window.text_color(colour);
  job.window.move(box.x0, box.y0 < REGION_LABEL ? top : static_cast<f32>(box.y0));
  job.window.text(label);
  if (box.y0 < REGION_LABEL) job.label_bottom = static_cast<i32>(top);
}

void draw_parts(VIEW_JOB& job, const DLIST<ZONE_PART>& parts, bool with_width) {
  for (const ZONE_PART* part : parts) {
    job.window.pen_color(std::max(static_cast<i32>(part->kind) - 1, 1));
    job.window.move(part->p1.x, part->p1.y);
    job.window.draw(part->p2.x, part->p2.y);
    if (!with_width) continue;
    // Half the thickness goes to either side, across the direction of the part: a vertical one at
    // x = 100 with thickness 6 spans 97 to 103. Taking min and max below lets p1 be either end.
    const f32 half = part->thickness / 2;
    const F4COORD off = part->kind == PART_VERTICAL ? F4COORD{half, 0} : F4COORD{0, half};
    job.window.rectangle({static_cast<i32>(std::min(part->p1.x, part->p2.x) - off.x),
                          static_cast<i32>(std::min(part->p1.y, part->p2.y) - off.y),
                          static_cast<i32>(std::max(part->p1.x, part->p2.x) + off.x),
                          static_cast<i32>(std::max(part->p1.y, part->p2.y) + off.y)});
  }
}

void draw_profile(VIEW_JOB& job, const LINE_REC& line) {
  if (!line.bk_line) return;
  const BK_LINE& text = blocking_of(line);
  job.window.pen_color(6);
  f32 x = line.box.x0;
  // One stroke per column, upwards from the bottom of the box: an ink of 12 over y1 = 300 reaches
  // 288. x moves on by one after each stroke, so the first column must belong to the left edge of
  // the box.
  for (const BK_LINE::COLUMN_PROFILE& column : text.profile) {
    job.window.move(x, line.box.y1);
    job.window.draw(x++, static_cast<f32>(line.box.y1 - column.ink));
  }
}

void tell_sizes(MANWIN& dump, const TEXT_SIZES& sizes) {
  for (const XheightRecord* s : sizes)
    dump.textf("Text size:xheight=%d@%g, cap=%d@%g, desc=%d@%g, kern=%d@%g, X=%d, C=%d, D=%d, SC=%d\n", s->x_count,
               s->x_mean, s->cap_count, s->cap_mean, s->desc_count, s->desc_mean, s->kern_count, s->kern_mean,
               text_size_flag(*s, XheightRecord::X), text_size_flag(*s, XheightRecord::C),
               text_size_flag(*s, XheightRecord::D), text_size_flag(*s, XheightRecord::SC));
}

void tell_box(MANWIN& dump, const char* what, const I2BOX& box) {
  dump.textf("%s at (%d,%d)->(%d,%d)\n", what, box.x0, box.y0, box.x1, box.y1);
}

void draw_region(VIEW_JOB& job, POLY_REGN& region, i32 depth) {
  const DISPLAY_CONTROLS& controls = job.controls;
  // Regions without a label are counted too, so that a region keeps its number when the controls
  // change what is shown.
  const i32 number = ++job.regions;
  const bool has_outline =
      region.type != TEXT_REGN && (is_box_type(region.type) ? controls.box_outlines : controls.regions);
  if (has_outline) {
    display_outline(region, job.window, pen_of_type(region.type));
    draw_label(job, region.box, formatted("%d,order=%d", number, region.reading_order), 3);
  }
  if (region.type == TEXT_REGN && (controls.statistics || controls.statistic)) {
    // Values of region_colours other than 0 and 1 show the low three bits of the flags as pens 3
    // to 10: flags of 13 give 13 & 7 = 5 and so pen 8.
    const i32 colour = controls.region_colours == 0   ? 3
                       : controls.region_colours == 1 ? pen_of_type(region.type)
                                                      : 3 + static_cast<i32>(region.region_flags & 7);
    draw_label(job, region.box, region_stat_label(controls, region, number), colour);
  }
  if (controls.rules) draw_parts(job, region.rule_parts, false);
  if (controls.column_cuts) draw_parts(job, region.column_cuts, true);
  for (const LINE_REC* line : region.lines) {
    if (controls.profiles) draw_profile(job, *line);
    line_view_draw(job, *line);
  }
  for (const CLUMP* clump : region.clumps) clump_view_draw(job, *clump, depth, region.parent != nullptr);
  for (const WORD_REC* word : region.words) {
    if (controls.words || controls.letters || controls.report == REPORT_WORD) word_letters_draw(job, *word, region);
    if (controls.readings)
      for (const WORD_ALT* alternative : word->alternatives)
        if (alternative->rank == 1 || alternative == word->alternatives.front()) word_view_draw(job, *alternative);
  }
  if (controls.report == REPORT_REGION && job.picked == &region)
    if (MANWIN* dump = job.dump()) {
      tell_box(*dump, "Region", region.box);
      if (const BK_REGN* text = blocking_of(region)) tell_sizes(*dump, text->text_sizes);
    }
}

}  // namespace

MANWIN* VIEW_JOB::dump() {
  if (!class_dump) class_dump = MANWIN::create_text_window("Class Dump");
  return class_dump.get();
}

// A statistic of 0 is known to neither helper, so region 3 with a reading order of 7 reads 3
// order=7. The same fallback serves when a figure of blocking is asked of a region without a
// blocking record.
std::string region_stat_label(const DISPLAY_CONTROLS& controls, const POLY_REGN& region, i32 number) {
  std::string label = own_statistic(region, controls.statistic, number);
  if (const BK_REGN* text = blocking_of(region); label.empty() && text)
    label = blocking_statistic(region, *text, controls.statistic, number);
  return label.empty() ? formatted("%d order=%d", number, region.reading_order) : label;
}

void region_view_draw(VIEW_JOB& job, POLY_REGN& region, i32 depth) {
  std::vector<std::pair<POLY_REGN*, i32>> open{{&region, depth}};
  while (!open.empty()) {
    const auto [next, level] = open.back();
    open.pop_back();
    draw_region(job, *next, level);
    const std::size_t from = open.size();
    for (POLY_BASE* child : next->children)
      if (POLY_REGN* inner = as_region(child)) open.emplace_back(inner, level + 1);
    // The stack hands out its last entry first, so the children just pushed are turned round: A
    // and B are drawn as A, B. Numbers from job.regions thus follow the order of the lists, a
    // region before its children.
    std::reverse(open.begin() + static_cast<std::ptrdiff_t>(from), open.end());
  }
}

void line_view_draw(VIEW_JOB& job, const LINE_REC& line) {
  if (job.controls.lines) {
    job.window.pen_color(7);
    job.window.rectangle(line.box);
    if (line.base_curve.count > 0) {
      constexpr i32 STEP = 16;
      job.window.pen_color(3);
      const auto at = [&line](i32 x) { return static_cast<f32>(base_curve_y_at(line.base_curve, x)); };
      job.window.move(line.box.x0, at(line.box.x0));
      // Samples the curve at steps of 16 and closes it at the right edge: a box from 100 to 140
      // gives points at 100, 116, 132 and 140.
      for (i32 x = line.box.x0; x < line.box.x1; x += STEP) job.window.draw(static_cast<f32>(x), at(x));
      job.window.draw(line.box.x1, at(line.box.x1));
    }
    if (line.bk_line) {
      const BK_LINE& text = blocking_of(line);
      job.window.text_size(8);
      job.window.text_color(7);
      job.window.move(line.box.x1, line.box.y1);
      job.window.textf("%.3f/%d", text.slope == NOT_FITTED ? 0.0 : text.slope, text.clump_count);
    }
  }
  if (job.controls.report == REPORT_LINE && job.picked == &line)
    if (MANWIN* dump = job.dump()) {
      tell_box(*dump, "Line", line.box);
      if (line.bk_line) tell_sizes(*dump, blocking_of(line).text_sizes);
    }
}

// Picks carry no type, so addresses are compared as void pointers. The region itself or a cut
// yields false, as neither is in the three lists.
bool object_in_region(const void* object, const POLY_REGN& region) {
  const auto is_it = [object](const auto* record) { return static_cast<const void*>(record) == object; };
  return std::ranges::any_of(region.lines, is_it) || std::ranges::any_of(region.words, is_it) ||
         std::ranges::any_of(region.clumps, is_it);
}

}  // namespace zenk
