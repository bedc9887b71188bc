/*
 * Measures text sizes word by word from histograms of letter heights, and scores how well a known
 * size explains them. Each word's letters are sorted by height and reading; then either the line's
 * size is moved to the heights found, or the word's own measurement competes with the sizes known
 * to the line, its region and the page. A word's size ends up in the line's size_candidates, and
 * the levels follow after the last region. Both ways need the words of the letters, which they
 * find first.
 */
#include "Engine/blocking/baselines/xheight_scores.h"

#include <algorithm>
#include <cmath>
#include <memory>

#include "Engine/blocking/baselines/letter_levels.h"
#include "Engine/blocking/baselines/line_words.h"
#include "Engine/blocking/baselines/subline_groups.h"
#include "Engine/blocking/baselines/xheight_fill.h"

namespace zenk {
namespace {

constexpr f64 SCORE_BAND = 0.1;
constexpr i32 SURE_SCORE_WEIGHT = 4;
// Also the advantage, or handicap, that known sizes get in best_known_size.
constexpr i32 SCORE_MARGIN = 4;  // that a word's own size must lead by
constexpr i32 FEW_LETTERS = 20, FEW_LINES = 3;

// The histogram rows that count as the same height, a tenth to either side of the rounded height:
// 20.4 becomes 20 and covers 18 to 22.
struct ROWS {
  i32 from, to;

