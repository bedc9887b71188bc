// The classifiers as their slots know them: what each makes of a letter, and what becomes of its answers.
//
// There is one of each in the process, made when it starts and gone after its shutdown.
#pragma once

#include "Engine/classifiers/slot/classifier_module.h"
#include "host/page/letters.h"

namespace zenk {

CLASSIFIER_ENTRIES csel_module();
CLASSIFIER_ENTRIES pcc_module();
// Lets pcc close the gaps between the parts of a broken letter, whose image this is. False: nothing changed.
bool pcc_join_letter_bitmap(PIXELS& bitmap, const LETTER_REC& letter);

// Knows the letters of a page that comes from a PDF; load them after it has started. null: none.
CLASSIFIER_ENTRIES pdf_module();
void pdf_letters_load(const CLetterCont* letters);

// For pages that are not to be read: goes by the rough shape of a clump.
CLASSIFIER_ENTRIES dummy_module();

}  // namespace zenk
