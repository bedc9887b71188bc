/*
 * Walks the records of a page's regions and ends the program at the first one whose pointers,
 * places or boxes contradict another's. The checks build on each other: the tree check runs the
 * region check on the regions it visits, and that one goes through the clumps to their outlines
 * and letters. The text check begins with the same region check, then indexes the region's records
 * by address and tests lines, words, spans and readings against that index. Records are only read,
 * and the code is compiled only where NDEBUG is not defined.
 */
#include "Core/ocrclass/regions/tree_check.h"

#ifndef NDEBUG

#include <cstdio>
#include <cstdlib>
#include <unordered_map>
#include <unordered_set>

#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/text_line.h"
#include "Core/ocrclass/records/word_lattice.h"

namespace zenk {

// Does not come back when the check fails, so a caller may follow a pointer right after the call
// that vouched for it.
void check_record(bool holds, const char* step, const char* fault, const I2BOX& place) {
  if (holds) return;
  std::fprintf(stderr, "after \"%s\": %s, at (%d, %d)-(%d, %d)\n", step, fault, place.x0, place.y0, place.x1, place.y1);
  std::abort();
}

namespace {

// Compares addresses alone and never follows them, so it can also be asked about a record that may
// be gone.
template <class LIST, class T>
bool stands_in(const T* wanted, const LIST& list) {
  for (const T* element : list)
    if (element == wanted) return true;
  return false;
}

// The fallback reject is one shared choice that stands in no letter's list, so it has to be let
// through by its address. Callers test for null first.
bool is_candidate(const CHOICE* choice, const LETTER_REC& letter) {
  return choice == &choice_fallback_reject() || stands_in(choice, letter.candidates);
}

void check_letters(const CLUMP& clump, const char* step) {
  for (const LETTER_REC* letter : clump.letters) {
    check_record(letter->first_clump == &clump, step, "a letter begins at another clump than the one that owns it",
                 letter->box);
    for (const CHOICE* choice : {letter->chosen, letter->second_choice})
      check_record(!choice || is_candidate(choice, *letter), step, "a letter has chosen what is none of its candidates",
                   letter->box);
    // Only a letter that is marked as listed has to appear at its end clump; for the others the
    // end clump is not followed here.
    if (!letter->ends_listed) continue;
    check_record(stands_in(letter, letter->end_clump->ending_letters), step, "a letter's end clump does not know it",
                 letter->box);
  }
  // The opposite direction: what the clump lists must end at it, unless the list is borrowed and
  // may name letters that end at another clump.
  for (const LETTER_REC* letter : clump.ending_letters)
    check_record(clump.ending_borrowed || letter->end_clump == &clump, step,
                 "a clump lists a letter that ends elsewhere", clump.box);
}

// The records of a region by address. Whatever names one that is not here names a dead one, and is not followed.
class TEXT_CHECK {
 public:
  TEXT_CHECK(const POLY_REGN& region, const char* step) : region_(region), step_(step) {
    int place = 0;
    for (const CLUMP* clump : region.clumps) {
      clumps_[clump] = place++;
      for (const LETTER_REC* letter : clump->letters) letters_.insert(letter);
    }
    // With three clumps at places 0, 1 and 2, null gets 3. So a letter or word whose end is null
    // compares as ending behind the last clump and needs no case of its own.
    clumps_[nullptr] = place;  // the end of the list
    for (const WORD_REC* word : region.words) {
      words_.insert(word);
      for (const WORD_ALT* span : word->alternatives) spans_.insert(span);
    }
  }

  void run() const {
    for (const auto& [clump, place] : clumps_)
      if (clump) check_spans(*clump, place);
    for (const LINE_REC* line : region_.lines) check(*line);
    for (const WORD_REC* word : region_.words) check(*word);
    if (region_.words.empty()) return;  // a text that was laid out by hand
    for (const REGION_WORD& word : region_.chosen_words) check(word);
  }

 private:
  void require(bool holds, const char* fault, const I2BOX& place) const { check_record(holds, step_, fault, place); }

  void check_spans(const CLUMP& clump, int place) const {
    for (const LETTER_REC* letter : clump.letters) {
      const auto end = clumps_.find(letter->end_clump);
      require(end != clumps_.end(), "a letter ends at a clump of another list", letter->box);
      // The end clump is the one behind the letter, so it must come strictly later: a letter
      // covers at least one clump.
      require(end->second > place, "a letter ends before it begins", letter->box);
      const bool is_placed = letter->end_clump != nullptr;  // unless it is the last one, its end is still open
      // A letter that begins at place 1 and ends at place 3 covers clumps 1 and 2, so its count
      // must be 2.
      require(!is_placed || letter->clump_count == end->second - place, "a letter counts other clumps than it covers",
              letter->box);
    }
  }

