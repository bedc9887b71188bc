// The stroke test of 1, I and l, which differ by the arms of their stem.
#include "Engine/classifiers/glyphs/upright_stroke.h"
#include "Engine/fcon/strokes/stroke_tests.h"

namespace zenk {

bool stroke_test_one(const GLYPH_VIEWS& original, SHAPE_TEST_OUT& out) {
  using OUT = SHAPE_TEST_OUT;
  using enum UPRIGHT_STROKE::ARM;
  // Cleared before the stroke is looked for, so that a glyph without one leaves no slant behind.
  out.slant = 0;
  const auto stroke = upright_stroke_of(original);
  if (!stroke) return false;
  const GLYPH_VIEWS& glyph = stroke->glyph(original);
  const std::array<i32, ARMS>& arms = stroke->arms;
  const i32 height = glyph.height(), w = stroke->width, longest = stroke->longest;
  const i32 big = arms[longest], tl = arms[TOP_LEFT], bl = arms[BOTTOM_LEFT], tr = arms[TOP_RIGHT],
            br = arms[BOTTOM_RIGHT];
  const bool is_straightened = stroke->straightened.has_value();
  out.slant = stroke->slant;
  // A full row below the top is the bar of another letter.
  const i32 fullest = range_argmax(glyph.upright.ink.sample, 0, height / 2), ink = glyph.upright.ink.sample[fullest];
  // The row must hold more than a sixth of the height and more than 9/7 of the stem's width: at
  // height 30 and width 5 that is 7 pixels or more.
  const bool has_bar = fullest > glyph.rows(13) && fullest < glyph.rows(51) && height < 6 * ink && 7 * ink > 9 * w &&
                       (fullest >= glyph.rows(26) || bl <= 0 || tr >= 2);

  const auto bare = [&] {
    // Fewer than two arms of 2 pixels or more are too little for serifs. The glyph is accepted in
    // either case.
    if (std::ranges::count_if(arms, [](i32 arm) { return arm >= 2; }) < 2) out.style = OUT::SANS;
    return true;
  };
  const auto with_flag = [&] {
    if (!stroke->has_foot && !stroke->has_head) return false;
    // Arms this short cannot show which way a flag goes, so the glyph is judged as a bare stem.
    if (big <= 2) return bare();
    if (!stroke->flag_falls) out.style = OUT::SANS;
    return true;
  };
  const auto sans_unless_long = [&](i32 most) {
    if (big > most) return false;
    out.style = OUT::SANS;
    return true;
  };
  // The pattern decides which arms are compared. Patterns 5, 6, 7 and 14 have no case and are
  // refused.
  switch (stroke->pattern) {
    case 0:
      return bare();
    case 1:
      return with_flag();
    case 2:
    case 4:
      return sans_unless_long(w / 2);
    case 3:
      if (tl > 2 * bl) return with_flag();
      // Arms on the left that are alike, or a longest arm elsewhere, pass unless both arms on the
      // right are negative.
      if (longest != BOTTOM_LEFT || arms_are_alike(tl, bl)) return tr >= 0 || br >= 0;
      return br >= 0 || sans_unless_long(w / 2);
    case 8:
    case 9:
      if (stroke->pattern == 8 && has_bar) return false;
      if (stroke->pattern == 9 && tl > 2 * br) return with_flag();
      // Arms longer than about a quarter of the height belong to another letter: at height 30 the
      // limit is 8.
      if (std::max(tl, br) > (height + 2) / 4) return false;
      if (is_straightened) out.style = OUT::ITALIC;
      return stroke->pattern == 9 || is_straightened || big <= w;
    case 10:
    case 11:
      if (bl >= 3 && br >= 3) out.style = OUT::SERIF;
      return true;
    case 12:
      return true;
    case 13:
      if (has_bar) return false;
      if (longest == BOTTOM_RIGHT && is_straightened && big <= glyph.columns(77)) out.style = OUT::ITALIC;
      // One of these signs is enough: the foot is longest, the flag clearly outdoes the top right
      // arm, or the foot is not much longer than the flag.
      return longest == BOTTOM_RIGHT || (tl > tr + 1 && tl >= 2 * tr) || arms_are_alike(tl, br) || br < 3 * tl ||
             tr - br >= 2;
    case 15:
      if (big < 3) return true;
      out.style = is_straightened ? OUT::ITALIC : OUT::SERIF;
      return true;
    default:
      return false;
  }
}

}  // namespace zenk
