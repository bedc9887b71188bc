/*
 * Fills a page with its true letters from one of several file forms, chosen by the ending of the
 * path. load_gt_file clears the page, calls one loader and turns a BAD_TRUTH thrown below it into
 * a message, a log entry and -1. Texts are decoded into lines first, while boxes and letter
 * records go to the page directly. A page file takes a longer way: prepare_gt_regions makes the
 * readings of its regions, read_marked_words overrules them where letters are marked, and only
 * then does gt_from_results take the letters.
 */
#include "Engine/truth/texts/truth_files.h"

#include <cstring>
#include <memory>
#include <stdexcept>
#include <string_view>
#include <vector>

#include "Core/ocrclass/characters/character_codes.h"
#include "Core/ocrclass/letters/letter_operations.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/word_lattice.h"
#include "Core/ocrclass/regions/region_tree.h"
#include "Engine/analysis/box_file.h"
#include "Engine/analysis/page_tree_file.h"
#include "Engine/analysis/region_text_file.h"
#include "Engine/classifiers/pack/language_pack.h"
#include "Engine/truth/texts/gtxt_parser.h"
#include "Engine/truth/texts/marked_letters.h"
#include "Engine/words/loop/word_loop.h"
#include "Engine/words/page_languages.h"
#include "Engine/words/repair/word_regrouping.h"
#include "Engine/words/search/dictionaries.h"
#include "host/base/log.h"
#include "host/text/characters.h"
#include "host/text/unicode_text.h"

