// Code pages: the 8-bit ones of ICU, and the engine's own class codes.
//
// Class codes are 16 bits wide. Up to 127 they are ASCII; above, the vertical attributes that the engine keeps for each
// class decide which character may live there. One class gives one character; several characters may lead to one class
// when they look the same. Classes that stand for two or three letters at once (fi, ffl, ij ...) give no character.
#include <unicode/ucnv.h>

#include <algorithm>
#include <array>
#include <string_view>
#include <utility>
#include <vector>

#include "host/text/characters.h"

namespace zenk {
namespace {

// Characters of consecutive class codes; a space marks a class without a character.
struct ClassRun {
  u16 first;
  std::u16string_view characters;
};
constexpr ClassRun CLASS_RUNS[] = {
    {128, u"æÆŒßøØƒþÞðÐđĐħĦ®"},
    {144, u"µ“£¢¥¦¨¸°‘’ €§¶•"},
    {160, u"¡¿«»–"},
    {165, u"ΑΒΓΔΕΖΗΘΙΚΛΜΝΞΟΠΡΣΤΥΦΧΨΩ"},
    {189, u"αβγδεζηθικλμνξοπρστυφχψω"},
    {213, u"·±†‡¹²³ª"},
    {225, u"¼"},
    {232, u"—”´ˋˇ˘¯œº…„©‹›½¾"},
    {248, u"éèñö"},
    {259, u"àÀáÁâÂãÃāĀăĂäÄåÅ  ąĄǎǍ"},
    {281, u"  ćĆĉĈ  ċĊçÇčČďĎ"},
    {297, u"ÈÉêÊēĒĕĔėĖëËȩȨęĘěĚ"},
    {315, u"ǵǴĝĜ  ğĞġĠģĢǧǦĥĤḣḢ"},
    {333, u"ìÌíÍîÎĩĨīĪĭĬïÏ  įĮǐǏıİ"},
    {355, u"ĵĴķĶĺĹļĻľĽłŁńŃÑņŅňŇ"},
    {374, u"òÒóÓôÔõÕōŌŏŎÖǫǪőŐǒǑ"},
    {393, u"ṗṖŕŔŗŖřŘśŚŝŜşŞšŠţŢťŤ"},
    {413, u"ùÙúÚûÛũŨūŪŭŬ  üÜůŮ  űŰųŲǔǓ"},
    {439, u"ŵŴẋẊýÝŷŶẏẎÿŸźŹżŻžŽ"},
    {459, u"×÷™‰¬¤"},
};

// Further characters that read as a class: what looks the same in print, and the joined letters of Unicode.
constexpr std::pair<char16_t, u16> LOOK_ALIKES[] = {
    {0x00A0, ' '}, {0x00AD, '-'}, {0x0132, 458}, {0x0133, 457}, {0x0218, 406}, {0x0219, 405}, {0x021A, 410},
    {0x021B, 409}, {0x02C6, '^'}, {0x02DA, 152}, {0x02DC, '~'}, {0x03C2, 206}, {0x2010, '-'}, {0x2011, '-'},
    {0x2012, 164}, {0x2015, 232}, {0x201A, ','}, {0x2032, 39},  {0x2033, '"'}, {0x2044, '/'}, {0x2212, 164},
    {0x2219, 213}, {0xFB00, 226}, {0xFB01, 227}, {0xFB02, 228}, {0xFB03, 230}, {0xFB04, 231},
};

constexpr int CLASSES = 479;

constexpr std::array<char16_t, CLASSES> CLASS_CHARACTERS = [] {
  std::array<char16_t, CLASSES> characters{};
  for (int i = 0; i < 128; ++i) characters[i] = static_cast<char16_t>(i);
  for (const ClassRun& run : CLASS_RUNS)
    for (size_t i = 0; i < run.characters.size(); ++i)
      if (run.characters[i] != u' ') characters[run.first + i] = run.characters[i];
  return characters;
}();

constexpr int CHARACTERS_WITH_CLASS =
    static_cast<int>(std::size(LOOK_ALIKES) +
                     std::count_if(CLASS_CHARACTERS.begin() + 128, CLASS_CHARACTERS.end(), [](auto c) { return c; }));

// Sorted by character; ASCII is left out.
constexpr std::array<std::pair<char16_t, u16>, CHARACTERS_WITH_CLASS> CLASS_OF_CHARACTER = [] {
  std::array<std::pair<char16_t, u16>, CHARACTERS_WITH_CLASS> pairs{};
  auto out = std::copy(std::begin(LOOK_ALIKES), std::end(LOOK_ALIKES), pairs.begin());
  for (u16 code = 128; code < CLASSES; ++code)
    if (CLASS_CHARACTERS[code]) *out++ = {CLASS_CHARACTERS[code], code};
  std::sort(pairs.begin(), pairs.end());
  return pairs;
}();

// An 8-bit page both ways; 0 in `characters` and a missing entry in `bytes` mean: no conversion.
struct BytePage {
  int page;
  std::array<u16, 256> characters{};
  std::vector<std::pair<u16, u8>> bytes;  // sorted by character

