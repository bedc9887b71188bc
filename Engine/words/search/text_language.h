// Which of the page's languages its text is written in.
//
// One dictionary at a time reads best: with several, a misread word of one language is often a word of another. Words
// that stand in the list of one language alone tell which it is.
#pragma once

#include <span>

namespace zenk {

class DICT_MGR;
struct POLY_REGN;

// Settles the regions that have no language yet, by their chosen words. What is too short to tell goes with the page;
// a region of several languages stays without one. `dictionaries` look words up in the lists of all languages.
void settle_text_languages(std::span<POLY_REGN* const> regions, const DICT_MGR& dictionaries);

}  // namespace zenk
