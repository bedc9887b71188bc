// Dirt between the words of typewriting.
//
// A machine prints all its marks alike, and each in a cell of its own. What stands in the blank cell between two words
// and has far less ink than the text's full stops is dirt, also where it reaches into the column of a letter.
#pragma once

#include "Core/ocrclass/records/region.h"
#include "host/base/types.h"

namespace zenk {

struct CLUMP;

class TYPED_MARKS {
 public:
  // The region's clumps are read, and know their lines.
  explicit TYPED_MARKS(const POLY_REGN& region);
  // Whether the clump, of a line of fixed pitch, is dirt in a blank cell.
  bool is_dirt(const CLUMP& clump) const;
  // Whether it is an apostrophe there. These have less ink than any other mark, but are what dirt seldom is: upright
  // strokes at the height of the capitals.
  bool is_apostrophe(const CLUMP& clump) const;

 private:
  bool is_written_above(const CLUMP& clump) const;
  const CLUMP* neighbour(const CLUMP& clump, bool after) const;

  const POLY_REGN& region_;
  f32 least_ink_;  // of a mark, in squared x-heights
};

}  // namespace zenk
