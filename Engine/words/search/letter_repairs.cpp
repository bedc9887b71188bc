/*
 * Marks the letters of a word's reading that seem badly read, then joins and cuts letters to get
 * better ones. The marking functions set BAD and DOUBTFUL on the letter records themselves, and
 * the repair works from these flags, so marking has to come first. A doubtful letter is joined
 * with its neighbours before any cut is tried; a bad one is cut and its pieces are offered to the
 * neighbours. Cuts end letter records, so letters are looked up again after one, and other
 * alternatives over the same clumps must lose readings that name letters which are gone.
 */
#include "Engine/words/search/letter_repairs.h"

#include <algorithm>
#include <array>
#include <string_view>
#include <unordered_set>
#include <vector>

#include "Core/ocrclass/letters/letter_operations.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/engine_state.h"
#include "Core/ocrclass/records/region.h"
#include "Engine/analysis/confidence.h"
#include "Engine/chop/search/letter_chopping.h"
#include "Engine/classifiers/classifier_set.h"
#include "Engine/classifiers/pack/candidate_confidence.h"
#include "Engine/classifiers/pack/combined_candidates.h"
#include "Engine/words/search/letter_joins.h"
#include "host/text/letter_shapes.h"

namespace zenk {
namespace {

constexpr u32 MARKS = LETTER_REC::BAD | LETTER_REC::DOUBTFUL;
constexpr i32 LEAST_CONFIDENCE = right_in(0.5);
// For a region with letters 20 wide, a letter below 30 counts as narrow, and one above 10 is wide
// enough to be cut.
constexpr f32 NARROW = 1.5f, CHOPPABLE = 0.5f;  // in letter widths of the region

// Relies on the special codes lying next to each other in number, with CODE_JOIN lowest and
// CODE_REJECT highest; both ends count.
bool is_unread(u16 code) { return code >= CODE_JOIN && code <= CODE_REJECT; }
u16 first_code(const CHOICE* choice) { return choice ? choice_code(*choice, 0) : u16{CODE_NULL}; }

i32 width(const LETTER_REC& letter) { return letter.box.x1 - letter.box.x0; }

PIECE_READERS readers_of(const REPAIR_SCOPE& scope) {
  return {classifier_set(), language_pack(), scope.region, scope.word.first_word->word_value, scope.refused_joins};
}

// csel and pcc name the same character: whatever else makes the letter doubtful, a cut would not give better ones.
bool is_seen_as_one(const LETTER_REC& letter) {
  constexpr i32 FAR_OFF_CSEL = 50, FAR_OFF_PCC = 90;  // scores
  // Looks only at the first simple candidate of rank 0 from this source. If that one is unread or
  // its score too high, the answer is null and no later one is tried: a csel score of 49 passes,
  // 50 does not.
  const auto first_answer = [&](int source, i32 far_off) -> const CHOICE* {
    for (const CHOICE* choice : letter.candidates)
      if (!choice->is_combined() && choice->source == source && choice->rank == 0)
        return choice->score < far_off && !is_unread(first_code(choice)) ? choice : nullptr;
    return nullptr;
  };
  const CHOICE *csel = first_answer(CHOICE::CSEL, FAR_OFF_CSEL), *pcc = first_answer(CHOICE::PCC, FAR_OFF_PCC);
  return csel && pcc && choice_same_codes(*csel, *pcc);
}

int result(int bad, bool doubtful) { return bad > 0 ? bad : doubtful ? 0 : -1; }

// The letters of a reading while they are joined and cut. A cut ends the letters that start at its clump, so all that
// is kept of them here is looked up again after each.
class LETTERS_AT_WORK {
 public:
  LETTERS_AT_WORK(const REPAIR_SCOPE& scope, const WORD_CHOICE& reading, i32 stamp)
      : word_(scope.word),
        pass_(scope.pass),
        stamp_(stamp),
        readers_(readers_of(scope)),
        unit_(static_cast<f32>(scope.region.Width)) {
    for (const WORD_ENTRY& entry : reading.entries) letters_.push_back(entry.letter);
  }

