/*
 * Checks the letter classifier, from its C-style calls down to the reader and the score beneath
 * them. The _pcc_ functions share one hidden state, so order matters: path and languages, init,
 * page, then for each glyph its bitmap, its lines and the question. The fixture does the first
 * part anew for each test, and classify() does the rest. Tests on drawn print count answers and
 * ask for a share of them to be right, after checking that enough samples were left. The file,
 * reader and score tests run without the fixture.
 */
#include "host/text/pcc.h"

#include <gtest/gtest.h>

#include <array>
#include <cmath>
#include <filesystem>
#include <fstream>

#include "drawn/letter_samples.h"
#include "host/base/strings.h"
#include "host/text/characters.h"
#include "host/text/letter_reader.h"
#include "tests/temporary_folder.h"

namespace zenk {
namespace {

using drawn::LetterSample;
using drawn::SampleKind;

// The Czech set contains English, so switching to it only adds letters.
constexpr i32 ENGLISH[] = {LANG_ENGLISH}, CZECH[] = {LANG_ENGLISH, LANG_CZECH};

class Pcc : public testing::Test {
 protected:
  // The checks here are EXPECT because ASSERT returns from the function, which a constructor
  // cannot do; classify() has the same limit, as it returns a value.
  Pcc() {
    _pcc_set_path(nullptr, 300, ENGLISH, 1);
    EXPECT_EQ(_pcc_init(), 0) << _pcc_error_text();
    _pcc_page_init();
  }
  ~Pcc() override { _pcc_end(); }

