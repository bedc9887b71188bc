// Copies of clumps with their outlines and letters, to try a segmentation.
#include <cstdlib>

#include "Core/ocrclass/outlines/chop_lists.h"
#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/letter.h"

namespace zenk {

namespace {

// The copies begin at the new clump, which takes them into its own letter list.
void copy_letters(const CLUMP& from, CLUMP& to) {
  for (const LETTER_REC* letter : from.letters) {
    std::unique_ptr<LETTER_REC> copy = letter_copy(*letter);
    copy->first_clump = &to;
    to.letters.append_at_end(copy.release());
  }
}

}  // namespace

// The new outlines are entered in `nodes`, and the clone's outline list merely points at them.
// They have no parent until someone gives them one.
std::unique_ptr<CLUMP> clump_clone(const CLUMP& clump, DLIST<POLY_BASE>& nodes) {
  clump_check_chops(clump);
  std::unique_ptr<CLUMP> copy = clump_copy(clump);
  copy->line_link = nullptr;
  for (POLY_STEP* outline : clump.outlines) {
    std::unique_ptr<POLY_STEP> own = outline_copy(*outline);
    // Copying ties the chops of an outline to those of its copy; the original is released before
    // the next outline is copied.
    outline_chops_unlink(*outline);
    own->parent = nullptr;
    copy->outlines.push_back(own.get());
    nodes.append_at_end(own.release());
  }
  copy_letters(clump, *copy);
  clump_check_chops(*copy);
  return copy;
}

// Unlike clump_clone this copies no outlines: the result points at those of the clump and must not
// be used after they are gone. An outline stays when its area, with its children and whatever the
// sign, is above the limit: at a limit of 10, an area of -11 stays and 10 goes.
std::unique_ptr<CLUMP> clump_clone_without_small(const CLUMP& clump, const POLY_STEP* excluded, i32 area_limit) {
  std::unique_ptr<CLUMP> copy = clump_copy(clump);
  copy->line_link = nullptr;
  std::vector<POLY_STEP*> kept;
  for (POLY_STEP* outline : clump.outlines)
    if (outline != excluded && std::abs(poly_area_with_children(*outline)) > area_limit) kept.push_back(outline);
  copy->outlines_left_out = kept.size() < clump.outlines.size();
  clump_add_outlines(*copy, kept);
  copy_letters(clump, *copy);
  return copy;
}

void clump_check_chops(const CLUMP& clump) {
  for (const POLY_STEP* outline : clump.outlines) check_outline_chops(*outline);
}

}  // namespace zenk
