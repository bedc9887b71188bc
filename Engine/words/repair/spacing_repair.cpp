#include "Engine/words/repair/spacing_repair.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <optional>
#include <string>
#include <vector>

#include "Core/ocrclass/characters/font_statistics.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/engine_state.h"
#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/outline_measures.h"
#include "Engine/classifiers/pack/language_pack.h"
#include "Engine/words/repair/gap_judge.h"
#include "Engine/words/repair/word_surgery.h"
#include "Engine/words/repair/words_run_together.h"
#include "Engine/words/search/word_search.h"
#include "host/base/statistics.h"
#include "host/text/characters.h"
#include "thresholds/recognition_thresholds.h"

namespace zenk {

namespace {

enum class REPAIR { BY_FONT, BY_GAP, COMPOUNDS };

class SPACING {
 public:
  SPACING(POLY_REGN& region, PFSM_FACTORY* dictionary)
      : region_(region),
        dictionary_(dictionary),
        pack_(language_pack()),
        text_(letters_of_text(region)),
        judge_(region, pack_, text_),
        changes_(text_.size(), CHANGE::NONE) {}

  bool repair(REPAIR kind) {
    for (std::size_t i = 1; i < text_.size(); ++i) {
      if (engine_state().cancelled()) return false;
      changes_[i] = judge_.may_change(i)                              ? judge(i, kind)
                    : kind != REPAIR::COMPOUNDS && spacing_leader_fix ? judge_.leader_test(i)
                                                                      : CHANGE::NONE;
    }
    if (kind == REPAIR::BY_FONT && dictionary_) part_words_run_together();
    if (kind != REPAIR::COMPOUNDS && region_.alignment != POLY_REGN::SIDE_BY_SIDE) judge_spaced_runs();

    // From the end, so that what stands before stays as it was when it was judged. Where the letter before a gap stands
    // is noted first: its reading may go with a change further on.
    std::vector<WORD_REC*> words;
    for (const TEXT_LETTER& one : text_) words.push_back(one.word->first_word);
    REMOVED_LETTERS removed;
    bool changed = false;
    for (std::size_t i = text_.size(); i-- > 1;)
      if (changes_[i] != CHANGE::NONE) changed |= apply(i, *words[i - 1], removed);
    if (kind == REPAIR::BY_FONT && !changed) changed = part_names(removed);
    removed.forget(region_);
    return changed;
  }

 private:
  CHANGE judge(std::size_t i, REPAIR kind) const {
    if (kind == REPAIR::COMPOUNDS) return text_[i].after_joint ? judge_.compound_test(i) : CHANGE::NONE;
    if (judge_.is_too_narrow(i, false) && are_halves(i)) return CHANGE::JOIN;
    if (kind == REPAIR::BY_GAP) return judge_.by_gap(i);
    if (one_joins_run(i)) return CHANGE::JOIN;
    const CHANGE change = judge_.by_font(i);
    if (change == CHANGE::JOIN && are_two_words(i)) return CHANGE::NONE;
    return change;
  }

  // In pixels. The arm of an "f" reaches over the next letter, as if no space were there: the gap below it counts.
  i32 gap_before(std::size_t i) const {
    const LETTER_REC &left = *text_[i - 1].letter, &right = *text_[i].letter;
    const i32 gap = right.box.x0 - left.box.x1;
    if (text_[i - 1].code() != 'f') return gap;
    const EXTENT f = extent_of_foot(left), next = extent_of_foot(right);
    return f.lo <= f.hi && next.lo <= next.hi ? next.lo - f.hi : gap;
  }
  // From left to right, of the lower half of a small letter.
  static EXTENT extent_of_foot(const LETTER_REC& letter) {
    constexpr I2COORD UPRIGHT{0, 1};
    const CLUMP& clump = *letter.first_clump;
    EXTENT foot;
    for (const POLY_STEP* outline : clump.outlines) {
      const EXTENT part =
          outline_project_extent_rows(*outline, UPRIGHT, (clump.x_line + clump.baseline) / 2, clump.baseline);
      foot.lo = std::min(foot.lo, part.lo), foot.hi = std::max(foot.hi, part.hi);
    }
    return foot;
  }

