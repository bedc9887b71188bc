// Whether what was read in a zone is text, by its letters alone; and letters that do not have the shape that they
// should.
#pragma once

#include <span>
#include <vector>

#include "host/page/page.h"

namespace zenk {

// A zone of the page, with what was read in it.
struct ZONE_STAT {
  enum FLAG : u32 {
    PROTECTED = 0x1,  // the user's, or one whose sort is known: stays as it is
    IS_NOISE = 0x2,   // to be deleted
    BECOMES_GRAPHIC = 0x4,
  };
  enum KIND : i32 { TEXT = 1, TABLE = 2, GRAPHIC = 3, NOISE = 6, OTHER = 7 };

  u32 flags = 0;  // FLAG
  i32 kind = OTHER;
  i32 zone = 0;    // its index; kept current while zones are deleted
  tagRECT box;     // of its rectangles
  i64 area = 0;    // of its rectangles
  i32 first = -1;  // letter of the page, and how many
  i32 letters = 0;
  i32 unknown = 0;  // letters that were not recognised
  std::vector<tagRECT> rects;

  void become(KIND other, FLAG why) { kind = other, flags |= why; }
};

enum class ZONE_VERDICT { KEEP, DOUBTFUL, NOISE, GRAPHIC };
// `letters` are those of the zone, spaces included.
ZONE_VERDICT classify_zone_letters(const ZONE_STAT& zone, std::span<const LETTER> letters, tagSIZE dpi,
                                   bool textual_pdf);

// How far the letter's top and foot are from where a letter of its kind has them, in pixels.
i32 letter_shape_deviation(const LETTER& letter);
// Marks letters that deviate by more than half their size (STATUS_NOISY), and deletes runs of them when the host's
// setting "Kernel.Ocr.PostProcess.Noisy" is on.
void purge_noisy_letters(CPage& page);

}  // namespace zenk
