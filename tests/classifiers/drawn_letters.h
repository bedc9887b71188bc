// The letters of a drawn page as a region of clumps, one for each, on the lines on which they were drawn.
#pragma once

#include <algorithm>
#include <memory>
#include <string_view>
#include <vector>

#include "Core/ocrclass/outlines/image_outlines.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/region.h"
#include "drawn/drawn_page.h"

namespace zenk {

// Turns a drawing into a region with one clump and one letter for each drawn letter, all under the
// same index. The region's list links clumps that clumps_ owns. Members are initialised in the
// order of their declaration, so drawing and tree must stay ahead of region, which is made from
// both.
struct DRAWN_LETTERS {
  const drawn::Drawing drawing;
  POLY_LIST tree;
  POLY_REGN& region;

  explicit DRAWN_LETTERS(drawn::Drawing page)
      : drawing(std::move(page)), region(region_from_box(drawing.bw.width, drawing.bw.height, tree)) {
    CLUMP* previous = nullptr;
    for (const drawn::Letter& drawn : drawing.letters) {
      const I2COORD place{static_cast<i16>(drawn.box.left), static_cast<i16>(drawn.box.top)};
      clumps_.push_back(clump_from_bitmap(drawing.letter_image(drawn), place, nullptr));
      CLUMP& clump = *clumps_.back();
      region.clumps.append_at_end(&clump);
      set_lines(clump, drawn);
      // A letter is made one step late because it needs the clump that follows it; the last one
      // gets nullptr after the loop. By then its own lines are set.
      if (previous) letter_for_clump(*previous, &clump);
      previous = &clump;
    }
    if (previous) letter_for_clump(*previous, nullptr);
  }
  // clumps_ is destroyed before tree, being declared later, so the list has to let go of the
  // clumps first.
  ~DRAWN_LETTERS() { region.clumps.clear(); }

  std::size_t size() const { return clumps_.size(); }
  LETTER_REC& operator[](std::size_t i) { return *clumps_[i]->letters.front(); }
  u16 truth(std::size_t i) const { return static_cast<u16>(drawing.letters[i].character); }

 private:
  // The lines are those that the font's own letters show.
  void set_lines(CLUMP& clump, const drawn::Letter& letter) {
    const drawn::Line& line = drawing.lines[letter.line];
    // A line whose ends share one x gives 0, which avoids a division by zero and leaves the
    // baseline at from.y.
    const f64 along = (line.to.x - line.from.x) != 0 ? (letter.box.left - line.from.x) / (line.to.x - line.from.x) : 0;
    const f64 baseline = line.from.y + along * (line.to.y - line.from.y);
    const auto height = [&](std::u32string_view characters, f64 otherwise) {
      std::vector<i32> heights;
      for (const drawn::Letter& other : drawing.letters)
        if (other.line == letter.line && other.font == letter.font &&
            characters.find(other.character) != characters.npos)
          heights.push_back(other.box.height());
      // Without a sample on this line in this font, the height is a share of the type size: 0.46
      // of 50 is 23. Otherwise it is the median, the upper one for an even count.
      if (heights.empty()) return otherwise * line.size;
      std::ranges::nth_element(heights, heights.begin() + static_cast<std::ptrdiff_t>(heights.size() / 2));
      return static_cast<f64>(heights[heights.size() / 2]);
    };
    // Rows grow downwards, so a negative height lies below the baseline: -0.22 at size 50 gives 11
    // rows further down.
    const auto row = [&](f64 above) { return static_cast<i32>(baseline - above + 0.5); };
    clump_set_ranges(clump, row(0), row(height(U"acemnorsuvwxz", 0.46)), row(height(U"ABDEFHIKLMNPRTZ", 0.66)),
                     row(-0.22 * line.size));
  }

  std::vector<std::unique_ptr<JOINED_CLUMP>> clumps_;
};

}  // namespace zenk
