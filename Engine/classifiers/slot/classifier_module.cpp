/*
 * Runs one classifier, held in a slot as a set of optional entry points, and joins its readings
 * with those already in the caller's list. A run gathers the answers in a list of its own,
 * corrects them where the letter has reference lines, drops what the region forbids and matches
 * them with the classifier's earlier readings; only then are they ranked and handed over. The
 * slot's status links the parts: starting sets it, a classifier is asked only while it is not
 * UNKNOWN, and it is the source by which a run knows its own candidates.
 */
#include "Engine/classifiers/slot/classifier_module.h"

#include <utility>

#include "Core/debug/shown_letter.h"
#include "Core/ocrclass/characters/font_statistics.h"
#include "Core/ocrclass/letters/alphabets.h"
#include "Core/ocrclass/letters/letter_image.h"
#include "Core/ocrclass/letters/letter_operations.h"
#include "Core/ocrclass/letters/one_stroke_letters.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/engine_state.h"
#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/region.h"
#include "Engine/classifiers/slot/candidate_rules.h"
#include "Engine/classifiers/slot/page_characters.h"
#include "host/base/log.h"
#include "host/text/characters.h"

namespace zenk {

namespace {

constexpr i32 MAX_LETTER_SIZE = 1200;  // pixels; what is larger is no letter
constexpr i32 GIVEN_UP = 126;          // score of a reject, and of what its classifier no longer says

// --- Starting ---

// A classifier that ends with an exception could not start, or cannot go on.
bool control(CLASSIFIER_MODULE& slot, const CLASSIFIER_SETTINGS& settings) {
  if (!slot.entries.control) return false;
  try {
    slot.status = slot.entries.control(settings);
  } catch (const std::bad_alloc&) {
    // std::bad_alloc is a std::exception too, so it must be caught first: the slot is marked as
    // failed, but the lack of memory goes on to the caller.
    slot.status = CHOICE::UNKNOWN;
    throw;
  } catch (const std::exception& error) {
    slot.status = CHOICE::UNKNOWN;
    ZENK_LOG(LOG_GENERAL, 1, "%s: %s\n", slot.name.c_str(), error.what());
  }
  if (slot.status == CHOICE::UNKNOWN)
    ZENK_LOG(LOG_GENERAL, 1, "The classifier \"%s\" cannot start and is left out\n", slot.name.c_str());
  return slot.status != CHOICE::UNKNOWN;
}

// --- One run ---

bool misplaced_rank_lower(u32 source) { return source == CHOICE::CSEL || source == CHOICE::ZLV; }

// Only a letter inside the debug focus box gets the whole option word; for others all but the
// OPTION_READ_AGAIN bits are masked out.
void set_letter_option(const CLASSIFIER_MODULE& slot, const LETTER_REC& letter) {
  if (!slot.entries.set_option) return;
  const bool is_inspected = engine_state().debug_focus_box.contains(letter.box);
  slot.entries.set_option(is_inspected ? slot.option_word : slot.option_word & OPTION_READ_AGAIN);
}

// Outlines go before images where a classifier takes both. With `scored` only the forced entries
// will do: if there are none, `found` stays empty and the run leaves the candidates as they were.
// `upside_down` reaches image entries only.
void ask_classifier(const CLASSIFIER_ENTRIES& entries, const LETTER_TO_READ& letter, CHOICE* scored, bool upside_down,
                    CHOICE_LIST& found) {
  if (scored) {
    if (entries.classify_parts_forced)
      entries.classify_parts_forced(letter, letter.all_parts(), *scored, found);
    else if (entries.classify_image_forced)
      entries.classify_image_forced(letter, letter.image(upside_down), *scored, found);
  } else if (entries.classify_parts) {
    entries.classify_parts(letter, letter.all_parts(), found);
  } else if (entries.classify_image) {
    entries.classify_image(letter, letter.image(upside_down), found);
  }
}

// The stroke test looks for the letter's readings in its own list: what was found lies there meanwhile when that is
// empty.
void tell_slash_from_one(const LETTER_TO_READ& letter, CHOICE_LIST& found) {
  LETTER_REC& record = letter.letter;
  const FONTSTAT* font = fontstat_get(page_fonts(), letter.font);
  if (!font || !record.first_clump) return;
  const FONT_LEAN lean{font->italic_vote, font->italic_slant.mean};
  // Remembered, because the test may fill the lent list: asking again whether it is empty could
  // miss the swap back.
  const bool lend = record.candidates.empty();
  if (lend) std::swap(record.candidates, found);
  letter_slash_or_one(lean, *record.first_clump, record, lend ? record.candidates : found);
  if (lend) std::swap(record.candidates, found);
}

// Takes one run's candidates into the letter's. The letter's own pointers follow a candidate that another record
// stands for afterwards.
class CandidateMerge {
 public:
  // One object serves one run, and its steps go in this order: take the candidates, drop the
  // forbidden, replace the earlier, rank and hand over. Until the last step new candidates lie in
  // `work_`.
  CandidateMerge(const CLASSIFIER_MODULE& slot, const LETTER_TO_READ& letter, CHOICE_LIST& candidates, bool forced)
      : source_(slot.status), letter_(letter), candidates_(candidates), forced_(forced) {}

