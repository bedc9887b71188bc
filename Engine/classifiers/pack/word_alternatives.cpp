/*
 * Scores the rival readings of a word, puts the best one first and decides whether the word chosen
 * for a region is junk. Readings are first put into slots by origin and rank; scoring compares
 * each with the others in the slots, reduces the result to buckets and asks a table of the pack
 * with the key made of them. Sorting orders the list by these scores and then settles 'I' against
 * '1'. The junk decision belongs after all this, since its key also uses scores and flags of the
 * neighbouring words.
 */
#include "Engine/classifiers/pack/word_alternatives.h"

#include <algorithm>
#include <string_view>

#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/letter.h"
#include "Engine/analysis/confidence.h"
#include "Engine/classifiers/pack/candidate_confidence.h"
#include "Engine/classifiers/pack/known_words.h"
#include "Engine/classifiers/pack/look_alikes.h"
#include "Engine/classifiers/pack/segmentation_scores.h"
#include "Engine/classifiers/pack/table_keys.h"
#include "Engine/classifiers/pack/word_confusions.h"
#include "thresholds/recognition_thresholds.h"

namespace zenk {

namespace {

constexpr int GROUPS = 4, JUNK_TABLE = 3;

// --- Buckets ---

// How often -2500 must be doubled to reach the value, at most 5 times; 0 for values above it.
i32 lp_doubling_bucket(i32 value) {
  constexpr i32 FIRST = -2500, MOST = 5;
  if (value >= FIRST) return 0;
  i32 doublings = 0;
  // Exactly -2500 stays in bucket 0, -6000 passes -2500 and -5000 and gives 2, and everything
  // below -40000 gives 5. The cap keeps the result a valid digit, since the key spaces allow it
  // six values.
  for (i32 limit = FIRST; value < limit && doublings < MOST; limit *= 2) ++doublings;
  return doublings;
}

// The worst of what a reading is made of, 0 at the best.
struct WORST_PARTS {
  i32 confidence = 0, second = 0, segmentation = 0;
  bool out_of_place = false;
};
WORST_PARTS worst_parts(const WORD_CHOICE& reading) {
  WORST_PARTS worst;
  for (const WORD_ENTRY& entry : reading.entries) {
    if (entry.choice) {
      // The factor 10 brings a combined confidence to the scale used in
      // lp_alternative_letter_score: -700 counts as -7000, two doublings.
      const i32 confidence =
          entry.choice->is_combined() ? entry.choice->confidence * 10 : lp_source_confidence(*entry.choice);
      worst.confidence = std::min(worst.confidence, confidence);
      if (entry.choice->is_combined()) worst.second = std::min(worst.second, entry.choice->place_confidence * 10);
      worst.out_of_place |= entry.choice->test(CHOICE::BadSL);
    }
    if (entry.letter) worst.segmentation = std::min(worst.segmentation, entry.letter->confidence);
  }
  return worst;
}

// --- One reading against another ---

i32 entry_score(const WORD_ENTRY& entry) {
  return entry.letter && entry.choice ? lp_alternative_letter_score(*entry.choice, *entry.letter) : 0;
}

// The most that a reading loses against another one over a stretch of letters in which they differ.
i32 lp_max_deficit(const WORD_CHOICE& reading, const WORD_CHOICE& other) {
  // Both readings are walked from left to right, and a stretch closes where both have an entry
  // ending at the same clump. If one letter scoring 100 stands against two scoring 80 and 90, the
  // first of these adds 80, the pair ending together adds 90 - 100, and the stretch loses 70.
  // Gains are dropped, as the result starts at 0.
  i32 most = 0, loss = 0;
  auto a = reading.entries.begin(), b = other.entries.begin();
  const auto right = [](const WORD_ENTRY& entry) { return entry.letter ? entry.letter->box.x1 : i16{-32767}; };
  const auto end = [](const WORD_ENTRY& entry) { return entry.letter ? entry.letter->end_clump : nullptr; };
  while (a != reading.entries.end() || b != other.entries.end()) {
    const bool a_left = a != reading.entries.end(), b_left = b != other.entries.end();
    if (a_left && b_left && end(*a) == end(*b)) {
      const bool same = a->letter == b->letter && a->choice && b->choice && choice_same_codes(*a->choice, *b->choice);
      loss += same ? 0 : entry_score(*b) - entry_score(*a);
      most = std::max(most, loss);
      loss = 0;
      ++a, ++b;
    } else if (!b_left || (a_left && right(*a) <= right(*b))) {
      loss -= entry_score(*a++);
    } else {
      loss += entry_score(*b++);
    }
  }
  return std::max(most, loss);
}

bool same_text(const WORD_CHOICE& reading, const WORD_CHOICE* slot) {
  return slot && word_choice_same_text(reading, *slot);
}

// 0 neither of two slots, 1 the first, 2 the second.
i32 which_of(const WORD_CHOICE& reading, const WORD_CHOICE* first, const WORD_CHOICE* second) {
  return same_text(reading, first) ? 1 : same_text(reading, second) ? 2 : 0;
}
// 0 no such reading, 1 this one, 2 another one.
i32 agreement_with(const WORD_CHOICE& reading, const WORD_CHOICE* slot) {
  return !slot ? 0 : same_text(reading, slot) ? 1 : 2;
}

// What the dictionaries say of the reading. Of two words they know, some kinds are weaker: compounds and mixed ones.
i32 lp_dict_digit(const WORD_CHOICE& reading, const READING_SLOTS& slots) {
  // The digit is 0 without a first word, 1 to 6 with one word, 7 to 13 when the reading is one of
  // two words, and 14 or 15 when it is neither.
  const WORD_CHOICE *first = slots[READING_SLOTS::DICTIONARY_1], *second = slots[READING_SLOTS::DICTIONARY_2];
  if (!first) return 0;
  if (!second) {
    const i32 kind = first->dictionary_class;
    // Classes 4 to 6 give strengths 0 to 2, and so do 7 to 9; lower classes are clamped to 0,
    // higher ones to 2. Class 5 gives 1, so the digit is 2 for the word itself and 5 for another
    // reading.
    const i32 strength = std::clamp(kind - (kind >= 4 && kind <= 6 ? 4 : 7), 0, 2);
    return strength + (same_text(reading, first) ? 1 : 4);
  }
  const auto is_weak = [](const WORD_CHOICE& word) {
    return word.dictionary_class > WORD_CHOICE::CLASS_INT_DICT && word.dictionary_class != WORD_CHOICE::CLASS_PURENUM;
  };
  const bool weak_first = is_weak(*first), weak_second = is_weak(*second);
  if (same_text(reading, first)) return 7 + 2 * weak_first + weak_second;
  if (same_text(reading, second)) return weak_first == weak_second ? 11 : 12 + weak_second;
  return 14 + weak_first;
}

u32 lp_word_key(const WORD_CHOICE& reading, const READING_SLOTS& slots) {
  constexpr i32 LONG = 7;
  // The shortest reading in the slots sets the length, so that the rivals for one word share this
  // digit.
  i32 length = std::min(reading.rebuilt_length, LONG);
  for (const WORD_CHOICE* other : slots.readings)
    if (other) length = std::min(length, other->rebuilt_length);
  const WORD_CHOICE* top = slots[READING_SLOTS::TOP_1];
  // The deficit is negated because the buckets count downwards: a loss of 3000 against the top
  // reading becomes -3000, one doubling, digit 1. Digit 2 takes a loss of more than 40000, and the
  // top reading itself gets 0.
  const i32 doublings = top ? lp_doubling_bucket(-lp_max_deficit(reading, *top)) : 0;
  const WORST_PARTS worst = worst_parts(reading);
  // The digits must stand in the order of key::READING and below its limits. key_of checks
  // neither, and a digit too large would give the key of another combination.
  return key_of(key::READING, {lp_dict_digit(reading, slots),
                               which_of(reading, slots[READING_SLOTS::TRIGRAM_1], slots[READING_SLOTS::TRIGRAM_2]),
                               agreement_with(reading, slots[READING_SLOTS::ALPHABETIC]),
                               agreement_with(reading, slots[READING_SLOTS::CAPITALS]),
                               which_of(reading, top, slots[READING_SLOTS::TOP_2]), std::max(length - 1, 0),
                               doublings == 0  ? 0
                               : doublings < 5 ? 1
                                               : 2,
                               lp_doubling_bucket(worst.confidence), lp_doubling_bucket(worst.second),
                               lp_doubling_bucket(worst.segmentation), worst.out_of_place});
}

// Which searches have been made for the word.
int lp_word_kind(const LangPack& pack, const READING_SLOTS& slots) {
  if (!slots[READING_SLOTS::TOP_2]) return 4 + pack.dictionary_search;
  return pack.dictionary_search + 2 * pack.second_trigrams;
}

// --- 'I' and '1' ---

bool is_dictionary_word(const WORD_CHOICE& reading) {
  return reading.origin == WORD_CHOICE::SYS_DICT && (reading.dictionary_class <= WORD_CHOICE::CLASS_INT_DICT ||
                                                     reading.dictionary_class == WORD_CHOICE::CLASS_PURENUM);
}

bool is_one_or_I(char16_t code) { return code == 'I' || code == '1'; }

// Codes below a space say what to do with the letter: they spell nothing.
std::size_t codes_in_text(const WORD_ENTRY& entry) {
  return entry.choice && choice_code(*entry.choice, 0) >= CODE_SPACE ? entry.choice->count : 0u;
}

// The entry that gives the text its code at `position`, when it reads as this code alone.
const WORD_ENTRY* entry_of_single_code(const WORD_CHOICE& reading, std::size_t position) {
  // With entries reading 'a', 'rn' and '1', position 3 finds the last one, while 1 and 2 give null
  // because they belong to an entry of two codes.
  std::size_t at = 0;
  for (const WORD_ENTRY& entry : reading.entries) {
    const std::size_t length = codes_in_text(entry);
    if (at == position && length == 1) return &entry;
    if (at + length > position) return nullptr;
    at += length;
  }
  return nullptr;
}

// Whether `other`, which differs from the best reading in 'I' and '1' alone, is surer wherever it differs.
bool is_surer(const LangPack& pack, int mode, const WORD_CHOICE& best, const WORD_CHOICE& other,
              const POLY_REGN& region) {
  // The mode shifts the balance: above 0 a '1' loses 100000, below 0 an 'I' loses 25000, and at 0
  // the scores stand as they are.
  constexpr i32 FOR_I = 100000, FOR_ONE = 25000;
  constexpr i32 CLEARLY = 40000;  // of all that is known of the letter, where its shape alone says little
  constexpr std::u16string_view CURRENCIES = u"$\u00a2\u00a3\u00a4\u00a5\u00ba\u20ac";
  const std::u16string &text = best.text, &other_text = other.text;
  const bool is_sum = text.find_first_of(CURRENCIES) != text.npos;
  const auto score = [&](const WORD_ENTRY& entry) {
    const i32 penalty = mode > 0 && choice_code(*entry.choice, 0) == '1'   ? FOR_I
                        : mode < 0 && choice_code(*entry.choice, 0) == 'I' ? FOR_ONE
                                                                           : 0;
    return lp_i1_score(pack, *entry.letter, *entry.choice, region.clumps) - penalty;
  };
  bool wins = false;
  // Both texts must be equally long, as one index serves for both; lp_merge_alternatives checks
  // this before it calls.
  for (std::size_t i = 0; i < text.size(); ++i) {
    if (text[i] == other_text[i]) continue;
    if (!is_one_or_I(text[i]) || !is_one_or_I(other_text[i])) return false;
    if (is_sum) {
      // Beside a currency sign '1' beats 'I' without any scores: a '1' in the best reading stays,
      // and an 'I' there yields to the other's '1'.
      if (text[i] == '1') return false;
      wins = true;
      continue;
    }
    const WORD_ENTRY *ours = entry_of_single_code(best, i), *theirs = entry_of_single_code(other, i);
    if (!ours || !theirs) return false;
    // The difference is taken times 10, so the best reading is kept as soon as its candidate leads
    // by more than 4000, whatever the scores below would say.
    if (10 * (ours->choice->confidence - theirs->choice->confidence) > CLEARLY) return false;
    const i32 our_score = score(*ours), their_score = score(*theirs);
    // One position where the other is weaker rejects it. Equal scores pass, but at least one
    // position must be truly better.
    if (our_score > their_score) return false;
    wins |= their_score > our_score;
  }
  return wins;
}

// The reading must be an element of the list, for the search stops at nothing else.
void move_to_front(READING_LIST& readings, WORD_CHOICE& reading) {
  SLIST_ITERATOR<WORD_CHOICE> at(readings);
  while (*at != &reading) ++at;
  readings.push_front(at.remove());
}

// --- Junk ---

const LINE_REC* first_line(const WORD_ALT& word) { return word.first_word ? word.first_word->line : nullptr; }
const LINE_REC* last_line(const WORD_ALT& word) { return word.last_word ? word.last_word->line : nullptr; }

// The words beside one on its line; null when there is none.
struct NEIGHBOURS {
  const WORD_CHOICE *before = nullptr, *after = nullptr;

