#include "drawn/word_counts.h"

#include <algorithm>
#include <charconv>
#include <fstream>
#include <stdexcept>

namespace zenk::drawn {
namespace {

struct WordList {
  const char* locale;
  f64 share;
};
constexpr WordList LISTS[] = {{"en_US", 0.50}, {"de_DE", 0.08}, {"fr_FR", 0.08}, {"es_ES", 0.05},
                              {"it_IT", 0.05}, {"nl_NL", 0.04}, {"pt_PT", 0.04}, {"sv_SE", 0.04},
                              {"da_DK", 0.03}, {"pl_PL", 0.04}, {"ro_RO", 0.02}, {"tr_TR", 0.03}};

// Empty for what is no word: marks of the list, and characters beyond the basic plane.
std::u16string utf16(std::string_view text) {
  std::u16string result;
  for (size_t i = 0; i < text.size();) {
    const u8 lead = static_cast<u8>(text[i]);
    const size_t length = lead < 0x80 ? 1 : lead < 0xE0 ? 2 : 3;
    if (lead == '<' || lead >= 0xF0 || i + length > text.size()) return {};
    u32 code = length == 1 ? lead : lead & (0x3F >> (length - 1));
    for (size_t k = 1; k < length; ++k) code = code << 6 | (static_cast<u8>(text[i + k]) & 0x3F);
    result += static_cast<char16_t>(code);
    i += length;
  }
  return result;
}

}  // namespace

WordCounts::WordCounts() {
  for (const WordList& list : LISTS) {
    const std::string name = std::string("/usr/share/onboard/models/") + list.locale + ".lm";
    std::ifstream in(name);
    if (!in) throw std::runtime_error("missing: " + name + ", install onboard-data");
    const size_t first = words_.size();
    f64 total = 0;
    bool single_words = false;
    for (std::string line; std::getline(in, line);) {
      if (line.starts_with('\\')) single_words = line == "\\1-grams:";
      if (!single_words) continue;
      u32 count = 0;
      const auto [end, error] = std::from_chars(line.data(), line.data() + line.size(), count);
      if (error != std::errc() || count < 2 || *end != ' ') continue;
      std::u16string text = utf16(std::string_view(line).substr(static_cast<size_t>(end + 1 - line.data())));
      if (text.empty()) continue;
      words_.push_back({std::move(text), static_cast<f64>(count)});
      total += count;
    }
    for (size_t i = first; i < words_.size(); ++i) words_[i].share *= list.share / total;
  }
  f64 sum = 0;
  for (const Word& word : words_) sums_.push_back(sum += word.share);
}

const std::u16string& WordCounts::any(Dice& dice) const {
  const auto found = std::upper_bound(sums_.begin(), sums_.end(), dice.unit() * sums_.back());
  return words_[std::min<size_t>(static_cast<size_t>(found - sums_.begin()), words_.size() - 1)].text;
}

}  // namespace zenk::drawn
