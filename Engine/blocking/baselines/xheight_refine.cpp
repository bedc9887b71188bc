/*
 * Gives each word of a line a text size of its own, chosen by the votes of its letters. The sizes
 * known to the line, its region and the page are gathered, with one more made from sure readings
 * that none of them explains, and the letters vote on each. Close letters form runs, and
 * neighbouring runs that favour the same size decide together. The winner is then cut at word
 * borders, moved to the heights found there and left in the line's size_candidates. Words must be
 * found before the vote, and the new levels are applied once all regions are through.
 */
#include "Engine/blocking/baselines/xheight_refine.h"

#include <algorithm>
#include <cmath>
#include <memory>
#include <string_view>
#include <vector>

#include "Core/ocrclass/records/letter.h"
#include "Engine/blocking/baselines/baseline_curve_fit.h"
#include "Engine/blocking/baselines/letter_levels.h"
#include "Engine/blocking/baselines/line_words.h"
#include "Engine/blocking/baselines/xheight_fill.h"
#include "Engine/blocking/baselines/xheight_measure.h"
#include "Engine/blocking/baselines/xheight_scores.h"
#include "host/base/statistics.h"

namespace zenk {
namespace {

constexpr f64 SAME_X = 1.1, SAME_CAP = 1.15;
constexpr i32 SURE_VOTE = 4;
constexpr i32 VOTE_MARGIN = 5;  // that a size must lead by
constexpr f64 WIDEST_GAP = 2;   // between letters of a run, in x-heights
constexpr i32 NO_VOTE = 5;      // top class of a letter that does not vote
constexpr i32 ENOUGH_LETTERS = 20, ENOUGH_LINES = 3;

// Goes by the first code of the first candidate; a missing letter or choice gives code 0 and so no
// bracket. Codes from 128 up are turned away before the cast to char, which would cut 0x128 down
// to 0x28, a "(".
bool is_bracket(const CLUMP& clump) {
  const LETTER_REC* letter = clump.letters.front();
  const CHOICE* choice = letter ? letter->candidates.front() : nullptr;
  const u16 code = choice ? choice_code(*choice, 0) : 0;
  return code && code < 128 && std::string_view("(){}[]").find(static_cast<char>(code)) != std::string_view::npos;
}

// Marks the base boxes themselves, which keeps these letters out of both vote_for and
// measure_part. The sure class stays as it is, and line_class_estimate goes by that one. A height
// equal to min_size still counts as too small.
void leave_out_letters(const BK_LINE& line, i32 min_size) {
  for (LineGapRecord* letter : line.baseboxes) {
    const bool unclear = letter->top_class == TOP_BASE_OR_X || letter->top_class == TOP_X_OR_CAP;
    if (unclear || height_above_baseline(*letter) <= min_size || clump_test_flags(*letter->clump, CLUMP::ROW_RUN) ||
        is_bracket(*letter->clump))
      letter->top_class = NO_VOTE;
  }
}

// One letter's vote on one size. A letter read as reaching a line speaks for the size if its
// height fits that line and against it by the same weight if not: 4 where the sure class agrees
// with the class, else 1.
i32 vote_for(const LineGapRecord& letter, const XheightRecord& size) {
  const f64 height = height_above_baseline(letter);
  const bool is_x = approximately_equal_double(height, size.x_mean, SAME_X);
  const bool is_cap = approximately_equal_double(height, size.cap_mean, SAME_CAP);
  const i32 weight = letter.top_sure == letter.top_class ? SURE_VOTE : 1;
  switch (letter.top_class) {
    case TOP_X:
      return is_x ? weight : -weight;
    case TOP_CAP:
      return is_cap ? weight : -weight;
    // Class 0 names neither line, so the height alone speaks, and weakly. With a cap_mean of 30
    // the limit is 34.5: a height of 36 votes -1, while one below the limit that fits neither mean
    // votes 0.
    case 0:
      return is_cap || is_x ? 1 : height > SAME_CAP * size.cap_mean ? -1 : 0;
    default:
      return 0;
  }
}

// The size of letters whose reading is sure, and which none of the sizes explains; null when there are none.
std::unique_ptr<XheightRecord> line_class_estimate(const BK_LINE& line, const TEXT_SIZES& sizes,
                                                   const XheightRecord& reference) {
  f64 x_sum = 0, cap_sum = 0;
  i32 x_count = 0, cap_count = 0;
  const auto any_explains = [&sizes](f64 height, f64 XheightRecord::*mean, f64 limit) {
    return std::ranges::any_of(
        sizes, [=](const XheightRecord* size) { return approximately_equal_double(height, size->*mean, limit); });
  };
  for (const LineGapRecord* letter : line.baseboxes) {
    const f64 height = height_above_baseline(*letter);
    if (letter->top_sure == TOP_X && !any_explains(height, &XheightRecord::x_mean, SAME_X))
      x_sum += height, ++x_count;
    else if (letter->top_sure == TOP_CAP && !any_explains(height, &XheightRecord::cap_mean, SAME_CAP))
      cap_sum += height, ++cap_count;
  }
  // From here on at least one count is above 0, and the choice below divides by the larger one.
  if (x_count == 0 && cap_count == 0) return nullptr;
  std::unique_ptr<XheightRecord> size = xheight_copy(reference);
  // One height is kept, that with more letters; a tie goes to the x-height. Sure "x" letters of
  // 20, 21 and 22 beside one capital give an x_mean of 21 with a count of 3, and zeros for the
  // capitals.
  const bool by_cap = cap_count > x_count;
  size->x_count = by_cap ? 0 : x_count;
  size->x_mean = by_cap ? 0 : x_sum / x_count;
  size->cap_count = by_cap ? cap_count : 0;
  size->cap_mean = by_cap ? cap_sum / cap_count : 0;
  return size;
}

// A part of a line within one word, measured by the size that its run has chosen.
std::unique_ptr<XheightRecord> measure_part(BASEBOXES part, const XheightRecord& chosen) {
  const f64 x = chosen.x_mean, cap = chosen.cap_mean;
  STAT_1D xs, caps;
  f64 x_squares = x * x, cap_squares = cap * cap;
  // The chosen means go in as first samples, so neither mean lacks a sample and a few letters move
  // it only part of the way. From x = 20, letters of 21 and 22 give (20 + 21 + 22) / 3 = 21.
  xs.add(x), caps.add(cap);
  i32 taller = 0;
  for (const LineGapRecord* letter : part) {
    if (letter->top_class == NO_VOTE) continue;
    const f64 height = height_above_baseline(*letter);
    // A height just as far from both means is tried as a capital.
    const bool nearer_x = std::abs(height - x) < std::abs(height - cap);
    if (nearer_x && approximately_equal_double(height, x, SAME_X))
      xs.add(height), x_squares += height * height;
    else if (!nearer_x && approximately_equal_double(height, cap, SAME_CAP))
      caps.add(height), cap_squares += height * height;
    else if (height > cap)
      ++taller;
  }
  std::unique_ptr<XheightRecord> size = xheight_copy(chosen);
  size->first_piece = part.front();
  size->last_piece = part.back();
  size->word = part.front()->word;
  size->x_mean = xs.mean();
  size->cap_mean = caps.mean();
  // The copied counts stay, so the squares found here are scaled from the samples of this part to
  // those counts. The 1 added keeps the sum above what the rescaled samples alone would give.
  size->x_squares = size->x_count * x_squares / xs.count() + 1;
  size->cap_squares = size->cap_count * cap_squares / caps.count() + 1;

  // Means that have moved too close together cannot both hold: beside an x of 20 a capital needs
  // at least 23.8. The better supported one stays, and the other is derived from it.
  if (size->cap_mean < LEAST_CAP_RATIO * size->x_mean) {
    // More than 2 samples means at least two letters besides the chosen mean. With as many samples
    // on both sides, a single letter taller than the capitals tips the choice to the x-height,
    // since the real capitals may be those taller ones.
    const bool caps_lead = caps.count() > 2 && caps.count() >= xs.count() && (xs.count() < caps.count() || taller == 0);
    if (caps_lead) {
      size->x_mean = size->cap_mean / CAP_OF_X;
    } else {
      size->cap_mean = CAP_OF_X * size->x_mean;
      size->cap_squares = std::max(size->cap_squares, size->cap_mean * size->cap_mean * caps.count() + 1);
    }
  }
  return size;
}

// The votes of a line's letters for each of some sizes.
class LineVote {
 public:
  // The reference is found by address, so it must be an element of `sizes`, not a copy. If it is
  // not found, its index equals the number of sizes, and choose then prefers none.
  LineVote(const BK_LINE& line, const TEXT_SIZES& sizes, const XheightRecord& reference)
      : letters_(line.baseboxes.begin(), line.baseboxes.end()),
        sizes_(sizes.begin(), sizes.end()),
        reference_(static_cast<std::size_t>(std::ranges::find(sizes_, &reference) - sizes_.begin())),
        widest_gap_(WIDEST_GAP * reference.x_mean) {
    for (const LineGapRecord* letter : letters_) {
      VOTES row;
      for (const XheightRecord* size : sizes_) row.push_back(vote_for(*letter, *size));
      from_left_.push_back(row);
    }
    from_right_ = from_left_;
    // Running sums within a run, which is why one loop must go up and the other down. Votes of 4,
    // 1 and -1 for a size become 4, 5, 4 from the left and 4, 0, -1 from the right, so either end
    // of a run holds its total.
    for (std::size_t i = 1; i < letters_.size(); ++i)
      if (are_close(i - 1)) add(from_left_[i], from_left_[i - 1]);
    for (std::size_t i = letters_.size(); i-- > 1;)
      if (are_close(i - 1)) add(from_right_[i - 1], from_right_[i]);
  }

