// Finds the characters whose prototypes a letter looks like.
//
// On the way the letter's other candidates learn how far it is from the forms that their characters have on this page:
// that goes into their `amm_score`, in the same unit as amm's own scores.
#pragma once

#include <array>
#include <span>

#include "Core/ocrclass/records/candidate.h"
#include "Engine/classifiers/amm/glyph_sample.h"
#include "Engine/classifiers/amm/prototype_set.h"
#include "host/base/types.h"

namespace zenk {

inline constexpr i8 AMM_NOT_COMPARED = 125;  // an `amm_score`

i32 amm_score_of(f32 distance);  // 0 to 63, or 126 beyond

// The nearest prototypes of several characters, the best first.
class AMM_MATCHES {
 public:
  static constexpr i32 MOST = 5;

  std::span<const AMM_MATCH> list() const { return {matches_.data(), static_cast<std::size_t>(count_)}; }
  std::span<AMM_MATCH> list() { return {matches_.data(), static_cast<std::size_t>(count_)}; }
  void insert(std::size_t at, const AMM_MATCH& match);  // what no longer fits falls off the end
  void remove(std::size_t at);

 private:
  std::array<AMM_MATCH, MOST> matches_;
  i32 count_ = 0;
};

// Puts the match into its place, unless its set has a better one. One of a SHARED prototype goes in for each character
// that looks alike.
void amm_result_insert(AMM_MODEL& model, const AMM_MATCH& match, AMM_MATCHES& matches);
// Tells the candidates of the character how far away it is.
void amm_mark_choices(const CHOICE& character, f32 distance, CHOICE_LIST& existing);

// Both add the characters of which a prototype comes within the limit.
void amm_search_sets(AMM_MODEL& model, AMM_ANCHOR anchor, const AMM_SAMPLE& sample, f32 limit, CHOICE_LIST& existing,
                     AMM_MATCHES& matches);
void amm_tree_search(AMM_MODEL& model, const AMM_TREE_NODE& node, const AMM_SAMPLE& sample, f32 limit,
                     CHOICE_LIST& existing, AMM_MATCHES& matches);
// Either sample may be missing.
AMM_MATCHES amm_match_sample(AMM_MODEL& model, const AMM_SAMPLE* by_centroid, const AMM_SAMPLE* by_line,
                             CHOICE_LIST& existing);

// Adds up to five candidates to `found`, and scores those of `existing`. How many it has found.
i32 amm_classify_glyph(AMM_MODEL& model, const AMM_GLYPH& glyph, CHOICE_LIST& existing, CHOICE_LIST& found);
void amm_score_candidate(AMM_MODEL& model, const AMM_GLYPH& glyph, CHOICE& candidate);

}  // namespace zenk
