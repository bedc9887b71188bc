// Rows of dashes with blanks between them, as typists part texts. Page parse sees a dashed rule in them.
#pragma once

#include "Orvel/finish/leader_rules.h"

namespace zenk {

// Makes lines of text of the rules that have a dash in every second cell of the typewriting above or below.
void put_typed_rows(CPage& page, LEADER_RULES& rules);

}  // namespace zenk
