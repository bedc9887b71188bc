#include "Engine/words/repair/words_run_together.h"

#include <algorithm>
#include <iterator>
#include <limits>

#include "host/text/characters.h"

namespace zenk {

namespace {

constexpr i32 NO_GAP = std::numeric_limits<i32>::min();

// The best way to read what stands before a character as words.
struct PREFIX {
  f64 cost = std::numeric_limits<f64>::max();
  std::size_t last_word = 0;  // where it begins
  std::size_t unknown = 0;    // characters of words that no dictionary has

  bool is_possible() const { return cost < std::numeric_limits<f64>::max(); }
};

// Short and rare words are found anywhere, and say little.
f64 cost_of_word(std::size_t length, i32 rarity) {
  constexpr f64 EACH = 1, OF_RARITY = 0.5, OF_SHORTNESS[]{0, 2, 0.5};
  return EACH + OF_RARITY * rarity + (length < std::size(OF_SHORTNESS) ? OF_SHORTNESS[length] : 0);
}

// A misread word among known ones.
f64 cost_of_unknown(std::size_t length) {
  constexpr f64 EACH = 3, OF_LETTER = 0.5;
  return EACH + OF_LETTER * static_cast<f64>(length);
}

}  // namespace

bool LETTER_RUN::add(const CHOICE& letter, i32 gap) {
  for (int i = 0; i < letter.count; ++i)
    if (!ChrUIsAlpha(choice_code(letter, i))) return false;
  if (letter.count == 0) return false;
  const std::size_t at = letters_.empty() ? 0 : letters_.back() + 1;
  for (int i = 0; i < letter.count; ++i) {
    text_ += static_cast<char16_t>(choice_code(letter, i));
    gaps_.push_back(i == 0 ? gap : NO_GAP);
    letters_.push_back(at);
  }
  return true;
}

std::vector<std::size_t> LETTER_RUN::word_starts(PFSM_FACTORY& dictionary) const {
  constexpr std::size_t SHORTEST = 6, MEAN_LENGTH = 3;
  if (text_.size() < 2 || dictionary.has_word(text_)) return {};
  if (const std::size_t name = start_of_name(dictionary)) return {letters_[name]};
  if (text_.size() < SHORTEST) return {};
  std::vector<std::size_t> starts = best_starts(dictionary);
  const bool are_words =
      starts.size() == 1 ? stands_out(starts[0]) : letters_touch() && text_.size() >= MEAN_LENGTH * (starts.size() + 1);
  if (!are_words) return {};
  for (std::size_t& start : starts) start = letters_[start];
  return starts;
}

// "ofHempstead": a capital behind a small word, whatever name it begins; 0 without one.
std::size_t LETTER_RUN::start_of_name(PFSM_FACTORY& dictionary) const {
  constexpr std::size_t SHORTEST_WORD = 2, SHORTEST_NAME = 3;
  const auto capital = std::ranges::find_if(text_, ChrUIsUpper);
  const auto at = static_cast<std::size_t>(capital - text_.begin());
  const bool is_name = text_.size() >= at + SHORTEST_NAME && std::all_of(capital + 1, text_.end(), ChrUIsLower);
  return at >= SHORTEST_WORD && is_name && dictionary.has_word(text_.substr(0, at)) ? at : 0;
}

// The characters that begin the second word and those behind it.
std::vector<std::size_t> LETTER_RUN::best_starts(PFSM_FACTORY& dictionary) const {
  const std::size_t size = text_.size();
  constexpr std::size_t MOST_UNKNOWN = 3;  // a third
  const i32 usual = usual_gap();
  const bool letters_touch = this->letters_touch();
  const PFSM_HANDLE start(dictionary.get_dict_machine());
  std::vector<PREFIX> best(size + 1);
  best[0].cost = 0;
  const auto may_end = [&](std::size_t at) { return at == size || gaps_[at] > usual; };
  const auto try_word = [&](std::size_t from, std::size_t to, f64 cost_of_this, bool is_known) {
    const f64 narrowness = to < size ? 1.0 / (1 + gaps_[to] - usual) : 0;
    const f64 cost = best[from].cost + cost_of_this + narrowness;
    if (cost < best[to].cost) best[to] = {cost, from, best[from].unknown + (is_known ? 0 : to - from)};
  };
  for (std::size_t from = 0; from < size; ++from) {
    if (!best[from].is_possible()) continue;
    PFSM_HANDLE word = start;
    for (std::size_t to = from + 1; to <= size; ++to) {
      if (word.is_set()) word = PFSM_HANDLE(word.advance(text_[to - 1]));
      if (!may_end(to)) continue;
      if (word.at_end()) try_word(from, to, cost_of_word(to - from, word.get_machine()->rarity()), true);
      if (letters_touch) try_word(from, to, cost_of_unknown(to - from), false);
    }
  }
  std::vector<std::size_t> starts;
  if (!best[size].is_possible() || MOST_UNKNOWN * best[size].unknown > size) return starts;
  for (std::size_t at = best[size].last_word; at > 0; at = best[at].last_word) starts.insert(starts.begin(), at);
  return starts;
}

// Whether two words are parted by the widest gap by far. Names can be taken apart, too, above all where letters stand
// apart as well.
bool LETTER_RUN::stands_out(std::size_t at) const {
  const std::size_t shortest = letters_touch() ? 2 : 4;
  return at >= shortest && text_.size() >= at + shortest && 2 * gaps_[at] > 3 * std::max(usual_gap(), 1) &&
         std::count_if(gaps_.begin() + 1, gaps_.end(), [&](i32 gap) { return gap >= gaps_[at]; }) == 1;
}

bool LETTER_RUN::letters_touch() const { return usual_gap() <= 1; }

i32 LETTER_RUN::usual_gap() const {
  std::vector<i32> gaps;
  std::copy_if(gaps_.begin() + 1, gaps_.end(), std::back_inserter(gaps), [](i32 gap) { return gap != NO_GAP; });
  if (gaps.empty()) return 0;
  const auto middle = gaps.begin() + std::ssize(gaps) / 2;
  std::ranges::nth_element(gaps, middle);
  return *middle;
}

}  // namespace zenk
