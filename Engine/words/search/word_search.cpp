/*
 * Finds readings of a word by a search over states: a place among the clumps, a position in a word
 * machine, and a cost. next_final takes states from the queue, returns those that end the word and
 * expands the others. There read() makes a state for a candidate that the machine goes on with,
 * and defer() queues twins that wait to change letters. A twin that comes up goes through
 * read_as_others, and unless it drops its letter, through choose_characters and exchange. States
 * are linked backwards by `previous`; word_search_run hands the accepted ones on to the list of
 * readings.
 */
#include "Engine/words/search/word_search.h"

#include <algorithm>
#include <string_view>
#include <utility>
#include <vector>

#include "Core/ocrclass/records/letter.h"
#include "Engine/classifiers/pack/segmentation_scores.h"
#include "Engine/words/records/search_state.h"
#include "Engine/words/records/word_steps.h"
#include "Engine/words/search/searched_readings.h"
#include "host/text/characters.h"
#include "host/text/languages.h"

namespace zenk {
namespace {

using STATE = WORD_SEARCH_STATE;

constexpr int MAX_CLUMPS = 50, MAX_RESULTS = 8, ENOUGH_RESULTS = 2, MAX_STATES = 1024, MAX_HYPHENS = 10;

// Costs. A step costs by how sure its candidate is, and by its marks.
constexpr i32 MARK = 2, JOINT = 2, NUMBER_ROOT = 2;
// Must stay in falling order, as the first bound that a score reaches decides: -15000 misses
// -9999, reaches -24999 and costs 1. Below -299999 it is IMPOSSIBLE_WORD.
constexpr std::pair<i32, i32> SURENESS[] = {{-9999, 0}, {-24999, 1}, {-99999, 2}, {-299999, 3}};
constexpr i32 IMPOSSIBLE_WORD = 10;
// Letters read as other characters.
constexpr i32 TRANSITION = 24, LETTER_READ = 1, CHARACTER_MADE = 8, LETTER_EXCHANGED = 32;
// Each clump still unread makes a change dearer, so of two like changes the one nearer the end of
// the word comes up first.
constexpr i32 CLUMP_TO_GO = 16, SUCCESSOR_MADE = 4;
constexpr i32 SMALL_LETTER = 10;  // outline length up to which dropping one costs nothing more
constexpr f32 OFTEN = 0.06f;      // share of letters that are broken, or touch
constexpr f32 CHARACTER_WIDTH = 1.86f, GAP_WIDTH = 0.8f;
constexpr int LOOK_AHEAD = 24;
constexpr u16 LINE_BREAK = 10;  // in word machines

bool is_one_like(u16 code) { return code == u'1' || code == u'I' || code == u'i' || code == u'l'; }
bool is_zero_like(u16 code) { return code == u'0' || code == u'O'; }
bool is_mark(u16 code) {
  // The gaps at 215 and 247 are the signs for multiplication and division, which Unicode has
  // placed among these letters.
  const bool latin = (code >= 192 && code <= 214) || (code >= 216 && code <= 246) || (code >= 248 && code <= 511);
  return !latin && !ChrUIsAlNum(code);
}
i32 cost_of_score(i32 score) {
  for (const auto& [least, cost] : SURENESS)
    if (score >= least) return cost;
  return IMPOSSIBLE_WORD;
}
// What an earlier search has put among a letter's candidates is none.
bool is_readable(const WORD_STEP& step) { return step.choice->source != CHOICE::WILDCARD; }

// The best way so far to read up to a place and go on from there like this.
struct FOLLOWED {
  int place;
  const PFSM* machine;
  f64 gain;
};

class WORD_SEARCH {
 public:
  WORD_SEARCH(const WORD_STEPS& word, const WORD_SEARCH_MODE& mode, const POLY_REGN& region, PFSM_FACTORY& dictionary)
      : word_(word),
        alphabetic_(mode.alphabetic),
        restricted_(mode.restricted),
        transitions_(transition_spec_parse(mode.transitions)),
        deferring_(transitions_.count > 0),
        broken_(region.splittiness > OFTEN),
        touching_(region.joininess > OFTEN),
        compounds_(language_row(region.language).has(LANGUAGE::COMPOUNDS)) {
    dictionary.trim();
    // Only the dictionary's root gets a budget, and the states behind it inherit what is left. So
    // a way changes letters once at most, and never in numbers or in alphabetic search.
    const auto add_root = [&](const PFSM* machine, i32 cost, i32 budget) {
      STATE root;
      root.machine = PFSM_HANDLE(machine);
      root.type = machine->get_type();
      root.cost = cost;
      root.budget = budget;
      queue_.push(root);
    };
    if (mode.alphabetic)
      add_root(dictionary.get_alpha_machine(), 0, 0);
    else
      add_root(dictionary.get_dict_machine(), 0, 1);
    add_root(dictionary.get_number_machine(), mode.alphabetic ? 0 : NUMBER_ROOT, 0);
  }