  explicit ROWS(f64 height)
      : from(rounded((1 - SCORE_BAND) * rounded(height))), to(rounded((1 + SCORE_BAND) * rounded(height))) {}
};

// Which readings go into the histograms.
enum class READINGS { sure, weighted };

void add_letter(const LineGapRecord& letter, READINGS readings, i32 min_size, HEIGHT_HISTOGRAMS& all) {
  // Depths are taken before the height is tested, so a letter too small for the other histograms
  // still adds its depth.
  if (letter.piece_state == BELOW_BASELINE)
    all.depths.add(rounded(letter.residual), letter.bottom_sure == BOTTOM_DESCENDER ? SURE_SCORE_WEIGHT : 1);
  const i32 height = rounded(height_above_baseline(letter));
  if (height <= min_size || clump_test_flags(*letter.clump, CLUMP::ROW_RUN)) return;
  const bool sure_only = readings == READINGS::sure;
  const i32 top = sure_only ? letter.top_sure : letter.top_class;
  // In weighted use a reading counts 4 if the sure class agrees and 1 if not. In sure use each
  // counts 1, and score_text_size applies the factor of 4 later.
  const i32 weight = !sure_only && letter.top_sure == top ? SURE_SCORE_WEIGHT : 1;
  if (top == TOP_X) all.x_heights.add(height, weight);
  if (top == TOP_CAP) all.cap_heights.add(height, weight);
  const bool unclear = letter.top_class == TOP_BASE_OR_X || letter.top_class == TOP_X_OR_CAP;
  if (sure_only || !unclear) all.heights.add(height);
}

// Hands the letters and heights of each word of the line to `use`.
template <class Use>
void for_each_word(const BK_LINE& line, READINGS readings, i32 min_size, Use use) {
  const std::vector<LineGapRecord*> letters = letters_of(line);
  i32 tallest = 0;
  // Depths share the range with heights, so the tallest value covers both, over the whole line. No
  // gaps are collected here, hence their range of 0.
  for (const LineGapRecord* letter : letters)
    tallest = std::max({tallest, rounded(height_above_baseline(*letter)), rounded(letter->residual)});
  HEIGHT_HISTOGRAMS heights;
  for (std::size_t from = 0, to = 0; from < letters.size(); from = to) {
    heights.set_range(0, tallest);
    for (; to < letters.size() && letters[to]->word == letters[from]->word; ++to)
      add_letter(*letters[to], readings, min_size, heights);
    // The letters and the histograms live only as long as this call of for_each_word, and the
    // histograms serve the next word again.
    use(BASEBOXES(letters).subspan(from, to - from), heights);
  }
}

void set_place(XheightRecord& size, BASEBOXES word) {
  size.first_piece = word.front();
  size.last_piece = word.back();
  size.word = word.front()->word;
}

// The known size that explains a word best. The line's own one, and the one that a short line most probably has, go
// before the others.
struct BEST_SIZE {
  const XheightRecord* size = nullptr;
  i32 score = 0;
};
BEST_SIZE best_known_size(const HEIGHT_HISTOGRAMS& heights, const BK_LINE& line, const POLY_REGN& region,
                          const TEXT_SIZES& page_sizes, bool weighted) {
  const BK_REGN& text = *blocking_of(region);
  BEST_SIZE best;
  // The first size looked at wins a tie, so the order of the calls below matters.
  const auto look_at = [&](const XheightRecord* size, i32 advantage) {
    if (!size) return;
    const i32 score = score_text_size(heights, *size, weighted) + advantage;
    if (!best.size || score > best.score) best = {size, score};
  };
  look_at(line.text_sizes.front(), 0);
  // A line with enough clumps looks at its own size a second time, now with the advantage. If that
  // scores 30 it stands at 34, and another known size, handicapped by 4, has to score 39 to
  // replace it.
  look_at(line.clump_count >= FEW_LETTERS   ? line.text_sizes.front()
          : region.lines.size() < FEW_LINES ? page_sizes.front()
                                            : text.text_sizes.front(),
          SCORE_MARGIN);
  for (const TEXT_SIZES* sizes : {&text.text_sizes, &page_sizes})
    for (const XheightRecord* size : *sizes) look_at(size, -SCORE_MARGIN);
  return best;
}

}  // namespace

i32 score_text_size(const HEIGHT_HISTOGRAMS& all, const XheightRecord& size, bool weighted) {
  const i32 top = all.heights.hi();
  i32 wrong = 0, wrong_caps = 0, low = 0, known_low = 0, tall = 0, known_tall = 0;
  // Readings in rows where the size allows no letter of their kind; an "x" there costs twice as
  // much as a capital.
  const auto contradict = [&](i32 from, i32 to) {
    wrong += all.x_heights.count(from, to);
    wrong_caps += all.cap_heights.count(from, to);
  };
  if (size.x_count) {
    const ROWS rows(size.x_mean);
    low = all.heights.count(rows.from, rows.to);
    known_low = all.x_heights.count(rows.from, rows.to);
    wrong += all.cap_heights.count(rows.from, rows.to);
    contradict(0, rows.from - 1);
    // With no cap height known, the limit comes from the tallest capital that such an "x" may
    // have; line by line the same is done for the x-height below.
    if (!size.cap_count) contradict(rounded(MOST_CAP_RATIO * rows.to), top);
  }
  if (size.cap_count) {
    const ROWS rows(size.cap_mean);
    tall = all.heights.count(rows.from, rows.to);
    known_tall = all.cap_heights.count(rows.from, rows.to);
    wrong_caps += all.x_heights.count(rows.from, rows.to);
    wrong += all.x_heights.count(rows.to + 1, top);
    wrong_caps += all.cap_heights.count(rounded((1 + SCORE_BAND) * rows.to) + 1, top);
    if (!size.x_count) contradict(0, static_cast<i32>(rows.from / MOST_CAP_RATIO));
  }
  // For an x of 20 and capitals of 30, five sure "x" and three sure capitals at those heights give
  // 2 * 5 + 3 = 13, and 4 * 13 + 2 * 5 + 3 = 65 in sure use. One more letter of 30 that is read as
  // "x" lowers this to 4 * 9 + 10 + 4 = 50.
  const i32 by_readings = 2 * known_low - (2 * wrong + wrong_caps) * SURE_SCORE_WEIGHT + known_tall;
  // Weighted histograms already hold sure readings four times, so the factor is dropped for them.
  return (weighted ? 1 : SURE_SCORE_WEIGHT) * by_readings + 2 * low + tall;
}

void measure_x_weighted(const HEIGHT_HISTOGRAMS& all, XheightRecord& size) {
  const i32 centre = rounded(size.x_mean);
  const ROWS rows(size.x_mean);
  HISTOGRAM near;
  near.set_min_max(std::max(0, rows.from), std::max(0, rows.to));
  for (i32 height = near.lo(); height <= near.hi(); ++height) {
    // The weight falls with the distance from the old mean: for 20 it is 5 at the centre and 3 at
    // the edges, 18 and 22.
    const i32 nearness = 1 + rows.to - rows.from - std::abs(height - centre);
    near.add(height, (all.heights.count(height) + SURE_SCORE_WEIGHT * all.x_heights.count(height)) * nearness);
  }
  // With no letter near, the size keeps its old mean and count.
  if (near.total_count() == 0) return;
  size.x_mean = near.modian();
  // A sum of weights, not a number of letters: a single letter of 20 with an "x" reading of weight
  // 1 gives (1 + 4) * 5 = 25.
  size.x_count = near.total_count();
}

// Looks above the size's x_mean, so it has to run after measure_x_weighted. Known capitals are
// asked first, then all letters; if neither has a height in reach, the old cap height is rounded
// and kept.
void measure_cap_weighted(const HEIGHT_HISTOGRAMS& all, XheightRecord& size) {
  std::optional<i32> cap = cap_height_above(all.cap_heights, size.x_mean);
  if (!cap) cap = cap_height_above(all.heights, size.x_mean);
  size.cap_mean = cap ? *cap : rounded(size.cap_mean);
  const ROWS rows(size.cap_mean);
  size.cap_count =
      SURE_SCORE_WEIGHT * all.cap_heights.count(rows.from, rows.to) + all.heights.count(rows.from, rows.to);
}

void refine_by_words(std::span<POLY_REGN* const> regions) {
  for (POLY_REGN* region : regions) {
    find_words_of_letters(*region);
    for (LINE_REC* record : region->lines) {
      BK_LINE& line = blocking_of(*record);
      line.size_candidates.delete_all();
      const XheightRecord* line_size = line.text_sizes.front();
      // Without a size of the line there is nothing to start from, and its words get no
      // candidates.
      if (!line_size) continue;
      for_each_word(line, READINGS::weighted, blocking_of(*region)->min_size,
                    [&](BASEBOXES word, const HEIGHT_HISTOGRAMS& heights) {
                      std::unique_ptr<XheightRecord> size = xheight_copy(*line_size);
                      set_place(*size, word);
                      measure_x_weighted(heights, *size);
                      measure_cap_weighted(heights, *size);
                      line.size_candidates.append_at_end(size.release());
                    });
    }
  }
  apply_refined_positions(regions);
}

void refine_by_scores(std::span<POLY_REGN* const> regions, TEXT_SIZES& page_sizes, bool weighted) {
  const READINGS readings = weighted ? READINGS::weighted : READINGS::sure;
  for (POLY_REGN* region : regions) {
    BK_REGN& text = *blocking_of(*region);
    find_words_of_letters(*region);
    for (LINE_REC* record : region->lines) {
      BK_LINE& line = blocking_of(*record);
      line.size_candidates.delete_all();
      const SIZE_SOURCES sources{line.text_sizes, text.text_sizes, page_sizes, regions};
      for_each_word(line, readings, text.min_size, [&](BASEBOXES word, const HEIGHT_HISTOGRAMS& heights) {
        auto size = std::make_unique<XheightRecord>();
        estimate_text_size(heights, *size);
        const i32 own_score = score_text_size(heights, *size, weighted);
        const BEST_SIZE best = best_known_size(heights, line, *region, page_sizes, weighted);
        // The word's own size must lead by 4 or more: with 20 against 16 it is kept, with 20
        // against 17 the known size is taken.
        if (best.size && best.score > own_score - SCORE_MARGIN) {
          size = xheight_copy(*best.size);
          if (has_few_samples(*size)) fill_from_neighbours(*size, sources);
          if (weighted) {
            measure_x_weighted(heights, *size);
            measure_cap_weighted(heights, *size);
          }
        } else {
          // A size found here joins the lists of the line and the region at once, so later words
          // there can choose it.
          xheight_list_add(*size, line.text_sizes);
          xheight_list_add(*size, text.text_sizes);
        }
        set_place(*size, word);
        line.size_candidates.append_at_end(size.release());
      });
    }
  }

  // The lists have grown during the scoring, so they are tidied before sizes are filled from them
  // again.
  for (POLY_REGN* region : regions) {
    for (LINE_REC* line : region->lines) xheight_list_tidy(blocking_of(*line).text_sizes);
    xheight_list_tidy(blocking_of(*region)->text_sizes);
  }
  xheight_list_tidy(page_sizes);
  for (POLY_REGN* region : regions)
    for (LINE_REC* record : region->lines) {
      BK_LINE& line = blocking_of(*record);
      const SIZE_SOURCES sources{line.text_sizes, blocking_of(*region)->text_sizes, page_sizes, regions};
      for (XheightRecord* size : line.size_candidates)
        if (!weighted && has_few_samples(*size)) fill_from_neighbours(*size, sources);
    }
  apply_refined_positions(regions);
}

}  // namespace zenk
