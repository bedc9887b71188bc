/*
 * Turns the chosen words of the recognised regions into the host's flat run of letters. One pass
 * object walks the regions in order, settles zone and direction per region, then goes word by word
 * and either adds the letters or passes over the word as junk. What stands between letters is not
 * added when it is seen: spaces, a line end and the count of letters left out are kept as pending
 * state, which the next added letter uses up. This state is carried across words and regions, so
 * the order of calls matters. A count still pending at the end goes to the last letter.
 */
#include "Engine/analysis/letter_transfer.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <string>
#include <utility>

#include "Core/ocrclass/characters/font_statistics.h"
#include "Core/ocrclass/letters/clump_slant.h"
#include "Core/ocrclass/records/candidate.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/text_line.h"
#include "Core/ocrclass/records/word_lattice.h"
#include "Engine/analysis/bound_marks.h"
#include "host/base/settings.h"
#include "host/page/left_out.h"
#include "host/page/page.h"
#include "host/text/characters.h"
#include "thresholds/job_thresholds.h"

namespace zenk {

namespace {

constexpr bool result_italic_from_slant = false;  // each letter by itself
constexpr int result_italic_mode = 1;  // 0 as the font, 1 italic if word or font is, 2 as the word if it knows

constexpr u32 STATUS_FULL_CAPITAL = 0x80000000;
constexpr u32 STATUS_TRANSFERRED = ENGINE_MODULE << STATUS_MODULE_SHIFT | STATUS_SET;
constexpr u16 ZONE_SURE_TEXT = 0x80;  // of CZone::flags16

// The host's field is unsigned, so a coordinate of -3 becomes 0 instead of wrapping round to
// 65533.
u16 place(i32 value) { return static_cast<u16>(std::clamp(value, 0, 0xffff)); }
// The clamp must come before the cast, because converting a float that does not fit the integer is
// undefined. The cast then cuts toward zero: 12.9 gives 12.
i16 truncated(f32 value) { return static_cast<i16>(std::clamp(value, -32768.0f, 32767.0f)); }

// Codes that speak to the recognition, not to a reader.
bool is_special(u16 code) {
  return code == CODE_NULL || code == CODE_SPLIT || code == CODE_JOIN || code == CODE_REJECT;
}

i32 font_index(const WORD_ALT& word) { return word.first_word ? word.first_word->word_value : 0; }

// 0 for a sure candidate to 99.
u8 confidence_of(const CHOICE& choice) {
  constexpr f64 SCORE_UNIT = 10 * 2.810804733395171e-05;  // of the combined score, in tenths
  // The score is a logarithm, 0 at best. A confidence of -1000 gives exp(-0.281) = 0.755, hence
  // 0.245 * 99 = 24 after the cast cuts the fraction. A score above 0 would come out negative and
  // is held at 0.
  return static_cast<u8>(std::clamp((1 - std::exp(choice.confidence * SCORE_UNIT)) * 99, 0.0, 99.0));
}

// Needs a candidate of a single code and a letter flagged PCC_CERTAIN. The first PCC candidate in
// the list then decides alone: it must have the same single code, and later ones are not looked
// at.
bool is_confident(const LETTER_REC& letter, const CHOICE& choice, u16 code) {
  if (!orvel_mark_confident || !letter_test_flags(letter, LETTER_REC::PCC_CERTAIN) || choice.count != 1) return false;
  for (const CHOICE* other : letter.candidates)
    if (other->source == CHOICE::PCC) return other->count == 1 && other->codes[0] == code;
  return false;
}

// In mode 1 the two votes are joined by "or": a word voted upright (-1) in an italic font still
// comes out italic. In mode 2 the font is asked only if the word's vote is 0.
bool is_italic(const CLUMP& clump, const WORD_STYLE& style) {
  if (result_italic_from_slant) return clump_cached_slant(clump).x > 0;
  const bool of_font = style.font && style.font->italic_vote > 0;
  if (result_italic_mode == 0) return of_font;
  if (style.italic_vote > 0) return true;
  return (result_italic_mode == 1 || style.italic_vote == 0) && of_font;
}

u16 attributes_of(const CLUMP& clump, const WORD_STYLE& style) {
  const FONTSTAT* font = style.font;
  u32 bits = is_italic(clump, style) ? LETTER_ITALIC : LETTER_UPRIGHT;
  // Weight and serifs stay without a bit when nothing is known, so neither of the two bits set
  // means undecided. Slant and pitch have no such state: without a font the pitch is given as
  // proportional.
  if (font && font->rel_boldness != 0) bits |= font->rel_boldness > 0 ? LETTER_BOLD : LETTER_REGULAR;
  if (style.serif_vote != 0) bits |= style.serif_vote > 0 ? LETTER_SERIF : LETTER_SANS_SERIF;
  bits |= font && font->mark_vote > 0 ? LETTER_FIXED_PITCH : LETTER_PROPORTIONAL;
  if (clump.underline_size) bits |= LETTER_UNDERLINED;
  if (clump_test_flags(clump, CLUMP::STOOD_LOWER)) bits |= 0x800;
  if (clump_test_flags(clump, CLUMP::STOOD_HIGHER)) bits |= 0x1000;
  if (clump_test_flags(clump, CLUMP::CAPITALS_WORD)) bits |= LETTER_SMALL_CAPITAL;
  return static_cast<u16>(bits);
}

class TRANSFER {
 public:
  TRANSFER(const RECOGNISED_TEXT& text, const CPage& page, CLetterCont& letters)
      : text_(text), page_(page), letters_(letters), sure_text_(sts_bSureText) {
    f64 noise = 0;
    for (const POLY_REGN* region : text.regions) noise += region->noisiness;
    // The mean over the regions is taken once for the whole page. Without regions the test for
    // empty comes first and prevents a division by zero.
    low_noise_ =
        !text.regions.empty() && noise / static_cast<f64>(text.regions.size()) < noise_limit_for_isolated_chars;
  }

