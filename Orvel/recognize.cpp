/*
 * Turns the zones of a page into letters. The entry point makes sure that the page has a context
 * that no reading has used, marks it as read and runs the stages, which work in place on the
 * context's text blocks; the letters are drawn from those blocks at the end. A wish to stop is
 * kept in the shared engine state. Stages that return nothing just leave early, and OrvelCore then
 * fetches the code from that state. The font attributes and the release of the page's data are
 * separate calls that come after the reading.
 */
#include "Orvel/recognize.h"

#include <string>

#include "Core/debug/debug_hooks.h"
#include "Core/ocrclass/characters/font_statistics.h"
#include "Core/ocrclass/places/box_grid.h"
#include "Core/ocrclass/records/engine_state.h"
#include "Engine/analysis/letter_transfer.h"
#include "Engine/analysis/page_tree_file.h"
#include "Engine/analysis/reading_marks.h"
#include "Engine/blocking/lines/upright_text.h"
#include "Engine/chop/chop_point_finder.h"
#include "Engine/classifiers/amm/page_passes.h"
#include "Engine/classifiers/classifier_set.h"
#include "Engine/classifiers/pack/combined_candidates.h"
#include "Engine/pcon/letter_conversion.h"
#include "Engine/truth/diffall.h"
#include "Engine/truth/postcore.h"
#include "Engine/words/fonts/character_sizes.h"
#include "Engine/words/fonts/word_marks.h"
#include "Engine/words/page_languages.h"
#include "Engine/words/search/dictionaries.h"
#include "Engine/words/word_stages.h"
#include "Orvel/display/reading_views.h"
#include "Orvel/locate_zones.h"
#include "Orvel/parse/letter_cuts.h"
#include "Orvel/records/page_context.h"
#include "host/base/log.h"
#include "host/base/memory.h"
#include "host/base/settings.h"
#include "host/base/wanted_files.h"
#include "host/page/page_descriptor.h"
#include "thresholds/blocking_thresholds.h"
#include "thresholds/comparison_thresholds.h"
#include "thresholds/job_thresholds.h"
#include "thresholds/recognition_thresholds.h"
#include "thresholds/startup.h"