  // Hands each run of letters, from first to last, with the size that it has chosen to `use`.
  template <class Use>
  void choose(Use use) const {
    std::size_t start = 0;
    VOTES carried(sizes_.size());
    std::vector<bool> was_good(sizes_.size(), true);
    for (std::size_t end = 0; end < letters_.size(); ++end) {
      const bool is_last = end + 1 == letters_.size();
      if (!is_last && are_close(end)) continue;
      VOTES totals = from_left_[end];
      // The sizes in the lead are taken from this run alone, then narrowed to those that led in
      // every run joined so far. The test against the next run makes sure that at least one
      // remains after joining.
      std::vector<bool> good = leading(totals);
      for (std::size_t c = 0; c < good.size(); ++c) good[c] = good[c] && was_good[c];
      add(totals, carried);
      // Neighbouring runs that agree on a size decide together.
      if (!is_last && agree(good, leading(from_right_[end + 1]))) {
        carried = std::move(totals);
        was_good = std::move(good);
        continue;
      }
      const std::size_t best = static_cast<std::size_t>(std::ranges::max_element(totals) - totals.begin());
      // The reference yields only to a size that leads by 5 or more: with 9 votes it holds against
      // 13 but loses to 14.
      const bool keeps_reference = reference_ < totals.size() && totals[reference_] > totals[best] - VOTE_MARGIN;
      // The span points into letters_, so `use` may not keep it beyond the life of this object.
      use(BASEBOXES(letters_).subspan(start, end + 1 - start), *sizes_[keeps_reference ? reference_ : best]);
      start = end + 1;
      std::ranges::fill(carried, 0);
      std::fill(was_good.begin(), was_good.end(), true);
    }
  }

