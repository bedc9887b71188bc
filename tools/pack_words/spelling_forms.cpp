/*
 * Spells out the forms that a Hunspell dictionary describes by stems and affix rules.
 * add_spelling_forms() has SPELLING read the .aff file first, since it names the encoding, the
 * kind of flags and the rules, and then the .dic file with the stems. add_forms() takes the stems
 * one by one, and add() applies the affixes that their flags name, calling itself for endings on
 * endings. Should that give too much text, it is dropped and made anew within a narrower SCOPE.
 */
#include "tools/pack_words/spelling_forms.h"

#include <unicode/ucnv.h>

#include <algorithm>
#include <cstdlib>
#include <memory>
#include <optional>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

#include "host/base/strings.h"
#include "host/text/unicode_text.h"

namespace zenk {
namespace {

using Flag = u32;
using Flags = std::vector<Flag>;

// A condition on the end of a word, or on its beginning: for each letter those that may stand there.
struct PATTERN {
  // One place in the pattern. It fits when being in the set differs from `others`: for [^ae] the
  // letter b is not in the set and `others` is true, so b fits. A dot is an empty set with
  // `others`, which takes everything.
  struct LETTER {
    std::u16string set;
    bool others = false;  // all but these
    bool fits(char16_t c) const { return (set.find(c) != set.npos) != others; }
  };
  std::vector<LETTER> letters;

  explicit PATTERN(std::u16string_view text) {
    for (std::size_t i = 0; i < text.size(); ++i) {
      LETTER& letter = letters.emplace_back();
      if (text[i] == u'.') {
        letter.others = true;
      } else if (text[i] != u'[') {
        letter.set = text[i];
      } else {
        letter.others = ++i < text.size() && text[i] == u'^';
        i += letter.others;
        while (i < text.size() && text[i] != u']') letter.set += text[i++];
      }
    }
  }
  // Lays the pattern against the end or the beginning of the word. An empty pattern fits every
  // word.
  bool fits(std::u16string_view word, bool at_end) const {
    if (word.size() < letters.size()) return false;
    const std::size_t from = at_end ? word.size() - letters.size() : 0;
    for (std::size_t i = 0; i < letters.size(); ++i)
      if (!letters[i].fits(word[from + i])) return false;
    return true;
  }
};

struct AFFIX {
  std::u16string strip, add;
  PATTERN condition;
  Flags flags;  // what may follow
};

struct AFFIXES {
  bool at_end = true, crosses = false;  // with those of the other side
  std::vector<AFFIX> affixes;
};

std::vector<std::u16string_view> fields(std::u16string_view line) {
  std::vector<std::u16string_view> parts;
  while (!line.empty()) {
    const std::size_t begin = line.find_first_not_of(u" \t"), end = line.find_first_of(u" \t", begin);
    if (begin == line.npos) break;
    parts.push_back(line.substr(begin, end - begin));
    line.remove_prefix(std::min(end, line.size()));
  }
  return parts;
}

// Which endings count.
struct SCOPE {
  // How many endings may follow one another. `longest` limits the part that a single ending adds,
  // not the whole word.
  int in_a_row = 2;
  std::size_t longest = 99;  // letters
  // Holds back only prefixes on top of an ending; those on the bare stem are made all the same.
  bool with_prefixes = true;
};

class SPELLING {
 public:
  bool read(const std::string& path) {
    const std::optional<std::string> rules = read_text_file(path + ".aff"), words = read_text_file(path + ".dic");
    if (!rules || !words) return false;
    // The line break in the search keeps SET to the beginning of a line; 5 is the length of that
    // search text, 4 that of SET with its blank at the very start. Without such a line the default
    // encoding stays.
    const std::size_t set = rules->find("\nSET "), begin = rules->starts_with("SET ") ? 4 : set + 5;
    if (rules->starts_with("SET ") || set != rules->npos)
      encoding_ = rules->substr(begin, rules->find_first_of(" \r\n", begin) - begin);
    read_rules(decoded(*rules));
    words_ = decoded(*words);
    return true;
  }

  // False when there are too many, with some of them added.
  bool add_forms(const SCOPE& scope, std::string& lines) {
    constexpr std::size_t MOST = 150'000'000;  // bytes
    const std::size_t start = lines.size();
    scope_ = scope;
    std::u16string_view rest = words_;
    for (bool is_first = true; !rest.empty(); is_first = false) {
      std::u16string_view line = take_line(rest);
      if (is_first) continue;  // how many follow
      line = line.substr(0, line.find_first_of(u"\t "));
      // The search starts at 1, so a slash in front belongs to the word. Slashes behind a
      // backslash do too: km\/h/S is cut at its second slash and gives the stem km/h with flag S.
      std::size_t slash = line.find(u'/', 1);
      while (slash != line.npos && line[slash - 1] == u'\\') slash = line.find(u'/', slash + 1);
      std::u16string stem(line.substr(0, slash));
      std::erase(stem, u'\\');
      if (stem.empty()) continue;
      const Flags flags = slash == line.npos ? Flags{} : flags_of(line.substr(slash + 1));
      if (has(flags, forbidden_) || has(flags, in_compounds_)) continue;
      add(stem, flags, 0, lines);
      if (lines.size() - start > MOST) return false;
    }
    return true;
  }

