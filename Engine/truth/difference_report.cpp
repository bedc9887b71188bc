/*
 * Turns a finished comparison into a list of errors and that list into a text of tab-separated
 * lines. text_errors gathers linked words into groups, compares their joined texts letter by
 * letter, and then adds words without partner and words out of order. difference_report takes its
 * totals from the counters of the comparison, but causes, stages, reasons and confusions from the
 * errors, so the two halves count different things. The groups only point to words that the
 * comparison owns, while the errors hold copies of the texts.
 */
#include "Engine/truth/difference_report.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <map>

#include "Core/ocrclass/records/candidate.h"
#include "Core/ocrclass/records/letter.h"
#include "Engine/truth/differences/diff_all.h"
#include "host/base/strings.h"
#include "host/page/page.h"

namespace zenk {

namespace {

std::u16string text_of(const DIFF_PAGE& page, const DIFF_ITEM& word) {
  return letter_range_text(page, word.range.first, word.range.end);
}

// Words that belong together, on both sides in their order.
struct WORD_GROUP {
  // Borrowed from the lists of the comparison, which have to stay unchanged while a group is in
  // use.
  std::vector<const DIFF_ITEM*> truth, read;
};

// Goes from a read word to the true words it is linked with, and from those back to the read words
// linked with them. So the other parts of a true word that was cut in two come into the group as
// well. Words without links are passed over here.
std::vector<WORD_GROUP> wrong_groups(const DIFF_STR& words) {
  std::vector<WORD_GROUP> groups;
  for (const auto& item : words.engine_items()) {
    if (item->links.empty() || item->state == DIFF_ITEM::RIGHT) continue;
    WORD_GROUP group;
    for (const DIFF_LINK& link : item->links) group.truth.push_back(link.partner);
    for (const DIFF_ITEM* word : group.truth)
      for (const DIFF_LINK& link : word->links) group.read.push_back(link.partner);
    // joined_text strings the words together as they stand in the vectors, so both sides must be
    // in reading order before the texts are compared.
    for (auto* side : {&group.truth, &group.read}) std::ranges::sort(*side, {}, &DIFF_ITEM::place);
    groups.push_back(std::move(group));
  }
  return groups;
}

// The blank between two words is part of the text that is compared. That is how a wrong word
// boundary shows up as a space: "to day" against "today" differs in one lost space.
std::u16string joined_text(const DIFF_PAGE& page, const std::vector<const DIFF_ITEM*>& words) {
  std::u16string text;
  for (const DIFF_ITEM* word : words) text.append(text.empty() ? u"" : u" ").append(text_of(page, *word));
  return text;
}

MISREAD_STAGE stage_of(const DIFF_PAGE& engine_page, const DIFF_ITEM& word, const TEXT_ERROR& error) {
  // The first letter stands for the whole word; without a word or region behind it the stage stays
  // unknown.
  const GT_LETTER& letter = engine_page.letters[word.range.first];
  if (!letter.word || !letter.region) return MISREAD_STAGE::UNKNOWN;
  return misread_stage(plain_text(error.truth), plain_text(error.read), *letter.word, *letter.region);
}

// The step over the text that made a wrong letter what it is; empty when none did. Of texts of one length it is told
// which letters are wrong.
const char* step_that_changed(const DIFF_PAGE& engine_page, const DIFF_ITEM& word, const TEXT_ERROR& error) {
  // With "cat" read as "cot" only the "o" is looked into, as the others are right in their places.
  // When the lengths differ, places say nothing about which letter is wrong, so each letter of the
  // word is looked into and the first that a repair produced gives the name.
  for (i32 i = word.range.first; i < word.range.end; ++i) {
    const GT_LETTER& letter = engine_page.letters[i];
    const auto at = static_cast<std::size_t>(i - word.range.first);
    const bool is_right = error.truth.size() == error.read.size() && at < error.truth.size() &&
                          plain_code(error.truth[at]) == plain_code(error.read[at]);
    if (is_right || !letter.letter) continue;
    // A repair counts only when its candidate is the code that now stands in the text; candidates
    // that did not win are passed over.
    for (const CHOICE* choice : letter.letter->candidates)
      if (choice->repair && choice_code(*choice, 0) == letter.code) return choice_repair_name(choice->repair);
  }
  return "";
}

// What the reading that the page shows had in that place.
std::u16string overruled_text(const DIFF_PAGE& engine_page, const I2BOX& place) {
  // A letter belongs to the place when the middle of its box lies inside, so a neighbour that
  // merely reaches over the edge is left out. The letters keep the order they have in `overruled`,
  // without blanks put between them.
  std::u16string text;
  for (const GT_LETTER& letter : engine_page.overruled)
    if (place.contains(
            I2COORD{clamp_i16((letter.box.x0 + letter.box.x1) / 2), clamp_i16((letter.box.y0 + letter.box.y1) / 2)}))
      text += static_cast<char16_t>(letter.code);
  return text;
}

// Any counter not named here gives an empty text, which the report leaves out of its count of
// reasons.
const char* reason_of(i32 counter) {
  switch (counter) {
    case DIFF_STR::WRONG_CHOICE:
      return "another reading won";
    case DIFF_STR::CASE_ONLY:
      return "upper or lower case";
    case DIFF_STR::PRUNED:
      return "candidates spell it";
    case DIFF_STR::REJECTED:
      return "candidates spell it, and a letter was rejected";
    case DIFF_STR::MAPPED:
      return "other cuts would spell it";
    case DIFF_STR::NOISE_CANDIDATES:
      return "no candidates for it, and noise beside it";
    case DIFF_STR::AMBIGUOUS:
      return "look-alikes of the candidates spell it";
    case DIFF_STR::NOT_EXPECTED:
      return "no candidates for it";
    case DIFF_STR::JUNK:
      return "taken for noise";
    default:
      return "";
  }
}

// Spaces are tested first, or a lost blank would count as a lost letter. After that the lengths
// decide: "m" read as "rn" is a split letter, "rn" read as "m" joined letters. Longer texts of
// equal length come out as a wrong letter too.
CAUSE cause_of(const std::u16string& truth, const std::u16string& read) {
  const auto has_space = [](const std::u16string& text) { return text.find(u' ') != text.npos; };
  if (has_space(truth) != has_space(read)) return has_space(truth) ? CAUSE::SPACE_LOST : CAUSE::SPACE_ADDED;
  if (truth.empty()) return CAUSE::LETTER_ADDED;
  if (read.empty()) return CAUSE::LETTER_LOST;
  if (truth.size() == read.size()) return CAUSE::WRONG_LETTER;
  return truth.size() < read.size() ? CAUSE::LETTER_SPLIT : CAUSE::LETTERS_JOINED;
}

// Words without partner, whole lines of them as one error.
void add_missing(const DIFF_PAGE& page, const DIFF_ITEMS& words, bool of_truth, std::vector<TEXT_ERROR>& errors) {
  // The place of the last true word that has a partner, carried on over the ends of lines, since
  // lost text has no place of its own on the page.
  I2BOX before;
  for (std::size_t i = 0; i < words.size();) {
    // A first pass over the words of one number finds out whether all of them are alone, and a
    // second one files them. Each lone word becomes an error of its own: of three words with one
    // linked, the other two are lost words; with none linked, there are three errors with the
    // cause of a lost line.
    std::size_t end = i;
    bool is_whole = true;
    for (; end < words.size() && words[end]->number == words[i]->number; ++end)
      is_whole &= words[end]->state == DIFF_ITEM::ALONE;
    const CAUSE cause = of_truth   ? is_whole ? CAUSE::ZONE_LOST : CAUSE::WORD_LOST
                        : is_whole ? CAUSE::ZONE_ADDED
                                   : CAUSE::WORD_ADDED;
    // This loop moves the outer index on to the next line, which is why the outer loop has no
    // step.
    for (; i < end; ++i) {
      const DIFF_ITEM& word = *words[i];
      // Done before lone words are sorted out, so that linked words, which are not filed here,
      // still supply the place for those after them.
      if (of_truth && !word.partner_box.is_empty()) before = word.partner_box;
      if (word.state != DIFF_ITEM::ALONE) continue;
      const std::u16string text = text_of(page, word);
      std::u16string truth, read;
      (of_truth ? truth : read) = text;
      errors.push_back({truth, read, of_truth ? before : word.box, {{cause, truth, read}}});
    }
  }
}

// Spaces are seen as such.
std::string visible(const std::u16string& text) {
  std::u16string shown = text;
  std::ranges::replace(shown, u' ', u'\u2423');
  return utf8(shown);
}

// Gives left, top, width and height, as in "10,20 30x8", after turning the box from the page into
// the source scan. A dash stands for text without a place.
std::string place_text(const CPage& page, const I2BOX& on_page) {
  if (on_page.is_empty()) return "-";
  const tagRECT box = in_source_scan(page, to_rect(on_page));
  return std::to_string(box.left) + "," + std::to_string(box.top) + " " + std::to_string(box.width()) + "x" +
         std::to_string(box.height());
}

}  // namespace

// The names stand in the order of the enum, so a new cause needs its name at the same position.
// COUNT is no cause and must not be passed.
const char* cause_name(CAUSE cause) {
  static constexpr std::array<const char*, static_cast<std::size_t>(CAUSE::COUNT)> NAMES = {
      "wrong letter", "letter split", "letters joined", "letter lost", "letter added", "space added",
      "space lost",   "word lost",    "word added",     "order",       "line lost",    "line added"};
  return NAMES[static_cast<std::size_t>(cause)];
}

// Fills a table of least costs from the ends of both texts backwards, then walks it forwards from
// the start. Letters that differ are gathered until two equal ones meet, and each such run becomes
// one or more differences. Equality goes by plain_code, so the texts returned may hold other codes
// than those compared.
std::vector<CONFUSED_TEXT> text_confusions(const std::u16string& truth, const std::u16string& read) {
  constexpr std::size_t LONGEST = 1000;
  // The table grows with the product of both lengths, about a million cells at the limit, so
  // longer texts are not taken apart.
  if (truth.size() > LONGEST || read.size() > LONGEST) return {{cause_of(truth, read), truth, read}};
  // The least number of letters to change, from each place on.
  const std::size_t columns = read.size() + 1;
  // One more row and column than there are letters, for the places behind the last letter, where a
  // text is used up.
  std::vector<i32> costs((truth.size() + 1) * columns);
  const auto cost = [&](std::size_t i, std::size_t k) -> i32& { return costs[i * columns + k]; };
  const auto same = [&](std::size_t i, std::size_t k) { return plain_code(truth[i]) == plain_code(read[k]); };
  // A letter is rather taken for another one than a space.
  const auto change = [&](std::size_t i, std::size_t k) { return (truth[i] == u' ') != (read[k] == u' ') ? 3 : 1; };
  // A cell needs those to its right and below, hence the walk from the end. The test before the
  // decrement lets the unsigned indexes reach 0 and stop there.
  for (std::size_t i = truth.size() + 1; i-- > 0;)
    for (std::size_t k = columns; k-- > 0;) {
      if (i == truth.size() || k == read.size()) {
        // One of the two texts is used up here, so each letter left in the other costs one step.
        cost(i, k) = static_cast<i32>(truth.size() - i + read.size() - k);
        continue;
      }
      // For "m" against "rn" the cost at the start is 2: one for changing "m" to "r" and one for
      // the added "n".
      cost(i, k) =
          std::min(cost(i + 1, k + 1) + (same(i, k) ? 0 : change(i, k)), 1 + std::min(cost(i + 1, k), cost(i, k + 1)));
    }

  std::vector<CONFUSED_TEXT> found;
  std::u16string from, to;
  const auto close = [&] {
    // Runs of equal length are split into pairs, "ab" read as "cd" giving a/c and b/d. With
    // unequal lengths no letter can be given its counterpart, so the run stays whole.
    if (from.size() == to.size())
      for (std::size_t i = 0; i < from.size(); ++i) {
        const std::u16string a(1, from[i]), b(1, to[i]);
        found.push_back({cause_of(a, b), a, b});
      }
    else
      found.push_back({cause_of(from, to), from, to});
    from.clear();
    to.clear();
  };
  // Retraces a cheapest way by checking which step explains the cost of the cell. For "m" against
  // "rn" it changes "m" to "r", then takes "n" as added, and the run closes as one split letter.
  // Where several ways cost the same, the order of the tests decides: equal, changed, lost, added.
  for (std::size_t i = 0, k = 0; i < truth.size() || k < read.size();) {
    const bool both = i < truth.size() && k < read.size();
    if (both && same(i, k) && cost(i, k) == cost(i + 1, k + 1)) {
      if (!from.empty() || !to.empty()) close();
      ++i, ++k;
    } else if (both && cost(i, k) == cost(i + 1, k + 1) + change(i, k)) {
      from += truth[i++], to += read[k++];
    } else if (i < truth.size() && (k == read.size() || cost(i, k) == cost(i + 1, k) + 1)) {
      // The end of the read text is tested first; beyond it there is nothing left but lost
      // letters.
      from += truth[i++];
    } else {
      to += read[k++];
    }
  }
  // A difference at the very end has no equal letter behind it to close it.
  if (!from.empty() || !to.empty()) close();
  return found;
}

// Groups of linked words come first, then lost words, added words and words out of order. Reasons
// are set at three places: from the vote, from the counter of a single pair, and for lost words
// from the text that was left out.
std::vector<TEXT_ERROR> text_errors(const DIFF_ALL& set, std::span<const std::string> readings) {
  std::vector<TEXT_ERROR> errors;
  for (const WORD_GROUP& group : wrong_groups(set.str)) {
    TEXT_ERROR error{joined_text(*set.gt_page, group.truth), joined_text(*set.engine_page, group.read)};
    for (const DIFF_ITEM* word : group.read) error.box |= word->box;
    error.confusions = text_confusions(error.truth, error.read);
    // The first letter of the first read word tells which reading the group came from. Above 0 the
    // vote explains the error, and the counters and stages of the comparison are not asked.
    const i32 reading = set.engine_page->letters[group.read.front()->range.first].reading;
    if (reading > 0) {
      // If the overruled letters in that place spell the truth, the vote made the error; otherwise
      // it only failed to mend it.
      const bool was_right = plain_text(overruled_text(*set.engine_page, error.box)) == plain_text(error.truth);
      error.reason = was_right ? "other readings voted it down" : "other readings have it so";
      // A reading without a name in `readings` leaves the field empty instead of reaching past the
      // end.
      if (reading < std::ssize(readings)) error.changed_by = "vote: " + readings[static_cast<std::size_t>(reading)];
    } else if (group.truth.size() == 1 && group.read.size() == 1) {
      // The stage and the step are told only of one word against one, as both look at the letters
      // of a single read word.
      error.reason = reason_of(group.truth.front()->error);
      error.stage = stage_of(*set.engine_page, *group.read.front(), error);
      error.changed_by = step_that_changed(*set.engine_page, *group.read.front(), error);
    }
    errors.push_back(std::move(error));
  }
  add_missing(*set.gt_page, set.str.gt_items(), true, errors);
  for (TEXT_ERROR& error : errors)
    if (error.read.empty() && set.engine_page->left_out.find(u" " + error.truth) != std::u16string::npos)
      error.reason = "taken for noise";
  add_missing(*set.engine_page, set.str.engine_items(), false, errors);
  for (const DIFF_ITEM* word : set.zone.gt_errors()) {
    const std::u16string text = text_of(*set.gt_page, *word);
    // Both texts are the true one, since the place in the order is what is wrong. A word that was
    // also misread appears a second time here.
    errors.push_back({text, text, word->partner_box, {{CAUSE::ORDER, text, text}}});
  }
  return errors;
}

std::string difference_report(const DIFF_ALL& set, const std::vector<TEXT_ERROR>& errors, const CPage& page) {
  std::string report;
  const auto line = [&](const std::string& name, const std::string& value) { report += name + "\t" + value + "\n"; };
  // The comparison holds several of its totals as negative numbers, so the sign is dropped for the
  // reader.
  const auto total = [&](const char* name, i32 value) { line(name, std::to_string(std::abs(value))); };
  const DIFF_STR& words = set.str;
  total("true words", words.count(COUNT_GT_TOTAL));
  total("right", words.count(COUNT_OK));
  total("misread", words.count(COUNT_MATCH_TOTAL));
  total("split", words.count(COUNT_SPLIT_IN));
  total("joined", words.count(COUNT_JOIN_IN));
  total("regrouped", words.count(COUNT_MISCLV_IN));
  total("lost", words.count(COUNT_DROP));
  total("added", words.count(COUNT_ADD));
  total("out of order", set.zone.count(COUNT_MATCH_TOTAL));
  // A word that runs over the end of a line counts once above, and twice to those who count what stands between blanks.
  DIFF_ITEMS between_blanks;
  page_word_items(*set.gt_page, between_blanks);
  total("between blanks", static_cast<i32>(between_blanks.size()));
  i32 right_between_blanks = 0;
  for (const auto& word : words.gt_items())
    if (word->state == DIFF_ITEM::RIGHT)
      for (i32 i = word->range.first; i < word->range.end; ++i)
        right_between_blanks += i == word->range.first || is_separator(set.gt_page->letters[i].code);
  total("right between blanks", right_between_blanks);

  std::map<CAUSE, i32> causes;
  std::map<MISREAD_STAGE, i32> stages;
  std::map<std::string, i32> reasons, confusions;
  for (const TEXT_ERROR& error : errors) {
    if (error.stage != MISREAD_STAGE::UNKNOWN) ++stages[error.stage];
    if (*error.reason) ++reasons[error.reason];
    for (const CONFUSED_TEXT& confusion : error.confusions) {
      ++causes[confusion.cause];
      // Relies on the order of the enum: causes before WORD_LOST concern letters and spaces, those
      // from it on concern whole words or lines. The key already holds the tab between its two
      // fields.
      if (confusion.cause < CAUSE::WORD_LOST) ++confusions[visible(confusion.truth) + "\t" + visible(confusion.read)];
    }
  }
  const auto by_count = [](const auto& counts) {
    std::vector<std::pair<std::string, i32>> sorted(counts.begin(), counts.end());
    // The map hands over its keys sorted, and the stable sort keeps that order among equal counts,
    // so the same errors give the same report.
    std::ranges::stable_sort(sorted, std::greater(), &std::pair<std::string, i32>::second);
    return sorted;
  };
  report += "\ncauses\n";
  for (const auto& [cause, count] : causes) total(cause_name(cause), count);
  report += "\nwhere misread words went wrong\n";
  for (const auto& [stage, count] : stages) total(misread_stage_name(stage), count);
  report += "\nwhy words were misread or lost\n";
  for (const auto& [reason, count] : by_count(reasons)) total(reason.c_str(), count);
  report += "\nconfusions: how often, true, read\n";
  for (const auto& [texts, count] : by_count(confusions)) line(std::to_string(count), texts);

  report += "\nerrors: place, cause, true, read, why, where, changed by\n";
  for (const TEXT_ERROR& error : errors) {
    std::string kinds;
    for (const CONFUSED_TEXT& confusion : error.confusions) {
      const std::string kind = cause_name(confusion.cause);
      // Each kind is named once per error, however often it occurs: two wrong letters and a lost
      // space give "wrong letter, space lost".
      if (kinds.find(kind) == kinds.npos) kinds += (kinds.empty() ? "" : ", ") + kind;
    }
    line(place_text(page, error.box), kinds + "\t" + utf8(error.truth) + "\t" + utf8(error.read) + "\t" + error.reason +
                                          "\t" + misread_stage_name(error.stage) + "\t" + error.changed_by);
  }
  return report;
}

}  // namespace zenk
