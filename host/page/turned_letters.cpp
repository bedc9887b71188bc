/*
 * Turns sideways letters by a quarter together with their page, so that they can be measured like
 * level text.
 */
#include "host/page/turned_letters.h"

#include <utility>

namespace zenk {

LETTER upright_letter(LETTER letter, tagSIZE page) {
  if (!lies_on_side(letter)) return letter;
  const bool runs_up = (letter.marks & MARK_DIRECTION) == MARK_TURNED_LEFT;
  const i32 left = letter.left, top = letter.top;
  letter.left = static_cast<u16>(runs_up ? page.cy - top - letter.height : top);
  letter.top = static_cast<u16>(runs_up ? left : page.cx - left - letter.width);
  // Running up, the baseline's x serves as the new y unchanged; running down, it counts from the
  // right edge.
  if (!runs_up) letter.baseline = static_cast<i16>(page.cx - letter.baseline);
  std::swap(letter.width, letter.height);
  letter.marks &= static_cast<u16>(~MARK_DIRECTION);
  return letter;
}

}  // namespace zenk
