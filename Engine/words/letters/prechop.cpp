#include "Engine/words/letters/prechop.h"

#include <memory>

#include "Core/debug/debug_hooks.h"
#include "Core/ocrclass/letters/clump_merging.h"
#include "Core/ocrclass/records/candidate.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/engine_state.h"
#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/region.h"
#include "Engine/classifiers/classification_passes.h"
#include "Engine/classifiers/classifier_set.h"
#include "Engine/classifiers/pack/segmentation_scores.h"
#include "Engine/words/letters/chop_search.h"
#include "Engine/words/letters/mark_fixes.h"

namespace zenk {

namespace {

constexpr i32 DOUBTFUL_LETTER = -10234, DOUBTFUL_END = -1824;  // 0.75 and 0.95

// A letter as it counts in a comparison: the sum of two scores, weighted by the length of its outlines.
struct WEIGHED {
  f64 sum = 0, weight = 0;
  void add(i64 score, const LETTER_REC& letter) {
    sum += static_cast<f64>(score) * letter.outline_length;
    weight += letter.outline_length;
  }
  i32 mean() const { return weight > 0 ? static_cast<i32>(sum / weight) : NO_CONFIDENCE; }
};

// A letter over some clumps, read but not entered.
class JOINED_LETTER {
 public:
  JOINED_LETTER(CLUMP& first, CLUMP* end, POLY_REGN& region)
      : letter_(letter_free_standing(first, end, region.clumps)) {
    if (!letter_) return;
    classset_classify_line_letter(classifier_set(), *letter_, 0, region);
    lp_letter_seg_scores(language_pack(), *letter_, region);
  }
  explicit operator bool() const { return letter_ != nullptr; }
  const LETTER_REC& operator*() const { return *letter_; }
  const LETTER_REC* operator->() const { return letter_.get(); }
  i32 score() const { return letter_->own_confidence + letter_->next_confidence; }
  void merge(POLY_REGN& region) { letter_merge_clumps(std::move(letter_), region.clumps); }

