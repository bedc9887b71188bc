// Prototypes: what the samples of a character have in common that look alike on this page.
//
// A prototype knows where all its samples had ink, and where all had paper; a letter is compared with these two planes
// alone. It also keeps a few samples that differ, for the closer look at those that match best.
#pragma once

#include <cmath>
#include <vector>

#include "Engine/classifiers/amm/glyph_sample.h"
#include "Engine/classifiers/amm/mismatch_count.h"
#include "host/base/types.h"

namespace zenk {

struct AMM_PROTO_SET;
struct AMM_TREE_NODE;

// How large a prototype's samples are, and by how much others may differ.
struct AMM_SIZE {
  f32 width = 0, height = 0;  // as in AMM_SAMPLE
  f32 width_slack = 0, height_slack = 0;

  bool holds(f32 other_width, f32 other_height) const {
    return std::abs(height - other_height) <= height_slack && std::abs(width - other_width) <= width_slack;
  }
};

struct AMM_PROTO {
  enum STATE : u8 {
    OFF,     // goes on learning, but matches nothing
    SHARED,  // a match counts for the characters that look alike, too
    ACTIVE,
  };
  // Set and cleared by the passes over the whole page.
  enum MARK : u8 {
    ALONE = 1,           // all others of its character are far away
    CONFUSED = 2,        // a prototype of another character matches its first sample
    CLEAR = 4,           // none does
    IN_COMPANY = 8,      // another one of its character is near
    LOST_NEIGHBOUR = 16  // one whose nearest it was has been switched off
  };

  AMM_PROTO_SET* set = nullptr;        // owns it
  AMM_TREE_NODE* tree_node = nullptr;  // that it is a member of
  u16 id = 0;                          // from 1 on; candidates carry it as `t`
  STATE state = OFF;
  u8 marks = 0;  // MARK
  u32 font = 0;  // this and the size are those of the first sample
  AMM_SIZE size;
  i32 ink_area = 1;
  i32 sample_count = 0;
  i32 tall_count = 0;  // samples that were one tall stroke
  I2BOX only_letter;   // whose samples are all that it has; empty: it has those of several
  f32 mean_confidence = 0;
  AMM_PHASE phase;
  AMM_BITMAP core, background;   // set where all samples had ink, and where all had paper
  i32 core_count = 0;            // pixels of the core
  i32 uncertain_count = 0;       // pixels in neither plane
  std::vector<AMM_SAMPLE> kept;  // the first one stays first

  // Of the same passes.
  struct NEIGHBOURS {
    AMM_PROTO* like = nullptr;     // nearest one of the same character
    AMM_PROTO* foreign = nullptr;  // one of another character that looks like this one
    i32 like_distance = NO_MATCH, foreign_distance = 0;
  } neighbours;
};

inline bool amm_proto_has_flags(const AMM_PROTO& proto, u32 marks) { return proto.marks & marks; }
inline void amm_proto_set_flags(AMM_PROTO& proto, u32 marks, bool on) {
  proto.marks = static_cast<u8>(on ? proto.marks | marks : proto.marks & ~marks);
}

// Whether a size lies farther outside the range than a letter of the page may.
bool amm_sizes_differ(f32 least, f32 most, f32 size, f32 tolerance);
// Whether the sizes and fonts let the sample be one of the prototype's, or the other one's first sample.
bool amm_proto_size_gate(const AMM_PROTO& proto, const AMM_SAMPLE& sample);
bool amm_proto_pair_gate(const AMM_PROTO& proto, const AMM_PROTO& other);
// Takes the sample in. False, and nothing changes, when its size does not fit.
bool amm_proto_add_sample(AMM_PROTO& proto, AMM_SAMPLE sample, const AMM_GLYPH& glyph);
// Takes in what the samples of the other one have in common, and how many they are. False when the sizes do not fit.
bool amm_proto_merge(AMM_PROTO& target, const AMM_PROTO& other);

// Whether the prototype knows nothing but the sample's own letter, which may have been misread: what was learned from a
// letter must not confirm it.
inline bool amm_proto_is_own(const AMM_PROTO& proto, const AMM_SAMPLE& sample) {
  return amm_same_letter(proto.only_letter, sample.box);
}

// Distances are mismatches by the size of the character: below 1 a letter may be the same, NO_MATCH when it cannot be.
f32 amm_proto_weight(const AMM_PROTO& proto);  // of one mismatch
f32 amm_proto_distance_within(const AMM_PROTO& proto, const AMM_SAMPLE& sample, f32 limit);
inline f32 amm_proto_distance(const AMM_PROTO& proto, const AMM_SAMPLE& sample) {
  return amm_proto_distance_within(proto, sample, NO_MATCH);
}
// The same as if the prototype had many samples, for learning.
f32 amm_proto_distance_unbounded(const AMM_PROTO& proto, const AMM_SAMPLE& sample, f32 limit = NO_MATCH);
f32 amm_proto_pair_distance(const AMM_PROTO& proto, const AMM_PROTO& other);
// Mismatches to the nearest sample of another letter that was kept; `limit` when there are as many or more.
i32 amm_proto_nearest_sample(const AMM_PROTO& proto, const AMM_SAMPLE& sample, i32 limit = NO_MATCH);

}  // namespace zenk
