/*
 * Gathers letters into words and sums up their measures, then marks where sentences begin and end.
 * Words are built in one pass over the letters with a shared cursor, and each letter gets the
 * index of its word. The sentence pass comes last, because it compares a word with those behind it
 * and needs their ENDS_LINE flags. Flags and measures of the letters must be in place before,
 * since words copy them and do not follow later changes.
 */
#include <algorithm>
#include <cstdlib>

#include "Engine/fcon/records/code_classes.h"
#include "Engine/fcon/records/galley.h"
#include "host/page/letters.h"

namespace zenk {
namespace {

// A rounded mean; 0 without values.
struct MEAN {
  i32 sum = 0, count = 0;
  void add(i32 value) { sum += value, ++count; }
  i32 rounded() const { return count ? (sum + count / 2) / count : 0; }
};

// Letters that share their left edge with a neighbour are parts of one picture.
bool stands_alone(std::span<const GALLEY_LETTER> letters, i32 i) {
  // The first and the last letter of the span lack a neighbour and so never pass.
  return i > 0 && i + 1 < std::ssize(letters) && letters[i - 1].left != letters[i].left &&
         letters[i + 1].left != letters[i].left;
}

// Where a sentence or a column of a table ends, by marks, fonts and gaps.
class SENTENCES {
 public:
  explicit SENTENCES(GALLEY& galley) : words_(galley.words), letters_(galley.letters) {}

  void mark() {
    // front() and back() need at least one word; galley_words_build sees to that.
    words_.front().set(GALLEY_WORD::STARTS_SENTENCE, true);
    words_.back().set(GALLEY_WORD::ENDS_SENTENCE, true);
    for (std::size_t k = 0; k + 1 < words_.size(); ++k) {
      width_ += last(k).right() - first(k).left, letters_in_line_ += words_[k].letters;
      if (ends(k)) {
        words_[k].set(GALLEY_WORD::ENDS_SENTENCE, true);
        words_[k + 1].set(GALLEY_WORD::STARTS_SENTENCE, true);
      }
      // The reset comes after ends(k), which still needs the width of the line that closes here.
      if (last(k).has(GALLEY_LETTER::LINE_END)) width_ = letters_in_line_ = 0;
    }
  }

 private:
  const GALLEY_LETTER& first(std::size_t word) const { return letters_[words_[word].first]; }
  const GALLEY_LETTER& last(std::size_t word) const { return letters_[words_[word].first + words_[word].length - 1]; }

  bool ends_by_point(std::size_t k) const {
    // The length test keeps at - 2 inside the word. A point behind another one two places earlier,
    // as in "...", ends nothing, nor does one with a digit next. at + 1 exists because mark()
    // stops before the last word.
    const i32 at = words_[k].first + words_[k].length - 1;
    return letters_[at].code == '.' && words_[k].length >= 3 && letters_[at - 2].code != '.' &&
           !(code_class(letters_[at + 1].code) & CODE_DIGIT);
  }

  bool ends(std::size_t k) const {
    const GALLEY_LETTER &t = last(k), &f = first(k + 1);
    if (t.code == '!' || t.code == '?' || t.code == ':' || ends_by_point(k) || t.font != f.font) return true;
    if (words_[k].has(GALLEY_WORD::ENDS_LINE)) return is_short_line(k);
    constexpr i32 ENOUGH = 9;  // letters that tell how wide one is
    // The gap must exceed twice the mean letter width: with 10 letters on 200 pixels, more than 40
    // pixels.
    return letters_in_line_ >= ENOUGH && std::abs(f.left - t.right()) > 2 * width_ / letters_in_line_;
  }

  // The next line reaches farther, by a third of its own width.
  bool is_short_line(std::size_t k) const {
    std::size_t next = k + 1;
    while (next + 1 < words_.size() && !words_[next].has(GALLEY_WORD::ENDS_LINE)) ++next;
    const GALLEY_LETTER &t = last(k), &end = last(next);
    // If the next line runs from 100 to 1000, a third of it is 300, and this line is short when it
    // ends left of 700. The next line must also lie lower, so the top of another column does not
    // count.
    return end.top > t.top && end.right() - t.right() > (end.right() - first(k + 1).left) / 3;
  }

