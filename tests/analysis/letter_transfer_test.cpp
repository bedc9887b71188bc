#include "Engine/analysis/letter_transfer.h"

#include <gtest/gtest.h>

#include <string>

#include "Core/ocrclass/characters/font_statistics.h"
#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/text_line.h"
#include "Core/ocrclass/records/word_lattice.h"
#include "host/base/settings.h"
#include "host/page/page.h"
#include "tests/core/boxed_clumps.h"

namespace zenk {
namespace {

// A line of words, letter by letter, each 10 pixels wide.
struct WRITTEN_TEXT : BOXED_CLUMPS {
  FONTSTAT_TABLE fonts;
  i32 x = 10;

  WRITTEN_TEXT() : BOXED_CLUMPS({}) {
    fonts.fonts.resize(2);
    fonts.fonts[1] = std::make_unique<FONTSTAT>();
  }

  CLUMP& ink() {
    CLUMP& clump = add({x, 10, x + 10, 30});
    clump_set_ranges(clump, 30, 18, 10, 36);
    close_letters(clump);
    x += 12;
    return clump;
  }
  void space(u32 flags = 0, i32 width = 10) {
    CLUMP* clump = space_clump_make(*region.clumps.back(), nullptr, 3).release();
    clump->box = {x, 10, x + width, 30};
    clump_set_flags(*clump, flags);
    region.clumps.append_at_end(clump);
    close_letters(*clump);
    x += width;
  }
  // The letters of the clump before end where this one begins.
  void close_letters(CLUMP& next) {
    if (CLUMP* before = region.clumps.get_prev(&next))
      for (LETTER_REC* letter : before->letters) letter_set_end_clump(*letter, &next);
  }
  static CHOICE& say(LETTER_REC& letter, std::u16string_view codes, i32 score = 0) {
    CHOICE choice = choice_init_combined(codes.empty() ? u16{CODE_REJECT} : codes[0], CHOICE::RCOMB, score);
    choice_set_codes(choice, {reinterpret_cast<const u16*>(codes.data()), codes.size()});
    return *(letter.chosen = &choice_list_add(letter.candidates, choice));
  }

  // A letter for each string; what it may be besides stands behind a bar.
  WORD_CHOICE& word(const std::vector<std::u16string>& letters) {
    auto* record = new WORD_REC;
    region.words.append_at_end(record);
    WORD_ALT* alternative = word_add_alternative(*record, *record, nullptr, {}, 1);
    auto* reading = new WORD_CHOICE;
    alternative->readings.append_at_end(reading);
    for (const std::u16string& codes : letters) {
      LETTER_REC& letter = *letter_for_clump(ink(), nullptr);
      const std::size_t bar = codes.find(u'|');
      CHOICE& choice = say(letter, std::u16string_view(codes).substr(0, bar), -1000);
      if (bar != codes.npos) say(letter, std::u16string_view(codes).substr(bar + 1), -90000);
      reading->entries.push_back({&letter, &choice});
    }
    region.chosen_words.push_back({alternative, reading});
    return *reading;
  }
  WORD_ALT& last_word() { return *region.chosen_words.back().alternative; }

