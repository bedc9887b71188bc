/*
 * Parts print from the dots around it in three ways, by how the dots lie. For a regular screen,
 * samples are compared with their own shifted surroundings to find the steps that lead from dot to
 * dot; then the pixels at those steps vote on whether a pixel of ink is a dot, and dots that lie
 * between print are given back to it. For dots without such steps, openings are made just large
 * enough to wipe out the samples, and what survives them in the area is print. For very fine dots,
 * greys are blurred until one threshold parts ground from ink. Steps and dot length have to be
 * found before the screen is treated, as they are its input.
 */
#include "host/scan/print_on_dots.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <cstring>
#include <new>
#include <numeric>

#include "host/base/bit_rows.h"
#include "host/image/grey_smoothing.h"
#include "host/image/image_depth.h"
#include "host/image/image_ops.h"
#include "host/image/leptonica_bridge.h"

namespace zenk {
namespace {

constexpr i32 FURTHEST = 32, NEAREST_STEP = 6;  // pixels of a step; letters are like themselves over shorter ones
constexpr i32 LONGEST_DOT = 16;                 // pixels

// --- Steps ---

struct Trial {
  ScreenStep step;
  // Summed over all rows compared, so trials can be ranked against each other only when they were
  // counted on the same samples.
  i32 differences = 0;  // pixels
};

// Samples from whose every pixel all steps stay on the page; a few are enough.
std::vector<tagRECT> inner_samples(const CImage& image, const std::vector<tagRECT>& samples) {
  constexpr std::size_t ENOUGH = 10;
  std::vector<tagRECT> inner;
  for (const tagRECT& box : samples)
    if (box.left >= FURTHEST && box.top >= FURTHEST && box.right + FURTHEST <= image.width &&
        box.bottom + FURTHEST <= image.height)
      inner.push_back(box);
  const std::size_t count = std::min(inner.size(), ENOUGH);
  // Picks samples spread evenly over the list: of 25, those at 0, 2, 5, 7, 10 and so on. The index
  // read is at least i, so no entry is overwritten before it is needed.
  for (std::size_t i = 0; i < count; ++i) inner[i] = inner[inner.size() * i / count];
  inner.resize(count);
  return inner;
}

// Every second row of a sample is compared with the rows below, shifted by all distances.
void count_differences(const CImage& image, const std::vector<tagRECT>& samples, std::vector<Trial>& trials) {
  for (const tagRECT& box : samples) {
    const i32 width = std::min(box.width(), 64);
    const u64 inside = leading_ones(width);
    for (i32 y = box.top; y < box.bottom; y += 2) {
      u64 here, there[3] = {};
      read_bits(image.row(y), box.left, width, &here);
      i32 row = -1;
      for (Trial& trial : trials) {
        // Trials with the same y that follow each other share one read of the row below. Another
        // order gives the same counts, but costs more reads.
        if (trial.step.y != row) {
          row = trial.step.y;
          read_bits(image.row(y + row), box.left - FURTHEST, width + 2 * FURTHEST, there);
        }
        const i32 shift = trial.step.x + FURTHEST, word = shift / 64, bits = shift % 64;
        // `there` begins FURTHEST pixels left of the sample, so a step of x = 0 has a shift of 32
        // and takes the low half of one word and the high half of the next. Whole words are a case
        // of their own, since shifting a u64 by 64 is undefined.
        const u64 shifted = bits ? there[word] << bits | there[word + 1] >> (64 - bits) : there[word];
        trial.differences += count_ink((here ^ shifted) & inside);
      }
    }
  }
}

}  // namespace

std::vector<ScreenStep> find_screen_steps(const CImage& image, const std::vector<tagRECT>& samples,
                                          const std::vector<ScreenStep>& known) {
  constexpr std::size_t STEPS = 14, FEW_TRIALS = 100;
  std::vector<Trial> trials;
  // Half of the plane is enough, because a step and its opposite compare the same pairs of pixels.
  // In row 0 this leaves only the steps to the right.
  for (i32 y = 0; y <= FURTHEST; ++y)
    for (i32 x = y == 0 ? 1 : -FURTHEST; x <= FURTHEST; ++x)
      if (x * x + y * y >= NEAREST_STEP * NEAREST_STEP) trials.push_back({{x, y}});
  const std::vector<tagRECT> inner = inner_samples(image, samples);
  if (inner.empty()) return {};
  // Most steps lead anywhere.
  const auto are_better = [](const std::vector<Trial>& steps, std::vector<Trial> others) {
    // The median stands for a step that leads nowhere in particular. If it is 1000, each step has
    // to stay below 600 differences. Blank samples give a median of 0, which nothing is below, so
    // they yield no steps. `others` is a copy because nth_element reorders it.
    const auto middle = others.begin() + static_cast<std::ptrdiff_t>(others.size() / 2);
    std::ranges::nth_element(others, middle, {}, &Trial::differences);
    const i32 few = middle->differences * 3 / 5;
    return std::ranges::all_of(steps, [few](const Trial& trial) { return trial.differences < few; });
  };
  if (!known.empty()) {
    std::vector<Trial> known_trials, others;
    for (const ScreenStep& step : known) known_trials.push_back({step});
    // Takes trials evenly from the whole range, as a cheap estimate of the median. The full count
    // below is made only when the known steps fail against it.
    for (std::size_t i = 0; i < FEW_TRIALS; ++i) others.push_back(trials[trials.size() * i / FEW_TRIALS]);
    count_differences(image, inner, known_trials);
    count_differences(image, inner, others);
    if (are_better(known_trials, others)) return known;
  }
  count_differences(image, inner, trials);
  std::ranges::stable_sort(trials, {}, &Trial::differences);
  std::vector<Trial> best;
  for (const Trial& trial : trials) {
    // The neighbours of a good step are nearly as good, as dots overlap themselves when moved by
    // one pixel. Without this test they would take up the places of other steps.
    const bool is_new = std::ranges::none_of(best, [&](const Trial& b) {
      return std::abs(b.step.x - trial.step.x) <= 1 && std::abs(b.step.y - trial.step.y) <= 1;
    });
    if (is_new) best.push_back(trial);
    if (best.size() == STEPS) break;
  }
  if (!are_better(best, trials)) return {};
  std::vector<ScreenStep> steps;
  for (const Trial& trial : best) steps.push_back(trial.step);
  return steps;
}

i32 measure_dot_length(const CImage& image, const std::vector<tagRECT>& samples) {
  std::array<i32, 65> runs{};
  i32 count = 0;
  for (const tagRECT& box : samples)
    for (i32 y = box.top; y < box.bottom; ++y) {
      u64 row;
      read_bits(image.row(y), box.left, std::min(box.width(), 64), &row);
      for_each_run(&row, 1, [&](i32 from, i32 to) {
        ++runs[to - from], ++count;
        return true;
      });
    }
  i32 length = 1;
  // `longer` is the number of runs that exceed `length`, which grows until they are at most a
  // 20th. With 100 runs, of which 10, 30, 50, 8 and 2 have lengths 1 to 5, it falls from 90 to 60,
  // 10 and 2, and the result is 4. Without runs the result is 1.
  for (i32 longer = count - runs[0] - runs[1]; length < 64 && longer > count / 20;) longer -= runs[++length];
  return length;
}

// --- Screens ---

namespace {

// Bytes for pixels, eight to a word, so that no sum of them runs over.
enum VOTE : u8 { FOR_PAPER, NO_VOTE, FOR_DOT };
enum PIXEL : u8 { PAPER, PRINT, ON_DOT };
constexpr u64 ONES = 0x0101010101010101;

// Eight pixels as bytes of 0 and 1, in the order of memory.
constexpr std::array<u64, 256> SPREAD = [] {
  std::array<u64, 256> spread{};
  // The highest bit, which is the leftmost pixel, goes to the lowest byte, which is first in
  // memory on a little-endian machine: 0x80 becomes 1, and 0x01 becomes 1 << 56.
  for (std::size_t bits = 0; bits < 256; ++bits)
    for (std::size_t i = 0; i < 8; ++i) spread[bits] |= static_cast<u64>(bits >> (7 - i) & 1) << (8 * i);
  return spread;
}();

u64 load_pixels(const u8* p) {
  u64 pixels;
  std::memcpy(&pixels, p, 8);
  return pixels;
}

// A band of rows, with a margin all around that steps may lead into.
class Band {
 public:
  Band(const CImage& area, const CImage& solid, const CImage& screen, const std::vector<ScreenStep>& steps, i32 reach)
      : area_(area),
        solid_(solid),
        screen_(screen),
        steps_(steps),
        reach_(reach),
        bytes_((area.width + 7) / 8),
        stride_(bytes_ * 8 + 2 * MARGIN),
        votes_(static_cast<std::size_t>(stride_ * (ROWS + 2 * MARGIN))),
        pixels_(votes_.size()),
        settled_(votes_.size()) {}

