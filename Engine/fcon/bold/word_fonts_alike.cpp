/*
 * Groups fonts by style and by the heights of their capitals and small letters. Every font gets
 * the lowest number in its group, or its own if it stands alone.
 */
#include "Engine/fcon/bold/word_fonts_alike.h"

#include <cstdlib>
#include <numeric>

namespace zenk {
namespace {

bool have_one_size(const FCON_FONT& a, const FCON_FONT& b, const FCON_BOLD_CTX& context) {
  const i32 close = context.inch_by(150), near = context.inch_by(100);
  // A height of 0 agrees with any other, so fonts that lack one are compared by the other alone.
  const auto agree = [&](i32 x, i32 y) { return !x || !y || std::abs(x - y) <= close; };
  if (agree(a.cap_height, b.cap_height) && agree(a.x_height, b.x_height)) return true;
  // Bold type runs a little larger.
  const auto is_bold_of = [&](const FCON_FONT& bold, const FCON_FONT& regular) {
    const i32 caps = bold.cap_height - regular.cap_height, small = bold.x_height - regular.x_height;
    return caps >= 0 && caps <= close && small >= 0 && small <= near && bold.density > regular.density + 7;
  };
  return is_bold_of(a, b) || is_bold_of(b, a);
}

}  // namespace

std::vector<i32> fonts_alike(const FCON_BOLD_CTX& context) {
  const std::vector<FCON_FONT>& fonts = context.page.fonts;
  const i32 count = static_cast<i32>(fonts.size());
  std::vector<i32> same(fonts.size());
  std::iota(same.begin(), same.end(), 0);
  // Font 0, fonts already joined and fonts without style or heights lead no group, though a later
  // font without style may still join one.
  for (i32 i = 1; i < count; ++i) {
    if (same[i] != i || (!fonts[i].cap_height && !fonts[i].x_height) || !fonts[i].style) continue;
    for (i32 j = i + 1; j < count; ++j)
      if (same[j] == j && (!fonts[j].style || fonts[j].style == fonts[i].style) &&
          have_one_size(fonts[i], fonts[j], context))
        same[j] = i;
  }
  return same;
}

}  // namespace zenk
