// Letters of text that runs up or down the page.
#pragma once

#include "host/base/geometry.h"
#include "host/page/letters.h"

namespace zenk {

inline bool lies_on_side(const LETTER& letter) {
  const u16 direction = letter.marks & MARK_DIRECTION;
  return direction == MARK_TURNED_LEFT || direction == MARK_TURNED_RIGHT;
}

// The letter where it stands on its page, of this size, turned until it is upright. Others stay as they are.
LETTER upright_letter(LETTER letter, tagSIZE page);

}  // namespace zenk
