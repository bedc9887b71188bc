// Text regions after blocking: what belongs together is one region.
#include <gtest/gtest.h>

#include <algorithm>
#include <memory>
#include <string>
#include <vector>

#include "Core/ocrclass/records/engine_state.h"
#include "Core/ocrclass/records/zone_part.h"
#include "Core/ocrclass/regions/region_tree.h"
#include "Engine/blocking/baselines/sublines.h"
#include "Engine/blocking/blocking.h"
#include "Engine/blocking/grid/make_lines.h"
#include "Engine/blocking/grid/page_orientation.h"
#include "Engine/blocking/region_tidying.h"
#include "tests/core/boxed_clumps.h"

namespace zenk {
namespace {

// A page of 1000 x 1000 pixels at 300 dpi. Letters are 20 pixels wide and high, and stand 30 apart.
class BlockedPage {
 public:
  BlockedPage() : clumps_({}) { engine_state().allow(); }

  // A region with a line of letters at each of some heights.
  POLY_REGN& text(i32 x, const std::vector<i32>& lines, i32 letters, i32 size = 20) {
    // The pitch is one and a half sizes, so 20 letters of 20 pixels from x = 100 start at 100,
    // 130, up to 670, and end at 690. The texts expected below are one pixel larger on each side,
    // hence "99,...,691".
    return words(x, lines, {letters}, size, 3 * size / 2);
  }
  // The same with words of so many letters, as they are printed.
  POLY_REGN& words(i32 x, const std::vector<i32>& lines, const std::vector<i32>& lengths, i32 size = 20,
                   i32 pitch = 24) {
    POLY_REGN& region = add(TEXT_REGN);
    for (const i32 y : lines) {
      // Letters advance by the pitch and each word adds half a size. With 20 and 24, letters stand
      // 4 pixels apart and words 14. For prose, with 10 and 12, the last of 21 letters starts 255
      // pixels in and ends at 265, which is 267 with the margin of a pixel on both sides.
      i32 left = x;
      for (const i32 letters : lengths) {
        for (i32 i = 0; i < letters; ++i, left += pitch) add_letter(region, {left, y, left + size, y + size});
        left += size / 2;
      }
    }
    // add_letter has grown region.box letter by letter. The temporary copy keeps the argument
    // apart from the box of the same region that is passed with it.
    vect_set_box(region, I2BOX(region.box));
    // A region has to stand in two places: add() puts it into the tree, and this puts it into the
    // list that the job works through.
    job_.text_regions.push_back(&region);
    return region;
  }
  // Upright ones below each other, from one height to another each.
  void strokes(i32 x, const std::vector<std::pair<i32, i32>>& lines) {
    POLY_REGN& region = add(TEXT_REGN);
    for (const auto& [top, bottom] : lines) add_letter(region, {x, top, x + 4, bottom});
    vect_set_box(region, I2BOX(region.box));
    job_.text_regions.push_back(&region);
  }
  // Running text, 267 pixels wide.
  POLY_REGN& prose(i32 x, i32 y) { return words(x, {y, y + 15, y + 30, y + 45}, {4, 6, 5, 6}, 10, 12); }
  // Lines of so many words each, 15 pixels apart.
  void paragraphs(i32 x, i32 y, const std::vector<std::size_t>& lines) {
    POLY_REGN& region = add(TEXT_REGN);
    for (const std::size_t count : lines) {
      for (std::size_t word = 0; word < count; ++word)
        for (i32 i = 0; i < 4; ++i) {
          // Four letters of 12 pixels and a gap of 5 make 53 for a word. Twelve words from x = 270
          // thus begin their last word at 853, and its last letter ends at 899.
          const i32 left = x + 53 * static_cast<i32>(word) + 12 * i;
          add_letter(region, {left, y, left + 10, y + 10});
        }
      y += 15;
    }
    vect_set_box(region, I2BOX(region.box));
    job_.text_regions.push_back(&region);
  }
  // With a frame of ink.
  void picture(const I2BOX& box) {
    POLY_REGN& region = add(PICTURE_REGN);
    vect_set_box(region, box);
    // The clump is a mere vehicle for the frame's outlines. Once they have moved to the picture,
    // it leaves the list before it is deleted, as the list would otherwise keep a dangling
    // pointer.
    CLUMP& frame = clumps_.add(box);
    clump_move_outlines(frame, clumps_.region, region);
    clumps_.region.clumps.unlink(&frame);
    delete &frame;
    job_.nontext_regions.push_back(&region);
  }
  void rule(const I2BOX& box) {
    auto* part = new ZONE_PART;
    part->box = box;
    // The longer side decides: {60, 154, 730, 156} is 670 by 2 and horizontal, {139, 90, 141, 160}
    // is 2 by 70 and vertical. A square would count as vertical.
    part->kind = box.width() > box.height() ? PART_HORIZONTAL : PART_VERTICAL;
    clumps_.region.rule_parts.append_at_end(part);
  }

