/*
 * Takes dirt out of the letters of a region, judging it against the region's own dots and strokes.
 * Statistics come first: they turn full stops, colons, dots of i and plain upright strokes into a
 * usual dot area, a stroke thickness and a measure of noise, which are stored in the region. From
 * these preclassify_clumps derives the largest speck area, and remove_specks_by_dot_size a largest
 * side from a measurement of its own. Both then hand a test to SpeckRemover, which walks the
 * clumps, spares likely punctuation, sets specks aside among the region's reference clumps and has
 * changed letters read again. Heights grow downwards, so a baseline is larger than its x_line.
 */
#include "Engine/blocking/noise/speck_removal.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <functional>
#include <numeric>
#include <utility>
#include <vector>

#include "Core/ocrclass/letters/clump_measures.h"
#include "Core/ocrclass/letters/clump_slant.h"
#include "Core/ocrclass/letters/letter_operations.h"
#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/text_line.h"
#include "Core/ocrclass/records/word_lattice.h"
#include "Engine/blocking/noise/typed_marks.h"
#include "host/base/statistics.h"
#include "host/text/characters.h"
#include "host/text/languages.h"
#include "host/text/letter_shapes.h"

namespace zenk {

namespace {

bool is_letter_or_digit(const CLUMP& clump) {
  return ChrUIsDigit(clump_reading(clump)) || ChrUIsAlpha(clump_reading(clump));
}

// On the baseline, behind a letter and closer to it than to the next one.
bool is_full_stop(const POLY_REGN& region, const CLUMP& clump, const CLUMP& before) {
  // In dot widths. It limits the gap to the letter before where nothing follows; otherwise the two
  // gaps are compared with each other.
  constexpr f64 WIDEST_GAP = 2;
  const I2BOX& box = clump.box;
  const i32 height = box.height(), body = clump.baseline - clump.x_line;
  // The dot must begin above the baseline and end less than its own height above it. Its height
  // lies between a fourteenth and a half of the x-height, both excluded: with a body of 28,
  // heights from 3 to 13 pass.
  if (clump.outlines.empty() || box.y0 >= clump.baseline || box.y1 <= clump.baseline - height || 2 * height >= body ||
      body >= 14 * height || !is_letter_or_digit(before))
    return false;
  const CLUMP* next = region.clumps.get_next(&clump);
  // One space is stepped over, so that a stop at the end of a word is compared with the first
  // letter of the next word.
  if (next && clump_space_kind(*next)) next = region.clumps.get_next(next);
  const i32 gap = box.x0 - before.box.x1;
  if (!next) return static_cast<f32>(gap) < dblmuldbl(WIDEST_GAP, box.width());
  // Two pixels of tolerance favour the letter before: with a gap of 5 before and 4 after, 6 > 5
  // still makes a full stop.
  return next->box.x0 - box.x1 + 2 > gap && is_letter_or_digit(*next);
}

// On the baseline, close behind a letter, with more room on its other side.
bool stands_behind(const POLY_REGN& region, const CLUMP& clump, const CLUMP& before) {
  const I2BOX& box = clump.box;
  const i32 height = box.height(), body = clump.baseline - clump.x_line, gap = box.x0 - before.box.x1;
  // Looser than is_full_stop: there is no least height, but an outline area of 2 is needed and the
  // gap may be at most half the x-height.
  if (clump.outlines.empty() || poly_area_of_text(*clump.outlines.front()) < 2 || box.y0 >= clump.baseline ||
      box.y1 <= clump.baseline - height || 2 * height >= body || 2 * gap > body || !is_letter_or_digit(before))
    return false;
  const CLUMP* next = region.clumps.get_next(&clump);
  // What follows need not be a letter. A clump that starts further left overlaps the mark and says
  // nothing about the room behind it, so it does not count against it.
  return !next || clump_space_kind(*next) || next->box.x0 < box.x0 || next->box.x0 - box.x1 >= gap;
}

// Two dots on top of each other, between the lines of the small letters.
bool is_colon(const CLUMP& clump, i32 least_area) {
  if (clump.outlines.size() != 2) return false;
  const POLY_STEP &a = *clump.outlines[0], &b = *clump.outlines[1];
  const auto is_dot = [&](const POLY_STEP& dot) {
    // Each dot has to reach into the band between x_line and baseline, but need not lie wholly
    // within it.
    return poly_area_of_text(dot) >= least_area && dot.box.y0 < clump.baseline && dot.box.y1 > clump.x_line;
  };
  // A negative vertical overlap is a gap between the dots; a positive horizontal one means that
  // they share columns.
  return a.box.v_overlap(b.box) < 0 && a.box.h_overlap(b.box) > 0 && is_dot(a) && is_dot(b);
}

// --- What the letters say ---

class SpeckStatistics {
 public:
  explicit SpeckStatistics(POLY_REGN& region) : region_(region) {}

