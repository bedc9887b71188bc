/*
 * Judges words against the truth and looks for the reason where they differ. For a pair,
 * check_match takes the verdict from match_words, and cause_of then goes through the engine's
 * readings, candidates and cuts until one explains the error. check_split and check_join add
 * details about the spaces at which words were divided or run together. Causes count upward and
 * lower COUNT_MATCH_TOTAL, while details about spaces and readings count downward. reclass_compare
 * uses the items and pages that the comparison has left behind, so it has to come after
 * compare_timed.
 */
#include "Engine/truth/differences/diff_str.h"

#include <algorithm>
#include <ctime>
#include <vector>

#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/word_lattice.h"
#include "Engine/chop/search/letter_chopping.h"
#include "Engine/classifiers/classifier_set.h"
#include "Engine/classifiers/pack/gap_scores.h"
#include "Engine/truth/alignment/letter_chain.h"
#include "Engine/words/search/spelling.h"
#include "host/base/log.h"
#include "host/base/strings.h"
#include "host/text/characters.h"

namespace zenk {

namespace {

// Indexed by COUNTER, so the order matters; the assert checks no more than the number of names.
// Some log lines print them from the third character on, without the "w_".
constexpr const char* NAMES[] = {
    "w_ok",          "w_gttotal",   "w_matchtotal", "w_add",        "w_drop",       "w_split_in",   "w_split_out",
    "w_join_in",     "w_join_out",  "w_misclv_in",  "w_misclv_out", "w_misclv_grp", "w_seg_total",  "w_err_total",
    "w_wcherr",      "w_gnoexp",    "w_case",       "w_ambig",      "w_pruned",     "w_rejnoise",   "w_junk",
    "w_chnoise",     "w_cfsok",     "w_absent",     "w_gterr",      "w_asp_thin",   "w_asp_thick",  "w_asp_real",
    "w_dsp_thick",   "w_dsp_thin",  "w_dsp_none",   "w_oksp_thick", "w_oksp_thin",  "w_nosp_thick", "w_nosp_thin",
    "w_asp_fp",      "w_asp_prop",  "w_dsp_fp",     "w_dsp_prop",   "w_xchd1",      "w_xchd2",      "w_xchv1",
    "w_xchv2",       "w_xcht1",     "w_xcht2",      "w_xcha",       "w_xchc",       "w_oked1",      "w_oked2",
    "w_okev1",       "w_okev2",     "w_oket1",      "w_oket2",      "w_okea",       "w_okec",       "w_rn_worse",
    "w_rn_better",   "w_dnd_d_d",   "w_dnd_n_d",    "w_dnd_d_n",    "w_dnd_n_n",    "w_fmsa_undef", "w_fmsa_worse",
    "w_fmsa_better", "w_dsp_noise", "w_asp_noise",  "w_wci",        "w_wccls",      "w_wcexp",      "w_wcseg",
    "w_time"};
static_assert(std::size(NAMES) == DIFF_STR::COUNTERS);

// The next letter of a word; one that was joined across lines has a line break inside.
i32 skip_breaks(const DIFF_PAGE& page, i32 i, i32 end) {
  while (i < end && is_separator(letter_at(page, i).code)) ++i;
  return i;
}

// The place of a reading's origin among eight counters, or -1.
i32 origin_counter(const WORD_CHOICE& reading) {
  // Rank 1 takes the first place of a pair and other ranks the second: VITERBI at rank 3 gives 2 +
  // 1 = 3. TOPALPHA and ALLCAPS have one place whatever the rank.
  const i32 later = reading.rank != 1;
  switch (reading.origin) {
    case WORD_CHOICE::SYS_DICT:
      return later;
    case WORD_CHOICE::VITERBI:
      return 2 + later;
    case WORD_CHOICE::TOPCHOICE:
      return 4 + later;
    case WORD_CHOICE::TOPALPHA:
      return 6;
    case WORD_CHOICE::ALLCAPS:
      return 7;
    default:
      return -1;
  }
}

bool is_part_of(const std::u16string& part, const std::u16string& text) {
  // The letters have to come in order, but others may stand between them: "cat" is part of
  // "chart", "act" is not. An empty part fits into anything.
  std::size_t next = 0;
  for (const char16_t code : text) next += next < part.size() && part[next] == code;
  return next == part.size();
}

bool same_letters(const WORD_CHOICE& a, const WORD_CHOICE& b) {
  return std::ranges::equal(a.entries, b.entries, {}, &WORD_ENTRY::letter, &WORD_ENTRY::letter);
}

// The kind of the space that the engine saw between two letters of a word; 0 none.
int space_between(const GT_LETTER& a, const GT_LETTER& b) {
  // Where the left letter ends at the very clump that starts the right one, nothing lies between
  // them, and that clump must not be asked for its kind.
  if (!a.letter || !b.letter || !a.letter->end_clump || a.letter->end_clump == b.letter->first_clump) return 0;
  return clump_space_kind(*a.letter->end_clump);
}

constexpr int DETAILS = 6;  // level of the log

std::string text_of(const CHOICE* choice) { return choice ? utf8(choice_codes_string(*choice)) : ""; }

bool has_reject(const WORD_CHOICE& reading) {
  return std::ranges::any_of(reading.entries, [](const WORD_ENTRY& entry) {
    return entry.choice && choice_code(*entry.choice, 0) == CODE_REJECT;
  });
}

// The candidates that would have spelled the word, and what was taken in their place.
void log_pruned(const WORD_CHOICE& spelled) {
  for (const auto& [letter, choice] : spelled.entries) {
    if (!letter || !choice || (letter->chosen && choice_same_codes(*choice, *letter->chosen))) continue;
    ZENK_LOG(LOG_GENERAL, DETAILS, "Ch (%d,%d) pruned, kcon=%s, lp=%d ch=%s", letter->box.x0, letter->box.y0,
             text_of(choice).c_str(), choice->confidence, choice_text(*choice).c_str());
    if (letter->chosen)
      ZENK_LOG(LOG_GENERAL, DETAILS, "Ch pruned, winner kcon=%s, ch=%s", text_of(letter->chosen).c_str(),
               choice_text(*letter->chosen).c_str());
  }
}

// Where two readings of the same letters part.
void log_beaten(const char* counter, const WORD_CHOICE& winner, const WORD_CHOICE& right) {
  // Entries are compared by index, which makes sense because count_readings comes here only when
  // both readings consist of the same letters.
  for (std::size_t i = 0; i < std::min(winner.entries.size(), right.entries.size()); ++i) {
    const WORD_ENTRY &won = winner.entries[i], &lost = right.entries[i];
    if (won.choice == lost.choice || !won.letter || !won.choice) continue;
    ZENK_LOG(LOG_GENERAL, DETAILS, "%s: at (%d,%d) beats correct word [%s]->[%s] %s", counter, won.letter->box.x0,
             won.letter->box.y0, text_of(lost.choice).c_str(), text_of(won.choice).c_str(), utf8(winner.text).c_str());
  }
}

const char* class_name(u16 code) {
  return ChrUIsLower(code) ? "Lower" : ChrUIsUpper(code) ? "Upper" : ChrUIsDigit(code) ? "Digit" : "Punc";
}

bool is_fixed_pitch(const GT_LETTER& letter) {
  return letter.region ? region_test_flags(*letter.region, POLY_REGN::FIXED_PITCH)
                       : (letter.style & LETTER_PROPORTIONAL) == 0;
}

}  // namespace

// Walks both words at once, ignoring case for the walk but not for the verdict. A "~" in the truth
// first stands for nothing and takes one more engine letter at each mismatch. For "a~c" against
// "abcc" it takes "b", then c meets c but one letter is left over; it takes "bc", and the last c
// fits. Only the last "~" is tried again. Two empty words are SAME.
WORD_MATCH match_words(const DIFF_PAGE& gt_page, LETTER_RANGE gt_word, const DIFF_PAGE& engine_page,
                       LETTER_RANGE engine_word) {
  i32 i = skip_breaks(gt_page, gt_word.first, gt_word.end);
  i32 k = skip_breaks(engine_page, engine_word.first, engine_word.end);
  WORD_MATCH match = WORD_MATCH::SAME;
  // Behind the last "~": where the truth goes on, and how far that has reached into the engine's word.
  i32 after_any = -1, any_end = 0;
  WORD_MATCH match_before = match;
  while (i < gt_word.end || k < engine_word.end) {
    // 0 stands for a side that has run out. It matches no letter, so leftovers on either side lead
    // to another try of "~" or to DIFFERENT.
    const u16 truth = i < gt_word.end ? plain_code(letter_at(gt_page, i).code) : 0;
    const u16 read = k < engine_word.end ? plain_code(letter_at(engine_page, k).code) : 0;
    if (truth == ANY_TEXT && read != ANY_TEXT) {
      i = after_any = skip_breaks(gt_page, i + 1, gt_word.end);
      any_end = k;
      match_before = match;
    } else if (truth && read && ChrUConv2Lower(truth) == ChrUConv2Lower(read)) {
      if (truth != read) match = WORD_MATCH::SAME_BUT_CASE;
      i = skip_breaks(gt_page, i + 1, gt_word.end);
      k = skip_breaks(engine_page, k + 1, engine_word.end);
    } else if (after_any >= 0 && any_end < engine_word.end) {
      i = after_any;
      k = any_end = skip_breaks(engine_page, any_end + 1, engine_word.end);
      // Also takes back a case difference found on the failed try. With "~B" against "bB", B first
      // meets b and gives SAME_BUT_CASE; the next try meets the second letter, and the result is
      // SAME.
      match = match_before;
    } else {
      return WORD_MATCH::DIFFERENT;
    }
  }
  return match;
}

DIFF_STR::DIFF_STR() : ERR_COUNT(NAMES, SEGMENTATION_COUNTERS) {}

void DIFF_STR::compare_timed(const DIFF_PAGE& gt_page, const DIFF_PAGE& engine_page, const DIFF_ITEMS& gt_items,
                             const DIFF_ITEMS& engine_items, i64 start) {
  // is_noise_near knows its region by address, and a region of a new page could lie at the address
  // of an old one.
  noise_region_ = nullptr;
  compare(gt_page, engine_page, gt_items, engine_items);
  counter(GT_ERRORS) = counter(COUNT_ERR_TOTAL) + counter(COUNT_ADD);
  // Start minus now, so 1000 and 1500 give -500: the time is kept below zero. `start` has to be a
  // value of std::clock too.
  counter(TIME) = static_cast<i32>(start - std::clock());
}

void DIFF_STR::reclass_compare(std::span<POLY_REGN* const> regions, int pass) {
  // Pass 0 notes the truth for the paired words and whether their top reading has it. Later passes
  // look the words up by address, so the same WORD_ALT objects have to stay alive between the
  // passes.
  if (pass == 0) {
    reread_.clear();
    for (const auto& item : engine_items_) {
      const bool is_pair = item->state == DIFF_ITEM::PAIR || item->state == DIFF_ITEM::RIGHT;
      const WORD_ALT* word = letter_at(*engine_page_, item->range.first).word;
      if (!is_pair || !word) continue;
      const LETTER_RANGE truth = item->links.front().partner->range;
      reread_[word].truth = plain_text(letter_range_text(*gt_page_, truth.first, truth.end));
    }
  }
  for (const POLY_REGN* region : regions)
    for (const WORD_REC* word : region->words)
      for (const WORD_ALT* alternative : word->alternatives) {
        const auto known = reread_.find(alternative);
        if (known == reread_.end()) continue;
        const WORD_CHOICE* top = alternative->readings.front();
        const bool is_right = top && plain_text(top->text) == known->second.truth;
        if (pass == 0)
          known->second.was_right = is_right;
        else if (is_right != known->second.was_right)
          ++counter(is_right ? REREAD_BETTER : REREAD_WORSE);
      }
}

bool DIFF_STR::check_match(DIFF_ITEM* gt_word, DIFF_ITEM& engine_word) {
  if (!gt_word || gt_word->state != DIFF_ITEM::PAIR) return false;
  const WORD_MATCH match = match_words(*gt_page_, gt_word->range, *engine_page_, engine_word.range);
  count_spaces(engine_word);
  if (match == WORD_MATCH::SAME) {
    mark(*gt_word, engine_word, DIFF_ITEM::RIGHT, COUNT_OK);
    return true;
  }
  const i32 cause = cause_of(*gt_word, engine_word, match);
  ++counter(cause);
  --counter(COUNT_MATCH_TOTAL);
  mark(*gt_word, engine_word, DIFF_ITEM::PAIR, cause);
  return false;
}

i32 DIFF_STR::cause_of(const DIFF_ITEM& gt_word, const DIFF_ITEM& engine_word, WORD_MATCH match) {
  const WORD_ALT* word = letter_at(*engine_page_, engine_word.range.first).word;
  // Without a word record there are no readings to examine, so the verdict of match_words is all
  // there is to go by.
  if (!word || !word->first_word || !word->last_word) return match == WORD_MATCH::SAME_BUT_CASE ? CASE_ONLY : ABSENT;

  const std::u16string truth = plain_text(letter_range_text(*gt_page_, gt_word.range.first, gt_word.range.end));
  const WORD_CHOICE* winner = word->readings.front();
  for (const WORD_CHOICE* reading : word->readings) {
    // A correct reading further down the list comes before any other cause, even if the winner
    // differs from it in case alone. As the loop has a reading here, the list is not empty and
    // winner is not null.
    if (reading == winner || plain_text(reading->text) != truth) continue;
    ZENK_LOG(LOG_GENERAL, DETAILS, "W_wcherr:top word=%s", utf8(winner->text).c_str());
    ZENK_LOG(LOG_GENERAL, DETAILS, "W_wcherr:correct word=%s", utf8(reading->text).c_str());
    count_readings(*winner, *reading);
    return WRONG_CHOICE;
  }
  if (match == WORD_MATCH::SAME_BUT_CASE) return CASE_ONLY;
  if (!word->first_word->first_clump) return ABSENT;

  constexpr int BY_CANDIDATES = 1, BY_CONFUSIONS = 5;  // costs
  const std::vector<u16> codes(truth.begin(), truth.end());
  WORD_CHOICE spelled;
  CLUMP& first = *word->first_word->first_clump;
  CLUMP* const end = word->last_word->end_clump;
  const int cost = spell_cost(codes, first, end, &spelled);
  // No reading has the true text, so there is no score to set against the winner's.
  --counter(SCORE_UNDEFINED);
  // The first limit that holds decides: a cost of 1 gives PRUNED, or REJECTED if the winner holds
  // a reject code; 3 gives AMBIGUOUS; 6 goes on to the tests below. Their order matters in the
  // same way, so a junk word is not tried with other cuts, and noise is looked for only when those
  // cannot spell the word either.
  if (cost <= BY_CANDIDATES) {
    log_pruned(spelled);
    return winner && has_reject(*winner) ? REJECTED : PRUNED;
  }
  if (cost <= BY_CONFUSIONS) return AMBIGUOUS;
  if (word_alt_test_flag(*word, WORD_ALT::JUNK)) return JUNK;
  POLY_REGN* region = letter_at(*engine_page_, engine_word.range.first).region;
  if (!region) return NOT_EXPECTED;
  if (cuts_can_spell(codes, first, end, {classifier_set(), language_pack(), *region, word->font_index})) return MAPPED;
  ZENK_LOG(LOG_GENERAL, DETAILS, "cfs failed to map %s to %s", utf8(winner ? winner->text : u"").c_str(),
           utf8(truth).c_str());
  return is_noise_near(*region, engine_word.box) ? NOISE_CANDIDATES : NOT_EXPECTED;
}

void DIFF_STR::count_readings(const WORD_CHOICE& winner, const WORD_CHOICE& right) {
  if (const i32 origin = origin_counter(winner); origin >= 0) --counter(WINNER_ORIGINS + origin);
  if (const i32 origin = origin_counter(right); origin >= 0) --counter(RIGHT_ORIGINS + origin);
  const bool right_known = right.origin == WORD_CHOICE::SYS_DICT, winner_known = winner.origin == WORD_CHOICE::SYS_DICT;
  --counter(right_known    ? winner_known ? DICTIONARY_BOTH : DICTIONARY_RIGHT
            : winner_known ? DICTIONARY_WINNER
                           : DICTIONARY_NEITHER);
  // Equal totals count as SCORE_WORSE.
  --counter(right.total > winner.total ? SCORE_BETTER : SCORE_WORSE);
  const bool is_longer = winner.text.size() > right.text.size() && is_part_of(right.text, winner.text);
  // With the same letters the score of the letters decides, and a tie goes to WON_BY_EXPECTATION.
  // With different ones, "chart" winning over "cat" is an insertion, while "m" over "rn" is
  // shorter and counts as segmentation.
  const COUNTER won_by = same_letters(winner, right)
                             ? winner.letters_score > right.letters_score ? WON_BY_CLASSIFICATION : WON_BY_EXPECTATION
                         : is_longer ? WON_BY_INSERTION
                                     : WON_BY_SEGMENTATION;
  --counter(won_by);
  if (same_letters(winner, right))
    log_beaten(NAMES[won_by], winner, right);
  else
    ZENK_LOG(LOG_GENERAL, DETAILS, "%s: [%s]c=%d,s=%d %s", NAMES[won_by], utf8(right.text).c_str(), right.letters_score,
             right.total, utf8(winner.text).c_str());
}

// Why a space was seen, or none.
void DIFF_STR::log_space(const char* kind, const GT_LETTER& left, const GT_LETTER& right) const {
  // The scores below serve the log alone, so nothing is computed while its level is off.
  if (!log_enabled(DETAILS) || !left.letter || !right.letter || !left.word || !right.word || !left.region) return;
  const CHOICE *before = left.letter->chosen, *after = right.letter->chosen;
  if (!before || !after) return;
  const std::optional<GAP_SCORE> score = gap_score(language_pack(), {*before, *left.letter, *left.word},
                                                   {*after, *right.letter, *right.word}, *left.region, 0, 0);
  if (!score) return;
  const auto word = [](const GT_LETTER& letter) {
    const WORD_CHOICE* reading = letter.word->readings.front();
    return reading ? utf8(reading->text) : std::string();
  };
  const f64 gap =
      gap_with_slant(*left.letter, left.word->font_index, *right.letter, right.word->font_index, left.region->clumps);
  ZENK_LOG(LOG_GENERAL, DETAILS,
           "%s\t[%s]\t%s\t%s\t%s\t%s\tSpace between %s(%d,%d), %s(%d,%d) gap %.2f/%.2f thr=%.2f, "
           "letters %.2f (%.2f), spaces %.2f (%.2f)",
           kind, is_fixed_pitch(left) ? "FP" : "VP", word(left).c_str(), class_name(left.code), word(right).c_str(),
           class_name(right.code), text_of(before).c_str(), left.box.x0, left.box.y0, text_of(after).c_str(),
           right.box.x0, right.box.y0, gap, gap + f64{score->pair_gap}, score->threshold, f64{score->letter_mean},
           f64{score->letter_spread}, f64{score->space_mean}, f64{score->space_spread});
}

// The spaces that the engine was not sure of, and was right about.
void DIFF_STR::count_spaces(const DIFF_ITEM& engine_word) {
  // Pairs of neighbours inside the word: a range from 5 to 8 looks at 5 and 6, then 6 and 7. The
  // space behind the last letter follows separately, except at the end of a line. The range must
  // not be empty, as its last letter is read.
  for (i32 i = engine_word.range.first; i + 1 < engine_word.range.end; ++i) {
    const int kind = space_between(letter_at(*engine_page_, i), letter_at(*engine_page_, i + 1));
    if (kind == 1) --counter(NO_SPACE_THIN);
    if (kind == 2) --counter(NO_SPACE_THICK);
  }
  const LETTER_REC* last = letter_at(*engine_page_, engine_word.range.end - 1).letter;
  if (!last || !last->end_clump || clump_test_flags(*last->end_clump, CLUMP::LINE_END)) return;
  const int kind = clump_space_kind(*last->end_clump);
  if (kind == 1) --counter(SPACE_THIN);
  if (kind == 2) --counter(SPACE_THICK);
}

bool DIFF_STR::is_noise_near(const POLY_REGN& region, const I2BOX& box) {
  // The index is built for one region and kept until another is asked for, so questions about the
  // same region in a row cost one build.
  if (noise_region_ != &region) {
    std::vector<CLUMP*> clumps;
    for (CLUMP* clump : region.reference_clumps) clumps.push_back(clump);
    noise_.clear();
    noise_.build(clumps);
    noise_region_ = &region;
  }
  return grid_is_built(noise_) && !noise_.overlapping(box).empty();
}

// Each gap between the pieces of a word.
bool DIFF_STR::check_split(DIFF_ITEM& gt_word) {
  // Partners have to be in reading order, as the gap runs from the right edge of one to the left
  // edge of the next. Three pieces give two gaps.
  for (std::size_t i = 0; i + 1 < gt_word.links.size(); ++i) {
    const DIFF_ITEM &left = *gt_word.links[i].partner, &right = *gt_word.links[i + 1].partner;
    const GT_LETTER& before = letter_at(*engine_page_, left.range.end - 1);
    --counter(is_fixed_pitch(before) ? ADDED_FIXED_PITCH : ADDED_PROPORTIONAL);
    // With no clump behind the letter there is no space whose kind could be asked.
    if (!before.region || !before.letter || !before.letter->end_clump) {
      --counter(ADDED_REAL);
      continue;
    }
    const int kind = clump_space_kind(*before.letter->end_clump);
    if (kind == 0) continue;
    // Kind 1 lands on ADDED_THIN and kind 2 on the counter after it, so these two have to stay
    // neighbours, in the names as well.
    --counter(ADDED_THIN + kind - 1);
    log_space(NAMES[ADDED_THIN + kind - 1] + 2, before, letter_at(*engine_page_, right.range.first));
    const I2BOX gap(left.box.x1, before.box.y0, right.box.x0, before.box.y1);
    if (is_noise_near(*before.region, gap)) --counter(ADDED_AT_NOISE);
  }
  return false;
}

// Each true space that the engine's word runs across.
bool DIFF_STR::check_join(DIFF_ITEM& engine_word) {
  const LETTER_RANGE truth{engine_word.links.front().partner->range.first, engine_word.links.back().partner->range.end};
  // Partners whose order runs backwards can leave nothing between the first one's start and the
  // last one's end.
  if (truth.length() <= 0) return false;
  const LETTER_CHAIN chain = chain_score_items(*gt_page_, truth, *engine_page_, engine_word.range);
  for (std::size_t i = 0; i + 1 < engine_word.links.size(); ++i) {
    const i32 space = engine_word.links[i].partner->range.end;
    i32 at = engine_word.range.first;  // the engine's letter before the space
    // Takes the last link that ends at or before the space. If "in to" at 10 to 15 was read as
    // "into" at 40 to 44, the space is at 12; the link of "n" ends there and gives at = 41, so the
    // gap is looked for between 41 and 42. With no such link the word's first letter stands in.
    for (const CHAIN_LINK& link : chain.links)
      if (link.gt.end <= space) at = link.engine.end - 1;
    const GT_LETTER& before = letter_at(*engine_page_, at);
    --counter(is_fixed_pitch(before) ? DROPPED_FIXED_PITCH : DROPPED_PROPORTIONAL);
    const int kind = at + 1 < engine_word.range.end ? space_between(before, letter_at(*engine_page_, at + 1)) : 0;
    const COUNTER dropped = kind == 1 ? DROPPED_THIN : kind == 2 ? DROPPED_THICK : DROPPED_NONE;
    --counter(dropped);
    if (at + 1 < engine_word.range.end) log_space(NAMES[dropped] + 2, before, letter_at(*engine_page_, at + 1));
    // Noise is considered only where no space was seen at all, and it is looked for around the
    // letter before the gap.
    if (kind == 0 && before.region && is_noise_near(*before.region, before.box)) --counter(DROPPED_AT_NOISE);
  }
  return false;
}

}  // namespace zenk
