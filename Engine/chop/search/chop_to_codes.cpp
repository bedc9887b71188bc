// chop_word: the cuts that make a run of clumps spell given codes.
//
// The search goes from left to right. A prefix of the run becomes a letter when one of its readings spells the next
// codes; then the rest must spell what is left. Cuts are tried on copies of the line, and come before whole clumps. The
// first way through is done again on the line itself, which until then stays as it is.
//
// Plainly that would grow with every cut and every code. Readings are remembered by the letter's box, starts from which
// the rest cannot be spelled as well, and the number of readings has a limit.
#include <algorithm>
#include <array>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <vector>

#include "Core/ocrclass/letters/clump_measures.h"
#include "Core/ocrclass/letters/clump_merging.h"
#include "Core/ocrclass/letters/letter_operations.h"
#include "Core/ocrclass/records/engine_state.h"
#include "Core/ocrclass/records/region.h"
#include "Engine/chop/chain_chopper.h"
#include "Engine/chop/search/letter_chopping.h"
#include "Engine/chop/separation_chopper.h"
#include "Engine/classifiers/classification_passes.h"
#include "Engine/classifiers/letter_reading.h"
#include "Engine/classifiers/pack/candidate_confidence.h"
#include "Engine/classifiers/pack/combined_candidates.h"
#include "Engine/classifiers/pack/segmentation_scores.h"

namespace zenk {

namespace {

// A copy of the clumps from one on, with the one that ends them.
struct TRIAL_LINE {
  POLY_BASE ground;  // holds the copies' outlines
  OWNED_DLIST<CLUMP> clumps;

  TRIAL_LINE(const CLUMP& first, const CLUMP* end, const DLIST<CLUMP>& source) {
    TRIAL_PIECES copies;
    clump_range_clone(first, end ? *end : *source.back(), source, copies);
    for (POLY_BASE* node : copies.outlines) node->parent = &ground;
    ground.children.append_list(copies.outlines);
    clumps.append_list(copies.clumps);
    if (!end) clumps.append_at_end(new CLUMP);
  }
  CLUMP& end() const { return *clumps.back(); }
};

CLUMP& clump_at(CLUMP& first, i32 place, const DLIST<CLUMP>& clumps) {
  CLUMP* at = &first;
  for (; place > 0; --place) at = clumps.get_next(at);
  return *at;
}

// Which cut of a clump: its division, or one of its chains, the best first.
constexpr i32 DIVISION = -1;
CLUMP* cut_clump(CLUMP& clump, i32 which, DLIST<CLUMP>& clumps) {
  if (which != DIVISION) {
    std::optional<CHOP_CUT> cut = vecchop_take(clump, which);
    return cut ? vecchop_apply(clump, std::move(*cut), clumps) : nullptr;
  }
  LETTER_REC* letter = letter_first_main(clump.letters);
  std::optional<CHOP_CUT> cut = letter ? sepchop_find(*letter, clumps) : std::nullopt;
  return cut ? sepchop_apply(clump, std::move(*cut), clumps) : nullptr;
}

bool is_usable(const CHOICE& choice) {
  return !choice.test(CHOICE::Dup) && choice.source != CHOICE::WILDCARD && choice.source != CHOICE::AMBI;
}
// The letter's candidate with exactly these codes, combined ones first.
const CHOICE* find_spelling(const LETTER_REC& letter, std::span<const u16> codes) {
  for (const CHOICE* choice : letter.candidates)
    if (is_usable(*choice) && std::ranges::equal(choice_codes(*choice), codes)) return choice;
  return nullptr;
}

// What was found. Places count clumps from the first one on, after all cuts before them.
struct PLAN {
  struct CUT {
    i32 place, which;
  };
  struct LETTER {
    i32 place, count;
    const LETTER_REC* read;
    std::span<const u16> codes;
  };
  std::vector<CUT> cuts;
  std::vector<LETTER> letters;  // from right to left
};

class CODE_SEARCH {
 public:
  explicit CODE_SEARCH(const PIECE_READERS& readers) : readers_(readers) {}

  // Whether the clumps from `first`, which stands at that place of the run, to the line's end spell the codes.
  bool chop_search(std::span<const u16> codes, TRIAL_LINE& line, CLUMP& first, i32 place) {
    if (&first == &line.end()) return codes.empty();
    if (codes.empty() || !tried_.emplace(look_of(first.box, clump_length(first)), codes.size()).second) return false;
    if (codes.size() > 1) {
      i32 count = 1;  // clumps up to the one that is cut
      for (CLUMP* clump = &first; clump != &line.end(); clump = line.clumps.get_next(clump), ++count)
        for (i32 which = DIVISION, chains = vecchop_count(*clump); which < chains; ++which)
          if (chop_search_try_cut(codes, line, first, place, count, which)) return true;
    }
    CLUMP* end = &first;
    for (i32 count = 1; end != &line.end(); ++count) {
      end = line.clumps.get_next(end);
      if (spells_with(codes, line, first, place, *end, count)) return true;
    }
    return false;
  }

  PLAN plan;

 private:
  using LOOK = std::array<i32, 5>;  // box and length of the outlines: pieces that share both are the same
  static LOOK look_of(const I2BOX& box, i32 length) { return {box.x0, box.y0, box.x1, box.y1, length}; }

