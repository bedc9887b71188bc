/*
 * Takes a new letter through five steps in a fixed order, all on the same record: the classifiers
 * answer, shape variants join them, the combined candidates are made and then tidied, and the
 * segmentation scores are worked out last.
 */
#include "Engine/classifiers/letter_reading.h"

#include "Core/ocrclass/records/region.h"
#include "Engine/classifiers/classification_passes.h"
#include "Engine/classifiers/pack/candidate_confidence.h"
#include "Engine/classifiers/pack/combined_candidates.h"
#include "Engine/classifiers/pack/segmentation_scores.h"

namespace zenk {

void lp_classify_letter(const LangPack& pack, LETTER_REC& letter, const WORD_ALT* word, i32 font, CLASSIFIER_SET& set,
                        POLY_REGN& region) {
  classset_classify_letter(set, letter, font, region);
  letter_add_shape_variants(pack, letter, font, region);
  lp_make_combined(pack, letter, font, lp_letter_context(letter, region.clumps), region);
  lp_tidy_combined(pack, letter, word, font, region.clumps);
  lp_letter_seg_scores_at(pack, letter, region);
}

}  // namespace zenk
