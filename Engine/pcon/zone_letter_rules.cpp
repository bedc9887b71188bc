/*
 * Decides from the letters read in a zone whether it is text, and separately finds letters whose
 * box does not fit their kind. The verdict takes the clear cases first, in a fixed order; then
 * SIZES measures how even the letters are and COUNTS sorts them into sure, unsure and rejected.
 * Objections drawn from these counts make a score, and the zone's shape, its figures and the
 * spread of sizes then switch the doubt off or on. The purge works on the letters of the whole
 * page, so indices into them may no longer hold afterwards.
 */
#include "Engine/pcon/zone_letter_rules.h"

#include <algorithm>
#include <cmath>
#include <string_view>

#include "host/text/characters.h"
#include "host/text/letter_shapes.h"
#include "thresholds/startup.h"

namespace zenk {

namespace {

// All by the low seven bits: 0 sure.
constexpr i32 SURE_BELOW = 30, UNSURE_FROM = 65, UNREADABLE_FROM = 97;
constexpr u16 REJECTED = 0x7F7F;
constexpr u32 STATUS_NARROW_RUN = STATUS_NARROW, STATUS_OTHER_ENGINE = 0x800000;  // no letter of this engine has them

// The bar, "l" and "I" are here because a "1" is easily read as one of them.
constexpr std::u16string_view DIGIT_LIKE = u"0123456789|lI";
// Signs, and letters that strokes of a drawing are taken for.
constexpr std::u16string_view PUNCTUATION_LIKE = u"()[]{}!?>\x1E#%&@\\^_|~\x82$+/*-.,`ilxI1";

bool is_digit(u16 code) { return code >= '0' && code <= '9'; }
i32 uncertainty(const LETTER& letter) { return letter.confidence & 0x7F; }

struct SPREAD {
  i32 mean = 0, variance = 0;

  template <class OF>
  static SPREAD of(std::span<const LETTER* const> letters, OF&& measure) {
    // Must not be 0, since the mean divides by it; the classifier returns before this when a zone
    // has no inked letter.
    const i32 n = static_cast<i32>(letters.size());
    i64 sum = 0, squares = 0;
    for (const LETTER* letter : letters) sum += measure(*letter);
    const i32 mean = static_cast<i32>(sum / n);
    for (const LETTER* letter : letters) squares += i64{measure(*letter) - mean} * (measure(*letter) - mean);
    // Divides by n - 1 from three letters on, but by n for one or two: heights 20 and 24 have mean
    // 22 and squares 8, so the variance is 4. The cap keeps the result within an i32.
    return {mean, static_cast<i32>(std::min<i64>(squares / std::max(n - 1, n < 3 ? n : 1), 1 << 30))};
  }
};

struct SIZES {
  SPREAD height, width, top;
  bool uniform = true;

  explicit SIZES(std::span<const LETTER* const> letters) {
    constexpr std::size_t MANY = 15;  // from here on they count as uniform
    if (letters.size() >= MANY) return;
    height = SPREAD::of(letters, [](const LETTER& l) { return i32{l.height}; });
    width = SPREAD::of(letters, [](const LETTER& l) { return i32{l.width}; });
    top = SPREAD::of(letters, [](const LETTER& l) { return i32{l.top}; });
    uniform = height.variance < 6 && width.variance < 20 && top.variance < 4;
  }
  bool is_typical(const LETTER& letter) const {
    constexpr i32 NEAR = 4;
    const auto is_near = [](i32 value, const SPREAD& spread) { return std::abs(value - spread.mean) <= NEAR; };
    return uniform && is_near(letter.height, height) && is_near(letter.width, width) && is_near(letter.top, top);
  }
};

// Every letter but a space ends up in just one of sure, unsure and rejected; ones, wide_zeros and
// digits are counted across these groups.
struct COUNTS {
  i32 lines = 0, digit_lines = 0;
  i32 ones = 0, wide_zeros = 0, rejected = 0, digits = 0;
  i32 sure = 0, unsure = 0;
  i64 sure_area = 0, unsure_area = 0;

