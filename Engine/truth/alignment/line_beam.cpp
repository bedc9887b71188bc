#include "Engine/truth/alignment/line_beam.h"

#include <algorithm>
#include <tuple>

#include "Engine/truth/texts/gt_page.h"
#include "thresholds/comparison_thresholds.h"

namespace zenk {

namespace {

constexpr i32 STEP_BACK = 9;  // what a pair costs that stands before the last one on the page
constexpr i32 START = -1;

// What a pair may follow, and the score of the chain that comes of it. The best ones first.
struct CANDIDATE {
  i32 before = START, score = 0;
};
using CANDIDATE_LIST = std::vector<CANDIDATE>;

// The score that a further candidate has to exceed.
i32 beam_push_candidate(CANDIDATE candidate, std::size_t beam, CANDIDATE_LIST& list) {
  const auto at = std::ranges::find_if(list, [&](const CANDIDATE& c) { return c.score < candidate.score; });
  if (static_cast<std::size_t>(at - list.begin()) < beam) list.insert(at, candidate);
  if (list.size() > beam) list.resize(beam);
  return list.size() == beam ? list.back().score : 0;
}

class BEAM_SEARCH {
 public:
  explicit BEAM_SEARCH(PAIRING_PASS& pass)
      : pass_(pass),
        beam_(static_cast<std::size_t>(std::max(1, diffstr_beamsize.value))),
        held_(pass.engine_lines.size()),
        words_((pass.engine_lines.size() + 63) / 64) {}

  i32 run(std::vector<DIFF_LINK>& accepted) {
    const DIFF_ITEM* previous = nullptr;
    for (const auto& line : pass_.gt_lines) {
      std::ranges::stable_sort(line->links, [](const DIFF_LINK& a, const DIFF_LINK& b) {
        return std::tuple(a.range.first, a.range.end, -a.type) < std::tuple(b.range.first, b.range.end, -b.type);
      });
      const DIFF_ITEM* before = previous && previous->number == line->number ? previous : nullptr;
      firsts_.emplace_back();
      for (const DIFF_LINK& link : line->links) {
        firsts_.back().push_back(START);
        find_candidates(link, before);
        beam_extend(link, firsts_.back().back());
      }
      previous = line.get();
    }
    return accept(accepted);
  }

 private:
  // A chain, told by its last pair.
  struct HYPOTHESIS {
    const DIFF_LINK* link;
    i32 score, before;
    bool goes_on = false;
  };

  HYPOTHESIS& at(i32 i) { return hypotheses_[i]; }
  const DIFF_ITEM* line_of(const CANDIDATE& c) { return c.before == START ? nullptr : at(c.before).link->item; }

  // The engine lines that a chain has used, a bit each: most pairs can follow it without a walk along the chain.
  bool uses(i32 hypothesis, const DIFF_ITEM& engine_line) const {
    const auto line = static_cast<std::size_t>(engine_line.place);
    return used_[static_cast<std::size_t>(hypothesis) * words_ + line / 64] >> line % 64 & 1;
  }
  bool can_follow(const DIFF_LINK& link, i32 hypothesis) {
    // True lines come in order, so only the last pairs of the chain can be of the same one.
    for (i32 i = hypothesis; i != START && at(i).link->item == link.item; i = at(i).before)
      if (at(i).link->range.overlaps(link.range)) return false;
    if (!uses(hypothesis, *link.partner)) return true;
    for (i32 i = hypothesis; i != START; i = at(i).before)
      if (at(i).link->partner_range.overlaps(link.partner_range)) return false;
    return true;
  }

  void push(i32 before, i32 score) { cut_off_ = beam_push_candidate({before, score}, beam_, candidates_); }

  void find_candidates(const DIFF_LINK& link, const DIFF_ITEM* previous) {
    candidates_.clear();
    push(START, link.type);
    const i32 line = link.partner->place;
    for (i32 i = line; i >= 0; --i) {
      for (const i32 h : held_[i]) {
        if (at(h).score + link.type <= cut_off_) break;  // the best ones stand first
        if (at(h).link->partner_range.end <= link.partner_range.first && can_follow(link, h))
          push(h, at(h).score + link.type);
      }
      if (previous && previous->links.size() == 1 && line_of(candidates_.front()) == previous) break;
    }
    const bool follows_previous = previous && line_of(candidates_.front()) == previous;
    if (follows_previous) {
      const i32 end = at(candidates_.front().before).link->range.end;
      for (const i32 h : firsts_[previous->place])
        if (h != START && at(h).score + link.type - STEP_BACK > cut_off_ && at(h).link->range.first >= end &&
            can_follow(link, h))
          push(h, at(h).score + link.type);
    }
    const bool starts_anew = !previous && candidates_.front().before == START;
    if (cut_off_ != 0 && (follows_previous || starts_anew)) return;
    for (std::size_t i = static_cast<std::size_t>(line); i < held_.size(); ++i)
      for (const i32 h : held_[i]) {
        const i32 score = at(h).score + link.type - STEP_BACK;
        if (score <= cut_off_) break;
        if (at(h).link->partner_range.first >= link.partner_range.end && !knows_both_blocks(h, link) &&
            can_follow(link, h))
          push(h, score);
      }
  }

