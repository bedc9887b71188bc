/*
 * Repairs words in lines of fixed pitch, where the width of a word tells how many letters it has.
 * For each chosen word in such a line, the distance between its outer letters is turned into a
 * number of cells. If more letters were read than that, a search joins neighbours until there is
 * one per cell and the dictionary, or a row of digits, confirms the result. The reading is changed
 * after the search has succeeded, so a failed one leaves it as it was. Dashes are settled
 * afterwards, whether or not letters were joined.
 */
#include "Engine/words/repair/typed_cells.h"

#include <algorithm>
#include <map>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "Core/ocrclass/letters/letter_operations.h"
#include "Core/ocrclass/records/candidate.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/text_line.h"
#include "Core/ocrclass/records/word_lattice.h"
#include "Engine/classifiers/classification_passes.h"
#include "Engine/classifiers/classifier_set.h"
#include "Engine/words/readings/chosen_text.h"
#include "host/text/characters.h"
#include "host/text/letter_shapes.h"

namespace zenk {

namespace {

// Gives 0 for a word without a line or without fixed pitch, and mend_typed_words passes over
// these.
i32 typed_pitch(const WORD_ALT& word) {
  const LINE_REC* line = word.first_word ? word.first_word->line : nullptr;
  return line && line_test_flags(*line, LINE_REC::FIXED_PITCH) ? line->pitch : 0;
}

f64 middle_of(const WORD_ENTRY& entry) { return (entry.letter->box.x0 + entry.letter->box.x1) / 2.0; }

// Adds the characters that the candidates say, in both cases.
void add_codes(const LETTER_REC& letter, std::u16string& codes) {
  constexpr std::size_t MOST = 20;
  for (const CHOICE* choice : letter.candidates) {
    const u16 code = choice_code(*choice, 0);
    if (choice->count != 1 || !ChrUIsAlNum(code)) continue;
    // A capital brings its small letter along, while a small letter adds just itself. The order of
    // the candidates is kept, and spell() tries the codes in that order.
    for (const u16 either : {code, ChrUConv2Lower(code)})
      if (const auto one = static_cast<char16_t>(either); codes.find(one) == codes.npos && codes.size() < MOST)
        codes += one;
  }
}

// Letters that already span exactly these clumps give their candidates first. Then the clumps are
// classified as one new letter, which adds what is not yet among the codes.
std::u16string read_as_one(const LETTER_REC& first, const LETTER_REC& last, POLY_REGN& region) {
  std::u16string codes;
  for (const LETTER_REC* known : first.first_clump->letters)
    if (known->end_clump == last.end_clump) add_codes(*known, codes);
  if (const auto letter = letter_free_standing(*first.first_clump, last.end_clump, region.clumps)) {
    classset_classify_quietly(classifier_set(), *letter, region);
    add_codes(*letter, codes);
  }
  return codes;
}

// Made anew for one word: the bounds, parts and tries are not reset, so mend() is to run once.
class TYPED_WORD {
 public:
  TYPED_WORD(WORD_CHOICE& reading, i32 pitch, POLY_REGN& region, PFSM_FACTORY& dictionary)
      : reading_(reading), entries_(reading.entries), pitch_(pitch), region_(region), dictionary_(dictionary) {}

  // Joins letters until each cell has one, if the dictionary knows the word then. Marks at its ends stay.
  void mend() {
    constexpr std::size_t SHORTEST = 3, MOST_TOO_MANY = 3;
    constexpr f64 ROUNDED = 1.35;  // half a letter may have been read as the last one
    const auto is_letter = [](const WORD_ENTRY& entry) { return ChrUIsAlNum(choice_code(*entry.choice, 0)); };
    // Has to come before the trimming, which looks into the choices, and before the middles are
    // taken from the letters.
    for (const WORD_ENTRY& entry : entries_)
      if (!entry.letter || !entry.choice || !entry.letter->first_clump) return;
    while (end_ > begin_ && !is_letter(entries_[end_ - 1])) --end_;
    while (end_ > begin_ && !is_letter(entries_[begin_])) ++begin_;
    if (end_ - begin_ < SHORTEST || is_number_with_mark()) return;
    std::size_t letters = 0;
    for (std::size_t i = begin_; i < end_; ++i) letters += entries_[i].choice->count;
    const f64 width = middle_of(entries_[end_ - 1]) - middle_of(entries_[begin_]);
    if (width <= 0) return;  // it goes on in the next line
    // From middle to middle there is one pitch less than there are cells, so 1 of the 1.35 makes
    // up for that and the rest is leeway. At pitch 20, a distance of 80 gives 5.35, thus 5 cells;
    // 74, with the last middle too far left, still gives 5.05.
    cells_ = static_cast<std::size_t>(width / pitch_ + ROUNDED);
    if (cells_ < SHORTEST || letters <= cells_ || letters > cells_ + MOST_TOO_MANY || !spell(begin_)) return;
    for (const PART& part : parts_) {
      read_letter_as(reading_, part.first, part.code);
      // The entries that were joined to the first one are blanked. The parts hold indexes from
      // before the changes, so entries must keep their places here.
      for (std::size_t i = 1; i < part.count; ++i) read_letter_as(reading_, part.first + i, CODE_NULL);
    }
  }

