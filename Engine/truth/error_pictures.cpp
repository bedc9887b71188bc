/*
 * Draws misread words for the eye, and only while debug windows are on. One window shows the page
 * with the differences between words; then the misread words are picked out, ordered by their
 * first confusion and handed one by one to a layout that fills sheets from left to right and from
 * top to bottom. The layout keeps its position between words and opens another window when the
 * next row would not fit.
 */
#include "Engine/truth/error_pictures.h"

#include <algorithm>
#include <memory>
#include <string>

#include "Engine/truth/differences/diff_all.h"
#include "host/base/strings.h"
#include "host/base/threshold.h"
#include "host/image/debug_window.h"
#include "host/image/image.h"

namespace zenk {

namespace {

constexpr i32 SHEET_WIDTH = 1600, SHEET_HEIGHT = 2000;
constexpr i32 WORD_HEIGHT = 56, TEXT_HEIGHT = 22, AROUND = 6, BETWEEN = 30;
// A row takes 56 + 2 * 22 + 30 = 130, so 15 rows fit on a sheet of 2000.
constexpr i32 ROW = WORD_HEIGHT + 2 * TEXT_HEIGHT + BETWEEN;
constexpr i32 TRUE_TEXT = 6, READ_TEXT = 3;  // colours

class SHEETS {
 public:
  explicit SHEETS(const CImage& image) : image_(image) {}

  void add(const TEXT_ERROR& error) {
    const tagRECT area{std::max(0, error.box.x0 - AROUND), std::max(0, error.box.y0 - AROUND), error.box.x1 + AROUND,
                       error.box.y1 + AROUND};
    const std::unique_ptr<CImage> word(image_.MapImg(area));
    if (!word) return;
    // Small words are at most doubled: one of height 20 becomes 40 high, while one of height 112
    // is halved to 56.
    const f32 scale = std::min(2.0f, static_cast<f32>(WORD_HEIGHT) / static_cast<f32>(word->height));
    const std::size_t letters = std::max(error.truth.size(), error.read.size());
    // The texts below may be wider than the picture, so the width also allows two thirds of the
    // text height for each letter: ten letters take 146.
    const i32 width = std::max(static_cast<i32>(scale * static_cast<f32>(word->width)),
                               static_cast<i32>(letters) * TEXT_HEIGHT * 2 / 3);
    // At the start of a row even a word that is too wide stays, since another row would give it no
    // more room.
    if (x_ + width > SHEET_WIDTH && x_ > 0) x_ = 0, y_ += ROW;
    if (!sheet_ || y_ + ROW > SHEET_HEIGHT) begin_sheet();
    // Without a window this word is left out, and the next one tries to open a sheet again.
    if (!sheet_) return;
    const auto x = static_cast<f32>(x_), y = static_cast<f32>(y_ + WORD_HEIGHT);
    sheet_->image(x, static_cast<f32>(y_), *word, scale);
    write(x, y + TEXT_HEIGHT, error.truth, TRUE_TEXT);
    write(x, y + 2 * TEXT_HEIGHT, error.read, READ_TEXT);
    x_ += width + BETWEEN;
  }

 private:
  void begin_sheet() {
    const std::string name = "Misread words " + std::to_string(++count_);
    sheet_ = MANWIN::create_window(name.c_str(), {0, 0, SHEET_WIDTH, SHEET_HEIGHT});
    x_ = y_ = 0;
    if (sheet_) sheet_->text_size(TEXT_HEIGHT);
  }
  void write(f32 x, f32 y, const std::u16string& text, i32 colour) {
    sheet_->text_color(colour);
    sheet_->move(x, y);
    sheet_->text(utf8(text));
  }

  const CImage& image_;
  std::unique_ptr<MANWIN> sheet_;
  i32 count_ = 0, x_ = 0, y_ = 0;
};

}  // namespace

void show_errors(const CImage& image, DIFF_ALL& set, const std::vector<TEXT_ERROR>& errors) {
  if (!show_debug_windows) return;
  if (const auto window = MANWIN::create_window("Reading errors", {0, 0, image.width, image.height})) {
    window->image(0, 0, image);
    gt_diff_select(set, DIFF_ALL::WORDS);
    gt_diff_display(set, *window, nullptr);
  }
  std::vector<const TEXT_ERROR*> misread;
  // Each error must have at least one confusion, as the first one decides; causes from WORD_LOST
  // on get no picture.
  for (const TEXT_ERROR& error : errors)
    if (error.confusions.front().cause < CAUSE::WORD_LOST) misread.push_back(&error);
  // The sort is stable, so words with the same first confusion keep their order in `errors`.
  std::ranges::stable_sort(misread, {}, [](const TEXT_ERROR* error) {
    const CONFUSED_TEXT& first = error->confusions.front();
    return std::pair(first.truth, first.read);
  });
  SHEETS sheets(image);
  for (const TEXT_ERROR* error : misread) sheets.add(*error);
}

}  // namespace zenk
