/*
 * Searches for a run of letters whose candidates spell given codes, and rebuilds the clumps to
 * match. The search goes from letter to letter; where no letter spells even the next codes, it
 * tries copies of the clumps with small outlines left out. The region's list stays untouched until
 * a division is found; then the noted outlines are taken out of it and the changed letters are
 * read again. A separate path cuts a letter at reference boxes, either through a clump or between
 * clumps.
 */
#include "Engine/chop/search/resegmentation.h"

#include <algorithm>
#include <cstdlib>
#include <memory>
#include <vector>

#include "Core/ocrclass/letters/clump_merging.h"
#include "Core/ocrclass/letters/letter_image.h"
#include "Core/ocrclass/letters/letter_operations.h"
#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/engine_state.h"
#include "Core/ocrclass/records/region.h"
#include "Engine/classifiers/letter_reading.h"
#include "Engine/classifiers/modules/reference_boxes.h"
#include "Engine/classifiers/pack/segmentation_scores.h"

namespace zenk {

namespace {

void forget_looks(LETTER_REC& letter) {
  letter.chosen = letter.second_choice = nullptr;
  letter.candidates.delete_all();
  letter_free_image_clump(letter);
  letter_set_flags(letter, LETTER_REC::CLASSIFIED | LETTER_REC::ZLV_DONE, false);
}

// Letters over a clump that has changed.
void forget_looks_over(const CLUMP& clump, const DLIST<CLUMP>& clumps) {
  // Letters are kept with their first clump, so one that covers this clump begins here or further
  // back, but not beyond the nearest space.
  for (const CLUMP* at = &clump; at && !clump_space_kind(*at); at = clumps.get_prev(at))
    for (LETTER_REC* letter : at->letters) {
      bool has_clump = false;
      I2BOX box;
      for (const CLUMP* own : LETTER_CLUMPS(*letter, clumps)) has_clump |= own == &clump, box |= own->box;
      if (!has_clump) continue;
      forget_looks(*letter);
      letter->box = box;
    }
}

// --- Searching for a division that spells a text ---

class DIVISION_SEARCH {
 public:
  explicit DIVISION_SEARCH(const PIECE_READERS& readers) : readers_(readers) {}

  RESEGMENTED resegment_search(std::span<const u16> codes, const DLIST<CLUMP>& clumps, CLUMP* first, CLUMP* end) {
    // Success needs clumps and codes to run out together. A division on the way back up turns
    // AS_BEFORE into DIVIDED.
    if (first == end) return codes.empty() ? RESEGMENTED::AS_BEFORE : RESEGMENTED::FAILED;
    // The step budget is shared by the whole recursion, so a word with too many alternatives ends
    // in FAILED rather than running on.
    if (!first || codes.empty() || --steps_left_ < 0 || engine_state().cancelled()) return RESEGMENTED::FAILED;
    bool has_prefix = false;
    const RESEGMENTED found = try_letters(codes, clumps, *first, end, has_prefix);
    // Once some letter spelled the next codes, the trouble lies further on, and the calls for the
    // rest have already had their chance to divide there.
    if (found != RESEGMENTED::FAILED || has_prefix || !end) return found;
    return divide(codes, clumps, *first, *end);
  }

  std::vector<POLY_STEP*> left_out;  // of the division that was found

 private:
  RESEGMENTED try_letters(std::span<const u16> codes, const DLIST<CLUMP>& clumps, const CLUMP& first, CLUMP* end,
                          bool& has_prefix) {
    i32 most = 0;
    for (const LETTER_REC* letter : first.letters) {
      // A letter that ends at `end` sets the limit: one with more clumps would run past it.
      if (letter->end_clump == end) {
        most = letter->clump_count;
        break;
      }
      most = std::max<i32>(most, letter->clump_count);
    }
    for (const LETTER_REC* letter : first.letters) {
      if (letter->clump_count > most) continue;
      for (const CHOICE* choice : letter->candidates) {
        const bool counts = choice->is_combined() && !choice->test(CHOICE::Dup) && choice->source != CHOICE::WILDCARD &&
                            choice->source != CHOICE::AMBI;
        const int spelled = counts ? choice_codes_equal(*choice, codes) : 0;
        if (spelled == 0) continue;
        has_prefix = true;
        const auto rest = codes.subspan(static_cast<std::size_t>(spelled));
        // With codes a b c and a candidate that spells a b, `spelled` is 2 and the search goes on
        // for c behind this letter. A failure there falls back to the next candidate.
        const RESEGMENTED found = resegment_search(rest, clumps, letter->end_clump, end);
        if (found != RESEGMENTED::FAILED) return found;
      }
    }
    return RESEGMENTED::FAILED;
  }

