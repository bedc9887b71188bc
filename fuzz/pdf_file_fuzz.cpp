#include <algorithm>

#include "fuzz/input_file.h"
#include "host/pdf/pdf_file.h"
#include "host/pdf/pdf_text.h"

using namespace zenk;

// The first pages of a file, with their text in one zone. Give it small files without compression: `qpdf --qdf` makes
// them.
extern "C" int LLVMFuzzerTestOneInput(const u8* bytes, std::size_t size) {
  constexpr std::size_t MOST_BYTES = 30'000;
  constexpr int MOST_PAGES = 2;
  if (size > MOST_BYTES) return 0;
  const INPUT_FILE input(bytes, size);
  PDF_FILE file(input.path());
  if ((file.pages() == 0) != !file.problem().empty()) __builtin_trap();
  for (int i = 0; i < std::min(file.pages(), MOST_PAGES); ++i) {
    std::unique_ptr<CPage> page;
    const RECERR code = file.load_page(i, {}, page);
    if ((code == ERR_OK) != (page != nullptr)) __builtin_trap();
    if (!page || !page->isTextualPdf()) continue;
    const tagSIZE whole = page->GetImgSize(IMAGE_OCR);
    const tagRECT rect{0, 0, whole.cx, whole.cy};
    CZone zone;
    zone.SetRects({&rect, 1});
    page->InsertOCRZone(0, zone);
    put_pdf_text(*page);
  }
  return 0;
}
