#include "Engine/classifiers/pack/candidate_confidence.h"

#include <algorithm>
#include <array>
#include <string_view>

#include "Core/ocrclass/characters/character_codes.h"
#include "Core/ocrclass/letters/letter_operations.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/engine_state.h"
#include "Core/ocrclass/records/region.h"
#include "Engine/classifiers/amm/page_passes.h"
#include "Engine/classifiers/pack/combined_candidates.h"
#include "Engine/classifiers/pack/raw_score_tables.h"
#include "Engine/classifiers/pack/table_keys.h"

namespace zenk {

namespace {

constexpr i8 WORST_RAW_SCORE = 124;  // the scores above it say why there is none
constexpr i32 WILDCARD_CONFIDENCE = -561151, TRUTH_CONFIDENCE = -561152;

// pcc's own scale, which is finer where it is sure.
i32 pcc_confidence(i32 score) {
  if (score < 10) return -score;
  if (score < 20) return 20 - 3 * score;
  if (score < 40) return (16 - score) * 10;
  if (score < 70) return 3760 - 100 * score;
  return 66760 - 1000 * score;
}

bool is_reject(const CHOICE& choice) { return is_single(choice, CODE_REJECT); }
// What a classifier says of the letter, as the agreement counts it. NNRej: zlv sees more than a letter in it, and only
// names what comes nearest.
inline bool votes(const CHOICE& choice) {
  return !choice.is_combined() && !choice.test(CHOICE::Rej) && !choice.test(CHOICE::NNRej);
}
int rank_digit(const CHOICE& choice, int most) { return std::clamp(choice.rank + 1, 1, most); }

bool is_space_letter(const LETTER_REC& letter) {
  return letter.first_clump && clump_space_kind(*letter.first_clump) != 0;
}

// The page's own shapes know another form of the chosen character, and reject this one.
bool amm_rejects(const CHOICE& code, const LETTER_REC& letter, i32 least_distance) {
  constexpr i32 NOT_COMPARABLE = 125;
  constexpr f32 FAR_OFF = 5;
  const CHOICE* best = letter.second_choice;
  if (!best) return false;
  if (least_distance == NOT_COMPARABLE)
    return letter_test_flags(letter, LETTER_REC::MISPLACED) && lp_same_reading(&code, letter.chosen);
  return static_cast<f32>(least_distance) > static_cast<f32>(best->score) * FAR_OFF;
}

// Another code counts only until the classifier has named this one.
inline void vote(const CHOICE& choice, bool agrees, int& digit, int most, int disagrees) {
  if (agrees)
    digit = rank_digit(choice, most);
  else if (digit == 0)
    digit = disagrees;
}
inline void vote_on_shape(const CHOICE& choice, bool agrees, AGREEMENT& result) {
  if (choice.source == CHOICE::CSEL) vote(choice, agrees, result.csel, 2, is_reject(choice) ? 0 : 3);
  if (choice.source == CHOICE::ZLV) vote(choice, agrees, result.zlv, 3, 3);
}

// csel knows Latin letters alone, and is not asked about others. Its silence is no refusal: it counts as agreeing with
// pcc, as it does on most letters that it knows.
int vote_like_pcc(int pcc) {
  constexpr std::array<int, 5> CSEL_OF_PCC = {0, 1, 2, 0, 3};
  return CSEL_OF_PCC[static_cast<std::size_t>(pcc)];
}

u32 confidence_key(const AGREEMENT& votes, int context) {
  if (context < FIXED_FP) return key_of(key::PRE_CONFIDENCE, {votes.csel, votes.pcc != 0 ? 3 + votes.pcc : votes.zlv});
  return key_of(key::CONFIDENCE, {votes.csel, votes.zlv, votes.pcc, votes.sisits, votes.amm});
}

i32 look_up(const LangPack& pack, const LETTER_REC& letter, const CHOICE& code, const AGREEMENT& votes, int context) {
  return lp_ask(pack, {.kind = LP_QUESTION::CONFIDENCE,
                       .table = context,
                       .tree = LangPackClassOf(pack, code),
                       .key = confidence_key(votes, context),
                       .letter = &letter,
                       .choice = &code});
}

// Where pcc rejects a shape, votes leave open how far off csel's answer is: its raw score tells.
i32 within_raw_score(i32 value, const LETTER_REC& letter, const CHOICE& code) {
  for (const CHOICE* choice : letter.candidates) {
    if (choice->source != CHOICE::CSEL || !votes(*choice) || !choice_same_codes(*choice, code)) continue;
    const i32 raw = lp_source_confidence(*choice);
    return raw > NO_CONFIDENCE ? std::min(value, raw) : value;
  }
  return value;
}

// The dot of an 'i' may have been read with another stroke: 'l', or 'I' at the beginning of a word.
bool dot_is_there(const LETTER_REC& letter, const POLY_REGN& region) {
  if (letter.clump_count != 1 || !letter.first_clump) return false;
  const PARTS_ABOVE parts = letter_parts_above(letter, region.clumps);
  return parts.count == 1 || parts.body_top >= letter.first_clump->x_line - 1;
}

bool begins_word(const LETTER_REC& letter) {
  // The clump before is told by the letters that end here: the letter may stand in a trial copy of the line.
  return std::ranges::none_of(letter.first_clump->ending_letters,
                              [](const LETTER_REC* before) { return !is_space_letter(*before); });
}

// An 'i' is as sure as the look-alikes that its classifiers may have named instead.
i32 confidence_of_i(const LangPack& pack, const LETTER_REC& letter, i32 own, const CHOICE* amm_choice, int context,
                    const POLY_REGN& region) {
  constexpr std::u16string_view STROKES = u"1Iil", ACCENTED = u"\u00ec\u00ed\u00ee";
  const u16 chosen = letter.chosen ? choice_code(*letter.chosen, 0) : 0;
  const auto with = [&](u16 code) {
    const CHOICE other = choice_init(CHOICE::SYSTEM, 0, code);
    own = std::max(own, look_up(pack, letter, other, lp_agreement(other, letter), context));
  };
  const auto is_among = [&](std::u16string_view codes) { return codes.find(chosen) != codes.npos; };
  const bool is_tall_on_page = amm_choice && amm_choice->rank == 0 && amm_i_is_tall(amm_choice->class_code);
  if (is_among(STROKES) && (is_tall_on_page || dot_is_there(letter, region))) with(begins_word(letter) ? 'I' : 'l');
  if (is_among(ACCENTED))
    for (const u16 code : ACCENTED) with(code);
  return own;
}

// --- I or 1 ---

// Votes for one of the strokes: csel for any, the others for each.
struct STROKE_VOTES {
  int csel = 0;
  std::array<int, 3> zlv{}, pcc{}, amm{};  // 'I', 'l', '1'
};

STROKE_VOTES stroke_votes(const LETTER_REC& letter) {
  STROKE_VOTES result;
  for (const CHOICE* choice : letter.candidates) {
    if (!votes(*choice) || choice->count != 1) continue;
    const u16 code = choice->codes[0];
    const int stroke = code == 'I' ? 0 : code == 'l' ? 1 : code == '1' ? 2 : -1;
    if (stroke < 0) continue;
    const int digit = rank_digit(*choice, 2);
    const std::size_t at = static_cast<std::size_t>(stroke);
    switch (choice->source) {
      case CHOICE::CSEL:
        result.csel = result.csel == 0 ? digit : std::min(result.csel, digit);
        break;
      case CHOICE::ZLV:
        result.zlv[at] = digit;
        break;
      case CHOICE::PCC:
        result.pcc[at] = digit;
        break;
      case CHOICE::AMM:
        result.amm[at] = digit;
        break;
      default:
        break;
    }
  }
  return result;
}

}  // namespace

int lp_letter_context(LETTER_REC& letter, const DLIST<CLUMP>& clumps) {
  const bool variable_pitch = !letter.first_clump || !clump_test_flags(*letter.first_clump, CLUMP::LETTER_LIKE);
  return (letter_has_flagged_clump(letter, clumps) ? AMM_FP : PRE_FP) +
         (letter_test_flags(letter, LETTER_REC::CLASSIFIED) ? FIXED_FP : PRE_FP) + variable_pitch;
}

i32 lp_source_confidence(const CHOICE& choice) {
  if (choice.is_combined()) return choice.confidence * 10;
  if (choice.score > WORST_RAW_SCORE) return NO_CONFIDENCE;
  switch (choice.source) {
    case CHOICE::CSEL:
      return raw_scores()[CHOICE::CSEL].confidence(choice_text_in_codepage(choice, 0, true).code, choice.score);
    case CHOICE::PCC:
      return pcc_confidence(choice.score);
    case CHOICE::SISITS:
    case CHOICE::ZLV:
      return raw_scores()[choice.source].confidence(choice.class_code, choice.score);
    case CHOICE::STPM:
      return raw_scores()[CHOICE::STPM].confidence(choice_to_sisits_code(choice), choice.score);
    case CHOICE::AMM: {
      constexpr i32 BEYOND_LATIN = 100;
      const u16 code = choice_code(choice, 0);
      return raw_scores()[CHOICE::AMM].confidence(code < 256 ? code : BEYOND_LATIN, choice.score);
    }
    case CHOICE::WILDCARD:
    case CHOICE::AMBI:
      return WILDCARD_CONFIDENCE;
    case CHOICE::GTRUTH:
      return TRUTH_CONFIDENCE;
    default:
      return -choice.score;
  }
}

AGREEMENT lp_agreement(const CHOICE& code, const LETTER_REC& letter) {
  AGREEMENT result;
  i32 least_distance = CHOICE::UNSET;  // of the code to the page's own shapes
  for (const CHOICE* choice : letter.candidates) {
    if (!votes(*choice)) continue;
    const bool agrees = choice_same_codes(*choice, code);
    if (agrees) least_distance = std::min<i32>(least_distance, choice->amm_score);
    switch (choice->source) {
      case CHOICE::PCC:
        vote(*choice, agrees, result.pcc, 2, is_reject(*choice) ? 3 : 4);
        break;
      case CHOICE::SISITS:
        vote(*choice, agrees, result.sisits, 1, 2);
        break;
      case CHOICE::AMM:
        vote(*choice, agrees, result.amm, 2, is_reject(*choice) ? 0 : 3);  // the page has not taught it such a letter
        if (agrees) result.amm_choice = choice;
        break;
      default:
        vote_on_shape(*choice, agrees, result);
    }
  }
  if (result.amm == 3 && amm_rejects(code, letter, least_distance)) result.amm = 4;
  if (is_read_without_csel()) result.csel = vote_like_pcc(result.pcc);
  return result;
}

AGREEMENT lp_shape_agreement(const CHOICE& code, const LETTER_REC& letter) {
  if (is_read_without_csel()) return {.csel = lp_agreement(code, letter).csel};
  AGREEMENT result;
  for (const CHOICE* choice : letter.candidates)
    if ((choice->source == CHOICE::CSEL || choice->source == CHOICE::ZLV) && votes(*choice))
      vote_on_shape(*choice, choice_same_codes(*choice, code), result);
  return result;
}

CONFIDENCE lp_candidate_confidence(const LangPack& pack, const LETTER_REC& letter, const CHOICE& code, int context,
                                   const POLY_REGN& region) {
  if (is_space_letter(letter)) return {};
  const AGREEMENT votes = lp_agreement(code, letter);
  i32 value = look_up(pack, letter, code, votes, context);
  if (votes.pcc == 3) value = within_raw_score(value, letter, code);
  if (context < FIXED_FP) return {value, votes.amm_choice};
  return {is_single(code, 'i') ? confidence_of_i(pack, letter, value, votes.amm_choice, context, region) : value,
          votes.amm_choice};
}

i32 lp_letter_confidence(const LangPack& pack, const LETTER_REC& letter, const CHOICE& code, const POLY_REGN& region) {
  const bool fixed_pitch = letter.first_clump && clump_test_flags(*letter.first_clump, CLUMP::LETTER_LIKE);
  return lp_candidate_confidence(pack, letter, code, fixed_pitch ? PRE_FP : PRE_VP, region).value;
}

i32 lp_i1_score(const LangPack& pack, LETTER_REC& letter, const CHOICE& choice, const DLIST<CLUMP>& clumps) {
  const bool is_one = is_single(choice, '1');
  if (!is_one && !is_single(choice, 'I')) return 0;
  const int context = lp_letter_context(letter, clumps);
  const auto& [csel, zlv, pcc, amm] = stroke_votes(letter);
  u32 number;
  if (context >= FIXED_FP) {
    number = key_of(key::I_OR_1, {csel, zlv[0], zlv[1], zlv[2], pcc[0], pcc[1], pcc[2], amm[0], amm[1], amm[2]});
  } else {
    const bool pcc_has_answered = lp_agreement(choice, letter).pcc != 0;
    const auto& second = pcc_has_answered ? pcc : zlv;
    number = key_of(key::PRE_I_OR_1, {csel, second[0], second[1], second[2], !pcc_has_answered});
  }
  return lp_ask(pack, {.kind = LP_QUESTION::I_OR_1,
                       .table = context,
                       .tree = is_one,
                       .key = number,
                       .letter = &letter,
                       .choice = &choice});
}

}  // namespace zenk