  void take_in_order(CHOICE_LIST& found) { SLIST_ITERATOR<CHOICE>(work_).append_list(found); }

  // Corrects each candidate by its place in the line, and sorts them.
  void take_corrected(CHOICE_LIST& found) {
    // Made before the loop empties `found`, since the rules look at all readings of the run.
    CANDIDATE_RULES rules(letter_, source_, found);
    while (CHOICE* next = found.pop_front()) {
      std::unique_ptr<CHOICE> choice(next);
      const bool is_first_round = choice->count == 1 && rules.apply(*choice);
      // After the rules, so that the place is judged against the corrected code.
      choice_mark_position_misfit(*choice, letter_.letter);
      adapt_to_script(*choice);
      CHOICE& entered = enter(std::move(choice));
      // The rules keep a pointer to it for later 'O' and '0', so it must be the candidate as it
      // stands in the list.
      if (is_first_round) rules.remember_round(entered);
    }
  }

  // How many of the candidates are left; those beyond the region's character sets go.
  i32 drop_forbidden() {
    // No region, or a region without character sets, means no limit.
    const u32 allowed = letter_.region ? letter_.region->character_sets : 0;
    i32 left = 0;
    for (SLIST_ITERATOR<CHOICE> at(work_); *at;) {
      if (allowed != 0 && is_forbidden(**at, allowed)) {
        forget(std::unique_ptr<CHOICE>(at.remove()), nullptr);
      } else {
        ++left;
        ++at;
      }
    }
    return left;
  }

  // What the classifier said before goes on with its new score, or is given up but kept.
  void replace_earlier() {
    for (SLIST_ITERATOR<CHOICE> at(candidates_); *at;) {
      CHOICE& earlier = **at;
      // Other classifiers' candidates and combined ones stay untouched.
      if (earlier.source != source_ || earlier.is_combined()) {
        ++at;
        continue;
      }
      SLIST_ITERATOR<CHOICE> again(work_);
      while (*again && !(again->source == earlier.source && choice_same_codes(**again, earlier))) ++again;
      if (!*again) {
        // A forced run scores one candidate only; its silence about the others says nothing
        // against them, so they keep their scores.
        if (!forced_) earlier.score = GIVEN_UP;
        // `rank_and_hand_over` destroys what is marked Dup, and this one has to survive it.
        earlier.set(CHOICE::Dup, false);
        work_.append_at_end(at.remove());
        continue;
      }
      earlier.class_code = again->class_code;
      // With the same score the earlier candidate keeps its place and rank, and just the new one
      // goes. Otherwise it takes the new one's place in `work_`, to be ranked again.
      if (earlier.score == again->score) {
        ++at;
      } else {
        earlier.score = again->score;
        earlier.set(CHOICE::Dup, false);
        again.insert(at.remove());
        ++again;
      }
      // The letter's pointers to the new candidate move to the earlier one, which lives on.
      forget(std::unique_ptr<CHOICE>(again.remove()), &earlier);
    }
  }

  // Ranks the candidates and hands them over. How many were repeats.
  i32 rank_and_hand_over() {
    RANK own, others;
    i32 repeats = 0;
    while (CHOICE* next = work_.pop_front()) {
      std::unique_ptr<CHOICE> choice(next);
      if (choice->test(CHOICE::Dup)) {
        forget(std::move(choice), nullptr);
        ++repeats;
        continue;
      }
      const bool is_own = choice->source == source_;
      choice->rank = (is_own ? own : others).next(*choice, is_own && misplaced_rank_lower(source_));
      choice_list_add(candidates_, std::move(choice));
    }
    return repeats;
  }

 private:
  // Ranks from 0 on: candidates of one score share theirs.
  struct RANK {
    int rank = -1, score = 0;
    bool misplaced = false;

    // Scores of 10, 10 and 25 get ranks 0, 0 and 1. If misplaced ones rank lower and the second is
    // misplaced, they get 0, 1 and 2. This needs candidates in order of score.
    i8 next(const CHOICE& choice, bool misplaced_lower) {
      const bool is_misplaced = choice.test(CHOICE::BadSL);
      if (rank < 0 || choice.score != score || (misplaced_lower && is_misplaced && !misplaced)) ++rank;
      score = choice.score;
      misplaced = is_misplaced;
      // Held at 126 so that a long list does not overflow the i8.
      return static_cast<i8>(std::min(rank, 126));
    }
  };

