/*
 * Finds readings of a word by walking the places between its clumps from start to end and adding
 * up letter scores, each weighted by the letter's share of the outline. One search keeps a single
 * best letter at each clump; the other keeps lists of hypotheses there and admits only letters
 * with a few marks around them. Both trace their result back from the word's end, and
 * `make_reading` turns the entries round and scores them. The working state lives in the clumps
 * themselves, so two searches must not run over the same clumps at once.
 */
#include "Engine/words/search/letter_readings.h"

#include <algorithm>

#include "Core/ocrclass/records/candidate.h"
#include "Core/ocrclass/records/letter.h"
#include "Engine/classifiers/pack/combined_candidates.h"
#include "Engine/classifiers/pack/segmentation_scores.h"
#include "Engine/classifiers/pack/word_alternatives.h"
#include "Engine/words/records/word_span.h"
#include "host/text/characters.h"

namespace zenk {
namespace {

constexpr std::size_t MAX_LETTERS = 1024;
// Only this many of the best ways are carried on from a place, which bounds the work where letters
// have many candidates.
constexpr int HYPOTHESES_PER_CLUMP = 20;
constexpr f64 IMPOSSIBLE = 300000;  // what an impossible letter costs

CHOICE* first_with_code(const LETTER_REC& letter, u16 code) {
  for (CHOICE* choice : letter.candidates)
    if (choice_code(*choice, 0) == code) return choice;
  return nullptr;
}
bool is_control(const CHOICE& choice) {
  const u16 code = choice_code(choice, 0);
  return code == CODE_SPLIT || code == CODE_JOIN || code == CODE_REJECT;
}
bool is_line_break(const CLUMP& clump) { return clump_test_flags(clump, CLUMP::LINE_END); }

// `entries` run from the word's end to its start.
std::unique_ptr<WORD_CHOICE> make_reading(const LangPack& pack, std::vector<WORD_ENTRY>& entries, i32 origin) {
  if (entries.empty()) return nullptr;
  // The cut comes before the turn, so a longer word keeps its end and loses letters at its start.
  if (entries.size() > MAX_LETTERS) entries.resize(MAX_LETTERS);
  std::reverse(entries.begin(), entries.end());
  auto reading = std::make_unique<WORD_CHOICE>();
  reading->origin = origin;
  if (!word_choice_resize(*reading, entries)) return nullptr;
  lp_word_alternative_score(pack, *reading);
  return reading;
}

// What the letter says on the best path. One that nobody could read is better than no path.
CHOICE* path_candidate(const LETTER_REC& letter, bool at_line_break) {
  // A letter before a line break counts only as a hyphen; without that candidate the result is
  // null, and the path cannot use the letter.
  if (at_line_break) return first_with_code(letter, u'-');
  CHOICE* choice = lp_first_letter_candidate(letter.candidates, ANY_SOURCE);
  return choice ? choice : letter.candidates.front();
}

// --- Readings of letters alone ---

// What a hypothesis has read: letters so far, and marks before them (above 0) or behind them (below 0).
int letters_of(const WORD_HYPOTHESIS& h) { return h.code_a; }
// The cast to i16 brings the sign back: one mark behind the letters is stored as 65535 and read as
// -1.
int marks_of(const WORD_HYPOTHESIS& h) { return static_cast<i16>(h.code_b); }

// Beam search for letters with at most `marks` marks on each side. With 2, `("a")` goes through
// (letters, marks) = (0,1), (0,2), (1,0), (1,-1), (1,-2). Hypotheses belong to the clumps and
// point back through `prev`, so they must live until `run` has traced the way.
class LETTERS_ONLY_SEARCH {
 public:
  LETTERS_ONLY_SEARCH(CLUMP& start, CLUMP& end, const POLY_REGN& region, int marks, bool capitals)
      : span_(start, end, region.clumps), total_(letters_sum_clump_measure(start, end)), marks_(marks) {
    is_letter_ = capitals ? ChrUIsUpper : ChrUIsAlpha;
    // Places run from 0 to `length()` inclusive, since the end clump collects the finished ways.
    // Leftovers of an earlier search would otherwise be taken for ways of this one.
    for (int i = 0; i <= span_.length(); ++i) span_[i].hypotheses.delete_all();
  }
  ~LETTERS_ONLY_SEARCH() {
    for (int i = 0; i <= span_.length(); ++i) span_[i].hypotheses.delete_all();
  }
  LETTERS_ONLY_SEARCH(const LETTERS_ONLY_SEARCH&) = delete;
  LETTERS_ONLY_SEARCH& operator=(const LETTERS_ONLY_SEARCH&) = delete;