 private:
  // Flag 0 stands for a rule that the file does not name, so it never matches.
  static bool has(const Flags& flags, Flag flag) { return flag && std::ranges::find(flags, flag) != flags.end(); }

  static std::u16string_view take_line(std::u16string_view& text) {
    const std::size_t end = std::min(text.find(u'\n'), text.size());
    std::u16string_view line = text.substr(0, end);
    text.remove_prefix(std::min(end + 1, text.size()));
    if (line.ends_with(u'\r')) line.remove_suffix(1);
    return line;
  }

  // Flags are bytes unless the file says otherwise, and aliases hold them as they are, also between lines of UTF-8.
  std::u16string decoded(const std::string& bytes) const {
    std::u16string text;
    if (encoding_ == "UTF-8") {
      for (std::string_view rest = bytes; !rest.empty();) {
        const std::string_view line = rest.substr(0, rest.find('\n'));
        const std::size_t start = text.size();
        if (line.starts_with("AF ") || !append_utf8(line, text)) {
          text.resize(start);
          for (const char c : line) text += static_cast<u8>(c);
        }
        text += u'\n';
        rest.remove_prefix(std::min(line.size() + 1, rest.size()));
      }
      return text;
    }
    UErrorCode error = U_ZERO_ERROR;
    const std::unique_ptr<UConverter, decltype(&ucnv_close)> converter(ucnv_open(encoding_.c_str(), &error),
                                                                       ucnv_close);
    text.assign(bytes.size() + 1, u'\0');
    // ICU does nothing when `error` already holds a failure, so an unknown encoding needs no test
    // of its own and ends in an empty text.
    const i32 length = ucnv_toUChars(converter.get(), text.data(), static_cast<i32>(text.size()), bytes.data(),
                                     static_cast<i32>(bytes.size()), &error);
    text.resize(U_FAILURE(error) ? 0 : static_cast<std::size_t>(length));
    return text;
  }

  Flags flags_of(std::u16string_view text) const {
    Flags flags;
    // With aliases, the text after the slash is a number that counts from 1: 3 means aliases_[2].
    // 0, numbers past the end and text that is no number give no flags.
    if (!aliases_.empty()) {
      const auto number = static_cast<std::size_t>(std::atoi(utf8(text).c_str()));
      return number >= 1 && number <= aliases_.size() ? aliases_[number - 1] : flags;
    }
    return spelled(text);
  }
  Flags spelled(std::u16string_view text) const {
    Flags flags;
    if (kind_ == NUMBERS) {
      while (!text.empty()) {
        const std::size_t comma = std::min(text.find(u','), text.size());
        flags.push_back(static_cast<Flag>(std::atoi(utf8(text.substr(0, comma)).c_str())));
        text.remove_prefix(std::min(comma + 1, text.size()));
      }
    } else if (kind_ == PAIRS) {
      // Two letters make one flag: Aa becomes 0x41 << 16 | 0x61 = 0x410061. A single letter left
      // at the end is dropped.
      for (std::size_t i = 0; i + 1 < text.size(); i += 2) flags.push_back(Flag{text[i]} << 16 | text[i + 1]);
    } else if (kind_ == BYTES && encoding_ == "UTF-8") {
      // In UTF-8 files a letter beyond ASCII becomes several flags here, é for one C3 and A9,
      // which matches the bytes that decoded() keeps in lines of aliases.
      for (const char c : utf8(text)) flags.push_back(static_cast<u8>(c));
    } else {
      flags.assign(text.begin(), text.end());
    }
    return flags;
  }

  // One pass, so order matters: FLAG has to stand before the flags that are read by it, and
  // aliases before the affixes that use them.
  void read_rules(std::u16string_view rules) {
    for (std::u16string_view line; !rules.empty();) {
      line = take_line(rules);
      const auto parts = fields(line);
      if (parts.size() < 2) continue;
      const auto flag = [&] { return spelled(parts[1]).empty() ? Flag{} : spelled(parts[1])[0]; };
      if (parts[0] == u"FLAG") {
        kind_ = parts[1] == u"num" ? NUMBERS : parts[1] == u"long" ? PAIRS : LETTERS;
      } else if (parts[0] == u"NEEDAFFIX" || parts[0] == u"PSEUDOROOT") {
        no_word_ = flag();
      } else if (parts[0] == u"ONLYINCOMPOUND") {
        in_compounds_ = flag();
      } else if (parts[0] == u"FORBIDDENWORD") {
        forbidden_ = flag();
      } else if (parts[0] == u"CIRCUMFIX") {
        circumfix_ = flag();
      } else if (parts[0] == u"AF") {
        // The first AF line only tells how many follow, so exchange() lets it pass and takes those
        // after it.
        if (std::exchange(counts_aliases_, true))
          aliases_.push_back(kind_ == BYTES ? Flags(parts[1].begin(), parts[1].end()) : spelled(parts[1]));
      } else if ((parts[0] == u"SFX" || parts[0] == u"PFX") && parts.size() >= 4) {
        read_affix(parts, flag());
      }
    }
  }

