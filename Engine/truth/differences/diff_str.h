// Compares the words of both pages, and tells where inside the recognition a difference comes from: a reading that
// lost, candidates that nobody took, a letter that no classifier proposed, a space added or dropped.
#pragma once

#include <span>
#include <string>
#include <unordered_map>

#include "Core/ocrclass/places/box_grid.h"
#include "Core/ocrclass/records/clump.h"
#include "Engine/truth/differences/err_count.h"
#include "Engine/truth/texts/gt_page.h"

namespace zenk {

struct POLY_REGN;
struct WORD_ALT;
struct WORD_CHOICE;

// What two words have in common; quotes and dashes count by their plain form, and "~" stands for any letters.
enum class WORD_MATCH { SAME, SAME_BUT_CASE, DIFFERENT };
WORD_MATCH match_words(const DIFF_PAGE& gt_page, LETTER_RANGE gt_word, const DIFF_PAGE& engine_page,
                       LETTER_RANGE engine_word);

class DIFF_STR : public ERR_COUNT {
 public:
  // After those that all classes share, in the order of their names.
  enum COUNTER : i32 {
    WRONG_CHOICE = SEGMENTATION_COUNTERS,  // the right reading was there, and another one won
    NOT_EXPECTED,                          // no candidates spell the word
    CASE_ONLY,
    AMBIGUOUS,  // look-alikes of the candidates spell it
    PRUNED,     // candidates spell it, and no reading came of them
    REJECTED,   // the same, and one of its letters was taken for no character
    JUNK,
    NOISE_CANDIDATES,  // no candidates spell the word, and specks lie about it
    MAPPED,            // no candidates spell it, but cut in another way its letters would
    ABSENT,            // nobody knows the letters behind the word
    GT_ERRORS,
    ADDED_THIN,  // spaces that the engine was less and more sure of
    ADDED_THICK,
    ADDED_REAL,
    DROPPED_THICK,
    DROPPED_THIN,
    DROPPED_NONE,
    SPACE_THICK,
    SPACE_THIN,
    NO_SPACE_THICK,
    NO_SPACE_THIN,
    ADDED_FIXED_PITCH,
    ADDED_PROPORTIONAL,
    DROPPED_FIXED_PITCH,
    DROPPED_PROPORTIONAL,
    WINNER_ORIGINS,                      // eight
    RIGHT_ORIGINS = WINNER_ORIGINS + 8,  // eight
    REREAD_WORSE = RIGHT_ORIGINS + 8,
    REREAD_BETTER,
    DICTIONARY_BOTH,  // whether the right reading and the winner stand in a dictionary
    DICTIONARY_WINNER,
    DICTIONARY_RIGHT,
    DICTIONARY_NEITHER,
    SCORE_UNDEFINED,  // of the right reading, against the winner's
    SCORE_WORSE,
    SCORE_BETTER,
    DROPPED_AT_NOISE,
    ADDED_AT_NOISE,
    WON_BY_INSERTION,
    WON_BY_CLASSIFICATION,
    WON_BY_EXPECTATION,
    WON_BY_SEGMENTATION,
    TIME,
    COUNTERS,
  };

  DIFF_STR();
  // `start`: ticks of the processor clock at which the comparison began.
  void compare_timed(const DIFF_PAGE& gt_page, const DIFF_PAGE& engine_page, const DIFF_ITEMS& gt_items,
                     const DIFF_ITEMS& engine_items, i64 start);
  // After the words were read again: pass 0 keeps which of them agree with the truth, pass 1 counts what has changed.
  void reclass_compare(std::span<POLY_REGN* const> regions, int pass);

 protected:
  bool check_match(DIFF_ITEM* gt_word, DIFF_ITEM& engine_word) override;
  bool check_join(DIFF_ITEM& engine_word) override;
  bool check_split(DIFF_ITEM& gt_word) override;

 private:
  i32 cause_of(const DIFF_ITEM& gt_word, const DIFF_ITEM& engine_word, WORD_MATCH match);
  void count_readings(const WORD_CHOICE& winner, const WORD_CHOICE& right);
  void count_spaces(const DIFF_ITEM& engine_word);
  void log_space(const char* kind, const GT_LETTER& left, const GT_LETTER& right) const;
  bool is_noise_near(const POLY_REGN& region, const I2BOX& box);

  struct REREAD_WORD {
    std::u16string truth;
    bool was_right = false;
  };
  std::unordered_map<const WORD_ALT*, REREAD_WORD> reread_;  // the words that have a partner

  const POLY_REGN* noise_region_ = nullptr;  // whose noise `noise_` holds
  BOX_GRID<CLUMP> noise_;
};

}  // namespace zenk
