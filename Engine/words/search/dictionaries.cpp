/*
 * Both accessors reach into one process object, where `manager` is declared first because
 * `machines` is constructed from it.
 */
#include "Engine/words/search/dictionaries.h"

#include "thresholds/startup.h"

namespace zenk {
namespace {

struct Dictionaries {
  DICT_MGR manager;
  PFSM_FACTORY machines{manager};
};
ProcessObject<Dictionaries> dictionaries;

}  // namespace

DICT_MGR& dict_mgr() { return dictionaries.get().manager; }
PFSM_FACTORY& word_machines() { return dictionaries.get().machines; }

}  // namespace zenk