  const WORD_CHOICE* better() const {
    return before && (!after || before->word_score >= after->word_score) ? before : after;
  }
};
NEIGHBOURS neighbours_on_line(const std::vector<REGION_WORD>& words, std::size_t index) {
  NEIGHBOURS found;
  const WORD_ALT& word = *words[index].alternative;
  // First and last line of a word are looked up separately, as they can differ: the word before
  // must end on the line where this one begins. A neighbour without a reading still gives null.
  if (index > 0 && last_line(*words[index - 1].alternative) == first_line(word))
    found.before = words[index - 1].reading;
  if (index + 1 < words.size() && first_line(*words[index + 1].alternative) == last_line(word))
    found.after = words[index + 1].reading;
  return found;
}

// Fifths of the letters that are none of the most frequent ones.
i32 share_of_rare_letters(const LangPack& pack, const WORD_CHOICE& reading) {
  i32 rare = 0, letters = 0;
  for (const WORD_ENTRY& entry : reading.entries) {
    if (!entry.choice || choice_code(*entry.choice, 0) == CODE_BREAK) continue;
    ++letters;
    const i32 own = LangPackClassOf(pack, *entry.choice);
    rare += own < 0 || std::ranges::find(pack.top_classes, own) == pack.top_classes.end();
  }
  // With 2 rare letters of 6 this is 10 / 6, that is 1; when all are rare, 5 is cut to 4 to fit
  // the digit.
  return letters == 0 ? 0 : std::min(5 * rare / letters, 4);
}

u32 lp_junk_key(const LangPack& pack, const WORD_CHOICE& reading, const NEIGHBOURS& neighbours) {
  WORST_PARTS worst = worst_parts(reading);
  // A dash that begins a line is as good as its shape.
  const LETTER_REC* only = reading.entries.size() == 1 ? reading.entries.front().letter : nullptr;
  const bool is_dash = reading.text == u"-" && only && only->box.width() > 2 * only->box.height();
  // -10 lies in bucket 0, so the confidence of such a dash no longer counts against it, while its
  // segmentation still does.
  if (is_dash && !neighbours.before) worst.confidence = std::max(worst.confidence, -10);

  const WORD_CHOICE* beside = neighbours.better();
  const i32 length = std::clamp(word_choice_text_length(reading), 1, 7) - 1;
  return key_of(
      key::JUNK,
      {lp_doubling_bucket(worst.confidence), lp_doubling_bucket(worst.segmentation),
       share_of_rare_letters(pack, reading), length, beside ? lp_doubling_bucket(worst_parts(*beside).confidence) : 0,
       reading.origin == WORD_CHOICE::SYS_DICT, !beside, beside && beside->origin == WORD_CHOICE::SYS_DICT,
       word_choice_test_flags(reading, WORD_CHOICE::NO_SECOND_TOP),
       beside && word_choice_test_flags(*beside, WORD_CHOICE::NO_SECOND_TOP)});
}

}  // namespace

int lp_classify_readings(const WORD_ALT& word, READING_SLOTS& slots) {
  slots = {};
  int known = 0;
  for (WORD_CHOICE* reading : word.readings) {
    // Rank 1 takes the first slot of a pair and any other rank the second, which relies on the two
    // having consecutive numbers. A later reading replaces an earlier one in the same slot, yet
    // both dictionary words are counted.
    const int second = reading->rank != 1;
    switch (reading->origin) {
      case WORD_CHOICE::USER_DICT:
      case WORD_CHOICE::SYS_DICT:
        slots[READING_SLOTS::DICTIONARY_1 + second] = reading;
        ++known;
        break;
      case WORD_CHOICE::VITERBI:
        slots[READING_SLOTS::TRIGRAM_1 + second] = reading;
        break;
      case WORD_CHOICE::TOPCHOICE:
        slots[READING_SLOTS::TOP_1 + second] = reading;
        break;
      case WORD_CHOICE::TOPALPHA:
        slots[READING_SLOTS::ALPHABETIC] = reading;
        break;
      case WORD_CHOICE::ALLCAPS:
        slots[READING_SLOTS::CAPITALS] = reading;
        break;
      default:
        break;
    }
  }
  return known;
}

void lp_word_alternative_score(const LangPack& pack, WORD_CHOICE& reading) {
  constexpr f64 WORST = -2147383647;
  if (!pack.loaded) return;
  f64 sum = 0, weights = 0;
  for (const WORD_ENTRY& entry : reading.entries) {
    if (!entry.letter || !entry.choice) continue;
    const u16 code = choice_code(*entry.choice, 0);
    if (code == CODE_BREAK || code == CODE_SPACE) continue;
    const f64 weight = entry.letter->outline_length;
    // Letters weigh by the length of their outline: scores of -400 and -800 with outlines of 10
    // and 30 give (-4000 - 24000) / 40 = -700.
    sum += weight * lp_alternative_letter_score(*entry.choice, *entry.letter);
    weights += weight;
  }
  // The limit comes before the cast, because converting a double outside the range of i32 is
  // undefined. A reading without any weight, such as one of spaces alone, gets 0.
  reading.letters_score = weights > 0 ? static_cast<i32>(std::max(sum / weights, WORST)) : 0;
  lp_sum_scores(reading);
}

void lp_score_alternatives(const LangPack& pack, const READING_SLOTS& slots, int group, const WORD_ALT& word) {
  // Group 1 and kind 5 give table 21. Group 3 must not be passed here: lp_key_space takes those
  // tables for junk keys, while these are reading keys.
  const int table = group + GROUPS * lp_word_kind(pack, slots);
  for (WORD_CHOICE* reading : slots.readings) {
    if (!reading) continue;
    // lp_junk_key reads this flag later, for the word and its neighbour, so a region's words must
    // be scored before junk is decided.
    word_choice_set_flags(*reading, WORD_CHOICE::NO_SECOND_TOP, !slots[READING_SLOTS::TOP_2]);
    // Every origin but the system dictionary loses 1, so that at equal answers the system
    // dictionary's word comes first.
    reading->word_score =
        lp_ask(pack,
               {.kind = LP_QUESTION::WORD, .table = table, .key = lp_word_key(*reading, slots), .reading = reading}) -
        (reading->origin != WORD_CHOICE::SYS_DICT);
    lp_sum_scores(*reading);
  }
  settle_word_beginnings(pack, slots, word);
}

void lp_sort_alternatives(const LangPack& pack, READING_LIST& readings, const POLY_REGN& region) {
  readings.sort([](const WORD_CHOICE& a, const WORD_CHOICE& b) {
    return a.word_score < b.word_score ? 1 : a.word_score > b.word_score ? -1 : 0;
  });
  prefer_known_word(readings);
  settle_letters_of_codes(pack, readings);
  settle_look_alikes(pack, readings);
  const WORD_CHOICE* best = readings.front();
  if (best && best->text.find_first_of(u"I1") != best->text.npos) lp_merge_alternatives(pack, 0, readings, region);
}

void lp_merge_alternatives(const LangPack& pack, int mode, READING_LIST& readings, const POLY_REGN& region) {
  WORD_CHOICE* best = readings.front();
  if (!best) return;
  const bool only_dictionary = is_dictionary_word(*best), ends_in_11 = best->text.ends_with(u"11");
  WORD_CHOICE* reading_as_Il = nullptr;
  for (WORD_CHOICE* other : readings) {
    if (other->text.size() != best->text.size() || word_choice_same_text(*other, *best)) continue;
    if (only_dictionary && !is_dictionary_word(*other)) continue;
    // "Il" is set aside, not judged: if a later reading proves surer than the best, "Il" wins in
    // its place. With "11", "Il" and "II" in this order the mode becomes 1, each '1' loses 100000,
    // and if "II" is then surer, "Il" moves to the front.
    if (ends_in_11 && other->text.ends_with(u"Il")) {
      reading_as_Il = other;
      continue;
    }
    // Eleven is told from "II" by the word "Il" that both are taken for.
    if (mode == 0 && reading_as_Il && ends_in_11 && other->text.ends_with(u"II")) mode = 1;
    if (!is_surer(pack, mode, *best, *other, region)) continue;
    WORD_CHOICE& winner = reading_as_Il ? *reading_as_Il : *other;
    move_to_front(readings, winner);
    // One more than the old best puts the winner ahead by score as well as by place. The loop must
    // end here, since its list has just been rearranged.
    winner.word_score = best->word_score + 1;
    return;
  }
}

void lp_junk_decision(const LangPack& pack, POLY_REGN& region, int index, f32 noisiness) {
  constexpr i32 JUNK_BELOW = right_in(0.25);
  const std::size_t at = static_cast<std::size_t>(index);
  const auto& [word, reading] = region.chosen_words[at];
  // Cleared first, so that the early returns below leave the word unmarked.
  word_alt_set_flag(*word, WORD_ALT::JUNK, false);
  if (!reading) return;
  if (reading->text == u"\u2022") {
    reading->text_score = -100;
    return;
  }
  reading->text_score = lp_ask(pack, {.kind = LP_QUESTION::WORD,
                                      .table = JUNK_TABLE,
                                      .key = lp_junk_key(pack, *reading, neighbours_on_line(region.chosen_words, at)),
                                      .reading = reading});
  word_alt_set_flag(*word, WORD_ALT::JUNK,
                    reading->text_score < JUNK_BELOW && lp_may_discard(region, *word) && noisiness > 0);
}

bool lp_may_discard(const POLY_REGN& region, const WORD_ALT& word) {
  const POLY_REGN* parent = as_region(region.parent);
  // A region inside a table or set side by side keeps its words whatever they score, and so does
  // any region while teeout_discard_junk is off.
  const bool is_kept = (parent && parent->type == TABLE_REGN) || region.alignment == POLY_REGN::SIDE_BY_SIDE;
  return teeout_discard_junk && !word_alt_test_flag(word, WORD_ALT::EXCLUDED) && !is_kept;
}

}  // namespace zenk