  int run() {
    for (std::size_t i = 0; i < letters_.size() && !engine_state().cancelled(); ++i) {
      if (is_marked(i, LETTER_REC::DOUBTFUL)) mend_doubtful(i);
      // Tested anew, because mend_doubtful may have cut letters and set this slot to null.
      if (is_marked(i, LETTER_REC::BAD)) mend_bad(i);
    }
    return joins_ + chops_ + late_chops_;
  }

 private:
  bool is_marked(std::size_t i, u32 flag) const { return letters_[i] && letter_test_flags(*letters_[i], flag); }
  // The reading's letter beside this one; where it is gone, the one that stands there now.
  LETTER_REC* left_of(std::size_t i, const LETTER_REC& letter) const {
    if (i == 0) return nullptr;
    LETTER_REC* known = letters_[i - 1];
    return known && known->end_clump == letter.first_clump
               ? known
               : letter_first_main_linked(letter.first_clump->ending_letters);
  }
  LETTER_REC* right_of(std::size_t i, const LETTER_REC& letter) const {
    if (i + 1 >= letters_.size() || !letter.end_clump) return nullptr;
    LETTER_REC* known = letters_[i + 1];
    return known && known->first_clump == letter.end_clump ? known : letter_first_main(letter.end_clump->letters);
  }
  // Narrow enough to be a piece; wider ones when they reach over their neighbour.
  bool is_piece(const LETTER_REC& letter, bool overlaps) const {
    // With letters 20 wide, a width of 29 is a piece by itself, 45 only when it overlaps the
    // neighbour, and 60 never.
    const f32 limit = unit_ * NARROW;
    return static_cast<f32>(width(letter)) < limit || (static_cast<f32>(width(letter)) < 2 * limit && overlaps);
  }
  void join_left(LETTER_REC& letter, LETTER_REC* left) {
    if (left && is_piece(letter, letter.box.x0 <= left->box.x1))
      joins_ += join_pair_left(letter, left, stamp_, readers_).made;
  }
  void join_right(LETTER_REC& letter, LETTER_REC* right) {
    if (right && is_piece(letter, letter.box.x1 >= right->box.x0))
      joins_ += join_pair_right(letter, right, stamp_, readers_);
  }

  bool is_choppable(const LETTER_REC& letter) const { return static_cast<f32>(width(letter)) > unit_ * CHOPPABLE; }
  // Returns how many letters were made; the caller adds them to the count it wants. After a result
  // above 0 `letter` may be gone, so callers go on from its clumps.
  int chop(LETTER_REC& letter) {
    // Wider ones may be two that touch, which look like an "m" to both.
    if (static_cast<f32>(width(letter)) < unit_ * NARROW && is_seen_as_one(letter)) return 0;
    const int made = chop_letter(letter, stamp_, readers_.region.clumps, static_cast<i32>(unit_ * CHOPPABLE), readers_);
    if (made > 0) forget_ended();
    return made;
  }
  // Compares pointers only, since a letter that was ended must not be read any more. Living are
  // those that still hang on a clump between the word's first clump and its end; other slots
  // become null.
  void forget_ended() {
    std::unordered_set<const LETTER_REC*> living;
    const DLIST<CLUMP>& clumps = readers_.region.clumps;
    for (CLUMP* clump = word_.first_word->first_clump; clump && clump != word_.last_word->end_clump;
         clump = clumps.get_next(clump))
      for (const LETTER_REC* letter : clump->letters) living.insert(letter);
    for (LETTER_REC*& letter : letters_)
      if (!living.contains(letter)) letter = nullptr;
  }

