/*
 * Takes a word through repeated passes of choosing an action, repairing its letters and rebuilding
 * its readings, until it is declared done or given up. WORD_WATCH lives for one call, while pass,
 * tries, action and status stay in the word's own WATCH, so a later call goes on where the last
 * one stopped. A cycle looks at the best reading, improves, resolves or verifies it, and then has
 * watch_update_alternatives build the readings from the letters again. That rebuild deletes the
 * former readings, so a pointer to one must be fetched anew after it.
 */
#include "Engine/words/loop/word_loop.h"

#include <algorithm>
#include <array>
#include <vector>

#include "Core/debug/debug_hooks.h"
#include "Core/debug/debug_windows.h"
#include "Core/ocrclass/letters/letter_operations.h"
#include "Core/ocrclass/records/candidate.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/engine_state.h"
#include "Core/ocrclass/records/letter.h"
#include "Engine/analysis/confidence.h"
#include "Engine/chop/search/letter_chopping.h"
#include "Engine/classifiers/classification_passes.h"
#include "Engine/classifiers/classifier_set.h"
#include "Engine/classifiers/pack/combined_candidates.h"
#include "Engine/classifiers/pack/segmentation_scores.h"
#include "Engine/classifiers/pack/word_alternatives.h"
#include "Engine/words/readings/word_readings.h"
#include "Engine/words/search/ambiguity_search.h"
#include "Engine/words/search/letter_repairs.h"
#include "Engine/words/search/spelling.h"
#include "Engine/words/search/word_alphabet.h"
#include "host/base/log.h"
#include "thresholds/recognition_thresholds.h"

namespace zenk {

namespace {

// WATCH::action.
enum ACTION : u8 { NO_ACTION, IMPROVE, RESOLVE, VERIFY, DECLARE_DONE };
// WATCH::status.
enum STATUS : u8 { NOT_ANALYSED, NOTHING_BAD, SUSPICIOUS, GIVEN_UP };

// Compared with WATCH::tries, which follow() raises after a stage that changed something and which
// starts at 0 again with a new pass or a new action.
constexpr int MOST_TRIES = 3;

// A fifth pass took a twentieth of a page's time, and words came out no better.
int last_pass() { return std::clamp<int>(watch_last_pass, 1, 5); }

bool is_of_dictionary(const WORD_CHOICE& reading) {
  return reading.origin == WORD_CHOICE::USER_DICT || reading.origin == WORD_CHOICE::SYS_DICT;
}
// Proposed, but not yet found in the print.
bool is_unproven(const CHOICE& choice) {
  return (choice.source == CHOICE::WILDCARD || choice.source == CHOICE::AMBI) && !choice.test(CHOICE::DA);
}

// Cuts letters where the dictionary has found a word with a candidate that was only proposed; `with_top`: the best
// reading's, too. Whether there were any; the word has no readings then.
bool realise_candidates(WORD_ALT& word, POLY_REGN& region, bool with_top = false) {
  const PIECE_READERS readers{classifier_set(), language_pack(), region, word.first_word->word_value};
  struct PROPOSED {
    CLUMP* first;
    CLUMP* end;
    // A copy, because the candidate that holds the codes may go with its letter when an earlier
    // cut replaces it.
    std::vector<u16> codes;
  };
  std::vector<PROPOSED> proposed;
  for (const WORD_CHOICE* reading : word.readings) {
    if (!is_of_dictionary(*reading) && !(with_top && reading == word.readings.front())) continue;
    for (const WORD_ENTRY& entry : reading->entries) {
      if (!entry.letter || !entry.choice || !is_unproven(*entry.choice)) continue;
      const std::span<const u16> codes = choice_codes(*entry.choice);
      proposed.push_back({entry.letter->first_clump, entry.letter->end_clump, {codes.begin(), codes.end()}});
      // Set before the cut is tried and whatever comes of it, so a candidate gets one attempt: the
      // next rebuild would otherwise propose it again without end. It also keeps a candidate that
      // two readings share from being listed twice.
      entry.choice->set(CHOICE::DA);
    }
  }
  // Cutting replaces letters, so the readings must be gone before.
  if (!proposed.empty()) word.readings.delete_all();
  for (const PROPOSED& one : proposed) {
    // A cut before this one may have replaced its clumps.
    bool stands = false;
    // Compares addresses and does not look into `one.first`, which may be gone by now.
    for (const CLUMP* clump = word.first_word->first_clump; clump && clump != word.last_word->end_clump;
         clump = region.clumps.get_next(clump))
      stands |= clump == one.first;
    if (stands && chop_word(one.codes, *one.first, one.end, readers) && engine_state().cancelled()) break;
  }
  // Runs after a cancelled cut too. The result is true even if no cut succeeded, since the
  // readings were deleted either way and the caller has to build them again.
  if (!proposed.empty()) drop_dead_readings(word, region);
  return !proposed.empty();
}

// One word on its way through the loop. What the stages answer: above 0 something changed, 0 nothing did, below 0 the
// word is done.
class WORD_WATCH {
 public:
  WORD_WATCH(WORD_ALT& word, POLY_REGN& region, PFSM_FACTORY& dictionary, REFUSED_JOINS* refused_joins = nullptr)
      : word_(word), watch_(word.watch), region_(region), dictionary_(dictionary), refused_joins_(refused_joins) {}

