/*
 * Decides which provisional fonts are one, and which are bold. A font is compared with those ahead
 * of it by slant, heights, serifs and the boldness of each character class, and joins the best
 * match; pairs that differ in weight vote against each other instead. The votes gather in
 * `rel_boldness`, which is then settled to bold or light, or overridden for a book's body text.
 * Merged fonts stay in the list behind their representative, so words keep valid indexes until the
 * remap renumbers both and removes them.
 */
#include "Engine/words/fonts/font_merging.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "Core/ocrclass/records/candidate.h"
#include "Core/ocrclass/records/word_lattice.h"
#include "Engine/classifiers/pack/language_pack.h"
#include "Engine/words/fonts/font_samples.h"
#include "Engine/words/fonts/font_scores.h"
#include "Engine/words/fonts/student_tests.h"
#include "host/text/characters.h"

namespace zenk {

namespace {

constexpr f64 NEAR = 1.125, FAR = 1.165;  // ratios of means

// Votes of opposite sign count only when most letters of a font, or all marked ones of the other, bear them out.
bool serifs_conflict(const FONTSTAT& a, const FONTSTAT& b) {
  if (!opposite(a.serif_vote, b.serif_vote)) return false;
  const auto mostly = [](i32 marked, const FONTSTAT& font) { return marked > letter_count(font) / 2; };
  return (mostly(a.serif, a) && (mostly(b.no_serif, b) || (b.no_serif > 0 && b.serif == 0))) ||
         (mostly(a.no_serif, a) && (mostly(b.serif, b) || (b.serif > 0 && b.no_serif == 0)));
}

// Two fonts of one height that differ in weight are a regular and a bold one: each votes for its side.
void vote_apart(FONTSTAT& a, FONTSTAT& b) {
  constexpr i32 ENOUGH_LETTERS = 20;
  constexpr f32 LIGHT = 0.35f, HEAVY = 0.65f;  // of the letters' area
  if (fontmgr_stroke_width_compare(a, b) >= 0 || letter_count(a) <= ENOUGH_LETTERS || letter_count(b) <= ENOUGH_LETTERS)
    return;
  const f32 difference = a.stroke_width.mean - b.stroke_width.mean;
  FONTSTAT &heavier = difference > 0 ? a : b, &lighter = difference > 0 ? b : a;
  if (difference == 0) return;
  // The two tests are independent: with a filledness of 0.5 in both fonts, one goes up and the
  // other down.
  if (heavier.filledness.mean > LIGHT) ++heavier.rel_boldness;
  if (lighter.filledness.mean < HEAVY) --lighter.rel_boldness;
}

}  // namespace

// A negative test result means that the heights differ, and one such result is enough to refuse.
// Heights that were not measured in both fonts are passed over, but x-height or size must be known
// in both.
bool fontmgr_heights_compatible(const FONTSTAT& a, const FONTSTAT& b) {
  constexpr f32 SHARE = 0.09375f;
  const auto both_measured = [](const FONT_MEASURE& m, const FONT_MEASURE& n) { return m.count > 0 && n.count > 0; };
  const bool know_x = both_measured(a.x_height, b.x_height);
  const int x = know_x ? fontmgr_t_test_two(a.x_height, b.x_height, 0.5f) : 0;
  if (x < 0) return false;
  int best = 0;
  for (int i = FONTSTAT::DIGIT_HEIGHT; i <= FONTSTAT::TALL_HEIGHT; ++i) {
    if (!both_measured(a.heights[i], b.heights[i])) continue;
    const int same = fontmgr_t_test_two(a.heights[i], b.heights[i], 0.5f);
    if (same < 0) return false;
    best = std::max(best, same);
  }
  const FONT_MEASURE &size_a = a.heights[FONTSTAT::SIZE], &size_b = b.heights[FONTSTAT::SIZE];
  const bool know_size = both_measured(size_a, size_b);
  if (!know_x && !know_size) return false;
  if (x != 0 && best > 0) return true;
  // For borderline tests the means decide. An x-height of 32 gives a tolerance of 3 (32 * 0.09375
  // + 0.5 = 3.5, cut off), and one of (9 + 1) / 2 = 5 for the size.
  const i32 tolerance = std::max(static_cast<i32>(a.x_height.mean * SHARE + 0.5f), 1);
  if (know_x && std::abs(a.x_height.mean - b.x_height.mean) > static_cast<f32>(tolerance)) return false;
  return !know_size || std::abs(size_a.mean - size_b.mean) <= static_cast<f32>((3 * tolerance + 1) / 2);
}

int fontmgr_stroke_width_compare(const FONTSTAT& a, const FONTSTAT& b) {
  const FONT_MEASURE &m = a.stroke_width, &n = b.stroke_width;
  if (m.count - 2 + n.count <= 4 || m.count < 1 || n.count < 1) return 0;
  if (const int same = fontmgr_t_test_two(m, n, 0.05f)) return same;
  if (approximately_equal_double(m.mean, n.mean, NEAR)) return 1;
  return approximately_equal_double(m.mean, n.mean, FAR) ? 0 : -1;
}

// Each letter or digit class that both fonts have samples of counts for or against; the result is
// the balance, positive for the same font. Comparing class by class keeps a different mix of
// letters from looking like a different weight.
int fontmgr_class_boldness_compare(const FONTSTAT& a, const FONTSTAT& b, MERGE_PASS pass, const LangPack& pack) {
  constexpr f64 DRIFT_FACTOR = 2;
  int same = 0, different = 0;
  const std::size_t classes = std::min(a.class_boldness.size(), b.class_boldness.size());
  for (std::size_t i = 0; i < classes; ++i) {
    const FONT_MEASURE &m = a.class_boldness[i], &n = b.class_boldness[i];
    const i32 freedom = m.count + n.count - 2;
    if (freedom < 1 || m.count < 1 || n.count < 1) continue;
    const CHOICE* entry = pack.classes.entry(static_cast<i32>(i));
    if (!entry || !ChrUIsAlNum(choice_code(*entry, 0))) continue;
    // Student's t with the variance pooled from both fonts. Without any spread there is no error
    // to divide by, and a quarter of the difference stands in for t.
    const f64 pooled =
        (static_cast<f64>(n.sd) * n.sd * (n.count - 1) + static_cast<f64>(m.sd) * m.sd * (m.count - 1)) / freedom;
    const f64 error = std::sqrt(pooled / n.count + pooled / m.count), difference = static_cast<f64>(m.mean) - n.mean;
    const f64 t = std::abs(error > 0 ? difference / error : difference * 0.25);
    if (t < t_quantile(QUANTILE::Q90, freedom)) {
      ++same;
    } else if (t > t_quantile(QUANTILE::Q995, freedom)) {
      // Where one of them stands in darker print, that much is no difference of the fonts.
      const f64 drift =
          pass == MERGE_PASS::SECOND ? static_cast<f64>(a.class_drift[i].mean) - b.class_drift[i].mean : 0;
      // With a drift of 4 the bounds are 8 and -4: differences from -4 to 8 are put down to the
      // print. In the first pass drift is 0, and any difference that gets here counts.
      const f64 explained = DRIFT_FACTOR * drift, beyond = (1 - DRIFT_FACTOR) * drift;
      different += difference > std::max(explained, beyond) || difference < std::min(explained, beyond);
    } else if (freedom > 4) {
      if (approximately_equal_double(m.mean, n.mean, NEAR))
        ++same;
      else if (!approximately_equal_double(m.mean, n.mean, FAR))
        ++different;
    }
  }
  // A tie, or no class in common, leaves it to the stroke widths of the whole fonts.
  return same != different ? same - different : fontmgr_stroke_width_compare(a, b);
}

bool fontmgr_merge_font(std::size_t place, MERGE_PASS pass, const LangPack& pack, FONT_LIST& fonts) {
  FONTSTAT& font = *fonts[place];
  FONTSTAT* best = nullptr;
  int best_score = -1;
  // Looks only at fonts ahead in the list, so a representative always stands before the fonts
  // merged into it; `fontmgr_remap_fonts` relies on that. On equal scores the nearer font stays,
  // and a score of 0 is enough to merge.
  for (std::size_t i = place; i-- > 0;) {
    FONTSTAT& other = *fonts[i];
    const bool may_be_one = is_root(other) && fontmgr_italic_compatible(font, other) &&
                            fontmgr_heights_compatible(font, other) && fontstat_heights_overlap(font, other) &&
                            !serifs_conflict(font, other);
    if (!may_be_one) continue;
    const int score = fontmgr_class_boldness_compare(font, other, pass, pack);
    if (score > best_score)
      best = &other, best_score = score;
    else if (score < 0)
      vote_apart(font, other);
  }
  if (best) fontstat_merge(*best, font);
  return best != nullptr;
}

void fontmgr_merge_pass(MERGE_PASS pass, const LangPack& pack, FONT_LIST& fonts) {
  // Goes backwards, so a font that has just taken in a later one can still join an earlier one
  // itself: the fifth joins the third, then the third the first.
  for (std::size_t i = fonts.size(); i-- > 0;)
    if (is_root(*fonts[i])) fontmgr_merge_font(i, pass, pack, fonts);
  for (const std::unique_ptr<FONTSTAT>& font : fonts) fontstat_boldness_default(*font);
}

// Finds the bold font with the thinnest strokes and the light one with the thickest, and while
// these two are too close or the wrong way round, moves one of them to the other side. Fonts
// without a vote then take the nearer side.
void fontmgr_unify_boldness(FONT_LIST& fonts) {
  constexpr int ROUNDS = 5;
  constexpr i32 SURELY_LIGHT = -11, SURELY_BOLD = 11;
  FONTSTAT *bold = nullptr, *light = nullptr, *changed = nullptr;
  const auto ratio = [](const FONTSTAT* font) { return font ? fontstat_stroke_ratio_sq(*font) : 0.0f; };
  const auto find_nearest = [&] {
    bold = light = nullptr;
    for (const std::unique_ptr<FONTSTAT>& font : fonts) {
      if (!is_root(*font) || !(ratio(font.get()) > 0)) continue;
      if (font->rel_boldness > 0 && (!bold || ratio(font.get()) < ratio(bold))) bold = font.get();
      if (font->rel_boldness < 0 && (!light || ratio(font.get()) > ratio(light))) light = font.get();
    }
  };
  int round = 0;
  for (; round < ROUNDS; ++round) {
    find_nearest();
    if (!bold || !light) break;
    const f32 b = ratio(bold), l = ratio(light);
    // Clearly apart: a ratio 1.1 times as large will do if the light font is not the more filled
    // one, otherwise it takes 1.3 times.
    if (b >= 1.1f * l && (light->filledness.mean <= bold->filledness.mean || b >= 1.3f * l)) break;
    const bool light_may_turn = light->rel_boldness >= SURELY_LIGHT, bold_is_sure = bold->rel_boldness > SURELY_BOLD;
    const bool both_heavy = std::min(b, l) >= LIGHT_UP_TO || bold_is_sure;
    if (light_may_turn && (std::max(b, l) > BOLD_FROM || (both_heavy && b + l > LIGHT_UP_TO + BOLD_FROM))) {
      // The vote is replaced, not adjusted, so the font changes sides and the next round finds
      // another pair.
      light->rel_boldness = 1;
      changed = light;
    } else if (bold_is_sure) {
      break;
    } else {
      bold->rel_boldness = -1;
      changed = bold;
    }
  }
  // Five rounds did not settle it, so the font changed last loses its vote and is decided by
  // distance below.
  if (round == ROUNDS && changed) changed->rel_boldness = 0;

  // Also true when one side has no font, so the distances below never use the ratio of a missing
  // one; the fixed limits serve instead. On equal distance a font becomes bold.
  const bool are_apart = !bold || !light || ratio(bold) >= 1.1f * ratio(light);
  for (const std::unique_ptr<FONTSTAT>& font : fonts) {
    if (!is_root(*font) || font->rel_boldness != 0) continue;
    const f32 own = ratio(font.get());
    const f32 to_bold = std::abs(own - (are_apart ? BOLD_FROM : ratio(bold)));
    const f32 to_light = std::abs(own - (are_apart ? LIGHT_UP_TO : ratio(light)));
    font->rel_boldness = to_bold <= to_light ? 1 : -1;
  }
}

void fonts4books(FONT_LIST& fonts, std::span<POLY_REGN* const> regions) {
  constexpr i32 BODY = -1000, BESIDE_BODY = -900;
  // The body font is the one with the most samples of filledness. An empty list, or one without
  // samples, changes nothing.
  const auto body =
      std::ranges::max_element(fonts, {}, [](const std::unique_ptr<FONTSTAT>& font) { return font->filledness.count; });
  if (body == fonts.end() || (*body)->filledness.count <= 0) return;
  const i32 body_index = fontstat_root(**body).font_index;
  const f32 body_size = (*body)->heights[FONTSTAT::SIZE].mean;

  // One place more than there are fonts, since indexes start at 1. Words with index 0 are passed
  // over below.
  std::vector<bool> shares_line(fonts.size() + 1);  // with words of another font, by index
  for (const POLY_REGN* region : regions)
    for (const WORD_REC* word : region->words) {
      const WORD_REC* next = region->words.get_next(word);
      if (!next || next->line != word->line || word->word_value == 0 || next->word_value == 0 ||
          word->word_value == next->word_value)
        continue;
      for (const i32 index : {word->word_value, next->word_value}) shares_line[index] = index != body_index;
    }
  for (const std::unique_ptr<FONTSTAT>& font : fonts) {
    const i32 index = fontstat_root(*font).font_index;
    const f32 size = font->heights[FONTSTAT::SIZE].mean;
    // With a body size of 40, a font without a bold vote passes up to size 46; a larger one needs
    // a bold vote.
    const bool near_body =
        (font->rel_boldness > 0 && body_size - size <= 0.25f * body_size) || size - body_size <= 0.15f * body_size;
    if (index == body_index)
      font->rel_boldness = BODY;
    else if (near_body && shares_line[index])
      font->rel_boldness = BESIDE_BODY;
  }
}

// With three fonts, of which the second was merged into the first, the old indexes 1, 2, 3 become
// 1, 1, 2. Place 0 stays 0, so words without a font keep none.
void fontmgr_remap_fonts(std::span<POLY_REGN* const> regions, FONT_LIST& fonts) {
  std::vector<i32> places(fonts.size() + 1, 0);
  i32 next = 0;
  for (const std::unique_ptr<FONTSTAT>& font : fonts) {
    FONTSTAT& root = fontstat_root(*font);
    const std::size_t old = static_cast<std::size_t>(font->font_index);
    // The representative stands further ahead, and has its new number already.
    places[old] = &root == font.get() ? font->font_index = ++next : root.font_index;
  }
  // Only now may the merged fonts go, as the loop above reached their representatives through
  // them. Afterwards a font's index is again its place plus one.
  std::erase_if(fonts, [](const std::unique_ptr<FONTSTAT>& font) { return !is_root(*font); });
  for (POLY_REGN* region : regions)
    for (WORD_REC* word : region->words) word->word_value = places[word->word_value];
}

}  // namespace zenk