  // The ends of the accepted ways. One without letters read as others drives out all that have some.
  std::vector<int> run() {
    std::vector<int> found;
    for (int i = 0; i < MAX_RESULTS; ++i) {
      // While changes are still allowed two results do not end the search, since a way without any
      // may yet come and replace them.
      if (static_cast<int>(found.size()) >= ENOUGH_RESULTS && !deferring_) queue_.stop_after_this_level();
      const int state = next_final();
      if (state == STATE::NONE) break;
      // From here on next_final passes over the twins that wait, and is_final refuses ways that
      // have a change in them.
      if (queue_[state].deferrals == 0 && deferring_) {
        found.clear();
        deferring_ = false;
      }
      found.push_back(state);
    }
    return found;
  }
  int farthest() const { return farthest_; }
  WORD_SEARCH_QUEUE& states() { return queue_; }

 private:
  int next_final();
  bool is_final(int number);
  static bool goes_on_in_next_line(const STATE& state);
  void expand(int number);
  bool is_outdone(const STATE& state);
  bool read(int number, const WORD_STEPS::LETTER& letter, const WORD_STEP& step);
  void push(const STATE& state) {
    queue_.push(state);
    if (state.deferrals == 0) farthest_ = std::max(farthest_, state.place);
  }

  void defer(int number, const WORD_STEPS::LETTER& letter, int successors);
  bool allows(int from, int to) const;
  void read_as_others(int number);
  void choose_characters(int number, const STATE& state, const ADVANCE_HINT& following, bool may_end);
  void collect_following(const WORD_STEPS::LETTER& letter, int levels, int& limit, ADVANCE_HINT& codes,
                         bool& may_end) const;
  void exchange(int number, const STATE& state, const WORD_STEPS::LETTER& letter, int left);

