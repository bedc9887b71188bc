/*
 * Stores what a page has taught about each character, and finds the prototype that a letter is
 * most like. Learning finds or makes the character's set for each anchor in use, and gives the
 * sample to the nearest prototype or to a new one. Matching asks the size lists first and moves
 * the winner to the front of its set. A set's size list must be reordered along with its
 * prototypes, while the directories stay in the order of making. Vectors may shift without harm to
 * the pointers, since sets and prototypes are held by unique_ptr.
 */
#include "Engine/classifiers/amm/prototype_set.h"

#include <algorithm>
#include <bit>
#include <bitset>
#include <cmath>
#include <string_view>

#include "Engine/classifiers/amm/debug_views.h"
#include "host/base/wide_code.h"
#include "thresholds/amm_thresholds.h"
#include "thresholds/startup.h"

namespace zenk {

namespace {

ProcessObject<AMM_MODEL> the_model;

// One that has no ink in common with its samples left, or too little, takes in only what fits it exactly.
bool may_learn(const AMM_PROTO& proto, f32 distance) {
  const f32 uncertain = static_cast<f32>(proto.uncertain_count), core = static_cast<f32>(proto.core_count);
  // As a product this works even when both counts are 0: 0 < 0 is false, and only an exact match
  // is left. With 30 uncertain and 70 core pixels the ratio must be above 0.3.
  return distance == 0 || uncertain < (uncertain + core) * amm_uncertain_ratio;
}

// Calls `use` with the place of each prototype that has the sample's size and font, until it answers false.
template <class USE>
void visit_fitting(const AMM_SIZES& sizes, const AMM_SAMPLE& sample, USE use) {
  // Each turn takes the lowest set bit: 0b10100 calls `use` for places 2 and 4 of the group. The
  // bits are fetched before the calls, so `use` must not reorder the list.
  for (std::size_t first = 0; first < sizes.size(); first += AMM_SIZES::AT_ONCE)
    for (u32 left = sizes.that_hold(first, sample); left; left &= left - 1)
      if (!use(first + static_cast<std::size_t>(std::countr_zero(left)))) return;
}

AMM_PROTO* nearest_to_learn(const AMM_PROTO_SET& set, const AMM_SAMPLE& sample) {
  AMM_PROTO* best = nullptr;
  f32 least = amm_learn_limit;
  visit_fitting(set.sizes, sample, [&](std::size_t i) {
    AMM_PROTO& proto = *set.protos[i];
    const f32 distance = amm_proto_distance_unbounded(proto, sample, least);
    // `least` falls only if the prototype may learn, so a close one that may not does not shut out
    // a farther one that may. Those that are off take part as well.
    if (distance < least && may_learn(proto, distance)) least = distance, best = &proto;
    return true;
  });
  return best;
}

AMM_PROTO& add_proto(AMM_MODEL& model, AMM_PROTO_SET& set) {
  set.protos.push_back(std::make_unique<AMM_PROTO>());
  AMM_PROTO& proto = *set.protos.back();
  proto.set = &set;
  proto.id = ++model.last_id;
  return proto;
}

// The sets before it that have learned less go behind it.
void move_by_count(AMM_SETS& sets, const AMM_PROTO_SET& set) {
  const auto at = sets.begin() + static_cast<std::ptrdiff_t>(set.place);
  auto to = at;
  while (to != sets.begin() && (*std::prev(to))->sample_count < set.sample_count) --to;
  // All sets but this one are in order. When counts of 5, 3, 3 are followed by one that has risen
  // to 4, it goes to place 1; equal counts keep their order.
  std::rotate(to, at, at + 1);
  for (auto moved = to; moved <= at; ++moved) (*moved)->place = static_cast<std::size_t>(moved - sets.begin());
}

// Small marks are told apart by their place on the line alone.
bool has_centroid_sets(const CHOICE& character) {
  constexpr std::u16string_view MARKS = u"'`,./-_\\";
  return MARKS.find(choice_code(character, 0)) == MARKS.npos;
}

bool is_known(const AMM_PROTO& proto) { return proto.sample_count >= amm_active_count; }

}  // namespace

void AMM_SIZES::push_back(const AMM_SIZE& size, u32 font) {
  if (count_ % AT_ONCE == 0) groups_.emplace_back();
  put(count_++, {size, font});
}

void AMM_SIZES::to_front(std::size_t place) {
  const ENTRY entry = at(place);
  // Goes from the back, so that each entry is read before it is overwritten.
  for (; place > 0; --place) put(place, at(place - 1));
  put(0, entry);
}

u32 AMM_SIZES::that_hold(std::size_t first, const AMM_SAMPLE& sample) const {
  return find_holding(groups_[first / AT_ONCE], sample.width, sample.height, amm_tag_test ? sample.font : 0);
}

ZENK_WIDE u32 AMM_SIZES::find_holding(const GROUP& group, f32 width, f32 height, u32 font) {
  u32 bits = 0;
  for (u32 i = 0; i < AT_ONCE; ++i) {
    const bool may_be_font = (font == 0) | (group.fonts[i] == 0) | (group.fonts[i] == font);
    // Unused places have a slack of -1, which no absolute difference can meet, so a group that is
    // not full needs no check of its own. The test has to agree with amm_proto_size_gate.
    const bool holds = (std::abs(group.widths[i] - width) <= group.width_slacks[i]) &
                       (std::abs(group.heights[i] - height) <= group.height_slacks[i]) & may_be_font;
    bits |= holds ? 1u << i : 0u;
  }
  return bits;
}

void AMM_SIZES::put(std::size_t place, const ENTRY& entry) {
  GROUP& group = groups_[place / AT_ONCE];
  const std::size_t i = place % AT_ONCE;
  group.widths[i] = entry.size.width, group.heights[i] = entry.size.height;
  group.width_slacks[i] = entry.size.width_slack, group.height_slacks[i] = entry.size.height_slack;
  group.fonts[i] = entry.font;
}

AMM_SIZES::ENTRY AMM_SIZES::at(std::size_t place) const {
  const GROUP& group = groups_[place / AT_ONCE];
  const std::size_t i = place % AT_ONCE;
  return {{group.widths[i], group.heights[i], group.width_slacks[i], group.height_slacks[i]}, group.fonts[i]};
}

AMM_MODEL& amm_model() { return the_model.get(); }

void amm_forget_page() {
  AMM_MODEL& model = amm_model();
  const u32 options = model.amm_options;
  model.tree_root.reset();  // it knows the prototypes that go next
  model = {};
  model.amm_options = options;
}

AMM_PROTO_SET* amm_find_set(const AMM_MODEL& model, const CHOICE& character, AMM_ANCHOR anchor) {
  const i32 index = model.amm_classind.find(choice_codes(character));
  return index >= 0 && index < AMM_MODEL::MOST_CLASSES ? model.amm_class_slots[index][anchor] : nullptr;
}

AMM_PROTO_SET* amm_make_set(AMM_MODEL& model, const CHOICE& character, AMM_ANCHOR anchor) {
  const i32 index = classind_index_of(model.amm_classind, character);
  if (index < 0 || index >= AMM_MODEL::MOST_CLASSES) return nullptr;
  AMM_PROTO_SET*& slot = model.amm_class_slots[index][anchor];
  if (!slot) {
    AMM_SETS& sets = anchor == BY_LINE ? model.amm_bl_sets : model.amm_cog_sets;
    slot = sets.emplace_back(std::make_unique<AMM_PROTO_SET>()).get();
    slot->anchor = anchor;
    slot->place = sets.size() - 1;
    choice_set_codes(slot->character, choice_codes(character));
  }
  return slot;
}

std::vector<AMM_PROTO_SET*> amm_fitting_sets(const AMM_MODEL& model, AMM_ANCHOR anchor, const AMM_SAMPLE& sample) {
  const AMM_DIRECTORY& all = model.directories[anchor];
  std::bitset<AMM_MODEL::MOST_CLASSES> places;
  // A set with several fitting prototypes is marked once: hits at places 7, 2 and 7 give sets 2
  // and 7, in that order. A class has one set for each anchor, so places stay below MOST_CLASSES.
  visit_fitting(all.sizes, sample, [&](std::size_t i) { return places.set(all.sets[i]->place), true; });
  std::vector<AMM_PROTO_SET*> fitting;
  const AMM_SETS& sets = anchor == BY_LINE ? model.amm_bl_sets : model.amm_cog_sets;
  for (std::size_t i = 0; i < sets.size(); ++i)
    if (places[i]) fitting.push_back(sets[i].get());
  return fitting;
}

bool amm_learn_glyph(AMM_MODEL& model, const CHOICE& character, const AMM_GLYPH& glyph) {
  if (amm_learn_cog && has_centroid_sets(character)) {
    AMM_PROTO_SET* set = amm_make_set(model, character, BY_CENTROID);
    if (!set) return false;
    amm_set_add_sample(model, *set, amm_make_cog_sample(glyph), glyph);
  }
  if (amm_learn_bl && glyph.band_height > 0) {
    AMM_PROTO_SET* set = amm_make_set(model, character, BY_LINE);
    if (!set) return false;
    amm_set_add_sample(model, *set, amm_make_bl_sample(glyph), glyph);
    move_by_count(model.amm_bl_sets, *set);
  }
  return true;
}

AMM_PROTO& amm_set_add_sample(AMM_MODEL& model, AMM_PROTO_SET& set, AMM_SAMPLE sample, const AMM_GLYPH& glyph) {
  const u16 code = choice_code(set.character, 0);
  // Without a box the prototype's only_letter stays empty, as if it had the samples of several
  // letters.
  if (amm_next_look_alike(code) != code) sample.box = {};
  AMM_PROTO* const nearest = nearest_to_learn(set, sample);
  if (amm_trace_learn_class) amm_show_learning(model, set, sample, nearest);
  AMM_PROTO& proto = nearest ? *nearest : add_proto(model, set);
  const bool was_known = is_known(proto);
  // The result needs no check: a nearest prototype has passed the size test already, and a new one
  // takes its size from the sample.
  amm_proto_add_sample(proto, std::move(sample), glyph);
  if (!nearest) {
    AMM_DIRECTORY& all = model.directories[set.anchor];
    // This must follow the learning, since a new prototype gets its size and font from its first
    // sample. The entry goes last, as the prototype did in its set.
    for (AMM_SIZES* sizes : {&set.sizes, &all.sizes}) sizes->push_back(proto.size, proto.font);
    all.sets.push_back(&set);
  }
  // Only the step over the threshold switches it on. With an amm_active_count of 3 the third
  // sample does so, and a prototype switched off later stays off when the next one comes.
  if (!was_known && is_known(proto)) proto.state = AMM_PROTO::ACTIVE;
  if (proto.tree_node) amm_tree_refresh_best(*proto.tree_node, proto);
  if (amm_trace_proto == proto.id) amm_log_proto(proto);
  ++set.sample_count;
  return proto;
}

AMM_MATCH amm_set_best_proto_within(AMM_PROTO_SET& set, const AMM_SAMPLE& sample, f32 limit) {
  AMM_MATCH best;
  std::size_t best_at = 0;
  visit_fitting(set.sizes, sample, [&](std::size_t i) {
    AMM_PROTO& proto = *set.protos[i];
    if (proto.state == AMM_PROTO::OFF || amm_proto_is_own(proto, sample)) return true;
    const f32 distance = amm_proto_distance_within(proto, sample, limit);
    if (distance < limit) {
      limit = distance;
      best = {distance, &proto, &set};
      best_at = i;
    }
    // Nothing can beat a distance of 0, so the search ends there.
    return best.distance != 0;
  });
  if (best.proto) {
    const auto at = set.protos.begin() + static_cast<std::ptrdiff_t>(best_at);
    // Prototypes and sizes turn alike: A, B, C with C as the match become C, A, B. It has to wait
    // for the end of the search, which goes by places.
    std::rotate(set.protos.begin(), at, at + 1);
    set.sizes.to_front(best_at);
  }
  if (amm_trace_match_class) amm_show_search(amm_model(), set, sample, best.proto);
  return best;
}

i32 amm_set_count_active(const AMM_PROTO_SET& set) {
  return static_cast<i32>(
      std::ranges::count_if(set.protos, [](const auto& proto) { return proto->state != AMM_PROTO::OFF; }));
}

// --- Characters that only their neighbours tell apart ---

u16 amm_next_look_alike(u16 code) {
  constexpr std::u16string_view RINGS[] = {u",.,", u":;:", u"cec", u"0O0", u"1lI1"};
  // Each ring ends with its first character again, so there is a next one for all: 'I' in "1lI1"
  // leads back to '1'. The search finds the first place of a character, hence not that last one.
  for (const std::u16string_view ring : RINGS)
    if (const std::size_t at = ring.find(code); at != ring.npos) return ring[at + 1];
  return code;
}

void amm_mark_ambiguous_protos(AMM_MODEL& model, AMM_PROTO& proto) {
  constexpr std::u16string_view NEVER_SURE = u"0O1lI";
  const u16 own = choice_code(proto.set->character, 0);
  if (NEVER_SURE.find(own) != NEVER_SURE.npos) proto.state = AMM_PROTO::SHARED;
  if (amm_next_look_alike(own) == own) return;
  std::vector<AMM_PROTO*> same_size;
  u16 code = own;
  do {
    const AMM_PROTO_SET* set = amm_find_set(model, choice_init(CHOICE::AMM, 0, code), proto.set->anchor);
    const std::size_t before = same_size.size();
    if (set)
      for (const auto& other : set->protos)
        if (is_known(*other) && amm_proto_pair_gate(*other, proto)) same_size.push_back(other.get());
    // One character of the ring without a known prototype of this size is enough to leave the
    // states as they are; an 'O' then stays SHARED.
    if (same_size.size() == before) return;
    code = amm_next_look_alike(code);
  } while (code != own);
  for (AMM_PROTO* other : same_size) other->state = AMM_PROTO::ACTIVE;
}

// --- One prototype out of several ---

bool amm_set_merge_largest(const AMM_PROTO_SET& set, AMM_PROTO& target) {
  const auto largest = std::ranges::max_element(set.protos, {}, [](const auto& proto) { return proto->sample_count; });
  return largest != set.protos.end() && amm_proto_merge(target, **largest);
}

bool amm_set_merge_nearest(const AMM_PROTO_SET& set, const AMM_SAMPLE& sample, AMM_PROTO& target) {
  const AMM_PROTO* nearest = nullptr;
  f32 least = NO_MATCH;
  for (const auto& proto : set.protos) {
    const f32 distance = is_known(*proto) ? amm_proto_distance_within(*proto, sample, least) : f32{NO_MATCH};
    if (distance >= least) continue;
    least = distance;
    nearest = proto.get();
  }
  // The largest is the way out only when no known prototype matches. If the nearest one does not
  // fit the target's size, the answer is false.
  return nearest ? amm_proto_merge(target, *nearest) : amm_set_merge_largest(set, target);
}

}  // namespace zenk