  // One call ends at most one pass, as advance() answers STOP or FINISHED and both leave the loop.
  // A word that was given up skips the loop, but may still be declared done by the readings it
  // has.
  void recognise(bool reclassify) {
    CLASSIFIER_SET& classifiers = classifier_set();
    for (bool first = true; watch_.status != GIVEN_UP && !engine_state().cancelled(); first = false) {
      // The answer is acted on only after the letters are scored and the readings rebuilt. A stage
      // may have cut letters and dropped readings, and leaving at once would give the check behind
      // the loop an outdated best reading or none.
      const NEXT next = watch_analyse_word();
      if (first && reclassify)
        classset_reclassify_word(classifiers, word_, region_);
      else if (!lp_word_is_unchanged(language_pack(), word_, region_))  // most stages only look at it
        classset_rescore_word(classifiers, word_, region_);
      update(1);
      show_state();
      if (next != NEXT::GO_ON) break;
    }
    // The pass has already been counted up here: a word that ends its first pass, number 0, is
    // measured against right_in(0.99), not right_in(0.995).
    if (const WORD_CHOICE* best = top(); best && best->word_score > accepted_from())
      declare_done(word_.dictionary_readings);
    // An alternative may span several words, so the walk goes from its first word up to the one
    // behind it, or to the end when there is none.
    for (WORD_REC* word = word_.first_word; word && word != word_.next_word; word = region_.words.get_next(word))
      word_reindex_letters(*word, region_.words, region_.clumps);
    show_analysed_word(word_, region_);
  }

  // False: the search for confusions has found more readings, and the word goes on.
  bool declare_done(i32 level) {
    // Keeps a word from being settled twice; settle_words_before() clears the flag where it wants
    // just that.
    if (word_alt_test_flag(word_, WORD_ALT::DONE)) return true;
    if (wants_ambiguities(level)) {
      // With level 0, a single dictionary reading found by the search is enough to send the word
      // to RESOLVE instead of ending it.
      if (search_ambiguities() > level) {
        watch_.action = RESOLVE;
        return false;
      }
      if (!top()) return false;
    }
    // Must be set before the neighbours are settled: settle_by_next_word(), called for a word
    // before this one, takes this word's reading only when it is DONE.
    word_alt_set_flag(word_, WORD_ALT::DONE);
    watch_.action = DECLARE_DONE;
    if (const WORD_CHOICE* best = top()) {
      if (word_choice_ends_in_one(*best)) {
        // The word stays DONE but skips the template pass for now. If the next word is still open
        // it has been marked WAITING, and comes back to this one through settle_words_before().
        if (!settle_by_next_word()) return true;
      } else if (word_alt_test_flag(word_, WORD_ALT::WAITING)) {
        settle_words_before();
      }
    }
    classset_word_template_pass(classifier_set(), word_, region_);
    return true;
  }

