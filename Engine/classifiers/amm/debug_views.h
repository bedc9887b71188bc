// What the developer may look at while amm works: its prototypes, how letters lie on them, and their tree.
//
// Nothing shows unless debug windows are switched on, and an option of the model or a traced class asks for it.
#pragma once

#include <array>

#include "Engine/classifiers/amm/prototype_set.h"
#include "host/base/geometry.h"
#include "host/image/image.h"

namespace zenk {

class INT_THRESHOLD;

// --- While letters are learned and found ---

void amm_log_proto(const AMM_PROTO& proto);
// A letter that the set learns, and the prototype that takes it; null: a new one.
void amm_show_learning(const AMM_MODEL& model, const AMM_PROTO_SET& set, const AMM_SAMPLE& sample,
                       const AMM_PROTO* taker);
// A letter that was looked for in the set, and its match or null.
void amm_show_search(const AMM_MODEL& model, const AMM_PROTO_SET& set, const AMM_SAMPLE& sample,
                     const AMM_PROTO* match);
void amm_show_alignments(const AMM_PROTO& proto, const AMM_SAMPLE& sample);  // all four
void amm_show_shift(const AMM_PROTO& proto, const AMM_SAMPLE& sample, i32 number, const AMM_ALIGNMENT& alignment);

// --- Prototypes ---

void amm_show_proto_callback(INT_THRESHOLD* number);  // shows the prototype when the number changes
void amm_show_prototypes();                           // all that the page has taught, a row for each character
void amm_show_tree();                                 // of the model, when it has one
void amm_tree_view(const AMM_TREE_NODE& root);
i32 amm_tree_width(const AMM_TREE_NODE& node);  // pixels that its drawing takes

// --- Their pictures ---

PIXELS amm_bitmap_to_pixels(const AMM_BITMAP& bitmap);  // with the margins of its rows
inline PIXELS amm_sample_to_pixels(const AMM_SAMPLE& sample) { return amm_bitmap_to_pixels(sample.first); }
// In grey: sure ink, what may be either, sure paper.
PIXELS amm_proto_to_pixels(const AMM_PROTO& proto);
PIXELS amm_proto_images_to_pixels(const AMM_PROTO& proto);  // its middle, at half the size

// The middle of a bitmap, 16 by 16 bits; each stands for four pixels and is set when all of them are, or any.
using AMM_THUMBNAIL = std::array<u8, 32>;
AMM_THUMBNAIL amm_bitmap_thumbnail(const AMM_BITMAP& bitmap, u8 outside, bool all);

// The colour of a pixel that is set or not in one, two or three planes.
RGB8 amm_bits_to_rgb(bool set);
RGB8 amm_planes_to_rgb(bool first, bool second);
RGB8 amm_three_planes_to_rgb(bool first, bool second, bool third);
// A sample on a prototype: red and blue is what differs.
CImage amm_overlay_rgb(const AMM_PROTO& proto, i32 t, const AMM_BITMAP& sample);

}  // namespace zenk
