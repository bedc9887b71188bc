/*
 * Compares a page's true text with what has been read so far, and answers the tool in sentences.
 * Loading fills `gt_page`; a refresh then builds `differences`, `engine_page`, the error list and
 * the count from it. The calls about errors and counters work on `differences` and change nothing
 * while that is null. The count depends on the selected kind and the enabled counters, so a change
 * of either is followed by a new count.
 */
#include "Orvel/display/truth_display.h"

#include <algorithm>
#include <utility>

#include "Engine/truth/texts/truth_files.h"
#include "Orvel/display/control_link.h"
#include "host/base/strings.h"
#include "host/base/threshold.h"

namespace zenk {

namespace {

enum STATUS : u32 { LOADING = 2, LOADED = 12 };  // what the tool shows of it

void send_counters(TRUTH_DISPLAY& truth, CTRL_LINK& link) {
  const COUNTER_TABLE table = gt_diff_counters(*truth.differences);
  const i32 count = static_cast<i32>(table.counts.size());
  for (i32 i = 0; i < count; ++i) ctrl_link_send_counter(link, table.names[i], table.counts[i], i, count);
}

// What the true text says there, and what was read.
std::string words_at(const TRUTH_DISPLAY& truth, const I2BOX& place) {
  // The first error in the list whose box overlaps wins, and the rest go untold. `reason` must not
  // be null, since its first character is read to see whether it is empty.
  const auto error = std::ranges::find_if(truth.errors, [&](const TEXT_ERROR& e) { return e.box.overlaps(place); });
  if (error == truth.errors.end()) return {};
  std::string text = ": \"" + utf8(error->read) + "\" for \"" + utf8(error->truth) + "\"";
  return *error->reason ? text + " (" + error->reason + ")" : text;
}

}  // namespace

void TRUTH_DISPLAY::forget() {
  errors.clear();
  differences.reset();
  engine_page.reset();
  gt_page.reset();
  window.reset();
}

// The old comparison goes first, so a failed load leaves no text loaded. An empty path does not
// reach load_gt_file, and then the preset problem is what gets told.
std::string gt_display_load(TRUTH_DISPLAY& truth, CTRL_LINK& link, std::span<POLY_REGN* const> text_blocks) {
  const char* const path = arg_p.is_set() ? arg_p.value : arg_t.value;
  truth.forget();
  auto page = std::make_unique<DIFF_PAGE>();
  std::string problem = "no file is named: --set arg_t=FILE";
  if (!*path || load_gt_file(*page, path, problem) != 0) {
    ctrl_link_set_status(link, 0, LOADING);
    return "GT data read failed: " + problem;
  }
  ctrl_link_set_status(link, LOADED, LOADING);
  truth.gt_page = std::move(page);
  if (truth.gt_page->laid_out)
    truth.window =
        MANWIN::create_window("Ground Truth Diffs", {0, 0, truth.gt_page->width + 1, truth.gt_page->height + 1});
  gt_display_refresh(truth, text_blocks);
  return "GT data read successfully";
}

void gt_display_refresh(TRUTH_DISPLAY& truth, std::span<POLY_REGN* const> text_blocks) {
  if (!truth.gt_page) return;
  // The choices live in the old DIFF_ALL, so they are copied out before it is replaced. On the
  // first run there are none: words are selected, and the empty list leaves the new flags alone.
  u32 kind = DIFF_ALL::WORDS;
  std::vector<u8> enabled;  // the counters whose errors the developer wants to see
  if (truth.differences) {
    const COUNTER_TABLE table = gt_diff_counters(*truth.differences);
    kind = truth.differences->kind;
    enabled.assign(table.enabled.begin(), table.enabled.end());
  }
  truth.differences = std::make_unique<DIFF_ALL>();
  truth.engine_page = std::make_unique<DIFF_PAGE>();
  gt_from_results(*truth.engine_page, text_blocks, true);
  gt_diff_run(*truth.differences, *truth.gt_page, *truth.engine_page);
  // The kind comes before the flags, as the saved flags belong to the counters of that kind.
  // Errors are counted last, when both are in place.
  gt_diff_select(*truth.differences, kind);
  std::ranges::copy(enabled, gt_diff_counters(*truth.differences).enabled.begin());
  truth.errors = text_errors(*truth.differences);
  truth.error_count = gt_diff_error_count(*truth.differences);
}

std::string gt_display_next_error(TRUTH_DISPLAY& truth, i32& index, MANWIN& window, const I2BOX& page) {
  if (!truth.differences) return "No true text is loaded";
  // With 5 errors an index of 9 becomes 4; with none it becomes 0, as the inner max keeps the
  // upper bound from falling below the lower.
  index = std::clamp(index, 0, std::max(truth.error_count - 1, 0));
  window.zoom_rectangle(page);  // what was lost has no place: then this stays
  const std::string error = gt_diff_next_error(*truth.differences, index, window, truth.window.get());
  if (error.empty()) return "No errors of this kind";
  const std::string words = window.area() == page ? std::string() : words_at(truth, window.area());
  return std::to_string(index + 1) + " of " + std::to_string(truth.error_count) + words + ". " + error;
}

void gt_display_set_counter(TRUTH_DISPLAY& truth, i32 index, bool is_on) {
  if (!truth.differences) return;
  const COUNTER_TABLE table = gt_diff_counters(*truth.differences);
  if (index < 0 || index >= static_cast<i32>(table.enabled.size())) return;
  // The table refers to flags kept in `differences`, so this write reaches the count below.
  table.enabled[index] = is_on;
  truth.error_count = gt_diff_error_count(*truth.differences);
}

void gt_display_select_class(TRUTH_DISPLAY& truth, CTRL_LINK& link, i32 kind) {
  if (!truth.differences) return;
  truth.shown_class = kind;
  gt_diff_select(*truth.differences, static_cast<u32>(kind));
  truth.error_count = gt_diff_error_count(*truth.differences);
  send_counters(truth, link);
}

}  // namespace zenk
