// How likely a character is after the two before it, by classes of characters.
//
// "vtdata.bin" in the data folder holds the scores, as logarithms of probabilities; it is read once. The reader and the
// writer of the file stand in one source, so that they cannot drift apart.
#pragma once

#include <array>
#include <string_view>
#include <vector>

#include "Core/ocrclass/characters/character_metrics.h"
#include "host/base/types.h"

namespace zenk {

class BIT_SERIAL;

// Scores are kept in tenths of the unit of all confidences: 8192 log10 p, truncated.
inline constexpr i16 NO_TRIGRAM = -30000;

// Scores over the W classes of one alphabet (CHAR_METRIC). Each array has the later classes behind the earlier ones.
struct TRIGRAM_TREE {
  std::vector<i16> single, pair, triple;  // of a character, of the second after the first, of the third after these

  bool operator==(const TRIGRAM_TREE&) const = default;
};
// How likely a word ends after two characters.
using ENDING_TABLE = std::vector<i16>;

struct TRIGRAM_SCORES {
  enum ALPHABET : int { COARSE, LETTER, FINE, PART };
  static constexpr std::array<int, 4> CLASSES = {25, 67, 35, 4};
  static constexpr int LANGUAGES = 127;

  std::array<TRIGRAM_TREE, 3> trees;                           // by alphabet, but for PART
  std::array<std::array<ENDING_TABLE, 4>, LANGUAGES> endings;  // by language and alphabet; empty: the language has none

  TRIGRAM_SCORES();  // nothing was ever seen
  bool operator==(const TRIGRAM_SCORES&) const = default;
};
// 0, or -1 on failure. A file that is damaged, or has more in it than it says, leaves the scores as they were.
int trigram_write(const TRIGRAM_SCORES& scores, BIT_SERIAL& stream);
int trigram_read(TRIGRAM_SCORES& scores, BIT_SERIAL& stream);

inline constexpr const char* TRIGRAM_FILE = "vtdata.bin";  // in the data folder
// 0 when the table is there; -1 with a log entry when the file is missing or damaged. Nothing half-read stays behind,
// and the next call tries again.
int trigram_table_load();

// Pages in other scripts, and in the Latin languages from Iceland to Turkey that have letters of their own, have tables
// of theirs. Each is read when the first such page asks.
inline constexpr const char *GREEK_TRIGRAM_FILE = "vtgreek.bin", *CYRILLIC_TRIGRAM_FILE = "vtcyrillic.bin",
                            *EASTERN_TRIGRAM_FILE = "vteastern.bin", *VIETNAMESE_TRIGRAM_FILE = "vtvietnamese.bin";

// The one for the page's languages, and its file. Without the file the table that all pages share stands in.
const TRIGRAM_SCORES& trigram_table();
const char* trigram_file_of_page();
int trigram_table_of_page_load();  // as trigram_table_load

// A character with its classes: searches ask for the same ones again and again.
struct TRIGRAM_CODE {
  u16 code = 0;
  CHAR_METRIC metric;

  TRIGRAM_CODE() = default;
  TRIGRAM_CODE(u16 character) : code(character), metric(char_metric_class(character)) {}
  bool operator==(const TRIGRAM_CODE& other) const { return code == other.code; }
};
// The score of c3 after c1 and c2, in the unit of all confidences. A space as c3 is scored by the tables of `language`,
// LANG_ALL for none. Mode 1 knows kinds of characters alone, mode 2 the letters themselves.
i32 trigram_score(const TRIGRAM_SCORES& scores, const TRIGRAM_CODE& c1, const TRIGRAM_CODE& c2, const TRIGRAM_CODE& c3,
                  i32 language, int mode);

// How unlikely the letters of a word follow each other: minus the natural logarithm.
f32 cost_of_spelling(std::u16string_view word, i32 language);

// The same for any third character, by its classes, as long as the word goes on.
struct TRIGRAM_ROW {
  const i16 *letter = nullptr, *fine = nullptr;  // mode 1 has a coarse row alone
  const i16* coarse = nullptr;
  i32 start = 0;  // of the word's first character

  i32 score(const CHAR_METRIC& c) const {
    return 10 * (start + (coarse ? coarse[c.coarse] : letter[c.letter] + fine[c.fine]));
  }
};
TRIGRAM_ROW trigram_row(const TRIGRAM_SCORES& scores, const TRIGRAM_CODE& c1, const TRIGRAM_CODE& c2, int mode);

}  // namespace zenk