 private:
  enum class NEXT { GO_ON, FINISHED, STOP };

  WORD_CHOICE* top() const { return word_.readings.front(); }
  i32 update(int score_mode) { return watch_update_alternatives(word_, score_mode, region_, dictionary_); }
  // The later the pass, the less is asked: from the fifth entry on the limit stays at
  // right_in(0.9).
  i32 accepted_from() const {
    constexpr std::array<i32, 5> LIMITS{right_in(0.995), right_in(0.99), right_in(0.98), right_in(0.95), right_in(0.9)};
    return LIMITS[std::min<std::size_t>(watch_.pass, LIMITS.size() - 1)];
  }
  REPAIR_SCOPE repairs() const { return {word_, region_, watch_.pass, refused_joins_}; }
  PIECE_READERS readers() const { return {classifier_set(), language_pack(), region_, word_.first_word->word_value}; }

  i32 search_ambiguities() {
    if (const WORD_CHOICE* best = top()) ambisrch_reading(readers(), *best);
    const i32 count = update(1);
    word_alt_set_flag(word_, WORD_ALT::AMBIGUITY_SEARCHED);
    return count;
  }
  // `level` is how many dictionary readings the caller counts on. The settings 1 and 2 search once
  // for a word, while watch_ambig_precore does not ask whether it was searched before, and applies
  // to words that have had no action yet.
  bool wants_ambiguities(i32 level) const {
    if (!top()) return false;
    const bool searched = word_alt_test_flag(word_, WORD_ALT::AMBIGUITY_SEARCHED);
    return (watch_use_ambigs == 1 && level == 0 && watch_.action == IMPROVE && !searched) ||
           (watch_use_ambigs == 2 && level < 2 && !searched) ||
           (watch_ambig_precore && level == 0 && watch_.action == NO_ACTION);
  }

  // --- "I" or "1" shows in the word that follows ---

  bool settle_by_next_word() {
    WORD_ALT* next = nullptr;
    // The loop keeps the last alternative in the list.
    if (word_.next_word)
      for (WORD_ALT* alternative : word_.next_word->alternatives) next = alternative;
    if (!next) return false;
    const WORD_CHOICE* reading = next->readings.front();
    if (!reading || !word_alt_test_flag(*next, WORD_ALT::DONE)) {
      word_alt_set_flag(*next, WORD_ALT::WAITING);
      return false;
    }
    const bool after_i = reading->dictionary_class == WORD_CHOICE::CLASS_POST_I;
    lp_merge_alternatives(language_pack(), after_i ? 1 : -1, word_.readings, region_);
    return true;
  }
  void settle_words_before() {
    constexpr i32 SETTLED = 2;
    // A copy of the list, so that the walk does not depend on what declare_done() does to it.
    for (WORD_ALT* before : std::vector(word_.first_word->incoming)) {
      const WORD_CHOICE* reading = before->readings.front();
      if (!reading || !word_choice_ends_in_one(*reading)) continue;
      // Without clearing DONE, declare_done() would return at once. Level 2 then rules out a new
      // search for confusions, so the word goes straight to settle_by_next_word().
      word_alt_set_flag(*before, WORD_ALT::DONE, false);
      WORD_WATCH(*before, region_, dictionary_).declare_done(SETTLED);
    }
  }

  void show_state() const {
    if (!debug_window_active(watch_window, &word_.box)) return;
    constexpr const char* ACTIONS[] = {"no action", "improve", "resolve", "verify", "wildcards", "done"};
    debug_window_printf(watch_window, &word_.box, "pass %d, try %d, %s, %d known: %s", watch_.pass, watch_.tries,
                        ACTIONS[std::min<std::size_t>(watch_.action, std::size(ACTIONS) - 1)],
                        word_.dictionary_readings, top() ? word_choice_print(*top()).c_str() : "no reading\n");
  }

