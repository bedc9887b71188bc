/*
 * Keeps the recognised letters of a page as an editable sequence and turns it into plain text,
 * word boxes or a binary file. A letter holds no alternatives or colours itself, only an offset
 * into one shared buffer of strings and places in one colour table, so it is complete only
 * together with its container. Gaps put in later go through insert_gap, which hands line, cell and
 * zone ends over to them. The readers depend on this, since they break lines, rows and words by
 * those marks and not by the boxes.
 */
#include "host/page/letters.h"

#include <algorithm>
#include <utility>

#include "host/base/strings.h"
#include "host/page/table_text.h"

namespace zenk {
namespace {

// The count is kept in the 8 bits of LETTER::alternatives, so one more would wrap to 0.
constexpr int MOST_ALTERNATIVES = 255;
constexpr std::size_t COLUMN_GAP = 4;  // spaces

// What a space or a leader looks like in plain text.
char16_t leader_character(u8 kind) {
  switch (kind) {
    case LEADER_DOTTED:
      return u'.';
    case LEADER_LINE:
      return u'_';
    case LEADER_DASHED:
      return u'-';
    default:
      return u' ';
  }
}

// The kind counts only on a letter of code 32; with kind 0 that is an ordinary space.
bool is_leader(const LETTER& letter) { return letter.code == SPACE_CODE && letter.leader_kind != 0; }

// Whether a leader and the word beside it are apart, although the leader has taken the place of their space. Only the
// few dots behind "And so....." belong to their word, when the first one stands as close to it as the next one.
bool stand_apart(const LETTER& letter, const LETTER& next) {
  constexpr u16 MOST_DOTS = 7;
  if (is_leader(letter) == is_leader(next) || (is_leader(letter) ? next : letter).code == SPACE_CODE) return false;
  const i32 gap = next.left - letter.left - letter.width;
  // A word behind a leader is always apart. Before a leader of up to seven dots, the gap must
  // exceed one and a half times underline_gap: with 6 there, a gap of 9 gives 18 > 18 and the dots
  // stay with the word, while 10 gives 20 > 18 and a space is due.
  return is_leader(letter) || next.leader_kind != LEADER_DOTTED || next.spaces > MOST_DOTS ||
         2 * gap > 3 * next.underline_gap;
}

bool ends_text(const LETTER& letter) { return letter.marks & (MARK_LINE_END | MARK_ZONE_END); }

void append_letter(std::u16string& text, std::span<const LETTER> line, std::size_t at) {
  const LETTER& letter = line[at];
  // A space or leader with a count of 0 still gives one character, and code 0 gives none.
  if (letter.code == SPACE_CODE)
    text.append(std::max<std::size_t>(letter.spaces, 1), leader_character(letter.leader_kind));
  else if (letter.code != 0)
    text += static_cast<char16_t>(letter.code);
  const bool goes_on = at + 1 < line.size() && !ends_text(letter);
  if (goes_on && stand_apart(letter, line[at + 1])) text += u' ';
}

// The first letters up to the end of a table's row, or of a zone.
std::span<const LETTER> table_row(std::span<const LETTER> letters) {
  const auto end = std::ranges::find_if(
      letters, [](const LETTER& letter) { return (letter.marks & (MARK_ROW_END | MARK_ZONE_END)) != 0; });
  // The marked letter belongs to the row, hence the one added when it is found. Without any mark
  // the rest is one row, so letters that are not empty give a row that is not empty, and the loop
  // in Text() moves on.
  return letters.first(static_cast<std::size_t>(end - letters.begin()) + (end != letters.end()));
}

// One past the last of `count` zero-ended strings that begin at `offset`; 0 when the buffer does not hold them.
std::size_t end_of_strings(const std::vector<u16>& buffer, std::size_t offset, int count) {
  // Each round passes one string and its zero, so for a positive count a good result is at least 1
  // and cannot be confused with the 0 of a failure. For a count of 0 the offset comes back
  // unchecked.
  for (; count > 0; --count) {
    if (offset >= buffer.size()) return 0;
    const auto end = std::find(buffer.begin() + static_cast<std::ptrdiff_t>(offset), buffer.end(), u16{0});
    if (end == buffer.end()) return 0;
    offset = static_cast<std::size_t>(end - buffer.begin()) + 1;
  }
  return offset;
}

// The count is limited here, but x must already fit 16 bits. Place, size, zone and marks of the
// line are left to the caller.
LETTER gap_letter(i32 x, int count, bool underlined) {
  LETTER gap;
  gap.left = static_cast<u16>(x);
  gap.code = SPACE_CODE;
  gap.spaces = static_cast<u16>(std::clamp(count, 0, 0xFFFF));
  if (underlined) gap.attributes = LETTER_UNDERLINED;
  return gap;
}

// Copies the values as they lie in memory, so the file's layout and byte order are those of the
// types on this machine.
template <class VALUE>
void append_raw(std::string& bytes, const VALUE* values, std::size_t count) {
  bytes.append(reinterpret_cast<const char*>(values), count * sizeof(VALUE));
}

}  // namespace

LETTER* CLetterCont::GetText(i32& count) {
  count = Count();
  return letters_.empty() ? nullptr : letters_.data();
}

void CLetterCont::AddLetter(const LETTER* letter) {
  letters_.push_back(*letter);
  // The offset has a meaning only with the buffer it was made for, so the copy starts without
  // strings.
  letters_.back().alternatives = 0;
  letters_.back().alternatives_offset = 0;
}

void CLetterCont::AddSpace(u16 x, u16 count, bool underlined) {
  if (letters_.empty()) return;
  // The reference ends with the push_back below, so all that the gap needs is copied out before
  // it.
  const LETTER& last = letters_.back();
  LETTER space = gap_letter(x, count, underlined);
  space.top = last.top;
  space.height = last.height;
  space.size = last.size;
  space.baseline = last.baseline;
  space.zone = last.zone;
  letters_.push_back(space);
}

void CLetterCont::AddLineEnd() {
  if (!letters_.empty()) letters_.back().marks |= MARK_LINE_END;
}

bool CLetterCont::insertAltern(int index, const u16* codes) {
  if (index < 0 || index >= Count()) return false;
  LETTER& letter = letters_[index];
  // Once this has passed, end_of_strings cannot fail below for a letter that still has
  // alternatives.
  check_alternatives(letter);
  if (letter.alternatives == MOST_ALTERNATIVES) return false;
  const u16* codes_end = codes;
  while (*codes_end) ++codes_end;

  // A letter's strings stand together: when others follow them, they are copied to the end first.
  const std::size_t begin = letter.alternatives_offset;
  const std::size_t end = end_of_strings(alternatives_, begin, letter.alternatives);
  std::vector<u16> moved;
  // Suppose a letter has "a" at offset 0, and another's "bc" follows at 2, which makes 5 units
  // with the zeros. Adding "d" to the first moves it to offset 5, where "a" and "d" are written,
  // and the buffer grows to 9. The old copy stays behind unused, so no other letter's offset
  // changes.
  if (letter.alternatives == 0 || end != alternatives_.size()) {
    letter.alternatives_offset = static_cast<u32>(alternatives_.size());
    if (letter.alternatives > 0) moved.assign(alternatives_.begin() + begin, alternatives_.begin() + end);
  }
  // The new string is copied before the buffer grows, so codes may point into that buffer.
  moved.insert(moved.end(), codes, codes_end + 1);
  alternatives_.insert(alternatives_.end(), moved.begin(), moved.end());
  ++letter.alternatives;
  return true;
}

void CLetterCont::check_alternatives(LETTER& letter) const {
  if (letter.alternatives > 0 && end_of_strings(alternatives_, letter.alternatives_offset, letter.alternatives) == 0)
    letter.alternatives = 0;
}

void CLetterCont::Attach(std::vector<LETTER>&& letters) {
  letters_ = std::move(letters);
  for (LETTER& letter : letters_) check_alternatives(letter);
}

// Only the letters leave. The strings and colours stay, so that the same letters can come back
// through Attach with their offsets and colour places still good.
std::vector<LETTER> CLetterCont::Detach() { return std::exchange(letters_, {}); }

void CLetterCont::InsertLetter(int index, const LETTER& letter) {
  const auto at = letters_.begin() + std::clamp(index, 0, Count());
  check_alternatives(*letters_.insert(at, letter));
}

bool CLetterCont::InsertLeader(int index, int reference, const tagRECT& box, int count, u8 kind) {
  const auto limited = [](i32 value) { return static_cast<u16>(std::clamp(value, 0, 0xFFFF)); };
  LETTER leader = gap_letter(limited(box.left), count, false);
  leader.top = limited(box.top), leader.width = limited(box.width()), leader.height = limited(box.height());
  leader.leader_kind = kind;
  return insert_gap(index, reference, leader);
}

bool CLetterCont::InsertSpace(int index, u16 x, int count, bool underlined) {
  return insert_gap(index, index - 1, gap_letter(x, count, underlined));
}

bool CLetterCont::InsertBiDiSpace(int index, u16 x, int count, bool underlined) {
  if (!InsertSpace(index, x, count, underlined)) return false;
  // Success means that the letter index - 1 exists, so the gap stands exactly at index and was not
  // moved by the clamp in InsertLetter.
  LETTER& space = letters_[index];
  space.marks = static_cast<u16>((space.marks & ~MARK_DIRECTION) | MARK_RIGHT_TO_LEFT);
  return true;
}

bool CLetterCont::insert_gap(int index, int reference, LETTER gap) {
  const bool is_behind = reference == index - 1;
  // The reference must be a direct neighbour of the place, which also keeps index between 0 and
  // Count().
  if (reference < 0 || reference >= Count() || (!is_behind && reference != index)) return false;
  LETTER& beside = letters_[reference];
  gap.size = beside.size, gap.baseline = beside.baseline;
  gap.zone = beside.zone, gap.cell = beside.cell;
  gap.marks = beside.marks & MARK_DIRECTION;
  // A gap without a height, as InsertSpace makes it, takes the vertical extent of its neighbour; a
  // leader keeps that of its box.
  if (gap.height == 0) gap.top = beside.top, gap.height = beside.height;
  if (is_behind) {
    // A word ends where it did; what holds the word ends with the gap now.
    if (beside.marks & MARK_OUTER_ENDS) gap.marks |= beside.marks & MARK_ENDS;
    // With line end and word end (0x5) on the letter, the gap gets 0x5 and the letter keeps 0x4.
    // With a word end alone (0x4) the gap gets no end mark, as the line goes on.
    beside.marks &= static_cast<u16>(~MARK_OUTER_ENDS);
  } else {
    // The gap now stands in front of the letter, so it takes over being the first of the line.
    std::swap(gap.line_start, beside.line_start);
  }
  // The insertion may move the letters in memory, so beside must not be used after it.
  InsertLetter(index, gap);
  return true;
}

u8 CLetterCont::colour_index(u32 colour) {
  if (colour >= NO_COLOUR) return 0;
  // Place 0 stands for no colour and is left out of this search and the one for the nearest.
  const auto known = std::find(colours_.begin() + 1, colours_.end(), colour);
  if (known != colours_.end()) return static_cast<u8>(known - colours_.begin());
  constexpr std::size_t MOST_COLOURS = 256;  // with the first, which is none
  if (colours_.size() < MOST_COLOURS) {
    colours_.push_back(colour);
    return static_cast<u8>(colours_.size() - 1);
  }
  // The table is full, so the smallest sum of squared channel differences decides. For 0x0A0000,
  // black is 100 away and 0x0A0505 only 50, so the latter is taken; on a tie the earlier entry
  // wins.
  const auto distance = [colour](u32 other) {
    i32 sum = 0;
    for (int shift = 0; shift < 24; shift += 8) {
      const i32 difference = static_cast<i32>(colour >> shift & 0xFF) - static_cast<i32>(other >> shift & 0xFF);
      sum += difference * difference;
    }
    return sum;
  };
  return static_cast<u8>(std::ranges::min_element(colours_.begin() + 1, colours_.end(), {}, distance) -
                         colours_.begin());
}

void CLetterCont::DeleteLetters(int first, int count) {
  // The sum is made in 64 bits and cannot overflow. Of 10 letters, first 8 and count 5 delete the
  // last two; first -2 and count 5 delete the first three; a negative count deletes nothing.
  const i64 begin = std::clamp<i64>(first, 0, Count());
  const i64 end = std::clamp<i64>(i64{first} + count, begin, Count());
  letters_.erase(letters_.begin() + begin, letters_.begin() + end);
}

// Assigning a fresh container also restores the first colour entry, which colour_index steps over
// without looking.
void CLetterCont::Clear() { *this = {}; }

std::string CLetterCont::Text() const {
  std::u16string text;
  // Takes one table row or the rest of a zone at a time. When rows_of_entries finds entries, they
  // are written side by side, one output line for each group; otherwise the letters are written in
  // sequence and broken at their marks.
  for (std::size_t i = 0; i < letters_.size();) {
    const std::span<const LETTER> row = table_row(std::span(letters_).subspan(i));
    const auto entries = rows_of_entries(row);
    for (const auto& beside : entries) {
      for (const std::span<const LETTER> entry : beside) {
        if (entry.data() != beside.front().data()) text.append(COLUMN_GAP, u' ');
        for (std::size_t at = 0; at < entry.size(); ++at) append_letter(text, entry, at);
      }
      text += u'\n';
    }
    i += row.size();
    if (!entries.empty()) {
      if (row.back().marks & MARK_ZONE_END) text += u'\n';
      continue;
    }
    for (std::size_t at = 0; at < row.size(); ++at) {
      append_letter(text, row, at);
      if (row[at].marks & (MARK_LINE_END | MARK_ZONE_END)) text += u'\n';
      // A zone end gives two line feeds even when the letter has no line end mark: one closes the
      // line, the other makes the empty line.
      if (row[at].marks & MARK_ZONE_END) text += u'\n';
    }
  }
  return utf8(text);
}

bool CLetterCont::WriteText(const char* file, bool, bool) const {
  const std::string text = Text();
  return replace_file(local_path(file), text.data(), text.size());
}

// Must follow the same rules as append_letter, so that both give the same characters. A dotted
// leader with a count of 5 becomes five letters of code '.', while an ordinary space stays one
// letter whatever its count.
std::vector<LETTER> with_leaders_spelled(std::span<const LETTER> letters) {
  std::vector<LETTER> spelled;
  for (std::size_t i = 0; i < letters.size(); ++i) {
    const LETTER& letter = letters[i];
    spelled.push_back(letter);
    if (is_leader(letter)) {
      spelled.back().code = leader_character(letter.leader_kind), spelled.back().leader_kind = 0;
      const LETTER character = spelled.back();
      for (i32 more = 1; more < letter.spaces; ++more) spelled.push_back(character);
    }
    // Asks about the original letters, because the spelled ones have lost the leader kind that
    // stand_apart goes by.
    if (i + 1 < letters.size() && !ends_text(letter) && stand_apart(letter, letters[i + 1])) {
      LETTER gap = letter;
      gap.code = SPACE_CODE, gap.leader_kind = 0;
      spelled.push_back(gap);
    }
  }
  return spelled;
}

std::vector<tagRECT> DecompCreateWordRects(const CLetterCont& letters) {
  std::vector<tagRECT> words;
  const LETTER* before = nullptr;  // in the same word
  for (const LETTER& letter : letters.letters()) {
    // Leaders have this code too, so they end a word and get no box.
    if (letter.code == SPACE_CODE) {
      before = nullptr;
      continue;
    }
    const tagRECT box{letter.left, letter.top, letter.left + letter.width, letter.top + letter.height};
    if (before && before->zone == letter.zone)
      words.back() = united(words.back(), box);
    else
      words.push_back(box);
    // Set only after a box was added, so words.back() exists whenever this is not null. Any end
    // mark, even of a word alone, makes the next letter start a new box.
    before = letter.marks & MARK_ENDS ? nullptr : &letter;
  }
  return words;
}

// Ten letters with 6 units of alternatives give 4 + 4 + 560 + 4 + 12 = 584 bytes. The records are
// written unchanged, so a change to LETTER changes the file format.
int OcrWriteLcs(const CLetterCont& letters, const char* path) {
  const u32 letter_count = static_cast<u32>(letters.letters().size());
  const u32 code_count = static_cast<u32>(letters.alternatives().size());
  std::string bytes = "LCS1";
  append_raw(bytes, &letter_count, 1);
  append_raw(bytes, letters.letters().data(), letter_count);
  append_raw(bytes, &code_count, 1);
  append_raw(bytes, letters.alternatives().data(), code_count);
  return replace_file(local_path(path), bytes.data(), bytes.size()) ? 0 : -1;
}

}  // namespace zenk
