/*
 * Turns a code page into the characters that are learned and answered on it. Rows of look-alikes
 * are joined for the page's script, and the first character of a row becomes the shape that
 * samples of the others are labelled with. The same rows then fill the character records, where
 * that first character offers the rest. Accent groups come from the host's internal codes, which
 * hold the mark in the high byte and the letter in the low one. A code of 0 means that there is
 * none.
 */
#include "tools/train/zlv/zlv_characters.h"

#include <algorithm>
#include <array>

#include "drawn/letter_strips.h"
#include "host/text/characters.h"

namespace zenk::train {
namespace {

// The first of each row stands for the others, which differ by their place in the line, or by their width.
constexpr std::u16string_view ALIKE[] = {u"cC", u"oO", u"pP", u"sS",  u"uU", u"vV",   u"wW", u"xX×", u"zZ", u"lI|",
                                         u"i¡", u"çÇ", u"øØ", u"óÓ",  u"òÒ", u"ôÔ",   u"õÕ", u"öÖ",  u"úÚ", u"ùÙ",
                                         u"ûÛ", u"üÜ", u"šŠ", u"žŽ",  u"śŚ", u"źŹ",   u"żŻ", u"ćĆ",  u"čČ", u"őŐ",
                                         u"űŰ", u"ůŮ", u"şŞ", u",’‚", u"”„", u"-–—_", u".•"};
// The same in other alphabets, where letters also look like Latin ones.
constexpr std::u16string_view GREEK_ALIKE[] = {u"οΟoO", u"κΚK", u"τΤT", u"ρΡpP", u"χΧxX", u"φΦ", u"ψΨ", u"πΠ", u"ΑA",
                                               u"ΒB",   u"ΕE",  u"ΖZ",  u"ΗH",   u"ΜM",   u"ΝN", u"ΥY", u"υu", u"νv"};
constexpr std::u16string_view CYRILLIC_ALIKE[] = {
    u"аa",   u"АA",  u"вВB", u"гГ",   u"еe", u"ЕE",   u"жЖ",   u"зЗ",  u"иИ",   u"йЙ", u"кКK",
    u"лЛ",   u"мМM", u"нНH", u"оОoO", u"пП", u"рРpP", u"сСcC", u"тТT", u"уУyY", u"фФ", u"хХxX",
    u"цЦ",   u"чЧ",  u"шШ",  u"щЩ",   u"ъЪ", u"ыЫ",   u"ьЬ",   u"эЭ",  u"юЮ",   u"яЯ", u"єЄ",
    u"ѕЅsS", u"іi",  u"ІI",  u"јj",   u"ЈJ", u"љЉ",   u"њЊ",   u"ќЌ",  u"ўЎ",   u"џЏ"};
constexpr std::u16string_view ALSO_ALIKE[] = {u"o0", u"l1", u",'", u"”\"“"};

// Marks above letters, as the accent check numbers them. Those below stay with their letters.
struct MARK {
  char16_t sign;  // as the host's internal codes have it
  u8 mark_class;
};
constexpr MARK MARKS[] = {{u'\'', 1}, {u'*', 5},  {u':', 6},  {u'`', 7}, {u'^', 8},
                          {u'<', 10}, {u'~', 12}, {u'"', 13}, {u'.', 14}};
constexpr std::u16string_view BESIDE = u"ĎďĽľŤť";  // marks that are printed at the side

using AlikeRows = std::vector<std::u16string_view>;

// Those of the alphabet, and the usual ones but for their letters.
AlikeRows join_rows(std::span<const std::u16string_view> own) {
  // The alphabet's own rows come first, since lookups stop at the first row that has the
  // character.
  AlikeRows rows(own.begin(), own.end());
  const auto is_known = [own](char16_t character) {
    return std::ranges::any_of(own, [=](std::u16string_view row) { return row.find(character) != row.npos; });
  };
  // A usual row is dropped whole if the alphabet's rows have one of its characters. For Greek,
  // "υu" has the 'u', so "uU" goes and 'U' stands for itself; otherwise 'u' would be in two rows
  // with different shapes.
  for (const std::u16string_view row : ALIKE)
    if (!std::ranges::any_of(row, is_known)) rows.push_back(row);
  return rows;
}

const AlikeRows& alike_on(CodePage page) {
  // Built on the first call and kept, so callers may hold the reference; the views in them point
  // to the literals above.
  static const AlikeRows latin = join_rows({}), greek = join_rows(GREEK_ALIKE), cyrillic = join_rows(CYRILLIC_ALIKE);
  return page.script == drawn::Script::GREEK ? greek : page.script == drawn::Script::CYRILLIC ? cyrillic : latin;
}

bool is_drawn(CodePage page, char16_t character) {
  return drawn::letter_alphabet(page.script).find(character) != std::u16string_view::npos;
}

// Gives 0 both for a code that the host cannot convert and for a character that is not in the
// drawn alphabet of the script. The conversion must come first, as it sets what is looked up.
char16_t character_of(CodePage page, u32 code) {
  u16 character = 0;
  return ChrConvCP2Unicode(page.host, static_cast<u8>(code), character) && is_drawn(page, character) ? character
                                                                                                     : u'\0';
}

u8 code_of(CodePage page, char16_t character) {
  u8 code = 0;
  return ChrConvUnicode2CP(page.host, character, code) ? code : u8{0};
}

// Each letter with its accented forms.
std::vector<ZLV_GROUP_ROW> accent_groups(CodePage page) {
  std::vector<ZLV_GROUP_ROW> groups;
  for (u32 code = 'A'; code < 256; ++code) {
    const char16_t character = character_of(page, code);
    const u8 mark = character ? zlv_mark_class(character) : u8{0}, base = static_cast<u8>(U2I(character));
    if (mark == 0) continue;
    const auto row = std::ranges::find(groups, base, [](const ZLV_GROUP_ROW& group) { return group[0]; });
    // Place 0 of a row is the plain letter, and the row is made when its first accented form turns
    // up. A 'u' under the sign ':' has class 6, so its code goes to place 6 of the row of 'u'.
    ZLV_GROUP_ROW& group = row == groups.end() ? groups.emplace_back(ZLV_GROUP_ROW{base}) : *row;
    group[mark] = static_cast<u8>(code);
  }
  return groups;
}

char16_t shape_of(char16_t character, std::span<const std::u16string_view> rows) {
  for (const std::u16string_view row : rows)
    if (row.find(character) != std::u16string_view::npos) return row.front();
  return character;
}

}  // namespace

u8 zlv_mark_class(char16_t character) {
  const u16 internal = U2I(character);
  const auto mark = std::ranges::find(MARKS, internal >> 8, &MARK::sign);
  // Only marks on ASCII letters count, because the low byte is used as the base of an accent
  // group.
  const bool is_ascii = (internal & 0xff) < 0x80 && ChrUIsAlpha(internal & 0xff);
  return mark == std::end(MARKS) || !is_ascii || BESIDE.find(character) != BESIDE.npos ? u8{0} : mark->mark_class;
}

u16 zlv_shape_code(CodePage page, char16_t character, bool strict) {
  // A character that the page lacks or that is never drawn has no shape, even if a look-alike of
  // it has one.
  if (code_of(page, character) == 0 || !is_drawn(page, character)) return 0;
  char16_t shape = shape_of(character, alike_on(page));
  // Applied to the result of the first lookup, so the rows chain: '„' becomes '”' above, and here
  // '"' and '“' join it. On a Latin page '0' becomes 'o', where 'O' already is.
  if (!strict) shape = shape_of(shape, ALSO_ALIKE);
  const u8 code = code_of(page, shape);
  // If the page has no code for the row's first character, the character is learned as itself.
  return code != 0 ? code : code_of(page, character);
}

ZlvCharacters zlv_characters(CodePage page, i32 language) {
  ZlvCharacters characters;
  // Pairs of worn letters look like fractions, and strokes like bars, far more often than these are printed.
  constexpr std::u16string_view NEVER_ANSWERED = u"¼½¾|×_";
  // ASCII characters and signs belong to each language; only letters beyond ASCII are checked
  // against it.
  const auto is_served = [&](char16_t character) {
    if (NEVER_ANSWERED.find(character) != std::u16string_view::npos) return false;
    return language < 0 || character < 0x80 || !ChrUIsAlpha(character) || ChrIsLetterOfLanguage(language, character);
  };
  characters.groups = accent_groups(page);
  const AlikeRows& alike_rows = alike_on(page);
  constexpr u32 SHOWN = 1 << 3;  // any of the bits of MAY_ANSWER that mean nothing else
  characters.infos.push_back({.code = 1, .name = "own", .class_flags = ZLV_CHAR_INFO::ENABLED, .script = 0});
  characters.infos.push_back({.code = ZLV_SPLIT, .name = "split", .class_flags = ZLV_CHAR_INFO::ENABLED, .script = 0});
  for (u32 code = ' ' + 1; code < 256; ++code) {
    const char16_t character = character_of(page, code);
    if (!character || !is_served(character)) continue;
    ZLV_CHAR_INFO info{.code = static_cast<u16>(code),
                       .unicode = character,
                       .class_flags = ZLV_CHAR_INFO::ENABLED | SHOWN,
                       .script = 0};
    // The plain letter is found in its row too, so it gets the same group as its accented forms.
    // Unused places are 0 and match no code here, as these start after the space.
    for (const ZLV_GROUP_ROW& group : characters.groups)
      if (std::ranges::find(group, code) != group.end()) info.group = group[0];
    // Only the first character of a row offers others. An 'O' still has a record, but without an
    // offer of 'o'.
    const auto row = std::ranges::find(alike_rows, character, [](std::u16string_view alike) { return alike.front(); });
    if (row != alike_rows.end())
      for (const char16_t other : row->substr(1)) {
        const u8 other_code = code_of(page, other);
        if (other_code == 0 || !is_served(other)) continue;
        // The first look-alike that is served takes the single field, and further ones become
        // strings. For '-' that is '–' in the field and '—' as a string, while '_' is passed over.
        if (info.other == 0) {
          info.other = other_code;
          info.offers |= ZLV_CHAR_INFO::OFFERS_OTHER;
          continue;
        }
        // The index is taken before the string is added, so it points to the one that follows. It
        // is stored in a byte, which limits the table to 256 strings.
        info.variants.push_back({static_cast<u8>(characters.strings.size()), ZLV_CHAR_INFO::VARIANT::PLAIN});
        info.offers |= ZLV_CHAR_INFO::OFFERS_STRINGS;
        characters.strings.push_back(ZLV_TEXT(other_code));
      }
    characters.infos.push_back(std::move(info));
  }
  return characters;
}

}  // namespace zenk::train