  // Tries the letter with its left neighbour, then with its right one, then the left pair with the
  // right one, so that a character in three pieces can come together. Other letters over the same
  // first or last clump get their try after that.
  void mend_doubtful(std::size_t i) {
    LETTER_REC& letter = *letters_[i];
    LETTER_REC *left = left_of(i, letter), *right = right_of(i, letter);
    PAIR_JOIN join;
    if (left && is_piece(letter, letter.box.x0 <= left->box.x1)) join = join_pair_left(letter, left, stamp_, readers_);
    joins_ += join.made;
    if (right && is_piece(letter, letter.box.x1 >= right->box.x0)) {
      joins_ += join_pair_right(letter, right, stamp_, readers_);
      if (join.joined) joins_ += join_pair_right(*join.joined, right, stamp_, readers_);
    }
    if (letter.clump_count > 1) {
      for (LETTER_REC* other : letters_from(*letter.first_clump))
        if (other != &letter) join_left(*other, left);
      if (letter.end_clump)
        for (LETTER_REC* other : std::vector(letter.end_clump->ending_letters))
          if (other != &letter) join_right(*other, right);
    }
    // joins_ counts for the whole word: once anything was joined, here or for an earlier letter,
    // the neighbours are left uncut.
    if (joins_ == 0 && static_cast<f32>(width(letter)) < unit_ * NARROW) chop_neighbours(i);
  }
  static std::vector<LETTER_REC*> letters_from(const CLUMP& clump) {
    std::vector<LETTER_REC*> letters;
    for (LETTER_REC* letter : clump.letters) letters.push_back(letter);
    return letters;
  }

  // The rest of the character may have stuck to the letter beside it.
  void chop_neighbours(std::size_t i) {
    LETTER_REC& letter = *letters_[i];
    if (i > 0) {
      LETTER_REC* left = letter_first_main_linked(letter.first_clump->ending_letters);
      if (left && !starts_in_space(*left) && is_choppable(*left))
        if (const int made = chop(*left)) {
          chops_ += made;
          // The cut may have ended `left`, so the piece that now touches the letter is looked up:
          // the main one if there is one, otherwise the last in the list.
          const auto& ending = letter.first_clump->ending_letters;
          LETTER_REC* piece = letter_first_main_linked(ending);
          join_pair_left(letter, piece ? piece : ending.empty() ? nullptr : ending.back(), stamp_, readers_);
        }
    }
    if (i + 1 < letters_.size() && letter.end_clump) {
      LETTER_REC* right = letter_first_main(letter.end_clump->letters);
      if (right && !starts_in_space(*right) && is_choppable(*right))
        if (const int made = chop(*right)) {
          chops_ += made;
          join_pair_right(letter, letter_first_main(letter.end_clump->letters), stamp_, readers_);
        }
    }
  }

  void mend_bad(std::size_t i) {
    LETTER_REC& letter = *letters_[i];
    if (starts_in_space(letter) || !is_choppable(letter)) return;
    const DLIST<CLUMP>& clumps = readers_.region.clumps;
    // Noted before the cut, after which `letter` must not be read any more; the clump behind
    // `before` is then where the pieces start.
    CLUMP* before = clumps.get_prev(letter.first_clump);
    const CLUMP* end = letter.end_clump;
    if (letter.clump_count == 1 || chop_stage_open(letter)) chops_ += chop(letter);
    CLUMP* first = before ? clumps.get_next(before) : clumps.front();
    // chops_ counts for the whole word, so a cut made for an earlier letter leads here too. The
    // first piece is offered to the left neighbour, the one behind it to the right.
    if (chops_ >= 1) {
      LETTER_REC* piece = letter_first_main(first->letters);
      if (!piece) return;
      join_left(*piece, left_of(i, *piece));
      LETTER_REC* second = piece->end_clump ? letter_first_main(piece->end_clump->letters) : nullptr;
      if (second && piece->end_clump != end) join_right(*second, right_of(i, *second));
      return;
    }
    // chops_ is still 0, so the letter's clumps are tried one by one. The next clump is taken
    // before the cut, which may change the current one.
    while (first && first != end) {
      LETTER_REC* main = letter_first_main(first->letters);
      CLUMP* next = clumps.get_next(first);
      if (main && is_choppable(*main) && is_suspicious(*main)) late_chops_ += chop(*main);
      first = next;
    }
  }
  // Classes 1 and 2 count only for easily mistaken characters. Since letter_suspicion_class
  // already puts these at 3 unless their source is settled, this catches the settled ones.
  bool is_suspicious(const LETTER_REC& letter) const {
    const CHOICE* top = letter_top_choice(letter);
    if (!top || is_unread(first_code(top))) return true;
    const int suspicion = letter_suspicion_class(*top, pass_, letter);
    return suspicion == 3 || (suspicion >= 1 && is_easily_mistaken(first_code(top)));
  }

