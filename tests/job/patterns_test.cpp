// Letters of a page become patterns, are edited, kept in files and given to the trainer.
#include <gtest/gtest.h>

#include <cstring>
#include <fstream>
#include <iterator>

#include "Orvel/display/patterns/pattern_capture.h"
#include "Orvel/display/patterns/pattern_editor.h"
#include "Orvel/display/patterns/pattern_file.h"
#include "Orvel/display/patterns/pattern_training.h"
#include "host/text/letter_examples.h"
#include "host/text/pcc.h"
#include "tests/temporary_folder.h"
#include "thresholds/startup.h"
#include "thresholds/zone_thresholds.h"

namespace zenk {
namespace {

using namespace std::string_literals;

// Gives each test a folder of its own and a master store whose file lies in it. The settings and
// stores are shared by the whole process, so the destructor puts back what tests switch on and
// shuts the stores down; otherwise patterns of one test would turn up in the next.
class Patterns : public testing::Test {
 protected:
  Patterns() {
    setenv("ZENK_DEBUG_DIR", folder.path().c_str(), 1);
    pattern_file = folder.file("master.pat").c_str();
  }
  ~Patterns() override {
    show_debug_windows = 0;
    pattern_file_mode = 0;
    shut_down_process_objects();
  }

  std::string file(const std::string& name, const std::string& bytes) const {
    // The stream is a temporary, closed at the end of this statement, so the file is complete when
    // its path is returned.
    std::ofstream(folder.file(name), std::ios::binary) << bytes;
    return folder.file(name);
  }
  // A file that does not exist gives an empty string, which the tests use to see whether something
  // was written.
  std::string bytes(const std::string& name) const {
    std::ifstream in(folder.file(name), std::ios::binary);
    return {std::istreambuf_iterator<char>(in), {}};
  }

  // A page with letters of 20 x 30 pixels side by side: a frame each, with its number as dots.
  void put_letters(std::u16string_view text, std::string_view looks) {
    // The digit in `looks` is the number of dots in the frame's hollow, so letters with equal
    // digits have equal ink. At most five dots fit before they would run into the frame. The ink
    // is 16 x 27 pixels, smaller than the letter's box, and ends on the baseline at 50.
    ASSERT_TRUE(page.Create(1000, 100, 1));
    for (std::size_t i = 0; i < text.size(); ++i) {
      const u16 x = static_cast<u16>(30 * i);
      const tagRECT frame{x + 2, 23, x + 18, 50}, inside{x + 5, 26, x + 15, 47};
      page.SetRect(&frame), page.ClearRect(&inside);
      for (i32 dot = 0; dot < looks[i] - '0'; ++dot) {
        const tagRECT pixel{x + 6 + 2 * dot, 30, x + 7 + 2 * dot, 31};
        page.SetRect(&pixel);
      }
      letters.letters().push_back({.left = x,
                                   .top = 20,
                                   .width = 20,
                                   .height = 32,
                                   .size = 27,
                                   .baseline = 50,
                                   .code = static_cast<u16>(text[i])});
    }
  }
  static void post(MANWIN& window, MW_EVENT event) { window.post_event(std::move(event)); }