  // A single code outside the allowed sets condemns the whole candidate. Joins and rejects are
  // passed over, so a bare reject is kept.
  static bool is_forbidden(const CHOICE& choice, u32 allowed) {
    for (const u16 code : choice_codes(choice))
      if (code != CODE_JOIN && code != CODE_REJECT && (character_sets_of(code) & allowed) == 0) return true;
    return false;
  }

  void adapt_to_script(CHOICE& choice) const {
    if (special_script_) choice_set_alphabet(choice, ALPHABET::OF_PAGE);
  }

  CHOICE& enter(std::unique_ptr<CHOICE> choice) {
    return misplaced_rank_lower(source_) ? choice_list_insert(work_, std::move(choice))
                                         : choice_list_add(work_, std::move(choice));
  }

  // Owns the candidate and destroys it on return; the letter's pointers are turned to `instead`,
  // or to null, before that.
  void forget(std::unique_ptr<CHOICE> choice, CHOICE* instead) {
    for (CHOICE** named : {&letter_.letter.chosen, &letter_.letter.second_choice})
      if (*named == choice.get()) *named = instead;
  }

  const u32 source_;
  const LETTER_TO_READ& letter_;
  CHOICE_LIST& candidates_;
  const bool forced_;
  const bool special_script_ = special_script_flag();
  CHOICE_LIST work_;
};

// A developer's wish to have a letter read again, which its debug window passes on.
struct READ_AGAIN {
  CLASSIFIER_MODULE& slot;
  const i32 font;
  const POLY_REGN* region;

