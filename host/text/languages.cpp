// The rows of all languages, their letters, and the look-alikes between the Latin, Greek and Cyrillic alphabets.
#include "host/text/languages.h"

#include <unicode/ures.h>
#include <unicode/uset.h>

#include <algorithm>
#include <array>
#include <mutex>
#include <string_view>

#include "host/text/letter_shapes.h"

namespace zenk {
namespace {

using enum LANGUAGE::GROUP;
using enum LANGUAGE::TRAIT;

// Rows may stand in any order, since PLACES finds them by number, but each number must be unique
// and lie between 0 and 127. A field that a row leaves out keeps its default from LANGUAGE:
// Portuguese names no csel_set and so gets 12. The designators have to follow the order of the
// fields there, or the table does not compile. ChrIsLetterOfLanguage also uses the position of a
// row in this array as an index, so the rows have to stay together in one table.
constexpr LANGUAGE ROWS[] = {
    {.number = LANG_ENGLISH,
     .name = "English",
     .locale = "en",
     .more_letters = u"éèêöüäáàâóíñçøåôúï",
     .traits = SAYS_I | POSSESSIVE_S | ORDINAL_ST | WORD_ILL | FEW_ENDINGS | CLEAR_TO_CSEL | OWN_ACCENTS | PLAIN_LISTS |
               DECIMAL_POINT,
     .word_list = "american-english",
     .word_letters = u"aI",
     .other_list = "british-english",
     .counts = "en_US",
     .common_words = u"the of and in to was is for as on with by that from at his an he were are it be or has also had "
                     u"not who but its one have this",
     .misread_words = u"tho",
     .elisions = "anti-\nco-\nex-\ninter-\nmulti-\nneo-\nnon-\npre-\npro-\npseudo-\nquasi-\nre-\nself-\nsemi-\nsub-"
                 "\nultra-\nvice-",
     .csel_set = 0,
     .zlv = 1,
     .zlv_file = "english.lng"},
    {.number = LANG_GERMAN,
     .name = "German",
     .locale = "de",
     .traits = COMPOUNDS | CAPITAL_NOUNS | UMLAUTS_AS_TWO | SMALL_DOTS | FEW_ENDINGS | LOW_FIRST_QUOTES | CLEAR_TO_CSEL,
     .word_list = "ngerman",
     .counts = "de_DE",
     .common_words = u"der und die in von den des im mit er ist dem das als zu ein auf eine sich für war an auch aus "
                     u"nach bis bei am zum sie sind wird es oder zur um dass wie vor",
     .csel_set = 2,
     .zlv = 2,
     .zlv_file = "german.lng"},
    {.number = LANG_FRENCH,
     .name = "French",
     .locale = "fr",
     .more_letters = u"äñö",
     .traits = ARTICLE_IL | SPACED_MARKS | CLEAR_TO_CSEL | OWN_ACCENTS | RAISED_ENDINGS,
     .word_list = "french",
     .word_letters = u"aàyô",
     .counts = "fr_FR",
     .counts_fill_list = true,
     .common_words = u"de la le et en des du les est un dans une par au pour qui il que sur son avec se plus sont ou "
                     u"sa aux ce ses pas ne deux mais fait",
     .misread_words = u"do ost quo",
     .elisions = "c'\nd'\nj'\njusqu'\nl'\nlorsqu'\nm'\nn'\npuisqu'\nqu'\nquoiqu'\ns'\nt'",
     .csel_set = 1,
     .zlv = 3,
     .zlv_file = "french.lng"},
    {.number = LANG_SPANISH,
     .name = "Spanish",
     .locale = "es",
     .more_letters = u"ªº",
     .traits = INVERTED_MARKS | CLEAR_TO_CSEL,
     .word_list = "spanish",
     .word_letters = u"aeouy",
     .counts = "es_ES",
     .counts_fill_list = true,
     .spelling = "es_ES",
     .common_words = u"de la en el que del los se por un con una las su es como para al fue no sus lo",
     .misread_words = u"do",
     .csel_set = 4,
     .zlv = 4,
     .zlv_file = "spanish.lng"},
    {.number = LANG_ITALIAN,
     .name = "Italian",
     .locale = "it",
     .more_letters = u"ªº",
     .traits = ARTICLE_IL | ENDS_IN_A_OR_O | ACCENTED_I,
     .word_list = "italian",
     .word_letters = u"aeèio",
     .counts = "it_IT",
     .counts_fill_list = true,
     .common_words = u"di il la in del che un per con una nel da si al le dei alla come non più dal sono ha fu ad ed "
                     u"gli sua suo ma era cui tra lo",
     .elisions = "all'\nbell'\nc'\ncom'\nd'\ndall'\ndell'\ndov'\nl'\nm'\nn'\nnell'\nnient'\nquell'\nquest'\ns'\nsull'"
                 "\nt'\ntutt'\nun'\nv'",
     .csel_set = 5,
     .zlv = 5,
     .zlv_file = "italian.lng"},
    {.number = LANG_DUTCH,
     .name = "Dutch",
     .locale = "nl",
     .traits = CLEAR_TO_CSEL,
     .word_list = "dutch",
     .word_letters = u"u",
     .counts = "nl_NL",
     .common_words = u"de van in het een en is voor door op uit zijn met werd te die hij was aan dat als tot ook bij "
                     u"naar om of niet er deze maar ze zich",
     .misread_words = u"do",
     .csel_set = 6,
     .zlv = 6,
     .zlv_file = "dutch.lng"},
    {.number = LANG_SWEDISH,
     .name = "Swedish",
     .locale = "sv",
     .traits = CLEAR_TO_CSEL,
     .word_list = "swedish",
     .word_letters = u"iåö",
     .counts = "sv_SE",
     .counts_fill_list = true,
     .common_words = u"och av en som är att på till med den för var ett har de det från han vid om sig men även inte "
                     u"sin över där kan man",
     .csel_set = 8,
     .zlv = 7,
     .zlv_file = "swedish.lng"},
    {.number = LANG_NORWEGIAN,
     .name = "Norwegian",
     .locale = "nb",
     .traits = CLEAR_TO_CSEL,
     .word_list = "bokmaal",
     .word_letters = u"iåø",
     .csel_set = 9,
     .zlv = 8,
     .zlv_file = "norsk.lng"},
    {.number = LANG_FINNISH,
     .name = "Finnish",
     .locale = "fi",
     .traits = CLEAR_TO_CSEL,
     .csel_set = 13,
     .zlv = 9,
     .zlv_file = "finnish.lng"},
    {.number = LANG_DANISH,
     .name = "Danish",
     .locale = "da",
     .traits = CLEAR_TO_CSEL,
     .word_list = "danish",
     .word_letters = u"iåø",
     .counts = "da_DK",
     .common_words = u"og af en er til at som den på med for var der det de et han fra har ved om ikke sig men sin kan "
                     u"over hans da man",
     .csel_set = 10,
     .zlv = 10,
     .zlv_file = "danish.lng"},
    {.number = LANG_PORTUGUESE,
     .name = "Portuguese",
     .locale = "pt",
     .more_letters = u"ªº",
     .traits = ACCENTED_I | CLEAR_TO_CSEL,
     .word_list = "portuguese",
     .word_letters = u"aàeéo",
     .counts = "pt_PT",
     .common_words = u"de do da em que uma um com no para na por foi os como dos se as ao sua mais seu das não ou pela "
                     u"pelo ser são",
     .zlv = 11,
     .zlv_file = "port.lng"},
    {.number = LANG_BRAZILIAN,
     .name = "Brazilian",
     .locale = "pt_BR",
     .more_letters = u"ªº",
     .word_list = "brazilian",
     .word_letters = u"aàeéo",
     .common_words = u"de do da em que uma um com no para na por foi os como dos se as ao sua mais seu das não ou pela "
                     u"pelo ser são",
     .csel_set = 15,
     .zlv = 11,
     .zlv_file = "port.lng"},
    {.number = LANG_CATALAN,
     .name = "Catalan",
     .locale = "ca",
     .more_letters = u"ªº",
     .traits = CLEAR_TO_CSEL,
     .word_list = "catalan",
     .word_letters = u"aeio",
     .elisions = "d'\nl'\nm'\nn'\ns'\nt'",
     .zlv = 37},
    {.number = LANG_GALICIAN,
     .name = "Galician",
     .locale = "gl",
     .more_letters = u"ªº",
     .traits = INVERTED_MARKS | CLEAR_TO_CSEL,
     .word_list = "galician-minimos",
     .word_letters = u"aeoáéó",
     .zlv = 61},
    {.number = LANG_ICELANDIC,
     .name = "Icelandic",
     .locale = "is",
     .word_letters = u"áóí",
     .spelling = "is_IS",
     .csel_set = 10,
     .zlv = 64},
    {.number = LANG_VIETNAMESE,
     .name = "Vietnamese",
     .locale = "vi",
     .traits = OWN_ACCENTS,
     .word_letters = u"aàáảạâăeèéêơôoòóọòởờốồổộiìíịùúủụưừứửựyýỳỷỵ",
     .spelling = "vi_VN",
     .zlv = 31},

    {.number = LANG_POLISH,
     .name = "Polish",
     .locale = "pl",
     .group = CENTRAL,
     .word_list = "polish",
     .word_letters = u"aiouwz",
     .counts = "pl_PL",
     .common_words = u"na się do od oraz nie to po był jako jego że pod tym za dla są ze jak lub",
     .zlv = 32,
     .zlv_file = "polish.lng"},
    {.number = LANG_CZECH,
     .name = "Czech",
     .locale = "cs",
     .group = CENTRAL,
     .word_letters = u"aikosuvz",
     .spelling = "cs_CZ",
     .zlv = 33,
     .zlv_file = "czech.lng"},
    {.number = LANG_HUNGARIAN,
     .name = "Hungarian",
     .locale = "hu",
     .group = CENTRAL,
     .traits = LOOSE_ACCENTS,
     .word_letters = u"aáeéiíoóöőuúüűs",
     .spelling = "hu_HU",
     .zlv = 34,
     .zlv_file = "hungar.lng"},
    {.number = LANG_ROMANIAN,
     .name = "Romanian",
     .locale = "ro",
     .group = CENTRAL,
     .word_letters = u"aeio",
     .counts = "ro_RO",
     .counts_fill_list = true,
     .spelling = "ro_RO",
     .common_words = u"de în și din la este cu care un pe al mai se au să lui că nu sau sunt ce prin ale fi iar",
     .misread_words = u"do",
     .zlv = 40},
    {.number = LANG_ALBANIAN,
     .name = "Albanian",
     .locale = "sq",
     .group = CENTRAL,
     .word_letters = u"eëi",
     .spelling = "sq_AL",
     .csel_set = 1,
     .zlv = 51},
    {.number = LANG_CROATIAN,
     .name = "Croatian",
     .locale = "hr",
     .group = CENTRAL,
     .word_letters = u"aikosu",
     .spelling = "hr_HR",
     .zlv = 56},
    {.number = LANG_SLOVAK,
     .name = "Slovak",
     .locale = "sk",
     .group = CENTRAL,
     .word_letters = u"aáikosuvzy",
     .spelling = "sk_SK",
     .zlv = 76},
    {.number = LANG_SLOVENIAN,
     .name = "Slovenian",
     .locale = "sl",
     .more_letters = u"ćđ",
     .group = CENTRAL,
     .word_letters = u"aiksvzho",
     .spelling = "sl_SI",
     .zlv = 77},
    {.number = LANG_TURKISH,
     .name = "Turkish",
     .locale = "tr",
     .more_letters = u"û",
     .group = TURKISH,
     .word_letters = u"o",
     .counts = "tr_TR",
     .counts_fill_list = true,
     .spelling = "tr_TR",
     .zlv = 35,
     .zlv_file = "turkish.lng"},
    {.number = LANG_GREEK,
     .name = "Greek",
     .locale = "el",
     .group = GREEK,
     .word_letters = u"ηήοό",
     .counts = "el_GR",
     .counts_fill_list = true,
     .spelling = "el_GR",
     .zlv = 36,
     .zlv_file = "greek.lng"},

    {.number = LANG_ESTONIAN, .name = "Estonian", .locale = "et", .group = BALTIC, .spelling = "et_EE", .zlv = 49},
    {.number = LANG_LATVIAN, .name = "Latvian", .locale = "lv", .group = BALTIC, .spelling = "lv_LV", .zlv = 68},
    {.number = LANG_LITHUANIAN,
     .name = "Lithuanian",
     .locale = "lt",
     .group = BALTIC,
     .word_letters = u"įoiaeų",
     .spelling = "lt_LT",
     .zlv = 69},

    {.number = LANG_RUSSIAN,
     .name = "Russian",
     .locale = "ru",
     .group = CYRILLIC,
     .word_letters = u"авикосуя",
     .counts = "ru_RU",
     .counts_fill_list = true,
     .spelling = "ru_RU",
     .csel_set = 0,
     .zlv = 13,
     .zlv_file = "russian.lng"},
    {.number = LANG_UKRAINIAN,
     .name = "Ukrainian",
     .locale = "uk",
     .group = CYRILLIC,
     .word_list = "ukrainian",
     .word_letters = u"авезийоуєія",
     .csel_set = 0,
     .zlv = 38},
    {.number = LANG_BELARUSIAN,
     .name = "Belarusian",
     .locale = "be",
     .group = CYRILLIC,
     .word_letters = u"аеёійоуўыэюяз",
     .spelling = "be_BY",
     .csel_set = 0,
     .zlv = 39},
    {.number = LANG_SERBIAN,
     .name = "Serbian",
     .locale = "sr",
     .group = CYRILLIC,
     .word_letters = u"аиокусју",
     .spelling = "sr_RS",
     .csel_set = 0,
     .zlv = 55},
    {.number = LANG_MACEDONIAN,
     .name = "Macedonian",
     .locale = "mk",
     .more_letters = u"ѐѝ",
     .group = CYRILLIC,
     .word_letters = u"аевиосѝ",
     .automaton = "apertium-mkd-eng/mkd-eng.automorf.bin",
     .csel_set = 0,
     .zlv = 71},
    {.number = LANG_BULGARIAN,
     .name = "Bulgarian",
     .locale = "bg",
     .more_letters = u"ѝ",
     .group = CYRILLIC,
     .word_list = "bulgarian",
     .word_letters = u"аевиосуя",
     .counts = "bg_BG",
     .csel_set = 0,
     .zlv = 74},

    {.number = LANG_NO_RECOGNITION, .name = "No recognition", .csel_set = 0},

    // Numbers that hosts may set. Nothing is known of these languages but what classifiers make of them.
    {.number = 39, .csel_set = 6, .zlv = 50},
    {.number = 40, .zlv = 52},
    {.number = 41, .csel_set = 4, .zlv = 53},
    {.number = 44, .zlv = 54},
    {.number = 52, .csel_set = 0, .zlv = 57},
    {.number = 55, .zlv = 59},
    {.number = 56, .csel_set = 0, .zlv = 60},
    {.number = 57, .csel_set = 0, .zlv = 60},
    {.number = 51, .zlv = 62},
    {.number = 63, .zlv = 65},
    {.number = 71, .csel_set = 0, .zlv = 67},
    {.number = 75, .zlv = 72},
    {.number = 87, .csel_set = 0, .zlv = 73},
    {.number = 105, .zlv = 78},
    {.number = 108, .zlv = 79},
    {.number = 113, .csel_set = 0, .zlv = 81},
    {.number = 54, .zlv = 82},
    {.number = 118, .zlv = 83},
    {.number = 114, .group = CENTRAL, .zlv = 70},
    {.number = 70, .group = TURKISH, .zlv = 66},
    {.number = 61, .group = BALTIC, .csel_set = 0, .zlv = 63},
    {.number = 32, .group = CYRILLIC, .csel_set = 0},
    {.number = 91, .csel_set = 0},
    {.number = 119, .csel_set = 0},
    {.number = 120, .csel_set = 0},
    {.number = 121, .csel_set = 0},
    {.number = 122, .csel_set = 0},
    {.number = 123, .csel_set = 0},
    {.number = 125, .csel_set = 0},
    {.number = 73, .csel_set = 1},
    {.number = 88, .csel_set = 1},
    {.number = 28, .csel_set = 4},
    {.number = 49, .csel_set = 5},
    {.number = 98, .csel_set = 9},
    {.number = 99, .csel_set = 9},
    {.number = 100, .csel_set = 9},
    {.number = 101, .csel_set = 9},
    {.number = 37, .group = CYRILLIC},
    {.number = 38, .group = CYRILLIC},
};

// Built from the defaults alone: name and locale are null, the traits are 0 and the group is
// WESTERN. It lies outside ROWS, so its address must not be turned into an index of that array;
// its null locale makes ChrIsLetterOfLanguage return before that happens.
constexpr LANGUAGE NO_LANGUAGE_ROW;

// The row of each number, from 1 on; 0: none.
constexpr auto PLACES = [] {
  // Starts with zeros, so a number that no row claims stays 0. The size bounds the numbers: a
  // negative one, or one from 128 on, would index outside the array, which is an error at compile
  // time because PLACES is a constant.
  std::array<u8, 128> places{};
  // The place goes up before it is stored, so English, the first row, gets 1 and 0 stays free for
  // "none". A u8 can count up to 255 rows.
  for (u8 place = 0; const LANGUAGE& language : ROWS) {
    u8& of_number = places[static_cast<std::size_t>(language.number)];
    // The lambda runs while compiling, where reaching a throw is an error: a second row with the
    // same number stops the build instead of quietly taking the place of the first.
    if (of_number) throw "two rows of one number";
    of_number = ++place;
  }
  return places;
}();

// The alphabet of a language, read from ICU at its first use.
class Alphabet {
 public:
  // The set belongs to this object alone. The once_flag keeps an Alphabet from being copied, so no
  // two destructors close the same set.
  ~Alphabet() { uset_close(letters_); }
  // The locale counts only in the first call; later ones look in the set which that call has made.
  // An Alphabet must therefore be asked about one language only. Threads that arrive while the
  // first is still reading wait in call_once.
  bool contains(u16 unicode, const char* locale) {
    std::call_once(read_, [&] { read(locale); });
    // After a failed read, letters_ is null and no character is found. As read returns normally in
    // that case too, call_once does not try again.
    return letters_ && uset_contains(letters_, unicode);
  }

