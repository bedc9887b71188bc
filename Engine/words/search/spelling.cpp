/*
 * Finds out whether a given text can be read from the letters between two clumps, and through
 * which candidates. One search weighs the ways by cost and allows for lookalikes, other case and
 * skipped letters; the other takes the first way whose candidates say the codes exactly. Both go
 * from clump to clump by the letters' ends, and remember the places they have been so that none is
 * searched twice.
 */
#include "Engine/words/search/spelling.h"

#include <algorithm>
#include <map>
#include <optional>
#include <set>
#include <string_view>
#include <tuple>

#include "Core/ocrclass/records/candidate.h"
#include "Core/ocrclass/records/letter.h"
#include "host/text/characters.h"

namespace zenk {
namespace {

// Ordered from mild to grave: a word's cost is the highest of them, so one skipped letter
// outweighs any number of changes of case.
constexpr int ALONE = 1, SAME_DIGIT = 2, OTHER_CASE = 3, PROPOSED = 4, WILD = 5;
constexpr int SKIP_NOTHING = 6, SKIP_MARK = 7, SKIP_LETTER = 8;
constexpr int MAX_IN_A_ROW = 2, MAX_SKIPS = 4;
constexpr std::size_t MAX_CODES = 3;  // of one letter

bool has_single_code(const LETTER_REC& letter, std::u16string_view codes) {
  for (const CHOICE* choice : letter.candidates)
    if (choice->is_combined() && choice->count == 1 &&
        codes.find(static_cast<char16_t>(choice->codes[0])) != codes.npos)
      return true;
  return false;
}

int code_cost(u16 read, u16 wanted, int source) {
  const auto both_of = [&](std::u16string_view set) {
    return set.find(static_cast<char16_t>(read)) != set.npos && set.find(static_cast<char16_t>(wanted)) != set.npos;
  };
  // A proposed candidate counts only when it says the wanted code itself; lookalikes and other
  // case are allowed just for the other sources. A "0" for a wanted "O" costs 2, an "a" for an "A"
  // 3.
  if (read == wanted) return source == CHOICE::AMBI ? PROPOSED : source == CHOICE::WILDCARD ? WILD : 0;
  if (source == CHOICE::AMBI || source == CHOICE::WILDCARD) return SPELL_IMPOSSIBLE;
  if (both_of(u"0O") || both_of(u"1Il")) return SAME_DIGIT;
  return ChrUConv2Upper(read) == ChrUConv2Upper(wanted) ? OTHER_CASE : SPELL_IMPOSSIBLE;
}

// A word's cost is that of its worst letter. What is left of the text can be reached from many sides, so each rest is
// searched once.
class SPELLER {
 public:
  SPELLER(std::span<const u16> codes, const CLUMP* end) : codes_(codes), end_(end) {}

  int cost(const CLUMP& start) { return best({&start, 0, 0, 0}).cost; }
  std::vector<WORD_ENTRY> entries(const CLUMP& start) {
    std::vector<WORD_ENTRY> entries;
    // An impossible way has no letter, so the result is then empty. Skipped letters leave no
    // entry.
    for (const WAY* way = &best({&start, 0, 0, 0}); way->letter; way = &best(*way->rest)) {
      if (way->choice) entries.push_back({way->letter, way->choice});
      if (!way->rest) break;
    }
    return entries;
  }

 private:
  // At a clump, with so many codes read, letters skipped in a row, and letters skipped in all.
  using PLACE = std::tuple<const CLUMP*, std::size_t, int, int>;
  struct WAY {
    int cost = SPELL_IMPOSSIBLE;
    LETTER_REC* letter = nullptr;
    CHOICE* choice = nullptr;   // null: skipped
    std::optional<PLACE> rest;  // none: the word's end
  };

  const WAY& best(const PLACE& place) {
    // The entry is made before the search fills it, while deeper calls add more; std::map keeps
    // iterators and references valid on insertion, which this needs.
    const auto [entry, is_new] = ways_.try_emplace(place);
    if (is_new) entry->second = search(place);
    return entry->second;
  }

  WAY search(const PLACE& place) {
    const auto [start, read, in_a_row, skipped] = place;
    const bool in_row = clump_test_flags(*start, CLUMP::ROW_RUN);
    WAY way;
    for (LETTER_REC* letter : start->letters) {
      bool matches = false;
      // Tries one to three codes on the same letter, so that a candidate such as "ffi" can match
      // as a whole.
      for (std::size_t count = 1; count <= MAX_CODES && read + count <= codes_.size(); ++count) {
        const auto [cost, choice] = match(*letter, codes_.subspan(read, count));
        if (!choice) continue;
        matches = true;
        go_on(way, *letter, choice, cost, {letter->end_clump, read + count, 0, skipped});
        if (way.cost == 0) return way;
      }
      // Skipping is tried only where no candidate matched, even if the matches led nowhere.
      if (!matches && !in_row && in_a_row < MAX_IN_A_ROW && skipped < MAX_SKIPS) {
        const int cost = skip_cost(*letter, in_a_row);
        if (cost < SPELL_IMPOSSIBLE)
          go_on(way, *letter, nullptr, cost, {letter->end_clump, read, in_a_row + 1, skipped + 1});
      }
      if (in_row) break;
    }
    return way;
  }

