#include "Engine/classifiers/amm/glyph_matching.h"

#include <algorithm>
#include <vector>

namespace zenk {

namespace {

constexpr std::size_t MOST_ANSWERS = 5;
constexpr f32 SEARCH_LIMIT = 1.25f;  // distance
constexpr f32 MARGIN = 0.3f;         // answers this much farther away than the best one are wanted, too
constexpr f32 CLOSE = 0.5f;          // with a match like this only characters are tried that another classifier named

// What the existing candidates say of a character.
struct NAMED {
  CHOICE_LIST& existing;

  bool contains(const CHOICE& character) const {
    for (const CHOICE* choice : existing)
      if (choice_same_codes(*choice, character)) return true;
    return false;
  }
  void score(const CHOICE& character, f32 distance) {
    const i8 score = static_cast<i8>(amm_score_of(distance));
    for (CHOICE* choice : existing)
      if (!choice->is_combined() && choice_same_codes(*choice, character) &&
          (choice->AMA == AMM_NOT_COMPARED || score < choice->AMA))
        choice->AMA = score;
  }
};

// The nearest prototype of each character that comes close enough, the best first.
std::vector<AMM_MATCH> search_sets(AMM_MODEL& model, const AMM_SAMPLE& sample, NAMED named) {
  std::vector<AMM_MATCH> matches;
  f32 limit = SEARCH_LIMIT;
  for (const auto& set : model.amm_bl_sets) {
    const bool is_named = limit < SEARCH_LIMIT && named.contains(set->character);
    if (limit - MARGIN <= CLOSE && !is_named) continue;
    const f32 own_limit = is_named ? SEARCH_LIMIT : limit;
    const AMM_MATCH match = amm_set_best_proto_within(*set, sample, own_limit);
    if (!match.proto) continue;
    named.score(set->character, match.distance);
    matches.insert(std::ranges::upper_bound(matches, match.distance, {}, &AMM_MATCH::distance), match);
    if (matches.size() > MOST_ANSWERS) matches.pop_back();
    limit = std::min(limit, match.distance + MARGIN);
  }
  return matches;
}

}  // namespace

i32 amm_score_of(f32 distance) {
  constexpr f32 UNIT = 0.25f / 3, MOST = 63;
  constexpr i32 BEYOND = 126;
  const f32 score = distance / UNIT;
  return score >= MOST + 1 ? BEYOND : static_cast<i32>(std::max(score, 0.0f));
}

i32 amm_classify_glyph(AMM_MODEL& model, const AMM_GLYPH& glyph, CHOICE_LIST& existing, CHOICE_LIST& found) {
  for (CHOICE* choice : existing)
    if (!choice->is_combined()) choice->AMA = AMM_NOT_COMPARED;
  const AMM_SAMPLE sample = amm_make_bl_sample(glyph);
  const std::vector<AMM_MATCH> matches = search_sets(model, sample, {existing});
  for (const AMM_MATCH& match : matches) {
    // Planes tell the characters apart; how good the match is shows a print of the letter itself.
    const f32 mismatch = static_cast<f32>(amm_proto_nearest_sample(*match.proto, sample));
    CHOICE answer =
        choice_init_codes(CHOICE::AMM, amm_score_of(mismatch / static_cast<f32>(matches[0].proto->ink_area)),
                          choice_codes(match.proto->set->character), match.proto->id);
    answer.AMA = answer.D;
    choice_list_add(found, answer);
  }
  return static_cast<i32>(matches.size());
}

void amm_score_candidate(AMM_MODEL& model, const AMM_GLYPH& glyph, CHOICE& candidate) {
  candidate.AMA = AMM_NOT_COMPARED;
  AMM_PROTO_SET* set = amm_find_set(model, candidate);
  if (!set) return;
  const AMM_MATCH match = amm_set_best_proto_within(*set, amm_make_bl_sample(glyph));
  if (match.proto) candidate.AMA = static_cast<i8>(amm_score_of(match.distance));
}

}  // namespace zenk
