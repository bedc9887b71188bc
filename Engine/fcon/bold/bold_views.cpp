/*
 * Makes the marks on letters and words visible for debugging, as a text file or as coloured frames
 * over the page image. Both pictures go through `show_letters`, which takes one function for the
 * colour and one for the number to print. The galley is only read, and each output ends quietly
 * when its switch is off or its file or window cannot be opened.
 */
#include "Engine/fcon/bold/bold_views.h"

#include <cstdio>
#include <memory>

#include "host/base/strings.h"
#include "host/image/debug_window.h"
#include "thresholds/recognition_thresholds.h"

namespace zenk {
namespace {

enum COLOUR { RED = 3, YELLOW = 5, GREEN = 6, BLUE = 7 };

// Draws the page, and each letter in the colour that `colour_of` answers, with the text that `text_of` does.
template <class COLOUR_OF, class TEXT_OF>
void show_letters(const GALLEY& galley, const char* title, COLOUR_OF colour_of, TEXT_OF text_of) {
  if (!fcon_bold_display || !galley.image) return;
  const I2BOX area(0, 0, galley.image->x_size() + 1, galley.image->y_size() + 1);
  const std::unique_ptr<MANWIN> window = MANWIN::create_window(title, area);
  if (!window) return;
  window->image(0, 0, *galley.image);
  for (const GALLEY_LETTER& letter : galley.letters) {
    if (letter.is_break()) continue;
    window->pen_color(colour_of(letter));
    window->rectangle(I2BOX(letter.left, letter.top, letter.right(), letter.top + letter.height));
    // A value of 0 prints nothing, which is how `show_upright_marks` draws frames without text.
    if (const i32 value = text_of(letter)) {
      constexpr f32 SIZE = 10;
      window->text_size(SIZE);
      window->text_color(letter.has(GALLEY_LETTER::BOLD_EVIDENCE) ? RED : GREEN);
      window->move(static_cast<f32>(letter.left), static_cast<f32>(letter.top));
      window->textf("%d", value);
    }
  }
  window->update();
}

}  // namespace

void word_bold_dump(const GALLEY& galley, const char* file) {
  if (!fcon_bold_dump) return;
  // The pointer closes the file on every way out; a failed open leaves it null, and then `fclose`
  // is not called.
  const std::unique_ptr<std::FILE, int (*)(std::FILE*)> out(std::fopen((debug_folder() + file).c_str(), "w"),
                                                            std::fclose);
  if (!out) return;
  for (const GALLEY_WORD& word : galley.words) {
    std::fputs(word.has(GALLEY_WORD::BOLD) ? "X " : "O ", out.get());
    if (word.has(GALLEY_WORD::ENDS_LINE)) std::fputc('\n', out.get());
  }
}

void show_bold_marks(const GALLEY& galley) {
  show_letters(
      galley, "Bold: blue, Regular:red",
      [](const GALLEY_LETTER& letter) {
        // Bold evidence is asked first, so a letter that carries both marks is shown as bold.
        if (letter.has(GALLEY_LETTER::BOLD_EVIDENCE)) return BLUE;
        return letter.has(GALLEY_LETTER::REGULAR_EVIDENCE) ? RED : YELLOW;
      },
      [](const GALLEY_LETTER& letter) { return letter.bold_margin; });
}

void show_upright_marks(const GALLEY& galley) {
  show_letters(
      galley, "Non italic:green",
      [](const GALLEY_LETTER& letter) { return letter.slant_mark & GALLEY_LETTER::IS_UPRIGHT ? GREEN : YELLOW; },
      [](const GALLEY_LETTER&) { return 0; });
}

}  // namespace zenk
