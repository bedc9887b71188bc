#include "Engine/words/letters/prechop.h"

#include <algorithm>
#include <limits>
#include <memory>
#include <string_view>
#include <vector>

#include "Core/debug/debug_hooks.h"
#include "Core/debug/debug_windows.h"
#include "Core/ocrclass/letters/clump_merging.h"
#include "Core/ocrclass/records/candidate.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/engine_state.h"
#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/region.h"
#include "Engine/analysis/confidence.h"
#include "Engine/chop/separation_chopper.h"
#include "Engine/classifiers/classification_passes.h"
#include "Engine/classifiers/classifier_set.h"
#include "Engine/classifiers/pack/candidate_confidence.h"
#include "Engine/classifiers/pack/segmentation_scores.h"
#include "Engine/words/letters/chop_search.h"
#include "Engine/words/letters/known_letter_pass.h"
#include "Engine/words/letters/mark_fixes.h"

namespace zenk {

namespace {

constexpr i32 DOUBTFUL_LETTER = right_in(0.75), DOUBTFUL_END = right_in(0.95);

constexpr u32 SETTLED = LETTER_REC::FORCED | LETTER_REC::KNOWN;

bool is_joinable(const CLUMP* clump) {
  return is_letter(clump) && !clump_test_flags(*clump, CLUMP::ROW_RUN | CLUMP::LETTER_LIKE) &&
         !letter_test_flags(*clump->letters.front(), SETTLED);
}

constexpr i32 SURE = -100, UNREADABLE = -40000, CSEL_DISAGREES = 4000, FOR_EACH_JOIN = 3000;

bool is_stroke(const CHOICE& choice) {
  constexpr std::u16string_view STROKES = u"lI1|!";
  return choice.count == 1 && STROKES.find(static_cast<char16_t>(choice_code(choice, 0))) != STROKES.npos;
}

// How well a letter reads as a whole: what pcc makes of its shape, a little less where csel sees another. Of a plain
// stroke pcc is never sure, since its look-alikes share what it believes.
i32 shape_score(const LETTER_REC& letter) {
  const CHOICE *pcc = nullptr, *csel = nullptr;
  for (const CHOICE* choice : letter.candidates) {
    if (choice->is_combined()) continue;
    if (choice->source == CHOICE::PCC && !pcc) pcc = choice;
    if (choice->source == CHOICE::CSEL && !csel) csel = choice;
  }
  if (!pcc || choice_code(*pcc, 0) == CODE_REJECT) return UNREADABLE;
  constexpr i32 SHARED_BY_STROKES = 12000;
  if (is_stroke(*pcc) && (!csel || is_stroke(*csel)))
    return std::min(lp_source_confidence(*pcc) + SHARED_BY_STROKES, 0);
  // csel knows no letters of special scripts, and is not asked.
  const bool agrees = csel ? choice_same_codes(*csel, *pcc) : is_read_without_csel();
  return std::max(lp_source_confidence(*pcc), UNREADABLE) - (agrees ? 0 : CSEL_DISAGREES);
}

// Finds how the clumps of a broken stretch read best: which of them are letters, and which only parts of one.
class JOIN_SEARCH {
 public:
  JOIN_SEARCH(CLUMP& first, POLY_REGN& region)
      : region_(region), max_width_(static_cast<i32>(region.x_height * WIDEST_LETTER + 0.5f)) {
    // One more clump on each side: it may belong to what is doubtful.
    bool any = false, before = true;
    for (CLUMP* clump = &first; is_joinable(clump) && clumps_.size() < LONGEST; clump = region.clumps.get_next(clump)) {
      const bool doubtful = is_doubtful(*clump);
      if (!doubtful && !before) break;
      clumps_.push_back(clump);
      any |= doubtful;
      before = doubtful;
    }
    if (!any || clumps_.size() < 2) clumps_.clear();
    for (const CLUMP* clump : clumps_) scores_.push_back(shape_score(*clump->letters.front()));
  }

