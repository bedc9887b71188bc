/*
 * Turns the records of a page into a galley of letters and breaks, works out words, small
 * capitals, fonts and bold on it, and writes the outcome into the page's letters. fconForLETTER
 * first turns away pages it can't measure; then GALLEY_FILLER must have filled the galley before
 * galley_flush cuts it into words and runs the font steps. These steps share the galley and the
 * font context, and the page is handed over for writing only at the end.
 */
#include "Engine/fcon/font_recognizer.h"

#include <algorithm>

#include "Engine/fcon/attribute_writeback.h"
#include "Engine/fcon/bold/bold_decision.h"
#include "Engine/fcon/groups/font_groups.h"
#include "Engine/fcon/records/code_classes.h"
#include "Engine/fcon/records/letter_measures.h"
#include "host/base/log.h"
#include "host/page/page.h"

namespace zenk {
namespace {

constexpr i32 ERROR_ORDER = 987;  // marks of pages out of their order

// Puts the records of a page into the galley.
class GALLEY_FILLER {
 public:
  // The opening break keeps the galley from being empty, so galley_add_record can look at the last
  // entry, and the first letter starts a word.
  explicit GALLEY_FILLER(GALLEY& galley) : galley_(galley) { add_break(CPS::BLOCK_END, false); }

  // Letters that share one box are no pictures of letters; runs of them are left out.
  void serve(std::span<const CPS> records) {
    galley_.letters.reserve(records.size() + 1);
    for (std::size_t i = 0; i < records.size();) {
      if (records[i].is_mark() || records[i].is_break()) {
        // Whatever follows the END mark is ignored.
        if (records[i].is_mark() && records[i].mark() == CPS::END) return;
        fcon_serve_record(records[i++]);
        continue;
      }
      std::size_t end = i;
      while (end < records.size() && !records[end].is_mark() && !records[end].is_break()) ++end;
      // A single letter always shares its box with itself; without the test of length it would be
      // dropped too.
      const bool is_one_box =
          end - i > 1 && std::all_of(records.begin() + i, records.begin() + end, [&](const CPS& one) {
            return one.x == records[i].x && one.y == records[i].y && one.width == records[i].width &&
                   one.height == records[i].height;
          });
      for (; i < end; ++i)
        if (!is_one_box) fcon_serve_record(records[i]);
    }
  }

 private:
  void fcon_serve_record(const CPS& record) {
    if (!record.is_mark()) return galley_add_record(record);
    switch (static_cast<u16>(record.x)) {
      case CPS::PAGE_START:
        if (in_page_) s_halt(ERROR_ORDER, "0987 fc: NEWPAGE while in newpage");
        in_page_ = true;
        galley_.dot_matrix |= record.dot_matrix;
        break;
      case CPS::PAGE_END:
        // This break makes the next page's first letter start a word, even if no break record
        // stands between them.
        if (in_page_) add_break(CPS::BLOCK_END, false);
        in_page_ = false;
        break;
      case 0x8004:
      case 0x8007:
      case 0x8008:
      case 0x8009:
        if (in_page_) s_halt(ERROR_ORDER, "0987 fc: while in newpage");
    }
  }

  void galley_add_record(const CPS& record) {
    if (record.is_break()) return add_break(record.code, record.ends_continuation);
    GALLEY_LETTER letter{.code = record.code,
                         .left = record.x + record.x_offset,
                         .top = record.y + record.y_offset,
                         .width = record.width,
                         .height = record.height,
                         .template_index = record.template_index,
                         .letter = record.letter,
                         .recognised = record.attributes,
                         .zone = record.zone,
                         .cell = record.cell};
    letter.ink = letter_ink_and_stroke(letter, *galley_.image);
    // Percent of the box that is ink, rounded: 31 pixels in a box of 10 by 12 give (3100 + 60) /
    // 120 = 26. A box without area keeps the default density.
    if (const i32 area = letter.width * letter.height; area > 0) letter.density = (letter.ink * 100 + area / 2) / area;
    letter.set(GALLEY_LETTER::BOLD_EVIDENCE, record.starts_unsure_word);
    letter.set(GALLEY_LETTER::UNDERLINED, record.attributes & LETTER_UNDERLINED);
    const GALLEY_LETTER& last = galley_.letters.back();
    // A plain space leaves no break in the galley, so the WORD_END on the last letter is what
    // tells that a new word begins.
    letter.set(GALLEY_LETTER::WORD_START, last.is_break() || last.has(GALLEY_LETTER::WORD_END));
    galley_.letters.push_back(letter);
  }

  void add_break(u16 code, bool forced) {
    if (galley_.letters.empty() && (code == CPS::SPACE || code == CPS::WIDE_SPACE)) return;
    // BLOCK_END puts no marks on the last letter; the break pushed behind it is enough to part the
    // words. After another break there is no letter to mark.
    if (!galley_.letters.empty() && code != CPS::BLOCK_END && !galley_.letters.back().is_break()) {
      GALLEY_LETTER& last = galley_.letters.back();
      last.set(GALLEY_LETTER::WORD_END, true);
      if (code == CPS::LINE_END) last.set(GALLEY_LETTER::LINE_END, true);
      if (code == CPS::SPACE && forced) last.set(GALLEY_LETTER::LINE_END | GALLEY_LETTER::FORCED_BREAK, true);
    }
    // Plain spaces, and wide ones even when forced, only end the word. A forced plain space acts
    // like a line end and gets a break of its own.
    if (code == CPS::WIDE_SPACE || (code == CPS::SPACE && !forced)) return;
    galley_.letters.push_back({.code = GALLEY_LETTER::BREAK});
  }

