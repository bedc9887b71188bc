/*
 * Finds lines and edge strokes that do not fit the print of a page, and cuts them out of its
 * letters. The words are first gathered into lines, kept as index ranges with a box and a
 * likelihood. From all letters and lines together the page's usual letter heights, line height and
 * pitch are measured, and each line is then judged against these and against the other lines.
 * Judging works on the page's unchanged letters and only notes ranges; afterwards a copy is cut
 * from back to front and attached to the page.
 */
#include "host/loading/stray_text.h"

#include <algorithm>
#include <cstdlib>
#include <ranges>
#include <span>

#include "host/loading/text_sense.h"
#include "host/text/characters.h"
#include "host/text/letter_shapes.h"

namespace zenk {
namespace {

constexpr u16 ENDS_CELL = MARK_CELL_END | MARK_ROW_END;

// Reorders the values it is given. Of an even count it takes the upper of the two middle ones, so
// of four the third smallest; an empty list gives zero, which callers rely on.
template <class VALUE>
VALUE median(std::vector<VALUE>& values) {
  if (values.empty()) return {};
  const auto middle = values.begin() + std::ssize(values) / 2;
  std::ranges::nth_element(values, middle);
  return *middle;
}

// Letters whose height tells the size of print.
enum HEIGHT : u8 { SMALL, TALL, HEIGHTS };
// HEIGHTS stands for letters that tell nothing about size, such as those with a foot below the
// line or a mark above.
HEIGHT height_of(u16 code) {
  if (is_small_on_line(code)) return SMALL;
  constexpr u16 EDGES = TOP_AT_CAPS | TOP_AT_SMALL | FOOT_BELOW | MARK_ABOVE;
  return (letter_shape(code) & EDGES) == TOP_AT_CAPS ? TALL : HEIGHTS;
}

// An edge of the sheet, a fold, or a pen's.
bool is_stroke(std::span<const LETTER> word) { return word.size() == 1 && is_one_of(word.front().code, u"|/\\"); }

struct LINE {
  LETTER_SPAN letters;  // spaces included
  LETTER_SPAN first_word, last_word;
  i32 strokes = 0;  // words
  tagRECT box;
  i32 words = 0, characters = 0, figures = 0;
  f32 chance = 0;  // of a letter to stand in a word that is right
  bool is_in_cell = false;

  bool is_unlikely() const { return chance < 0.35f; }
  i32 middle() const { return (box.top + box.bottom) / 2; }
};

// A line ends with the word whose last letter carries one of MARK_OUTER_ENDS.
std::vector<LINE> lines_of(const CLetterCont& container) {
  std::vector<LINE> lines;
  bool begins = true;
  for_each_word(container, [&](std::span<const LETTER> word) {
    // Words have to be views into the container's own letters, or this difference would be no
    // index.
    const std::size_t first = static_cast<std::size_t>(word.data() - container.letters().data());
    const LETTER_SPAN own{first, first + word.size()};
    if (begins) lines.push_back({.letters = own, .first_word = own, .box = rect_of(word.front())});
    LINE& line = lines.back();
    line.letters.end = own.end, line.last_word = own;
    line.strokes += is_stroke(word);
    for (const LETTER& letter : word) {
      line.box = united(line.box, rect_of(letter));
      line.figures += ChrUIsDigit(letter.code) ? 1 : 0;
      line.is_in_cell |= (letter.marks & ENDS_CELL) != 0;
    }
    ++line.words, line.characters += static_cast<i32>(word.size());
    // Weighted by length, so that long words count for more: three letters at 0.2 and one at 1.0
    // make 1.6 / 4 = 0.4, which is not unlikely.
    line.chance += chance_of(word) * static_cast<f32>(word.size());
    begins = (word.back().marks & MARK_OUTER_ENDS) != 0;
  });
  for (LINE& line : lines) line.chance /= static_cast<f32>(line.characters);
  return lines;
}

// Keeps views only, so the letters and lines must outlive it and stay unchanged while lines are
// judged.
class PAGE_PRINT {
 public:
  PAGE_PRINT(std::span<const LETTER> letters, std::span<const LINE> lines) : letters_(letters), lines_(lines) {
    constexpr std::size_t FEWEST = 10;
    std::vector<i32> heights[HEIGHTS + 1], of_lines;
    for (const LETTER& letter : letters) heights[height_of(letter.code)].push_back(letter.height);
    // With fewer than ten samples the usual height stays 0, and is_of_other_size then lets any
    // height pass.
    for (const HEIGHT height : {SMALL, TALL})
      if (heights[height].size() >= FEWEST) usual_[height] = median(heights[height]);
    for (const LINE& line : lines) of_lines.push_back(line.box.height());
    line_height_ = median(of_lines);
    is_typed_ = have_one_pitch();
  }

