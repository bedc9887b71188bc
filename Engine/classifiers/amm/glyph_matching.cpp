/*
 * Compares a letter with the learned prototypes and turns the nearest characters into choices. A
 * glyph yields up to two samples, placed by the text line and by the centroid; each is searched on
 * its own, and the two lists are merged by character. The lists stay sorted by distance, nearest
 * first, and the insertions that keep them so also see to it that a set stands in a list once. On
 * the way, choices of other classifiers are marked with the score that their character reached.
 * Scores are small whole numbers made from distances, where less is better.
 */
#include "Engine/classifiers/amm/glyph_matching.h"

#include <algorithm>
#include <optional>

#include "Engine/classifiers/amm/debug_views.h"
#include "thresholds/amm_thresholds.h"

namespace zenk {

namespace {

bool is_named(const CHOICE& character, const CHOICE_LIST& existing) {
  for (const CHOICE* choice : existing)
    if (choice_same_codes(*choice, character)) return true;
  return false;
}

// Whether pcc takes the letter for more than one.
bool names_several(const CHOICE_LIST& existing) {
  for (const CHOICE* choice : existing)
    if (choice->source == CHOICE::PCC && choice->count > 1) return true;
  return false;
}

// Both kinds of samples speak for the same characters: each stands once, with the smaller distance.
void merge(const AMM_MATCHES& more, AMM_MATCHES& matches) {
  for (const AMM_MATCH& match : more.list()) {
    const auto is_same = [&](const AMM_MATCH& other) {
      return choice_same_codes(other.set->character, match.set->character);
    };
    const auto list = matches.list();
    // Stops at the first entry that is farther off or names the same character. If that one is the
    // same character, it can take the smaller distance in place: all before it are nearer, so the
    // order holds.
    const auto at = std::ranges::find_if(
        list, [&](const AMM_MATCH& other) { return other.distance >= match.distance || is_same(other); });
    if (at != list.end() && is_same(*at)) {
      at->distance = std::min(at->distance, match.distance);
      continue;
    }
    const std::size_t place = static_cast<std::size_t>(at - list.begin());
    matches.insert(place, match);
    // The same character may still stand farther back with a larger distance. From a 1, c 3, b 4
    // and a new b 2 come a 1, b 2, c 3. The list is fetched anew since the insertion changed its
    // length.
    const auto now = matches.list();
    for (std::size_t i = place + 1; i < now.size(); ++i)
      if (is_same(now[i])) {
        matches.remove(i);
        break;
      }
  }
}

// Strokes with a dot and without one differ by little. As long as the page has shown but one sort, all look like it.
bool is_stroke_of_other_sort(const AMM_MODEL& model, const AMM_GLYPH& glyph, const AMM_MATCH& match) {
  const u16 code = choice_code(match.set->character, 0);
  const auto is_known = [&](u16 other) {
    return amm_find_set(model, choice_init(CHOICE::AMM, 0, other), match.set->anchor) != nullptr;
  };
  // An "i" without tall samples is refused for a tall glyph while the page has taught neither "l"
  // nor "I". Once one of them is known in the same kind of sets, distance decides.
  if (code == 'i') return glyph.is_tall && match.proto->tall_count == 0 && !is_known('l') && !is_known('I');
  return (code == 'l' || code == 'I') && glyph.has_dot && match.proto->tall_count > 0 && !is_known('i');
}

std::optional<AMM_SAMPLE> line_sample(const AMM_GLYPH& glyph) {
  // Without a band height there is no line to place the letter by, and the search goes on with the
  // centroid sample alone.
  if (!amm_learn_bl || glyph.band_height <= 0) return {};
  return amm_make_bl_sample(glyph);
}
std::optional<AMM_SAMPLE> centroid_sample(const AMM_GLYPH& glyph) {
  if (!amm_learn_cog) return {};
  return amm_make_cog_sample(glyph);
}

}  // namespace

// Cuts off the fraction: half the scale gives 1.5 and so 1. From 64 on the result jumps to 126,
// which still fits the i8 in which choices keep it.
i32 amm_score_of(f32 distance) {
  constexpr f32 MOST = 63;
  constexpr i32 BEYOND = 126;
  const f32 score = distance * 3 / amm_score_scale;
  return score >= MOST + 1 ? BEYOND : static_cast<i32>(std::max(score, 0.0f));
}

// Expects the place that keeps the list sorted. The last entry falls out when the list is full,
// and a place behind the last slot is ignored.
void AMM_MATCHES::insert(std::size_t at, const AMM_MATCH& match) {
  if (at >= matches_.size()) return;
  std::shift_right(matches_.begin() + static_cast<std::ptrdiff_t>(at), matches_.end(), 1);
  matches_[at] = match;
  count_ = std::min(count_ + 1, MOST);
}

void AMM_MATCHES::remove(std::size_t at) {
  std::shift_left(matches_.begin() + static_cast<std::ptrdiff_t>(at), matches_.end(), 1);
  --count_;
}

// Keeps each set once, with its smallest distance. A shared prototype answers for all its
// look-alikes: the loop enters the same distance and prototype under the set of each, until the
// chain comes back to the first set or no set is made.
void amm_result_insert(AMM_MODEL& model, const AMM_MATCH& match, AMM_MATCHES& matches) {
  AMM_MATCH next = match;
  do {
    const auto list = matches.list();
    std::size_t at = 0;
    // Equal distances go behind those already there. If the set is met on the way it is at least
    // as near, and the look-alikes are not gone through again.
    for (; at < list.size() && next.distance >= list[at].distance; ++at)
      if (list[at].set == next.set) return;
    matches.insert(at, next);
    const auto now = matches.list();
    for (std::size_t i = at + 1; i < now.size(); ++i)
      if (now[i].set == next.set) {
        matches.remove(i);
        break;
      }
    if (next.proto->state != AMM_PROTO::SHARED) return;
    const u16 code = amm_next_look_alike(choice_code(next.set->character, 0));
    next.set = amm_make_set(model, choice_init(CHOICE::AMM, 0, code), match.set->anchor);
  } while (next.set && next.set != match.set);
}

void amm_mark_choices(const CHOICE& character, f32 distance, CHOICE_LIST& existing) {
  if (distance == NO_MATCH) return;
  const i8 score = static_cast<i8>(amm_score_of(distance));
  // Keeps the best score when a character is compared more than once. A choice not yet compared
  // takes any score, and combined choices are left alone.
  for (CHOICE* choice : existing)
    if (!choice->is_combined() && choice_same_codes(*choice, character) &&
        (choice->amm_score == AMM_NOT_COMPARED || score < choice->amm_score))
      choice->amm_score = score;
}

// What comes close bounds the rest. With a good match only characters are tried that another classifier named, but
// these with the whole limit: how far away they are is wanted, too.
void amm_search_sets(AMM_MODEL& model, AMM_ANCHOR anchor, const AMM_SAMPLE& sample, f32 limit, CHOICE_LIST& existing,
                     AMM_MATCHES& matches) {
  f32 narrow = limit;
  // With a limit of 40 and a margin of 5, a match at 10 leaves 15 for the sets that follow. A
  // named character is still measured up to 40, and its result cannot widen the bound again.
  for (AMM_PROTO_SET* set : amm_fitting_sets(model, anchor, sample)) {
    const bool is_wanted = narrow < limit && is_named(set->character, existing);
    if (narrow - amm_match_margin <= amm_match_narrow_limit && !is_wanted) continue;
    const AMM_MATCH match = amm_set_best_proto_within(*set, sample, is_wanted ? limit : narrow);
    if (!match.proto) continue;
    amm_mark_choices(set->character, match.distance, existing);
    amm_result_insert(model, match, matches);
    narrow = std::min(narrow, match.distance + amm_match_margin);
  }
}

void amm_tree_search(AMM_MODEL& model, const AMM_TREE_NODE& node, const AMM_SAMPLE& sample, f32 limit,
                     CHOICE_LIST& existing, AMM_MATCHES& matches) {
  for (AMM_PROTO* proto : node.members) {
    if (proto->state == AMM_PROTO::OFF || amm_proto_is_own(*proto, sample)) continue;
    // A set that already has a match needs a nearer one to be worth entering, so its own distance
    // is the limit here.
    const auto known = std::ranges::find(matches.list(), proto->set, &AMM_MATCH::set);
    const f32 own_limit = known != matches.list().end() ? known->distance : limit;
    const f32 distance = amm_proto_distance_within(*proto, sample, own_limit);
    if (distance >= own_limit) continue;
    amm_mark_choices(proto->set->character, distance, existing);
    amm_result_insert(model, {distance, proto, proto->set}, matches);
  }
  // A branch is left out as a whole when its node is too far off. This counts on the node being no
  // farther away than any prototype below it.
  for (const auto& child : node.children)
    if (amm_tree_node_distance(*child, sample, limit) < limit)
      amm_tree_search(model, *child, sample, limit, existing, matches);
}

AMM_MATCHES amm_match_sample(AMM_MODEL& model, const AMM_SAMPLE* by_centroid, const AMM_SAMPLE* by_line,
                             CHOICE_LIST& existing) {
  const f32 limit = amm_match_limit * amm_score_scale;
  // The line matches get a list of their own: the two kinds have different sets for one character,
  // which amm_result_insert would take for two answers. Merging compares the codes instead.
  AMM_MATCHES matches, line_matches;
  if (by_centroid) amm_search_sets(model, BY_CENTROID, *by_centroid, limit, existing, matches);
  if (!by_line) return matches;
  // The tree is used once the centroid has found something; otherwise the sets are searched one by
  // one.
  if (!matches.list().empty() && model.tree_root)
    amm_tree_search(model, *model.tree_root, *by_line, limit, existing, line_matches);
  else
    amm_search_sets(model, BY_LINE, *by_line, limit, existing, line_matches);
  merge(line_matches, matches);
  return matches;
}

i32 amm_classify_glyph(AMM_MODEL& model, const AMM_GLYPH& glyph, CHOICE_LIST& existing, CHOICE_LIST& found) {
  // Scores from an earlier letter or run must go first, because marking keeps the smaller score.
  for (CHOICE* choice : existing)
    if (!choice->is_combined()) choice->amm_score = AMM_NOT_COMPARED;
  const std::optional<AMM_SAMPLE> by_line = line_sample(glyph), by_centroid = centroid_sample(glyph);
  const AMM_MATCHES matches =
      amm_match_sample(model, by_centroid ? &*by_centroid : nullptr, by_line ? &*by_line : nullptr, existing);
  const bool may_be_several = names_several(existing);
  i32 count = 0, best = 0;
  for (const AMM_MATCH& match : matches.list()) {
    if (is_stroke_of_other_sort(model, glyph, match)) continue;
    f32 distance = match.distance;
    // Planes tell the characters apart; how good the match is shows a print of the letter itself.
    if (amm_score_by_samples && by_line)
      distance = static_cast<f32>(amm_proto_nearest_sample(*match.proto, *by_line)) /
                 static_cast<f32>(matches.list().front().proto->ink_area);
    // What is so much farther off than the best answer would count as support for a wrong one.
    constexpr i32 FAR_OFF = 5;
    // Letters that touch look a little like many a letter.
    constexpr i32 FAINT = 9;  // three quarters of the ink differ
    const i32 score = amm_score_of(distance);
    // The first match that is not refused sets the measure. With a best of 0 scores up to 5 pass,
    // with 2 up to 15; the 1 that is added keeps a perfect match from shutting out all others. If
    // the match itself is dropped as faint, count stays 0 and the next one sets it.
    if (count == 0) best = score;
    if (score > FAR_OFF * (best + 1) || (score > FAINT && may_be_several)) continue;
    CHOICE answer = choice_init_codes(CHOICE::AMM, score, choice_codes(match.set->character), match.proto->id);
    answer.amm_score = answer.score;
    choice_list_add(found, answer);
    ++count;
  }
  if (model.amm_options & AMM_MODEL::SHOW_MATCHES && by_line && !matches.list().empty())
    amm_show_alignments(*matches.list().front().proto, *by_line);
  return count;
}

// Measures one given character without a limit, by both kinds of samples, and keeps the smaller
// distance. If there is no sample or no set for it, the candidate counts as not compared, which is
// not the same as a bad score.
void amm_score_candidate(AMM_MODEL& model, const AMM_GLYPH& glyph, CHOICE& candidate) {
  f32 distance = NO_MATCH;
  const auto compare = [&](AMM_ANCHOR anchor, const std::optional<AMM_SAMPLE>& sample) {
    AMM_PROTO_SET* set = sample ? amm_find_set(model, candidate, anchor) : nullptr;
    if (set) distance = std::min(distance, amm_set_best_proto(*set, *sample).distance);
  };
  compare(BY_LINE, line_sample(glyph));
  compare(BY_CENTROID, centroid_sample(glyph));
  candidate.amm_score = distance == NO_MATCH ? AMM_NOT_COMPARED : static_cast<i8>(amm_score_of(distance));
}

}  // namespace zenk
