// A word list: which words begin with these letters, and is one of them whole?
//
// The words stand sorted in one text, and a beginning is the range of words that share it. Each letter more narrows the
// range by binary search. So a list is ready as soon as it is read: a hundred thousand words take some milliseconds.
// Long lists come packed: these are nodes and edges, and have the same numbers and ranges.
#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "host/base/types.h"
#include "host/text/packed_words.h"

namespace zenk {

class WORD_LIST {
 public:
  struct RANGE {
    u32 first = 0, last = 0;  // words; `last` is the one after them
    u32 node = 0;             // of a packed list
    bool empty() const { return first == last; }
    bool operator==(const RANGE&) const = default;
  };
  static constexpr u8 RAREST = 2;
  static constexpr std::size_t MAX_LENGTH = 200;  // longer lines are no words

  // A word a line, in UTF-8; what is none is taken for Latin-1, as old lists are. A tab and a digit behind it tell how
  // rare the word is; where some have one, the others are the rarest. Many lists name the whole alphabet: of single
  // letters those in `letters` are words; null: all.
  explicit WORD_LIST(std::string_view lines, const char16_t* letters = nullptr);
  explicit WORD_LIST(std::unique_ptr<const PACKED_WORDS> packed) : packed_(std::move(packed)) {}
  // Null when the file cannot be read.
  static std::shared_ptr<const WORD_LIST> load(const std::string& path, const char16_t* letters = nullptr);
  static std::shared_ptr<const WORD_LIST> load_packed(const std::string& path);
  std::vector<u8> pack() const;  // of a list that was read from lines

  u32 size() const { return packed_ ? packed_->size() : static_cast<u32>(starts_.size() - 1); }
  RANGE all() const { return {0, size(), packed_ ? packed_->root() : 0}; }
  // 0 for the words that make up most of any text, up to RAREST.
  u8 rarity(u32 i) const { return packed_ ? packed_->rarity(i) : rarities_[i]; }
  std::u16string word(u32 i) const { return packed_ ? packed_->word(i) : std::u16string(view(i)); }

  // Of words that share `depth` letters, those that go on with the code.
  RANGE next(RANGE range, u32 depth, u16 code) const;
  // Whether the letters so far are a word of the list: the first of the range.
  bool complete(RANGE range, u32 depth) const {
    if (packed_) return !range.empty() && range.node & PACKED_WORDS::WORD_ENDS;
    return !range.empty() && view(range.first).size() == depth;
  }
  // Calls `visit(code, range)` for each way in which the words go on. Cheap only where few words are left or few codes.
  template <class F>
  void visit_next(RANGE range, u32 depth, F visit) const {
    if (packed_)
      return packed_->visit_next(range.node, range.last - range.first,
                                 [&](u16 code, const PACKED_WORDS::STEP& step) { visit(code, behind(range, step)); });
    if (complete(range, depth)) ++range.first;
    while (!range.empty()) {
      const u16 code = view(range.first)[depth];
      const RANGE with_code{range.first, end_of(range, depth, code)};
      visit(code, with_code);
      range.first = with_code.last;
    }
  }

  // The word's number, or `size()`.
  u32 find(std::u16string_view word) const;

 private:
  static RANGE behind(RANGE range, const PACKED_WORDS::STEP& step) {
    return {range.first + step.first, range.first + step.last, step.node};
  }
  std::u16string_view view(u32 i) const { return {text_.data() + starts_[i], starts_[i + 1] - starts_[i]}; }
  bool read(std::string_view lines, const char16_t* letters);
  void sort();                                         // and leaves out what was named before
  u32 end_of(RANGE range, u32 depth, u16 code) const;  // the first word that goes on with a higher code

  std::u16string text_;
  std::vector<u32> starts_;
  std::vector<u8> rarities_;
  std::unique_ptr<const PACKED_WORDS> packed_;  // null: the words stand in `text_`
};

}  // namespace zenk
