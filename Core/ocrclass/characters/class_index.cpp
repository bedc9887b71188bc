/*
 * Keeps classes by number in entries_ and finds them by their codes through hash chains, with
 * latin_ as a short cut for single low codes. reserve must come first, since without capacity
 * set_at refuses everything. Only link and unlink change the chains afterwards, and both end in
 * note_latin, so that the short cut agrees with them.
 */
#include "Core/ocrclass/characters/class_index.h"

#include <algorithm>
#include <bit>
#include <utility>

namespace zenk {
namespace {

constexpr i32 LEAST_CAPACITY = 256;

}  // namespace

void CLASSIND::clear() { *this = {}; }

void CLASSIND::reserve(i32 n) {
  clear();
  capacity_ = std::clamp(n, LEAST_CAPACITY, MAX_CLASSES);
  // A power of two, so that chain_of can mask the hash: 479 classes get 512 chains.
  first_.assign(std::bit_ceil(static_cast<u32>(capacity_)), -1);
  latin_.assign(LATIN_END, -1);
}

i32 CLASSIND::index_of(std::span<const u16> codes) {
  const i32 known = find(codes);
  return known >= 0 ? known : set_at(count(), codes);
}

i32 CLASSIND::find_in_chain(std::span<const u16> codes) const {
  if (first_.empty()) return -1;
  i32 i = first_[chain_of(codes)];
  while (i >= 0 && !std::ranges::equal(choice_codes(entries_[i]), codes)) i = next_[i];
  return i;
}

i32 CLASSIND::set_at(i32 i, std::span<const u16> codes) {
  const CHOICE* old = entry(i);
  const bool in_use = old && old->source == CHOICE::SYSTEM;  // classes that were jumped over are not
  if (in_use && std::ranges::equal(choice_codes(*old), codes)) return i;
  if (i < 0 || i >= capacity_ || count() >= capacity_) return -1;
  // Must come before the entry is overwritten, as the chain is found from the old codes.
  if (in_use) unlink(i);
  if (!old) {
    entries_.resize(static_cast<std::size_t>(i) + 1);
    next_.resize(entries_.size(), -1);
  }
  entries_[i] = choice_init_codes(CHOICE::SYSTEM, CHOICE::UNSET, codes, static_cast<u32>(i));
  link(i);
  return i;
}

std::size_t CLASSIND::chain_of(std::span<const u16> codes) const {
  u32 hash = 0;
  for (const u16 code : codes) hash = hash * 31 + code;
  return hash & (first_.size() - 1);
}

void CLASSIND::link(i32 i) {
  // Rising order makes the first match in a chain the lowest class.
  i32* at = &first_[chain_of(choice_codes(entries_[i]))];
  while (*at >= 0 && *at < i) at = &next_[*at];
  next_[i] = std::exchange(*at, i);
  note_latin(i);
}

void CLASSIND::unlink(i32 i) {
  i32* at = &first_[chain_of(choice_codes(entries_[i]))];
  while (*at != i) at = &next_[*at];
  *at = next_[i];
  // The next class with the same code takes over the short cut; without one it becomes -1.
  note_latin(i);
}

// After the chains of that class's codes have changed.
void CLASSIND::note_latin(i32 i) {
  const std::span<const u16> codes = choice_codes(entries_[i]);
  if (codes.size() == 1 && codes[0] < latin_.size()) latin_[codes[0]] = find_in_chain(codes);
}

}  // namespace zenk
