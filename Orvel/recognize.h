// The second half of a page's job: from its zones to letters with font attributes, and the end of the job.
#pragma once

#include "host/page/recognition.h"

namespace zenk {

struct KNOWN_LETTERS;

// Reads the page into `letters`; runs zone location first when the page has no context.
RECERR __OrvelRecognize(CPage& page, PROGRESS_CALLBACK callback, void* context, KNOWN_LETTERS* known_letters,
                        CLetterCont& letters, i32 tradeoff);
// Decides the font attributes of the page's letters, under the settings collection `session`.
RECERR convert_letters(u32 session, CPage& page);
// Releases the engine's data of the page; its zones stay.
RECERR free_orvel_data(CPage& page, bool keep);
// Drops what recognition keeps between pages.
RECERR shutdown_recognition();

}  // namespace zenk
