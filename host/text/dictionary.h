// Word tries, and the manager of the dictionaries.
#pragma once

#include <memory>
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

// The attached dictionaries. Until word recognition needs them there are none.
class DICT_MGR {
 public:
  void clear() {}
  explicit operator bool() const { return false; }
};

}  // namespace zenk
