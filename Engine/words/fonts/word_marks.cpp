/*
 * Judges words by the letters in them and marks the letters and candidates that make up the text.
 * The judgements walk the clumps from a word's first up to, but not including, the end clump of
 * its last word, and count marks, shapes or codes. Italic votes are then carried over to undecided
 * neighbours, so there the order of the words matters. The functions on spans jump behind each
 * alternative they find.
 */
#include "Engine/words/fonts/word_marks.h"

#include <algorithm>
#include <array>
#include <string_view>

#include "Core/ocrclass/letters/clump_measures.h"
#include "Core/ocrclass/letters/clump_slant.h"
#include "Core/ocrclass/letters/letter_operations.h"
#include "Core/ocrclass/records/candidate.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/letter.h"
#include "host/text/characters.h"

namespace zenk {
namespace {

bool one_of(std::u16string_view set, u16 code) { return set.find(static_cast<char16_t>(code)) != set.npos; }

// What is asked about each letter of a page, again and again.
class CODE_SET {
 public:
  consteval explicit CODE_SET(std::u16string_view codes) {
    for (const char16_t code : codes) bits_[code >> 6] |= u64{1} << (code & 63);  // beyond Latin-1 this is no constant
  }
  // Codes from 256 on are in no set, and the test keeps the index within the four words. For
  // example "i" is 105: word 1, bit 41.
  bool has(u16 code) const { return code < 256 && (bits_[code >> 6] >> (code & 63) & 1); }