  // Leaves out the smallest outlines below the longest letter that begins here, then those that are smallest now ...
  RESEGMENTED divide(std::span<const u16> codes, const DLIST<CLUMP>& clumps, const CLUMP& first, const CLUMP& end) {
    // Dirt is measured against the x-height: 30 rows give 30 * 30 / 10 = 90 as the largest area
    // that may go.
    const i32 height = first.baseline - first.x_line, largest_dirt = height * height / 10;
    const DLIST<CLUMP>* list = &clumps;
    const CLUMP *from = &first, *to = &end;
    std::unique_ptr<OWNED_DLIST<CLUMP>> trial;
    while (true) {
      i32 count = 0;
      for (const LETTER_REC* letter : from->letters) count = std::max<i32>(count, letter->clump_count);
      const std::vector<POLY_STEP*> before = outlines_of(*list, *from, *to, count);
      if (before.empty()) return RESEGMENTED::FAILED;
      // Starts one above the limit and stays there when no outline is small enough, which ends the
      // attempt.
      i32 least = largest_dirt + 1;
      for (const POLY_STEP* outline : before) least = std::min(least, std::abs(poly_area_with_children(*outline)));
      if (least > largest_dirt) return RESEGMENTED::FAILED;

      auto next = std::make_unique<OWNED_DLIST<CLUMP>>();
      // `from`, `to` and `list` may still point into the previous trial, so that one must live
      // until the new list is built.
      letters_from_clump_range(*from, count, *to, least, nullptr, *list, *next);
      // The last clump merely closes the list, so three codes need a size of at least four.
      if (next->size() - 1 < std::ssize(codes)) return RESEGMENTED::FAILED;
      for (const CLUMP* clump : *next)
        if (clump != next->back())
          for (LETTER_REC* letter : clump->letters) read(*letter);
      trial = std::move(next);
      list = trial.get(), from = trial->front(), to = trial->back();

      bool has_prefix = false;
      const std::size_t known = left_out.size();
      const RESEGMENTED found = try_letters(codes, *trial, *from, trial->back(), has_prefix);
      if (found != RESEGMENTED::FAILED) {
        // Outlines are compared by address, so the trial clumps must hold the originals. A
        // division nested in this trial has already noted its own losses; this adds what the trial
        // lacks against `clumps`.
        const std::vector<POLY_STEP*> kept = outlines_of(*trial, *from, *to, trial->size());
        for (POLY_STEP* outline : outlines_of(clumps, first, end, clumps.size()))
          if (std::ranges::find(kept, outline) == kept.end()) left_out.push_back(outline);
        return RESEGMENTED::DIVIDED;
      }
      left_out.resize(known);
      if (trial->size() <= 2) return RESEGMENTED::FAILED;
    }
  }

  static std::vector<POLY_STEP*> outlines_of(const DLIST<CLUMP>& clumps, const CLUMP& first, const CLUMP& end,
                                             i32 count) {
    std::vector<POLY_STEP*> outlines;
    for (const CLUMP* clump = &first; clump && clump != &end && count > 0; clump = clumps.get_next(clump), --count)
      outlines.insert(outlines.end(), clump->outlines.begin(), clump->outlines.end());
    return outlines;
  }
  void read(LETTER_REC& letter) const {
    if (!letter.candidates.empty()) return;
    letter_set_flags(letter, LETTER_REC::ZLV_DONE, false);
    lp_classify_letter(readers_.pack, letter, nullptr, readers_.font, readers_.classifiers, readers_.region);
  }

