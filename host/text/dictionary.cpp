#include "host/text/dictionary.h"

#include <algorithm>
#include <iterator>

namespace zenk {
namespace {

template <class Children>
auto find_place(Children& children, u16 code) {
  return std::lower_bound(children.begin(), children.end(), code,
                          [](const auto& child, u16 c) { return child->code() < c; });
}

}  // namespace

TRIE_NODE* TRIE_NODE::try_find_it(u16 code) const {
  const auto at = find_place(children_, code);
  return at != children_.end() && (*at)->code_ == code ? at->get() : nullptr;
}

void TRIE_NODE::add_sublist(const u16* text) {
  const u16* end = text;
  while (*end) ++end;
  sublists_.emplace_back(text, end);
}

// A node's destructor would run as deep as its longest word, so the nodes are collected level by level first.
void TRIE::clear() {
  std::vector<std::unique_ptr<TRIE_NODE>> nodes = std::move(head_.children_);
  for (size_t i = 0; i < nodes.size(); ++i) {
    std::vector<std::unique_ptr<TRIE_NODE>> children = std::move(nodes[i]->children_);
    std::move(children.begin(), children.end(), std::back_inserter(nodes));
  }
  head_ = {};
}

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
  node->flags_ |= 1;
  return *node;
}

}  // namespace zenk
