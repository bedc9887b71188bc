#include "host/text/letter_patterns.h"

namespace zenk {
namespace {

// Codes keep a character's number where no page of plain letters lies: 0x100 to 0x1FFF; what comes behind moves up.
constexpr u16 PLAIN_PAGE = 0x2000, DOTTED_PAGE = 0x2A00, MOVED = 0x2000, LAST_MOVED = 0x5EFF;

u16 code_of_byte(u8 byte) {
  const bool dotted = byte == 'i' || byte == 'j' || byte == 0xE8 || byte == 0xFA;
  return static_cast<u16>((dotted ? DOTTED_PAGE : PLAIN_PAGE) + byte);
}

}  // namespace

u16 pattern_code(u16 character) {
  if (character < ' ' || character > LAST_MOVED) return 0;
  if (character < 0x100) return code_of_byte(static_cast<u8>(character));
  return character < PLAIN_PAGE ? character : static_cast<u16>(character + MOVED);
}

u16 character_of_pattern_code(u16 code) {
  const u8 byte = static_cast<u8>(code);
  if (byte >= ' ' && code == code_of_byte(byte)) return byte;
  if (code >= 0x100 && code < PLAIN_PAGE) return code;
  return code >= PLAIN_PAGE + MOVED && code <= LAST_MOVED + MOVED ? static_cast<u16>(code - MOVED) : u16{0};
}

void set_pattern_character(PATTERN_HEADER& header, u16 character) {
  constexpr u16 NOT_KNOWN = 0xFFFD;
  constexpr u8 SECOND_CLASS = 141, THIRD_CLASS = 193;  // the lowest bits of the flags tell where the first byte lies
  header.code1 = header.code2 = header.flags = 0;
  if (const u16 code = pattern_code(character)) {
    header.code1 = code & 0xFF;
    header.code2 = code >> 8;
    const int place = header.code1 >= THIRD_CLASS ? 2 : header.code1 >= SECOND_CLASS ? 1 : 0;
    header.flags = static_cast<u16>(PATTERN_HEADER::ONE_LETTER | place);
  } else if (character != NOT_KNOWN) {
    header.code1 = character;
  }
}

std::array<u16, 2> pattern_characters(const PATTERN_HEADER& header) {
  if (header.is_unicode()) return {header.code1, header.code2};
  const u8 first = static_cast<u8>(header.code1), second = static_cast<u8>(header.code2);
  if (header.flags & PATTERN_HEADER::ONE_LETTER)
    return {character_of_pattern_code(static_cast<u16>(second << 8 | first)), 0};
  return {character_of_pattern_code(code_of_byte(first)), character_of_pattern_code(code_of_byte(second))};
}

std::u16string pattern_text(const PATTERN_HEADER& header) {
  std::u16string text;
  for (const u16 character : pattern_characters(header))
    if (character) text += static_cast<char16_t>(character);
  return text;
}

void pattern_codes_to_unicode(PATTERN_HEADER& header) {
  const auto [first, second] = pattern_characters(header);
  header.code1 = first, header.code2 = second;
  header.flags = 0;
}

PATTERN_LINE pattern_line(const PATTERN_HEADER& header) {
  if (header.norm_height == 0 || header.height == 0) return {};
  constexpr f32 UNIT = 64, USUAL_X_HEIGHT = 5.0f / 7;  // of capitals
  const f32 height = header.height, capitals = height * UNIT / static_cast<f32>(header.norm_height);
  return {capitals, capitals * USUAL_X_HEIGHT, height + static_cast<f32>(header.norm_base) * capitals / UNIT};
}

}  // namespace zenk
