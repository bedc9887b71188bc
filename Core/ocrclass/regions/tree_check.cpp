#include "Core/ocrclass/regions/tree_check.h"

#ifndef NDEBUG

#include <algorithm>
#include <cstdio>
#include <cstdlib>

#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/letter.h"

namespace zenk {

namespace {

void require(bool holds, const char* stage, const char* what, const I2BOX& box) {
  if (holds) return;
  std::fprintf(stderr, "after \"%s\": %s, at (%d, %d)-(%d, %d)\n", stage, what, box.x0, box.y0, box.x1, box.y1);
  std::abort();
}

void check_letters(const CLUMP& clump, const char* stage) {
  for (const LETTER_REC* letter : clump.letters) {
    require(letter->first_clump == &clump, stage, "a letter begins at another clump than the one that owns it",
            letter->box);
    if (!letter->ends_listed) continue;
    const std::vector<LETTER_REC*>& ending = letter->end_clump->ending_letters;
    require(std::find(ending.begin(), ending.end(), letter) != ending.end(), stage,
            "a letter's end clump does not know it", letter->box);
  }
  for (const LETTER_REC* letter : clump.ending_letters)
    require(clump.ending_borrowed || letter->end_clump == &clump, stage, "a clump lists a letter that ends elsewhere",
            clump.box);
}

}  // namespace

void check_region(const POLY_REGN& region, const char* stage) {
  for (const CLUMP* clump : region.clumps) {
    for (const POLY_STEP* outline : clump->outlines)
      require(outline != nullptr, stage, "a clump has lost an outline", clump->box);
    check_letters(*clump, stage);
  }
}

void check_outline_tree(const DLIST<POLY_BASE>& tree, const char* stage) {
  for (const POLY_BASE* top : tree) {
    require(!top->parent, stage, "a top node has a parent", top->box);
    poly_tree_visit(*top, [&](const POLY_BASE& node) {
      for (const POLY_BASE* child : node.children)
        require(child->parent == &node, stage, "a node stands below another one than its parent", child->box);
      if (const POLY_REGN* region = as_region(&node)) check_region(*region, stage);
    });
  }
}

}  // namespace zenk

#endif
