// How the text of a page stands: how far its lines lean, and which way up the letters are.
#include <cmath>
#include <numbers>

#include "host/image/image_ops.h"
#include "host/image/leptonica_bridge.h"
#include "host/image/line_lean.h"
#include "host/page/page.h"

namespace zenk {
namespace {

constexpr f32 SURE_SKEW = 3, MAX_SKEW_DEGREES = 7;
// On single lines of print, one answer in fifty is wrong from here on, and more than half of them get one.
constexpr f32 SURE_ORIENTATION = 4;
constexpr i32 FEWEST_LETTERS = 4;  // with an ascender or descender

enum Rotation { UNDECIDED = 0, UPRIGHT = 1, UPSIDE_DOWN = 3 };

}  // namespace

i32 ImgAskSlope(const CPage& page) {
  if (page.KnowsSlope()) return page.GetSlope();
  const bool is_straightened = page.transform[0] != 0 && page.transform[1] != 0;
  const CImage* image = page.GetImage(IMAGE_PAGE_PARSE);
  if (!image || image->bpp != 1 || is_straightened) return 0;
  const LINE_LEAN lean = find_line_lean(*image);
  if (lean.confidence < SURE_SKEW || std::abs(lean.degrees) > MAX_SKEW_DEGREES) return 0;
  return static_cast<i32>(std::lround(-1000 * std::tan(lean.degrees * std::numbers::pi / 180)));
}

RECERR ImageOrientDetect(const CPage*, const CImage& bw, int, i32& rotation, int) {
  if (bw.empty() || bw.bpp != 1) return SetImgErrorCode(ERR_NO_IMAGE);
  const PixPtr pix = to_pix(bw);
  if (!pix) return SetImgErrorCode(ERR_NO_MEMORY);
  f32 upright = 0;
  const bool fails = pixOrientDetect(pix.get(), &upright, nullptr, FEWEST_LETTERS, 0) != 0;
  rotation = fails || std::abs(upright) < SURE_ORIENTATION ? UNDECIDED : upright > 0 ? UPRIGHT : UPSIDE_DOWN;
  return ERR_OK;
}

}  // namespace zenk