 private:
  using VOTES = std::vector<i32>;

  // Needs a letter after i. Overlapping boxes give a negative gap.
  bool are_close(std::size_t i) const {
    return letters_[i]->word == letters_[i + 1]->word && letters_[i + 1]->box.x0 - letters_[i]->box.x1 < widest_gap_;
  }
  static void add(VOTES& votes, const VOTES& more) {
    for (std::size_t i = 0; i < votes.size(); ++i) votes[i] += more[i];
  }
  // Sizes less than 5 votes behind the best: of 12, 8 and 7 the first two lead. There must be at
  // least one size, since an empty list has no maximum.
  static std::vector<bool> leading(const VOTES& votes) {
    std::vector<bool> leads;
    const i32 most = std::ranges::max(votes);
    for (const i32 vote : votes) leads.push_back(vote > most - VOTE_MARGIN);
    return leads;
  }
  static bool agree(const std::vector<bool>& a, const std::vector<bool>& b) {
    for (std::size_t i = 0; i < a.size(); ++i)
      if (a[i] && b[i]) return true;
    return false;
  }

  const std::vector<LineGapRecord*> letters_;
  // Declared before reference_, whose initializer searches it.
  const std::vector<XheightRecord*> sizes_;
  const std::size_t reference_;
  const f64 widest_gap_;
  std::vector<VOTES> from_left_, from_right_;  // of each letter and those close to it on that side
};

// The size that a line most probably has: its own, or that of the text around it when it is short.
const XheightRecord* expected_size(const BK_LINE& line, const POLY_REGN& region, const TEXT_SIZES& page_sizes) {
  // A line of 20 letters speaks for itself. One of 12 takes the page's first size if its region
  // has 2 lines, and the region's first size if it has 3. The result is null if the list asked is
  // empty.
  if (line.baseboxes.size() >= ENOUGH_LETTERS) return line.text_sizes.front();
  return region.lines.size() < ENOUGH_LINES ? page_sizes.front() : blocking_of(region)->text_sizes.front();
}

// The x-height decides where it was measured, else the cap height. `sizes` must not be empty, as
// its first entry is the last resort.
const XheightRecord& reference_in(const TEXT_SIZES& sizes, const XheightRecord& expected) {
  const XheightRecord* found = expected.x_count     ? nearest_xheight(expected.x_mean, sizes)
                               : expected.cap_count ? nearest_cap(expected.cap_mean, sizes)
                                                    : nullptr;
  return found ? *found : *sizes.front();
}

void refine_line(BK_LINE& line, const POLY_REGN& region, const SIZE_SOURCES& sources, const TEXT_SIZES& page_sizes) {
  const BK_REGN& text = *blocking_of(region);
  leave_out_letters(line, text.min_size);
  TEXT_SIZES sizes;
  const XheightRecord* expected = expected_size(line, region, page_sizes);
  // The cast gives both pointers one type, which the braced list needs.
  for (const XheightRecord* size : {expected, const_cast<const XheightRecord*>(line.text_sizes.front())})
    if (size) xheight_list_add(*size, sizes);
  for (const XheightRecord* size : text.text_sizes) xheight_list_add(*size, sizes);
  if (const XheightRecord* size = page_sizes.front()) xheight_list_add(*size, sizes);
  if (sizes.empty() || line.baseboxes.empty()) return;
  // A copy, so that the size added next cannot change what is wanted. The reference is looked up
  // again after that addition.
  const XheightRecord wanted = expected ? *expected : *sizes.front();
  if (const auto size = line_class_estimate(line, sizes, reference_in(sizes, wanted))) xheight_list_add(*size, sizes);

  line.size_candidates.delete_all();
  const LineVote votes(line, sizes, reference_in(sizes, wanted));
  votes.choose([&](BASEBOXES run, const XheightRecord& choice) {
    XheightRecord chosen = choice;
    // A size may know one of its two heights only. The other is derived for measuring, but its
    // count stays 0.
    if (chosen.x_count == 0) chosen.x_mean = chosen.cap_mean / CAP_OF_X;
    if (chosen.cap_count == 0) chosen.cap_mean = CAP_OF_X * chosen.x_mean;
    // Joined runs may span several words, while a size belongs to one. Each pass takes at least
    // the letter at `from`, so no part is empty.
    for (std::size_t from = 0, to = 0; from < run.size(); from = to) {
      while (to < run.size() && run[to]->word == run[from]->word) ++to;
      std::unique_ptr<XheightRecord> size = measure_part(run.subspan(from, to - from), chosen);
      if (has_few_samples(*size)) fill_from_neighbours(*size, sources);
      line.size_candidates.append_at_end(size.release());
    }
  });
}

void refine_by_votes(std::span<POLY_REGN* const> regions, TEXT_SIZES& page_sizes) {
  for (POLY_REGN* region : regions) {
    // Voting and cutting both compare the letters' words, so these must be set first.
    find_words_of_letters(*region);
    for (LINE_REC* record : region->lines) {
      BK_LINE& line = blocking_of(*record);
      refine_line(line, *region, {line.text_sizes, blocking_of(*region)->text_sizes, page_sizes, regions}, page_sizes);
    }
  }
  apply_refined_positions(regions);
}

}  // namespace

void refine_xheights(std::span<POLY_REGN* const> text_regions, TEXT_SIZES& page_sizes, REFINEMENT refinement) {
  std::vector<POLY_REGN*> regions;  // with lines that blocking has made
  // Regions without a blocking record are dropped here, since the code behind each way of refining
  // goes through blocking_of.
  std::ranges::copy_if(text_regions, std::back_inserter(regions),
                       [](POLY_REGN* region) { return region->bk_regn != nullptr; });
  switch (refinement) {
    case REFINEMENT::by_votes:
      return refine_by_votes(regions, page_sizes);
    case REFINEMENT::by_words:
      return refine_by_words(regions);
    case REFINEMENT::by_scores:
    case REFINEMENT::by_weighted_scores:
      return refine_by_scores(regions, page_sizes, refinement == REFINEMENT::by_weighted_scores);
  }
}

}  // namespace zenk
