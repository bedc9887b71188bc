// Languages: their names, locales and letters, and the look-alikes between the Latin, Greek and Cyrillic alphabets.
#include <unicode/ures.h>
#include <unicode/uset.h>

#include <algorithm>
#include <array>
#include <mutex>
#include <string_view>

#include "host/text/characters.h"

namespace zenk {
namespace {

struct LanguageInfo {
  LANGUAGES language;
  const char* name;
  const char* locale;  // null: no letters of its own
};

constexpr LanguageInfo LANGUAGE_TABLE[] = {
    {LANG_ENGLISH, "English", "en"},
    {LANG_GERMAN, "German", "de"},
    {LANG_FRENCH, "French", "fr"},
    {LANG_DUTCH, "Dutch", "nl"},
    {LANG_NORWEGIAN, "Norwegian", "nb"},
    {LANG_SWEDISH, "Swedish", "sv"},
    {LANG_FINNISH, "Finnish", "fi"},
    {LANG_DANISH, "Danish", "da"},
    {LANG_ICELANDIC, "Icelandic", "is"},
    {LANG_PORTUGUESE, "Portuguese", "pt"},
    {LANG_SPANISH, "Spanish", "es"},
    {LANG_CATALAN, "Catalan", "ca"},
    {LANG_GALICIAN, "Galician", "gl"},
    {LANG_ITALIAN, "Italian", "it"},
    {LANG_GREEK, "Greek", "el"},
    {LANG_POLISH, "Polish", "pl"},
    {LANG_CZECH, "Czech", "cs"},
    {LANG_SLOVAK, "Slovak", "sk"},
    {LANG_HUNGARIAN, "Hungarian", "hu"},
    {LANG_SLOVENIAN, "Slovenian", "sl"},
    {LANG_CROATIAN, "Croatian", "hr"},
    {LANG_ROMANIAN, "Romanian", "ro"},
    {LANG_ALBANIAN, "Albanian", "sq"},
    {LANG_TURKISH, "Turkish", "tr"},
    {LANG_ESTONIAN, "Estonian", "et"},
    {LANG_LATVIAN, "Latvian", "lv"},
    {LANG_LITHUANIAN, "Lithuanian", "lt"},
    {LANG_BULGARIAN, "Bulgarian", "bg"},
    {LANG_MACEDONIAN, "Macedonian", "mk"},
    {LANG_SERBIAN, "Serbian", "sr"},
    {LANG_BELARUSIAN, "Belarusian", "be"},
    {LANG_UKRAINIAN, "Ukrainian", "uk"},
    {LANG_RUSSIAN, "Russian", "ru"},
    {LANG_BRAZILIAN, "Brazilian", "pt_BR"},
    {LANG_NO_RECOGNITION, "No recognition", nullptr},
    {LANG_VIETNAMESE, "Vietnamese", "vi"},
};

const LanguageInfo* find_language(int language) {
  const auto found = std::find_if(std::begin(LANGUAGE_TABLE), std::end(LANGUAGE_TABLE),
                                  [&](const LanguageInfo& info) { return info.language == language; });
  return found == std::end(LANGUAGE_TABLE) ? nullptr : found;
}

// The alphabet of a language, read from ICU at its first use.
class Alphabet {
 public:
  ~Alphabet() { uset_close(letters_); }
  bool contains(u16 unicode, const char* locale) {
    std::call_once(read_, [&] { read(locale); });
    return letters_ && uset_contains(letters_, unicode);
  }

 private:
  // ICU's function for this stands in a library of 3 MB that nothing else here needs: starting it takes longer.
  void read(const char* locale) {
    UErrorCode error = U_ZERO_ERROR;
    UResourceBundle* data = ures_open(nullptr, locale, &error);
    i32 length = 0;
    const char16_t* pattern = ures_getStringByKey(data, "ExemplarCharacters", &length, &error);
    letters_ = uset_openPatternOptions(pattern, length, USET_IGNORE_SPACE | USET_ADD_CASE_MAPPINGS, &error);
    ures_close(data);
    if (letters_) uset_freeze(letters_);
  }

  std::once_flag read_;
  USet* letters_ = nullptr;
};

// Latin letters and what looks like them, in turn.
constexpr std::u16string_view GREEK_LOOK_ALIKES = u"AΑBΒEΕZΖHΗIΙKΚMΜNΝOΟPΡTΤYΥXΧaαiιkκoοpρuυvνwωxχ";
constexpr std::u16string_view CYRILLIC_LOOK_ALIKES = u"AАBВEЕHНIІJЈKКMМOОPРCСSЅTТYУXХaаcсeеiіjјoоpрsѕxхyу";

// `pairs` read from one side to the other: from = 0 replaces the first of a pair, from = 1 the second. 0: not listed.
char16_t counterpart(std::u16string_view pairs, char16_t code, size_t from = 0) {
  for (size_t i = 0; i + 1 < pairs.size(); i += 2)
    if (pairs[i + from] == code) return pairs[i + 1 - from];
  return 0;
}

}  // namespace

const char* ChrGetLanguageInfo(int language) {
  const LanguageInfo* info = find_language(language);
  return info ? info->name : nullptr;
}

const char* ChrGetLanguageLocale(int language) {
  const LanguageInfo* info = find_language(language);
  return info ? info->locale : nullptr;
}

bool ChrIsLetterOfLanguage(int language, u16 unicode) {
  static std::array<Alphabet, std::size(LANGUAGE_TABLE)> alphabets;
  const LanguageInfo* info = find_language(language);
  return info && info->locale && alphabets[info - LANGUAGE_TABLE].contains(unicode, info->locale);
}

u16 ChrPageModify2Language(const CPage*, int language, int, u16 internal, const char16_t* pairs) {
  const char16_t code = qI2U(internal);
  char16_t replacement = 0;
  if (pairs) {
    replacement = counterpart(pairs, code);
  } else if (language == LANG_GREEK || (language >= LANG_BULGARIAN && language <= LANG_RUSSIAN)) {
    replacement = counterpart(language == LANG_GREEK ? GREEK_LOOK_ALIKES : CYRILLIC_LOOK_ALIKES, code);
    if (replacement && !ChrIsLetterOfLanguage(language, replacement)) replacement = 0;
  } else if (language >= 0) {
    replacement = counterpart(GREEK_LOOK_ALIKES, code, 1);
    if (!replacement) replacement = counterpart(CYRILLIC_LOOK_ALIKES, code, 1);
  }
  return replacement ? U2I(replacement) : internal;
}

}  // namespace zenk
