// What letters say together about their font, and when two fonts are one.
#include <algorithm>
#include <cstdlib>
#include <numeric>

#include "Engine/fcon/groups/font_groups.h"
#include "Engine/fcon/records/code_classes.h"
#include "host/page/letters.h"

namespace zenk {
namespace {

// Shares of a value in 128ths, rounded.
constexpr i32 part_of(i32 value, i32 parts) { return (value * parts + 64) / 128; }
// Rounding matters for small numbers: a TENTH of 4 is (52 + 64) / 128 = 0, of 5 it is 129 / 128 =
// 1.
constexpr i32 TENTH = 13, NEARLY_NINE_TENTHS = 115;

// The middle value; the mean of one or two.
i32 centre_of(std::vector<i32>& values) {
  if (values.empty()) return 0;
  const i32 count = static_cast<i32>(values.size());
  if (count < 3) return (std::accumulate(values.begin(), values.end(), 0) + count / 2) / count;
  // Of an even count the lower middle one is taken, so 4 values give the second. The caller's
  // vector is reordered.
  const auto middle = values.begin() + (count - 1) / 2;
  std::ranges::nth_element(values, middle);
  return *middle;
}

struct HEIGHTS {
  std::vector<i32> cap, x, tall;

  void add(const GALLEY_LETTER& letter, bool in_small_caps) {
    // In small capitals a capital that is not marked as full has the size of a small letter, so
    // its height goes to `x` and stays out of `cap`.
    const bool is_small_capital =
        in_small_caps && code_class(letter.code) & CODE_CAPITAL && !letter.has(GALLEY_LETTER::FULL_CAPITAL);
    if (is_small_capital || is_x_high(letter.code)) x.push_back(letter.height);
    if (!is_small_capital && is_cap_high(letter.code)) cap.push_back(letter.height);
    // An italic "f" reaches below the baseline.
    constexpr i32 SURELY_SLANTED = 4;
    if (is_tall(letter.code) && (letter.code != 'f' || letter.slant < SURELY_SLANTED)) tall.push_back(letter.height);
  }

  void set(FCON_FONT& font) {
    constexpr std::size_t FEW = 10, FAR_MORE = 8;
    // Two capitals hold against 16 tall letters but not against 17. Then the tall ones stand in
    // for them, and cap_count becomes -17 to tell so; comparing and merging trust such counts
    // less.
    const bool has_caps = !cap.empty() && (cap.size() >= FEW || tall.size() <= FAR_MORE * cap.size());
    std::vector<i32>& heights = has_caps ? cap : tall;
    font.cap_height = centre_of(heights);
    font.cap_count = static_cast<i32>(heights.size()) * (has_caps ? 1 : -1);
    font.x_height = centre_of(x);
    font.x_count = static_cast<i32>(x.size());
    if (font.small_caps <= 0) drop_doubtful(font);
  }