  // The entries of the best way, from the word's end to its start.
  std::vector<WORD_ENTRY> run() {
    std::vector<WORD_ENTRY> entries;
    if (span_.length() < 1) return entries;
    // This root has no letter, which is what stops the trace back at the end of `run`.
    span_[0].hypotheses.push_front(new WORD_HYPOTHESIS);
    for (int place = 0; place < span_.length(); ++place) {
      const auto best = hypotheses_top_n(span_[place].hypotheses, HYPOTHESES_PER_CLUMP);
      if (best.empty()) continue;
      for (LETTER_REC* letter : span_[place].letters) {
        const int end = span_.end_of(*letter, place);
        if (end > 0) extend(best, *letter, span_[end], end < span_.length());
      }
    }
    // A way of marks alone is no reading, so at least one letter is asked for.
    const WORD_HYPOTHESIS* found = nullptr;
    for (const WORD_HYPOTHESIS* h : span_[span_.length()].hypotheses)
      if (letters_of(*h) >= 1 && (!found || h->score > found->score)) found = h;
    for (; found && found->letter; found = found->prev) entries.push_back({found->letter, found->choice});
    return entries;
  }

 private:
  using HYPOTHESES = std::vector<const WORD_HYPOTHESIS*>;

  // Adds the ways that lead over one letter to `end`. The first fitting candidate fills each role,
  // as letter, leading mark or trailing mark, and later ones for that role are passed over.
  void extend(const HYPOTHESES& best, LETTER_REC& letter, CLUMP& end, bool inside) {
    const bool line_end = inside && is_line_break(end);
    bool letter_taken = false, leading_taken = false, trailing_taken = false;
    for (CHOICE* choice : letter.candidates) {
      if (!choice->is_combined()) break;
      if (choice->test(CHOICE::Dup | CHOICE::DA)) continue;
      const u16 code = choice_code(*choice, 0);
      // An outline of 30 in a total of 120 with a score of -800 adds -200. `total_` is at least 1,
      // so the division holds.
      const f64 step = static_cast<f64>(letter.outline_length) * lp_alternative_letter_score(*choice, letter) / total_;
      const auto add = [&](const WORD_HYPOTHESIS& from, int letters, int marks, bool only_one) {
        auto h = std::make_unique<WORD_HYPOTHESIS>();
        h->code_a = static_cast<u16>(letters);
        h->code_b = static_cast<u16>(marks);
        h->value = from.value + letter.outline_length;
        h->score = static_cast<f32>(step + from.score);
        h->prev = &from;
        h->choice = choice;
        h->letter = &letter;
        put(end.hypotheses, std::move(h), only_one);
      };
      bool used = false;
      if (!letter_taken && is_letter_(code)) {
        letter_taken = used = true;
        // A letter may follow leading marks but no trailing one, and it sets the marks back to 0,
        // so both sides have their own allowance.
        if (const auto* h = best_of(best, [](const auto& x) { return marks_of(x) >= 0; }))
          add(*h, letters_of(*h) + 1, 0, true);
      } else if ((code == u'-' && line_end) || code == CODE_BREAK || code == CODE_NULL) {
        // These add neither a letter nor a mark, but need a letter before them. A hyphen at a line
        // end inside the word gets through here even when no marks are allowed.
        used = true;
        for (const WORD_HYPOTHESIS* h : best)
          if (letters_of(*h) >= 1 && marks_of(*h) >= 0) add(*h, letters_of(*h), marks_of(*h), false);
      }
      if (!ChrUIsPunct(code)) continue;
      if (!leading_taken && !used) {
        leading_taken = true;
        const auto may_lead = [&](const auto& x) {
          return letters_of(x) == 0 && marks_of(x) >= 0 && marks_of(x) < marks_;
        };
        if (const auto* h = best_of(best, may_lead)) add(*h, 0, marks_of(*h) + 1, true);
      }
      if (!trailing_taken) {
        trailing_taken = true;
        // All ways go on here, not just the best, as they differ in how many marks they may still
        // take.
        for (const WORD_HYPOTHESIS* h : best)
          if (letters_of(*h) >= 1 && marks_of(*h) <= 0 && marks_of(*h) > -marks_)
            add(*h, letters_of(*h), marks_of(*h) - 1, false);
      }
      if (letter_taken && leading_taken && trailing_taken) break;
    }
  }

