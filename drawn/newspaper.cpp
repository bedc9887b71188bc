/*
 * Sets newspaper sheets of three to eight narrow columns from a column count and a seed. The
 * constructor of Sheet fixes the page size and the grid of columns, then one of two layouts fills
 * page_ and moves it out, so a Sheet serves for a single layout. Both layouts call title() first,
 * since its answer is the row where the columns begin. The helpers share page_, the writer and the
 * counter stories_, from which each story takes its number as it is added; a heading and its text
 * carry the same one.
 */
#include "drawn/newspaper.h"

#include <algorithm>
#include <string>

#include "drawn/sample_text.h"

namespace zenk::drawn {
namespace {

const Font kSans{.family = "Liberation Sans"};

// Works on its own copy, so kSans stays as it is. Size, bold and italic are all overwritten:
// leaving out the last two makes the font upright and regular.
Font sized(Font font, f64 size, bool bold = false, bool italic = false) {
  font.size = size, font.bold = bold, font.italic = italic;
  return font;
}

class Sheet {
 public:
  // The writer's seed takes the count as it was asked for, before the clamp. Steps of 16 leave
  // room for the counts 3 to 8: seed 1 with 5 columns gives 21, which no other pair in that range
  // of counts gives while the product does not overflow.
  Sheet(i32 columns, u32 seed) : count_(std::clamp(columns, 3, 8)), writer_(seed * 16 + static_cast<u32>(columns)) {
    column_ = count_ < 5 ? 150 : 126;
    wear_ = seed % 2 ? 0.12 : 0;
    // width_of() reads column_, so the column width must be set before this. Five columns give 80
    // + 5 * 138 - 12 = 758, and a height of 1023.3. Three columns would be 747.9 high and are
    // raised to 780; eight would be 1582.2 and are cut to 1500.
    page_.width = 2 * kMargin + width_of(count_);
    page_.height = std::clamp(1.35 * page_.width, 780.0, 1500.0);
    bottom_ = page_.height - kMargin;
  }

  Page narrow_columns(u32 seed);
  Page stories(u32 seed);

 private:
  static constexpr f64 kMargin = 40, kGap = 12;

  f64 left_of(i32 column) const { return kMargin + column * (column_ + kGap); }
  // There is one gap fewer than there are columns, so the last is taken off: two columns of 126
  // span 264.
  f64 width_of(i32 columns) const { return columns * (column_ + kGap) - kGap; }
  // Takes a first column and a count of columns, but a top and a bottom row, which become a height
  // here.
  Area span(i32 first, i32 columns, f64 top, f64 bottom) const {
    return {left_of(first), top, width_of(columns), bottom - top};
  }
  std::vector<Area> columns(i32 first, i32 count, f64 top, f64 bottom) const {
    std::vector<Area> areas;
    for (i32 i = first; i < first + count; ++i) areas.push_back(span(i, 1, top, bottom));
    return areas;
  }

  // Every second sheet is printed with rules that have gaps.
  Stroke worn(f64 width) const { return {.width = width, .broken = wear_, .rough = 2 * wear_}; }
  void line(const std::string& text, const Area& area, const Font& font, Align align, ZoneKind kind, i32 story) {
    page_.add(Text{.paragraphs = {{.text = text, .font = font, .align = align, .leading = 1.1}},
                   .columns = {area},
                   .kind = kind,
                   .clearance = 0,
                   .story = story});
  }
  // The rule stands in the middle of the gap to the left of `column`, so the first useful column
  // is 1; 0 would put it into the margin.
  void rule_between(i32 column, f64 top, f64 bottom) {
    const f64 x = left_of(column) - kGap / 2;
    page_.add(Rule{{x, top}, {x, bottom}, worn(0.5)});
  }
  void rule_across(f64 y, f64 width = 0.5) { page_.add(Rule{{kMargin, y}, {page_.width - kMargin, y}, worn(width)}); }

  f64 title();
  void advertisement(const Area& area, i32 story);
  void photograph(const Area& area, u32 seed);
  std::vector<Paragraph> text(i32 paragraphs);
  void story(i32 first, i32 count, f64 top, f64 bottom, f64 size);

