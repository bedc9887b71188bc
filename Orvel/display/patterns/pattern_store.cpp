/*
 * Keeps the four collections of the process and the order within them. A pattern's key is computed
 * from its header when it is added and again by pattern_store_sort_in, and insert_by_key finds its
 * place by that key. The lists own their patterns through pointers, so moving an entry leaves
 * references to the pattern valid. Removing and clearing also look after `in_work`, which owns
 * nothing and must not outlive its pattern.
 */
#include "Orvel/display/patterns/pattern_store.h"

#include <algorithm>

#include "thresholds/startup.h"
#include "thresholds/zone_thresholds.h"

namespace zenk {
namespace {

ProcessObject<PATTERN_DESK> the_desk;

// Patterns of one character stand together, and those of one group or section among all.
i32 key_of(const PATTERN_HEADER& header) {
  // Codes 0x41 and 0x42 give 0x4241. In a group or section the reference takes the lowest byte:
  // code 0x41 alone in group 5 gives 0x4105, so the character still decides first.
  const bool has_code = !header.is_unicode() && header.ref_tag != PATTERN_HEADER::SECTION;
  u32 key = 0;
  if (has_code) {
    key = header.code1 | static_cast<u32>(header.code2) << 8;
  } else {
    const auto [first, second] = pattern_characters(header);
    key = __builtin_bswap16(first) | static_cast<u32>(__builtin_bswap16(second)) << 8;
  }
  if (header.ref_tag == PATTERN_HEADER::GROUP || header.ref_tag == PATTERN_HEADER::SECTION) key = header.ref | key << 8;
  return static_cast<i32>(key);
}

void insert_by_key(CHPATTERN& store, std::unique_ptr<PATTERN_REC> pattern) {
  // Equal keys go behind those already there. The search by halves needs a list in ascending
  // order.
  const auto place = std::ranges::upper_bound(store.patterns, pattern->key, {}, [](const auto& p) { return p->key; });
  store.patterns.insert(place, std::move(pattern));
}

}  // namespace

PATTERN_DESK::PATTERN_DESK() {
  for (u32 kind = 0; kind < CHPATTERN::KINDS; ++kind) stores[kind].kind = static_cast<CHPATTERN::KIND>(kind);
}

PATTERN_DESK& pattern_desk() { return the_desk.get(); }

const char* CHPATTERN::name() const {
  constexpr const char* NAMES[] = {"PAT", "FU", "GEN", "CURR"};
  return NAMES[kind];
}

std::unique_ptr<PATTERN_REC> pattern_clone(const PATTERN_REC& pattern) {
  // The number is dropped so that pattern_store_add gives a new one; file, key and parent are
  // copied along.
  auto copy = std::make_unique<PATTERN_REC>(pattern);
  copy->header.id = PATTERN_HEADER::NO_ID;
  return copy;
}

// Rounded up to whole bytes: a width of 20 gives 27 / 8 = 3, and 0 gives 0.
std::size_t pattern_row_bytes(const PATTERN_HEADER& header) { return (std::size_t{header.width} + 7) / 8; }

std::size_t pattern_record_bytes(const PATTERN_HEADER& header) {
  return sizeof header + header.height * pattern_row_bytes(header);
}

void pattern_store_number(CHPATTERN& store, PATTERN_HEADER& header) {
  header.id = ++store.highest_id;
  if (header.ref_tag != PATTERN_HEADER::SECTION) header.set_parent(header.id);
}

PATTERN_REC& pattern_store_add(CHPATTERN& store, std::unique_ptr<PATTERN_REC> pattern, const PATTERN_REC* after) {
  PATTERN_REC& added = *pattern;
  PATTERN_HEADER& header = added.header;
  if (header.id == PATTERN_HEADER::NO_ID) header.id = store.highest_id + 1;
  store.highest_id = std::max(store.highest_id, header.id);
  if (header.is_unicode()) store.state |= CHPATTERN::HAS_UNICODE;
  added.key = key_of(header);
  // An `after` that is not in the list gives the list's size, and the key decides as if none had
  // been named. Behind a valid one the key is not compared.
  const std::size_t place = after ? pattern_store_index(store, after) : store.patterns.size();
  if (place < store.patterns.size())
    store.patterns.insert(store.patterns.begin() + static_cast<std::ptrdiff_t>(place) + 1, std::move(pattern));
  else
    insert_by_key(store, std::move(pattern));
  if (store.is_master()) pattern_file_changed = 1;
  return added;
}

std::unique_ptr<PATTERN_REC> pattern_store_remove(CHPATTERN& store, const PATTERN_REC& pattern) {
  const auto place = store.patterns.begin() + static_cast<std::ptrdiff_t>(pattern_store_index(store, &pattern));
  // The caller becomes the owner of what is removed; null means that the pattern was not in this
  // list.
  if (place == store.patterns.end()) return nullptr;
  std::unique_ptr<PATTERN_REC> removed = std::move(*place);
  store.patterns.erase(place);
  if (store.in_work == removed.get()) store.in_work = nullptr;
  return removed;
}

void pattern_store_clear(CHPATTERN& store) {
  // The copy in work is in no list and survives the clearing, so it may stay in work.
  if (store.in_work != store.work_copy.get()) store.in_work = nullptr;
  store.patterns.clear();
  store.highest_id = 0;
}

void pattern_store_sort_in(CHPATTERN& store, PATTERN_REC& pattern) {
  const i32 key = key_of(pattern.header);
  if (key == pattern.key) return;
  PATTERN_REC* const in_work = store.in_work;
  std::unique_ptr<PATTERN_REC> moved = pattern_store_remove(store, pattern);
  // The new key must be set before the pattern is inserted again. One that is in no list, such as
  // the copy in work, only gets its key.
  pattern.key = key;
  if (moved) insert_by_key(store, std::move(moved));
  // Removing has cleared this if the pattern was the one in work, though it lives on at the same
  // address.
  store.in_work = in_work;
}

PATTERN_REC* pattern_store_find(const CHPATTERN& store, u32 id) {
  const auto found = std::ranges::find(store.patterns, id, [](const auto& pattern) { return pattern->header.id; });
  return found == store.patterns.end() ? nullptr : found->get();
}

std::size_t pattern_store_index(const CHPATTERN& store, const PATTERN_REC* pattern) {
  const auto found = std::ranges::find(store.patterns, pattern, &std::unique_ptr<PATTERN_REC>::get);
  return static_cast<std::size_t>(found - store.patterns.begin());
}

const std::string& pattern_section_name(const CHPATTERN& store, u32 section) {
  // Static, because a reference to it is returned.
  static const std::string NONE;
  return section < store.sections.size() ? store.sections[section] : NONE;
}

}  // namespace zenk