  void run() {
    for (const POLY_REGN* region : text_.regions) {
      zone_ = zone_of(*region);
      region_ = region;
      direction_ = direction_of(*region);
      // On a page of low noise junk words are kept everywhere; otherwise one line with KEEP is
      // enough to keep those of its whole region.
      keeps_junk_ = low_noise_;
      for (const LINE_REC* line : region->lines) keeps_junk_ |= line_test_flags(*line, LINE_REC::KEEP);
      const std::vector<REGION_WORD>& words = region->chosen_words;
      for (std::size_t i = 0; i < words.size(); ++i) {
        if (!words[i].alternative || !words[i].reading) continue;
        // Takes back the space noted behind the word before. A pending line end is not touched by
        // this.
        if (follows_closely(words, i) || goes_on_behind_mark(words, i)) spaces_ = 0;
        add_word(*words[i].alternative, *words[i].reading);
      }
    }
    // Letters left out behind the last added letter have no next one to be counted at, so the last
    // one takes them. If no letter was added, the count is dropped.
    letters_.AddLineEnd();
    if (LETTER* last = letters_.Last()) {
      last->marks |= MARK_PAGE_END;
      add_left_out_before(*last, left_out_);
    }
  }

 private:
  static u16 direction_of(const POLY_REGN& region) {
    if (!region_test_flags(region, POLY_REGN::VERTICAL_TEXT)) return 0;
    return region_test_flags(region, POLY_REGN::RUNS_UP) ? MARK_TURNED_LEFT : MARK_TURNED_RIGHT;
  }

  // The first zone that was made from the region, or from the table around it.
  u16 zone_of(const POLY_REGN& region) const {
    const POLY_REGN* parent = as_region(region.parent);
    // Zones are made from the table as a whole, so a cell has to be looked up by its parent. 0 is
    // also the answer when no zone matches.
    const POLY_BASE* source = parent && parent->type == TABLE_REGN ? parent : &region;
    for (int i = 0; i < page_.OCRZoneCount(); ++i)
      if (page_.OCRZone(i).region == source) return static_cast<u16>(i);
    return 0;
  }

