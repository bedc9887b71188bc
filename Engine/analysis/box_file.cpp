/*
 * Turns recognised letters into fixed 36-byte records, one for each character code, and reads such
 * records back. Letters of regions come through visit_chosen, which settles on one letter of a
 * clump and one candidate of it; append_boxes and the text dump both build on that walk. Letters
 * of the host's page go through record_from_host_letter and SKEW instead. A space gets no box but
 * is held back as the spacing of the next letter. What is written ends in xy_file_write_list, and
 * record_to_file and record_from_file must stay mirror images.
 */
#include "Engine/analysis/box_file.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <string>

#include "Core/ocrclass/characters/character_codes.h"
#include "Core/ocrclass/records/candidate.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/regions/region_tree.h"
#include "Engine/analysis/bit_schema.h"
#include "Engine/analysis/page_tree_file.h"
#include "host/base/bit_stream.h"
#include "host/base/strings.h"
#include "host/text/characters.h"

namespace zenk {

namespace {

// --- The file's form ---

constexpr std::size_t HEADER_SIZE = 90, RECORD_SIZE = 36;
// The number of boxes stands in the header twice, each time as four bytes with the high word
// first.
constexpr std::size_t COUNT_PLACES[] = {30, 54};
// With its closing zero the title fills bytes 0 to 19, so that the version lands on byte 20.
constexpr char TITLE[] = "This is an xy file\n";
constexpr u8 VERSION = 2;
// Both are one-bit fields of PROPERTIES, at bits 10 and 13; in the file they come out as 0x20 and
// 0x04.
constexpr u16 FIXED_PITCH = 0x400, UNDERLINED = 0x2000;  // of XY_BOX::properties
constexpr u16 SPACING_KIND = 3;                          // the bits of XY_SPACING
constexpr u8 MARKED = 0xf0;                              // of its marks

// The widths of the bit fields of a record's bytes and words, from bit 0 up. In the file the first one stands highest.
constexpr int MARKS_A[] = {1, 1, 1, 1, 4};
constexpr int MARKS_B[] = {1, 3, 4};
// The widths have to add up to 16, as those of SPACING do: bits beyond their sum would be dropped
// on the way to the file.
constexpr int PROPERTIES[] = {3, 5, 2, 1, 2, 1, 2};
constexpr int SPACING[] = {2, 2, 1, 1, 1, 1, 1, 1, 1, 1, 4};

// Takes the fields off the low end and pushes them in from below, so that the first ends highest.
// With MARKS_B, 0xf0 holds the fields 0, 0 and 15 and becomes 0x0f.
u16 fields_to_file(u16 value, std::span<const int> widths) {
  u32 result = 0;
  for (const int width : widths) {
    result = result << width | (value & ((1u << width) - 1));
    value = static_cast<u16>(value >> width);
  }
  return static_cast<u16>(result);
}

// Undoes fields_to_file by going through the widths backwards, as the last field now stands
// lowest: with MARKS_B, 0x0f gives 15, 0 and 0, which is 0xf0 again.
u16 fields_from_file(u16 value, std::span<const int> widths) {
  u32 result = 0;
  for (std::size_t i = widths.size(); i-- > 0;) {
    result = result << widths[i] | (value & ((1u << widths[i]) - 1));
    value = static_cast<u16>(value >> widths[i]);
  }
  return static_cast<u16>(result);
}

using RECORD = std::array<u8, RECORD_SIZE>;

void put_word(u8* bytes, u32 value) { bytes[0] = static_cast<u8>(value >> 8), bytes[1] = static_cast<u8>(value); }
u16 get_word(const u8* bytes) { return static_cast<u16>(bytes[0] << 8 | bytes[1]); }

RECORD record_to_file(const XY_BOX& box) {
  // Bytes 26 to 35 have no field here and stay zero.
  RECORD record{};
  const u16 places[] = {box.left,     box.right,  box.top,      box.bottom,
                        box.cap_line, box.x_line, box.baseline, box.descender_line};
  for (std::size_t i = 0; i < std::size(places); ++i) put_word(&record[2 * i], places[i]);
  record[16] = static_cast<u8>(fields_to_file(box.marks_a, MARKS_A));
  record[17] = static_cast<u8>(fields_to_file(box.marks_b, MARKS_B));
  put_word(&record[18], box.code);
  put_word(&record[20], fields_to_file(box.properties, PROPERTIES));
  put_word(&record[22], fields_to_file(box.spacing, SPACING));
  put_word(&record[24], box.gap);
  return record;
}

XY_BOX record_from_file(const RECORD& record) {
  XY_BOX box;
  // The same order as in record_to_file; a place moved in one list must move in the other.
  u16* const places[] = {&box.left,     &box.right,  &box.top,      &box.bottom,
                         &box.cap_line, &box.x_line, &box.baseline, &box.descender_line};
  for (std::size_t i = 0; i < std::size(places); ++i) *places[i] = get_word(&record[2 * i]);
  box.marks_a = static_cast<u8>(fields_from_file(record[16], MARKS_A));
  box.marks_b = static_cast<u8>(fields_from_file(record[17], MARKS_B));
  box.code = get_word(&record[18]);
  box.properties = fields_from_file(get_word(&record[20]), PROPERTIES);
  box.spacing = fields_from_file(get_word(&record[22]), SPACING);
  box.gap = get_word(&record[24]);
  return box;
}

// --- Letters ---

u16 page_place(i32 value) { return static_cast<u16>(std::clamp(value, 0, 0xffff)); }

template <class ACCEPT>
const CHOICE* first_choice(const LETTER_REC& letter, ACCEPT accept) {
  for (const CHOICE* choice : letter.candidates)
    if (accept(*choice)) return choice;
  return nullptr;
}

// The first candidate with one of the flags wins, else the first that is not ground truth. A
// letter that has nothing but ground truth gives null, and visit_chosen then leaves it out.
const CHOICE* chosen_candidate(const LETTER_REC& letter, u8 flags) {
  const CHOICE* marked = first_choice(letter, [flags](const CHOICE& choice) { return choice.test(flags); });
  return marked ? marked : first_choice(letter, [](const CHOICE& choice) { return choice.source != CHOICE::GTRUTH; });
}

const CHOICE* reference_candidate(const LETTER_REC& letter) {
  const CHOICE* truth = first_choice(letter, [](const CHOICE& choice) { return choice.source == CHOICE::GTRUTH; });
  return truth ? truth : letter.candidates.front();
}

// A clump with both flags counts as a tab, which result_text_dump decides the same way.
XY_SPACING spacing_of(const CLUMP& space) {
  if (clump_test_flags(space, CLUMP::TAB)) return XY_TAB;
  return clump_test_flags(space, CLUMP::LINE_END) ? XY_NEW_LINE : XY_SPACE;
}

// Calls visit(clump, letter, candidate) for each letter and each space that counts, in the order of the text.
template <class CANDIDATE, class VISIT>
void visit_chosen(const POLY_REGN& region, u32 letter_flags, CANDIDATE candidate_of, VISIT visit) {
  const CLUMP* clump = region.clumps.front();
  while (clump) {
    const LETTER_REC* chosen = nullptr;
    for (const LETTER_REC* letter : clump->letters) {
      // Without flags the clump's first letter is taken as it is.
      if (letter_flags && !letter_test_flags(*letter, letter_flags)) continue;
      chosen = letter;
      break;
    }
    const CHOICE* choice = chosen ? candidate_of(*chosen) : nullptr;
    // A rejected candidate drops its letter, but not a space: the gap between two words counts
    // even then.
    if (choice && (clump_space_kind(*clump) || !choice->test(CHOICE::Rej))) visit(*clump, *chosen, *choice);
    // A letter may cover several clumps. Going on at its end clump keeps the ones it covers from
    // being visited again with letters of their own; without an end clump the walk moves on by
    // one.
    clump = chosen && chosen->end_clump ? chosen->end_clump : region.clumps.get_next(clump);
  }
}

template <class CANDIDATE>
void append_boxes(std::vector<XY_BOX>& boxes, const POLY_REGN& region, u32 letter_flags, CANDIDATE candidate_of) {
  // The first box of each region begins a new line, unless a space that counts comes before it.
  XY_SPACING spacing = XY_NEW_LINE;
  visit_chosen(region, letter_flags, candidate_of,
               [&](const CLUMP& clump, const LETTER_REC& letter, const CHOICE& choice) {
                 if (clump_space_kind(clump)) {
                   // Kept until the next letter takes it. Of several spaces in a row the last one
                   // decides, and a CODE_BREAK leaves the spacing as it was.
                   if (choice_code(choice, 0) != CODE_BREAK) spacing = spacing_of(clump);
                   return;
                 }
                 // The call moves `code` on and sets it to -1 behind the last one. A candidate
                 // with three codes gives three boxes with the same edges, of which the first
                 // alone carries the spacing; the next letter starts from XY_NO_SPACE.
                 for (int code = 0; code >= 0; spacing = XY_NO_SPACE)
                   boxes.push_back(xy_record_from_letter(letter, spacing, &choice, code));
               });
}

// The letter's box, turned back by the page's skew.
class SKEW {
 public:
  // The tangent gives sine and cosine without an angle: a slope of 10 is a tangent of 0.01, a
  // cosine of 0.99995 and a sine of 0.0099995.
  SKEW(i32 slope, I2COORD about) : about_(about) {
    const f64 tangent = slope * 0.001;
    cosine_ = 1 / std::sqrt(1 + tangent * tangent);
    sine_ = tangent * cosine_;
  }
  // Turns the upper left corner only and keeps width and height, so the box stays upright. With
  // slope 10 about (0, 0), a corner at (1000, 200) goes to (998, 210). Right and bottom are the
  // last pixels inside, hence the - 1.
  void turn(const LETTER& letter, XY_BOX& box) const {
    const f64 x = letter.left - about_.x, y = letter.top - about_.y;
    const i32 left = static_cast<i32>(std::lround(x * cosine_ - y * sine_)) + about_.x;
    const i32 top = static_cast<i32>(std::lround(x * sine_ + y * cosine_)) + about_.y;
    box.left = page_place(left), box.right = page_place(left + letter.width - 1);
    box.top = page_place(top), box.bottom = page_place(top + letter.height - 1);
  }

