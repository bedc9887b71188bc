// Tells which letter a glyph is: up to three answers with their probabilities, as scores that the engine reads back.
//
// An answer may be one character, several that touch in print, or "no letter". Glyphs may be read on any number of
// threads at once.
#pragma once

#include <array>
#include <functional>
#include <map>
#include <span>
#include <string>
#include <vector>

#include "host/text/letter_network.h"

namespace zenk {

struct LetterAnswer {
  i32 letter = 0;  // number in the reader's texts; 0: no letter
  f32 share = 0;   // how likely it is
  i32 score = 0;   // 0 best, 126 worst
};

struct LetterReading {
  std::array<LetterAnswer, 3> answers{};  // best first
  i32 count = 0;
  bool certain = false;  // the first answer is a letter beyond doubt
  bool piece = false;    // no letter, and rather a piece of one than several
};

// The score of a probability. The engine turns it back with the inverse of this.
i32 letter_score(f32 share);

// How many glyphs this thread has had read so far: a measure of work that is the same on every machine. A page takes
// some 60 microseconds for each.
i64 glyphs_read();

class LetterReader {
 public:
  explicit LetterReader(const LetterModel& model);

  // What each answer stands for; the first two are empty.
  const std::vector<std::u16string>& texts() const { return texts_; }
  // Number of a text, 0 for none.
  i32 find(std::u16string_view text) const;

  // Letters that none of these host languages uses are not answered: one with an accent counts as its base letter,
  // since dirt above a letter looks the same. Without languages all are. No glyph may be read meanwhile.
  void set_languages(std::span<const i32> languages);

  LetterReading read(const LetterImage& image) const;
  // How likely the glyph is each answer; good until the thread's next call. With `cleaned`, what is refused gets a
  // second look without its crumbs.
  std::span<f32> shares(const LetterImage& image, bool cleaned = true) const;
  // The same for some of them.
  void shares_of(const LetterImage& image, std::span<const i32> letters, std::span<f32> found) const;
  LetterAnswer judge(const LetterImage& image, i32 letter) const;  // how well the glyph suits that answer

 private:
  // What the network says, whatever the languages; good until the thread's next call.
  const std::vector<f32>& answer(const LetterImage& image) const;

  LetterNetwork network_;
  std::vector<std::u16string> texts_;
  u64 number_;                                          // none but its copies have it
  std::map<std::u16string, i32, std::less<>> numbers_;  // of the texts
  // A class that the languages do not use, and the one that takes its share.
  struct Unused {
    static constexpr size_t NO_HEIR = ~size_t{0};
    size_t letter, heir;
  };
  std::vector<Unused> unused_;
};

}  // namespace zenk
