/*
 * Lists the words that a printed automaton accepts. Each section of the text is read into a table
 * of states, then walked from its start state; states that the same letters lead to are held
 * together, so a word comes out once a section however many paths spell it. A transition by a sign
 * that is neither empty nor a letter of the language is dropped. One object serves all sections,
 * read() before add_words() each time.
 */
#include "tools/pack_words/automaton_forms.h"

#include <algorithm>
#include <istream>
#include <map>
#include <sstream>
#include <string_view>
#include <utility>
#include <vector>

#include "host/text/characters.h"

namespace zenk {
namespace {

using STATES = std::vector<i32>;  // sorted

class AUTOMATON {
 public:
  explicit AUTOMATON(i32 language) : language_(language) {}

  // Up to the end of the section, or of the text. False when nothing was there.
  bool read(std::istream& text) {
    states_.clear();
    for (std::string line; std::getline(text, line) && !line.starts_with("--");) {
      std::istringstream fields(line);
      i32 from = 0, to = 0;
      std::string second, letter;
      if (!std::getline(fields, second, '\t')) continue;
      from = std::atoi(second.c_str());
      // The first line of a section names the start state; this is tested before the next line
      // puts a state into the map.
      if (states_.empty()) start_ = from;
      STATE& state = states_[from];
      std::getline(fields, second, '\t');
      if (!std::getline(fields, letter, '\t')) {
        state.ends_word = true;
        continue;
      }
      to = std::atoi(second.c_str());
      if (letter == "ε" || letter.empty())
        state.silent.push_back(to);
      else if (is_letter(letter))
        state.next[letter].push_back(to);
    }
    return !states_.empty();
  }

  void add_words(std::string& lines) {
    std::string word;
    follow(closed({start_}), word, lines);
  }

 private:
  struct STATE {
    std::map<std::string, STATES> next;
    STATES silent;
    bool ends_word = false;
  };

  // Signs of grammar are spelt out, as "<n>". All letters that are read have one or two bytes.
  bool is_letter(std::string_view text) const {
    // Puts the code together from UTF-8: C3 A9 gives 3 << 6 | 0x29 = 0xE9, which is é. Three bytes
    // or more give 0.
    const auto low_bits = [text](std::size_t at, int mask) { return static_cast<u8>(text[at]) & mask; };
    const int code = text.size() == 1   ? low_bits(0, 0x7f)
                     : text.size() == 2 ? low_bits(0, 0x1f) << 6 | low_bits(1, 0x3f)
                                        : 0;
    return ChrIsLetterOfLanguage(language_, static_cast<u16>(code));
  }

  STATES closed(STATES states) const {
    // The list grows while it is walked, so it goes by index; states already in it are not added
    // again, which ends silent loops.
    for (std::size_t i = 0; i < states.size(); ++i)
      if (const auto state = states_.find(states[i]); state != states_.end())
        for (const i32 next : state->second.silent)
          if (std::ranges::find(states, next) == states.end()) states.push_back(next);
    std::ranges::sort(states);
    return states;
  }

  void follow(const STATES& at, std::string& word, std::string& lines) {
    constexpr std::size_t LONGEST = 48, MOST_BYTES = 50'000'000;  // an automaton may have loops
    std::map<std::string, STATES> next;
    bool ends_word = false;
    for (const i32 number : at) {
      const auto state = states_.find(number);
      if (state == states_.end()) continue;
      ends_word |= state->second.ends_word;
      for (const auto& [letter, states] : state->second.next) {
        STATES& all = next[letter];
        all.insert(all.end(), states.begin(), states.end());
      }
    }
    if (ends_word && !word.empty()) lines.append(word) += '\n';
    // Tested after the word is written. The second limit counts all of `lines`, also what the
    // caller had put there.
    if (word.size() >= LONGEST || lines.size() >= MOST_BYTES) return;
    for (auto& [letter, states] : next) {
      std::ranges::sort(states);
      states.erase(std::unique(states.begin(), states.end()), states.end());
      word += letter;
      follow(closed(std::move(states)), word, lines);
      // `word` is shared by the whole recursion and must leave as it came.
      word.resize(word.size() - letter.size());
    }
  }

  const i32 language_;
  std::map<i32, STATE> states_;
  i32 start_ = 0;
};

}  // namespace

void add_automaton_forms(std::istream& text, i32 language, std::string& lines) {
  for (AUTOMATON automaton(language); automaton.read(text);) automaton.add_words(lines);
}

}  // namespace zenk