  // To be called once per object, as the counts are summed in place. The order matters:
  // set_noisiness needs the summed counts, and dot_area needs both the noisiness and the thickness
  // stored just before it.
  SPECK_COUNTS measure() {
    const CLUMP* before = nullptr;
    for (const CLUMP* clump : region_.clumps) {
      if (clump_space_kind(*clump)) {
        // Forgetting the letter at a space keeps a dot that follows the space from being taken for
        // a full stop or a colon.
        before = nullptr;
        continue;
      }
      look_at(*clump, before);
      before = clump;
    }
    // Counts by exact size become counts up to a size: 5, 3, 1, 0 turn into 5, 8, 9, 9.
    std::partial_sum(std::begin(counts_.up_to), std::end(counts_.up_to), std::begin(counts_.up_to));
    set_noisiness();
    region_.thickness = thickness();
    region_.dot_area = dot_area();
    return counts_;
  }

 private:
  void look_at(const CLUMP& clump, const CLUMP* before) {
    ++counts_.letters;
    for (const POLY_STEP* outline : clump.outlines) large_outlines_ += poly_area_of_text(*outline) > 2;
    // Shows afterwards whether this clump gave a dot. If so, none of its outlines count as small;
    // a dot that add_dot refuses for its area is still counted among them.
    const std::size_t dots_before = dots_.size();
    switch (clump_reading(clump)) {
      case '.':
        if (before && is_full_stop(region_, clump, *before)) add_dot(*clump.outlines.front());
        break;
      case 'i':
        look_at_i(clump);
        break;
      case ':':
        if (before && is_letter_or_digit(*before) && is_colon(clump, 3))
          for (const POLY_STEP* outline : clump.outlines) add_dot(*outline);
        break;
      default:
        add_stroke(clump);
    }
    if (dots_.size() != dots_before) return;
    for (const POLY_STEP* outline : clump.outlines)
      if (const i32 size = std::max(outline->box.width(), outline->box.height()); size >= 1 && size <= 4)
        ++counts_.up_to[size - 1];
  }

  void look_at_i(const CLUMP& clump) {
    const I2BOX& box = clump.box;
    const LETTER_REC* const letter = clump.letters.front();
    const PARTS_ABOVE parts = letter_parts_above(*letter, region_.clumps);
    if (!parts.first) return;
    // Ink by height gives the width of the stroke, raised by 15 percent: an area of 60 over a
    // height of 20 gives 3.45.
    if (box.height() > 0)
      dotted_strokes_.push_back(1.15f / static_cast<f32>(box.height()) * static_cast<f32>(clump_area(clump)));
    const I2BOX& dot = parts.first->box;
    // The dot must reach into the middle of the stroke, from 30 to 70 percent of its width.
    // Slanted letters are excused, as their dot is shifted sideways.
    const bool stands_above = (dot.x0 < box.x0 + 0.7 * box.width() && dot.x1 > box.x0 + 0.3 * box.width()) ||
                              clump_cached_slant(clump).x != 0;
    // Flat accents, single pixels and dots that are tiny beside their stroke would spoil the mean,
    // so they are left out.
    if (dot.width() <= 2 * dot.height() && stands_above && poly_area_of_text(*parts.first) > 1 &&
        box.width() < 5 * dot.width())
      add_dot(*parts.first);
  }

  void add_dot(const POLY_STEP& dot) {
    // Smaller areas may be specks and larger ones blots, so neither has a say in the usual dot.
    constexpr i32 LEAST = 3, MOST = 98;
    if (const i32 area = poly_area_of_text(dot); area >= LEAST && area <= MOST) dots_.push_back(area);
  }

  // Letters made of upright strokes: their ink by the length of these.
  void add_stroke(const CLUMP& clump) {
    // The length estimates how far the pen travels: an n of width 10 and height 20 has 10 + 32 =
    // 42, so an area of 126 gives a thickness of 3.
    const f64 width = clump.box.width(), height = clump.box.height();
    f64 length = 0;
    switch (clump_reading(clump)) {
      case 'l':
        length = height;
        break;
      case 'u':
      case 'n':
        length = width + 1.6 * height;
        break;
      case 'r':
        length = 0.7 * width + height;
        break;
      default:
        return;
    }
    // The test of the height comes first and keeps the length above zero for the division.
    if (const i32 area = clump_area(clump); height > 0 && area > 0) strokes_.push_back(static_cast<f32>(area / length));
  }

