/*
 * Merges measured groups into fonts and gives each letter a font number. FONT_SET is a union-find
 * over font records: fonts_build feeds it the words line by line, merges within each line, then
 * across the page, and numbers the survivors from 1 on. From there letters hold font numbers while
 * words keep their group numbers, and font 0 means none. The later steps vote on style, mark light
 * serif fonts as fixed in pitch, and give letters without a font one that suits them. They index
 * by letter.font, so they need fonts_build to have run.
 */
#include <algorithm>
#include <cstdlib>
#include <numeric>

#include "Engine/fcon/groups/font_groups.h"
#include "Engine/fcon/records/code_classes.h"
#include "Engine/fcon/records/galley_lines.h"
#include "host/page/letters.h"

namespace zenk {
namespace {

// Fonts while they are merged. A number stays good: it leads to the font that has taken the other in.
class FONT_SET {
 public:
  // Keeps a reference to the groups, which must outlive the set and stay unchanged in size.
  explicit FONT_SET(const std::vector<FCON_FONT>& groups) : groups_(groups), font_of_group_(groups.size(), 0) {}

  i32 of_group(i32 group) {
    i32& font = font_of_group_[group];
    if (group <= 0) return 0;
    if (!font) {
      const FCON_FONT& record = groups_[group];
      // A group without any height cannot be compared, so its words take no part in the merging
      // and its letters end up without a font.
      if (!record.cap_height && !record.x_height) return 0;
      font = static_cast<i32>(fonts_.size());
      fonts_.push_back(record);
      leads_to_.push_back(font);
    }
    // Storing the result makes the next call for this group short, however many merges lie
    // between.
    return font = find(font);
  }
  i32 find(i32 font) {
    while (leads_to_[font] != font) font = leads_to_[font] = leads_to_[leads_to_[font]];
    return font;
  }
  void merge(i32 a, i32 b) {
    a = find(a), b = find(b);
    if (a == b) return;
    // The lower number survives, so fonts keep the order in which they first appeared, and
    // merge_page can go upwards without losing `a`.
    if (a > b) std::swap(a, b);
    font_merge(fonts_[a], fonts_[b]);
    leads_to_[b] = a;
  }
  // Does not follow merges, so pass a number from `find`. The reference is good until of_group
  // adds the next font, as the vector may move.
  FCON_FONT& operator[](i32 font) { return fonts_[font]; }
  i32 end() const { return static_cast<i32>(fonts_.size()); }
  bool is_alive(i32 font) const { return leads_to_[font] == font; }

