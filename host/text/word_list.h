// A word list: which words begin with these letters, and is one of them whole?
//
// The words stand sorted in one text, and a beginning is the range of words that share it. Each letter more narrows the
// range by binary search. So a list is ready as soon as it is read: a hundred thousand words take some milliseconds.
#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "host/base/types.h"

namespace zenk {

class WORD_LIST {
 public:
  struct RANGE {
    u32 first = 0, last = 0;  // words; `last` is the one after them
    bool empty() const { return first == last; }
    bool operator==(const RANGE&) const = default;
  };
  static constexpr u8 RAREST = 2;
  static constexpr std::size_t MAX_LENGTH = 200;  // longer lines are no words

  // A word a line, in UTF-8; what is none is taken for Latin-1, as old lists are. A tab and a digit behind it tell how
  // rare the word is; where some have one, the others are the rarest. Many lists name the whole alphabet: of single
  // letters those in `letters` are words; null: all.
  explicit WORD_LIST(std::string_view lines, const char16_t* letters = nullptr);
  // Null when the file cannot be read.
  static std::shared_ptr<const WORD_LIST> load(const std::string& path, const char16_t* letters = nullptr);

  u32 size() const { return static_cast<u32>(starts_.size() - 1); }
  RANGE all() const { return {0, size()}; }
  // 0 for the words that make up most of any text, up to RAREST.
  u8 rarity(u32 i) const { return rarities_[i]; }
  std::u16string_view word(u32 i) const { return {text_.data() + starts_[i], starts_[i + 1] - starts_[i]}; }

  // Of words that share `depth` letters, those that go on with the code.
  RANGE next(RANGE range, u32 depth, u16 code) const;
  // Whether the letters so far are a word of the list: the first of the range.
  bool complete(RANGE range, u32 depth) const { return !range.empty() && word(range.first).size() == depth; }
  // Calls `visit(code, range)` for each way in which the words go on. Cheap only where few words are left or few codes.
  template <class F>
  void visit_next(RANGE range, u32 depth, F visit) const {
    if (complete(range, depth)) ++range.first;
    while (!range.empty()) {
      const u16 code = word(range.first)[depth];
      const RANGE with_code{range.first, end_of(range, depth, code)};
      visit(code, with_code);
      range.first = with_code.last;
    }
  }

  // The word's number, or `size()`.
  u32 find(std::u16string_view word) const;

 private:
  bool read(std::string_view lines, const char16_t* letters);
  void sort();                                         // and leaves out what was named before
  u32 end_of(RANGE range, u32 depth, u16 code) const;  // the first word that goes on with a higher code

  std::u16string text_;
  std::vector<u32> starts_;
  std::vector<u8> rarities_;
};

}  // namespace zenk