  // "KEEPTHIS": each run of letters in a word that no dictionary has is looked through for several.
  void part_words_run_together() {
    for (std::size_t begin = 0, end; begin < text_.size(); begin = end) {
      LETTER_RUN run;
      for (end = begin; end < text_.size() && text_[end].word == text_[begin].word &&
                        (end == begin || (!text_[end].space && !text_[end].starts_line));
           ++end)
        if (!run.add(*text_[end].choice, end > begin ? gap_before(end) : 0)) break;
      const i32 origin = text_[begin].word->readings.front()->origin;
      if (origin > WORD_CHOICE::SYS_DICT && origin != WORD_CHOICE::COMPOUND)
        for (const std::size_t at : run.word_starts(*dictionary_))
          if (judge_.may_change(begin + at) && changes_[begin + at] == CHANGE::NONE && may_be_space(begin + at))
            changes_[begin + at] = CHANGE::SPLIT;
      end = std::max(end, begin + 1);
    }
  }

  // Where a line has spaces, others in it are not much narrower: "hardnosed" is one word.
  bool may_be_space(std::size_t i) const {
    constexpr f32 PART = 0.6f;
    const auto is_on_line = [&](std::size_t k) { return text_[k].line() == text_[i].line(); };
    i32 narrowest = std::numeric_limits<i32>::max();
    const auto look_at = [&](std::size_t k) {
      if (text_[k].space && !text_[k].starts_line) narrowest = std::min(narrowest, gap_before(k));
    };
    for (std::size_t k = i; k > 0 && is_on_line(k); --k) look_at(k);
    for (std::size_t k = i + 1; k < text_.size() && is_on_line(k); ++k) look_at(k);
    return narrowest == std::numeric_limits<i32>::max() ||
           static_cast<f32>(gap_before(i)) >= PART * static_cast<f32>(narrowest);
  }

  // The letters beside a space, up to the next ones.
  struct NEIGHBOURS {
    std::u16string before, after;
  };
  std::optional<NEIGHBOURS> words_beside(std::size_t i) const {
    if (!dictionary_ || !ChrUIsAlpha(text_[i - 1].code()) || !ChrUIsAlpha(text_[i].code())) return std::nullopt;
    const auto begins_word = [&](std::size_t k) { return text_[k].space || text_[k].starts_line; };
    const auto letters = [&](std::size_t begin, std::size_t end) {
      std::u16string codes;
      for (; begin < end && ChrUIsAlpha(text_[begin].code()); ++begin)
        codes.append(text_[begin].choice->codes.begin(),
                     text_[begin].choice->codes.begin() + text_[begin].choice->count);
      return codes;
    };
    std::size_t begin = i - 1, end = i + 1;
    while (begin > 0 && !begins_word(begin) && ChrUIsAlpha(text_[begin - 1].code())) --begin;
    while (end < text_.size() && !begins_word(end)) ++end;
    return NEIGHBOURS{letters(begin, i), letters(i, end)};
  }

  // Between an "f" and a "y" a space may look no wider than others between letters.
  bool are_two_words(std::size_t i) const {
    constexpr std::size_t SHORTEST = 2;
    const std::optional<NEIGHBOURS> words = words_beside(i);
    return words && words->before.size() >= SHORTEST && words->after.size() >= SHORTEST &&
           dictionary_->has_word(words->before) && dictionary_->has_word(words->after) &&
           !dictionary_->has_word(words->before + words->after);
  }

  // "Th e": a word in two pieces that are none.
  bool are_halves(std::size_t i) const {
    const std::optional<NEIGHBOURS> words = words_beside(i);
    return words && dictionary_->has_word(words->before + words->after) &&
           !(dictionary_->has_word(words->before) && dictionary_->has_word(words->after));
  }

