/*
 * Sums up prototypes in the nodes of a tree, so that a letter can be compared with a whole branch
 * at once. A node holds the range of sizes below it, the pixels on which all agree, a mean phase
 * and the smallest weight of a mismatch. What is added to a node goes to its ancestors as well,
 * and a prototype that learns later narrows the planes along the same way. Nodes own their
 * children but not the prototypes, which must outlive them, as the destructor writes to them.
 */
#include "Engine/classifiers/amm/prototype_tree.h"

#include <algorithm>
#include <utility>

#include "Engine/classifiers/amm/prototype.h"
#include "thresholds/amm_thresholds.h"

namespace zenk {

namespace {

AMM_TREE_NODE::SUMMARY summary_of(const AMM_PROTO& proto) {
  return {proto.sample_count,
          proto.size.width,
          proto.size.width,
          proto.size.height,
          proto.size.height,
          {proto.phase.x, proto.phase.y_fraction},
          proto.core,
          proto.background,
          amm_proto_weight(proto),
          &proto};
}

void intersect_planes(AMM_TREE_NODE::SUMMARY& all, const AMM_BITMAP& core, const AMM_BITMAP& background) {
  constexpr u32 NO_INK = 0;
  amm_plane_intersect(all.core, 0, core, NO_INK);
  amm_plane_intersect(all.background, 0, background);
}

void add(AMM_TREE_NODE::SUMMARY& all, const AMM_TREE_NODE::SUMMARY& one) {
  // A count of 0 marks a summary that is still empty. Its other fields must not enter the minima
  // or the planes, so the first one is taken whole.
  if (all.sample_count == 0) {
    all = one;
    return;
  }
  all.least_width = std::min(all.least_width, one.least_width);
  all.most_width = std::max(all.most_width, one.most_width);
  all.least_height = std::min(all.least_height, one.least_height);
  all.most_height = std::max(all.most_height, one.most_height);
  if (one.best_weight < all.best_weight) {
    all.best_weight = one.best_weight;
    all.representative = one.representative;
  }
  // Samples weigh alike: 10 at 0.1 and 30 at 0.3 give 0.25. The count may rise only after the
  // means, which need the old one.
  const f32 before = static_cast<f32>(all.sample_count), more = static_cast<f32>(one.sample_count);
  all.phase.x = (more * one.phase.x + before * all.phase.x) / (more + before);
  all.phase.y_fraction = (more * one.phase.y_fraction + before * all.phase.y_fraction) / (more + before);
  all.sample_count += one.sample_count;
  intersect_planes(all, one.core, one.background);
}

void add_upwards(AMM_TREE_NODE* node, const AMM_TREE_NODE::SUMMARY& one) {
  if (one.sample_count == 0) return;
  for (; node; node = node->parent) add(node->all, one);
}

}  // namespace

AMM_TREE_NODE::~AMM_TREE_NODE() {
  for (AMM_PROTO* member : members) member->tree_node = nullptr;
}

std::unique_ptr<AMM_TREE_NODE> amm_tree_node_init_with(std::span<AMM_PROTO* const> members,
                                                       std::vector<std::unique_ptr<AMM_TREE_NODE>> children) {
  auto node = std::make_unique<AMM_TREE_NODE>();
  for (AMM_PROTO* member : members) amm_tree_node_add_proto(*node, *member);
  for (auto& child : children) amm_tree_node_add_child(*node, std::move(child));
  return node;
}

void amm_tree_node_add_proto(AMM_TREE_NODE& node, AMM_PROTO& proto) {
  add_upwards(&node, summary_of(proto));
  proto.tree_node = &node;
  node.members.push_back(&proto);
}

void amm_tree_node_add_child(AMM_TREE_NODE& node, std::unique_ptr<AMM_TREE_NODE> child) {
  add_upwards(&node, child->all);
  child->parent = &node;
  node.children.push_back(std::move(child));
}

void amm_tree_refresh_best(AMM_TREE_NODE& node, const AMM_PROTO& proto) {
  for (AMM_TREE_NODE* at = &node; at; at = at->parent) {
    intersect_planes(at->all, proto.core, proto.background);
    // Learning adds samples and takes pixels from the planes, and neither lowers a weight. So the
    // smallest can change only where this prototype gave it.
    if (at->all.representative == &proto) amm_tree_node_best(*at);
  }
}

// The nodes below are right already: who changes one goes upwards from there.
f32 amm_tree_node_best(AMM_TREE_NODE& node) {
  AMM_TREE_NODE::SUMMARY& all = node.all;
  all.representative = nullptr;
  const auto compare = [&all](f32 weight, const AMM_PROTO* proto) {
    // The first one is taken whatever best_weight still holds from before.
    if (all.representative && weight >= all.best_weight) return;
    all.best_weight = weight;
    all.representative = proto;
  };
  for (const AMM_PROTO* member : node.members) compare(amm_proto_weight(*member), member);
  for (const auto& child : node.children) compare(child->all.best_weight, child->all.representative);
  return all.best_weight;
}

bool amm_tree_node_size_gate(const AMM_TREE_NODE& node, const AMM_SAMPLE& sample) {
  const AMM_TREE_NODE::SUMMARY& all = node.all;
  return !amm_sizes_differ(all.least_height, all.most_height, sample.height, amm_height_tolerance) &&
         !amm_sizes_differ(all.least_width, all.most_width, sample.width, amm_width_tolerance);
}

f32 amm_tree_node_distance(const AMM_TREE_NODE& node, const AMM_SAMPLE& sample, f32 limit) {
  const AMM_TREE_NODE::SUMMARY& all = node.all;
  if (all.sample_count == 0 || !amm_tree_node_size_gate(node, sample)) return NO_MATCH;
  // The summary has no mean centroid_y, so y_fraction is given twice.
  const AMM_PHASE phase{all.phase.x, all.phase.y_fraction, all.phase.y_fraction};
  // One more than the limit allows: 1 at a weight of 0.03 gives 33 + 1, and 34 * 0.03 = 1.02 is
  // past it.
  const i32 most = static_cast<i32>(std::min(limit / all.best_weight, 1e6f)) + 1;
  return static_cast<f32>(amm_mismatch_count(sample, all.core, all.background, phase, most)) * all.best_weight;
}

}  // namespace zenk
