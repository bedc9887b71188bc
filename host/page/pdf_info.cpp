#include "host/page/pdf_info.h"

#include <algorithm>
#include <cmath>

namespace zenk {

PDF_LETTER::QUARTER PDF_LETTER::quarter() const {
  const f32 across = next_x - x, down = next_y - y;
  if (std::abs(across) >= std::abs(down)) return across >= 0 ? TO_THE_RIGHT : TO_THE_LEFT;
  return down < 0 ? UP : DOWN;
}

RECERR ImfGetAttribsFromPdfInfo(const PDF_INFO* info, u32& attributes) {
  attributes = info && info->is_tagged ? PDF_IS_TAGGED : 0;
  return info ? ERR_OK : ERR_NO_CONTEXT;
}

RECERR ImfGetTagsFromPdfInfo(PDF_INFO* info, PDF_TAG*& tags, u32& count) {
  tags = info ? info->tags.data() : nullptr;
  count = info ? static_cast<u32>(info->tags.size()) : 0;
  return info ? ERR_OK : ERR_NO_CONTEXT;
}

RECERR ImfGetBitmapsFromPdfInfo(const PDF_INFO* info, const PDF_BITMAP*& bitmaps, u32& count) {
  bitmaps = info ? info->bitmaps.data() : nullptr;
  count = info ? static_cast<u32>(info->bitmaps.size()) : 0;
  return info ? ERR_OK : ERR_NO_CONTEXT;
}

std::vector<tagRECT> ImfGetRectsFromPdfInfo(const PDF_INFO* info) {
  std::vector<tagRECT> rects;
  if (!info) return rects;
  for (const PDF_LETTER& letter : info->letters)
    if (!letter.in_ligature && !letter.box.is_empty()) rects.push_back(letter.box);
  return rects;
}

CLetterCont letters_for_engine(const PDF_INFO& info) {
  constexpr f32 CAPITAL = 0.7f;  // how high capitals are, of the type's size
  constexpr u16 DIRECTIONS[] = {0, MARK_TURNED_LEFT, MARK_TURNED_RIGHT, MARK_TURNED_RIGHT};  // by the quarter
  const auto limited = [](i32 value) { return static_cast<u16>(std::clamp(value, 0, 0xFFFF)); };
  const auto place = [](f32 value) { return static_cast<i16>(std::clamp<f32>(value, 0, 0x7FFF)); };
  CLetterCont letters;
  letters.letters().reserve(info.letters.size());
  for (const PDF_LETTER& from : info.letters) {
    LETTER letter;
    letter.left = limited(from.box.left), letter.top = limited(from.box.top);
    letter.width = limited(from.box.right - letter.left), letter.height = limited(from.box.bottom - letter.top);
    letter.size = place(CAPITAL * from.size);
    letter.baseline = place(from.y);
    letter.zone = from.tag;
    letter.code = static_cast<u16>(from.code > 0xFFFF ? 0xFFFD : from.code);
    letter.attributes = letter.attributes_fixed = from.attributes;
    letter.status = STATUS_CONFIDENT;
    letter.marks = DIRECTIONS[from.quarter()];
    letters.AddLetter(&letter);
    letters.AddFGColour(*letters.Last(), from.colour);
  }
  return letters;
}

}  // namespace zenk