  void keep_print(CImage& print, bool (*stopped)()) {
    // Each pass needs more rows than the next one: votes are read for the whole margin, counted
    // for one row beyond the reach, since doubting looks at neighbours, and settled as far as the
    // reach, since writing looks that far for print. After a stop the remaining rows of `print`
    // are not written.
    for (i32 top = 0; top < area_.height; top += ROWS) {
      if (stopped && stopped()) return;
      const i32 rows = std::min(ROWS, area_.height - top);
      for (i32 y = -MARGIN; y < rows + MARGIN; ++y) read_votes(top + y, votes_.data() + at(0, y));
      for (i32 y = -reach_ - 1; y < rows + reach_ + 1; ++y) count_votes(top + y, y);
      for (i32 y = -reach_; y < rows + reach_; ++y) doubt_lone_print(y);
      for (i32 y = 0; y < rows; ++y) write_print(settled_.data() + at(0, y), print.row(top + y));
    }
  }

 private:
  // Counting goes up to LONGEST_DOT + 1 rows beyond the band, and a step leads FURTHEST further. A
  // longer reach or step would leave the buffers.
  static constexpr i32 ROWS = 64, MARGIN = FURTHEST + LONGEST_DOT + 1;

  std::size_t at(i32 x, i32 y) const { return static_cast<std::size_t>((y + MARGIN) * stride_ + MARGIN + x); }