 private:
  const std::vector<FCON_FONT>& groups_;
  std::vector<i32> font_of_group_;
  std::vector<FCON_FONT> fonts_{1};
  std::vector<i32> leads_to_{0};
};

// Merges the fonts of a line, the most alike first.
void merge_line(FONT_SET& fonts, std::vector<i32>& line) {
  // Scores above 4 count as 4, so that among good matches the heights decide: score 5 at 3 pixels
  // gives 497, score 4 at 1 pixel gives 499 and goes first.
  constexpr i32 LEAST_SCORE = 2, BEST_SCORE = 4;
  // Only repeats side by side are removed. A font that comes back later in the line stays in both
  // places and is compared with its neighbours there.
  const auto renew = [&] {
    for (i32& font : line) font = fonts.find(font);
    line.erase(std::ranges::unique(line).begin(), line.end());
  };
  // Each round merges two neighbours into one number, so the line gets shorter and the loop ends.
  // All pairs are compared again, because a merge changes the record. An empty line passes
  // through.
  for (renew(); line.size() > 1; renew()) {
    i32 best = 0;
    std::size_t at = 0;
    for (std::size_t i = 0; i + 1 < line.size(); ++i) {
      const FONT_LIKENESS likeness = font_compare(fonts[line[i]], fonts[line[i + 1]], FONT_MATCH::neighbours);
      if (likeness.score < LEAST_SCORE) continue;
      const i32 near = likeness.height_distance >= 0 ? std::max(100 - likeness.height_distance, 0) : 0;
      if (const i32 value = std::min(likeness.score, BEST_SCORE) * 100 + near; value > best) best = value, at = i;
    }
    if (!best) break;
    fonts.merge(line[at], line[at + 1]);
  }
  // Slants with too few witnesses have helped between neighbours; they must not part or join the
  // words compared below, which may stand far from each other.
  for (const i32 font : line)
    if (fonts[font].slant_count < 0) fonts[font].slant = fonts[font].slant_count = 0;
  // Sorting brings repeats side by side, so that `renew` now leaves each font once.
  std::ranges::sort(line);
  renew();
  for (std::size_t i = 0; i < line.size(); ++i)
    for (std::size_t k = i + 1; k < line.size(); ++k) {
      // Looked up anew for each pair, since a merge earlier in these loops may have retired either
      // number.
      const i32 a = fonts.find(line[i]), b = fonts.find(line[k]);
      if (a != b && font_compare(fonts[a], fonts[b], FONT_MATCH::neighbours).score > 1) fonts.merge(a, b);
    }
}

void merge_page(FONT_SET& fonts) {
  constexpr i32 SAME = 3;
  // One pass only: `a` grows as it takes others in, but a font it has already refused is not tried
  // with it again.
  for (i32 a = 1; a < fonts.end(); ++a)
    for (i32 b = a + 1; b < fonts.end() && fonts.is_alive(a); ++b)
      if (fonts.is_alive(b) && font_compare(fonts[a], fonts[b], FONT_MATCH::page).score > SAME) fonts.merge(a, b);
}

// Which of two heights a letter has: 1 or 2, and 0 when it is far from both.
i32 nearer_of_two(i32 height, i32 a, i32 b, i32 farthest) {
  // A tie goes to `a`. With heights of 30 and 22 and a reach of 7, a letter of 26 gives 1 and one
  // of 40 gives 0.
  const i32 to_a = std::abs(a - height), to_b = std::abs(b - height);
  return std::min(to_a, to_b) > farthest ? 0 : to_b < to_a ? 2 : 1;
}

// In a font of small capitals, which letters are full capitals.
void mark_small_caps(const FCON_FONT& font, GALLEY_LETTER& letter) {
  if (font.small_caps <= 0) return;
  // Cleared first, because only tall capitals and small letters get it back below.
  letter.set(GALLEY_LETTER::SMALL_CAPS_START, false);
  letter.set(GALLEY_LETTER::SMALL_CAPS, true);
  const bool is_tall = nearer_of_two(letter.height, font.cap_height, font.x_height, font.cap_height / 4) == 1;
  if (code_class(letter.code) & CODE_CAPITAL && is_tall)
    letter.set(GALLEY_LETTER::FULL_CAPITAL | GALLEY_LETTER::SMALL_CAPS_START, true);
  else if (code_class(letter.code) & CODE_SMALL)
    letter.set(GALLEY_LETTER::SMALL_CAPS_START, true);
}

// Italics hardly show whether their family has serifs, but they mostly stand beside upright words of it.
void set_italic_styles(FCON_PAGE_CTX& page, const GALLEY& galley, FCON_FONT::STYLE usual) {
  std::vector<i32> votes(page.fonts.size());  // above 0: serif
  const auto font_of = [&](std::size_t word) { return galley.of(galley.words[word]).back().font; };
  for (std::size_t k = 0; k + 1 < galley.words.size(); ++k) {
    const i32 a = font_of(k), b = font_of(k + 1);
    // Only pairs of an upright and an italic word vote, the upright one for the italic one. Words
    // without a font are counted at place 0, which the loop below leaves out.
    if (page.font(a).is_italic() == page.font(b).is_italic()) continue;
    const FCON_FONT& upright = page.font(a).is_italic() ? page.font(b) : page.font(a);
    const i32 vote = (upright.style == FCON_FONT::SERIF) - (upright.style == FCON_FONT::SANS);
    votes[page.font(a).is_italic() ? a : b] += vote;
  }
  for (std::size_t i = 1; i < page.fonts.size(); ++i) {
    FCON_FONT& font = page.fonts[i];
    // Upright fonts that have a style keep it. Italics follow their votes even against a style of
    // their own; on a tie they get the usual one, or keep theirs if the page has none.
    if (font.style && !font.is_italic()) continue;
    if (votes[i])
      font.style = votes[i] > 0 ? FCON_FONT::SERIF : FCON_FONT::SANS;
    else if (usual)
      font.style = usual;
  }
}

class GAPS {
 public:
  GAPS(FCON_PAGE_CTX& page, GALLEY& galley) : page_(page), galley_(galley) {}

