// Letters: one character position of a text line, made of consecutive clumps, with its candidates.
//
// A letter stands in the `letters` of its first clump, which owns it, and in the `ending_letters` of its end clump, the
// one that follows its last. Letters that a caller keeps for himself stand in neither.
#pragma once

#include <memory>

#include "Core/ocrclass/records/candidate.h"
#include "host/base/geometry.h"
#include "host/base/lists.h"
#include "host/base/types.h"
#include "host/image/image.h"

namespace zenk {

struct CLUMP;
struct JOINED_CLUMP;

inline constexpr i32 NO_CONFIDENCE = -300000;
inline constexpr int LAST_CHOPPER = 5;  // chopper_index from which on no chopper is left

struct LETTER_REC : SLIST_PTR {
  enum FLAG : u32 {
    MATCHED = 0x1,  // matched to a reference box; reference letters of analysis files
    CHOSEN = 0x2,   // belongs to the chosen segmentation
    AMM_CONFIRMED = 0x4,
    BAD = 0x8,
    DOUBTFUL = 0x10,
    OF_PIECE = 0x20,  // made for a piece of a cut clump
    OF_RANGE = 0x40,  // made over a run of clumps
    FIRST = 0x80,     // a clump's first letter in the result
    REFERENCE = 0x100,
    PCC_RESULT = 0x200,       // this, MISPLACED and JOIN_WANTED go along with copied candidates
    MISPLACED = 0x400,        // the chosen candidate does not fit its line
    CONFIRMED_CLUMP = 0x800,  // one of its clumps is CLUMP::CONFIRMED; its combined candidates are RCOMBA
    DIGIT_DROPPED = 0x1000,
    JOIN_WANTED = 0x2000,  // csel proposed a join
    FORCED = 0x4000,       // codes settled by a fix
    UNCONFIRMED = 0x8000,  // CONFIRMED_CLUMP does not count
    CLASSIFIED = 0x10000,  // its candidates are fixed
    ZLV_DONE = 0x20000,
    SEPARATED = 0x40000,   // the separating chopper found a division
    KNOWN = 0x200000,      // matched to a known letter
    ALT_ABOVE = 0x400000,  // csel's alternates say so; later: italic
    ALT_BELOW = 0x800000,  // later: upright
    WITH_SERIF = 0x1000000,
    WITHOUT_SERIF = 0x2000000,
    SPACED = 0x4000000,    // of a letter-spaced word
    INSERTED = 0x8000000,  // inserted or removed
    PCC_CERTAIN = 0x10000000,
  };

  I2BOX box;
  CHOICE_LIST candidates;
  CLUMP* first_clump = nullptr;
  CLUMP* end_clump = nullptr;  // null at the end of the list. Change it with letter_set_end_clump
  bool ends_listed = false;    // stands in the end clump's `ending_letters`
  // The letter as one clump with outlines of its own, traced from `image`; stands for the clumps when there is one.
  std::unique_ptr<JOINED_CLUMP> joined_clump;
  const PIXELS* image = nullptr;      // a bitmap that some stage read the letter from
  std::unique_ptr<PIXELS> own_image;  // holds `image` when it is the letter's own
  // Both point into `candidates`, or to choice_fallback_reject(). Clear them with the candidate that they name.
  CHOICE* chosen = nullptr;
  CHOICE* second_choice = nullptr;  // amm's best
  i32 own_confidence = NO_CONFIDENCE;
  i32 next_confidence = NO_CONFIDENCE;  // against the following letter
  i32 confidence = NO_CONFIDENCE;       // both combined
  i16 outline_length = 0;               // steps of all outlines, at most 32767
  u16 clump_count = 0;                  // clumps it spans
  u8 strong_chops = 0;                  // chop points of at least STRONG_CHOP, and the strongest
  u8 max_chop_strength = 0;
  u8 seg_pass = 0;       // segmentation pass that made it
  u8 chopper_index = 0;  // next chopper to try; LAST_CHOPPER: none
  u32 flags = 0;         // FLAG

  LETTER_REC();
  ~LETTER_REC();  // leaves its end clump's list
  LETTER_REC(const LETTER_REC&) = delete;
  LETTER_REC& operator=(const LETTER_REC&) = delete;
};

inline bool letter_test_flags(const LETTER_REC& letter, u32 mask) { return (letter.flags & mask) != 0; }
inline void letter_set_flags(LETTER_REC& letter, u32 mask, bool on = true) {
  letter.flags = on ? letter.flags | mask : letter.flags & ~mask;
}

// --- Making letters. Each belongs to its first clump's list afterwards, unless it says otherwise ---

// A letter that stands in no first clump's list yet, but in its end clump's.
std::unique_ptr<LETTER_REC> letter_init(CLUMP* first, CLUMP* end, const I2BOX& box, i32 clump_count,
                                        i32 outline_length);
// Box, flags, counts and candidates, with the chosen ones; no clumps and no image.
std::unique_ptr<LETTER_REC> letter_copy(const LETTER_REC& letter);
// The letter of that clump alone; it goes to the front.
LETTER_REC* letter_for_clump(CLUMP& clump, CLUMP* end);
// The letter over the clumps from `first` up to `end` (null: to the end of their list); null when a space lies among
// them.
LETTER_REC* letter_from_clump_range(CLUMP& first, CLUMP* end, const DLIST<CLUMP>& clumps);
// The same for the caller: it knows its clumps, but stands in no list.
std::unique_ptr<LETTER_REC> letter_free_standing(CLUMP& first, CLUMP* end, const DLIST<CLUMP>& clumps);
// A clump with a space letter, between `clump` and `next` (or null), for the caller to insert. Kinds as
// clump_space_kind.
std::unique_ptr<CLUMP> space_clump_make(const CLUMP& clump, CLUMP* next, int kind);

// Moves the letter to another end clump's list.
void letter_set_end_clump(LETTER_REC& letter, CLUMP* end);
// Puts a letter into its first clump's list, by rising clump count, behind its equals.
void letter_enter(std::unique_ptr<LETTER_REC> letter);

// --- What a letter says ---

// The chosen candidate unless it is a reject, else the first that is none, else the chosen one as it is (or null).
CHOICE* letter_top_choice(const LETTER_REC& letter);
inline CHOICE* letter_top_choice_b(const LETTER_REC& letter) { return letter_top_choice(letter); }
// A chosen reject, else the first candidate of pcc, the space, or the first of zlv; else a shared reject.
const CHOICE& letter_pcc_or_zlv_choice(const LETTER_REC& letter);

}  // namespace zenk