  void read_votes(i32 y, u8* to) const {
    std::fill_n(to - MARGIN, stride_, u8{NO_VOTE});
    if (y < 0 || y >= area_.height) return;
    const u8 *ink = area_.row(y), *solid = solid_.row(y), *screen = screen_.row(y);
    for (i32 i = 0; i < bytes_; ++i) {
      // Only pixels within the screen and outside solid print may vote; strokes would otherwise
      // pass for dots.
      const u32 voters = screen[i] & ~solid[i];
      // Gives 1 without a vote, 1 + 2 - 1 = 2 for ink and 1 - 1 = 0 for paper. No byte falls below
      // 0, so none borrows from the next.
      const u64 votes = ONES + 2 * SPREAD[ink[i] & voters] - SPREAD[voters];
      std::memcpy(to + 8 * i, &votes, 8);
    }
  }

  // Ink is on a dot where most steps lead to ink.
  void count_votes(i32 area_y, i32 y) {
    // Every step is followed both ways, so n steps give 2n votes, which add up to 2n when they are
    // undecided. Starting at 127 - 2n, a byte reaches 128, and so its top bit, only when dots
    // outvote paper. With 14 steps it starts at 99 and ends at 155 at most, so nothing carries
    // into the next byte.
    const u64 half = ONES * (127 - 2 * steps_.size());
    std::fill_n(pixels_.data() + at(-MARGIN, y), stride_, u8{PAPER});
    if (area_y < 0 || area_y >= area_.height) return;
    for (i32 x = 0; x < bytes_ * 8; x += 8) {
      const u8* const votes = votes_.data() + at(x, y);
      const u64 ink = SPREAD[area_.row(area_y)[x / 8]];
      u64 pixels = ink;
      if (ink) {
        u64 sums = half;
        for (const ScreenStep& step : steps_) {
          const std::ptrdiff_t away = std::ptrdiff_t{step.y} * stride_ + step.x;
          sums += load_pixels(votes + away) + load_pixels(votes - away);
        }
        // Adds 1 to ink that was outvoted, which turns PRINT into ON_DOT. Ties remain PRINT, and
        // so does solid print, whatever the votes.
        pixels += sums >> 7 & ink & ~SPREAD[solid_.row(area_y)[x / 8]];
      }
      std::memcpy(pixels_.data() + at(x, y), &pixels, 8);
    }
  }

  // The edges of dots are not all alike: a pixel of print that has no other beside it may be on a dot as well.
  void doubt_lone_print(i32 y) {
    for (i32 x = -LONGEST_DOT; x < bytes_ * 8 + LONGEST_DOT; x += 8) {
      const u8* const from = pixels_.data() + at(x, y);
      u64 pixels = load_pixels(from);
      // PRINT is the only value with its lowest bit set, so this mask picks it out of the eight
      // bytes, and `beside` is tested by the same bit.
      if (const u64 print = pixels & ONES) {
        const u64 beside = load_pixels(from - 1) | load_pixels(from + 1) | load_pixels(from - stride_ - 1) |
                           load_pixels(from - stride_) | load_pixels(from - stride_ + 1) |
                           load_pixels(from + stride_ - 1) | load_pixels(from + stride_) |
                           load_pixels(from + stride_ + 1);
        pixels += print & ~beside;
      }
      // Goes to a second buffer, so that a pixel doubted here still counts as print for its
      // neighbours, and the result does not depend on the order.
      std::memcpy(settled_.data() + at(x, y), &pixels, 8);
    }
  }

