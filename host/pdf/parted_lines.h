// Lines of a PDF page that lie in several zones.
//
// The entries of a contents page stand far from their numbers, and the cells of a table without rules far from each
// other: by the picture alone they may be columns. The file tells: it sets such a line in one go, and columns one after
// the other.
#pragma once

#include <span>
#include <vector>

#include "host/base/geometry.h"
#include "host/page/page.h"
#include "host/page/pdf_info.h"

namespace zenk {

// The word as its line runs: `from` and `to` along it, `base` across it, growing towards the next line.
struct PDF_WORD {
  std::size_t first = 0, end = 0;  // of the file's letters
  tagRECT box;
  int quarter = 0;  // its line runs to the right, up, to the left, down
  f32 from = 0, to = 0, base = 0, size = 0;
  bool behind_space = false;
  static constexpr f32 CAPITAL = 0.7f;  // how high capitals are, of the type's size
  f32 top() const { return base - CAPITAL * size; }
  f32 middle() const { return base - CAPITAL / 2 * size; }
};

// Gives each line that was cut between two words to one zone, and makes one zone of those whose lines go on in each
// other. `zones` has the zone of each word, and is kept right.
void join_parted_lines(const std::vector<PDF_WORD>& words, std::span<const PDF_LETTER> letters, std::vector<u16>& zones,
                       CPage& page);

}  // namespace zenk
