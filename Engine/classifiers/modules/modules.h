// The classifiers as their slots know them: what each makes of a letter, and what becomes of its answers.
//
// Each of these functions makes one classifier, which lives as long as its entries do. There is one pcc in the process,
// the host's, and one store each of what stpm and amm have learned.
#pragma once

#include "Engine/classifiers/slot/classifier_module.h"
#include "host/page/letters.h"

namespace zenk {

CLASSIFIER_ENTRIES csel_module();
CLASSIFIER_ENTRIES pcc_module();
CLASSIFIER_ENTRIES zlv_module();
CLASSIFIER_ENTRIES sisits_module();
CLASSIFIER_ENTRIES stpm_module();  // these two learn the letters of the page
CLASSIFIER_ENTRIES amm_module();

// Knows the letters of a page that comes from a PDF. They stay the caller's, who keeps them as long as the classifier.
CLASSIFIER_ENTRIES pdf_module(const CLetterCont& letters);
// For pages that are not to be read: goes by the rough shape of a clump.
CLASSIFIER_ENTRIES dummy_module();

}  // namespace zenk