  // The last letter of the stretch is then `last`.
  bool run(CLUMP*& last) {
    if (clumps_.empty()) return false;
    last = clumps_.back();
    best_.resize(clumps_.size() + 1);
    for (std::size_t end = 1; end <= clumps_.size(); ++end) {
      best_[end].value = -std::numeric_limits<f64>::infinity();
      for (std::size_t count = 1; count <= std::min(end, MOST_PARTS); ++count) try_letter(end - count, end);
    }
    const bool last_is_joined = best_.back().letter != nullptr;
    std::vector<std::unique_ptr<LETTER_REC>> joined;  // from the last one to the first
    for (std::size_t end = clumps_.size(); end > 0; end = best_[end].begin)
      if (best_[end].letter) joined.push_back(std::move(best_[end].letter));
    best_.clear();  // the others refer to clumps that go now
    for (std::unique_ptr<LETTER_REC>& letter : joined) {
      CLUMP& clump = letter_merge_clumps(std::move(letter), region_.clumps);
      lp_letter_seg_scores(language_pack(), *clump.letters.front(), region_);
      if (last_is_joined && &letter == &joined.front()) last = &clump;
    }
    return !joined.empty();
  }

 private:
  static constexpr f32 WIDEST_LETTER = 2.3f;  // x-heights: a W, which falls into two V
  // In type so many pixels tall no hairline vanishes: stems that are set apart (in x-heights) are letters, even when
  // they are too thin for the classifiers.
  static constexpr f32 HEADLINE = 28, GAP_IN_LETTER = 0.12f;
  static constexpr std::size_t MOST_PARTS = 4, LONGEST = 60;

  struct WAY {
    f64 value = 0;
    std::size_t begin = 0;
    std::unique_ptr<LETTER_REC> letter;  // null: one clump as it is
  };

  static bool is_doubtful(const CLUMP& clump) {
    const LETTER_REC& letter = *clump.letters.front();
    return letter.own_confidence < DOUBTFUL_LETTER || letter.next_confidence < DOUBTFUL_END;
  }

  // Reading a letter costs much more than this. What reads well by itself and stands apart is no part of another one,
  // and where all read well, none is.
  bool may_be_one(std::size_t begin, std::size_t end) const {
    constexpr i32 GOOD = -2000;
    constexpr f32 APART = 0.15f;  // x-heights
    for (std::size_t i = begin + 1; i < end; ++i) {
      const i32 gap = clumps_[i]->box.x0 - clumps_[i - 1]->box.x1;
      if (static_cast<f32>(gap) > region_.x_height * APART && std::max(scores_[i - 1], scores_[i]) >= SURE)
        return false;
    }
    return *std::min_element(scores_.begin() + static_cast<std::ptrdiff_t>(begin),
                             scores_.begin() + static_cast<std::ptrdiff_t>(end)) < GOOD;
  }

  // In pixels, between the clumps of one letter.
  i32 widest_gap(std::size_t begin, std::size_t end) const {
    i32 widest = 0;
    for (std::size_t i = begin + 1; i < end; ++i)
      widest = std::max(widest, clumps_[i]->box.x0 - clumps_[i - 1]->box.x1);
    return widest;
  }

  // What nobody can read as one letter swallows none that reads by itself: a full stop below the arm of a "y" that
  // touches the letter before it. Nor does it swallow the thin stems of a headline.
  bool may_not_be_lost(std::size_t begin, std::size_t end) const {
    constexpr i32 READS = -8000;
    const i32 best = *std::max_element(scores_.begin() + static_cast<std::ptrdiff_t>(begin),
                                       scores_.begin() + static_cast<std::ptrdiff_t>(end));
    return best > READS || (is_headline_ && widest_gap(begin, end) > region_.x_height * GAP_IN_LETTER);
  }

  // An "m" may fall into "r" and "n"; but then it reads as well as these.
  bool holds_two_letters(std::size_t begin, std::size_t end) const {
    constexpr f32 LEAST = 0.5f;  // x-heights
    int sure = 0;
    for (std::size_t i = begin; i < end; ++i)
      sure += scores_[i] >= SURE && static_cast<f32>(clumps_[i]->box.height()) > region_.x_height * LEAST;
    return sure > 1;
  }

