#include "Orvel/finish/bullets.h"

namespace zenk {

i32 signbullets(std::span<POLY_REGN* const>, CPage&) { return 0; }

}  // namespace zenk