  // --- A "1" that leaves more room than other figures ---

  // The least distance between the figures of a word that has at least five and nothing else; 0 when they do not stand
  // evenly.
  f64 digit_run_even(std::size_t begin) const {
    constexpr std::size_t FEWEST = 5;
    constexpr f64 EVEN = 2;  // pixels
    f64 least = 0, most = 0;
    std::size_t i = begin;
    for (; i < text_.size() && text_[i].word == text_[begin].word; ++i) {
      if (!ChrUIsDigit(text_[i].code())) return 0;
      if (i == begin) continue;
      const f64 step = judge_.distance(text_[i - 1], text_[i]).strokes;
      least = i == begin + 1 ? step : std::min(least, step);
      most = std::max(most, step);
    }
    return i - begin >= FEWEST && most - least <= EVEN ? least : 0;
  }
  bool one_joins_run(std::size_t i) const {
    const TEXT_LETTER &one = text_[i - 1], &first = text_[i];
    if (!first.space || one.code() != '1' || one.word == first.word) return false;
    const f64 step = digit_run_even(i);
    if (step <= 0) return false;
    const FONTSTAT* font = fontstat_get(page_fonts(), one.font());
    const f64 foot = font && font->serif_vote >= 1 ? 0 : one.letter->box.width() / 4.0;
    return judge_.distance(one, first).boxes - foot <= std::floor(step) + 2;
  }

  // --- Words set wide ---

  // Where single letters stand in a row, the usual gap between them is that of their word.
  void judge_spaced_runs() {
    constexpr std::size_t FEWEST = 4;
    const auto begins_word = [&](std::size_t i) { return i >= text_.size() || text_[i].space || text_[i].starts_line; };
    const auto stands_alone = [&](std::size_t i) {
      return ChrUIsAlpha(text_[i].code()) && begins_word(i) && begins_word(i + 1);
    };
    const auto goes_on = [&](std::size_t i) {
      return i < text_.size() && stands_alone(i - 1) && stands_alone(i) && judge_.may_change(i);
    };
    for (std::size_t begin = 1, end; begin < text_.size(); begin = end + 1) {
      for (end = begin; goes_on(end);) ++end;
      if (end - begin + 1 < FEWEST) continue;
      HISTOGRAM gaps;
      gaps.set_min_max(0, std::max<i32>(region_.box.width(), 1));
      for (std::size_t i = begin; i < end; ++i) gaps.add(text_[i].letter->box.x0 - text_[i - 1].letter->box.x1);
      const f32 usual = static_cast<f32>(gaps.fractile(0.25));
      for (std::size_t i = begin; i < end; ++i) changes_[i] = judge_.gap_test(i, usual);
    }
  }

  // --- Names that ran together ---