  void set_noisiness() {
    constexpr i32 NEARLY_ALL = 96;  // percent
    const i32* const up_to = counts_.up_to;
    const i32 all = up_to[3];
    // Picks the smallest size that covers nearly all small outlines; index 1 means up to 2 pixels.
    // With counts of 40, 80, 97 and 100 the second index gives 80 percent, the third 97, so sizes
    // up to 3 are taken as noise. The first test also prevents a division by zero.
    const int size = all < 1 || 100 * up_to[1] / all > NEARLY_ALL ? 1 : 100 * up_to[2] / all > NEARLY_ALL ? 2 : 3;
    // Set before the early return, so that a region without letters has zeros and not values from
    // an earlier run.
    region_.noisiness = region_.outline_mean = 0;
    if (counts_.letters == 0) return;
    region_.noisiness = static_cast<f32>(up_to[size]) / static_cast<f32>(counts_.letters);
    region_.outline_mean = static_cast<f32>(large_outlines_) / static_cast<f32>(counts_.letters);
  }

  // Of the thinnest letters: others touch, or have grown.
  f32 thickness() {
    constexpr std::size_t FEW = 6, ENOUGH = 3;
    std::ranges::sort(strokes_);
    std::ranges::sort(dotted_strokes_);
    std::vector<f32> samples = strokes_;
    if (samples.size() > FEW) samples.resize(FEW);
    // Dotted strokes are a makeshift, used when fewer than three others exist. They fill up the
    // samples to six, thinnest first.
    if (strokes_.size() < ENOUGH) {
      const std::size_t more = std::min(dotted_strokes_.size(), FEW - samples.size());
      samples.insert(samples.end(), dotted_strokes_.begin(),
                     dotted_strokes_.begin() + static_cast<std::ptrdiff_t>(more));
    }
    // Zero stands for unknown; dot_area then skips its comparison with the thickness.
    if (samples.empty()) return 0;
    return std::accumulate(samples.begin(), samples.end(), 0.0f) / static_cast<f32>(samples.size());
  }

  f32 dot_area() {
    constexpr f32 LEAST = 3, MUCH_NOISE = 0.3f;
    // Expected area when the text shows no dots: a twenty-fifth of the squared x-height, at least
    // 4. An x-height of 20 gives 16.
    const f32 x_height = region_.x_height, usual = std::max(4.0f, 0.04f * x_height * x_height);
    std::ranges::sort(dots_);
    const i32 count = static_cast<i32>(dots_.size());
    f32 area = usual;
    if (count > 0) {
      // Where there is dirt, the smallest dots are specks.
      i32 from = 0, to = count;
      if (region_.noisiness >= MUCH_NOISE) {
        // Of more than 20 dots the three smallest are dropped, and the mean ends at the middle: 60
        // dots use the 4th to the 30th. With 20 or fewer all are used.
        if (count > 20) from = 3, to = count < 100 ? count / 2 : 50;
      } else {
        // In cleaner text the smallest dots set the measure, so that a later limit does not take
        // real ones: 3 dots use one, 10 use five, 50 use six and 200 use twenty.
        to = count < 4 ? 1 : count <= 10 ? count / 2 : count <= 69 ? 6 : count / 10;
      }
      to = std::min(to, 50);
      area =
          static_cast<f32>(std::accumulate(dots_.begin() + from, dots_.begin() + to, 0)) / static_cast<f32>(to - from);
      // A single dot of less than half the expected area is too weak a witness.
      if (count == 1 && 2 * area < usual) area = usual;
    }
    area = std::max(area, LEAST);
    const f32 square = 0.9f * region_.thickness * region_.thickness;  // a dot as wide as a stroke
    if (region_.thickness > 1.2f && square > 1 && count <= 10) {
      // Few dots that are much larger than the stroke allows are brought down: a thickness of 4
      // gives a square of 14.4, so an area above 33.1 becomes 18.7.
      if (area > 2.3f * square) area = 1.3f * square;
    } else if (area < 0.001f * square) {
      area = 0.6f * square;
    }
    return area;
  }