  // Parts of a letter lie close together.
  i32 cost_of_gaps(std::size_t begin, std::size_t end) const {
    constexpr f32 NEAR = 0.1f, FOR_AN_X_HEIGHT = 80000;
    f32 wide = 0;  // x-heights
    for (std::size_t i = begin + 1; i < end; ++i)
      wide += std::max(0.f, static_cast<f32>(clumps_[i]->box.x0 - clumps_[i - 1]->box.x1) / region_.x_height - NEAR);
    return static_cast<i32>(FOR_AN_X_HEIGHT * wide);
  }

  void try_letter(std::size_t begin, std::size_t end) {
    CLUMP &first = *clumps_[begin], &last = *clumps_[end - 1];
    std::unique_ptr<LETTER_REC> joined;
    const LETTER_REC* letter = first.letters.front();
    if (end - begin > 1) {
      if (!may_be_one(begin, end)) return;
      if (std::max(last.box.x1, first.box.x1) - first.box.x0 > max_width_) return;
      joined = letter_free_standing(first, region_.clumps.get_next(&last), region_.clumps);
      if (!joined || !may_win(*joined, begin, end)) return;
      classset_classify_line_letter(classifier_set(), *joined, 0, region_);
      letter = joined.get();
    }
    const i32 own_score = joined ? shape_score(*joined) : scores_[begin];
    if (joined && own_score <= UNREADABLE && may_not_be_lost(begin, end)) return;
    if (joined && own_score < SURE && holds_two_letters(begin, end)) return;
    const f64 value = value_of(own_score, *letter, begin, end);
    if (value > best_[end].value) best_[end] = {value, begin, std::move(joined)};
  }

  f64 value_of(i32 own_score, const LETTER_REC& letter, std::size_t begin, std::size_t end) const {
    const i32 score = own_score + FOR_EACH_JOIN * static_cast<i32>(end - begin - 1) - cost_of_gaps(begin, end);
    return best_[begin].value + static_cast<f64>(score) * letter.outline_length;
  }

  // Few joins are better than the parts. Many could not be however well they read, since their parts stand apart. Most
  // others show it as soon as pcc has seen them, whatever csel would say.
  bool may_win(LETTER_REC& joined, std::size_t begin, std::size_t end) const {
    constexpr bool ALSO_UNREAD = true;
    constexpr i32 CERTAIN = 0;
    if (value_of(CERTAIN, joined, begin, end) <= best_[end].value) return false;
    classset_classify_line_letter(classifier_set(), joined, 0, region_, ALSO_UNREAD, LINE_PASS::PCC);
    const i32 most = shape_score(joined) + CSEL_DISAGREES;
    joined.chosen = nullptr;
    joined.candidates.delete_all();
    letter_set_flags(joined, LETTER_REC::PCC_RESULT | LETTER_REC::PCC_CERTAIN, false);
    return value_of(most, joined, begin, end) > best_[end].value;
  }

