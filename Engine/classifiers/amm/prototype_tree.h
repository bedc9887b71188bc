// A tree over the prototypes of a page, to leave out many with one comparison.
//
// A node knows what all prototypes below it have in common. A letter differs from that in no more pixels than from any
// of them: when the node is too far away, so are they all.
#pragma once

#include <memory>
#include <span>
#include <vector>

#include "Engine/classifiers/amm/glyph_sample.h"
#include "Engine/classifiers/amm/mismatch_count.h"
#include "host/base/types.h"

namespace zenk {

struct AMM_PROTO;

struct AMM_TREE_NODE {
  // Of a prototype, or of all below a node.
  struct SUMMARY {
    i32 sample_count = 0;
    f32 least_width = 0, most_width = 0, least_height = 0, most_height = 0;
    AMM_PHASE phase;                            // mean over the samples; without a centroid
    AMM_BITMAP core, background;                // set where all have ink, and where all have paper
    f32 best_weight = 0;                        // the smallest one
    const AMM_PROTO* representative = nullptr;  // the prototype that has it
  };

  SUMMARY all;
  AMM_TREE_NODE* parent = nullptr;
  std::vector<std::unique_ptr<AMM_TREE_NODE>> children;
  std::vector<AMM_PROTO*> members;  // each names the node as its own

  AMM_TREE_NODE() = default;
  AMM_TREE_NODE(const AMM_TREE_NODE&) = delete;
  AMM_TREE_NODE& operator=(const AMM_TREE_NODE&) = delete;
  ~AMM_TREE_NODE();  // the prototypes stay with their sets
};

std::unique_ptr<AMM_TREE_NODE> amm_tree_node_init_with(std::span<AMM_PROTO* const> members,
                                                       std::vector<std::unique_ptr<AMM_TREE_NODE>> children = {});
// Both also tell all nodes above.
void amm_tree_node_add_proto(AMM_TREE_NODE& node, AMM_PROTO& proto);
void amm_tree_node_add_child(AMM_TREE_NODE& node, std::unique_ptr<AMM_TREE_NODE> child);
// The prototype, a member of the node, has learned: its planes are smaller now, and its weight is another one.
void amm_tree_refresh_best(AMM_TREE_NODE& node, const AMM_PROTO& proto);
f32 amm_tree_node_best(AMM_TREE_NODE& node);  // finds the best weight anew, and its prototype

// Whether some prototype below the node may have the sample's size.
bool amm_tree_node_size_gate(const AMM_TREE_NODE& node, const AMM_SAMPLE& sample);
// No prototype below the node is nearer to the sample than this. NO_MATCH when none fits.
f32 amm_tree_node_distance(const AMM_TREE_NODE& node, const AMM_SAMPLE& sample, f32 limit);

}  // namespace zenk