  bool is_sure(const WORD_CHOICE& reading) const {
    const bool zone_is_sure = zone_ < page_.OCRZoneCount() && page_.OCRZone(zone_).flags16 & ZONE_SURE_TEXT;
    // Applies to words of one entry. With low noise the junk is kept anyway, before this is asked.
    return reading.entries.size() == 1 && !low_noise_ && (sure_text_ || zone_is_sure);
  }

  void add_word(const WORD_ALT& word, const WORD_CHOICE& reading) {
    const LETTER_REC* last = nullptr;
    if (word_alt_test_flag(word, WORD_ALT::JUNK) && !keeps_junk_ && !is_sure(reading)) {
      // The word is dropped, but its clumps still have to be looked at: a line end among them and
      // the space behind its last letter count for the next word.
      for (const WORD_ENTRY& entry : reading.entries) {
        if (!entry.letter || !entry.letter->first_clump) continue;
        last = entry.letter;
        note_line_end(*last->first_clump);
      }
      // A single letter is not counted: junk read as "a1" adds nothing, "abc" adds 3.
      if (const auto letters = std::ranges::count_if(reading.text, ChrUIsAlpha); letters > 1)
        left_out_ += static_cast<i32>(letters);
    } else {
      last = add_letters(word, reading);
      if (LETTER* letter = letters_.Last()) letter->marks |= MARK_WORD_END;
    }
    if (last && last->end_clump) note_space(*last->end_clump, word);
  }

  // An entry of a word can itself be a space clump that ends the line. No letter is made from it,
  // so the line end has to be remembered here.
  void note_line_end(const CLUMP& clump) {
    if (clump_space_kind(clump) && clump_test_flags(clump, CLUMP::LINE_END)) line_end_pending_ = true;
  }

  // The last letter that it has looked at.
  const LETTER_REC* add_letters(const WORD_ALT& word, const WORD_CHOICE& reading) {
    const i32 index = font_index(word);
    const WORD_STYLE style{fontstat_get(text_.fonts, index), fontstat_serif_vote(text_.fonts, index),
                           text_.italic_vote(word, *region_)};
    const bool in_dictionary = (reading.origin == WORD_CHOICE::USER_DICT || reading.origin == WORD_CHOICE::SYS_DICT ||
                                reading.origin == WORD_CHOICE::COMPOUND) &&
                               word_choice_test_flags(reading, WORD_CHOICE::HEAD);
    is_ditto_ = reading.entries.size() == 1;
    const LETTER_REC* last = nullptr;
    for (std::size_t i = 0; i < reading.entries.size(); ++i) {
      WORD_ENTRY entry = reading.entries[i];
      if (!entry.letter || !entry.choice || !entry.letter->first_clump) continue;
      // The joined letter stands for two entries, so the second one is skipped along with the
      // swap. Otherwise the "3" would follow the "B" into the text.
      LETTER_REC* joined = i + 1 < reading.entries.size() ? joined_b(entry, reading.entries[i + 1]) : nullptr;
      if (joined) {
        entry = {joined, joined->chosen};
        ++i;
      }
      // Set before the entry can be skipped, so that the caller finds the space behind the word
      // even if its last entry gives no letter.
      last = entry.letter;
      const CLUMP& clump = *last->first_clump;
      note_line_end(clump);
      if (clump_space_kind(clump) || is_special(choice_code(*entry.choice, 0)) || is_left_out(word, clump)) continue;

      LETTER letter = result_host_letter(entry.choice, 0, clump, last, style);
      letter.zone = zone_;
      letter.marks |= direction_;
      if (in_dictionary)
        letter.dictionary = static_cast<u16>(reading.language == -2 ? 0xffff : reading.language);
      else
        letter.confidence |= NOT_IN_DICTIONARY;
      add_letter(letter, *last, *entry.choice);
    }
    return last;
  }

