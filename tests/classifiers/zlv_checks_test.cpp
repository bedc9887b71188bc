#include <gtest/gtest.h>

#include "Engine/classifiers/zlv/checks/accent_check.h"
#include "Engine/classifiers/zlv/checks/bar_glyph_check.h"
#include "Engine/classifiers/zlv/checks/candidate_list.h"
#include "Engine/classifiers/zlv/checks/cyrillic_check.h"
#include "Engine/classifiers/zlv/checks/dot_and_digit_checks.h"
#include "Engine/classifiers/zlv/checks/primary_recognition.h"
#include "Engine/classifiers/zlv/shapes/mark_cut.h"
#include "drawn/drawn_page.h"
#include "tests/classifiers/zlv_drawn_glyphs.h"
#include "tests/classifiers/zlv_pictures.h"

namespace zenk {
namespace {

using Rows = std::vector<std::string>;

class ZlvChecks : public testing::Test {
 protected:
  ZlvChecks() { zlv_add_ascii(engine); }

  // A glyph of one part, each point four pixels, at the page's corner.
  ZLV_GLYPH_CONTEXT glyph_of(const Rows& rows, i32 size = 4) {
    ZLV_GLYPH_CONTEXT glyph{.image = zlv_picture(rows, size)};
    glyph.bottom = static_cast<i16>(glyph.image.height - 1), glyph.right = static_cast<i16>(glyph.image.width - 1);
    ZLV_GLYPH_PART& part = glyph.parts.emplace_back();
    // Splits each row into runs of ink. A point opens a run at the row's start or behind a white
    // one, and each point of ink then moves the run's end. "##." at size 4 gives the run 0 to 7 in
    // each of the first four rows. All runs go into one part, even across a gap.
    for (i16 y = 0; y <= glyph.bottom; ++y)
      for (i16 x = 0; x <= glyph.right; ++x) {
        if (glyph.image.row(y)[x] == 0) continue;
        if (x == 0 || glyph.image.row(y)[x - 1] == 0) part.runs.push_back({y, x, x});
        part.runs.back().last = x;
      }
    glyph.stroke_width = static_cast<u16>(size);
    return glyph;
  }
  static ZLV_CANDIDATE report(std::string_view text, i32 score, u16 sources = 1, std::array<u8, 2> attributes = {}) {
    ZLV_CANDIDATE candidate{.score = static_cast<u16>(score), .sources = sources, .attributes = attributes};
    // The cast through u8 keeps codes above 127 positive, so "\xe4" becomes 228.
    for (const char code : text) candidate.codes.push_back(static_cast<u8>(code));
    return candidate;
  }
  void add(ZLV_GLYPH_CONTEXT& glyph, std::initializer_list<std::pair<std::string_view, i32>> answers) {
    for (const auto& [text, score] : answers) zlv_add_candidate(engine, glyph, report(text, score));
  }
  // "a800 b700"
  static std::string answers(const ZLV_GLYPH_CONTEXT& glyph) {
    // Code and score stand side by side, so "1540" is the character 1 with the score 540. The
    // list's own order is kept, which lets a comparison check the ranking too.
    std::string text;
    for (const ZLV_CANDIDATE& candidate : glyph.candidates) {
      if (!text.empty()) text += ' ';
      text.append(candidate.codes.begin(), candidate.codes.end());
      text += std::to_string(candidate.score);
    }
    return text;
  }