namespace zenk {

namespace {

bool is_stopped() { return engine_state().cancelled(); }

// --- The stages ---

// The rounds over all words, until none changes.
void postblk_stage(TEXT_BLOCKS text_blocks) {
  const i32 words = count_region_words(text_blocks);
  show_page(1, "Postblk", "Precore\nPrecore\n-", STAGE_KIND::SAME);
  paws_prerecognize(text_blocks, words);
  // A stop leaves the stage without a code. OrvelCore asks the engine state again before the next
  // stage, and for the code after the last one.
  if (is_stopped()) return;
  amm_prune_confusions();
  flag_reading_letters(text_blocks);
  show_page(2, "Precore", "Precore Classify\n-", STAGE_KIND::SAME);
  paws_precore_classify(text_blocks, words);
  if (is_stopped()) return;
  show_page(1, "Precore", "Paws\nIterations\nIteration0\n-", STAGE_KIND::SAME);
  paws_run(text_blocks, words);
}

// What comes behind those rounds: repairs of the text, and its end.
void paws_stage(TEXT_BLOCKS text_blocks) {
  const i32 words = count_region_words(text_blocks);
  show_page(1, "Paws", "Paws2\nSetup Fonts\n-", STAGE_KIND::SAME);
  // Without fonts the rest of the stage is skipped, the report of 100 percent included. This is
  // not an error in itself: OrvelCore goes on unless the job was stopped.
  if (!SetupFonts(text_blocks, words)) return;
  clear_reading_marks(text_blocks);
  mark_reading(text_blocks);
  if (runSetSmallcaps) setup_char_sizes(text_blocks);
  for (const POLY_REGN* region : text_blocks) lp_settle_confidences(*region);
  // The host hears of 100 percent before the last repairs are made. The check after the report
  // catches a stop that comes up by then, so the parentheses may stay unchecked in a stopped job.
  engine_state().progress = 100;
  report_progress(100);
  if (is_stopped()) return;
  show_page_status(2, 0);
  show_page(0, "Orvel Core Complete", "Continue\n-\n-\n-\n-\n-", STAGE_KIND::CORE);
  classset_clear_letter_boxes(classifier_set());
  if (runCheckLegalParentheses) CheckLegalParentheses(text_blocks);
}

// Test runs look at all cuts, also at those that reading had no use for.
void find_remaining_cuts(TEXT_BLOCKS text_blocks) {
  // One of the three settings is enough. In an ordinary run none is set, and the postponed cuts
  // stay unsearched.
  if (!arg_o.is_set() && !arg_t.is_set() && !_arg_gt.is_set()) return;
  for (POLY_REGN* region : text_blocks)
    for (CLUMP* clump : region->clumps) find_postponed_cuts(*clump);
}

void save_test_dump(const LocateOrvelCtx& context) {
  // The name of the file is built from the value of arg_o, so the dump needs that setting as well
  // as its own switch. A failed save is told but does not end the job.
  if (!arg_o.is_set() || !teeout_co) return;
  const std::string path = std::string(arg_o.value) + ".co.cg";
  tell_unless(save_outline_tree(path.c_str(), context.outline_tree, page_fonts()) == 0, path.c_str());
}

void compare_with_truth(const LocateOrvelCtx& context) {
  if (arg_t.is_set())
    diffall_run(context.outline_tree, context.text_blocks, context.page, arg_t.value, arg_o.value,
                _Info_diffstr_output_ov);
}

// Test runs that know each letter's place: what the page would read like without wrong cuts, and without wrong letters.
void rebuild_around_boxes(const LocateOrvelCtx& context) {
  // OrvelCore calls this after the dump and the comparison, because both are to see the text as it
  // was read, not as it is rebuilt here.
  if (!grid_is_built(reference_grid())) return;
  PAGE_REGIONS regions = context.text_blocks;
  if (teeout_cheats) {
    postcore_pxy(regions, classifier_set(), word_machines(), arg_o.value);
    postcore_pclass(regions, classifier_set(), word_machines(), arg_o.value);
  }
  // The tree is saved under the name in _arg_gt, and only when no arg_t is given; with both set,
  // this step is left out.
  if (_arg_gt.is_set() && !arg_t.is_set()) {
    postcore_run(regions, classifier_set(), word_machines());
    tell_unless(save_outline_tree(_arg_gt.value, context.outline_tree, page_fonts()) == 0, _arg_gt.value);
  }
}

// From text blocks to words. 0, or the code with which the job was stopped.
RECERR OrvelCore(LocateOrvelCtx& context, KNOWN_LETTERS* known_letters) {
  const u32 start = RecGetTime();
  show_page(0, "Orvel Core", "Everything\nPostblk\nPreclassify\nVectchop\n-\n-", STAGE_KIND::CORE);
  {
    // Lives to the end of the inner block, so the stages and show_reading run under it, and the
    // dump and the comparison after it has ended. The early returns in the block end it too.
    const UprightText upright(context.text_blocks, size_of_page(context.page));
    if (blocking_run_vectchop_in_orvelcore == BEFORE_READING) prepare_letters(context.text_blocks, context.page);
    if (is_stopped()) return engine_state().error_code();
    focus_on_ink(context.text_blocks);
    if (const RECERR code = run_word_pipeline(context.text_blocks, known_letters)) return code;
    // The pipeline runs under the focus on ink, the two stages below under the focus on words.
    // Keep the switch between them.
    focus_on_word(context.text_blocks);
    // The order counts: the rounds over the words come before the repairs. A stop in the first
    // stage skips the second.
    for (const auto stage : {postblk_stage, paws_stage})
      if (!is_stopped()) stage(context.text_blocks);
    find_remaining_cuts(context.text_blocks);
    if (is_stopped()) return engine_state().error_code();
    show_reading(context);
  }
  // RecGetTime counts in thousandths of a second: a difference of 2500 gives 2.5. The subtraction
  // is unsigned, so it also holds when the counter wraps once.
  Info_co_time = static_cast<f32>(RecGetTime() - start) * 0.001f;
  save_test_dump(context);
  compare_with_truth(context);
  rebuild_around_boxes(context);
  return ERR_OK;
}

// Keeps exceptions from the host by turning them into codes. The container may hold letters
// already, and those survive a failure: with 40 letters before and 55 at the time of the
// exception, the 15 from index 40 on are deleted. A code returned by OrvelCore needs no such
// repair, as no letter has been added by then.
RECERR run_core(LocateOrvelCtx& context, KNOWN_LETTERS* known_letters, CLetterCont& letters) {
  const int letters_before = letters.Count();
  try {
    if (const RECERR code = OrvelCore(context, known_letters)) return code;
    const RECOGNISED_TEXT text{context.text_blocks, page_fonts(), word_italic_vote};
    result_to_letter_container(text, context.page, &letters);
    PurifyLettersNull("run_core", context.page, &letters);
    return ERR_OK;
  } catch (...) {
    const RECERR code = error_of_exception(__FILE__, __LINE__);
    letters.DeleteLetters(letters_before, letters.Count() - letters_before);  // half a text would pass for a whole one
    return code;
  }
}

// --- Around them ---

// While this lives, the stages report to the host.
class ProgressToHost {
 public:
  ProgressToHost(PROGRESS_CALLBACK callback, void* context) {
    engine_state().progress_callback = callback;
    engine_state().progress_context = context;
    engine_state().progress = 0;
  }
  // The callback and its context belong to the host and are good for this call only, so the engine
  // state must not keep them. The destructor also runs when the reading fails.
  ~ProgressToHost() {
    engine_state().progress_callback = nullptr;
    engine_state().progress_context = nullptr;
  }
  ProgressToHost(const ProgressToHost&) = delete;
  ProgressToHost& operator=(const ProgressToHost&) = delete;
};

// Leaves the page with a context that has not been read yet, or answers why there is none.
RECERR prepare_page(CPage& page, PROGRESS_CALLBACK callback, void* callback_context) {
  // The lines of a read context have become words and cannot be read a second time. Freeing it
  // empties the slot, so the code below goes on to locate the zones anew.
  if (page.engine_ctx && page.engine_ctx->is_read) free_orvel_data(page, false);
  if (page.engine_ctx) {
    // A stop left over from an earlier job would end this one at its first check, so it is cleared
    // before the context is used again.
    engine_state().allow();
    const RECERR code = LoadLangPack(page);
    return code == ERR_OK ? code : zTorSetError(code, __FILE__, __LINE__);
  }
  // The user's zones are to be read, or the whole page. Zones that were found before have lost their text with the
  // context, and are found anew.
  const bool has_zones = page.UserZoneCount() > 0;
  if (const RECERR code = locate_zones(page, has_zones ? ZONES_ONLY : PLAIN_PAGE, 0, callback, callback_context))
    return code;
  // The caller dereferences the context without a check, so success without a context has to
  // become an error here.
  return page.engine_ctx ? ERR_OK : ERR_NO_CONTEXT;
}

}  // namespace

RECERR __OrvelRecognize(CPage& page, PROGRESS_CALLBACK callback, void* callback_context, KNOWN_LETTERS* known_letters,
                        CLetterCont& letters, i32 tradeoff) {
  ZENK_LOG(LOG_JOB, 6, "[%i]>%s(hPage=%p, pCallBack=%p, pContext=%p, _Zalvo=%p, pLC=%p, tradeoff=%i);", RmGetSID4Log(),
           __func__, static_cast<void*>(&page), reinterpret_cast<void*>(callback), callback_context,
           static_cast<void*>(known_letters), static_cast<void*>(&letters), tradeoff);
  // Fetched before the zones are located, so that a page without this image fails early.
  // Afterwards only its resolution is used, for the recognizers.
  CImage* image = nullptr;
  if (const RECERR code = ImgGetImg(&page, IMAGE_OCR, image)) return code;
  if (!image) return zTorSetError(ERR_NO_IMAGE, __FILE__, __LINE__);
  if (const RECERR code = prepare_page(page, callback, callback_context)) return code;
  if (const RECERR code = ReloadRecognizers(page, image->x_res)) return zTorSetError(code, __FILE__, __LINE__);

  LocateOrvelCtx& context = *page.engine_ctx;
  // Set before the run, not after it: a reading that fails or is stopped halfway has changed the
  // blocks too, and the next call must start from a new context.
  context.is_read = true;
  RECERR code;
  {
    // The inner block cuts the host off before the clean-up below starts.
    const ProgressToHost progress(callback, callback_context);
    code = run_core(context, known_letters, letters);
  }
  // While pages are shown, the data is kept for the display, and free_orvel_data clears it later
  // under the opposite test.
  if (!zenk_show_page) ClearRecognitionData();
  context.classifier = NO_CLASSIFIER;
  context.page_parse_letters.reset();  // they have been read since
  ZENK_LOG(LOG_JOB, 6, "nLetters: %d", letters.Count());
  ZENK_LOG(LOG_JOB, 6, "[%i] %s Return 0x%x", RmGetSID4Log(), __func__, code);
  return code;
}

RECERR convert_letters(u32 session, CPage& page) {
  const SessionScope scope(static_cast<i32>(session));
  ZENK_LOG(LOG_JOB, 6, "pcon...\n");
  const RECERR code = pcon1(page);
  if (code != ERR_OK) {
    // The text can do without attributes, so this is a failure only for those who test the conversion.
    ZENK_LOG(LOG_JOB, 1, "pcon failed: 0x%x\n", code);
    // Only with force_fail does the code reach the caller, together with the name of the failed
    // step. Otherwise the letters are still purified and the answer is ERR_OK.
    if (force_fail) {
      force_fail_engine = "pcon";
      return code;
    }
  }
  ZENK_LOG(LOG_JOB, 6, "Ok(%d) pcon\n", RmMemCheckHeap());
  PurifyLettersNull("pcon1", page);
  return ERR_OK;
}

RECERR free_orvel_data(CPage& page, bool) {
  release_page_context(page);
  // release_page_context returns at once when there is no context, so the links of the zones are
  // cut here for that case too.
  for (int i = 0; i < page.OCRZoneCount(); ++i) page.SetOCRZoneRegion(i, nullptr);
  if (zenk_show_page) ClearRecognitionData();
  tidyup_fastmem();
  return ERR_OK;
}

RECERR shutdown_recognition() {
  ZENK_LOG(LOG_JOB, 6, "class_mgr.shutdown...\n");
  ZENK_LOG(LOG_JOB, 6, "dict_mgr.clear...\n");
  shut_down_process_objects();
  return ERR_OK;
}

}  // namespace zenk
