#include "zenk/zenk.h"

#include "Core/ocrclass/engine_state.h"

#define ZENK_EXPORT __attribute__((visibility("default")))

namespace zenk {
extern "C" {
ZENK_EXPORT RECERR InitOrvel() { return ERR_OK; }
ZENK_EXPORT RECERR QuitOrvel() { return ERR_OK; }
ZENK_EXPORT RECERR InitRecognition() { return ERR_OK; }
ZENK_EXPORT RECERR CancelProcess() {
  engine_state().cancel(ERR_CANCELLED);
  return ERR_OK;
}
}
}  // namespace zenk