 private:
  // ICU's function for this stands in a library of 3 MB that nothing else here needs: starting it takes longer.
  void read(const char* locale) {
    // One error code passes through all the calls: an ICU function that finds a failure in it does
    // nothing, so a failed ures_open leads to a null set without checks in between. A warning, as
    // when the data of a parent locale is used, is no failure.
    UErrorCode error = U_ZERO_ERROR;
    UResourceBundle* data = ures_open(nullptr, locale, &error);
    i32 length = 0;
    const char16_t* pattern = ures_getStringByKey(data, "ExemplarCharacters", &length, &error);
    // The pattern is a set in brackets, with spaces between the letters that USET_IGNORE_SPACE
    // skips. It names small letters; the case mappings add their capitals, so that contains can be
    // asked about either.
    letters_ = uset_openPatternOptions(pattern, length, USET_IGNORE_SPACE | USET_ADD_CASE_MAPPINGS, &error);
    // Closed only now, because pattern points into the data of the bundle and has to stay readable
    // until the set is built.
    ures_close(data);
    // A frozen set cannot change any more, and ICU lets several threads look in it at once. That
    // is needed here, as contains takes no lock for the lookup.
    if (letters_) uset_freeze(letters_);
  }

  std::once_flag read_;
  USet* letters_ = nullptr;
};

// Latin letters and what looks like them, in turn.
constexpr std::u16string_view GREEK_LOOK_ALIKES = u"AΑBΒEΕZΖHΗIΙKΚMΜNΝOΟPΡTΤYΥXΧÏΪŸΫaαiιiίkκoοpρuυvνwωxχóό";
// The pairs cover several alphabets together: і is a letter of Ukrainian, ј one of Serbian, and
// Russian has neither. A hit in this list therefore still has to be checked against the language
// of the page. Each pair is two UTF-16 units, the Latin one first; a single character too many
// would shift all the pairs behind it.
constexpr std::u16string_view CYRILLIC_LOOK_ALIKES = u"AАBВEЕHНIІJЈKКMМOОPРCСSЅTТYУXХËЁÏЇaаcсeеiіjјoоpрsѕxхyуëёïї";
// Of these the ones that are not merely alike: Y has other arms than У, and most small Greek letters are rounder.
constexpr std::u16string_view TWINS =
    u"AΑBΒEΕZΖHΗIΙKΚMΜNΝOΟPΡTΤYΥXΧÏΪŸΫoοóόAАBВEЕHНIІJЈKКMМOОPРCСSЅTТXХËЁÏЇaаcсeеiіjјoоpрsѕxхyуëёïї";

// `pairs` read from one side to the other: from = 0 replaces the first of a pair, from = 1 the second. 0: not listed.
char16_t counterpart(std::u16string_view pairs, char16_t code, size_t from = 0) {
  // The first pair that matches wins, so the order of the list matters where a letter stands in it
  // twice. GREEK_LOOK_ALIKES has i before both ι and ί: with from = 0, i becomes ι, while with
  // from = 1 both Greek letters become i. A last character without a partner is left out, and an
  // empty list finds nothing.
  for (size_t i = 0; i + 1 < pairs.size(); i += 2)
    if (pairs[i + from] == code) return pairs[i + 1 - from];
  return 0;
}

// Small letters of names from Western Europe, as other countries print them.
constexpr std::u16string_view LETTERS_OF_NAMES = u"àáâãäåçèéêëíîïñòóôõöøúü";

// Decides whether LETTERS_OF_NAMES count as letters of the language. German takes õ this way,
// though its own alphabet lacks it. English has OWN_ACCENTS, so only ICU's letters and its
// more_letters count, and õ is in neither.
bool prints_foreign_names(const LANGUAGE& row) {
  return row.group != GREEK && row.group != CYRILLIC && !row.has(OWN_ACCENTS);
}

}  // namespace

// Includes the rows that are only a number, whose name and locale are null, and
// LANG_NO_RECOGNITION, which has a name but no locale. Callers have to check these fields before
// they use them. The span stays good as long as the program runs.
std::span<const LANGUAGE> all_languages() { return ROWS; }

// Goes by TWINS and not by the longer lists: Greek Υ gives Y, but Cyrillic У comes back unchanged,
// as does α.
char16_t latin_twin(char16_t character) {
  constexpr char16_t FIRST_GREEK = 0x370;
  // The second letter of each pair in TWINS lies above 0x370, so smaller characters, the Latin
  // letters among them, can skip the search without a change in the result.
  const char16_t twin = character < FIRST_GREEK ? u'\0' : counterpart(TWINS, character, 1);
  return twin ? twin : character;
}

const LANGUAGE& language_row(i32 number) {
  // The signed size keeps the comparison signed, so a negative number fails the first test and
  // does not turn into a huge index. Place 0 stands for no row; place 1 is ROWS[0], hence the - 1
  // below.
  const std::size_t place = number >= 0 && number < std::ssize(PLACES) ? PLACES[static_cast<std::size_t>(number)] : 0;
  return place ? ROWS[place - 1] : NO_LANGUAGE_ROW;
}

// Null for a number without a row and for rows that give no name.
const char* ChrGetLanguageInfo(int language) { return language_row(language).name; }

// A character passes if it is in ICU's alphabet, in the row's more_letters, or among the letters
// of foreign names where the language prints those. The first question about a language loads its
// alphabet, and later ones reuse it.
bool ChrIsLetterOfLanguage(int language, u16 unicode) {
  // One for each row, at the same index. Those of languages that nobody asks about stay unread.
  static std::array<Alphabet, std::size(ROWS)> alphabets;
  const LANGUAGE& row = language_row(language);
  // Has to come before the index is computed: NO_LANGUAGE_ROW is no element of ROWS, and only this
  // test keeps it out.
  if (!row.locale) return false;
  const u16 small = ChrUConv2Lower(unicode);
  // ICU's set has both cases and gets the character as it is; the two other lists hold small
  // letters only and need the lowered one.
  return alphabets[static_cast<std::size_t>(&row - ROWS)].contains(unicode, row.locale) ||
         is_one_of(small, row.more_letters) || (prints_foreign_names(row) && is_one_of(small, LETTERS_OF_NAMES));
}

// Swaps a character for its look-alike in the alphabet of the page, for letters that were read in
// the wrong one. The work is done in Unicode, while the argument and the result are internal
// codes. The page and the second number have no influence.
u16 ChrPageModify2Language(const CPage*, int language, int, u16 internal, const char16_t* pairs) {
  const char16_t code = qI2U(internal);
  const LANGUAGE::GROUP group = language_row(language).group;
  char16_t replacement = 0;
  if (pairs) {
    // Pairs of the caller take precedence over the language, and their result is not checked
    // against its alphabet. They are laid out like the lists above, first what is replaced and
    // then its replacement, and end with a zero.
    replacement = counterpart(pairs, code);
  } else if (group == GREEK || group == CYRILLIC) {
    replacement = counterpart(group == GREEK ? GREEK_LOOK_ALIKES : CYRILLIC_LOOK_ALIKES, code);
    // Without this a Russian page would turn i into і, which is not in its alphabet. Here the i
    // stays as it was read.
    if (replacement && !ChrIsLetterOfLanguage(language, replacement)) replacement = 0;
  } else if (language >= 0) {
    // The way back to Latin, for any other number from 0 on, even one without a row, since that
    // counts as WESTERN. It uses the full lists, so α becomes a and У becomes Y, which latin_twin
    // leaves alone. A negative number changes nothing.
    replacement = counterpart(GREEK_LOOK_ALIKES, code, 1);
    if (!replacement) replacement = counterpart(CYRILLIC_LOOK_ALIKES, code, 1);
  }
  // Without a replacement the caller gets its own code back, not one that went to Unicode and
  // back.
  return replacement ? U2I(replacement) : internal;
}

}  // namespace zenk
