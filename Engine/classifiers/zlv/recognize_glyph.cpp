/*
 * Reads one glyph and then corrects its list of candidates. The glyph's flags and best score
 * decide whether its shape is read at all; a glyph that is not read keeps the candidates it came
 * with. The checks that follow run in either case, one after the other on the same list, so their
 * order matters. Last, candidates far behind a good one are dropped.
 */
#include "Engine/classifiers/zlv/recognize_glyph.h"

#include <algorithm>
#include <array>
#include <string_view>
#include <vector>

#include "Engine/classifiers/zlv/checks/accent_check.h"
#include "Engine/classifiers/zlv/checks/bar_glyph_check.h"
#include "Engine/classifiers/zlv/checks/candidate_list.h"
#include "Engine/classifiers/zlv/checks/cyrillic_check.h"
#include "Engine/classifiers/zlv/checks/dot_and_digit_checks.h"
#include "Engine/classifiers/zlv/checks/primary_recognition.h"

namespace zenk {

namespace {

// The mode that zlv_apply_resolution_options sets for pages below 230 dpi; the two values must
// agree.
constexpr u32 LOW_RESOLUTION = 3;

// Bits of ZLV_GLYPH_CONTEXT::flags.
constexpr std::array<u32, 3> MODE_DONE{1 << 0, 1 << 1, 1 << 2};
enum REQUESTS : u32 {  // to look at a glyph that has answers
  READ_AGAIN = 1 << 12,
  READ_IF_UNREAD = 1 << 15,
  READ_ALWAYS = 3 << 19,
  READ_AGAIN_IF_FINE = 1 << 22,  // at a sufficient resolution
};

// The usual length of a run of ink across the glyph: the width of its strokes.
u16 zlv_glyph_stroke_width(const ZLV_GLYPH_CONTEXT& glyph) {
  // The margin keeps bars at the top and bottom out of the count: of 40 rows, 5 are left out at
  // each end.
  const i32 width = glyph.width(), height = glyph.height(), margin = height / 8, side = std::min(width, height);
  std::vector<i32> all(static_cast<std::size_t>(width) + 1), thin = all;  // by length
  i32 all_count = 0, thin_count = 0;
  for (const ZLV_GLYPH_PART& part : glyph.parts)
    for (const ZLV_RUN& run : part.runs) {
      const i32 length = run.last - run.first + 1;
      if (run.row < glyph.top + margin || run.row > glyph.bottom - margin || length > width) continue;
      ++all[length];
      ++all_count;
      // Runs along a horizontal stroke say nothing of its width. With a shorter side of 32 the
      // bound is 2 + 16, so runs of up to 18 pixels count as thin.
      if (length - 1 >= side / 16 + side / 2) continue;
      ++thin[length];
      ++thin_count;
    }
  // A few thin runs are not trusted: of 160 runs, at least 11 must be thin, or all lengths are
  // used.
  const bool are_thin = thin_count > std::max(1, all_count / 16);
  const std::vector<i32>& lengths = are_thin ? thin : all;
  const i32 count = are_thin ? thin_count : all_count;
  // A single run gets the target 0, since a target of 1 would never be exceeded. Without runs the
  // target is -1 and the answer 0.
  const i32 half = (count + 1) / 2, target = half == count ? half - 1 : half;

  // The median, or the length before it when the target lies nearer to that one's end.
  i32 total = 0, before = 0, last_within = 0, length = 0;
  for (; length < width; ++length) {
    before = total;
    total += lengths[length];
    if (total > target) break;
    last_within = length;
  }
  // With five runs of length 3 and five of length 4 the target is 5. Length 3 reaches exactly 5
  // and length 4 brings the total to 10, so 3 is nearer and is answered.
  const bool is_nearer_before = total - target > target - before && before > target - target / 4;
  return static_cast<u16>(std::min(length < width && is_nearer_before ? last_within : length, side));
}

// Requests in the flags count even if this mode has already read the glyph. The wish of the top
// character to be read again counts just once for each mode.
bool must_read(const ZLV_ENGINE& engine, const ZLV_GLYPH_CONTEXT& glyph, u32 mode_done, bool is_first,
               i32 good_enough) {
  const u32 flags = glyph.flags;
  const bool is_unread = (flags & (MODE_DONE[0] | MODE_DONE[1] | MODE_DONE[2])) == 0;
  if ((is_first && zlv_top_score(glyph) < good_enough) || (flags & READ_IF_UNREAD && is_unread)) return true;
  if (flags & (READ_ALWAYS | READ_AGAIN)) return true;
  if (flags & READ_AGAIN_IF_FINE && engine.page_params[ZLV_RESOLUTION_MODE] != LOW_RESOLUTION) return true;
  if (glyph.candidates.empty() || flags & mode_done) return false;
  const ZLV_CHAR_INFO* info = engine.charset->info(glyph.candidates.front().codes[0]);
  return info && info->class_flags & ZLV_CHAR_INFO::READ_AGAIN;
}

// Answers whether a network takes the glyph for more than one character.
bool read_shape(ZLV_ENGINE& engine, ZLV_GLYPH_CONTEXT& glyph, i32 mode) {
  ZLV_PRIMARY_RESULT result;
  const i32 score = zlv_primary_recognize(engine, glyph, mode, result);
  // The window reaches down from the best score, but the bound never rises above a fifth of it: a
  // score of 800 with a window of 100 gives 160, with a window of 700 it gives 100.
  if (score > 0) zlv_expand_primary_results(engine, glyph, result, std::clamp(score - result.window, 0, score / 5));
  return result.is_split && score > 0 && !result.matches.empty();
}

// A dot above an upright bar makes it an "i", whatever its shape in the grid says.
void add_dotted_i(const ZLV_ENGINE& engine, ZLV_GLYPH_CONTEXT& glyph, const ZLV_LINES& lines) {
  constexpr std::string_view BARS = "1Il|";
  // The best single character other than "i" decides, so an "i" or a longer text ahead of it does
  // not hide a bar.
  const auto decisive = std::ranges::find_if(glyph.candidates, [](const ZLV_CANDIDATE& candidate) {
    return candidate.codes.size() == 1 && !candidate.codes.is('i');
  });
  // Equal lines leave no height to judge a dot by.
  if (lines.mean_line == lines.baseline || decisive == glyph.candidates.end() ||
      BARS.find(static_cast<char>(decisive->codes[0])) == BARS.npos || !zlv_i_dot_test(glyph, lines))
    return;
  const ZLV_CANDIDATE& top = glyph.candidates.front();
  if (top.codes[0] == 'i') return;
  const ZLV_CANDIDATE* known = zlv_find_candidate(glyph, 'i');
  const ZLV_CANDIDATE& source = known ? *known : top;
  // Eight points more than the top put the "i" first: behind an "l" of 600 it enters with 608. It
  // takes its sources and attributes from an "i" already listed, or else from the top.
  zlv_add_candidate(engine, glyph,
                    {.score = static_cast<u16>(top.score + 8),
                     .sources = source.sources,
                     .flags = ZLV_CANDIDATE::ADDED_I,
                     .attributes = source.attributes,
                     .codes = ZLV_TEXT('i')});
}

// A digit on top that is not sure, with no letter behind it that looks like one.
bool is_doubtful_digit(const ZLV_ENGINE& engine, const ZLV_GLYPH_CONTEXT& glyph) {
  constexpr i32 SURE = 700;
  if (glyph.candidates.empty()) return false;
  const ZLV_CANDIDATE& top = glyph.candidates.front();
  const bool is_digit = top.codes.size() == 1 && top.codes[0] >= '0' && top.codes[0] <= '9';
  // 700 itself still counts as doubtful.
  return is_digit && top.score <= SURE &&
         std::none_of(glyph.candidates.begin() + 1, glyph.candidates.end(), [&](const ZLV_CANDIDATE& candidate) {
           const ZLV_CHAR_INFO* info = engine.charset->info(candidate.codes[0]);
           return info && info->offers & ZLV_CHAR_INFO::NO_DIGIT_CHECK;
         });
}

void drop_far_behind(ZLV_GLYPH_CONTEXT& glyph) {
  constexpr i32 FARTHEST = 500;
  const ZLV_CANDIDATE top = glyph.candidates.front();
  const auto is_c_or_e = [](const ZLV_CANDIDATE& x) { return x.codes[0] == 'c' || x.codes[0] == 'e'; };
  std::erase_if(glyph.candidates, [&](const ZLV_CANDIDATE& candidate) {
    // Below a top of 900, a score of 400 stays and 399 goes. "c" and "e" never drop each other,
    // however far apart they are.
    return candidate.score < top.score - FARTHEST && !(is_c_or_e(top) && is_c_or_e(candidate));
  });
}

}  // namespace

bool zlv_recognize_glyph(ZLV_ENGINE& engine, ZLV_GLYPH_CONTEXT& glyph, i32 mode, bool is_first,
                         const ZLV_LINES& lines) {
  constexpr i32 GOOD_ENOUGH = 700, GOOD_ENOUGH_BEFORE_WORDS = 400;
  constexpr std::array<i32, 3> GOOD_ENOUGH_IF_COARSE{250, 400, 200};      // by mode
  constexpr std::array<u8, 7> WITHOUT_MARKS{22, 23, 24, 26, 27, 29, 30};  // codes of the engine's own
  // Made from the runs once; later calls for the same glyph find it there.
  if (glyph.image.empty()) zlv_image_from_runs(glyph, glyph.image);
  if (!engine.charset || glyph.image.empty()) return false;

  const bool has_word_machines = engine.classifier_params[ZLV_MODEL_MARK] == 0;
  const bool is_coarse = engine.page_params[ZLV_RESOLUTION_MODE] == LOW_RESOLUTION;
  // Without word machines a lower score will do, and on coarse pages the mode picks the bound, so
  // it must be 0, 1 or 2.
  const i32 good_enough = has_word_machines ? GOOD_ENOUGH
                          : is_coarse       ? GOOD_ENOUGH_IF_COARSE[mode]
                                            : GOOD_ENOUGH_BEFORE_WORDS;
  glyph.stroke_width = zlv_glyph_stroke_width(glyph);
  bool is_split = false;
  if (must_read(engine, glyph, MODE_DONE[mode], is_first, good_enough)) {
    is_split = read_shape(engine, glyph, mode);
    // Just the lower of the two READ_ALWAYS bits is cleared, so a glyph with the upper one is read
    // at each call.
    glyph.flags = (glyph.flags | MODE_DONE[mode]) & ~(READ_AGAIN | READ_AGAIN_IF_FINE | (1u << 19));
  }
  // This request lapses after one call, whether or not the glyph was read.
  glyph.flags &= ~READ_IF_UNREAD;

  zlv_bar_glyph_check(engine, glyph, has_word_machines);
  add_dotted_i(engine, glyph, lines);
  if (zlv_group_ambiguity_test(engine, glyph) &&
      std::ranges::find(WITHOUT_MARKS, glyph.candidates.front().codes[0]) == WITHOUT_MARKS.end())
    zlv_resolve_marks(engine, glyph);
  if (is_doubtful_digit(engine, glyph)) zlv_digit_check(engine, glyph);
  i32 top = zlv_comma_period_check(engine, glyph);
  if (engine.code_page() == 1251) {
    zlv_cyrillic_check(engine, glyph);
    // Taken again, because the Cyrillic check may have changed the list since the score was
    // answered.
    top = zlv_top_score(glyph);
  }
  constexpr i32 PRUNES_ABOVE = 500;
  if (top > PRUNES_ABOVE) drop_far_behind(glyph);
  return is_split;
}

}  // namespace zenk
