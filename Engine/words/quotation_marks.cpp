/*
 * Joins pairs of marks that are one quotation mark, and on request replaces straight marks by
 * directed ones. fix_chosen_quotes works region by region: it collects the pairs, drops the
 * readings, merges the letters and reads the region again, then lets direct_quotes judge each mark
 * by its shape. After the last region, direct_quotes_by_place judges the marks of all regions
 * together by their style and their neighbours. Codes are changed in the candidates themselves, so
 * a region has to go through reread_region before its readings agree with them.
 */
#include "Engine/words/quotation_marks.h"

#include <algorithm>
#include <memory>
#include <set>
#include <string_view>
#include <utility>
#include <vector>

#include "Core/ocrclass/letters/clump_measures.h"
#include "Core/ocrclass/letters/clump_merging.h"
#include "Core/ocrclass/letters/letter_operations.h"
#include "Core/ocrclass/records/candidate.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/engine_state.h"
#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/word_lattice.h"
#include "Engine/classifiers/classification_passes.h"
#include "Engine/classifiers/classifier_set.h"
#include "Engine/words/letters/mark_fixes.h"
#include "Engine/words/loop/word_loop.h"
#include "Engine/words/page_languages.h"
#include "Engine/words/repair/word_regrouping.h"
#include "Engine/words/search/dictionaries.h"
#include "host/base/settings.h"
#include "host/text/characters.h"
#include "host/text/letter_shapes.h"

namespace zenk {

namespace {

constexpr u16 LEFT_SINGLE = 0x2018, RIGHT_SINGLE = 0x2019, LEFT_DOUBLE = 0x201c, RIGHT_DOUBLE = 0x201d,
              LOW_DOUBLE = 0x201e;

using REGIONS = std::span<POLY_REGN* const>;

// The two letters become one that says the code.
void merge_marks(const LETTER_REC& first, const LETTER_REC& second, u16 code, POLY_REGN& region) {
  std::unique_ptr<LETTER_REC> letter = letter_free_standing(*first.first_clump, second.end_clump, region.clumps);
  // Without a free-standing letter nothing has been changed yet, and the two marks stay as they
  // are.
  if (!letter) return;
  // The code is forced while the letter is still held here; letter_merge_clumps takes over its
  // ownership.
  classset_force_code(classifier_set(), *letter, code, region);
  letter_merge_clumps(std::move(letter), region.clumps);
}

struct QUOTE_PAIR {
  LETTER_REC* first;
  LETTER_REC* second;
  u16 code;
};

// Pairs are collected before the first is merged, since that ends the letters that the readings name.
std::vector<QUOTE_PAIR> find_quote_pairs(const POLY_REGN& region) {
  std::vector<QUOTE_PAIR> pairs;
  for (const REGION_WORD& word : region.chosen_words) {
    if (word_alt_test_flag(*word.alternative, WORD_ALT::EXCLUDED)) continue;
    const std::vector<WORD_ENTRY>& entries = word.reading->entries;
    const auto part = [&](std::size_t i) -> MARK_PART {
      // A place past the end gives an empty part, so the call with i + 2 needs no check of its own
      // at the last pair.
      if (i >= entries.size() || !entries[i].letter || !entries[i].choice) return {};
      return {entries[i].letter->first_clump, entries[i].choice};
    };
    for (std::size_t i = 0; i + 1 < entries.size(); ++i) {
      const MARK_PART first = part(i), second = part(i + 1);
      // The clumps are tested first: an empty part has none, and only then may the letters of both
      // entries be looked into. Each mark must be a single clump, with no space noted at the
      // first.
      const bool are_marks = first.clump && second.clump && !clump_space_kind(*first.clump) &&
                             entries[i].letter->clump_count == 1 && entries[i + 1].letter->clump_count == 1;
      const u16 code = are_marks ? quote_pair_code(first, second, part(i + 2)) : u16{0};
      if (!code) continue;
      pairs.push_back({entries[i].letter, entries[i + 1].letter, code});
      // The second mark is used up, so no letter gets into two pairs: of three marks in a row, a
      // pair at 0 and 1 leaves the search to go on at 2.
      ++i;
    }
  }
  return pairs;
}

// Every reading may name a letter that has gone.
void reread_region(POLY_REGN& region) {
  SetCurrentLanguage(region.language);
  for (WORD_REC* word : region.words)
    for (WORD_ALT* alternative : word->alternatives) {
      // Cancelling leaves the region half read and not regrouped; callers have to ask cancelled()
      // themselves.
      if (engine_state().cancelled()) return;
      watch_update_alternatives(*alternative, 2, region, word_machines());
    }
  regroup_words(language_pack(), region);
}

// Gives straight marks the direction of their heavy end. Whether there were any.
bool direct_quotes(POLY_REGN& region) {
  bool any = false;
  for (const REGION_WORD& word : region.chosen_words)
    for (const WORD_ENTRY& entry : word.reading->entries) {
      if (!entry.letter || !entry.choice || entry.choice->count != 1 || entry.choice->test(CHOICE::BadSL)) continue;
      const u16 code = choice_code(*entry.choice, 0);
      // Marks that already have a direction are not among these codes, so a second run leaves them
      // alone.
      if (code != '"' && code != '\'' && code != 0x60) continue;
      const int wider = clump_quote_wider_part(*entry.letter->first_clump);
      // Ends of equal weight tell nothing; the mark stays straight for direct_quotes_by_place to
      // settle.
      if (wider == 0) continue;
      const u16 single = wider < 0 ? LEFT_SINGLE : RIGHT_SINGLE, both = wider < 0 ? LEFT_DOUBLE : RIGHT_DOUBLE;
      choice_set_code(*entry.choice, code == '"' ? both : single);
      any = true;
    }
  return any;
}

// A quotation mark by the letters around it in its word.
struct PLACED_QUOTE {
  POLY_REGN* region;
  CHOICE* choice;
  bool has_text_before, is_behind_figure, has_text_behind;