  void fonts_fill_gaps_line(i32 from, i32 to) {
    i32 before = 0;
    for (i32 i = from; i < to;) {
      if (galley_.letters[i].font > 0 || galley_.letters[i].is_break()) {
        // A break does not reset `before`, so the last font of the line reaches across it.
        before = galley_.letters[i].font ? galley_.letters[i].font : before;
        ++i;
        continue;
      }
      i32 end = i;
      while (end < to && !galley_.letters[end].is_break() && galley_.letters[end].font <= 0) ++end;
      const i32 behind = end < to ? galley_.letters[end].font : 0;
      const i32 font = font_for(i, end, before, behind);
      for (; i < end; ++i) {
        galley_.letters[i].font = font;
        if (font) mark_small_caps(page_.font(font), galley_.letters[i]);
      }
    }
  }

 private:
  i32 font_for(i32 from, i32 to, i32 before, i32 behind) {
    const std::span<const GALLEY_LETTER> run = std::span(galley_.letters).subspan(from, to - from);
    // `near` is the one font at hand: the same on both sides, or on one side only. Between two
    // different fonts it is 0, and the letters have to be measured.
    if (const i32 near = before == behind || !behind ? before : !before ? behind : 0) {
      const i32 slant = word_slant_class(run), of_font = page_.font(near).slant;
      constexpr i32 SURELY_SLANTED = 5, CLOSE = 4;
      // An unknown slant is 0 and so still close to 3. Slant 1 beside a font of 5 is too far,
      // while 5 beside 9 passes as both are surely slanted.
      if (std::min(slant, of_font) >= SURELY_SLANTED || std::abs(slant - of_font) < CLOSE) return near;
    }
    std::vector<i32> letters(run.size());
    // measure_letters wants places in the galley, not in the run, so the count starts at `from`.
    std::iota(letters.begin(), letters.end(), from);
    const FCON_FONT own = measure_letters(galley_, letters);
    const auto score = [&](i32 font) { return font ? font_compare(page_.font(font), own, FONT_MATCH::gap).score : 0; };
    const i32 of_before = score(before), of_behind = score(behind);
    // A tie goes to the font before. Its record is left as it is, unlike that of a font found on
    // the page below.
    if (of_before || of_behind) return of_before >= of_behind ? before : behind;
    // Without a height there is nothing to search by or to make a font from. The result is 0 if
    // the line offers no font either.
    if (!own.cap_height && !own.x_height) return before ? before : behind;
    constexpr i32 SAME = 3;
    // The first font that fits is taken, not the best. The bonus for gaps counts here, so a score
    // of 3 passes with one agreement.
    for (i32 font = 1; font < std::ssize(page_.fonts); ++font)
      if (score(font) > SAME) {
        font_merge(page_.fonts[font], own);
        return font;
      }
    // The vector may move, so no reference into page.fonts can be kept across a call.
    page_.fonts.push_back(own);
    return static_cast<i32>(page_.fonts.size()) - 1;
  }

