/*
 * Finds the reading order of a line that is stored as it looks. Characters are classed by their
 * Unicode direction, and ICU's bidirectional algorithm is run backwards over the line. An empty
 * result means that the line can stay as it is, which is also the answer when ICU fails.
 */
#include "host/pdf/line_direction.h"

#include <unicode/ubidi.h>
#include <unicode/uchar.h>

#include <algorithm>
#include <memory>

namespace zenk {

bool runs_to_the_left(u32 code) {
  constexpr u32 HEBREW = 0x590;  // the first of these scripts
  if (code < HEBREW) return false;
  const UCharDirection direction = u_charDirection(static_cast<UChar32>(code));
  return direction == U_RIGHT_TO_LEFT || direction == U_RIGHT_TO_LEFT_ARABIC;
}

std::vector<i32> order_as_read(std::u16string_view line) {
  const auto to_the_left = std::ranges::count_if(line, [](char16_t code) { return runs_to_the_left(code); });
  if (to_the_left == 0) return {};
  const auto to_the_right =
      std::ranges::count_if(line, [](char16_t code) { return u_charDirection(code) == U_LEFT_TO_RIGHT; });
  const std::unique_ptr<UBiDi, decltype(&ubidi_close)> bidi(ubidi_open(), ubidi_close);
  if (!bidi) return {};
  UErrorCode error = U_ZERO_ERROR;
  std::vector<i32> order(line.size());
  ubidi_setReorderingMode(bidi.get(), UBIDI_REORDER_INVERSE_LIKE_DIRECT);
  // The more frequent direction becomes that of the line, and a tie goes to the left. ICU's calls
  // do nothing once `error` is set, so one test at the end is enough.
  ubidi_setPara(bidi.get(), line.data(), static_cast<i32>(line.size()), to_the_left >= to_the_right, nullptr, &error);
  ubidi_getVisualMap(bidi.get(), order.data(), &error);
  return U_SUCCESS(error) ? order : std::vector<i32>();
}

}  // namespace zenk