  u16 code() const { return choice_code(*choice, 0); }
  bool is_double() const { return code() == '"' || code() == LEFT_DOUBLE || code() == RIGHT_DOUBLE; }
  // The straight marks and the grave accent lie below 0x100, the directed ones at 0x2018 and
  // above.
  bool is_directed() const { return code() > 0xff; }
  // In a word \"Yes\" with its marks, the first opens and the last closes. The apostrophe in don't
  // has text on both sides and does neither, and so does a mark standing alone.
  bool opens() const { return !has_text_before && has_text_behind; }
  bool closes() const { return has_text_before && !has_text_behind; }
};

std::vector<PLACED_QUOTE> find_placed_quotes(REGIONS regions) {
  constexpr std::u16string_view QUOTES = u"\"'`\u2018\u2019\u201c\u201d\u201e";
  std::vector<PLACED_QUOTE> quotes;
  for (POLY_REGN* region : regions)
    for (const REGION_WORD& word : region->chosen_words) {
      const std::size_t first = quotes.size();
      bool has_text = false, has_figure = false;
      for (const WORD_ENTRY& entry : word.reading->entries) {
        if (!entry.letter || !entry.choice || entry.choice->count != 1) continue;
        const u16 code = choice_code(*entry.choice, 0);
        // The mark is stored with what came before it, so this must happen before has_figure and
        // has_text take in the current code.
        if (is_one_of(code, QUOTES)) quotes.push_back({region, entry.choice, has_text, has_figure, false});
        // Set anew by each single character, so it tells only of the one directly before: a second
        // mark after 5 no longer stands behind a figure.
        has_figure = ChrUIsDigit(code);
        if (!ChrUIsAlNum(code)) continue;
        has_text = true;
        // Starts at the word's own first mark; those of earlier words keep their state.
        for (std::size_t i = first; i < quotes.size(); ++i) quotes[i].has_text_behind = true;
      }
    }
  return quotes;
}

// What the marks of a page look like. Those of many faces have ends that hardly differ, and of a few each time one
// seems heavier. But straight marks are never heavier below: that tells print with directed ones.
enum class QUOTE_STYLE { UNKNOWN, STRAIGHT, DIRECTED };
QUOTE_STYLE style_of(std::span<const PLACED_QUOTE> quotes) {
  constexpr i32 SOME = 5, ENOUGH = 3;  // one in so many; openings that all would seem straight
  i32 openings = 0, heavy_below = 0, heavy_above = 0;
  for (const PLACED_QUOTE& quote : quotes) {
    if (!quote.opens()) continue;
    ++openings;
    heavy_below += quote.code() == LEFT_SINGLE || quote.code() == LEFT_DOUBLE;
    heavy_above += quote.code() == RIGHT_DOUBLE;
  }
  // With 20 openings, 4 that are heavy below are enough, as 5 * 4 >= 20; with 21 the style stays
  // UNKNOWN. Heavy ones above count only when none is heavy below.
  if (heavy_below > 0) return SOME * heavy_below >= openings ? QUOTE_STYLE::DIRECTED : QUOTE_STYLE::UNKNOWN;
  return openings >= ENOUGH || heavy_above > 0 ? QUOTE_STYLE::STRAIGHT : QUOTE_STYLE::UNKNOWN;
}

// The code of each mark by its place.
class QUOTE_PLACES {
 public:
  explicit QUOTE_PLACES(QUOTE_STYLE style) : style_(style) {}