  bool is_stray(const LINE& line) const {
    constexpr i32 MOST_WORDS = 2, MOST_LETTERS = 4;
    if (line.is_in_cell) return false;
    if (is_hole(line)) return true;
    // Must come before the next test, which would take out a column of units for standing level
    // with text.
    if (line.is_unlikely() && stands_in_column(line)) return false;
    if (line.is_unlikely()) {
      // With a third or more of figures, as 2 of 6, a line may be a number that makes no sense as
      // a word, so standing beside text is not enough to condemn it.
      const bool may_be_code = 3 * line.figures >= line.characters;
      return (!may_be_code && stands_level_with_text(line)) || (is_typed_ && is_of_other_size(line, false));
    }
    // A line that reads well goes only if it is very short, since here its size alone speaks
    // against it.
    return is_typed_ && line.words <= MOST_WORDS && line.characters <= MOST_LETTERS && is_of_other_size(line, true);
  }

 private:
  // Of a punch, or a mark that was drawn around it.
  bool is_hole(const LINE& line) const {
    return line.characters == 1 && is_one_of(letters_[line.letters.first].code, u"@\u00a9\u00ae");
  }
  bool is_lone_letter(const LINE& line) const {
    return line.characters == 1 && !(letter_shape(letters_[line.letters.first].code) & STROKE);
  }
  // Of letters that have the column for themselves, as units and marks do. An edge of the sheet is a row of strokes.
  bool stands_in_column(const LINE& line) const {
    constexpr std::ptrdiff_t FEWEST = 3;
    const auto middle = [](const LINE& of) { return (of.box.left + of.box.right) / 2; };
    // The line counts itself too, so two others at its place are enough.
    return is_lone_letter(line) && std::ranges::count_if(lines_, [&](const LINE& other) {
                                     return is_lone_letter(other) &&
                                            std::abs(middle(other) - middle(line)) < line_height_ / 2;
                                   }) >= FEWEST;
  }
  bool stands_level_with_text(const LINE& line) const {
    return std::ranges::any_of(lines_, [&](const LINE& other) {
      return !other.is_unlikely() && std::abs(other.middle() - line.middle()) < line_height_;
    });
  }
  // Whether one of its letters has not the height that it has elsewhere; or, where they may be misread, that of any.
  bool is_of_other_size(const LINE& line, bool are_known) const {
    // With a usual height of 20, heights from 16 to 25 pass.
    constexpr f32 SMALLER = 0.8f, LARGER = 1.25f;
    const auto has_height = [&](const LETTER& letter, HEIGHT height) {
      const f32 size = static_cast<f32>(letter.height) / static_cast<f32>(std::max(usual_[height], 1));
      return usual_[height] == 0 || (size >= SMALLER && size <= LARGER);
    };
    return std::ranges::any_of(letters_.subspan(line.letters.first, line.letters.end - line.letters.first),
                               [&](const LETTER& letter) {
                                 const HEIGHT height = height_of(letter.code);
                                 if (height == HEIGHTS || has_height(letter, height)) return false;
                                 // A doubtful letter may be a small one read as a tall one or the
                                 // reverse, so it has to miss both usual heights.
                                 return are_known || !has_height(letter, height == SMALL ? TALL : SMALL);
                               });
  }
  // The middles of typed letters are equally far apart.
  bool have_one_pitch() const {
    constexpr f32 AS_FAR = 0.12f, MOST = 0.6f;
    std::vector<i32> steps;
    for (std::size_t i = 1; i < letters_.size(); ++i) {
      const LETTER &a = letters_[i - 1], &b = letters_[i];
      if (a.code == SPACE_CODE || b.code == SPACE_CODE || (a.marks & MARK_ENDS)) continue;
      // Twice the distance between the middles, which avoids halves; the factor cancels out below,
      // where steps are compared only with each other.
      steps.push_back(2 * b.left + b.width - 2 * a.left - a.width);
    }
    // Without steps both sides of the last comparison are 0, and the page does not pass for typed.
    // With a usual step of 50, those from 45 to 55 agree.
    const i32 usual = median(steps);
    const auto count = std::ranges::count_if(
        steps, [&](i32 step) { return static_cast<f32>(std::abs(step - usual)) < AS_FAR * static_cast<f32>(usual); });
    return static_cast<f32>(count) > MOST * static_cast<f32>(steps.size());
  }

