// Characters: Unicode classes and case, internal codes, code pages, languages and the vertical shape of letters.
#pragma once

#include "host/base/types.h"

namespace zenk {

class CPage;

// --- Unicode, for the whole basic plane; table look-ups, since they run for every candidate ---
bool ChrUIsAlpha(u16 code);
bool ChrUIsDigit(u16 code);
bool ChrUIsAlNum(u16 code);
bool ChrUIsLower(u16 code);
bool ChrUIsUpper(u16 code);
bool ChrUIsPunct(u16 code);
bool ChrUIsMisc(u16 code);  // neither letter, digit nor punctuation, but a sign
// Unchanged without a counterpart of one code.
u16 ChrUConv2Lower(u16 code);
u16 ChrUConv2Upper(u16 code);

// --- Internal codes: the low byte is the base letter, the high byte its accent mark ---
// The accent is a sign of its own, as ' for the acute and : for the diaeresis, or a space when there is none. Letters
// that are no accented ASCII letter get a low byte from 0x80 on.
u16 U2I(u16 unicode);
u16 qI2U(u16 internal);  // the inverse
bool ChrIsLower(u16 internal);
bool ChrIsUpper(u16 internal);
bool ChrIsDigit(u16 internal);

// --- Code pages. True: converted; on false the output is untouched ---
inline constexpr int ENGINE_CODE_PAGE = 21;  // the engine's class codes, 16 bits wide
bool ChrConvCP2Unicode(int page, u8 byte, u16& out);
bool ChrConvUnicode2CP(int page, u16 code, u8& out);
bool ChrConvCP2UnicodeBuffer(int page, u16 class_code, u16& out);
bool ChrConvUnicode2CPBuffer(u16 code, int page, u16& class_code);

// --- Languages ---
enum LANGUAGES : i32 {
  LANG_ALL = -2,
  LANG_NONE = -1,
  LANG_ENGLISH = 0,
  LANG_GERMAN = 1,
  LANG_FRENCH = 2,
  LANG_DUTCH = 3,
  LANG_NORWEGIAN = 4,
  LANG_SWEDISH = 5,
  LANG_FINNISH = 6,
  LANG_DANISH = 7,
  LANG_ICELANDIC = 8,
  LANG_PORTUGUESE = 9,
  LANG_SPANISH = 10,
  LANG_CATALAN = 11,
  LANG_GALICIAN = 12,
  LANG_ITALIAN = 13,
  LANG_GREEK = 15,
  LANG_POLISH = 16,
  LANG_CZECH = 17,
  LANG_SLOVAK = 18,
  LANG_HUNGARIAN = 19,
  LANG_SLOVENIAN = 20,
  LANG_CROATIAN = 21,
  LANG_ROMANIAN = 22,
  LANG_ALBANIAN = 23,
  LANG_TURKISH = 24,
  LANG_ESTONIAN = 25,
  LANG_LATVIAN = 26,
  LANG_LITHUANIAN = 27,
  LANG_BULGARIAN = 30,
  LANG_MACEDONIAN = 31,
  LANG_SERBIAN = 33,
  LANG_BELARUSIAN = 34,
  LANG_UKRAINIAN = 35,
  LANG_RUSSIAN = 36,
  LANG_BRAZILIAN = 45,
  LANG_NO_RECOGNITION = 124,
  LANG_VIETNAMESE = 126,
};
const char* ChrGetLanguageInfo(int language);  // its name, or null
// True for a letter of the language, whatever its case.
bool ChrIsLetterOfLanguage(int language, u16 unicode);

// The replacement of a letter by the look-alike that its language uses. With `pairs` (a string of characters, from and
// to in turn) only what it lists changes. Else Greek and Cyrillic languages take the look-alike of their alphabet, and
// every other language the Latin look-alike of a Greek or Cyrillic letter. What has none stays.
u16 ChrPageModify2Language(const CPage* page, int language, int mode, u16 internal, const char16_t* pairs = nullptr);

// --- Vertical shape ---
// Widens the ranges in which a letter's top and bottom edges may lie, each by `tol`: T is the cap line, X the top of
// the small letters, B the baseline, D the bottom of descenders.
void ChrUFindValidSublines(u16 unicode, int T, int X, int B, int D, int tol, int& top_lo, int& top_hi, int& bot_lo,
                           int& bot_hi);

}  // namespace zenk
