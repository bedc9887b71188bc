// The tree grows from pairs of prototypes that are each other's nearest. Each round gives every cluster the free
// prototype that is nearest to one of its members; when no cluster finds one, the next nearest pair starts another.
#include <algorithm>
#include <memory>
#include <vector>

#include "Engine/classifiers/amm/page_passes.h"
#include "Engine/classifiers/amm/prototype_set.h"
#include "thresholds/amm_thresholds.h"

namespace zenk {

namespace {

struct CLUSTER;

struct LEAF {
  AMM_PROTO* proto;
  LEAF* nearest = nullptr;     // null: none within the match limit
  i32 distance = 0;            // to it
  CLUSTER* cluster = nullptr;  // null: still free
};

struct CLUSTER {
  std::unique_ptr<AMM_TREE_NODE> node = std::make_unique<AMM_TREE_NODE>();
  CLUSTER* continued = nullptr;  // where its next members go, once it is full
  LEAF* wanted = nullptr;
};

class TREE_BUILDER {
 public:
  explicit TREE_BUILDER(const AMM_MODEL& model) {
    for (const auto& set : model.amm_bl_sets)
      for (const auto& proto : set->protos) leaves_.push_back({proto.get()});
    // This runs only once the list is full: find_nearest stores pointers into leaves_, and a later
    // push_back could move the elements away from under them.
    for (LEAF& leaf : leaves_) find_nearest(leaf);
  }

  std::unique_ptr<AMM_TREE_NODE> build() {
    // Such a pair is still free as a whole, and start_cluster claims both, so the second of the
    // two is passed over when the loop reaches it.
    for (LEAF& leaf : leaves_)
      if (!leaf.cluster && leaf.nearest && leaf.nearest->nearest == &leaf) start_cluster(leaf);
    // Each turn binds at least one free leaf, so this ends. What is left free has nothing within
    // the match limit and hangs straight below the root.
    while (grow() || start_next()) {
    }
    std::vector<AMM_PROTO*> free;
    for (const LEAF& leaf : leaves_)
      if (!leaf.cluster) free.push_back(leaf.proto);
    std::vector<std::unique_ptr<AMM_TREE_NODE>> nodes;
    for (const auto& cluster : clusters_) nodes.push_back(std::move(cluster->node));
    return amm_tree_node_init_with(free, std::move(nodes));
  }

 private:
  // The pair distance is taken both ways and the smaller one counts, so two leaves agree on how
  // far apart they are. Of equally near ones the first stays. The stored distance loses its
  // fraction: 41.2 and 41.9 both become 41, and later comparisons see a tie, which the earlier
  // leaf wins.
  void find_nearest(LEAF& leaf) {
    f32 least = amm_match_limit * amm_score_scale;
    for (LEAF& other : leaves_) {
      if (&other == &leaf) continue;
      const f32 distance = std::min(amm_proto_pair_distance(*leaf.proto, *other.proto),
                                    amm_proto_pair_distance(*other.proto, *leaf.proto));
      if (distance >= least) continue;
      least = distance;
      leaf.nearest = &other;
      leaf.distance = static_cast<i32>(distance);
    }
  }

  // Clusters live on the heap one by one, because leaves and `continued` point at them while the
  // vector grows.
  CLUSTER& add_cluster() { return *clusters_.emplace_back(std::make_unique<CLUSTER>()); }
  static void join(CLUSTER& cluster, LEAF& leaf) {
    amm_tree_node_add_proto(*cluster.node, *leaf.proto);
    leaf.cluster = &cluster;
  }
  void start_cluster(LEAF& leaf) {
    CLUSTER& cluster = add_cluster();
    join(cluster, leaf);
    join(cluster, *leaf.nearest);
  }

  bool grow() {
    for (const auto& cluster : clusters_) cluster->wanted = nullptr;
    for (LEAF& leaf : leaves_) {
      CLUSTER* const cluster = !leaf.cluster && leaf.nearest ? leaf.nearest->cluster : nullptr;
      if (cluster && (!cluster->wanted || leaf.distance < cluster->wanted->distance)) cluster->wanted = &leaf;
    }
    bool any = false;
    // The count is fixed beforehand and the access is by index, since take() may append a cluster
    // to the vector being walked.
    for (std::size_t i = 0, count = clusters_.size(); i < count; ++i) {
      if (!clusters_[i]->wanted) continue;
      take(*clusters_[i], *clusters_[i]->wanted);
      any = true;
    }
    return any;
  }

  void take(CLUSTER& cluster, LEAF& leaf) {
    CLUSTER* last = &cluster;
    while (last->continued) last = last->continued;
    if (static_cast<i32>(last->node->members.size()) >= amm_tree_node_size) last = last->continued = &add_cluster();
    join(*last, leaf);
  }

  // Called only after grow() found nothing, which means that no free leaf has its nearest in a
  // cluster. So the partner of the best leaf is free too, and start_cluster may join both.
  bool start_next() {
    LEAF* best = nullptr;
    for (LEAF& leaf : leaves_)
      if (!leaf.cluster && leaf.nearest && (!best || leaf.distance < best->distance)) best = &leaf;
    if (best) start_cluster(*best);
    return best;
  }

  std::vector<LEAF> leaves_;
  std::vector<std::unique_ptr<CLUSTER>> clusters_;
};

}  // namespace

void amm_tree_build() {
  AMM_MODEL& model = amm_model();
  // Without this the old tree would live until the assignment, and its nodes would be destroyed
  // after the prototypes have joined the new ones.
  model.tree_root.reset();
  model.tree_root = TREE_BUILDER(model).build();
}

}  // namespace zenk
