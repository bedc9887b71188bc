/*
 * Tells in plain text how a word came to be read as it is. The word's first reading gives the
 * headline, and each entry that has both a letter and a choice adds one line. To fill that line,
 * the entry's choice is compared with the letter's candidate list: single classifiers show who
 * agrees, combined candidates show what would have stood there otherwise. Nothing is stored
 * between calls, and the word is only read.
 */
#include "Orvel/display/views/word_summary.h"

#include <algorithm>
#include <cmath>

#include "Core/ocrclass/records/letter.h"
#include "Engine/analysis/confidence.h"
#include "host/base/strings.h"

namespace zenk {

// A const at namespace scope is private to its file unless declared extern before, so the header's
// declaration is what lets other files link to this text.
const char WORD_LEGEND[] = R"(
In full. Scores are 0 for what is certain, -1824 for what is right in 95 of 100 cases, -24660 in half of them.
  readings   cls how well the letters fit their candidates, pri what the dictionary search paid, w against other readings,
             n whether it is text at all
  candidates C who proposed it (RCOMB all classifiers together, RCOMBA with the page's own letters), CLP how sure they are,
             SLP how well width and place suit it, t its class, D score and R rank of a single classifier,
             CSA and AMA what csel and amm make of it; WUsed a reading has it, BadSL it cannot stand there,
             Dup it stands further ahead, Rej refused
  LP         its score in the word; cls by what was known: Pre nothing yet, Fixed all cuts, AMM the page's letters, FULL
             both; VP letters of various widths, FP of one width
  Seg        how sure it is that this is one whole letter: ws width and place, p1j and prej alone, p1b and preb against
             the next one, auto both as used, w steps around it
  Width      in pixels; med and sd the usual one of such letters and how far they differ
  Kcon       how each classifier voted: R1 with its first candidate, R2+ with a later one

)";

namespace {

// The single classifiers whose first candidate says the same.
std::string readers_of(const LETTER_REC& letter, const CHOICE& choice) {
  std::string names;
  for (const CHOICE* candidate : letter.candidates) {
    // Rank 0 is a classifier's first candidate. Combined candidates are passed over because they
    // are no single classifier's vote.
    if (candidate->is_combined() || candidate->rank != 0 || !choice_same_codes(*candidate, choice)) continue;
    std::string name = choice_source_name(candidate->source);
    std::ranges::transform(name, name.begin(), [](char c) { return c >= 'A' && c <= 'Z' ? c - 'A' + 'a' : c; });
    names += (names.empty() ? "" : ", ") + name;
  }
  return names.empty() ? "no classifier" : names;
}

std::string chance_text(const CHOICE& choice) {
  const f64 share = choice.is_combined() ? share_of_confidence(choice.confidence * 10) : 0;
  return choice.is_combined() ? std::to_string(std::lround(100 * share)) + " %" : "-";
}

// What the letter would say if nobody but the classifiers were asked.
const CHOICE* likeliest(const LETTER_REC& letter) {
  // Repaired candidates don't compete, since they are later changes. On equal confidence the
  // earlier candidate stays, and without a combined one the result is null.
  const CHOICE* best = nullptr;
  for (const CHOICE* candidate : letter.candidates)
    if (candidate->is_combined() && !candidate->repair && (!best || candidate->confidence > best->confidence))
      best = candidate;
  return best;
}

// Empty when the choice agrees with the likeliest candidate and no repair was made. A repair is
// named first, even if it ended at the same codes; then nothing is said to be replaced.
std::string last_word(const LETTER_REC& letter, const CHOICE& choice) {
  const CHOICE* const first = likeliest(letter);
  const bool was_changed = first && !choice_same_codes(*first, choice);
  const std::string instead =
      was_changed ? " in place of " + utf8(choice_code_label(*first)) + " (" + chance_text(*first) + ")" : "";
  if (choice.repair) return std::string("changed by ") + choice_repair_name(choice.repair) + instead;
  return was_changed ? "chosen by the word search" + instead : "";
}

// Every class not listed counts as a dictionary word.
const char* kind_of(const WORD_CHOICE& reading) {
  switch (reading.dictionary_class) {
    case WORD_CHOICE::CLASS_UNITNUM:
    case WORD_CHOICE::CLASS_PURENUM:
      return "a number";
    case WORD_CHOICE::CLASS_COMPOUND:
      return "made of words of a dictionary";
    case WORD_CHOICE::CLASS_MIXED:
      return "in no dictionary";
    default:
      return "in a dictionary";
  }
}

}  // namespace

std::string word_summary(const WORD_ALT& word) {
  const WORD_CHOICE* const reading = word.readings.front();
  if (!reading) return {};
  std::string text = utf8(word_choice_display_text(*reading)) + ", " + kind_of(*reading) + '\n';
  for (const WORD_ENTRY& entry : reading->entries) {
    if (!entry.letter || !entry.choice) continue;
    const std::string chance = chance_text(*entry.choice), readers = readers_of(*entry.letter, *entry.choice);
    // The min keeps the unsigned subtraction from wrapping: "95 %" at width 7 gets three spaces, a
    // field of 20 at width 18 gets none.
    const auto padded = [](const std::string& field, std::size_t width) {
      return field + std::string(width - std::min(width, field.size()), ' ');
    };
    const std::string last = last_word(*entry.letter, *entry.choice);
    text += "  " + utf8(choice_code_label(*entry.choice)) + "  " + padded(chance, 7) +
            (last.empty() ? readers : padded(readers, 18) + last) + '\n';
  }
  return text;
}

}  // namespace zenk
