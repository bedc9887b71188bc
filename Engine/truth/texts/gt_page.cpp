/*
 * Builds the flat row of letters for one side of a comparison, from the engine's chosen words or
 * from the records of a printed text. Both ways put letters at the end of the row and leave
 * separators to DIFF_PAGE::separate(), which keeps two of them from standing together. They close
 * with end_block() and take the page's size from the boxes. The printed text can then replace the
 * engine's letters, which are matched by box and code to keep their records; so the engine's
 * results must be in the page before.
 */
#include "Engine/truth/texts/gt_page.h"

#include <algorithm>
#include <iterator>
#include <map>
#include <tuple>
#include <utility>

#include "Core/ocrclass/characters/font_statistics.h"
#include "Core/ocrclass/records/candidate.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/word_lattice.h"
#include "Engine/analysis/letter_transfer.h"
#include "Engine/words/fonts/word_marks.h"
#include "host/page/printed_text.h"

namespace zenk {

namespace {

// Orders separators by what they part; a code other than the two breaks counts as a blank.
int strength(u16 separator) { return separator == BLOCK_BREAK ? 2 : separator == LINE_BREAK ? 1 : 0; }

// No clump behind a letter means that nothing follows on its line.
bool ends_line(const CLUMP* clump) { return !clump || clump_test_flags(*clump, CLUMP::LINE_END); }

// Writes words of one region behind the letters of a page. gt_from_results() uses it on the page
// itself, gt_letters_fill_word() on a scratch page. It holds references, so page and region must
// outlive it.
class RESULT_LETTERS {
 public:
  RESULT_LETTERS(DIFF_PAGE& page, POLY_REGN& region) : page_(page), region_(region) {}

  // A choice may stand for several codes; these share the record, box and style of one letter.
  // Entries without letter, choice or first clump are passed over, and a word that has no others
  // adds nothing, not even a separator.
  void add_word(WORD_ALT& word, const WORD_CHOICE& reading) {
    const i32 font = word.first_word ? word.first_word->word_value : 0;
    const WORD_STYLE style{fontstat_get(page_fonts(), font), fontstat_serif_vote(page_fonts(), font),
                           word_italic_vote(word, region_)};
    const LETTER_REC* last = nullptr;
    GT_LETTER letter{.word = &word, .region = &region_};
    for (const WORD_ENTRY& entry : reading.entries) {
      if (!entry.letter || !entry.choice || !entry.letter->first_clump) continue;
      last = letter.letter = entry.letter;
      letter.box = last->box;
      letter.style = result_host_letter(entry.choice, 0, *last->first_clump, last, style).attributes;
      for (const u16 code : choice_codes(*entry.choice)) add(letter, code);
    }
    if (last) end_word(letter, *last);
  }

  // A word that is left out still ends its line, or runs across the end of one.
  void skip_word(const WORD_CHOICE& reading) {
    page_.left_out += u" " + reading.text;
    const LETTER_REC* last = nullptr;
    for (const WORD_ENTRY& entry : reading.entries) {
      if (!entry.letter || !entry.letter->first_clump) continue;
      last = entry.letter;
      // A line end inside the word is kept too. If end_word() adds another separator behind it,
      // separate() merges the two.
      if (clump_test_flags(*last->first_clump, CLUMP::LINE_END))
        page_.separate({.region = &region_, .code = LINE_BREAK});
    }
    if (last) end_word({.region = &region_}, *last);
  }

 private:
  void end_word(GT_LETTER separator, const LETTER_REC& last) {
    // Words stay joined where the clump between them has a space kind but does not show a space. A
    // missing clump counts as a line end, so it is not dereferenced here.
    if (!ends_line(last.end_clump) && clump_space_kind(*last.end_clump) && !shows_space(*last.end_clump)) return;
    separator.code = ends_line(last.end_clump) ? LINE_BREAK : WORD_SPACE;
    // The separator takes over the first letter of the clump behind the word, if there is one;
    // otherwise it keeps what the caller gave it.
    if (last.end_clump && last.end_clump->letters.front()) {
      separator.letter = last.end_clump->letters.front();
      separator.box = separator.letter->box;
    }
    page_.separate(separator);
  }