  const WORD_ALT& word_;
  int pass_;
  i32 stamp_;
  PIECE_READERS readers_;
  f32 unit_;                          // typical letter width
  std::vector<LETTER_REC*> letters_;  // null: gone
  int joins_ = 0, chops_ = 0;
  int late_chops_ = 0;  // of single clumps: the letters behind them are treated as if there were none
};

}  // namespace

// Counts how many limits in the row of the pass the confidence falls below. On pass 0 a confidence
// of -70 is below -50 but not below -100, which gives 1; for a confirmed letter the limits double
// to -100 and -200, which gives 0.
int letter_suspicion_class(const CHOICE& choice, int pass, const LETTER_REC& letter) {
  // One row for each pass, with the limits from mild to grave. In the last row the second and
  // third are equal, so it never gives class 2: the step goes from 1 straight to 3.
  constexpr std::array<std::array<i32, 3>, 5> LIMITS = {
      {{-50, -100, -10000}, {-50, -100, -10000}, {-50, -100, -5000}, {-50, -250, -5000}, {-50, -1000, -1000}}};
  if (is_unread(choice_code(choice, 0))) return 3;
  const auto& limits = LIMITS[std::clamp(pass, 0, 4)];
  // What the page's own shapes have confirmed may be less sure.
  const i32 factor = letter_test_flags(letter, LETTER_REC::CONFIRMED_CLUMP) ? 2 : 1;
  const i32 confidence = lp_source_confidence(choice);
  int suspicion = 0;
  while (suspicion < 3 && confidence < factor * limits[suspicion]) ++suspicion;
  const bool settled =
      choice.source == CHOICE::GTRUTH || choice.source == CHOICE::RCOMB || choice.source == CHOICE::RCOMBA;
  return is_easily_mistaken(choice_code(choice, 0)) && !settled ? 3 : suspicion;
}

// The marks sit on the letters and outlast the reading. Left in place, they would count as bad in
// reading_mark_suspicious, which takes any mark it finds.
void reading_clear_letter_marks(WORD_CHOICE& reading) {
  for (const WORD_ENTRY& entry : reading.entries)
    if (entry.letter) letter_set_flags(*entry.letter, MARKS, false);
}

int reading_mark_suspicious(const REPAIR_SCOPE& scope, WORD_CHOICE& reading) {
  int bad = 0;
  bool doubtful = false;
  for (const WORD_ENTRY& entry : reading.entries) {
    if (!entry.letter || !entry.choice || starts_in_space(*entry.letter)) continue;
    LETTER_REC& letter = *entry.letter;
    if (IsLangPackLoaded(language_pack())) {
      if (letter.own_confidence < LEAST_CONFIDENCE) letter_set_flags(letter, LETTER_REC::BAD);
      if (letter.next_confidence < LEAST_CONFIDENCE) letter_set_flags(letter, LETTER_REC::DOUBTFUL);
    }
    if (letter_test_flags(letter, MARKS)) {
      ++bad;
      continue;
    }
    // Class 2 leaves no mark on the letter and shows only in the result, as 0 when nothing is bad.
    const int suspicion = letter_suspicion_class(*entry.choice, scope.pass, letter);
    doubtful |= suspicion == 2;
    if (suspicion < 3) continue;
    // Both marks, since the class does not tell a piece from several characters; the repair then
    // tries joins first and cuts after.
    letter_set_flags(letter, MARKS);
    ++bad;
  }
  return result(bad, doubtful);
}

int reading_recheck_letters(const REPAIR_SCOPE& scope, WORD_CHOICE& reading) {
  int bad = 0;
  bool doubtful = false;
  for (const WORD_ENTRY& entry : reading.entries) {
    if (!entry.letter || !entry.choice) continue;
    LETTER_REC& letter = *entry.letter;
    const int suspicion = letter_suspicion_class(*entry.choice, scope.pass, letter);
    doubtful |= suspicion == 2;
    // An unmarked letter is never counted as bad here, but its class 2 still makes the result
    // doubtful.
    if (!letter_test_flags(letter, MARKS)) continue;
    if (suspicion == 3) {
      ++bad;
      continue;
    }
    if (IsLangPackLoaded(language_pack())) {
      const bool not_one = letter.own_confidence < LEAST_CONFIDENCE;
      const bool not_whole = letter.next_confidence < LEAST_CONFIDENCE;
      // A combined candidate below a tenth of LEAST_CONFIDENCE keeps the letter bad even when both
      // letter confidences are high enough.
      const bool unlikely = entry.choice->is_combined() && entry.choice->confidence * 10 < LEAST_CONFIDENCE;
      if (not_one != not_whole && !unlikely) letter_set_flags(letter, LETTER_REC::DOUBTFUL, not_one);
      if (not_one || not_whole || unlikely) {
        ++bad;
        continue;
      }
    }
    letter_set_flags(letter, MARKS, false);
  }
  return result(bad, doubtful);
}

// Harder on easily mistaken characters than reading_mark_suspicious: they are marked from class 1
// on, so even one from a settled source must clear the first limit. Letters that already had marks
// are counted again.
int reading_mark_rejects(const REPAIR_SCOPE& scope, WORD_CHOICE& reading) {
  int marks = 0;
  for (const WORD_ENTRY& entry : reading.entries) {
    if (!entry.letter || !entry.choice) continue;
    LETTER_REC& letter = *entry.letter;
    const u16 code = first_code(entry.choice);
    if (is_unread(code) ||
        (is_easily_mistaken(code) && letter_suspicion_class(*entry.choice, scope.pass, letter) > 0)) {
      letter_set_flags(letter, MARKS);
      ++marks;
    }
  }
  return marks;
}

int reading_rechop_suspicious(const REPAIR_SCOPE& scope, WORD_CHOICE& reading, i32 stamp) {
  constexpr std::size_t LONGEST_WORD = 100;  // letters; beyond that it is a pattern, where each cut leads to the next
  if (reading.entries.size() > LONGEST_WORD) return 0;
  return LETTERS_AT_WORK(scope, reading, stamp).run();
}

int reading_join_thin_pairs(const REPAIR_SCOPE& scope, WORD_CHOICE& reading) {
  const DLIST<WORD_REC>& words = scope.region.words;
  const PIECE_READERS readers = readers_of(scope);
  const i32 stamp = word_alt_word_mark_max(scope.word, words) + 1;
  const auto& entries = reading.entries;
  const f32 limit = static_cast<f32>(scope.region.Width) * NARROW;
  const auto narrow = [&](const LETTER_REC& letter) { return static_cast<f32>(width(letter)) < limit; };
  const auto fits = [](u16 code) { return is_unread(code) || is_easily_mistaken(code); };
  const auto round = [](u16 code) { return code == u'o' || code == u'°' || code == u'0'; };
  int joins = 0;
  for (std::size_t i = 0; i + 1 < entries.size(); ++i) {
    if (!entries[i].letter || !entries[i + 1].letter) continue;
    LETTER_REC &left = *entries[i].letter, &right = *entries[i + 1].letter;
    const u16 a = first_code(entries[i].choice), b = first_code(entries[i + 1].choice);
    // These pairs are joined whatever their width, and an "o" may follow as the third: "o", "/"
    // and "o" become one letter.
    const bool special = (a == u'Y' && b == u'o') || (round(a) && b == u'/');  // a "%" in pieces
    if (!special && !(fits(a) && fits(b) && narrow(left) && narrow(right))) continue;
    // A letter that already spans both is taken over without being counted, and can still be
    // joined with the third.
    LETTER_REC* joined = letter_between(*left.first_clump, right.end_clump);
    if (!joined) {
      joined = join_letters(left, right, stamp, readers);
      joins += joined != nullptr;
    }
    if (!joined || i + 2 >= entries.size() || !entries[i + 2].letter) continue;
    LETTER_REC& third = *entries[i + 2].letter;
    const u16 c = first_code(entries[i + 2].choice);
    if (!fits(c) && !(special && c == u'o')) continue;
    if (!letter_between(*left.first_clump, third.end_clump))
      joins += join_letters(*joined, third, stamp, readers) != nullptr;
  }
  if (joins == 0) return 0;
  lp_rescore_letter(language_pack(), scope.word, scope.region);
  word_letters_set_mark(scope.word, static_cast<u16>(stamp), words);
  return joins;
}

void drop_dead_readings(const WORD_ALT& word, POLY_REGN& region) {
  // No alternative reaches over a sure space.
  const auto ends_surely = [](const WORD_REC& at) { return !at.end_clump || clump_space_kind(*at.end_clump) >= 3; };
  // Starts at the nearest sure space to the left, since an alternative that begins at an earlier
  // word may still cover the clumps that were cut.
  WORD_REC* first = word.first_word;
  for (WORD_REC* before = region.words.get_prev(first); before && !ends_surely(*before);
       before = region.words.get_prev(first))
    first = before;

  std::vector<WORD_REC*> words;
  // Readings are checked against this set by pointer alone, since the letters they name may be
  // gone.
  std::unordered_set<const LETTER_REC*> living;
  bool behind = false;
  for (WORD_REC* at = first; at; at = region.words.get_next(at)) {
    words.push_back(at);
    const CLUMP* end = at->end_clump ? region.clumps.get_next(at->end_clump) : nullptr;  // with the space
    for (CLUMP* clump = at->first_clump; clump && clump != end; clump = region.clumps.get_next(clump))
      for (const LETTER_REC* letter : clump->letters) living.insert(letter);
    // The walk goes on past the word's last word to a sure space, for alternatives that end
    // further right.
    behind |= at == word.last_word;
    if (behind && ends_surely(*at)) break;
  }
  const auto is_dead = [&](const WORD_CHOICE& reading) {
    return std::any_of(reading.entries.begin(), reading.entries.end(),
                       [&](const WORD_ENTRY& entry) { return entry.letter && !living.contains(entry.letter); });
  };
  for (WORD_REC* at : words)
    for (WORD_ALT* other : at->alternatives) {
      if (other == &word) continue;
      bool dead = false;
      for (const WORD_CHOICE* reading : other->readings) dead |= is_dead(*reading);
      if (!dead) continue;
      // One dead reading is enough to drop them all, also those whose letters still live.
      other->readings.delete_all();
      word_alt_set_flag(*other, WORD_ALT::STALE);
    }
}

bool word_add_shape_variants(const WORD_ALT& word, const POLY_REGN& region) {
  bool added = false;
  for (CLUMP* clump = word.first_word->first_clump; clump && clump != word.last_word->end_clump;
       clump = region.clumps.get_next(clump))
    for (LETTER_REC* letter : clump->letters)
      added |= letter_add_shape_variants(language_pack(), *letter, word.first_word->word_value, region);
  return added;
}

}  // namespace zenk