  // A "B" that was taken for "l3" or the like, when its clumps have been read together as well.
  static LETTER_REC* joined_b(const WORD_ENTRY& entry, const WORD_ENTRY& next) {
    const u16 code = choice_code(*entry.choice, 0);
    const bool like_b = (code == ')' || code == '1' || code == 'I' || code == 'l') && next.letter && next.choice &&
                        choice_code(*next.choice, 0) == '3';
    if (!like_b) return nullptr;
    // The letters that begin at the first clump are searched for one that ends where the "3" ends,
    // which means that it covers exactly both. Its own chosen reading must be "B".
    for (LETTER_REC* letter : entry.letter->first_clump->letters)
      if (letter->end_clump == next.letter->end_clump && letter->chosen && choice_code(*letter->chosen, 0) == 'B')
        return letter;
    return nullptr;
  }

  bool is_left_out(const WORD_ALT& word, const CLUMP& clump) const {
    // The setting has three states: below 0 leaves out all letters, 0 none, and above 0 those of
    // words without a font index whose baseline and capital line coincide.
    if (ignoreFlatChars <= 0) return ignoreFlatChars < 0;
    return font_index(word) < 1 && std::abs(clump.baseline - clump.cap_line) < 1;
  }

  // Plain quotation marks, unless the host wants directed ones. What closes a low one has no plain form.
  u16 with_plain_quotes(u16 code) {
    if (sts_quoteInOrvel) return code;
    switch (code) {
      case 0x2018:
      case 0x2019:
        return '\'';
      case 0x201e:
        if (is_ditto_) return '"';
        // The flag stays set over words and regions until a double quote uses it up. A low quote,
        // a word and 0x201d thus end in 0x201c, while 0x201c, a word and 0x201d without a low
        // quote become two plain ones.
        low_quote_is_open_ = true;
        return code;
      case '"':
      case 0x201c:
      case 0x201d:
        return std::exchange(low_quote_is_open_, false) ? u16{0x201c} : u16{'"'};
      default:
        return code;
    }
  }

  void add_letter(LETTER& letter, const LETTER_REC& source, const CHOICE& choice) {
    // A line end takes the place of pending spaces. Both are reset afterwards, since they belong
    // before this letter alone.
    if (line_end_pending_)
      letters_.AddLineEnd();
    else if (spaces_ > 0)
      letters_.AddSpace(letter.left, spaces_, space_is_underlined_);
    spaces_ = 0;
    line_end_pending_ = space_is_underlined_ = false;
    letter.code = with_plain_quotes(letter.code);
    add_left_out_before(letter, std::exchange(left_out_, 0));
    letters_.AddLetter(&letter);
    // The same record is added again below for the further codes of the candidate; this field must
    // go with the first one only.
    letter.reserved2 = 0;
    if (choice.count == 1) {
      for (const CHOICE* other : source.candidates) {
        // Other readings are taken from the head of the list up to the first candidate that is not
        // combined. They are attached to the letter just added, which is why this comes before the
        // further codes are added and move the last index.
        if (!other->is_combined()) break;
        if (other == &choice || is_special(choice_code(*other, 0))) continue;
        std::u16string codes = choice_codes_string(*other);
        letters_.insertAltern(letters_.Count() - 1, reinterpret_cast<const u16*>(codes.c_str()));
      }
    }
    for (int i = 1; i < choice.count; ++i) {
      letter.code = with_plain_quotes(choice_code(choice, i));
      letters_.AddLetter(&letter);
    }
  }

  // What the clump behind a word means for the next letter.
  void note_space(const CLUMP& space, const WORD_ALT& word) {
    // Spaces before the first letter are dropped.
    if (!clump_space_kind(space) || letters_.Count() == 0) return;
    spaces_ = 1;
    space_is_underlined_ = space.underline_size != 0;
    if (clump_test_flags(space, CLUMP::LINE_END)) {
      line_end_pending_ = true;
      return;
    }
    // A word may end without a visible space; the one assumed above is then taken back.
    if (!shows_space(space))
      spaces_ = 0;
    else if (clump_test_flags(space, CLUMP::TAB))
      spaces_ = spaces_of_tab(space, word);
  }

