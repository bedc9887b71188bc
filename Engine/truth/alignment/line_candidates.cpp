/*
 * Proposes for each true line the engine lines that share the most text with it, then has these
 * measured letter by letter. Shared words are counted first, through an index from text to engine
 * lines; runs of three letters step in for true lines that got no link. The number of links per
 * true line decides whether the page is dense, and with that which resolver runs. The links'
 * `type` is at first a count of shared letters or runs and, once resolved, the score of a letter
 * chain. filter_line_links compares those scores, so it belongs after resolving.
 */
#include "Engine/truth/alignment/line_candidates.h"

#include <algorithm>
#include <string>
#include <unordered_map>

#include "Engine/truth/texts/gt_page.h"
#include "host/base/log.h"
#include "thresholds/comparison_thresholds.h"

namespace zenk {

namespace {

// In which lines something occurs, each line once.
using LINES = std::vector<i32>;
// Looks at the last entry only, so lines have to arrive in ascending order.
void add_line(LINES& lines, i32 line) {
  if (lines.empty() || lines.back() != line) lines.push_back(line);
}

// For one true line: how many letters, or runs of letters, each engine line shares with it.
class LINE_SUMS {
 public:
  LINE_SUMS(const PAIRING_PASS& pass, bool is_first_pass)
      : pass_(pass), is_first_pass_(is_first_pass), sums_(pass.engine_lines.size()) {}

  void add(const LINES& lines, i32 amount) {
    for (const i32 line : lines) {
      i32& sum = sums_[line];
      // A sum of 0 means not yet touched, so `amount` has to be above zero, or a line would be
      // listed twice.
      if (sum == 0) touched_.push_back(line);
      sum += amount;
    }
  }

  // Links the line with those that share the most; seven tenths of `all` are enough. How many it has linked.
  i32 link_best(DIFF_ITEM& gt_line, i32 all) {
    std::ranges::sort(touched_);
    const i32 enough = std::max(1, 7 * all / 10);
    i32 most = 0;
    // At least 1, so that a line whose value has sunk to zero or below is not linked.
    for (const i32 line : touched_) most = std::max(most, std::max(1, value(line)));
    most = std::min(most, enough);
    for (const i32 line : touched_) {
      if (value(line) < most) continue;
      DIFF_ITEM& partner = *pass_.engine_lines[line];
      link_list_insert_typed(gt_line.links, {&gt_line, &partner, gt_line.range, partner.range, value(line)}, most);
    }
    // Clearing the touched sums alone makes the object ready for the next true line without a walk
    // over all engine lines.
    for (const i32 line : touched_) sums_[line] = 0;
    touched_.clear();
    return static_cast<i32>(gt_line.links.size());
  }

  bool empty() const { return touched_.empty(); }

 private:
  // At first a line counts less the more it has besides.
  i32 value(i32 line) const {
    // 10 shared letters in an engine line of 26 count 10 + (10 - 26) / 8 = 8.
    const i32 sum = sums_[line];
    return is_first_pass_ ? sum + (sum - pass_.engine_lines[line]->range.length()) / 8 : sum;
  }

