/*
 * Writes to a text window how the pack scores one candidate of a letter. The main function reports
 * confidences in several contexts, segmentation scores, the expected width and the votes of the
 * classifiers; all but the width are for combined candidates. Without a loaded pack it prints one
 * line and stops. The segmentation scores are computed in the letter itself, which is why it is
 * not const and why its stored values are put back afterwards.
 */
#include "Engine/classifiers/pack/language_pack_report.h"

#include <algorithm>

#include "Core/ocrclass/characters/font_statistics.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/region.h"
#include "Engine/classifiers/pack/candidate_confidence.h"
#include "Engine/classifiers/pack/gap_scores.h"
#include "Engine/classifiers/pack/segmentation_scores.h"
#include "host/image/debug_window.h"

namespace zenk {

namespace {

// Indexed by context. The names stand in pairs, FP at even places and VP at odd ones.
constexpr const char* CONTEXT_NAMES[] = {"PreFP", "PreVP", "FixedFP", "FixedVP", "AMMFP", "AMMVP", "FULLFP", "FULLVP"};

void report_confidences(MANWIN& window, const LangPack& pack, const CHOICE& choice, LETTER_REC& letter,
                        const POLY_REGN& region) {
  const auto confidence = [&](int context) {
    return lp_candidate_confidence(pack, letter, choice, context, region).value;
  };
  // The lowest bit of the context tells FP from VP, and the contexts shown for comparison are
  // taken with the same one. If the letter's own is 5, "AMMVP", the pitch is 1 and the next name
  // is "PreVP".
  const int own = lp_letter_context(letter, region.clumps), pitch = own & 1;
  window.textf("    LP=%d cls[%s]=%d, (%s=%d, %s=%d, %s=%d, %s=%d)\n", lp_alternative_letter_score(choice, letter),
               CONTEXT_NAMES[own], confidence(own), CONTEXT_NAMES[pitch], confidence(pitch),
               CONTEXT_NAMES[FIXED_FP + pitch], confidence(FIXED_FP + pitch), CONTEXT_NAMES[AMM_FP + pitch],
               confidence(AMM_FP + pitch), CONTEXT_NAMES[FULL_FP + pitch], confidence(FULL_FP + pitch));
}

void report_segmentation(MANWIN& window, const LangPack& pack, const CHOICE& choice, LETTER_REC& letter, i32 font,
                         const POLY_REGN& region) {
  // Both scoring calls below leave their results in these fields, so the stored values are kept
  // for the report and for putting back.
  const i32 stored_first = letter.own_confidence, stored_next = letter.next_confidence, stored = letter.confidence;
  lp_letter_seg_scores_pair(pack, letter, region);
  const i32 first_by_pcc = letter.own_confidence, next_by_pcc = letter.next_confidence;
  lp_letter_seg_scores(pack, letter, region);
  const i32 first_before = letter.own_confidence, next_before = letter.next_confidence;
  // Has to come before the line is printed: the calls among its arguments are given the letter
  // again and should find it as it was.
  letter.own_confidence = stored_first, letter.next_confidence = stored_next, letter.confidence = stored;
  window.textf("    Seg: ws=%d, p1j=%d, p1b=%d, prej=%d preb=%d, auto(%d,%d)=%d recalc[%d]=%d w=%d\n",
               lp_second_score(pack, {letter, font, region}, choice), first_by_pcc, next_by_pcc, first_before,
               next_before, stored_first, stored_next, stored, lp_seg_kind(letter),
               lp_letter_seg_score(pack, letter, region), letter.outline_length);
}

}  // namespace

void lp_debug_report(MANWIN& window, const CHOICE& choice, LETTER_REC& letter, const WORD_ALT* word,
                     const POLY_REGN& region) {
  const LangPack& pack = language_pack();
  if (!pack.loaded) {
    window.textf("    No lpdata.bin!\n");
    return;
  }
  const i32 font = word ? word->font_index : 0;
  if (choice.is_combined()) {
    report_confidences(window, pack, choice, letter, region);
    report_segmentation(window, pack, choice, letter, font, region);
  }
  // With neither a class code nor a font there is nothing to look a width up by.
  if (choice.class_code != 0 || font != 0) {
    const LETTER_WIDTH width = lp_letter_width(pack, choice, word);
    window.textf("    Width: Actual %d, med=%g, sd=%g\n", letter.box.width(), width.mean, width.spread);
  }
  if (choice.is_combined()) window.textf("    Kcon=%s\n", lp_agreement_report(choice, letter).c_str());
}

std::string lp_agreement_report(const CHOICE& choice, const LETTER_REC& letter) {
  constexpr const char *NONE = "None", *FIRST = "OK R1", *LATER = "OK R2+", *REJECTS = "Rej", *OTHER = "Disagree";
  // Indexed by the vote, whose numbers differ between classifiers: 3 is "Disagree" for AMM but
  // "Rej" for PCC, and 0 is "Rej" for CSEL but "None" for the others. A new vote value needs its
  // name at the same place.
  constexpr const char *AMM[] = {NONE, FIRST, LATER, OTHER, REJECTS}, *PCC[] = {NONE, FIRST, LATER, REJECTS, OTHER},
                       *ZLV[] = {NONE, FIRST, LATER, OTHER}, *CSEL[] = {REJECTS, FIRST, LATER, OTHER};
  const AGREEMENT votes = lp_agreement(choice, letter);
  return std::string("AMM=") + AMM[votes.amm] + ", PCC=" + PCC[votes.pcc] + ", ZLV=" + ZLV[votes.zlv] +
         ", CSEL=" + CSEL[votes.csel];
}

}  // namespace zenk
