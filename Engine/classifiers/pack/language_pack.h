// The language pack: what was learned about how far classifiers, cuts, readings and gaps can be trusted.
//
// It is read once, from "lpdata.bin" in the data folder or from the copy that is built in, and not changed after that
// but for the languages of the page. Its decision tables turn votes into confidences (confidence.h); each question that
// is put to one of them may be heard by an observer, through which the tables are counted.
#pragma once

#include <array>
#include <functional>
#include <span>
#include <string>
#include <vector>

#include "Core/ocrclass/characters/class_index.h"
#include "Engine/analysis/decision_table.h"
#include "host/base/types.h"

namespace zenk {

class BIT_SERIAL;
struct LETTER_REC;
struct WORD_CHOICE;

// A line over a font's measure, for a letter beside one other class.
struct LP_PAIR_TERM {
  i32 other = 0;  // dense class
  f32 slope = 0, offset = 0;
  f32 c = 0, d = 0;  // carried by the file, read by nothing

  bool operator==(const LP_PAIR_TERM&) const = default;
};

// The same for one side of a letter, whatever stands there.
struct LP_SIDE_MODEL {
  u32 word = 0;  // 16 bits, carried as c and d
  f32 slope = 0, offset = 0;
  f32 c = 0, d = 0;

  bool operator==(const LP_SIDE_MODEL&) const = default;
};

struct LP_CLASS_MODEL {
  std::vector<LP_PAIR_TERM> terms;
  LP_SIDE_MODEL left, right;

  bool operator==(const LP_CLASS_MODEL&) const = default;
};

// How far a later answer of a classifier may trail a first one of some class and still be believed.
struct LP_PRUNE_ROW {
  u8 allowance = 0;         // for classes that are not listed
  std::vector<u16> listed;  // dense classes, ascending
  std::vector<i8> allowances;

  bool operator==(const LP_PRUNE_ROW&) const = default;
};
using LP_PRUNE_TABLE = std::vector<LP_PRUNE_ROW>;  // by dense class of the first answer; empty: nothing is pruned

// Mean and deviation of letter widths in x-heights.
struct LP_WIDTH {
  f32 mean = 0;
  f32 deviation = 0;  // 0: no statistics

  bool operator==(const LP_WIDTH&) const = default;
};

// One question to a decision table, with its answer.
struct LP_QUESTION {
  enum KIND : u8 { CONFIDENCE, I_OR_1, SEGMENTATION, WORD };
  KIND kind = CONFIDENCE;
  i32 table = 0;   // among those of its kind
  i32 tree = 0;    // dense class; of I_OR_1 0 for 'I' and 1 for '1'; of WORD 0
  i32 second = 0;  // class for nested tables
  u32 key = 0;
  i32 answer = 0;
  // What it was about, as far as there is one.
  const LETTER_REC* letter = nullptr;
  const CHOICE* choice = nullptr;
  const WORD_CHOICE* reading = nullptr;
};

// What was learned.
struct LP_TABLES {
  static constexpr int CONTEXTS = 8, SEGMENTATION_TABLES = 14, WORD_TABLES = 24;

  CLASSIND classes;
  i32 class_count = 0;           // N; classes beyond it have no statistics
  std::vector<LP_WIDTH> widths;  // N + 1: the first is for classes without statistics
  std::array<DTABLE, CONTEXTS> confidence_tables;
  std::array<DTABLE, CONTEXTS> i1_tables;
  std::array<DTABLE, SEGMENTATION_TABLES> segmentation_tables;
  std::array<DTABLE, WORD_TABLES> word_tables;  // group + 4 x kind of word
  // Each N models: of widths in upright and in italic fonts, and of gaps in these.
  std::array<std::vector<LP_CLASS_MODEL>, 4> class_models;
  std::array<i32, 10> top_classes;              // the most frequent ones; -1 none
  std::array<LP_PRUNE_TABLE, 16> prune_tables;  // by CHOICE::SOURCE
  bool loaded = false;

  LP_TABLES() { top_classes.fill(-1); }
};

struct LangPack : LP_TABLES {
  // Kept by the set-up of the page's languages.
  bool second_trigrams = true;    // a second trigram search is made for each word
  bool dictionary_search = true;  // and one in the dictionaries, of which there are some
  bool unknown_language = false;  // an enabled language that the engine does not know
  u32 language_code = 0;          // of the last enabled language that it knows
  i32 engine_language = 0;        // the engine's number of that language
  i32 current_language = -1;      // of the letters that are read now
  std::vector<u32> languages;     // enabled ones for which everything was set up
  u32 loaded_resolution = 0;      // for which the classifiers were got ready
  u32 page_resolution = 0;

  std::function<void(const LP_QUESTION&)> observer;  // null in use
};

LangPack& language_pack();  // the process's own; empty until it is read

inline bool IsLangPackLoaded(const LangPack& pack) { return pack.loaded; }

// The dense class of a candidate. One that the pack does not know has the class of code 337, which stands for all of
// these; -1 when there is none either. Adds nothing.
i32 lp_class_of_codes(const LangPack& pack, std::span<const u16> codes);
inline i32 LangPackClassOf(const LangPack& pack, const CHOICE& choice) {
  return lp_class_of_codes(pack, choice_codes(choice));
}

DTABLE& lp_table(LP_TABLES& pack, LP_QUESTION::KIND kind, i32 table);
inline const DTABLE& lp_table(const LP_TABLES& pack, LP_QUESTION::KIND kind, i32 table) {
  return lp_table(const_cast<LP_TABLES&>(pack), kind, table);
}
// Puts the question to its table, and tells the observer.
i32 lp_ask(const LangPack& pack, LP_QUESTION question);

// --- File ---

// Reads "lpdata.bin", given with its full name; an empty name means the copy that is built in. 0, or -1 with a log
// entry that names the file: the pack is then as it was. The languages of the page stay.
int lp_read(LangPack& pack, const std::string& path);
int lp_write(const LangPack& pack, BIT_SERIAL& stream);  // everything but the header
int lp_write_file(const LangPack& pack, const std::string& path);
void lp_free_tables(LangPack& pack);  // leaves the languages alone

}  // namespace zenk
