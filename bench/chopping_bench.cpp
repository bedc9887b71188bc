// How well the vectoriser finds the places where touching letters must be cut, and what that costs.
//
//   chopping_bench [--cost | PICTURE-FOLDER]
//
// --cost measures the time alone. The folder gets a sheet for each kind of print, with the joints that no cut passes.
//
// A line for each kind of print: of 100 places where two letters touch, how many have a cut that passes them wherever
// they touch, and how many one that is near enough on the whole (a foot may lose its tip); how many cuts are proposed
// for each; and for letters that stand alone. The time for all letters of a page is a multiple of
// Leptonica's labelling of the same page.
#include <leptonica/allheaders.h>

#include <cmath>
#include <cstdio>
#include <map>
#include <memory>
#include <string>

#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/clump.h"
#include "Engine/chop/chain_chopper.h"
#include "Engine/chop/chop_point_finder.h"
#include "bench/measuring.h"
#include "drawn/sample_pages.h"
#include "drawn/touching_text.h"
#include "tests/chop/touching_clumps.h"

namespace zenk {
namespace {

using drawn::Contact;
using drawn::Joint;
using drawn::TouchingText;

using CUT_LINE = std::vector<I2COORD>;  // from bottom to top

// Pushes the letters of drawn text together, so that the places where they touch are known, has
// vectchop_blob propose cuts for each clump, and compares the two. main draws each style and sums
// up, measure scores one page into a RESULT, and CONTACT_SHEET keeps pictures of the joints that
// were missed. proposed_cuts reads the chops from the outlines, so vectchop_blob must have run on
// the clump first. measure_cost stands apart: it times the chopping alone, against Leptonica's
// labelling of the page.
std::vector<CUT_LINE> proposed_cuts(const CLUMP& clump) {
  std::vector<CUT_LINE> cuts;
  for (const POLY_STEP* outline : clump.outlines)
    for (CHOP_PT* chop : outline->chops) {
      // Only the start of a chain opens a cut; the chops further on are reached by the walk below
      // and would otherwise come out again as shorter cuts.
      if (!is_chain_start(*chop)) continue;
      cuts.emplace_back();
      // Each round takes a chop and its partner, then goes on from the partner to the next chop,
      // so a chain of two pairs gives four points. A chop without a partner ends the walk.
      for (const CHOP_PT* at = chop; at && at->partner; at = at->partner->next_chop) {
        cuts.back().push_back(at->position);
        cuts.back().push_back(at->partner->position);
      }
    }
  return cuts;
}

// Gives the x at which the cut crosses row y, by interpolation between two neighbouring points.
// From (10, 40) to (14, 20), row 30 gives 10 + 10 * 4 / 20 = 12. The cut must have at least one
// point.
f64 place_at(const CUT_LINE& cut, f64 y) {
  for (std::size_t i = 1; i < cut.size(); ++i) {
    const I2COORD a = cut[i - 1], b = cut[i];
    // Rows grow downwards and a cut runs from bottom to top, so a is the lower point. A level
    // piece is passed over, since it would divide by zero.
    if (y <= a.y && y >= b.y && a.y != b.y) return a.x + (a.y - y) * (b.x - a.x) / (a.y - b.y);
  }
  // Beyond its ends the cut is taken to go on straight up or down.
  return y > cut.front().y ? cut.front().x : cut.back().x;
}

bool passes(const CUT_LINE& cut, const Joint& joint, f64 tolerance) {
  // One contact too far away fails the joint. With a tolerance of 2, a contact at x 50 with half
  // width 1.5 lets the cut through from 46.5 to 53.5 in its middle row; a negative half width
  // counts as 0 and does not narrow this.
  for (const Contact& c : joint.contacts)
    if (std::abs(place_at(cut, (c.top + c.bottom) / 2.0) - c.x) > tolerance + std::max(0.0, c.half_width)) return false;
  return true;
}

// The mean distance over all rows in which the letters touch.
bool passes_on_the_whole(const CUT_LINE& cut, const Joint& joint, f64 tolerance) {
  f64 sum = 0, rows = 0;
  for (const Contact& c : joint.contacts) {
    const f64 distance = std::abs(place_at(cut, (c.top + c.bottom) / 2.0) - c.x) - std::max(0.0, c.half_width);
    // Each contact weighs as much as it has rows. If 2 rows are missed by 9 pixels and 18 rows are
    // met, the sum is 18 over 20 rows: within a tolerance of 2 here, though passes refuses the
    // same cut.
    sum += std::max(0.0, distance) * (c.bottom - c.top), rows += c.bottom - c.top;
  }
  // Multiplying instead of dividing keeps this defined when there are no rows.
  return sum <= tolerance * rows;
}

// Sums over all pages of one style; measure only ever adds to it.
struct RESULT {
  i32 joints = 0, found = 0, found_on_the_whole = 0, cuts = 0, single_letters = 0, cuts_in_singles = 0;
  std::map<std::string, std::pair<i32, i32>> missed;  // by pair: how many, of how many
};

// Pictures of the joints that no cut passes, enlarged: true places blue, cuts red.
class CONTACT_SHEET {
 public:
  void add(const TouchingText& text, const Joint& joint, const std::vector<CUT_LINE>& cuts) {
    const tagRECT &l = text.letters[joint.left].box, &r = text.letters[joint.right].box;
    constexpr i32 MARGIN = 4;
    // The crop runs from the left edge of the left letter to the right edge of the right one, so
    // the joint must name them in that order.
    const i32 x = l.left - MARGIN, y = std::min(l.top, r.top) - MARGIN;
    const i32 width = r.right + MARGIN - x, height = std::max(l.bottom, r.bottom) + MARGIN - y;
    const PixPtr page = to_pix(text.image), grey(pixConvertTo8(page.get(), false));
    const PixPtr box(pixCreate(width, height, 8));
    pixSetAll(box.get());
    // Where the margin reaches past the page nothing is copied, and the box stays white there.
    pixRasterop(box.get(), 0, 0, width, height, PIX_SRC, grey.get(), x, y);
    // Black becomes 150, while white stays at 255, where the sum is capped.
    pixAddConstantGray(box.get(), 150);  // so that lines show on ink
    const PixPtr colour(pixConvertTo32(box.get()));
    // Small letters are enlarged more: a crop 40 rows high is drawn at 4 times its size, one of
    // 100 rows at 2, the least.
    const i32 scale = std::max(2, SIZE / height);
    PIX* pix = pixExpandReplicate(colour.get(), scale);
    const auto line = [&](f64 x0, f64 y0, f64 x1, f64 y1, u8 red, u8 blue) {
      pixRenderLineArb(pix, static_cast<i32>((x0 - x) * scale), static_cast<i32>((y0 - y) * scale),
                       static_cast<i32>((x1 - x) * scale), static_cast<i32>((y1 - y) * scale), 2, red, 0, blue);
    };
    for (const CUT_LINE& cut : cuts)
      for (std::size_t i = 1; i < cut.size(); ++i) line(cut[i - 1].x, cut[i - 1].y, cut[i].x, cut[i].y, 255, 0);
    for (const Contact& c : joint.contacts) line(c.x, c.top, c.x, c.bottom, 0, 255);
    // L_INSERT hands the picture over to pictures_, which destroys it in the end; that is why pix
    // is a bare pointer here.
    pixaAddPix(pictures_.get(), pix, L_INSERT);
  }
  void write(const std::string& path) const {
    // Without any missed joint there is nothing to tile, the result is null and no file is
    // written.
    const PixPtr sheet(pixaDisplayTiledInRows(pictures_.get(), 32, 1900, 1.0, 0, 8, 2));
    if (sheet) pixWrite(path.c_str(), sheet.get(), IFF_PNG);
  }