 private:
  std::array<u64, 4> bits_{};
};
constexpr CODE_SET STROKES(u"il1IjJ"), SELDOM_LEAN(u"cetimafjM4"), SLOPING(u"7v"), SLOPING_SIDES(u"7WwYy"),
    THIN(u"il1"), WITH_FEET(u"apnmt"), LIKE_DIGITS(u"1Il0Oo.,:;-/+");

// Calls `visit(clump, letter, code)` for each clump of the word that is no space, with the letter of that clump alone
// and what its first candidate reads.
template <class F>
void for_each_letter(const WORD_ALT& word, const POLY_REGN& region, F visit) {
  // An alternative may span several words, so the end is that of its last one. A null end runs to
  // the end of the region's clumps.
  const CLUMP* end = word.last_word->end_clump;
  for (CLUMP* clump = word.first_word->first_clump; clump && clump != end; clump = region.clumps.get_next(clump)) {
    if (clump_space_kind(*clump)) continue;
    const LETTER_REC* letter = letter_first_main(clump->letters);
    if (!letter) continue;
    const CHOICE* first = letter->candidates.front();
    // A letter without candidates gets code 0, which is in none of the sets, so its marks still
    // count in italic_evidence.
    visit(*clump, *letter, first ? choice_code(*first, 0) : u16{0});
  }
}

// What speaks for italic type, and what against it.
struct FONT_EVIDENCE {
  int italic = 0, upright = 0;           // marks of letters
  int slanted = 0, straight = 0;         // measured slants
  int checked = 0, light = 0, open = 0;  // letters whose shape fits a slanted one, and those that seldom lean
};

FONT_EVIDENCE italic_evidence(const WORD_ALT& word, const POLY_REGN& region) {
  constexpr f64 DENSE = 0.7, LIGHT = 0.55;  // ink in the letter's box: slanted letters leave corners free
  FONT_EVIDENCE found;
  for_each_letter(word, region, [&](CLUMP& clump, const LETTER_REC& letter, u16 code) {
    bool is_light = false;
    if (ChrUIsAlNum(code) && !STROKES.has(code)) {
      const f64 box = static_cast<f64>(clump.box.width()) * clump.box.height();
      const f64 density = box > 0 ? clump_area(clump) / box : 1;
      // Ink of 360 in a box of 20 by 30 is 0.6: checked and light. With 300 it is 0.5 and only
      // checked; an empty box is neither.
      is_light = density > LIGHT && density < DENSE;
      found.checked += density < DENSE;
      found.light += is_light;
    }
    found.open += SELDOM_LEAN.has(code);
    if (!SLOPING.has(code)) {
      const bool serif = letter_test_flags(letter, LETTER_REC::WITH_SERIF);
      const bool italic = letter_test_flags(letter, LETTER_REC::ALT_ABOVE);
      const bool upright = letter_test_flags(letter, LETTER_REC::ALT_BELOW);
      // Thin letters with serifs can speak only for italic, and the marks of light ones with
      // serifs and feet are left out. Where both marks are set, italic wins.
      if (serif && THIN.has(code))
        found.italic += italic;
      else if (!(serif && is_light && WITH_FEET.has(code)))
        italic ? ++found.italic : found.upright += upright;
    }
    if (ChrUIsAlNum(code) && !SLOPING_SIDES.has(code)) {
      // A negative slant counts on neither side.
      const i32 slant = clump_slant(clump).x;
      found.slanted += slant > 0;
      found.straight += slant == 0;
    }
  });
  return found;
}

// The candidate with that code that stands first, or null.
CHOICE* candidate_with_code(const LETTER_REC& letter, u16 code) {
  for (CHOICE* choice : letter.candidates)
    if (choice_code(*choice, 0) == code) return choice;
  return nullptr;
}
void mark_chosen(CHOICE* choice) {
  if (choice) choice->set(CHOICE::Opt);
}

}  // namespace

i32 word_italic_vote(const WORD_ALT& word, const POLY_REGN& region) {
  const FONT_EVIDENCE found = italic_evidence(word, region);
  const int lean = found.slanted - found.straight;
  const int vote = found.italic - found.upright + lean;
  const int all = found.italic + found.upright + found.slanted + found.straight;
  // Whole division: of 10 checked letters 4 must be light. Below 4 checked, one is enough.
  const bool shape = found.light > found.checked / 3 || (found.light > 0 && found.checked < 4);
  if (all < 2 || (all < 4 && vote != all && vote != -all)) return 0;
  if (vote > 0 || !shape) {
    // Few marks need a clear majority: 4 to 1 of five, 4 to 2 of six, 5 to 2 of seven. From eight
    // on the plain difference counts.
    if (all < 6) return vote > 2 - all && vote < all - 2 ? 0 : vote;
    if (all > 7) return vote;
    return vote >= all - 4 || vote <= 4 - all ? vote : 0;
  }
  // From here on the vote is not above 0, but the shapes look slanted, so balanced marks give at
  // least 1, and a lean of 2 outweighs the letters' marks. Of 8 marks a vote of -3 becomes 0, and
  // -4 stands only if fewer than 4 letters seldom lean.
  if (all >= 6 && vote == 0) return lean > 1 ? lean : 1;
  if (lean >= 2) return lean;
  if (all >= 3 && vote > -(all / 2) && vote < 0) return 0;
  return found.open < all / 2 ? vote : 0;
}

void mark_italic_words(std::span<POLY_REGN* const> regions) {
  for (POLY_REGN* region : regions) {
    const auto vote_of = [&](const WORD_ALT* word) { return word ? word_italic_vote(*word, *region) : 0; };
    bool after_italic = false;
    for (WORD_REC* first : region->words)
      for (WORD_ALT* word : first->alternatives) {
        const i32 vote = vote_of(word);
        bool italic = vote > 0 || (vote == 0 && after_italic);
        if (vote == 0 && !after_italic) {
          const i32 before = vote_of(first->incoming.empty() ? nullptr : first->incoming.front());
          const i32 behind = vote_of(word->next_word ? word->next_word->alternatives.front() : nullptr);
          // Where nothing italic precedes, one italic neighbour is enough, provided that the other
          // is not upright.
          italic = before >= 0 && behind >= 0 && (before > 0 || behind > 0);
        }
        // An undecided word leaves this as it is: votes 3, 0, 0, -2 make three italic words and an
        // upright one.
        if (vote != 0) after_italic = vote > 0;
        word_alt_set_flag(*word, WORD_ALT::ITALIC, italic);
      }
  }
}

void mark_numeric_words(std::span<POLY_REGN* const> regions) {
  for (POLY_REGN* region : regions)
    for (WORD_REC* first : region->words)
      for (WORD_ALT* word : first->alternatives) {
        int digits = 0, others = 0;
        const CLUMP* end = word->last_word->end_clump;
        for (CLUMP* clump = first->first_clump; clump && clump != end; clump = region->clumps.get_next(clump)) {
          const LETTER_REC* letter = clump->letters.front();
          const CHOICE* top = letter ? letter_top_choice(*letter) : nullptr;
          const u16 code = top ? choice_code(*top, 0) : u16{CODE_REJECT};
          // Unread clumps count as digits only; 2 to 9 and the listed signs count on both sides,
          // 0, 1 and their likes on neither. So "3.50a" has 2 digits against 3 others, and 4 > 3
          // makes it numeric.
          digits += code == CODE_REJECT || (code >= u'2' && code <= u'9') || one_of(u"$¢£¤¥º€", code);
          others += code != CODE_REJECT && !LIKE_DIGITS.has(code);
        }
        word_alt_set_flag(*word, WORD_ALT::NUMERIC, 2 * digits > others);
      }
}

SERIF_COUNTS word_serif_counts(const WORD_ALT& word, const POLY_REGN& region) {
  SERIF_COUNTS counts;
  for_each_letter(word, region, [&](const CLUMP&, const LETTER_REC& letter, u16 code) {
    if (!ChrUIsAlNum(code)) return;
    if (letter_test_flags(letter, LETTER_REC::WITH_SERIF))
      ++counts.serif;
    else if (letter_test_flags(letter, LETTER_REC::WITHOUT_SERIF))
      ++counts.sans;
    else
      ++counts.unmarked;
  });
  return counts;
}

void regions_make_span_alternatives(std::span<POLY_REGN* const> regions) {
  constexpr int SURE_SPACE = 3;
  for (POLY_REGN* region : regions)
    for (WORD_REC* word = region->words.front(); word && word->first_clump;) {
      const WORD_ALT* span = word_span_alternative(*word, SURE_SPACE);
      // Words within a span start none of their own.
      word = span ? span->next_word : region->words.get_next(word);
    }
}

void line_apply_mode(int kind, std::span<POLY_REGN* const> regions) {
  for (POLY_REGN* region : regions)
    for (WORD_REC* word = region->words.front(); word && word->first_clump;) {
      const WORD_ALT* chosen = kind <= 1 ? word->alternatives.front() : word_span_alternative(*word, std::min(kind, 3));
      if (!chosen) {
        word = region->words.get_next(word);
        continue;
      }
      CLUMP* end = chosen->last_word->end_clump;
      for (CLUMP* clump = word->first_clump; clump && clump != end; clump = region->clumps.get_next(clump)) {
        LETTER_REC* letter = clump->letters.front();
        if (!letter) continue;
        letter_set_flags(*letter, LETTER_REC::CHOSEN);
        CHOICE* choice = letter->candidates.front();
        if (clump_space_kind(*clump)) {  // the word goes on over it
          choice = candidate_with_code(*letter, CODE_BREAK);
          // Without a break among them the loop ends on the last candidate; with one it changes
          // nothing. No candidates leave null, which mark_chosen ignores.
          for (CHOICE* last : letter->candidates)
            if (!choice || choice_code(*choice, 0) != CODE_BREAK) choice = last;
        }
        mark_chosen(choice);
      }
      // The space that ends the alternative lies outside the loop above, and is marked as a space
      // instead of a break.
      if (end && clump_space_kind(*end) && end->letters.front()) {
        letter_set_flags(*end->letters.front(), LETTER_REC::CHOSEN);
        mark_chosen(candidate_with_code(*end->letters.front(), CODE_SPACE));
      }
      word = chosen->next_word;
    }
}

}  // namespace zenk