  const PAIRING_PASS& pass_;
  const bool is_first_pass_;
  std::vector<i32> sums_;
  std::vector<i32> touched_;
};

struct CANDIDATES {
  i32 links = 0, unmatched_lines = 0;
};

CANDIDATES line_candidates_by_words(PAIRING_PASS& pass, bool is_first_pass) {
  std::unordered_map<std::u16string, LINES> words;
  for (const auto& word : pass.engine_words)
    add_line(words[letter_range_text(pass.engine_page, word->range.first, word->range.end)], word->number);

  CANDIDATES found;
  LINE_SUMS sums(pass, is_first_pass);
  // Runs through the true words once, which needs them in the order of their lines.
  std::size_t next = 0;
  for (const auto& line : pass.gt_lines) {
    i32 length = 0;
    for (; next < pass.gt_words.size() && pass.gt_words[next]->number == line->place; ++next) {
      const LETTER_RANGE& range = pass.gt_words[next]->range;
      length += range.length();
      const auto at = words.find(letter_range_text(pass.gt_page, range.first, range.end));
      // A word that stands twice in the true line counts twice, even if the engine line has it
      // once.
      if (at != words.end()) sums.add(at->second, range.length());
    }
    if (sums.empty())
      ++found.unmatched_lines;
    else
      found.links += sums.link_best(*line, length);
  }
  return found;
}

i32 line_candidates_by_trigrams(PAIRING_PASS& pass, bool is_first_pass) {
  // Three codes of 16 bits side by side, so that different runs get different keys.
  const auto trigram = [](const DIFF_PAGE& page, i32 i) {
    const GT_LETTER* letter = &page.letters[i];
    return static_cast<u64>(letter[0].code) << 32 | static_cast<u64>(letter[1].code) << 16 | letter[2].code;
  };
  std::unordered_map<u64, LINES> trigrams;
  for (const auto& line : pass.engine_lines)
    for (i32 i = line->range.first; i + 2 < line->range.end; ++i)
      add_line(trigrams[trigram(pass.engine_page, i)], line->place);

  i32 links = 0;
  LINE_SUMS sums(pass, is_first_pass);
  for (const auto& line : pass.gt_lines) {
    if (!line->links.empty()) continue;
    for (i32 i = line->range.first; i + 2 < line->range.end; ++i)
      if (const auto at = trigrams.find(trigram(pass.gt_page, i)); at != trigrams.end()) sums.add(at->second, 1);
    // 12 letters make 10 runs, of which 7 are enough.
    if (!sums.empty()) links += sums.link_best(*line, line->range.length() - 2);
  }
  return links;
}

bool is_too_many(i32 links, std::size_t lines) {
  // The caller has returned already when there are no lines, so the divisor is above zero.
  const f32 mean = static_cast<f32>(links) / static_cast<f32>(lines);
  if (mean <= static_cast<f32>(diffstr_linematch_limit.value)) return false;
  global_log.logger("Mean matches per line=%f", static_cast<f64>(mean));
  return true;
}

}  // namespace

void align_line_candidates(PAIRING_PASS& pass, bool is_first_pass, bool& dense) {
  const std::size_t lines = pass.gt_lines.size();
  const CANDIDATES by_words = line_candidates_by_words(pass, is_first_pass);
  if (lines == 0 || (by_words.links == 0 && by_words.unmatched_lines == 0)) return;
  if (!dense) dense = is_too_many(by_words.links, lines);
  i32 by_trigrams = 0;
  // On a dense page runs of letters are counted only if the words gave no link at all.
  if ((!dense && by_words.unmatched_lines > 0) || by_words.links == 0)
    by_trigrams = line_candidates_by_trigrams(pass, is_first_pass);
  if (!dense) dense = is_too_many(by_words.links + by_trigrams, lines);

  // Links that come from runs alone go to the sparse resolver even on a dense page; the flag then
  // makes it stop at the first free candidate.
  if (dense && by_words.links > 0)
    resolve_lines_dense(pass);
  else
    resolve_lines_sparse(pass, dense);
  // The resolvers mark an engine line as taken by ALIGNED on its first letter. The mark is removed
  // here, because align_beam_search gives the same flag to letters that are really paired.
  for (const auto& word : pass.engine_words)
    gt_letter_set_flags(pass.engine_page.letters[word->range.first], GT_LETTER::ALIGNED, false);
}

void filter_line_links(PAIRING_PASS& pass) {
  // These pointers hold only while no true line's list grows or shrinks. So a link is just marked
  // as dropped at first, and erased at the end.
  std::vector<std::vector<DIFF_LINK*>> of_engine_line(pass.engine_lines.size());
  for (const auto& line : pass.gt_lines)
    for (DIFF_LINK& link : line->links) of_engine_line[link.partner->place].push_back(&link);

  constexpr i32 DROPPED = -1;
  const auto share = static_cast<f32>(diffstr_yfilter_fraction.value);
  for (auto& links : of_engine_line) {
    std::ranges::stable_sort(links, [](const DIFF_LINK* a, const DIFF_LINK* b) { return a->type > b->type; });
    for (std::size_t i = 0; i < links.size(); ++i) {
      if (links[i]->type == DROPPED) continue;
      // With a fraction of 0.5, a link of score 300 drops an overlapping one of 140 and keeps one
      // of 160. Links to separate parts of the engine line leave each other alone.
      const f32 least = share * static_cast<f32>(links[i]->type);
      for (std::size_t k = i + 1; k < links.size(); ++k)
        if (links[k]->partner_range.overlaps(links[i]->partner_range) && static_cast<f32>(links[k]->type) < least)
          links[k]->type = DROPPED;
    }
  }
  for (const auto& line : pass.gt_lines)
    std::erase_if(line->links, [](const DIFF_LINK& link) { return link.type == DROPPED; });
}

}  // namespace zenk
