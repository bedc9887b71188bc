// Draws outlines into a debug window.
#pragma once

#include "host/base/types.h"

namespace zenk {

class MANWIN;
struct CLUMP;
struct POLY_BASE;
struct POLY_VECT;

void display_outline(const POLY_BASE& node, MANWIN& window, i32 colour);  // a chain or polygon, else nothing
void display_outline_steps(const POLY_VECT& polygon, MANWIN& window, i32 colour);
void display_outline_tree(const POLY_BASE& node, MANWIN& window, i32 colour);  // with all that lies below it
// The same with the next colour for each level down.
void display_outline_tree_by_depth(const POLY_BASE& node, MANWIN& window, i32 colour);
void display_outlines(const CLUMP& clump, MANWIN& window, i32 colour);

}  // namespace zenk