  POLY_REGN& region_;
  SPECK_COUNTS counts_;
  i32 large_outlines_ = 0;
  std::vector<i32> dots_;
  std::vector<f32> strokes_, dotted_strokes_;
};

}  // namespace

// Stores noisiness, outline_mean, thickness and dot_area in the region. Its x_height must be set
// beforehand, as the expected dot is derived from it.
SPECK_COUNTS measure_speck_statistics(POLY_REGN& region) { return SpeckStatistics(region).measure(); }

// --- How large a speck may be ---

namespace {

constexpr f32 BROKEN_LETTERS = 0.1f;  // splittiness

// The largest area that may be taken for a speck, at least 1. Needs the statistics of the same
// region, both those stored in it and the counts.
i32 largest_speck(const POLY_REGN& region, const SPECK_COUNTS& counts) {
  // By twice the area of the text's dots: for clean text, and where specks are many.
  constexpr i32 CLEAN[40] = {1, 1, 1, 1, 1, 1, 1, 2, 2, 2, 3, 3, 3, 4, 4, 4,  5,  5,  5,  6,
                             6, 6, 6, 7, 7, 7, 7, 8, 8, 8, 8, 9, 9, 9, 9, 10, 10, 10, 10, 10};
  constexpr i32 DIRTY[40] = {3, 3, 3, 3, 3, 3, 3, 3, 4, 4, 4,  4,  4,  4,  4,  5,  5,  6,  6,  7,
                             7, 7, 8, 8, 8, 8, 9, 9, 9, 9, 10, 10, 10, 10, 11, 11, 11, 11, 12, 12};
  constexpr f32 SMALL_DOTS = 6, LARGE_DOTS = 30, MANY = 0.1f, WHOLE_LETTERS = 1.265f, FEW_REMOVED = 0.03f;
  const LANGUAGE& language = language_row(region.language);
  const f32 dot = region.dot_area, letters = static_cast<f32>(counts.letters);
  // A dot area of 5 gives index 9, hence 2 for clean text and 4 for dirty. The clamp lets areas of
  // 20 and more share the last entry.
  const auto index = static_cast<std::size_t>(std::clamp(static_cast<i32>(2 * dot + 0.2f) - 1, 0, 39));
  // With small dots only single pixels count as evidence of dirt, as somewhat larger outlines may
  // be real dots.
  const i32 specks = counts.up_to[dot <= SMALL_DOTS ? 0 : 1];
  i32 area = CLEAN[index];
  if (language.has(LANGUAGE::SMALL_DOTS) && area > 1) --area;
  // Replaces the clean value together with its reduction for small dots; the reduction that
  // follows applies to either table.
  if (static_cast<f32>(specks) > MANY * letters) area = DIRTY[index];
  if ((region.splittiness > BROKEN_LETTERS || language.has(LANGUAGE::LOOSE_ACCENTS)) && area > 1) --area;
  const i32 removed = region.removed_noise[0] + region.removed_underlines[0] + region.removed_restored[0];
  // Many outlines per letter although hardly any noise was removed point to letters that consist
  // of several parts, so the limit falls to its least.
  if (region.outline_mean > WHOLE_LETTERS && static_cast<f32>(removed) < FEW_REMOVED * letters) area = 1;
  // Overrides all steps above when dots are large: an area of 36 gives 12.
  return dot > LARGE_DOTS ? static_cast<i32>(dot / 3) : area;
}

// --- Removal ---

// Whether an outline stays in its clump, of which `largest` is the largest one.
using SPECK_TEST = std::function<bool(const POLY_STEP& outline, const POLY_STEP& largest, std::size_t outlines)>;

// Walks the clumps of one region and applies the test to the outlines of those that no rule for
// marks has settled. The reader is held by reference and must outlive the object; it may be empty.
class SpeckRemover {
  static constexpr f32 SPARSE_DIRT = 0.3f;  // noisiness; where there is more, most small dots are specks

 public:
  SpeckRemover(POLY_REGN& region, const CLUMP_READER& reader, SPECK_TEST stays)
      : region_(region), reader_(reader), stays_(std::move(stays)), typed_marks_(region) {}

  void remove() {
    CLUMP* before = nullptr;
    for (CLUMP* clump = region_.clumps.front(); clump;) {
      // Fetched first, because clean may delete the clump.
      CLUMP* const next = region_.clumps.get_next(clump);
      if (clump_space_kind(*clump)) {
        // Spaces become the predecessor too: remove_clump has to reset the gap of whatever stands
        // directly before.
        before = clump;
      } else if (clump->letters.size() > 1) {
        before = skip_joined(clump);
        clump = before ? region_.clumps.get_next(before) : nullptr;
        continue;
      } else if (clean(*clump, before)) {
        before = clump;
      }
      clump = next;
    }
  }

 private:
  // Letters over several clumps are settled already. The last clump that they take.
  CLUMP* skip_joined(CLUMP* clump) const {
    // Moves to the last clump of the longest letter that starts here, then looks again, as another
    // joined letter may begin there. At least one step is made, so the loop ends; null means that
    // the list is used up.
    while (clump && clump->letters.size() > 1) {
      i32 steps = 1;
      for (const LETTER_REC* letter : clump->letters) steps = std::max<i32>(steps, letter->clump_count - 1);
      for (; steps > 0 && clump; --steps) clump = region_.clumps.get_next(clump);
    }
    return clump;
  }

