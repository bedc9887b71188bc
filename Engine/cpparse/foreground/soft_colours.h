// Colours of words in coarse scans.
//
// Such a scan is packed so that colours are softer than letters. What most words have is black, with the tone that the
// scan gives it; words that differ from that in tone are coloured, however grey their strokes seem.
#pragma once

#include <span>

#include "Engine/cpparse/foreground/printed_items.h"

namespace zenk {

// Goes by PrintedItem::smeared, and sets the text's colour where that is none of the greys.
void find_soft_colours(std::span<PrintedItem> words);

}  // namespace zenk
