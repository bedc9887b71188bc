// pack_words FOLDER [LOCALE...]: packs the word lists of this machine for the engine, one file a language.
//
// `script/install languages` runs it. A language has the words of its list, the forms of its spelling dictionary, and
// the words that were counted in texts, as far as the machine has them. What was packed since stays.
#include <array>
#include <cstdio>
#include <exception>
#include <filesystem>
#include <memory>
#include <sstream>
#include <stdexcept>
#include <string>

#include "host/base/strings.h"
#include "host/text/dictionary.h"
#include "host/text/languages.h"
#include "host/text/word_list.h"
#include "tools/pack_words/automaton_forms.h"
#include "tools/pack_words/spelling_forms.h"

namespace zenk {
namespace {

constexpr const char *SPELLING_FOLDER = "/usr/share/hunspell/", *AUTOMATON_FOLDER = "/usr/share/apertium/";

// Packages keep the times of their files, but not those of the folders that they put them into.
bool is_up_to_date(const std::filesystem::path& packed) {
  std::error_code error;
  const auto time = std::filesystem::last_write_time(packed, error);
  if (error) return false;
  for (const char* source :
       {SPELLING_FOLDER, AUTOMATON_FOLDER, "/usr/share/dict", "/usr/share/onboard/models", "/proc/self/exe"}) {
    const auto changed = std::filesystem::last_write_time(source, error);
    if (!error && changed > time) return false;
  }
  return true;
}

// What a program prints. Empty when it is missing, or fails.
std::string output_of(const std::string& command) {
  std::string text;
  const std::unique_ptr<FILE, decltype(&pclose)> pipe(popen(command.c_str(), "r"), pclose);
  std::array<char, 65536> part;
  while (const std::size_t size = pipe ? std::fread(part.data(), 1, part.size(), pipe.get()) : 0)
    text.append(part.data(), size);
  return text;
}

void pack(const LANGUAGE& language, const std::string& folder) {
  const std::string path = folder + "/" + language.locale + ".words";
  if (is_up_to_date(path)) return;
  std::string lines = system_word_lines(language);
  if (language.spelling) add_spelling_forms(std::string(SPELLING_FOLDER) + language.spelling, lines);
  if (language.automaton) {
    std::istringstream automaton(
        output_of("lt-print " + (AUTOMATON_FOLDER + std::string(language.automaton)) + " 2>/dev/null"));
    add_automaton_forms(automaton, language.number, lines);
  }
  if (lines.empty()) return;
  const std::vector<u8> bytes = WORD_LIST(lines, language.word_letters).pack();
  if (!replace_file(path, bytes.data(), bytes.size())) throw std::runtime_error("cannot write " + path);
  std::printf("%s: %zu KB\n", language.name, bytes.size() / 1024);
}

int run(int count, char** arguments) {
  if (count < 2) {
    std::fputs("usage: pack_words FOLDER [LOCALE...]\n", stderr);
    return 2;
  }
  std::filesystem::create_directories(arguments[1]);
  for (const LANGUAGE& language : all_languages()) {
    if (!language.locale || language.number == LANG_ENGLISH) continue;  // English words come with the engine
    bool is_wanted = count == 2;
    for (int i = 2; i < count; ++i) is_wanted |= std::string(arguments[i]) == language.locale;
    if (is_wanted) pack(language, arguments[1]);
  }
  return 0;
}

}  // namespace
}  // namespace zenk

int main(int count, char** arguments) try { return zenk::run(count, arguments); } catch (const std::exception& error) {
  std::fprintf(stderr, "%s\n", error.what());
  return 1;
}