  u16 spaces_of_tab(const CLUMP& tab, const WORD_ALT& word) const {
    constexpr f32 FEWEST = 2, MOST = 32, AS_A_SPACE = 1.5;
    const f32 gap = fontstat_gap_estimate(text_.fonts, font_index(word));
    // Written as a negation so that a gap that is not a number ends here too.
    if (!(gap > 0)) return static_cast<u16>(FEWEST);
    const auto length = static_cast<f32>(clump_test_flags(tab, CLUMP::VERTICAL) ? tab.box.height() : tab.box.width());
    if (length < AS_A_SPACE * gap) return 1;
    // Rounds up for whole numbers. With a gap of 10 a tab of 14 has returned 1 already, 45 gives
    // 54 / 10 = 5, and 1000 is held at 32.
    return static_cast<u16>(std::clamp((length + gap - 1) / gap, FEWEST, MOST));
  }

  const RECOGNISED_TEXT& text_;
  const CPage& page_;
  CLetterCont& letters_;
  const bool sure_text_;
  bool low_noise_ = false;
  const POLY_REGN* region_ = nullptr;
  u16 zone_ = 0, direction_ = 0;
  bool keeps_junk_ = false;
  // What comes before the next letter.
  bool line_end_pending_ = true;
  u16 spaces_ = 0;
  bool space_is_underlined_ = false;
  bool low_quote_is_open_ = false;
  bool is_ditto_ = false;  // a quote would be: it stands alone, and means the word above
  i32 left_out_ = 0;       // letters of junk
};

}  // namespace

bool shows_space(const CLUMP& space) {
  // Looks at the first letter that begins at the clump, but at all of its candidates: the space
  // need not be the chosen one.
  if (const LETTER_REC* letter = space.letters.front())
    for (const CHOICE* choice : letter->candidates)
      if (choice_code(*choice, 0) == CODE_SPACE) return true;
  return false;
}

LETTER result_host_letter(const CHOICE* choice, int code, const CLUMP& clump, const LETTER_REC* letter,
                          const WORD_STYLE& style) {
  const bool in_capitals_word = clump_test_flags(clump, CLUMP::CAPITALS_WORD);
  LETTER result;
  // 0xffff stands for no dictionary; the caller overwrites it for words found in one.
  result.dictionary = result.unused = 0xffff;
  if (letter) {
    result.left = place(letter->box.x0), result.top = place(letter->box.y0);
    result.width = place(letter->box.width()), result.height = place(letter->box.height());
  }
  result.baseline = clump.baseline;
  // The height of the clump itself serves where the word has no font; otherwise the font's mean
  // size replaces it, so that the letters of a word agree.
  result.size = clamp_i16(std::abs(clump.baseline - clump.cap_line));
  if (const FONTSTAT* font = style.font) {
    result.size = truncated(in_capitals_word ? font->line_size : font->heights[FONTSTAT::SIZE].mean);
    result.filledness = static_cast<u8>(std::clamp(font->filledness.mean * 100, 0.0f, 255.0f));
  }
  result.attributes = attributes_of(clump, style);
  result.status = STATUS_TRANSFERRED;
  if (clump_test_flags(clump, CLUMP::FULL_CAPITAL)) result.status |= STATUS_FULL_CAPITAL;
  if (!choice) return result;
  result.code = choice_code(*choice, code);
  result.confidence = confidence_of(*choice);
  // Compares the code as it was recognised. Quotes are made plain later, when the letter is added.
  if (letter && is_confident(*letter, *choice, result.code)) result.status |= STATUS_CONFIDENT;
  return result;
}

void result_to_letter_container(const RECOGNISED_TEXT& text, const CPage& page, CLetterCont* letters) {
  if (letters) TRANSFER(text, page, *letters).run();
}

int result_write_lcs(const char* path, const RECOGNISED_TEXT& text, const CPage& page) {
  CLetterCont letters;
  result_to_letter_container(text, page, &letters);
  return OcrWriteLcs(letters, path);
}

}  // namespace zenk