  void check(const LINE_REC& line) const {
    require(line.region == &region_, "a line stands in another region than it says", line.box);
    // Null passes here, because the map holds it as the end of the list. The set of words has no
    // such entry, which is why the next loop lets null through explicitly.
    for (const CLUMP* clump : {line.first_clump, line.last_clump})
      require(clumps_.contains(clump), "a line ends at a clump of another list", line.box);
    for (const WORD_REC* word : {line.first_word, line.last_word})
      require(!word || words_.contains(word), "a line ends at a word of another region", line.box);
  }

  void check(const WORD_REC& word) const {
    const auto first = clumps_.find(word.first_clump), end = clumps_.find(word.end_clump);
    require(first != clumps_.end() && end != clumps_.end(), "a word ends at a clump of another list", word.box);
    // Unlike a letter, a word may begin and end at the same place and so cover no clump.
    require(first->second <= end->second, "a word ends before it begins", word.box);
    for (const WORD_ALT* span : word.alternatives) {
      require(span->first_word == &word, "a span begins at another word than the one that owns it", span->box);
      require(words_.contains(span->last_word), "a span ends at a word that is gone", span->box);
      require(!span->next_word || words_.contains(span->next_word), "a span leads to a word that is gone", span->box);
      // Reads the next word's own list, which is sound only because the line before has found that
      // word in the region.
      require(!span->next_word || stands_in(span, span->next_word->incoming),
              "a span is not known to the word behind it", span->box);
      for (const WORD_CHOICE* reading : span->readings) check(*reading, span->box);
    }
  }

  void check(const WORD_CHOICE& reading, const I2BOX& box) const {
    for (const WORD_ENTRY& entry : reading.entries) {
      // An entry without a letter is skipped along with its choice, as there are no candidates to
      // compare it with.
      if (!entry.letter) continue;
      require(letters_.contains(entry.letter), "a reading names a letter that is gone", box);
      require(!entry.choice || is_candidate(entry.choice, *entry.letter), "a reading names a candidate that is gone",
              box);
    }
  }

  void check(const REGION_WORD& chosen) const {
    // Must come first: the next check reads the span's readings and box.
    require(spans_.contains(chosen.alternative), "the region's text names a span that is gone", region_.box);
    require(!chosen.reading || stands_in(chosen.reading, chosen.alternative->readings),
            "the region's text names a reading that is gone", chosen.alternative->box);
  }

  const POLY_REGN& region_;
  const char* const step_;
  std::unordered_map<const CLUMP*, int> clumps_;  // with their places
  std::unordered_set<const WORD_REC*> words_;
  std::unordered_set<const LETTER_REC*> letters_;
  std::unordered_set<const WORD_ALT*> spans_;
};

}  // namespace

void check_clumps(const DLIST<CLUMP>& clumps, const char* step) {
  for (const CLUMP* clump : clumps) {
    I2BOX ink;
    for (const POLY_STEP* outline : clump->outlines) {
      check_record(outline != nullptr, step, "a clump has lost an outline", clump->box);
      ink |= outline->box;
    }
    // The box must equal the union of the outlines' boxes exactly, neither larger nor smaller. A
    // clump without outlines has nothing to compare with and may have any box.
    check_record(clump->outlines.empty() || clump->box == ink, step, "a clump's box is not that of its outlines",
                 clump->box);
    check_letters(*clump, step);
  }
}

void check_region(const POLY_REGN& region, const char* step) { check_clumps(region.clumps, step); }

void check_text(std::span<POLY_REGN* const> regions, const char* step) {
  for (const POLY_REGN* region : regions) {
    // Goes first, so that clumps and letters have passed their own checks before the index is
    // built from them.
    check_region(*region, step);
    TEXT_CHECK(*region, step).run();
  }
}

void check_outline_tree(const DLIST<POLY_BASE>& tree, const char* step) {
  for (const POLY_BASE* top : tree) {
    check_record(!top->parent, step, "a top node has a parent", top->box);
    poly_tree_visit(*top, [&](const POLY_BASE& node) {
      // Each node answers for its direct children only; deeper levels get their turn when the
      // visit reaches them.
      for (const POLY_BASE* child : node.children)
        check_record(child->parent == &node, step, "a node stands below another one than its parent", child->box);
      if (const POLY_REGN* region = as_region(&node)) check_region(*region, step);
    });
  }
}

}  // namespace zenk

#endif
