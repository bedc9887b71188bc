/*
 * Checks which clumps search_neighbourhood flags as VERTICAL, on pages that are drawn, split into
 * clumps and then searched. One test adds labels running up and down to a page of ordinary text
 * and compares the flags zone by zone; the other asks that four kinds of pages have no such clump.
 */
#include "Engine/pparse/neighbours/upright_lines.h"

#include <gtest/gtest.h>

#include "Core/ocrclass/records/clump.h"
#include "Engine/pparse/neighbours/neighbour_search.h"
#include "drawn/sample_pages.h"
#include "tests/pparse/drawn_clumps.h"

namespace zenk {
namespace {

using drawn::Align, drawn::Direction, drawn::ZoneKind;

drawn::Text line(const char* text, const drawn::Area& area, f64 size, Direction direction) {
  return {.paragraphs = {{.text = text, .font = {.family = "Liberation Sans", .size = size}, .align = Align::left}},
          .columns = {area},
          .kind = ZoneKind::side_note,
          .direction = direction,
          .clearance = 0};
}

TEST(UprightLines, LabelsOnAPageOfOrdinaryText) {
  for (const drawn::Scan& scan : {drawn::Scan{.dpi = 200, .skew = 1.5}, drawn::Scan{}, drawn::Scan{.dpi = 600}}) {
    drawn::Page page = drawn::report_page();
    // Areas are given as left, top, width and height, so the labels that run up or down are narrow
    // and tall.
    page.add(line("PHOTO: IRIS ALDER / TOWN ARCHIVE", {20, 150, 12, 300}, 6.5, Direction::up));
    page.add(line("Tonnes of timber per month, all berths", {38, 150, 16, 400}, 9, Direction::up));
    page.add(line("Quarterly Review", {550, 300, 18, 200}, 11, Direction::down));
    // Figures below each other are lines of their own.
    for (i32 i = 0; i < 12; ++i) page.add(line("7", {574, 300.0 + 11 * i, 16, 12}, 9, Direction::across));
    drawn::Drawing drawing = drawn::draw(page, scan);
    DRAWN_CLUMPS clumps(drawing);
    EXPECT_FALSE(search_neighbourhood(clumps.region, scan.dpi, {}));
    for (const drawn::Zone& zone : drawing.zones) {
      i32 upright = 0, all = 0;
      for (const CLUMP* clump : clumps.region.clumps) {
        // Dots and stops are left out by size: at 600 dpi, whatever stays under 20 pixels on its
        // longer side.
        const bool is_stop = std::max(clump->box.width(), clump->box.height()) < scan.dpi / 30;
        if (is_stop || !to_box(zone.box).contains(clump->box)) continue;
        ++all;
        upright += clump_test_flags(*clump, CLUMP::VERTICAL);
      }
      // All or nothing: one clump with the wrong direction fails its zone.
      EXPECT_EQ(upright, zone.direction == Direction::across ? 0 : all) << scan.dpi << " " << zone.box.left;
    }
  }
}

TEST(UprightLines, NoneWhereThereAreNone) {
  for (const char* name : {"news", "table", "form", "halftone"})
    for (const drawn::SamplePage& sample : drawn::sample_pages()) {
      // The std::string makes this a comparison of contents, even where both names are plain
      // pointers.
      if (sample.name != std::string(name)) continue;
      drawn::Drawing drawing = drawn::draw(sample.make(), {.dpi = 150, .skew = 1});
      DRAWN_CLUMPS page(drawing);
      search_neighbourhood(page.region, 150, {});
      for (const CLUMP* clump : page.region.clumps)
        ASSERT_FALSE(clump_test_flags(*clump, CLUMP::VERTICAL)) << name << " " << clump->box.x0 << "," << clump->box.y0;
    }
}

}  // namespace
}  // namespace zenk
