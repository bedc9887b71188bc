// What a stage tells the page display: two calls that end at once while no display is installed.
//
// Every stage may include this header; it brings nothing along.
#pragma once

#include "host/base/types.h"

namespace zenk {

enum class STAGE_KIND : i32 { JOB = 0, PARSE = 1, CORE = 2, SAME = 3 };  // SAME: as the stage before

struct POLY_REGN;
struct VOQ_GLYPH;
struct WORD_ALT;

struct PAGE_DISPLAY {
  i32 (*show)(i32 level, const char* title, const char* menu, STAGE_KIND kind) = nullptr;
  void (*status)(u32 set, u32 clear) = nullptr;
  bool (*restart)() = nullptr;
  void (*glyph)(const VOQ_GLYPH* glyph) = nullptr;  // of the host's classifier, in the developer's focus
  void (*word)(WORD_ALT& word, POLY_REGN& region) = nullptr;
};
inline constinit PAGE_DISPLAY page_display;

// Shows the page after a stage. `level` is its importance, 0 the greatest, 4 the least; `title` names the stage, `menu`
// the ones that may follow, a line each. Answers the level that is shown, 0 when nothing was.
inline i32 show_page(i32 level, const char* title, const char* menu, STAGE_KIND kind) {
  return page_display.show ? page_display.show(level, title, menu, kind) : 0;
}

// Shows a word that has been analysed, where the developer looks at it.
inline void show_analysed_word(WORD_ALT& word, POLY_REGN& region) {
  if (page_display.word) page_display.word(word, region);
}

// Clears and then sets bits of the display's status word.
inline void show_page_status(u32 set, u32 clear) {
  if (page_display.status) page_display.status(set, clear);
}

// Whether the developer wants to see the page parsed once more.
inline bool restart_wanted() { return page_display.restart && page_display.restart(); }

}  // namespace zenk