  // Above the letters stand apostrophes, which are taller than wide; below them nothing.
  static bool is_no_mark(const CLUMP& clump) {
    const I2BOX& box = clump.box;
    const bool is_tall = 2 * box.height() >= 3 * box.width();
    // Above means that the bottom lies higher than a quarter of the x-height below the x_line.
    const bool is_above = 4 * (box.y1 - clump.x_line) < clump.baseline - clump.x_line;
    return (is_above && !is_tall) || box.y0 > clump.baseline;
  }
  // Behind a letter, as high as capitals: what wear, or a scan that loses thin strokes, has left of an apostrophe. Dirt
  // seldom falls just there between two letters, and at the end of a word where there is little of it.
  bool is_worn_apostrophe(const CLUMP& clump) const {
    constexpr i32 PARTS = 12;                              // of the x-height
    constexpr i32 LEAST_RISE = 4, MOST_RISE = 9, FAR = 6;  // in these
    constexpr i32 SMALLEST = 5;                            // a fifth of the x-height
    const I2BOX& box = clump.box;
    // Counting in twelfths avoids fractions. With an x-height of 24 the top must lie 8 to 18
    // pixels above the x_line, the larger side must be 5 or more, and a neighbour may be 12 pixels
    // away.
    const i32 x_height = clump.baseline - clump.x_line, rise = PARTS * (clump.x_line - box.y0);
    const auto is_beside = [&](const CLUMP* other) {
      return other && ChrUIsAlpha(clump_reading(*other)) && -PARTS * box.h_overlap(other->box) <= FAR * x_height;
    };
    return SMALLEST * std::max(box.width(), box.height()) >= x_height && box.y1 <= clump.x_line &&
           rise >= LEAST_RISE * x_height && rise <= MOST_RISE * x_height &&
           is_beside(neighbour(clump, &DLIST<CLUMP>::get_prev)) &&
           (region_.noisiness < SPARSE_DIRT || is_beside(neighbour(clump, &DLIST<CLUMP>::get_next)));
  }
  // On the line between two digits that stand close: dirt seldom falls just there. Figures of a table fill a region of
  // a few letters, in which a point alone looks like much dirt.
  bool is_decimal_point(const CLUMP& clump) const {
    constexpr f32 SMALLEST = 0.07f, LARGEST = 0.4f, OFF_LINE = 0.25f, FAR = 0.6f;  // x-heights
    const f32 x_height = static_cast<f32>(clump.baseline - clump.x_line);
    const f32 size = static_cast<f32>(std::max(clump.box.width(), clump.box.height()));
    const auto is_beside = [&](const CLUMP* other) {
      // Letters that figures are easily read as, so a misread neighbour does not cost the point.
      constexpr std::u16string_view LIKE_FIGURES = u"oOlI";
      // No neighbour gives a reading of 0, which fails the first half of the condition, so that
      // the box of a null pointer is not touched.
      const u16 reading = other ? clump_reading(*other) : u16{0};
      return (ChrUIsDigit(reading) || is_one_of(reading, LIKE_FIGURES)) &&
             static_cast<f32>(-clump.box.h_overlap(other->box)) <= FAR * x_height;
    };
    return clump.outlines.size() == 1 && size >= SMALLEST * x_height && size <= LARGEST * x_height &&
           static_cast<f32>(std::abs(clump.box.y1 - clump.baseline)) <= OFF_LINE * x_height &&
           is_beside(neighbour(clump, &DLIST<CLUMP>::get_prev)) && is_beside(neighbour(clump, &DLIST<CLUMP>::get_next));
  }
  // A dot with no letter on either side ends no sentence, and is none of a row of dots.
  bool is_lone_speck(const CLUMP& clump) const {
    constexpr f32 SMALL = 0.45f, SMALLER_THAN_BULLETS = 0.25f;       // x-heights
    constexpr f32 FAR = 1, BETWEEN_WORDS = 0.5f, BESIDE_IT = 0.25f;  // the same
    constexpr f32 DIRTY = 0.1f;                                      // noisiness
    const f32 x_height = region_.x_height;
    const auto size = [](const CLUMP& c) { return static_cast<f32>(std::max(c.box.width(), c.box.height())); };
    const bool no_mark = is_no_mark(clump), is_dash = !no_mark && 2 * clump.box.width() >= 3 * clump.box.height();
    // With an x-height of 20 the side must be below 9 where no mark is possible or the region is
    // dirty, otherwise below 5, as a larger one may be a bullet.
    const f32 largest = (no_mark || region_.noisiness >= DIRTY ? SMALL : SMALLER_THAN_BULLETS) * x_height;
    if ((clump.outlines.size() != 1 && !no_mark) || size(clump) >= largest || is_dash ||
        clump_test_flags(clump, CLUMP::ROW_RUN))
      return false;
    const CLUMP* const before = neighbour(clump, &DLIST<CLUMP>::get_prev);
    const CLUMP* const next = neighbour(clump, &DLIST<CLUMP>::get_next);
    // Full stops and apostrophes of a typewriter have much room, too.
    const bool is_mark = clump.box.y1 + clump.box.height() / 2 >= clump.baseline || clump.box.y0 <= clump.x_line;
    // The room needed on both sides depends on how likely a mark is: with an x-height of 20 it is
    // 5 pixels where none can be, 20 at the height of stops and apostrophes, and 10 in between.
    const f32 gap = (no_mark ? BESIDE_IT : is_mark ? FAR : BETWEEN_WORDS) * x_height;
    const auto is_far = [&](const CLUMP* other) {
      // The end of a line counts as far. A small neighbour does not, which spares the members of a
      // row of dots.
      return !other || (static_cast<f32>(-clump.box.h_overlap(other->box)) > gap && size(*other) >= SMALL * x_height);
    };
    // At the start of a line a speck of a quarter of the x-height or more is kept, as it may be a
    // bullet.
    if (!is_far(before) || !is_far(next) || (!before && size(clump) >= SMALLER_THAN_BULLETS * x_height)) return false;
    // Where all letters stand apart, a decimal point does, too.
    const CLUMP* const letter = before ? before : next;
    // Goes one letter further on the same side, to compare the spacing of the letters themselves.
    // A speck alone in its line has neither and counts as lone.
    const CLUMP* const other =
        letter ? neighbour(*letter, before ? &DLIST<CLUMP>::get_prev : &DLIST<CLUMP>::get_next) : nullptr;
    return !other || static_cast<f32>(-letter->box.h_overlap(other->box)) <= x_height;
  }
  // The next ink of the line on one side.
  template <class STEP>
  const CLUMP* neighbour(const CLUMP& clump, STEP step) const {
    const CLUMP* other = (region_.clumps.*step)(&clump);
    // Spaces inside a line are skipped, but a LINE_END stops the search, so that a letter of
    // another line is not taken for a neighbour.
    while (other && clump_space_kind(*other) && !clump_test_flags(*other, CLUMP::LINE_END))
      other = (region_.clumps.*step)(other);
    return other && !clump_space_kind(*other) ? other : nullptr;
  }