  // States point to letters and candidates of this word, so it must outlive the search and
  // whatever still reads the states.
  const WORD_STEPS& word_;
  WORD_SEARCH_QUEUE queue_;
  std::vector<FOLLOWED> followed_;
  bool alphabetic_;
  bool restricted_;
  // Must be declared before deferring_, which is initialised from its count.
  TRANSITION_SPEC transitions_;
  bool deferring_;          // letters may still be read as others
  bool broken_, touching_;  // what the region's letters often are
  bool compounds_;
  // The farthest place reached without changed letters. It goes into the summary even when no way
  // was accepted.
  int farthest_ = 0;
};

int WORD_SEARCH::next_final() {
  for (int number = queue_.pop(); number != STATE::NONE; number = queue_.pop()) {
    if (queue_[number].deferred && !deferring_) continue;
    if (is_final(number)) return number;
    // Beyond these bounds a state gets no successors, but what is already queued is still tested
    // for being an end.
    if (queue_.made() < MAX_STATES && queue_[number].hyphens < MAX_HYPHENS) expand(number);
  }
  return STATE::NONE;
}

// Whether a hyphen ends the line, behind what begins a word.
bool WORD_SEARCH::goes_on_in_next_line(const STATE& state) {
  // The null tests are needed: states behind changed letters have no choice, and those behind a
  // word joint have no letter.
  return state.choice && state.choice->count == 1 && choice_code(*state.choice, 0) == u'-' && state.letter &&
         state.letter->end_clump && clump_test_flags(*state.letter->end_clump, CLUMP::LINE_END) &&
         state.machine.would_accept(LINE_BREAK);
}

bool WORD_SEARCH::is_final(int number) {
  STATE& state = queue_[number];
  if (state.deferred || state.place != word_.length()) return false;
  const bool is_broken = !state.machine.at_end() && goes_on_in_next_line(state);
  if (!state.machine.at_end() && !is_broken) return false;
  // Changes must be fewer than half of the steps. With one change, two steps are refused, as 2 * 1
  // >= 2, and three are enough.
  if ((state.deferrals > 0 && !deferring_) || 2 * state.deferrals >= state.steps) return false;
  // Set before the walk below, which starts at this state and has to see the type that it ends
  // with.
  if (!is_broken) state.type = state.machine.get_machine()->get_end_type();
  bool sign_before = false, sign_after = false;
  for (int i = number; queue_[i].previous != STATE::NONE; i = queue_[i].previous) {
    sign_before |= queue_[i].type == PFSM_SIGN_BEFORE;
    sign_after |= queue_[i].type == PFSM_SIGN_AFTER;
  }
  return !(sign_before && sign_after);
}

void WORD_SEARCH::expand(int number) {
  if (queue_[number].deferred) return read_as_others(number);
  const int place = queue_[number].place;
  if (place == word_.length() || queue_[number].machine.get_machine()->is_dead_end()) return;
  if (alphabetic_ && is_outdone(queue_[number])) return;
  const int made_before = queue_.made();
  bool ones_only = false, zeros_only = false;
  for (const WORD_STEPS::LETTER& letter : word_.letters_from(place)) {
    for (const WORD_STEP& step : word_.steps_of(letter)) {
      const u16 first = choice_code(*step.choice, 0);
      if (first == CODE_JOIN || first == CODE_REJECT || !is_readable(step)) continue;
      // Counts in restricted mode alone: once `l` was read, an `o` further down is skipped while
      // `1` is still tried, since their shapes hardly differ.
      if ((ones_only && !is_one_like(first)) || (zeros_only && !is_zero_like(first))) continue;
      if (!read(number, letter, step) || !restricted_) continue;
      ones_only |= is_one_like(first);
      zeros_only |= !is_one_like(first) && is_zero_like(first);
      if (!is_one_like(first) && !is_zero_like(first)) break;
    }
    const STATE& state = queue_[number];
    // The last argument is what the queue has gained since this call began. The more ways go on
    // from here unchanged, the dearer the change becomes.
    if (deferring_ && state.budget >= 1 && !state.changed) defer(number, letter, queue_.made() - made_before);
  }
  if (compounds_ && queue_[number].machine.at_end()) {
    STATE next = queue_[number];
    // A joint uses up no clump: the new state stands at the same place, with the machine moved on
    // to the next part of the compound.
    next.machine = PFSM_HANDLE(next.machine.advance(CODE_WORD_JOINT));
    if (!next.machine.is_set()) return;
    next.previous = number;
    next.cost += JOINT;
    ++next.steps;
    next.type = next.machine.get_machine()->get_type();
    next.letter = next.last = nullptr;
    next.choice = &word_joint_choice();
    next.changed = false;
    push(next);
  }
}

// Of anything that is spelled like a word only the surest is wanted.
bool WORD_SEARCH::is_outdone(const STATE& state) {
  const PFSM* const machine = state.machine.get_machine();
  const auto known = std::ranges::find_if(
      followed_, [&](const FOLLOWED& way) { return way.place == state.place && way.machine == machine; });
  if (known == followed_.end()) {
    followed_.push_back({state.place, machine, state.gain});
    return false;
  }
  // States come up by cost and not by gain, so a later one can still be better; it then raises the
  // mark for those that follow. Equal gains both go on.
  if (state.gain < known->gain) return true;
  known->gain = state.gain;
  return false;
}

// Makes the state behind a candidate; false when no word goes on with it, or the letters speak against all that do.
bool WORD_SEARCH::read(int number, const WORD_STEPS::LETTER& letter, const WORD_STEP& step) {
  const STATE& state = queue_[number];
  const f64 gain = state.gain + step.gain;
  // Gives up when the gain so far and what best_from has for the rest fall below zero together: 3
  // and -4 make -1. Alphabetic search relies on is_outdone instead.
  if (!alphabetic_ && gain + word_.best_from(letter.end) < 0) return false;
  const CLUMP& clump = word_.clump(state.place);
  const bool line_break = clump_test_flags(clump, CLUMP::LINE_END) && clump_space_kind(clump) == 1;
  int marks = 0;
  PFSM_HANDLE machine = state.machine;
  for (const u16 code : choice_codes(*step.choice)) {
    // A null code, or a break where no line ends, leaves the machine where it is, though the
    // candidate still counts as a step.
    if (code == CODE_NULL || (code == CODE_BREAK && !line_break)) continue;
    machine = PFSM_HANDLE(machine.advance(code == CODE_BREAK ? LINE_BREAK : code));
    if (!machine.is_set()) return false;
    marks += code != CODE_BREAK && is_mark(code);
  }
  if (state.deferrals == 0) farthest_ = std::max(farthest_, letter.end);
  queue_.push_like(state, [&](STATE& next) {
    next.gain = gain;
    next.machine = machine;
    next.previous = number;
    next.place = letter.end;
    // A candidate of score -15000 with one mark in it adds 1 + 2 = 3.
    next.cost += cost_of_score(step.score) + marks * MARK;
    ++next.steps;
    next.hyphens += step.choice->count == 1 && choice_code(*step.choice, 0) == u'-';
    next.type = machine.get_machine()->get_type();
    next.letter = letter.letter;
    next.choice = step.choice;
    next.last = nullptr;
    next.changed = false;
  });
  return true;
}

// --- Letters read as other characters ---

// Whether the region's letters break or touch so often that this is likely.
bool WORD_SEARCH::allows(int from, int to) const {
  // Pieces of broken letters are put together or dropped: 2>1, 1>1 and 1>0 pass, 1>2 does not.
  // Touching letters are the reverse: 1>2 passes, 2>1 does not. If the region is both or neither,
  // either passes, but not 2>2, whose sum is 4.
  if (broken_ && !touching_) return from >= to && to <= 1;
  if (touching_ && !broken_) return to >= from && to >= 1;
  return from <= 2 && to <= 2 && from + to <= 3;
}

// Queues the change for later: it is tried only when no way is found that reads the letters as they are.
void WORD_SEARCH::defer(int number, const WORD_STEPS::LETTER& letter, int successors) {
  const i32 outline_length = letter.letter->outline_length;
  // With two clumps to go and three successors this is 16 * 2 + 4 * 3 = 44. A change 2>1 adds 24 +
  // 2 + 8, which makes 78 on top of the cost so far.
  const i32 extra = CLUMP_TO_GO * (word_.length() - queue_[number].place) + SUCCESSOR_MADE * successors;
  for (int i = 0; i < transitions_.count; ++i) {
    const int from = transitions_.from[i], to = transitions_.to[i];
    if (!allows(from, to) || (to == 0 && outline_length > 4 * SMALL_LETTER)) continue;
    // The twin keeps `previous` of the state it copies, and the state made from it later points to
    // the twin. So the twin takes the other's place in the chain, and no step is met twice.
    STATE twin = queue_[number];
    twin.cost += extra + TRANSITION + from * LETTER_READ + to * CHARACTER_MADE;
    if (from == 1 && to == 1) twin.cost += LETTER_EXCHANGED;
    // An outline of 30 adds 20. Above 40 the letter is too large to be dropped and was passed over
    // before.
    if (to == 0) twin.cost += std::max(0, outline_length - SMALL_LETTER);
    ++twin.deferrals;
    --twin.budget;
    twin.deferred = &letter;
    twin.from = from;
    twin.to = to;
    push(twin);
  }
}

void WORD_SEARCH::read_as_others(int number) {
  STATE state = queue_[number];
  const WORD_STEPS::LETTER& letter = *state.deferred;
  state.letter = letter.letter;
  // A dropped letter moves the place on and leaves the machine as it was. One that begins at the
  // end of a line is kept.
  if (state.from == 1 && state.to == 0) {
    state.deferred = nullptr;
    if (clump_test_flags(*state.letter->first_clump, CLUMP::LINE_END)) return;
    state.previous = number;
    state.place = letter.end;
    ++state.steps;
    state.choice = nullptr;
    state.last = nullptr;
    state.changed = true;
    return push(state);
  }
  if (state.from < 1 || state.to < 1 || state.to > CODE_STRING::MAX_CODES) return;
  ADVANCE_HINT following;
  bool may_end = false;
  // One count for all branches of the recursion, so that letters which can be divided in many ways
  // do not make looking ahead grow without bound.
  int limit = LOOK_AHEAD;
  collect_following(letter, state.from, limit, following, may_end);
  state.characters = {};
  choose_characters(number, state, following, may_end);
}

// What the letters say that begin `levels` letters further on.
void WORD_SEARCH::collect_following(const WORD_STEPS::LETTER& letter, int levels, int& limit, ADVANCE_HINT& codes,
                                    bool& may_end) const {
  if (levels == 0) {
    for (const WORD_STEP& step : word_.steps_of(letter))
      if (is_readable(step)) codes.add_choice(choice_code(*step.choice, 0));
    return;
  }
  if (letter.end == word_.length()) {
    // Only the last letter of the change may end the word. If the word is over with more levels to
    // go, the change has too few letters and nothing is noted.
    may_end |= levels == 1;
    return;
  }
  for (const WORD_STEPS::LETTER& next : word_.letters_from(letter.end)) {
    if (limit < 1) return;
    --limit;
    collect_following(next, levels - 1, limit, codes, may_end);
  }
}

// Follows each code that the machine offers, `to` characters deep. Letters are spanned only if the
// machine then accepts the first character of some letter behind them, or both word and machine
// may end there.
void WORD_SEARCH::choose_characters(int number, const STATE& state, const ADVANCE_HINT& following, bool may_end) {
  if (state.characters.count() == state.to) {
    bool goes_on = may_end && state.machine.at_end();
    for (int i = 0; i < following.get_count() && !goes_on; ++i)
      goes_on = state.machine.would_accept(following.get_choice(i));
    if (goes_on) exchange(number, state, *state.deferred, state.from);
    return;
  }
  const ADVANCE_HINT hint = state.machine.hint();
  for (int i = 0; i < hint.get_count(); ++i) {
    STATE next = state;
    next.machine = PFSM_HANDLE(state.machine.advance(hint.get_choice(i)));
    next.characters.push(hint.get_choice(i));
    choose_characters(number, next, following, may_end);
  }
}

// Spans `left` letters from this one on; none when one of them says so already.
void WORD_SEARCH::exchange(int number, const STATE& state, const WORD_STEPS::LETTER& letter, int left) {
  if (queue_.made() >= MAX_STATES || clump_test_flags(*letter.letter->first_clump, CLUMP::LINE_END)) return;
  const CODE_STRING& characters = state.characters;
  // Keeps out what the candidates give without a change. For 2>1 that makes `m` of two letters,
  // neither of them may have a lone `m` among its candidates. Letters in the middle of a longer
  // span are not asked.
  const auto says_so = [&](const WORD_STEP& step) {
    const CHOICE& choice = *step.choice;
    const auto reads = [&](u16 code) { return choice.count == 1 && choice_code(choice, 0) == code; };
    const bool is_first = left == state.from, is_last = left == 1;
    return is_readable(step) && ((is_first && reads(characters.first())) || (is_last && reads(characters.last())) ||
                                 ((is_first || is_last) && characters.equals(choice)));
  };
  if (std::ranges::any_of(word_.steps_of(letter), says_so)) return;
  if (left > 1) {
    if (letter.end == word_.length()) return;
    for (const WORD_STEPS::LETTER& next : word_.letters_from(letter.end)) exchange(number, state, next, left - 1);
    return;
  }
  const CLUMP& first = *state.letter->first_clump;
  const f32 height = static_cast<f32>(first.box.y1 - first.box.y0);
  // Measured by the height of the first clump: one character in place of letters 20 high may be
  // 1.86 * 20 = 37.2 wide.
  const f32 widest = static_cast<f32>(state.to) * CHARACTER_WIDTH * height + static_cast<f32>(state.to - 1) * GAP_WIDTH;
  if (static_cast<f32>(letter.letter->box.x1 - state.letter->box.x0) > widest) return;
  STATE next = state;
  // While this is set the state counts as waiting: is_final would refuse it, and expand would
  // change the letters again.
  next.deferred = nullptr;
  next.previous = number;
  next.place = letter.end;
  ++next.steps;
  next.type = next.machine.get_machine()->get_type();
  next.last = letter.letter;
  // No single candidate stands for the span; `letter`, `last` and `characters` tell what was read,
  // and from where to where.
  next.choice = nullptr;
  next.changed = true;
  push(next);
}

}  // namespace

// Any character that is no digit ends a number, the closing zero too, so "1>0 2>1" gives the pairs
// 1>0 and 2>1, and an empty text gives none. Exactly one separator may stand between numbers, as a
// second one would count as a number 0. The text must not be null.
TRANSITION_SPEC transition_spec_parse(const char* text) {
  TRANSITION_SPEC spec;
  int numbers[2] = {}, which = 0;
  for (bool more = true; more && spec.count < TRANSITION_SPEC::MAX_PAIRS; ++text) {
    more = *text != 0;
    if (*text >= '0' && *text <= '9') {
      // Held at 10, so long numbers cannot overflow and are still told from valid ones: 12 becomes
      // 10, and its pair is left out.
      numbers[which] = std::min(numbers[which] * 10 + (*text - '0'), 10);
      continue;
    }
    if (++which < 2) continue;
    if (numbers[0] <= 9 && numbers[1] <= 9) {
      const std::size_t at = static_cast<std::size_t>(spec.count++);
      spec.from[at] = static_cast<u8>(numbers[0]);
      spec.to[at] = static_cast<u8>(numbers[1]);
    }
    which = numbers[0] = numbers[1] = 0;
  }
  return spec;
}

SEARCH_SUMMARY word_search_run(const LangPack& pack, CLUMP& start, CLUMP& end, const WORD_SEARCH_MODE& mode,
                               POLY_REGN& region, PFSM_FACTORY& dictionary, READING_LIST& readings) {
  // The temporary WORD_STEPS lives until the inner call returns, which is as long as the states
  // point into it.
  return word_search_run(pack, WORD_STEPS(start, end, region.clumps), mode, region, dictionary, readings);
}

SEARCH_SUMMARY word_search_run(const LangPack& pack, const WORD_STEPS& word, const WORD_SEARCH_MODE& mode,
                               const POLY_REGN& region, PFSM_FACTORY& dictionary, READING_LIST& readings) {
  // An empty word or one of 50 clumps and more gets an empty summary, and the list of readings
  // stays untouched.
  if (word.length() < 1 || word.length() >= MAX_CLUMPS) return {};
  WORD_SEARCH search(word, mode, region, dictionary);
  const std::vector<int> found = search.run();
  for (const int state : found) add_searched_reading(pack, search.states(), state, mode.readers, readings);
  return {static_cast<int>(found.size()), search.farthest()};
}

}  // namespace zenk