  // They stand best first, and all grow by the same.
  template <class F>
  static const WORD_HYPOTHESIS* best_of(const HYPOTHESES& best, F fits) {
    for (const WORD_HYPOTHESIS* h : best)
      if (fits(*h)) return h;
    return nullptr;
  }

  // Of the ways that end in a letter only the best one is kept, and of those that end in a leading mark.
  void put(OWNED_SLIST<WORD_HYPOTHESIS>& list, std::unique_ptr<WORD_HYPOTHESIS> h, bool only_one) {
    if (only_one) {
      const bool letter = is_letter_(choice_code(*h->choice, 0));
      SLIST_ITERATOR<WORD_HYPOTHESIS> at(list);
      while (*at && (letter ? !is_letter_(choice_code(*at->choice, 0)) : !ChrUIsPunct(choice_code(*at->choice, 0))))
        ++at;
      if (*at) {
        if (h->score < at->score) return;
        // The way replaced ends at a place that `run` has not reached yet, so no `prev` points to
        // it.
        delete at.remove();
        at.insert(h.release());
        return;
      }
    }
    list.push_front(h.release());
  }

  WORD_SPAN span_;
  i32 total_;
  int marks_;
  bool (*is_letter_)(u16);
};

// Whether any way through the word has nothing but such letters and marks. Most words have no reading in capitals, and
// this costs less than a search.
bool may_be_read(CLUMP& start, const CLUMP& end, const POLY_REGN& region, bool (*is_letter)(u16)) {
  constexpr int PLACES = 64;
  const WORD_SPAN span(start, end, region.clumps);
  // Places 0 to `length()` each need a bit of a u64, so 63 is the longest span that fits; longer
  // ones are left to the search.
  if (span.length() >= PLACES) return true;
  u64 reached = 1, with_letter = 0;  // a bit for each place
  for (int place = 0; place < span.length(); ++place) {
    if (!(reached >> place & 1)) continue;
    for (const LETTER_REC* letter : span[place].letters) {
      const int last = span.end_of(*letter, place);
      // A place already reached with a letter has nothing more to gain.
      if (last < 0 || (with_letter >> last & 1)) continue;
      for (const CHOICE* choice : letter->candidates) {
        if (!choice->is_combined()) break;
        if (choice->test(CHOICE::Dup | CHOICE::DA)) continue;
        const u16 code = choice_code(*choice, 0);
        const bool letter_read = is_letter(code);
        if (!letter_read && code != CODE_BREAK && code != CODE_NULL && !ChrUIsPunct(code)) continue;
        reached |= u64{1} << last;
        // A letter seen earlier is carried along. For "A." the bits of `with_letter` become 10 and
        // then 110, so the last place is set and the word passes.
        with_letter |= u64{letter_read || (with_letter >> place & 1)} << last;
      }
    }
  }
  return with_letter >> std::max(span.length(), 0) & 1;
}

std::unique_ptr<WORD_CHOICE> letters_only(const LangPack& pack, CLUMP& start, CLUMP& end, const POLY_REGN& region,
                                          int marks, i32 origin) {
  // The entries hold letters and candidates, not hypotheses, so they outlast the search object,
  // which ends with this statement.
  std::vector<WORD_ENTRY> entries =
      LETTERS_ONLY_SEARCH(start, end, region, marks, origin == WORD_CHOICE::ALLCAPS).run();
  return make_reading(pack, entries, origin);
}

}  // namespace

// Sums the outlines along one chain of letters, taking single-clump letters where there are any,
// so that joined letters do not count twice. It stops at a clump without letters and returns at
// least 1, as callers divide by it.
i32 letters_sum_clump_measure(CLUMP& start, const CLUMP& end) {
  i32 sum = 0;
  for (const CLUMP* clump = &start; clump && clump != &end;) {
    const LETTER_REC* letter = clump->letters.front();
    for (const LETTER_REC* other : clump->letters)
      if (other->clump_count == 1) {
        letter = other;
        break;
      }
    if (!letter) break;
    sum += letter->outline_length;
    clump = letter->end_clump;
  }
  return std::max(sum, 1);
}

// Best first, with equals in list order. With n = 2, scores -5, -3, -4 leave -3, -4. The pointers
// go into the list, which must stay unchanged while they are used; n below 1 gives nothing.
std::vector<const WORD_HYPOTHESIS*> hypotheses_top_n(const SLIST<WORD_HYPOTHESIS>& hypotheses, int n) {
  std::vector<const WORD_HYPOTHESIS*> best;
  const auto better = [](const WORD_HYPOTHESIS* a, const WORD_HYPOTHESIS* b) { return a->score > b->score; };
  for (const WORD_HYPOTHESIS* h : hypotheses) {
    if (static_cast<int>(best.size()) >= n) {
      if (n < 1 || !better(h, best.back())) continue;
      best.pop_back();
    }
    best.insert(std::upper_bound(best.begin(), best.end(), h, better), h);
  }
  return best;
}

// Fills `best_letter` and `best_score` of each clump from the left, then follows `best_letter`
// back from the end. Null when the chain breaks before the start.
std::unique_ptr<WORD_CHOICE> word_best_path_reading(const LangPack& pack, CLUMP& start, CLUMP& end, POLY_REGN& region) {
  const WORD_SPAN span(start, end, region.clumps);
  if (span.length() < 1) return nullptr;
  const f64 total = letters_sum_clump_measure(start, end);
  start.best_letter = nullptr;
  start.best_score = 0;
  for (int place = 1; place <= span.length(); ++place) {
    CLUMP& clump = span[place];
    clump.best_letter = nullptr;
    // A place that no letter reaches keeps this score, so ways through it lose to those that
    // really begin at the start.
    clump.best_score = -2147483648.0f;
    const bool at_line_break = place < span.length() && is_line_break(clump);
    for (LETTER_REC* letter : clump.ending_letters) {
      const CHOICE* choice = path_candidate(*letter, at_line_break);
      const int first = choice ? span.start_of(*letter, place) : -1;
      if (first < 0) continue;
      f64 score = lp_alternative_letter_score(*choice, *letter);
      // The cost is weighted too: a letter with a quarter of the outline lowers the sum by 75000.
      if (is_control(*choice)) score -= IMPOSSIBLE;
      const f32 sum = static_cast<f32>(letter->outline_length * score / total + span[first].best_score);
      if (clump.best_letter && sum <= clump.best_score) continue;
      clump.best_letter = letter;
      clump.best_score = sum;
    }
  }

  std::vector<WORD_ENTRY> entries;
  for (int place = span.length(); place > 0;) {
    LETTER_REC* letter = span[place].best_letter;
    if (!letter) return nullptr;
    const bool at_line_break = place < span.length() && is_line_break(span[place]);
    // Same arguments as in the first pass, so the same candidate comes back, and it is not null.
    CHOICE* choice = path_candidate(*letter, at_line_break);
    // The space has already been scored as such; only the entry changes.
    if (choice_code(*choice, 0) == CODE_SPACE)
      if (CHOICE* no_space = first_with_code(*letter, CODE_BREAK)) choice = no_space;
    entries.push_back({letter, choice});
    place = span.start_of(*letter, place);
  }
  return make_reading(pack, entries, WORD_CHOICE::TOPCHOICE);
}

std::unique_ptr<WORD_CHOICE> word_alpha_reading(int marks, const LangPack& pack, CLUMP& start, CLUMP& end,
                                                POLY_REGN& region) {
  return letters_only(pack, start, end, region, marks, WORD_CHOICE::TOPALPHA);
}
std::unique_ptr<WORD_CHOICE> word_caps_reading(int marks, const LangPack& pack, CLUMP& start, CLUMP& end,
                                               POLY_REGN& region) {
  return letters_only(pack, start, end, region, marks, WORD_CHOICE::ALLCAPS);
}

// Fewer marks win over a better score: "(a)" is read with 1 mark if its brackets have no letter
// candidates, and 2 is then never tried.
std::unique_ptr<WORD_CHOICE> word_alternatives_try3(const LangPack& pack, CLUMP& start, CLUMP& end, POLY_REGN& region) {
  for (int marks = 0; marks <= 2; ++marks)
    if (auto reading = word_alpha_reading(marks, pack, start, end, region)) return reading;
  return nullptr;
}
std::unique_ptr<WORD_CHOICE> word_alternatives_try3b(const LangPack& pack, CLUMP& start, CLUMP& end,
                                                     POLY_REGN& region) {
  // One cheap test can spare all three searches.
  if (!may_be_read(start, end, region, ChrUIsUpper)) return nullptr;
  for (int marks = 0; marks <= 2; ++marks)
    if (auto reading = word_caps_reading(marks, pack, start, end, region)) return reading;
  return nullptr;
}

}  // namespace zenk
