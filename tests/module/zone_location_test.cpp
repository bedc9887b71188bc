// Zone location as a host runs it: right zones on whole pages, and a clean end whatever stops it.
#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>
#include <memory>
#include <set>
#include <string>
#include <thread>
#include <vector>

#include "drawn/dice.h"
#include "drawn/newspaper.h"
#include "drawn/sample_pages.h"
#include "host/base/settings.h"
#include "host/base/threshold.h"
#include "host/page/page.h"
#include "host/page/pdf_info.h"
#include "tests/module/loaded_module.h"
#include "zenk/zenk.h"

namespace zenk {
namespace {

constexpr u32 PLAIN_PAGE = 0x40404;

// Each slot gets a clone of its own, so the caller's image stays usable for further pages.
std::unique_ptr<CPage> page_of(const CImage& image) {
  auto page = std::make_unique<CPage>();
  for (const int index : {IMAGE_PREPROCESSED, IMAGE_PAGE_PARSE, IMAGE_OCR}) page->Attach(index, image.Clone());
  return page;
}

bool is_text(const CZone& zone) { return zone.type == WT_FLOW; }

// The zone that holds the middle of a letter; -1: none does.
int zone_at(const CPage& page, const tagRECT& letter) {
  // Where zones overlap, the first one wins. The index also serves as the place in reading order,
  // which compare() relies on.
  for (int i = 0; i < page.OCRZoneCount(); ++i)
    if (page.OCRZone(i).PntInZone((letter.left + letter.right) / 2, (letter.top + letter.bottom) / 2)) return i;
  return -1;
}

// How the found zones hold the letters that were printed.
struct Findings {
  f64 in_text = 0;   // share of the letters outside tables and pictures that lie in zones of text
  int mixed = 0;     // zones with letters of two columns
  f64 in_order = 0;  // share of the neighbours in reading order whose zones follow each other, too
};

// Walks the letters in the order of the drawing, looks up the found zone for the middle of each,
// and counts letters by found zone and true zone. The three findings come from these counts.
Findings compare(const drawn::Drawing& truth, const CPage& page) {
  Findings findings;
  std::vector<std::vector<i32>> letters_of(static_cast<std::size_t>(page.OCRZoneCount()),
                                           std::vector<i32>(truth.zones.size()));
  int letters = 0, in_text = 0, steps = 0, in_order = 0, last_zone = -1;
  i32 last_true = -1;
  for (const drawn::Letter& letter : truth.letters) {
    if (truth.zones[letter.zone].kind == drawn::ZoneKind::table) continue;
    const int zone = zone_at(page, letter.box);
    ++letters;
    // A letter that no text zone holds lowers in_text but leaves last_zone alone, so it does not
    // disturb the order.
    if (zone < 0 || !is_text(page.OCRZone(zone))) continue;
    ++in_text;
    ++letters_of[zone][letter.zone];
    // A step is counted only where the true zone changes, and it is right if the found index does
    // not fall. True zones 0, 1, 2 found in zones 2, 5, 4 make two steps, one of them right, so
    // in_order is 0.5. Two true zones found as one count as in order.
    if (last_true >= 0 && letter.zone != last_true) ++steps, in_order += zone >= last_zone;
    last_true = letter.zone, last_zone = zone;
  }
  findings.in_text = static_cast<f64>(in_text) / letters;
  // A page with a single stretch of text has no steps, and its order counts as perfect.
  findings.in_order = steps ? static_cast<f64>(in_order) / steps : 1;
  for (const std::vector<i32>& counts : letters_of) {
    // A few stray letters do not make a zone mixed: more than 20 of each of two true zones are
    // needed.
    constexpr i32 MANY = 20;
    bool is_mixed = false;
    for (std::size_t a = 0; a < counts.size(); ++a)
      for (std::size_t b = a + 1; b < counts.size(); ++b) {
        const tagRECT &left = truth.zones[a].box, &right = truth.zones[b].box;
        // Boxes are side by side when their horizontal ranges do not overlap. Boxes from 0 to 100
        // and from 120 to 200 are; a heading from 0 to 200 above a column from 0 to 100 is not, so
        // one zone may hold both without counting as mixed.
        const bool side_by_side = left.right <= right.left || right.right <= left.left;
        is_mixed |= counts[a] > MANY && counts[b] > MANY && side_by_side;
      }
    findings.mixed += is_mixed;
  }
  return findings;
}

// Each drawn page is located and measured against what was printed on it. The shares leave room
// for a few lost letters and some freedom in the order, but none for a zone that runs across
// columns.
TEST(ZoneLocation, FindsTheZonesOfPrintedPages) {
  const LoadedModule module;
  const struct {
    const char* name;
    drawn::Page page;
    drawn::Scan scan;
    int tables, pictures;
  } cases[] = {
      {"two columns", drawn::columns_page(2), {}, 1, 1},
      {"four columns, skewed and dirty", drawn::columns_page(4), {.skew = 0.3, .specks = 0.0005}, 1, 1},
      {"a newspaper at 200 dpi", drawn::news_page(), {.dpi = 200}, 0, 3},
      {"six narrow columns around an advertisement", drawn::narrow_columns_page(6), {.dpi = 200}, 0, 1},
      {"stories below their headings", drawn::stories_page(5, 2), {.dpi = 200, .darkness = 0.4}, 0, 1},
      {"a table", drawn::table_page(), {}, 1, 0},
      {"text on grey", drawn::tints_page(), {}, 0, 1},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    const drawn::Drawing truth = drawn::draw(c.page, c.scan);
    const std::unique_ptr<CPage> page = page_of(truth.bw);
    ASSERT_EQ(EXPORT(module, LocateOrvelZones)(page.get(), PLAIN_PAGE, 0, nullptr, nullptr), ERR_OK);
    const Findings findings = compare(truth, *page);
    EXPECT_GT(findings.in_text, 0.97);
    EXPECT_EQ(findings.mixed, 0);
    EXPECT_GT(findings.in_order, 0.8);
    const auto count = [&page](i32 type) {
      int n = 0;
      for (int i = 0; i < page->OCRZoneCount(); ++i) n += page->OCRZone(i).type == type;
      return n;
    };
    // Tables must be found exactly, while the pictures are only a lower bound.
    EXPECT_EQ(count(WT_TABLE), c.tables);
    EXPECT_GE(count(WT_GRAPHIC), c.pictures);
    EXPECT_EQ(EXPORT(module, FreeOrvelData)(page.get(), false), ERR_OK);
  }
}

// Lines set far apart must not fall into zones of their own: at each leading, resolution and skew,
// the page has to give exactly two zones.
TEST(ZoneLocation, WideLinesAreOneText) {
  const LoadedModule module;
  const struct {
    f64 leading;
    drawn::Scan scan;
  } cases[] = {{1.7, {}}, {2, {.dpi = 150, .skew = 1}}, {2, {.dpi = 200, .skew = -0.5}}, {2.3, {}}};
  for (const auto& c : cases) {
    const drawn::Drawing truth = drawn::draw(drawn::manuscript_page(c.leading), c.scan);
    const std::unique_ptr<CPage> page = page_of(truth.bw);
    ASSERT_EQ(EXPORT(module, LocateOrvelZones)(page.get(), PLAIN_PAGE, 0, nullptr, nullptr), ERR_OK);
    EXPECT_EQ(page->OCRZoneCount(), 2) << "leading " << c.leading << ", " << c.scan.dpi << " dpi";
    EXPECT_GT(compare(truth, *page).in_text, 0.99);
    EXPECT_EQ(EXPORT(module, FreeOrvelData)(page.get(), false), ERR_OK);
  }
}

// Letters are checked one by one for the type of their zone, and then the vertical columns for
// their unity and order.
TEST(ZoneLocation, TextMayRunDownwards) {
  constexpr u32 MAY_BE_VERTICAL = 0x2;
  const LoadedModule module;
  for (const drawn::Scan& scan : {drawn::Scan{.dpi = 200}, drawn::Scan{.skew = 1}}) {
    const drawn::Drawing truth = drawn::draw(drawn::vertical_page(), scan);
    const std::unique_ptr<CPage> page = page_of(truth.bw);
    ASSERT_EQ(EXPORT(module, LocateOrvelZones)(page.get(), PLAIN_PAGE, MAY_BE_VERTICAL, nullptr, nullptr), ERR_OK);
    int right = 0;
    std::vector<std::set<int>> found(truth.zones.size());
    for (const drawn::Letter& letter : truth.letters) {
      const int zone = zone_at(*page, letter.box);
      const bool runs_across = truth.zones[letter.zone].direction == drawn::Direction::across;
      // Only text that runs across may lie in a WT_FLOW zone; each other direction has to be
      // WT_VERTTEXT. A letter outside the zones is not right.
      right += zone >= 0 && page->OCRZone(zone).type == (runs_across ? WT_FLOW : WT_VERTTEXT);
      // The -1 of a letter that no zone holds goes into the set too, so a column that loses some
      // of its letters no longer has a set of size one.
      found[letter.zone].insert(zone);
    }
    EXPECT_GT(right, 0.99 * static_cast<f64>(truth.letters.size()));
    // Each column of vertical text is a zone, and what runs up follows what runs down.
    int last = -1;
    for (std::size_t i = 0; i < found.size(); ++i) {
      if (truth.zones[i].direction == drawn::Direction::across) continue;
      EXPECT_EQ(found[i].size(), 1u) << i;
      // The index must rise strictly from column to column. As last starts at -1, a column that
      // was not found at all fails here too.
      EXPECT_GT(*found[i].begin(), last) << i;
      last = *found[i].begin();
    }
    EXPECT_EQ(EXPORT(module, FreeOrvelData)(page.get(), false), ERR_OK);
  }
}

TEST(ZoneLocation, LabelsMayStandUpright) {
  const LoadedModule module;
  drawn::Page sheet = drawn::report_page();
  // Adds one narrow side note at the given left edge. The two calls below put one that runs up on
  // the left and one that runs down on the right.
  const auto add_label = [&sheet](f64 left, drawn::Direction direction) {
    sheet.add(drawn::Text{.paragraphs = {{.text = "The harbour office lends this copy to readers for a day, and to "
                                                  "nobody who has kept a book before, whatever the reason may be",
                                          .align = drawn::Align::left}},
                          .columns = {{left, 100, 14, 600}},
                          .kind = drawn::ZoneKind::side_note,
                          .direction = direction});
  };
  add_label(24, drawn::Direction::up);
  add_label(556, drawn::Direction::down);
  const drawn::Drawing truth = drawn::draw(sheet);
  for (const i32 finds_rotated_text : {0, 1}) {
    const SettingsScope settings;
    zTorSetIntSettingU8(settings.id(), "Kernel.Decomp.FindRotatedText", finds_rotated_text);
    const std::unique_ptr<CPage> page = page_of(truth.bw);
    ASSERT_EQ(EXPORT(module, LocateOrvelZones)(page.get(), PLAIN_PAGE, 0, nullptr, nullptr), ERR_OK);
    // The labels were added to the sheet last, so they are the last two zones of the drawing.
    for (std::size_t i = truth.zones.size() - 2; i < truth.zones.size(); ++i) {
      std::set<int> found;
      for (const drawn::Letter& letter : truth.letters)
        if (letter.zone == static_cast<i32>(i)) found.insert(zone_at(*page, letter.box));
      ASSERT_EQ(found.size(), 1u);
      // A set of one may still hold just the -1 of letters that were not found, which must not be
      // used as an index below.
      ASSERT_GE(*found.begin(), 0);
      const CZone& zone = page->OCRZone(*found.begin());
      const bool runs_up = truth.zones[i].direction == drawn::Direction::up;
      // With the setting off, both labels are plain WT_FLOW and carry ZONE_MAY_BE_TURNED. With it
      // on, the type itself tells the direction, WT_LEFTTEXT for up and WT_RIGHTTEXT for down, and
      // the flag has to be absent.
      EXPECT_EQ(zone.type, !finds_rotated_text ? WT_FLOW : runs_up ? WT_LEFTTEXT : WT_RIGHTTEXT);
      EXPECT_EQ((zone.zflags & ZONE_MAY_BE_TURNED) != 0, !finds_rotated_text);
    }
    EXPECT_EQ(EXPORT(module, FreeOrvelData)(page.get(), false), ERR_OK);
  }
}

// English words stand on pages of every script.
TEST(ZoneLocation, EnglishTextStaysWholeWhereOtherScriptsMayStand) {
  constexpr u32 MAY_BE_EAST_ASIAN = 0x4;
  const LoadedModule module;
  // Locates the zones with the given flags, checks them against the drawing, and returns the
  // number of text zones. The checks are EXPECT because ASSERT cannot be used in a function that
  // returns a value.
  const auto text_zones = [&module](const drawn::Drawing& truth, u32 flags) {
    const std::unique_ptr<CPage> page = page_of(truth.bw);
    EXPECT_EQ(EXPORT(module, LocateOrvelZones)(page.get(), PLAIN_PAGE, flags, nullptr, nullptr), ERR_OK);
    const Findings findings = compare(truth, *page);
    EXPECT_GT(findings.in_text, 0.97);
    EXPECT_EQ(findings.mixed, 0);
    int count = 0;
    for (int i = 0; i < page->OCRZoneCount(); ++i) count += is_text(page->OCRZone(i));
    return count;
  };
  for (const int dpi : {150, 300}) {
    const drawn::Drawing truth = drawn::draw(drawn::columns_page(2), {.dpi = dpi});
    // The flag may cost at most three more text zones: if 10 are found without it, 13 still pass.
    EXPECT_LE(text_zones(truth, MAY_BE_EAST_ASIAN), text_zones(truth, 0) + 3) << dpi << " dpi";
  }
}

// The page brings two user zones: number 0, of type WT_AUTO, around a column, and number 1, of
// type WT_FLOW, exactly on a heading. Nothing may be found outside them.
TEST(ZoneLocation, ReadsOnlyWhereTheUserWantsIt) {
  constexpr u32 USER_ZONES_ONLY = 0x10101;
  const LoadedModule module;
  const drawn::Drawing truth = drawn::draw(drawn::columns_page(2));
  const auto column = std::ranges::find(truth.zones, drawn::ZoneKind::text, &drawn::Zone::kind);
  const auto heading = std::ranges::find(truth.zones, drawn::ZoneKind::heading, &drawn::Zone::kind);
  ASSERT_NE(column, truth.zones.end());
  ASSERT_NE(heading, truth.zones.end());

  const std::unique_ptr<CPage> page = page_of(truth.bw);
  CZone zone;
  zone.type = WT_AUTO;
  zone.rect = {column->box.left - 20, column->box.top - 20, column->box.right + 20, column->box.bottom + 20};
  page->InsertUserZone(0, zone);
  zone.type = WT_FLOW;  // a single line, taken as it is
  zone.rect = heading->box;
  page->InsertUserZone(1, zone);
  ASSERT_EQ(EXPORT(module, LocateOrvelZones)(page.get(), USER_ZONES_ONLY, 0, nullptr, nullptr), ERR_OK);
  // The run has to replace the descriptor it was given, 0x10101, by that of a plain page.
  EXPECT_EQ(page->GetPageDescriptor(), PLAIN_PAGE);
  ASSERT_GE(page->OCRZoneCount(), 2);
  for (int i = 0; i < page->OCRZoneCount(); ++i) {
    const CZone& found = page->OCRZone(i);
    const bool is_last = i + 1 == page->OCRZoneCount();
    // user_zone is the index of the user zone that a found zone comes from. The heading's zone
    // stands last and must say 1; those before it come from the column and must say 0.
    EXPECT_EQ(found.user_zone, is_last);
    I2BOX wanted = to_box(page->UserZone(is_last).rect);
    // Found edges may lie up to 8 pixels outside the user's rectangle and still count as inside.
    wanted.outset(8);  // a cell of the parse
    EXPECT_TRUE(wanted.contains(to_box(found.rect)));
  }
  // A zone with a given type keeps its rectangle to the pixel, unlike the WT_AUTO one.
  EXPECT_EQ(page->OCRZone(page->OCRZoneCount() - 1).rect, heading->box);
}

// The text of such a page is an image of its own.
TEST(ZoneLocation, DrawnPagesObeyTheUsersZones) {
  const LoadedModule module;
  const drawn::Drawing truth = drawn::draw(drawn::columns_page(2));
  const auto column = std::ranges::find(truth.zones, drawn::ZoneKind::text, &drawn::Zone::kind);
  ASSERT_NE(column, truth.zones.end());
  // The user's zone ends in the middle of a column, so the text goes on below it and the engine
  // has to cut there.
  tagRECT upper_half = column->box;
  upper_half.bottom = (upper_half.top + upper_half.bottom) / 2;

  // The same zone is tried with three types: as text it must be found, while as WT_IGNORE or
  // WT_GRAPHIC it must keep text out.
  for (const i32 type : {WT_FLOW, WT_IGNORE, WT_GRAPHIC}) {
    const std::unique_ptr<CPage> page = page_of(truth.bw);
    auto drawing = std::make_unique<CImage>();
    ASSERT_TRUE(drawing->Create(truth.bw.width, truth.bw.height, 300, 300, 8));
    drawing->ClearRect(nullptr);
    // The page takes the image over, hence release(). Together with the PDF_INFO it makes this a
    // drawn page.
    page->Attach(IMAGE_PDF_INPUT, drawing.release());
    page->SetPdfInfo(std::make_unique<PDF_INFO>());
    CZone zone;
    zone.type = type;
    zone.rect = upper_half;
    page->InsertUserZone(0, zone);
    ASSERT_EQ(EXPORT(module, LocateOrvelZones)(page.get(), PLAIN_PAGE, 0, nullptr, nullptr), ERR_OK);
    int texts = 0;  // in the user's zone
    for (int i = 0; i < page->OCRZoneCount(); ++i) {
      const CZone& found = page->OCRZone(i);
      // The probe lies 50 pixels inside the lower left corner of the user's zone, and only text
      // zones that hold it are counted.
      if (!is_text(found) || !found.PntInZone(upper_half.left + 50, upper_half.bottom - 50)) continue;
      ++texts;
      EXPECT_EQ(found.user_zone, 0);
      // Without this bound, a zone for the whole column would pass the probe as well.
      EXPECT_LT(found.rect.bottom, upper_half.bottom + 50);
    }
    // The comparison gives 1 for WT_FLOW and 0 for the other two, so exactly one text zone or none
    // is expected.
    EXPECT_EQ(texts, type == WT_FLOW) << zone_lines(*page, false);
  }
}

// Hosts pass on what a file said.
TEST(ZoneLocation, ResolutionsThatCannotBeTrueCountAsUsual) {
  const LoadedModule module;
  const CImage image = drawn::draw(drawn::form_page()).bw;
  std::string usual;
  // The first resolution is a sound one and sets the zones that the others must reproduce: zeros,
  // a negative value, and two axes that cannot belong together.
  for (const tagSIZE resolution : {tagSIZE{300, 300}, {0, 0}, {1, 65535}, {-5, 300}, {300, 0}}) {
    const std::unique_ptr<CPage> page = page_of(image);
    // Only the image for the page parse is changed; the other two keep the resolution they were
    // drawn with.
    CImage& parsed = *page->GetImage(IMAGE_PAGE_PARSE);
    parsed.x_res = resolution.cx, parsed.y_res = resolution.cy;
    ASSERT_EQ(EXPORT(module, LocateOrvelZones)(page.get(), PLAIN_PAGE, 0, nullptr, nullptr), ERR_OK);
    if (usual.empty()) usual = zone_lines(*page, false);
    EXPECT_EQ(zone_lines(*page, false), usual) << resolution.cx << ", " << resolution.cy;
    // The engine may work with other numbers, but the host's image must keep the values it came
    // with.
    EXPECT_EQ(parsed.x_res, resolution.cx);
    EXPECT_EQ(parsed.y_res, resolution.cy);
  }
}

// The page starts with a zone and a line of the host's own. The first run sets the expected zones
// and line count; two more runs on the same page must neither add to them nor lose what the host
// put there.
TEST(ZoneLocation, ASecondRunReplacesTheFirst) {
  const LoadedModule module;
  for (const drawn::Page& drawn_page : {drawn::columns_page(2), drawn::form_page()}) {
    const std::unique_ptr<CPage> page = page_of(drawn::draw(drawn_page).bw);
    CZone of_host;
    of_host.type = WT_GRAPHIC;
    of_host.AddRect(5, 5, 40, 40);
    RLINE line_of_host;
    line_of_host.x1 = 100, line_of_host.x2 = 900, line_of_host.y1 = line_of_host.y2 = 20;
    ASSERT_TRUE(page->InsertOCRZone(0, of_host));
    ASSERT_TRUE(page->InsertLine(-1, line_of_host));
    std::string zones;
    int lines = 0;
    for (int run = 0; run < 3; ++run) {
      ASSERT_EQ(EXPORT(module, LocateOrvelZones)(page.get(), PLAIN_PAGE, 0, nullptr, nullptr), ERR_OK);
      if (run == 0) zones = zone_lines(*page, false), lines = page->LineCount();
      EXPECT_EQ(zone_lines(*page, false), zones);
      EXPECT_EQ(page->LineCount(), lines);
      // The rectangle was given by its edges and is printed with its size: from 5 to 40 makes 35.
      // The host's picture must survive each run.
      EXPECT_NE(zones.find("5 5 35 35 Graphic"), std::string::npos);
    }
  }
}

// --- Ends ---

// What a callback asks of the engine in the middle of a job: nothing is taken from under it.
TEST(ZoneLocation, CallbacksMayNotDisturbTheJob) {
  struct Host {
    const LoadedModule& module;
    CPage* page;
    int calls = 0;

    // The callback is a plain function, so the Host with the module, the page and the count
    // travels through the context pointer.
    static RECERR on_progress(const PROGRESS_RECORD*, void* context) {
      Host& host = *static_cast<Host*>(context);
      const LoadedModule& module = host.module;
      ++host.calls;
      CLetterCont letters;
      // Calls that would free, restart or shut down what the running job uses must be refused with
      // ERR_NO_CONTEXT.
      EXPECT_EQ(EXPORT(module, FreeOrvelData)(host.page, false), ERR_NO_CONTEXT);
      EXPECT_EQ(EXPORT(module, OrvelPostProcess)(0, host.page, false, false, false, 0), ERR_NO_CONTEXT);
      EXPECT_EQ(EXPORT(module, LocateOrvelZones)(host.page, PLAIN_PAGE, 0, nullptr, nullptr), ERR_NO_CONTEXT);
      EXPECT_EQ(EXPORT(module, OrvelRecognize)(host.page, nullptr, nullptr, nullptr, &letters, 0), ERR_NO_CONTEXT);
      EXPECT_EQ(EXPORT(module, ShutdownRecognition)(), ERR_NO_CONTEXT);
      i32 count = 0;
      // A mere question about the page is still answered during the job.
      EXPECT_EQ(EXPORT(module, GetCountSignatureArea)(host.page, &count), ERR_OK);
      return ERR_OK;
    }
  };
  const LoadedModule module;
  const CImage image = drawn::draw(drawn::letter_page(), {.dpi = 150}).bw;
  // The quiet page gets the same image but no callback. Equal zones on both show that the refused
  // calls left no trace in the result.
  const std::unique_ptr<CPage> page = page_of(image), quiet_page = page_of(image);
  Host host{module, page.get()};
  CLetterCont letters;
  ASSERT_EQ(EXPORT(module, LocateOrvelZones)(quiet_page.get(), PLAIN_PAGE, 0, nullptr, nullptr), ERR_OK);
  ASSERT_EQ(EXPORT(module, LocateOrvelZones)(page.get(), PLAIN_PAGE, 0, Host::on_progress, &host), ERR_OK);
  EXPECT_EQ(zone_lines(*page, false), zone_lines(*quiet_page, false));
  const int of_location = host.calls;
  EXPECT_EQ(EXPORT(module, OrvelRecognize)(page.get(), Host::on_progress, &host, nullptr, &letters, 0), ERR_OK);
  // More calls than after the location prove that the recognition called back too, so the refusals
  // were checked in both jobs.
  EXPECT_GT(host.calls, of_location);
  EXPECT_EQ(EXPORT(module, FreeOrvelData)(page.get(), false), ERR_OK);
}

// What a host sees of a run.
std::string zones_found(const LoadedModule& module, const CImage& image) {
  const std::unique_ptr<CPage> page = page_of(image);
  EXPECT_EQ(EXPORT(module, LocateOrvelZones)(page.get(), PLAIN_PAGE, 0, nullptr, nullptr), ERR_OK);
  return zone_lines(*page, false);
}

// The run is repeated and cancelled at its first report, then at its second, and so on, until one
// run ends before its turn comes. After each cancelled run, the same page and a new one must give
// the zones of an undisturbed run.
TEST(ZoneLocation, AnotherThreadStopsItAtEveryStep) {
  const LoadedModule module;
  const CImage image = drawn::draw(drawn::columns_page(2), {.dpi = 200}).bw;
  const std::string zones = zones_found(module, image);

  struct Host {
    const LoadedModule& module;
    int step = 0, stops_at = 0;

    static RECERR on_progress(const PROGRESS_RECORD* progress, void* context) {
      Host& host = *static_cast<Host*>(context);
      EXPECT_EQ(progress->stage, 3);
      // The condition holds once in a run. The join makes sure that the cancellation has been made
      // before the callback returns, so the job has to notice it before its next report.
      if (host.step++ == host.stops_at) std::thread([&host] { EXPORT(host.module, CancelProcess)(); }).join();
      return ERR_OK;
    }
  } host{module};
  for (bool ends = false; !ends; ++host.stops_at) {
    SCOPED_TRACE(host.stops_at);
    host.step = 0;
    const std::unique_ptr<CPage> page = page_of(image);
    const RECERR code = EXPORT(module, LocateOrvelZones)(page.get(), PLAIN_PAGE, 0, Host::on_progress, &host);
    // With 7 reports in a whole run, stops_at from 0 to 6 cancels. At 7 the count also ends at 7,
    // nobody has cancelled, and the loop is over.
    ends = host.step <= host.stops_at;
    EXPECT_EQ(code, ends ? ERR_OK : ERR_CANCELLED);
    if (ends) break;
    // The report that brought the cancellation has to be the last one.
    EXPECT_EQ(host.step, host.stops_at + 1) << "reports after the end";
    // A cancelled run leaves no zones and nothing that later questions could be answered from.
    EXPECT_EQ(page->OCRZoneCount(), 0);
    i32 count = 0;
    EXPECT_EQ(EXPORT(module, GetCountSignatureArea)(page.get(), &count), ERR_NO_CONTEXT);

    // The same page and the next one are right.
    EXPECT_EQ(EXPORT(module, LocateOrvelZones)(page.get(), PLAIN_PAGE, 0, nullptr, nullptr), ERR_OK);
    EXPECT_EQ(zone_lines(*page, false), zones);
    EXPECT_EQ(zones_found(module, image), zones);
  }
  // The loop leaves before raising stops_at, so this is the number of reports: fewer than 5 would
  // hardly test each step.
  EXPECT_GE(host.stops_at, 5);
}

TEST(ZoneLocation, StopsSoonAtAnyMoment) {
  using Clock = std::chrono::steady_clock;
  const LoadedModule module;
  const CImage image = drawn::draw(drawn::news_page()).bw;
  const auto run = [&](Clock::duration cancel_after) {  // how long it takes from there
    const std::unique_ptr<CPage> page = page_of(image);
    // Without a cancellation this stays the time of the start, and run() returns the length of the
    // whole job.
    Clock::time_point cancelled = Clock::now();
    std::jthread canceller;
    if (cancel_after.count() > 0)
      canceller = std::jthread([&] {
        std::this_thread::sleep_for(cancel_after);
        cancelled = Clock::now();
        EXPORT(module, CancelProcess)();
      });
    const RECERR code = EXPORT(module, LocateOrvelZones)(page.get(), PLAIN_PAGE, 0, nullptr, nullptr);
    const Clock::time_point ended = Clock::now();
    // The thread writes to cancelled, so it has to be finished before that is read below. The end
    // was taken before the join, so the wait does not count.
    if (canceller.joinable()) canceller.join();
    // Either code is right, since the cancellation may come when the job is already done.
    EXPECT_TRUE(code == ERR_OK || code == ERR_CANCELLED) << std::hex << code;
    return ended - cancelled;
  };
  // This run is not measured, so that costs that arise only the first time do not lengthen the
  // yardstick.
  run({});
  const Clock::duration whole = std::min(run({}), run({}));
  for (int part = 1; part < 10; ++part) {
    Clock::duration rest = whole;  // the best of a few: the machine may have other work
    // If a whole run takes 1000 ms, part 3 cancels after 300 ms and has to end within 200 ms.
    // Further rounds are made only while the best is still above that.
    for (int round = 0; round < 5 && rest > whole / 5; ++round) rest = std::min(rest, run(whole * part / 10));
    EXPECT_LE(rest, whole / 5) << "after " << part << " tenths";
  }
}

// Goes from input that is refused at once, through callbacks that stop the job, to a time limit,
// and ends with a normal run on the same page.
TEST(ZoneLocation, EveryFailureHasItsCode) {
  const LoadedModule module;
  const CImage image = drawn::draw(drawn::letter_page(), {.dpi = 150}).bw;
  const auto locate = [&](CPage* page, PROGRESS_CALLBACK callback = nullptr) {
    return EXPORT(module, LocateOrvelZones)(page, PLAIN_PAGE, 0, callback, nullptr);
  };
  EXPECT_EQ(locate(nullptr), ERR_BAD_HANDLE);
  CPage empty;
  EXPECT_EQ(locate(&empty), ERR_NO_IMAGE);

  // Stands before too_wide and so outlives the page whose image points into it.
  std::vector<u8> row(4096);
  auto* wide = new CImage;
  // One row of 32768 pixels at one bit each takes 32768 / 8 = 4096 bytes, the size of the buffer.
  wide->data = row.data(), wide->width = 32768, wide->height = 1, wide->stride = 4096;
  CPage too_wide;
  too_wide.Attach(IMAGE_PAGE_PARSE, wide);
  EXPECT_EQ(locate(&too_wide), ERR_IMAGE_SIZE);

  const std::unique_ptr<CPage> page = page_of(image);
  // The code for stopping becomes ERR_CANCELLED, another code comes back unchanged, and an
  // exception must not leave the engine but is turned into a code.
  EXPECT_EQ(locate(page.get(), [](const PROGRESS_RECORD*, void*) { return ERR_CALLBACK_STOP; }), ERR_CANCELLED);
  EXPECT_EQ(locate(page.get(), [](const PROGRESS_RECORD*, void*) -> RECERR { return 0x8004c777; }), 0x8004c777);
  EXPECT_EQ(locate(page.get(), [](const PROGRESS_RECORD*, void*) -> RECERR { throw std::bad_alloc(); }), ERR_NO_MEMORY);

  ASSERT_TRUE(set_value("pparse_time_limit", "1"));
  EXPECT_EQ(locate(page.get()), ERR_TIMEOUT);
  // The limit has to be lifted again, or it would hold for the last run below.
  ASSERT_TRUE(set_value("pparse_time_limit", "0"));
  // None of the failures may leave zones behind.
  EXPECT_EQ(page->OCRZoneCount(), 0);
  EXPECT_EQ(locate(page.get()), ERR_OK);
  EXPECT_GT(page->OCRZoneCount(), 5);
}

// Whatever zones a page brings and whatever a host asks for, the page stays sound.
TEST(ZoneLocation, AnyZonesAndFlags) {
  const LoadedModule module;
  const drawn::Drawing drawing = drawn::draw(drawn::form_page(), {.dpi = 100, .colour = true});
  // The seed is fixed, so a round that fails will fail again with the same zones and flags.
  drawn::Dice dice(1);
  const auto zone = [&dice] {
    // Gives -100 to 1199. As it also serves for widths and heights, rectangles may be turned
    // inside out, and they may begin or end outside the page.
    const auto place = [&dice] { return static_cast<i32>(dice.below(1300)) - 100; };
    CZone made;
    made.type = static_cast<i32>(dice.below(10));
    std::vector<tagRECT> rects(1 + dice.below(2));
    for (tagRECT& r : rects) {
      r = {place(), place(), 0, 0};
      r.right = r.left + place(), r.bottom = r.top + place();
    }
    made.SetRects(rects);
    if (dice.below(4) == 0) made.rect = {0, 0, place(), place()};  // does not go with its rectangles
    made.filling_method = static_cast<i32>(dice.below(12));
    // Gives -3 to 4, so many of these refer to a user zone that the page does not have.
    made.user_zone = static_cast<i32>(dice.below(8)) - 3;
    return made;
  };
  int located = 0;
  for (int round = 0; round < 60; ++round) {
    SCOPED_TRACE(round);
    const std::unique_ptr<CPage> page = page_of(drawing.bw);
    // In about half of the rounds a colour image takes the place of the black and white one.
    if (dice.below(2)) page->Attach(IMAGE_PREPROCESSED, drawing.colour.Clone());
    for (u32 n = dice.below(6); n > 0; --n) page->InsertUserZone(0, zone());
    for (u32 n = dice.below(4); n > 0; --n) page->InsertOCRZone(0, zone());
    const SettingsScope settings;
    zTorSetIntSettingU8(settings.id(), "Kernel.Decomp.FindRotatedText", static_cast<i32>(dice.below(2)));
    zTorSetIntSettingU8(settings.id(), "Kernel.Decomp.FindSignatureZones", static_cast<i32>(dice.below(2)));
    // Picks one of the three lowest bits in each of the three lower bytes: three throws of 2 give
    // 0x40404, the plain page.
    const u32 kinds = 1u << dice.below(3) | 0x100u << dice.below(3) | 0x10000u << dice.below(3);
    // About one round in three also gets random bits in the highest byte.
    const u32 descriptor = kinds | (dice.below(3) == 0 ? dice.next() & 0xff000000 : 0);
    // Joining two throws with "and" leaves about a quarter of the 24 bits set; the other rounds
    // run without flags.
    const u32 flags = dice.below(2) ? dice.next() & dice.next() & 0xffffff : 0;
    const RECERR code = EXPORT(module, LocateOrvelZones)(page.get(), descriptor, flags, nullptr, nullptr);
    EXPECT_EQ(code, ERR_OK) << std::hex << descriptor << ' ' << flags;
    located += page->OCRZoneCount() > 0;
    // The answer does not matter here, only that the question can be asked for each zone.
    for (int i = 0; i < page->OCRZoneCount(); ++i) EXPORT(module, GetLineNumber)(page.get(), i);
  }
  // Guards the test itself: if hardly any round found zones, the checks above would say little.
  EXPECT_GT(located, 20);
}

// The host may drop the module while pages still hold what it knows of them.
TEST(ZoneLocation, PagesOutliveTheModule) {
  const std::unique_ptr<CPage> page = page_of(drawn::draw(drawn::letter_page(), {.dpi = 150}).bw);
  {
    // Lives in a block of its own, so that it is gone at the closing brace while the page is still
    // there.
    const LoadedModule module;
    ASSERT_EQ(EXPORT(module, LocateOrvelZones)(page.get(), PLAIN_PAGE, 0, nullptr, nullptr), ERR_OK);
    EXPECT_NE(page->engine_ctx, nullptr);
  }
  // What the engine hung on the page has to be taken off when the module goes; the page would
  // otherwise keep pointers to nothing.
  EXPECT_EQ(page->engine_ctx, nullptr);
  EXPECT_EQ(page->OCRZone(0).region, nullptr);
}

}  // namespace
}  // namespace zenk
