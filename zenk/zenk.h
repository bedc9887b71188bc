// The exported functions of the module. A host includes this file and nothing else of the engine.
#pragma once

#include "host/recognition.h"

namespace zenk {
extern "C" {
RECERR InitOrvel();
RECERR QuitOrvel();
RECERR InitRecognition();
RECERR CancelProcess();
}
}  // namespace zenk