  void write_print(const u8* pixels, u8* to) const {
    for (i32 i = 0; i < bytes_; ++i, pixels += 8) {
      if (!load_pixels(pixels)) continue;
      u32 bits = 0;
      for (i32 x = 0; x < 8; ++x)
        bits = bits << 1 | (pixels[x] == PRINT || (pixels[x] == ON_DOT && lies_in_print(pixels + x)));
      to[i] = static_cast<u8>(bits);
    }
  }

  // Whether there is print on both sides, along a row, a column or a diagonal.
  bool lies_in_print(const u8* pixel) const {
    // A diagonal step is about 1.4 pixels long, so two thirds of the steps cover nearly the same
    // distance: 6 instead of 9.
    const i32 diagonal_reach = std::max(reach_ * 2 / 3, 1);
    const struct {
      i32 step, reach;
    } directions[] = {{1, reach_}, {stride_, reach_}, {stride_ + 1, diagonal_reach}, {stride_ - 1, diagonal_reach}};
    for (const auto& [step, reach] : directions) {
      const auto first_known = [&, length = reach](i32 direction) {
        // Walks over pixels on dots to the first one that is print or paper. Paper, or nothing but
        // dots within the reach, counts against print.
        for (i32 i = 1; i <= length; ++i)
          if (const u8 found = pixel[i * direction]; found != ON_DOT) return found;
        return u8{PAPER};
      };
      if (first_known(step) == PRINT && first_known(-step) == PRINT) return true;
    }
    return false;
  }

