#include "Engine/words/search/text_language.h"

#include <algorithm>
#include <numeric>
#include <string>
#include <string_view>
#include <vector>

#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/word_lattice.h"
#include "host/text/characters.h"
#include "host/text/dictionary.h"
#include "host/text/word_list.h"

namespace zenk {

namespace {

// The longest run of letters: "homme" of "l'homme,".
std::u16string_view main_part(std::u16string_view text) {
  std::u16string_view longest;
  for (std::size_t begin = 0, end; begin < text.size(); begin = end + 1) {
    for (end = begin; end < text.size() && ChrUIsAlpha(text[end]);) ++end;
    if (end - begin > longest.size()) longest = text.substr(begin, end - begin);
  }
  return longest;
}

bool has_word(const WORD_LIST& words, const std::u16string& text, const std::u16string& lower) {
  return words.find(text) < words.size() || words.find(lower) < words.size();
}

// How many words only one language has, in the order of the lists.
struct VOTES {
  std::vector<f64> of_list;
  f64 unknown = 0;  // words that no list has

  void add(std::u16string_view text, std::span<const DICT_MGR::DICTIONARY> lists) {
    const std::u16string word(main_part(text));
    std::u16string lower = word;
    for (char16_t& letter : lower) letter = static_cast<char16_t>(ChrUConv2Lower(letter));
    const auto knows = [&](const DICT_MGR::DICTIONARY& list) { return has_word(*list.words, word, lower); };
    const auto known = std::ranges::find_if(lists, knows);
    if (word.empty()) return;
    if (known == lists.end())
      ++unknown;
    else if (std::none_of(known + 1, lists.end(), knows))
      ++of_list[static_cast<std::size_t>(known - lists.begin())];
  }
  void add(const VOTES& other) {
    for (std::size_t i = 0; i < of_list.size(); ++i) of_list[i] += other.of_list[i];
    unknown += other.unknown;
  }
  // What the page says counts as much as some words of a region's own.
  void weaken() {
    constexpr f64 OWN_WORDS = 4;
    const f64 all = total() + unknown, part = all > OWN_WORDS ? OWN_WORDS / all : 1;
    for (f64& count : of_list) count *= part;
    unknown *= part;
  }
  f64 total() const { return std::accumulate(of_list.begin(), of_list.end(), 0.0); }
  std::size_t most() const { return static_cast<std::size_t>(std::ranges::max_element(of_list) - of_list.begin()); }
};

}  // namespace

void settle_text_languages(std::span<POLY_REGN* const> regions, const DICT_MGR& dictionaries) {
  constexpr f64 CLEAR = 3;  // times as many as of all others
  const std::vector<DICT_MGR::DICTIONARY>& lists = dictionaries.in_use();
  if (lists.empty()) return;
  // Where a language of the page has no list, its words are among the unknown ones.
  const bool lacks_lists = lists.size() < dictionaries.languages().size();
  std::vector<VOTES> votes(regions.size(), {std::vector<f64>(lists.size())});
  VOTES page = votes.empty() ? VOTES{} : votes.front();
  for (std::size_t i = 0; i < regions.size(); ++i) {
    for (const REGION_WORD& word : regions[i]->chosen_words)
      if (word.reading) votes[i].add(word.reading->text, lists);
    page.add(votes[i]);
  }
  page.weaken();
  for (std::size_t i = 0; i < regions.size(); ++i) {
    if (regions[i]->language != LANG_ALL) continue;
    votes[i].add(page);
    const std::size_t most = votes[i].most();
    const f64 others = votes[i].total() - votes[i].of_list[most] + (lacks_lists ? votes[i].unknown : 0);
    if (votes[i].of_list[most] > CLEAR * others) regions[i]->language = lists[most].language;
  }
}

}  // namespace zenk
