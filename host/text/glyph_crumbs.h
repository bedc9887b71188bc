// A glyph without the crumbs around it: specks of dirt, and what a cut has left of a neighbour.
#pragma once

#include <vector>

#include "host/text/letter_network.h"

namespace zenk {

class CleanGlyph {
 public:
  // Drops each piece of ink that is small against the whole. Dots and accents are not.
  explicit CleanGlyph(const LetterImage& glyph);

  bool had_crumbs() const { return !rows_.empty(); }
  const LetterImage& image() const { return image_; }  // only when there were any; good as long as this lives

  CleanGlyph(const CleanGlyph&) = delete;
  CleanGlyph& operator=(const CleanGlyph&) = delete;

 private:
  std::vector<u8> rows_;
  LetterImage image_;
};

}  // namespace zenk