  POLY_REGN& region_;
  const i32 max_width_;
  const bool is_headline_ = region_.x_height >= HEADLINE;
  std::vector<CLUMP*> clumps_;
  std::vector<i32> scores_;  // of their letters as they are
  std::vector<WAY> best_;    // to read the clumps up to each end
};

void show_letter(const char* what, const CLUMP& clump) {
  const LETTER_REC* letter = clump.letters.front();
  if (!letter || !debug_window_active(prechop_window, &clump.box)) return;
  const CHOICE* choice = letter_top_choice(*letter);
  debug_window_printf(prechop_window, &clump.box, "%s (%d,%d)->(%d,%d): %s", what, clump.box.x0, clump.box.y0,
                      clump.box.x1, clump.box.y1, choice ? choice_text(*choice).c_str() : "no reading\n");
}

bool ends_run(const CLUMP& clump) {
  return clump_test_flags(clump, CLUMP::LINE_END) ||
         (is_letter(&clump) && letter_test_flags(*clump.letters.front(), LETTER_REC::KNOWN));
}

// Two letters that lean towards each other may read as one of these, and well: "VV" as a "W".
bool may_be_two_letters(LETTER_REC& letter, const DLIST<CLUMP>& clumps) {
  constexpr std::u16string_view READ_FROM_TWO = u"wWvVyYTPp";
  const CHOICE* first = letter.candidates.front();
  return first && first->count == 1 &&
         READ_FROM_TWO.find(static_cast<char16_t>(choice_code(*first, 0))) != READ_FROM_TWO.npos &&
         try_sepchop(letter, clumps);
}

// Joins and cuts what stands between two letters that are known in advance, or up to the end of its line. The clump
// that ends the run, or null.
CLUMP* prechop_uncovered_run(CLUMP& first, POLY_REGN& region, PRECHOP_COUNTS& counts) {
  const bool some_are_known = grid_is_built(classifier_set().known_letters);
  CLUMP* const before = region.clumps.get_prev(&first);  // joining may replace the first one
  CLUMP* clump = &first;
  while (clump && !ends_run(*clump)) {
    if (engine_state().cancelled()) return nullptr;
    CLUMP* const start = clump;
    if (is_joinable(clump) && try_join(clump, region)) {
      ++counts.split;
      show_letter("joined", *clump);
    }
    if (clump == start) clump = region.clumps.get_next(clump);
  }
  CLUMP* const end = clump;
  for (clump = before ? region.clumps.get_next(before) : region.clumps.front(); clump != end;
       clump = region.clumps.get_next(clump)) {
    if (engine_state().cancelled()) return nullptr;
    if (!is_letter(clump) || clump_test_flags(*clump, CLUMP::ROW_RUN)) continue;
    LETTER_REC& letter = *clump->letters.front();
    if (letter_test_flags(letter, SETTLED)) continue;
    if (clump_test_flags(*clump, CLUMP::LETTER_LIKE)) {
      count_marked_clump(*clump, region.clumps.get_next(clump), counts);
      continue;
    }
    const bool reads_badly = letter.own_confidence < DOUBTFUL_LETTER && shape_score(letter) < SURE;
    if (reads_badly || (some_are_known && may_be_two_letters(letter, region.clumps))) {
      if (CLUMP* piece = try_chop(*clump, region)) {
        clump = piece;
        show_letter("cut, first piece", *clump);
        ++counts.join;
        // What was cut off may be the part that a broken neighbour lacks.
        if (some_are_known && try_join(clump, region)) ++counts.split;
        continue;
      }
    }
    ++counts.kept;
    counts.width_sum += letter.box.width();
  }
  return end;
}

void prechop_region(POLY_REGN& region, PRECHOP_COUNTS& counts) {
  for (CLUMP* clump = region.clumps.front(); clump;)
    clump = ends_run(*clump) ? region.clumps.get_next(clump) : prechop_uncovered_run(*clump, region, counts);
}

}  // namespace

void fix_and_prechop_regions(i32 total_clumps, std::span<POLY_REGN* const> regions) {
  constexpr i32 BEGIN = 20, SHARE = 4;  // percent
  const bool has_yeru = language_group_mask() & LANG_GROUP_CYRILLIC;
  for (POLY_REGN* region : regions) {
    if (has_yeru) fix_yeru(*region);
    fix_quotes(*region);
  }
  show_page(3, "Fix Quotes", "Fix Bullets", STAGE_KIND::SAME);
  for (POLY_REGN* region : regions) fix_bullets(*region);
  show_page(3, "Fix Bullets", "PreChop", STAGE_KIND::SAME);

  i32 done = 0;
  for (POLY_REGN* region : regions) {
    for (CLUMP* clump : region->clumps)
      if (is_letter(clump)) lp_letter_seg_scores(language_pack(), *clump->letters.front(), *region);
    PRECHOP_COUNTS counts;
    known_letter_pass(*region, classifier_set().known_letters, KNOWN_LETTER_MODE::CUT, counts);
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

bool try_join(CLUMP*& clump, POLY_REGN& region) { return JOIN_SEARCH(*clump, region).run(clump); }

}  // namespace zenk
