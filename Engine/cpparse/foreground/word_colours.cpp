/*
 * Reads the colours of a word or cell from an indexed image, through one-bit masks of its ink. For
 * a word, the ring around its box tells whether letters are light on dark. Masks of the ink and of
 * the surroundings are then cut, and the pixels they select are counted by palette index. The
 * ground comes first, because the choice of ink pixels, the correction of thin strokes and the
 * test for black all lean on it. A cell gets the colour of what its letters and pictures leave
 * free. Where too few pixels are found, the colours stay as they were.
 */
#include "Engine/cpparse/foreground/word_colours.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <vector>

#include "Engine/cpparse/foreground/colour_groups.h"
#include "Engine/cpparse/palettes/palette_builder.h"
#include "host/image/image_ops.h"
#include "thresholds/colour_thresholds.h"

namespace zenk {

namespace {

constexpr i32 AROUND = 4;  // pixels beside a word in which its ground shows

// A histogram that fails counts as no ink, so callers see 0 and no error.
u32 count_ink(const CImage& image, const tagRECT* area = nullptr) {
  u32 counts[2] = {};
  return ImageHistogram(image, area, counts) == ERR_OK ? counts[1] : 0;
}

// Indices of the pixels that a mask selects.
struct Counted {
  COLOUR_COUNTS counts{};
  u32 all = 0;
};

// The mask must have been cut at `box`: its pixel (0, 0) is looked up at the box's left top
// corner. With `of_ink` false the clear bits are counted, which is how the ground is read from a
// mask of ink.
Counted count_colours(const CForeground& foreground, const CImage& mask, const tagRECT& box, bool of_ink) {
  const u8 flip = of_ink ? 0 : 0xff;
  Counted counted;
  for (i32 y = 0; y < mask.height; ++y) {
    const u8* row = mask.row(y);
    for (i32 x = 0; x < mask.width; ++x) {
      // The leftmost pixel is the highest bit: x = 10 is found in byte 1, shifted right by 5.
      if (!((row[x / 8] ^ flip) >> (7 - x % 8) & 1)) continue;
      ++counted.counts[foreground.index_at(box.left + x, box.top + y)];
      ++counted.all;
    }
  }
  return counted;
}

// The third of the pixels that differ most from the ground: the middle of strokes that are thinner than a scan can
// show.
Counted strongest_third(const Counted& ink, const PALETTE& palette, RGB8 ground) {
  // Takes whole palette entries, farthest from the ground first, until a third is reached, so the
  // result can be more. Of 90 pixels in entries of 20, 25 and 45 it takes the first two, 45
  // pixels. If there is any ink, at least one entry is taken, and the mean can be computed from
  // it.
  std::vector<std::pair<i32, std::size_t>> entries;
  for (std::size_t i = 0; i < palette.size(); ++i)
    if (ink.counts[i] > 0) entries.emplace_back(red_mean_distance(palette[i], ground), i);
  std::ranges::sort(entries, std::greater());
  Counted third;
  for (const auto& [distance, i] : entries) {
    if (3 * third.all >= ink.all) break;
    third.counts[i] = ink.counts[i], third.all += ink.counts[i];
  }
  return third;
}

struct Dominant {
  RGB8 colour;
  bool is_one = false;  // nearly all pixels have it
};

// Needs at least one counted pixel, since the mean divides by their number. Of 200 pixels, 170
// with one index give that palette entry itself, while 160 are not above four fifths and give the
// mean of all. With 125 pixels or fewer the mean is taken in any case.
Dominant dominant_colour(const Counted& counted, const PALETTE& palette) {
  constexpr u32 ENOUGH = 125;
  const auto most = std::ranges::max_element(counted.counts);
  if (counted.all > ENOUGH && *most > 0.8 * counted.all) return {palette[most - counted.counts.begin()], true};
  u64 r = 0, g = 0, b = 0;
  for (std::size_t i = 0; i < palette.size(); ++i) {
    const u64 n = counted.counts[i];
    r += n * palette[i].r, g += n * palette[i].g, b += n * palette[i].b;
  }
  return {{static_cast<u8>(r / counted.all), static_cast<u8>(g / counted.all), static_cast<u8>(b / counted.all)},
          false};
}

// Thin strokes are mixed with their ground wherever they are. How much ink is in the mixture, their thickness tells.
RGB8 without_ground(const PrintedItem& item, bool textual_pdf) {
  struct Share {
    f64 base, thin, least;
  };
  constexpr i32 LEAST_THICKNESS = 30;
  const Share share = textual_pdf ? Share{1.2, 15, 0.85} : Share{1.375, 30, 0.75};
  // At thickness 60 in a scan the share is 1.375 - 30 / 60 = 0.875. A mixed tone of 100 on a
  // ground of 240 then becomes (100 - 240 * 0.125) / 0.875 = 80. From thickness 80 on the share is
  // 1 and nothing changes. The lower bound keeps hairlines from being pushed too far.
  const f64 ink = std::clamp(share.base - share.thin / std::max(item.thickness, LEAST_THICKNESS), share.least, 1.0);
  const auto pure = [ink](u8 mixed, u8 ground) {
    return static_cast<u8>(std::clamp((mixed - ground * (1 - ink)) / ink, 0.0, 255.0));
  };
  return {pure(item.text.r, item.ground.r), pure(item.text.g, item.ground.g), pure(item.text.b, item.ground.b)};
}

// What the ink takes from its ground, wherever the scan has smeared it to: packed colours are softer than letters of a
// coarse scan. `ink` counts its pixels.
RGB8 colour_of_smeared_ink(const CForeground& foreground, const CImage& surroundings, const tagRECT& area, u32 ink) {
  struct Sum {
    f64 r = 0, g = 0, b = 0, n = 0;
    void add(RGB8 c) { r += c.r, g += c.g, b += c.b, ++n; }
  };
  // Clear pixels give the mean tone of the paper; whatever the whole area has more or less than
  // that is put down to the ink. With 100 pixels, paper at 200, a sum of 17000 and 20 ink pixels,
  // the ink is 200 + (17000 - 20000) / 20 = 50. At least one clear pixel and one ink pixel are
  // needed, as both numbers divide.
  Sum ground, all;
  for (i32 y = 0; y < surroundings.height; ++y)
    for (i32 x = 0; x < surroundings.width; ++x) {
      const RGB8 colour = foreground.colour_at(area.left + x, area.top + y);
      all.add(colour);
      if (!(surroundings.row(y)[x / 8] >> (7 - x % 8) & 1)) ground.add(colour);
    }
  const auto pure = [&](f64 of_ground, f64 of_all) {
    const f64 paper = of_ground / ground.n;
    return static_cast<u8>(std::clamp(paper + (of_all - paper * all.n) / ink, 0.0, 255.0));
  };
  return {pure(ground.r, all.r), pure(ground.g, all.g), pure(ground.b, all.b)};
}

// Ink that leaves paper as dark as black does, and in the paper's own tone: old print is pale.
bool is_black_on_paper(RGB8 text, RGB8 ground) {
  constexpr i32 MOST_CHROMA = 40, DARK = 100;
  const RGB8 c = as_on_white(text, ground);
  return luminance(ground) > luminance(text) && chroma(c) <= MOST_CHROMA && luminance(c) <= DARK;
}

// Ink of the area, as dark pixels also where it is lighter than its ground.
bool cut_mask(const CForeground& foreground, const tagRECT& area, bool is_inverse, CImage& mask) {
  // After the inversion set bits are ink in both cases, so the counting, dilating and eroding that
  // follow need not know about it.
  if (!foreground.ink.GetImageArea(mask, &area, nullptr, 0)) return false;
  if (is_inverse) mask.InvertRect(nullptr);
  return true;
}

// Below 31 clear pixels `item.ground` is left alone, so it may be used only after a look at
// `has_ground`.
void find_ground(const CForeground& foreground, const CImage& surroundings, const tagRECT& area, PrintedItem& item) {
  constexpr u32 ENOUGH = 31;
  const Counted ground = count_colours(foreground, surroundings, area, false);
  item.has_ground = ground.all >= ENOUGH;
  if (item.has_ground) item.ground = dominant_colour(ground, foreground.colours.palette()).colour;
}

}  // namespace

// Looks only at the ring outside the box. A box of 10 by 10 away from the edges has a ring of 96
// pixels: more than 72 dark ones give -1, fewer than 24 give 1. A box that fills the image has no
// ring, and both tests fail, which gives 0.
i32 letter_inversion(const CImage& ink, const tagRECT& box) {
  constexpr i32 RING = 2;  // pixels
  const tagRECT outer =
      intersection({box.left - RING, box.top - RING, box.right + RING, box.bottom + RING}, ink.bounds());
  const tagRECT inner = intersection(box, ink.bounds());
  if (inner.is_empty()) return 0;
  const u32 all = static_cast<u32>(outer.width() * outer.height() - inner.width() * inner.height());
  const u32 dark = count_ink(ink, &outer) - count_ink(ink, &inner);
  return 4 * dark > 3 * all ? -1 : 4 * dark < all ? 1 : 0;
}

void find_item_colours(const CForeground& foreground, PrintedItem& item) {
  constexpr i32 LEAST_WIDTH = 9, WORTH_ERODING = 30, THICK = 80;
  const tagRECT box = intersection(item.box, foreground.ink.bounds());
  // The margin is there so that clear pixels remain around the ink after it has been dilated.
  const tagRECT around = intersection({box.left - AROUND, box.top - AROUND, box.right + AROUND, box.bottom + AROUND},
                                      foreground.ink.bounds());
  if (box.is_empty()) return;
  // An undecided ring keeps the mark that the item came with.
  if (const i32 inversion = letter_inversion(foreground.ink, box); inversion != 0) item.is_inverse = inversion < 0;
  CImage ink, surroundings;
  if (!cut_mask(foreground, box, item.is_inverse, ink) || !cut_mask(foreground, around, item.is_inverse, surroundings))
    return;
  if (!foreground.text_on_graphics) {
    // Pixels next to a letter are mixtures of ink and paper; widening the ink keeps them out of
    // the ground.
    ImgDilatation4(surroundings);
    ImgDilatation4(surroundings);
  }
  find_ground(foreground, surroundings, around, item);
  // Counted before erosion, since both the thickness and the smeared colour refer to the full ink.
  const u32 ink_pixels = count_ink(ink);

  if (ink.width >= LEAST_WIDTH && foreground_thickness && !foreground.text_on_graphics) {
    CImage eroded = ink;
    for (i32 i = 0; i < foreground.enlarged; ++i) ImgErosion4(eroded);
    // Thickness is the percentage of ink that outlives the erosion: 70 of 200 pixels give 35. That
    // is above 30, so the colour is then read from the cores of the strokes alone. At 30 or less
    // too little would be left, and the full mask stays.
    item.thickness = ink_pixels > 0 ? static_cast<i32>(100 * u64{count_ink(eroded)} / ink_pixels) : 0;
    if (item.thickness > WORTH_ERODING) ink = std::move(eroded);
  }
  Counted text = count_colours(foreground, ink, box, true);
  if (text.all == 0) return;
  // Thin strokes have no clean core, so the pixels least like the ground stand for them.
  if (item.thickness <= WORTH_ERODING && item.has_ground)
    text = strongest_third(text, foreground.colours.palette(), item.ground);
  const Dominant found = dominant_colour(text, foreground.colours.palette());
  item.text = found.colour, item.text_dominant = found.is_one;
  if (foreground_correctcolor && foreground_thickness && !foreground.text_on_graphics && item.has_ground &&
      item.thickness < THICK)
    item.text = without_ground(item, foreground.textual_pdf);
  if (!item.has_ground) return;
  if (foreground.enlarged > 1) item.smeared = colour_of_smeared_ink(foreground, surroundings, around, ink_pixels);
  // Must come after the correction, which can darken a pale tone enough to pass for black.
  if (is_black_on_paper(item.text, item.ground)) item.text = {};
}

void find_cell_colour(const CForeground& foreground, std::span<const tagRECT> objects, PrintedItem& cell) {
  const tagRECT box = intersection(cell.box, foreground.ink.bounds());
  CImage surroundings;
  if (box.is_empty() || !cut_mask(foreground, box, false, surroundings)) return;
  // In a dark cell the ink is what lies around the letters.
  if (2 * count_ink(surroundings) > static_cast<u32>(box.width() * box.height())) surroundings.InvertRect(nullptr);
  ImgDilatation4(surroundings);
  ImgDilatation4(surroundings);
  // Pictures are marked as ink so that their pixels do not count as ground. This is done after
  // dilating, so they cover just their own area. The rectangles are moved from page to mask
  // coordinates, as the mask starts at the cell's corner.
  for (const tagRECT& object : objects) {
    const tagRECT common = intersection(object, box);
    if (common.is_empty()) continue;
    const tagRECT in_mask{common.left - box.left, common.top - box.top, common.right - box.left,
                          common.bottom - box.top};
    surroundings.SetRect(&in_mask);
  }
  const Counted ground = count_colours(foreground, surroundings, box, false);
  // Unlike for words, a single clear pixel is enough here; with none the cell keeps its colour.
  cell.has_ground = ground.all > 0;
  if (!cell.has_ground) return;
  const Dominant found = dominant_colour(ground, foreground.colours.palette());
  cell.text = found.colour, cell.text_dominant = found.is_one;
}

}  // namespace zenk
