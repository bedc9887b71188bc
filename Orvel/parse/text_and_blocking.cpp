/*
 * Turns the page's pixels into text and other blocks, then into lines of text. The first half
 * parses the page, cleaning and parsing again while it is speckled, and leaves its regions in the
 * context; the second half builds a blocking job on those regions and runs a table of steps over
 * it. Errors travel as codes, while cancelling and failures inside steps come through the shared
 * engine state, which is asked between steps and at the end. Progress goes from 50 to 75 during
 * blocking, and a wish to start over is passed on in the context, not as an error.
 */
#include "Orvel/parse/text_and_blocking.h"

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>

#include "Core/debug/debug_hooks.h"
#include "Core/debug/debug_image.h"
#include "Core/ocrclass/records/baseline_curve.h"
#include "Core/ocrclass/records/engine_state.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/text_line.h"
#include "Core/ocrclass/records/zone_part.h"
#include "Core/ocrclass/regions/tree_check.h"
#include "Engine/blocking/blocking.h"
#include "Engine/blocking/lines/upright_text.h"
#include "Engine/blocking/noise/content_box.h"
#include "Engine/blocking/text_lines.h"
#include "Engine/classifiers/classification_passes.h"
#include "Engine/classifiers/classifier_set.h"
#include "Engine/linevote/vote_lines.h"
#include "Engine/pparse/parse_entry.h"
#include "Engine/pparse/records/time_limit.h"
#include "Orvel/display/test_files.h"
#include "Orvel/finish/page_rules.h"
#include "Orvel/parse/letter_cuts.h"
#include "Orvel/parse/vertical_text_pass.h"
#include "Orvel/zones/user_zones.h"
#include "Orvel/zones/zone_conversion.h"
#include "host/base/log.h"
#include "host/base/settings.h"
#include "host/base/wanted_files.h"
#include "host/image/image_ops.h"
#include "thresholds/blocking_thresholds.h"
#include "thresholds/job_thresholds.h"
#include "thresholds/page_parse_thresholds.h"

namespace zenk {

namespace {

constexpr i32 MOST_DESPECKLINGS = 3;

const CIntSetting signature_zones_wanted{"Kernel.Decomp.FindSignatureZones", 0};
const CIntSetting max_line_count{"KERNEL.Decomp.Hint.MaxLineCount", 0};
const CIntSetting legal_pleading{"Kernel.LegalPleading", 0};

// Writes the time since it was made to a result that the host reads, and to the log.
class StageClock {
 public:
  void end(INT_THRESHOLD& hundredths, const char* stage, const char* short_name) const {
    // Unsigned subtraction stays right when the clock wraps. An elapsed 1234 is stored as 123 and
    // logged as 1.234. When a stage fails, end is not reached and the host's result keeps its
    // former value.
    const u32 elapsed = RecGetTime() - start_;
    hundredths = static_cast<i32>(elapsed / 10);
    if (!orv_log_time) return;
    global_log.logger("Test file=zenk=%s time=%s=%g\n", stage, short_name, elapsed / 1000.0);
    global_log.log_action(0, 0, __FILE__, __LINE__);
  }

