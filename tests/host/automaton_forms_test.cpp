#include "tools/pack_words/automaton_forms.h"

#include <gtest/gtest.h>

#include <sstream>

#include "host/text/characters.h"

namespace zenk {
namespace {

// A loop of digits, a way without letters, signs of grammar behind the word, and a Latin look-alike.
TEST(AutomatonForms, AreTheWordsOfLetters) {
  std::istringstream text(
      "0\t1\tк\tк\t0.0\t\n0\t0\t7\t7\t0.0\t\n1\t2\tε\t<n>\t0.0\t\n1\t3\tо\tо\t0.0\t\n2\t3\tу\tо\t0.0\t\n"
      "3\t4\tт\tт\t0.0\t\n4\t5\tε\t<pl>\t0.0\t\n3\t0.0\n5\t0.0\n--\n0\t1\ta\tа\t0.0\t\n0\t1\tА\tа\t0.0\t\n1\t0.0\n");
  std::string lines = "x\n";
  add_automaton_forms(text, LANG_MACEDONIAN, lines);
  EXPECT_EQ(lines, "x\nко\nкот\nку\nкут\nА\n");
}

}  // namespace
}  // namespace zenk
