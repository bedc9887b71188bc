// The code sets of the classifiers, and their way to and from candidate codes.
//
// Class codes (0 to 478) are the engine's own set: ASCII, some ligatures, and the host's code page 21. The codes of
// sisits (0 to 311) are ASCII, a table of single characters, and groups that stand for several look-alikes at once.
#pragma once

#include <string_view>

#include "Core/ocrclass/records/candidate.h"
#include "host/base/types.h"

namespace zenk {

class CLASSIND;

// Puts the codes of a class into the candidate: one, or the letters of a ligature; CODE_REJECT when there is none.
// Codes beyond the classes: from 0x4000 to 0x4fff Unicode with that offset, else Unicode itself.
void char_code_to_choice(u32 class_code, CHOICE& choice);
void choice_for_code(CHOICE_LIST& list, u32 class_code, i32 score, int source);  // adds a candidate of that class

// Class i of this index is class code i. Of classes with equal codes a look-up finds the first.
const CLASSIND& codepage_class_index();

struct CLASS_TEXT {
  u16 code = 0;  // class code
  int left = 0;  // codes of the candidate that follow
};
// The class code of a candidate from position `at` on, CODE_REJECT for a character without one; `ligatures` joins the
// letters that end it.
CLASS_TEXT choice_text_in_codepage(const CHOICE& choice, int at, bool ligatures);

// Adds the candidates of a code, each with the code as its tag.
void sisits_code_to_choices(CHOICE_LIST& list, u32 code, i32 score, int source);
u16 choice_to_sisits_code(const CHOICE& choice);  // 0: none

// A candidate for each letter, all with the tag.
void add_letter_choices(std::u16string_view letters, i32 score, int source, CHOICE_LIST& list, u32 tag);

}  // namespace zenk
