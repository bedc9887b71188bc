#include "Core/ocrclass/regions/turned_text.h"

#include <gtest/gtest.h>

#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/region.h"
#include "drawn/sample_pages.h"

namespace zenk {
namespace {

TEST(TurnedText, LettersTellWhichWayItRuns) {
  for (const drawn::Scan& scan : {drawn::Scan{.dpi = 150}, drawn::Scan{.dpi = 300, .skew = 2}}) {
    const drawn::Drawing drawing = drawn::draw(drawn::vertical_page(), scan);
    for (std::size_t i = 0; i < drawing.zones.size(); ++i) {
      if (drawing.zones[i].direction == drawn::Direction::across) continue;
      POLY_REGN region;
      region.box = to_box(drawing.zones[i].box);
      for (const drawn::Letter& letter : drawing.letters) {
        if (letter.zone != static_cast<i32>(i)) continue;
        region.clumps.append_at_end(new CLUMP);
        region.clumps.back()->box = to_box(letter.box);
      }
      const VERTICAL_DIRECTION expected = drawing.zones[i].direction == drawn::Direction::up ? VERTICAL_DIRECTION::UP
                                          : drawing.zones[i].direction == drawn::Direction::down
                                              ? VERTICAL_DIRECTION::DOWN
                                              : VERTICAL_DIRECTION::STACKED;
      EXPECT_EQ(vertical_text_direction(region), expected) << scan.dpi;
    }
  }
}

}  // namespace
}  // namespace zenk
