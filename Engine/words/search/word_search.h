// Reads a word as the dictionaries know it.
//
// A search over the letters that begin at each clump and their combined candidates, cheapest path first, that follows
// only what a word machine accepts. Each accepted path becomes a reading. Its work is bounded whatever the letters look
// like: words of 50 clumps and more are not searched, and no search makes more than about a thousand steps.
#pragma once

#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/word_reading.h"
#include "Engine/words/records/search_records.h"
#include "host/base/types.h"
#include "host/text/word_machines.h"

namespace zenk {

struct LangPack;
struct PIECE_READERS;
class WORD_STEPS;

struct WORD_SEARCH_MODE {
  // Anything spelled like a word, instead of the words of the dictionaries. The surest is found, not all others.
  bool alphabetic = false;
  bool restricted = false;  // of each letter only the first candidate that fits, and the look-alikes of 1 and 0
  // Letters that may be read as another number of characters, as "1>0 2>1": one dropped, two read as one. Empty: none.
  const char* transitions = "";
  const PIECE_READERS* readers = nullptr;  // cut letters anew where a transition asks for it; null: none is cut
};

// Searches the clumps from `start` up to `end` and puts the readings into their places in the list: by falling score.
SEARCH_SUMMARY word_search_run(const LangPack& pack, CLUMP& start, CLUMP& end, const WORD_SEARCH_MODE& mode,
                               POLY_REGN& region, PFSM_FACTORY& dictionary, READING_LIST& readings);
// The same for who searches a word more than once.
SEARCH_SUMMARY word_search_run(const LangPack& pack, const WORD_STEPS& word, const WORD_SEARCH_MODE& mode,
                               const POLY_REGN& region, PFSM_FACTORY& dictionary, READING_LIST& readings);

}  // namespace zenk
