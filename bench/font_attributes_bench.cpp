// What it costs to tell how the words of a page are set, with Leptonica's labelling of the same page beside it.
#include <cstdio>
#include <memory>
#include <string>

#include "Engine/pcon/letter_conversion.h"
#include "bench/measuring.h"
#include "drawn/sample_pages.h"

namespace zenk {
namespace {

// Fills LETTER records straight from the drawing and attaches them before pcon1 is timed, so the
// letters it gets owe nothing to recognition. The ratio printed last is the time of pcon1 over
// that of Leptonica.
void measure(const char* name, const drawn::Drawing& drawing) {
  CPage page;
  page.Attach(IMAGE_OCR, drawing.bw.Clone());
  std::vector<LETTER> letters;
  for (std::size_t i = 0; i < drawing.letters.size(); ++i) {
    const drawn::Letter& from = drawing.letters[i];
    // Null at the last letter, which therefore ends both its word and its line.
    const drawn::Letter* next = i + 1 < drawing.letters.size() ? &drawing.letters[i + 1] : nullptr;
    LETTER letter;
    letter.left = static_cast<u16>(from.box.left), letter.top = static_cast<u16>(from.box.top);
    letter.width = static_cast<u16>(from.box.width()), letter.height = static_cast<u16>(from.box.height());
    letter.code = static_cast<u16>(from.character);
    if (!next || next->word != from.word) letter.marks |= MARK_WORD_END;
    if (!next || next->line != from.line) letter.marks |= MARK_LINE_END;
    letters.push_back(letter);
  }
  page.GetLetters().Attach(std::move(letters));
  const f64 fonts = median_ms([&] { pcon1(page); });
  const PixPtr pix = to_pix(drawing.bw);
  // The boxes are freed within the timed call, so freeing counts as part of the labelling, while
  // the conversion to a Pix above does not. Connectivity is 8: pixels that touch at a corner
  // belong together.
  const f64 labelling = median_ms([&] {
    BOXA* boxes = pixConnComp(pix.get(), nullptr, 8);
    boxaDestroy(&boxes);
  });
  std::printf("%-12s %6zu letters  %6.1f ms  labelling %6.1f ms  %5.2f of it\n", name, drawing.letters.size(), fonts,
              labelling, fonts / labelling);
}

}  // namespace
}  // namespace zenk

int main() {
  // A name that no sample page bears prints nothing.
  for (const char* name : {"report", "columns2", "news", "letter", "table"})
    for (const zenk::drawn::SamplePage& page : zenk::drawn::sample_pages())
      if (std::string(name) == page.name) zenk::measure(name, zenk::drawn::draw(page.make()));
}