  CLetterCont transfer(const CPage& page = CPage()) const {
    CLetterCont letters;
    POLY_REGN* const regions[] = {&region};
    result_to_letter_container({regions, fonts, [](const WORD_ALT&, const POLY_REGN&) { return 0; }}, page, &letters);
    return letters;
  }
};

std::string codes_of(const CLetterCont& letters) {
  std::string text;
  for (const LETTER& letter : letters.letters()) {
    text.append(letter.code == ' ' ? letter.spaces : 1, static_cast<char>(letter.code));
    if (letter.marks & MARK_LINE_END) text += '/';
  }
  return text;
}

TEST(LetterTransfer, WordsSpacesAndLineEnds) {
  WRITTEN_TEXT text;
  text.word({u"a", u"\x0d", u"b"});
  text.space();
  text.word({u"ffi"});
  text.space(CLUMP::TAB, 100);
  text.word({u"c"});
  text.space(CLUMP::LINE_END);
  text.word({u"d"});
  const CLetterCont letters = text.transfer();
  EXPECT_EQ(codes_of(letters), "ab ffi  c/d/") << "codes that speak to the recognition are left out";
  EXPECT_EQ(letters.letters()[1].marks, MARK_WORD_END);
  EXPECT_EQ(letters.letters().back().marks, MARK_WORD_END | MARK_LINE_END | MARK_PAGE_END);
  EXPECT_EQ(letters.letters()[3].left, letters.letters()[5].left) << "one box for all of a ligature";

  FONTSTAT& font = *text.fonts.fonts[1];
  font.word_gap = 12, font.word_gap_count = font.letter_gap_count = 1;
  for (WORD_REC* word : text.region.words) word->word_value = 1;
  EXPECT_EQ(codes_of(text.transfer()), "ab ffi         c/d/");
  font.word_gap = 1;
  EXPECT_EQ(text.transfer().letters()[6].spaces, 32);
  font.word_gap = 70;
  EXPECT_EQ(codes_of(text.transfer()), "ab ffi c/d/") << "a wide space is one";
}

TEST(LetterTransfer, WordsThatAreNoneAreDropped) {
  WRITTEN_TEXT text;
  text.word({u"a"});
  text.space();
  text.word({u"x", u"y"});
  word_alt_set_flag(text.last_word(), WORD_ALT::JUNK);
  text.space(CLUMP::LINE_END);
  text.word({u"z"});
  word_alt_set_flag(text.last_word(), WORD_ALT::JUNK);
  text.space();
  text.word({u"b"});
  EXPECT_EQ(codes_of(text.transfer()), "a/b/");
  {
    const SettingsScope scope;
    sts_bSureText = true;
    EXPECT_EQ(codes_of(text.transfer()), "a/z b/") << "single letters are sure there";
  }
  auto* line = new LINE_REC;
  line_set_flags(*line, LINE_REC::KEEP);
  text.region.lines.append_at_end(line);
  EXPECT_EQ(codes_of(text.transfer()), "a xy/z b/");
}

TEST(LetterTransfer, ABThatWasReadInTwoPieces) {
  WRITTEN_TEXT text;
  text.word({u"a", u"l", u"3"});
  text.space(CLUMP::LINE_END);
  EXPECT_EQ(codes_of(text.transfer()), "al3/");
  CLUMP& l = *text.clumps[1];
  WRITTEN_TEXT::say(*letter_from_clump_range(l, text.region.clumps.back(), text.region.clumps), u"B");
  const CLetterCont letters = text.transfer();
  EXPECT_EQ(codes_of(letters), "aB/");
  EXPECT_EQ(letters.letters()[1].width, 22);
}

TEST(LetterTransfer, WhatARecordSays) {
  WRITTEN_TEXT text;
  WORD_CHOICE& reading = text.word({u"a|o"});
  LETTER_REC& letter = *reading.entries[0].letter;
  CLetterCont letters = text.transfer();
  const LETTER plain = letters.letters()[0];
  EXPECT_EQ(plain.size, 20);
  EXPECT_EQ(plain.baseline, 30);
  EXPECT_EQ(plain.attributes, LETTER_UPRIGHT | LETTER_PROPORTIONAL);
  EXPECT_EQ(plain.status, 0x5e0u);
  EXPECT_EQ(plain.confidence, 0x80 | 2);
  EXPECT_EQ(plain.dictionary, 0xffff);
  ASSERT_EQ(plain.alternatives, 1);
  EXPECT_EQ(letters.Alternatives(plain)[0], 'o');

  FONTSTAT& font = *text.fonts.fonts[1];
  font.heights[FONTSTAT::SIZE].mean = 21.9f;
  font.filledness.mean = 0.456f;
  font.italic_vote = 1, font.rel_boldness = -1, font.serif_vote = 9, font.mark_vote = 3;
  text.last_word().first_word->word_value = 1;
  reading.origin = WORD_CHOICE::SYS_DICT, reading.language = 4;
  word_choice_set_flags(reading, WORD_CHOICE::HEAD);
  letter_set_flags(letter, LETTER_REC::PCC_CERTAIN);
  choice_list_add(letter.candidates, choice_init(CHOICE::PCC, 0, 'a'));
  letter.box.x0 = -3;
  reading.entries[0].choice->confidence = 500;
  text.clumps[0]->underline_size = 1;

  CPage page;
  auto image = std::make_unique<CImage>();
  image->Create(100, 100, 1);
  page.Attach(IMAGE_OCR, image.release());
  CZone zone;
  zone.AddRect(0, 0, 100, 100);
  ASSERT_TRUE(page.InsertOCRZone(0, zone) && page.InsertOCRZone(1, zone));
  page.SetOCRZoneRegion(1, &text.region);
  const LETTER rich = text.transfer(page).letters()[0];
  EXPECT_EQ(rich.zone, 1);
  EXPECT_EQ(rich.left, 0);
  EXPECT_EQ(rich.size, 21);
  EXPECT_EQ(rich.filledness, 45);
  EXPECT_EQ(rich.attributes, LETTER_ITALIC | LETTER_REGULAR | LETTER_SERIF | LETTER_FIXED_PITCH | LETTER_UNDERLINED);
  EXPECT_EQ(rich.status, 0x5e0u | STATUS_CONFIDENT);
  EXPECT_EQ(rich.confidence, 0) << "a score above 0 is no less sure";
  EXPECT_EQ(rich.dictionary, 4);
}

}  // namespace
}  // namespace zenk
