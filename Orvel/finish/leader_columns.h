// Runs of dots and dashes that were read as letters, folded into leaders over a whole page.
//
// Long runs are leaders by themselves. Short ones follow where five such leaders end or begin below each other. No step
// of a page's job calls this: there, runs follow the leaders that rules have shown (merge_text_leaders).
#pragma once

#include <vector>

#include "Orvel/finish/leader_rules.h"

namespace zenk {

void fold_dotted_runs(CPage& page);
void fold_dashed_runs(CPage& page);

struct LEADER_CANDIDATE {
  tagRECT box;
  i32 first, last;  // letters
};
// Replaces the candidates, which are in page order, that stand in a column of at least five leaders.
void align_leader_columns(CPage& page, u8 kind, const std::vector<tagRECT>& leaders,
                          std::vector<LEADER_CANDIDATE> candidates, i32 mean_height);

enum class RUN_REPLACED { BEFORE_LETTER = 1, AT_END = 2, NO = 3 };
// Puts one leader in the place of some letters, unless they are a line of their own. `box` is theirs in any case.
RUN_REPLACED replace_run_by_leader(CPage& page, i32 first, i32 last, u8 kind, tagRECT& box);

// Whether a letter stands on a rule, as on the line of a form.
bool letter_on_rule(const LETTER& letter, const LEADER_RULE& rule);

}  // namespace zenk