  ZLV_ENGINE engine;
};

TEST_F(ZlvChecks, ReportsOfOneCodeAreMerged) {
  ZLV_GLYPH_CONTEXT glyph;
  add(glyph, {{"a", 500}, {"b", 500}, {"c", 700}, {"\xe4", 900}, {"rn", 400}});
  EXPECT_EQ(answers(glyph), "c700 a500 b500 rn400");  // the language has no umlaut
  // A second source strengthens the answer: 500 and 600 combine to 800, which is 1000 - 500 * 400
  // / 1000.
  zlv_add_candidate(engine, glyph, report("a", 600, 4));
  EXPECT_EQ(answers(glyph), "a800 c700 b500 rn400");
  // Source 4 has already been counted for this code, so the score only rises to the higher value,
  // 900, and is not combined again.
  zlv_add_candidate(engine, glyph, report("a", 900, 4));
  EXPECT_EQ(answers(glyph), "a900 c700 b500 rn400");
  // Upright and italic are two opinions.
  zlv_add_candidate(engine, glyph, report("c", 650, 1, {0, 255}));
  // The 650 with attribute 255 falls in with the c at 700 and changes nothing, while the 600 with
  // attribute 1 gets an entry of its own.
  zlv_add_candidate(engine, glyph, report("c", 600, 1, {0, 1}));
  EXPECT_EQ(answers(glyph), "a900 c700 c600 b500 rn400");

  // What is drawn in pieces gains when the glyph has some, and never passes the highest score.
  engine.charset->infos['i']->marks = ZLV_CHAR_INFO::IN_PARTS;
  glyph.parts.resize(2);
  // The gain would lift 960 above the limit, so it ends at 1000.
  zlv_add_candidate(engine, glyph, report("i", 960));
  EXPECT_EQ(answers(glyph), "i1000 a900 c700 c600 b500 rn400");
}

TEST_F(ZlvChecks, BarsAreToldByTheirEnds) {
  const auto checked = [&](const Rows& rows) {
    ZLV_GLYPH_CONTEXT glyph = glyph_of(rows, 3);
    add(glyph, {{"1", 800}, {"l", 700}, {"I", 600}, {"t", 500}});
    zlv_bar_glyph_check(engine, glyph, true);
    return answers(glyph);
  };
  Rows bar(12, ".##."), flag = bar, feet = bar;
  EXPECT_EQ(checked(bar), "l800 I700 1540 t500");
  flag[0] = flag[1] = "###.";
  EXPECT_EQ(checked(flag), "1800 l700 t500");
  feet.front() = feet.back() = "####";
  // Feet at both ends speak for I, and the three scores are handed out anew in the order I, 1, l.
  EXPECT_EQ(checked(feet), "I800 1700 l600 t500");
  EXPECT_EQ(checked(Rows(400, ".##.")), "1800 l700 I600 t500");  // 1200 rows are no letter
  engine.charset->enabled['I'] = 0;
  ZLV_GLYPH_CONTEXT glyph = glyph_of(bar);
  add(glyph, {{"1", 800}, {"l", 700}});
  zlv_bar_glyph_check(engine, glyph, true);
  EXPECT_EQ(answers(glyph), "1800 l700");
}

TEST_F(ZlvChecks, ADotNeedsAGapBelowIt) {
  const ZLV_LINES lines{.cap_line = 0, .mean_line = 16, .baseline = 48, .descender_line = 60};
  const Rows dotted{"##", "##", "..", "##", "##", "##", "##", "##", "##", "##", "##", "##"};
  // At four pixels a point the gap covers rows 8 to 11, between the cap line and the mean line at
  // 16, and the glyph's last row is 47, just above the baseline.
  EXPECT_TRUE(zlv_i_dot_test(glyph_of(dotted), lines));
  EXPECT_FALSE(zlv_i_dot_test(glyph_of(Rows(12, "##")), lines));
  EXPECT_FALSE(zlv_i_dot_test(glyph_of(dotted), {.cap_line = 60, .mean_line = 76, .baseline = 108}));
  // A gap alone is not enough: this shape is 16 wide, and its last row, 15, does not reach the
  // mean line.
  EXPECT_FALSE(zlv_i_dot_test(glyph_of({"####", "....", "####", "####"}), lines));
}

TEST_F(ZlvChecks, CommasAreTallerThanTheirStroke) {
  const auto checked = [&](const Rows& rows, std::initializer_list<std::pair<std::string_view, i32>> before) {
    ZLV_GLYPH_CONTEXT glyph = glyph_of(rows);
    add(glyph, before);
    zlv_comma_period_check(engine, glyph);
    return answers(glyph);
  };
  const Rows dot{"##", "##"}, tail{"##", "##", "##", ".#", "#."};
  // The period takes over the leading 800, and the comma falls to four fifths of it, 640.
  EXPECT_EQ(checked(dot, {{",", 800}, {".", 700}}), ".800 ,640");
  EXPECT_EQ(checked(tail, {{",", 800}, {".", 700}}), ",800 .700");
  EXPECT_EQ(checked(tail, {{".", 800}, {",", 700}}), ",800 .640");
  // A period that is not in the list is added with the comma's old score. It stands last although
  // it scores more.
  EXPECT_EQ(checked(dot, {{",", 800}}), ",640 .800");
  // Another character leads, so the check leaves both alone.
  EXPECT_EQ(checked(dot, {{"x", 900}, {",", 800}}), "x900 ,800");
}

TEST(ZlvNetwork, ScoresRiseWithTheOutput) {
  // Up to 0 the score is a fifth of the distance from -1000, rounded up: -999 gives 1 and -1 gives
  // 200. Between 450 and 451 it jumps from 700 to 767.
  const std::pair<i32, i32> known[]{{-1000, 0}, {-999, 1},  {-1, 200},   {0, 200},
                                    {450, 700}, {451, 767}, {1999, 999}, {2000, 1000}};
  for (const auto& [value, score] : known) EXPECT_EQ(zlv_network_score(value), score) << value;
}

// Sees one thing in every glyph: output k has the value that `biases` say.
ZLV_NETWORK stubborn(std::vector<u16> codes, std::vector<i8> biases) {
  // All weights are zero, so the features have no effect and the biases alone decide. There must
  // be one bias for each code. The sizes are taken from `codes` before it is moved into the
  // result.
  ZLV_LAYER layer{.inputs = ZLV_FEATURES,
                  .outputs = static_cast<i32>(codes.size()),
                  .biases = std::move(biases),
                  .weights = std::vector<i8>(codes.size() * ZLV_FEATURES),
                  .scale = 3000};
  return {.layers = {std::move(layer)}, .codes = std::move(codes)};
}

TEST_F(ZlvChecks, DoubtfulDigitsAreAskedAbout) {
  engine.networks.digits = stubborn({'1', '7'}, {60, -90});
  ZLV_GLYPH_CONTEXT glyph = glyph_of({"###", "..#", ".#."});
  add(glyph, {{"4", 500}, {"1", 300}});
  zlv_digit_check(engine, glyph);
  // The network sees a 1, which rises from 300 to 502, just above the 4 that led with 500.
  EXPECT_EQ(answers(glyph), "1502 4500");
}

TEST_F(ZlvChecks, AccentsAreReadOnTheirOwn) {
  constexpr u16 GRAVE = 0xe8, ACUTE = 0xe9;
  const auto give_mark = [&](u16 code, u8 mark) {
    // Each character owns its info, so the accented letter gets a copy of the one for e and then
    // its own code and mark class.
    engine.charset->infos[code] = std::make_unique<ZLV_CHAR_INFO>(*engine.charset->infos['e']);
    engine.charset->infos[code]->code = code, engine.charset->infos[code]->mark_class = mark;
    engine.charset->enabled[code] = engine.charset->mark_classes[mark] = 1;
  };
  // Must come before `give_mark`, as the copies take the group from e.
  engine.charset->infos['e']->group = 'e';
  give_mark(GRAVE, 7), give_mark(ACUTE, 1);
  engine.charset->has_accents = true;
  // The place in the row is the mark class: the bare letter at 0, the acute at 1 and the grave at
  // 7, as given above. The network below answers with the same numbers, 0 meaning no mark.
  engine.groups.push_back({'e', ACUTE, 0, 0, 0, 0, 0, GRAVE});
  const Rows accented{"..##.", ".##..", ".....", ".###.", "#...#", "#####", "#....", ".####"};

  const auto checked = [&](std::vector<i8> biases) {
    engine.networks.marks = stubborn({0, 1, 7}, std::move(biases));
    ZLV_GLYPH_CONTEXT glyph = glyph_of(accented);
    add(glyph, {{"\xe8", 800}, {"e", 700}, {"c", 600}});
    EXPECT_TRUE(zlv_group_ambiguity_test(engine, glyph));
    zlv_resolve_marks(engine, glyph);
    return answers(glyph);
  };
  // The acute enters two above the leader's 800. The literal is split because the digits would
  // otherwise be read as part of the hexadecimal escape.
  EXPECT_EQ(checked({-90, 60, -90}).substr(0, 4),
            "\xe9"
            "802");  // was not in the list
  EXPECT_EQ(checked({-90, -90, 60}).substr(0, 1), "\xe8");
  EXPECT_EQ(checked({60, -90, -90}).substr(0, 4),
            "\xe8"
            "800");  // no mark seen: no change
}

TEST_F(ZlvChecks, CyrillicLettersAreToldByTheirThinStroke) {
  constexpr std::pair<u16, std::string_view> LETTERS[]{{232, "и"}, {237, "н"}, {239, "п"}};  // by the code page
  // In this code page the capital lies 32 below the small letter. Both are enabled, since the
  // check adds both.
  for (const auto& [code, text] : LETTERS) engine.charset->enabled[code] = engine.charset->enabled[code - 32] = 1;
  for (const auto& [code, text] : LETTERS) {
    const drawn::Drawing page = drawn::draw(drawn::Page().add(drawn::Text{
        .paragraphs = {{.text = std::string(text), .font = {.size = 11}}}, .columns = {{60, 60, 200, 100}}}));
    const PIXELS letter = page.letter_image(page.letters.at(0));
    ZLV_GLYPH_CONTEXT glyph{.image = ZLV_IMAGE(letter.x_size(), letter.y_size())};
    // Unpacks eight pixels a byte, highest bit first, into one byte per pixel.
    for (i32 y = 0; y < letter.y_size(); ++y)
      for (i32 x = 0; x < letter.x_size(); ++x)
        glyph.image.row(y)[x] = letter.image_data(0, y)[x / 8] >> (7 - x % 8) & 1;
    // Starts from a wrong letter, so the right one can only come from the check.
    const u16 other = code == 237 ? 232 : 237;
    zlv_add_candidate(engine, glyph, {.score = 700, .codes = ZLV_TEXT(other)});
    zlv_cyrillic_check(engine, glyph);
    EXPECT_EQ(glyph.candidates.front().codes[0], code) << text;
    EXPECT_EQ(glyph.candidates.size(), 3u) << text;  // with its capital
  }
}

// With nothing but a few templates.
TEST_F(ZlvChecks, DrawnLettersAreRead) {
  zlv_learn(engine, drawn::draw_letters({.count = 6000, .family = "Liberation-Serif", .damaged = false}), 24, 60);
  // Another seed than for learning, so the letters read are not simply the ones learned.
  const auto letters = drawn::draw_letters({.count = 1500, .family = "Liberation-Serif", .damaged = false, .seed = 2});
  constexpr std::string_view ALIKE = "O0oI1|lCcSsVvWwXxZzPpUu", FOLDED = "ooollllccssvvwwxxzzppuu";
  const auto fold = [&](char16_t code) {
    const std::size_t place = ALIKE.find(static_cast<char>(code));
    return place == ALIKE.npos ? code : static_cast<char16_t>(FOLDED[place]);
  };
  i32 all = 0, right = 0;
  for (std::size_t i = 0; i < letters.size(); ++i) {
    const drawn::LetterSample letter = letters[i];
    if (letter.kind != drawn::SampleKind::letter || !engine.charset->has(letter.text[0])) continue;
    ZLV_LINES lines;
    ZLV_GLYPH_CONTEXT glyph = zlv_glyph(letter, lines);
    zlv_recognize_glyph(engine, glyph, 2, true, lines);
    ++all;
    // An empty list counts as a wrong answer.
    right += !glyph.candidates.empty() && fold(glyph.candidates.front().codes[0]) == fold(letter.text[0]);
  }
  // Guards the rate below against resting on a handful of letters.
  EXPECT_GT(all, 500);
  // Compares in whole numbers; exactly 95 in 100 is not enough.
  EXPECT_GT(right * 100, all * 95) << right << " of " << all;
}

TEST(ZlvMarks, AreCutAtAGapOrANeck) {
  const auto cut = [](const Rows& rows) {
    const ZLV_IMAGE mark = zlv_cut_mark_part(zlv_picture(rows), false);
    return mark.empty() ? Rows{} : zlv_rows(mark);
  };
  const Rows body(10, "#########");
  Rows apart{"...##....", "....##...", "........."}, touching{"..#####..", "..#####..", "..#####..", "....#...."};
  apart.insert(apart.end(), body.begin(), body.end());
  touching.insert(touching.end(), body.begin(), body.end());
  // The mark ends at the white row and is trimmed to its own columns, 3 to 5.
  EXPECT_EQ(cut(apart), (Rows{"##.", ".##"}));
  // With no white row the cut falls below the narrowest one. That neck stays with the mark, which
  // is trimmed to columns 2 to 6.
  EXPECT_EQ(cut(touching), (Rows{"#####", "#####", "#####", "..#.."}));
  // A solid block has neither gap nor neck, so there is no mark.
  EXPECT_EQ(cut(body), Rows{});
}

}  // namespace
}  // namespace zenk