 private:
  I2COORD about_;
  f64 cosine_, sine_;
};

XY_BOX record_from_host_letter(const LETTER& letter) {
  // The size has the five bits from bit 3 on, and a larger one would run into the field above it.
  constexpr i32 LARGEST_SIZE = 31;
  XY_BOX box;
  if (letter.attributes & LETTER_BOLD) box.marks_a = MARKED;
  if (letter.attributes & LETTER_ITALIC) box.marks_b = MARKED;
  box.baseline = static_cast<u16>(letter.baseline - letter.top);
  // This sets the whole word, so the flags have to be added after it. Size 12 gives 0x60; size 40
  // is cut to 31 and gives 0xf8.
  box.properties = static_cast<u16>(std::clamp<i32>(letter.size, 0, LARGEST_SIZE) << 3);
  if (letter.attributes & LETTER_UNDERLINED) box.properties |= UNDERLINED;
  if (!(letter.attributes & LETTER_PROPORTIONAL)) box.properties |= FIXED_PITCH;
  // A letter without a code, or with one that the code page lacks, still gets its box, marked as
  // rejected.
  if (!letter.code || !ChrConvUnicode2CPBuffer(letter.code, ENGINE_CODE_PAGE, box.code)) box.code = CODE_REJECT;
  box.region = letter.zone;
  return box;
}

}  // namespace

XY_BOX xy_record_from_letter(const LETTER_REC& letter, XY_SPACING spacing, const CHOICE* choice, int& code) {
  XY_BOX box;
  // The letter's x1 and y1 lie just outside it, while the record names the last pixel inside.
  box.left = page_place(letter.box.x0), box.right = page_place(letter.box.x1 - 1);
  box.top = page_place(letter.box.y0), box.bottom = page_place(letter.box.y1 - 1);
  box.spacing = spacing;
  if (const CLUMP* clump = letter.first_clump) {
    // Levels count downwards from the letter's top: a baseline at 130 under a top at 100 is 30.
    // One that lies above the top wraps around, so that -2 is stored as 65534.
    const auto below_top = [&](i16 y) { return static_cast<u16>(y - letter.box.y0); };
    if (clump->underline_size) box.properties |= UNDERLINED;
    if (clump_test_flags(*clump, CLUMP::LETTER_LIKE)) box.properties |= FIXED_PITCH;
    box.cap_line = below_top(clump->cap_line);
    box.x_line = below_top(clump->x_line);
    box.baseline = below_top(clump->baseline);
    box.descender_line = below_top(clump->descender_line);
  }
  // Without a candidate the letter is recorded as rejected, with its box and levels intact.
  const bool is_rejected = !choice || choice->test(CHOICE::Rej) || choice_code(*choice, code) == CODE_REJECT;
  const CLASS_TEXT text = is_rejected ? CLASS_TEXT{CODE_REJECT} : choice_text_in_codepage(*choice, code, true);
  box.code = text.code;
  code = text.left > 0 ? code + 1 : -1;
  return box;
}

int xy_file_open(const char* path, std::size_t count, BIT_SERIAL& stream) {
  std::array<u8, HEADER_SIZE> header{};
  std::copy_n(TITLE, sizeof TITLE, header.begin());
  header[sizeof TITLE] = VERSION;
  for (const std::size_t at : COUNT_PLACES) {
    // put_word keeps the low 16 bits, so two calls hold the whole count: 70000 becomes 1 and 4464.
    put_word(&header[at], static_cast<u32>(count >> 16));
    put_word(&header[at + 2], static_cast<u32>(count));
  }
  if (stream.create(path) < 0) return -1;
  // The stream counts lengths in bits, here and wherever 8 times a size is passed.
  return stream.write_bytes(header.data(), 8 * HEADER_SIZE);
}

int xy_file_write_list(const char* path, std::span<const XY_BOX> boxes) {
  BIT_SERIAL stream;
  xy_file_open(path, boxes.size(), stream);
  for (const XY_BOX& box : boxes) stream.write_bytes(record_to_file(box).data(), 8 * RECORD_SIZE);
  // What is returned hangs on close() alone; the results of opening and writing are not looked at
  // here.
  return stream.close() < 0 ? file_failure(path, "it cannot be written") : 0;
}

int xy_file_write_regions(const char* path, std::span<POLY_REGN* const> regions, CHOSEN_LETTERS which) {
  std::vector<XY_BOX> boxes;
  // Lives outside the loop because the boxes are made through a pointer to it.
  const CHOICE unread = choice_init(CHOICE::UNKNOWN, 0, which.unread);
  for (const POLY_REGN* region : regions)
    append_boxes(boxes, *region, which.letter_flags, [&](const LETTER_REC& letter) {
      return letter.candidates.empty() && which.unread ? &unread : chosen_candidate(letter, which.choice_flags);
    });
  return xy_file_write_list(path, boxes);
}

int xy_file_write_host_letters(const char* path, std::span<const LETTER> letters, i32 slope, I2COORD about) {
  constexpr u16 OTHER_ENDS = MARK_PARAGRAPH_END | MARK_ZONE_END | MARK_PAGE_END | MARK_CELL_END;
  const SKEW skew(slope, about);
  std::vector<XY_BOX> boxes;
  u16 spacing = XY_NO_SPACE;
  for (const LETTER& letter : letters) {
    if (letter.code == CODE_SPACE) {
      // A space counts only where nothing stronger is pending: behind a letter that ends its line,
      // the next box keeps XY_NEW_LINE.
      if (spacing == XY_NO_SPACE) spacing = XY_SPACE;
      continue;
    }
    XY_BOX& box = boxes.emplace_back(record_from_host_letter(letter));
    skew.turn(letter, box);
    box.spacing = spacing;
    // The end of a line goes before the other ends, since a letter may carry several marks.
    spacing = letter.marks & MARK_LINE_END ? XY_NEW_LINE : letter.marks & OTHER_ENDS ? XY_TAB : XY_NO_SPACE;
  }
  return xy_file_write_list(path, boxes);
}

int xy_file_read(const char* path, std::vector<XY_BOX>& boxes) {
  BIT_SERIAL stream;
  // The header is skipped unread; the number of records follows from the length of the file.
  if (stream.open(path) < 0 || stream.skip_bytes(8 * HEADER_SIZE) < 0) return file_failure(path, stream.reason());
  XY_BOX* last = nullptr;
  // Room for all records at once keeps the vector from moving its boxes, which `last` relies on
  // during the loop.
  boxes.reserve(boxes.size() + stream.bits_left() / (8 * RECORD_SIZE));
  while (stream.bits_left() >= 8 * RECORD_SIZE) {
    RECORD record;
    stream.read_bytes(record.data(), 8 * RECORD_SIZE);
    const XY_BOX& box = boxes.emplace_back(record_from_file(record));
    // In fixed pitch the gap is worked out anew as the step from one left edge to the next: 100
    // and 124 give 24, but 0 when a space or line end lies between. The file's last box keeps the
    // gap it was read with.
    if (last && last->properties & FIXED_PITCH)
      last->gap = box.spacing & SPACING_KIND ? u16{0} : static_cast<u16>(box.left - last->left);
    last = &boxes.back();
  }
  return 0;
}

int xy_list_from_outline_tree_file(const char* path, std::vector<XY_BOX>& boxes) {
  POLY_LIST tree;
  if (load_outline_tree(path, tree, nullptr) < 0) return -1;
  std::vector<POLY_REGN*> text, others;
  region_tree_regroup(tree, text, others, false);
  const std::size_t before = boxes.size();
  for (const POLY_REGN* region : text) append_boxes(boxes, *region, LETTER_REC::MATCHED, reference_candidate);
  // Boxes that the caller had before are not counted: 40 before and 65 after give 25.
  return static_cast<int>(boxes.size() - before);
}

int result_text_dump(const char* path, std::span<POLY_REGN* const> regions, CHOSEN_LETTERS which) {
  std::u16string text;
  // Codes that stand for no character of the text.
  const auto is_special = [](u16 code) {
    return code == CODE_NULL || code == CODE_SPLIT || code == CODE_JOIN || code == CODE_REJECT;
  };
  for (const POLY_REGN* region : regions) {
    visit_chosen(
        *region, which.letter_flags,
        [&](const LETTER_REC& letter) { return chosen_candidate(letter, which.choice_flags); },
        [&](const CLUMP& clump, const LETTER_REC& letter, const CHOICE& choice) {
          if (!clump_space_kind(clump)) {
            for (const u16 code : choice_codes(choice))
              if (!is_special(code)) text += static_cast<char16_t>(code);
          } else if (clump_test_flags(clump, CLUMP::TAB)) {
            text += u'\t';
          } else if (clump_test_flags(clump, CLUMP::LINE_END)) {
            text += u'\n';
          } else if (choice_code(choice, 0) != CODE_BREAK || letter_test_flags(letter, LETTER_REC::MATCHED)) {
            // A CODE_BREAK space is written only when its letter is matched; a tab or line end was
            // written above whatever its code.
            text += u' ';
          }
        });
  }
  const std::string bytes = utf8(text);
  return replace_file(local_path(path), bytes.data(), bytes.size()) ? 0 : file_failure(path, "it cannot be written");
}

}  // namespace zenk
