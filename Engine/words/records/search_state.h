// The states of a word search, and the queue that hands out the cheapest.
//
// A state is one more letter on the way of an older one, so all ways share their beginnings. They live in one row and
// die together.
#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <memory_resource>
#include <vector>

#include "Core/ocrclass/records/candidate.h"
#include "Core/ocrclass/records/letter.h"
#include "Engine/words/records/search_records.h"
#include "Engine/words/records/word_steps.h"
#include "host/base/types.h"
#include "host/text/word_machines.h"

namespace zenk {

struct WORD_SEARCH_STATE {
  static constexpr int NONE = -1;

  f64 gain = 0;         // of all its letters, as WORD_STEPS counts it
  i32 cost = 0;         // lower is better
  int previous = NONE;  // the state that it extends; none for a root
  int next = NONE;      // in the queue
  int place = 0;        // clumps of the word that are read
  i32 steps = 0;        // states on the way, without the root
  i32 hyphens = 0;      // letters that read as nothing but a hyphen
  PFSM_HANDLE machine;
  i32 type = 0;                                  // PFSM_BASE_TYPE behind its last code
  LETTER_REC* letter = nullptr;                  // null for a root, and for the joint of a compound
  CHOICE* choice = nullptr;                      // null where letters were read as other characters, or dropped
  LETTER_REC* last = nullptr;                    // of letters that were read as other characters: the last one,
  CODE_STRING characters;                        // and these characters
  i32 deferrals = 0;                             // letters read as others on the way, or to be
  i32 budget = 0;                                // and how many more there may be
  const WORD_STEPS::LETTER* deferred = nullptr;  // still to be read as others, from here on:
  int from = 0, to = 0;                          // so many letters, as so many characters
  bool changed = false;                          // this very step has read letters as others
};

// States by cost. Each is filed by its cost only when its turn seems to have come, so most that are made are never
// sorted at all.
class WORD_SEARCH_QUEUE {
 public:
  static constexpr int NONE = WORD_SEARCH_STATE::NONE;

  WORD_SEARCH_QUEUE() { states_.reserve(USUAL); }

  WORD_SEARCH_STATE& operator[](int state) { return states_[state]; }
  int made() const { return static_cast<int>(states_.size()); }
  // Before all others of the present level.
  void push(const WORD_SEARCH_STATE& state) {
    push_like(state, [](WORD_SEARCH_STATE&) {});
  }
  // The same for a copy that `change` makes another state of.
  template <class F>
  void push_like(const WORD_SEARCH_STATE& state, F change) {
    states_.push_back(state);
    change(states_.back());
    BUCKET& bucket = buckets_[at_];
    const int number = made() - 1;
    states_.back().next = bucket.first;
    bucket.first = number;
    if (bucket.last == NONE) bucket.last = number;
    ++queued_;
  }
  // The next state of the lowest level; NONE when there is none up to the cap.
  int pop() {
    while (queued_ > 0) {
      while (buckets_[at_].first == NONE) {
        at_ = (at_ + 1) % BUCKETS;
        if (++level_ > cap_) return NONE;
      }
      BUCKET& bucket = buckets_[at_];
      const int number = bucket.first;
      WORD_SEARCH_STATE& state = (*this)[number];
      bucket.first = state.next;
      if (bucket.first == NONE) bucket.last = NONE;
      if (state.cost <= level_) {
        --queued_;
        return number;
      }
      const u32 ahead = static_cast<u32>(std::min<i32>(state.cost - level_, BUCKETS - 1));
      append(buckets_[(at_ + ahead) % BUCKETS], number);
    }
    return NONE;
  }
  void stop_after_this_level() { cap_ = level_; }

 private:
  static constexpr u32 BUCKETS = 32;
  static constexpr std::size_t USUAL = 24;  // most words are found with fewer states, which need no memory of the heap
  struct BUCKET {
    int first = NONE, last = NONE;
  };

  void append(BUCKET& bucket, int number) {
    (*this)[number].next = NONE;
    if (bucket.last == NONE)
      bucket.first = number;
    else
      (*this)[bucket.last].next = number;
    bucket.last = number;
  }

  alignas(WORD_SEARCH_STATE) std::array<std::byte, USUAL * sizeof(WORD_SEARCH_STATE)> room_;
  std::pmr::monotonic_buffer_resource memory_{room_.data(), room_.size()};
  std::pmr::vector<WORD_SEARCH_STATE> states_{&memory_};
  std::array<BUCKET, BUCKETS> buckets_;
  u32 at_ = 0;  // the bucket of `level_`
  i32 level_ = 0, cap_ = 2147483647;
  int queued_ = 0;
};

}  // namespace zenk
