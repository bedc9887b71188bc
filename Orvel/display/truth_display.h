// A page that is watched against its true text: what was misread, and the next such word.
#pragma once

#include <memory>
#include <span>
#include <string>
#include <vector>

#include "Engine/truth/difference_report.h"
#include "Engine/truth/differences/diff_all.h"
#include "host/image/debug_window.h"

namespace zenk {

struct CTRL_LINK;
struct POLY_REGN;

struct TRUTH_DISPLAY {
  std::unique_ptr<DIFF_PAGE> gt_page, engine_page;
  std::unique_ptr<DIFF_ALL> differences;  // of them both; null: no true text is loaded
  std::vector<TEXT_ERROR> errors;
  std::unique_ptr<MANWIN> window;  // of a true text that has no places on the page
  i32 shown_class = 0;
  i32 error_count = 0;

  void forget();
};

// Reads the file that `arg_p`, else `arg_t` names, and compares what has been read so far. What came of it.
std::string gt_display_load(TRUTH_DISPLAY& truth, CTRL_LINK& link, std::span<POLY_REGN* const> text_blocks);
// The same comparison with what has been read by now.
void gt_display_refresh(TRUTH_DISPLAY& truth, std::span<POLY_REGN* const> text_blocks);
// Shows the surroundings of an error, and answers what it is. `index` is kept within the errors there are;
// `page` is the whole of what the window can show.
std::string gt_display_next_error(TRUTH_DISPLAY& truth, i32& index, MANWIN& window, const I2BOX& page);
void gt_display_set_counter(TRUTH_DISPLAY& truth, i32 index, bool is_on);
// DIFF_ALL::KIND. The tool gets the counters of that class.
void gt_display_select_class(TRUTH_DISPLAY& truth, CTRL_LINK& link, i32 kind);

}  // namespace zenk