  // Has to be called before block(), which hands the job to the stages.
  void read_letters_by(LETTER_GLIMPSE glimpse) { job_.glimpse = std::move(glimpse); }

  // The text regions as "left,top,right,bottom", in reading order.
  std::string block() {
    // Runs the stages of blocking on what was added, then lists the regions that are left. It
    // changes the tree, the job and both lists, so each case of a table gets a page of its own.
    BlockingPipeline(job_);
    PolygonPipeline(job_);
    // The later stages work on this copy, while texts_ is emptied and filled anew from the tree at
    // the end.
    REGION_LIST texts = texts_;
    setup_blocking_regions(texts, false);
    // The gradient must be in the job before the sublines and the tidying, which both take the
    // job. The 300 agrees with the resolution of the blank image.
    job_.gradient = static_cast<f32>(MakeLines(texts, 300));
    TEXT_SIZES sizes;
    make_sublines(job_, texts, sizes);
    RegnTidy(job_, texts, sizes);
    // Both lists are gathered again from the tree, so regions that were merged, split or dropped
    // show up as the tree now holds them. For the same reason pictures() tells the outcome of
    // blocking after block() has run, not before.
    texts_.clear(), others_.clear();
    region_tree_regroup(job_.tree, texts_, others_, false);
    return boxes_of(texts_, 0);
  }
  std::string pictures() const { return boxes_of(others_, 0); }

 private:
  static std::string boxes_of(const std::vector<POLY_REGN*>& regions, i32 margin) {
    std::string found;
    for (const POLY_REGN* region : regions) {
      I2BOX box = region->box;
      box.outset(margin);
      found += (found.empty() ? "" : " ") + std::to_string(box.x0) + ',' + std::to_string(box.y0) + ',' +
               std::to_string(box.x1) + ',' + std::to_string(box.y1);
    }
    return found;
  }
  void add_letter(POLY_REGN& region, const I2BOX& box) {
    // BOXED_CLUMPS puts a new clump into its own region at the root. The clump and its outlines
    // are moved on to the region of the text separately, and one without the other would leave
    // them in different regions.
    CLUMP& letter = clumps_.add(box);
    letter.band_top = box.y0, letter.band_bottom = box.y1;
    clumps_.region.clumps.unlink(&letter);
    region.clumps.append_at_end(&letter);
    clump_move_outlines(letter, clumps_.region, region);
    region.box |= box;
  }
  POLY_REGN& add(REGION_TYPE type) {
    auto* region = new POLY_REGN;
    region->type = type;
    poly_add_child(clumps_.region, region);
    return *region;
  }

  // Nothing here draws on this image. The letters exist as clumps and outlines alone, and the
  // image lends its size and resolution.
  static CImage blank() {
    CImage image;
    image.Create(1000, 1000, 1);
    image.x_res = image.y_res = 300;
    return image;
  }