 private:
  static constexpr i32 SIZE = 160;
  std::unique_ptr<PIXA, decltype([](PIXA* pixa) { pixaDestroy(&pixa); })> pictures_{pixaCreate(0)};
};

void measure(TouchingText& text, RESULT& result, CONTACT_SHEET* sheet) {
  TOUCHING_CLUMPS clumps(text);
  // Two pixels at 300 dpi, and in proportion elsewhere: 1 at 150 dpi, about 2.7 at 400.
  const f64 tolerance = 2 * text.image.x_res / 300.0;
  std::vector<CUT_LINE> all;
  for (CLUMP* clump : clumps.region.clumps) {
    vectchop_blob(*clump);
    // The cuts of all clumps go into one list, because a joint does not say which clump it lies
    // in; the loop below chooses by position.
    for (CUT_LINE& cut : proposed_cuts(*clump)) all.push_back(std::move(cut));
  }
  std::vector<bool> alone(text.letters.size(), true);
  const auto name = [&](i32 letter) {
    const char32_t c = text.letters[letter].character;
    // Characters outside ASCII all become "?", so their pairs share entries in the table of
    // misses.
    return c < 128 ? std::string(1, static_cast<char>(c)) : std::string("?");
  };
  for (const Joint& joint : text.joints) {
    alone[joint.left] = alone[joint.right] = false;
    const tagRECT &l = text.letters[joint.left].box, &r = text.letters[joint.right].box;
    bool found = false, found_on_the_whole = false;
    for (const CUT_LINE& cut : all) {
      const f64 y = cut.front().y;
      // Only cuts that begin at about the height of these two letters are tried. place_at
      // lengthens a cut without limit, so one from another line of text could otherwise seem to
      // pass the joint.
      if (y < std::min(l.top, r.top) - 3 || y > std::max(l.bottom, r.bottom) + 3) continue;
      found |= passes(cut, joint, tolerance);
      found_on_the_whole |= passes_on_the_whole(cut, joint, tolerance);
    }
    ++result.joints;
    result.found += found, result.found_on_the_whole += found_on_the_whole;
    auto& [missed, of] = result.missed[name(joint.left) + name(joint.right)];
    missed += !found;
    ++of;
    // All cuts of the page may be handed over, since Leptonica leaves out what falls outside the
    // picture.
    if (sheet && !found) sheet->add(text, joint, all);
  }
  // A cut belongs to a single letter if its lowest point lies inside the box of a letter that is
  // part of no joint. All others count as cuts for pairs, whether or not they are near a joint.
  for (const CUT_LINE& cut : all) {
    bool in_single = false;
    for (std::size_t i = 0; i < alone.size() && !in_single; ++i) {
      const tagRECT& box = text.letters[i].box;
      in_single = alone[i] && cut.front().x > box.left && cut.front().x < box.right && cut.front().y <= box.bottom &&
                  cut.front().y >= box.top;
    }
    (in_single ? result.cuts_in_singles : result.cuts) += 1;
  }
  result.single_letters += static_cast<i32>(std::ranges::count(alone, true));
}

constexpr const char* TEXTS[] = {
    "The morning train from Firth turned slowly through a narrow cutting and left the minister's attentive family "
    "with little to admire beyond common farms, mills and timber yards. Nothing warmer than official interest "
    "followed them; however, returning officers offered sufficient information about Waterfront affairs.",
    "Modern fonts often run together when print is heavy: rn looks like m, cl like d, vv like w. Jumping quickly, "
    "five wizards boxed their exhausted giants. Kentucky Museum Avenue, Grand Hotel, August 1907, pages 213-468.",
};

struct STYLE {
  const char* name;
  drawn::Font font;
  i32 dpi;
  f64 darkness;
};
const STYLE STYLES[] = {
    {"serif 300", {"Liberation Serif", 10}, 300, 0.5},
    {"serif heavy 300", {"Liberation Serif", 10}, 300, 0.7},
    {"serif bold 300", {"Liberation Serif", 11, true}, 300, 0.6},
    {"serif italic 300", {"Liberation Serif", 10, false, true}, 300, 0.5},
    {"sans 300", {"Liberation Sans", 10}, 300, 0.5},
    {"sans bold 300", {"DejaVu Sans", 9, true}, 300, 0.6},
    {"typewriter 300", {"Liberation Mono", 11}, 300, 0.6},
    {"serif 150", {"Liberation Serif", 11}, 150, 0.5},
    {"serif 200", {"Liberation Serif", 10}, 200, 0.5},
    {"sans 200", {"Liberation Sans", 10}, 200, 0.6},
    {"serif 400", {"Liberation Serif", 10}, 400, 0.5},
    {"italic 400", {"DejaVu Serif", 9, false, true}, 400, 0.5},
};

// The time for all letters of a page, in labellings of it.
void measure_cost() {
  const drawn::Drawing drawing = drawn::draw(drawn::columns_page(2));
  const PixPtr pix = to_pix(drawing.bw);
  // The time of one labelling is the unit, which makes results from different machines easier to
  // compare.
  const f64 labelling = median_ms([&] {
    BOXA* boxes = pixConnCompBB(pix.get(), 8);
    boxaDestroy(&boxes);
  });
  for (const i32 deepest : {-1, 1}) {
    std::vector<f64> times;
    for (int round = 0; round < 9; ++round) {
      // Text and clumps are made anew in each round, because chopping leaves its chops on the
      // outlines. They are made before the clock starts, so only vectchop_blob is timed.
      TouchingText text = drawn::push_together(drawing, deepest, 1);
      TOUCHING_CLUMPS clumps(text);
      const auto start = std::chrono::steady_clock::now();
      for (CLUMP* clump : clumps.region.clumps) vectchop_blob(*clump);
      const std::chrono::duration<f64, std::milli> passed = std::chrono::steady_clock::now() - start;
      times.push_back(passed.count());
    }
    std::ranges::sort(times);
    // After sorting, the middle one of the nine times is the median, which one slow round does not
    // move.
    std::printf("\n%zu letters%s: %.1f ms, %.1f labellings", drawing.letters.size(), deepest < 0 ? "" : " that touch",
                times[times.size() / 2], times[times.size() / 2] / labelling);
  }
  std::printf("\n");
}

}  // namespace
}  // namespace zenk

