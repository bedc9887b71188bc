/*
 * Builds sample pages, each to try one kind of layout: columns, tables, forms, lists, text on its
 * side, tints and colours. A page function starts from an empty Page, adds texts, pictures, tables
 * and rules at places worked out from its own constants, and returns it. The words come from a
 * Writer made from the page's seed, except on the report page, which has its own. Small helpers
 * build the parts that recur, and sample_pages() lists the pages under names, with their default
 * arguments.
 */
#include "drawn/sample_pages.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <string>

#include "drawn/sample_text.h"

namespace zenk::drawn {
namespace {

// An A4 sheet. Most functions leave the Page at its own size and count places at the foot from
// kHeight, so the two have to agree.
constexpr f64 kWidth = 210 * mm, kHeight = 297 * mm;
const Font kSans{.family = "Liberation Sans"};

// Changes a copy, so shared fonts stay as they are. Bold and italic are overwritten as well: a
// bold font passed without the flags comes back regular.
Font sized(Font font, f64 size, bool bold = false, bool italic = false) {
  font.size = size, font.bold = bold, font.italic = italic;
  return font;
}

// Columns of equal width, side by side.
std::vector<Area> side_by_side(const Area& area, i32 count, f64 gap) {
  std::vector<Area> columns;
  // The gaps are taken off before the width is shared out: five columns in 500 with gaps of 13 get
  // (500 - 52) / 5 = 89.6 each. `count` must be at least 1.
  const f64 width = (area.width - gap * (count - 1)) / count;
  for (i32 i = 0; i < count; ++i) columns.push_back({area.x + i * (width + gap), area.y, width, area.height});
  return columns;
}

// The text is not measured here; the caller has to give an area that is large enough for the font.
Text one_line(const std::string& text, const Area& area, const Font& font, Align align, ZoneKind kind) {
  return {
      .paragraphs = {{.text = text, .font = font, .align = align}}, .columns = {area}, .kind = kind, .clearance = 0};
}

// The text may hold tags, as in the "<b>Figure 1.</b>" that some pages pass.
Text caption(const std::string& text, const Area& area) {
  return {.paragraphs = {{.text = text, .font = sized(kSans, 8), .align = Align::left}},
          .columns = {area},
          .kind = ZoneKind::caption,
          .clearance = 3 * mm};
}

// Stands in the middle of the sheet, from 48 to 34 above its foot, so the other parts of a page
// with a number should end higher.
Text page_number(i32 number) {
  return one_line(std::to_string(number), {kWidth / 2 - 30, kHeight - 48, 60, 14}, sized({}, 9), Align::centre,
                  ZoneKind::page_number);
}

// Enough paragraphs for any page: written ones first, then sentences as they come.
std::vector<Paragraph> body(Writer& writer, const Font& font, f64 first_indent = 12) {
  std::vector<Paragraph> paragraphs;
  for (u32 i = 0; i < 40; ++i) {
    // The fourth of every five rounds puts a heading in front of its paragraph, which makes 8
    // headings among 40 paragraphs. The first heading comes after three paragraphs.
    if (i % 5 == 3)
      paragraphs.push_back({.text = writer.headline(),
                            .font = sized(font, font.size + 1, true),
                            .align = Align::left,
                            .space_above = 6,
                            .heading = true});
    // The paragraph behind a heading starts without an indent, and so does the first of every
    // five.
    paragraphs.push_back({.text = i % 3 == 2 ? writer.paragraph(5) : writer.essay(),
                          .font = font,
                          .first_indent = i % 5 == 0 || i % 5 == 3 ? 0 : first_indent});
  }
  return paragraphs;
}

// `rows` and `columns` count the row of heads and the column of stations: 46 by 7 gives 45
// stations with six amounts each. The heads start again from the first after eight.
std::vector<std::vector<std::string>> figures(Writer& writer, i32 rows, i32 columns) {
  static constexpr const char* kHeads[] = {"Jan", "Feb", "March", "April", "May", "June", "July", "Aug"};
  std::vector<std::vector<std::string>> table{{"Station"}};
  for (i32 c = 1; c < columns; ++c) table[0].push_back(kHeads[(c - 1) % 8]);
  for (i32 r = 1; r < rows; ++r) {
    table.push_back({writer.place()});
    for (i32 c = 1; c < columns; ++c) table.back().push_back(writer.amount());
  }
  return table;
}

// Names stand on the left and numbers on the right, so that their digits line up. There must be at
// least one column, since the first entry is set without a test.
std::vector<Align> figure_aligns(i32 columns) {
  std::vector<Align> aligns(static_cast<size_t>(columns), Align::right);
  aligns[0] = Align::left;
  return aligns;
}

}  // namespace

// The one page that takes no seed: its words and figures are written out here, so it comes out the
// same every time.
Page report_page() {
  constexpr f64 kLeft = 56, kInner = kWidth - 2 * kLeft, kGap = 18;
  const Font text{.size = 10}, head = sized(kSans, 11, true);
  const f64 column = (kInner - kGap) / 2, right = kLeft + column + kGap;
  Page page;
  page.add(one_line("The Harbour in Figures", {kLeft, 54, kInner, 40}, sized(kSans, 28, true), Align::left,
                    ZoneKind::heading));
  page.add(one_line("Report of the harbour office for the twelve months to September", {kLeft, 90, kInner, 20},
                    sized({}, 13, false, true), Align::left, ZoneKind::heading));
  page.add(Rule{{kLeft, 116}, {kLeft + kInner, 116}, {.width = 1.5}});

  // `first` marks a paragraph that follows a heading and therefore starts without an indent.
  auto paragraph = [&](const char* words, bool first = false) {
    return Paragraph{
        .text = with_soft_hyphens(words), .font = text, .leading = 1.25, .first_indent = first ? 0.0 : 12.0};
  };
  auto heading = [&](const char* words) {
    return Paragraph{
        .text = words, .font = head, .align = Align::left, .leading = 1.3, .space_above = 9, .heading = true};
  };
  auto item = [&](const char* words) {
    return Paragraph{.text = with_soft_hyphens(words),
                     .font = text,
                     .align = Align::left,
                     .leading = 1.25,
                     .indent = 14,
                     .space_above = 2,
                     .label = "\u2022"};
  };
  // Both columns run from 126 to 600, and the paragraphs fill the left one before the right. The
  // table's caption at 618 and the table from 634 to 742 follow below, so a longer text area would
  // run into them.
  page.add(Text{
      .paragraphs =
          {heading("A quiet winter, a busy spring"),
           paragraph(
               "More ships called at the harbour this year than in any year since the old pier was closed. The winter "
               "was "
               "quiet. In January the river froze above the bridge, and for nineteen days nothing moved but the pilot "
               "boat "
               "and the gulls. Then the ice went out in a single night, and by the end of March every berth was taken.",
               true),
           paragraph("The growth came from small vessels. Large freighters still pass us by, since the channel is only "
                     "7.4 metres "
                     "deep at low water, but the coasters that carry timber, grain and stone have found that they can "
                     "be unloaded "
                     "here in less than a day. Two of the three cranes were rebuilt in the autumn. The third is older "
                     "than anyone "
                     "who works on it, and has not missed a shift."),
           heading("What has changed"),
           item("The north quay is open again after the repairs, with 140 metres of new wall."),
           item("Harbour dues are paid by weight, no longer by length."),
           item("A second pilot was hired in April; the average wait fell from 95 to 40 minutes."),
           item("Depths are measured every week and posted at the gate."), heading("Where the money went"),
           paragraph("Of every pound that the office took in, 46 pence were spent on dredging, 31 on wages and 12 on "
                     "the quay "
                     "wall. The rest was saved. Dredging will cost less next year, because the new breakwater keeps "
                     "most of the "
                     "sand outside, and the committee has agreed to put the difference into lights for the channel.",
                     true),
           paragraph(
               "The lights are the other half of the plan. Ten buoys mark the channel now, and four of them are lit. A "
               "master who does not know the river waits for daylight outside, and in December that can mean sixteen "
               "hours at anchor with a crew to feed. Six more lamps would cost less than the time that was lost in "
               "this "
               "way last winter alone."),
           heading("People"),
           paragraph("Thirty-four people work for the office. Two of them retired in June after 41 years each, which "
                     "the ferry "
                     "company marked by sounding every horn on the river at noon. Their places were taken by a "
                     "surveyor and a "
                     "diver. Both had to learn the tide tables by heart, as everyone here has done since 1874; the "
                     "printed ones "
                     "are for visitors.",
                     true),
           paragraph(
               "The signal hill has a new keeper as well. She counts every ship that passes, by day and by night, in a "
               "book "
               "with a column for the weather and a very wide one for remarks. It is from this book, and not from the "
               "receipts, that the table below was made. The two differ by three ships, and we would like to know "
               "where "
               "they went."),
           heading("The year ahead"),
           paragraph(
               "We expect about 1,900 ships. That is close to what the berths can hold, and the office will ask for a "
               "fourth "
               "before the summer. The plans can be seen in the reading room on weekdays from 9 to 5, and remarks are "
               "welcome until 15 December. A harbour is a promise to people who are still far away; it has to be kept "
               "before they arrive.",
               true)},
      .columns = {{kLeft, 126, column, 474}, {right, 126, column, 474}}});
  // The picture lies inside the right column's text area, from 132 to 282, with its caption 5
  // below. Both belong to the same column, so they take their left edge and width from it.
  const Area picture{right, 132, column, 150};
  page.add(Picture{.area = picture, .seed = 11, .clearance = 4});
  page.add(caption("<b>Figure 1.</b> The estuary from the signal hill, early morning.", {right, 287, column, 12}));

  page.add(one_line("<b>Table 1.</b> Ships and goods by quarter", {kLeft, 618, kInner, 14}, sized(kSans, 9),
                    Align::left, ZoneKind::caption));
  // The last column adds up the four quarters, for ships 371 + 248 + 560 + 604 = 1,783, so a
  // changed figure needs a changed sum. The six shares make 7.3, which gives the first column
  // about 30 hundredths of the width.
  page.add(Table{.area = {kLeft, 634, kInner, 108},
                 .shares = {2.2, 1, 1, 1, 1, 1.1},
                 .rows = {{"", "Oct\u2013Dec", "Jan\u2013Mar", "Apr\u2013Jun", "Jul\u2013Sep", "Year"},
                          {"Ships", "371", "248", "560", "604", "1,783"},
                          {"Timber, tonnes", "12,940", "6,115", "21,380", "24,007", "64,442"},
                          {"Grain, tonnes", "30,218", "11,690", "8,455", "35,126", "85,489"},
                          {"Stone, tonnes", "9,073", "2,360", "15,812", "14,951", "42,196"},
                          {"Days with ice", "4", "31", "0", "0", "35"}},
                 .aligns = figure_aligns(6),
                 .shaded = true});
  page.add(page_number(3));
  return page;
}

Page columns_page(i32 columns, u32 seed) {
  // The count is clamped before it goes into the writer's seed, so asking for nine columns gives
  // the very page that four give. Steps of 8 keep the seeds for counts 1 to 4 apart.
  columns = std::clamp(columns, 1, 4);
  Writer writer(seed * 8 + static_cast<u32>(columns));
  // The left margin is much wider than the right one because the side notes stand in it.
  constexpr f64 kLeft = 96, kInner = kWidth - kLeft - 48, kTop = 132, kBottom = kHeight - 66, kGap = 16;
  const Font text{.size = columns == 1 ? 11.0 : columns == 4 ? 8.5 : 9.5};
  const Area area{kLeft, kTop, kInner, kBottom - kTop};
  const std::vector<Area> sides = side_by_side(area, columns, kGap);
  Page page;
  page.add(one_line(writer.headline(), {kLeft, 50, kInner, 36}, sized({}, 26, true), Align::left, ZoneKind::heading));
  page.add(one_line("By " + writer.name() + " and " + writer.name(), {kLeft, 94, kInner, 18}, sized(kSans, 11),
                    Align::left, ZoneKind::heading));
  page.add(Text{.paragraphs = body(writer, text), .columns = sides});

  // The picture reaches into two columns, so that both grow narrower beside it.
  const f64 width = columns == 1 ? 0.45 * kInner : columns == 2 ? 0.4 * kInner : sides[0].width * 1.5;
  // With a single column there is no sides[1], so the picture goes to the right edge of the text
  // instead.
  const Area picture{columns == 1 ? kLeft + kInner - width : sides[1].x - kGap / 2 - width / 2, kTop + 170, width,
                     width * 0.8};
  // Odd seeds show a landscape, even ones the machine, so two seeds in a row try both.
  page.add(Picture{.area = picture, .motif = seed % 2 ? Motif::landscape : Motif::machine, .seed = seed});
  page.add(caption(with_soft_hyphens("<b>Figure 1.</b> " + writer.sentence()),
                   {picture.x, picture.y + picture.height + 4, width, 32}));
  const Area last = sides.back();
  const i32 table_columns = columns == 1 ? 4 : 3;
  // Takes the last 110 of the last column, inside the area that the body text was given.
  page.add(Table{.area = {last.x, kBottom - 110, last.width, 110},
                 .shares = {1.8, 1, 1, 1},
                 .rows = figures(writer, 7, table_columns),
                 .font = sized(kSans, columns > 2 ? 6.5 : 8),
                 .aligns = figure_aligns(table_columns)});
  // The notes reach from 30 to 82, which leaves 14 before the text begins at 96. They are 70 high
  // and start every 190.
  for (i32 i = 0; i < 3; ++i)
    page.add(
        Text{.paragraphs = {{.text = writer.sentence(), .font = sized({}, 7.5, false, true), .align = Align::right}},
             .columns = {{30, kTop + 20 + i * 190.0, 52, 70}},
             .kind = ZoneKind::side_note});
  page.add(page_number(static_cast<i32>(12 + seed)));
  return page;
}

// The upper half, down to 500, holds the main story in three columns and a second one in the other
// two; a row of five small stories fills the rest. All rows are fixed numbers, so moving one part
// means moving those under it.
Page news_page(u32 seed) {
  Writer writer(seed + 900);
  constexpr f64 kLeft = 36, kInner = kWidth - 2 * kLeft, kGap = 13, kBottom = kHeight - 36;
  const Font text{.size = 8};
  Page page;
  page.add(one_line("The Upper Valley Courier", {kLeft, 28, kInner, 56}, sized({}, 42, true), Align::centre,
                    ZoneKind::heading));
  page.add(Rule{{kLeft, 86}, {kLeft + kInner, 86}, {.width = 1, .pattern = Pattern::doubled}});
  page.add(one_line("No. 4,<b>127</b> \u2014 Friday, 9 October \u2014 Price 4 pence", {kLeft, 90, kInner, 12},
                    sized({}, 8.5), Align::centre, ZoneKind::heading));
  page.add(Rule{{kLeft, 105}, {kLeft + kInner, 105}, {.width = 0.5}});

  // These areas have no height and serve just for the left edges and the width of the five
  // columns; `below` and `span` work from them.
  const std::vector<Area> all = side_by_side({kLeft, 0, kInner, 0}, 5, kGap);
  const f64 column = all[0].width;
  // Both ends are included: below(0, 2, ...) gives three columns.
  auto below = [&](i32 from, i32 to, f64 top, f64 bottom) {
    std::vector<Area> areas;
    for (i32 i = from; i <= to; ++i) areas.push_back({all[static_cast<size_t>(i)].x, top, column, bottom - top});
    return areas;
  };
  // The width from the left edge of one column to the right edge of another, with the gaps between
  // them.
  auto span = [&](i32 from, i32 to) {
    return all[static_cast<size_t>(to)].x + column - all[static_cast<size_t>(from)].x;
  };

  // The main story: three columns below a heading of two lines, with the photograph among them.
  page.add(Text{.paragraphs = {{.text = "River Rises After Nine Days of Rain",
                                .font = sized({}, 31, true),
                                .align = Align::left,
                                .leading = 1.05}},
                .columns = {{all[0].x, 110, span(0, 2), 68}},
                .kind = ZoneKind::heading});
  page.add(Text{.paragraphs = body(writer, text, 8), .columns = below(0, 2, 184, 500)});
  // Stands in the second and third column, from 190 to 340, within the text area that begins at
  // 184. The caption follows at 344.
  const Area photograph{all[1].x, 190, span(1, 2), 150};
  page.add(Picture{.area = photograph, .screen = 65, .seed = seed + 2, .clearance = 5});
  page.add(caption("The river below " + writer.place() + " on Thursday evening.",
                   {photograph.x, 344, photograph.width, 12}));

  // Beside it a dark heading, and a framed notice in the last column.
  const Area dark{all[3].x, 112, span(3, 4), 26};
  page.add(Panel{.area = dark, .clearance = 0});
  page.add(Text{.paragraphs = {{.text = "Harbour Counts Its Boats",
                                .font = sized(kSans, 15, true),
                                .align = Align::centre,
                                .colour = {255, 255, 255}}},
                .columns = {{dark.x + 2, dark.y + 4, dark.width - 4, 20}},
                .kind = ZoneKind::heading});
  page.add(Text{.paragraphs = body(writer, text, 8), .columns = below(3, 4, 144, 500)});
  // The notice ends at 500 like the columns above it, so the last column's story has its room
  // between 144 and 380.
  const Area notice{all[4].x, 380, column, 120};
  page.add(Text{
      .paragraphs = {{.text = "APPLES", .font = sized(kSans, 17, true), .align = Align::centre},
                     {.text = "late and early kinds", .font = sized({}, 9, false, true), .align = Align::centre},
                     {.text = writer.paragraph(2), .font = sized(kSans, 7), .align = Align::left, .space_above = 4}},
      .columns = {{notice.x + 6, notice.y + 6, notice.width - 12, notice.height - 12}},
      .clearance = 12});
  page.add_frame(notice, {.width = 1.5});

  // The lower half: a row of small stories with rules between them.
  page.add(Rule{{kLeft, 508}, {kLeft + kInner, 508}, {.width = 1}});
  for (i32 i = 0; i < 5; ++i) {
    // Taking a single column gives one area with the rows of the lower half.
    const Area a = below(i, i, 514, kBottom)[0];
    const bool pictured = i == 1 || i == 3;
    // The first column has no neighbour on its left and so gets no rule.
    if (i > 0) page.add(Rule{{a.x - kGap / 2, 514}, {a.x - kGap / 2, kBottom}, {.width = 0.4}});
    page.add(Text{
        .paragraphs = {{.text = writer.headline(), .font = sized({}, 13, true), .align = Align::left, .leading = 1.1}},
        .columns = {{a.x, 514, column, 46}},
        .kind = ZoneKind::heading});
    // The heading's box ends at 560. A picture then takes 564 to 620 and pushes the text down to
    // 626; without one the text starts at 564.
    const f64 top = pictured ? 626 : 564;
    if (pictured)
      page.add(Picture{
          .area = {a.x, 564, column, 56}, .screen = 65, .seed = seed + 5 + static_cast<u32>(i), .clearance = 0});
    page.add(Text{.paragraphs = body(writer, text, 8), .columns = {{a.x, top, column, kBottom - top}}});
  }
  return page;
}

// One large table down the page: a row of heads and 45 stations. The look of its rules and the
// shift of its text come from the caller, so the same table can be tried with clean rules or worn
// ones.
Page table_page(const Stroke& stroke, f64 text_shift, u32 seed) {
  Writer writer(seed + 300);
  Page page;
  page.add(one_line("Goods by station, in pounds", {50, 50, 400, 24}, sized(kSans, 15, true), Align::left,
                    ZoneKind::heading));
  page.add(Table{.area = {50, 84, kWidth - 100, kHeight - 160},
                 .shares = {1.8, 1, 1, 1, 1, 1, 1},
                 .rows = figures(writer, 46, 7),
                 .font = sized(kSans, 9),
                 .aligns = figure_aligns(7),
                 .stroke = stroke,
                 .text_shift = text_shift});
  page.add(page_number(7));
  return page;
}

// A sheet on its side with three columns of short tables, each under a heading. The tables are
// filled row by row until the column has no more room, so their number and length follow from the
// seed.
Page reference_page(f64 text_shift, u32 seed) {
  constexpr f64 kMargin = 30, kGap = 24, kLine = 10.5, kTitle = 22;
  Writer writer(seed + 400);
  Dice dice(seed + 400);
  // Width and height change places, and the columns are measured to match.
  Page page{.width = kHeight, .height = kWidth};
  for (const Area& column : side_by_side({kMargin, kMargin, kHeight - 2 * kMargin, kWidth - 2 * kMargin}, 3, kGap)) {
    const f64 bottom = column.y + column.height;
    // A new table starts just where its heading and five lines fit, 22 + 52.5 = 74.5 in all. After
    // the heading there is thus still room for the test below to let in one row, so no table stays
    // empty.
    for (f64 y = column.y; y + kTitle + 5 * kLine < bottom;) {
      page.add(one_line(writer.headline(), {column.x, y, column.width, kTitle}, sized(kSans, 10, true), Align::centre,
                        ZoneKind::heading));
      y += kTitle;
      Table table{.shares = {2, 3}, .font = sized(kSans, 8.5), .stroke = {.width = 0.4}, .sides = false};
      table.text_shift = text_shift;
      f64 height = 0;
      // Four to fifteen rows are wanted, but filling stops when fewer than three lines are left. A
      // row whose text is shorter than 84 characters takes at most three lines and so stays inside
      // the column.
      for (i32 rows = 4 + dice.below(12); rows > 0 && y + height + 3 * kLine < bottom; --rows) {
        const std::string text = rows % 3 ? writer.item() : writer.sentence();
        table.rows.push_back({rows % 4 ? writer.place() : writer.name(), text});
        constexpr size_t kLettersInLine = 28;
        // Heights are counted in lines, with 28 characters to a line: a text of 60 takes 1 + 2 =
        // 3. The estimate is made here because the next table's place depends on it.
        table.heights.push_back(static_cast<f64>(1 + text.size() / kLettersInLine));
        height += kLine * table.heights.back();
      }
      // The area can only be set once the rows are known. Its height is the sum of their lines
      // times kLine, which keeps the lines of all tables equally high.
      table.area = {column.x, y, column.width, height};
      page.add(table);
      // One empty line separates a table from the next heading.
      y += height + kLine;
    }
  }
  return page;
}

// A form with eight fields for single characters, boxes to tick, a table with heavy lines and two
// lines to write on. `y` is carried down the page from part to part, so a changed step moves what
// follows.
Page form_page(const Stroke& stroke, u32 seed) {
  Writer writer(seed + 500);
  constexpr f64 kLeft = 56, kInner = kWidth - 2 * kLeft;
  const Font label = sized(kSans, 8.5);
  Page page;
  page.add(
      one_line("Request for a Berth", {kLeft, 48, kInner, 28}, sized(kSans, 20, true), Align::left, ZoneKind::heading));
  page.add(Text{
      .paragraphs =
          {{.text = "Please write in <u>capital letters</u> and send the form to the harbour office <u>not later than "
                    "Friday</u>. Fields with <b><u>heavy lines</u></b> are for the office.",
            .font = sized(kSans, 9.5),
            .align = Align::left}},
      .columns = {{kLeft, 80, kInner, 30}}});
  struct Field {
    const char* label;
    i32 places;
    std::string value;
  };
  auto capitals = [](std::string s) {
    // std::toupper is undefined for negative values, which a plain char may hold, hence the cast
    // to unsigned char.
    for (char& c : s) c = static_cast<char>(std::toupper(static_cast<unsigned char>(c)));
    return s;
  };
  // A value must not be longer than its number of places. The date of arrival fills all eight of
  // its own; spaces, as in "GREY HERON", take a place too.
  const Field fields[] = {{"Family name and first name", 30, capitals(writer.name())},
                          {"Name of the ship", 24, "GREY HERON"},
                          {"Date of arrival", 8, "14091926"},
                          {"Length in metres", 5, "38.5"},
                          {"Street and number", 30, "MILL LANE 27"},
                          {"Town", 22, "UPPER EASTMOOR"},
                          {"Telephone", 12, "0471 55203"},
                          {"Cargo", 30, "TIMBER AND STONE"}};
  f64 y = 122;
  // Each field takes 42: the label 12, the comb from 13 to 32, and 10 of free space. After eight
  // fields y stands at 458.
  for (size_t i = 0; i < std::size(fields); ++i, y += 42) {
    page.add(one_line(fields[i].label, {kLeft, y, kInner, 12}, label, Align::left, ZoneKind::text));
    // Places are 16 wide, so the longest fields, with 30 of them, measure 480 and nearly fill the
    // line.
    page.add(Comb{.area = {kLeft, y + 13, fields[i].places * 16.0, 19},
                  .places = fields[i].places,
                  .text = fields[i].value,
                  .font = {.family = "Liberation Mono", .size = 12},
                  .stroke = stroke,
                  .teeth = i % 3 == 2 ? 1 : 0.4,
                  .framed = i % 3 == 2});
  }
  page.add(one_line("The ship carries", {kLeft, y, 200, 12}, label, Align::left, ZoneKind::text));
  const char* choices[] = {"passengers", "live animals", "dangerous goods", "none of these"};
  for (i32 i = 0; i < 4; ++i) {
    // The boxes are 118 apart; a label starts 17 behind the left edge of its box and has 96 of
    // room, which ends 5 before the next box.
    const f64 x = kLeft + i * 118;
    page.add_frame({x, y + 16, 11, 11}, stroke);
    page.add(one_line(choices[i], {x + 17, y + 16, 96, 12}, sized(kSans, 9), Align::left, ZoneKind::text));
  }
  y += 40;
  Stroke heavy = stroke;
  // At least 2 and otherwise three times the usual width: 0.5 becomes 2 and 1 becomes 3. The words
  // at the top of the form tell the reader to leave fields with heavy lines alone, so these have
  // to stand out.
  heavy.width = std::max(2.0, 3 * stroke.width);
  page.add(Table{.area = {kLeft, y, kInner, 120},
                 .shares = {1.4, 1, 1, 1},
                 .rows = {{"For the office", "Received", "Checked", "Paid"},
                          {"Berth", "12", "", "yes"},
                          {"Dues", writer.amount(), writer.amount(), ""},
                          {"Remarks", "", "see letter", ""}},
                 .stroke = heavy,
                 .shaded = true});
  // The table is 120 high, which leaves 40 above the line for the signature.
  y += 160;
  page.add(Rule{{kLeft, y}, {kLeft + 200, y}, stroke});
  // The dotted line takes just the width from `stroke`, not its gaps or roughness.
  page.add(Rule{{kLeft + 260, y}, {kLeft + kInner, y}, {.width = stroke.width, .pattern = Pattern::dotted}});
  page.add(one_line("Place and date", {kLeft, y + 4, 200, 12}, label, Align::left, ZoneKind::text));
  page.add(one_line("Signature", {kLeft + 260, y + 4, 200, 12}, label, Align::left, ZoneKind::text));
  return page;
}

// A typewritten letter in a font of fixed pitch: sender, date, then greeting, five paragraphs and
// closing as a single text.
Page letter_page(u32 seed) {
  Writer writer(seed + 700);
  constexpr f64 kLeft = 72, kInner = kWidth - 2 * kLeft;
  const Font typed{.family = "Liberation Mono", .size = 10};
  // `space` is the room above the paragraph. A line is 1.3 * 10 = 13 high, so the 13 used below
  // looks like one empty typed line, and the 39 above the last name like three, as for a
  // signature.
  auto plain = [&](const std::string& text, f64 space = 0) {
    return Paragraph{.text = text, .font = typed, .align = Align::left, .leading = 1.3, .space_above = space};
  };
  Page page;
  page.add(Text{.paragraphs = {plain(writer.name()), plain("27 Mill Lane"), plain("Upper Eastmoor")},
                .columns = {{kLeft, 72, 200, 60}}});
  page.add(Text{.paragraphs = {plain("14 March 1926")}, .columns = {{kLeft + kInner - 90, 150, 92, 20}}});
  std::vector<Paragraph> text{plain("Dear " + writer.name() + ",")};
  for (i32 i = 0; i < 5; ++i) text.push_back(plain(writer.paragraph(3), 13));
  text.push_back(plain("Please answer <u>before the end of the month</u>.", 13));
  text.push_back(plain("Yours sincerely,", 13));
  text.push_back(plain(writer.name(), 39));
  // The text may run from 190 down to 60 above the foot of the sheet.
  page.add(Text{.paragraphs = text, .columns = {{kLeft, 190, kInner, kHeight - 250}}});
  return page;
}

// A typescript with wide lines. `leading` goes to the title and to the paragraphs alike, so the
// lines keep the same distance down the whole page.
Page manuscript_page(f64 leading, u32 seed) {
  Writer writer(seed + 1500);
  constexpr f64 kLeft = 72, kInner = kWidth - 2 * kLeft;
  const Font text{.size = 12};
  std::vector<Paragraph> paragraphs{
      {.text = writer.headline(), .font = text, .align = Align::centre, .leading = leading}};
  for (i32 i = 0; i < 12; ++i)
    paragraphs.push_back({.text = i % 3 == 1 ? writer.paragraph(2) : writer.essay(),
                          .font = text,
                          .align = Align::left,
                          .leading = leading,
                          .first_indent = 36});
  Page page;
  // The author's name and the number share one line at the upper right, and the whole of it counts
  // as the page number. It ends at 52, above the text, which begins at 72.
  page.add(one_line(writer.name() + " 4", {kLeft, 36, kInner, 16}, text, Align::right, ZoneKind::page_number));
  page.add(Text{.paragraphs = paragraphs, .columns = {{kLeft, 72, kInner, kHeight - 144}}});
  return page;
}

// Four lists under headings, labelled with numbers, bullets, letters in brackets and dashes. The
// two helpers append to `paragraphs`, so the order of the calls is the order on the page.
Page list_page(u32 seed) {
  Writer writer(seed + 1700);
  constexpr f64 kLeft = 72, kInner = kWidth - 2 * kLeft;
  const Font text{.size = 11}, head = sized(kSans, 13, true);
  std::vector<Paragraph> paragraphs;
  // A heading always brings a short paragraph with it, so a list never follows the heading
  // directly.
  const auto heading = [&] {
    paragraphs.push_back(
        {.text = writer.headline(), .font = head, .align = Align::left, .space_above = 16, .heading = true});
    paragraphs.push_back({.text = writer.paragraph(2), .font = text, .align = Align::left, .space_above = 4});
  };
  // The indent has to leave room for the label: "(a)" gets 28, a dash 14, and numbers and bullets
  // the usual 20.
  const auto item = [&](const std::string& label, const std::string& words, f64 indent = 20) {
    paragraphs.push_back(
        {.text = words, .font = text, .align = Align::left, .indent = indent, .space_above = 3, .label = label});
  };
  heading();
  // Counting to 11 brings labels of two digits, which are wider than the first nine. Every third
  // item is a longer paragraph, so that some items run over several lines.
  for (i32 i = 1; i <= 11; ++i) item(std::to_string(i) + ".", i % 3 == 2 ? writer.paragraph(2) : writer.sentence());
  heading();
  for (i32 i = 0; i < 6; ++i) item("\u2022", i % 2 ? writer.paragraph(2) : writer.item());
  heading();
  for (char c = 'a'; c <= 'f'; ++c) item(std::string("(") + c + ")", writer.sentence(), 28);
  heading();
  for (i32 i = 0; i < 5; ++i) item("\u2013", writer.item(), 14);
  Page page;
  page.add(Text{.paragraphs = paragraphs, .columns = {{kLeft, 64, kInner, kHeight - 130}}});
  page.add(page_number(2));
  return page;
}

// Sets ordinary text beside text that runs in three other ways: letters stacked one under the
// other, and lines turned downwards and upwards.
Page vertical_page(u32 seed) {
  Writer writer(seed + 1100);
  Page page;
  page.add(one_line("Signs and Notices", {56, 50, 400, 30}, sized(kSans, 20, true), Align::left, ZoneKind::heading));
  page.add(Text{.paragraphs = body(writer, {}), .columns = {{56, 96, 240, 670}}});
  Dice dice(seed);
  std::string letters;
  // The 900 capitals have no spaces between them, so the stacked text offers no words to part it
  // by.
  for (i32 i = 0; i < 900; ++i) letters += static_cast<char>('A' + dice.below(26));
  page.add(Text{.paragraphs = {{.text = letters, .font = sized(kSans, 11), .align = Align::left, .leading = 1.8}},
                .columns = {{320, 96, 220, 330}},
                .direction = Direction::stacked});
  // The two turned texts stand next to each other with 20 between them, below the stacked one,
  // which ends at 426.
  page.add(
      Text{.paragraphs = body(writer, sized({}, 9)), .columns = {{320, 450, 100, 316}}, .direction = Direction::down});
  page.add(
      Text{.paragraphs = body(writer, sized({}, 9)), .columns = {{440, 450, 100, 316}}, .direction = Direction::up});
  return page;
}

// Labels that stand on their side next to what they describe: a photograph's credit, a table's
// title and a note at the right edge. The body text runs upright around them.
Page labels_page(u32 seed) {
  Writer writer(seed + 1200);
  Page page;
  page.add(one_line(writer.headline(), {56, 44, 480, 28}, sized({}, 20, true), Align::left, ZoneKind::heading));
  // Areas given here are narrow and tall, since the line runs along their height. The label for
  // the picture has the picture's top and height, and so has the one for the table.
  const auto on_side = [&](const std::string& text, const Area& area, const Font& font, Direction direction,
                           ZoneKind kind) {
    page.add(Text{.paragraphs = {{.text = text, .font = font, .align = Align::left}},
                  .columns = {area},
                  .kind = kind,
                  .direction = direction});
  };
  page.add(Picture{.area = {310, 96, 205, 170}, .seed = seed, .clearance = 3});
  on_side("Photograph: " + writer.name(), {530, 96, 14, 170}, sized(kSans, 8), Direction::up, ZoneKind::caption);
  page.add(Table{.area = {80, 300, 450, 180}, .rows = figures(writer, 9, 5), .aligns = figure_aligns(5)});
  on_side("Thousands of pounds, at the prices of last year", {60, 300, 16, 180}, sized(kSans, 8), Direction::up,
          ZoneKind::caption);
  // One text through three areas: left of the picture, then two side by side under the table,
  // which ends at 480.
  page.add(
      Text{.paragraphs = body(writer, {}), .columns = {{56, 96, 240, 190}, {56, 500, 235, 260}, {305, 500, 235, 260}}});
  on_side(writer.paragraph(2), {560, 500, 24, 270}, sized({}, 9), Direction::down, ZoneKind::side_note);
  return page;
}

Page halftone_page(i32 dots, u32 seed) {
  Writer writer(seed + 1300);
  // As coarse as the area of the page allows, since dots of a few pixels are what a scan shows.
  constexpr f64 kLeft = 48;
  const Area area{kLeft, 80, kWidth - 2 * kLeft, kHeight - 200};
  constexpr f64 kBare = 0.06;  // of the picture, where it is too light for dots
  // The number of dots is the area in square inches times the square of the screen, and 72 points
  // make an inch. Dividing by 1 - kBare makes up for the bare parts. For 10,000 dots on 500 by 700
  // the screen comes to about 12.6 to the inch; more dots make it finer.
  const f64 screen = 72 * std::sqrt(dots / (1 - kBare) / (area.width * area.height));
  Page page;
  page.add(
      one_line(writer.headline(), {kLeft, 44, area.width, 28}, sized({}, 20, true), Align::left, ZoneKind::heading));
  page.add(Picture{.area = area, .screen = screen, .fade = 0.5, .seed = seed});
  // The picture ends 120 above the foot of the sheet and its caption begins 10 lower.
  page.add(caption(writer.paragraph(3), {kLeft, kHeight - 110, area.width, 50}));
  return page;
}

// Puts text on grey grounds of one tone and one screen: a heading, a box, the stripes of a table
// and the labels of a form. The tone is passed to all of them, so the page tries a single value in
// several settings.
Page tints_page(f64 tone, f64 screen, u32 seed) {
  Writer writer(seed + 1500);
  constexpr f64 kLeft = 48, kInner = kWidth - 2 * kLeft, kGap = 16;
  const std::vector<Area> sides = side_by_side({kLeft, 100, kInner, 340}, 2, kGap);
  Page page;
  const auto tint = [&](const Area& area, f64 clearance = 0) {
    page.add(Panel{.area = area, .tone = tone, .screen = screen, .clearance = clearance});
  };
  tint({kLeft, 40, kInner, 44});
  page.add(one_line(writer.headline(), {kLeft + 10, 48, kInner - 20, 30}, sized(kSans, 22, true), Align::left,
                    ZoneKind::heading));
  page.add(Text{.paragraphs = body(writer, sized({}, 9.5)), .columns = {sides[0]}});
  page.add(Picture{.area = {sides[1].x, 100, sides[1].width, 130}, .screen = screen, .seed = seed});

  // Begins 16 below the picture and ends at 440, level with the column on the left.
  const Area story{sides[1].x, 246, sides[1].width, 194};
  tint(story);
  page.add(Text{.paragraphs = {{.text = writer.headline(), .font = sized(kSans, 12, true), .align = Align::left},
                               {.text = writer.essay(), .font = sized({}, 9), .space_above = 4},
                               {.text = writer.paragraph(6), .font = sized({}, 9), .first_indent = 10}},
                .columns = {{story.x + 8, story.y + 8, story.width - 16, story.height - 16}}});

  page.add(Table{.area = {kLeft, 458, kInner, 190},
                 .shares = {1.8, 1, 1, 1, 1, 1},
                 .rows = figures(writer, 13, 6),
                 .font = sized(kSans, 9),
                 .aligns = figure_aligns(6),
                 .grid = false,
                 .stripes = tone,
                 .screen = screen});

  const char* labels[] = {"Name and first name", "Street and number", "Town"};
  for (i32 i = 0; i < 3; ++i) {
    // Each field takes 34: the tinted label 13, then the typed value from 15 to 29 on bare paper.
    const f64 y = 666 + 34.0 * i;
    tint({kLeft, y, kInner, 13});
    page.add(one_line(labels[i], {kLeft + 4, y + 1, 200, 11}, sized(kSans, 8), Align::left, ZoneKind::text));
    page.add(one_line(i == 0 ? writer.name() : writer.place(), {kLeft + 4, y + 15, 300, 14},
                      {.family = "Liberation Mono", .size = 11}, Align::left, ZoneKind::text));
  }
  return page;
}

// Four tables without rules, whose columns are told apart by tints that grow darker from table to
// table. The local kHeight is the height of one table and hides that of the sheet.
Page shaded_tables_page(f64 screen, u32 seed) {
  constexpr f64 kLeft = 48, kInner = kWidth - 2 * kLeft, kHeight = 160, kRow = 16;
  constexpr i32 kColumns = 6;
  Writer writer(seed + 1900);
  Page page;
  f64 y = 48;
  for (const f64 tone : {0.25, 0.33, 0.4, 0.5}) {
    page.add(one_line(writer.headline(), {kLeft, y, kInner, 16}, sized(kSans, 10, true), Align::left, ZoneKind::text));
    const Area area{kLeft, y + 20, kInner, kHeight};
    // The table's shares are 2, 1, 1, 1, 1, 1, which makes seven cells. Column edges therefore lie
    // at whole multiples of this width, and the tints must be changed together with the shares.
    const f64 cell = area.width / (kColumns + 1);  // the first one is twice as wide
    // The row of heads gets half the tone. Its 16 are a tenth of the table's height, to match the
    // ten rows.
    page.add(Panel{.area = {area.x, area.y, area.width, kRow}, .tone = tone / 2, .screen = screen, .clearance = 0});
    // Counted in cells, 2, 4 and 6 are the left edges of the second, fourth and sixth column,
    // because the first takes two cells. The tints begin below the heads, so two tones never
    // overlap.
    for (const i32 column : {2, 4, 6})
      page.add(Panel{.area = {area.x + cell * column, area.y + kRow, cell, kHeight - kRow},
                     .tone = tone,
                     .screen = screen,
                     .clearance = 0});
    page.add(Table{.area = area,
                   .shares = {2, 1, 1, 1, 1, 1},
                   .rows = figures(writer, 10, kColumns),
                   .font = sized(kSans, 9),
                   .aligns = figure_aligns(kColumns),
                   .stroke = {.width = 0.01},
                   .grid = false,
                   .screen = screen});
    // A heading of 16 with 4 below it, the table's 160 and 10 of free space make 190, so the
    // fourth table ends at 798.
    y += 190;
  }
  return page;
}

namespace {

// Ink that stands out from white paper: one strong hue, as headings have it.
RGB8 ink_colour(Dice& dice) {
  // The hue runs round a circle of 6 with red at 0, green at 2 and blue at 4. Keeping depth to
  // 0.85 or less stops the colour from getting too bright for white paper.
  const f64 hue = 6 * dice.unit(), depth = dice.between(0.45, 0.85), purity = dice.between(0.7, 1.0);
  const auto component = [&](f64 at) {
    // The remainder measures the shorter way round the circle, at most 3. A component is full up
    // to a distance of 1 and at its lowest from 2 on: hue 0 with depth 0.8 and purity 1 gives 204,
    // 0, 0, and hue 1 has red and green both full.
    const f64 away = std::abs(std::remainder(hue - at, 6.0));
    return static_cast<u8>(255 * depth * (1 - purity * std::clamp(away - 1, 0.0, 1.0)));
  };
  return {component(0), component(2), component(4)};
}

// A fill that black text can be read on.
RGB8 fill_colour(Dice& dice) {
  const RGB8 ink = ink_colour(dice);
  const f64 share = dice.between(0.2, 0.45);
  // Moves each component towards white and leaves at most 0.45 of its distance. Even a component
  // of 0 becomes 140 or more, which keeps the ground light.
  const auto pale = [share](u8 c) { return static_cast<u8>(255 - (255 - c) * share); };
  return {pale(ink.r), pale(ink.g), pale(ink.b)};
}

std::string coloured(const std::string& text, RGB8 colour) {
  // Room for the hash, six digits and the closing zero. Each component is a byte and takes two
  // digits, so the buffer is filled exactly.
  char number[8];
  std::snprintf(number, sizeof number, "#%02x%02x%02x", colour.r, colour.g, colour.b);
  return std::string("<span color=\"") + number + "\">" + text + "</span>";
}

}  // namespace

// Colour on letters, grounds, frames, rules and table cells. Colours are drawn from `dice` as the
// page is built, so a new draw in the middle changes those that come after it for the same seed.
Page colours_page(u32 seed) {
  Writer writer(seed + 1700);
  Dice dice(seed);
  constexpr f64 kLeft = 48, kInner = kWidth - 2 * kLeft, kGap = 18;
  const std::vector<Area> sides = side_by_side({kLeft, 84, kInner, 370}, 2, kGap);
  Page page;
  const RGB8 theme = ink_colour(dice);
  Text title =
      one_line(writer.headline(), {kLeft, 44, kInner, 30}, sized(kSans, 22, true), Align::left, ZoneKind::heading);
  title.paragraphs[0].colour = theme;
  page.add(title);
  page.add(Rule{{kLeft, 76}, {kLeft + kInner, 76}, {.width = 1.5, .colour = theme}});

  std::vector<Paragraph> story = body(writer, sized({}, 10.5));
  for (Paragraph& p : story) {
    // A heading is coloured as a whole. Other paragraphs keep their colour, and about seven in ten
    // get a coloured name put in front, so one line holds two inks.
    if (p.heading)
      p.colour = ink_colour(dice);
    else if (dice.chance(0.7))
      p.text = coloured(writer.name(), ink_colour(dice)) + " " + p.text;
  }
  page.add(Text{.paragraphs = story, .columns = {sides[0]}});

  // A box with its heading and text, and one of dark colour with light letters.
  const auto box = [&](const Area& area, RGB8 ground, RGB8 head, RGB8 ink) {
    page.add(Panel{.area = area, .colour = ground});
    page.add(
        Text{.paragraphs =
                 {{.text = writer.headline(), .font = sized(kSans, 13, true), .align = Align::left, .colour = head},
                  {.text = writer.paragraph(5), .font = sized({}, 10), .space_above = 4, .colour = ink}},
             .columns = {{area.x + 10, area.y + 10, area.width - 20, area.height - 20}}});
  };
  const f64 x = sides[1].x, width = sides[1].width;
  box({x, 90, width, 130}, fill_colour(dice), ink_colour(dice), {});
  box({x, 236, width, 90}, ink_colour(dice), {255, 255, 255}, {255, 255, 255});
  // The third box has a coloured frame but no fill, so its text stands on bare paper.
  const Area framed{x, 344, width, 106};
  page.add_frame(framed, {.width = 2, .colour = ink_colour(dice)});
  page.add(Text{.paragraphs = {{.text = writer.paragraph(5), .font = sized(kSans, 10)}},
                .columns = {{x + 10, 354, width - 20, 86}}});

  Table table{.area = {kLeft, 478, kInner, 240},
              .shares = {1.8, 1, 1, 1, 1},
              .rows = figures(writer, 10, 5),
              .font = sized(kSans, 10),
              .aligns = figure_aligns(5)};
  const RGB8 head = fill_colour(dice), stripe = fill_colour(dice);
  // One list of fills for each row, with an entry for each of its cells: the heads get one colour,
  // even rows another, and odd rows no value, which leaves them unfilled.
  for (size_t r = 0; r < table.rows.size(); ++r)
    table.fills.emplace_back(table.rows[r].size(), r == 0       ? std::optional(head)
                                                   : r % 2 == 0 ? std::optional(stripe)
                                                                : std::nullopt);
  // One more cell gets a colour of its own. Rows 1 to 9 and columns 1 to 4 can be hit, so the
  // heads and the station names are spared; the numbers follow the 10 by 5 table above.
  table.fills[dice.below(9) + 1][dice.below(4) + 1] = fill_colour(dice);
  page.add(table);
  page.add(page_number(static_cast<i32>(seed)));
  return page;
}

std::span<const SamplePage> sample_pages() {
  // The array is static because the span that is returned only points at it. The lambdas are
  // needed where a page has parameters: default arguments are not part of a function's type, so a
  // pointer to it could not supply them. report_page has no parameters and stands for itself.
  static constexpr SamplePage kPages[] = {
      {"report", report_page},
      {"one-column", [] { return columns_page(1); }},
      {"two-columns", [] { return columns_page(2); }},
      {"three-columns", [] { return columns_page(3); }},
      {"four-columns", [] { return columns_page(4); }},
      {"news", [] { return news_page(); }},
      {"table", [] { return table_page(); }},
      {"tight-table", [] { return table_page({.width = 0.75, .broken = 0.05, .rough = 0.3}, 4.8); }},
      {"reference", [] { return reference_page(); }},
      {"form", [] { return form_page(); }},
      {"letter", [] { return letter_page(); }},
      {"manuscript", [] { return manuscript_page(); }},
      {"lists", [] { return list_page(); }},
      {"vertical", [] { return vertical_page(); }},
      {"labels", [] { return labels_page(); }},
      {"halftone", [] { return halftone_page(); }},
      {"tints", [] { return tints_page(); }},
      {"shaded-tables", [] { return shaded_tables_page(); }},
      {"colours", [] { return colours_page(); }},
  };
  return kPages;
}

}  // namespace zenk::drawn