  // Codes above the blank are letters. A blank at a line's end becomes a LINE_BREAK, and so does
  // code 31 there; elsewhere 31 is dropped, as are the other control codes.
  void add(GT_LETTER letter, u16 code) {
    constexpr u16 HYPHEN_AT_LINE_END = 31;
    const bool at_line_end = clump_test_flags(*letter.letter->first_clump, CLUMP::LINE_END);
    letter.code = code;
    if (code > WORD_SPACE) {
      page_.letters.push_back(letter);
    } else if (code == WORD_SPACE || (code == HYPHEN_AT_LINE_END && at_line_end)) {
      letter.code = at_line_end ? LINE_BREAK : WORD_SPACE;
      page_.separate(letter);
    }
  }

  DIFF_PAGE& page_;
  POLY_REGN& region_;
};

}  // namespace

// Only the code of a standing separator changes; its box and records stay. A blank followed by
// LINE_BREAK gives one LINE_BREAK, and a further blank changes nothing.
void DIFF_PAGE::separate(GT_LETTER separator) {
  if (letters.empty()) return;
  GT_LETTER& last = letters.back();
  if (!is_separator(last.code))
    letters.push_back(separator);
  else if (strength(separator.code) > strength(last.code))
    last.code = separator.code;
}

void DIFF_PAGE::end_block() {
  GT_LETTER end;
  end.code = BLOCK_BREAK;
  separate(end);
}

void diff_page_clear(DIFF_PAGE& page) {
  page.letters.clear();
  page.regions.clear();
  page.overruled.clear();
  page.left_out.clear();
  page.width = page.height = 0;
  page.laid_out = false;
}

void page_extent(DIFF_PAGE& page) {
  page.width = page.height = 0;
  for (const GT_LETTER& letter : page.letters) {
    page.width = std::max<i32>(page.width, letter.box.x1);
    page.height = std::max<i32>(page.height, letter.box.y1);
  }
}

// Lines count from 1, so the first row of cells begins at y 40. For "ab" and a BLOCK_BREAK the
// boxes are 0 to 12 and 12 to 24 wide, and the final break brings the height to 80, the bottom of
// that row. Blanks take a cell as well.
void layout_text_letters(DIFF_PAGE& page) {
  constexpr i32 WIDTH = 12, HEIGHT = 40;
  i32 column = 0, line = 1;
  page.width = 0;
  for (GT_LETTER& letter : page.letters) {
    if (letter.code == LINE_BREAK || letter.code == BLOCK_BREAK) {
      column = 0, ++line;
      continue;
    }
    letter.box = {WIDTH * column, HEIGHT * line, WIDTH * (column + 1), HEIGHT * (line + 1)};
    page.width = std::max(page.width, WIDTH * ++column);
  }
  page.height = HEIGHT * line;
  page.laid_out = true;
}

void gt_from_results(DIFF_PAGE& page, std::span<POLY_REGN* const> regions, bool skip_marked) {
  page.regions.assign(regions.begin(), regions.end());
  for (POLY_REGN* region : regions) {
    RESULT_LETTERS letters(page, *region);
    for (const REGION_WORD& word : region->chosen_words) {
      if (!word.alternative || !word.reading) continue;
      if (skip_marked && word_alt_test_flag(*word.alternative, WORD_ALT::JUNK))
        letters.skip_word(*word.reading);
      else
        letters.add_word(*word.alternative, *word.reading);
    }
    // Does nothing more for a region without words, as the page is then empty or already ends with
    // a BLOCK_BREAK.
    page.end_block();
  }
  page_extent(page);
}

// The row keeps its length, so that ranges held elsewhere still fit. For a range of 5 letters, a
// reading of 3 leaves two places with code 0; of a reading of 7, the last two letters are cut off.
// Without a region nothing can be written, and the whole range gets code 0.
void gt_letters_fill_word(DIFF_PAGE& page, const WORD_CHOICE& reading, LETTER_RANGE range, WORD_ALT& word) {
  if (range.length() <= 0) return;
  DIFF_PAGE written;
  POLY_REGN* const region = page.letters[range.first].region;
  if (region) RESULT_LETTERS(written, *region).add_word(word, reading);
  // The separator behind the word already stands in the page, outside the range.
  if (!written.letters.empty() && is_separator(written.letters.back().code)) written.letters.pop_back();
  for (i32 i = 0; i < range.length(); ++i)
    page.letters[range.first + i] =
        i < written.count() ? written.letters[i] : GT_LETTER{.word = &word, .region = region};
}

void gt_letters_from_lcs(DIFF_PAGE& page, std::span<const LCS_RECORD> records) {
  constexpr u16 LARGER_UNIT = MARK_PARAGRAPH_END | MARK_ZONE_END | MARK_PAGE_END | MARK_CELL_END;
  for (const LCS_RECORD& record : records) {
    GT_LETTER letter;
    letter.box = {record.left, record.top, record.left + record.width, record.top + record.height};
    letter.style = record.attributes;
    letter.code = record.code;
    letter.reading = reading_of(record);
    if (record.code > WORD_SPACE) page.letters.push_back(letter);
    // The mark of a line's end stands at its last letter, or at a space behind it.
    letter.code = record.marks & LARGER_UNIT ? BLOCK_BREAK : record.marks & MARK_LINE_END ? LINE_BREAK : WORD_SPACE;
    // One record can give two entries: an "a" with the mark of a line's end adds the letter and
    // then a LINE_BREAK.
    if (record.code <= WORD_SPACE || letter.code != WORD_SPACE) page.separate(letter);
  }
  page.end_block();
  page_extent(page);
}

void gt_take_printed(DIFF_PAGE& page, std::span<const LCS_RECORD> printed) {
  const auto key = [](const GT_LETTER& letter) {
    return std::tuple(letter.box.y0, letter.box.x0, letter.box.y1, letter.box.x1, letter.code);
  };
  // Must stay alive and unchanged to the end, because the map points into it.
  const std::vector<GT_LETTER> read = std::exchange(page.letters, {});
  std::map<decltype(key(read.front())), const GT_LETTER*> not_printed;
  // Of letters with the same box and code only the first gets into the map.
  for (const GT_LETTER& letter : read)
    if (!is_separator(letter.code)) not_printed.emplace(key(letter), &letter);
  gt_letters_from_lcs(page, with_leaders_spelled(printed));
  for (GT_LETTER& letter : page.letters) {
    // Letters of a later reading are not looked up, even if box and code agree with one of the
    // engine's.
    const auto same = letter.reading > 0 ? not_printed.end() : not_printed.find(key(letter));
    if (same == not_printed.end()) continue;
    letter.letter = same->second->letter, letter.word = same->second->word, letter.region = same->second->region;
    // A letter can be claimed once. What remains in the map was read but not printed.
    not_printed.erase(same);
  }
  // Goes over the letters and not over the map, which is sorted by box, so that the overruled ones
  // stay in reading order.
  std::ranges::copy_if(read, std::back_inserter(page.overruled), [&](const GT_LETTER& letter) {
    const auto found = not_printed.find(key(letter));
    return found != not_printed.end() && found->second == &letter;
  });
}

// A BLOCK_BREAK stays in the text, as do blanks and the code 0 of places left empty.
std::u16string letter_range_text(const DIFF_PAGE& page, i32 first, i32 end) {
  std::u16string text;
  for (i32 i = first; i < end; ++i)
    if (const u16 code = page.letters[i].code; code != LINE_BREAK) text += static_cast<char16_t>(code);
  return text;
}

std::u16string plain_text(std::u16string text) {
  for (char16_t& code : text) code = static_cast<char16_t>(plain_code(code));
  return text;
}

// One code gives one code, so positions in plain_text() are those of the original.
u16 plain_code(u16 code) {
  switch (code) {
    case 0x2018:
    case 0x2019:
      return '\'';
    case 0x201c:
    case 0x201d:
    case 0x201e:
      return '"';
    case 0x2013:
    case 0x2014:
      return '-';
    default:
      return code;
  }
}

}  // namespace zenk
