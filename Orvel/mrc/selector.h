// The selector: which pixels of a page are text and rules. They make the foreground, all others the background.
#pragma once

#include <span>

#include "Core/ocrclass/records/outline_node.h"
#include "Orvel/mrc/layer_state.h"

namespace zenk {

// Makes the black and white image of a page that has none, smoothly where the host wants it: noise leaves no specks.
RECERR make_bw_image(CPage& page);

// What tells text from the rest.
enum class SELECTOR_SOURCE {
  FILE,       // of a drawn page: its text is an image of its own, and the file tells of its rules and pictures
  BLOCKS,     // those of the page's context
  OUTLINES,   // an analysis of the ink alone
  OCR_IMAGE,  // the page's zones
  LETTERS,    // what was read
};

// The best one that a page offers. BLOCKS also for one that is still to be parsed.
SELECTOR_SOURCE selector_source(CPage& page);

// Fills the state's selector, and tells where text and pictures stand. Letters of light text on dark ground are ink,
// too. ERR_NOTHING_READ without zones where these or the letters are to tell it.
RECERR mrc_make_selector(LAYER_STATE& state, SELECTOR_SOURCE source);

// Hangs the outlines of a 1-bit image into the tree; rules are marked.
void trace_with_lines(const CImage& image, POLY_LIST& tree);

// Adds full stops and other small marks between letters that are too faint to count as ink: the small picture of the
// paper would lose them. On paper that is full of such marks they mean nothing, and stay where they are.
RECERR add_faint_marks(LAYER_STATE& state, const CImage& paper);

// Adds the drawings, signatures and stamps between text and pictures: ink that no block of text holds.
RECERR add_line_art(LAYER_STATE& state, std::span<const std::vector<tagRECT>> pictures);

}  // namespace zenk
