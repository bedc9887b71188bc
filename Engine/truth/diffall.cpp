/*
 * Loads the true text of a page, builds a second text page from what was read, and lets
 * gt_diff_run align and compare the two. The comparison then feeds the list of errors, the report,
 * the pictures and the line of counters. diffall_run works on a recognised page and writes files
 * beside the stem, while diffall_run_lcs takes loose letters and only fills `result`. Both pages
 * are locals that the comparison points into, so they have to outlive each use of `set`.
 */
#include "Engine/truth/diffall.h"

#include <string>

#include "Core/ocrclass/characters/font_statistics.h"
#include "Engine/analysis/page_tree_file.h"
#include "Engine/truth/difference_report.h"
#include "Engine/truth/differences/diff_all.h"
#include "Engine/truth/error_pictures.h"
#include "Engine/truth/page_refinement.h"
#include "Engine/truth/texts/truth_files.h"
#include "host/base/log.h"
#include "host/base/strings.h"
#include "host/base/wanted_files.h"
#include "host/page/page.h"
#include "host/page/printed_text.h"
#include "thresholds/comparison_thresholds.h"

namespace zenk {

namespace {

// A null or empty stem ends it quietly; a file that cannot be written is told in the log and does
// not stop the run.
void write_beside(const char* stem, const char* suffix, const std::string& text) {
  if (!stem || !*stem) return;
  const std::string path = local_path((std::string(stem) + suffix).c_str());
  tell_unless(replace_file(path, text.data(), text.size()), path.c_str());
}

}  // namespace

void diffall_run(const DLIST<POLY_BASE>& outline_tree, std::span<POLY_REGN* const> regions, const CPage& page,
                 const char* truth, const char* stem, ARRAY_THRESHOLD& result) {
  DIFF_PAGE gt_page, engine_page;
  std::string problem, doubts;
  global_log.logger("Loading gt file");
  if (load_gt_file(gt_page, truth, problem, &doubts) != 0) {
    // The counters are emptied here, so a caller does not take those of an earlier page for this
    // one.
    result = "";
    write_beside(stem, ".gt.txt", "refused\t" + std::string(truth) + "\t" + problem + "\n");
    return;
  }
  if (!doubts.empty()) write_beside(stem, ".gt.doubts", doubts);
  gt_from_results(engine_page, regions, !_arg_gt.is_set());
  if (page.printed) gt_take_printed(engine_page, page.printed->letters);
  DIFF_ALL set;
  gt_diff_run(set, gt_page, engine_page);
  global_log.logger("Diff complete");

  const std::span<const std::string> readings = page.printed ? page.printed->readings : std::span<const std::string>();
  const std::vector<TEXT_ERROR> errors = text_errors(set, readings);
  write_beside(stem, ".gt.txt", difference_report(set, errors, page));
  if (const CImage* image = page.GetImage(IMAGE_OCR)) show_errors(*image, set, errors);

  if (_arg_gt.is_set() || diffstr_refine_noise) refine_page(set, regions);
  if (_arg_gt.is_set()) tell_unless(save_outline_tree(_arg_gt.value, outline_tree, page_fonts()) == 0, _arg_gt.value);
  const std::string summary = diffall_summary(set);
  // The summary puts a tab before each counter: "\t5\t3" becomes "5\t3" in `result`, while the
  // .ndo file keeps the first tab.
  result = summary.c_str() + 1;
  write_beside(stem, ".gt.ndo", summary + "\n");
}

void diffall_run_lcs(std::span<const LCS_RECORD> letters, const char* truth, ARRAY_THRESHOLD& result) {
  DIFF_PAGE gt_page, engine_page;
  std::string problem;
  result = "";
  if (load_gt_file(gt_page, truth, problem) != 0) return;
  gt_letters_from_lcs(engine_page, letters);
  DIFF_ALL set;
  gt_diff_run(set, gt_page, engine_page);
  result = diffall_summary(set).c_str() + 1;
}

}  // namespace zenk
