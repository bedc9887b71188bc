/*
 * Finishes a recognised page: it votes on lines, finds tables, matches frames and rules, looks for
 * leaders and bullets, tidies the zones and writes the dumps that are switched on.
 * __OrvelPostProcess builds one PostProcess and calls its five stages in a fixed order, each
 * working on the page as the last one left it. Only the first stage can stop the run. Steps mostly
 * go through run, which checks the page after each of them. The engine context is optional, and
 * its data is normally freed at the end.
 */
#include "Orvel/post_process.h"

#include "Engine/cpparse/foreground.h"
#include "Engine/linevote/vote_lines.h"
#include "Engine/pcon/zone_consolidation.h"
#include "Orvel/display/display.h"
#include "Orvel/display/views/page_dump.h"
#include "Orvel/display/views/zone_views.h"
#include "Orvel/finish/bullets.h"
#include "Orvel/finish/frames_and_rules.h"
#include "Orvel/finish/picture_placeholders.h"
#include "Orvel/finish/simplify_zones.h"
#include "Orvel/finish/underline.h"
#include "Orvel/finish/zone_cleanup.h"
#include "Orvel/recognize.h"
#include "Orvel/records/page_check.h"
#include "Orvel/records/page_context.h"
#include "Orvel/zones/tagged_pdf.h"
#include "Orvel/zones/zone_conversion.h"
#include "host/base/log.h"
#include "host/base/memory.h"
#include "host/base/settings.h"
#include "host/base/wanted_files.h"
#include "host/decomposition/decomposition.h"
#include "host/page/page_descriptor.h"
#include "thresholds/job_thresholds.h"
#include "thresholds/startup.h"
#include "thresholds/zone_thresholds.h"

namespace zenk {

namespace {

// An unset file name switches the dump off. A failed write is reported but does not stop the run,
// as nothing is returned.
void save_text(CPage& page, const ARRAY_THRESHOLD& file) {
  if (file.is_set()) tell_unless(page.GetLetters().WriteText(file.value, false, false), file.value);
}
void save_zones(CPage& page, const ARRAY_THRESHOLD& file) {
  if (file.is_set()) tell_unless(save_text_zones(file.value, page, true), file.value);
}

// One run over a page. Without a context the steps on the engine's own regions are left out.
class PostProcess {
 public:
  // The page must have an IMAGE_OCR image, which is dereferenced here; the caller checks for it
  // first.
  PostProcess(CPage& of_page, u32 session, bool a, bool b, bool c, u32 run_flags)
      : page(of_page),
        context(of_page.engine_ctx),
        image(*of_page.GetImage(IMAGE_OCR)),
        mode_a(a),
        mode_b(b),
        mode_c(c),
        flags(run_flags) {
    zTorGetRetainColor(static_cast<i32>(session), retain);
    zTorGetNongriddedTableDetect(static_cast<i32>(session), finds_tables_without_grid);
  }

  // The only steps whose failure ends the run.
  RECERR find_tables();
  void match_frames_and_rules();
  void find_leaders_and_bullets();
  void clean_up_zones();
  void show_result();

 private:
  // Any one of the modes makes this a partial run, which leaves out the search for tables without
  // a grid and the form steps.
  bool runs_all_steps() const { return !mode_a && !mode_b && !mode_c; }

  // Wraps a step with log lines and checks. The name ends up in the log and is passed to both
  // checks, so that trouble can be traced to the step after which it shows.
  template <class STEP>
  void run(const char* name, STEP&& step) {
    ZENK_LOG(LOG_JOB, 6, "%s...\n", name);
    step();
    check_page(page, name);
    PurifyLettersNull(name, page);
    ZENK_LOG(LOG_JOB, 6, "OK(%d) %s\n", RmMemCheckHeap(), name);
  }
  // Passes a step's code out through the captured variable, so the checks in run take place even
  // when the step fails. The error is registered under the step's name.
  template <class STEP>
  RECERR try_to(const char* name, STEP&& step) {
    RECERR code = ERR_OK;
    run(name, [&] { code = step(); });
    return code == ERR_OK ? code : zTorSetError(code, __FILE__, __LINE__, name);
  }

