/*
 * Digests marked-up texts with gtxt_digest and checks the entries that come out: their characters,
 * their type and size, and the first error with its line. The header at the start of a text
 * decides which markups are obeyed; without one, they stay in the text as plain characters.
 */
#include <gtest/gtest.h>

#include "Engine/truth/texts/gtxt_parser.h"
#include "host/page/letters.h"

namespace zenk {
namespace {

std::u16string text_of(const GTXT& digest) {
  std::u16string text;
  for (const GTXT_ENTRY& entry : digest.entries) text += static_cast<char16_t>(entry.code);
  return text;
}

TEST(MarkedText, TurnsMarkupsIntoCharacters) {
  // A line end is added even to the empty text, and "\r\n" becomes "\n". After a header, a
  // backslash makes a brace or an end of comment plain text, an optional "{c?}" yields its letter,
  // "{[ab]?}" the first of its set, and "{.?}" nothing.
  const std::pair<std::u16string_view, std::u16string_view> texts[] = {
      {u"", u"\n"},
      {u"a <b>plain</b> text\r\nof {two} lines", u"a <b>plain</b> text\nof {two} lines\n"},
      {u"#QEVGroundTruth a\\{b{c?}", u"a{bc\n"},
      {u"#QEVRichGroundTruth\n<@> <b>bold</b> <``>so<''><--><comment>not \\</comment> this</comment>!",
       u"\u2022 bold \u201cso\u201d\u2014!\n"},
      {u"#QEVRichResult </>1/2</> {[ab]?}{.?}{<i>?}x{</i>?}\u2026", u"1/2 ax...\n"},
  };
  for (const auto& [text, expected] : texts) {
    const GTXT digest = gtxt_digest(text);
    EXPECT_EQ(text_of(digest), expected);
    EXPECT_EQ(digest.first_error, "");
  }
}

TEST(MarkedText, KeepsTypeAndSize) {
  const GTXT digest = gtxt_digest(u"#QEVRichGroundTruth a<S +>b<S -><i>c</i><S ++><S -->d<S --><T>e<S 12.5>f<p>\n");
  // Six letters and the line end, which is an entry too; the loop below checks the letters only.
  ASSERT_EQ(digest.entries.size(), 7u);
  constexpr u16 PLAIN = LETTER_UPRIGHT | LETTER_REGULAR;
  // One "+" lifts the size from 30 to 38, and one "-" brings it back; "++" and "--" cancel out
  // before d. The "--" before e leads from 30 to 17, and 12.5 is expected as 13.
  const std::tuple<i32, u16, u8> expected[] = {{30, PLAIN, 0}, {38, PLAIN, 0}, {30, LETTER_ITALIC | LETTER_REGULAR, 0},
                                               {30, PLAIN, 0}, {17, PLAIN, 1}, {13, PLAIN, 1}};
  for (std::size_t i = 0; i < std::size(expected); ++i) {
    const GTXT_ENTRY& entry = digest.entries[i];
    EXPECT_EQ(std::tuple(static_cast<i32>(entry.size), entry.style, entry.font), expected[i]) << i;
  }
  EXPECT_EQ(digest.entries.back().line_end, GTXT_ENTRY::PARAGRAPH_END);
}

TEST(MarkedText, NamesTheLineOfAnError) {
  const std::tuple<std::u16string_view, std::string_view, std::size_t> texts[] = {
      {u"#QEVRichGroundTruth\none\ntwo</b>", "Unmatched end markup", 3},
      {u"#QEVRichGroundTruth <S x>", "Illegal number in <S x> markup.", 1},
      {u"#QEVRichGroundTruth\n a < b", "Unhandled \"less than\"", 2},
      {u"#QEVRichGroundTruth\n{</i>?}", "Optional italic error", 2},
      {u"#QEVRichGroundTruth <comment> and no end", "Unexpected EOF in a comment", 1},
      {u"#QEVGroundTruths", "Garbled header", 1},
  };
  for (const auto& [text, error, line] : texts) {
    const GTXT digest = gtxt_digest(text);
    EXPECT_EQ(digest.first_error, error);
    EXPECT_EQ(digest.error_line, line);
  }
}

}  // namespace
}  // namespace zenk
