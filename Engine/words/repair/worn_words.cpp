/*
 * Weighs the image of each letter against a set of characters and rereads words or lone marks by
 * the sums. costs_of() turns shares into costs, one for each character in the order of
 * `characters`, and what follows relies on that order. Two ways lead from there to a word: a walk
 * along the dictionary that wants one clear winner, or a comparison with counted words of the same
 * length, where frequency weighs in. The reading is changed only at the end, letter by letter, so
 * a refusal before that leaves it as it was.
 */
#include "Engine/words/repair/worn_words.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <span>
#include <vector>

#include "Core/ocrclass/letters/letter_image.h"
#include "Core/ocrclass/records/candidate.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/region.h"
#include "Engine/analysis/confidence.h"
#include "Engine/classifiers/slot/classifier_module.h"
#include "Engine/words/readings/chosen_text.h"
#include "host/text/characters.h"
#include "host/text/letter_shapes.h"
#include "host/text/pcc.h"
#include "host/text/word_machines.h"
#include "host/text/word_shares.h"

namespace zenk {

namespace {

// Empty when there is no image or its shares cannot be had, which callers must test for. The
// letter must have a first clump, whose lines give the heights.
LETTER_COSTS costs_of(LETTER_REC& letter, const POLY_REGN& region, std::u16string_view characters) {
  constexpr f32 LEAST = 1e-4f;  // share; a damaged letter may be anything
  const CLUMP& clump = *letter.first_clump;
  const LETTER_TO_READ drawn(letter, 0, region);
  const PIXELS& image = drawn.image();
  std::vector<f32> shares(characters.size());
  if (image.empty() || !_pcc_set_bitmap(letter.box.y0, letter.box.x0, image.image_data(), image.x_size(),
                                        image.y_size(), image.bytes_per_line()))
    return {};
  _pcc_set_sublines(clump.baseline - clump.cap_line, clump.baseline - clump.x_line, clump.baseline);
  if (!_pcc_shares(characters, shares)) return {};
  // The floor comes first, so that the division below is never by zero and no single letter rules
  // a word out: shares of 0.8 and 0.00001 become 1 and 0.000125 of the greatest.
  for (f32& share : shares) share = std::max(share, LEAST);
  const f32 most = std::ranges::max(shares);
  LETTER_COSTS costs;
  for (const f32 share : shares) costs.push_back(-confidence_of_share(share / most));
  return costs;
}

// The mark of a note behind the word.
bool is_raised_figure(const WORD_ENTRY& entry) {
  constexpr i32 RISE = 4;  // part of the x-height
  if (!ChrUIsDigit(code_of(entry))) return false;
  const CLUMP& clump = *entry.letter->first_clump;
  // Rows count downwards: with an x-height of 20, the bottom of the figure must be more than 5
  // above the baseline.
  return RISE * (clump.baseline - entry.letter->box.y1) > clump.baseline - clump.x_line;
}

// Names in programs and addresses have full stops inside. One that has lost no more than its roundness is low and
// small; what is left of a hyphen stands higher, what is left of a letter is taller.
bool is_stop(const WORD_ENTRY& entry) {
  constexpr i32 RAISED = 15, TALL = 45;  // hundredths of the x-height
  if (code_of(entry) != '.') return false;
  const I2BOX& box = entry.letter->box;
  const CLUMP& clump = *entry.letter->first_clump;
  const i32 x_height = clump.baseline - clump.x_line;
  return 100 * (clump.baseline - box.y1) < RAISED * x_height && 100 * box.height() < TALL * x_height;
}

// The words of the dictionary that look like a row of letters, best first.
class LOOK_UP {
 public:
  LOOK_UP(std::u16string_view characters, std::span<const LETTER_COSTS> letters)
      : characters_(characters), letters_(letters) {}

  std::u16string find(PFSM_FACTORY& dictionary) {
    constexpr i32 OF_LETTER = -right_in(0.607), CLEARLY = -right_in(0.135);
    const i32 most = OF_LETTER * static_cast<i32>(letters_.size());
    // Both start at the dearest cost that could still matter. A single find at or under `most`
    // thus passes the margin, as second_ has stayed at least CLEARLY above it.
    best_ = second_ = most + CLEARLY;
    follow(PFSM_HANDLE(dictionary.get_dict_machine()), 0);
    return best_ <= most && second_ - best_ >= CLEARLY ? found_ : std::u16string();
  }

