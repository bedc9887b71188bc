// The languages of a page and what reads them: language pack, classifiers, dictionaries and ambiguities.
//
// Zone location needs the pack and one classifier; before letters are read everything is set up for the page's
// languages and resolution, and kept for the next page with the same.
#pragma once

#include "host/page/page.h"

namespace zenk {

// Reads what all languages share, once: the language pack, the trigram table, and what tells where letters meet.
// ERR_LANGUAGE_DATA when it cannot; the next page tries again.
RECERR LoadLangPack(CPage& page);

// Takes over the page's languages and starts the classifier for page parse. Its number, NO_CLASSIFIER_SLOT for none.
// `pdf_letters` may be null.
i32 SetupPageLanguages(CPage& page, i32 x_res, const CLetterCont* pdf_letters);
i32 CopyEnabledLanguages(CPage& page, i32 x_res);  // the same for vertical text, which no classifier reads
// ERR_LANGUAGE_DATA when that classifier is wanted and its trained file is missing or damaged.
RECERR CheckClassifier(i32 source);

// Before letters are read: gets ready what reads them, anew when languages or resolution have changed.
// ERR_LANGUAGE_DATA when a trained file that the page needs is missing or damaged, or no classifier is switched on.
RECERR ReloadRecognizers(CPage& page, i32 x_res);
// Before a block of text is read: a host language, LANG_ALL for all of the page, LANG_NONE for none in particular.
void SetCurrentLanguage(i32 language);
void ClearRecognitionData();  // what was learned from the page

}  // namespace zenk
