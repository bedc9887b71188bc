// Words of a region, and the spans of words that may be read as one.
//
// A word covers consecutive clumps of the region's list, an alternative covers consecutive words. Each alternative
// belongs to the first word of its span and is listed as incoming at the word after it, so that a search can walk from
// any word to what ends just before it. The region's last word is empty: it has no clumps and only ends spans.
#pragma once

#include <vector>

#include "Core/ocrclass/base/owned_list.h"
#include "Core/ocrclass/records/word_reading.h"
#include "host/base/geometry.h"
#include "host/base/lists.h"
#include "host/base/types.h"

namespace zenk {

struct CLUMP;
struct LINE_REC;
struct WORD_REC;

struct WORD_ALT : SLIST_PTR {
  enum FLAG : u16 {  // bit numbers: word_alt_test_flag
    OF_TRUTH = 0,    // has its place in a true text
    DONE = 1,
    AMBIGUITY_SEARCHED = 2,
    STALE = 3,     // readings or span changed
    EXCLUDED = 4,  // not to be recognised: a leader, or settled
    JUNK = 5,
    ITALIC = 6,
    WAITING = 7,  // for the next word's decision
    NUMERIC = 8,
    SMALL_CAPITALS = 10,
  };
  // How the word loop gets on with it.
  struct WATCH {
    u8 action = 0, pass = 0, status = 0, tries = 0;
  };

  // What the searches found last, and a print of all that they looked at: the loop asks again and again about words
  // that have not changed.
  struct SEARCHED {
    u64 print = 0;  // 0: nothing yet
    i32 known = 0;  // readings of the dictionaries
    std::vector<WORD_CHOICE> readings;
    std::vector<i32> slots;  // that they belong to
  };

  I2BOX box;
  READING_LIST readings;  // the first is the top reading
  SEARCHED searched;
  WATCH watch;
  u32 ticks = 0;  // processing time so far
  i32 dictionary_readings = 0;
  i32 font_index = 0;  // 0 none
  WORD_REC* first_word = nullptr;
  WORD_REC* last_word = nullptr;  // the span's own last word
  WORD_REC* next_word = nullptr;  // the word after the span; change it with word_alt_move
  RGB8 colour;
  u8 rank = 1;  // words that it covers, at most 127
  u16 flags = 0;
};

struct WORD_REC : DLIST_PTR {
  OWNED_SLIST<WORD_ALT> alternatives;  // that start here; the first one covers this word alone
  std::vector<WORD_ALT*> incoming;     // whose span ends just before this word
  I2BOX box;
  CLUMP* first_clump = nullptr;
  CLUMP* end_clump = nullptr;  // the one after its last. Equal to first_clump: the word is empty
  i16 clump_count = 0;
  u16 mark = 0;  // revision: the segmentation pass of its newest letters
  LINE_REC* line = nullptr;
  i32 word_value = 0;  // font index, 0 none
  i32 kind = 2;        // kind of the space that ends it
  i32 chop_value = 0;  // handed to the chop search
  f64 best_score = 0;  // scratch of regrouping
  WORD_ALT* best_alternative = nullptr;
};

// --- Alternatives ---

inline bool word_alt_test_flag(const WORD_ALT& alternative, int bit) { return alternative.flags >> bit & 1; }
inline void word_alt_set_flag(WORD_ALT& alternative, int bit, bool on = true) {
  alternative.flags = static_cast<u16>((alternative.flags & ~(1u << bit)) | static_cast<u32>(on) << bit);
}
void word_alt_move(WORD_ALT& alternative, WORD_REC* next);  // to the incoming alternatives of another word, or of none
// The largest mark of the words that it covers.
u16 word_alt_word_mark_max(const WORD_ALT& alternative, const DLIST<WORD_REC>& words);
void word_letters_set_mark(const WORD_ALT& alternative, u16 value, const DLIST<WORD_REC>& words);

// A new alternative over the words from `first` to `last`; of one word it goes to the front, else to the end.
WORD_ALT* word_add_alternative(WORD_REC& first, WORD_REC& last, WORD_REC* next, const I2BOX& box, i32 rank);
// The alternative from the word up to the first space of that kind or a surer one; made when there is none yet. Null
// for a word without alternatives.
WORD_ALT* word_span_alternative(WORD_REC& word, int space_kind);
// Ends an alternative of the word, and its place at the word after it.
void word_delete_alternative(WORD_REC& word, WORD_ALT& alternative);

// --- Words ---

void word_count_letters(WORD_REC& word, const DLIST<CLUMP>& clumps);  // clump_count
// Counts the clumps of each letter anew that starts from `first` up to `end`, after clumps were put in between.
void letters_resequence(CLUMP* first, const CLUMP* end, const DLIST<CLUMP>& clumps);
// The same for the word's letters, its clump count, and the ranks of its alternatives.
void word_reindex_letters(WORD_REC& word, const DLIST<WORD_REC>& words, const DLIST<CLUMP>& clumps);
// Takes an empty word out of the region. What ended at it ends at the next word; what ended there ends altogether.
// delete_word (clump_merging.h) does the same with a word that still has clumps.
void word_remove_empty(WORD_REC& word, DLIST<WORD_REC>& words);

// --- Searches ---

// One hypothesis of a word search, hung on a clump.
struct WORD_HYPOTHESIS : SLIST_PTR {
  u16 code_a = 0, code_b = 0;  // the last two codes, or counts of letters and punctuation
  u32 state = 0;               // steps scored
  i32 value = 0;               // outline length of the letters read
  f32 score = 0;
  const WORD_HYPOTHESIS* prev = nullptr;  // the one that it extends
  CHOICE* choice = nullptr;
  LETTER_REC* letter = nullptr;
};

}  // namespace zenk