  static void read(void* self, LETTER_REC& letter, const DLIST<CLUMP>& clumps, CHOICE_LIST& candidates,
                   bool upside_down, const CHOICE* forced) {
    const auto& [slot, font, region] = *static_cast<READ_AGAIN*>(self);
    // A copy, since the window's candidate is const and the forced entries take one they may
    // change.
    CHOICE scored = forced ? *forced : CHOICE{};
    // Calls the run itself and not `classifier_module_classify`, which would show the window
    // again.
    classifier_module_run(slot, {letter, clumps, font, region}, candidates, forced ? &scored : nullptr, upside_down);
  }
};

i32 leave_reject(const CLASSIFIER_MODULE& slot, CHOICE_LIST& candidates) {
  choice_list_add(candidates, choice_init(static_cast<int>(slot.status), GIVEN_UP, CODE_REJECT));
  return 1;
}

}  // namespace

// --- The letter ---

LETTER_TO_READ::LETTER_TO_READ(LETTER_REC& record, i32 font_index, const POLY_REGN& owner)
    : LETTER_TO_READ(record, owner.clumps, font_index, &owner) {}

// Each way up is drawn at its first use and kept, so later calls cost nothing. The reference lasts
// only as long as this object.
const PIXELS& LETTER_TO_READ::image(bool upside_down) const {
  std::optional<PIXELS>& drawn = upside_down ? upside_down_ : upright_;
  if (!drawn) drawn = (upside_down ? letter_render_bitmap : letter_render_pixels)(letter, clumps, {});
  return *drawn;
}

std::span<POLY_STEP* const> LETTER_TO_READ::parts() const {
  if (letter.joined_clump) return letter.joined_clump->outlines;
  if (letter.first_clump && letter.clump_count == 1) return letter.first_clump->outlines;
  return {};
}

// Gathers the outlines of every clump where `parts` has no single clump to offer. Only pointers
// are copied; the outlines still belong to their clumps.
std::vector<POLY_STEP*> LETTER_TO_READ::all_parts() const {
  const std::span<POLY_STEP* const> one_clump = parts();
  std::vector<POLY_STEP*> outlines(one_clump.begin(), one_clump.end());
  if (outlines.empty() && letter.first_clump)
    for (const CLUMP* clump : LETTER_CLUMPS(letter, clumps))
      outlines.insert(outlines.end(), clump->outlines.begin(), clump->outlines.end());
  return outlines;
}

// --- The slot ---

CLASSIFIER_MODULE::~CLASSIFIER_MODULE() { classifier_module_shutdown(*this); }

// The entries must be in place before `control`, which calls one of them. A null `window` keeps
// the one the slot has.
bool classifier_module_register(CLASSIFIER_MODULE& slot, const char* name, const DEBUG_WINDOW* window,
                                const CLASSIFIER_SETTINGS& settings, CLASSIFIER_ENTRIES entries) {
  slot.name = name;
  slot.data_path = settings.data_path;
  slot.entries = std::move(entries);
  if (window) slot.debug_window = window;
  return control(slot, settings);
}

bool classifier_module_reinit(CLASSIFIER_MODULE& slot) { return control(slot, {.initialise = true}); }
bool classifier_module_set_resolution(CLASSIFIER_MODULE& slot, u32 resolution) {
  return control(slot, {.resolution = resolution});
}
bool classifier_module_set_languages(CLASSIFIER_MODULE& slot, std::span<const u32> languages) {
  return control(slot, {.languages = languages});
}

bool classifier_module_is_on(const CLASSIFIER_MODULE& slot) {
  return classifier_module_is_registered(slot) && slot.status != CHOICE::UNKNOWN && *slot.debug_window->level > 0;
}

// Tells a classifier that is wanted but could not start from one that is merely switched off by
// its level.
bool classifier_module_has_failed(const CLASSIFIER_MODULE& slot) {
  return classifier_module_is_registered(slot) && slot.status == CHOICE::UNKNOWN && *slot.debug_window->level > 0;
}

// Kept in the slot as well, because each letter's run sends the word, or a part of it, anew.
void classifier_module_set_option(CLASSIFIER_MODULE& slot, u32 option) {
  slot.option_word = option;
  if (slot.entries.set_option) slot.entries.set_option(option);
}

i32 classifier_module_flush(CLASSIFIER_MODULE& slot) { return slot.entries.flush ? slot.entries.flush() : -1; }

void classifier_module_release(CLASSIFIER_MODULE& slot) {
  if (classifier_module_is_registered(slot) && slot.entries.shutdown) slot.entries.shutdown();
}

// Clearing the entries makes a second call harmless, as when the destructor follows an explicit
// shutdown. `classifier_module_release` alone leaves the slot filled.
void classifier_module_shutdown(CLASSIFIER_MODULE& slot) {
  classifier_module_release(slot);
  slot.entries = {};
  slot.status = CHOICE::UNKNOWN;
  slot.name.clear();
  slot.data_path.clear();
}

// --- Letters ---

i32 classifier_module_train(CLASSIFIER_MODULE& slot, const LETTER_TO_READ& letter, const CHOICE& taught) {
  if (!slot.entries.classify_word_image || slot.status == CHOICE::UNKNOWN) return -1;
  set_letter_option(slot, letter.letter);
  return slot.entries.classify_word_image(letter, taught);
}

i32 classifier_module_classify(CLASSIFIER_MODULE& slot, const LETTER_TO_READ& letter, CHOICE_LIST& candidates,
                               CHOICE* scored, bool upside_down) {
  if (*slot.debug_window->level <= 0) return 0;
  const i32 count = classifier_module_run(slot, letter, candidates, scored, upside_down);
  // Lives on this stack frame and `reader` points to it, so the window may read again only while
  // this call lasts.
  READ_AGAIN again{slot, letter.font, letter.region};
  const LETTER_READER reader{
      .name = slot.name.c_str(), .source = static_cast<int>(slot.status), .context = &again, .read = READ_AGAIN::read};
  debug_window_show_list(*slot.debug_window, letter.letter, letter.clumps, candidates, reader);
  return count;
}

i32 classifier_module_run(CLASSIFIER_MODULE& slot, const LETTER_TO_READ& letter, CHOICE_LIST& candidates,
                          CHOICE* scored, bool upside_down) {
  const I2BOX& box = letter.letter.box;
  // An oversized letter gets a reject without the classifier being asked; forced readings are
  // exempt.
  if (!scored && (box.width() > MAX_LETTER_SIZE || box.height() > MAX_LETTER_SIZE))
    return leave_reject(slot, candidates);

  CHOICE_LIST found;
  if (slot.status != CHOICE::UNKNOWN) {
    set_letter_option(slot, letter.letter);
    ask_classifier(slot.entries, letter, scored, upside_down, found);
  }
  // A forced run without an answer changes nothing, and leaves no reject either.
  if (scored && found.empty()) return candidates.size();

  if (letter.font > 0) tell_slash_from_one(letter, found);
  CandidateMerge merge(slot, letter, candidates, scored != nullptr);
  const CLUMP* clump = letter.letter.first_clump;
  // Equal lines span no height to measure a letter by, so its readings are taken as they came.
  const bool has_lines = clump && clump->baseline != clump->x_line;
  has_lines ? merge.take_corrected(found) : merge.take_in_order(found);
  // Counted before `replace_earlier` moves given-up readings into the work list, so that these do
  // not count. Of 5 new candidates with 1 forbidden and 1 repeat, 3 are left; at 0 the letter gets
  // a reject.
  i32 count = merge.drop_forbidden();
  merge.replace_earlier();
  count -= merge.rank_and_hand_over();
  return count > 0 ? count : leave_reject(slot, candidates);
}

}  // namespace zenk
