/*
 * Chooses or makes an image to seek rules in, limits it to the mask, and searches it on a scratch
 * page. A second, forced search may run beside the first on the same scratch page and put its
 * lines on another one. Both sets are merged there before they reach the real page, and the same
 * image then serves to erase stubs from the view.
 */
#include "Orvel/parse/line_detection.h"

#include <array>
#include <vector>

#include "Core/ocrclass/records/engine_state.h"
#include "Engine/pparse/records/decomp_flags.h"
#include "Engine/pparse/rules/host_page_lines.h"
#include "host/base/log.h"
#include "host/base/settings.h"
#include "host/base/threads.h"
#include "host/decomposition/decomposition.h"
#include "host/image/image_ops.h"

namespace zenk {

namespace {

// sts_DecompLineDetection
constexpr i32 FROM_PAGE_IMAGE = 0x1, DARKER = 0x2, DILATE = 0x4;
// sts_DecompTableFlags
constexpr i32 ERASE_STUBS = 0x4, FROM_GREY = 0x10;

// Follows a table when the host says nothing.
const CIntSetting enhance_grey_image{"KERNEL.Decomp.LineDetection.EnhanceGrayImage", 0};

// Makes strokes thicker where the page is noisy; everywhere when it does not say where.
RECERR dilate_in_noise(const CPage& page, CImage& image) {
  const CImage* noise = page.GetNoiseMap();
  if (!noise) return ImgDilatation4(image);
  // A code holds the 3 x 3 pixels around a point, bit 4 being the middle and bits 1, 3, 5 and 7
  // those beside, above and below it. Code 16, the middle alone, gives 1; code 257, two corners,
  // gives 0, so ink does not spread diagonally.
  constexpr u32 PIXEL_AND_EDGES = 1 << 1 | 1 << 3 | 1 << 4 | 1 << 5 | 1 << 7;
  std::array<u8, 512> table;
  for (u32 code = 0; code < table.size(); ++code) table[code] = (code & PIXEL_AND_EDGES) != 0;
  return CustomFilt9(image, noise, table.data());
}

// The image that rules are sought in: as good as the page has one, in the place and size of the page image.
RECERR make_line_image(const CPage& page, const CImage& page_image, CImage& image) {
  const i32 wishes = sts_DecompLineDetection;
  const CImage* source = page.GetImage(IMAGE_PREPROCESSED);
  // Lines are in the coordinates of the page image, so a source of another size cannot be used. A
  // source with more than one bit and neither flag set falls through to the page image.
  const bool fits = source && source->width == page_image.width && source->height == page_image.height;
  if (fits && source->bpp > 1) {
    if (wishes & DARKER) return CreateBwForLineDet(page, *source, image);
    if (sts_DecompTableFlags & FROM_GREY)
      return ImgConvert2BW_1(*source, 0, page.GetBrightness(), page.GetThreshold(), page.GetResEnh(), image);
  }
  const bool is_binary = source && source->bpp == 1;
  const bool takes_source = is_binary && fits && !(wishes & FROM_PAGE_IMAGE) && !page.GetPageFlag(PAGE_AS_PREPARED);
  image = takes_source ? *source : page_image;
  if (takes_source && page.GetPreprocFlags(PREPROC_INVERTED)) image.InvertRect(nullptr);
  // Dilation depends on the source being binary, not on its being taken: a copy of the page image
  // is thickened too.
  return is_binary && wishes & DILATE ? dilate_in_noise(page, image) : ERR_OK;
}

bool searches_by_force(u32 flags) {
  // Setting 1 asks for the forced search, 0 leaves it to DECOMP_VERTICAL, and other values turn it
  // off; DECOMP_LINES_FROM_BINARY overrules them all.
  return (enhance_grey_image == 1 || (enhance_grey_image == 0 && flags & DECOMP_VERTICAL)) &&
         !(flags & DECOMP_LINES_FROM_BINARY);
}

std::vector<RLINE> lines_of(const CPage& page) {
  std::vector<RLINE> lines;
  for (int i = 0; i < page.LineCount(); ++i) lines.push_back(page.Line(i));
  return lines;
}

// Adds the other page's lines, but for those that this one has already, as from an earlier run.
void merge_page_lines(CPage& page, const CPage& other) {
  std::vector<RLINE> merged;
  // A merged count no higher than the page's own means nothing new, and the page's list stays
  // untouched.
  if (MergeLines(lines_of(page), lines_of(other), merged) <= page.LineCount()) return;
  page.DeleteLine(-1);
  for (const RLINE& line : merged) page.InsertLine(-1, line);
}

RECERR SearchLinesForce(CPage& page, bool may_be_vertical, CPage& out) {
  ZENK_LOG(LOG_JOB, 6, "SearchLinesForce calls DecompSearchLinesForce...");
  const RECERR code = DecompSearchLinesForce(page, may_be_vertical, nullptr, out);
  ZENK_LOG(LOG_JOB, 6, "DecompSearchLinesForce retuned: %d", static_cast<int>(code));
  return code;
}

}  // namespace

RECERR LineDetection(CPage& page, const CImage& page_image, const CImage& mask, CImage& view, u32 flags) {
  CPage searched, found_by_force;
  // Nothing here deletes the image: it is handed to `searched`, and the bare pointer is used only
  // while that page lives.
  auto* image = new CImage;
  searched.Attach(IMAGE_PAGE_PARSE, image);
  if (const RECERR code = make_line_image(page, page_image, *image)) return code;
  if (!mask.empty())
    if (const RECERR code = AndImgs(*image, mask)) return code;
  searched.SetPreprocFlags(PREPROC_OF_HOST, page.GetPreprocFlags(PREPROC_OF_HOST));

  HFORK by_force;
  // The task holds references to local pages, so no return may come between this start and
  // WaitPara.
  if (searches_by_force(flags))
    by_force = StartPara([&] { return SearchLinesForce(searched, flags & DECOMP_VERTICAL, found_by_force); });
  ZENK_LOG(LOG_JOB, 6, "LineDetection calls DecompSearchLines...\n");
  RECERR code = DecompSearchLines(searched, 0, nullptr, [] { return engine_state().cancelled(); });
  ZENK_LOG(LOG_JOB, 6, "DecompSearchLines returned: %d\n", static_cast<int>(code));
  if (by_force) {
    code = WaitPara(by_force);
    ZENK_LOG(LOG_JOB, 6, "SearchLinesForce thread returned: %d\n", static_cast<int>(code));
    if (code == ERR_OK) merge_page_lines(searched, found_by_force);
  }
  ZENK_LOG(LOG_JOB, 6, "AttachLines...\n");
  if (page.LineCount() == 0)
    page.AttachLines(searched);
  else
    merge_page_lines(page, searched);
  if (sts_DecompTableFlags & ERASE_STUBS) clear_line_stubs_on_page_lines(page, *image, view);
  return code;
}

}  // namespace zenk
