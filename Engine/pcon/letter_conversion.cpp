#include "Engine/pcon/letter_conversion.h"

namespace zenk {

RECERR pcon1(CPage&) { return ERR_OK; }

}  // namespace zenk
