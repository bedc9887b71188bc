#include "Engine/classifiers/amm/prototype_set.h"

#include <algorithm>

#include "thresholds/startup.h"

namespace zenk {

namespace {

constexpr f32 LEARN_LIMIT = 1;  // a sample that is farther away from all starts a prototype

ProcessObject<AMM_MODEL> the_model;

AMM_PROTO* nearest_to_learn(const AMM_PROTO_SET& set, const AMM_SAMPLE& sample) {
  AMM_PROTO* best = nullptr;
  f32 least = LEARN_LIMIT;
  for (const auto& proto : set.protos) {
    const f32 distance = amm_proto_distance_unbounded(*proto, sample);
    // Samples without any ink in common are no form of a letter.
    if (distance < least && (distance == 0 || proto->core_count > 0)) {
      least = distance;
      best = proto.get();
    }
  }
  return best;
}

AMM_PROTO& add_proto(AMM_MODEL& model, AMM_PROTO_SET& set) {
  set.protos.push_back(std::make_unique<AMM_PROTO>());
  AMM_PROTO& proto = *set.protos.back();
  proto.set = &set;
  proto.id = ++model.last_id;
  proto.state = AMM_PROTO::ACTIVE;
  return proto;
}

// The sets before it that have learned less go behind it.
void move_by_count(AMM_MODEL& model, const AMM_PROTO_SET& set) {
  const auto at = std::ranges::find(model.amm_bl_sets, &set, &std::unique_ptr<AMM_PROTO_SET>::get);
  auto to = at;
  while (to != model.amm_bl_sets.begin() && (*std::prev(to))->sample_count < set.sample_count) --to;
  std::rotate(to, at, at + 1);
}

}  // namespace

AMM_MODEL& amm_model() { return the_model.get(); }

void amm_forget_page() { amm_model() = {}; }

AMM_PROTO_SET* amm_find_set(const AMM_MODEL& model, const CHOICE& character) {
  const i32 index = model.amm_classind.find(choice_codes(character));
  return index >= 0 && index < AMM_MODEL::MOST_CLASSES ? model.amm_class_slots[index] : nullptr;
}

bool amm_set_add_sample(AMM_MODEL& model, const CHOICE& character, const AMM_GLYPH& glyph) {
  const i32 index = classind_index_of(model.amm_classind, character);
  if (index < 0 || index >= AMM_MODEL::MOST_CLASSES) return false;
  AMM_PROTO_SET*& slot = model.amm_class_slots[index];
  if (!slot) {
    model.amm_bl_sets.push_back(std::make_unique<AMM_PROTO_SET>());
    slot = model.amm_bl_sets.back().get();
    choice_set_codes(slot->character, choice_codes(character));
  }
  AMM_SAMPLE sample = amm_make_bl_sample(glyph);
  AMM_PROTO* nearest = nearest_to_learn(*slot, sample);
  amm_proto_add_sample(nearest ? *nearest : add_proto(model, *slot), std::move(sample), glyph);
  ++slot->sample_count;
  move_by_count(model, *slot);
  return true;
}

AMM_MATCH amm_set_best_proto_within(AMM_PROTO_SET& set, const AMM_SAMPLE& sample, f32 limit) {
  AMM_MATCH best;
  auto best_at = set.protos.begin();
  for (auto at = set.protos.begin(); at != set.protos.end() && best.distance != 0; ++at) {
    if ((*at)->state == AMM_PROTO::OFF) continue;
    const f32 distance = amm_proto_distance_within(**at, sample, limit);
    if (distance >= limit) continue;
    limit = distance;
    best = {distance, at->get()};
    best_at = at;
  }
  if (best.proto) std::rotate(set.protos.begin(), best_at, best_at + 1);
  return best;
}

}  // namespace zenk