  GALLEY& galley_;
  bool in_page_ = false;
};

// Scripts without capitals and small letters, whose letters have other shapes and sizes than this module knows.
bool is_of_other_script(const LETTER& letter) {
  constexpr u16 HEBREW = 0x590, LATIN_ADDITIONS = 0x1e00, EAST_ASIAN = 0x2e80, PRIVATE_USE = 0xe000;
  constexpr u16 COMPATIBLE = 0xf900, LATIN_LIGATURES = 0xfb00, FURTHER = 0xfb1d, SIGNS = 0xfeff;
  const u16 c = letter.code;
  // Additional Latin letters from 0x1e00, private use codes and the ligatures from 0xfb00 lie in
  // the gaps between these ranges, so they don't count as another script.
  return (c >= HEBREW && c < LATIN_ADDITIONS) || (c >= EAST_ASIAN && c < PRIVATE_USE) ||
         (c >= COMPATIBLE && c < LATIN_LIGATURES) || (c >= FURTHER && c < SIGNS);
}

bool is_clean_print(std::span<const LETTER> letters) {
  i64 uncertainty = 0;  // 0 to 99 of each letter; below 1 where print is clean
  for (const LETTER& letter : letters) uncertainty += letter.confidence & 0x7F;
  // Comparing the sum with the count tests the average without dividing: 200 letters with a sum of
  // 199 are clean, with 200 they are not. A page without letters isn't clean.
  return uncertainty < std::ssize(letters);
}

// A word in capitals whose first letter is clearly taller than the others is set in small capitals.
void galley_mark_small_caps(std::span<GALLEY_LETTER> word) {
  // Digits and signs before the first letter are skipped, so an opening quote doesn't hide the
  // capital.
  const auto first = std::ranges::find_if(
      word, [](const GALLEY_LETTER& letter) { return code_class(letter.code) & (CODE_SMALL | CODE_CAPITAL); });
  if (first == word.end() || code_class(first->code) & CODE_SMALL) return;
  // The other capitals must begin about a tenth lower and be about a tenth shorter. With a first
  // capital at top 100 and height 40 the limits are 104 and 36, so one at 110 with height 30
  // passes, while one at 104 rules the word out.
  const i32 top = first->top + (13 * first->height + 64) / 128, height = (115 * first->height + 64) / 128;
  bool has_small = false;
  for (auto letter = first + 1; letter != word.end(); ++letter) {
    const u8 kind = code_class(letter->code);
    if (kind & CODE_SMALL) return;
    if (!(kind & CODE_CAPITAL)) continue;
    if (letter->top <= top || letter->height >= height) return;
    has_small = true;
  }
  // A lone capital has nothing to be compared with.
  if (!has_small) return;
  for (GALLEY_LETTER& letter : word) letter.set(GALLEY_LETTER::SMALL_CAPS, true);
  first->set(GALLEY_LETTER::SMALL_CAPS_START | GALLEY_LETTER::FULL_CAPITAL, true);
}

// The steps hand their results on through `fonts` and `galley` alone, so their order matters; the
// page is only read here.
void fconDoer(GALLEY& galley, FCON_PAGE_CTX& fonts, const CPage& page) {
  font_groups_build(fonts, galley);
  group_pitch_stats(fonts, galley);
  fonts_build(fonts, galley);
  font_styles_vote(fonts, galley);
  font_marks_thin(fonts, galley);
  fonts_fill_gaps(fonts, galley);
  font_pitch_stats(fonts, galley);
  fcon_bold_decide(galley, fonts, page);
}

// Finds out how the letters in the galley are set, and hands it to the page's.
void galley_flush(CPage& page, GALLEY& galley, u8 attributes) {
  galley_words_build(galley);
  // Needs the words just built, and must come before the fonts, since class_rings_build leaves out
  // letters marked SMALL_CAPS_START.
  for (const GALLEY_WORD& word : galley.words) galley_mark_small_caps(galley.of(word));
  FCON_PAGE_CTX fonts;
  fconDoer(galley, fonts, page);
  galley_sync(page, galley, fonts, attributes);
}

}  // namespace

void fconForLETTER(CPage& page, std::span<const CPS> records, u8 attributes) {
  ZENK_LOG(LOG_JOB, 6, "fcon: fconForLETTER(hPage=%p,pCPS=%p)\n", static_cast<void*>(&page),
           static_cast<const void*>(records.data()));
  // One such letter is enough to send the whole page this way.
  if (std::ranges::any_of(page.GetLetters().letters(), is_of_other_script)) return atmflag4LETTER(page);
  CImage* image = page.GetImage(IMAGE_OCR);
  if (!image || image->empty() || image->bpp != 1 || records.empty()) return;
  // The galley keeps a pointer to `pixels`, which must therefore outlive it.
  const PIXELS pixels(*image);
  GALLEY galley{.image = &pixels,
                .resolution = image->x_res > 0 ? image->x_res : 300,
                .is_clean = is_clean_print(page.GetLetters().letters())};
  GALLEY_FILLER(galley).serve(records);
  galley_flush(page, galley, attributes);
  ZENK_LOG(LOG_JOB, 6, "fcon: quit\n");
}

}  // namespace zenk