  bool is_mark(const CLUMP& clump, const CLUMP& before) const {
    return clump.outlines.size() == 1 ? is_full_stop(region_, clump, before) || stands_behind(region_, clump, before)
                                      : is_letter_or_digit(before) && is_colon(clump, 2);
  }

  // False when nothing is left of the clump.
  bool clean(CLUMP& clump, CLUMP* before) {
    // These exemptions come before any removal, since a worn apostrophe or a decimal point may
    // also look like a lone speck. A clump without outlines leaves here too; the search for the
    // largest outline below needs at least one.
    if (clump.outlines.empty() || clump_test_flags(clump, CLUMP::DITTO) || typed_marks_.is_apostrophe(clump) ||
        is_worn_apostrophe(clump) || is_decimal_point(clump))
      return true;
    if (is_lone_speck(clump) || typed_marks_.is_dirt(clump)) {
      for (POLY_STEP* outline : clump.outlines) set_aside(clump, *outline);
      clump.outlines.clear();
      remove_clump(clump, before);
      return false;
    }
    // In heavy dirt a dot in the place of a mark gets no such protection and has to pass the test
    // like the rest.
    if (region_.noisiness < SPARSE_DIRT && before && is_mark(clump, *before)) return true;
    bool changed = take_specks_out_of_holes(clump);
    // A copy, because the loop erases from the clump's own list. The largest outline is likewise
    // found before anything goes.
    const std::vector<POLY_STEP*> outlines = clump.outlines;
    const POLY_STEP* const largest =
        *std::ranges::max_element(outlines, {}, [](const POLY_STEP* outline) { return std::abs(outline->area); });
    for (POLY_STEP* outline : outlines) {
      if (stays_(*outline, *largest, outlines.size())) continue;
      std::erase(clump.outlines, outline);
      set_aside(clump, *outline);
      changed = true;
    }
    if (clump.outlines.empty()) {
      remove_clump(clump, before);
      return false;
    }
    if (changed) read_again(clump);
    return true;
  }

  // Looks at ink inside the holes of the letter, which the outline loop does not reach. It goes by
  // max_noise_area whatever test the remover was given, so that value must be set.
  bool take_specks_out_of_holes(const CLUMP& clump) {
    std::vector<POLY_STEP*> specks;
    for (const POLY_STEP* outline : clump.outlines)
      for (POLY_BASE* hole : outline->children)
        for (POLY_BASE* node : hole->children)
          if (POLY_STEP* speck = as_outline(node); speck && std::abs(speck->area) <= region_.max_noise_area)
            specks.push_back(speck);
    // Done in a second loop, as unlinking during the search would change the lists being walked.
    // The region takes over ownership from the hole.
    for (POLY_STEP* speck : specks) {
      speck->parent->children.unlink(speck);
      region_.owned_nodes.append_at_end(speck);
      set_aside(clump, *speck);
    }
    return !specks.empty();
  }

