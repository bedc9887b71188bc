#include "Engine/words/fonts/font_merging.h"

#include <algorithm>
#include <cmath>

#include "Core/ocrclass/records/candidate.h"
#include "Engine/classifiers/pack/language_pack.h"
#include "host/text/characters.h"

namespace zenk {

namespace {

constexpr f64 NEAR = 1.125, FAR = 1.165;  // ratios of means

bool opposite(i32 a, i32 b) { return (a > 0 && b < 0) || (a < 0 && b > 0); }

// Votes of opposite sign count only when most letters of a font, or all marked ones of the other, bear them out.
bool serifs_conflict(const FONT_RECORD& a, const FONT_RECORD& b) {
  if (!opposite(a.font.serif_vote, b.font.serif_vote)) return false;
  const auto mostly = [](i32 marked, const FONT_RECORD& font) { return marked > font.letters() / 2; };
  return (mostly(a.serif, a) && (mostly(b.no_serif, b) || (b.no_serif > 0 && b.serif == 0))) ||
         (mostly(a.no_serif, a) && (mostly(b.serif, b) || (b.serif > 0 && b.no_serif == 0)));
}

bool heights_compatible(const FONTSTAT& a, const FONTSTAT& b) {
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
  const i32 tolerance = std::max(static_cast<i32>(a.x_height.mean * SHARE + 0.5f), 1);
  if (know_x && std::abs(a.x_height.mean - b.x_height.mean) > static_cast<f32>(tolerance)) return false;
  return !know_size || std::abs(size_a.mean - size_b.mean) <= static_cast<f32>((3 * tolerance + 1) / 2);
}

int stroke_width_compare(const FONTSTAT& a, const FONTSTAT& b) {
  const FONT_MEASURE &m = a.stroke_width, &n = b.stroke_width;
  if (m.count - 2 + n.count <= 4 || m.count < 1 || n.count < 1) return 0;
  if (const int same = fontmgr_t_test_two(m, n, 0.05f)) return same;
  if (approximately_equal_double(m.mean, n.mean, NEAR)) return 1;
  return approximately_equal_double(m.mean, n.mean, FAR) ? 0 : -1;
}

// Two fonts of one height that differ in weight are a regular and a bold one: each votes for its side.
void vote_apart(FONT_RECORD& a, FONT_RECORD& b) {
  constexpr i32 ENOUGH_LETTERS = 20;
  constexpr f32 LIGHT = 0.35f, HEAVY = 0.65f;  // of the letters' area
  if (stroke_width_compare(a.font, b.font) >= 0 || a.letters() <= ENOUGH_LETTERS || b.letters() <= ENOUGH_LETTERS)
    return;
  const f32 difference = a.font.stroke_width.mean - b.font.stroke_width.mean;
  FONTSTAT &heavier = difference > 0 ? a.font : b.font, &lighter = difference > 0 ? b.font : a.font;
  if (difference == 0) return;
  if (heavier.filledness.mean > LIGHT) ++heavier.rel_boldness;
  if (lighter.filledness.mean < HEAVY) --lighter.rel_boldness;
}

}  // namespace

int fontmgr_class_boldness_compare(const FONT_RECORD& a, const FONT_RECORD& b, bool strict, const LangPack& pack) {
  constexpr f64 DRIFT_FACTOR = 2;
  int same = 0, different = 0;
  const std::size_t classes = std::min(a.class_boldness.size(), b.class_boldness.size());
  for (std::size_t i = 0; i < classes; ++i) {
    const FONT_MEASURE &m = a.class_boldness[i], &n = b.class_boldness[i];
    const i32 freedom = m.count + n.count - 2;
    if (freedom < 1 || m.count < 1 || n.count < 1) continue;
    const CHOICE* entry = pack.classes.entry(static_cast<i32>(i));
    if (!entry || !ChrUIsAlNum(choice_code(*entry, 0))) continue;
    const f64 pooled =
        (static_cast<f64>(n.sd) * n.sd * (n.count - 1) + static_cast<f64>(m.sd) * m.sd * (m.count - 1)) / freedom;
    const f64 error = std::sqrt(pooled / n.count + pooled / m.count), difference = static_cast<f64>(m.mean) - n.mean;
    const f64 t = std::abs(error > 0 ? difference / error : difference * 0.25);
    if (t < t_quantile(QUANTILE::Q90, freedom)) {
      ++same;
    } else if (t > t_quantile(QUANTILE::Q995, freedom)) {
      // Where one of them stands in darker print, that much is no difference of the fonts.
      const f64 drift = strict ? static_cast<f64>(a.class_drift[i].mean) - b.class_drift[i].mean : 0;
      const f64 explained = DRIFT_FACTOR * drift, beyond = (1 - DRIFT_FACTOR) * drift;
      different += difference > std::max(explained, beyond) || difference < std::min(explained, beyond);
    } else if (freedom > 4) {
      if (approximately_equal_double(m.mean, n.mean, NEAR))
        ++same;
      else if (!approximately_equal_double(m.mean, n.mean, FAR))
        ++different;
    }
  }
  return same != different ? same - different : stroke_width_compare(a.font, b.font);
}

bool fontmgr_merge_font(std::size_t place, bool strict, const LangPack& pack, FONT_LIST& fonts) {
  FONT_RECORD& font = *fonts[place];
  FONT_RECORD* best = nullptr;
  int best_score = -1;
  for (std::size_t i = place; i-- > 0;) {
    FONT_RECORD& other = *fonts[i];
    const bool may_be_one = other.is_root() && !opposite(font.font.italic_vote, other.font.italic_vote) &&
                            heights_compatible(font.font, other.font) &&
                            fontstat_heights_overlap(font.font, other.font) && !serifs_conflict(font, other);
    if (!may_be_one) continue;
    const int score = fontmgr_class_boldness_compare(font, other, strict, pack);
    if (score > best_score)
      best = &other, best_score = score;
    else if (score < 0)
      vote_apart(font, other);
  }
  if (best) fontstat_merge(*best, font);
  return best != nullptr;
}

void fontmgr_unify_boldness(FONT_LIST& fonts) {
  constexpr int ROUNDS = 5;
  constexpr i32 SURELY_LIGHT = -11, SURELY_BOLD = 11;
  FONTSTAT *bold = nullptr, *light = nullptr, *changed = nullptr;
  const auto ratio = [](const FONTSTAT* font) { return font ? fontstat_stroke_ratio_sq(*font) : 0.0f; };
  const auto find_nearest = [&] {
    bold = light = nullptr;
    for (const std::unique_ptr<FONT_RECORD>& record : fonts) {
      FONTSTAT& font = record->font;
      if (!record->is_root() || !(ratio(&font) > 0)) continue;
      if (font.rel_boldness > 0 && (!bold || ratio(&font) < ratio(bold))) bold = &font;
      if (font.rel_boldness < 0 && (!light || ratio(&font) > ratio(light))) light = &font;
    }
  };
  int round = 0;
  for (; round < ROUNDS; ++round) {
    find_nearest();
    if (!bold || !light) break;
    const f32 b = ratio(bold), l = ratio(light);
    if (b >= 1.1f * l && (light->filledness.mean <= bold->filledness.mean || b >= 1.3f * l)) break;
    if (std::max(b, l) > BOLD_FROM && light->rel_boldness >= SURELY_LIGHT) {
      light->rel_boldness = 1;
      changed = light;
    } else if (std::min(b, l) >= LIGHT_UP_TO || bold->rel_boldness > SURELY_BOLD) {
      if (b + l > LIGHT_UP_TO + BOLD_FROM && light->rel_boldness >= SURELY_LIGHT) {
        light->rel_boldness = 1;
        changed = light;
      } else if (bold->rel_boldness > SURELY_BOLD) {
        break;
      } else {
        bold->rel_boldness = -1;
        changed = bold;
      }
    } else {
      bold->rel_boldness = -1;
      changed = bold;
    }
  }
  if (round == ROUNDS && changed) changed->rel_boldness = 0;

  const bool are_apart = !bold || !light || ratio(bold) >= 1.1f * ratio(light);
  for (const std::unique_ptr<FONT_RECORD>& record : fonts) {
    FONTSTAT& font = record->font;
    if (!record->is_root() || font.rel_boldness != 0) continue;
    const f32 own = ratio(&font);
    const f32 to_bold = std::abs(own - (are_apart ? BOLD_FROM : ratio(bold)));
    const f32 to_light = std::abs(own - (are_apart ? LIGHT_UP_TO : ratio(light)));
    font.rel_boldness = to_bold <= to_light ? 1 : -1;
  }
}

}  // namespace zenk
