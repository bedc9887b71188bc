// Between the rounds over a page: forgets prototypes that were learned from misread letters.
//
// One that is switched off stays, and goes on learning, but nothing matches it any more.
#pragma once

#include "host/base/types.h"

namespace zenk {

// Those that look more like another character than like the better known forms of their own. How many.
i32 amm_prune_confusions();
// Those that stand alone in their character and were learned from unsure letters. How many.
// Off by default: `amm_remove_ambigs` asks for it.
i32 amm_remove_ambiguous();

// Whether the prototype is an 'i' whose samples were mostly strokes without a dot, as tall as capitals.
bool amm_i_is_tall(u32 id);

// Makes a tree of all prototypes, in place of the last one. It grows from pairs that are each other's nearest.
// For developers: `amm_use_tree` asks for it.
void amm_tree_build();

}  // namespace zenk