 private:
  std::unique_ptr<LETTER_REC> letter_;
};

// A wrong join costs more than a missed one: the clumps must read clearly worse by themselves, unless together they are
// sure.
bool is_worth_it(i32 joined, i32 apart) {
  return static_cast<f32>(apart) < 2.0f * static_cast<f32>(joined) || joined >= DOUBTFUL_END;
}

bool is_letter(const CLUMP* clump) { return clump && !clump_space_kind(*clump) && clump->letters.front(); }

void prechop_region(POLY_REGN& region, PRECHOP_COUNTS& counts) {
  for (CLUMP* clump = region.clumps.front(); clump; clump = region.clumps.get_next(clump)) {
    if (engine_state().cancelled()) return;
    if (!is_letter(clump) || clump_test_flags(*clump, CLUMP::ROW_RUN)) continue;
    const LETTER_REC& letter = *clump->letters.front();
    if (letter_test_flags(letter, LETTER_REC::FORCED)) continue;
    if (clump_test_flags(*clump, CLUMP::LETTER_LIKE)) {
      count_marked_clump(*clump, region.clumps.get_next(clump), counts);
      continue;
    }
    if (letter.own_confidence < DOUBTFUL_LETTER) {
      if (CLUMP* piece = try_chop(*clump, region)) {
        clump = piece;
        ++counts.join;
        continue;
      }
    }
    if (letter.next_confidence < DOUBTFUL_END && try_join(*clump, region)) {
      ++counts.split;
    } else {
      ++counts.kept;
      counts.width_sum += letter.box.width();
    }
  }
}

}  // namespace

void fix_and_prechop_regions(i32 total_clumps, std::span<POLY_REGN* const> regions) {
  constexpr i32 BEGIN = 20, SHARE = 4;  // percent
  for (POLY_REGN* region : regions) fix_quotes(*region);
  show_page(3, "Fix Quotes", "Fix Bullets", STAGE_KIND::SAME);
  for (POLY_REGN* region : regions) fix_bullets(*region);
  show_page(3, "Fix Bullets", "PreChop", STAGE_KIND::SAME);

  i32 done = 0;
  for (POLY_REGN* region : regions) {
    for (CLUMP* clump : region->clumps)
      if (is_letter(clump)) lp_letter_seg_scores(language_pack(), *clump->letters.front(), *region);
    PRECHOP_COUNTS counts;
    prechop_region(*region, counts);
    region_width_estimate(counts, *region);
    done += region->clumps.size();
    const i32 percent = BEGIN + (total_clumps > 0 ? SHARE * done / total_clumps : SHARE);
    engine_state().progress = percent;
    report_progress(percent);
    if (engine_state().cancelled()) return;
  }
  show_page(3, "PreChop", "Fix Fractions", STAGE_KIND::SAME);
  for (POLY_REGN* region : regions) fix_fractions(*region);
}

void count_marked_clump(const CLUMP& clump, const CLUMP* next, PRECHOP_COUNTS& counts) {
  const LETTER_REC* letter = clump.letters.front();
  if (!letter || !letter->chosen) return;
  const u16 code = choice_code(*letter->chosen, 0);
  const std::size_t most_outlines = code >= 0x2000 && code <= 0x20ff ? 1 : 3;
  if (clump.outlines.size() > most_outlines) {
    ++counts.split;
  } else if (next && !clump_space_kind(*next) && next->box.x0 <= clump.box.x1) {
    ++counts.join;
  } else {
    ++counts.kept;
    counts.width_sum += letter->box.width();
  }
}

void region_width_estimate(const PRECHOP_COUNTS& counts, POLY_REGN& region) {
  constexpr f32 MANY = 0.1f;
  constexpr i32 ENOUGH = 10;
  const i32 total = counts.split + counts.join + counts.kept;
  region.splittiness = total > 0 ? static_cast<f32>(counts.split) / static_cast<f32>(total) : 0;
  region.joininess = total > 0 ? static_cast<f32>(counts.join) / static_cast<f32>(total) : 0;
  const bool joined = region.joininess > MANY, broken = region.splittiness > MANY;
  // What was kept of text that touches is wider than its letters, of broken text narrower.
  const f32 share = joined == broken ? 0.6f : joined ? 0.4f : 0.8f;
  if (counts.kept <= ENOUGH)
    region.Width = static_cast<i32>(region.x_height * share);
  else if (joined == broken)
    region.Width = counts.width_sum / counts.kept;
  else
    region.Width =
        static_cast<i32>(share * static_cast<f32>(counts.width_sum) / (static_cast<f32>(counts.kept) * 0.6f));
}

bool try_join(CLUMP& clump, POLY_REGN& region) {
  CLUMP* second = region.clumps.get_next(&clump);
  if (!is_letter(second)) return false;
  CLUMP* third = region.clumps.get_next(second);
  const LETTER_REC &a = *clump.letters.front(), &b = *second->letters.front();
  JOINED_LETTER ab(clump, third, region);
  if (!ab) return false;

  WEIGHED apart, joined;
  apart.add(a.own_confidence + a.next_confidence, a);
  apart.add(b.own_confidence + a.next_confidence, b);
  i32 joined_score = ab.score();
  i32 better = apart.mean();  // of the other ways to read them
  if (is_letter(third) && b.next_confidence < DOUBTFUL_END) {
    // The second one may belong to the third, or all three together.
    const LETTER_REC& c = *third->letters.front();
    CLUMP* end = region.clumps.get_next(third);
    apart = {};
    apart.add(a.own_confidence + a.next_confidence, a);
    apart.add(b.own_confidence + a.next_confidence + b.next_confidence, b);
    apart.add(c.own_confidence + b.next_confidence, c);
    joined.add(ab.score(), *ab);
    joined.add(c.own_confidence + ab->next_confidence, c);
    joined_score = joined.mean();
    JOINED_LETTER abc(clump, end, region);
    const JOINED_LETTER bc(*second, end, region);
    if (abc && bc) {
      WEIGHED other;
      other.add(bc.score() + a.next_confidence, *bc);
      other.add(a.own_confidence + a.next_confidence, a);
      better = other.mean();
      const i32 all = abc.score();
      if (all > better && all > joined_score && all > apart.mean() && is_worth_it(all, apart.mean())) {
        abc.merge(region);
        return true;
      }
    }
  }
  const i32 apart_score = apart.mean();
  if (better >= joined_score || apart_score >= joined_score || !is_worth_it(joined_score, apart_score)) return false;
  ab.merge(region);
  return true;
}

}  // namespace zenk