  // --- One cycle ---

  NEXT watch_analyse_word() {
    if (!top()) {
      move_word_to_end();
      return NEXT::STOP;
    }
    const i32 score = top()->letters_score + top()->word_score;
    const u8 action = watch_.action;
    // The action stays NO_ACTION after a join, so the next cycle looks for thin pairs again until
    // none is joined; these cycles do not count as tries.
    if (action == NO_ACTION && reading_join_thin_pairs(repairs(), *top()) > 0) return NEXT::GO_ON;
    watch_choose_action();
    // Compares the word before and after the choice of an action, which may itself rebuild the
    // readings. If a try was made and the choice brings nothing new, the pass is over.
    const bool same = top() && top()->letters_score + top()->word_score == score && watch_.action == action;
    if (same && watch_.tries > 0) return advance();
    if (!top()) return NEXT::STOP;

    i32 result = 0;
    // A word that enters a later pass still at IMPROVE, with nothing changed, is verified instead
    // of repeating the same repair. watch_.action itself stays IMPROVE.
    switch (same && watch_.action == IMPROVE ? VERIFY : static_cast<ACTION>(watch_.action)) {
      case IMPROVE:
        result = watch_improve_topchoice();
        // In the last pass improving may go beyond MOST_TRIES, as long as the rebuild does not
        // report 0 dictionary readings.
        if (result >= 1 && watch_.tries >= MOST_TRIES && !(watch_.pass >= last_pass() - 1 && update(1) != 0))
          return advance();
        return follow(result);
      case RESOLVE:
        result = watch_resolve_ambigs();
        break;
      case VERIFY:
        result = verify_unique(word_.dictionary_readings);
        break;
      case DECLARE_DONE:
        return declare_done(word_.dictionary_readings) ? NEXT::FINISHED : advance();
      default:
        return advance();
    }
    return result >= 1 && watch_.tries >= MOST_TRIES ? advance() : follow(result);
  }
  NEXT follow(i32 result) {
    if (result < 0) return NEXT::FINISHED;
    if (result == 0) return advance();
    ++watch_.tries;
    return NEXT::GO_ON;
  }
  NEXT advance() {
    // With last_pass() at 4, passes 0 to 3 are run: the first three end in STOP, and the fourth
    // makes the count 4 and gives the word up.
    ++watch_.pass;
    watch_.tries = 0;
    if (watch_.pass < last_pass()) return NEXT::STOP;
    watch_.status = GIVEN_UP;
    return NEXT::FINISHED;
  }
  // Another alternative of the same word gets its turn.
  void move_word_to_end() {
    OWNED_SLIST<WORD_ALT>& alternatives = word_.first_word->alternatives;
    // Moves the word only from the front; further back it already leaves the turn to another.
    if (alternatives.front() == &word_) alternatives.append_at_end(alternatives.pop_front());
  }

