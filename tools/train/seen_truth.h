// What truly stands on a drawn page where the engine sees a letter.
//
// Boxes tell little where letters touch or lean over each other, so the ink itself is asked: each pixel of the page
// knows its letter, and the outlines of the engine's letter run along these pixels.
#pragma once

#include <string>
#include <vector>

#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/word_reading.h"
#include "drawn/drawn_page.h"
#include "host/base/types.h"

namespace zenk::train {

// Typographic quotation marks as plain ones: the engine may read either, and which one stood there is told by the text.
std::u16string with_plain_quotes(std::u16string text);

class PageTruth {
 public:
  explicit PageTruth(const drawn::Drawing& drawing);

  struct Ink {
    std::vector<i32> letters;  // of the drawing, in reading order, of which more than a trace is there
    bool is_whole = false;     // none of them lacks a part
  };
  Ink ink_of(const LETTER_REC& letter) const;
  Ink ink_of(const WORD_CHOICE& reading) const;
  std::u16string text_of(const Ink& ink) const;  // with plain quotes; empty for dirt and parts of letters

 private:
  const drawn::Drawing& drawing_;
  i32 width_, height_;
  std::vector<u16> owners_;  // of each pixel: the letter's number + 1, 0 none
};

}  // namespace zenk::train
