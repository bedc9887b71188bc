/*
 * Keeps a glyph's answers in one list, highest score first. A report passes the charset's filter
 * and the cap at 1000, then is fused with the entries of the same codes whose attributes allow it.
 * Fused entries leave the list, the rest is put in order, and they go back in by binary search,
 * which needs that order.
 */
#include "Engine/classifiers/zlv/checks/candidate_list.h"

#include <algorithm>
#include <functional>

namespace zenk {

namespace {

constexpr u16 HIGHEST_SCORE = 1000;

// Makes the attributes one when they do not contradict each other.
bool reconcile(std::array<u8, 2>& own, const std::array<u8, 2>& other) {
  // 1 and 255 are opposites and 0 is undecided: 1 against 255 keeps two entries apart, while 0
  // takes over the other's value. Both places are tested before anything is written, so a refusal
  // leaves `own` as it was.
  const auto contradict = [](u8 a, u8 b) { return (a == 1 && b == 255) || (a == 255 && b == 1); };
  if (contradict(own[0], other[0]) || contradict(own[1], other[1])) return false;
  for (std::size_t i = 0; i < own.size(); ++i)
    if (other[i] != 0) own[i] = other[i];
  return true;
}

void zlv_insert_candidates_sorted(ZLV_GLYPH_CONTEXT& glyph, const ZLV_CANDIDATE& candidate) {
  auto& list = glyph.candidates;
  // The search ends behind equal scores, so the earlier candidate keeps its rank.
  list.insert(std::ranges::upper_bound(list, candidate.score, std::greater{}, &ZLV_CANDIDATE::score), candidate);
}

}  // namespace

void zlv_sort_candidates(ZLV_GLYPH_CONTEXT& glyph) {
  const auto is_sorted = [&] {
    return std::ranges::is_sorted(glyph.candidates, std::greater{}, &ZLV_CANDIDATE::score);
  };
  if (!is_sorted()) std::ranges::stable_sort(glyph.candidates, std::greater{}, &ZLV_CANDIDATE::score);
}

ZLV_CANDIDATE* zlv_find_candidate(ZLV_GLYPH_CONTEXT& glyph, u32 code) {
  const auto found = std::ranges::find_if(glyph.candidates, [&](const ZLV_CANDIDATE& x) { return x.codes.is(code); });
  return found == glyph.candidates.end() ? nullptr : &*found;
}

void zlv_merge_candidate(ZLV_GLYPH_CONTEXT& glyph, const ZLV_CANDIDATE& report) {
  constexpr u16 UNSETTLED = 0x30;  // marks that a second opinion takes away
  std::vector<ZLV_CANDIDATE> merged;
  for (auto own = glyph.candidates.begin(); own != glyph.candidates.end();) {
    const bool is_same = own->codes == report.codes && ((own->flags ^ report.flags) & ZLV_CANDIDATE::VARIANT) == 0;
    if (!is_same || !reconcile(own->attributes, report.attributes)) {
      ++own;
      continue;
    }
    // Sources that have all spoken before add no certainty, so the higher score stands.
    if ((own->sources & report.sources) == report.sources) {
      own->score = std::max(own->score, report.score);
    } else {
      own->sources |= report.sources;
      // Independent sources strengthen each other without passing 1000: 600 and 500 give 600 + 500
      // - 300 = 800.
      own->score = static_cast<u16>(own->score + report.score - own->score * report.score / HIGHEST_SCORE);
    }
    own->flags = static_cast<u16>((own->flags | report.flags) & ~UNSETTLED);
    merged.push_back(*own);
    own = glyph.candidates.erase(own);
  }
  zlv_sort_candidates(glyph);
  if (merged.empty()) merged.push_back(report);
  for (const ZLV_CANDIDATE& candidate : merged) zlv_insert_candidates_sorted(glyph, candidate);
}

void zlv_add_candidate(const ZLV_ENGINE& engine, ZLV_GLYPH_CONTEXT& glyph, ZLV_CANDIDATE report) {
  if (report.codes.size() == 1) {
    const u8 code = report.codes[0];
    if (!engine.charset->has(code)) return;
    const ZLV_CHAR_INFO* info = engine.charset->info(code);
    if (glyph.parts.size() > 1 && info && info->marks & ZLV_CHAR_INFO::IN_PARTS)
      report.score = static_cast<u16>(report.score + report.score / 8);
  }
  report.score = std::min(report.score, HIGHEST_SCORE);
  zlv_merge_candidate(glyph, report);
}

}  // namespace zenk
