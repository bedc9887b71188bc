// Records of the word search that its callers and its parts share.
#pragma once

#include <algorithm>
#include <array>
#include <span>

#include "Core/ocrclass/records/candidate.h"
#include "host/base/types.h"

namespace zenk {

// Up to three characters that a run of letters is read as. What no longer fits is dropped.
class CODE_STRING {
 public:
  static constexpr int MAX_CODES = 3;

  CODE_STRING() = default;
  explicit CODE_STRING(u16 code) { push(code); }

  void push(u16 code) {
    if (count_ < MAX_CODES) codes_[count_++] = code;
  }
  int count() const { return count_; }
  u16 first() const { return codes_[0]; }
  u16 last() const { return count_ ? codes_[count_ - 1u] : u16{0}; }
  std::span<const u16> codes() const { return {codes_.data(), count_}; }
  bool equals(const CHOICE& choice) const { return std::ranges::equal(codes(), choice_codes(choice)); }

 private:
  u16 count_ = 0;
  std::array<u16, MAX_CODES> codes_{};
};

// In how many characters a run of letters may be read: from how many letters, to how many characters.
struct TRANSITION_SPEC {
  static constexpr int MAX_PAIRS = 16;

  int count = 0;
  std::array<u8, MAX_PAIRS> from{}, to{};
};
// Of a text as "1>0 1>1 2>1". Pairs beyond the sixteenth are left out, and so are those with numbers above 9.
TRANSITION_SPEC transition_spec_parse(const char* text);

struct SEARCH_SUMMARY {
  int readings = 0;  // paths that were accepted
  int farthest = 0;  // clumps that the longest path has read, whether or not it led to the end
};

}  // namespace zenk
