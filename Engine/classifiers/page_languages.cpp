/*
 * Makes the page current before its languages are set up, because setup_enabled_languages takes no
 * page; the remaining functions do nothing, and LoadLangPack reports success.
 */
#include "Engine/classifiers/page_languages.h"

#include "Core/ocrclass/records/engine_state.h"

namespace zenk {

namespace {

constexpr i32 NONE = 16;

i32 take_over_languages(CPage& page) {
  set_current_page(&page);
  setup_enabled_languages();
  return NONE;
}

}  // namespace

RECERR LoadLangPack(CPage&) { return ERR_OK; }
i32 SetupPageLanguages(CPage& page, i32, const CLetterCont*) { return take_over_languages(page); }
i32 CopyEnabledLanguages(CPage& page, i32) { return take_over_languages(page); }
void ReloadRecognizers(CPage&, i32) {}
void ClearRecognitionData() {}
void classset_clear_letter_boxes() {}
void classset_shutdown_pdf() {}

}  // namespace zenk
