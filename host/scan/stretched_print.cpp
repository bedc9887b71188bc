/*
 * Lets doubled letters be read in the usual shape, for as long as the object lives. The
 * constructor sorts the page's letters into rows, compares each row with the usual letter, and
 * squeezes the rows that are twice as wide or high to half that size, in the middle of their old
 * place. It keeps the covered ink and both rectangles of each squeezed place. Reading has to
 * happen between constructor and destructor: the destructor puts the ink back and uses the
 * rectangles to stretch the letters read there, and the zones around them, to the printed place.
 */
#include "host/scan/stretched_print.h"

#include <algorithm>
#include <numeric>
#include <span>

#include "host/image/image_depth.h"
#include "host/page/page.h"
#include "host/scan/text_lay.h"

namespace zenk {
namespace {

// The value that this share of them is below.
f32 value_at(std::vector<f32> values, f32 share) {
  // Stands for "unknown" in the callers, and keeps `size() - 1` from wrapping around.
  if (values.empty()) return 0;
  // The position is cut to a whole one: for 5 values and a share of 0.7 it is 2.8, so the third
  // smallest is taken. The vector is a copy because nth_element reorders it.
  const auto at = values.begin() + static_cast<std::ptrdiff_t>(share * static_cast<f32>(values.size() - 1));
  std::ranges::nth_element(values, at);
  return *at;
}

bool has_middle_of(const tagRECT& place, const tagRECT& box) {
  const i32 x = (box.left + box.right) / 2, y = (box.top + box.bottom) / 2;
  return x >= place.left && x < place.right && y >= place.top && y < place.bottom;
}

// Letters that follow each other in a line.
struct LETTER_ROW {
  std::vector<tagRECT> letters;
  f32 pitch = 0, width = 0, height = 0;  // from middle to middle, of most letters, and of capitals