  // Keeps the speck as a clump of its own beside the text; the region's list owns the piece from
  // here on.
  void set_aside(const CLUMP& clump, POLY_STEP& speck) {
    std::unique_ptr<CLUMP> piece = clump_copy(clump);
    POLY_STEP* const outline = &speck;
    clump_add_outlines(*piece, {&outline, 1});
    region_.reference_clumps.append_at_end(piece.release());
  }

  // Letters, lines and words that refer to the clump are moved on to its successor, which may be
  // null, before it is deleted. Without this they would point to freed memory.
  void remove_clump(CLUMP& clump, CLUMP* before) {
    CLUMP* const next = region_.clumps.get_next(&clump);
    // Runs over a copy, so that a change of the list while ends are being set cannot upset the
    // loop.
    for (LETTER_REC* letter : std::vector(clump.ending_letters)) letter_set_end_clump(*letter, next);
    for (LINE_REC* line : region_.lines)
      if (line->first_clump == &clump) line->first_clump = next;
    for (WORD_REC* word : region_.words) {
      if (word->first_clump == &clump) word->first_clump = next;
      if (word->end_clump == &clump) word->end_clump = next;
    }
    // This gap was measured up to the clump that now goes.
    if (before) before->gap_cache = NOT_SET;
    region_.clumps.unlink(&clump);
    delete &clump;
  }

  void read_again(CLUMP& clump) const {
    clump_add_outlines(clump, {});
    clump_reset_caches(clump);
    LETTER_REC* const letter = clump.letters.front();
    if (!letter) return;
    letter->box = clump.box;
    // Cleared before the candidates are deleted, so that neither choice can be left pointing to
    // one of them.
    letter->chosen = letter->second_choice = nullptr;
    letter->candidates.delete_all();
    letter_set_flags(*letter, LETTER_REC::ZLV_DONE, false);
    // Without a reader the letter stays without candidates.
    if (reader_) reader_(*letter, region_.clumps, &region_);
  }

  POLY_REGN& region_;
  const CLUMP_READER& reader_;
  const SPECK_TEST stays_;
  const TYPED_MARKS typed_marks_;
};

// Broken letters keep their pieces, unless there is more dirt than that.
bool stays(const POLY_REGN& region, const POLY_STEP& outline, const POLY_STEP& largest, std::size_t outlines) {
  constexpr f32 THIN_OUTLINES = 1.15f;
  const i32 area = std::abs(outline.area), most = region.max_noise_area;
  const f32 broken = region.splittiness, noise = region.noisiness;
  // On its own such a speck would be read as a mark; full stops are a fifth of the x-height and more.
  const i32 size = std::max(outline.box.width(), outline.box.height());
  // With an x-height of 30 a lone outline of 4 pixels goes, since 24 < 30, while one of 5 passes
  // on to the other tests.
  if (outlines == 1 && static_cast<f32>(6 * size) < region.x_height) return false;
  if (area > most) return true;
  // For such large dots the limit is already only a third of a dot, so nothing within it is
  // spared.
  if (region.dot_area > 30) return false;
  // Where letters tend to have several outlines, a piece above half the limit is more likely part
  // of its letter.
  if (outlines > 1 && region.outline_mean > THIN_OUTLINES && static_cast<f32>(area) > 0.5f * static_cast<f32>(most))
    return true;
  if (outlines == 1 && area < 5) return false;
  // A loose accent ends above the top of the largest outline.
  const bool is_accent = language_row(region.language).has(LANGUAGE::LOOSE_ACCENTS) && outlines > 1 && area > 2 &&
                         outline.box.y1 < largest.box.y0;
  // The larger the piece, the less breakage is asked for. An area of 3 with a splittiness of 0.08
  // stays at a noisiness of 0.3, as 0.3 < 0.32, but goes at 0.35.
  return is_accent || (area > 1 && broken > 0.12f && noise < 1) ||
         (area > 2 && broken > 0.06f && noise < 0.6f && noise < 4 * broken) ||
         (area > 4 && broken > 0.7f * 0.06f && noise < 1.3f * 0.6f && noise < 8 * broken);
}

}  // namespace

// Measures, sets the limit and then removes, in this order, because the test reads the values that
// the first two steps store in the region. Regions marked DOT_MATRIX are passed over and keep
// their former values.
void preclassify_clumps(std::span<POLY_REGN* const> regions, const CLUMP_READER& reader) {
  for (POLY_REGN* region : regions) {
    if (region_test_flags(*region, POLY_REGN::DOT_MATRIX)) continue;
    const SPECK_COUNTS counts = measure_speck_statistics(*region);
    region->max_noise_area = largest_speck(*region, counts);
    SpeckRemover(*region, reader, std::bind_front(stays, std::cref(*region))).remove();
  }
}

// --- By the size of dots ---

namespace {

// The sizes of the dots, and the small outlines of what has none.
struct DOT_SIZES {
  i32 width = 0, height = 0, count = 0;  // sums
  i32 small[4] = {};                     // by their larger side
  i32 letters = 0;

