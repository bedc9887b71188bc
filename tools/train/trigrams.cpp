/*
 * Turns counted words into scores for how likely character classes follow each other, as scaled
 * logarithms of shares. Each word is spread over its printed forms, numbers are added, and the
 * triples of neighbouring classes are summed in four alphabets. Each language keeps its own table
 * of word endings, while the trees come from a weighted mix of languages and cover the first three
 * alphabets. A separate check counts without a fixed part of the words and then tests whether
 * those score better than misspelt copies.
 */
#include "tools/train/trigrams.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <string_view>

#include "Core/ocrclass/characters/character_metrics.h"
#include "drawn/word_counts.h"
#include "host/text/characters.h"

namespace zenk {
namespace {

// How a word is printed: with a capital, with marks around it. Shares of its count.
enum CASE : u8 { AS_IT_IS, CAPITAL, CAPITALS };
struct PrintedForm {
  f64 share;
  const char16_t *before, *behind;
  CASE letters;
};
// The shares add up to 1.001, so the words of a language weigh about a million together, the unit
// in which DOUBT is measured.
constexpr PrintedForm FORMS[] = {
    {0.7, u"", u"", AS_IT_IS},      {0.1, u"", u"", CAPITAL},      {0.02, u"", u"", CAPITALS},
    {0.06, u"", u",", AS_IT_IS},    {0.06, u"", u".", AS_IT_IS},   {0.005, u"", u";", AS_IT_IS},
    {0.005, u"", u":", AS_IT_IS},   {0.003, u"", u"?", AS_IT_IS},  {0.003, u"", u"!", AS_IT_IS},
    {0.005, u"\"", u"", CAPITAL},   {0.005, u"\"", u"", AS_IT_IS}, {0.005, u"", u".\"", AS_IT_IS},
    {0.003, u"", u",\"", AS_IT_IS}, {0.002, u"", u"\"", AS_IT_IS}, {0.004, u"(", u"", AS_IT_IS},
    {0.001, u"(", u"", CAPITAL},    {0.003, u"", u")", AS_IT_IS},  {0.001, u"", u").", AS_IT_IS},
    {0.001, u"", u"),", AS_IT_IS},  {0.005, u"", u"'s", AS_IT_IS}, {0.003, u"", u"-a", AS_IT_IS},
    {0.003, u"a-", u"", AS_IT_IS},  {0.002, u"", u"-", AS_IT_IS},  {0.001, u"'", u"", AS_IT_IS},
    {0.001, u"", u"'", AS_IT_IS},
};

// Each digit here stands for all of them. Shares of all tokens.
struct NumberForm {
  f64 share;
  const char16_t* text;
};
constexpr NumberForm NUMBERS[] = {
    {0.004, u"9"},         {0.006, u"99"},     {0.004, u"999"},   {0.008, u"9999"},   {0.002, u"99,999"},
    {0.001, u"9,999"},     {0.002, u"9.9"},    {0.001, u"99.99"}, {0.001, u"$99"},    {0.001, u"$9.99"},
    {0.001, u"99%"},       {0.0005, u"9.9%"},  {0.001, u"9999,"}, {0.002, u"9999."},  {0.001, u"99,"},
    {0.001, u"99."},       {0.001, u"(9999)"}, {0.0005, u"(9)"},  {0.0005, u"9-9"},   {0.0005, u"9999-99"},
    {0.0005, u"9/9"},      {0.0005, u"99:99"}, {0.0003, u"99th"}, {0.0003, u"9999s"}, {0.0005, u"99.99.9999"},
    {0.0005, u"99/99/99"},
};

// The logarithm's last bit must not depend on the machine.
f64 log_10(f64 p) {
  // Uses only frexp and plain arithmetic instead of the library's logarithm. The mantissa lies
  // from 0.5 up to 1, so the series in z shrinks quickly; the last line then puts back the 0.75
  // and the power of two and changes to base 10. For 0.75 itself z is 0 and the result about
  // -0.125. The argument must be above zero, which score_of sees to.
  int exponent;
  const f64 mantissa = std::frexp(p, &exponent);
  const f64 z = (mantissa - 0.75) / (mantissa + 0.75);  // at most a fifth
  f64 sum = 0, power = z;
  for (int i = 1; i < 30; i += 2) {
    sum += power / i;
    power *= z * z;
  }
  return (2 * sum - 0.28768207245178092744 + exponent * 0.69314718055994530942) * 0.43429448190325182765;
}
// A share of 0.1 gives -8192 and one of 0.5 gives -2466. Nothing falls below NO_TRIGRAM, so an
// extremely rare share can score the same as an unseen one.
i16 score_of(f64 share) {
  return share <= 0 ? NO_TRIGRAM : static_cast<i16>(std::max<f64>(NO_TRIGRAM, 8192 * log_10(share)));
}

// Triples of classes, by alphabet. Words are weighed in millionths of all tokens.
class COUNTS {
 public:
  COUNTS() {
    for (std::size_t a = 0; a < 4; ++a)
      triples_[a].assign(static_cast<std::size_t>(std::pow(TRIGRAM_SCORES::CLASSES[a], 3)), 0);
  }
  // The token is read as if a space stood on each side: "at" adds (space, a, t) and (a, t, space).
  // The first round only fills the window, as its first place is not set yet, so an empty token
  // adds nothing.
  void add(std::u16string_view token, f64 weight) {
    std::array<CHAR_METRIC, 3> window;
    window[1] = char_metric_class(u' ');
    for (std::size_t i = 0; i <= token.size(); ++i) {
      window[2] = char_metric_class(i < token.size() ? token[i] : u' ');
      if (i > 0) {
        add(TRIGRAM_SCORES::COARSE, window[0].coarse, window[1].coarse, window[2].coarse, weight);
        add(TRIGRAM_SCORES::LETTER, window[0].letter, window[1].letter, window[2].letter, weight);
        add(TRIGRAM_SCORES::FINE, window[0].fine, window[1].fine, window[2].fine, weight);
        add(TRIGRAM_SCORES::PART, window[0].part, window[1].part, window[2].part, weight);
      }
      window[0] = window[1];
      window[1] = window[2];
    }
  }
  // If the weights of all languages add up to 1, the sum is still in millionths of tokens and
  // DOUBT keeps its meaning.
  void add(const COUNTS& other, f64 weight) {
    for (std::size_t a = 0; a < 4; ++a)
      for (std::size_t i = 0; i < triples_[a].size(); ++i) triples_[a][i] += weight * other.triples_[a][i];
  }
  TRIGRAM_TREE tree(std::size_t alphabet) const;
  ENDING_TABLE endings(std::size_t alphabet) const;