  void read_affix(const std::vector<std::u16string_view>& parts, Flag flag) {
    // The first line of a flag is its head, as in SFX S Y 2; try_emplace tells it from the rules
    // that come after, as in SFX S y ies [^aeiou]y.
    const auto [known, is_head] = affixes_.try_emplace(flag);
    AFFIXES& all = known->second;
    if (is_head) {
      all.at_end = parts[0] == u"SFX", all.crosses = parts[2] == u"Y";
      return;
    }
    const std::size_t slash = parts[3].find(u'/');
    const std::u16string_view add = parts[3].substr(0, slash);
    const std::u16string_view condition = parts.size() > 4 ? parts[4] : u".";
    // 0 stands for nothing to strip or add, and a dot for no condition. The rule SFX S y ies
    // [^aeiou]y makes cities of city, as t is no vowel, but leaves day alone.
    all.affixes.push_back({std::u16string(parts[2] == u"0" ? u"" : parts[2]), std::u16string(add == u"0" ? u"" : add),
                           PATTERN(condition == u"." ? u"" : condition),
                           slash == add.npos ? Flags{} : flags_of(parts[3].substr(slash + 1))});
  }

  // The word, and what its affixes make of it: endings first, then prefixes that go with them.
  void add(const std::u16string& word, const Flags& flags, int endings, std::string& lines) const {
    // A word with one of these marks is not written itself, but its affixes are still tried below.
    if (!has(flags, no_word_) && !has(flags, circumfix_) && !has(flags, in_compounds_))
      lines.append(utf8(word)) += '\n';
    for (const Flag flag : flags) {
      const auto found = affixes_.find(flag);
      if (found == affixes_.end() || (endings && !found->second.at_end)) continue;
      const AFFIXES& all = found->second;
      // Bounds the recursion: with 2 an ending may take one more ending, and that one none.
      if (all.at_end && endings == scope_.in_a_row) continue;
      for (const AFFIX& affix : all.affixes) {
        const bool fits = affix.condition.fits(word, all.at_end) && affix.strip.size() <= word.size() &&
                          (all.at_end ? word.ends_with(affix.strip) : word.starts_with(affix.strip));
        if (!fits || (all.at_end && affix.add.size() > scope_.longest)) continue;
        if (all.at_end) {
          const std::u16string form = word.substr(0, word.size() - affix.strip.size()) + affix.add;
          // Further endings come from the flags of this affix, while the prefixes in the next line
          // come from those of the stem and join only its first ending.
          add(form, affix.flags, endings + 1, lines);
          if (all.crosses && endings == 0 && scope_.with_prefixes) add_prefixes(form, flags, lines);
        } else {
          const std::u16string form = affix.add + word.substr(affix.strip.size());
          if (!has(affix.flags, circumfix_)) lines.append(utf8(form)) += '\n';
        }
      }
    }
  }

  void add_prefixes(const std::u16string& word, const Flags& flags, std::string& lines) const {
    for (const Flag flag : flags) {
      const auto found = affixes_.find(flag);
      if (found == affixes_.end() || found->second.at_end || !found->second.crosses) continue;
      for (const AFFIX& affix : found->second.affixes)
        if (affix.condition.fits(word, false) && word.starts_with(affix.strip))
          lines.append(utf8(affix.add + word.substr(affix.strip.size()))) += '\n';
    }
  }

  enum { BYTES, LETTERS, PAIRS, NUMBERS } kind_ = BYTES;
  std::string encoding_ = "ISO8859-1";
  std::vector<Flags> aliases_;
  bool counts_aliases_ = false;
  Flag no_word_ = 0, in_compounds_ = 0, forbidden_ = 0, circumfix_ = 0;
  std::unordered_map<Flag, AFFIXES> affixes_;
  std::u16string words_;
  SCOPE scope_;
};

}  // namespace

bool add_spelling_forms(const std::string& path, std::string& lines) {
  SPELLING spelling;
  if (!spelling.read(path)) return false;
  // The rarest forms are those with the most and the longest parts, as a rule.
  constexpr SCOPE SCOPES[] = {{2, 99, true}, {1, 99, true}, {1, 99, false}, {1, 6, false}, {1, 4, false}};
  const std::size_t start = lines.size();
  for (const SCOPE& scope : SCOPES) {
    // Throws away the forms of the last try but keeps what the caller had. When even the narrowest
    // scope is too much, the forms made until then stay.
    lines.resize(start);
    if (spelling.add_forms(scope, lines)) break;
  }
  return true;
}

}  // namespace zenk