  COUNTS(std::span<const LETTER> letters, const SIZES& sizes) {
    i32 in_line = 0, like_digits = 0;
    const auto end_line = [&] {
      if (in_line == 0) return;
      ++lines;
      // More than three quarters must be like digits: 4 of 5 pass (16 > 15), 3 of 4 do not (12 >
      // 12).
      digit_lines += 4 * like_digits > 3 * in_line;
      in_line = like_digits = 0;
    };
    for (const LETTER& letter : letters) {
      if (letter.code != ' ') {
        ++in_line;
        like_digits += count(letter, sizes);
      }
      // Stands outside the test for spaces, so that a mark on a space ends the line too.
      if (letter.marks & (MARK_LINE_END | MARK_ZONE_END)) end_line();
    }
    // Closes a last line that has no end mark; after a mark in_line is 0 and nothing is counted
    // twice.
    end_line();
  }

 private:
  // Whether the letter may be of a figure.
  bool count(const LETTER& letter, const SIZES& sizes) {
    ones += letter.code == '1';
    // Wider than 1.2 times its height: 25 by 20 pixels counts (250 > 240), 24 by 20 does not.
    wide_zeros += letter.code == '0' && letter.width * 10 > letter.height * 12;
    if (letter.code == REJECTED) {
      ++rejected;
      return false;
    }
    const i32 doubt = uncertainty(letter);
    // The limit for digits is looser than that for sure letters: a "7" with a doubt of 80 counts
    // as a digit and as unsure.
    const bool is_read = doubt < UNREADABLE_FROM, like_digit = is_one_of(letter.code, DIGIT_LIKE);
    digits += is_read && like_digit;
    const i64 area = i64{letter.width} * letter.height;
    // Page numbers, years and prices stand alone: their figures are as good as letters.
    const bool is_plain = is_digit(letter.code) || !is_one_of(letter.code, PUNCTUATION_LIKE);
    // A sign or stroke-like letter needs more than a low doubt: it is sure only if its size and
    // place also match the zone's other letters.
    if (doubt < UNSURE_FROM && (is_plain || sizes.is_typical(letter)))
      ++sure, sure_area += area;
    else
      ++unsure, unsure_area += area;
    return is_read && (like_digit || letter.code == ',' || letter.code == '.' || letter.code == '/');
  }
};

// For a zone that holds a single letter and not even a space. KEEP means only that nothing was
// found against it; the caller then goes on with the general rules.
ZONE_VERDICT verdict_of_one(const LETTER& letter, i64 w, i64 h, tagSIZE dpi) {
  const i32 doubt = uncertainty(letter);
  const i64 dpi2 = i64{dpi.cx} * dpi.cx;
  // A period may stand in a zone up to a sixth of an inch wide, 50 pixels at 300 dpi; in a wider
  // one it is noise.
  const bool is_small_dot = letter.code != '.' || 36 * w * w <= dpi2;
  if (h <= w) {
    if (letter.code == '0' && doubt >= 68 && 100 * w * w < dpi2) return ZONE_VERDICT::DOUBTFUL;
    // A "1" that is wider than tall and fills the zone's width is more likely a dash or a piece of
    // a rule. At 300 dpi the size must be below 24 pixels.
    if (letter.code == '1' && doubt > 95 && letter.size * 100 < 8 * dpi.cy && letter.height < letter.width &&
        letter.width * 10 > w * 9)
      return ZONE_VERDICT::DOUBTFUL;
  } else if (doubt > 95 && letter.size * 100 < 11 * dpi.cy && letter.height * 10 > h * 9 && letter.width * 10 > w * 9 &&
             !is_one_of(letter.code, DIGIT_LIKE)) {
    return ZONE_VERDICT::DOUBTFUL;
  }
  return is_small_dot ? ZONE_VERDICT::KEEP : ZONE_VERDICT::NOISE;
}

}  // namespace

ZONE_VERDICT classify_zone_letters(const ZONE_STAT& zone, std::span<const LETTER> letters, tagSIZE dpi,
                                   bool textual_pdf) {
  constexpr i32 SURELY_TEXT = 150, WIDE_TEXT = 8;
  std::vector<const LETTER*> inked;
  for (const LETTER& letter : letters)
    if (letter.code != ' ') inked.push_back(&letter);
  const i32 n = static_cast<i32>(inked.size());
  const i64 w = zone.box.width(), h = zone.box.height(), area = w * h;
  if (n > SURELY_TEXT) return ZONE_VERDICT::KEEP;
  if (n == 0) return ZONE_VERDICT::DOUBTFUL;
  const auto have = [&](u32 flag) {
    return std::ranges::count_if(inked, [flag](const LETTER* l) { return (l->status & flag) != 0; });
  };
  // With one letter n / 2 is 0, so that letter alone decides; of three letters two are needed.
  if (have(STATUS_OTHER_ENGINE) > n / 2) return ZONE_VERDICT::KEEP;
  // Wider than four thirds of its height: with eight letters or more such a zone is kept before
  // any doubt is counted.
  if (4 * h < 3 * w && n >= WIDE_TEXT) return ZONE_VERDICT::KEEP;
  if (textual_pdf && n < 10 && have(STATUS_NARROW_RUN) == n) return ZONE_VERDICT::GRAPHIC;
  if (n == 1 && letters.size() == 1)
    if (const ZONE_VERDICT verdict = verdict_of_one(*inked[0], w, h, dpi); verdict != ZONE_VERDICT::KEEP)
      return verdict;
  // The counts below take "I", "l" and brackets for strokes, and numbers like "(iii)" have nothing else.
  if (w > h && std::ranges::all_of(inked, [](const LETTER* l) { return uncertainty(*l) < SURE_BELOW; }))
    return ZONE_VERDICT::KEEP;

  const SIZES sizes(inked);
  const COUNTS counts(letters, sizes);
  const i64 high = i64{dpi.cy} * dpi.cy * 512 / 5625, wide = i64{dpi.cx} * dpi.cx * 256 / 5625;
  // Holds the unsure letters, in spite of its name. With fewer than four digits the ones are taken
  // off, unless that would go below 0: 5 unsure letters and 2 ones leave 3.
  i32 good = counts.unsure;
  if (counts.digits < 4 && good >= counts.ones) good -= counts.ones;
  // Keeps page numbers between dashes: "- 12 -" has four inked letters and two digits, and 2 + 3
  // >= 4. One further sign is allowed.
  if (inked.front()->code == '-' && inked.back()->code == '-' && counts.digits < 4 && counts.digits + 3 >= n)
    return ZONE_VERDICT::KEEP;

  // The more speaks against text, the higher the score.
  bool doubtful = n < 3 && counts.sure == 0;
  // Four objections and one extra point can bring this to 5. A score of 1 can still be cleared by
  // a flat shape or by many digits, a score of 2 cannot.
  i32 score = 0;
  const auto object = [&] { ++score, doubtful = true; };
  if (n >= 2 && counts.rejected >= n / 2) object();
  // Integer division makes this strict for small zones: of 4 letters all must be unsure (more than
  // 3), of 10 at least 8.
  if (n >= 4 && good > n / 2 + n / 4) object();
  if (8 * counts.sure_area < area && counts.sure < 8 && n < 28 && counts.sure < n / 2) {
    object();
    // One more point for rejected letters: a single one is enough among 4 to 7, from 8 on it takes
    // an eighth, so 2 of 20.
    score += (n / 8 >= 1 && counts.rejected >= n / 8) || (counts.rejected >= 1 && n >= 4 && n <= 7);
  }
  // Never true below four letters, where n / 4 is 0.
  if (counts.sure < n / 4) object();
  if (score < 2) {
    if (2 * h <= w) doubtful = false;
    if (4 * counts.digits > 3 * n && n >= 10) doubtful = false;
  }
  // A very long, flat zone with six sure letters is a line of text whatever the score; only widely
  // varying sizes can bring the doubt back below.
  if (counts.sure > 5 && 16 * h < w) doubtful = false;
  // At 300 dpi the limits are 8192 and 4096, a deviation of about 90 pixels in height and top and
  // 64 in width. All three must be exceeded. From 15 letters on nothing is measured and this is
  // false.
  const bool varies = sizes.height.variance > high && sizes.width.variance > wide && sizes.top.variance > high;
  if (score < 3 && n < 4 && counts.unsure_area > area / 4 + area / 8) doubtful = false;
  if ((score < 3 && n < 4) || score >= 3 || (n >= 4 && n <= 14)) doubtful = doubtful || varies;

  const i32 lines = std::max(counts.lines, 1);
  // A tall, narrow column of wide zeros is a row of drawn rings or boxes. This has to come before
  // the next rule, which would keep such a column as one of figures.
  if (counts.wide_zeros >= 2 && 2 * lines > n && sizes.top.variance > high && h > 4 * w && n < 10 && good >= n / 2)
    return ZONE_VERDICT::GRAPHIC;
  // Columns of short numbers are kept in spite of any doubt. 11 letters on 4 lines pass (11 / 4 is
  // 2), 12 do not.
  if (counts.lines >= 4 && n / lines < 3 && 4 * counts.digit_lines > 3 * counts.lines) return ZONE_VERDICT::KEEP;
  return doubtful ? ZONE_VERDICT::DOUBTFUL : ZONE_VERDICT::KEEP;
}

// --- Noisy letters ---

namespace {

// Signs without a fixed height or place on the line, so their shape says nothing about noise.
constexpr std::u16string_view ANY_SHAPE =
    u"*+-.<=>^_~/\\\u2014\u2013\u00B7\u2022\u25AA\u2751\u2756\u27A2\u2713\u2666\u21D2\u25CA\u25BA\u25A0\u220E\u00AB"
    u"\u00BB";

// Height, and how far the foot hangs below the baseline, in sizes of the line's letters.
struct SHAPE {
  f64 height = 0, hang = 0;
};

SHAPE shape_of(const LETTER& letter) {
  constexpr SHAPE SMALL{0.7143, 0}, TALL{1, 0}, HANGING{1, 0.29};
  switch (letter.code) {
    case '\'':
    case '"':
    case u'\u2018':
    case u'\u2019':
    case u'\u201C':
    case u'\u201D':
      // A negative hang puts the foot above the baseline: at size 30 a quotation mark is 10 pixels
      // high and ends 15 above it.
      return {0.3333, -0.5};
    case ',':
      return {0.3333, 0.15};
    case 'j':
      return {1.3, 0.29};
    case 'f':
      // Some fonts draw "f" with a descender, so the measured height chooses the form: at size 40
      // it is the long one from 47 pixels on.
      return letter.height * 100 > letter.size * 115 ? SHAPE{1.3, 0.29} : TALL;
    case ';':
      return {1, 0.15};
    case '(':
    case ')':
    case '[':
    case ']':
    case '{':
    case '}':
    case '|':
      return {1.2, 0.15};
  }
  if (is_digit(letter.code) || ChrUIsUpper(letter.code)) return TALL;
  if (is_small_on_line(letter.code)) return SMALL;
  if ((letter_shape(letter.code) & EDGES) == (TOP_AT_SMALL | FOOT_BELOW)) return HANGING;
  return ChrUIsLower(letter.code) ? TALL : SHAPE{};
}

}  // namespace

i32 letter_shape_deviation(const LETTER& letter) {
  const SHAPE shape = shape_of(letter);
  const f64 foot = letter.size * shape.hang + letter.baseline, height = letter.size * shape.height;
  // Adds the error of the foot to that of the height. A "7" of size 40 on baseline 100 with top 70
  // and height 20 ends 10 too high and is 20 too short: 30, more than half its size, so it gets
  // marked.
  return static_cast<i32>(std::abs(letter.top + letter.height - foot) + std::abs(letter.height - height));
}

void purge_noisy_letters(CPage& page) {
  struct RUN {
    i32 first, count;
  };
  constexpr u16 SPECIAL = 0x3800;  // attributes of letters that are drawn or go on
  std::vector<LETTER>& letters = page.GetLetters().letters();
  std::vector<RUN> runs;
  i32 spaces = 0;
  bool is_open = false;
  for (i32 i = 0; i < static_cast<i32>(letters.size()); ++i) {
    LETTER& letter = letters[i];
    if (letter.code == ' ') {
      // A space without width or count ends the run, so noisy letters on its two sides are not
      // joined.
      if (letter.width == 0 && letter.spaces == 0) is_open = false;
      ++spaces;
      continue;
    }
    const bool is_passed_over = is_one_of(letter.code, ANY_SHAPE) || (letter.attributes & SPECIAL) != 0;
    if (is_passed_over) {
      // Resetting the count makes the test for adjacency below fail, so a run never reaches across
      // a letter that was passed over and would delete it.
      spaces = 0;
      continue;
    }
    if (letter_shape_deviation(letter) <= letter.size / 2) {
      is_open = false;
    } else {
      letter.status |= STATUS_NOISY;
      // Spaces between two noisy letters go with them: letters at 4 and 6 with a space at 5 give 4
      // + 1 + 1 == 6, one run of 3. Spaces before or after a run stay.
      if (is_open && runs.back().first + runs.back().count + spaces == i)
        runs.back().count += spaces + 1;
      else
        runs.push_back({i, 1});
      is_open = true;
    }
    spaces = 0;
  }
  if (!sts_bPostProcessNoisy) return;
  // From the last run to the first, because a deletion shifts the indices of what follows it.
  for (auto run = runs.rbegin(); run != runs.rend(); ++run) page.GetLetters().DeleteLetters(run->first, run->count);
}

}  // namespace zenk
