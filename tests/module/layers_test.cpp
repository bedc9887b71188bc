// Mixed-raster layers, as a host gets them.
#include <gtest/gtest.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cmath>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <map>
#include <memory>
#include <random>
#include <set>
#include <span>
#include <string>
#include <thread>
#include <tuple>
#include <utility>
#include <vector>

#include "drawn/drawn_page.h"
#include "host/base/settings.h"
#include "host/loading/page_load.h"
#include "host/page/layers.h"
#include "host/page/pdf_info.h"
#include "tests/module/loaded_module.h"
#include "zenk/zenk.h"

namespace zenk {
namespace {

// Draws coloured pages in memory, loads them through the host's code and checks into which layers
// the module splits them: background, text and pictures. The usual path is load(), which fills
// page, change() for a setting, read() where recognised text matters, and make(), which asks for
// the layers and tallies them in kinds and colours. Layers need a loaded page, and a later make()
// replaces the set of the one before. The tests near the end flatten backgrounds, drop what a page
// keeps, and go the other way, from image files in memory to a page.
constexpr RGB8 RED{170, 30, 40};

CImage text_page(const char* text) {
  drawn::Page sheet{.width = 300, .height = 400};
  sheet.add(drawn::Text{.paragraphs = {{.text = text, .font = {.size = 12}, .colour = RED}},
                        .columns = {{30, 30, 240, 120}}});
  return drawn::draw(sheet, {.colour = true}).colour;
}

// Hills and valleys in all tones.
void draw_photograph(CImage& page) {
  // The tone stays between 120 - 60 - 55 = 5 and 120 + 60 + 55 = 235, so the cast to a byte never
  // wraps. x counts bytes, three to a pixel: x / 3 is a whole division and gives the channels of a
  // pixel the same first wave, while x / 9.0 shifts the second one slightly between them.
  for (i32 y = 0; y < page.height; ++y)
    for (i32 x = 0; x < 3 * page.width; ++x)
      page.row(y)[x] = static_cast<u8>(120 + 60 * std::sin(x / 3 / 37.0) + 55 * std::cos((y + x / 9.0) / 29.0));
}

constexpr const char* TEXT =
    "The keeper of the lock leaves before sunrise because the road is under water, and the town council knows the "
    "shortest way to the harbour.";

struct Layers : testing::Test {
  // Members are destroyed in reverse order, so page goes while the module's code is still loaded.
  const LoadedModule module;
  const SettingsScope settings;
  std::unique_ptr<CPage> page;
  // Owned by the fixture: make() replaces it and TearDown() gives it back. It is null until the
  // first make().
  MrcLayerSet* set = nullptr;
  std::map<u32, int> kinds;  // how many layers of each there are
  std::vector<u32> colours;  // of masks in one colour

  void load(const CImage& scan) {
    // Without deskewing the scan is not turned, so tests can compare places in the layers with
    // places they drew. A failed ASSERT leaves load() but not the test that called it.
    ASSERT_EQ(LoadPage(scan, {.dpi = 300, .deskew = false, .colour = true}, page), ERR_OK);
  }
  // Nothing sets a value back within a test, so later passes of a loop still run with it.
  void change(const char* key, i32 value) const { zTorSetIntSettingU8(settings.id(), key, value); }
  // Puts the letters into the page itself and then frees the engine's data; the letters outlast
  // that, as the text is taken from them afterwards. EXPECT is used because ASSERT cannot stand in
  // a function that returns a value.
  std::string read(CPage& unread) const {
    EXPECT_EQ(EXPORT(module, LocateOrvelZones)(&unread, unread.GetPageDescriptor(), 0, nullptr, nullptr), ERR_OK);
    EXPECT_EQ(EXPORT(module, OrvelRecognize)(&unread, nullptr, nullptr, nullptr, &unread.GetLetters(), 0), ERR_OK);
    EXPECT_EQ(EXPORT(module, FreeOrvelData)(&unread, false), ERR_OK);
    return unread.GetLetters().Text();
  }
  void make() {
    // The exchange clears the member before the old set is deleted. If the next request fails,
    // TearDown() then finds null and not a set that is already gone. On the first call null is
    // passed, which must be accepted too.
    EXPECT_EQ(EXPORT(module, DeleteMrcLayers)(std::exchange(set, nullptr)), ERR_OK);
    kinds.clear(), colours.clear();
    ASSERT_EQ(EXPORT(module, GetMrcLayersNew)(page.get(), REQUEST_ALL_LAYERS, nullptr, &set), ERR_OK);
    for (i32 i = 0; i < set->count; ++i) {
      // A kind that does not occur gets no entry, so a test that compares the whole map also
      // proves that there are no other kinds.
      ++kinds[set->layers[i].kind];
      // A layer without an image is a mask to be painted in its one colour.
      if (!set->layers[i].image) colours.push_back(set->layers[i].colour);
    }
  }

