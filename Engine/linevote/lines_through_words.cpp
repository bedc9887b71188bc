// Lines that run through words: underlines, strokes through text, and rules that letters were taken for.
#include "Engine/linevote/line_voter.h"

namespace zenk {

namespace {

// Must stay equal to UNDERLINE in page_lines.cpp and in AddEngineLines, which write and test the
// same field.
constexpr u32 UNDERLINE_KIND = 2;  // a kind

// How much of a line lies in words.
struct WORDS_CROSSED {
  // These point into the list given to words_on, so they hold only while that list stays
  // unchanged.
  std::vector<const tagRECT*> words;
  i32 length = 0;
  bool low = true;  // all of it near their feet
};

WORDS_CROSSED words_on(const RLINE& line, const std::vector<tagRECT>& words, i32 least) {
  constexpr f64 LOW = 5;  // times further from the top of a word than from its foot
  const LINE_EQUATION equation(line);
  const i32 half = line.width / 2;
  WORDS_CROSSED crossed;
  for (const tagRECT& word : words) {
    if (word.height() < least || word.width() < least || line.x1 >= word.right || line.x2 <= word.left ||
        (line.y1 <= word.top && line.y2 <= word.top) || (line.y1 >= word.bottom && line.y2 >= word.bottom))
      continue;
    f64 from = std::max(line.x1, word.left), to = std::min(line.x2, word.right);
    const auto is_outside = [&](f64 x) { return equation.at(x) < word.top || equation.at(x) > word.bottom; };
    if (is_outside(from) && is_outside(to)) continue;
    const auto clip = [&](f64& x) {  // to where a leaning line enters the word
      const f64 y = equation.at(x);
      if (equation.slope != 0 && is_outside(x))
        x = ((y < word.top ? word.top : word.bottom) - equation.offset) / equation.slope;
    };
    clip(from), clip(to);
    const i32 start = static_cast<i32>(from), end = static_cast<i32>(to);
    const i32 middle = (equation.near(from) + equation.near(to)) / 2;
    // Drops a word when the room above and the room below the line's thickness are both under the
    // least: such a line fills the word's height.
    if (middle - half - word.top < least && word.bottom - middle - half < least) continue;
    // Kept even when the overlap comes to no length: the word can still be a place to cut.
    crossed.words.push_back(&word);
    if (end <= start) continue;
    crossed.length += end - start;
    const i32 y = equation.near(from), below = std::max(word.bottom - y, 1);
    // For a word from 100 to 140 and a line of width 2 at 135, (135 - 100 - 1) / 5 is 6.8 and
    // counts as low. At 130 it is 29 / 10, and one such word clears the flag for the whole line.
    crossed.low = crossed.low && f64{1.0} * (y - word.top - half) / below >= LOW;
  }
  return crossed;
}

}  // namespace

// A parted line's rest is inserted behind the current one. As the size is read anew at each turn,
// the rest gets its own look.
void CLineVoter::TrimLinesAtWords() {
  for (const int direction : {LEVEL, UPRIGHT})
    for (GROUP& group : table_[direction])
      for (std::size_t i = 0; i < group.size(); ++i)
        if (group[i].state == VOTER_LINE::OF_PAGE) trim_at_words(group, i, direction);
}

// Marks the line, cuts it back to where the engine sees it end, or parts it. True when something changed.
bool CLineVoter::trim_at_words(GROUP& group, std::size_t at, int direction) const {
  // Both resolutions are added, so this is 1.2 mm in pixels: 14 at 300 dpi.
  const i32 least = textual_pdf_ ? 0 : static_cast<i32>((dpi_.cx + dpi_.cy) * (0.6 / 25.4));
  RLINE& line = group[at].line;
  const WORDS_CROSSED crossed = words_on(line, words_[direction], least);
  const i32 length = length_of(line);
  if (crossed.length > 0 && length > 0) {
    const bool is_text = direction == LEVEL ? crossed.length == length : 10 * crossed.length > 9 * length;
    if (is_text) {
      line.flags |= RLINE_IN_WORDS;
      return true;
    }
    if (direction == LEVEL && crossed.low && 2 * crossed.length > length) {
      line.kind = UNDERLINE_KIND;
      return true;
    }
  }
  std::optional<i32> end_before, start_after;
  for (const tagRECT* word : crossed.words) {
    start_after.reset();
    // Relies on the order along: the first engine line that does not end before the word decides
    // whether there is a start behind it.
    for (const VOTER_LINE& l : group) {
      if (l.state != VOTER_LINE::OF_ENGINE) continue;
      if (l.line.x2 < word->left) {
        if (l.line.x2 > std::max(line.x1, end_before.value_or(line.x1))) end_before = l.line.x2;
        continue;
      }
      if (l.line.x1 >= line.x2) continue;
      if (l.line.x1 > word->right) start_after = l.line.x1;
      break;
    }
    if (end_before) break;
    if (start_after) {
      line.x1 = *start_after;
      return true;
    }
  }
  if (!end_before) return false;
  if (!start_after) {
    line.x2 = *end_before;
    return true;
  }
  const LINE_EQUATION equation(line);
  VOTER_LINE rest = group[at];
  rest.line.x1 = *start_after, rest.line.y1 = equation.near(*start_after);
  line.x2 = *end_before, line.y2 = equation.near(*end_before);
  const auto place = std::find_if(
      group.begin() + static_cast<std::ptrdiff_t>(at) + 1, group.end(),
      [&](const VOTER_LINE& l) { return std::pair(l.line.x1, l.line.y2) >= std::pair(rest.line.x1, rest.line.y2); });
  // The insertion may move the group's storage, after which the reference to the line is dead; its
  // new end has to be set before.
  group.insert(place, rest);
  return true;
}

}  // namespace zenk