  static const PCC_RESULT* classify(const LetterSample& sample) {
    constexpr i32 TOP = 700;  // anywhere on the page
    EXPECT_EQ(_pcc_set_bitmap(TOP, 90, sample.rows, sample.width, sample.height, sample.stride()), 1);
    // The two heights are distances and go in as they are. The sample's baseline counts from the
    // top of its bitmap, so TOP turns it into a row of the page.
    _pcc_set_sublines(static_cast<i32>(std::lround(sample.cap_height)), static_cast<i32>(std::lround(sample.x_height)),
                      TOP + static_cast<i32>(std::lround(sample.baseline)));
    return _pcc_classify_bitmap1(0);
  }
};

// The count is what gets drawn, touching pairs and small sizes included. Tests filter this, so
// they see fewer samples.
drawn::LetterSamples clean_print(size_t count) {
  return drawn::draw_letters({.count = count, .family = "Liberation-Serif", .damaged = false});
}

TEST_F(Pcc, TellsHowMuchALetterLooksLikeOthers) {
  const auto samples = clean_print(600);
  i32 letters = 0, right = 0;
  for (size_t i = 0; i < samples.size(); ++i) {
    const LetterSample sample = samples[i];
    if (sample.x_height < 15 || sample.kind != SampleKind::letter || (sample.text != u"e" && sample.text != u"d"))
      continue;
    classify(sample);
    f32 shares[3];
    ASSERT_TRUE(_pcc_shares(u"ed\x4e00", shares));
    // The shares come in the order of the text asked for: 0 is "e", 1 is "d". The comparisons
    // serve as indices, so for a "d" shares[1] must be high and shares[0] low. The third letter is
    // not among the English ones and must get exactly 0.
    ++letters, right += shares[sample.text == u"d"] > 0.9f && shares[sample.text == u"e"] < 0.1f && shares[2] == 0;
  }
  // With no letters left the next check would be 0 >= 0 and pass.
  EXPECT_GT(letters, 0);
  EXPECT_GE(right, letters * 9 / 10);
}

TEST_F(Pcc, ReadsCleanPrint) {
  const auto samples = clean_print(6000);
  i32 letters = 0, right = 0, pairs = 0, refused = 0;
  for (size_t i = 0; i < samples.size(); ++i) {
    const LetterSample sample = samples[i];
    if (sample.x_height < 15 || (!sample.text.empty() && sample.text[0] >= 0x80)) continue;
    if (sample.kind == SampleKind::letter) {
      const PCC_RESULT* result = classify(sample);
      ASSERT_TRUE(result);
      ++letters, right += _pcc_int_2_U(result->answers[0].code) == sample.text[0];
    } else if (sample.kind == SampleKind::touching) {
      const i32 code = classify(sample)->answers[0].code;
      // Read as two letters, or as none.
      ++pairs, refused += _pcc_length(code) == 2 || _pcc_int_2_U(code) == 0;
    }
  }
  ASSERT_GT(letters, 1000);
  EXPECT_GT(right, letters * 97 / 100);
  EXPECT_GT(refused, pairs * 95 / 100);
}

TEST_F(Pcc, ReadsLettersWithDirtBesideThem) {
  const auto samples = clean_print(6000);
  i32 letters = 0, refused = 0;
  for (size_t i = 0; i < samples.size(); ++i) {
    const LetterSample sample = samples[i];
    if (sample.kind != SampleKind::letter || std::u16string_view(u"aeghmnoqsu").find(sample.text) == sample.text.npos ||
        sample.x_height < 20)
      continue;
    // Two pixels each way, low on the right.
    const i32 width = sample.width + 5, stride = (width + 7) / 8;
    std::vector<u8> rows(static_cast<size_t>(stride * sample.height));
    for (i32 y = 0; y < sample.height; ++y)
      std::copy_n(sample.rows + y * sample.stride(), sample.stride(), rows.begin() + y * stride);
    for (const i32 y : {sample.height - 4, sample.height - 5})
      for (const i32 x : {width - 1, width - 2}) rows[static_cast<size_t>(y * stride + x / 8)] |= 0x80 >> x % 8;
    LetterSample dirty = sample;
    dirty.width = width, dirty.rows = rows.data();
    // Only refusals count here; a wrong letter does not.
    ++letters, refused += _pcc_int_2_U(classify(dirty)->answers[0].code) == 0;
  }
  ASSERT_GT(letters, 300);
  EXPECT_LT(refused, letters / 100);
}

TEST_F(Pcc, AnswersLettersOfTheEnabledLanguages) {
  const auto samples = clean_print(6000);
  i32 carons = 0;
  for (size_t i = 0; i < samples.size(); ++i) {
    const LetterSample sample = samples[i];
    if (sample.kind != SampleKind::letter || sample.text != u"č" || sample.x_height < 16) continue;
    ++carons;
    EXPECT_EQ(_pcc_int_2_U(classify(sample)->answers[0].code), u'c');  // dirt above a "c" looks the same
    // Languages can change between two glyphs without a new init. The bitmap is set again by
    // classify(), and English is restored for the next sample.
    _pcc_set_langs(CZECH, 2);
    EXPECT_EQ(_pcc_int_2_U(classify(sample)->answers[0].code), u'č');
    _pcc_set_langs(ENGLISH, 1);
  }
  EXPECT_GT(carons, 0);
}

TEST_F(Pcc, CodesOfSeveralLettersComeApartAndTogether) {
  const i16 letters[] = {static_cast<i16>(_pcc_U_2_int('f')), static_cast<i16>(_pcc_U_2_int('i'))};
  const i32 ligature = _pcc_compose(letters, 2);
  ASSERT_NE(ligature, 0);
  EXPECT_EQ(_pcc_length(ligature), 2);
  i16 parts[20];
  ASSERT_EQ(_pcc_decompose(ligature, parts, 20), 2);
  EXPECT_EQ(_pcc_int_2_U(parts[0]), 'f');
  EXPECT_EQ(_pcc_int_2_U(parts[1]), 'i');
  // With room for one part only one is written, and the result is the number written, not the
  // length.
  EXPECT_EQ(_pcc_decompose(ligature, parts, 1), 1);
  for (const i32 code : {-1, 0, 32767}) EXPECT_EQ(_pcc_length(code), 0);
}

TEST_F(Pcc, GivesBackWhatCameInWhereverItsInkLies) {
  constexpr i32 HEIGHT = 5;
  // The widths lie around the edges of bytes and of 64-bit words, where shifts and masks go wrong
  // most easily.
  for (const i32 width : {1, 7, 8, 63, 64, 65, 130})
    for (const i32 left : {0, 3, width / 2}) {
      if (left >= width) continue;
      const i32 stride = (width + 7) / 8;
      std::vector<u8> rows(static_cast<size_t>(stride * HEIGHT)), back(rows.size());
      for (const i32 y : {1, 3})  // paper above, between and below
        for (i32 x = left; x < width; x += 2)
          rows[static_cast<size_t>(y * stride + x / 8)] |= static_cast<u8>(0x80 >> x % 8);
      std::vector<u8> given = rows;
      if (width % 8) given.back() |= 1;  // behind the last pixel: no ink
      ASSERT_EQ(_pcc_set_bitmap(0, 0, given.data(), width, HEIGHT, stride), 1) << width << ' ' << left;
      ASSERT_TRUE(_pcc_get_bitmap(back.data(), width, HEIGHT, stride));
      EXPECT_EQ(back, rows) << width << ' ' << left;
    }
}

TEST_F(Pcc, JoinsBrokenStrokes) {
  const u8 broken[] = {0b11001100, 0b11001100};
  ASSERT_EQ(_pcc_set_bitmap(0, 0, broken, 8, 2, 1), 1);
  // The gap of two pixels is filled, while the paper behind the last stroke stays. The low byte
  // tells whether anything was joined, so a second call gives 0.
  EXPECT_EQ(_pcc_join_bitmap(1) & 0xff, 1u);
  u8 rows[2];
  ASSERT_TRUE(_pcc_get_bitmap(rows, 8, 2, 1));
  EXPECT_EQ(rows[0], 0b11111100);
  EXPECT_EQ(_pcc_join_bitmap(1) & 0xff, 0u);
}

TEST(PccFile, RefusesWhatIsMissingOrDamaged) {
  const TEMPORARY_FOLDER folder;
  const std::string path = folder.file("pcc.bin");
  // Starts from an ended engine each time, so nothing loaded earlier can answer. After a failed
  // init the calls must still return, with 0 and null, and the message must name the file.
  const auto fails = [&] {
    _pcc_end();
    _pcc_set_path(folder.path().c_str(), 300, nullptr, 0);
    const bool failed = _pcc_init() != 0 && _pcc_error_code() != 0;
    EXPECT_NE(std::string(_pcc_error_text()).find("pcc.bin"), std::string::npos);
    const u8 ink = 0xff;
    EXPECT_EQ(_pcc_set_bitmap(0, 0, &ink, 8, 1, 1), 0);
    EXPECT_EQ(_pcc_classify_bitmap1(0), nullptr);
    return failed;
  };
  EXPECT_TRUE(fails());
  std::filesystem::copy_file(zTorGetDataPathU8() + "pcc.bin", path);
  // Overwrites two bytes and leaves the size alone, so the contents must give the damage away. The
  // stream is a temporary and closes at the end of the statement, before the file is read.
  std::fstream(path, std::ios::in | std::ios::out | std::ios::binary).seekp(5000).put('\x55').put('\x66');
  EXPECT_TRUE(fails());
  // This cut also removes the two changed bytes at 5000, so only the missing end is left to
  // notice.
  std::filesystem::resize_file(path, 3000);
  EXPECT_TRUE(fails());
  _pcc_end();
}

// A reader keeps what it said of the last glyphs.
TEST(LetterReaderTest, TheSameInkIsAnotherLetterOnOtherLinesAndForAnotherReader) {
  const auto latin = read_letter_file({LANG_ENGLISH}), greek = read_letter_file({LANG_GREEK});
  ASSERT_TRUE(latin && greek);
  constexpr i32 SIDE = 16;
  std::array<u8, 2 * SIDE> ring;
  for (size_t y = 0; y < SIDE; ++y) {
    const bool is_end = y < 2 || y + 2 >= SIDE;
    // A ring with strokes 2 rows and 3 columns thick: the end rows have ink in pixels 3 to 12, the
    // others in 0 to 2 and 13 to 15.
    ring[2 * y] = is_end ? 0x1f : 0xe0, ring[2 * y + 1] = is_end ? 0xf8 : 0x07;
  }
  const LetterImage low{SIDE, SIDE, 2, ring.data(), SIDE, SIDE, 1.45f * SIDE};
  LetterImage tall = low;
  // The same 16 rows now reach the height of capitals, with an x-height of about 11, so "O" must
  // win over "o".
  tall.x_height = SIDE / 1.45f, tall.cap_height = SIDE;
  const auto share = [](const LetterReader& reader, const LetterImage& image, std::u16string_view text) {
    return reader.shares(image)[static_cast<size_t>(reader.find(text))];
  };
  // The second round asks for glyphs already answered. An answer kept by ink alone would return
  // that of the other lines or the other reader.
  for (int i = 0; i < 2; ++i)
    for (const LetterReader* reader : {latin.get(), greek.get()}) {
      EXPECT_GT(share(*reader, low, u"o"), share(*reader, low, u"O"));
      EXPECT_LT(share(*reader, tall, u"o"), share(*reader, tall, u"O"));
    }
}

TEST(LetterScore, IsWhatTheEngineTurnsBack) {
  // The pieces meet where they change: at 40 both sides give -240, at 70 both give -3240.
  const auto turned_back = [](i32 score) {  // in 81920ths of a decade
    return score < 10   ? -score
           : score < 20 ? 20 - 3 * score
           : score < 40 ? (16 - score) * 10
           : score < 70 ? 3760 - 100 * score
                        : 66760 - 1000 * score;
  };
  for (const f32 share : {0.9999f, 0.999f, 0.99f, 0.95f, 0.8f, 0.5f, 0.2f}) {
    const f64 wanted = 81920 * std::log10(share);
    // Past -3240 one step of the score is worth 1000, so rounding may cost 500 more. For a share
    // of 0.5 about -24660 is wanted, and the nearest score, 91, turns back to -24240.
    EXPECT_NEAR(turned_back(letter_score(share)), wanted, std::max(3., -wanted * 0.05) + 500 * (wanted < -3240))
        << share;
  }
}

}  // namespace
}  // namespace zenk