 private:
  struct PART {
    std::size_t first, count;
    char16_t code;
  };

  // "10:36", "4.50": columns of figures stand as regularly as typewriting, and their marks take no whole cell.
  bool is_number_with_mark() const {
    bool has_mark = false;
    for (std::size_t i = begin_; i < end_; ++i) {
      const u16 code = choice_code(*entries_[i].choice, 0);
      const bool is_mark = is_one_of(code, u":.,");
      if (!is_mark && !ChrUIsDigit(code)) return false;
      has_mark |= is_mark;
    }
    return has_mark;
  }

  // Whether what begins at the entry can complete the parts so far to a word.
  bool spell(std::size_t first) {
    if (first == end_) return parts_.size() == cells_ && is_word();
    if (parts_.size() >= cells_ || --tries_left_ < 0) return false;
    // Wider groups go first, so a joined reading wins over separate letters where both would make
    // a word.
    for (std::size_t count = MOST_PARTS; count > 0; --count) {
      if (first + count > end_) continue;
      for (const char16_t code : codes_at(first, count)) {
        parts_.push_back({first, count, code});
        if (spell(first + count)) return true;
        parts_.pop_back();
      }
    }
    return false;
  }

  bool is_word() const {
    std::u16string word;
    for (const PART& part : parts_) word += part.code;
    // Digits alone pass without the dictionary.
    return std::ranges::all_of(word, ChrUIsDigit) || dictionary_.has_word(word);
  }

  std::u16string codes_at(std::size_t first, std::size_t count) {
    constexpr f64 WIDEST = 1.3;  // cells
    const LETTER_REC &left = *entries_[first].letter, &right = *entries_[first + count - 1].letter;
    // A single character stays as it was read, whatever its width, except that "l" and "1" may
    // stand for each other or for "I".
    if (count == 1 && entries_[first].choice->count == 1) {
      const u16 code = choice_code(*entries_[first].choice, 0);
      return code == 'l' || code == '1' ? u"lI1" : std::u16string{static_cast<char16_t>(code)};
    }
    // At pitch 20, pieces that together span more than 26 pixels cannot be one letter.
    if (right.box.x1 - left.box.x0 > WIDEST * pitch_) return {};
    // The search comes to the same group along many paths; keeping the codes, even when there are
    // none, saves classifying it again.
    const auto [known, is_new] = joined_.try_emplace({first, count});
    if (is_new) known->second = read_as_one(left, right, region_);
    return known->second;
  }

  static constexpr std::size_t MOST_PARTS = 3;

  WORD_CHOICE& reading_;
  const std::vector<WORD_ENTRY>& entries_;
  const i32 pitch_;
  POLY_REGN& region_;
  PFSM_FACTORY& dictionary_;
  // end_ is set from entries_, which must therefore be declared before it.
  std::size_t begin_ = 0, end_ = entries_.size(), cells_ = 0;
  std::vector<PART> parts_;
  std::map<std::pair<std::size_t, std::size_t>, std::u16string> joined_;
  // Shared by all branches of the search, so that a long word with many codes ends unchanged
  // instead of taking too long.
  int tries_left_ = 1000;
};

// A typewriter has one dash for all purposes. Behind a letter it is a hyphen, however wide it looks. Worn ones bend
// like a tilde, which no typewriter has.
void read_hyphens(WORD_CHOICE& reading) {
  constexpr u16 EN_DASH = 0x2013, EM_DASH = 0x2014;
  const std::vector<WORD_ENTRY>& entries = reading.entries;
  for (std::size_t i = 0; i < entries.size(); ++i) {
    const u16 code = code_of(entries[i]);
    const bool is_dash = code == EN_DASH || code == EM_DASH;
    // A dash at the start, or behind a figure or a mark, stays as it is; a tilde is replaced
    // anywhere.
    if (code == '~' || (is_dash && i > 0 && ChrUIsAlpha(code_of(entries[i - 1])))) read_letter_as(reading, i, '-');
  }
}

}  // namespace

void mend_typed_words(std::span<POLY_REGN* const> regions, PFSM_FACTORY& dictionary) {
  for_chosen_words(regions, [&dictionary](const CHOSEN_WORD& word) {
    const i32 pitch = typed_pitch(word.alternative);
    if (pitch <= 0) return;
    TYPED_WORD(word.reading, pitch, word.region, dictionary).mend();
    read_hyphens(word.reading);
  });
}

}  // namespace zenk
