// Shows a letter in a debug window, and lets the developer have it read again.
//
// At CDM_PAUSE and CDM_DOCTOR the window waits. A key then stands for the answer that the classifier is to score, the
// space bar for any, Escape goes on. At CDM_DOCTOR a selected part of the letter's bitmap is inverted, too, and the
// letter becomes what that leaves. Every other event goes on, and so does the lack of one.
#pragma once

#include "Core/ocrclass/records/candidate.h"
#include "Core/ocrclass/records/clump.h"
#include "host/base/geometry.h"

namespace zenk {

class MANWIN;
struct DEBUG_WINDOW;
struct LETTER_REC;

// The classifier or chopper behind a shown letter. It lies above this layer, and hands in functions.
struct LETTER_READER {
  const char* name = nullptr;  // of a classifier: its candidates go to the debug log
  int source = CHOICE::UNKNOWN;
  void* context = nullptr;  // goes to the functions, and must last as long as the letter is shown
  // Adds to what the panes show. Either may be missing.
  void (*draw)(void* context, MANWIN* graphics, MANWIN* text, const LETTER_REC& letter,
               const CHOICE_LIST& candidates) = nullptr;
  // Puts what it reads into the candidates. `forced`: the only answer to score, or null.
  void (*read)(void* context, LETTER_REC& letter, const DLIST<CLUMP>& clumps, CHOICE_LIST& candidates, bool upside_down,
               const CHOICE* forced) = nullptr;
};

// `clumps` is the list in which the letter's clumps stand.
void debug_window_show_list(const DEBUG_WINDOW& window, LETTER_REC& letter, const DLIST<CLUMP>& clumps,
                            const CHOICE_LIST& candidates, const LETTER_READER& reader);
// A part of the page that is no letter yet.
void debug_window_show_box(const DEBUG_WINDOW& window, const I2BOX& box, const DLIST<CLUMP>& clumps,
                           const LETTER_READER& reader);

// The same without waiting: the window answers events until it shows something else or the page ends.
void debug_window_show_letter_live(const DEBUG_WINDOW& window, LETTER_REC& letter, const DLIST<CLUMP>& clumps,
                                   const LETTER_READER& reader);
void debug_window_show_box_live(const DEBUG_WINDOW& window, const I2BOX& box, const DLIST<CLUMP>& clumps,
                                const LETTER_READER& reader);

// Called before each wait, so that a page display can serve the developer meanwhile; null: nothing.
void debug_window_set_wait_signal(void (*signal)());

}  // namespace zenk
