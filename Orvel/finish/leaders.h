// Leaders: the dots to a page number, the line behind a label. Each is one letter of the text, a space of a leader's
// kind.
#pragma once

#include "Orvel/finish/leader_rules.h"

namespace zenk {

// Puts the rules that stand beside words into the text. Those that have a role already are none.
void find_rule_leaders(CPage& page, LEADER_RULES& rules);
// Runs of dots or dashes that were read as letters become leaders where they end below or above others.
void merge_text_leaders(CPage& page);

}  // namespace zenk
