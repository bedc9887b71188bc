// Which letters of Asian text are Latin ones: what two readings of the same ink, and the text around them, tell.
//
// "Asian" letters are those of scripts that fill a square; signs and digits belong to either kind. The mark of a letter
// stands in its confidence: below 128 that is still what the recognition said.
#pragma once

#include <array>
#include <span>
#include <vector>

#include "host/page/letters.h"

namespace zenk {

enum AREA_MARK : u8 {
  NOT_LATIN = 0,
  LATIN = 128,           // to be read again
  DIGIT_OF_ASIAN = 254,  // a part of a larger character
  SURELY_LATIN = 255,
};

enum LETTER_CLASS { ASIAN, POINT, FIGURE, OTHER, LETTER_CLASSES };
LETTER_CLASS letter_class(u16 code);

// Letters of one reading that cover an area.
struct LETTER_RUN {
  std::vector<i32> letters;  // their places, rising
  I2BOX box;
  std::array<i32, LETTER_CLASSES> classes{};

  i32 size() const { return static_cast<i32>(letters.size()); }
};

// The line of a letter, up to the line ends on both sides.
struct UNIT_STATS {
  struct MEAN {
    i32 count = 0, width = 0, height = 0;
  };
  MEAN asian, latin, capitals, small, figures;
  i32 zone = -1;
  i32 baseline = 0;  // mean
  bool vertical = false;
  i32 first = 0, last = 0;           // letters of the unit
  std::vector<bool> in_latin_words;  // by place in the unit, for the first 512
};
UNIT_STATS unit_class_stats(std::span<const LETTER> letters, i32 at);

enum class VERDICT { LATIN = 0, ASIAN = 1, OPEN = 4 };
// Of one letter against one: `x` is a place in `asian`, the first reading, `y` the other one's letter. -1 and null:
// none.
VERDICT compare_single_letters(std::span<const LETTER> asian, i32 x, const LETTER* y, const UNIT_STATS& unit);
// Pairs that are the same sign in another shape: passed over. `after` follows y, or is null.
bool skip_asian_pair(const LETTER& x, const LETTER& y, const LETTER* after);
// One character that is read as brackets.
bool misread_table_match(std::span<const LETTER> asian, const LETTER_RUN& asian_run, std::span<const LETTER> latin,
                         const LETTER_RUN& latin_run);
// Whether the letters around the run speak for Latin.
bool latin_context(std::span<const LETTER> asian, const LETTER_RUN& run);
// Whether the sizes of the letters do.
bool latin_width_check(std::span<const LETTER> latin, const LETTER_RUN& latin_run, const UNIT_STATS& latin_unit,
                       std::span<const LETTER> asian, const LETTER_RUN& asian_run, const UNIT_STATS& asian_unit);
// Whether a point is nearer to the first of two; a text of two letters with a "t" always passes.
bool latin_distance_check(I2COORD point, I2COORD latin, I2COORD asian, std::u16string_view text);

inline I2BOX letter_box(const LETTER& l) { return {l.left, l.top, l.left + l.width, l.top + l.height}; }

}  // namespace zenk
