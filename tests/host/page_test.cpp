// A page's images, zones and coordinates.
#include "host/page/page.h"

#include <gtest/gtest.h>

#include <cmath>
#include <filesystem>
#include <fstream>
#include <sstream>

#include "tests/temporary_folder.h"

namespace zenk {
namespace {

// The caller gets a bare pointer and no test deletes it: each image is handed to CPage::Attach,
// and the page keeps it. A failed Create marks the test as failed but still returns the image.
CImage* blank_image(i32 width, i32 height, i32 bits) {
  auto* image = new CImage;
  EXPECT_TRUE(image->Create(width, height, bits));
  return image;
}

CZone text_zone(std::initializer_list<tagRECT> rects) {
  CZone zone;
  for (const tagRECT& r : rects) zone.AddRect(r.left, r.top, r.right, r.bottom);
  return zone;
}

// A file that is missing or empty gives an empty string, so a save that wrote nothing shows up as
// a different text.
std::string file_text(const std::string& path) {
  std::stringstream text;
  text << std::ifstream(path).rdbuf();
  return text.str();
}

TEST(PageTest, OnlyLivingPagesAreHandles) {
  static int deleted;
  deleted = 0;
  // Adds one only if the page still counts as a handle while it dies. The expected 1 thus proves
  // two things: the hook ran once, and it ran before the handle became invalid.
  CPage::on_delete = [](CPage& dying) { deleted += CPage::CheckHandle(&dying) == &dying; };
  auto page = std::make_unique<CPage>();
  // A host's handle outlives its page; volatile hides that from the compiler's own check.
  void* volatile handle = page.get();
  EXPECT_EQ(CPage::CheckHandle(handle), page.get());
  page.reset();
  // The hook belongs to the class, so pages of later tests would still run it.
  CPage::on_delete = nullptr;
  EXPECT_EQ(deleted, 1);
  EXPECT_EQ(CPage::CheckHandle(handle), nullptr);
  EXPECT_EQ(CPage::CheckHandle(nullptr), nullptr);
}

TEST(PageTest, ImagesHaveOneOwnerEach) {
  CPage page;
  EXPECT_EQ(page.CreateImage(IMAGE_OCR), nullptr);
  CImage* image = blank_image(40, 30, 1);
  page.Attach(IMAGE_PREPROCESSED, image);
  // Attaching an image where it already is must not free it, as the next lines go on using the
  // pointer.
  page.Attach(IMAGE_PREPROCESSED, image);
  page.Attach(IMAGE_LAYER, image);  // already at another place: that one gets a copy
  EXPECT_EQ(page.GetImage(IMAGE_PREPROCESSED), image);
  EXPECT_NE(page.GetImage(IMAGE_LAYER), image);
  EXPECT_EQ(page.GetImage(IMAGE_LAYER)->GetParentPage(), &page);

  ASSERT_NE(page.CreateImage(IMAGE_OCR), nullptr);
  EXPECT_NE(page.GetImage(IMAGE_OCR), page.GetImage(IMAGE_PAGE_PARSE));
  EXPECT_EQ(page.GetImage(IMAGE_PDF_INPUT), nullptr);
  page.Attach(PAGE_IMAGES, blank_image(1, 1, 1));
  EXPECT_EQ(page.GetImage(PAGE_IMAGES), nullptr);
}

TEST(PageTest, ZonesLieOnThePage) {
  CPage page;
  page.Attach(IMAGE_OCR, blank_image(100, 100, 1));
  // On an empty page only index 0 is open. The next two zones are refused for having no width and
  // for starting at x = 100, just past the last column, 99.
  EXPECT_FALSE(page.InsertOCRZone(1, text_zone({{0, 0, 10, 10}})));
  EXPECT_FALSE(page.InsertOCRZone(0, text_zone({{5, 5, 5, 20}})));
  EXPECT_FALSE(page.InsertOCRZone(0, text_zone({{100, 0, 120, 10}})));
  // Only the box is set, without rectangles. Insertion makes it the zone's one rectangle, and the
  // next zone, put in at 0, moves this one to index 1.
  CZone box_only;
  box_only.rect = {50, 50, 60, 60};
  EXPECT_TRUE(page.InsertOCRZone(0, box_only));
  EXPECT_TRUE(page.InsertOCRZone(0, text_zone({{10, 10, 30, 40}})));
  EXPECT_EQ(page.OCRZone(1).rects.size(), 1u);

  // The new rectangle loses what the zone has already.
  EXPECT_TRUE(page.AddOCRZoneRect(0, {20, 20, 50, 40}));
  const CZone& zone = page.OCRZone(0);
  EXPECT_EQ(zone.rect, (tagRECT{10, 10, 50, 40}));
  ASSERT_EQ(zone.rects.size(), 2u);
  // Columns 20 to 29 belong to {10, 10, 30, 40} already, so the new piece starts at 30.
  EXPECT_EQ(zone.rects[1], (tagRECT{30, 20, 50, 40}));
  EXPECT_TRUE(zone.RectInZone(tagRECT{12, 25, 48, 39}));   // over both rectangles
  EXPECT_FALSE(zone.RectInZone(tagRECT{12, 15, 48, 39}));  // the corner above the second one is outside
  EXPECT_TRUE(zone.PntInZone(49, 20));
  EXPECT_FALSE(zone.PntInZone(50, 20));
}

TEST(PageTest, ZonesAreCutAndLaidOutAgain) {
  CPage page;
  page.Attach(IMAGE_OCR, blank_image(100, 100, 1));
  ASSERT_TRUE(page.InsertOCRZone(0, text_zone({{10, 10, 50, 30}, {10, 30, 30, 50}})));
  // Cuts the first rectangle to {10, 10, 30, 30}. The second ends at x = 30 and keeps its shape,
  // and the box shrinks to fit both.
  page.SubOCRZoneRect(0, {30, 0, 60, 40});
  EXPECT_EQ(page.OCRZone(0).rect, (tagRECT{10, 10, 30, 50}));
  // One rectangle off the page is enough to have the whole list refused.
  const tagRECT good[] = {{20, 20, 40, 40}}, bad[] = {{20, 20, 40, 40}, {110, 0, 120, 10}};
  EXPECT_FALSE(page.SetOCRZoneLayout(0, {}));
  EXPECT_FALSE(page.SetOCRZoneLayout(0, bad));
  EXPECT_TRUE(page.SetOCRZoneLayout(0, good));
  EXPECT_EQ(page.OCRZone(0).rect, good[0]);

  CELL_INFO frame;
  EXPECT_EQ(page.GetOCRZoneParentFrameIndex(0), -1);
  // The zone is now {20, 20, 40, 40}. The first two frames hold it and the third, which begins at
  // 25, does not; the tighter of the two is the answer.
  for (const tagRECT& rect : {tagRECT{0, 0, 90, 90}, {15, 15, 45, 45}, {25, 25, 90, 90}})
    frame.rect = rect, page.InsertFrame(-1, frame);
  EXPECT_EQ(page.GetOCRZoneParentFrameIndex(0), 1);

  page.SubOCRZoneRect(0, {0, 0, 100, 100});
  EXPECT_TRUE(page.OCRZone(0).rects.empty());
}

TEST(PageTest, LettersFollowTheirZones) {
  CPage page;
  for (u16 zone = 0; zone < 4; ++zone) {
    page.InsertOCRZone(zone, text_zone({{0, 0, 10, 10}}));
    LETTER letter;
    letter.zone = zone, letter.code = static_cast<u16>('a' + zone);
    page.GetLetters().AddLetter(&letter);
  }
  // Later zones move up and their letters are renumbered. Without zone 1, "b" is gone and "c" and
  // "d" stand in 1 and 2. Without zone 0, "a" stays with NO_ZONE, and "c" and "d" end in 0 and 1.
  // Two zones are left, so index 2 is refused.
  EXPECT_TRUE(delete_zone(page, 1, ZONE_LETTERS::DROP));
  EXPECT_TRUE(delete_zone(page, 0, ZONE_LETTERS::KEEP));
  EXPECT_FALSE(delete_zone(page, 2, ZONE_LETTERS::DROP));
  const std::vector<LETTER>& letters = page.GetLetters().letters();
  EXPECT_EQ(page.GetLetters().Text(), "acd");
  EXPECT_EQ(letters[0].zone, NO_ZONE);
  EXPECT_EQ(letters[1].zone, 0);
  EXPECT_EQ(letters[2].zone, 1);
}

// Two rows; a rule runs between them, and one between the columns of the upper row.
TEST(PageTest, TablesTellTheirInnerRules) {
  std::vector<CELL_INFO> cells(4);
  for (i32 i = 0; i < 4; ++i) {
    cells[i].rect = {i % 2 * 100, i / 2 * 50, i % 2 * 100 + 100, i / 2 * 50 + 50};
    // Sides 1 and 3 are top and bottom, 2 is the right. The outer edges get a width too, yet only
    // the rule at y = 50 is expected back, joined over both columns. For the rule at x = 100, a
    // width on one of its two cells is enough.
    cells[i].side_width[1] = cells[i].side_width[3] = 2;
  }
  cells[0].side_width[2] = 1;
  CZone zone = text_zone({{0, 0, 200, 100}});
  zone.table = std::make_shared<CTable>(cells, std::vector{0, 50, 100}, std::vector{0, 100, 200});
  const std::vector<TABLE_SPLITTER> rows = zone.table->row_splitters(), columns = zone.table->column_splitters();
  ASSERT_EQ(rows.size(), 1u);
  EXPECT_EQ(rows[0].at, 50);
  EXPECT_EQ(rows[0].to, 200);
  ASSERT_EQ(columns.size(), 1u);
  EXPECT_EQ(columns[0].to, 50);

  CZone copy = zone;
  // Both zones share one table up to here. Writing has to give the copy a table of its own, or the
  // colour would show in the first zone too.
  copy.set_cell_fill(1, 0xFF);
  EXPECT_EQ(copy.table->GetCellColor(1), 0xFFu);
  EXPECT_EQ(zone.table->GetCellColor(1), NO_COLOUR);
}

// A page that was enlarged twice and turned by 10 degrees: the zone file has the pixels of the scan.
TEST(PageTest, ZoneFileInPixelsOfTheScan) {
  CPage page;
  page.Attach(IMAGE_OCR, blank_image(500, 500, 1));
  page.original_size = {200, 200};
  const f64 c = 2 * std::cos(M_PI / 18), s = 2 * std::sin(M_PI / 18);
  page.transform = {c, s, 0, -s, c, 0, 60, 10, 1};
  CZone zone = text_zone({{100, 100, 200, 150}});
  zone.type = WT_TABLE;
  ASSERT_TRUE(page.InsertOCRZone(0, zone));

  const TEMPORARY_FOLDER folder;
  const std::string path = folder.file("page.zones");
  ASSERT_TRUE(save_text_zones(path.c_str(), page, false));
  EXPECT_EQ(file_text(path), "100 100 100 50 Table 1\n");
  // The third argument asks for pixels of the scan, the fourth adds to the file instead of
  // replacing it.
  ASSERT_TRUE(save_text_zones(path.c_str(), page, true, true));
  // By hand: a corner (x, y) comes from (c (x - 60) + s (y - 10), c (y - 10) - s (x - 60)) / 4.
  EXPECT_EQ(file_text(path), "100 100 100 50 Table 1\n28 32 53 33 Table 1\n");
  EXPECT_FALSE(save_text_zones("/no/such/folder/x.zones", page, true));
}

}  // namespace
}  // namespace zenk