namespace zenk {

namespace {

struct BAD_TRUTH : std::runtime_error {
  using std::runtime_error::runtime_error;
};
[[noreturn]] void refuse_line(std::size_t line, const char* reason) {
  throw BAD_TRUTH("line " + std::to_string(line) + " " + reason);
}

std::string read_file(const char* path) {
  std::optional<std::string> bytes = text_file_open(path);
  if (!bytes) throw BAD_TRUTH("it cannot be read");
  return std::move(*bytes);
}

// --- Plain text ---

// Letters that are joined in one character are two on the page.
std::u16string_view single_letters(const char16_t& code) {
  // The five entries stand for 0xfb00 to 0xfb04 in this order: 0xfb03 has index 3 and gives "ffi".
  static constexpr std::u16string_view JOINED[] = {u"ff", u"fi", u"fl", u"ffi", u"ffl"};
  if (code >= 0xfb00 && code < 0xfb00 + std::size(JOINED)) return JOINED[code - 0xfb00];
  // The view points at the caller's own character, which must outlive it; hence the parameter is a
  // reference.
  return {&code, 1};
}

void add_line(DIFF_PAGE& page, std::u16string_view line, std::size_t number, bool empty_line_ends_block) {
  GT_LETTER letter;
  bool is_empty = true;
  for (const char16_t code : line) {
    constexpr char16_t NO_BREAK_SPACE = 0xa0, PAGE_END = '\f';
    // Tab and form feed are below a space, so they have to be taken before the test for control
    // characters. Blanks leave is_empty as it is: a line of spaces alone counts as empty.
    if (code == ' ' || code == '\t' || code == NO_BREAK_SPACE || code == PAGE_END) {
      letter.code = code == PAGE_END ? BLOCK_BREAK : WORD_SPACE;
      page.separate(letter);
      continue;
    }
    if (code < ' ' || code == 0x7f) refuse_line(number, "holds a control character");
    is_empty = false;
    for (const char16_t single : single_letters(code)) {
      letter.code = single;
      page.letters.push_back(letter);
    }
  }
  letter.code = is_empty && empty_line_ends_block ? BLOCK_BREAK : LINE_BREAK;
  page.separate(letter);
}

// Calls `take(line, number)` for each line, without its end.
template <class TEXT, class TAKE>
void for_each_line(TEXT text, TAKE&& take) {
  // For "a", an empty line and "b", each ended by a line feed, `take` is called three times: the
  // last line feed opens no fourth line. An empty text gives no call at all.
  for (std::size_t number = 1; !text.empty(); ++number) {
    const std::size_t end = std::min(text.find('\n'), text.size());
    TEXT line = text.substr(0, end);
    text.remove_prefix(std::min(end + 1, text.size()));
    if (!line.empty() && line.back() == '\r') line.remove_suffix(1);
    take(line, number);
  }
}

struct TEXT_LINES {
  std::vector<std::u16string> lines;
  bool was_utf16 = false;
};

TEXT_LINES utf16_lines(std::string_view bytes, bool swapped) {
  if (bytes.size() % 2) throw BAD_TRUTH("its last character is cut off");
  std::u16string text(bytes.size() / 2, 0);
  // Copied, not viewed in place, as the bytes behind the mark need not be aligned for char16_t.
  std::memcpy(text.data(), bytes.data(), bytes.size());
  if (swapped)
    for (char16_t& code : text) code = static_cast<char16_t>(code >> 8 | code << 8);
  TEXT_LINES result{.was_utf16 = true};
  for_each_line(std::u16string_view(text),
                [&](std::u16string_view line, std::size_t) { result.lines.emplace_back(line); });
  return result;
}

TEXT_LINES byte_lines(std::string_view bytes) {
  TEXT_LINES result;
  std::vector<std::u16string>& lines = result.lines;
  std::size_t bad_line = 0;
  bool is_utf8 = false;  // some line can be nothing else
  for_each_line(bytes, [&](std::string_view line, std::size_t number) {
    // `text` and lines.back() are the same string, so its size below is that of the decoded line.
    const std::u16string& text = lines.emplace_back();
    if (!append_utf8(line, lines.back()))
      bad_line = bad_line ? bad_line : number;
    else
      is_utf8 |= text.size() != line.size();
  });
  if (bad_line == 0) return result;
  // A line whose decoded size differs from its byte size held a character of several bytes, as é,
  // which is two bytes and one code. One good line of that sort shows that the text is meant as
  // UTF-8, and then the bad line is an error. Otherwise every line is read again in the code page,
  // the good ones too.
  if (is_utf8) refuse_line(bad_line, "is no UTF-8");
  for_each_line(bytes, [&](std::string_view line, std::size_t number) {
    constexpr int LATIN = 2;  // code page
    // The same bytes are split in the same way, so each line finds the string that the first pass
    // made for it. What a failed decoding may have left there has to go first.
    std::u16string& text = lines[number - 1];
    text.clear();
    for (const char byte : line) {
      u16 code = 0;
      if (!ChrConvCP2Unicode(LATIN, static_cast<u8>(byte), code)) refuse_line(number, "holds an unknown character");
      text += static_cast<char16_t>(code);
    }
  });
  return result;
}

TEXT_LINES read_lines(const char* path) {
  const std::string bytes = read_file(path);
  const std::string_view text = bytes;
  constexpr std::string_view UTF16 = "\xff\xfe", SWAPPED = "\xfe\xff", UTF8 = "\xef\xbb\xbf";
  // The mark is cut off before decoding, or it would become the first character of the page.
  if (text.starts_with(UTF16)) return utf16_lines(text.substr(UTF16.size()), false);
  if (text.starts_with(SWAPPED)) return utf16_lines(text.substr(SWAPPED.size()), true);
  return byte_lines(text.starts_with(UTF8) ? text.substr(UTF8.size()) : text);
}

void load_gt_text(DIFF_PAGE& page, const char* path) {
  const TEXT_LINES text = read_lines(path);
  // In UTF-16 an empty line is a mere line break, and blocks end at a form feed; in the other
  // encodings an empty line ends a block too.
  for (std::size_t i = 0; i < text.lines.size(); ++i) add_line(page, text.lines[i], i + 1, !text.was_utf16);
  page.end_block();
  layout_text_letters(page);
}

// --- Marked-up text ---

u16 font_style(u8 font) {
  switch (font) {
    case GTXT_ENTRY::SERIF:
      return LETTER_PROPORTIONAL | LETTER_SERIF;
    case GTXT_ENTRY::FIXED_SERIF:
      return LETTER_FIXED_PITCH | LETTER_SERIF;
    case GTXT_ENTRY::SANS_SERIF:
      return LETTER_PROPORTIONAL | LETTER_SANS_SERIF;
    case GTXT_ENTRY::FIXED_SANS_SERIF:
      return LETTER_FIXED_PITCH | LETTER_SANS_SERIF;
    // NO_FONT and the fonts beyond these four add nothing to the entry's own style.
    default:
      return 0;
  }
}

// Of the remarks on a text, those that its writer should look at. The others tell what was understood.
std::string doubts_of(std::string_view report) {
  std::string doubts;
  for_each_line(report, [&doubts](std::string_view line, std::size_t) {
    if (line.starts_with("???")) doubts.append(line) += '\n';
  });
  return doubts;
}

void load_gt_marked_text(DIFF_PAGE& page, const char* path, std::string* doubts) {
  std::u16string text;
  // read_lines has taken the line ends off, with any carriage return, so each line gets back the
  // plain line feed that the parser's entries use.
  for (const std::u16string& line : read_lines(path).lines) text += line + u'\n';
  const GTXT digest = gtxt_digest(text);
  // An error ends the reading before a letter is added, and `doubts` is then left as it was.
  if (!digest.first_error.empty())
    throw BAD_TRUTH("line " + std::to_string(digest.error_line) + ": " + digest.first_error);
  if (doubts) *doubts = doubts_of(digest.report);
  std::size_t line = 1, line_ends = 0;  // line_ends: in the present run of blanks
  for (const GTXT_ENTRY& entry : digest.entries) {
    GT_LETTER letter;
    letter.code = entry.code;
    letter.style = static_cast<u16>(entry.style | font_style(entry.font));
    if (entry.code == '\n') {
      ++line;
      // The first line feed in a run of blanks breaks the line, each later one the block. Spaces
      // do not start the count anew: line feed, space, line feed gives LINE_BREAK, WORD_SPACE,
      // BLOCK_BREAK.
      letter.code = ++line_ends == 1 ? LINE_BREAK : BLOCK_BREAK;
      page.separate(letter);
    } else if (entry.code == ' ' || entry.code == '\t') {
      letter.code = WORD_SPACE;
      page.separate(letter);
    } else if (entry.code < ' ') {
      refuse_line(line, "holds a control character");
    } else {
      line_ends = 0;
      page.letters.push_back(letter);
    }
  }
  page.end_block();
  layout_text_letters(page);
}

// --- Boxes ---

u16 style_of(const XY_BOX& box) {
  // marks_a holds two facts: 17 is not below 16, so the letter is bold, and it is odd, so it has
  // serifs; 2 is regular and without them.
  constexpr u8 YES = 16;  // of the marks: the high half counts
  constexpr u16 FIXED_PITCH = 0x400, UNDERLINED = 0x2000, INVERSE = 0x1800;
  u32 style = box.marks_b < YES ? LETTER_UPRIGHT : LETTER_ITALIC;
  style |= box.marks_a < YES ? LETTER_REGULAR : LETTER_BOLD;
  style |= box.marks_a & 1 ? LETTER_SERIF : LETTER_SANS_SERIF;
  style |= box.properties & FIXED_PITCH ? LETTER_FIXED_PITCH : LETTER_PROPORTIONAL;
  if (box.properties & UNDERLINED) style |= LETTER_UNDERLINED;
  // Either bit of the mask is enough.
  if (box.properties & INVERSE) style |= 0x8000;
  return static_cast<u16>(style);
}

void load_gt_box_file(DIFF_PAGE& page, const char* path) {
  std::vector<XY_BOX> boxes;
  if (xy_file_read(path, boxes) != 0) throw BAD_TRUTH("it is no box file");
  // Both point into `boxes`, which must not grow during the loop.
  const XY_BOX* before = nullptr;
  const XY_BOX* block = nullptr;  // its first box
  for (const XY_BOX& box : boxes) {
    // Such a record never becomes `before`, so the next box is compared with the last one that had
    // a code.
    if (box.code == 0) continue;
    if (box.right < box.left || box.bottom < box.top)
      throw BAD_TRUTH("the box of record " + std::to_string(&box - boxes.data() + 1) + " ends before it begins");
    GT_LETTER letter;
    // The right and bottom sides belong to the box in the file, but lie just past it in a letter:
    // 10 to 19 becomes 10 to 20, ten wide. That is why equal sides pass the test above.
    letter.box = {box.left, box.top, box.right + 1, box.bottom + 1};
    letter.style = style_of(box);
    if (!block) block = &box;
    // The low two bits tell what comes before this box. The first box gets no separator, whatever
    // they say.
    if (before && box.spacing & 3) {
      letter.code = WORD_SPACE;
      if ((box.spacing & 3) == XY_TAB) letter.code = BLOCK_BREAK, block = &box;
      if ((box.spacing & 3) == XY_NEW_LINE) {
        // A line that begins beside the last one, or left of its block, is another column's.
        const bool beside = box.left > before->right + 1;
        const bool outside = box.left < block->left && before->left > block->left;
        // After a box that ends at 200, a new line at 450 is beside it. With the block at 300 and
        // the last box at 500, a new line at 40 is outside; had the last box begun at 300 too, it
        // would be a line break.
        letter.code = beside || outside ? BLOCK_BREAK : LINE_BREAK;
        if (beside) block = &box;
      }
      page.separate(letter);
    }
    CHOICE choice;
    char_code_to_choice(box.code, choice);
    // One code may give several characters, which then share box and style. Separators among them
    // are dropped, as gaps are taken from the spacing alone.
    for (const u16 code : choice_codes(choice)) {
      letter.code = code;
      if (!is_separator(code)) page.letters.push_back(letter);
    }
    before = &box;
  }
  page.end_block();
  page_extent(page);
}

void load_gt_lcs(DIFF_PAGE& page, const char* path) {
  const std::string bytes = read_file(path);
  constexpr std::size_t HEAD = 8;
  const std::string_view mark = std::string_view(bytes).substr(0, 4);
  if (bytes.size() < HEAD || (mark != "LCS1" && mark != "LCS3")) throw BAD_TRUTH("it is no letter file");
  u32 count = 0;
  std::memcpy(&count, bytes.data() + 4, sizeof count);
  const std::size_t whole = (bytes.size() - HEAD) / sizeof(LCS_RECORD);
  if (count == 0) throw BAD_TRUTH("it holds no letters");
  // Tested before the vector is sized, so that a wrong count cannot ask for more records than the
  // file holds. With a count of 5, two whole records and a piece, the file ends in record 3 of 5.
  if (count > whole) throw BAD_TRUTH("it ends in record " + std::to_string(whole + 1) + " of " + std::to_string(count));
  std::vector<LCS_RECORD> records(count);
  std::memcpy(records.data(), bytes.data() + HEAD, count * sizeof(LCS_RECORD));
  gt_letters_from_lcs(page, records);
}

// --- Page files ---

// The alternative that starts at the word and stands in the true text that the page was saved around; null for none.
WORD_ALT* alternative_of_truth(const WORD_REC& word, const POLY_REGN& region) {
  // The flag alone is not enough. has_known_truth also makes sure that both end words are set, as
  // read_marked_letters needs.
  for (WORD_ALT* alternative : word.alternatives)
    if (word_alt_test_flag(*alternative, WORD_ALT::OF_TRUTH) && has_known_truth(*alternative, region))
      return alternative;
  return nullptr;
}

// These say what is true, and no other words are made of their letters.
void read_marked_words(POLY_REGN& region) {
  const WORD_ALT* of_truth = nullptr;  // that the word belongs to
  for (const WORD_REC* word : region.words) {
    // next_word is the first one behind the alternative. If that spans words 1 to 3, all other
    // alternatives that start at these lose their readings, and at word 4 the search begins again.
    if (of_truth && word == of_truth->next_word) of_truth = nullptr;
    if (!of_truth)
      if (WORD_ALT* alternative = alternative_of_truth(*word, region)) {
        read_marked_letters(*alternative, region);
        of_truth = alternative;
      }
    for (WORD_ALT* alternative : word->alternatives)
      if (of_truth && alternative != of_truth) alternative->readings.delete_all();
  }
  // The readings have changed since prepare_gt_regions grouped the words, so they are grouped once
  // more.
  regroup_words(language_pack(), region);
}

void load_gt_cg(DIFF_PAGE& page, const char* path) {
  if (load_outline_tree(path, page.outline_tree, nullptr) != 0) throw BAD_TRUTH("it is no page file");
  std::vector<POLY_REGN*> text, others;
  region_tree_regroup(page.outline_tree, text, others, true);
  // Has to come before read_marked_words, whose readings it would otherwise replace.
  prepare_gt_regions(text);
  // The dictionary may have chosen other candidates.
  for (POLY_REGN* region : text) read_marked_words(*region);
  gt_from_results(page, text, true);
}

// A word that is not to be recognised, as a leader, says what the first letters of its clumps say.
void read_settled_word(WORD_ALT& word, const POLY_REGN& region) {
  std::vector<WORD_ENTRY> entries;
  const CLUMP* const end = word.last_word->end_clump;
  // Steps clump by clump, whatever a letter's clump_count says, and takes the front candidate, so
  // each letter found here must have one.
  for (const CLUMP* clump = word.first_word->first_clump; clump && clump != end; clump = region.clumps.get_next(clump))
    if (LETTER_REC* letter = letter_first_main(clump->letters)) entries.push_back({letter, letter->candidates.front()});
  auto reading = std::make_unique<WORD_CHOICE>();
  word.readings.delete_all();
  if (word_choice_resize(*reading, entries)) word_choice_list_add(word.readings, std::move(reading));
}

}  // namespace

// The page's fonts are left alone: they are measured on what the engine has read.
void prepare_gt_regions(std::span<POLY_REGN* const> regions) {
  constexpr int SCORE_MODE = 1;
  for (POLY_REGN* region : regions) {
    SetCurrentLanguage(region->language);
    // read_settled_word takes its end clump from last_word, so an excluded alternative without one
    // goes the ordinary way.
    for (WORD_REC* word : region->words)
      for (WORD_ALT* alternative : word->alternatives)
        if (alternative->last_word && word_alt_test_flag(*alternative, WORD_ALT::EXCLUDED))
          read_settled_word(*alternative, *region);
        else
          watch_update_alternatives(*alternative, SCORE_MODE, *region, word_machines());
    // Waits until all words of the region have their new readings.
    regroup_words(language_pack(), *region);
  }
}

i32 load_gt_file(DIFF_PAGE& page, const char* path, std::string& problem, std::string* doubts) {
  const std::string_view name = path;
  diff_page_clear(page);
  try {
    // Both endings have to be named, as ".pcg" does not end with ".cg".
    if (name.ends_with(".cg") || name.ends_with(".pcg"))
      load_gt_cg(page, path);
    else if (name.ends_with(".xy") || name.ends_with(".pxy"))
      load_gt_box_file(page, path);
    else if (name.ends_with(".lcs"))
      load_gt_lcs(page, path);
    else if (name.ends_with(".gtxt"))
      load_gt_marked_text(page, path, doubts);
    else
      load_gt_text(page, path);
    return 0;
  } catch (const BAD_TRUTH& bad) {
    // The loader may have added letters before it failed; the caller gets an empty page, not half
    // of one.
    diff_page_clear(page);
    problem = bad.what();
    global_log.logger("Failed to read the true text %s: %s\n", path, bad.what());
    global_log.log_action(-1, 1, __FILE__, __LINE__);
    return -1;
  }
}

}  // namespace zenk
