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
#include "Engine/classifiers/amm/prototype_tree.h"
#include "host/base/types.h"

namespace zenk {

// How the samples of a set were anchored.
enum AMM_ANCHOR { BY_LINE, BY_CENTROID };

// The sizes and fonts of some prototypes, sixteen side by side. Most of a page's are told from a letter by them, before
// anything else is fetched.
class AMM_SIZES {
 public:
  static constexpr std::size_t AT_ONCE = 16;

  std::size_t size() const { return count_; }
  void push_back(const AMM_SIZE& size, u32 font);
  void to_front(std::size_t place);
  // Those at AT_ONCE places from `first` on, a multiple of it, that may be like a letter (amm_proto_size_gate): a bit
  // for each.
  u32 that_hold(std::size_t first, const AMM_SAMPLE& sample) const;

 private:
  struct GROUP {
    std::array<f32, AT_ONCE> widths{}, heights{}, width_slacks, height_slacks;
    std::array<u32, AT_ONCE> fonts{};
    GROUP() { width_slacks.fill(-1), height_slacks.fill(-1); }  // holds nothing
  };
  struct ENTRY {
    AMM_SIZE size;
    u32 font;
  };
  static u32 find_holding(const GROUP& group, f32 width, f32 height, u32 font);
  void put(std::size_t place, const ENTRY& entry);
  ENTRY at(std::size_t place) const;

  std::size_t count_ = 0;
  std::vector<GROUP> groups_;
};

struct AMM_PROTO_SET {
  CHOICE character;  // its codes
  AMM_ANCHOR anchor = BY_LINE;
  std::size_t place = 0;                           // among the sets of its anchor
  i32 sample_count = 0;                            // given to the set
  std::vector<std::unique_ptr<AMM_PROTO>> protos;  // the last match first
  AMM_SIZES sizes;                                 // at the same places
};
using AMM_SETS = std::vector<std::unique_ptr<AMM_PROTO_SET>>;

// All prototypes of one anchor, in the order in which they were made.
struct AMM_DIRECTORY {
  AMM_SIZES sizes;
  std::vector<const AMM_PROTO_SET*> sets;  // that they belong to
};

struct AMM_MODEL {
  static constexpr i32 MOST_CLASSES = 512;
  // What the windows show while amm works; all but the first need a traced class.
  enum OPTION : u32 {
    SHOW_MATCHES = 0x40,      // how each letter lies on its best match
    SHOW_COMPARISONS = 0x10,  // how letters lie on each prototype of the class ...
    SHOW_BEST = 0x20,         // ... or on its best one
    SHOW_TRIED = 0x100,       // the prototypes with which a letter is compared that is learned ...
    SHOW_LEARNED = 0x200,     // ... or the one that takes it
  };

  AMM_SETS amm_bl_sets;                                                       // BY_LINE, by falling sample count
  AMM_SETS amm_cog_sets;                                                      // BY_CENTROID
  std::array<AMM_DIRECTORY, 2> directories;                                   // by AMM_ANCHOR
  std::array<std::array<AMM_PROTO_SET*, 2>, MOST_CLASSES> amm_class_slots{};  // by class and AMM_ANCHOR; null: none
  CLASSIND amm_classind;
  u16 last_id = 0;                           // of a prototype
  u32 amm_options = 0;                       // OPTION
  std::unique_ptr<AMM_TREE_NODE> tree_root;  // over the prototypes of amm_bl_sets; null until it is built

  AMM_MODEL() { amm_classind.reserve(MOST_CLASSES); }
};
AMM_MODEL& amm_model();
void amm_forget_page();  // empties it

// The set of the codes, or null.
AMM_PROTO_SET* amm_find_set(const AMM_MODEL& model, const CHOICE& character, AMM_ANCHOR anchor = BY_LINE);
// The same, made when there is none. Null when there is no room for another character.
AMM_PROTO_SET* amm_make_set(AMM_MODEL& model, const CHOICE& character, AMM_ANCHOR anchor = BY_LINE);
// The sets with a prototype of the sample's size and font, in their order. Most have none.
std::vector<AMM_PROTO_SET*> amm_fitting_sets(const AMM_MODEL& model, AMM_ANCHOR anchor, const AMM_SAMPLE& sample);
// Learns the letter as that character. False when there is no room for it.
bool amm_learn_glyph(AMM_MODEL& model, const CHOICE& character, const AMM_GLYPH& glyph);
// Has the nearest prototype take the sample, or a new one; which.
AMM_PROTO& amm_set_add_sample(AMM_MODEL& model, AMM_PROTO_SET& set, AMM_SAMPLE sample, const AMM_GLYPH& glyph);

struct AMM_MATCH {
  f32 distance = NO_MATCH;
  AMM_PROTO* proto = nullptr;    // null: none within the limit
  AMM_PROTO_SET* set = nullptr;  // its own, or that of a character which looks alike
};
// The set's nearest prototype that is not off, which goes to its front.
AMM_MATCH amm_set_best_proto_within(AMM_PROTO_SET& set, const AMM_SAMPLE& sample, f32 limit);
inline AMM_MATCH amm_set_best_proto(AMM_PROTO_SET& set, const AMM_SAMPLE& sample) {
  return amm_set_best_proto_within(set, sample, NO_MATCH);
}
i32 amm_set_count_active(const AMM_PROTO_SET& set);  // prototypes that are not off

// --- Characters that only their neighbours tell apart ---

// The next one in the ring of those that look like this one; itself when none does.
u16 amm_next_look_alike(u16 code);
// Lets the prototype match for all characters of the ring, unless the page shows each of them in this size: then every
// one has its own.
void amm_mark_ambiguous_protos(AMM_MODEL& model, AMM_PROTO& proto);

// --- One prototype out of several. False when the sizes do not fit, or there is none ---

bool amm_set_merge_largest(const AMM_PROTO_SET& set, AMM_PROTO& target);  // takes in the one with the most samples
bool amm_set_merge_nearest(const AMM_PROTO_SET& set, const AMM_SAMPLE& sample, AMM_PROTO& target);

}  // namespace zenk
