// What was misread on a page, and why, for people: totals first, then the most frequent confusions, then each error
// with its place.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "Engine/truth/misread_stage.h"
#include "host/base/geometry.h"
#include "host/base/types.h"

namespace zenk {

class CPage;
struct DIFF_ALL;

enum class CAUSE {
  WRONG_LETTER,
  LETTER_SPLIT,    // one letter read as several
  LETTERS_JOINED,  // several read as one
  LETTER_LOST,
  LETTER_ADDED,
  SPACE_ADDED,
  SPACE_LOST,
  WORD_LOST,
  WORD_ADDED,
  ORDER,
  ZONE_LOST,   // a whole line that is not among the text
  ZONE_ADDED,  // one that was read where the truth has no text
  COUNT,
};
const char* cause_name(CAUSE cause);

struct CONFUSED_TEXT {
  CAUSE cause;
  std::u16string truth, read;
};

struct TEXT_ERROR {
  std::u16string truth, read;
  I2BOX box;                                     // on the page; of lost text that of the word before it
  std::vector<CONFUSED_TEXT> confusions;         // what went wrong in it
  const char* reason = "";                       // why the right word was not chosen, where that is known
  MISREAD_STAGE stage = MISREAD_STAGE::UNKNOWN;  // of a word that was read as one
  std::string changed_by;  // the last step over the text that a wrong letter comes from, or the reading of the word
};

// In the order of the true text; what was added comes behind.
// `readings` names those that have voted on the words.
std::vector<TEXT_ERROR> text_errors(const DIFF_ALL& set, std::span<const std::string> readings = {});
// Where two texts differ, each difference as short as it can be. Long texts are one difference as a whole.
std::vector<CONFUSED_TEXT> text_confusions(const std::u16string& truth, const std::u16string& read);

// Lines of fields with tabs between them. Places are pixels of the page's file.
std::string difference_report(const DIFF_ALL& set, const std::vector<TEXT_ERROR>& errors, const CPage& page);

}  // namespace zenk
