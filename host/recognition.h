// Services of the recognition framework: progress, letter clean-up, end marks.
#pragma once

#include "host/page.h"

namespace zenk {

// What the host's progress callback is shown; an answer other than 0 stops the job with that code.
struct PROGRESS_RECORD {
  i32 stage = 0;    // 3 zone location, 4 recognition
  i32 percent = 0;  // at most 99
  void* reserved[2] = {};
};
static_assert(sizeof(PROGRESS_RECORD) == 24);
using PROGRESS_CALLBACK = RECERR (*)(const PROGRESS_RECORD* progress, void* context);

// Removes letters of code 0 from the container (null: the page's). Their end marks go to the letter before.
void PurifyLettersNull(const char* step, CPage& page, CLetterCont* letters = nullptr);
// Recomputes the marks of zone and page ends from the zones, and sets line and word end on a zone's last letter.
void SetMakeUpEOFFlags(CPage& page);

inline int OcrGetUserZoneEngine(CPage&, CZone&) { return ENGINE_MODULE; }
inline bool WillOrvelRun(CPage&, int) { return true; }
inline bool WillArabicImproveLatinRun(CPage&, int) { return false; }
bool OcrGetSureText();

// Passes over form zones and whiteboard pages. This layer makes neither, so there is nothing to change on any page.
inline RECERR ImgFormPostProcessCheckboxInfo(CPage&) { return ERR_OK; }
inline RECERR ImgFormSortFormZoneLetters(CPage&) { return ERR_OK; }
inline RECERR ImgFormSynchFormZoneLettersBeginEnd(CPage&) { return ERR_OK; }
inline RECERR ImgFormVoteBackgroundColorsWithFrames(CPage&) { return ERR_OK; }
inline RECERR ImgFormAdjustConflictingFrames(CPage&) { return ERR_OK; }
inline RECERR ImgPageAWBPostProcess(CPage&) { return ERR_OK; }

}  // namespace zenk
