/*
 * Writes the number of each drawn letter into a map of the page's pixels, then follows the
 * outlines of what the engine took for a letter and counts on whose pixels they run. The
 * constructor fills the map, and the other methods only read it. `ink_of` finds the letters and
 * `text_of` turns them into text. The drawing is kept by reference, so it must outlive the
 * `PageTruth`.
 */
#include "tools/train/seen_truth.h"

#include <algorithm>
#include <map>
#include <stdexcept>
#include <utility>

#include "Core/ocrclass/letters/letter_operations.h"
#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/clump.h"

namespace zenk::train {

namespace {

// The pixel of ink beside a step: an outline keeps the ink on its left.
I2COORD inked_pixel(i32 x, i32 y, int code) {
  switch (code) {
    case 0:
      return {static_cast<i16>(x), static_cast<i16>(y - 1)};
    case 1:
      return {static_cast<i16>(x - 1), static_cast<i16>(y - 1)};
    case 2:
      return {static_cast<i16>(x - 1), static_cast<i16>(y)};
    default:
      return {static_cast<i16>(x), static_cast<i16>(y)};
  }
}

}  // namespace

std::u16string with_plain_quotes(std::u16string text) {
  for (char16_t& c : text) {
    if (c == u'\u201c' || c == u'\u201d') c = u'"';
    if (c == u'\u2018' || c == u'\u2019') c = u'\'';
  }
  return text;
}

PageTruth::PageTruth(const drawn::Drawing& drawing)
    : drawing_(drawing),
      width_(drawing.bw.width),
      height_(drawing.bw.height),
      owners_(static_cast<std::size_t>(width_) * static_cast<std::size_t>(height_)) {
  // Owners are 16-bit numbers from 1 on, with 0 for none, so at most 65534 letters are let in.
  if (drawing.letters.size() >= 0xffff) throw std::runtime_error("a page with too many letters");
  for (std::size_t i = 0; i < drawing.letters.size(); ++i) {
    const drawn::Letter& letter = drawing.letters[i];
    const u8* bits = drawing.letter_bits.data() + letter.bits;
    // Rows of a letter's bits start on whole bytes, with the leftmost pixel in the highest bit: a
    // box 10 wide takes 2 bytes a row.
    const i32 stride = (letter.box.width() + 7) / 8;
    for (i32 y = letter.box.top; y < letter.box.bottom; ++y, bits += stride)
      for (i32 x = letter.box.left; x < letter.box.right; ++x) {
        const i32 at = x - letter.box.left;
        const bool is_inside = x >= 0 && y >= 0 && x < width_ && y < height_;
        // Parts of a box beyond the page are passed over. Where two letters share a pixel, the
        // later one gets it.
        if (is_inside && bits[at / 8] & 0x80 >> at % 8) owners_[y * width_ + x] = static_cast<u16>(i + 1);
      }
  }
  // Print swells: the pixels around a letter are its own, too.
  constexpr i32 SWELLING = 2;
  for (i32 round = 0; round < SWELLING; ++round) {
    // Neighbours are read from a copy, so a letter grows by one pixel a round. Read in place, it
    // would run on to the right and down within one pass.
    const std::vector<u16> before = owners_;
    for (i32 y = 1; y + 1 < height_; ++y)
      for (i32 x = 1; x + 1 < width_; ++x) {
        const std::size_t at = static_cast<std::size_t>(y * width_ + x), line = static_cast<std::size_t>(width_);
        // Only pixels without an owner are taken; between two letters the higher number wins.
        if (before[at] == 0)
          owners_[at] = std::max({before[at - 1], before[at + 1], before[at - line], before[at + line]});
      }
  }
}

PageTruth::Ink PageTruth::ink_of(const LETTER_REC& letter) const {
  constexpr i32 TRACE = 12;  // steps, or a twelfth of all
  static const DLIST<CLUMP> ANY_LIST;
  std::map<i32, i32> steps;
  i32 all = 0;
  I2BOX box;
  for (const CLUMP* clump : LETTER_CLUMPS(letter, ANY_LIST)) {
    box |= clump->box;
    for (const POLY_STEP* outline : clump->outlines)
      for_each_step(*outline, [&](i32 x, i32 y, int code) {
        const I2COORD pixel = inked_pixel(x, y, code);
        if (pixel.x < 0 || pixel.y < 0 || pixel.x >= width_ || pixel.y >= height_) return;
        // Steps on pixels without an owner count here too, so dirt lowers the share of each
        // letter.
        ++all;
        if (const u16 owner = owners_[pixel.y * width_ + pixel.x]) ++steps[owner - 1];
      });
  }
  Ink ink{.is_whole = true};
  for (const auto& [number, count] : steps) {
    const drawn::Letter& drawn = drawing_.letters[number];
    const i32 around = 2 * (drawn.box.width() + drawn.box.height());
    // A letter of 3 by 3 has 12 around it and needs 6 steps; from 24 around on, 12 are needed. It
    // must also have a twelfth of all: 20 steps of 240 are enough, 19 are not.
    if (count < std::min(TRACE, around / 2) || count * TRACE < all) continue;
    ink.letters.push_back(number);
    constexpr i32 LOST = 2;  // pixels that cleaning and cutting may take
    ink.is_whole &= box.x0 <= drawn.box.left + LOST && box.x1 >= drawn.box.right - LOST &&
                    box.y0 <= drawn.box.top + LOST && box.y1 >= drawn.box.bottom - LOST;
  }
  // With no letter found nothing has cleared the flag, and dirt would pass as whole.
  ink.is_whole &= !ink.letters.empty();
  return ink;
}

PageTruth::Ink PageTruth::ink_of(const WORD_CHOICE& reading) const {
  Ink all{.is_whole = true};
  for (const WORD_ENTRY& entry : reading.entries) {
    if (!entry.letter) continue;
    const Ink ink = ink_of(*entry.letter);
    all.letters.insert(all.letters.end(), ink.letters.begin(), ink.letters.end());
  }
  std::ranges::sort(all.letters);
  // A drawn letter that was cut into two entries comes up twice and is kept once. `unique` drops
  // only neighbours, hence the sorting.
  const auto repeated = std::ranges::unique(all.letters);
  all.letters.erase(repeated.begin(), repeated.end());
  return all;
}

std::u16string PageTruth::text_of(const Ink& ink) const {
  std::u16string text;
  if (ink.is_whole)
    for (const i32 number : ink.letters) text += static_cast<char16_t>(drawing_.letters[number].character);
  return with_plain_quotes(std::move(text));
}

}  // namespace zenk::train
