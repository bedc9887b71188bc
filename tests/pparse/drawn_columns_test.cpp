// Page parse as a whole: columns with headings across, a picture that text flows around, a table and side notes, as
// they come from the host.

#include <gtest/gtest.h>

#include <map>

#include "Engine/pcon/rectangles/polygon_rectangles.h"
#include "Engine/pparse/parse_entry.h"
#include "drawn/dice.h"
#include "drawn/sample_pages.h"
#include "host/loading/page_load.h"

namespace zenk {
namespace {

struct COLUMNS {
  i32 columns;
  drawn::Scan scan;
};

// GoogleTest finds this by argument-dependent lookup and prints the parameter with it when a case
// fails, so it must stay in the namespace of COLUMNS.
void PrintTo(const COLUMNS& c, std::ostream* out) {
  *out << c.columns << " columns, " << c.scan.dpi << " dpi, skew " << c.scan.skew << ", specks " << c.scan.specks;
}

// A letter's place in the image that the engine sees.
I2BOX seen(const tagRECT& box, const CPage& page) {
  // Row vector times matrix, with the shift in m[6] and m[7]. Two opposite corners are enough for
  // holds(): under such a mapping their midpoint is the mapped centre of the letter, apart from
  // rounding, even when the page is turned.
  const auto& m = page.transform;
  I2BOX result;
  for (const I2COORD p : {to_box(box).top_left(), to_box(box).bottom_right()})
    result |= I2COORD{clamp_i16(static_cast<i32>(p.x * m[0] + p.y * m[3] + m[6])),
                      clamp_i16(static_cast<i32>(p.x * m[1] + p.y * m[4] + m[7]))};
  return result;
}

// The rectangles of each text region that page parse finds.
std::vector<std::vector<tagRECT>> text_areas(const PIXELS& image) {
  POLY_LIST tree;
  ParseJob job{.image = image, .tree = tree};
  engine_state().allow();
  // EXPECT and not ASSERT, because ASSERT returns without a value and cannot stand in a function
  // that returns one.
  EXPECT_EQ(text_decomp_image(job), ERR_OK);
  // Tree and job end with this function, so callers get copies of the rectangles and no pointers
  // to regions.
  std::vector<std::vector<tagRECT>> areas;
  for (const POLY_REGN* region : job.text_regions) areas.push_back(polygon_rectangles(*region));
  return areas;
}

bool holds(const std::vector<tagRECT>& rects, const I2BOX& letter) {
  // The centre decides, so a letter that sticks out a little still counts as held. Right and
  // bottom edges are exclusive: of two rectangles that meet at x = 50, the right one holds a
  // centre at 50.
  const i32 x = (letter.x0 + letter.x1) / 2, y = (letter.y0 + letter.y1) / 2;
  return std::ranges::any_of(
      rects, [x, y](const tagRECT& r) { return r.left <= x && x < r.right && r.top <= y && y < r.bottom; });
}

// What a region holds of a zone. One or two letters may reach in from outside: regions end at whole cells.
struct PART {
  i32 letters = 0;
  I2BOX box;
};
// Both parts need at least three letters, no shared columns, and a shared height of more than half
// the lower part. With heights of 100 and 30, they must overlap by more than 15 rows. A heading
// above a column therefore does not count.
bool stand_side_by_side(const PART& a, const PART& b) {
  return std::min(a.letters, b.letters) > 2 && a.box.h_overlap(b.box) <= 0 &&
         a.box.v_overlap(b.box) > std::min(a.box.height(), b.box.height()) / 2;
}

class DrawnColumns : public testing::TestWithParam<COLUMNS> {};

TEST_P(DrawnColumns, ComeApartAndKeepTheirLetters) {
  const drawn::Drawing drawing = drawn::draw(drawn::columns_page(GetParam().columns), GetParam().scan);
  std::unique_ptr<CPage> page;
  ASSERT_EQ(LoadPage(drawing.bw, {}, page), ERR_OK);
  const std::vector<std::vector<tagRECT>> areas = text_areas(PIXELS(*page->GetImage(IMAGE_PAGE_PARSE)));
  // One map for each area, from a zone's number to the part of that zone found there. Two columns
  // that were not cut apart show up as two zones side by side in one map.
  std::vector<std::map<i32, PART>> zones_in(areas.size());
  std::size_t missed = 0;
  for (const drawn::Letter& letter : drawing.letters) {
    const I2BOX box = seen(letter.box, *page);
    const auto area = std::ranges::find_if(areas, [&box](const auto& rects) { return holds(rects, box); });
    if (area == areas.end()) {
      ++missed;
      continue;
    }
    PART& part = zones_in[area - areas.begin()][letter.zone];
    ++part.letters;
    part.box |= box;
  }
  // Whole-number division: 2400 letters allow 4 misses, and fewer than 500 allow none.
  EXPECT_LE(missed, drawing.letters.size() / 500);
  for (const auto& zones : zones_in)
    for (auto a = zones.begin(); a != zones.end(); ++a)
      for (auto b = std::next(a); b != zones.end(); ++b)
        EXPECT_FALSE(stand_side_by_side(a->second, b->second)) << "zones " << a->first << " and " << b->first;
}

// In typewriting, the spaces of lines often lie one below the other.
TEST(DrawnLetter, LinesStayWhole) {
  for (u32 seed = 1; seed <= 8; ++seed) {
    drawn::Drawing drawing = drawn::draw(drawn::letter_page(seed));
    const std::vector<std::vector<tagRECT>> areas = text_areas(PIXELS(drawing.bw));
    for (const drawn::Line& line : drawing.lines) {
      // These pages go to the parser without LoadPage, so the drawing's own coordinates hold and
      // seen() is not needed.
      const auto area_of = [&](i32 word) {
        const I2BOX box = to_box(drawing.words[word].box);
        return std::ranges::find_if(areas, [&box](const auto& rects) { return holds(rects, box); });
      };
      EXPECT_EQ(area_of(line.first_word), area_of(line.first_word + line.words - 1))
          << "seed " << seed << ", line at " << line.box.top;
    }
  }
}

// Smeared ink where a word stood, with specks far above and below.
TEST(DrawnLetter, ABlotDoesNotPartALine) {
  drawn::Page page;
  page.add(drawn::Text{.paragraphs = {{.text = "It was prompted by no lack of respect for XXXX of the oldest and most",
                                       .font = {.family = "Liberation Mono", .size = 11},
                                       .align = drawn::Align::left}},
                       .columns = {{40, 100, 520, 30}}});
  drawn::Drawing drawing = drawn::draw(page);
  // Counted from 0, word 9 is the "XXXX" of the text above. Changing the words before it moves the
  // index.
  const drawn::Word& word = drawing.words[9];
  // Eight pixels to a byte, the leftmost in the highest bit: x = 10 sets 0x80 >> 2 = 0x20 in byte
  // 1. The OR keeps ink that is already there.
  const auto ink = [&drawing](i32 x, i32 y) { drawing.bw.row(y)[x / 8] |= static_cast<u8>(0x80 >> x % 8); };
  for (i32 y = word.box.top; y < word.box.bottom; ++y)
    for (i32 x = word.box.left; x < word.box.right; ++x) ink(x, y);
  drawn::Dice dice(1);
  // Specks of 3 x 3 pixels, starting from 45 rows above the word's top to 74 below it. They may
  // overlap each other and the text.
  for (i32 i = 0; i < 250; ++i) {
    const i32 x = word.box.left - 8 + static_cast<i32>(dice.below(110)),
              y = word.box.top - 45 + static_cast<i32>(dice.below(120));
    for (i32 k = 0; k < 9; ++k) ink(x + k % 3, y + k / 3);
  }
  const std::vector<std::vector<tagRECT>> areas = text_areas(PIXELS(drawing.bw));
  const auto area_of = [&](const drawn::Word& w) {
    return std::ranges::find_if(areas, [&w](const auto& rects) { return holds(rects, to_box(w.box)); }) - areas.begin();
  };
  EXPECT_EQ(area_of(drawing.words.front()), area_of(drawing.words.back()));
}

constexpr drawn::Scan CLEAN{.dpi = 300}, DIRTY{.dpi = 300, .skew = 2, .specks = 0.01}, SMALL{.dpi = 150, .skew = 2},
    LARGE{.dpi = 600, .skew = -2, .specks = 0.01};

// Nine of the sixteen pairs. Each number of columns is tried on the clean scan and on at least one
// harder scan, and four columns on two of those.
INSTANTIATE_TEST_SUITE_P(Scans, DrawnColumns,
                         testing::Values(COLUMNS{1, CLEAN}, COLUMNS{2, CLEAN}, COLUMNS{3, CLEAN}, COLUMNS{4, CLEAN},
                                         COLUMNS{1, LARGE}, COLUMNS{2, SMALL}, COLUMNS{3, DIRTY}, COLUMNS{4, LARGE},
                                         COLUMNS{4, SMALL}));

}  // namespace
}  // namespace zenk
