/*
 * Weeds out doubtful prototypes among those placed by their line, and tells whether an i is a tall
 * one. Each pass first marks all prototypes with their neighbours and flags, and only then
 * switches some off, because a verdict also looks at the neighbour's marks. Pruning leaves behind
 * the CONFUSED flag and the foreign neighbour that the removal of ambiguous ones reads, so it has
 * to run first. Prototypes are switched off by their state and stay in their sets, which keeps the
 * pointers between neighbours valid.
 */
#include "Engine/classifiers/amm/page_passes.h"

#include <algorithm>
#include <string_view>

#include "Engine/classifiers/amm/prototype_set.h"
#include "thresholds/amm_thresholds.h"

namespace zenk {

namespace {

f32 match_limit() { return amm_match_limit * amm_score_scale; }

// Characters that a page may not tell apart.
bool look_alike(const AMM_PROTO_SET& a, const AMM_PROTO_SET& b) {
  // Of a only the first code counts, while b must be a single one. Groups do not chain: 1 and l
  // share one, 1 and 0 do not.
  constexpr std::u16string_view GROUPS[] = {u",.", u":;", u"ao", u"bh", u"ce", u"nu", u"0O", u"iI1l"};
  if (b.character.count != 1) return false;
  const char16_t first = choice_code(a.character, 0), second = b.character.codes[0];
  if (first == second) return true;
  return std::ranges::any_of(GROUPS, [&](std::u16string_view group) {
    return group.find(first) != group.npos && group.find(second) != group.npos;
  });
}

// Callers take `kept.front()` without asking, so a prototype with no kept sample must stay out.
bool takes_part(const AMM_PROTO& proto) { return proto.state != AMM_PROTO::OFF && !proto.kept.empty(); }
bool are_comparable(const AMM_PROTO& a, const AMM_PROTO& b) { return &a != &b && takes_part(b) && a.font == b.font; }

// The nearest other form of the character; with `better_known` among those with as many samples. How many there were.
i32 find_like(AMM_PROTO& proto, bool better_known) {
  AMM_PROTO::NEIGHBOURS& found = proto.neighbours;
  found.like = nullptr;
  found.like_distance = NO_MATCH;
  i32 compared = 0;
  for (const auto& other : proto.set->protos) {
    if (!are_comparable(proto, *other) || (better_known && other->sample_count < proto.sample_count)) continue;
    ++compared;
    // The best distance so far is the limit for the next form; on a tie the earlier one stays.
    const i32 distance = amm_proto_nearest_sample(*other, proto.kept.front(), found.like_distance);
    if (distance >= found.like_distance) continue;
    found.like = other.get();
    found.like_distance = distance;
  }
  return compared;
}

void find_foreign(const AMM_MODEL& model, AMM_PROTO& proto) {
  const f32 foreign_limit = 2 * match_limit() + amm_match_margin;
  AMM_PROTO::NEIGHBOURS& found = proto.neighbours;
  // A foreign prototype has to be nearer than the like one and within a share of the ink. Starting
  // from 60, one at 50 lowers the limit to 50, and another at 50 is then refused.
  i32 limit = std::min(found.like_distance, proto.ink_area / amm_confusion_divisor);
  for (const auto& set : model.amm_bl_sets) {
    if (set.get() == proto.set || look_alike(*proto.set, *set)) continue;
    const AMM_MATCH match = amm_set_best_proto_within(*set, proto.kept.front(), foreign_limit);
    if (!match.proto) continue;
    const i32 distance = amm_proto_nearest_sample(*match.proto, proto.kept.front(), limit);
    if (distance >= limit) continue;
    limit = distance;
    found.foreign = match.proto;
    found.foreign_distance = distance;
  }
}

bool is_confusion(AMM_PROTO& proto) {
  constexpr i32 FEW = 3;
  AMM_PROTO::NEIGHBOURS& own = proto.neighbours;
  if (!own.like) return false;
  i32 forms = 0;
  if (takes_part(*own.like)) {
    for (const auto& other : proto.set->protos) forms += takes_part(*other) && other->font == proto.font;
  } else {  // switched off meanwhile
    // The 1 is the prototype itself, which the loop above counts as well. The new search also
    // accepts forms with fewer samples.
    forms = 1 + find_like(proto, false);
    if (!own.like) return false;
  }
  if (!own.foreign || !takes_part(*own.foreign) || own.foreign_distance >= own.like_distance) return false;
  // When its like is in doubt, too, the one that is more so goes; and of few forms neither does.
  const AMM_PROTO::NEIGHBOURS& like = own.like->neighbours;
  // At 30 against the like one's 20 this prototype stays; a tie spares it, too.
  const bool like_is_worse = own.foreign_distance >= like.foreign_distance;
  const bool both_in_doubt = like.foreign_distance < like.like_distance && forms < FEW;
  return !(like.foreign && (like_is_worse || both_in_doubt));
}

template <class VISIT>
void for_each_proto(AMM_MODEL& model, VISIT visit) {
  for (const auto& set : model.amm_bl_sets)
    for (const auto& proto : set->protos)
      if (takes_part(*proto)) visit(*proto);
}

}  // namespace

i32 amm_prune_confusions() {
  AMM_MODEL& model = amm_model();
  for_each_proto(model, [&](AMM_PROTO& proto) {
    proto.neighbours = {};
    find_like(proto, true);
    // A form without a like one that is at least as well known is not checked against other
    // characters and counts as clear.
    if (proto.neighbours.like) find_foreign(model, proto);
    const bool is_confused = proto.neighbours.foreign;
    amm_proto_set_flags(proto, AMM_PROTO::ALONE, false);
    amm_proto_set_flags(proto, AMM_PROTO::CONFUSED, is_confused);
    amm_proto_set_flags(proto, AMM_PROTO::CLEAR, !is_confused);
  });
  i32 count = 0;
  for_each_proto(model, [&](AMM_PROTO& proto) {
    if (!is_confusion(proto)) return;
    proto.state = AMM_PROTO::OFF;
    ++count;
  });
  return count;
}

i32 amm_remove_ambiguous() {
  constexpr f32 UNSURE = -10000;
  AMM_MODEL& model = amm_model();
  for_each_proto(model, [&](AMM_PROTO& proto) {
    AMM_PROTO* far_one = nullptr;
    bool in_company = false;
    for (const auto& other : proto.set->protos) {
      if (!are_comparable(proto, *other)) continue;
      const f32 distance = std::min(amm_proto_pair_distance(proto, *other), amm_proto_pair_distance(*other, proto));
      // One near form is enough and ends the search. With a limit of 10 a distance of 18 still
      // passes, as 9 is compared.
      in_company = distance / 2 <= match_limit();
      if (in_company) break;
      far_one = other.get();
    }
    // The only form in its font has no far one and does not count as alone.
    const bool is_alone = far_one && !in_company;
    if (is_alone) proto.neighbours.like = far_one;
    amm_proto_set_flags(proto, AMM_PROTO::IN_COMPANY, in_company);
    amm_proto_set_flags(proto, AMM_PROTO::ALONE, is_alone);
  });
  i32 count = 0;
  for_each_proto(model, [&](AMM_PROTO& proto) {
    if (!amm_proto_has_flags(proto, AMM_PROTO::ALONE | AMM_PROTO::CONFUSED)) return;
    AMM_PROTO* const other =
        amm_proto_has_flags(proto, AMM_PROTO::ALONE) ? proto.neighbours.like : proto.neighbours.foreign;
    // Goes only when below both bounds. At -12000 it goes against -9000 but stays against -13000;
    // at -9500 it stays in any case. Two that point at each other cannot both go.
    if (proto.mean_confidence >= std::min(UNSURE, other->mean_confidence)) return;
    proto.state = AMM_PROTO::OFF;
    amm_proto_set_flags(*other, AMM_PROTO::LOST_NEIGHBOUR, true);
    ++count;
  });
  return count;
}

bool amm_i_is_tall(u32 id) {
  constexpr i32 ENOUGH = 2;
  const AMM_PROTO_SET* set = amm_find_set(amm_model(), choice_init(CHOICE::AMM, 0, 'i'));
  if (!set || id == 0) return false;
  const auto proto = std::ranges::find(set->protos, id, [](const auto& each) { return u32{each->id}; });
  // More than half of the samples must be tall, and at least two: 2 of 3 suffice, 2 of 4 do not.
  return proto != set->protos.end() && (*proto)->tall_count >= ENOUGH &&
         2 * (*proto)->tall_count > (*proto)->sample_count;
}

}  // namespace zenk
