/*
 * Checks the language pack: the answers its tables give, the scale of those answers, and the file
 * it is stored in. A question names a table, a tree, which is often a letter class, and a key; the
 * answer is a logarithmic confidence where 0 is certain. Packs are written, read back and
 * compared, then cut short or altered to see that a failed read changes nothing.
 */
#include "Engine/classifiers/pack/language_pack.h"

#include <gtest/gtest.h>

#include <fstream>
#include <limits>

#include "Engine/analysis/confidence.h"
#include "Engine/chop/chop_scoring.h"
#include "Engine/classifiers/pack/candidate_confidence.h"
#include "Engine/classifiers/pack/raw_score_tables.h"
#include "host/base/bit_stream.h"
#include "tests/temporary_folder.h"

namespace zenk {
namespace {

LangPack built_in_pack() {
  LangPack pack;
  // EXPECT and not ASSERT, because a fatal assertion can't stand in a function that returns a
  // value.
  EXPECT_EQ(lp_read(pack, ""), 0);
  return pack;
}

i32 class_of(const LangPack& pack, char16_t code) {
  const u16 codes[] = {code};
  return lp_class_of_codes(pack, codes);
}

TEST(LanguagePack, NoTableOfTheFirstPackIsCertain) {
  const LangPack pack = built_in_pack();
  const i32 e = class_of(pack, 'e');
  // Three keys are tried in each table. An answer must stay below 0, which would mean certain, and
  // not fall under NO_CONFIDENCE.
  const auto asks = [&](LP_QUESTION::KIND kind, int tables) {
    for (i32 table = 0; table < tables; ++table)
      for (const u32 key : {0u, 1u, 17u}) {
        // In a table of kinds of letters e is a class; the tables of strokes and of words have no more than two.
        const i32 answer = lp_ask(pack, {.kind = kind, .table = table, .tree = e, .key = key});
        EXPECT_LT(answer, 0) << kind << " " << table << " " << key;
        EXPECT_GE(answer, NO_CONFIDENCE);
      }
  };
  asks(LP_QUESTION::CONFIDENCE, LangPack::CONTEXTS);
  asks(LP_QUESTION::I_OR_1, LangPack::CONTEXTS);
  asks(LP_QUESTION::SEGMENTATION, LangPack::SEGMENTATION_TABLES);
  asks(LP_QUESTION::WORD, LangPack::WORD_TABLES);
  EXPECT_LT(chop_model_lookup(chop_model(), e, 3), 0);
}

TEST(LanguagePack, RejectsNeverWinAndUnknownClassesShareOne) {
  const LangPack pack = built_in_pack();
  for (const u16 code : {CODE_REJECT, CODE_JOIN, CODE_SPLIT})
    for (i32 context = 0; context < LangPack::CONTEXTS; ++context)
      EXPECT_EQ(lp_ask(pack, {.table = context, .tree = class_of(pack, code), .key = 8}), NO_CONFIDENCE);
  const i32 unknown = class_of(pack, 0x4e00);
  EXPECT_EQ(unknown, class_of(pack, 337));
  EXPECT_GT(unknown, 400);
  // Characters that the pack does not know share its last class. Counting after the look-ups shows
  // that they did not create classes of their own.
  EXPECT_EQ(pack.classes.count(), unknown + 1) << "a look-up adds nothing";
}

TEST(LanguagePack, ConfidenceIsInOneUnit) {
  // The scale is proportional to the logarithm of the share, about 35577 for one unit of the
  // natural logarithm: ln 0.5 is -0.693, which gives -24660. Thus adding confidences multiplies
  // shares. A share of 0 has no logarithm and gets NO_CONFIDENCE.
  EXPECT_EQ(confidence_of_share(0.95), -1824);
  EXPECT_EQ(confidence_of_share(0.9), -3748);
  EXPECT_EQ(confidence_of_share(0.5), -24660);
  EXPECT_EQ(confidence_of_share(1), 0);
  EXPECT_EQ(confidence_of_share(0), NO_CONFIDENCE);
}

TEST(RawScores, DamagedFilesLeaveNoTables) {
  ASSERT_GT(raw_scores()[CHOICE::CSEL].rows.size(), 64u);
  BIT_SERIAL whole, damaged;
  whole.create_array();
  raw_scores_write(raw_scores(), whole);
  RAW_SCORE_TABLES tables = raw_scores();
  // Reads half of the bytes that whole still holds, so whole has to outlive this reader.
  damaged.open_array(whole.bytes().data(), whole.bytes().size() / 2);
  EXPECT_EQ(raw_scores_read(tables, damaged), -1);
  // The tables were filled before the read. A failure empties them and does not keep the old ones,
  // unlike lp_read with its pack.
  EXPECT_EQ(tables.of, RAW_SCORE_TABLES().of);
}

class LanguagePackFile : public testing::Test {
 protected:
  std::string read_bytes() const {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
  }
  // The temporary stream closes at the end of the statement, so the bytes are in the file before
  // anyone reads it.
  void write_bytes(const std::string& bytes) const { std::ofstream(path, std::ios::binary) << bytes; }