  // Members are initialised in the order of their declaration, and the initialiser of job_ names
  // the pixels, the tree and the lists, so job_ has to stay last.
  BOXED_CLUMPS clumps_;
  CImage image_ = blank();
  PIXELS pixels_{image_};
  std::vector<POLY_REGN*> texts_, others_;
  POLY_LIST columns_;
  BlockingJob job_{
      .image = pixels_, .tree = clumps_.tree, .text_regions = texts_, .nontext_regions = others_, .columns = columns_};
};

// Distance is judged by its neighbours: three lines that are 90 pixels apart join, while two at
// the same distance stay apart, since a single step shows no regular spacing.
TEST(TextBlocking, LinesThatFollowEachOtherAreOneText) {
  const struct {
    const char* name;
    void (*print)(BlockedPage&);
    const char* regions;
  } cases[] = {
      {"double-spaced", [](BlockedPage& p) { p.text(100, {100}, 20), p.text(100, {190}, 20), p.text(100, {280}, 8); },
       "99,99,691,301"},
      {"two lines alone tell nothing", [](BlockedPage& p) { p.text(100, {100}, 20), p.text(100, {190}, 20); },
       "99,99,691,121 99,189,691,211"},
      {"a short line, and a paragraph",
       [](BlockedPage& p) {
         // From 160 to 200 is a step of 40 where the others are 30, which is still too little to
         // part the text.
         p.text(100, {100, 130, 160}, 20), p.text(100, {200, 230}, 20);
       },
       "99,99,691,251"},
      {"an empty line between them",
       [](BlockedPage& p) {
         // Here the step is 70, more than two lines of 30, and the text is cut.
         p.text(100, {100, 130, 160}, 20), p.text(100, {230, 260}, 20);
       },
       "99,99,691,181 99,229,691,281"},
      {"larger letters",
       [](BlockedPage& p) {
         // Eight letters of 40 with a pitch of 60 end at 560. The step down to the small letters
         // leaves 20 pixels free, so it is the size that parts them.
         p.text(100, {100}, 8, 40), p.text(100, {160, 190, 220}, 20);
       },
       "99,99,561,141 99,159,691,241"},
      {"a rule between them",
       [](BlockedPage& p) {
         // The lines follow each other evenly at 30, so the rule between 150 and 160 is the one
         // thing that can part them.
         p.text(100, {100, 130}, 20), p.text(100, {160, 190}, 20), p.rule({60, 154, 730, 156});
       },
       "99,99,691,151 99,159,691,211"},
      {"one column ends above two",
       [](BlockedPage& p) {
         // The two upper lines reach from 100 to 634, across both columns below, and the step to
         // the columns is the same 15 as within them. Joining by distance alone would tie the wide
         // text to a column.
         p.words(100, {70, 85}, {9, 8, 9, 8, 9}, 10, 12), p.prose(100, 100), p.prose(400, 100);
       },
       "99,69,635,96 99,99,366,156 399,99,666,156"},
      {"a caption close to the text below it",
       [](BlockedPage& p) {
         // The step of 40 is the one that joined two texts above. Here the upper line runs from
         // 300 to 498 over a text from 100 to 690, so it stands in the middle and stays by itself.
         p.words(300, {100}, {4, 4}), p.text(100, {140, 170, 200}, 20);
       },
       "299,99,499,121 99,139,691,221"},
  };
  for (const auto& c : cases) {
    BlockedPage page;
    c.print(page);
    EXPECT_EQ(page.block(), c.regions) << c.name;
  }
}

TEST(TextBlocking, LabelsGoToTheirLines) {
  const struct {
    const char* name;
    void (*print)(BlockedPage&);
    const char* regions;
  } cases[] = {
      {"a number each",
       [](BlockedPage& p) {
         // Each label ends at 120, and its line begins at 160. Once both labels are taken in, the
         // two texts are 40 apart and become one as well.
         p.text(160, {100, 130}, 18), p.text(160, {170, 200}, 18);
         p.text(100, {100}, 1), p.text(100, {170}, 1);
       },
       "99,99,691,221"},
      {"a column of them, and texts that stand apart",
       [](BlockedPage& p) {
         // The labels are a single region from 100 to 320, which has to be divided so that each
         // text gets its own.
         p.text(100, {100, 300}, 1), p.text(160, {100, 130}, 18), p.text(160, {300, 330}, 18);
       },
       "99,99,691,151 99,299,691,351"},
      {"one has no line",
       [](BlockedPage& p) {
         p.text(100, {100, 200}, 1), p.text(160, {100, 130}, 18);
       },
       "99,99,691,151 99,199,121,221"},
      {"behind a rule",
       [](BlockedPage& p) {
         // The label is level with the second line, but the rule at 139 to 141 stands in the gap
         // between 120 and 160.
         p.text(100, {130}, 1), p.text(160, {100, 130}, 18), p.rule({139, 90, 141, 160});
       },
       "159,99,691,151 99,129,121,151"},
  };
  for (const auto& c : cases) {
    BlockedPage page;
    c.print(page);
    EXPECT_EQ(page.block(), c.regions) << c.name;
  }
}

TEST(TextBlocking, WhatIsReadAcrossIsOneText) {
  const struct {
    const char* name;
    void (*print)(BlockedPage&);
    const char* regions;
  } cases[] = {
      {"a table without rules",
       [](BlockedPage& p) {
         p.text(100, {100, 130, 160, 190}, 8);
         for (const i32 x : {420, 520, 620}) p.text(x, {100, 130, 160, 190}, 2);
       },
       "99,99,671,211"},
      {"cells of two lines, whose neighbours stand halfway down",
       [](BlockedPage& p) {
         // The cells at 115 and 205 lie halfway between lines that are 30 apart, and the rows are
         // 60 apart. Each row becomes a region across all columns, not each column one.
         p.text(100, {100, 130, 190, 220, 280}, 8);
         for (const i32 x : {420, 520, 620}) p.text(x, {115}, 2), p.text(x, {205}, 2), p.text(x, {280}, 2);
       },
       "99,99,671,151 99,189,671,241 99,279,671,301"},
      {"sums below a table, whose middle columns are empty",
       [](BlockedPage& p) {
         // The last row has no cell at 500, and its sum starts further left than the column above
         // it. Both end at 840: 800 + 2 * 15 + 10 and 785 + 3 * 15 + 10.
         p.text(100, {100, 120, 140}, 8, 10), p.text(500, {100, 120, 140}, 2, 10), p.text(800, {100, 120, 140}, 3, 10);
         p.text(100, {160}, 5, 10), p.text(785, {160}, 4, 10);
       },
       "99,99,841,171"},
      {"columns of prose",
       [](BlockedPage& p) {
         // Their lines are level as in a table, yet full lines of words are read down. The gap is
         // 35 pixels here, and 20 in the last case of this table.
         for (const i32 x : {100, 400, 700}) p.prose(x, 100);
       },
       "99,99,366,156 399,99,666,156 699,99,966,156"},
      {"labels and their values",
       [](BlockedPage& p) {
         // The values start at 600, 660 and 630 but all end at 710, one for each line, so they
         // belong to the labels in spite of a gap of more than 300 pixels.
         p.words(100, {100, 130, 160}, {4, 3}), p.text(600, {100}, 4), p.text(660, {130}, 2), p.text(630, {160}, 3);
       },
       "99,99,711,181"},
      {"a list with numbers and prices",
       [](BlockedPage& p) {
         // Neither side column is complete: the third line has no number and the second no price.
         p.text(100, {100, 130}, 3), p.text(220, {100, 130, 160}, 12), p.text(860, {100, 160}, 3);
       },
       "99,99,941,181"},
      {"a note in the margin",
       [](BlockedPage& p) {
         // The note's lines are 26 apart and the text's 30, so they are not level with each other
         // and nothing is read across.
         p.words(100, {100, 130, 160, 190}, {9, 9}), p.text(800, {114, 140}, 3);
       },
       "99,99,539,211 799,113,881,161"},
      {"a note in the margin, and a last word halfway between two of its lines",
       [](BlockedPage& p) {
         p.text(100, {100, 115, 130, 145, 160}, 11, 10), p.text(300, {100, 115}, 36, 10), p.text(300, {138}, 3, 10);
       },
       "99,99,261,171 299,99,836,126 299,137,341,149"},
      {"a figure of a chart, far from its caption",
       [](BlockedPage& p) {
         // Unlike the values above, this one is level with a single line of four, and starts 540
         // pixels behind its end.
         p.text(100, {100, 115, 130, 145}, 11, 10), p.text(800, {115}, 2, 10);
       },
       "99,99,261,156 799,114,826,126"},
      {"letters wide apart",
       [](BlockedPage& p) {
         for (const i32 x : {100, 160, 220, 280}) p.text(x, {100}, 1);
       },
       "99,99,301,121"},
      {"lines that were cut between two words",
       [](BlockedPage& p) {
         // The left part ends at 404 and the right one starts at 418. These 14 pixels are the gap
         // between two words, so the cut went through running lines.
         p.words(100, {100, 130, 160}, {3, 5, 4}), p.text(418, {100, 130}, 3);
       },
       "99,99,499,181"},
      {"a narrow gutter", [](BlockedPage& p) { p.prose(100, 100), p.prose(385, 100); }, "99,99,366,156 384,99,651,156"},
  };
  for (const auto& c : cases) {
    BlockedPage page;
    c.print(page);
    EXPECT_EQ(page.block(), c.regions) << c.name;
  }
}

TEST(TextBlocking, TermsBeginTheirParagraphs) {
  const struct {
    std::vector<i32> heights;  // of what stands in the margin
    const char* regions;
  } cases[] = {
      {{100, 130, 175}, "49,99,900,201"}, {{115, 145, 160}, "269,99,900,201 49,114,226,126 49,144,226,171"},  // notes
  };
  for (const auto& c : cases) {
    BlockedPage page;
    // The lines stand at 100, 115, up to 190. Those of 3 and 4 words, at 115 and 160, end
    // paragraphs, so new ones begin at 100, 130 and 175. These are the heights of the terms in the
    // first case; the second case has other lines.
    page.paragraphs(270, 100, {12, 3, 12, 12, 4, 12, 9});
    page.text(50, c.heights, 12, 10);
    EXPECT_EQ(page.block(), c.regions);
  }
}

TEST(TextBlocking, ColumnsInTheOrderOfTheAlphabetAreReadOneByOne) {
  for (const bool is_index : {true, false}) {
    BlockedPage page;
    for (const i32 x : {100, 500}) page.text(x, {100, 130, 160, 190, 220, 250, 280, 310}, 7);
    page.read_letters_by([is_index](const CLUMP& letter, const DLIST<CLUMP>&, const POLY_REGN&) {
      // Rows are 3 to 10, as 100 / 30 = 3 and 310 / 30 = 10. The first column reads "d" to "k"; an
      // index goes on with "l" to "s" in the second, while abbreviations repeat "d" to "k" and are
      // read across.
      const i32 row = letter.box.y0 / 30, second_column = is_index ? 8 : 0;  // else abbreviations
      return static_cast<u16>('a' + row + (letter.box.x0 < 500 ? 0 : second_column));
    });
    EXPECT_EQ(page.block(), is_index ? "99,99,301,331 499,99,701,331" : "99,99,701,331");
  }
}

// Two names to a letter, each with a telephone number.
TEST(TextBlocking, NamesKeepTheirNumbers) {
  BlockedPage page;
  const std::vector<i32> heights{100, 130, 160, 190, 220, 250, 280, 310};
  for (const i32 x : {100, 550}) page.text(x, heights, 6), page.text(x + 250, heights, 4);
  page.read_letters_by([](const CLUMP& letter, const DLIST<CLUMP>&, const POLY_REGN&) {
    const i32 x = letter.box.x0, in_column = x < 550 ? x - 100 : x - 550;
    // Names begin with "b" to "f" on the left and "j" to "n" on the right, and what stands 250
    // pixels or more into a column is a digit. The alphabet parts the two halves, but must not cut
    // the numbers off their names.
    return static_cast<u16>(in_column < 250 ? 'a' + letter.box.y0 / 60 + (x < 550 ? 0 : 8) : '5');
  });
  EXPECT_EQ(page.block(), "99,99,461,331 549,99,911,331");
}

TEST(TextBlocking, StrayMarksAreNoText) {
  const struct {
    const char* name;
    void (*print)(BlockedPage&);
    const char* regions;
  } cases[] = {
      {"the number of a page", [](BlockedPage& p) { p.text(500, {900}, 1); }, "99,99,691,181 499,899,521,921"},
      {"a speck", [](BlockedPage& p) { p.text(500, {900}, 1, 6); }, "99,99,691,181"},
      {"letters of the next page",
       [](BlockedPage& p) {
         // Ends at 994, six pixels before the edge of the page. The table in the next case ends at
         // 970 and stays.
         p.text(944, {400, 430}, 2);
       },
       "99,99,691,181"},
      {"the end of a wide table",
       [](BlockedPage& p) {
         p.text(860, {400, 430}, 4);
       },
       "99,99,691,181 859,399,971,451"},
      {"a scratch",
       [](BlockedPage& p) {
         // The pieces are 24, 40 and 17 high with gaps of 6 and 3. The strokes of the next case
         // are nearly equal, 24, 24 and 23, with gaps of 16, and pass for letters.
         p.strokes(500, {{800, 824}, {830, 870}, {873, 890}});
       },
       "99,99,691,181"},
      {"a column of \"I\"",
       [](BlockedPage& p) {
         p.strokes(500, {{800, 824}, {840, 864}, {880, 903}});
       },
       "99,99,691,181 499,799,505,904"},
  };
  for (const auto& c : cases) {
    BlockedPage page;
    // Each case is set beside this text, because what counts as stray depends on the rest: the
    // same letters at the edge are kept below, where they are alone.
    page.text(100, {100, 130, 160}, 20);
    c.print(page);
    EXPECT_EQ(page.block(), c.regions) << c.name;
  }
  BlockedPage page;
  page.text(944, {400, 430}, 2);
  EXPECT_EQ(page.block(), "943,399,995,451") << "there is nothing else";
}

TEST(TextBlocking, SpecksBetweenColumnsLeaveTheOrderAlone) {
  BlockedPage page;
  for (const i32 x : {100, 600})
    for (const i32 y : {100, 300}) page.prose(x, y);
  // Six pixels wide, in the gap from 365 to 600 and between the upper and lower texts. It must
  // vanish without making the page be read row by row.
  page.text(520, {230}, 1, 6);
  EXPECT_EQ(page.block(), "99,99,366,156 99,299,366,356 599,99,866,156 599,299,866,356");
}

// Two lists side by side, where some terms of the second stand level with lines of the first; and one alone.
TEST(TextBlocking, GlossariesAreReadEntryByEntry) {
  for (const i32 lists : {2, 1}) {
    BlockedPage page;
    std::string expected;
    // Prints a text and notes the box it should keep, so the order of the calls is the expected
    // reading order: term, explanation, next term, and the first list before the second.
    const auto add = [&](i32 x, const std::vector<i32>& lines, i32 letters) {
      page.text(x, lines, letters);
      for (const i32 edge : {x - 1, lines.front() - 1, x + 30 * letters - 9, lines.back() + 21})
        expected += (expected.empty() ? "" : " ") + std::to_string(edge);
    };
    for (i32 list = 0; list < lists; ++list)
      for (i32 i = 0; i < (lists == 2 ? 7 : 10); ++i) {
        // The second list has steps of 105 instead of 90, so its entries fall behind those of the
        // first by 0, 15, 30, up to 90 pixels.
        const i32 x = 50 + 480 * list, y = 50 + (90 + 15 * list) * i;
        add(x, {y}, 4);
        add(x + 150, i % 2 ? std::vector<i32>{y, y + 30} : std::vector<i32>{y}, 8);
      }
    std::string found = page.block();
    std::ranges::replace(found, ',', ' ');
    EXPECT_EQ(found, expected) << lists;
  }
}

// Their headings reach over the gaps between them.
TEST(TextBlocking, TablesSideBySideAreNoGlossary) {
  BlockedPage page;
  for (const i32 table : {0, 1})
    for (const i32 part : {40, 270, 500, 730}) {
      const i32 x = 50 + 500 * table, y = part + 15 * table;
      // The longer heading covers x + 130 to x + 390, and so the gaps between the columns at 130,
      // 230 and 330.
      page.text(x, {y}, 3), page.text(x + 130, {y}, 9);
      for (const i32 row : {y + 60, y + 130}) {
        page.text(x, {row}, 3);
        for (const i32 column : {130, 230, 330}) page.text(x + column, {row, row + 30}, 2);
      }
    }
  // Boxes are separated by one space each, so at most 20 may be left of the 80 regions that were
  // added.
  EXPECT_LT(std::ranges::count(page.block(), ' '), 20) << "cells are no texts of their own";
}

TEST(TextBlocking, SmallGraphicsAreNoPictures) {
  BlockedPage page;
  page.text(100, {100, 130, 160}, 20);
  page.picture({100, 300, 400, 500});
  page.picture({500, 300, 700, 380});  // two slices of one
  page.picture({500, 380, 700, 420});
  // This one and the next are 40 pixels thin and go, though they are 300 and 200 long. The slices
  // above are 80 and 40 high and count together as 120.
  page.picture({100, 600, 400, 640});
  page.picture({100, 700, 140, 900});
  // The result does not matter here, but pictures() needs the lists that this call renews.
  page.block();
  EXPECT_EQ(page.pictures(), "100,300,400,500 500,300,700,420");
}

TEST(TextBlocking, DrawingsAreOnePicture) {
  BlockedPage page;
  page.text(100, {100, 130, 160}, 20);
  page.picture({200, 400, 400, 500});
  page.picture({420, 450, 600, 600});  // another part of it
  // The axes widen the picture: the parts cover 200 to 600 by 400 to 600, and with both rules it
  // is 190 to 640 by 300 to 620.
  page.rule({190, 300, 192, 620});     // its axes
  page.rule({190, 618, 640, 620});
  page.text(500, {320}, 1, 80);     // passes for a letter
  // Starts beside the drawing but runs on to 990, far below its end at 620. Were it taken in, the
  // picture would begin at 150.
  page.rule({150, 390, 152, 990});  // leads elsewhere
  page.text(100, {640, 670, 700}, 20);
  EXPECT_EQ(page.block(), "99,99,691,181 99,639,691,721");
  EXPECT_EQ(page.pictures(), "190,300,640,620");

  BlockedPage wall;  // each brick would be read
  // 27 rows of 20 equal squares fill the page from 100 to 900, with nothing else on it, and no
  // text may be left.
  std::vector<i32> rows;
  for (i32 y = 100; y < 900; y += 30) rows.push_back(y);
  wall.text(100, rows, 20);
  EXPECT_EQ(wall.block(), "");
}

}  // namespace
}  // namespace zenk
