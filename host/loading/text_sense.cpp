#include "host/loading/text_sense.h"

#include <unicode/uchar.h>

#include "host/page/left_out.h"

namespace zenk {

TEXT_SENSE sense_of(const CLetterCont& letters, const std::function<bool(const LETTER&)>& counts) {
  constexpr u8 NOT_IN_DICTIONARY = 0x80;  // of LETTER::confidence
  TEXT_SENSE sense;
  i32 length = 0;
  bool is_known = true;
  const auto end_word = [&] {
    if (length > 1) (is_known ? sense.known : sense.unknown) += length;
    length = 0, is_known = true;
  };
  for (const LETTER& letter : letters.letters()) {
    if (u_isalpha(letter.code) && (!counts || counts(letter))) {
      ++length;
      is_known &= !(letter.confidence & NOT_IN_DICTIONARY);
    }
    if (!counts || counts(letter)) sense.unknown += left_out_before(letter);
    if (letter.code == ' ' || letter.marks & MARK_ENDS) end_word();
  }
  end_word();
  return sense;
}

}  // namespace zenk
