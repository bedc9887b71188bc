#include "tools/train/word_sources.h"

#include <algorithm>
#include <fstream>
#include <set>
#include <stdexcept>
#include <string_view>

#include "host/text/characters.h"
#include "host/text/word_list.h"

namespace zenk {
namespace {

struct FrequencyList {
  LANGUAGES language;
  const char* name;
};
constexpr const char* FREQUENCY_FOLDER = "/usr/share/onboard/models/";
constexpr FrequencyList FREQUENCY_LISTS[] = {
    {LANG_ENGLISH, "en_US"}, {LANG_GERMAN, "de_DE"}, {LANG_FRENCH, "fr_FR"},   {LANG_DUTCH, "nl_NL"},
    {LANG_SWEDISH, "sv_SE"}, {LANG_DANISH, "da_DK"}, {LANG_SPANISH, "es_ES"},  {LANG_PORTUGUESE, "pt_PT"},
    {LANG_ITALIAN, "it_IT"}, {LANG_POLISH, "pl_PL"}, {LANG_ROMANIAN, "ro_RO"}, {LANG_TURKISH, "tr_TR"},
};

constexpr const char* ENGLISH_FOLDER = "/usr/share/dict/scowl/";
constexpr const char* ENGLISH_KINDS[] = {"english", "american", "british"};

// Of two letters nearly everything is an abbreviation somewhere, and each of them makes a misread word look right.
constexpr std::string_view TWO_LETTERS =
    " ah am an as at ax be by de do eh el en et ex go ha he hi ho if in is it la le lo ma me my no of oh ok on or ox "
    "pa "
    "pi re so to un up us van von we ye vs Ed Jo Al Di Le La De El St Mr Ms Dr Jr Sr PM AM TV UK US EU UN CD PC ID OK "
    "AD BC CV DC GP HQ IQ IT LA MP NY PR VP ii iv vi ix xi xv xx ";

// Of names and learned phrases.
constexpr const char* PARTICLES[] = {"al", "de", "del", "der", "des", "du", "el", "et", "las", "los", "van", "von"};

bool is_word(const std::string& word) {
  if (word.size() >= 2 && word.compare(word.size() - 2, 2, "'s") == 0) return false;  // a rule of the word machine
  if (word.size() == 1) return word == "a" || word == "A" || word == "I";
  return word.size() > 2 || TWO_LETTERS.find(' ' + word + ' ') != TWO_LETTERS.npos;
}

// `capitals`: only words that begin with one.
void add_list(const std::string& name, std::set<std::string>& words, bool capitals = false) {
  std::ifstream file(ENGLISH_FOLDER + name);
  for (std::string word; std::getline(file, word);)
    if (is_word(word) && (!capitals || (word[0] >= 'A' && word[0] <= 'Z'))) words.insert(word);
}

}  // namespace

std::vector<i32> languages_with_counts() {
  std::vector<i32> languages;
  for (const FrequencyList& list : FREQUENCY_LISTS) languages.push_back(list.language);
  return languages;
}

std::vector<COUNTED_WORD> counted_words(i32 language) {
  const auto* list = std::find_if(std::begin(FREQUENCY_LISTS), std::end(FREQUENCY_LISTS),
                                  [&](const FrequencyList& l) { return l.language == language; });
  if (list == std::end(FREQUENCY_LISTS)) throw std::runtime_error("no frequencies of this language");
  const std::string path = std::string(FREQUENCY_FOLDER) + list->name + ".lm";
  std::ifstream file(path);
  if (!file) throw std::runtime_error(path + " is missing: install onboard-data");
  std::vector<COUNTED_WORD> words;
  std::string line;
  while (std::getline(file, line) && line != "\\1-grams:") {
  }
  while (std::getline(file, line) && !line.starts_with('\\')) {
    const std::size_t space = line.find(' ');
    if (space == line.npos || line[space + 1] == '<') continue;
    const WORD_LIST decoded(std::string_view(line).substr(space + 1));
    if (decoded.size() == 1) words.push_back({std::u16string(decoded.word(0)), std::stoull(line)});
  }
  return words;
}

std::vector<std::string> english_dictionary() {
  std::set<std::string> words;
  for (const std::string kind : ENGLISH_KINDS) {
    for (const char* size : {"10", "20", "35", "40", "50", "55", "60"}) {
      add_list(kind + "-words." + size, words);
      add_list(kind + "-contractions." + size, words);
      if (size[0] != '6') {
        add_list(kind + "-upper." + size, words);
        add_list(kind + "-proper-names." + size, words);
      }
      add_list(kind + "-abbreviations." + size, words, size[0] >= '5');
    }
  }
  if (words.size() < 50000) throw std::runtime_error("the English words are missing: install scowl");
  std::set<std::string> numerals;
  add_list("special-roman-numerals.35", numerals);
  for (std::string numeral : numerals) {
    for (char& c : numeral) c = static_cast<char>(c - 'a' + 'A');
    if (numeral.find_first_not_of("IVX") == numeral.npos) words.insert(numeral);
  }
  words.insert(std::begin(PARTICLES), std::end(PARTICLES));
  return {words.begin(), words.end()};
}

}  // namespace zenk
