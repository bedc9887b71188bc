// Word tries, and the manager of the dictionaries.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "host/base/types.h"
#include "host/text/characters.h"

namespace zenk {

// A node of a trie; its children are sorted by code.
class TRIE_NODE {
 public:
  u16 code() const { return code_; }
  TRIE_NODE* try_find_it(u16 code) const;             // null: no word goes on with this code
  bool flag(int n) const { return flags_ >> n & 1; }  // 0: a word ends here
  // Replacements that belong to the word; order and lengths stay.
  void add_sublist(const u16* text);
  const std::vector<std::vector<u16>>& sublists() const { return sublists_; }

 private:
  friend class TRIE;
  u16 code_ = 0;
  u8 flags_ = 0;
  std::vector<std::unique_ptr<TRIE_NODE>> children_;
  std::vector<std::vector<u16>> sublists_;
};

class TRIE {
 public:
  TRIE() = default;
  ~TRIE() { clear(); }
  TRIE(const TRIE&) = delete;
  TRIE& operator=(const TRIE&) = delete;

  void clear();
  TRIE_NODE& add_word(const u16* text);  // the node that is there already when the word is
  TRIE_NODE& get_head() { return head_; }

 private:
  TRIE_NODE head_;
};

class WORD_LIST;
struct LANGUAGE;

// The lists that the system has of a language, a word a line as WORD_LIST reads it; empty when it has none.
std::string system_word_lines(const LANGUAGE& language);
// The words of a language: from `words/<locale>.words` or `.txt` in the data folder, as `script/install languages` has
// packed them, or from the lists that the system has. Null when none are known.
std::shared_ptr<const WORD_LIST> load_words(const LANGUAGE& language);

// The attached dictionaries: a word list for each language of the page. A language without a list has no words; numbers
// and the like are read all the same. A list that was read once stays until the manager ends.
class DICT_MGR {
 public:
  struct DICTIONARY {
    i32 language = -1;
    std::shared_ptr<const WORD_LIST> words;
    std::shared_ptr<const WORD_LIST> after_i;  // of English: words that like to follow "I"; null: none known
  };

  DICT_MGR();
  ~DICT_MGR();
  DICT_MGR(const DICT_MGR&) = delete;
  DICT_MGR& operator=(const DICT_MGR&) = delete;

  void set_langs(const i32* languages, int count);  // the page's languages; what is in use stays
  void init_all();                                  // looks words up in the lists of all of them,
  void init_lang(i32 language);                     // or of one. LANG_ALL: of all, LANG_NONE: of none
  void clear();                                     // looks words up in none
  explicit operator bool() const { return !in_use_.empty(); }
  const std::vector<i32>& languages() const { return languages_; }  // the page's, with a list or not

  const std::vector<DICTIONARY>& in_use() const { return in_use_; }
  u32 revision() const { return revision_; }  // another one after each change of `in_use`

 private:
  const DICTIONARY& load(i32 language);
  void use(const std::vector<i32>& languages);

  std::vector<i32> languages_;
  std::vector<DICTIONARY> loaded_, in_use_;
  u32 revision_ = 0;
};

}  // namespace zenk
