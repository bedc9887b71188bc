// The languages of a page and what reads them: dictionaries, class tables, and the classifier for page parse.
#pragma once

#include "host/page/page.h"

namespace zenk {

// Reads what all languages share, once. ERR_LANGUAGE_DATA when it cannot.
RECERR LoadLangPack(CPage& page);
// Takes over the page's languages. The number of the classifier for page parse; 16: none. `pdf_letters` may be null.
i32 SetupPageLanguages(CPage& page, i32 x_res, const CLetterCont* pdf_letters);
i32 CopyEnabledLanguages(CPage& page, i32 x_res);  // the same for vertical text
// Before letters are read: gets ready what reads them, when languages or resolution have changed.
void ReloadRecognizers(CPage& page, i32 x_res);
void ClearRecognitionData();         // what was learned from the page
void classset_clear_letter_boxes();  // the letters that the host has known in advance
void classset_shutdown_pdf();        // ends the classifier that knows a PDF page's letters

}  // namespace zenk