  FCON_PAGE_CTX& page_;
  GALLEY& galley_;
};

}  // namespace

void fonts_build(FCON_PAGE_CTX& page, GALLEY& galley) {
  FONT_SET fonts(page.groups);
  std::vector<i32> line;
  for (const GALLEY_WORD& word : galley.words) {
    if (const i32 font = fonts.of_group(word.font_group)) line.push_back(font);
    if (!word.has(GALLEY_WORD::ENDS_LINE)) continue;
    merge_line(fonts, line);
    line.clear();
  }
  // For a last line whose final word does not carry ENDS_LINE; otherwise the line is empty and
  // nothing happens.
  merge_line(fonts, line);
  merge_page(fonts);

  // From numbers in the set to those of the page, without the holes that merging left. Place 0
  // stays 0, so letters without a font remain so.
  std::vector<i32> numbers(static_cast<std::size_t>(fonts.end()), 0);
  page.fonts.resize(1);
  for (i32 font = 1; font < fonts.end(); ++font) {
    if (!fonts.is_alive(font)) continue;
    numbers[font] = static_cast<i32>(page.fonts.size());
    page.fonts.push_back(fonts[font]);
  }
  for (GALLEY_LETTER& letter : galley.letters) {
    letter.font = numbers[fonts.of_group(letter.font)];
    if (letter.font) mark_small_caps(page.font(letter.font), letter);
  }
}

void font_styles_vote(FCON_PAGE_CTX& page, const GALLEY& galley) {
  struct VOTES {
    i32 serif = 0, sans = 0, read_serif = 0, read_sans = 0;
  };
  std::vector<VOTES> votes(page.fonts.size());
  for (const GALLEY_LETTER& letter : galley.letters) {
    VOTES& of_font = votes[letter.font];
    of_font.serif += letter.style == LETTER_SERIF, of_font.sans += letter.style == LETTER_SANS_SERIF;
    of_font.read_serif += letter.recognised & LETTER_SERIF ? 1 : 0;
    of_font.read_sans += letter.recognised & LETTER_SANS_SERIF ? 1 : 0;
  }
  i32 serif_letters = 0, sans_letters = 0;  // upright ones of the page
  // 12 against 1 is far more, 11 against 1 is not, as it must also lead by more than 10.
  const auto far_more = [](i32 a, i32 b) { return a > 10 * b && a > b + 10; };
  for (std::size_t i = 1; i < page.fonts.size(); ++i) {
    const VOTES& v = votes[i];
    const bool no_strokes = !v.serif && !v.sans;
    const bool serif =
        (v.serif && !v.sans) || far_more(v.read_serif, v.read_sans) || (no_strokes && v.read_serif && !v.read_sans);
    const bool sans =
        (v.sans && !v.serif) || far_more(v.read_sans, v.read_serif) || (no_strokes && v.read_sans && !v.read_serif);
    // If strokes and recognition contradict each other, both are true and the font keeps the style
    // it had.
    if (serif != sans) {
      page.fonts[i].style = serif ? FCON_FONT::SERIF : FCON_FONT::SANS;
      page.fonts[i].style_is_sure = true;
    }
    // A numeral of bare strokes is no font of its own: its neighbours tell.
    constexpr i32 A_FEW = 4;
    if (v.serif + v.sans + v.read_serif + v.read_sans < A_FEW) page.fonts[i].style = FCON_FONT::NO_STYLE;
    if (!page.fonts[i].is_italic()) serif_letters += v.serif, sans_letters += v.sans;
  }
  const auto usual = serif_letters > sans_letters ? FCON_FONT::SERIF : FCON_FONT::SANS;
  // Comes last because the italics read the upright styles settled above. A tie on the page leaves
  // no usual style.
  set_italic_styles(page, galley, serif_letters == sans_letters ? FCON_FONT::NO_STYLE : usual);
}

void font_marks_thin(FCON_PAGE_CTX& page, const GALLEY& galley) {
  constexpr i32 THIN = 25, LIGHT_FONT = 41;  // percent of ink
  std::vector<i32> letters(page.fonts.size()), thin(page.fonts.size());
  for (const GALLEY_LETTER& letter : galley.letters) {
    // Only letters that tell something on ink get a weight, `i` and `l` twice that of the round
    // ones and `I`.
    const i32 weight = letter.code == 'i' || letter.code == 'l'                         ? 2
                       : letter.code == 'I' || letter.code == 'O' || letter.code == 'o' ? 1
                                                                                        : 0;
    letters[letter.font] += weight;
    if (letter.density < THIN) thin[letter.font] += weight;
  }
  for (std::size_t i = 1; i < page.fonts.size(); ++i) {
    FCON_FONT& font = page.fonts[i];
    // More than 70 percent of the weight must be thin: 8 of 10 will do, 7 will not. A font with
    // none of these letters fails, as 0 is not above 0.
    if (font.density < LIGHT_FONT && font.style == FCON_FONT::SERIF && font.slant <= 1 && font.pitch <= 0 &&
        thin[i] * 10 > letters[i] * 7)
      font.pitch = 1;
  }
}

void fonts_fill_gaps(FCON_PAGE_CTX& page, GALLEY& galley) {
  // One object serves all lines, and fonts added for one line can be found by the next. line_scan
  // must return a place behind `from`, or the loop would not end.
  GAPS gaps(page, galley);
  const i32 count = static_cast<i32>(galley.letters.size());
  for (i32 from = 0; from < count;) {
    const i32 to = line_scan(galley, from);
    gaps.fonts_fill_gaps_line(from, to);
    from = to;
  }
}

}  // namespace zenk