  // Needs the letters from left to right, as `rows_of` adds them. Height comes first, because it
  // decides which boxes are too low to count for width and pitch.
  void measure() {
    constexpr f32 CAPITAL = 0.7f, LOWEST = 0.5f;  // share of letters; of their height: marks are lower
    std::vector<f32> heights, widths, pitches;
    for (const tagRECT& letter : letters) heights.push_back(static_cast<f32>(letter.height()));
    height = value_at(heights, CAPITAL);
    const tagRECT* last = nullptr;
    for (const tagRECT& letter : letters) {
      if (static_cast<f32>(letter.height()) < LOWEST * height) continue;
      widths.push_back(static_cast<f32>(letter.width()));
      // Half the difference of the sums of edges is the way between the middles: boxes 10 to 20
      // and 24 to 34 give (58 - 30) / 2 = 14.
      if (last) pitches.push_back(static_cast<f32>(letter.left + letter.right - last->left - last->right) / 2);
      last = &letter;
    }
    width = value_at(widths, 0.5f), pitch = value_at(pitches, 0.4f);  // beside spaces it is larger
  }
};

std::vector<LETTER_ROW> rows_of(const TEXT_LAY& lay) {
  constexpr std::size_t FEWEST = 3;  // letters
  constexpr f32 WIDEST_GAP = 1.5f;   // of a letter's width and height together: a space in its line
  const std::span<const tagRECT> letters = lay.letters();
  const auto size = [&](i32 i) { return static_cast<f32>(letters[i].width() + letters[i].height()); };
  std::vector<i32> order(letters.size()), row_of(letters.size());
  std::iota(order.begin(), order.end(), 0);
  // From left to right, so that the letter before has its row by the time `row_of[last]` is read.
  std::ranges::sort(order, {}, [&](i32 i) { return std::pair(letters[i].left, i); });
  std::vector<LETTER_ROW> rows;
  for (const i32 i : order) {
    const i32 last = lay.before()[i];
    // A letter 10 wide and 20 high has the size 30, so the row goes on over gaps below 45 pixels.
    // The larger of the two letters decides.
    const bool goes_on = last >= 0 && static_cast<f32>(letters[i].left - letters[last].right) <
                                          WIDEST_GAP * std::max(size(last), size(i));
    row_of[i] = goes_on ? row_of[last] : static_cast<i32>(rows.size());
    if (!goes_on) rows.emplace_back();
    rows[row_of[i]].letters.push_back(letters[i]);
  }
  // Numbers in `row_of` no longer fit the rows after this.
  std::erase_if(rows, [](const LETTER_ROW& row) { return row.letters.size() < FEWEST; });
  for (LETTER_ROW& row : rows) row.measure();
  return rows;
}

// What most letters of the page have.
f32 usual(std::span<const LETTER_ROW> rows, f32 LETTER_ROW::*measure) {
  std::vector<f32> values;
  // A row counts once for each of its letters, so a long line outweighs a short heading in the
  // median.
  for (const LETTER_ROW& row : rows)
    if (row.width < 2 * row.height) values.insert(values.end(), row.letters.size(), row.*measure);  // no dashes
  return value_at(std::move(values), 0.5f);
}

enum STRETCH { PLAIN, WIDE, TALL };

// How the letters of a row are drawn out against the usual ones. Where they run together only their width grows.
STRETCH stretch_of(const LETTER_ROW& row, const LETTER_ROW& plain) {
  const auto is_between = [](f32 value, f32 low, f32 most) { return low < value && value < most; };
  const f32 high = row.height / plain.height, wide = row.width / plain.width, apart = row.pitch / plain.pitch;
  // All three ratios must agree. With usual letters 12 wide, 20 high and 14 apart, a row of 24, 20
  // and 28 is WIDE, as 24 is more than 20.
  if (is_between(high, 0.85f, 1.15f) && is_between(wide, 1.7f, 2.5f) && is_between(apart, 1.7f, 2.5f))
    return row.width > row.height ? WIDE : PLAIN;
  // Against the same usual letters, a row 12 wide, 40 high and 14 apart is TALL: 12 is less than
  // 0.45 * 40 = 18.
  if (is_between(high, 1.8f, 2.2f) && is_between(wide, 0.7f, 1.35f) && is_between(apart, 0.7f, 1.35f))
    return row.width < 0.45f * row.height ? TALL : PLAIN;
  return PLAIN;
}

// The middle half of an extent.
void halve(i32& from, i32& to) {
  const i32 length = to - from;
  // `to` builds on the moved `from`: 100 to 180 becomes 120 to 160.
  from += length / 4, to = from + length / 2;
}

}  // namespace

STRETCHED_PRINT::STRETCHED_PRINT(CPage& page) : page_(page) {
  constexpr f32 WIDEST_SHEET = 80;  // letters
  const CImage* const ink = page.GetImage(IMAGE_OCR);
  if (!ink || ink->bpp != 1 || page.isTextualPdf()) return;
  const TEXT_LAY lay(*ink, ink->x_res);
  const std::vector<LETTER_ROW> rows = rows_of(lay);
  const LETTER_ROW plain{.pitch = usual(rows, &LETTER_ROW::pitch),
                         .width = usual(rows, &LETTER_ROW::width),
                         .height = usual(rows, &LETTER_ROW::height)};
  // At a pitch of 20 pixels the limit is 1600. If no row told a pitch it is 0, and the page is
  // left alone here, before anything is divided by it.
  if (static_cast<f32>(ink->width) > WIDEST_SHEET * plain.pitch) return;
  for (const LETTER_ROW& row : rows) {
    const STRETCH stretch = stretch_of(row, plain);
    tagRECT printed = row.letters.front();
    for (const tagRECT& letter : row.letters) printed = united(printed, letter);
    const auto has_row = [&](const WORDS& words) { return has_middle_of(words.printed, printed); };
    // A tall row may have taken in its neighbours below, so a later row whose middle lies in a
    // place already listed must not be squeezed twice.
    if (stretch == PLAIN || std::ranges::any_of(words_, has_row)) continue;
    if (stretch == TALL) {  // with what stands in the same line, so that its words stay on one level
      tagRECT line{0, printed.top, ink->width, printed.bottom};
      // Only letters with their middle in the middle half of the height belong to the line; those
      // of lines above and below that just touch it stay out.
      halve(line.top, line.bottom);
      for (const tagRECT& letter : lay.letters())
        if (has_middle_of(line, letter) && letter.height() <= printed.height()) printed = united(printed, letter);
    }
    tagRECT shown = printed;
    stretch == WIDE ? halve(shown.left, shown.right) : halve(shown.top, shown.bottom);
    words_.push_back({printed, shown});
  }
  // Ink changes only from here on, when all rows are measured and all places are known.
  for (const int index : {IMAGE_OCR, IMAGE_PAGE_PARSE})
    if (CImage* const image = page.GetImage(index); image && image->bpp == 1)
      for (const auto& [printed, shown] : words_) {
        constexpr int MEAN = 3, HALF_INK = 129;
        const tagSIZE size{shown.width(), shown.height()};
        CImage words, halved;
        // Everything that can fail is done before the image is touched, so a failure leaves its
        // ink as it was.
        if (!image->GetImageArea(words, &printed, nullptr, 0) || !words.GetImageArea(halved, nullptr, &size, MEAN) ||
            !cut_grey(halved, HALF_INK, halved))
          continue;
        // The whole printed place is emptied first, since the halved words cover only its middle
        // and remains of the large ones would be read too.
        image->ClearRect(&printed);
        image->CopyRect(halved, nullptr, {clamp_i16(shown.left), clamp_i16(shown.top)});
        patches_.push_back({index, printed, std::move(words)});
      }
}

STRETCHED_PRINT::~STRETCHED_PRINT() {
  // Images are looked up again by index, so one that is gone or no longer has one bit per pixel is
  // passed over.
  for (const auto& [index, place, ink] : patches_)
    if (CImage* const image = page_.GetImage(index); image && image->bpp == 1)
      image->CopyRect(ink, nullptr, {clamp_i16(place.left), clamp_i16(place.top)});
  for (const auto& [printed, shown] : words_) {
    // Maps linearly from `shown` to `printed`: with 120 to 160 shown for 100 to 180, 130 becomes
    // 100 + 10 * 80 / 40 = 120. Along the side that was not halved, both are equal and nothing
    // moves.
    const auto x = [&](i32 at) { return printed.left + (at - shown.left) * printed.width() / shown.width(); };
    const auto y = [&](i32 at) { return printed.top + (at - shown.top) * printed.height() / shown.height(); };
    for (LETTER& letter : page_.GetLetters().letters()) {
      // Both edges are mapped from this box, because the letter's own fields are overwritten on
      // the way.
      const tagRECT box = rect_of(letter);
      if (!has_middle_of(shown, box)) continue;
      letter.left = static_cast<u16>(x(box.left)), letter.width = static_cast<u16>(x(box.right) - x(box.left));
      letter.top = static_cast<u16>(y(box.top)), letter.height = static_cast<u16>(y(box.bottom) - y(box.top));
      letter.baseline = static_cast<i16>(y(letter.baseline));
      // Grows only for tall words: 20 becomes 20 * 40 / 20 = 40. For wide ones the heights are
      // equal.
      letter.size = static_cast<i16>(letter.size * printed.height() / shown.height());
    }
    for (i32 i = 0; i < page_.OCRZoneCount(); ++i) {
      std::vector<tagRECT> rects = page_.OCRZone(i).rects;
      // Zones may have been laid around the squeezed words, so the first rectangle that holds
      // their middle is widened to the printed place. It is changed in a copy, which has to be set
      // back.
      const auto around = std::ranges::find_if(rects, [&](const tagRECT& rect) { return has_middle_of(rect, shown); });
      if (around == rects.end()) continue;
      *around = united(*around, printed);
      page_.SetOCRZoneLayout(i, rects);
    }
  }
}

}  // namespace zenk
