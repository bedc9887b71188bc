/*
 * Turns the letters and rules that a PDF file gives for a page into lines of text, underline marks
 * and letter records for the engine. lines_of_text groups the letters in file order, and
 * for_each_ruled_line pairs those lines with level rules for the two functions that look for ruled
 * text. letters_for_engine copies the attributes, so underlines have to be marked before it runs.
 * The ImfGet functions for tags and bitmaps hand out pointers into the info, which keeps owning
 * the data.
 */
#include "host/page/pdf_info.h"

#include <algorithm>
#include <cmath>
#include <iterator>

#include "host/page/page.h"

namespace zenk {

// Judges by the step to the next letter, with y growing downwards: a step of 3, -8 is UP. Equal
// steps count as across, and a letter without any step as TO_THE_RIGHT.
PDF_LETTER::QUARTER PDF_LETTER::quarter() const {
  const f32 across = next_x - x, down = next_y - y;
  if (std::abs(across) >= std::abs(down)) return across >= 0 ? TO_THE_RIGHT : TO_THE_LEFT;
  return down < 0 ? UP : DOWN;
}

RECERR ImfGetAttribsFromPdfInfo(const PDF_INFO* info, u32& attributes) {
  attributes = info && info->is_tagged ? PDF_IS_TAGGED : 0;
  return info ? ERR_OK : ERR_NO_CONTEXT;
}

// Without an info the outputs are still set, to null and 0. The pointer holds until the tag list
// changes or the info dies.
RECERR ImfGetTagsFromPdfInfo(PDF_INFO* info, PDF_TAG*& tags, u32& count) {
  tags = info ? info->tags.data() : nullptr;
  count = info ? static_cast<u32>(info->tags.size()) : 0;
  return info ? ERR_OK : ERR_NO_CONTEXT;
}

RECERR ImfGetBitmapsFromPdfInfo(const PDF_INFO* info, const PDF_BITMAP*& bitmaps, u32& count) {
  bitmaps = info ? info->bitmaps.data() : nullptr;
  count = info ? static_cast<u32>(info->bitmaps.size()) : 0;
  return info ? ERR_OK : ERR_NO_CONTEXT;
}

namespace {

// Baseline, size and quarter are those of the line's first letter. The range from `first` up to,
// not including, `end` may also cover letters with empty boxes, which were skipped in grouping.
struct TEXT_LINE {
  tagRECT box;
  f32 baseline, size;
  PDF_LETTER::QUARTER quarter;
  std::size_t first, end;  // of the letters
};

std::vector<TEXT_LINE> lines_of_text(const PDF_INFO& info) {
  constexpr f32 GAP = 1.5f, SAME_LINE = 0.2f;  // of the size
  std::vector<TEXT_LINE> lines;
  const PDF_LETTER* last = nullptr;
  for (std::size_t i = 0; i < info.letters.size(); ++i) {
    const PDF_LETTER& letter = info.letters[i];
    if (letter.box.is_empty()) continue;
    const PDF_LETTER::QUARTER quarter = letter.quarter();
    // At size 10 a letter goes on when it starts less than 15 from where the last one ended and,
    // running to the right, less than 2 off the baseline. That baseline is the first letter's, so
    // a slow drift ends the line in time.
    const bool goes_on =
        last && quarter == lines.back().quarter &&
        std::hypot(letter.x - last->next_x, letter.y - last->next_y) < GAP * letter.size &&
        (quarter != PDF_LETTER::TO_THE_RIGHT || std::abs(letter.y - lines.back().baseline) < SAME_LINE * letter.size);
    // Letters in a ligature join whatever their place; `last` makes sure that there is a line to
    // join.
    if (goes_on || (last && letter.in_ligature))
      lines.back().box = united(lines.back().box, letter.box), lines.back().end = i + 1;
    else
      lines.push_back({letter.box, letter.y, letter.size, quarter, i, i + 1});
    last = &letter;
  }
  return lines;
}

}  // namespace

std::vector<tagRECT> ImfGetRectsFromPdfInfo(const PDF_INFO* info) {
  std::vector<tagRECT> rects;
  if (info)
    for (const TEXT_LINE& line : lines_of_text(*info)) rects.push_back(line.box);
  return rects;
}

// Keeps `area` free of overlaps: each rectangle adds just what earlier ones leave uncovered, so a
// repeated one adds nothing.
std::vector<tagRECT> make_bounds_to_area(const std::vector<tagRECT>& rects) {
  std::vector<tagRECT> area, common;
  for (const tagRECT& rect : rects) {
    common.clear();
    for (const tagRECT& other : area)
      if (!intersection(rect, other).is_empty()) common.push_back(other);
    for (const tagRECT& rest : rect_without(rect, common)) area.push_back(rest);
  }
  return area;
}

namespace {

// Calls `visit` with each level line of text and each level rule that it has, from `above` its baseline to `below` it
// in sizes of its type. A rule that runs on beside the text parts it from other text.
template <class VISIT>
void for_each_ruled_line(const PDF_INFO& info, f32 above, f32 below, VISIT&& visit) {
  std::vector<tagRECT> rules;
  std::ranges::copy_if(info.rules, std::back_inserter(rules), [](const tagRECT& r) { return r.width() > r.height(); });
  // Sorted by top so that each line can start its search at the first rule in reach and stop at
  // the first one too low.
  std::ranges::sort(rules, {}, &tagRECT::top);
  for (const TEXT_LINE& line : lines_of_text(info)) {
    if (line.quarter != PDF_LETTER::TO_THE_RIGHT) continue;
    // Baseline 100 and size 12 with 0.6 above and 0.35 below accept rule tops from 92 to 104. A
    // rule may stick out by 12 at either end.
    const i32 top = static_cast<i32>(line.baseline - above * line.size);
    const i32 bottom = static_cast<i32>(line.baseline + below * line.size), reach = static_cast<i32>(line.size);
    for (auto rule = std::ranges::lower_bound(rules, top, {}, &tagRECT::top);
         rule != rules.end() && rule->top <= bottom; ++rule)
      if (rule->left >= line.box.left - reach && rule->right <= line.box.right + reach) visit(line, *rule);
  }
}

constexpr f32 BELOW_FEET = 0.35f;

}  // namespace

std::vector<tagRECT> ruled_text_lines(const PDF_INFO& info) {
  constexpr f32 THROUGH_LETTERS = 0.6f;
  std::vector<tagRECT> ruled;
  // No line starts at this index, so the first visit always opens an entry and `back` has
  // something to return. Rules of one line are visited in a row, so a changed `first` means a new
  // line.
  std::size_t last = info.letters.size();
  for_each_ruled_line(info, THROUGH_LETTERS, BELOW_FEET, [&](const TEXT_LINE& line, const tagRECT& rule) {
    if (line.first != last) ruled.push_back(line.box);
    ruled.back() = united(ruled.back(), rule);
    last = line.first;
  });
  return ruled;
}

void mark_underlined_letters(PDF_INFO& info) {
  for_each_ruled_line(info, 0, BELOW_FEET, [&info](const TEXT_LINE& line, const tagRECT& rule) {
    for (std::size_t i = line.first; i < line.end; ++i) {
      PDF_LETTER& letter = info.letters[i];
      // Negative when rule and letter lie apart. More than half the width must be covered: for a
      // letter from 10 to 20, a rule from 14 to 30 shares 6 and marks it, while one from 15 shares
      // 5 and does not.
      const i32 shared = std::min(rule.right, letter.box.right) - std::max(rule.left, letter.box.left);
      if (2 * shared > letter.box.width()) letter.attributes |= LETTER_UNDERLINED;
    }
  });
}

// Makes one record for each letter, in file order, empty boxes included, so indices agree with the
// info's list.
CLetterCont letters_for_engine(const PDF_INFO& info) {
  constexpr f32 CAPITAL = 0.7f;  // how high capitals are, of the type's size
  constexpr u16 DIRECTIONS[] = {0, MARK_TURNED_LEFT, MARK_TURNED_RIGHT, MARK_TURNED_RIGHT};  // by the quarter
  const auto limited = [](i32 value) { return static_cast<u16>(std::clamp(value, 0, 0xFFFF)); };
  const auto place = [](f32 value) { return static_cast<i16>(std::clamp<f32>(value, 0, 0x7FFF)); };
  CLetterCont letters;
  letters.letters().reserve(info.letters.size());
  for (const PDF_LETTER& from : info.letters) {
    LETTER letter;
    letter.left = limited(from.box.left), letter.top = limited(from.box.top);
    // Measured from the limited corner, so the far edge stays in place: a box from -5 to 10 gets
    // left 0 and width 10.
    letter.width = limited(from.box.right - letter.left), letter.height = limited(from.box.bottom - letter.top);
    // Fractions are cut off: size 12 gives 8.4 and is stored as 8.
    letter.size = place(CAPITAL * from.size);
    letter.baseline = place(from.y);
    letter.zone = from.tag;
    // Codes that do not fit 16 bits become U+FFFD, the Unicode replacement character.
    letter.code = static_cast<u16>(from.code > 0xFFFF ? 0xFFFD : from.code);
    letter.attributes = letter.attributes_fixed = from.attributes;
    letter.status = STATUS_CONFIDENT;
    letter.marks = DIRECTIONS[from.quarter()];
    letters.AddLetter(&letter);
    // Comes after AddLetter because the colour goes to the letter as stored in the container, not
    // to the local one.
    letters.AddFGColour(*letters.Last(), from.colour);
  }
  return letters;
}

}  // namespace zenk
