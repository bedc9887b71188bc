/*
 * Leaves the region and its lines as they are.
 */
#include "Engine/pparse/rules_beside_text.h"

namespace zenk {

void retype_text_rule_lines(POLY_REGN&, const NHOOD_GRAPH&) {}

}  // namespace zenk
