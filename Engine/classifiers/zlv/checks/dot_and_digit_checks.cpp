/*
 * Settles single doubts after the shapes were compared. The dot test counts the ink of each row
 * and looks for a thin one near the mean line. The other two work on the candidate list: one
 * exchanges period and comma by the glyph's proportions, the other lets a network of digits raise
 * its choice just above the present best. The digit check reads the first candidate, so its list
 * must not be empty.
 */
#include "Engine/classifiers/zlv/checks/dot_and_digit_checks.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "Engine/classifiers/zlv/checks/candidate_list.h"
#include "Engine/classifiers/zlv/checks/primary_recognition.h"

namespace zenk {

namespace {

// Height by stroke, in 1/64: a period is as tall as its stroke is wide, a comma taller.
i32 zlv_comma_period_measure(const ZLV_ENGINE& engine, const ZLV_GLYPH_CONTEXT& glyph) {
  // The caller has made sure of exactly one part with at least one run, so there is a median to
  // divide by.
  const std::vector<ZLV_RUN>& runs = glyph.parts.front().runs;
  const auto length = [](const ZLV_RUN& run) { return run.last - run.first + 1; };
  std::vector<i32> lengths;
  for (const ZLV_RUN& run : runs) lengths.push_back(length(run));
  // The median length stands for the stroke's width, as single ragged rows hardly move it.
  const auto median = lengths.begin() + static_cast<std::ptrdiff_t>(lengths.size() / 2);
  std::nth_element(lengths.begin(), median, lengths.end());
  const i32 height = glyph.height();
  // The height in horizontal pixels, rounded: 10 rows at 200 by 100 dots per inch count as 20.
  const i32 dots = (height * engine.x_resolution + engine.y_resolution / 2) / engine.y_resolution;
  // 64 is as tall as wide. A stroke of 5 with a height of 5 gives 64, with a height of 10 it gives
  // 128.
  const i32 measure = dots * 64 / *median;

  // A few rows are too coarse a measure; such a glyph is a period when its top and bottom are the same.
  constexpr i32 PERIOD = 89;
  const bool is_square = runs.front().first == runs.back().first && runs.front().last == runs.back().last;
  if (measure >= 90 && measure <= 120 && height < 8) return PERIOD;
  return measure == 128 && height <= 4 && is_square ? PERIOD : measure;
}

}  // namespace

bool zlv_i_dot_test(const ZLV_GLYPH_CONTEXT& glyph, const ZLV_LINES& lines) {
  const i32 height = glyph.height(), width = glyph.width();
  const i32 half_ascender = (lines.mean_line - lines.cap_line) / 2;
  // At least two and a half times as tall as wide.
  const bool is_upright = width >= 1 && 2 * height >= 5 * width;
  const bool stands_on_line = glyph.bottom <= (lines.baseline + lines.descender_line) / 2;
  if (!is_upright || !stands_on_line || glyph.top >= lines.mean_line - half_ascender) return false;

  std::vector<i32> ink(static_cast<std::size_t>(height));
  for (const ZLV_GLYPH_PART& part : glyph.parts)
    for (const ZLV_RUN& run : part.runs)
      if (run.row >= glyph.top && run.row <= glyph.bottom) ink[run.row - glyph.top] += run.last - run.first + 1;

  // Above 0, since the glyph's top was just found to lie above this row. So there are rows over
  // the gap whose widest can be taken.
  const i32 first = lines.mean_line - half_ascender - glyph.top;
  const i32 last = std::min(lines.mean_line + half_ascender / 2 - glyph.top, height - 1);
  for (i32 gap = first; first < last && gap <= last; ++gap) {
    if (ink[gap] > glyph.stroke_width / 2) continue;
    const i32 widest = *std::max_element(ink.begin(), ink.begin() + gap);
    // The first thin row decides. With a widest row of 4 the gap may lie as low as row 8 (35 <=
    // 36) but not at row 9 (40 > 36).
    return widest > 0 && 5 * (gap - 1) <= 9 * widest;  // a dot, and no stroke
  }
  return false;
}

i32 zlv_comma_period_check(const ZLV_ENGINE& engine, ZLV_GLYPH_CONTEXT& glyph) {
  constexpr i32 TALLEST_PERIOD = 89, LOWEST_COMMA = 121;
  const i32 top = zlv_top_score(glyph);
  if (top == 0 || glyph.parts.size() != 1 || glyph.parts.front().runs.empty()) return top;
  const u8 first = glyph.candidates.front().codes[0];
  if (first != ',' && first != '.') return top;
  const i32 measure = zlv_comma_period_measure(engine, glyph);
  // Measures from 90 to 120 fit either sign, and the list stays as it is.
  if (measure > TALLEST_PERIOD && measure < LOWEST_COMMA) return top;

  const bool is_period = measure <= TALLEST_PERIOD;
  const u32 right_code = is_period ? '.' : ',', wrong_code = is_period ? ',' : '.';
  ZLV_CANDIDATE *right = zlv_find_candidate(glyph, right_code), *wrong = zlv_find_candidate(glyph, wrong_code);
  // Nothing to do unless the wrong sign leads. Otherwise the right one takes its score, and the
  // wrong one keeps four fifths: 800 becomes 640.
  if (!wrong || (right && wrong->score <= right->score)) return top;
  const u16 score = wrong->score, lowered = static_cast<u16>(score * 80 / 100);
  if (right) {
    right->score = score;
    wrong->score = lowered;
    zlv_sort_candidates(glyph);
  } else {
    zlv_add_candidate(engine, glyph, {.score = score, .codes = ZLV_TEXT(right_code)});
    // Looked up again because adding may have moved the list's elements, which leaves `wrong`
    // dangling.
    zlv_find_candidate(glyph, wrong_code)->score = lowered;  // in its place: what it beat stays behind it
  }
  return top;
}

void zlv_digit_check(ZLV_ENGINE& engine, ZLV_GLYPH_CONTEXT& glyph) {
  ZLV_NETWORK& network = engine.networks.digits;
  if (!zlv_ask_network(glyph.image, network)) return;
  i32 best = 0, second = 0;
  u16 code = 0;
  for (std::size_t i = 0; i < network.codes.size(); ++i) {
    const i32 score = zlv_network_score(network.activations[i]);
    if (score > best) {
      second = std::exchange(best, score);
      code = network.codes[i];
    } else {
      second = std::max(second, score);
    }
  }
  const ZLV_CANDIDATE top = glyph.candidates.front();
  // The network must be clearly ahead of its own second choice, and more so to overrule a "7".
  const i32 least_lead = top.codes[0] == '7' ? 300 : 200;
  if (!engine.charset->has(code) || code == top.codes[0] || best < 300 || best - second < least_lead) return;

  const u16 score = static_cast<u16>(std::min(top.score + 2, 1000));
  if (ZLV_CANDIDATE* known = zlv_find_candidate(glyph, code)) {
    known->sources |= ZLV_CANDIDATE::NETWORK;
    known->score = score;
    zlv_sort_candidates(glyph);
  } else {
    zlv_add_candidate(
        engine, glyph,
        {.score = score, .sources = ZLV_CANDIDATE::NETWORK, .attributes = top.attributes, .codes = ZLV_TEXT(code)});
  }
}

}  // namespace zenk
