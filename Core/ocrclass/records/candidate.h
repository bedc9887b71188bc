// Candidates: the readings that classifiers propose for a letter, in the order in which they are believed.
//
// A letter's list holds the combined candidates first, by falling confidence, then those of single classifiers by rank,
// score and source; a new one goes behind its equals. Its first candidate is what the letter says.
#pragma once

#include <algorithm>
#include <array>
#include <memory>
#include <span>
#include <string>
#include <string_view>

#include "Core/ocrclass/base/owned_list.h"
#include "host/base/lists.h"
#include "host/base/types.h"

namespace zenk {

struct LETTER_REC;

// Codes are UTF-16 but for these.
enum SPECIAL_CODE : u16 {
  CODE_NULL = 0,   // no reading
  CODE_SPLIT = 2,  // the letter should be split
  CODE_JOIN = 13,  // may be several letters
  CODE_REJECT = 15,
  CODE_BREAK = 31,  // a space that is not there: second candidate of an inserted space
  CODE_SPACE = 32,
  CODE_WORD_JOINT = 124,
  CODE_WILDCARD = 999,
};

struct CHOICE : SLIST_PTR {
  // Who proposed it. Also the number of the classifier's slot.
  enum SOURCE : u8 {
    CSEL,
    PCC,
    SISITS,
    ZLV,
    STPM,
    AMM,
    OLC,
    SYSTEM,
    WILDCARD,
    AMBI,
    GTRUTH,
    UNKNOWN,
    RCOMB,
    RCOMBA,
    PDF,
    ARABIC
  };
  enum FLAG : u8 {
    Combined = 0x1,  // its scores are the two confidences
    Opt = 0x2,
    Rej = 0x4,
    Dup = 0x8,     // the same codes stand further ahead
    DA = 0x10,     // a cut has made it real
    WUsed = 0x20,  // a word reading uses it
    NNRej = 0x40,
    BadSL = 0x80,  // stands where its code cannot stand
  };
  // The last steps over the text, which read letters otherwise.
  enum REPAIR : u8 {
    NO_REPAIR,
    THIS_STEP,  // the one that is running
    EDGE_MARKS,
    TYPED_CELLS,
    LETTER_CASE,
    COMMAS,
    FIGURES,
    LIST_NUMBERS,
    WORN_TYPES,
    WORN_LETTERS,
    NOTE_MARKS,
    ADDRESS_SIGNS,
    TOUCHING_WORDS,
    SIGN_ROWS,
    ALPHABETS,
    NUMBER_SIGNS,
    REPEATED_WORDS
  };
  static constexpr int MAX_CODES = 15;
  static constexpr i8 UNSET = 127;

  i8 score = UNSET;          // of the source, lower is better (D)
  i8 csel_score = UNSET;     // what csel makes of another's codes, lower is better (CSA)
  i8 amm_score = UNSET;      // how far the page's own letters of these codes lie (AMA)
  i8 rank = UNSET;           // among the source's candidates, 0 first (R)
  i16 confidence = 0;        // of a combined candidate, in tenths: higher is better (CLP)
  i16 place_confidence = 0;  // how well width and place of the letter suit it (SLP)
  u16 class_code = 0;        // the source's own; 0 none (t)
  u8 source = CSEL;
  u8 count = 0;                        // codes in use
  u8 flags = 0;                        // FLAG
  u8 repair = NO_REPAIR;               // the step that chose it in place of another one
  std::array<u16, MAX_CODES> codes{};  // 0 beyond `count`

  bool is_combined() const { return flags & Combined; }
  bool test(u8 mask) const { return flags & mask; }
  void set(u8 mask, bool on = true) { flags = static_cast<u8>(on ? flags | mask : flags & ~mask); }
};
using CHOICE_LIST = OWNED_SLIST<CHOICE>;

// --- Making candidates. Scores are held within their width; of more codes the first 15 count ---

CHOICE choice_init(int source, i32 score, u16 code, u32 t = 0);
CHOICE choice_init_codes(int source, i32 score, std::span<const u16> codes, u32 t = 0);
CHOICE choice_init_from(int source, i32 score, const CHOICE& other, u32 t = 0);  // other's codes and BadSL
// `score` is in the combination's own units; a tenth of it is kept.
CHOICE choice_init_combined(u16 code, int source, i32 score, u32 t = 0);
CHOICE choice_init_combined_copy(const CHOICE& other, int source, i32 score, u32 t = 0);

// --- Codes ---

inline u16 choice_code(const CHOICE& choice, int i) { return i >= 0 && i < choice.count ? choice.codes[i] : 0; }
inline std::span<const u16> choice_codes(const CHOICE& choice) { return {choice.codes.data(), choice.count}; }
// The candidate's number of codes when `codes` begins with them, else 0.
int choice_codes_equal(const CHOICE& choice, std::span<const u16> codes);
inline bool choice_same_codes(const CHOICE& a, const CHOICE& b) {
  // Most differ in the first one, and have no other.
  return a.count == b.count && a.codes[0] == b.codes[0] &&
         (a.count < 2 || std::ranges::equal(choice_codes(a), choice_codes(b)));
}
void choice_set_codes(CHOICE& choice, std::span<const u16> codes);
inline void choice_set_code(CHOICE& choice, u16 code) { choice_set_codes(choice, {&code, 1}); }
inline void choice_source_set(CHOICE& choice, int source) { choice.source = source & 15; }
std::u16string choice_codes_string(const CHOICE& choice);
std::u16string choice_code_label(const CHOICE& choice);  // special codes as "[R]", "[J]", "[S]", "[N]"
std::string choice_text(const CHOICE& choice);           // a line of debug text, UTF-8
const char* choice_source_name(int source);
const char* choice_repair_name(int repair);  // "commas"; empty for none
CHOICE::REPAIR choice_repair_number(std::string_view name);

// --- Lists ---

// Puts a copy into its place in the list and marks duplicates. The candidate as it stands in the list.
CHOICE& choice_list_add(CHOICE_LIST& list, const CHOICE& choice);
CHOICE& choice_list_add(CHOICE_LIST& list, std::unique_ptr<CHOICE> choice);  // the very record
// The same with BadSL in place of the rank: misplaced candidates go last.
CHOICE& choice_list_insert(CHOICE_LIST& list, const CHOICE& choice);
CHOICE& choice_list_insert(CHOICE_LIST& list, std::unique_ptr<CHOICE> choice);
// Restores the order of the combined candidates after their scores changed.
void choice_list_resort_combined(CHOICE_LIST& list);
void choice_list_mark_duplicates(CHOICE_LIST& list);

// Appends copies of a's candidates to b's, with a's chosen and second choice and the flags that speak of them. A letter
// without a chosen candidate gets the shared reject.
void letter_copy_choices(const LETTER_REC& a, LETTER_REC& b);
// One reject (code 15, score 126) that any letter may point to.
CHOICE& choice_fallback_reject();
std::string letter_print_candidates(const LETTER_REC& letter);  // debug text, a line for each

}  // namespace zenk