 private:
  // Capitals are taller than small letters by a quarter to three quarters. Else the smaller count goes.
  static void drop_doubtful(FCON_FONT& font) {
    constexpr i32 MANY = 50;
    if (!font.cap_height || !font.x_height) return;
    if (font.cap_height >= font.x_height * 5 / 4 && font.cap_height <= font.x_height * 7 / 4) return;
    if (font.cap_count >= font.x_count && font.x_count < MANY)
      font.x_height = font.x_count = 0;
    else if (font.cap_count < font.x_count && font.cap_count < MANY)
      font.cap_height = font.cap_count = 0;
  }
};

void set_slant(FCON_FONT& font, std::vector<i32>& slants) {
  const i32 count = static_cast<i32>(slants.size());
  font.slant = centre_of(slants);
  font.slant_count = count;
  const bool is_rare = font.slant > 1 && count <= part_of(font.letters, TENTH);
  // Slant 2 is neither upright nor slanted; two letters with 1 and 3 end there as well. Of 30
  // letters, 3 slanted ones are too rare and 4 are enough. A lone one still counts in a group of
  // up to 10.
  if (font.slant == 2 || (is_rare && !(count == 1 && font.letters <= 10))) font.slant = font.slant_count = 0;
  // A lone witness is marked by -1. merge_line uses it between neighbours, then drops it unless a
  // merge has backed it up.
  if (count == 1 && font.slant) font.slant_count = -1;
}

void set_style(FCON_FONT& font, i32 serif, i32 sans) {
  constexpr i32 FEW = 3, SURE = 86;  // percent of the votes
  const i32 votes = serif + sans;
  // The style stays unset on thin evidence: 100 letters need more than (600 + 64) / 128 = 5 votes.
  if (votes < FEW || serif == sans || votes <= part_of(font.letters, 6)) return;
  font.style = serif > sans ? FCON_FONT::SERIF : FCON_FONT::SANS;
  font.style_is_sure = std::max(serif, sans) * 100 >= votes * SURE;
  font.style_votes = votes;
}

// Counts that are below 0 weigh a third.
i32 trust_in(i32 cap_count) { return cap_count < 0 ? -cap_count / 3 : cap_count; }
// Most letters of the font had to stand for capitals.
bool has_unsure_caps(const FCON_FONT& font) { return font.cap_count < -10 && -font.cap_count > font.letters / 2; }

enum class VERDICT { no_match, apart, alike };

// Both cap heights must be above 0, as the larger one divides.
VERDICT compare_caps(const FCON_FONT& a, const FCON_FONT& b, FONT_MATCH match) {
  const i32 distance = std::abs(a.cap_height - b.cap_height);
  const i32 larger = std::max(a.cap_height, b.cap_height);
  const i32 percent = (std::min(a.cap_height, b.cap_height) * 100 + larger / 2) / larger;
  if ((!a.cap_count || !b.cap_count) && match != FONT_MATCH::page)
    return percent < 70 ? VERDICT::apart : VERDICT::alike;
  if (distance <= 2) return VERDICT::alike;
  const bool few = std::min(trust_in(a.cap_count), trust_in(b.cap_count)) < 10;
  if (!few || percent < 75) return VERDICT::apart;
  const bool one_is_unsure = (a.cap_count < 0) != (b.cap_count < 0);
  return percent >= 85 || one_is_unsure ? VERDICT::alike : VERDICT::apart;
}

// Whether small letters of this height go with the capitals of the other font.
bool x_suits_caps(i32 x_height, const FCON_FONT& other, FONT_MATCH match) {
  // Capitals of 40 go with small letters of 20 to 34.
  if (other.cap_count >= 1 || match == FONT_MATCH::page)
    return x_height >= other.cap_height / 2 && x_height <= part_of(other.cap_height, 109);
  if (other.cap_count < 0)
    return x_height <= part_of(other.cap_height, has_unsure_caps(other) ? 109 : NEARLY_NINE_TENTHS);
  return true;
}

bool slants_clash(const FCON_FONT& a, const FCON_FONT& b, FONT_MATCH match) {
  const i32 distance = std::abs(a.slant - b.slant);
  if (distance < 2) return false;
  // Both slants must be known, since a 0 would be measured like a code. Between neighbours, 1
  // against 3 clashes from 2 letters on each side, but 3 against 5 only from 10.
  const i32 a_count = std::abs(a.slant_count), b_count = std::abs(b.slant_count);
  return match == FONT_MATCH::page || std::min(a_count, b_count) >= 10 ||
         (distance > 3 && std::min(a_count, b_count) > 5) ||
         (std::min(a.slant, b.slant) == 1 && std::min(a_count, b_count) >= 2);
}

bool pitches_clash(i32 a, i32 b) {
  // An unknown pitch (0) clashes with nothing. Between two fixed ones the sign is dropped and a
  // tenth of `a` is allowed, at least 1: 30 goes with 33 but not with 34.
  const i32 distance = std::abs(std::abs(a) - std::abs(b));
  if (!a || !b || a == b) return false;
  return a == FCON_FONT::PROPORTIONAL || b == FCON_FONT::PROPORTIONAL ||
         distance > std::max(part_of(std::abs(a), TENTH), 1);
}

}  // namespace

FCON_FONT measure_letters(const GALLEY& galley, std::span<const i32> letters) {
  FCON_FONT font;
  // Runs ahead of the other pass because the heights depend on its result. Each word votes once,
  // by its first letter: three yes and one no make 2, which is clamped to 1.
  for (const i32 i : letters)
    if (galley.letters[i].has(GALLEY_LETTER::WORD_START) && galley.letters[i].word >= 0)
      font.small_caps += word_small_caps_test(galley.of(galley.words[galley.letters[i].word]));
  font.small_caps = std::clamp(font.small_caps, -1, 1);

  HEIGHTS heights;
  std::vector<i32> slants;
  i32 serif = 0, sans = 0, density = 0, with_density = 0;
  for (const i32 i : letters) {
    const GALLEY_LETTER& letter = galley.letters[i];
    ++font.letters;
    heights.add(letter, font.small_caps > 0);
    if (!is_letter_or_digit(letter.code)) continue;
    if (letter.slant) slants.push_back(letter.slant);
    serif += letter.style == LETTER_SERIF, sans += letter.style == LETTER_SANS_SERIF;
    density += letter.density, ++with_density;
  }
  heights.set(font);
  set_slant(font, slants);
  set_style(font, serif, sans);
  if (with_density > 1 && with_density > font.letters / 2) font.density = density / with_density;
  return font;
}

// A clear contradiction returns score 0 at once. Otherwise the score tells how much evidence the
// records have in common, not how near their heights are; that comes back as height_distance. The
// bonus for agreement counts only when gaps are filled.
FONT_LIKENESS font_compare(const FCON_FONT& a, const FCON_FONT& b, FONT_MATCH match) {
  constexpr FONT_LIKENESS DIFFERENT;
  // Marks of 1 and -1 give 2 and part the fonts, 1 and 0 leave it open, and -1 beside 0 counts as
  // no difference.
  const i32 caps_marks = (a.small_caps > 0 || b.small_caps > 0) ? std::abs(a.small_caps - b.small_caps) : 0;
  if (caps_marks == 2) return DIFFERENT;
  const bool may_be_small_caps = caps_marks == 1;
  i32 bonus = 0;
  const auto agree = [&] { bonus += match == FONT_MATCH::gap; };
  if (!caps_marks && a.small_caps) agree();

  // Heights. Small capitals may stand for the small letters of the other font.
  VERDICT caps = VERDICT::no_match;
  std::vector<i32> distances;
  if (a.cap_height && b.cap_height) {
    caps = compare_caps(a, b, match);
    if (caps == VERDICT::apart && !may_be_small_caps) return DIFFERENT;
    distances.push_back(std::abs(a.cap_height - b.cap_height));
  }
  const bool across = caps == VERDICT::apart;
  // If capitals are apart, the small capitals of one font may match the small letters of the
  // other. When `a` has capitals of 32 and small letters of 22, and `b` has only capitals of 23,
  // then 22 is compared with 23.
  const i32 a_small = a.x_height ? a.x_height : across ? a.cap_height : 0;
  const i32 b_small = !across ? b.x_height : a.x_height ? b.cap_height : b.x_height;
  if (a_small && b_small) {
    const i32 distance = std::abs(a_small - b_small), limit = part_of(a_small, TENTH);
    const bool both_sure = a.x_count >= 10 && b.x_count >= 10;
    if (across && match == FONT_MATCH::page && distance >= limit) return DIFFERENT;
    // For small letters of 40 the limit is 4: a distance of 4 parts only well counted heights, 5
    // parts any.
    if (distance >= 3 && (both_sure || distance > limit)) return DIFFERENT;
    distances.push_back(distance);
  }
  bool a_by_caps = false, b_by_caps = false;  // its small letters were compared with the other's capitals
  if (!across && !a.x_height != !b.x_height) {
    const FCON_FONT &with_x = a.x_height ? a : b, &other = a.x_height ? b : a;
    if (other.cap_height) {
      if (!x_suits_caps(with_x.x_height, other, match)) return DIFFERENT;
      (a.x_height ? a_by_caps : b_by_caps) = true;
    }
  }

  if (a.slant && b.slant) {
    if (slants_clash(a, b, match)) return DIFFERENT;
    if (std::abs(a.slant - b.slant) < 2) agree();
  }
  if (a.style && b.style) {
    const bool sure = a.style_is_sure && b.style_is_sure && a.style_votes > 1 && b.style_votes > 1;
    if (a.style == b.style)
      agree();
    else if (match == FONT_MATCH::page || sure)
      return DIFFERENT;
  }
  if (pitches_clash(a.pitch, b.pitch) || pitches_clash(a.digit_pitch, b.digit_pitch)) return DIFFERENT;
  if (match == FONT_MATCH::page && a.letters > 10 && b.letters > 10 && a.density && b.density) {
    const i32 percent = (a.density * 100 + b.density / 2) / b.density;
    if (percent < 65 || percent > 150) return DIFFERENT;
  }

  // Bit 1 is a cap height, 2 small letters that were checked against the other's capitals, 4 a
  // pitch. Capitals with a pitch (5) beside capitals alone (1) share a bit and score 4; if the two
  // cover all three bits, 5. Nothing in common gives 3, and a font without evidence 2. merge_page
  // asks for more than 3, so it needs shared evidence.
  const auto evidence = [](const FCON_FONT& font, bool by_caps) {
    return (font.cap_height ? 1 : 0) | (by_caps ? 2 : 0) | (font.pitch || font.digit_pitch ? 4 : 0);
  };
  const i32 of_a = evidence(a, a_by_caps), of_b = evidence(b, b_by_caps);
  FONT_LIKENESS likeness;
  if (of_a & of_b)
    likeness.score = ((of_a & of_b) == 7 ? 6 : (of_a | of_b) != 7 ? 4 : 5) + bonus;
  else if (!of_a || !of_b)
    likeness.score = 2 + bonus;
  else
    likeness.score = (of_a | of_b) & 3 ? 3 + bonus : 1;
  if (!distances.empty())
    likeness.height_distance =
        std::accumulate(distances.begin(), distances.end(), 0) / static_cast<i32>(distances.size());
  return likeness;
}

void font_merge(FCON_FONT& a, const FCON_FONT& b) {
  // A known value weighs at least 1, an unknown one nothing. 30 from 10 letters and 33 from 5 give
  // (465 + 7) / 15 = 31. The products are 64 bits wide so that large counts do not overflow.
  const auto mean = [](i32 x, i32 x_count, i32 y, i32 y_count) {
    x_count = x ? std::max(std::abs(x_count), 1) : 0, y_count = y ? std::max(std::abs(y_count), 1) : 0;
    const i64 count = i64{x_count} + y_count;
    return count ? static_cast<i32>((i64{x} * x_count + i64{y} * y_count + count / 2) / count) : 0;
  };
  // Under different marks the heights may come from different kinds of letters, so `a` keeps its
  // own. The test has to come before small_caps is taken over below.
  if (a.small_caps == b.small_caps || !a.cap_height) {
    // Heights of real capitals beat those that were taken from any letters.
    if (a.cap_count <= 0 && b.cap_count > 0)
      a.cap_height = b.cap_height, a.cap_count = b.cap_count;
    else if (!(a.cap_count > 0 && b.cap_count <= 0))
      a.cap_height = mean(a.cap_height, a.cap_count, b.cap_height, b.cap_count), a.cap_count += b.cap_count;
    a.x_height = mean(a.x_height, a.x_count, b.x_height, b.x_count), a.x_count += b.x_count;
  }
  // Weighed by the old number of letters, so `letters` may grow only afterwards. Slant and style
  // are likewise chosen before their counts are added up.
  a.density = mean(a.density, a.letters, b.density, b.letters);
  if (!a.slant || (b.slant && std::abs(b.slant_count) > std::abs(a.slant_count))) a.slant = b.slant;
  a.slant_count = std::abs(a.slant_count) + std::abs(b.slant_count);
  if (!a.style || b.style_votes > a.style_votes) a.style = b.style, a.style_is_sure = b.style_is_sure;
  a.style_votes += b.style_votes;
  if (!a.pitch) a.pitch = b.pitch;
  if (!a.digit_pitch) a.digit_pitch = b.digit_pitch;
  if (!a.small_caps) a.small_caps = b.small_caps;
  a.letters += b.letters;
  // Of 100 letters, 10 slanted ones or fewer get a negative count, by which merge_line knows a
  // slant to drop.
  if (a.slant_count && a.slant_count <= part_of(a.letters, TENTH)) a.slant_count = -a.slant_count;
}

}  // namespace zenk