  std::span<const LETTER> letters_;
  std::span<const LINE> lines_;
  i32 usual_[HEIGHTS] = {}, line_height_ = 0;
  bool is_typed_ = false;
};

}  // namespace

void take_out(LETTER_SPAN text, std::vector<LETTER>& letters, std::vector<WORD_VOTE>* votes) {
  auto [first, end] = text;
  const auto is_space = [&](std::size_t at) {
    return at < letters.size() && letters[at].code == SPACE_CODE && letters[at].leader_kind == 0 &&
           !(letters[at].marks & MARK_ENDS);
  };
  const u16 ends = letters[end - 1].marks & MARK_ENDS;
  if (ends & ENDS_CELL) return;
  const bool begins_line = first == 0 || (letters[first - 1].marks & MARK_OUTER_ENDS);
  if (begins_line && !(ends & MARK_OUTER_ENDS)) {
    // The first word of a line goes with the space after it; where no plain space follows, nothing
    // is removed.
    if (!is_space(end)) return;
    // The letter that now begins the line takes over the start of the line from the removed one.
    if (++end < letters.size()) letters[end].line_start = letters[first].line_start;
  } else if (!begins_line) {
    // Any later word goes with the space before it, and a letter must remain before that space to
    // take over the end marks.
    if (!is_space(first - 1) || first < 2) return;
    --first;
  }
  // Without this, the line or paragraph that ended with the removed text would run on into the
  // next one.
  if (first > 0) letters[first - 1].marks |= ends;
  letters.erase(letters.begin() + static_cast<std::ptrdiff_t>(first),
                letters.begin() + static_cast<std::ptrdiff_t>(end));
  if (!votes) return;
  // `end` and `first` include the removed space by now: after a cut from 10 to 14, a vote for
  // letter 20 is one for 16.
  for (WORD_VOTE& vote : *votes)
    if (vote.letter >= end) vote.letter -= end - first;
}

void take_out_strays(CPage& page, std::vector<WORD_VOTE>* votes) {
  std::vector<LETTER> letters = page.GetLetters().letters();
  const std::vector<LINE> lines = lines_of(page.GetLetters());
  const PAGE_PRINT print(page.GetLetters().letters(), lines);
  std::vector<LETTER_SPAN> strays;
  const auto is_stroke_at = [&](LETTER_SPAN word) {
    return is_stroke(std::span(letters).subspan(word.first, word.end - word.first));
  };
  // Where lines hold some, too, they part columns.
  const bool are_signs = std::ranges::any_of(lines, [&](const LINE& line) {
    // Strokes inside a line are those beyond its first and last word. A single line that has one
    // spares the edge strokes of the whole page.
    return line.strokes > is_stroke_at(line.first_word) + (line.words > 1 && is_stroke_at(line.last_word));
  });
  for (const LINE& line : lines) {
    if (print.is_stray(line)) {
      strays.push_back(line.letters);
    } else if (!are_signs && !line.is_in_cell) {
      if (is_stroke_at(line.first_word)) strays.push_back(line.first_word);
      // In a line of one word the first is also the last, and must not be noted twice.
      if (line.words > 1 && is_stroke_at(line.last_word)) strays.push_back(line.last_word);
    }
  }
  // From the back, so that the ranges still to come keep their indices. Of a line "| |" the second
  // stroke goes first and hands its end marks to the other, which is then removed as a whole line.
  for (const LETTER_SPAN& stray : std::views::reverse(strays)) take_out(stray, letters, votes);
  if (!strays.empty()) page.GetLetters().Attach(std::move(letters));
}

}  // namespace zenk