  void settle(PLACED_QUOTE& quote) {
    // A low mark is itself an opening one, so an earlier opening is forgotten, and the next
    // closing double mark is left as it was read.
    if (quote.code() == LOW_DOUBLE)
      opening_ = nullptr, is_low_open_ = true;
    else if (style_ == QUOTE_STYLE::STRAIGHT)
      write(quote, quote.is_double() ? u16{'"'} : u16{'\''});
    else if (quote.is_double())
      settle_double(quote);
    else if (style_ == QUOTE_STYLE::DIRECTED && !quote.is_directed())
      write(quote, quote.opens() ? LEFT_SINGLE : RIGHT_SINGLE);
  }
  const std::set<POLY_REGN*>& changed() const { return changed_; }

 private:
  void settle_double(PLACED_QUOTE& quote) {
    const bool all_directed = style_ == QUOTE_STYLE::DIRECTED;
    if (quote.opens()) {
      // Points into the caller's vector, which must not grow while marks are settled. It is kept
      // across words and regions, since a quotation may end far from its start.
      opening_ = &quote;
      if (all_directed) write(quote, LEFT_DOUBLE);
    } else if (quote.closes() && !std::exchange(is_low_open_, false)) {
      // One directed mark is enough to direct both, even with UNKNOWN style. With DIRECTED style
      // the opening was written just before, so any opening makes a pair: the mark in 12\" stays
      // straight only when nothing was opened.
      const bool is_pair = opening_ && (opening_->is_directed() || quote.is_directed());
      if (is_pair) write(*opening_, LEFT_DOUBLE);
      if (is_pair || (all_directed && !quote.is_behind_figure)) write(quote, RIGHT_DOUBLE);  // else it may be inches
      opening_ = nullptr;
    }
  }
  void write(PLACED_QUOTE& quote, u16 code) {
    // Only a real change marks the region, which spares the others a new reading.
    if (quote.code() == code) return;
    choice_set_code(*quote.choice, code);
    changed_.insert(quote.region);
  }

  const QUOTE_STYLE style_;
  PLACED_QUOTE* opening_ = nullptr;
  bool is_low_open_ = false;  // what closes it looks like an opening one
  std::set<POLY_REGN*> changed_;
};

void direct_quotes_by_place(REGIONS regions) {
  std::vector<PLACED_QUOTE> quotes = find_placed_quotes(regions);
  QUOTE_PLACES places(style_of(quotes));
  // All marks are settled before any region is read again, because a closing mark may still change
  // the opening one in an earlier region, and the quotes hold pointers to candidates.
  for (PLACED_QUOTE& quote : quotes) places.settle(quote);
  for (POLY_REGN* region : regions)
    if (places.changed().contains(region)) reread_region(*region);
}

}  // namespace

void fix_chosen_quotes(REGIONS regions) {
  for (POLY_REGN* region : regions) {
    if (engine_state().cancelled()) return;
    regroup_words(language_pack(), *region);
    const std::vector<QUOTE_PAIR> pairs = find_quote_pairs(*region);
    if (!pairs.empty()) {
      // Readings and chosen words name letters that merging ends, so they go first. The pairs hold
      // letters, not entries, and outlive this.
      for (WORD_REC* word : region->words)
        for (WORD_ALT* alternative : word->alternatives) alternative->readings.delete_all();
      region->chosen_words.clear();
      for (const QUOTE_PAIR& pair : pairs) merge_marks(*pair.first, *pair.second, pair.code, *region);
      letters_resequence(region->clumps.front(), nullptr, region->clumps);
      reread_region(*region);
    }
    if (sts_quoteInOrvel && direct_quotes(*region)) reread_region(*region);
  }
  // Waits until each region has its marks judged by shape, since the style is counted over all of
  // them.
  if (sts_quoteInOrvel) direct_quotes_by_place(regions);
}

}  // namespace zenk
