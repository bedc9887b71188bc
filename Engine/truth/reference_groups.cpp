// make_pxy_groups: the letters that reference boxes ask for.
#include <algorithm>
#include <cstdlib>

#include "Core/ocrclass/characters/character_codes.h"
#include "Core/ocrclass/letters/letter_operations.h"
#include "Core/ocrclass/places/box_grid.h"
#include "Core/ocrclass/records/engine_state.h"
#include "Core/ocrclass/records/word_lattice.h"
#include "Engine/chop/search/resegmentation.h"
#include "Engine/classifiers/modules/reference_boxes.h"
#include "Engine/truth/postcore.h"
#include "Engine/truth/texts/marked_letters.h"
#include "host/base/log.h"

namespace zenk {

namespace {

constexpr u16 SPACING = 3;  // the bits of XY_SPACING

struct GROUP {
  LETTER_REC* letter = nullptr;
  const XY_BOX* reference = nullptr;  // the one that it begins with
};

class REFERENCE_GROUPS {
 public:
  REFERENCE_GROUPS(POLY_REGN& region, PXY_MODE mode) : region_(region), mode_(mode) {}

  void run() {
    LETTER_REC* space = nullptr;  // before the group
    for (CLUMP* clump = region_.clumps.front(); clump && !engine_state().cancelled();) {
      CLUMP* const next = region_.clumps.get_next(clump);
      if (clump_space_kind(*clump)) {
        space = clump->letters.front();
        if (space && !next) letter_set_flags(*space, LETTER_REC::MATCHED);
        clump = next;
        continue;
      }
      GROUP group = match_group(*clump);
      if (!group.letter) group = cut_group(*clump);
      if (space && group.letter && group.reference->spacing & SPACING &&
          letter_test_flags(*group.letter, LETTER_REC::MATCHED))
        letter_set_flags(*space, LETTER_REC::MATCHED);
      clump = group.letter ? group.letter->end_clump : region_.clumps.get_next(clump);
    }
  }

 private:
  // Characters that both the truth and a letter write as several codes: a letter that says what two boxes say one after
  // the other needs no cut.
  GROUP match_group(const CLUMP& clump) const {
    const std::vector<const XY_BOX*> references = reference_grid().overlapping(clump.box);
    for (LETTER_REC* letter : clump.letters)
      for (const CHOICE* choice : letter->candidates) {
        if (choice->count < 2 || choice->is_combined() || choice->source == CHOICE::GTRUTH) continue;
        if (!is_spelt_by(*choice, letter->box, references)) continue;
        const CHOICE codes = *choice;
        letter_set_flags(*letter, LETTER_REC::MATCHED);
        if (mode_ == PXY_MODE::MARK) set_reference_candidate(*letter, choice_codes(codes));
        return {letter, references.front()};
      }
    return {};
  }
  // Whether the boxes cover the letter from end to end, and have its codes.
  static bool is_spelt_by(const CHOICE& choice, const I2BOX& letter, const std::vector<const XY_BOX*>& references) {
    constexpr i32 MARGIN = 2;
    std::vector<u16> codes;
    I2BOX covered;
    for (const XY_BOX* reference : references) {
      CHOICE truth;
      char_code_to_choice(reference->code, truth);
      codes.insert(codes.end(), truth.codes.begin(), truth.codes.begin() + truth.count);
      covered |= grid_box(*reference);
    }
    return std::ranges::equal(choice_codes(choice), codes) && std::abs(covered.x0 - letter.x0) <= MARGIN &&
           std::abs(covered.x1 - letter.x1) <= MARGIN;
  }

  // Joins the clumps below the box that this one lies in, and cuts off what belongs to others.
  GROUP cut_group(CLUMP& clump) {
    const XY_BOX* reference = grid_neighbours(reference_grid(), clump.box).first;
    if (!reference) {
      if (LETTER_REC* letter = letter_first_main(clump.letters); letter && mode_ == PXY_MODE::MARK)
        choice_for_code(letter->candidates, CODE_NULL, NO_SCORE, CHOICE::GTRUTH);
      return {};
    }
    const I2BOX box = grid_box(*reference);
    CLUMP* end = region_.clumps.get_next(&clump);
    while (end && !clump_space_kind(*end) && box.h_overlap(end->box) > 0 && box.v_overlap(end->box) > 0 &&
           end->box.x0 + end->box.x1 < 2 * box.x1)
      end = region_.clumps.get_next(end);
    LETTER_REC* letter = letter_over_clumps(clump, end, region_.clumps);
    if (!letter) return {};
    if (letter->candidates.empty()) letter_set_flags(*letter, LETTER_REC::REFERENCE);
    for (int cuts = 0; cuts < MOST_CUTS; ++cuts) {
      const GRID_MATCH<const XY_BOX> match = grid_neighbours(reference_grid(), letter->box);
      if (!match.first) break;
      reference = match.first;
      LETTER_REC* piece = pchop_at_reference(*letter, *match.first, match.second, region_);
      if (!piece) break;
      letter = piece;
      letter_set_flags(*letter, LETTER_REC::REFERENCE);
    }
    if (mode_ == PXY_MODE::MARK)
      refbox_mark_match(*letter, reference, letter->candidates);
    else
      refbox_match(*letter, reference);
    return {letter, reference};
  }

  static constexpr i32 NO_SCORE = 127;
  static constexpr int MOST_CUTS = 20;  // of one group: each makes it smaller
  POLY_REGN& region_;
  const PXY_MODE mode_;
};

// Cuts may have put clumps before a word that belong to it.
void start_words_at_spaces(POLY_REGN& region) {
  for (WORD_REC* word : region.words)
    while (word->first_clump && word->first_clump != word->end_clump) {
      CLUMP* before = region.clumps.get_prev(word->first_clump);
      if (!before || clump_space_kind(*before)) break;
      word->first_clump = before;
    }
}

}  // namespace

void make_pxy_groups(PAGE_REGIONS& regions, PXY_MODE mode) {
  if (!grid_is_built(reference_grid())) {
    global_log.logger("Warning:running make_pxy groups with no pxy data!\n");
    return;
  }
  for (POLY_REGN* region : regions) {
    forget_readings(*region);
    REFERENCE_GROUPS(*region, mode).run();
    start_words_at_spaces(*region);
  }
  // The page's zones may still name the region, so it lives on in the tree.
  std::erase_if(regions, [](const POLY_REGN* region) {
    const WORD_REC* first = region->words.front();
    return !first || !first->first_clump;
  });
}

}  // namespace zenk
