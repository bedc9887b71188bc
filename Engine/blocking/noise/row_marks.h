// Marks that stand alone in their rows: ditto marks, two short strokes below a word which say that the word is meant
// again, the dashes and the few dots of a table's empty cells, and the colons that forms and receipts put into a column
// of their own.
//
// They stand too far apart to make a line, and are too small to be text, so whatever looks for either would lose them
// or part their rows. They wait until the rows of the page are settled.
#pragma once

#include <memory>
#include <vector>

#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/region.h"
#include "Engine/blocking/records/blocking_job.h"

namespace zenk {

class RowMarks {
 public:
  // Takes them out of all regions; ditto marks get their flag. Those that have a cell for themselves stay there. A text
  // of nothing else becomes noise, and leaves the list.
  RowMarks(const BlockingJob& job, std::vector<POLY_REGN*>& texts);
  // Puts them into the lines that they stand level with. Letters have their levels by now.
  void return_to_lines(const std::vector<POLY_REGN*>& texts);

 private:
  POLY_REGN waiting_;  // has their outlines: the regions that these came from may be removed meanwhile
  std::vector<std::unique_ptr<CLUMP>> marks_;
};

}  // namespace zenk
