#include "Orvel/post_process.h"

namespace zenk {

RECERR __OrvelPostProcess(u32, CPage&, bool, bool, bool, u32) { return ERR_OK; }

}  // namespace zenk
