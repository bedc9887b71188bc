/*
 * Reads the true letters of a page from boxes, letter records or plain text into a DIFF_PAGE.
 * load_gt_file empties the page, picks a loader by the ending of the path and is the one place
 * that catches BAD_TRUTH, so the loaders simply throw when their input is wrong. Text is decoded
 * and split into lines, add_line makes letters and separators of each, and layout_text_letters
 * follows once the last block is closed. Boxes bring their own places, so that path ends with
 * page_extent instead.
 */
#include "Engine/truth/truth_files.h"

#include <cstring>
#include <string_view>
#include <vector>

#include "Core/ocrclass/characters/character_codes.h"
#include "Engine/analysis/box_file.h"
#include "Engine/analysis/region_text_file.h"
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
  static constexpr std::u16string_view JOINED[] = {u"ff", u"fi", u"fl", u"ffi", u"ffl"};
  // 0xfb01 takes entry 1, "fi", and so gives two letters. Codes past 0xfb04 have no entry and stay
  // single.
  if (code >= 0xfb00 && code < 0xfb00 + std::size(JOINED)) return JOINED[code - 0xfb00];
  return {&code, 1};
}

void add_line(DIFF_PAGE& page, std::u16string_view line, std::size_t number, bool empty_line_ends_block) {
  GT_LETTER letter;
  bool is_empty = true;
  for (const char16_t code : line) {
    constexpr char16_t NO_BREAK_SPACE = 0xa0, PAGE_END = '\f';
    // Has to stand before the control character test, which would refuse tab and form feed.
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
  // is_empty is still true after a line of nothing but blanks, so that ends a block too where the
  // caller asks for it.
  letter.code = is_empty && empty_line_ends_block ? BLOCK_BREAK : LINE_BREAK;
  page.separate(letter);
}

// Calls `take(line, number)` for each line, without its end.
template <class TEXT, class TAKE>
void for_each_line(TEXT text, TAKE&& take) {
  for (std::size_t number = 1; !text.empty(); ++number) {
    // Without another line feed `end` is the size of the text; the prefix below is held to that
    // size as well, so the loop comes to its end.
    const std::size_t end = std::min(text.find('\n'), text.size());
    TEXT line = text.substr(0, end);
    text.remove_prefix(std::min(end + 1, text.size()));
    // Takes off one carriage return, so both usual line ends give the same line.
    if (!line.empty() && line.back() == '\r') line.remove_suffix(1);
    take(line, number);
  }
}

void read_utf16(DIFF_PAGE& page, std::string_view bytes) {
  if (bytes.size() % 2) throw BAD_TRUTH("its last character is cut off");
  std::u16string text(bytes.size() / 2, 0);
  std::memcpy(text.data(), bytes.data(), bytes.size());
  // A line can go to the page at once, as no later one changes how it is read. Empty lines are
  // mere line breaks here, hence the `false`.
  for_each_line(std::u16string_view(text),
                [&](std::u16string_view line, std::size_t number) { add_line(page, line, number, false); });
}

void read_bytes(DIFF_PAGE& page, std::string_view bytes) {
  // Lines are held back until all are decoded, for one bad line at the end can change how the
  // first is read.
  std::vector<std::u16string> lines;
  std::size_t bad_line = 0;
  bool is_utf8 = false;  // some line can be nothing else
  for_each_line(bytes, [&](std::string_view line, std::size_t number) {
    const std::u16string& text = lines.emplace_back();
    if (!append_utf8(line, lines.back()))
      bad_line = bad_line ? bad_line : number;
    else
      is_utf8 |= text.size() != line.size();
  });
  // A good line with a character of several bytes decodes to fewer codes than it has bytes and
  // sets is_utf8; a bad line elsewhere is then an error. If the good lines are all ASCII, nothing
  // speaks for UTF-8, and the whole text is read in the code page.
  if (bad_line && is_utf8) refuse_line(bad_line, "is no UTF-8");
  if (bad_line) {
    constexpr int LATIN = 2;  // code page
    for_each_line(bytes, [&](std::string_view line, std::size_t number) {
      // Lines are counted from 1, the vector from 0.
      std::u16string& text = lines[number - 1];
      text.clear();
      for (const char byte : line) {
        u16 code = 0;
        if (!ChrConvCP2Unicode(LATIN, static_cast<u8>(byte), code)) refuse_line(number, "holds an unknown character");
        text += static_cast<char16_t>(code);
      }
    });
  }
  for (std::size_t i = 0; i < lines.size(); ++i) add_line(page, lines[i], i + 1, true);
}

void load_gt_text(DIFF_PAGE& page, const char* path) {
  const std::string bytes = read_file(path);
  std::string_view text = bytes;
  constexpr std::string_view UTF16 = "\xff\xfe", UTF8 = "\xef\xbb\xbf";
  if (text.starts_with(UTF16)) {
    read_utf16(page, text.substr(UTF16.size()));
  } else {
    if (text.starts_with(UTF8)) text.remove_prefix(UTF8.size());
    read_bytes(page, text);
  }
  page.end_block();
  layout_text_letters(page);
}

// --- Boxes ---

u16 style_of(const XY_BOX& box) {
  constexpr u8 YES = 16;  // of the marks: the high half counts
  constexpr u16 FIXED_PITCH = 0x400, UNDERLINED = 0x2000, INVERSE = 0x1800;
  // A mark of 15 still means no and 16 means yes, so marks_b turns from upright to italic there.
  u32 style = box.marks_b < YES ? LETTER_UPRIGHT : LETTER_ITALIC;
  style |= box.marks_a < YES ? LETTER_REGULAR : LETTER_BOLD;
  style |= box.marks_a & 1 ? LETTER_SERIF : LETTER_SANS_SERIF;
  style |= box.properties & FIXED_PITCH ? LETTER_FIXED_PITCH : LETTER_PROPORTIONAL;
  if (box.properties & UNDERLINED) style |= LETTER_UNDERLINED;
  if (box.properties & INVERSE) style |= 0x8000;
  return static_cast<u16>(style);
}

void load_gt_box_file(DIFF_PAGE& page, const char* path) {
  std::vector<XY_BOX> boxes;
  if (xy_file_read(path, boxes) != 0) throw BAD_TRUTH("it is no box file");
  const XY_BOX* before = nullptr;
  const XY_BOX* block = nullptr;  // its first box
  for (const XY_BOX& box : boxes) {
    // Skipped before its sides are tested, so an empty record may have any.
    if (box.code == 0) continue;
    if (box.right < box.left || box.bottom < box.top)
      throw BAD_TRUTH("the box of record " + std::to_string(&box - boxes.data() + 1) + " ends before it begins");
    GT_LETTER letter;
    // One is added because the file counts the last column and row as part of the box: left and
    // right both 7 make a letter one wide.
    letter.box = {box.left, box.top, box.right + 1, box.bottom + 1};
    letter.style = style_of(box);
    if (!block) block = &box;
    // Only boxes after the first can be set apart from something; spacing bits above the low two
    // are ignored.
    if (before && box.spacing & 3) {
      letter.code = WORD_SPACE;
      if ((box.spacing & 3) == XY_TAB) letter.code = BLOCK_BREAK, block = &box;
      if ((box.spacing & 3) == XY_NEW_LINE) {
        // A line that begins beside the last one, or left of its block, is another column's.
        const bool beside = box.left > before->right + 1;
        const bool outside = box.left < block->left && before->left > block->left;
        // With the last box ending at 580, a new line at 620 is beside it and starts a block. A
        // line at 80 is outside if the block begins at 600 and the last box at 750.
        letter.code = beside || outside ? BLOCK_BREAK : LINE_BREAK;
        if (beside) block = &box;
      }
      page.separate(letter);
    }
    CHOICE choice;
    char_code_to_choice(box.code, choice);
    // All characters of one code get the same box and style.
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
  // substr is fine on a file shorter than the mark; the size test below then refuses it.
  const std::string_view mark = std::string_view(bytes).substr(0, 4);
  if (bytes.size() < HEAD || (mark != "LCS1" && mark != "LCS3")) throw BAD_TRUTH("it is no letter file");
  u32 count = 0;
  std::memcpy(&count, bytes.data() + 4, sizeof count);
  const std::size_t whole = (bytes.size() - HEAD) / sizeof(LCS_RECORD);
  if (count == 0) throw BAD_TRUTH("it holds no letters");
  // Guards the allocation and the copy below. Three whole records for a count of 4 give "it ends
  // in record 4 of 4"; bytes behind the last counted record are ignored.
  if (count > whole) throw BAD_TRUTH("it ends in record " + std::to_string(whole + 1) + " of " + std::to_string(count));
  std::vector<LCS_RECORD> records(count);
  std::memcpy(records.data(), bytes.data() + HEAD, count * sizeof(LCS_RECORD));
  gt_letters_from_lcs(page, records);
}

}  // namespace

i32 load_gt_file(DIFF_PAGE& page, const char* path, std::string& problem) {
  const std::string_view name = path;
  diff_page_clear(page);
  try {
    if (name.ends_with(".xy") || name.ends_with(".pxy"))
      load_gt_box_file(page, path);
    else if (name.ends_with(".lcs"))
      load_gt_lcs(page, path);
    else
      load_gt_text(page, path);
    return 0;
  } catch (const BAD_TRUTH& bad) {
    // Drops the letters that were added before the failure, so -1 goes with an empty page.
    diff_page_clear(page);
    problem = bad.what();
    global_log.logger("Failed to read the true text %s: %s\n", path, bad.what());
    global_log.log_action(-1, 1, __FILE__, __LINE__);
    return -1;
  }
}

}  // namespace zenk
