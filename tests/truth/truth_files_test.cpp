#include "tests/truth/compared_texts.h"

namespace zenk {
namespace {

using namespace std::string_view_literals;

std::string text_of(const DIFF_PAGE& page) {
  std::string text;
  for (const GT_LETTER& letter : page.letters) {
    const std::u16string code(1, static_cast<char16_t>(letter.code));
    text += letter.code == BLOCK_BREAK ? "#" : letter.code == LINE_BREAK ? "/" : utf8(code);
  }
  return text;
}

TEST(TruthFiles, ReadsTextInEveryForm) {
  const std::pair<std::string_view, const char*> texts[] = {
      {"", ""},
      {"  one  two \t \r\n three\n\n\nfour", "one two/three#four#"},
      {"na\xc3\xafve \xef\xac\x81ve", "naïve five#"},
      {"na\xefve", "naïve#"},  // Latin-1
      {"\xff\xfe"
       "a\0\n\0\n\0b\0"sv,
       "a/b#"},
  };
  for (const auto& [bytes, expected] : texts) {
    DIFF_PAGE page;
    EXPECT_EQ(problem_of(bytes, "page.txt", page), "");
    EXPECT_EQ(text_of(page), expected);
  }
}

TEST(TruthFiles, RefusesDamagedOnesAndNamesTheLine) {
  struct CASE {
    const char* name;
    std::string_view bytes, problem;
  };
  const std::string long_count = "LCS3" + std::string("\x05\0\0\0"sv) + std::string(2 * sizeof(LCS_RECORD) + 9, 'x');
  const CASE cases[] = {
      {"a.txt", "one\ntwo\nth\0ree"sv, "line 3 holds a control character"},
      {"b.txt", "na\xc3\xafve\nna\xefve", "line 2 is no UTF-8"},
      {"c.lcs", "LCS3\0\0\0\0"sv, "it holds no letters"},
      {"d.lcs", "nothing", "it is no letter file"},
      {"e.lcs", long_count, "it ends in record 3 of 5"},
      {"f.xy", "nothing", "it is no box file"},
  };
  for (const CASE& c : cases) {
    DIFF_PAGE page;
    EXPECT_EQ(problem_of(c.bytes, c.name, page), c.problem) << c.name;
    EXPECT_TRUE(page.letters.empty());
  }
}

}  // namespace
}  // namespace zenk
