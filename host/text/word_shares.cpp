#include "host/text/word_shares.h"

#include <algorithm>
#include <cstdlib>

#include "host/base/strings.h"
#include "host/text/languages.h"
#include "host/text/unicode_text.h"

namespace zenk {

void for_each_counted_word(const LANGUAGE& language,
                           const std::function<void(std::string_view word, f64 count)>& visit) {
  if (!language.counts) return;
  const std::string path = "/usr/share/onboard/models/" + std::string(language.counts) + ".lm";
  const std::string counts = read_text_file(path).value_or("");
  constexpr std::string_view BEGIN = "\\1-grams:\n";
  std::size_t at = counts.find(BEGIN);
  if (at == counts.npos) return;
  for (at += BEGIN.size(); at < counts.size() && counts[at] != '\\';) {
    const std::size_t end = std::min(counts.find('\n', at), counts.size() - 1) + 1;
    const std::size_t word = counts.find(' ', at) + 1;
    if (word > at && word < end && counts[word] != '<')
      visit(std::string_view(counts).substr(word, end - word - 1), std::strtod(&counts[at], nullptr));
    at = end;
  }
}

WORD_SHARES::WORD_SHARES(i32 language) {
  f64 all = 0;
  for_each_counted_word(language_row(language), [&](std::string_view word, f64 count) {
    std::u16string text;
    if (!append_utf8(word, text)) return;
    all += count;
    if (by_length_.size() <= text.size()) by_length_.resize(text.size() + 1);
    by_length_[text.size()].push_back({std::move(text), count});
  });
  for (std::vector<WORD>& words : by_length_) {
    std::ranges::sort(words, {}, &WORD::text);
    for (WORD& word : words) word.share /= all;
  }
}

f64 WORD_SHARES::share_of(std::u16string_view word) const {
  const std::span<const WORD> words = of_length(word.size());
  const auto found = std::ranges::lower_bound(words, word, {}, &WORD::text);
  return found != words.end() && found->text == word ? found->share : 0;
}

}  // namespace zenk
