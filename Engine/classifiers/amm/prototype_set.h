// All that amm has learned on a page: for each character the prototypes of its forms.
//
// It starts empty with every page. Characters that occur often stand first, and in each the prototype that matched
// last: most letters find their like at once, which bounds the search among the others.
#pragma once

#include <array>
#include <memory>
#include <vector>

#include "Core/ocrclass/characters/class_index.h"
#include "Core/ocrclass/records/candidate.h"
#include "Engine/classifiers/amm/prototype.h"
#include "host/base/types.h"

namespace zenk {

struct AMM_PROTO_SET {
  CHOICE character;                                // its codes
  i32 sample_count = 0;                            // given to the set
  std::vector<std::unique_ptr<AMM_PROTO>> protos;  // the last match first
};

struct AMM_MODEL {
  static constexpr i32 MOST_CLASSES = 512;

  std::vector<std::unique_ptr<AMM_PROTO_SET>> amm_bl_sets;     // by falling sample count
  std::array<AMM_PROTO_SET*, MOST_CLASSES> amm_class_slots{};  // by class; null: never learned
  CLASSIND amm_classind;
  u16 last_id = 0;  // of a prototype

  AMM_MODEL() { amm_classind.reserve(MOST_CLASSES); }
};
AMM_MODEL& amm_model();
void amm_forget_page();  // empties it

// The set of the codes, or null.
AMM_PROTO_SET* amm_find_set(const AMM_MODEL& model, const CHOICE& character);
// Learns the letter as that character. False when there is no room for another one.
bool amm_set_add_sample(AMM_MODEL& model, const CHOICE& character, const AMM_GLYPH& glyph);

struct AMM_MATCH {
  f32 distance = NO_MATCH;
  AMM_PROTO* proto = nullptr;  // null: none within the limit
};
// The set's nearest active prototype, which goes to its front.
AMM_MATCH amm_set_best_proto_within(AMM_PROTO_SET& set, const AMM_SAMPLE& sample, f32 limit = NO_MATCH);

}  // namespace zenk