  // path is built from folder, which must therefore be declared first.
  TEMPORARY_FOLDER folder;
  const std::string path = folder.file("lpdata.bin");
};

TEST_F(LanguagePackFile, GivesBackWhatWasWritten) {
  LangPack pack = built_in_pack();
  const i32 last = pack.class_count - 1;
  pack.widths.front() = {1.5f, 0.25f};
  // A width that is not a number comes back as 0. It is compared with a literal below, because NaN
  // is not equal even to itself.
  pack.widths.back() = {2, std::numeric_limits<f32>::quiet_NaN()};
  LP_CLASS_MODEL& model = pack.class_models[3].back();
  model.terms = {{.other = last, .slope = 1, .offset = 2, .c = 3, .d = 4}};
  model.right = {.word = 7, .slope = -1, .offset = -2, .c = -3, .d = -4};
  pack.prune_tables[CHOICE::AMM] = {{.allowance = 3, .listed = {1, 5}, .allowances = {4, -2}}};
  ASSERT_EQ(lp_write_file(pack, path), 0);

  LangPack read;
  // The language code belongs to the caller: reading the file must leave it as it was.
  read.language_code = 5;
  ASSERT_EQ(lp_read(read, path), 0);
  EXPECT_TRUE(read.loaded);
  EXPECT_EQ(read.language_code, 5u);
  EXPECT_EQ(read.classes.count(), pack.classes.count());
  EXPECT_EQ(read.widths.front(), pack.widths.front());
  EXPECT_EQ(read.widths.back(), (LP_WIDTH{2, 0}));
  EXPECT_EQ(read.class_models, pack.class_models);
  EXPECT_EQ(read.top_classes, pack.top_classes);
  EXPECT_EQ(read.prune_tables, pack.prune_tables);
  for (u32 key = 0; key < 1200; ++key) {
    // Asks about the last class, at the far end of the class numbers, with many keys, since the
    // trees are compared by their answers.
    const LP_QUESTION question{.table = FULL_VP, .tree = last, .key = key};
    ASSERT_EQ(lp_ask(read, question), lp_ask(pack, question));
  }
}

TEST_F(LanguagePackFile, LeavesThePackAloneWhenItIsBroken) {
  const LangPack pack = built_in_pack();
  ASSERT_EQ(lp_write_file(pack, path), 0);
  const std::string whole = read_bytes();
  // The header takes 392 bits, or 49 bytes, and the version byte follows it directly.
  constexpr std::size_t HEADER = 392 / 8;
  const auto refuses = [&](const std::string& bytes) {
    write_bytes(bytes);
    LangPack read;
    // 77 is a mark: if it is still there after the failure, the read has not touched the pack.
    read.class_count = 77;
    return lp_read(read, path) == -1 && read.class_count == 77 && !read.loaded;
  };
  EXPECT_TRUE(refuses(""));
  for (const std::size_t length : {HEADER, HEADER + 2, whole.size() / 3, whole.size() / 2, whole.size() - 20})
    EXPECT_TRUE(refuses(whole.substr(0, length))) << length;
  std::string other_version = whole;
  other_version[HEADER] = 15;
  EXPECT_TRUE(refuses(other_version));
  // The whole file passes the same check, so the refusals above are due to the damage and not to
  // the helper.
  EXPECT_FALSE(refuses(whole));
}

}  // namespace
}  // namespace zenk