  std::vector<GALLEY_WORD>& words_;
  const std::span<const GALLEY_LETTER> letters_;
  i32 width_ = 0, letters_in_line_ = 0;  // of the words in this line so far
};

}  // namespace

// On return the cursor is behind the word or on the break that cut it off, ready for the next
// call.
bool galley_word_build(GALLEY_WORD& word, i32 index, std::span<GALLEY_LETTER> letters, i32& cursor) {
  const i32 count = static_cast<i32>(letters.size());
  while (cursor < count && !letters[cursor].has(GALLEY_LETTER::WORD_START)) ++cursor;
  if (cursor >= count) return false;
  // The assignment also sets all other members back to their defaults, so the caller can use one
  // word again and again.
  word = {.first = cursor, .zone = letters[cursor].zone, .cell = letters[cursor].cell};

  constexpr i32 NO_HEIGHT = 1 << 15;
  word.min_height = NO_HEIGHT;
  MEAN density, stroke, stroke_of_7;
  i32 italic = 0;
  for (bool goes_on = true; goes_on && cursor < count; ++cursor) {
    GALLEY_LETTER& letter = letters[cursor];
    // A break ends the word even where no letter has WORD_END.
    if (letter.is_break()) break;
    goes_on = !letter.has(GALLEY_LETTER::WORD_END);
    letter.word = index;
    ++word.length;
    word.font_group = letter.font;
    if (letter.has(GALLEY_LETTER::LINE_END)) word.set(GALLEY_WORD::ENDS_LINE, true);
    // For "well-known" this is 4; later hyphens change nothing.
    if (letter.code == '-' && word.bold_prefix < 0) word.bold_prefix = cursor - word.first;
    // Signs count for the length, the font and the line end, but not for the measures below.
    if (!is_letter_or_digit(letter.code)) continue;

    ++word.letters;
    if (letter.height > 0) word.min_height = std::min(word.min_height, letter.height);
    word.max_height = std::max(word.max_height, letter.height);
    word.bold_letters += letter.has(GALLEY_LETTER::BOLD);
    word.bold_votes += letter.has(GALLEY_LETTER::BOLD_EVIDENCE);
    word.regular_votes += letter.has(GALLEY_LETTER::REGULAR_EVIDENCE);
    word.marked_bold += letter.recognised & LETTER_BOLD ? 1 : 0;
    italic += letter.recognised & LETTER_ITALIC ? 1 : 0;
    word.slant_testable += letter.slant_mark & GALLEY_LETTER::TESTABLE ? 1 : 0;
    word.slant_upright += letter.slant_mark & GALLEY_LETTER::TESTABLE && letter.slant_mark & GALLEY_LETTER::IS_UPRIGHT;
    word.s_count += letter.code == 's';
    word.capitals += code_class(letter.code) & CODE_CAPITAL ? 1 : 0;
    // These letters are little more than a stem, so their boxes are full of ink in any weight and
    // would raise the mean.
    if (letter.code != 'I' && letter.code != 'i' && letter.code != 'l') density.add(letter.density);
    if (letter.stroke_run && stands_alone(letters, cursor))
      (letter.code == '7' ? stroke_of_7 : stroke).add(letter.stroke_run);
  }
  if (word.min_height == NO_HEIGHT) word.min_height = 0;
  word.mean_density = density.count ? density.sum / density.count : 0;
  // The stroke of a 7 serves only if no other character of the word gave one.
  word.mean_stroke = stroke.count ? stroke.rounded() : stroke_of_7.rounded();
  word.bold_evidence = word.bold_votes;
  // Half of the letters are enough, rounded down: 2 of 5 make the word italic. Without an italic
  // letter it never is, even if it holds signs only.
  word.set(GALLEY_WORD::ITALIC, italic > 0 && italic >= word.letters / 2);
  return true;
}

void galley_words_build(GALLEY& galley) {
  galley.words.clear();
  GALLEY_WORD word;
  bool starts_line = true;
  // The index passed is the place the word will take in the list, so GALLEY_LETTER::word points to
  // it.
  for (i32 cursor = 0; galley_word_build(word, static_cast<i32>(galley.words.size()), galley.letters, cursor);) {
    word.set(GALLEY_WORD::STARTS_LINE, starts_line);
    starts_line = word.has(GALLEY_WORD::ENDS_LINE);
    galley.words.push_back(word);
  }
  if (!galley.words.empty()) SENTENCES(galley).mark();
}

}  // namespace zenk
