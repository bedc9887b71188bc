/*
 * Gathers the known words of a language from the first source that yields them, and keeps the set
 * of languages in use. The manager loads each language once into `loaded_`, copies the entries
 * that have words into `in_use_`, and raises `revision_` when that set changes. The trie stands
 * apart from this: it stores zero-terminated words as nodes whose children stay sorted by code,
 * which both its look-up and its insertion rely on.
 */
#include "host/text/dictionary.h"

#include <algorithm>
#include <filesystem>
#include <iterator>
#include <string>
#include <string_view>

#include "host/base/log.h"
#include "host/base/strings.h"
#include "host/text/languages.h"
#include "host/text/unicode_text.h"
#include "host/text/word_list.h"
#include "host/text/word_shares.h"

namespace zenk {
namespace {

// Binary search, so the children must be sorted by code. For a missing code it gives the place
// where inserting keeps that order, hence callers must still compare the code.
template <class Children>
auto find_place(Children& children, u16 code) {
  return std::lower_bound(children.begin(), children.end(), code,
                          [](const auto& child, u16 c) { return child->code() < c; });
}

constexpr const char* SYSTEM_FOLDER = "/usr/share/dict/";
constexpr const char* PACKED_FOLDER = "/usr/local/share/zenk/words/";  // where script/install puts them

// Adds the words that were counted in texts.
void add_frequent(const LANGUAGE& language, std::string& lines) {
  constexpr f64 FREQUENT = 3000;  // of some hundred million
  for_each_counted_word(language, [&lines](std::string_view word, f64 count) {
    // Single letters are for the language's own list to tell.
    if (word.size() > 1) lines.append(word).append(count >= FREQUENT ? "\t0\n" : "\t1\n");
  });
}

}  // namespace

std::string system_word_lines(const LANGUAGE& language) {
  std::string lines;
  for (const char* name : {language.word_list, language.other_list})
    if (name && lines.empty()) lines = read_text_file(std::string(SYSTEM_FOLDER) + name).value_or("");
  // A language that names a list but has none readable gets no words at all, not even the counted
  // ones. One that names no list may live on counts alone.
  if (language.word_list && lines.empty()) return lines;
  // Without the line end, the first counted word would fuse with the last one of the list.
  if (!lines.empty() && lines.back() != '\n') lines += '\n';
  if (language.counts_fill_list) add_frequent(language, lines);
  return lines;
}

std::shared_ptr<const WORD_LIST> load_words(const LANGUAGE& language) {
  if (!language.locale) return nullptr;
  const std::string folder = zTorGetDataPathU8() + "words/", own = folder + language.locale;
  // The English list lies there in both forms: the packed one is ready fifty times sooner.
  if (auto words = WORD_LIST::load_packed(own + ".words")) return words;
  if (auto words = WORD_LIST::load(own + ".txt")) return words;
  if (auto words = WORD_LIST::load_packed(PACKED_FOLDER + std::string(language.locale) + ".words")) return words;
  if (const std::string lines = system_word_lines(language); !lines.empty())
    return std::make_shared<const WORD_LIST>(lines, language.word_letters);
  ZENK_LOG(LOG_GENERAL, 1, "No words of %s are known: neither %s.txt nor a list in %s can be read", language.name,
           own.c_str(), SYSTEM_FOLDER);
  return nullptr;
}

TRIE_NODE* TRIE_NODE::try_find_it(u16 code) const {
  const auto at = find_place(children_, code);
  return at != children_.end() && (*at)->code_ == code ? at->get() : nullptr;
}

// `text` must end with a zero, which is not stored.
void TRIE_NODE::add_sublist(const u16* text) {
  const u16* end = text;
  while (*end) ++end;
  sublists_.emplace_back(text, end);
}

// A node's destructor would run as deep as its longest word, so the nodes are collected level by level first.
void TRIE::clear() {
  std::vector<std::unique_ptr<TRIE_NODE>> nodes = std::move(head_.children_);
  // `nodes` grows while it is walked, hence the index. The children move to a local first, since
  // appending may reallocate `nodes` under a reference into it.
  for (size_t i = 0; i < nodes.size(); ++i) {
    std::vector<std::unique_ptr<TRIE_NODE>> children = std::move(nodes[i]->children_);
    std::move(children.begin(), children.end(), std::back_inserter(nodes));
  }
  head_ = {};
}

// Words share the nodes of their common prefix: after "car", adding "cat" walks c and a, then
// inserts t behind r. An empty text marks the head itself.
TRIE_NODE& TRIE::add_word(const u16* text) {
  TRIE_NODE* node = &head_;
  for (; *text; ++text) {
    const auto at = find_place(node->children_, *text);
    if (at != node->children_.end() && (*at)->code_ == *text) {
      node = at->get();
      continue;
    }
    auto child = std::make_unique<TRIE_NODE>();
    child->code_ = *text;
    node = node->children_.insert(at, std::move(child))->get();
  }
  // Marks the end of a word; a mere prefix such as "ca" lacks this bit.
  node->flags_ |= 1;
  return *node;
}

DICT_MGR::DICT_MGR() = default;
DICT_MGR::~DICT_MGR() = default;

// Only stores the list; it takes effect with `init_all`, or with `init_lang` given LANG_ALL.
void DICT_MGR::set_langs(const i32* languages, int count) { languages_.assign(languages, languages + count); }
void DICT_MGR::init_all() { use(languages_); }
void DICT_MGR::init_lang(i32 language) {
  if (language == LANG_ALL) return init_all();
  use(language == LANG_NONE ? std::vector<i32>{} : std::vector{language});
}
void DICT_MGR::clear() { use({}); }

// A language without words is cached too, so its files are not tried again.
const DICT_MGR::DICTIONARY& DICT_MGR::load(i32 language) {
  for (const DICTIONARY& dictionary : loaded_)
    if (dictionary.language == language) return dictionary;
  DICTIONARY dictionary{language, load_words(language_row(language)), nullptr};
  if (language_row(language).has(LANGUAGE::SAYS_I))
    dictionary.after_i = WORD_LIST::load(zTorGetDataPathU8() + "words/after-i.txt");
  return loaded_.emplace_back(std::move(dictionary));
}

// Skips languages without words and repeated ones: 1, 0, 1 becomes 1, 0. The order counts, so
// changing 0, 1 to 1, 0 is a new revision.
void DICT_MGR::use(const std::vector<i32>& languages) {
  std::vector<DICTIONARY> lists;
  for (const i32 language : languages) {
    const DICTIONARY& dictionary = load(language);
    const bool known = std::any_of(lists.begin(), lists.end(), [&](const auto& d) { return d.language == language; });
    if (dictionary.words && !known) lists.push_back(dictionary);
  }
  // Machines are made anew after each revision, so text that changes its language back and forth must not change it.
  const bool same = std::equal(lists.begin(), lists.end(), in_use_.begin(), in_use_.end(),
                               [](const auto& a, const auto& b) { return a.language == b.language; });
  if (same) return;
  in_use_ = std::move(lists);
  ++revision_;
}

}  // namespace zenk
