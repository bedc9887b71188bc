// Colours of words and cells, on drawn pages whose letters are known.
#include "Engine/cpparse/foreground.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <memory>

#include "Engine/cpparse/foreground/colour_groups.h"
#include "Engine/cpparse/foreground/soft_colours.h"
#include "drawn/drawn_page.h"
#include "drawn/page_truth.h"
#include "host/image/image_ops.h"

namespace zenk {
namespace {

// The drawn page as a host has it after recognition.
std::unique_ptr<CPage> read_page(const drawn::Drawing& drawing) {
  auto page = std::make_unique<CPage>();
  // The host gets clones, so one drawing can serve several hosts, as it does where colours are
  // switched off.
  page->Attach(IMAGE_PREPROCESSED, drawing.colour.Clone());
  CImage bw;
  EXPECT_EQ(ImgConvert2BW_1(drawing.colour, 0, 50, 0, 0, bw), ERR_OK);
  page->Attach(IMAGE_PAGE_PARSE, bw.Clone());
  page->Attach(IMAGE_OCR, bw.Clone());
  for (const drawn::Zone& drawn : drawing.zones) {
    CZone zone;
    zone.SetRects(drawn.rects);
    zone.type = drawn.kind == drawn::ZoneKind::table ? WT_TABLE : WT_FLOW;
    // Inserting at the current count appends, so zones keep the order in which they were drawn and
    // zone 0 is the first.
    page->InsertOCRZone(page->OCRZoneCount(), zone);
  }
  page->GetLetters().Attach(drawn::letters_of(drawing));
  return page;
}

bool is_near(u32 colour, RGB8 truth, i32 limit) {
  const RGB8 c = unpacked_colour(colour);
  // Values from NO_COLOUR upwards are no colours and must fail, even if their bytes happen to be
  // close to the truth.
  return colour < NO_COLOUR && largest_difference(c, truth) <= limit;
}

// RED and NAVY are the #be1428 and #14288c of the text below: be, 14 and 28 are 190, 20 and 40.
// The spelled and the numeric forms have to change together.
constexpr RGB8 RED{190, 20, 40}, NAVY{20, 40, 140}, SAND{235, 215, 170};

TEST(Foreground, WordsHaveTheColourOfTheirInk) {
  drawn::Page page;
  page.add(
      drawn::Text{.paragraphs = {{.text = "Thin <span color=\"#be1428\">scarlet words</span> stand among black "
                                          "ones, and <span color=\"#14288c\">others</span> are blue."},
                                 {.text = "Headings are thick", .font = {.size = 18, .bold = true}, .colour = RED}},
                  .columns = {{50, 50, 300, 120}}});
  const drawn::Drawing drawing = drawn::draw(page, {.dpi = 300, .colour = true, .grain = 3, .blur = 1.2});
  const std::unique_ptr<CPage> host = read_page(drawing);
  foreground_step(*host, nullptr, 1, false);
  const CLetterCont& letters = host->GetLetters();
  // Counts drawn letters, which have no spaces among them, while the host's letters do. It moves
  // on only for a letter that is no space.
  std::size_t i = 0;
  for (const LETTER& letter : letters.letters()) {
    if (letter.code == ' ') continue;
    const RGB8 truth = drawing.letters[i++].colour;
    const u32 found = letters.colour(letter.fg_colour);
    // Black ink is the default and is reported as no colour, not as a black one.
    if (truth == RGB8{})
      EXPECT_EQ(found, NO_COLOUR) << static_cast<char>(letter.code);
    else
      EXPECT_TRUE(is_near(found, truth, 30)) << static_cast<char>(letter.code) << std::hex << found;
  }
  // Without this, a page that lost its last letters would pass.
  EXPECT_EQ(i, drawing.letters.size());

  // Who wants no colours gets none, and black and white has no others.
  for (const i32 retain : {0, 2}) {
    // Each round needs a fresh host, since the step writes its colours into the letters.
    const std::unique_ptr<CPage> plain = read_page(drawing);
    foreground_step(*plain, nullptr, retain, false);
    for (const LETTER& letter : plain->GetLetters().letters()) EXPECT_EQ(letter.fg_colour, 0);
  }
}

TEST(Foreground, CellsHaveTheirFills) {
  drawn::Table table{.area = {50, 50, 300, 90}, .rows = {{"Year", "Ships"}, {"1901", "417"}, {"1902", "431"}}};
  table.fills = {{SAND, SAND}, {{}, {}}, {NAVY, {}}};
  drawn::Page page;
  page.add(table);
  const drawn::Drawing drawing = drawn::draw(page, {.dpi = 300, .colour = true, .grain = 3, .blur = 1.2});
  const std::unique_ptr<CPage> host = read_page(drawing);
  CZone& zone = host->OCRZone(0);
  // Cells are measured from the corner of the zone, not of the page, so the first starts at 0, 0.
  const i32 width = zone.rect.width() / 2, height = zone.rect.height() / 3;
  std::vector<CELL_INFO> cells;
  for (i32 row = 0; row < 3; ++row)
    for (i32 column = 0; column < 2; ++column)
      cells.push_back({.rect = {column * width, row * height, (column + 1) * width, (row + 1) * height},
                       .side_width = {3, 3, 3, 3}});
  // The cells went in row by row, so cell i is in row i / 2 and column i % 2. The navy one, in the
  // third row and first column, is number 4.
  zone.table = std::make_shared<CTable>(cells, std::vector<i32>{0, height, 2 * height, 3 * height},
                                        std::vector<i32>{0, width, 2 * width});
  foreground_step(*host, nullptr, 1, false);
  // Cells drawn without a fill are expected to have the white of the paper.
  const RGB8 expected[] = {SAND, SAND, {255, 255, 255}, {255, 255, 255}, NAVY, {255, 255, 255}};
  for (int i = 0; i < 6; ++i) {
    SCOPED_TRACE(i);
    EXPECT_TRUE(is_near(host->OCRZone(0).table->GetCellColor(i), expected[i], 10));
  }
}

PrintedItem word(RGB8 colour, RGB8 ground, bool is_inverse = false) {
  PrintedItem item;
  item.text = colour, item.ground = ground, item.is_inverse = is_inverse;
  return item;
}

TEST(Foreground, GreysBecomeBlackOrWhiteAndPlainColoursStay) {
  constexpr RGB8 SKY{200, 220, 240}, GREYS[] = {{0, 0, 0}, {170, 170, 170}, {119, 119, 119}};
  for (const bool is_inverse : {false, true}) {
    std::vector<PrintedItem> words;
    for (const RGB8 grey : GREYS) words.push_back(word(grey, SKY, is_inverse));
    words.push_back(word({190, 20, 40}, SKY, is_inverse));
    consolidate_words(words, {});
    // Ordinary words all take the black, the darkest of the three greys. Inverse ones all take
    // 170, the lightest of the three, not pure white.
    for (int i = 0; i < 3; ++i) EXPECT_EQ(words[i].text, is_inverse ? GREYS[1] : GREYS[0]);
    EXPECT_EQ(words[3].text, (RGB8{190, 20, 40}));
  }
  // Words of one colour share it, however they were scanned.
  std::vector<PrintedItem> reds{word({190, 20, 40}, SKY), word({200, 28, 46}, SKY), word({180, 12, 34}, SKY)};
  consolidate_words(reds, {});
  // The expected colour is that of the first word and also the exact mean: 190, 200 and 180 give
  // 190, and the other channels give 20 and 40.
  for (const PrintedItem& red : reds) EXPECT_EQ(red.text, (RGB8{190, 20, 40}));
}

// On one half of the sheet the light is browner. There a pale blue heading is as grey as black letters are elsewhere.
TEST(Foreground, SoftColoursAreToldFromTheWordsAround) {
  const auto soft = [](i32 zone, i32 letters, RGB8 smeared) {
    PrintedItem item{.letters = letters, .zone = zone};
    item.smeared = smeared, item.has_ground = true;
    return item;
  };
  constexpr RGB8 BLACK{137, 126, 119}, BROWNER{142, 126, 112}, HEADING{130, 147, 146};
  // The 200 letters of zone 1 set what black looks like there. Against them the 11 of the heading
  // have 12 less red and 34 more blue, while BROWNER differs from BLACK by no more than 7 in a
  // channel.
  std::vector<PrintedItem> words{soft(0, 300, BLACK), soft(1, 200, BROWNER), soft(1, 11, HEADING)};
  find_soft_colours(words);
  EXPECT_EQ(words[0].text, RGB8{});
  EXPECT_EQ(words[1].text, RGB8{});
  // The smeared heading has only 16 more blue than red. The colour found has to be clearly
  // stronger than what was measured.
  EXPECT_GT(words[2].text.b, words[2].text.r + 30);
}

}  // namespace
}  // namespace zenk
