#include "Engine/classifiers/pack/look_alikes.h"

#include <gtest/gtest.h>

#include <memory>

#include "Core/ocrclass/records/word_lattice.h"
#include "host/base/strings.h"

using namespace zenk;

namespace {

std::unique_ptr<WORD_CHOICE> reading(std::u16string_view text, i32 origin, i32 w) {
  auto made = std::make_unique<WORD_CHOICE>();
  made->text = text, made->origin = static_cast<decltype(made->origin)>(origin), made->word_score = w;
  made->dictionary_class = origin == WORD_CHOICE::SYS_DICT ? WORD_CHOICE::CLASS_SYS_DICT : WORD_CHOICE::CLASS_MIXED;
  return made;
}

}  // namespace

// However sure the letters are, "lf" is no word and "If" is one.
TEST(LookAlikes, AreSettledByTheDictionary) {
  struct Row {
    std::u16string_view printed, known;
    bool taken;
  };
  for (const Row& row :
       {Row{u"lf", u"If", true}, Row{u"l0se", u"lose", true}, Row{u"lf", u"If,", false}, Row{u"lt", u"at", false}}) {
    READING_LIST readings;
    readings.push_front(reading(row.known, WORD_CHOICE::SYS_DICT, -30000).release());
    readings.push_front(reading(row.printed, WORD_CHOICE::TOPCHOICE, -10).release());
    settle_look_alikes({}, readings);
    EXPECT_EQ(readings.front()->text, row.taken ? row.known : row.printed);
    EXPECT_TRUE(readings.front()->word_score >= -10);
  }
}