  void go_on(WAY& way, LETTER_REC& letter, CHOICE* choice, int cost, const PLACE& rest) {
    // The rest can only raise the cost, so a step that already costs as much as the best way so
    // far is dropped before the deeper search. Steps of 1, 3 and 0 make a word of 3.
    if (cost >= way.cost) return;
    const CLUMP* next = std::get<0>(rest);
    // The end counts only with all codes read; a letter that runs out of clumps elsewhere leads
    // nowhere.
    if (next == end_ || !next) {
      if (next == end_ && std::get<1>(rest) == codes_.size()) way = {cost, &letter, choice, {}};
      return;
    }
    cost = std::max(cost, best(rest).cost);
    if (cost < way.cost) way = {cost, &letter, choice, rest};
  }

  static std::pair<int, CHOICE*> match(const LETTER_REC& letter, std::span<const u16> codes) {
    std::pair<int, CHOICE*> found{SPELL_IMPOSSIBLE, nullptr};
    for (CHOICE* choice : letter.candidates) {
      if (choice->count != codes.size() || choice->test(CHOICE::Dup)) continue;
      int cost = 0;
      if (!choice->is_combined())
        cost = std::ranges::equal(choice_codes(*choice), codes) ? ALONE : SPELL_IMPOSSIBLE;
      else
        for (std::size_t i = 0; i < codes.size(); ++i)
          cost = std::max(cost, code_cost(choice->codes[i], codes[i], choice->source));
      if (cost < found.first) found = {cost, choice};
    }
    return found;
  }

  static int skip_cost(const LETTER_REC& letter, int in_a_row) {
    using namespace std::string_view_literals;
    // The sv literals keep the leading \0 in the set; as plain pointers they would end there and
    // the set would be empty.
    if (has_single_code(letter, in_a_row == 0 ? u"\0\x1f\x0f"sv : u"\0\x1f"sv)) return SKIP_NOTHING;
    if (has_single_code(letter, u"'`-_,.\"")) return SKIP_MARK;
    return in_a_row == 0 ? SKIP_LETTER : SPELL_IMPOSSIBLE;
  }

  std::span<const u16> codes_;
  const CLUMP* end_;
  std::map<PLACE, WAY> ways_;  // references into it stay good
};

// The first way that says the codes exactly.
class EXACT_SPELLER {
 public:
  EXACT_SPELLER(std::span<const u16> codes, const CLUMP* end) : codes_(codes), end_(end) {}

  std::vector<WORD_ENTRY> run(const CLUMP& start) {
    find(start, 0, 0);
    return {entries_.rbegin(), entries_.rend()};
  }

 private:
  bool find(const CLUMP& start, std::size_t read, int skipped) {
    // Noted on entry, not on failure: a success ends the whole search, so a place met again is one
    // that failed.
    if (!failed_.emplace(&start, read, skipped).second) return false;
    for (LETTER_REC* letter : start.letters) {
      for (CHOICE* choice : letter->candidates) {
        const bool proposed = choice->source == CHOICE::WILDCARD || choice->source == CHOICE::AMBI;
        if (proposed || choice->test(CHOICE::Dup) || choice->count == 0 || read + choice->count > codes_.size())
          continue;
        if (!std::ranges::equal(choice_codes(*choice), codes_.subspan(read, choice->count))) continue;
        if (go_on(*letter, *choice, read + choice->count, 0)) return true;
      }
      // Unlike in SPELLER, a skipped letter keeps an entry, with the candidate that allowed it.
      // The count stops at 2, so that longer runs share one place.
      if (CHOICE* nothing = skippable(*letter, skipped))
        if (go_on(*letter, *nothing, read, std::min(skipped + 1, MAX_IN_A_ROW))) return true;
    }
    return false;
  }
  bool go_on(LETTER_REC& letter, CHOICE& choice, std::size_t read, int skipped) {
    const bool at_end = letter.end_clump == end_;
    if (at_end ? read != codes_.size() : !letter.end_clump || !find(*letter.end_clump, read, skipped)) return false;
    entries_.push_back({&letter, &choice});
    return true;
  }
  static CHOICE* skippable(const LETTER_REC& letter, int skipped) {
    // Breaks may follow each other without limit, CODE_NULL only as the first or second skip in a
    // row, CODE_REJECT only as the first.
    for (CHOICE* choice : letter.candidates) {
      if (choice->count != 1) continue;
      const u16 code = choice->codes[0];
      if (code == CODE_BREAK || (code == CODE_NULL && skipped < MAX_IN_A_ROW) || (code == CODE_REJECT && skipped == 0))
        return choice;
    }
    return nullptr;
  }

  std::span<const u16> codes_;
  const CLUMP* end_;
  std::set<std::tuple<const CLUMP*, std::size_t, int>> failed_;
  std::vector<WORD_ENTRY> entries_;
};

}  // namespace

int spell_cost(std::span<const u16> codes, CLUMP& start, const CLUMP* end, WORD_CHOICE* reading) {
  SPELLER speller(codes, end);
  const int cost = speller.cost(start);
  // The reading stays as it was when the text cannot be spelled.
  if (reading && cost < SPELL_IMPOSSIBLE) word_choice_resize(*reading, speller.entries(start));
  return cost;
}

std::vector<WORD_ENTRY> spell_exact_path(std::span<const u16> codes, CLUMP& start, const CLUMP* end) {
  return EXACT_SPELLER(codes, end).run(start);
}

std::unique_ptr<WORD_CHOICE> spell_word_choice(std::span<const u16> codes, CLUMP& start, const CLUMP* end) {
  const std::vector<WORD_ENTRY> entries = spell_exact_path(codes, start, end);
  if (entries.empty()) return nullptr;
  auto reading = std::make_unique<WORD_CHOICE>();
  return word_choice_resize(*reading, entries) ? std::move(reading) : nullptr;
}

}  // namespace zenk