  void add(const I2BOX& dot) { width += dot.width(), height += dot.height(), ++count; }
  // The larger of the two sums by the count: three dots with widths of 9 and heights of 12 in all
  // give 4.
  f32 mean() const { return count > 0 ? static_cast<f32>(std::max(width, height)) / static_cast<f32>(count) : 0; }
};

// Takes stops and dots of i without a limit on their area, and also the dots of row runs. What
// gives no dot has its outlines of 1 to 4 pixels counted by exact size; these counts are not
// summed up.
DOT_SIZES measure_dot_sizes(const POLY_REGN& region) {
  DOT_SIZES sizes;
  const CLUMP* before = nullptr;
  for (const CLUMP* clump : region.clumps) {
    if (clump_space_kind(*clump)) {
      before = nullptr;
      continue;
    }
    ++sizes.letters;
    const POLY_STEP* dot = nullptr;
    if (clump_reading(*clump) == '.' && before && !clump->outlines.empty()) {
      if (clump_test_flags(*clump, CLUMP::ROW_RUN) || is_full_stop(region, *clump, *before))
        dot = clump->outlines.front();
    } else if (clump_reading(*clump) == 'i') {
      dot = letter_parts_above(*clump->letters.front(), region.clumps).first;
      // A part this flat is rather an accent or a stroke; the outlines of its clump then count as
      // small ones.
      if (dot && dot->box.width() > 2 * dot->box.height()) dot = nullptr;
    }
    if (dot)
      sizes.add(dot->box);
    else
      for (const POLY_STEP* outline : clump->outlines)
        if (const i32 size = std::max(outline->box.width(), outline->box.height()); size >= 1 && size <= 4)
          ++sizes.small[size - 1];
    before = clump;
  }
  return sizes;
}

}  // namespace

// Works with sides of outlines instead of areas. A region that loses its last clump is deleted and
// leaves the list, unless it has no parent. The noise limit must have been set before, as specks
// in holes still go by it.
void remove_specks_by_dot_size(std::vector<POLY_REGN*>& regions, const CLUMP_READER& reader) {
  constexpr f32 USUAL = 3, MANY = 0.1f;
  constexpr f32 LEAST = 2.5f, LARGER = 3.5f, LARGE = 5.5f, LARGER_IN_DIRT = 3.1f, LARGE_IN_DIRT = 4.25f;
  std::erase_if(regions, [&reader](POLY_REGN* region) {
    if (region_test_flags(*region, POLY_REGN::DOT_MATRIX)) return false;
    const DOT_SIZES sizes = measure_dot_sizes(*region);
    region->mean_dot_size = sizes.mean();
    const f32 dot = sizes.count > 0 ? sizes.mean() : USUAL;
    // With dots this small a speck cannot be told from a dot, so nothing is removed; the mean is
    // stored all the same.
    if (dot <= LEAST) return false;
    i32 side = dot <= LARGER ? 1 : dot <= LARGE ? 2 : 3;
    const i32 specks = std::accumulate(sizes.small, sizes.small + side, 0);
    const bool are_many = static_cast<f32>(specks) > MANY * static_cast<f32>(sizes.letters);
    // Dirt lowers the thresholds: a dot of 3.3 raises the side from 1 to 2, and one of 4.5 from 2
    // to 3.
    if (are_many) side = dot > LARGE_IN_DIRT ? 3 : dot > LARGER_IN_DIRT ? 2 : 1;
    const bool takes_larger = region->splittiness < BROKEN_LETTERS || are_many;
    SpeckRemover(*region, reader, [=](const POLY_STEP& outline, const POLY_STEP&, std::size_t) {
      const i32 size = std::max(outline.box.width(), outline.box.height());
      // Outlines up to twice the side go as well if they have little ink: with a side of 2, one of
      // 4 pixels and area 5 goes, one of 3 pixels and area 6 stays.
      return size > side && !(takes_larger && size <= 2 * side && std::abs(outline.area) <= side * side + 1);
    }).remove();
    if (!region->clumps.empty() || !region->parent) return false;
    // Taken out of its parent first, so that the parent does not keep a pointer to the deleted
    // region; the true below drops it from the list.
    region->parent->children.unlink(region);
    delete region;
    return true;
  });
}

}  // namespace zenk
