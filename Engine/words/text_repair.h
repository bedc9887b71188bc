// The last steps over the text: what only the rest of the page can tell.
//
// Every word is read then, and its font is known. Commas are settled by the page's full stops, decimals by its other
// figures, list numbers by their order, worn letters by the words that they must make. The table in the source names
// the steps in their order; each letter that one of them reads otherwise says so (CHOICE::repair).
#pragma once

#include <functional>
#include <span>
#include <string_view>
#include <vector>

#include "host/text/word_machines.h"

namespace zenk {

struct POLY_REGN;

void repair_text(std::span<POLY_REGN* const> text_blocks);

// For developers who ask what a step is worth (tools/judge_repairs): the steps in their order, and from now on the text
// without the one of that name. No other name leaves one out. `instead` may look at the words of each language as that
// step would find them.
std::vector<const char*> repair_names();
using REPAIR_WATCHER = std::function<void(std::span<POLY_REGN* const> regions, PFSM_FACTORY& dictionary)>;
void leave_out_repair(std::string_view name, REPAIR_WATCHER instead = {});

}  // namespace zenk