  // Cuts the last of `count` clumps in a copy of the line; what lies before the cut must be one letter.
  bool chop_search_try_cut(std::span<const u16> codes, const TRIAL_LINE& line, const CLUMP& first, i32 place, i32 count,
                           i32 which) {
    if (is_over()) return false;
    TRIAL_LINE trial(first, &line.end(), line.clumps);
    CLUMP& start = *trial.clumps.front();
    CLUMP* beyond = cut_clump(clump_at(start, count - 1, trial.clumps), which, trial.clumps);
    if (!beyond) return false;
    plan.cuts.push_back({place + count - 1, which});
    if (spells_with(codes, trial, start, place, *beyond, count)) return true;
    plan.cuts.pop_back();
    return false;
  }

  // Whether the clumps up to `end` are a letter that begins the codes, and the rest spells what it leaves.
  bool spells_with(std::span<const u16> codes, TRIAL_LINE& line, CLUMP& first, i32 place, CLUMP& end, i32 count) {
    const LETTER_REC* letter = read(line, first, end);
    if (!letter) return false;
    for (const CHOICE* choice : letter->candidates) {
      const int spelled = is_usable(*choice) ? choice_codes_equal(*choice, codes) : 0;
      if (spelled == 0 || !chop_search(codes.subspan(static_cast<std::size_t>(spelled)), line, end, place + count))
        continue;
      plan.letters.push_back({place, count, letter, codes.first(static_cast<std::size_t>(spelled))});
      return true;
    }
    return false;
  }

  // Null for clumps that cannot be one letter, and when it has read enough.
  const LETTER_REC* read(const TRIAL_LINE& line, CLUMP& first, CLUMP& end) {
    std::unique_ptr<LETTER_REC> letter;
    for (const LETTER_REC* known : first.letters)
      if (known->end_clump == &end && !known->candidates.empty()) letter = letter_copy(*known);
    if (!letter) letter = letter_free_standing(first, &end, line.clumps);
    if (!letter) return nullptr;
    std::unique_ptr<LETTER_REC>& known = read_[look_of(letter->box, letter->outline_length)];
    if (known) return known.get();
    if (letter->candidates.empty()) {
      if (is_over()) return nullptr;
      --readings_left_;
      const PIECE_READERS& r = readers_;
      classset_classify_letter(r.classifiers, *letter, r.font, r.region);
      lp_make_combined(r.pack, *letter, r.font, lp_letter_context(*letter, line.clumps), r.region);
      letter = letter_copy(*letter);  // its clumps end with the trial
    }
    known = std::move(letter);
    return known.get();
  }
  bool is_over() const { return readings_left_ <= 0 || engine_state().cancelled(); }

  const PIECE_READERS& readers_;
  std::map<LOOK, std::unique_ptr<LETTER_REC>> read_;
  std::set<std::pair<LOOK, std::size_t>> tried_;  // first clump and codes that were left
  i32 readings_left_ = 600;
};

// Gives the letter over the clumps, which is made if need be, a combined candidate for its codes.
void settle_letter(const PLAN::LETTER& planned, CLUMP& first, CLUMP* end, const PIECE_READERS& readers) {
  LETTER_REC* letter = nullptr;
  for (LETTER_REC* known : first.letters)
    if (known->end_clump == end) letter = known;
  if (!letter) letter = letter_from_clump_range(first, end, readers.region.clumps);
  if (!letter) return;
  const CHOICE* choice = find_spelling(*letter, planned.codes);
  if (!choice) {
    letter->chosen = letter->second_choice = nullptr;
    letter->candidates.delete_all();
    letter_copy_choices(*planned.read, *letter);
    choice = find_spelling(*letter, planned.codes);
  }
  if (choice && !choice->is_combined()) lp_make_code_candidate(readers.pack, *choice, *letter, readers.region);
}

}  // namespace

bool cuts_can_spell(std::span<const u16> codes, CLUMP& first, CLUMP* end, const PIECE_READERS& readers) {
  if (&first == end) return codes.empty();
  TRIAL_LINE line(first, end, readers.region.clumps);
  return CODE_SEARCH(readers).chop_search(codes, line, *line.clumps.front(), 0);
}

bool chop_word(std::span<const u16> codes, CLUMP& first, CLUMP* end, const PIECE_READERS& readers) {
  if (&first == end) return codes.empty();
  DLIST<CLUMP>& clumps = readers.region.clumps;
  CODE_SEARCH search(readers);
  {
    TRIAL_LINE line(first, end, clumps);
    if (!search.chop_search(codes, line, *line.clumps.front(), 0)) return false;
  }
  for (const PLAN::CUT& cut : search.plan.cuts) cut_clump(clump_at(first, cut.place, clumps), cut.which, clumps);
  for (const PLAN::LETTER& letter : search.plan.letters) {
    CLUMP& start = clump_at(first, letter.place, clumps);
    settle_letter(letter, start, clumps.get_next(&clump_at(start, letter.count - 1, clumps)), readers);
  }
  for (CLUMP* clump = &first; clump && clump != end; clump = clumps.get_next(clump)) {
    LETTER_REC* own = letter_first_main(clump->letters);
    if (own && own->candidates.empty())
      lp_classify_letter(readers.pack, *own, nullptr, readers.font, readers.classifiers, readers.region);
    lp_group_letter_scores(readers.pack, *clump, readers.region);
  }
  return true;
}

}  // namespace zenk
