/*
 * Builds the candidates for a letter, keeps them sorted in its list and turns them into debug
 * text. The choice_init functions return a filled record, and choice_list_add or
 * choice_list_insert passes it to enter(), where one walk finds its place and settles the Dup
 * marks. A list has two parts, combined candidates ahead of single ones, each ordered and searched
 * for duplicates by itself. enter() relies on the order it finds, so once confidences have
 * changed, choice_list_resort_combined must run before the next combined candidate goes in.
 */
#include "Core/ocrclass/records/candidate.h"

#include <algorithm>
#include <cstdio>
#include <utility>

#include "Core/ocrclass/records/letter.h"
#include "host/base/strings.h"

namespace zenk {
namespace {

constexpr i32 COMBINED_UNIT = 10;  // of the combination's scores
// One short of UNSET, so a reject still differs from a candidate without a score.
constexpr i32 GIVEN_UP = 126;      // score of a reject

// Indexed by CHOICE::SOURCE, so the order must follow that enum. choice_source_name masks with 15
// and needs all sixteen entries.
constexpr const char* SOURCE_NAMES[] = {"CSEL",     "PCC",  "SISITS", "ZLV",     "STPM",  "AMM",    "OLC", "SYSTEM",
                                        "WILDCARD", "AMBI", "GTRUTH", "UNKNOWN", "RCOMB", "RCOMBA", "PDF", "ARABIC"};

struct SpecialCode {
  u16 code;
  const char16_t* name;   // among a candidate's codes
  const char16_t* label;  // standing alone
};
constexpr SpecialCode SPECIAL_CODES[] = {{CODE_REJECT, u"<Reject>", u"[R]"},
                                         {CODE_JOIN, u"<Join?>", u"[J]"},
                                         {CODE_SPLIT, u"<Split>", u"[S]"},
                                         {CODE_NULL, u"<NULL>", u"[N]"}};

// Null for an ordinary code. The other special codes are not in the table either: a wildcard, 999,
// is spelled as the UTF-16 unit 0x3e7.
const SpecialCode* find_special(u16 code) {
  const auto* found = std::ranges::find(SPECIAL_CODES, code, &SpecialCode::code);
  return found == std::end(SPECIAL_CODES) ? nullptr : found;
}

// Clamps before narrowing, as a bare cast would wrap: 300 becomes 127, not 44.
i8 score_byte(i32 score) { return static_cast<i8>(std::clamp(score, -128, 127)); }

// Puts the candidate behind those of its part of the list, combined or not, that `stands_before` names. In each part
// the first of equal codes is no duplicate, all others are.
template <class ORDER>
CHOICE& enter(CHOICE_LIST& list, std::unique_ptr<CHOICE> choice, ORDER stands_before) {
  const bool combined = choice->is_combined();
  const auto in_same_part = [&](const CHOICE* other) { return other && other->is_combined() == combined; };

  // A single candidate starts behind the combined ones. A combined one starts at the front, and
  // the walk below ends at the first single one at the latest.
  SLIST_ITERATOR<CHOICE> at(list);
  while (!combined && *at && at->is_combined()) ++at;
  bool repeated = false;
  // Stops at the first candidate that need not stand ahead. With confidences 90 (a), 80 (b) and 70
  // (a), a new "a" of 80 passes the first two and lands before the 70. The 90 stays unmarked,
  // while the new one and the 70 get Dup.
  for (; in_same_part(*at) && stands_before(**at, *choice); ++at) {
    if (!choice_same_codes(**at, *choice)) continue;
    at->set(CHOICE::Dup, repeated);
    repeated = true;
  }
  choice->set(CHOICE::Dup, repeated);

  CHOICE& entered = *choice;
  at.insert(choice.release());
  // Whatever equals the new candidate further back is now a duplicate, even if it was the first of
  // its codes until now.
  for (++at; in_same_part(*at); ++at)
    if (choice_same_codes(**at, entered)) at->set(CHOICE::Dup);
  return entered;
}

// Compares the score first and the source number on a tie. The <= lets a full equal stay ahead of
// the newcomer.
bool stands_by_score(const CHOICE& a, const CHOICE& b) {
  return std::pair(a.score, a.source) <= std::pair(b.score, b.source);
}

void mark_duplicates_of_part(CHOICE_LIST& list, bool combined) {
  for (CHOICE* choice : list) {
    if (choice->is_combined() != combined) continue;
    const CHOICE* first = list.front();
    // Searches from the front for the first equal in the same part. It ends at the candidate
    // itself at the latest, which then is no duplicate.
    while (first != choice && !(first->is_combined() == combined && choice_same_codes(*first, *choice)))
      first = list.get_next(first);
    choice->set(CHOICE::Dup, first != choice);
  }
}

}  // namespace

CHOICE choice_init(int source, i32 score, u16 code, u32 t) { return choice_init_codes(source, score, {&code, 1}, t); }

CHOICE choice_init_codes(int source, i32 score, std::span<const u16> codes, u32 t) {
  CHOICE choice;
  choice.score = score_byte(score);
  choice.class_code = static_cast<u16>(t);
  choice_source_set(choice, source);
  choice_set_codes(choice, codes);
  return choice;
}

CHOICE choice_init_from(int source, i32 score, const CHOICE& other, u32 t) {
  CHOICE choice = choice_init_codes(source, score, choice_codes(other), t);
  // Only BadSL is carried over. Dup and the other flags belong to the place and history of the old
  // record.
  choice.flags = other.flags & CHOICE::BadSL;
  return choice;
}

CHOICE choice_init_combined(u16 code, int source, i32 score, u32 t) {
  CHOICE choice = choice_init(source, CHOICE::UNSET, code, t);
  choice.flags = CHOICE::Combined;
  // The division drops the last digit: 873 is kept as 87 and printed as 870.
  choice.confidence = clamp_i16(score / COMBINED_UNIT);
  return choice;
}

CHOICE choice_init_combined_copy(const CHOICE& other, int source, i32 score, u32 t) {
  CHOICE choice = choice_init_from(source, CHOICE::UNSET, other, t);
  // Uses set(), not an assignment as in choice_init_combined, to keep the BadSL just copied.
  choice.set(CHOICE::Combined);
  choice.confidence = clamp_i16(score / COMBINED_UNIT);
  return choice;
}

int choice_codes_equal(const CHOICE& choice, std::span<const u16> codes) {
  const std::span<const u16> own = choice_codes(choice);
  // The candidate's codes must be a prefix: one code "a" against "ab" gives 1, "ab" against "a"
  // gives 0. A candidate without codes gives 0 as well.
  return own.size() <= codes.size() && std::ranges::equal(own, codes.first(own.size())) ? choice.count : 0;
}

void choice_set_codes(CHOICE& choice, std::span<const u16> codes) {
  const auto kept = codes.first(std::min<std::size_t>(codes.size(), CHOICE::MAX_CODES));
  decltype(choice.codes) own{};  // `codes` may be the candidate's
  std::copy(kept.begin(), kept.end(), own.begin());
  // The whole array is replaced, so no old codes remain beyond `count`. choice_same_codes reads
  // codes[0] even when the count is 0.
  choice.codes = own;
  choice.count = static_cast<u8>(kept.size());
}

std::u16string choice_codes_string(const CHOICE& choice) {
  const std::span<const u16> codes = choice_codes(choice);
  return {codes.begin(), codes.end()};
}

std::u16string choice_code_label(const CHOICE& choice) {
  // choice_code gives 0 for a candidate without codes, so that one is labelled "[N]" too.
  const SpecialCode* special = choice.count < 2 ? find_special(choice_code(choice, 0)) : nullptr;
  return special ? special->label : choice_codes_string(choice);
}

// The shared reject, for example, reads "<Reject>[f] D=126 R=127 C=CSEL": an unset rank is
// printed, unset CSA and AMA are left out.
std::string choice_text(const CHOICE& choice) {
  std::u16string spelled;
  std::string numbers;
  for (const u16 code : choice_codes(choice)) {
    const SpecialCode* special = find_special(code);
    spelled += special ? special->name : std::u16string(1, code);
    char number[8];
    std::snprintf(number, sizeof number, numbers.empty() ? "%x" : ",%x", code);
    numbers += number;
  }
  std::string text = utf8(spelled) + '[' + numbers + ']';

  const auto add = [&](const char* name, i32 value) { text += name + std::to_string(value); };
  if (choice.is_combined()) {
    add(" CLP=", choice.confidence * COMBINED_UNIT);
    add(" SLP=", choice.place_confidence * COMBINED_UNIT);
  } else {
    add(" D=", choice.score);
    add(" R=", choice.rank);
    if (choice.csel_score != CHOICE::UNSET) add(" CSA=", choice.csel_score);
    if (choice.amm_score != CHOICE::UNSET) add(" AMA=", choice.amm_score);
  }
  if (choice.class_code) add(" t=", choice.class_code);
  text += std::string(" C=") + choice_source_name(choice.source);

  constexpr std::pair<u8, const char*> FLAG_NAMES[] = {
      {CHOICE::Dup, " Dup"}, {CHOICE::Rej, " Rej"},     {CHOICE::NNRej, " NNRej"}, {CHOICE::Opt, " Opt"},
      {CHOICE::DA, " DA"},   {CHOICE::WUsed, " WUsed"}, {CHOICE::BadSL, " BadSL"}};
  if (choice.test(static_cast<u8>(~CHOICE::Combined))) text += " --";
  for (const auto& [flag, name] : FLAG_NAMES)
    if (choice.test(flag)) text += name;
  if (choice.repair) text += std::string(", chosen by ") + choice_repair_name(choice.repair);
  return text + '\n';
}

const char* choice_source_name(int source) { return SOURCE_NAMES[source & 15]; }

constexpr const char* REPAIR_NAMES[] = {"",
                                        "",
                                        "edge marks",
                                        "typed words",
                                        "case",
                                        "commas",
                                        "figures",
                                        "list numbers",
                                        "worn types",
                                        "worn letters",
                                        "note marks",
                                        "address signs",
                                        "touching words",
                                        "sign rows",
                                        "alphabets",
                                        "number signs",
                                        "repeated words"};
// Catches a repair step added to the enum without a name here, but not two names in the wrong
// order.
static_assert(std::size(REPAIR_NAMES) == CHOICE::REPEATED_WORDS + 1);

const char* choice_repair_name(int repair) {
  return repair >= 0 && repair < std::ssize(REPAIR_NAMES) ? REPAIR_NAMES[repair] : "";
}

// Compares the text, not the pointers: "commas" is found at index 5, which is COMMAS. An unknown
// name gives NO_REPAIR.
CHOICE::REPAIR choice_repair_number(std::string_view name) {
  const auto found = std::ranges::find(REPAIR_NAMES, name);
  return found == std::end(REPAIR_NAMES) ? CHOICE::NO_REPAIR
                                         : static_cast<CHOICE::REPAIR>(found - std::begin(REPAIR_NAMES));
}

CHOICE& choice_list_add(CHOICE_LIST& list, const CHOICE& choice) {
  return choice_list_add(list, std::make_unique<CHOICE>(choice));
}

CHOICE& choice_list_add(CHOICE_LIST& list, std::unique_ptr<CHOICE> choice) {
  return enter(list, std::move(choice), [](const CHOICE& a, const CHOICE& b) {
    // Testing `a` is enough, as enter() compares only within one part.
    if (a.is_combined()) return a.confidence >= b.confidence;
    return a.rank != b.rank ? a.rank < b.rank : stands_by_score(a, b);
  });
}

CHOICE& choice_list_insert(CHOICE_LIST& list, const CHOICE& choice) {
  return choice_list_insert(list, std::make_unique<CHOICE>(choice));
}

CHOICE& choice_list_insert(CHOICE_LIST& list, std::unique_ptr<CHOICE> choice) {
  return enter(list, std::move(choice), [](const CHOICE& a, const CHOICE& b) {
    if (a.is_combined()) return a.confidence >= b.confidence;
    const bool misplaced = a.test(CHOICE::BadSL);
    // When just one of the two is misplaced, the other goes first whatever their scores.
    return misplaced != b.test(CHOICE::BadSL) ? !misplaced : stands_by_score(a, b);
  });
}

void choice_list_resort_combined(CHOICE_LIST& list) {
  list.sort([](const CHOICE& a, const CHOICE& b) {
    // The result is 0 whenever b is single, so single candidates keep their order only as far as
    // the sort leaves ties alone. A positive result lets b pass a: a higher confidence, or a
    // combined b behind a single a.
    if (!b.is_combined()) return 0;
    return a.is_combined() ? b.confidence - a.confidence : 1;
  });
  mark_duplicates_of_part(list, true);
}

void choice_list_mark_duplicates(CHOICE_LIST& list) {
  mark_duplicates_of_part(list, true);
  mark_duplicates_of_part(list, false);
}

void letter_copy_choices(const LETTER_REC& a, LETTER_REC& b) {
  CHOICE_LIST copies;
  SLIST_ITERATOR<CHOICE> end(copies);
  for (const CHOICE* choice : a.candidates) {
    end.append(new CHOICE(*choice));
    // Finds the counterpart by address. If a's chosen candidate is not in its list, as with the
    // shared reject, b keeps the one it had.
    if (choice == a.chosen) b.chosen = *end;
    if (choice == a.second_choice) b.second_choice = *end;
  }
  // The copies go behind b's own candidates as they are, without sorting or new Dup marks.
  SLIST_ITERATOR<CHOICE>(b.candidates).append_list(copies);
  if (!b.chosen) b.chosen = &choice_fallback_reject();

  constexpr u32 ABOUT_CANDIDATES = LETTER_REC::PCC_RESULT | LETTER_REC::MISPLACED | LETTER_REC::JOIN_WANTED;
  // Clears b's three bits first, so that a flag missing in `a` does not survive in b.
  b.flags = (b.flags & ~ABOUT_CANDIDATES) | (a.flags & ABOUT_CANDIDATES);
}

// Made anew for each caller: somebody may have written to it through a letter.
CHOICE& choice_fallback_reject() {
  // Each call returns the same address and resets the record for every letter that points to it.
  // It belongs to no list and must not be deleted.
  static CHOICE reject;
  return reject = choice_init(CHOICE::CSEL, GIVEN_UP, CODE_REJECT);
}

std::string letter_print_candidates(const LETTER_REC& letter) {
  std::string text = "Poset has " + std::to_string(letter.candidates.size()) + " entries";
  if (letter_test_flags(letter, LETTER_REC::PCC_CERTAIN)) text += " (PCC is certain)";
  text += '\n';
  for (const CHOICE* choice : letter.candidates) text += choice_text(*choice);
  return text;
}

}  // namespace zenk
