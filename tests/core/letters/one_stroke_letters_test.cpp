/*
 * Checks how upright strokes are told apart. The first test gives candidate lists to the choice
 * between a slash and 1, l or I, which depends on the slant of the clump and the lean of the font.
 * The others ask what the top of a stroke allows, first for letters that are drawn on a page and
 * traced into clumps, then for a clump without outlines.
 */
#include "Core/ocrclass/letters/one_stroke_letters.h"

#include <gtest/gtest.h>

#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/letter.h"
#include "drawn/drawn_page.h"
#include "tests/core/traced_bitmap.h"

namespace zenk {
namespace {

// What a letter's list says: code, source and rank of each candidate, and the chosen one's place.
std::string describe(const LETTER_REC& letter) {
  std::string text;
  for (const CHOICE* choice : letter.candidates) {
    // For example, "/30 " is a slash from source 3 with rank 0 that is not chosen, and a question
    // mark stands for a rank that was never set. Source and rank must be single digits.
    text += {static_cast<char>(choice_code(*choice, 0)), static_cast<char>('0' + choice->source),
             choice->rank == CHOICE::UNSET ? '?' : static_cast<char>('0' + choice->rank),
             choice == letter.chosen ? '*' : ' '};
  }
  return text;
}

TEST(OneStrokeLetters, SlashOrOneBySlant) {
  struct Reading {
    char code;
    int source, score;
    bool misplaced = false;
  };
  struct Row {
    FONT_LEAN font;
    int slant;
    std::vector<Reading> given;
    std::string left;
  };
  const FONT_LEAN upright{-5, 20}, italic{5, 5};
  const Row rows[] = {
      {upright, 4, {{'1', 0, 20}, {'/', 0, 30}}, "/00*"},
      {upright, 4, {{'1', 0, 40}, {'/', 0, 30}}, "/00*"},
      {upright, 4, {{'1', 3, 40}}, "/30 "},
      {upright, 7, {{'1', 0, 20}}, "10? "},
      {upright, 0, {{'1', 0, 20}}, "10? "},
      {upright, 4, {{'x', 0, 9}, {'y', 0, 9, true}, {'l', 0, 20}}, "x00*y01 /02 "},
      {upright, 4, {{'x', 5, 9}, {'y', 5, 9, true}, {'l', 5, 20}}, "x50 y50 /51 "},
      {italic, 4, {{'/', 3, 20}}, "l3? I3? 13? "},
      {italic, 4, {{'/', 0, 20}, {'l', 0, 30}}, "l00*"},
      {italic, 2, {{'/', 3, 20}}, "/3? "},
      {{0, 5}, 4, {{'/', 3, 20}}, "/3? "},
  };
  for (const Row& row : rows) {
    CLUMP clump;
    clump.slant = static_cast<u8>(row.slant);
    LETTER_REC letter;
    for (const Reading& reading : row.given) {
      auto* choice = new CHOICE(choice_init(reading.source, reading.score, static_cast<u16>(reading.code)));
      choice->set(CHOICE::BadSL, reading.misplaced);
      letter.candidates.append_at_end(choice);
      // Ends up on the last candidate given, which may be one that gets removed.
      letter.second_choice = choice;
    }
    letter_slash_or_one(row.font, clump, letter, letter.candidates);
    EXPECT_EQ(describe(letter), row.left);
    // The pointer must be null or lead to a candidate that is still in the list, never to one that
    // was taken out.
    bool is_there = !letter.second_choice;
    for (const CHOICE* choice : letter.candidates) is_there |= choice == letter.second_choice;
    EXPECT_TRUE(is_there);
  }
}

// The answers for printed letters, with the diagonal test behind each.
std::vector<u32> stroke_tops(const drawn::Font& font, const std::string& text) {
  drawn::Page page;
  page.add(drawn::Text{.paragraphs = {{.text = text, .font = font, .align = drawn::Align::left}},
                       .columns = {{20, 60, 560, 700}}});
  const drawn::Drawing drawing = drawn::draw(page);
  std::vector<u32> answers;
  for (const drawn::Letter& printed : drawing.letters) {
    const auto clump = clump_from_bitmap(drawing.letter_image(printed), {100, 100}, nullptr);
    DLIST<CLUMP> clumps;
    clumps.append_at_end(clump.get());
    for (const bool diagonal_test : {false, true})
      answers.push_back(letter_stroke_top_class(*letter_for_clump(*clump, nullptr), {0, -1}, diagonal_test, clumps));
  }
  return answers;
}

TEST(OneStrokeLetters, TopsOfPrintedStrokes) {
  // A flag leaves 1 and l, serifs leave I, a bar may be any.
  for (const char* family : {"Liberation Serif", "DejaVu Serif"})
    for (const f64 size : {12.0, 20.0})
      EXPECT_EQ(stroke_tops({.family = family, .size = size}, "1Il"), (std::vector<u32>{5, 5, 2, 2, 5, 5}))
          << family << size;
  EXPECT_EQ(stroke_tops({.family = "Liberation Sans", .size = 14}, "1Il"), (std::vector<u32>{5, 8, 7, 7, 7, 7}));
}

TEST(OneStrokeLetters, NothingToMeasure) {
  DLIST<CLUMP> clumps;
  CLUMP empty;
  empty.box = {0, 0, 5, 40};
  clumps.append_at_end(&empty);
  LETTER_REC& letter = *letter_for_clump(empty, nullptr);
  EXPECT_EQ(letter_stroke_top_class(letter, {0, -1}, true, clumps), 0u);
  // Nothing is measured for a clump that ends at 5 when its letter ends at 4, and the answer
  // leaves all three open.
  letter.box.x1 = 4;  // the clump reaches out of it
  EXPECT_EQ(letter_stroke_top_class(letter, {0, -1}, true, clumps), 7u);
}

}  // namespace
}  // namespace zenk
