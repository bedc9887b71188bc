/*
 * Translates between candidates and the code numbers of two code sets, with one ligature table
 * serving both sets in both directions. The index that leads from characters back to class codes
 * is made by running char_code_to_choice over the class codes, so a change to the forward way
 * changes the look-up with it. The sisits functions do without that index and use tables of their
 * own.
 */
#include "Core/ocrclass/characters/character_codes.h"

#include <algorithm>
#include <array>

#include "Core/ocrclass/characters/character_classes.h"
#include "Core/ocrclass/characters/class_index.h"
#include "host/text/characters.h"
#include "thresholds/startup.h"

namespace zenk {
namespace {

constexpr u32 ASCII_END = 128;
constexpr u32 ENGINE_CODES_END = 593;  // what follows stands for Unicode
// A class code in this range is the character plus 0x4000: 0x4041 stands for 0x41, the letter A.
constexpr u32 OFFSET_UNICODE_FIRST = 0x4000, OFFSET_UNICODE_END = 0x5000;

// Letters that print as one shape. They stay letters in a candidate.
struct Ligature {
  u16 class_code;
  u16 sisits_code;  // 0 none
  std::u16string_view letters;
  // False keeps the pair apart in choice_text_in_codepage: a final i, j comes back as i with one
  // code left, not as 457.
  bool joined_again = true;  // on the way back to a class code
};
constexpr Ligature LIGATURES[] = {{226, 137, u"ff"},  {227, 134, u"fi"},      {228, 135, u"fl"},     {229, 0, u"ft"},
                                  {230, 144, u"ffi"}, {231, 136, u"ffl"},     {252, 0, u"il"},       {253, 0, u"li"},
                                  {254, 0, u"ll"},    {457, 0, u"ij", false}, {458, 0, u"IJ", false}};

// Characters of the sisits codes from 128 on; a space: no character, or a ligature.
constexpr std::u16string_view SISITS_CHARACTERS =
    u"^¨`´~˚    —·£æÆœ"
    u" ¢øØ0Œßñ«»¿agçÇÑ"
    u"âäàáãåª¡ÂÄÀÁÃÅ §"
    u"êëèé   °ÊËÈÉ   „"
    u"îïìí   ıÎÏÌÍ    "
    u"ôöòóõ º ÔÖÒÓÕ   "
    u"ûüùú    ÛÜÙÚ ®| "
    u"µÿ¤ý±²¼½¥ŸƒÝ    ";
constexpr u16 BULLET_CODE = u'•', SISITS_DOT = 139;

// Look-alikes between which sisits does not decide, from code 256 on.
constexpr u32 GROUPS_FIRST = 256;
constexpr std::u16string_view SISITS_GROUPS[] = {
    u"cC",   u"kK",  u"mM", u"pP",  u"sS",   u"uU", u"vV",   u"wW",  u"xX",  u"zZ",  u"sS5", u"oO0", u"Qa",  u"b6",
    u"9g",   u"ij;", u"l1", u"lI1", u"ij;",  u"9q", u".,`'", u"',",  u"lZ",  u"gB8", u"yY",  u"17",  u"-_",  u",'`",
    u"lI1/", u"sB8", u"J)", u"2zZ", u"gB8s", u"g8", u"a8",   u"sS$", u"l1]", u"l1[", u",'",  u"`",   u"oO0", u"Çç",
    u"i¿",   u"Bß",  u"6ó", u"n\"", u"i1",   u"Jj", u"s5",   u"7?",  u"G6",  u"Xx%", u"Il",  u":|",  u".\"", u"-_~"};
// Both tables are indexed directly by code, so a dropped or added entry would shift the codes
// after it. The sizes must come to 128 characters and 56 groups.
static_assert(SISITS_CHARACTERS.size() == GROUPS_FIRST - ASCII_END && std::size(SISITS_GROUPS) == 312 - GROUPS_FIRST);

void set_letters(CHOICE& choice, std::u16string_view letters) {
  std::array<u16, CHOICE::MAX_CODES> codes;
  std::ranges::copy(letters, codes.begin());
  choice_set_codes(choice, {codes.data(), letters.size()});
}

u16 unicode_of(u32 class_code) {
  if (class_code >= OFFSET_UNICODE_FIRST && class_code < OFFSET_UNICODE_END)
    return static_cast<u16>(class_code - OFFSET_UNICODE_FIRST);
  // Must come after the test for the offset range, whose codes lie above 593 too. A code that does
  // not fit into 16 bits is rejected instead of being cut off.
  if (class_code >= ENGINE_CODES_END) return class_code <= 0xFFFF ? static_cast<u16>(class_code) : u16{CODE_REJECT};
  u16 unicode = CODE_REJECT;
  ChrConvCP2UnicodeBuffer(ENGINE_CODE_PAGE, static_cast<u16>(class_code), unicode);
  return unicode;
}

void codepage_table_build(CLASSIND& index) {
  // Without room set aside first, set_at would refuse each class.
  index.reserve(CLASS_CODES);
  for (u16 code = 0; code < CLASS_CODES; ++code) {
    CHOICE choice;
    char_code_to_choice(code, choice);
    index.set_at(code, choice_codes(choice));
  }
}

struct CodepageIndex : CLASSIND {
  CodepageIndex() { codepage_table_build(*this); }
};
ProcessObject<CodepageIndex> codepage_index;

}  // namespace

void char_code_to_choice(u32 class_code, CHOICE& choice) {
  // Ligatures are tried first, as unicode_of can give back only a single character: 230 has to
  // become f, f, i.
  const auto* ligature = std::ranges::find(LIGATURES, class_code, &Ligature::class_code);
  if (ligature != std::end(LIGATURES))
    set_letters(choice, ligature->letters);
  else
    choice_set_code(choice, unicode_of(class_code));
}

void choice_for_code(CHOICE_LIST& list, u32 class_code, i32 score, int source) {
  CHOICE choice = choice_init(source, score, CODE_REJECT);
  char_code_to_choice(class_code, choice);
  choice_list_add(list, choice);
}

const CLASSIND& codepage_class_index() { return codepage_index.get(); }

CLASS_TEXT choice_text_in_codepage(const CHOICE& choice, int at, bool ligatures) {
  const std::span<const u16> codes = choice_codes(choice);
  if (at < 0 || at >= choice.count) return {};
  const std::span<const u16> rest = codes.subspan(static_cast<std::size_t>(at));
  // The whole remainder must match, so the letters f, f, i give 230 at position 0 and 227 at
  // position 1, while f, i, x is not joined at position 0.
  if (ligatures && rest.size() > 1)
    for (const Ligature& ligature : LIGATURES)
      if (ligature.joined_again && std::ranges::equal(rest, ligature.letters)) return {ligature.class_code, 0};

  const int left = static_cast<int>(rest.size()) - 1;
  if (rest[0] < ASCII_END) return {rest[0], left};
  const i32 class_code = codepage_class_index().find(rest.first(1));
  return {class_code < 0 ? u16{CODE_REJECT} : static_cast<u16>(class_code), left};
}

void sisits_code_to_choices(CHOICE_LIST& list, u32 code, i32 score, int source) {
  if (code >= GROUPS_FIRST) {
    // Codes from 312 on add nothing. 256 adds c and C, both with the same score and the tag 256.
    if (code - GROUPS_FIRST < std::size(SISITS_GROUPS))
      add_letter_choices(SISITS_GROUPS[code - GROUPS_FIRST], score, source, list, code);
    return;
  }
  if (code == 0) code = CODE_REJECT;
  CHOICE choice = choice_init(source, score, static_cast<u16>(code), code);
  if (code >= ASCII_END) {
    const char16_t character = SISITS_CHARACTERS[code - ASCII_END];
    // Ligatures have only a space in the character table, so they must be found here: 134 is place
    // 6, a space, but stands for f, i.
    const auto* ligature = std::ranges::find(LIGATURES, code, &Ligature::sisits_code);
    if (ligature != std::end(LIGATURES))
      set_letters(choice, ligature->letters);
    else
      choice_set_code(choice, character == u' ' ? u16{CODE_NULL} : character);
  }
  choice_list_add(list, choice);
}

u16 choice_to_sisits_code(const CHOICE& choice) {
  const std::span<const u16> codes = choice_codes(choice);
  if (codes.size() == 2) {
    for (const Ligature& ligature : LIGATURES)
      if (std::ranges::equal(codes, ligature.letters)) return ligature.sisits_code;
  }
  if (codes.size() != 1) return 0;
  // Settled before the search, because the table repeats some ASCII characters and uses the space
  // as filler: ^ returns 94, not 128.
  if (codes[0] < ASCII_END) return codes[0];
  // The table has the middle dot at 139, not the bullet, so a bullet sent this way comes back as a
  // middle dot.
  if (codes[0] == BULLET_CODE) return SISITS_DOT;
  const std::size_t place = SISITS_CHARACTERS.find(codes[0]);
  return place == SISITS_CHARACTERS.npos ? 0 : static_cast<u16>(ASCII_END + place);
}

void add_letter_choices(std::u16string_view letters, i32 score, int source, CHOICE_LIST& list, u32 tag) {
  for (const char16_t letter : letters) choice_list_add(list, choice_init(source, score, letter, tag));
}

}  // namespace zenk