  void watch_choose_action() {
    if (watch_.action == DECLARE_DONE) return;
    i32 known = word_.dictionary_readings;
    u8 former = watch_.action;
    if (known <= 0 && former == IMPROVE) {
      // Shape variants come first. Once watch_improve_topchoice() has found nothing bad in the
      // letters, look-alikes are searched instead, since there is nothing left to cut.
      if (watch_.status != NOTHING_BAD) {
        if (word_add_shape_variants(word_, region_)) known = update(1);
      } else {
        if (watch_use_ambigs)
          if (const WORD_CHOICE* best = top()) ambisrch_reading(readers(), *best);
        known = update(1);
        word_alt_set_flag(word_, WORD_ALT::AMBIGUITY_SEARCHED);
      }
      // Makes action_for() answer VERIFY for a single dictionary reading, without searching for
      // look-alikes a second time.
      if (known > 0) former = RESOLVE;
    }
    const u8 action = action_for(known, former);
    if (action == watch_.action) return;
    watch_.action = action;
    // Status and tries belong to the action, so a new one starts without them.
    watch_.status = NOT_ANALYSED;
    watch_.tries = 0;
  }
  u8 action_for(i32 known, u8 former) {
    constexpr i32 LONG_WORD = 7;
    if (known > 1) return RESOLVE;
    if (known < 1) return IMPROVE;
    if (!top() || !is_of_dictionary(*top())) return RESOLVE;
    if (former > IMPROVE) return VERIFY;
    // The only reading: whether it stays that when look-alikes are allowed.
    ambisrch_clumps(readers(), *word_.first_word->first_clump, word_.last_word->end_clump);
    known = update(1);
    word_alt_set_flag(word_, WORD_ALT::AMBIGUITY_SEARCHED);
    // The count is tested first: it is -1 when the rebuild left no readings, and top() is null
    // then.
    if (known != 1 || !is_of_dictionary(*top())) return RESOLVE;
    // A word of 8 letters that is still the only one is done at once; one of 7 is verified.
    return word_choice_text_length(*top()) > LONG_WORD ? DECLARE_DONE : VERIFY;
  }

  // --- The actions ---

  i32 watch_improve_topchoice() {
    WORD_CHOICE& reading = *top();
    reading_clear_letter_marks(reading);
    const i32 marked = reading_mark_suspicious(repairs(), reading);
    if (marked < 0) {
      declare_done(0);
      return -1;
    }
    if (marked == 0) {
      // Ends the pass through the 0, and tells watch_choose_action() in the next one to try
      // look-alikes.
      watch_.status = NOTHING_BAD;
      return 0;
    }
    watch_.status = SUSPICIOUS;
    // A successful rechop may have dropped `reading`, hence the immediate return. From the third
    // try on, only rejected letters are cut again.
    if (watch_.tries < 2)
      if (const i32 changed = rechop(reading); changed > 0) return changed;
    if (!top()) return 0;
    reading_clear_letter_marks(*top());
    return reading_mark_rejects(repairs(), *top()) > 0 ? rechop(*top()) : 0;
  }
  i32 rechop(WORD_CHOICE& reading) {
    // Taken before the cutting, so that it lies above the marks the word had until then.
    const u16 stamp = next_stamp();
    const i32 changed = reading_rechop_suspicious(repairs(), reading, stamp);
    if (changed > 0) {
      word_letters_set_mark(word_, stamp, region_.words);
      drop_dead_readings(word_, region_);
    }
    return changed;
  }
  u16 next_stamp() const { return static_cast<u16>(word_alt_word_mark_max(word_, region_.words) + 1); }

  i32 watch_resolve_ambigs() {
    constexpr int FROM_PASS = 3;
    constexpr i32 SEVERAL = 2;
    // Before pass 3 several readings are left standing and the 0 ends the pass. If last_pass() is
    // 3 or less, the word is given up before it gets here.
    if (watch_.pass < FROM_PASS) {
      watch_.status = NOTHING_BAD;
      return 0;
    }
    const u16 stamp = next_stamp();
    if (realise_candidates(word_, region_, true)) {
      word_letters_set_mark(word_, stamp, region_.words);
      lp_rescore_letter(language_pack(), word_, region_);
      update(1);
    }
    return verify_unique(SEVERAL);
  }

