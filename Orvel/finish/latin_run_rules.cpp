/*
 * Weighs two readings of the same ink against each other and tells whether it is Latin or Asian.
 * unit_class_stats measures the line around a letter, and its means are the scale for the other
 * tests: compare_single_letters sets one letter against one, latin_width_check one run of boxes
 * against another. latin_context goes by the neighbours of a run alone, and latin_distance_check
 * by points and a short text. Nothing here changes a letter; the answers are for the caller to act
 * on. The classes rest on code ranges, so a change to a range shifts the means and the neighbour
 * tests too.
 */
#include "Orvel/finish/latin_run_rules.h"

#include <algorithm>
#include <cstdlib>
#include <string>
#include <string_view>

#include "host/text/characters.h"
#include "host/text/letter_shapes.h"

namespace zenk {

namespace {

constexpr std::u16string_view NARROW = u"!'1:;IJijkl/=-.f";
constexpr std::u16string_view FULL_WIDTH =
    u"\uFF0C\uFF0E\uFF1A\uFF1B\u201C\u201D\u3001\u3002\u3003\u301D\u301E\uFF01\uFF02\uFF05";
constexpr std::u16string_view THEIR_LATIN = u",.:;\u00B0\u2022'\"\u2018\u2019\u201A\u201C\u201D\u201E%";

// A Latin letter, and the characters that look like it.
struct LOOK_ALIKE {
  char16_t latin;
  std::u16string_view asian;
};
constexpr LOOK_ALIKE LOOK_ALIKES[] = {{u'B', u"\u65E5\u66F0"}, {u'F', u"\u5382"}, {u'I', u"\u4E00"},
                                      {u'T', u"\u4E01\u4E0B"}, {u'Y', u"\u4E2B"}, {u',', u"\uFF0C"}};

bool is_asian(u16 code) { return letter_class(code) == ASIAN; }
// The range starts at 63, so '?' and '@' count in the Latin mean of a line as well.
bool is_latin_letter(u16 code) { return (code >= 63 && code <= 90) || (code >= 97 && code <= 122); }
bool is_figure(u16 code) {
  return (code >= 47 && code <= 57) || (code >= 91 && code <= 93) || (code >= 123 && code <= 125);
}
// Values from 128 up are area marks and no longer what the recognition said, so such a letter
// proves nothing about its word.
bool is_sure(const LETTER& letter) { return letter.confidence < LATIN; }

struct SUM {
  i64 count = 0, width = 0, height = 0;
  void add(const LETTER& l) { ++count, width += l.width, height += l.height; }
  // An empty class gives 0 by 0 instead of a division by zero; tests that need a real mean have to
  // look at the count or the height first.
  UNIT_STATS::MEAN mean() const {
    const i64 n = std::max<i64>(count, 1);
    return {static_cast<i32>(count), static_cast<i32>(width / n), static_cast<i32>(height / n)};
  }
};

// Marks the places of each word whose letters are surely Latin.
void find_latin_words(std::span<const LETTER> unit, std::vector<bool>& marks) {
  constexpr std::size_t MOST = 512;
  constexpr i32 LEAST_LETTERS = 3, MOST_POINTS = 2;
  marks.assign(std::min(unit.size(), MOST), false);
  std::size_t begin = 0;
  for (std::size_t i = 0; i < unit.size(); ++i) {
    if (unit[i].code != ' ') continue;
    i32 letters = 0, points = 0;
    for (std::size_t k = begin; k < i; ++k) {
      if (!is_sure(unit[k])) continue;
      if (is_latin_letter(unit[k].code))
        letters += ChrUIsUpper(unit[k].code) + ChrUIsLower(unit[k].code);
      else if (!is_asian(unit[k].code) && !is_figure(unit[k].code))
        points += ChrUIsPunct(unit[k].code);
    }
    // An unsure letter, an Asian one or a figure adds to neither count, so the sum falls short of
    // the word's length and the word fails. "the" passes with 3, "of" fails with 2.
    const bool is_latin = static_cast<std::size_t>(letters + points) == i - begin &&
                          letters + points >= LEAST_LETTERS && points <= MOST_POINTS;
    // Words beyond the 512th place are still examined, but the bound keeps them from being written
    // past the end of the marks.
    for (std::size_t k = begin; k < std::min(i, marks.size()); ++k) marks[k] = is_latin;
    begin = i + 1;
  }
}

// As high as it is wide: a square character.
VERDICT square_test(const LETTER& y) {
  // At a width of 20, heights from 19 to 22 are square (11 * 19 = 209 >= 200 and 9 * 22 = 198 <=
  // 200), while 18 and 23 give LATIN.
  const i32 w = y.width, h = y.height;
  return 11 * h >= 10 * w && 9 * h <= 10 * w ? VERDICT::ASIAN : VERDICT::LATIN;
}

VERDICT compare_full_width(std::span<const LETTER> asian, i32 x, const LETTER& y, const UNIT_STATS& unit) {
  constexpr char16_t IDEOGRAPHIC_STOP = u'\u3002';
  if (is_one_of(y.code, THEIR_LATIN)) return VERDICT::ASIAN;
  if (y.code == 'S' && (y.height < unit.small.height || unit.latin.count == 0)) return VERDICT::ASIAN;
  if (asian[x].code != IDEOGRAPHIC_STOP || !is_one_of(y.code, u"0OQeo")) return VERDICT::OPEN;
  // The stop is a small ring, so its height tells it from a letter: where small letters are 18
  // high on average, 13 is Latin, and 12 leaves it to the neighbours. Without small letters in the
  // line the neighbours decide alone.
  if (unit.small.height != 0 && y.height > 2 * unit.small.height / 3) return VERDICT::LATIN;
  const bool has_after = x + 1 < std::ssize(asian);
  const bool is_among_asian =
      (has_after && (asian[x + 1].width == 0 || is_asian(asian[x + 1].code))) || (x > 0 && is_asian(asian[x - 1].code));
  return is_among_asian ? VERDICT::ASIAN : VERDICT::OPEN;
}

}  // namespace

LETTER_CLASS letter_class(u16 code) {
  // Takes all codes from 7936 up, so curly quotes and bullets are ASIAN just as ideographs are.
  // The gap from 7680 to 7935 leaves accented Latin letters out.
  if ((code >= 128 && code <= 191) || (code >= 592 && code <= 7679) || code >= 7936) return ASIAN;
  if (code == ',' || code == '.' || code == '/') return POINT;
  // D, Q and g count with the digits, so a run that holds them can still pass for a number in
  // latin_width_check.
  return code == '&' || (code >= '0' && code <= '9') || code == 'D' || code == 'Q' || code == 'g' ? FIGURE : OTHER;
}

UNIT_STATS unit_class_stats(std::span<const LETTER> letters, i32 at) {
  UNIT_STATS unit;
  const LETTER& given = letters[at];
  unit.zone = given.zone;
  unit.vertical = given.marks & 0x100;
  // The mark stands on the last letter of a line. With marks on places 1 and 4, a start at 3 goes
  // back to 1 and steps to 2, which gives 2 to 4. A start at 4 stops at once and steps to 5, past
  // `last`, hence the second search below.
  i32 first = at, last = at;
  while (first > 0 && !(letters[first].marks & MARK_LINE_END)) --first;
  if (letters[first].marks & MARK_LINE_END) ++first;
  while (last + 1 < std::ssize(letters) && !(letters[last].marks & MARK_LINE_END)) ++last;
  if (first > last) {  // a letter that ends its line is read as the end of the one before
    first = at;
    while (first > 0 && !(letters[first - 1].marks & MARK_LINE_END)) --first;
  }
  unit.first = first, unit.last = last;

  SUM asian, latin, capitals, small, figures;
  i64 baselines = 0;
  const std::span<const LETTER> line = letters.subspan(first, last - first + 1);
  for (const LETTER& l : line) {
    const bool of_asian = is_asian(l.code), of_latin = is_latin_letter(l.code);
    if (of_asian) asian.add(l);
    if (of_latin) {
      latin.add(l);
      if (ChrUIsUpper(l.code)) capitals.add(l);
      if (ChrUIsLower(l.code)) small.add(l);
    }
    if (is_figure(l.code)) figures.add(l);
    if (of_asian || of_latin) baselines += l.baseline;
  }
  const i64 counted = asian.count + latin.count;
  // Signs and digits have no part in this mean; a line of nothing else takes the baseline of the
  // given letter.
  unit.baseline = counted > 0 ? static_cast<i32>(baselines / counted) : given.baseline;
  unit.asian = asian.mean(), unit.latin = latin.mean(), unit.capitals = capitals.mean();
  unit.small = small.mean(), unit.figures = figures.mean();
  find_latin_words(line, unit.in_latin_words);
  return unit;
}

// The first test that answers wins, so their order matters: equal codes are LATIN even in a line
// without Latin letters. A missing partner is settled before either letter is touched.
VERDICT compare_single_letters(std::span<const LETTER> asian, i32 at, const LETTER* other, const UNIT_STATS& unit) {
  constexpr char16_t ONE = u'\u4E00';
  if (at < 0 || !other) return VERDICT::ASIAN;
  const LETTER &x = asian[at], &y = *other;
  if (x.code == y.code) return VERDICT::LATIN;
  if (is_asian(x.code) && unit.latin.count == 0) return VERDICT::ASIAN;
  if (x.code == ONE && y.code == 'I' && x.width > 2 * x.height) return VERDICT::LATIN;
  // OPEN is no answer yet: the pair goes on to the look-alikes.
  if (is_one_of(x.code, FULL_WIDTH))
    if (const VERDICT verdict = compare_full_width(asian, at, y, unit); verdict != VERDICT::OPEN) return verdict;

  const bool look_alike = std::ranges::any_of(
      LOOK_ALIKES, [&](const LOOK_ALIKE& row) { return row.latin == y.code && is_one_of(x.code, row.asian); });
  if (!look_alike) return VERDICT::OPEN;
  const LETTER* after = at + 1 < std::ssize(asian) ? &asian[at + 1] : nullptr;
  // Between Asian letters the shape decides: a "B" of 14 by 20 is too narrow for a square and is
  // LATIN, one of 20 by 20 is ASIAN. A letter without width counts as an Asian neighbour only if
  // the line has more Asian letters than one.
  if (after && (is_asian(after->code) || (after->width == 0 && unit.asian.count > 1))) return square_test(y);
  return at == 0 || !is_asian(asian[at - 1].code) ? VERDICT::LATIN : square_test(y);
}

bool skip_asian_pair(const LETTER& x, const LETTER& y, const LETTER* after) {
  const i32 bottom = x.top + x.height;
  switch (x.code) {
    case 0xFF1B:
      return true;
    case 0x201C:
    case 0x201D:
      // True only for a quote that hangs high: with a baseline of 100 and a height of 12 its
      // bottom must be above 96.
      return bottom < x.baseline - x.height / 3;
    case 0x300C:
    case 0x300D: {
      const i32 middle = x.baseline - x.height / 2;
      return middle > x.top && middle < bottom;
    }
    case 0x7684:
      return y.code == 'f' && after && after->code == 'l';
    default:
      return false;
  }
}

bool misread_table_match(std::span<const LETTER> asian, const LETTER_RUN& asian_run, std::span<const LETTER> latin,
                         const LETTER_RUN& latin_run) {
  constexpr char16_t RETURN = u'\u56DE';
  // Two of the three signs are enough, so one of them may be misread.
  return std::ranges::any_of(asian_run.letters, [&](i32 i) { return asian[i].code == RETURN; }) &&
         std::ranges::count_if(latin_run.letters, [&](i32 i) { return is_one_of(latin[i].code, u"[I]"); }) >= 2;
}

bool latin_context(std::span<const LETTER> asian, const LETTER_RUN& run) {
  constexpr int NEIGHBOURS = 2;
  struct SIDE {
    i32 asian = 0, numeric = 0, latin = 0;
    bool only_numbers() const { return asian == 0 && latin == 0; }
  };
  // Counts up to two neighbours on one side, and stops at a space or a letter without width. What
  // is neither Asian nor numeric counts as Latin, a comma too. The run must not be empty, since
  // its ends are the starting points.
  const auto look = [&](i32 from, i32 step) {
    SIDE side;
    i32 i = from + step;
    for (int n = 0; n < NEIGHBOURS && i > 0 && i + 1 < std::ssize(asian); ++n, i += step) {
      const LETTER& l = asian[i];
      if (l.code == ' ' || l.width == 0) break;
      if (is_asian(l.code))
        ++side.asian;
      else if (is_one_of(l.code, u"$%()+") || ChrUIsDigit(l.code))
        ++side.numeric;
      else
        ++side.latin;
    }
    return side;
  };
  const SIDE before = look(run.letters.front(), -1), after = look(run.letters.back(), 1);
  // A side with no neighbours also passes for only_numbers. Thus "ab" before and "12" or a space
  // after speak for Latin, but "ab" before and an ideograph after do not; numbers on both sides do
  // not either.
  return (before.latin > 0 && (after.latin > 0 || after.only_numbers())) || (after.latin > 0 && before.only_numbers());
}

bool latin_width_check(std::span<const LETTER> latin, const LETTER_RUN& latin_run, const UNIT_STATS& latin_unit,
                       std::span<const LETTER> asian, const LETTER_RUN& asian_run, const UNIT_STATS& asian_unit) {
  const i32 n = latin_run.size();
  // The means below divide by n, and the first letters of both runs are compared.
  if (n == 0 || asian_run.size() == 0) return false;
  std::u16string text;
  i32 width = 0, height = 0, narrow = 0, below = 0, above = 0, small = 0, equal = 0, not_covering = 0, uncovered = 0;
  bool last_is_asian = false;
  for (const i32 i : latin_run.letters) {
    const LETTER& f = latin[i];
    width += f.width, height += f.height;
    narrow += is_one_of(f.code, NARROW);
    if (text.size() < 127) text += static_cast<char16_t>(f.code);
    (f.top > latin_unit.baseline ? below : above) += 1;
    const I2BOX own = letter_box(f);
    for (const i32 k : asian_run.letters) {
      const LETTER& t = asian[k];
      // Relies on the Asian letters rising from left to right: none after this one can reach back
      // to f.
      if (t.left > f.left + f.width) break;
      // Counted for each pair, before the overlap is known, so `small` can exceed n. `equal` and
      // `not_covering` grow at most once per Latin letter, because both leave the loop.
      small += f.height < 2 * t.height / 3 || f.width < 2 * t.width / 3;
      last_is_asian = is_asian(t.code);
      const I2BOX other = letter_box(t);
      if (!own.overlaps(other)) continue;
      if (own == other) {
        ++equal;
        break;
      }
      uncovered += !other.contains(own);
      if (!own.contains(other)) {
        ++not_covering;
        break;
      }
    }
  }
  const bool has_ligature = text.find(u"ff") != text.npos || text.find(u"ft") != text.npos;
  // The division drops the rest: 2 narrow letters of 4 are enough, and a run of one passes with
  // none.
  const bool mostly_narrow = !has_ligature && narrow >= 2 * n / 3;
  const bool mostly_small = small != 0 && small >= 2 * n / 3;
  const bool first_agree = letter_box(latin[latin_run.letters[0]]) == letter_box(asian[asian_run.letters[0]]);
  const auto nearer = [](i32 value, i32 to, i32 than) { return std::abs(value - to) < std::abs(value - than); };
  const bool nearer_latin = nearer(width / n, asian_unit.latin.width, asian_unit.asian.width) &&
                            nearer(height / n, asian_unit.latin.height, asian_unit.asian.height);

  // Letters on both sides of the baseline. With no Latin letter in the Asian line, the estimated
  // widths decide: 10 Asian letters of 30 make 300, within twice 20 Latin ones of 10, which is
  // 400.
  if (below > 0 && above > 0 && !mostly_narrow && !asian_unit.vertical)
    return asian_unit.latin.count > 0 || i64{asian_unit.asian.count} * asian_unit.asian.width <=
                                             2 * i64{latin_unit.latin.count} * latin_unit.latin.width;
  // Two or three small pieces that stay inside the one Asian character they overlap are taken for
  // its parts.
  if (asian_run.classes[ASIAN] == 1 && (n == 2 || n == 3) && !first_agree && uncovered == 0 && mostly_small)
    return false;
  // The two readings cut the ink at different places, so box sizes count only when both lines hold
  // enough Latin letters. Otherwise just a number passes: "3.5" has two figures and one point,
  // "1.2.3" has a point too many.
  const bool crossing = not_covering + uncovered >= n && not_covering > 0 && uncovered > 0 && equal < n;
  if (crossing || (not_covering == n && (!first_agree || ((mostly_narrow || mostly_small) && narrow >= 2)))) {
    if (latin_unit.latin.count >= 10 && asian_unit.latin.count >= 8 && n >= 2 && nearer_latin) return true;
    return n >= 3 && latin_run.classes[FIGURE] + latin_run.classes[POINT] == n && latin_run.classes[POINT] <= 1 &&
           asian_run.classes[ASIAN] >= 2;
  }
  const bool is_plain = !mostly_narrow && !mostly_small;
  // Comes before the test for a lone Asian letter, which would answer true without regard to size.
  if (is_plain && (equal == n || (not_covering == n && first_agree))) return nearer_latin;
  if (asian_unit.asian.count == 1 && asian_unit.latin.count >= 3 && last_is_asian) return true;
  return nearer_latin;
}

bool latin_distance_check(I2COORD point, I2COORD latin, I2COORD asian, std::u16string_view text) {
  if (text.size() == 2 && text.find(u't') != text.npos) return true;
  const auto distance = [point](I2COORD to) {
    return i64{point.x - to.x} * (point.x - to.x) + i64{point.y - to.y} * (point.y - to.y);
  };
  // Squares are compared, so no root is needed. A tie is not Latin: offsets of (3, 4) and (0, 5)
  // both give 25.
  return distance(latin) < distance(asian);
}

}  // namespace zenk