  BytePage(int number, const char* name) : page(number) {
    UErrorCode error = U_ZERO_ERROR;
    UConverter* converter = ucnv_open(name, &error);
    for (int byte = 0; byte < 256; ++byte) {
      const char source = static_cast<char>(byte);
      UChar text[4] = {};
      error = U_ZERO_ERROR;
      if (byte < 0x80)
        text[0] = static_cast<UChar>(byte);
      else if (!converter || ucnv_toUChars(converter, text, std::size(text), &source, 1, &error) != 1)
        continue;
      const bool no_character = text[0] == 0xFFFD || (text[0] >= 0x80 && text[0] < 0xA0);
      if (no_character) continue;
      characters[byte] = text[0];
      bytes.emplace_back(text[0], static_cast<u8>(byte));
    }
    ucnv_close(converter);
    std::sort(bytes.begin(), bytes.end());
  }
};

const BytePage* find_byte_page(int page) {
  static const BytePage pages[] = {{2, "windows-1252"}, {5, "windows-1253"}, {6, "windows-1250"},
                                   {7, "windows-1254"}, {8, "windows-1257"}, {9, "windows-1251"}};
  const auto found =
      std::find_if(std::begin(pages), std::end(pages), [&](const BytePage& p) { return p.page == page; });
  return found == std::end(pages) ? nullptr : found;
}

// The value of `key` in a table of pairs that is sorted by key.
template <class Table, class Key>
auto find_in(const Table& table, Key key) {
  const auto at =
      std::lower_bound(table.begin(), table.end(), key, [](const auto& pair, Key k) { return pair.first < k; });
  return at != table.end() && at->first == key ? &at->second : nullptr;
}

}  // namespace

bool ChrConvCP2Unicode(int page, u8 byte, u16& out) {
  const BytePage* table = find_byte_page(page);
  if (!table || (byte && !table->characters[byte])) return false;
  out = table->characters[byte];
  return true;
}

bool ChrConvUnicode2CP(int page, u16 code, u8& out) {
  const BytePage* table = find_byte_page(page);
  const u8* byte = table ? find_in(table->bytes, code) : nullptr;
  if (!byte) return false;
  out = *byte;
  return true;
}

bool ChrConvCP2UnicodeBuffer(int page, u16 class_code, u16& out) {
  if (page != ENGINE_CODE_PAGE || class_code >= CLASSES) return false;
  if (class_code && !CLASS_CHARACTERS[class_code]) return false;
  out = CLASS_CHARACTERS[class_code];
  return true;
}

bool ChrConvUnicode2CPBuffer(u16 code, int page, u16& class_code) {
  if (page != ENGINE_CODE_PAGE) return false;
  if (code < 0x80) {
    class_code = code;
    return true;
  }
  const u16* found = find_in(CLASS_OF_CHARACTER, static_cast<char16_t>(code));
  if (!found) return false;
  class_code = *found;
  return true;
}

}  // namespace zenk
