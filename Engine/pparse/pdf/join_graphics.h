// A figure of a drawn page comes in many pieces: drawings, boxes around them, rules above them, fills that overlap.
// These passes make one region of each figure.
#pragma once

#include "Engine/pparse/pdf/region_moves.h"

namespace zenk {

// Joins drawings and boxes without text that lie close together, gives them the rules that belong to them, and boxes
// the frames that rules draw around them.
void join_graphics(POLY_LIST& tree);
// Joins drawings that overlap, and then those that lie inside others.
void join_overlapping_graphics(POLY_LIST& tree);
void join_nested_graphics(POLY_LIST& tree);
// A low, wide drawing of a few marks is a dashed or dotted rule.
void make_rules_of_strips(POLY_LIST& tree);

}  // namespace zenk
