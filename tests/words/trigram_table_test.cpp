/*
 * Fills a small trigram table by hand, scores letters with it, and takes it through a file and
 * back. A damaged file must be refused without touching the scores already held. The last test
 * loads the process-wide table from the folder in ZENK_DATA, so it resets the process objects
 * before and after.
 */
#include "Engine/words/search/trigram_table.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <fstream>

#include "host/base/bit_stream.h"
#include "host/text/characters.h"
#include "tests/temporary_folder.h"
#include "thresholds/startup.h"

using namespace zenk;

namespace {

// "th" at the beginning of a word, and "the"; English words that end in "he".
TRIGRAM_SCORES small_scores() {
  TRIGRAM_SCORES scores;
  TRIGRAM_TREE& letters = scores.trees[TRIGRAM_SCORES::LETTER];
  // Classes of the letters: e 7, h 10, t 22, space 1.
  letters.single[1] = -100;
  letters.pair[1 * 67 + 22] = -200;
  // An index grows by one class at a time: space and t give 1 * 67 + 22 = 89, and h makes it 89 *
  // 67 + 10 = 5973.
  letters.triple[(1 * 67 + 22) * 67 + 10] = -300;
  letters.single[22] = -400;
  for (int c = 0; c < 67; ++c) {  // long enough to be written in full
    letters.pair[22 * 67 + c] = -500;
    // The value differs for each third letter, so a wrong index shows: e, of class 7, gives -607.
    letters.triple[(22 * 67 + 10) * 67 + c] = static_cast<i16>(-600 - c);
  }
  TRIGRAM_TREE& kinds = scores.trees[TRIGRAM_SCORES::FINE];
  kinds.single[1] = kinds.single[3] = -1;
  kinds.pair[1 * 35 + 3] = -2;
  kinds.triple[(1 * 35 + 3) * 35 + 3] = -3;
  for (std::size_t alphabet = 0; alphabet < 4; ++alphabet) {
    const int classes = TRIGRAM_SCORES::CLASSES[alphabet];
    scores.endings[LANG_ENGLISH][alphabet].assign(static_cast<std::size_t>(classes * classes), -1000);
  }
  // Set after the loop, since assign would overwrite it with -1000.
  scores.endings[LANG_ENGLISH][TRIGRAM_SCORES::LETTER][10 * 67 + 7] = -50;
  return scores;
}

std::vector<u8> file_of(const TRIGRAM_SCORES& scores) {
  BIT_SERIAL stream;
  stream.create_array();
  trigram_write(scores, stream);
  return stream.bytes();
}
int read(std::vector<u8> file, TRIGRAM_SCORES& scores) {
  BIT_SERIAL stream;
  stream.open_array(file.data(), file.size());
  return trigram_read(scores, stream);
}

}  // namespace

TEST(TrigramTable, ScoresTheThirdAfterTwo) {
  const TRIGRAM_SCORES scores = small_scores();
  // The LETTER tree gives -300 for the triple and -200 for the pair, the FINE tree -3 and -2; ten
  // times their sum is -5050.
  EXPECT_EQ(trigram_score(scores, u' ', u't', u'h', LANG_ALL, 2), 10 * (-300 - 200 - 3 - 2));  // and the first letter
  EXPECT_EQ(trigram_score(scores, u't', u'h', u'e', LANG_ALL, 2), 10 * (-607 + NO_TRIGRAM));
  EXPECT_EQ(trigram_score(scores, u' ', u't', u'h', LANG_ALL, 1), 20 * NO_TRIGRAM);
  // The LETTER ending "he" gives -50 and the FINE one the filler -1000, which the added 1000
  // cancels, so -500 is left.
  EXPECT_EQ(trigram_score(scores, u'h', u'e', u' ', LANG_ENGLISH, 2), 10 * (-50 - 1000 + 1000));
  EXPECT_EQ(trigram_score(scores, u'h', u'e', u' ', LANG_ENGLISH, 1), -10000);
  EXPECT_EQ(trigram_score(scores, u'h', u'e', u' ', LANG_GERMAN, 1), 10 * NO_TRIGRAM);  // has no endings of its own
}

TEST(TrigramTable, ReadsWhatItWroteAndNothingElse) {
  const TRIGRAM_SCORES scores = small_scores();
  const std::vector<u8> file = file_of(scores);
  TRIGRAM_SCORES copy;
  ASSERT_EQ(read(file, copy), 0);
  EXPECT_EQ(copy, scores);

  struct Row {
    std::size_t at;
    u8 value;
  };
  // Counts of the header that are too low or below 0, a count that is no alphabet, and a language that is none.
  const Row rows[] = {{0, 0}, {3, 0x80}, {4, 0}, {8, 0}, {16 + 25 * 2 + 2 + 2, 0xf0}, {15, 1}};
  for (const Row& row : rows) {
    std::vector<u8> bad = file;
    // Makes sure that the byte really changes, or an undamaged file would be read.
    ASSERT_NE(bad[row.at], row.value);
    bad[row.at] = row.value;
    EXPECT_EQ(read(bad, copy), -1) << row.at;
    // The copy still holds the first good read, so a failed read that stored even a part would
    // show here.
    EXPECT_EQ(copy, scores) << row.at;
  }
  EXPECT_EQ(read({file.begin(), file.end() - 1}, copy), -1);
}

TEST(TrigramTable, LoadTriesAgainAfterADamagedFile) {
  shut_down_process_objects();  // another test may have read the real one
  const TEMPORARY_FOLDER folder;
  setenv("ZENK_DATA", folder.path().c_str(), 1);
  EXPECT_EQ(trigram_table_load(), -1);
  const std::vector<u8> file = file_of(small_scores());
  const auto write = [&](std::size_t size) {
    // The stream truncates the old file and closes at the end of this statement, so the next load
    // sees just these bytes.
    std::ofstream(folder.file("vtdata.bin"), std::ios::binary)
        .write(reinterpret_cast<const char*>(file.data()), static_cast<std::streamsize>(size));
  };
  write(file.size() / 2);
  EXPECT_EQ(trigram_table_load(), -1);
  EXPECT_EQ(trigram_table_load(), -1);
  write(file.size());
  EXPECT_EQ(trigram_table_load(), 0);
  unsetenv("ZENK_DATA");
  // The folder is no longer named, yet the load succeeds, and the score below shows that the small
  // table is still in use.
  EXPECT_EQ(trigram_table_load(), 0);
  EXPECT_EQ(trigram_score(trigram_table(), u'h', u'e', u' ', LANG_ENGLISH, 1), -10000);
  shut_down_process_objects();
}
