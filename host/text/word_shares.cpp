/*
 * Reads how often words occur in a language and keeps them as shares of all words, for look-up by
 * text. The constructor prefers the language's own list of shares and otherwise counts up a
 * model's single words; both pass through `read_counts` and `add`. The lists are sorted only after
 * all words are in, and `share_of` depends on that.
 */
#include "host/text/word_shares.h"

#include <algorithm>
#include <charconv>

#include "host/base/strings.h"
#include "host/text/languages.h"
#include "host/text/unicode_text.h"

namespace zenk {
namespace {

// Lines of a number and a word, up to one that begins with a backslash.
void read_counts(std::string_view lines, const std::function<void(std::string_view word, f64 count)>& visit) {
  for (std::size_t at = 0; at < lines.size() && lines[at] != '\\';) {
    const std::size_t end = std::min(lines.find('\n', at), lines.size());
    const std::string_view line = lines.substr(at, end - at);
    f64 count = 0;
    const auto [blank, error] = std::from_chars(line.data(), line.data() + line.size(), count);
    // Steps over the one character behind the number: "12 the" gives "the". Lines without a
    // number, without a word, or with an entry that begins with "<" are passed over.
    const std::string_view word = line.substr(std::min<std::size_t>(blank - line.data() + 1, line.size()));
    if (error == std::errc() && !word.empty() && word[0] != '<') visit(word, count);
    at = end + 1;
  }
}

}  // namespace

void for_each_counted_word(const LANGUAGE& language,
                           const std::function<void(std::string_view word, f64 count)>& visit) {
  constexpr std::string_view BEGIN = "\\1-grams:\n";
  if (!language.counts) return;
  const std::string path = "/usr/share/onboard/models/" + std::string(language.counts) + ".lm";
  // A file that can't be read counts as empty, so no word is visited.
  const std::string counts = read_text_file(path).value_or("");
  if (const std::size_t at = counts.find(BEGIN); at != counts.npos)
    read_counts(std::string_view(counts).substr(at + BEGIN.size()), visit);
}

WORD_SHARES::WORD_SHARES(i32 language) {
  const LANGUAGE& row = language_row(language);
  const auto own = row.locale ? read_text_file(zTorGetDataPathU8() + "words/" + row.locale + ".shares") : std::nullopt;
  f64 all = 0;
  if (own) {
    // The language's own list gives shares in billionths: 5000000 stands for 0.005.
    all = 1e9;
    read_counts(*own, [this](std::string_view word, f64 count) { add(word, count); });
  } else {
    // The total is known only at the end, so `add` first stores bare counts, and the loop below
    // divides them.
    for_each_counted_word(row, [&](std::string_view word, f64 count) { all += count, add(word, count); });
  }
  for (std::vector<WORD>& words : by_length_) {
    std::ranges::sort(words, {}, &WORD::text);
    for (WORD& word : words) word.share /= all;
  }
}

void WORD_SHARES::add(std::string_view word, f64 share) {
  std::u16string text;
  if (!append_utf8(word, text)) return;
  // The index is the length in UTF-16 units, the same that `share_of` asks with.
  if (by_length_.size() <= text.size()) by_length_.resize(text.size() + 1);
  by_length_[text.size()].push_back({std::move(text), share});
}

f64 WORD_SHARES::share_of(std::u16string_view word) const {
  const std::span<const WORD> words = of_length(word.size());
  const auto found = std::ranges::lower_bound(words, word, {}, &WORD::text);
  return found != words.end() && found->text == word ? found->share : 0;
}

}  // namespace zenk
