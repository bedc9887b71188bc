// What a host may ask about a page between zone location and the release of its context, and what is prepared for that.
#pragma once

#include "host/page/recognition.h"

namespace zenk {

// The box of the one region that holds the page's content; ERR_NO_CONTEXT when there is none or more than one.
RECERR page_margins(LocateOrvelCtx& context, i32 box[4]);
RECERR report_frames(LocateOrvelCtx& context, FRAME_CALLBACK callback, void* callback_context);
// A copy of the letters that page parse left, for the caller to delete.
RECERR page_parse_letters(LocateOrvelCtx& context, CLetterCont*& letters);
i32 signature_count(const LocateOrvelCtx& context);
// `index` is below the count. A signature that page parse has found brings its own area.
RECERR signature_image(LocateOrvelCtx& context, u32 index, CPage*& signature, tagRECT& area);
// -1 unless the zone holds ordinary text of the engine's own.
i32 zone_line_count(const CZone& zone);

// --- During zone location ---

// Chooses what page parse reads letters with, and takes over the page's languages. ERR_LANGUAGE_DATA when it cannot
// start.
RECERR SelectPageClassifier(LocateOrvelCtx& context);
// The letters of the zones as far as they are known: boxes, and a code where a classifier has seen one.
void CollectPageParseLetters(LocateOrvelCtx& context);

}  // namespace zenk