  const PIECE_READERS& readers_;
  i32 steps_left_ = 2000;
};

// --- Cutting at reference boxes ---

bool takes_cut(const I2BOX& box, I2COORD from, I2COORD to) {
  // Strictly inside: a box from 10 to 20 takes an upright cut at 15 but not one at 20, which
  // passes beside it. For upright and level cuts the other direction is not looked at.
  const auto within = [](i32 lo, i32 p, i32 q, i32 hi) { return lo < std::min(p, q) && std::max(p, q) < hi; };
  if (from.x == to.x) return within(box.x0, from.x, to.x, box.x1);
  if (from.y == to.y) return within(box.y0, from.y, to.y, box.y1);
  return box.contains(from) && box.contains(to);
}

// Divides the letter's clumps, none of which the cut goes through, and joins those of each side. The letter of the left
// or upper side, or null when all lie on one.
LETTER_REC* divide_clumps(const LETTER_REC& letter, I2COORD from, I2COORD to, DLIST<CLUMP>& clumps) {
  CLUMP *const first = letter.first_clump, *const end = letter.end_clump;
  std::vector<CLUMP*> left, right, strays;  // strays: of the left side, behind one of the right
  for (CLUMP* clump : LETTER_CLUMPS(letter, clumps)) {
    // The sums are doubled centres, which avoids halves: a box from 10 to 20 has 30, a cut from x
    // 14 to 18 has 32, so the clump is on the left.
    const bool is_left =
        from.y == to.y ? clump->box.y0 + clump->box.y1 <= 2 * from.y : clump->box.x0 + clump->box.x1 <= from.x + to.x;
    (is_left ? left : right).push_back(clump);
    if (is_left && !right.empty()) strays.push_back(clump);
  }
  if (left.empty() || right.empty()) return nullptr;
  // A letter is an unbroken run of clumps, so the order L1 R1 L2 must become L1 L2 R1 before the
  // sides can be joined.
  for (CLUMP* clump : strays) clump_move_before(*clump, *first, end, right.front(), clumps);
  const auto join = [&](CLUMP& start, CLUMP* stop) {
    if (clumps.get_next(&start) == stop) return;
    if (std::unique_ptr<LETTER_REC> whole = letter_free_standing(start, stop, clumps))
      letter_merge_clumps(std::move(whole), clumps);
  };
  // The front clumps are used again after the joins, so merging has to keep the first clump of a
  // run.
  join(*left.front(), right.front());
  join(*right.front(), end);
  return letter_over_clumps(*left.front(), right.front(), clumps);
}

}  // namespace

LETTER_REC* letter_over_clumps(CLUMP& first, CLUMP* end, const DLIST<CLUMP>& clumps) {
  for (LETTER_REC* letter : first.letters)
    if (letter->end_clump == end) return letter;
  return letter_from_clump_range(first, end, clumps);
}

CLUMP* letter_for_box(CLUMP& first, CLUMP* end, std::span<POLY_STEP* const> left_out, POLY_REGN& region) {
  CLUMP* start = &first;
  for (CLUMP* clump = &first; clump && clump != end;) {
    // Kept outlines move to the front in their old order. `dropped` views the tail of the same
    // vector, so it must be used before the erase below.
    const auto dropped = std::ranges::stable_partition(
        clump->outlines, [&](POLY_STEP* outline) { return std::ranges::find(left_out, outline) == left_out.end(); });
    CLUMP* next = region.clumps.get_next(clump);
    if (!dropped.empty()) {
      std::unique_ptr<CLUMP> speck = clump_copy(*clump);
      clump_add_outlines(*speck, dropped);
      letter_for_clump(*speck, nullptr);
      region.reference_clumps.append_at_end(speck.release());
      clump->outlines.erase(dropped.begin(), dropped.end());
      if (clump->outlines.empty()) {
        // The follower now comes from the release, and `start` moves on when the clump that went
        // was the first one.
        next = clump_release(*clump, region, 0);
        if (start == clump) start = next;
      } else {
        clump_add_outlines(*clump, {});
        forget_looks_over(*clump, region.clumps);
      }
    }
    clump = next;
  }
  return start;
}

RESEGMENTED resegment_to_boxes(std::span<const u16> codes, CLUMP*& first, CLUMP* end, const PIECE_READERS& readers) {
  DIVISION_SEARCH search(readers);
  const RESEGMENTED found = search.resegment_search(codes, readers.region.clumps, first, end);
  if (found != RESEGMENTED::DIVIDED) return found;
  // `left_out` is complete only after DIVIDED. Letters that lose their candidates here are read
  // again below, clump by clump, before the scores are grouped.
  first = letter_for_box(*first, end, search.left_out, readers.region);
  for (CLUMP* clump = first; clump && clump != end; clump = readers.region.clumps.get_next(clump)) {
    for (LETTER_REC* letter : clump->letters)
      if (letter->candidates.empty())
        lp_classify_letter(readers.pack, *letter, nullptr, readers.font, readers.classifiers, readers.region);
    lp_group_letter_scores(readers.pack, *clump, readers.region);
  }
  return found;
}

LETTER_REC* pchop_at_reference(LETTER_REC& letter, const XY_BOX& left, const XY_BOX* right, POLY_REGN& region) {
  DLIST<CLUMP>& clumps = region.clumps;
  const std::optional<CHOP_CUT> cut =
      pchop_cut_position(left, right, letter, letter_render_pixels(letter, clumps, {1, 1, 1, 1}));
  if (!cut) return nullptr;
  const I2COORD from = cut->point, to = cut->point + cut->vector;
  for (CLUMP* clump : LETTER_CLUMPS(letter, clumps)) {
    // A single clump is split without this test. Among several, the first one the cut runs through
    // is split and the loop ends there: with A B C and B split into B and B2, the result covers A
    // and B.
    if (letter.clump_count > 1 && !takes_cut(clump->box, from, to)) continue;
    CLUMP* const first = letter.first_clump;
    CLUMP* const beyond = clump_split(*clump, cut->point, cut->vector, clumps);
    return beyond ? letter_over_clumps(*first, beyond, clumps) : nullptr;
  }
  return divide_clumps(letter, from, to, clumps);
}

}  // namespace zenk
