#include "Orvel/finish/latin_merge.h"

namespace zenk {

RECERR merge_latin_areas(CPage&, CLetterCont&) { return ERR_OK; }

}  // namespace zenk
