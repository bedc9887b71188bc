// How many drawn frames a host gets as frames, and whether it gets others, or tables where there are none.
//
//   frames_bench [FOLDER FOR PICTURES]
//
// A line for each kind of frame and share of it that is worn away, and for pages with the tables that are drawn there.
#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <string>
#include <vector>

#include "Orvel/locate_zones.h"
#include "Orvel/post_process.h"
#include "Orvel/recognize.h"
#include "drawn/drawn_page.h"
#include "host/base/settings.h"
#include "host/image/leptonica_bridge.h"
#include "host/loading/page_load.h"

namespace zenk {
namespace {

constexpr const char* TEXT =
    "The treasurer repaired the old bridge behind the town hall, until the money ran out. Later, Mrs Alder built a "
    "small workshop behind the house within three weeks. Miss Quill promised to lower the price of coal.";

struct FRAMED_PAGE {
  drawn::Page page;
  std::vector<drawn::Area> frames;
};

// Lays six frames out in two columns and three rows, measured in points: number 3 begins at 300,
// 300. `shift` takes height off the bottom edge only, so tops and sides stay where they are.
FRAMED_PAGE framed_page(bool is_double, f64 broken, f64 shift) {
  constexpr int FRAMES = 6;
  FRAMED_PAGE result;
  for (int i = 0; i < FRAMES; ++i) {
    const drawn::Area area{50 + 250.0 * (i % 2), 60 + 240.0 * (i / 2), 230, 190 - shift};
    // Lines grow from 0.5 points at the first frame to 3 at the last, and only worn frames are
    // rough.
    result.page.add_frame(area, {.width = 0.5 + 0.5 * i, .broken = broken, .rough = broken > 0 ? 0.3 : 0});
    // The inner frame keeps a thin line. On the left its distance grows with the outer line, 2.5,
    // 3.5 and 4.5 points; on the right it is 5.
    const f64 in = i % 2 ? 5 : 2.5 + 0.5 * i;
    if (is_double)
      result.page.add_frame({area.x + in, area.y + in, area.width - 2 * in, area.height - 2 * in},
                            {.width = 0.5, .broken = broken});
    // Fourteen points in from the outer frame, the text stays clear of the inner one, which is at
    // most 5 points in.
    result.page.add(drawn::Text{.paragraphs = {{.text = TEXT}},
                                .columns = {{area.x + 14, area.y + 14, area.width - 28, area.height - 28}}});
    // Only the outer rectangle is expected, for a double frame too.
    result.frames.push_back(area);
  }
  return result;
}

// The stages run in this order because each works on what the one before left in the page. A
// failure ends the whole program, so that an unread page cannot pass for one whose frames were
// missed.
std::unique_ptr<CPage> read(const drawn::Drawing& drawing) {
  std::unique_ptr<CPage> page;
  if (LoadPage(drawing.bw, {}, page) || locate_zones(*page, page->GetPageDescriptor(), 0, nullptr, nullptr) ||
      __OrvelRecognize(*page, nullptr, nullptr, nullptr, page->GetLetters(), 0) ||
      __OrvelPostProcess(static_cast<u32>(kGetSID()), *page, false, false, false, 0)) {
    std::puts("cannot be read");
    std::exit(1);
  }
  return page;
}

struct COUNTS {
  int drawn = 0, found = 0, others = 0, tables = 0;
};

// Pairs drawn areas with the frames of the page, then adds what is left over to `others`. A double
// frame that comes back as two frames thus counts once as found and once as another.
void judge(const FRAMED_PAGE& framed, const drawn::Drawing& drawing, COUNTS& counts) {
  constexpr f64 NEAR = 16;  // pixels
  const std::unique_ptr<CPage> page = read(drawing);
  const auto& m = page->transform;
  // From points on the drawn page to pixels of the drawing, skew included, and from there through
  // the transform of the loaded page, whose frames are in those coordinates.
  const auto place = [&](f64 x, f64 y) {
    const drawn::Point q = drawing.placing({x, y});
    return drawn::Point{q.x * m[0] + q.y * m[3] + m[6], q.x * m[1] + q.y * m[4] + m[7]};
  };
  std::vector<bool> is_drawn(static_cast<std::size_t>(page->FrameCount()));
  int found = 0;
  for (const drawn::Area& area : framed.frames) {
    // Two opposite corners stand for the area. At a skew of 0.7 degrees an edge of 230 points
    // rises or falls by about 2.8 points, which NEAR has to take up.
    const drawn::Point from = place(area.x, area.y), to = place(area.x + area.width, area.y + area.height);
    bool is_there = false;
    for (int i = 0; i < page->FrameCount() && !is_there; ++i) {
      const tagRECT& r = page->Frame(i).rect;
      if (std::max({std::abs(r.left - from.x), std::abs(r.top - from.y), std::abs(r.right - to.x),
                    std::abs(r.bottom - to.y)}) < NEAR)
        is_there = is_drawn[static_cast<std::size_t>(i)] = true;
    }
    found += is_there;
  }
  counts.drawn += static_cast<int>(framed.frames.size()), counts.found += found;
  for (int i = 0; i < page->FrameCount(); ++i) {
    const tagRECT& r = page->Frame(i).rect;
    if (is_drawn[static_cast<std::size_t>(i)]) continue;
    ++counts.others;
    std::printf("  another frame at %d,%d %dx%d\n", r.left, r.top, r.width(), r.height());
  }
  // No table is drawn on these pages, so a table zone is a mistake.
  for (int i = 0; i < page->OCRZoneCount(); ++i) counts.tables += page->OCRZone(i).type == WT_TABLE;
}

}  // namespace
}  // namespace zenk

int main(int argc, char** argv) {
  using namespace zenk;
  for (const bool is_double : {false, true})
    for (const f64 broken : {0.0, 0.03, 0.08}) {
      const std::string name =
          std::string(is_double ? "double" : "single") + " " + std::to_string(static_cast<int>(100 * broken));
      COUNTS counts;
      for (const f64 skew : {0.0, 0.7})
        for (const f64 shift : {0.0, 7.0}) {
          const FRAMED_PAGE framed = framed_page(is_double, broken, shift);
          const drawn::Drawing drawing = drawn::draw(framed.page, {.skew = skew});
          if (argc > 1)
            pixWrite(
                (argv[1] + ("/" + name) + " " + std::to_string(static_cast<int>(10 * skew + shift)) + ".png").c_str(),
                to_pix(drawing.bw).get(), IFF_PNG);
          // Four pages of six frames add up here, so a printed line speaks of 24 drawn frames.
          judge(framed, drawing, counts);
        }
      std::printf("%s %% worn: %d of %d are frames, %d others, %d tables\n", name.c_str(), counts.found, counts.drawn,
                  counts.others, counts.tables);
    }
}
