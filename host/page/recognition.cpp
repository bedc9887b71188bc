/*
 * Letters are cleaned in place here, and their end marks are kept or rebuilt from the zones.
 */
#include "host/page/recognition.h"

#include "host/base/log.h"
#include "host/base/settings.h"

namespace zenk {

void PurifyLettersNull(const char* step, CPage& page, CLetterCont* container) {
  std::vector<LETTER>& letters = (container ? *container : page.GetLetters()).letters();
  // `kept` never runs ahead of the letter being read, so the list is packed within itself. End
  // marks of empty letters before the first kept one are dropped.
  std::size_t kept = 0;
  for (const LETTER& letter : letters) {
    if (letter.code != 0)
      letters[kept++] = letter;
    else if (kept > 0)
      letters[kept - 1].marks |= letter.marks & MARK_ENDS;
  }
  if (kept != letters.size()) ZENK_LOG(LOG_JOB, 6, "%s: %zu empty letters removed", step, letters.size() - kept);
  letters.resize(kept);
}

void SetMakeUpEOFFlags(CPage& page) {
  std::vector<LETTER>& letters = page.GetLetters().letters();
  for (std::size_t i = 0; i < letters.size(); ++i) {
    const bool last = i + 1 == letters.size();
    u32 marks = letters[i].marks & ~(MARK_ZONE_END | MARK_PAGE_END);
    // Neighbours are compared: zones 1, 1, 2 end at the second and the third letter.
    if (last || letters[i + 1].zone != letters[i].zone) marks |= MARK_ZONE_END | MARK_LINE_END | MARK_WORD_END;
    if (last) marks |= MARK_PAGE_END;
    letters[i].marks = static_cast<u16>(marks);
  }
}

bool OcrGetSureText() { return sts_bSureText; }

}  // namespace zenk
