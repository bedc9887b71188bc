// English text without end, for drawn pages: plain sentences about a small town, the same for the same seed.
//
// Everything comes with soft hyphens in its longer words, so that narrow columns can be set.
#pragma once

#include <string>
#include <string_view>

#include "drawn/dice.h"

namespace zenk::drawn {

class Writer {
 public:
  explicit Writer(u64 seed) : dice_(seed), next_essay_(dice_.next()) {}

  std::string essay();  // a written paragraph; a dozen of them take turns
  std::string sentence();
  std::string paragraph(i32 sentences);
  std::string headline();  // a few words, no full stop
  std::string name();      // of a person
  std::string place();     // one word
  std::string item();      // for a list
  std::string amount();    // with thousands parted by commas

 private:
  template <size_t N>
  const char* any(const char* const (&list)[N]) {
    return list[dice_.below(N)];
  }
  Dice dice_;
  u32 next_essay_;
};

// Puts soft hyphens into the words whose parts are known.
std::string with_soft_hyphens(std::string_view text);

}  // namespace zenk::drawn
