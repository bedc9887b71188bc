// Strips of drawn letters: a line of some thirty characters in one font, set so close that many touch, as they do in
// print.
#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "drawn/dice.h"
#include "drawn/letter_fonts.h"
#include "drawn/scan_damage.h"
#include "drawn/word_counts.h"

namespace zenk::drawn {

struct StripLetter {
  std::u16string_view text;  // one character, or the letters of a ligature
  i32 left = 0, right = 0;   // columns of its box; equal when the font lacks the character
  bool ends_word = false;
};

struct LetterStrip {
  i32 font = 0;  // number in the list of fonts
  f64 em = 0;    // pixels
  f64 x_height = 0, cap_height = 0;
  i32 baseline = 0;         // row
  bool from_words = false;  // words, else characters in any order
  bool coarse = false;      // to be scanned at half the resolution
  std::vector<StripLetter> letters;
  GreyStrip grey;
  std::vector<u8> owner;  // for each pixel the number (from 1) of the letter that has most of its ink; 0: none
};

enum class Variety : u8 {
  plain,  // as the fonts have their letters
  usual,  // with heavier and finer print, and raised figures
  wide,   // some strips set in small capitals, or bent as old type is, and faces unlike any at hand
  worn,   // and typewritten, faint, smeared and blurred ones
};

class StripPen {
 public:
  // Both must outlive the pen. One pen for each thread.
  StripPen(const std::vector<LetterFont>& fonts, const WordBag& words);
  ~StripPen();
  StripPen(const StripPen&) = delete;
  StripPen& operator=(const StripPen&) = delete;

  LetterStrip draw(Dice& dice, Variety variety);
  // The same with these words, parted by spaces as wide as lines have them. Capitals behind a SMALL_CAPITALS are small,
  // and characters behind a RAISED stand above the line.
  static constexpr char16_t SMALL_CAPITALS = u'\x01', RAISED = u'\x02';
  LetterStrip draw(Dice& dice, Variety variety, const std::vector<std::u16string>& words);

 private:
  struct Faces;
  struct Glyph;
  LetterStrip draw(Dice& dice, Variety variety, const std::vector<std::u16string>* words);
  i32 choose_font(Dice& dice) const;
  std::vector<std::u16string_view> choose_text(Dice& dice, bool from_words, std::vector<u8>& word_ends) const;
  void take_text(std::u16string_view word, std::vector<std::u16string_view>& text) const;
  struct Setting;
  std::vector<Setting> set_words(const std::vector<std::u16string>& words, std::vector<std::u16string_view>& text,
                                 std::vector<u8>& word_ends) const;

  const std::vector<LetterFont>& fonts_;
  const WordBag& words_;
  std::vector<f64> font_sums_, even_sums_, natural_sums_;  // shares added up, of fonts and of characters
  std::unique_ptr<Faces> faces_;
};

}  // namespace zenk::drawn
