#include "Orvel/recognize.h"

#include "thresholds/startup.h"

namespace zenk {

RECERR __OrvelRecognize(CPage&, PROGRESS_CALLBACK, void*, KNOWN_LETTERS*, CLetterCont&, i32) { return ERR_NOT_BUILT; }

RECERR convert_letters(u32, CPage&) { return ERR_OK; }

RECERR free_orvel_data(CPage& page, bool) {
  for (int i = 0; i < page.OCRZoneCount(); ++i) page.SetOCRZoneRegion(i, nullptr);
  return ERR_OK;
}

RECERR shutdown_recognition() {
  shut_down_process_objects();
  return ERR_OK;
}

}  // namespace zenk