  const CImage &area_, &solid_, &screen_;
  const std::vector<ScreenStep>& steps_;
  // Members are initialized in the order of declaration: `stride_` needs `bytes_`, and the buffers
  // below need `stride_`.
  const i32 reach_, bytes_, stride_;
  std::vector<u8> votes_;             // VOTE
  std::vector<u8> pixels_, settled_;  // PIXEL
};

}  // namespace

void keep_print_on_screen(CImage& area, const CImage& screen, const std::vector<ScreenStep>& steps, i32 dot_length,
                          bool (*stopped)()) {
  const PixPtr pix = to_pix(area);
  CImage solid, print;
  if (!pix || !from_pix(checked(pixOpenBrick(nullptr, pix.get(), dot_length + 2, dot_length + 2)).get(), solid) ||
      !print.Create(area.width, area.height, area.x_res, area.y_res, 1))
    throw std::bad_alloc();
  // `solid` holds what a square two pixels larger than a dot fits into. The reach is capped
  // because the margin of a band allows for no more. After a stop the unfinished print still
  // replaces `area`.
  Band(area, solid, screen, steps, std::min(dot_length, LONGEST_DOT)).keep_print(print, stopped);
  DespecklePepperSalt(print, nullptr, 1, std::max(area.x_res / 150, 1));
  area = std::move(print);
}

// --- Dithers ---

namespace {

constexpr i32 DIRECTIONS = 4;  // across, down, and both diagonals

// What can be covered with lines of a length.
PixPtr lines_in(PIX* pix, i32 direction, i32 length) {
  if (direction == 0) return checked(pixOpenBrick(nullptr, pix, length, 1));
  if (direction == 1) return checked(pixOpenBrick(nullptr, pix, 1, length));
  SEL* sel = selCreate(length, length, nullptr);
  if (!sel) throw std::bad_alloc();
  selSetOrigin(sel, length / 2, length / 2);
  // Only the diagonal is set to hits; the other elements remain "don't care", so ink beside the
  // line has no influence.
  for (i32 i = 0; i < length; ++i) selSetElement(sel, i, direction == 2 ? i : length - 1 - i, SEL_HIT);
  PIX* const lines = pixOpen(nullptr, pix, sel);
  selDestroy(&sel);
  return checked(lines);
}

i32 ink_of(const PixPtr& pix) {
  l_int32 count = 0;
  pixCountPixels(pix.get(), &count, nullptr);
  return count;
}

// The samples side by side.
PixPtr row_of(const CImage& page, const std::vector<tagRECT>& samples) {
  constexpr std::size_t ENOUGH = 64;
  constexpr i32 GAP = 1;
  // Takes the size from the first sample, so there must be at least one, and the others have to be
  // as large.
  const i32 side = samples[0].width(), count = static_cast<i32>(std::min(samples.size(), ENOUGH));
  // The empty column after each sample keeps lines from running on into the next one.
  PixPtr row = checked(pixCreate((side + GAP) * count, side, 1));
  for (i32 i = 0; i < count; ++i) {
    const PixPtr piece =
        to_pix(page, &samples[samples.size() * static_cast<std::size_t>(i) / static_cast<std::size_t>(count)]);
    if (!piece) throw std::bad_alloc();
    pixRasterop(row.get(), i * (side + GAP), 0, side, side, PIX_SRC, piece.get(), 0, 0);
  }
  return row;
}

}  // namespace

void keep_print_on_dither(CImage& area, const CImage& page, const std::vector<tagRECT>& samples, bool (*stopped)()) {
  constexpr i32 FEW = 250;                          // one 250th of the ink
  const i32 longer = std::max(area.x_res / 60, 2);  // so that a dot beside a stroke makes no line with it
  const PixPtr dots = row_of(page, samples);
  const i32 few = std::max(ink_of(dots) / FEW, 1), longest = samples[0].width() * 2 / 3;
  // Grows until an opening leaves at most `few` pixels of the samples. If 5000 pixels of ink
  // shrink to 900 with a square of 2 and to 15 with 3, `few` is 20 and the square is 3.
  i32 square = 2;
  while (square < longest && ink_of(checked(pixOpenBrick(nullptr, dots.get(), square, square))) > few) ++square;
  const PixPtr pix = to_pix(area);
  if (!pix) throw std::bad_alloc();
  const PixPtr print = checked(pixOpenBrick(nullptr, pix.get(), square, square));
  for (i32 direction = 0; direction < DIRECTIONS; ++direction) {
    // `area` is replaced only at the end, so a stop leaves it as it was.
    if (stopped && stopped()) return;
    i32 length = 2;
    while (length < longest && ink_of(lines_in(dots.get(), direction, length)) > few) ++length;
    // Adds what holds a line in this direction, so a thin stroke that no square fits into needs
    // only one direction to be kept. At 300 dpi the line is 5 pixels longer than the length found
    // in the samples.
    pixOr(print.get(), print.get(), lines_in(pix.get(), direction, length + longer).get());
  }
  if (!from_pix(print.get(), area)) throw std::bad_alloc();
}

// --- Fine screens ---

namespace {

using GREY_COUNTS = std::array<i64, 256>;

void count_greys(const CImage& grey, const tagRECT& box, GREY_COUNTS& counts) {
  for (i32 y = box.top; y < box.bottom; ++y)
    for (const u8* pixel = grey.row(y) + box.left; pixel != grey.row(y) + box.right; ++pixel) ++counts[*pixel];
}

// The grey that one in so many pixels is darker than.
i32 dark_grey(const GREY_COUNTS& counts, i64 one_in) {
  // Goes up from black until more than this many pixels are passed. With 100 pixels and one in 30,
  // 3 may be darker: if 2 have grey 40 and 5 have grey 50, the result is 50.
  i64 left = std::accumulate(counts.begin(), counts.end(), i64{0}) / one_in;
  return static_cast<i32>(std::ranges::find_if(counts, [&left](i64 count) { return (left -= count) < 0; }) -
                          counts.begin());
}

}  // namespace

bool cut_print_on_even_grey(CImage grey, const std::vector<tagRECT>& samples, CImage& print) {
  constexpr i32 MOST_BLURS = 4;
  constexpr i32 LEAST_CONTRAST = 60;  // between the ground and the print
  for (i32 blur = 0; blur < MOST_BLURS; ++blur) {
    // Blurs its own copy again in each round, so the blurs add up and the caller's greys stay
    // unchanged.
    if (!blur_grey(grey, grey)) throw std::bad_alloc();
    GREY_COUNTS bare{}, all{};
    for (const tagRECT& box : samples) count_greys(grey, box, bare);
    count_greys(grey, grey.bounds(), all);
    const i32 ground = dark_grey(bare, 2), darkest_dot = dark_grey(bare, 30), ink = dark_grey(all, 100);
    if (ground - ink < LEAST_CONTRAST) return false;
    // The dots may depart from the ground by a third of the contrast of the ink at most. With
    // ground 180, dots 150 and ink 60, 90 <= 120 holds and the cut is at 120; dots of 130 give 150
    // and call for another blur.
    if (3 * (ground - darkest_dot) <= ground - ink) return cut_grey(grey, (ground + ink) / 2, print);
  }
  return false;
}

}  // namespace zenk