  Page page_;
  i32 count_;
  Writer writer_;
  f64 column_ = 0, bottom_ = 0, wear_ = 0;
  i32 stories_ = 0;
};

// The paper's name and a line with its date. Answers where the columns may begin.
f64 Sheet::title() {
  const f64 width = page_.width - 2 * kMargin;
  // The name stands from 30 to 86, a rule at 90, the date from 94 to 106 and a second rule at 108.
  // These fixed rows lead up to the 116 that is returned, so they have to move together.
  line("The Upper Valley Courier", {kMargin, 30, width, 56}, sized({}, count_ > 5 ? 46 : 34, true), Align::centre,
       ZoneKind::heading, stories_++);
  rule_across(90, 1.2);
  line("No. 4,127 \u2014 " + writer_.place() + ", Friday, 9 October 1905 \u2014 Price 4 pence",
       {kMargin, 94, width, 12}, sized({}, 8.5), Align::centre, ZoneKind::heading, stories_++);
  rule_across(108);
  return 116;
}

// A frame with a heading, two texts side by side and an address.
void Sheet::advertisement(const Area& area, i32 story) {
  constexpr f64 kInner = 8;
  page_.add(Panel{.area = area, .tone = 0, .clearance = 5});
  page_.add_frame(area, worn(1));
  const f64 left = area.x + kInner, width = area.width - 2 * kInner, half = (width - kGap) / 2;
  line("Apples and Pears", {left, area.y + 8, width, 26}, sized(kSans, 19, true), Align::centre, ZoneKind::heading,
       story);
  line(writer_.headline(), {left, area.y + 36, width, 14}, sized({}, 10, false, true), Align::centre, ZoneKind::heading,
       story);
  // The two texts begin below the heading and its second line, which ends 50 under the frame's
  // top. The 28 kept at the foot hold a gap of 6, the address of 14 and the inner margin of 8.
  const f64 top = area.y + 56, bottom = area.y + area.height - 28;
  for (i32 side = 0; side < 2; ++side)
    page_.add(
        Text{.paragraphs =
                 {{.text = writer_.headline(), .font = sized(kSans, 9, true), .align = Align::centre, .heading = true},
                  {.text = writer_.essay() + " " + writer_.essay(), .font = sized(kSans, 7), .space_above = 3}},
             .columns = {{left + side * (half + kGap), top, half, bottom - top}},
             .clearance = 0,
             .story = story});
  line("14 Harbour Street, " + writer_.place(), {left, bottom + 6, width, 14}, sized(kSans, 9, true), Align::centre,
       ZoneKind::heading, story);
}

void Sheet::photograph(const Area& area, u32 seed) {
  // The caption begins 3 below the picture and is 11 high, so whoever places the area must leave
  // 14 free under it.
  page_.add(Picture{.area = area, .screen = 65, .seed = seed, .clearance = 5});
  page_.add(Text{.paragraphs = {{.text = writer_.name() + " in " + writer_.place(),
                                 .font = sized(kSans, 7.5),
                                 .align = Align::centre}},
                 .columns = {{area.x, area.y + area.height + 3, area.width, 11}},
                 .kind = ZoneKind::caption,
                 .clearance = 5,
                 .story = stories_++});
}

std::vector<Paragraph> Sheet::text(i32 paragraphs) {
  std::vector<Paragraph> text;
  for (i32 i = 0; i < paragraphs; ++i)
    text.push_back({.text = i % 3 == 2 ? writer_.paragraph(4) : writer_.essay(),
                    .font = sized({}, 8),
                    .leading = 1.12,
                    .first_indent = 8});
  return text;
}

// All stories run as one stream through all columns, under a single story number. The photograph
// and the advertisement take their places within those columns, and the rules come last because
// they must stop at both.
Page Sheet::narrow_columns(u32 seed) {
  const f64 top = title(), height = bottom_ - top;
  // The advertisement stands above, among or below the texts of two or three columns.
  Dice dice(seed);
  const i32 wide = count_ > 4 ? 2 + static_cast<i32>(dice.below(2)) : 2;
  const i32 at = static_cast<i32>(dice.below(static_cast<u32>(count_ - wide + 1)));
  const f64 tall = 0.3 * height;
  // The three throws put the advertisement at the top, in the middle or at the foot: it begins 0,
  // 0.35 or 0.7 of the height down, and being 0.3 tall it ends on bottom_ in the last case.
  const f64 offer = top + static_cast<f64>(dice.below(3)) * (height - tall) / 2;
  const Area offered = span(at, wide, offer, offer + tall);
  // The photograph begins in the column behind the advertisement, wrapped so that one more column
  // lies to its right. With five columns and an advertisement over 2 to 4, (2 + 3) % 4 gives
  // column 1; the next column is then taken, so the picture is held to one.
  const i32 pictured = (at + wide) % (count_ - 1),
            across = pictured + 1 == at ? 1 : 1 + static_cast<i32>(dice.below(2));
  const f64 picture = top + 0.45 * height;
  const Area shown = span(pictured, across, picture, picture + 0.9 * width_of(across));

  std::vector<Paragraph> stream;
  for (i32 story = 0; story < 30; ++story) {
    stream.push_back({.text = writer_.headline(),
                      .font = sized({}, 11, true),
                      .align = Align::centre,
                      .space_above = 10,
                      .heading = true});
    for (Paragraph& p : text(3 + static_cast<i32>(dice.below(5)))) stream.push_back(std::move(p));
  }
  page_.add(Text{.paragraphs = std::move(stream), .columns = columns(0, count_, top, bottom_), .story = stories_++});
  // On a sheet of three columns the wrapped place falls on the advertisement both times (2 % 2 =
  // 0, 3 % 2 = 1), so such a sheet goes without a photograph.
  if (!(shown.x < offered.x + offered.width && offered.x < shown.x + shown.width)) photograph(shown, seed);
  advertisement(offered, stories_++);

  for (i32 i = 1; i < count_; ++i) {
    // A rule at the advertisement's left or right edge runs its whole length. Those inside its
    // span are drawn above and below it, and just where more than 20 is left.
    if (i <= at || i >= at + wide) {
      const bool is_cut = i > pictured && i < pictured + across;
      rule_between(i, top, is_cut ? shown.y - 6 : bottom_);
      // The 20 below the picture clear the caption, which ends 14 below it.
      if (is_cut) rule_between(i, shown.y + shown.height + 20, bottom_);
    } else {
      if (offered.y > top + 20) rule_between(i, top, offered.y - 6);
      if (offered.y + tall < bottom_ - 20) rule_between(i, offered.y + tall + 6, bottom_);
    }
  }
  // A member is not moved by a plain return, so the move is written out; page_ is spent
  // afterwards.
  return std::move(page_);
}

// A heading across some columns, and the text in them.
void Sheet::story(i32 first, i32 count, f64 top, f64 bottom, f64 size) {
  const i32 number = stories_++;
  // A heading over a single column gets room for three lines. At size 13 that is 44.85, and the
  // text begins 8 lower.
  const f64 lines = count == 1 ? 3 : 1;
  line(writer_.headline(), span(first, count, top, top + lines * 1.15 * size), sized({}, size, true), Align::left,
       ZoneKind::heading, number);
  page_.add(Text{.paragraphs = text(40),
                 .columns = columns(first, count, top + lines * 1.15 * size + 8, bottom),
                 .story = number});
}

Page Sheet::stories(u32 seed) {
  const f64 top = title(), middle = top + 0.55 * (bottom_ - top);
  Dice dice(seed + 50);
  // Between 2 and count_ - 1 columns, so at least one is left for the short story beside it. Five
  // columns give 4 or 3, three give 2.
  const i32 main = std::max(2, count_ - 1 - static_cast<i32>(dice.below(2)));
  const bool is_left = dice.below(2);
  const i32 first = is_left ? 0 : count_ - main;
  if (!is_left) story(0, first, top, middle - 8, 13);
  story(first, main, top, middle - 8, main > 3 ? 28 : 20);
  // The picture starts in the main story's second column, so it may take at most main - 1 of them.
  const i32 wide = std::min(2, main - 1);
  photograph(span(first + 1, wide, top + 90, top + 90 + 0.6 * width_of(wide)), seed);
  if (is_left && main < count_) story(main, count_ - main, top, middle - 8, 13);

  rule_across(middle);
  for (i32 at = 0; at < count_;) {
    // The last story takes what is left of the row, and since `across` is at least 1 the loop
    // ends.
    const i32 across = std::min(count_ - at, 1 + static_cast<i32>(dice.below(3)));
    story(at, across, middle + 8, bottom_, across > 1 ? 15 : 12);
    at += across;
  }
  return std::move(page_);
}

}  // namespace

Page narrow_columns_page(i32 columns, u32 seed) { return Sheet(columns, seed).narrow_columns(seed); }
Page stories_page(i32 columns, u32 seed) { return Sheet(columns, seed).stories(seed); }

}  // namespace zenk::drawn