  const TEMPORARY_FOLDER folder;
  CImage page;
  CLetterCont letters;
  CHPATTERN& master = pattern_store(CHPATTERN::PAT);
};

// A record is its length in two bytes, low byte first, and then the bytes themselves. The empty
// record is two zero bytes and closes a file.
std::string record(const std::string& bytes) {
  return std::string{static_cast<char>(bytes.size()), static_cast<char>(bytes.size() >> 8)} + bytes;
}

const std::string PICTURE = "\xff\xff\x80\x80"s;  // 9 x 2 pixels, the first row with ink where none belongs
// The literals contain zero bytes, so the `s` suffix is needed to keep them whole. OLDEST ends
// with the width 9 and height 2, two bytes each, before the picture. OLD puts two numbers of four
// bytes before that, the id 5 and the parent 4.
const std::string OLDEST = "\7\1\x41\x20\x80\x40\0\x09\0\2\0"s + PICTURE, OLD = "\x05\0\0\0\x04\0\0\0"s + OLDEST;

TEST_F(Patterns, AllFormsOfFilesAreRead) {
  const struct {
    std::string bytes;
    u32 id, parent;
  } forms[] = {{record(OLDEST) + record(""), 1, 1},
               {record("P2") + record(OLD) + record(""), 5, 4},
               {record("p2") + record(OLD), 5, 4}};
  // The oldest form carries no id, so its pattern gets id 1 and is its own parent. The last form
  // has no closing record and is read all the same.
  for (const auto& form : forms) {
    ASSERT_TRUE(pattern_store_reload(master, file("one.pat", form.bytes)));
    ASSERT_EQ(master.patterns.size(), 1u);
    const PATTERN_REC& pattern = *master.patterns[0];
    EXPECT_EQ(pattern.header.id, form.id);
    EXPECT_EQ(pattern.header.parent(), form.parent);
    EXPECT_EQ(pattern_text(pattern.header), u"A");
    // The second byte of the row holds only the ninth pixel, so 0xff has to become 0x80.
    EXPECT_EQ(pattern.bitmap.image_data(0, 0)[1], 0x80) << "spare bits are cleared";
    EXPECT_EQ(pattern_file_changed, 0);

    // Saved in the newest form, it comes back the same.
    ASSERT_TRUE(pattern_store_save_all(master));
    const std::string saved = bytes("one.pat");
    // The record "P" with its version takes 4 bytes, the length 2, the header 24, the picture 4
    // and the closing record 2, so 36 in all.
    EXPECT_EQ(saved.size(), 4 + 2 + 24 + 4 + 2u);
    EXPECT_TRUE(pattern_store_reload(master, folder.file("one.pat")) && pattern_store_save_all(master));
    EXPECT_EQ(bytes("one.pat"), saved);
  }
}

TEST_F(Patterns, DamagedFilesAreRefusedAndKept) {
  const std::string whole = record("P2") + record(OLD);
  std::string too_wide = whole, longer = whole;
  // This is the low byte of the width: after the first record and the length come 8 bytes of ids
  // and 7 more. A width of 17 needs three bytes a row, more than the picture has.
  too_wide[4 + 2 + 15] = 17;
  // The record's length agrees with its bytes again, but one byte is left over behind the picture.
  longer[4] += 1, longer += 'x';
  for (const std::string& damaged : {whole.substr(0, whole.size() - 1), whole + "\x05", too_wide, longer,
                                     record("P3") + record(OLD), record("abc"), record("P2") + record(OLDEST)}) {
    EXPECT_FALSE(pattern_store_reload(master, file("bad.pat", damaged)));
    // A pattern that was read before the damage may remain in the store.
    EXPECT_LE(master.patterns.size(), 1u);
    // Takes away the copy of the round before, so that the comparison below sees one made by this
    // save.
    std::remove(folder.file("bad.pat.damaged").c_str());
    EXPECT_TRUE(pattern_store_save_all(master));
    EXPECT_EQ(bytes("bad.pat.damaged"), damaged);
  }
  EXPECT_FALSE(pattern_store_reload(master, folder.file("missing.pat")));
}

TEST_F(Patterns, ListsNameFilesAndSectionsHaveNames) {
  file("a.pat", record(OLDEST));
  file("b.pat", record(OLDEST) + record(OLDEST));
  // Only "12 digits" and "15 more_2" are good lines. The others have no name, no number, a bad
  // character or a number too large, and must not make the table of sections grow.
  file("b.sect", "12 digits # all\n; none\n 13\nx 4\n14 bad!\n99999999999 far\n70000 far\n15\tmore_2\r\n");
  file("inner.txt", "# files\n\n  " + folder.file("b.pat") + "\r\n" + folder.file("a.pat") + "\n");
  const std::string list = file("outer.txt", folder.file("a.pat") + "\n@" + folder.file("inner.txt") + "\n");
  EXPECT_TRUE(pattern_store_reload(master, "@" + list));
  // One pattern of a.pat and two of b.pat; a.pat is named by both lists.
  EXPECT_EQ(master.patterns.size(), 3u) << "a file that is named twice is read once";
  // The highest good number is 15, so the table has entries 0 to 15, those without a name being
  // empty.
  EXPECT_EQ(master.sections.size(), 16u);
  EXPECT_EQ(pattern_section_name(master, 12), "digits");
  EXPECT_EQ(pattern_section_name(master, 15), "more_2");
  for (const u32 none : {13u, 14u, 16u, 70000u}) EXPECT_EQ(pattern_section_name(master, none), "");

  // The list now names itself, and reading has to fail instead of going round forever.
  file("outer.txt", "@" + list);
  EXPECT_FALSE(pattern_store_reload(master, "@" + list)) << "a list of itself";
}

TEST_F(Patterns, EachLookOfACharacterIsCapturedOnce) {
  put_letters(u"aba a", "11121");
  // Copied before the codes change, so 'f' and 'i' keep one and the same box and are taken as one
  // piece of ink.
  LETTER second = letters.letters()[1];  // an "fi" in one piece of ink
  letters.letters()[1].code = 'f', second.code = 'i';
  letters.letters().insert(letters.letters().begin() + 2, second);
  const std::vector<CAPTURED_LETTER> captured = capture_page_letters(page, letters);
  const CHPATTERN& store = pattern_store(CHPATTERN::GEN);
  ASSERT_EQ(store.patterns.size(), 2u);
  // The page now reads a, f, i, a, space, a. All three 'a' share pattern 0, 'f' and 'i' share
  // pattern 1, and the space has none. The 'a' and "fi" look alike, so it is the text that keeps
  // them apart.
  const std::vector<std::pair<u32, u32>> wanted = {{0, 3}, {1, 2}, {1, 2}, {0, 3}, {PATTERN_HEADER::NO_ID, 0}, {0, 3}};
  for (std::size_t i = 0; i < wanted.size(); ++i)
    EXPECT_EQ(std::pair(captured[i].pattern, captured[i].count), wanted[i]) << i;
  const PATTERN_HEADER header = pattern_store_find(store, 0)->header;
  // `ref` holds the count of letters with this look, and the size is that of the ink, not the
  // letter's box of 20 x 32.
  EXPECT_EQ(std::tuple(header.ref, header.width, header.height), std::tuple(3, 16, 27));
  EXPECT_EQ(std::tuple(header.norm_height, header.norm_base), std::tuple(64, 0));
  EXPECT_EQ(pattern_text(pattern_store_find(store, 1)->header), u"fi");

  // The box reaches from x = 10 to 45 and so touches the letters at 0 to 20 and 30 to 50. The
  // answer starts with the first and spans both, 50 pixels wide.
  const auto picked = letters_under_box({10, 30, 45, 31}, letters);
  ASSERT_TRUE(picked);
  EXPECT_EQ(picked->index, 0);
  EXPECT_EQ(picked->letter.width, 50);
}

TEST_F(Patterns, EditedLettersComeBackFromTheirFile) {
  show_debug_windows = 1;
  put_letters(u"e", "1");
  capture_current_letter(page, letters.letters()[0]);
  CHPATTERN& store = pattern_store(CHPATTERN::CURR);
  ASSERT_TRUE(store.pattern && store.features);
  constexpr u16 KEY_MARK = 60534;
  // Marks pixels 5 and 6 of row 12, which lie in the frame's hollow, as ones that may be ink or
  // not.
  for (const f32 x : {5.0f, 6.0f}) {
    post(*store.pattern, {.type = MW_EVENT::CLICK, .x0 = x, .y0 = 12.5f});
    post(*store.pattern, {.type = MW_EVENT::KEY, .key = KEY_MARK});
  }
  post(*store.features, {.type = MW_EVENT::LINK, .link = "set to:x,20,80"});
  EXPECT_EQ(pattern_text(store.in_work->header), u"x");
  // The last part of the link is read as hexadecimal: "80" gives 0x80.
  EXPECT_EQ(store.in_work->header.flags, 0x80);
  // The key is the character code of "ő" and replaces the "x" that was just set.
  post(*store.features, {.type = MW_EVENT::KEY, .key = 0x151});
  post(*store.features, {.type = MW_EVENT::LINK, .link = "base"});
  post(*store.features, {.type = MW_EVENT::LINK, .link = "OK"});
  EXPECT_FALSE(store.in_work || store.pattern || store.features);
  ASSERT_EQ(master.patterns.size(), 4u) << "a variant for each choice of two pixels";
  EXPECT_EQ(pattern_file_changed, 1);
  // The change flag stays up until the patterns are written here; reading them back below then
  // checks the file rather than what is still in memory.
  pattern_files_check_saved();
  EXPECT_EQ(pattern_file_changed, 0);

  ASSERT_TRUE(pattern_store_reload(master, pattern_file.value));
  ASSERT_EQ(master.patterns.size(), 4u);
  for (u32 i = 0; i < 4; ++i) {
    const PATTERN_REC& pattern = *master.patterns[i];
    EXPECT_EQ(pattern_text(pattern.header), u"ő");
    EXPECT_EQ(pattern.header.norm_base, 1);
    // In the row's first byte pixel 5 is the bit 4 and pixel 6 the bit 2. Bit 0 of `i` clears the
    // one and bit 1 the other, so variant 0 has both and variant 3 neither.
    EXPECT_EQ(*pattern.bitmap.image_data(0, 12) & 6, (i & 1 ? 0 : 4) | (i & 2 ? 0 : 2));
  }

  // Going through them, and away with one.
  pattern_show(master, master.patterns[1].get());
  ASSERT_TRUE(master.features);
  post(*master.features, {.type = MW_EVENT::LINK, .link = "delete"});
  ASSERT_EQ(master.patterns.size(), 3u);
  // After the deletion the editor goes on with the pattern that moved into the freed place.
  EXPECT_EQ(master.in_work, master.patterns[1].get());
  // Closing one of the two windows has to end the work on the pattern and drop the other window
  // too.
  post(*master.pattern, {.type = MW_EVENT::DESTROYED});
  EXPECT_FALSE(master.in_work || master.features);
}

TEST_F(Patterns, LettersOfAPageAreKeptTogether) {
  show_debug_windows = 1;
  // The last 'a' has two dots and so a look of its own, which makes three patterns with ids 0, 1
  // and 2.
  put_letters(u"aba", "112");
  capture_page_letters(page, letters);
  show_captured_pattern(1);
  CHPATTERN& store = pattern_store(CHPATTERN::GEN);
  ASSERT_TRUE(store.features);
  post(*store.features, {.type = MW_EVENT::LINK, .link = "keep"});
  ASSERT_EQ(master.patterns.size(), 1u);
  EXPECT_EQ(pattern_text(master.patterns[0]->header), u"b");
  // The parent is the id that the pattern had among those of the page.
  EXPECT_EQ(master.patterns[0]->header.parent(), 1u);
  post(*store.features, {.type = MW_EVENT::LINK, .link = "keep all"});
  // The three patterns are added to the "b" kept before, without looking for doubles, and the
  // page's store keeps its own.
  EXPECT_EQ(master.patterns.size(), 4u);
  EXPECT_EQ(store.patterns.size(), 3u);
  pattern_file_train = folder.file("letters").c_str();
  pattern_files_check_saved();
  pattern_file_train = "";
  EXPECT_FALSE(bytes("master.pat").empty() || bytes("letters").empty());
}

TEST_F(Patterns, TrainerGetsWhatWasCaptured) {
  put_letters(u"ab", "12");
  for (const LETTER& letter : letters.letters()) ASSERT_TRUE(capture_letter_to_master(page, letter));
  master.patterns[1]->header.code1 = 0xE000, master.patterns[1]->header.flags = 0;  // no character that pcc may learn

  _pcc_set_path(nullptr, 300, nullptr, 0);
  // The classifier is started before the training, so that the check below can tell whether
  // writing the output shut it down.
  ASSERT_EQ(_pcc_init(), 0);
  ASSERT_TRUE(pattern_train_output(master, folder.file("letters")));
  EXPECT_NE(_pcc_U_2_int('a'), 0) << "the page's classifier is still there";
  _pcc_end();
  const std::string file = bytes("letters");
  const std::span<const u8> all(reinterpret_cast<const u8*>(file.data()), file.size());
  const std::vector<LETTER_EXAMPLE> examples = read_letter_examples(all);
  ASSERT_EQ(examples.size(), 1u);
  EXPECT_EQ(examples[0].text, u"a");
  EXPECT_EQ(std::tuple(examples[0].width, examples[0].height), std::tuple(16, 27));
  // Both are measured from the top of the ink: the frame runs from 23 to the baseline at 50, so
  // 27.
  EXPECT_EQ(std::tuple(examples[0].cap_height, examples[0].baseline), std::tuple(27, 27));
  // Each shorter piece of the file has to be refused, wherever the cut falls.
  for (std::size_t length = 1; length < all.size(); ++length)
    EXPECT_ANY_THROW(read_letter_examples(all.first(length))) << length;

  // In this mode the output is source text instead of examples, and the section number 7 becomes
  // part of the table's name.
  pattern_file_mode = 1;
  PATTERN_HEADER& patch = master.patterns[0]->header;
  patch.ref_tag = PATTERN_HEADER::SECTION, patch.ref = 7;
  ASSERT_TRUE(pattern_train_output(master, folder.file("shapes")));
  EXPECT_TRUE(bytes("shapes").starts_with("PATCHSHAPE patchshapes_7[] = {\n\t{{{\tNORM2PIXM_INL(\t1,1,1,"));
}

TEST(LetterExamples, LargeAndManyLettersFitInBranches) {
  LETTER_EXAMPLE letter{
      .text = u"W", .width = 255, .height = 255, .baseline = 250.5f, .x_height = 170, .cap_height = 250};
  letter.rows.assign(32 * 255, 0x55);
  // A row of 255 pixels takes 32 bytes with one bit to spare, and that last bit has to be clear.
  for (std::size_t row = 32; row <= letter.rows.size(); row += 32) letter.rows[row - 1] = 0xFE;
  LETTER_BRANCHES branches;
  std::size_t kept = 0;
  while (branches.add(letter)) ++kept;
  EXPECT_EQ(branches.size(), LETTER_BRANCHES::MOST);
  // Even at the largest size each branch takes seven letters or more on average before the adding
  // stops.
  EXPECT_GE(kept, 7 * LETTER_BRANCHES::MOST);
  // One pixel more than the limit is refused even when all branches are empty.
  letter.width = 256;
  EXPECT_FALSE(LETTER_BRANCHES().add(letter));
}

}  // namespace
}  // namespace zenk