  // "JohnSmith", "Henry1st": both parts are words.
  bool part_names(REMOVED_LETTERS& removed) {
    if (!spacing_multiword_fix || region_.multiword_gate != 0 || !dictionary_) return false;
    for (const REGION_WORD& chosen : region_.chosen_words) {
      const std::vector<WORD_ENTRY>& entries = chosen.reading->entries;
      if (word_alt_test_flag(*chosen.alternative, WORD_ALT::EXCLUDED) || entries.size() < 4 ||
          word_choice_test_flags(*chosen.reading, WORD_CHOICE::HEAD))
        continue;
      const std::size_t at = start_of_second_name(chosen);
      if (at == 0) continue;
      LETTER_REC *left = entries[at - 1].letter, *right = entries[at].letter;
      WORD_REC& word = *chosen.alternative->first_word;
      // Printed without a space, as the names of firms are: two words, and nothing between them.
      CLUMP* space = word_split_alternative(3, word, *left, *right, region_, removed);
      if (!space) continue;
      if (LETTER_REC* letter = space->letters.front())
        for (CHOICE* choice : letter->candidates)
          if (choice_code(*choice, 0) == CODE_SPACE) choice_set_code(*choice, CODE_BREAK);
      return true;
    }
    return false;
  }
  // At a capital, a figure, or an "l" that may be an "I", with small letters behind it; 0 when there is none. Quotes
  // and brackets may stand before the first name.
  std::size_t start_of_second_name(const REGION_WORD& chosen) {
    const std::vector<WORD_ENTRY>& entries = chosen.reading->entries;
    const auto code = [&](std::size_t i) { return entries[i].choice ? choice_code(*entries[i].choice, 0) : u16{0}; };
    std::size_t first = 0;
    while (first < entries.size() && !ChrUIsAlpha(code(first))) ++first;
    if (first + 3 >= entries.size() || !ChrUIsUpper(code(first)) || !ChrUIsLower(code(first + 1))) return 0;
    for (std::size_t at = first + 2; at + 1 < entries.size(); ++at) {
      const bool may_begin = ChrUIsUpper(code(at)) || ChrUIsDigit(code(at)) || code(at) == 'l';
      if (may_begin && ChrUIsLower(code(at + 1)) && are_words(chosen, at)) return at;
      if (!may_begin && !ChrUIsLower(code(at))) return 0;
    }
    return 0;
  }
  bool are_words(const REGION_WORD& chosen, std::size_t at) {
    const LETTER_REC *left = chosen.reading->entries[at - 1].letter, *right = chosen.reading->entries[at].letter;
    return left && right && left->end_clump == right->first_clump &&
           is_word(*chosen.alternative->first_word->first_clump, *right->first_clump) &&
           is_word(*right->first_clump, *chosen.alternative->last_word->end_clump);
  }
  bool is_word(CLUMP& start, CLUMP& end) {
    READING_LIST readings;
    word_search_run(pack_, start, end, {}, region_, *dictionary_, readings);
    return !readings.empty();
  }

  // --- Carrying out ---

  bool apply(std::size_t i, WORD_REC& word, REMOVED_LETTERS& removed) {
    const TEXT_LETTER &left = text_[i - 1], &right = text_[i];
    switch (changes_[i]) {
      case CHANGE::SPLIT:
        word_split(word, *left.letter, *right.letter, region_, removed);
        return true;
      case CHANGE::INSERT_PROBABLE:
        return word_split_alternative(2, word, *left.letter, *right.letter, region_, removed) != nullptr;
      case CHANGE::INSERT_WEAK:
        return word_split_alternative(1, word, *left.letter, *right.letter, region_, removed) != nullptr;
      case CHANGE::GRADE_PROBABLE:
      case CHANGE::GRADE_WEAK:
        space_set_grade(changes_[i] == CHANGE::GRADE_PROBABLE ? 2 : 1, *right.space);
        return true;
      case CHANGE::LEADER:
        if (LETTER_REC* letter = right.space->letters.front())
          if (CHOICE* choice = letter->candidates.front()) choice_set_code(*choice, CODE_BREAK);
        return true;
      case CHANGE::JOIN:
        for (WORD_REC* at = &word; at && at->first_clump; at = region_.words.get_next(at))
          if (at->end_clump == right.space) {
            word_join(*at, region_, removed);
            return true;
          }
        return false;
      default:
        return false;
    }
  }

  POLY_REGN& region_;
  PFSM_FACTORY* dictionary_;
  const LangPack& pack_;
  const std::vector<TEXT_LETTER> text_;
  const GAP_JUDGE judge_;
  std::vector<CHANGE> changes_;  // of the gap before each letter
};

}  // namespace

bool fix_spacing(POLY_REGN& region, PFSM_FACTORY& dictionary) {
  return SPACING(region, &dictionary).repair(REPAIR::BY_FONT);
}

bool fix_spacing_basic(POLY_REGN& region) { return SPACING(region, nullptr).repair(REPAIR::BY_GAP); }

bool fix_compounds(POLY_REGN& region) { return SPACING(region, nullptr).repair(REPAIR::COMPOUNDS); }

}  // namespace zenk
