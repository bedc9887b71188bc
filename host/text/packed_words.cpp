/*
 * Packs a sorted word list into a graph of shared nodes and walks it again. The packer keeps only
 * the way of the latest word open; what the next word leaves behind is frozen and merged with
 * equal nodes. The result is one block: header, two arrays of edges, letters, rarities. Reading
 * copies it back and checks that no walk can leave the arrays or go in circles.
 */
#include "host/text/packed_words.h"

#include <algorithm>
#include <cstring>
#include <stdexcept>
#include <unordered_map>

namespace zenk {
namespace {

constexpr u32 MAGIC = 0x31574b5a;  // "ZKW1"

struct HEADER {
  u32 magic = MAGIC, words = 0, root = 0, codes = 0, edges = 0;
};

struct HASH {
  std::size_t operator()(const std::vector<u32>& values) const {
    u64 hash = 0;
    for (const u32 value : values) hash = (hash ^ value) * 0x9e3779b97f4a7c15, hash ^= hash >> 29;
    return hash;
  }
};

// Makes nodes from the end of the longest ways back to the root. Nodes with the same edges become one.
class PACKER {
 public:
  // Words must come sorted and each once. What the new word does not share with the last is frozen
  // for good, and a word given twice would count once here and shift the numbers behind it.
  void add(std::u16string_view word) {
    std::size_t shared = 0;
    while (shared < word.size() && shared < last_.size() && word[shared] == last_[shared]) ++shared;
    close(shared);
    for (std::size_t i = shared; i < word.size(); ++i) open_[i].code = word[i], open_.emplace_back();
    open_.back().word_ends = true;
    last_ = word;
  }
  PACKED_WORDS::NODE finish() {
    close(0);
    return freeze(open_.front());
  }

  std::vector<u32> nodes{0}, orders{0};  // place 0 means no edge
  std::u16string codes;

 private:
  struct EDGE {
    u16 code;
    PACKED_WORDS::NODE node;
    u32 words;
  };
  struct OPEN {
    std::vector<EDGE> edges;
    char16_t code = 0;  // of the edge to come
    bool word_ends = false;
    u32 words() const {
      u32 sum = word_ends;
      for (const EDGE& edge : edges) sum += edge.words;
      return sum;
    }
  };

  // Freezes from the end of the way upwards, since a node's edges must know their targets before
  // it can be compared.
  void close(std::size_t depth) {
    while (open_.size() > depth + 1) {
      const u32 words = open_.back().words();
      const PACKED_WORDS::NODE node = freeze(open_.back());
      open_.pop_back();
      open_.back().edges.push_back({open_.back().code, node, words});
    }
  }

  // An edge's second number holds the words before it and its letter. A word that ends at the node
  // itself comes before the longer ones, so the first edge then starts at 1. Nodes that differ in
  // this have different keys and stay apart; the returned bit carries the ending to the edge that
  // leads here.
  PACKED_WORDS::NODE freeze(const OPEN& open) {
    const u32 ends = open.word_ends ? PACKED_WORDS::WORD_ENDS : 0;
    if (open.edges.empty()) return ends;
    std::vector<u32> values;
    u32 before = open.word_ends;
    for (const EDGE& edge : open.edges) {
      values.push_back(edge.node), values.push_back(before << 8 | number_of(edge.code));
      before += edge.words;
    }
    const auto [known, is_new] = places_.try_emplace(values, static_cast<u32>(nodes.size()));
    if (is_new) {
      for (std::size_t i = 0; i < values.size(); i += 2) nodes.push_back(values[i]), orders.push_back(values[i + 1]);
      nodes.back() |= 1u << 31;
    }
    return known->second | ends;
  }

  u32 number_of(char16_t code) {
    const std::size_t known = codes.find(code);
    if (known != codes.npos) return static_cast<u32>(known);
    // A letter's number has the low 8 bits of an edge's order, the words before it the other 24.
    if (codes.size() == 256) throw std::length_error("a word list of more than 256 letters");
    codes += code;
    return static_cast<u32>(codes.size() - 1);
  }