  // Whether the chain has been in the true block and in the page's block already: then the step back is none between
  // columns. Only the last pairs are looked at, so that the walk stays short.
  bool knows_both_blocks(i32 hypothesis, const DIFF_LINK& link) {
    constexpr int FAR = 200;
    bool gt_block = false, engine_block = false;
    for (int steps = 0; hypothesis != START && steps < FAR; hypothesis = at(hypothesis).before, ++steps) {
      gt_block |= at(hypothesis).link->item->number == link.item->number;
      engine_block |= at(hypothesis).link->partner->number == link.partner->number;
      if (gt_block && engine_block) return true;
    }
    return false;
  }

  // Turns the candidates into chains that the engine's line holds, as long as they are among its best.
  void beam_extend(const DIFF_LINK& link, i32& first) {
    std::vector<i32>& held = held_[link.partner->place];
    std::size_t count = 0, cursor = 0;
    const auto overlaps = [&](i32 h) { return at(h).link->partner_range.overlaps(link.partner_range); };
    for (const CANDIDATE& candidate : candidates_) {
      for (; count < beam_ && cursor < held.size() && at(held[cursor]).score >= candidate.score; ++cursor)
        count += overlaps(held[cursor]);
      if (count >= beam_) break;
      const i32 made = add(link, candidate);
      if (first == START) first = made;
      held.insert(held.begin() + static_cast<std::ptrdiff_t>(cursor++), made);
      ++count;
    }
    for (; count < beam_ && cursor < held.size(); ++cursor) count += overlaps(held[cursor]);
    held.erase(std::remove_if(held.begin() + static_cast<std::ptrdiff_t>(cursor), held.end(), overlaps), held.end());
  }

  i32 add(const DIFF_LINK& link, const CANDIDATE& candidate) {
    const auto made = static_cast<i32>(hypotheses_.size());
    hypotheses_.push_back({&link, candidate.score, candidate.before});
    used_.resize(used_.size() + words_);
    u64* used = &used_[static_cast<std::size_t>(made) * words_];
    if (candidate.before != START) {
      at(candidate.before).goes_on = true;
      std::copy_n(&used_[static_cast<std::size_t>(candidate.before) * words_], words_, used);
    }
    const auto line = static_cast<std::size_t>(link.partner->place);
    used[line / 64] |= u64{1} << line % 64;
    return made;
  }

  i32 accept(std::vector<DIFF_LINK>& accepted) {
    i32 best = START;
    for (const std::vector<i32>& held : held_)
      for (const i32 h : held)
        if (!at(h).goes_on && (best == START || at(h).score > at(best).score)) best = h;
    if (best == START) return 0;
    const i32 score = at(best).score;
    const std::size_t first = accepted.size();
    for (i32 i = best; i != START; i = at(i).before) accepted.push_back(*at(i).link);
    std::reverse(accepted.begin() + static_cast<std::ptrdiff_t>(first), accepted.end());
    const auto mark = [](DIFF_PAGE& page, const LETTER_RANGE& range) {
      for (i32 i = range.first; i < range.end; ++i) gt_letter_set_flags(page.letters[i], GT_LETTER::ALIGNED, true);
    };
    for (std::size_t i = first; i < accepted.size(); ++i) {
      mark(pass_.gt_page, accepted[i].range);
      mark(pass_.engine_page, accepted[i].partner_range);
    }
    return score;
  }

  PAIRING_PASS& pass_;
  const std::size_t beam_;
  std::vector<std::vector<i32>> held_;    // by engine line: chains that end there, the best one first
  std::vector<std::vector<i32>> firsts_;  // by true line and link: the first chain made of it
  std::vector<HYPOTHESIS> hypotheses_;
  const std::size_t words_;
  std::vector<u64> used_;
  CANDIDATE_LIST candidates_;
  i32 cut_off_ = 0;
};

}  // namespace

i32 align_beam_search(PAIRING_PASS& pass, std::vector<DIFF_LINK>& accepted) { return BEAM_SEARCH(pass).run(accepted); }

}  // namespace zenk
