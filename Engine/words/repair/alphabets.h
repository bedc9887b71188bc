// On Greek and Cyrillic pages: the alphabet of the words as they were chosen.
#pragma once

#include <span>

namespace zenk {

class PFSM_FACTORY;
struct POLY_REGN;

// While a word was read its letters were cut in trial, and the pieces may have told another alphabet. That happens
// on scans; drawn pages come out the same without this.
void settle_alphabets(std::span<POLY_REGN* const> regions, PFSM_FACTORY& dictionary);

// The number sign of Cyrillic text comes as an "N" and what its raised "o" looks like with the bar below,
// on nearly every page that has one.
void settle_number_signs(std::span<POLY_REGN* const> regions);

}  // namespace zenk
