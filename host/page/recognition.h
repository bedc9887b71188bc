// Services of the recognition framework: progress, letter clean-up, end marks.
#pragma once

#include "host/page/page.h"

namespace zenk {

// What the host's progress callback is shown; an answer other than 0 stops the job with that code.
struct PROGRESS_RECORD {
  i32 stage = 0;    // 3 zone location, 4 recognition
  i32 percent = 0;  // at most 100; recognition stops at 99
  void* reserved[2] = {};
};
static_assert(sizeof(PROGRESS_RECORD) == 24);
using PROGRESS_CALLBACK = RECERR (*)(const PROGRESS_RECORD* progress, void* context);

// A part of an image as the image services take it; null or the whole size: all of it.
struct IMAGE_AREA {
  u32 x = 0, y = 0, width = 0, height = 0;
};
// Receives a clump's box; `vertical` is 1 for upright lines of text, the zeros are the host's. An answer of 0 stops.
using CLUMP_CALLBACK = i32 (*)(i32 left, i32 top, i32 right, i32 bottom, i32 zero_a, i32 zero_b, i32 vertical,
                               void* context);
using FRAME_CALLBACK = void (*)(const CELL_INFO* frame, void* context);

// Removes letters of code 0 from the container (null: the page's). Their end marks go to the letter before.
void PurifyLettersNull(const char* step, CPage& page, CLetterCont* letters = nullptr);
// Recomputes the marks of zone and page ends from the zones, and sets line and word end on a zone's last letter.
void SetMakeUpEOFFlags(CPage& page);

// --- Where a host that does more fills in its own. These answer for one that has no other recognition module and no
// form zones ---

// The module that reads a user's zone, and whether this engine reads what is that module's. Zones of others are left
// out.
inline int OcrGetUserZoneEngine(CPage&, CZone&) { return ENGINE_MODULE; }
inline bool WillOrvelRun(CPage&, int) { return true; }
inline bool WillArabicImproveLatinRun(CPage&, int) {
  return false;
}  // a module reads Arabic, and Latin words in it here
bool OcrGetSureText();

// After recognition: the state of check boxes; the letters of form zones in the order of their fields, with end marks;
// the colours of fields by the frames around them; frames that contradict each other; the strokes of a whiteboard.
inline RECERR ImgFormPostProcessCheckboxInfo(CPage&) { return ERR_OK; }
inline RECERR ImgFormSortFormZoneLetters(CPage&) { return ERR_OK; }
inline RECERR ImgFormSynchFormZoneLettersBeginEnd(CPage&) { return ERR_OK; }
inline RECERR ImgFormVoteBackgroundColorsWithFrames(CPage&) { return ERR_OK; }
inline RECERR ImgFormAdjustConflictingFrames(CPage&) { return ERR_OK; }
inline RECERR ImgPageAWBPostProcess(CPage&) { return ERR_OK; }
// Before page parse: cut form fields out of its image, inside an area.
inline RECERR ImgFormFilterOCRInterestArea(CImage&, CPage&, const CImage& /*area*/) { return ERR_OK; }
inline RECERR ImgFormFieldZonesCleanup(CImage&, CPage&) { return ERR_OK; }

}  // namespace zenk