int main(int argc, char** argv) {
  using namespace zenk;
  if (argc > 1 && std::string(argv[1]) == "--cost") return measure_cost(), 0;
  std::printf("%-20s %8s %10s %10s %11s\n", "", "found %", "as a whole", "cuts/pair", "cuts/single");
  std::map<std::string, std::pair<i32, i32>> missed;
  RESULT all;
  for (const STYLE& style : STYLES) {
    RESULT result;
    CONTACT_SHEET sheet;
    for (int t = 0; t < 2; ++t) {
      drawn::Page page;
      page.width = 420, page.height = 130;
      page.add(drawn::Text{.paragraphs = {{.text = TEXTS[t], .font = style.font}}, .columns = {{20, 10, 380, 115}}});
      const drawn::Drawing drawing = drawn::draw(page, {.dpi = style.dpi, .darkness = style.darkness});
      // The seed makes each pushing together different, so a style is measured on twelve pages:
      // two texts, six seeds.
      for (u32 seed = 1; seed <= 6; ++seed) {
        TouchingText text = drawn::push_together(drawing, 3, seed);
        // Pictures are taken from the first two seeds only, which keeps the sheets small.
        measure(text, result, argc > 1 && seed <= 2 ? &sheet : nullptr);
      }
    }
    if (argc > 1) sheet.write(std::string(argv[1]) + "/" + style.name + ".png");
    std::printf("%-20s %8.1f %10.1f %10.2f %11.2f\n", style.name, 100.0 * result.found / result.joints,
                100.0 * result.found_on_the_whole / result.joints, static_cast<f64>(result.cuts) / result.joints,
                static_cast<f64>(result.cuts_in_singles) / std::max(1, result.single_letters));
    for (const auto& [pair, count] : result.missed)
      missed[pair].first += count.first, missed[pair].second += count.second;
    all.joints += result.joints, all.found += result.found, all.cuts += result.cuts;
    all.found_on_the_whole += result.found_on_the_whole;
  }
  std::printf("%-20s %8.1f %10.1f %10.2f\n\nmissed most:", "all", 100.0 * all.found / all.joints,
              100.0 * all.found_on_the_whole / all.joints, static_cast<f64>(all.cuts) / all.joints);
  std::vector<std::pair<i32, std::string>> worst;
  // Counts are stored as negative numbers so that the plain ascending sort puts the worst pair
  // first: -12 comes before -3. Equal counts follow in the order of their names.
  for (const auto& [pair, count] : missed)
    if (count.first)
      worst.emplace_back(-count.first, pair + " " + std::to_string(count.first) + "/" + std::to_string(count.second));
  std::ranges::sort(worst);
  for (std::size_t i = 0; i < std::min<std::size_t>(40, worst.size()); ++i)
    std::printf("  %s", worst[i].second.c_str());
  std::printf("\n");
  measure_cost();
  return 0;
}
