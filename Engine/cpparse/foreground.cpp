#include "Engine/cpparse/foreground.h"

namespace zenk {

void foreground_step(CPage&, const CImage*, i32, bool) {}

}  // namespace zenk