  // Text comes as masks with a colour unless a test sets this to 0, when the foreground brings an
  // image as well.
  void SetUp() override { change("Kernel.Mrc.MultiSelectorLayer", 1); }
  void TearDown() override { EXPECT_EQ(EXPORT(module, DeleteMrcLayers)(set), ERR_OK); }
};

// Whatever tells text from the rest: a parse of the page, its outlines, its zones, or what was read.
TEST_F(Layers, TextIsAMaskInItsColour) {
  struct Way {
    bool is_read;
    const char* setting;
    i32 value;
  };
  // The settings pile up from pass to pass. SelectorfromLetter stands last because nothing turns
  // it off again.
  for (const Way& way : {Way{false, "Kernel.Mrc.Version", 22}, Way{false, "Kernel.Mrc.Version", 21},
                         Way{true, "Kernel.Mrc.Version", 22}, Way{true, "Kernel.Mrc.SelectorfromLetter", 1}}) {
    SCOPED_TRACE(way.setting + std::to_string(way.value) + (way.is_read ? " read" : ""));
    // A new page for each way, so that letters read in one pass cannot help the next.
    load(text_page(TEXT));
    change(way.setting, way.value);
    if (way.is_read) read(*page);
    make();
    EXPECT_EQ(kinds, (std::map<u32, int>{{LAYER_KIND_BACKGROUND, 1}, {LAYER_KIND_FOREGROUND, 1}}));
    ASSERT_EQ(colours.size(), 1u);
    // Red is the lowest byte: RED would be 0x281EAA, which gives 170, 30 and 40 for shifts of 0, 8
    // and 16. The array is in parentheses because the macro would split its arguments at the
    // commas.
    for (int c = 0; c < 3; ++c) EXPECT_NEAR(colours[0] >> 8 * c & 255, (std::array{RED.r, RED.g, RED.b}[c]), 12);
  }
}

TEST_F(Layers, MakingThemEndsWhenTheHostCancels) {
  load(text_page(TEXT));
  change("Kernel.Mrc.SelectorfromLetter", 1);  // no zones are located
  read(*page);
  std::atomic<bool> has_ended{false};
  // The call is repeated because the thread cannot know when the making has begun, and a single
  // one might come too early.
  std::thread other([&] {
    while (!has_ended) EXPORT(module, CancelProcess)();
  });
  MrcLayerSet* layers = nullptr;
  EXPECT_EQ(EXPORT(module, GetMrcLayersNew)(page.get(), REQUEST_ALL_LAYERS, nullptr, &layers), ERR_CANCELLED);
  // The thread must have stopped before the make() below, which would be cancelled as well. The
  // check above is an EXPECT so that a failure still reaches join(); a running std::thread that is
  // destroyed ends the program.
  has_ended = true;
  other.join();
  EXPECT_EQ(layers, nullptr);
  // A cancelled request must not spoil the next one on the same page.
  make();
}

// Of the same colour whether the engine or the host's operations make them, as masks or as a small picture.
TEST_F(Layers, BothWaysOfMakingThemAgree) {
  constexpr RGB8 WHITE{255, 255, 255};
  load(text_page(TEXT));
  // On an image of the whole page this point lies 100 units down a sheet of 400, inside the text
  // column that runs from 30 to 150. The background is thus tested where letters were taken out of
  // it. The wide tolerance of 50 leaves room for blurred colours.
  const auto expect_colour = [](const CImage& image, RGB8 expected) {
    const u32 middle = image.GetPixel(image.width / 2, image.height / 4);
    for (int c = 0; c < 3; ++c)
      EXPECT_NEAR(middle >> 8 * c & 255, (std::array{expected.r, expected.g, expected.b}[c]), 50);
  };
  for (const bool by_host : {true, false})
    for (const bool has_masks : {true, false}) {
      SCOPED_TRACE(std::to_string(by_host) + std::to_string(has_masks));
      change("Kernel.Mrc.NewFGCreate", by_host);
      change("Kernel.Mrc.NewBGCreate", by_host);
      change("Kernel.Mrc.MultiSelectorLayer", has_masks);
      make();
      // Must hold before layers 0 and 1 are used below: the foreground comes first, the background
      // after it.
      ASSERT_EQ(kinds, (std::map<u32, int>{{LAYER_KIND_BACKGROUND, 1}, {LAYER_KIND_FOREGROUND, 1}}));
      EXPECT_EQ(set->layers[0].image == nullptr, has_masks);
      if (!has_masks) expect_colour(*set->layers[0].image, RED);
      expect_colour(*set->layers[1].image, WHITE);
    }
}

// A photograph that stands in no zone is dense ink that belongs to no text.
TEST_F(Layers, PhotographsWithoutAZoneArePictures) {
  CImage scan = text_page(TEXT), photograph;
  ASSERT_TRUE(photograph.Create(600, 500, 300, 300, 24));
  draw_photograph(photograph);
  // Halving brings the tones from 5 to 235 down to 2 to 117, so that the whole photograph is dark.
  for (i32 y = 0; y < photograph.height; ++y)
    for (i32 x = 0; x < 3 * photograph.width; ++x) photograph.row(y)[x] /= 2;
  scan.CopyRect(photograph, nullptr, {300, 900});
  load(scan), read(*page);
  // Counts down because a deletion moves the zones behind it: going this way, those still to be
  // looked at keep their index.
  for (int i = page->OCRZoneCount(); i-- > 0;)
    if (page->OCRZone(i).type == WT_GRAPHIC) page->DeleteOCRZone(i);
  make();
  EXPECT_EQ(kinds[LAYER_KIND_IMAGETTE], 1);
  change("Kernel.Mrc.UseImagette", 0);
  make();
  EXPECT_EQ(kinds[LAYER_KIND_IMAGETTE], 0);
}

TEST_F(Layers, APageMayKeepWhatWasFoundForThem) {
  load(text_page(TEXT));
  // The pass without keeping comes first, as a context kept by the other would still be on the
  // page.
  for (const bool is_kept : {false, true}) {
    change("Kernel.Mrc.KeepOrveldata", is_kept);
    make();
    EXPECT_EQ(page->engine_ctx != nullptr, is_kept);
    EXPECT_EQ(page->OCRZoneCount(), 0);
    // A copy, since make() clears kinds. The second round must give the same layers, whether it
    // starts from kept data or from none.
    const std::map<u32, int> first = kinds;
    make();
    EXPECT_EQ(kinds, first);
  }
  EXPECT_EQ(EXPORT(module, FreeOrvelData)(page.get(), false), ERR_OK);
}

// Its text is an image of its own, its file tells of pictures, and nobody has looked for zones.
TEST_F(Layers, DrawnPagesNeedNoZones) {
  CImage drawing = text_page(TEXT), photograph;
  // The photograph is pasted in after loading, so it reaches the page through the images attached
  // below and not through the loaded scan.
  load(drawing);
  ASSERT_TRUE(photograph.Create(600, 500, 300, 300, 24));
  draw_photograph(photograph);
  drawing.CopyRect(photograph, nullptr, {300, 900});
  page->Attach(IMAGE_PREPROCESSED, drawing.Clone());
  page->Attach(IMAGE_PDF_INPUT, drawing.Clone());
  auto info = std::make_unique<PDF_INFO>();
  // Where the photograph was pasted: 300 + 600 = 900 and 900 + 500 = 1400.
  info->bitmaps.push_back({.box = {300, 900, 900, 1400}});
  page->SetPdfInfo(std::move(info));
  // Zone location leaves the ink of the whole page there when the file's tags tell the zones.
  page->GetImage(IMAGE_PAGE_PARSE)->SetRect(nullptr);
  make();
  EXPECT_EQ(kinds,
            (std::map<u32, int>{{LAYER_KIND_BACKGROUND, 1}, {LAYER_KIND_FOREGROUND, 1}, {LAYER_KIND_IMAGETTE, 1}}));
}

// Blocks that passed for text until they were read.
TEST_F(Layers, TheZonesOfAReadPageCount) {
  constexpr u32 FOR_LAYERS = 0x400000;
  CImage scan = text_page(TEXT), photograph;
  ASSERT_TRUE(photograph.Create(600, 500, 300, 300, 24));
  draw_photograph(photograph);
  scan.CopyRect(photograph, nullptr, {300, 900});
  load(scan);
  // Called directly and not through read(), which would free the engine's data before the layers
  // are made.
  ASSERT_EQ(EXPORT(module, LocateOrvelZones)(page.get(), page->GetPageDescriptor(), FOR_LAYERS, nullptr, nullptr),
            ERR_OK);
  ASSERT_EQ(EXPORT(module, OrvelRecognize)(page.get(), nullptr, nullptr, nullptr, &page->GetLetters(), 0), ERR_OK);
  // Cuts the picture zones to 200 of the photograph's 500 rows. A layer that follows the zone ends
  // near 1100, one that follows the ink near 1400, and the limit of 1150 below tells them apart.
  for (int i = 0; i < page->OCRZoneCount(); ++i)
    if (page->OCRZone(i).type == WT_GRAPHIC) page->OCRZone(i).SetRects(std::vector<tagRECT>{{300, 900, 900, 1100}});
  make();
  const auto is_as_high = [](const MrcLayer& l) { return l.kind == LAYER_KIND_IMAGETTE && l.bottom < 1150; };
  EXPECT_TRUE(std::any_of(set->layers, set->layers + set->count, is_as_high));
}

// The light strip at the right has next to no ink.
TEST_F(Layers, PhotographsAreWhole) {
  CImage scan = text_page(TEXT), photograph;
  ASSERT_TRUE(photograph.Create(600, 500, 300, 300, 24));
  draw_photograph(photograph);
  for (i32 y = 0; y < photograph.height; ++y)
    for (i32 x = 0; x < 3 * photograph.width; ++x) {
      u8& value = photograph.row(y)[x];
      // The left 560 pixels get at most 117, the last 40 lie between 200 and 214.
      value = static_cast<u8>(x < 3 * 560 ? value / 2 : 200 + value / 16);
    }
  scan.CopyRect(photograph, nullptr, {300, 900});
  load(scan), make();
  // Has to stop the test here, because find_if would otherwise return the end of the array and the
  // reference would point past it.
  ASSERT_EQ(kinds[LAYER_KIND_IMAGETTE], 1);
  const auto is_picture = [](const MrcLayer& layer) { return layer.kind == LAYER_KIND_IMAGETTE; };
  const MrcLayer& picture = *std::find_if(set->layers, set->layers + set->count, is_picture);
  // Were the light strip lost, the right side would be 860 and far outside the tolerance.
  for (const auto& [side, expected] :
       {std::pair{picture.left, 300}, {picture.top, 900}, {picture.right, 900}, {picture.bottom, 1400}})
    EXPECT_NEAR(side, expected, 4);
}

TEST_F(Layers, MasksMayBeFinerOrCoarserThanTheScan) {
  struct Case {
    const char* setting;
    i32 value, dpi;
  };
  load(text_page(TEXT));
  // The first setting is still on in the second pass, and the big selector must give 900 dpi all
  // the same.
  for (const Case& c : {Case{"Kernel.Mrc.Sel.SubSample", 2, 150}, Case{"Kernel.Mrc.UseBigSelector", 1, 900}}) {
    change(c.setting, c.value);
    make();
    const MrcLayer& text = set->layers[0];
    ASSERT_EQ(text.kind, LAYER_KIND_FOREGROUND);
    // The layer's box counts pixels of the 300 dpi scan, the mask its own: a box 1000 wide needs a
    // mask of 500 at 150 dpi and of 3000 at 900 dpi. One pixel is left for rounding.
    EXPECT_NEAR(text.mask->width, (text.right - text.left) * c.dpi / 300, 1) << c.setting;
    EXPECT_EQ(text.mask->x_res, c.dpi);
  }
}

TEST_F(Layers, BlankPagesAndPhotographsAreOneLayer) {
  CImage scan;
  ASSERT_TRUE(scan.Create(1200, 1600, 300, 300, 24));
  // SetRect sets the bits of the area, which is white in 24 bits and ink in a 1-bit image; null
  // means the whole image.
  scan.SetRect(nullptr);
  load(scan), make();
  EXPECT_EQ(kinds, (std::map<u32, int>{{LAYER_KIND_BACKGROUND, 1}}));
  draw_photograph(scan);
  load(scan), make();
  EXPECT_EQ(kinds, (std::map<u32, int>{{LAYER_KIND_IMAGETTE, 1}}));
}

// A decimal point that is too faint to count as ink would be lost in the small picture of the paper.
TEST_F(Layers, FaintMarksBetweenLettersStay) {
  CImage scan = text_page(TEXT);
  // Looks at a square of 7 by 7 pixels with its upper left corner at x, y: i = 10 is column 3 of
  // row 1. Paper must be pure white to count.
  const auto is_blank = [&scan](i32 x, i32 y) {
    constexpr i32 FREE = 7;
    for (i32 i = 0; i < FREE * FREE; ++i)
      if (scan.GetPixel(x + i % FREE, y + i / FREE) != 0xffffff) return false;
    return true;
  };
  i32 x = 300, y = 160;  // within the text
  while (!is_blank(x, y)) ++x;
  // The dot of 2 by 2 pixels then has at least two white ones around it in the square and touches
  // no letter.
  x += 2, y += 2;
  for (i32 i = 0; i < 4; ++i) std::fill_n(scan.row(y + i / 2) + 3 * (x + i % 2), 3, u8{185});
  load(scan), make();
  bool is_kept = false;
  // Masks start at the corner of their layer, so its left and top are taken off the place on the
  // page.
  for (const MrcLayer& layer : std::span(set->layers, static_cast<std::size_t>(set->count)))
    if (layer.kind == LAYER_KIND_FOREGROUND)
      is_kept |= layer.mask->GetPixel(x - static_cast<i32>(layer.left), y - static_cast<i32>(layer.top)) == 1;
  EXPECT_TRUE(is_kept);
}

// Mostly yellowish paper with some grain, a white box, and a dark one.
TEST_F(Layers, BackgroundsBecomeFewColours) {
  CImage image;
  ASSERT_TRUE(image.Create(300, 200, 24));
  // A fixed seed gives the same grain in each run.
  std::mt19937 random(3);
  const tagRECT white{20, 20, 60, 60}, dark{100, 20, 120, 40};
  for (i32 y = 0; y < image.height; ++y)
    for (i32 x = 0; x < image.width; ++x) {
      const auto uneven = [&random](int value) { return static_cast<u8>(value + static_cast<int>(random() % 17)); };
      const bool in_white = x >= white.left && x < white.right && y >= white.top && y < white.bottom;
      const bool in_dark = x >= dark.left && x < dark.right && y >= dark.top && y < dark.bottom;
      u8* const to = image.row(y) + 3 * x;
      to[0] = uneven(in_white ? 238 : in_dark ? 40 : 210);
      to[1] = uneven(in_white ? 238 : in_dark ? 60 : 200);
      to[2] = uneven(in_white ? 238 : in_dark ? 90 : 160);
    }
  // Row 150 lies below both boxes, so it holds nothing but paper.
  const auto paper_colours = [](const CImage& from) {
    std::set<u32> colours;
    for (i32 x = 0; x < from.width; ++x) colours.insert(from.GetPixel(x, 150));
    return colours.size();
  };
  // Without several colours to begin with, ending up with one would prove nothing.
  ASSERT_GT(paper_colours(image), 4u);
  CPage any;
  for (const i32 mode : {1, 2, 3}) {
    CImage* made = nullptr;
    ASSERT_EQ(EXPORT(module, ConsolidateBG)(&any, mode, &image, 20, &made), ERR_OK);
    // The caller owns the image that was made.
    const std::unique_ptr<CImage> flat(made);
    EXPECT_EQ(paper_colours(*flat), 1u) << mode;
    // The grain adds 0 to 16 to 210, so the middle of the paper's first channel is 218.
    EXPECT_NEAR(flat->GetPixel(200, 150) & 255, 218, 4) << mode;
    // The point is in the dark box, which must keep its own pixels, grain included.
    EXPECT_EQ(flat->GetPixel(110, 30), image.GetPixel(110, 30)) << mode;
  }
}

TEST_F(Layers, WhatAPageKeepsEndsWithItOrBefore) {
  for (const bool by_hand : {false, true}) {
    CPage asked;
    MrcMemLayerSet* none = nullptr;
    // The request fails for want of a context but still leaves mrc_info on the page, which is what
    // this test needs.
    EXPECT_EQ(EXPORT(module, GetMrcMemLayers)(&asked, &none), ERR_NO_CONTEXT);
    ASSERT_NE(asked.mrc_info, nullptr);
    if (by_hand) {
      EXPECT_EQ(EXPORT(module, DeleteMrcInfo)(asked.mrc_info), ERR_OK);
      // The page must forget what was deleted, or its own end would meet it again. In the other
      // pass the destructor does the whole work.
      EXPECT_EQ(asked.mrc_info, nullptr);
    }
  }
}

// A file of the image, in memory that free() takes.
MrcMemLayer in_memory(const CImage& image, const tagRECT& place) {
  // The process number keeps test programs that run side by side from sharing a file.
  const std::filesystem::path path = std::filesystem::temp_directory_path() / ("layer-" + std::to_string(getpid()));
  EXPECT_EQ(image.Save(path.c_str()), 0);
  MrcMemLayer layer{.size = static_cast<i32>(std::filesystem::file_size(path)),
                    .left = place.left,
                    .top = place.top,
                    .right = place.right,
                    .bottom = place.bottom};
  layer.data = static_cast<u8*>(std::malloc(static_cast<std::size_t>(layer.size)));
  std::ifstream(path, std::ios::binary).read(reinterpret_cast<char*>(layer.data), layer.size);
  std::filesystem::remove(path);
  return layer;
}

TEST_F(Layers, FilesInMemoryBecomeAPage) {
  CImage text, picture;
  ASSERT_TRUE(text.Create(400, 300, 1) && picture.Create(50, 40, 24));  // the picture is black
  const tagRECT letter{20, 20, 40, 60};
  text.SetRect(&letter);
  // The set, its entries and their data come from the C allocator because DeleteMrcMemLayers
  // releases them; calloc also leaves unset fields at zero.
  auto* const files = static_cast<MrcMemLayerSet*>(std::calloc(1, sizeof(MrcMemLayerSet)));
  files->entries = static_cast<MrcMemLayer*>(std::calloc(3, sizeof(MrcMemLayer)));
  files->count = 3, files->xScaleNum = files->yScaleNum = 2, files->xScaleDen = files->yScaleDen = 1,
  files->bitsPerPixel = 24;
  files->entries[0] = in_memory(text, {});
  // Places are scaled by 2 / 1, so this one runs from 200, 100 to 500, 180 on a page 400 wide.
  files->entries[1] = in_memory(picture, {100, 50, 250, 90});  // doubled, and reaching over the page's edge
  const tagRECT left_half{0, 0, 25, 40};
  picture.SetRect(&left_half);
  // Scaled, it covers -100 to 100 across and 220 to 280 down. The white half falls on -100 to 0,
  // off the page, the black one on 0 to 100: ink at x = 5 and 90, none at 110.
  files->entries[2] = in_memory(picture, {-50, 110, 50, 140});  // only the black half lies on the page
  CPage* made = nullptr;
  ASSERT_EQ(EXPORT(module, LoadMrcMemLayers)(files, &made), ERR_OK);
  const std::unique_ptr<CPage> composed(made);
  const CImage &colours = *composed->GetImage(IMAGE_PREPROCESSED), &ink = *composed->GetImage(IMAGE_PAGE_PARSE);
  for (const auto& [x, y, is_ink] : {std::tuple{30, 30, true},
                                     {10, 10, false},
                                     {190, 120, false},
                                     {399, 101, true},
                                     {5, 250, true},
                                     {90, 250, true},
                                     {110, 250, false}}) {
    EXPECT_EQ(colours.GetPixel(x, y), is_ink ? 0 : 0xffffff) << x << ',' << y;
    EXPECT_EQ(ink.GetPixel(x, y), is_ink ? 1u : 0u) << x << ',' << y;
  }
  // Loading has not taken the files over, so they can be changed, loaded again and finally deleted
  // here.
  files->entries[1].size /= 2;  // a file that is cut short
  made = nullptr;
  EXPECT_NE(EXPORT(module, LoadMrcMemLayers)(files, &made), ERR_OK);
  EXPECT_EQ(made, nullptr);
  EXPECT_EQ(EXPORT(module, DeleteMrcMemLayers)(files), ERR_OK);
}

TEST_F(Layers, AMaskReadsLikeItsPage) {
  change("Kernel.Mrc.MultiSelectorLayer", 0);
  load(text_page(TEXT)), make();
  ASSERT_EQ(set->layers[0].kind, LAYER_KIND_FOREGROUND);
  auto* const files = static_cast<MrcMemLayerSet*>(std::calloc(1, sizeof(MrcMemLayerSet)));
  files->entries = static_cast<MrcMemLayer*>(std::calloc(1, sizeof(MrcMemLayer)));
  files->count = 1, files->xScaleNum = files->yScaleNum = files->xScaleDen = files->yScaleDen = 1;
  files->entries[0] = in_memory(*set->layers[0].mask, {});
  CPage* made = nullptr;
  ASSERT_EQ(EXPORT(module, LoadMrcMemLayers)(files, &made), ERR_OK);
  // The files go before the page is read, so the page must not depend on their memory.
  EXPECT_EQ(EXPORT(module, DeleteMrcMemLayers)(files), ERR_OK);
  const std::unique_ptr<CPage> composed(made);
  EXPECT_EQ(read(*composed), read(*page));
}

}  // namespace
}  // namespace zenk