  CPage& page;
  LocateOrvelCtx* const context;
  const PIXELS image;
  const bool mode_a, mode_b, mode_c;
  const u32 flags;
  i32 retain = 0;  // colours, as the host wants them
  bool finds_tables_without_grid = false;
};

RECERR PostProcess::find_tables() {
  PurifyLettersNull("all.engines", page);
  if (context) {
    // An empty palette is passed on as null explicitly, since data() of an empty vector need not
    // be null.
    const u8* palette = context->palette.empty() ? nullptr : context->palette.data();
    const auto vote = [&] { return vote_lines(page, context->outline_tree, context->nontext_blocks, palette); };
    // The test works because ERR_OK is zero; any other code leaves the stage at once and skips the
    // later table steps.
    if (const RECERR code = try_to("VoteLines", vote)) return code;
    if (context->tagged_pdf_mode) run("AddZone_Tables", [&] { AddZone_Tables(*context); });
  }
  // Checkboxes need no context, so this runs for pages without one, too.
  if (sts_bFindCheckboxes) run("ImgFormPostProcessCheckboxInfo", [&] { ImgFormPostProcessCheckboxInfo(page); });
  if (context) {
    if (const RECERR code = try_to("TableParse", [&] { return TableParse(page, !runs_all_steps()); })) return code;
    save_text(page, _save_txtA);
    // Needs a full run, the host's setting and a descriptor without KEEP_TABLE_TEXT. It comes
    // after TableParse, so it sees the tables already found.
    if (runs_all_steps() && finds_tables_without_grid && !(context->descriptor & KEEP_TABLE_TEXT)) {
      const auto find = [&] { return FindNonGriddedTables(page, context->descriptor); };
      if (const RECERR code = try_to("FindNonGriddedTables", find)) return code;
    }
  }
  // Comes after the table searches above, so that letters are sorted by the final cells.
  run("SortLettersByCells", [&] { SortLettersByCells(page); });
  if (context && page.isTextualPdf())
    place_pictures_in_text(page, context->outline_tree, context->text_blocks, context->nontext_blocks);
  save_zones(page, _save_aftertablebinzone);
  save_text(page, _save_txtN);
  return ERR_OK;
}

// Frames come from the context's non-text blocks and are skipped without it. Rule lines are added
// either way, and the clean-up along frame boundaries comes last because it needs both in place.
void PostProcess::match_frames_and_rules() {
  if (context) {
    const u8* palette = context->palette.empty() ? nullptr : context->palette.data();
    run("add_frames", [&] { add_frames(context->nontext_blocks, palette, page, retain); });
    run("MergeOriginalFrames", [&] { MergeOriginalFrames(page); });
    restore_saved_lines(page, context->descriptor);
  }
  run("add_rulelines", [&] { add_rulelines(page); });
  run("remove_line_zones_from_frame_boundaries", [&] { remove_line_zones_from_frame_boundaries(page); });
}

void PostProcess::find_leaders_and_bullets() {
  run("ConsolidatePage", [&] { ConsolidatePage(page, page.GetPageDescriptor()); });
  save_text(page, _save_txtC);
  run("FindLeaders", [&] {
    // Without a context there is no outline tree, and the image does not count as the input image.
    // A partial run keeps partial underlines.
    FindLeaders(page, image, context ? &context->outline_tree : nullptr,
                {.textual_pdf = page.isTextualPdf(),
                 .keep_partial_underlines = !runs_all_steps(),
                 .from_input_image = context && context->from_input_image});
  });
  save_text(page, _save_txtL);
  // Unlike the steps for full runs, this one also runs in mode_a.
  if (zconv_debug_bullets && !mode_b && !mode_c)
    run("signbullets", [&] {
      // Without a context the step still runs, but with an empty list of blocks.
      signbullets(context ? std::span<POLY_REGN* const>(context->text_blocks) : std::span<POLY_REGN* const>(), page);
    });
  save_text(page, _save_txtS);
  save_text(page, _save_txtU);
}

void PostProcess::clean_up_zones() {
  if (runs_all_steps()) {
    run("ImgFormSortFormZoneLetters", [&] { ImgFormSortFormZoneLetters(page); });
    run("ImgFormSynchFormZoneLettersBeginEnd", [&] { ImgFormSynchFormZoneLettersBeginEnd(page); });
    run("ImgFormVoteBackgroundColorsWithFrames", [&] { ImgFormVoteBackgroundColorsWithFrames(page); });
  }
  // In mode_b text colours are set even without a context; the palette image is then null.
  if (context || mode_b) {
    SetMakeUpEOFFlags(page);
    const CImage* palette_image = context ? context->palette_images[0].get() : nullptr;
    run("Foreground_text_color", [&] { foreground_step(page, palette_image, retain, mode_a); });
  }
  if (runs_all_steps()) run("ImgFormAdjustConflictingFrames", [&] { ImgFormAdjustConflictingFrames(page); });
  run("Adjust Zone Coord", [&] { AdjustZoneCoord(page, flags); });
  run("SimplifyZones", [&] { SimplifyZones(page, image); });
  // The flag lets a caller keep overlapping zones; the filter for rule lines below runs
  // regardless.
  if (!(flags & POSTPROCESS_KEEP_ZONES)) remove_zone_overlaps(page);
  filter_rule_lines(page);
  if (page.GetPageFlag(PAGE_OF_WHITEBOARD) && sts_imgAWBPostProcEnabled)
    run("ImgPageAWBPostProcess", [&] { ImgPageAWBPostProcess(page); });
  save_zones(page, _save_postprocbinzone);
}

void PostProcess::show_result() {
  if (zconv_debug_displayAllZones) {
    display_zones(page, page.GetImage(IMAGE_PAGE_PARSE), WITH_LINES, "The Zones After Postprocess");
    display_zones_on_image(page);
    display_zones_with_file(page);
  }
  show_page_view("Zones, frames, rule-lines", &page, nullptr, 0);
  if (cpparse_debuglikezq) display_zones_on_image(page);
  // clean_up_zones makes this call only with a context or in mode_b, and before the zones are
  // simplified. Here it is made for each run that gets this far, ahead of the dump files.
  run("SetMakeUpEOFFlags", [&] { SetMakeUpEOFFlags(page); });
  page_dump_files(page);
  show_page_view("Final", &page, nullptr, 0);
}

}  // namespace

// Returns the code of the table stage if that fails, else the result of freeing the engine's data,
// or ERR_OK where the data is kept.
RECERR __OrvelPostProcess(u32 session, CPage& page, bool mode_a, bool mode_b, bool mode_c, u32 flags) {
  const SessionScope scope(static_cast<i32>(session));
  // Has to precede the stages, because find_tables and match_frames_and_rules read the descriptor
  // from the context.
  if (page.engine_ctx) page.engine_ctx->descriptor = CorrectedPageDesc(page);
  // A page without this image counts as done; its engine data is not freed here.
  if (!page.GetImage(IMAGE_OCR)) return ERR_OK;
  PostProcess steps(page, session, mode_a, mode_b, mode_c, flags);
  if (const RECERR code = steps.find_tables()) return code;
  steps.match_frames_and_rules();
  steps.find_leaders_and_bullets();
  steps.clean_up_zones();
  steps.show_result();

  // The mixed-raster layers are made from the engine's data later on.
  const bool is_needed = !page.engine_ctx || page.engine_ctx->imagettes_built;
  // Data is kept only if the setting is on and the imagettes are built, or there is no context at
  // all. With the setting on but no imagettes built, it is freed.
  return sts_bMRCEnableKeepOrveldata && is_needed ? ERR_OK : free_orvel_data(page, false);
}

}  // namespace zenk