  std::vector<OPEN> open_{1};
  std::u16string last_;
  std::unordered_map<std::vector<u32>, u32, HASH> places_;
};

template <class T>
void append(std::vector<u8>& bytes, const T* values, std::size_t count) {
  const auto* from = reinterpret_cast<const u8*>(values);
  bytes.insert(bytes.end(), from, from + count * sizeof(T));
}

}  // namespace

std::vector<u8> PACKED_WORDS::pack(std::span<const std::u16string_view> words, std::span<const u8> rarities) {
  if (words.size() >= MOST_WORDS) throw std::length_error("too many words for one list");
  PACKER packer;
  for (const std::u16string_view word : words) packer.add(word);
  HEADER header{.words = static_cast<u32>(words.size())};
  // Must come before the sizes are taken: finishing still adds nodes and letters.
  header.root = packer.finish();
  header.codes = static_cast<u32>(packer.codes.size()), header.edges = static_cast<u32>(packer.nodes.size());
  std::vector<u8> bytes, packed((words.size() + 3) / 4);
  // Word 5 goes to byte 1, two bits up; rarity() reads it the same way.
  for (std::size_t i = 0; i < words.size(); ++i) packed[i / 4] |= static_cast<u8>((rarities[i] & 3) << i % 4 * 2);
  append(bytes, &header, 1);
  append(bytes, packer.nodes.data(), packer.nodes.size());
  append(bytes, packer.orders.data(), packer.orders.size());
  append(bytes, packer.codes.data(), packer.codes.size());
  append(bytes, packed.data(), packed.size());
  return bytes;
}

std::unique_ptr<const PACKED_WORDS> PACKED_WORDS::read(std::span<const u8> bytes) {
  HEADER header;
  if (bytes.size() < sizeof header) return nullptr;
  std::memcpy(&header, bytes.data(), sizeof header);
  // Counted in 64 bits, so that large numbers in the header cannot wrap around to a fitting size.
  const u64 size = sizeof header + u64{header.edges} * 8 + u64{header.codes} * 2 + (u64{header.words} + 3) / 4;
  if (header.magic != MAGIC || header.words >= MOST_WORDS || header.edges == 0 || size != bytes.size()) return nullptr;
  auto list = std::make_unique<PACKED_WORDS>();
  const u8* from = bytes.data() + sizeof header;
  const auto take = [&from](auto& values, std::size_t count) {
    values.resize(count);
    const std::size_t length = count * sizeof values[0];
    if (length) std::memcpy(values.data(), from, length);
    from += length;
  };
  take(list->nodes_, header.edges);
  take(list->orders_, header.edges);
  take(list->codes_, header.codes);
  take(list->rarities_, (header.words + 3) / 4);
  list->size_ = header.words, list->root_ = header.root;
  // Edges lead to places before them, so that every way ends; and a node's last edge is marked.
  if ((list->root_ & PLACE) >= header.edges || (header.edges > 1 && !list->is_last(header.edges - 1))) return nullptr;
  for (u32 edge = 1; edge < header.edges; ++edge)
    if ((list->nodes_[edge] & PLACE) >= edge || (list->orders_[edge] & 255) >= header.codes) return nullptr;
  return list;
}

// Place 0 ends the loop at once. The words behind an edge end where the next edge's begin; a last
// edge has no next, so the caller's count closes it. Without a match all is 0.
PACKED_WORDS::STEP PACKED_WORDS::next(NODE node, u32 count, u16 code) const {
  for (u32 edge = node & PLACE; edge; ++edge) {
    const bool last = is_last(edge);
    if (code_of(edge) == code) return {nodes_[edge] & ~LAST, before(edge), last ? count : before(edge + 1)};
    if (last) break;
  }
  return {};
}

std::u16string PACKED_WORDS::word(u32 i) const {
  std::u16string text;
  // At each node `i` counts the words still to pass. With "a", "ab", "b" and i = 1, the edge "b"
  // begins at 2, so "a" is taken; its node ends a word, but i is still 1, so "b" follows, takes
  // off the 1 before it, and the result is "ab".
  for (NODE node = root_; !(node & WORD_ENDS && i == 0);) {
    u32 edge = node & PLACE;
    if (!edge) break;
    while (!is_last(edge) && before(edge + 1) <= i) ++edge;
    text += static_cast<char16_t>(code_of(edge));
    i -= std::min(i, before(edge));
    node = nodes_[edge] & ~LAST;
  }
  return text;
}

}  // namespace zenk