 private:
  void add(std::size_t alphabet, int a, int b, int c, f64 weight) {
    triples_[alphabet][at(alphabet, a, b, c)] += weight;
  }
  // The last class changes fastest, so the triples of one pair lie side by side; tree() and
  // endings() rely on this layout.
  static std::size_t at(std::size_t alphabet, int a, int b, int c) {
    const int classes = TRIGRAM_SCORES::CLASSES[alphabet];
    return static_cast<std::size_t>((a * classes + b) * classes + c);
  }

  std::array<std::vector<f64>, 4> triples_;
};

constexpr std::size_t SPACE_CLASS = 1;  // in all alphabets
constexpr f64 DOUBT = 5;                // tokens in a million: what a pair that was seen more rarely says little about

TRIGRAM_TREE COUNTS::tree(std::size_t alphabet) const {
  const std::size_t classes = static_cast<std::size_t>(TRIGRAM_SCORES::CLASSES[alphabet]);
  const std::vector<f64>& triples = triples_[alphabet];
  // `pairs` counts the first two places of each triple and `followers` the last two. They differ
  // at the edges of words, so each is divided by the sum that belongs to it.
  std::vector<f64> firsts(classes), pairs(classes * classes), seconds(classes), followers(classes * classes);
  f64 all = 0;
  for (std::size_t i = 0; i < triples.size(); ++i) {
    // The reverse of at(): with 10 classes, 234 is the triple 2, 3, 4.
    const std::size_t a = i / classes / classes, b = i / classes % classes, c = i % classes;
    firsts[a] += triples[i];
    pairs[a * classes + b] += triples[i];
    seconds[b] += triples[i];
    followers[b * classes + c] += triples[i];
    all += triples[i];
  }
  TRIGRAM_TREE tree;
  for (std::size_t a = 0; a < classes; ++a) {
    tree.single.push_back(score_of(firsts[a] / all));
    for (std::size_t b = 0; b < classes; ++b) {
      const f64 pair = pairs[a * classes + b];
      tree.pair.push_back(firsts[a] > 0 ? score_of(pair / firsts[a]) : NO_TRIGRAM);
      for (std::size_t c = 0; c < classes; ++c) {
        const f64 follows = seconds[b] > 0 ? followers[b * classes + c] / seconds[b] : 0;
        // Leans on how often c follows b after anything, with the weight of DOUBT tokens. A triple
        // of 19 in a pair of 95, where c follows b half of the time, gets (19 + 2.5) / 100 = 0.215
        // instead of 0.2; the rarer the pair, the stronger the pull.
        const f64 share = (triples[(a * classes + b) * classes + c] + DOUBT * follows) / (pair + DOUBT);
        // Reads the pair score pushed just before, so the pair must come first. Triples of an
        // unseen pair are still pushed, to keep each at its index.
        tree.triple.push_back(tree.pair.back() > NO_TRIGRAM ? score_of(share) : NO_TRIGRAM);
      }
    }
  }
  return tree;
}

ENDING_TABLE COUNTS::endings(std::size_t alphabet) const {
  const std::size_t classes = static_cast<std::size_t>(TRIGRAM_SCORES::CLASSES[alphabet]);
  ENDING_TABLE table;
  for (std::size_t pair = 0; pair < classes * classes; ++pair) {
    const f64* triples = &triples_[alphabet][pair * classes];
    f64 all = 0;
    for (std::size_t c = 0; c < classes; ++c) all += triples[c];
    // How often a space follows the pair, pulled toward 0.15 when there is little to go by: a pair
    // of weight 1 that always ended a word gets 1.75 / 6 = 0.29, not 1.
    table.push_back(all > 0 ? score_of((triples[SPACE_CLASS] + DOUBT * 0.15) / (all + DOUBT)) : NO_TRIGRAM);
  }
  return table;
}

std::u16string printed(const std::u16string& word, const PrintedForm& form) {
  std::u16string text = word;
  for (std::size_t i = 0; i < text.size() && form.letters != AS_IT_IS; ++i)
    if (i == 0 || form.letters == CAPITALS) text[i] = static_cast<char16_t>(ChrUConv2Upper(text[i]));
  return form.before + text + form.behind;
}

void add_numbers(COUNTS& counts) {
  for (const NumberForm& number : NUMBERS)
    for (char16_t digit = u'0'; digit <= u'9'; ++digit)  // in each place, with the others as they come
      for (int shift = 0; shift < 10; ++shift) {
        // A hundred strings per form, each with a hundredth of its weight: hence 1e4 and not 1e6.
        // Digit 3 with shift 4 makes "371" of "999". Over all of them, two neighbouring digits
        // take each combination exactly once.
        std::u16string text = number.text;
        int place = 0;
        for (char16_t& c : text)
          if (c == u'9') c = static_cast<char16_t>(u'0' + (digit - u'0' + shift * place++) % 10);
        counts.add(text, number.share * 1e4);
      }
}

COUNTS count_language(i32 language, bool (*left_out)(const std::u16string&)) {
  const std::vector<drawn::CountedWord> words = drawn::known_words(language);
  // Words left out are still in this sum, so leaving them out does not make the others heavier.
  f64 all = 0;
  for (const drawn::CountedWord& word : words) all += static_cast<f64>(word.count);
  COUNTS counts;
  for (const drawn::CountedWord& word : words) {
    if (left_out && left_out(word.text)) continue;
    for (const PrintedForm& form : FORMS)
      counts.add(printed(word.text, form), form.share * 1e6 * static_cast<f64>(word.count) / all);
  }
  add_numbers(counts);
  return counts;
}

bool kept_for_check(const std::u16string& word) {
  // Depends on the word alone, and u32 wraps around the same way everywhere, so counting and
  // checking pick the same words.
  u32 hash = 17;
  for (const char16_t c : word) hash = hash * 31 + c;
  return word.size() >= 3 && hash % 13 == 0;
}

}  // namespace

TRIGRAM_SCORES count_trigrams(bool (*left_out)(const std::u16string& word)) {
  TRIGRAM_SCORES scores;
  const std::vector<i32> languages = drawn::languages_with_counts();
  COUNTS all;
  for (const i32 language : languages) {
    const COUNTS counts = count_language(language, left_out);
    // English for one half, the others together for the other: the search asks without a language.
    all.add(counts, language == LANG_ENGLISH ? 0.5 : 0.5 / static_cast<f64>(languages.size() - 1));
    for (std::size_t alphabet = 0; alphabet < 4; ++alphabet)
      scores.endings[language][alphabet] = counts.endings(alphabet);
  }
  for (std::size_t alphabet = 0; alphabet < 3; ++alphabet) scores.trees[alphabet] = all.tree(alphabet);
  return scores;
}

// Three languages get 0.3 each and English 0.1; if English is among them, it gets both shares.
TRIGRAM_SCORES count_trigrams(std::span<const i32> languages) {
  constexpr f64 ENGLISH = 0.1;
  TRIGRAM_SCORES scores;
  COUNTS all;
  const auto add = [&](i32 language, f64 share) {
    const COUNTS counts = count_language(language, nullptr);
    all.add(counts, share);
    for (std::size_t alphabet = 0; alphabet < 4; ++alphabet)
      scores.endings[language][alphabet] = counts.endings(alphabet);
  };
  for (const i32 language : languages) add(language, (1 - ENGLISH) / static_cast<f64>(languages.size()));
  add(LANG_ENGLISH, ENGLISH);
  for (std::size_t alphabet = 0; alphabet < 3; ++alphabet) scores.trees[alphabet] = all.tree(alphabet);
  return scores;
}

f64 check_trigrams() {
  // Read in twos: the letter at an even place is replaced by the one after it, so "c" becomes "e"
  // and "a" becomes "o".
  constexpr std::u16string_view LOOK_ALIKES = u"ceecaoosnuunhbbhilliftrttfvyyvgqqgscxz";
  const TRIGRAM_SCORES scores = count_trigrams(kept_for_check);
  const auto score = [&](const std::u16string& word) {
    const std::u16string text = u" " + word + u" ";
    i64 sum = 0;
    // The added spaces make the first and last letters count too. Only the triple that ends in the
    // closing space is asked for with LANG_ENGLISH.
    for (std::size_t i = 2; i < text.size(); ++i)
      sum += trigram_score(scores, text[i - 2], text[i - 1], text[i], i + 1 < text.size() ? LANG_ALL : LANG_ENGLISH, 2);
    return sum;
  };
  int right = 0, all = 0;
  for (const drawn::CountedWord& word : drawn::counted_words(LANG_ENGLISH)) {
    const bool plain =
        std::all_of(word.text.begin(), word.text.end(), [](char16_t c) { return c >= u'a' && c <= u'z'; });
    if (!plain || !kept_for_check(word.text)) continue;
    // One letter of each word, another place in each.
    for (std::size_t i = 0; i < word.text.size(); ++i) {
      // The starting place moves on with each word tested: after 7 words, one of five letters is
      // tried at 2, 3, 4, 0, 1 until a letter has a look-alike. Words without one are not counted.
      const std::size_t at = (i + static_cast<std::size_t>(all)) % word.text.size();
      std::size_t pair = 0;
      while (pair < LOOK_ALIKES.size() && LOOK_ALIKES[pair] != word.text[at]) pair += 2;
      if (pair >= LOOK_ALIKES.size()) continue;
      std::u16string wrong = word.text;
      wrong[at] = LOOK_ALIKES[pair + 1];
      ++all;
      // A tie counts as a failure.
      right += score(word.text) > score(wrong);
      break;
    }
  }
  return all ? static_cast<f64>(right) / all : 0;
}

}  // namespace zenk
