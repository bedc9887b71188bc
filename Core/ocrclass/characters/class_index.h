// Numbers for character classes: 0, 1, 2 ... in the order in which they were first seen.
//
// A class is a sequence of one to fifteen codes. Statistics and decision tables are arrays over these numbers.
#pragma once

#include <deque>
#include <span>
#include <vector>

#include "Core/ocrclass/records/candidate.h"
#include "host/base/types.h"

namespace zenk {

class BIT_SERIAL;

class CLASSIND {
 public:
  static constexpr i32 MAX_CLASSES = 0x10000;  // a class's number must fit into a candidate's `t`

  i32 count() const { return static_cast<i32>(entries_.size()); }
  i32 capacity() const { return capacity_; }
  // The class with its codes, source SYSTEM and its number as `t`; null outside. It stays where it is until the index
  // is emptied.
  const CHOICE* entry(i32 i) const { return i >= 0 && i < count() ? &entries_[i] : nullptr; }
  void clear();
  void reserve(i32 n);  // empties it and makes room for max(n, 256) classes

  // The class of the codes, added when it is new; -1 when there is no room for it.
  i32 index_of(std::span<const u16> codes);
  i32 find(std::span<const u16> codes) const {  // adds nothing; -1 when it is new
    return codes.size() == 1 && codes[0] < latin_.size() ? latin_[codes[0]] : find_in_chain(codes);
  }
  // Gives class i the codes. i, or -1 when the index is full or i lies beyond its capacity. Of several classes with the
  // same codes the look-ups find the lowest.
  i32 set_at(i32 i, std::span<const u16> codes);

 private:
  static constexpr std::size_t LATIN_END = 0x180;

  i32 find_in_chain(std::span<const u16> codes) const;
  void note_latin(i32 i);
  std::size_t chain_of(std::span<const u16> codes) const;
  void link(i32 i);
  void unlink(i32 i);

  std::deque<CHOICE> entries_;
  // Hash chains of rising class numbers, -1 at their ends: the first class of each, and the one after each class.
  std::vector<i32> first_, next_;
  std::vector<i32> latin_;  // the classes of single Latin codes, which nearly all look-ups are for
  i32 capacity_ = 0;
};

inline i32 classind_count(const CLASSIND& index) { return index.count(); }
inline const CHOICE* classind_entry(const CLASSIND& index, i32 i) { return index.entry(i); }
inline void classind_clear(CLASSIND& index) { index.clear(); }
inline void classind_reserve(CLASSIND& index, i32 n) { index.reserve(n); }
inline i32 classind_index_of(CLASSIND& index, const CHOICE& choice) { return index.index_of(choice_codes(choice)); }
inline i32 classind_index_of_code(CLASSIND& index, u16 code) { return index.index_of({&code, 1}); }
inline i32 classind_set_at(CLASSIND& index, i32 i, const CHOICE& choice) {
  return index.set_at(i, choice_codes(choice));
}

// Capacity and count, then the codes of each class in order. 0, or -1 on failure; a bad count in a file is one.
int classind_serialize(const CLASSIND& index, BIT_SERIAL& stream);
int classind_deserialize(CLASSIND& index, BIT_SERIAL& stream);
int classind_skip(BIT_SERIAL& stream);

}  // namespace zenk