 private:
  u32 start_ = RecGetTime();
};

void show_blocks(const LocateOrvelCtx& context, const char* title) {
  if (zconv_debug_displayUserZones) show_block_list(title, context.text_blocks, context.nontext_blocks);
}

// A map of a coarse scan tells too little.
const CImage* usable_noise_map(const LocateOrvelCtx& context) {
  constexpr i32 LEAST_RESOLUTION = 250;
  const CImage* map = context.page.GetNoiseMap();
  if (!map || context.flags & DECOMP_LENIENT) return nullptr;
  // Saved before the resolution is looked at, so a map that is then turned down can still be
  // inspected.
  if (_save_noisemap.is_set()) tell_unless(map->Save(_save_noisemap.value) == 0, _save_noisemap.value);
  const CImage* source = context.page.GetImage(IMAGE_PREPROCESSED);
  return (source && source->x_res >= LEAST_RESOLUTION) || context.page.GetPageFlag(PAGE_AS_PREPARED) ? map : nullptr;
}

// Removes specks of `size` pixels; while there are none, larger ones: a page that has not changed is not worth another
// look. The size of those that went.
i32 remove_specks(CImage& image, i32 size) {
  constexpr i32 PEPPER_AND_SALT = 3;
  const CImage before = image;
  const auto has_changed = [&] {
    // Compares rows of one bit per pixel: 20 pixels take 3 bytes.
    const std::size_t bytes = static_cast<std::size_t>(image.width + 7) / 8;
    for (i32 y = 0; y < image.height; ++y)
      if (std::memcmp(before.row(y), image.row(y), bytes) != 0) return true;
    return false;
  };
  for (;; ++size) {
    DespecklePepperSalt(image, nullptr, PEPPER_AND_SALT, size, [] { return engine_state().cancelled(); });
    // Starting at 1, if nothing goes at 1 but something does at 2, the answer is 2. Size 3 ends
    // the loop without a comparison, so 3 comes back even for an unchanged image.
    if (size >= MOST_DESPECKLINGS || has_changed()) return size;
  }
}

RECERR parse_page(LocateOrvelCtx& context, const CellMap& known_graphics, bool keep_table_text) {
  constexpr i32 DOT_MATRIX = 2;
  ParseJob job{.image = context.pixels, .tree = context.outline_tree};
  job.flags = context.flags;
  job.noise_map = usable_noise_map(context);
  // The job keeps a pointer to the caller's map, and none at all for an empty one.
  if (!known_graphics.empty()) job.enclosing_map = &known_graphics;
  job.lines = &context.lines;
  job.mark_small_shapes = context.filling_method == DOT_MATRIX;
  job.keep_table_text = keep_table_text;
  job.tree_ready = context.flags & DECOMP_TREE_READY;
  job.find_signatures = signature_zones_wanted != 0;
  job.time_out = std::chrono::milliseconds(pparse_time_limit);

  // `cleaned` is the size last removed, 0 at first. Every round starts one above it, so it rises
  // each time and reaches 3 after three rounds at most; from then on the parse is no longer asked
  // to test for specks.
  for (i32 cleaned = 0;;) {
    pparse_speckle_despeckleneededretcnt = cleaned;
    job.despeckle_test = cleaned < MOST_DESPECKLINGS;
    if (const RECERR code = text_decomp_image(job)) return code;
    if (!job.speckled) break;
    cleaned = remove_specks(context.view_image, cleaned + 1);
    // The parse reads context.pixels, not the view image, so without this the next round would see
    // the old specks.
    context.pixels.assign(context.view_image);
  }
  // Reached only on success; after an error the context keeps the blocks it had.
  context.text_blocks = std::move(job.text_regions);
  context.nontext_blocks = std::move(job.nontext_regions);
  context.signatures = std::move(job.signatures);
  return ERR_OK;
}

RECERR block_page(LocateOrvelCtx& context, bool keep_table_text) {
  BlockingJob job{.image = context.pixels,
                  .tree = context.outline_tree,
                  .text_regions = context.text_blocks,
                  .nontext_regions = context.nontext_blocks,
                  .columns = context.columns,
                  .classifier = context.classifier,
                  .glimpse = [](CLUMP& clump, const DLIST<CLUMP>& clumps,
                                POLY_REGN& text) { return classset_glimpse(classifier_set(), clump, clumps, text); },
                  .flags = context.flags,
                  .palette = context.palette.empty() ? nullptr : context.palette.data(),
                  .keep_table_text = keep_table_text,
                  .max_line_count = static_cast<u32>(max_line_count),
                  .progress =
                      [&context](i32 percent) {
                        // Fits blocking's own 0 to 100 between the caller's reports of 50 and 75:
                        // 40 becomes 60.
                        const i32 from = 50, to = 75;
                        // The callback cannot return an error, so a host that stops is noted in
                        // the engine state, and the return at the end of block_page picks it up.
                        if (const RECERR code = context.report_progress(from + (to - from) * percent / 100))
                          engine_state().cancel_unless_stopped(code);
                      }};
  RECERR code = ERR_OK;
  {
    // The time limit covers blocking alone; the inner scope ends it before letters are cut.
    const TimeLimit limit{std::chrono::milliseconds(pparse_time_limit)};
    code = RunBlocking(job);
  }
  // The gradient is copied back even when blocking fails, but the page gets it only after success.
  context.page_gradient = job.gradient;
  if (code == ERR_OK && !engine_state().cancelled() && blocking_run_vectchop_in_orvelcore == IN_BLOCKING) {
    // Keeps sideways text upright for as long as it lives, which must include prepare_letters.
    const UprightText upright(context.text_blocks, size_of_page(context.page));
    prepare_letters(context.text_blocks, context.page);
  }
  // An error of blocking itself comes before one that the engine state holds.
  return code ? code : engine_state().error_code();
}

}  // namespace

RECERR TextDecompAndBlocking(LocateOrvelCtx& context, const CellMap& known_graphics, bool keep_table_text) {
  set_debug_image(&context.pixels);
  ZENK_LOG(LOG_JOB, 6, "text_decomp_image...\n");
  save_page_tree(_save_outline_tree_before_text_decomp, context);
  const StageClock parse_clock;
  if (const RECERR code = parse_page(context, known_graphics, keep_table_text)) return code;
  parse_clock.end(Info_DecompositionTime, "Decomp", "pp_time");
  save_page_tree(_save_outline_tree_after_text_decomp, context);
  save_letter_boxes(teeout_pp, ".pp.xy", context);
  ZENK_LOG(LOG_JOB, 6, "ok text_decomp_image\n");
  show_blocks(context, "Text0");
  show_page(1, "Decomp", "Blocking", STAGE_KIND::PARSE);
  // An error from the host's callback ends the work here, with the parsed blocks already in the
  // context.
  if (const RECERR code = context.report_progress(50)) return code;

  ZENK_LOG(LOG_JOB, 6, "blocking...\n");
  const StageClock blocking_clock;
  if (const RECERR code = block_page(context, keep_table_text)) return code;
  context.page.SetPageGradient(context.page_gradient);
  blocking_clock.end(Info_RecBlockingTime, "Blocking", "bk_time");
  save_page_tree(_save_outline_tree_after_blocking, context);
  save_letter_boxes(teeout_bk, ".bk.xy", context);
  save_region_text(context);
  dump_baselines(context);
  ZENK_LOG(LOG_JOB, 6, "ok blocking\n");
  show_blocks(context, "Text1");
  show_page(1, "Blocking", "Zones", STAGE_KIND::PARSE);
  if (const RECERR code = context.report_progress(75)) return code;

  if (context.page.isTextualPdf()) ValidateGriddedTable(context.page, context.nontext_blocks);
  // Success is returned even if a restart is wanted, so the caller must look at redo_requested as
  // well.
  context.redo_requested = restart_wanted();
  return ERR_OK;
}

namespace {

// Regions get their colours anew, from the colour parse.
void tree_reset_colours(const BlockingJob& job) {
  // Rules lose their colour in either mode; the setting below decides only about the nodes.
  for (POLY_BASE* top : job.tree)
    poly_tree_visit(*top, [](POLY_BASE& node) {
      if (POLY_REGN* region = as_region(&node))
        for (ZONE_PART* rule : region->rule_parts) rule->colour = POLY_NO_COLOR;
    });
  if (!get_int_value("img_textongraphic")) {
    set_tree_code(job.tree, POLY_NO_COLOR);
    return;
  }
  for (POLY_BASE* top : job.tree)
    poly_tree_visit(*top, [](POLY_BASE& node) {
      // With text on graphics, mixed nodes keep their mark, which clearing the whole tree would
      // wipe out.
      if (poly_color(node) != POLY_MIXED_COLOR) poly_set_color(node, POLY_NO_COLOR);
    });
}

void sort_out_blocks(BlockingJob& job) {
  if (job.flags & DECOMP_VERTICAL) turn_level_rest(job.text_regions);
  // Vertical text is kept out of both pipelines and put back after them. A cancelled run skips
  // only the second pipeline, so the regions still return.
  HeldRegions vertical_text(job, job.flags & DECOMP_VERTICAL ? HeldRegions::VERTICAL : HeldRegions::NONE);
  BlockingPipeline(job);
  if (!engine_state().cancelled()) PolygonPipeline(job);
  vertical_text.restore_held_regions();
}

void make_vertical_text(BlockingJob& job) {
  if (job.flags & DECOMP_VERTICAL) block_vertical_text(job);
}

void settle_rules(BlockingJob& job) {
  constexpr u32 KEEP_RULES = 0x8000;  // DECOMP_FLAG
  const CPage* page = job.image.get_cpage();
  // The lines are saved before any are removed, and also for pages that keep all their rules.
  save_image_lines(job.image);
  if (job.textual_pdf || job.flags & KEEP_RULES) return;
  // A job without a page skips this step, but its false rules are still removed.
  if (page && !page->IsScreenCapture()) reconcile_regions(job);
  remove_fake_rules(job.image, job.text_regions, job.nontext_regions);
}

void forget_colours(BlockingJob& job) {
  // Regions of one line keep the colours they have.
  if (!job.one_line_regions) tree_reset_colours(job);
}

// What each step of blocking reads and writes.
constexpr struct {
  const char* name;
  void (*run)(BlockingJob&);
} BLOCKING_STEPS[] = {
    {"solid blocks, small regions", sort_out_blocks},  // regions -> those that hold text, and others
    {"text lines", make_text_lines},                   // regions' clumps -> their lines, by LINE_STEPS
    {"vertical text", make_vertical_text},             // text that runs down the page -> its lines
    {"rules of the page", settle_rules},               // rules, regions -> rules that are none of a letter
    {"colours", forget_colours},                       // regions -> without colours: the colour parse gives them anew
};

RECERR block_regions(BlockingJob& job) {
  const CPage* page = job.image.get_cpage();
  // Set before the loop because settle_rules reads it; a job without a page counts as no textual
  // PDF.
  job.textual_pdf = page && page->isTextualPdf();
  job.legal_pleading = legal_pleading;
  for (const auto& [name, run] : BLOCKING_STEPS) {
    run(job);
    // The step's name goes with the check, which ties a damaged tree to the step that has just
    // run.
    check_outline_tree(job.tree, name);
    // Steps return nothing, so this is where their errors stop the sequence; later steps would
    // otherwise work on half-finished blocks.
    if (const RECERR code = engine_state().error_code()) return code;
  }
  return ERR_OK;
}

}  // namespace

RECERR RunBlocking(BlockingJob& job) {
  ZENK_LOG(LOG_JOB, 6, "Starting the blocking module.");
  // No C++ exception leaves this function: callers such as block_page deal only in codes, and
  // running out of memory is the one failure that keeps its own.
  try {
    return block_regions(job);
  } catch (...) {  // but for memory, the host knows one code for it; the log has the reason
    const RECERR code = error_of_exception(__FILE__, __LINE__);
    if (code != ERR_NO_MEMORY) ZENK_LOG(LOG_JOB, 1, "blocking: GPFAULT\n");
    return code == ERR_NO_MEMORY ? code : ERR_EXCEPTION;
  }
}

}  // namespace zenk