 private:
  void follow(PFSM_HANDLE place, i32 cost) {
    constexpr int MOST_STEPS = 3000;  // of a word that looks like nothing
    if (++steps_ > MOST_STEPS) return;
    if (text_.size() == letters_.size()) return place.at_end() ? note(cost) : void();
    const LETTER_COSTS& costs = letters_[text_.size()];
    for (std::size_t i = 0; i < characters_.size(); ++i) {
      // A row that already costs as much as the second best can neither win nor narrow the margin.
      // This holds only while no cost is negative.
      if (cost + costs[i] >= second_) continue;
      const PFSM_HANDLE next(place.advance(characters_[i]));
      if (!next.is_set()) continue;
      text_.push_back(characters_[i]);
      follow(next, cost + costs[i]);
      text_.pop_back();
    }
  }
  void note(i32 cost) {
    // The old best becomes the second. Two words of equal cost leave no margin, and find() then
    // gives neither.
    if (cost < best_)
      second_ = best_, best_ = cost, found_ = text_;
    else
      second_ = std::min(second_, cost);
  }

  std::u16string_view characters_;
  std::span<const LETTER_COSTS> letters_;
  i32 best_ = 0, second_ = 0;
  int steps_ = 0;
  std::u16string text_, found_;
};

}  // namespace

std::u16string word_characters(i32 language) {
  constexpr char16_t LAST = 0x4ff;  // of the alphabets that are read
  std::u16string characters = u"'-";
  for (char16_t c = u'a'; c <= LAST; ++c)
    if (ChrUIsLower(c) && (c <= u'z' || ChrIsLetterOfLanguage(language, c))) characters += c;
  return characters;
}

std::u16string find_likely_word(std::u16string_view characters, std::span<const LETTER_COSTS> letters,
                                PFSM_FACTORY& dictionary) {
  return LOOK_UP(characters, letters).find(dictionary);
}

std::u16string_view find_usual_word(std::u16string_view word, std::u16string_view characters,
                                    std::span<const LETTER_COSTS> letters, const WORD_SHARES& shares) {
  constexpr f64 RARE = 1e-6;  // share of a word that nobody has counted: it may be a name, or of another language
  constexpr f64 CLEARLY = 0.5, SCALE = 81920;  // powers of ten, as confidences count them
  // Some 1,700 words have as many letters, and few of them look at all like this one.
  constexpr std::size_t CODES = 0x500;
  std::array<u16, CODES> places;
  // The index past the last one stands for characters that have no cost of their own; they are
  // charged as if there were no confidence in them at all.
  const u16 unknown = static_cast<u16>(characters.size());
  places.fill(unknown);
  for (u16 i = 0; i < unknown; ++i)
    if (characters[i] < CODES) places[characters[i]] = i;
  // Ends early where the letters alone cost that much.
  const auto cost_of = [&](std::u16string_view other, f64 share, f64 limit) {
    i64 of_letters = 0;
    for (std::size_t i = 0; i < letters.size(); ++i) {
      const u16 place = other[i] < CODES ? places[other[i]] : unknown;
      of_letters += place == unknown ? -NO_CONFIDENCE : letters[i][place];
      if (static_cast<f64>(of_letters) >= limit) return limit;
    }
    return -SCALE * std::log10(std::max(share, RARE)) + static_cast<f64>(of_letters);
  };
  // Another word must beat the one read by half a power of ten. If that one is uncounted and the
  // other has a share of 1e-3, the other gains three powers, so its letters may cost up to 2.5
  // powers more, which is 204800 in these units.
  f64 least = cost_of(word, shares.share_of(word), std::numeric_limits<f64>::max()) - CLEARLY * SCALE;
  for (const auto& [other, share] : shares.of_length(letters.size())) {
    if (share < RARE) continue;
    // Once a word has been replaced, the next one needs only to be cheaper, with no margin.
    if (const f64 cost = cost_of(other, share, least); cost < least) least = cost, word = other;
  }
  return word;
}

bool read_as_usual_word(WORD_CHOICE& reading, const POLY_REGN& region, std::u16string_view characters,
                        const WORD_SHARES& shares) {
  constexpr std::size_t SHORTEST = 2, LONGEST = 12;
  const std::vector<WORD_ENTRY>& entries = reading.entries;
  std::size_t first = 0, end = entries.size();
  while (first < end && !ChrUIsAlNum(code_of(entries[first]))) ++first;
  while (end > first && !ChrUIsAlNum(code_of(entries[end - 1]))) --end;
  // The part behind the apostrophe is taken if at least two letters are left: "l'eau" is looked up
  // as "eau". In "don't" only the "t" follows, so the apostrophe stays in and the word is refused
  // below.
  for (std::size_t i = first; i + SHORTEST < end; ++i)
    if (is_one_of(code_of(entries[i]), u"'\u2019")) first = i + 1;  // "l'eau"
  const std::size_t size = end - first;
  if (size < SHORTEST || size > LONGEST || shares.of_length(size).empty()) return false;
  std::u16string word;
  std::vector<LETTER_COSTS> letters;
  for (const WORD_ENTRY& entry : std::span(entries).subspan(first, size)) {
    // All letters are checked before any is drawn, since one that is not small refuses the whole
    // word.
    if (!ChrUIsLower(code_of(entry)) || !entry.letter->first_clump) return false;
    word += static_cast<char16_t>(code_of(entry));
  }
  for (const WORD_ENTRY& entry : std::span(entries).subspan(first, size)) {
    letters.push_back(costs_of(*entry.letter, region, characters));
    if (letters.back().empty()) return false;
  }
  const std::u16string_view usual = find_usual_word(word, characters, letters, shares);
  for (std::size_t i = 0; i < size; ++i)
    if (usual[i] != word[i]) read_letter_as(reading, first + i, usual[i]);
  return usual != word;
}

bool read_as_spaced_mark(WORD_CHOICE& reading, const POLY_REGN& region) {
  constexpr struct {
    char16_t mark;
    std::u16string_view alike;  // and the mark
  } MARKS[] = {{u'!', u"!1tlIi|"}, {u'?', u"?7P"}, {u':', u":8i1"}, {u';', u";8ij1"}};
  constexpr i32 UNLIKE = -right_in(0.01);  // no figure of plain print looks that much like its mark
  LETTER_REC* const letter = reading.text.size() == 1 ? reading.entries.front().letter : nullptr;
  if (!letter || !letter->first_clump) return false;
  // The marks are tried in turn: a "1" is compared with "!", then with ":" and last with ";".
  for (const auto& [mark, alike] : MARKS) {
    // The search starts behind the mark itself, so a reading that is this mark already is passed
    // over.
    if (alike.find(reading.text.front(), 1) == alike.npos) continue;
    const LETTER_COSTS costs = costs_of(*letter, region, alike);
    // The mark stands first in `alike`, so the first cost is its own.
    if (costs.empty() || costs.front() > UNLIKE) continue;
    read_letter_as(reading, 0, mark);
    return true;
  }
  return false;
}

bool read_as_likely_word(WORD_CHOICE& reading, const POLY_REGN& region, std::u16string_view characters,
                         PFSM_FACTORY& dictionary) {
  constexpr std::size_t SHORTEST = 4, LONGEST = 20;
  const std::vector<WORD_ENTRY>& entries = reading.entries;
  std::size_t first = 0, end = entries.size();
  while (first < end && !ChrUIsAlNum(code_of(entries[first]))) ++first;
  while (end > first && (!ChrUIsAlNum(code_of(entries[end - 1])) || is_raised_figure(entries[end - 1]))) --end;
  if (end - first < SHORTEST || end - first > LONGEST || ChrUIsUpper(code_of(entries[first]))) return false;
  const std::span<const WORD_ENTRY> word = std::span(entries).subspan(first, end - first);
  const auto is_small = [](const WORD_ENTRY& entry) { return ChrUIsLower(code_of(entry)); };
  const auto is_gap = [](const WORD_ENTRY& entry) {
    return !entry.letter || !entry.choice || !entry.letter->first_clump || clump_space_kind(*entry.letter->first_clump);
  };
  // Half of the entries may be something other than small letters: "t1l3" passes, "t113" does not.
  // is_gap() must go before is_stop(), which uses the letter and its clump without asking whether
  // they are there.
  if (2 * std::ranges::count_if(word, is_small) < std::ssize(word) || std::ranges::any_of(word, is_gap) ||
      std::ranges::any_of(word, is_stop))
    return false;

  std::vector<LETTER_COSTS> letters;
  for (const WORD_ENTRY& entry : word) {
    letters.push_back(costs_of(*entry.letter, region, characters));
    if (letters.back().empty()) return false;
  }
  const std::u16string likely = find_likely_word(characters, letters, dictionary);
  for (std::size_t i = 0; i < likely.size(); ++i)
    if (code_of(reading.entries[first + i]) != likely[i]) read_letter_as(reading, first + i, likely[i]);
  // True also when the word found is the one that was read and nothing changed, unlike
  // read_as_usual_word().
  return !likely.empty();
}

}  // namespace zenk
