// The process's dictionaries, and the word machines over them.
#pragma once

#include "host/text/dictionary.h"
#include "host/text/word_machines.h"

namespace zenk {

DICT_MGR& dict_mgr();
PFSM_FACTORY& word_machines();  // what the word stages take as their `dictionary`

}  // namespace zenk
