#include "host/page/letters.h"

#include <algorithm>
#include <utility>

#include "host/base/strings.h"
#include "host/page/table_text.h"

namespace zenk {
namespace {

constexpr u16 SPACE = 32;
constexpr int MOST_ALTERNATIVES = 255;
constexpr std::size_t COLUMN_GAP = 4;  // spaces

// What a space or a leader looks like in plain text.
char16_t leader_character(u8 kind) {
  switch (kind) {
    case 2:
      return u'.';
    case 3:
      return u'_';
    case 4:
      return u'-';
    default:
      return u' ';
  }
}

void append_letter(std::u16string& text, const LETTER& letter) {
  if (letter.code == SPACE)
    text.append(std::max<std::size_t>(letter.spaces, 1), leader_character(letter.leader_kind));
  else if (letter.code != 0)
    text += static_cast<char16_t>(letter.code);
}

// The first letters up to the end of a table's row, or of a zone.
std::span<const LETTER> table_row(std::span<const LETTER> letters) {
  const auto end = std::ranges::find_if(
      letters, [](const LETTER& letter) { return (letter.marks & (MARK_ROW_END | MARK_ZONE_END)) != 0; });
  return letters.first(static_cast<std::size_t>(end - letters.begin()) + (end != letters.end()));
}

// One past the last of `count` zero-ended strings that begin at `offset`; 0 when the buffer does not hold them.
std::size_t end_of_strings(const std::vector<u16>& buffer, std::size_t offset, int count) {
  for (; count > 0; --count) {
    if (offset >= buffer.size()) return 0;
    const auto end = std::find(buffer.begin() + static_cast<std::ptrdiff_t>(offset), buffer.end(), u16{0});
    if (end == buffer.end()) return 0;
    offset = static_cast<std::size_t>(end - buffer.begin()) + 1;
  }
  return offset;
}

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
  letters_.back().alternatives = 0;
  letters_.back().alternatives_offset = 0;
}

void CLetterCont::AddSpace(u16 x, u16 count, bool underlined) {
  if (letters_.empty()) return;
  const LETTER& last = letters_.back();
  LETTER space;
  space.left = x;
  space.top = last.top;
  space.height = last.height;
  space.size = last.size;
  space.baseline = last.baseline;
  space.zone = last.zone;
  space.code = SPACE;
  space.spaces = count;
  if (underlined) space.attributes = LETTER_UNDERLINED;
  letters_.push_back(space);
}

void CLetterCont::AddLineEnd() {
  if (!letters_.empty()) letters_.back().marks |= MARK_LINE_END;
}

bool CLetterCont::insertAltern(int index, const u16* codes) {
  if (index < 0 || index >= Count()) return false;
  LETTER& letter = letters_[index];
  check_alternatives(letter);
  if (letter.alternatives == MOST_ALTERNATIVES) return false;
  const u16* codes_end = codes;
  while (*codes_end) ++codes_end;

  // A letter's strings stand together: when others follow them, they are copied to the end first.
  const std::size_t begin = letter.alternatives_offset;
  const std::size_t end = end_of_strings(alternatives_, begin, letter.alternatives);
  std::vector<u16> moved;
  if (letter.alternatives == 0 || end != alternatives_.size()) {
    letter.alternatives_offset = static_cast<u32>(alternatives_.size());
    if (letter.alternatives > 0) moved.assign(alternatives_.begin() + begin, alternatives_.begin() + end);
  }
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

std::vector<LETTER> CLetterCont::Detach() { return std::exchange(letters_, {}); }

void CLetterCont::InsertLetter(int index, const LETTER& letter) {
  const auto at = letters_.begin() + std::clamp(index, 0, Count());
  check_alternatives(*letters_.insert(at, letter));
}

void CLetterCont::DeleteLetters(int first, int count) {
  const i64 begin = std::clamp<i64>(first, 0, Count());
  const i64 end = std::clamp<i64>(i64{first} + count, begin, Count());
  letters_.erase(letters_.begin() + begin, letters_.begin() + end);
}

void CLetterCont::Clear() { *this = {}; }

std::string CLetterCont::Text() const {
  std::u16string text;
  for (std::size_t i = 0; i < letters_.size();) {
    const std::span<const LETTER> row = table_row(std::span(letters_).subspan(i));
    const auto entries = rows_of_entries(row);
    for (const auto& beside : entries) {
      for (const std::span<const LETTER> entry : beside) {
        if (entry.data() != beside.front().data()) text.append(COLUMN_GAP, u' ');
        for (const LETTER& letter : entry) append_letter(text, letter);
      }
      text += u'\n';
    }
    i += row.size();
    if (!entries.empty()) {
      if (row.back().marks & MARK_ZONE_END) text += u'\n';
      continue;
    }
    for (const LETTER& letter : row) {
      append_letter(text, letter);
      if (letter.marks & (MARK_LINE_END | MARK_ZONE_END)) text += u'\n';
      if (letter.marks & MARK_ZONE_END) text += u'\n';
    }
  }
  return utf8(text);
}

bool CLetterCont::WriteText(const char* file, bool, bool) const {
  const std::string text = Text();
  return replace_file(local_path(file), text.data(), text.size());
}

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