  // `level` only decides whether look-alikes are searched first: 0 or less asks for it, and the 2
  // from watch_resolve_ambigs() does not.
  i32 verify_unique(i32 level) {
    if (level <= 0 && watch_use_ambigs && !word_alt_test_flag(word_, WORD_ALT::AMBIGUITY_SEARCHED))
      search_ambiguities();
    if (!top()) return 0;
    reading_clear_letter_marks(*top());
    const i32 marked = reading_mark_suspicious(repairs(), *top()) + reading_mark_rejects(repairs(), *top());
    if (marked > 0) {
      watch_.status = SUSPICIOUS;
      const i32 bad = reading_recheck_letters(repairs(), *top());
      // A negative answer would mean that the word is done, so a rechop that fails counts as no
      // change.
      if (bad > 0) return std::max(rechop(*top()), 0);
      if (bad == 0) {
        watch_.status = NOTHING_BAD;
        return 0;
      }
    } else if (marked == 0) {
      watch_.status = NOTHING_BAD;
      return 0;
    }
    declare_done(1);
    return -1;
  }

  WORD_ALT& word_;
  WORD_ALT::WATCH& watch_;
  POLY_REGN& region_;
  PFSM_FACTORY& dictionary_;
  // Null where a word is only declared done, outside Recognize_word().
  REFUSED_JOINS* const refused_joins_;
};

// The order matters: the alphabet and the letter scores are settled before readings are made from
// them, and sorting needs the scores. Callers rely on the sorting when they take the front reading
// as the best.
i32 build_alternatives(WORD_ALT& word, int score_mode, POLY_REGN& region, PFSM_FACTORY& dictionary) {
  const LangPack& pack = language_pack();
  word.readings.delete_all();
  settle_word_alphabet(word, region);
  lp_word_letter_scores(pack, word, region);
  READING_SLOTS slots;
  word.dictionary_readings = lp_word_alternatives(pack, word, region, &dictionary, slots);
  lp_score_alternatives(pack, slots, score_mode, word);
  lp_sort_alternatives(pack, word.readings, region);
  return word.dictionary_readings;
}

}  // namespace

void Recognize_word(bool reclassify, WORD_ALT& word, POLY_REGN& region, PFSM_FACTORY& dictionary,
                    REFUSED_JOINS& refused_joins) {
  const u32 start = RecGetTime();
  WORD_WATCH(word, region, dictionary, &refused_joins).recognise(reclassify);
  word.ticks += RecGetTime() - start;
}

// Nothing in the loop takes this status back, so later calls of Recognize_word() run no further
// cycle for the word.
void give_up_word(WORD_ALT& word) { word.watch.status = GIVEN_UP; }

i32 prerecognize_word(WORD_ALT& word, POLY_REGN& region, PFSM_FACTORY& dictionary) {
  constexpr i32 SETTLED = right_in(0.95);
  const i32 known = watch_update_alternatives(word, 0, region, dictionary);
  // `known` is tested first because -1 means that there is no front reading. The count returned is
  // the one from before declaring the word done, which may search and rebuild once more.
  if (known >= 0 && word.readings.front()->word_score >= SETTLED) Declare_word_done(word, known, region, dictionary);
  if (known >= 0) show_analysed_word(word, region);
  return known;
}

void Declare_word_done(WORD_ALT& word, i32 known, POLY_REGN& region, PFSM_FACTORY& dictionary) {
  WORD_WATCH(word, region, dictionary).declare_done(known);
}

// Returns the number of dictionary readings, 0 if there are readings but none of them known, or -1
// without readings; STALE is then left as it was. Candidates are realised in one round per call,
// and only if a dictionary reading was found.
i32 watch_update_alternatives(WORD_ALT& word, int score_mode, POLY_REGN& region, PFSM_FACTORY& dictionary) {
  i32 known = build_alternatives(word, score_mode, region, dictionary);
  if (!word.readings.front()) return -1;
  if (known > 0 && realise_candidates(word, region)) {
    lp_rescore_letter(language_pack(), word, region);
    // Realising deleted the readings and may have replaced letters, so the scores are renewed and
    // the readings built again, this time with score mode 0 whatever the caller asked for.
    known = build_alternatives(word, 0, region, dictionary);
    if (!word.readings.front()) return -1;
  }
  word_alt_set_flag(word, WORD_ALT::STALE, false);
  return known;
}

}  // namespace zenk
