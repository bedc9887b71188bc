// csel, the classifier that every letter asks first: from a letter's image and the lines it stands between to
// candidates, best first.
//
// Its knowledge lies in files (csel_files). Whoever owns the engine starts a page, which loads them, and then asks
// letter by letter:
//
//     csel_page_init(engine, 0);  // English; throws HaltError: no answers without knowledge
//     const CSEL_GLYPH glyph = csel_fill_result(bits);
//     CSEL_RESULT result = csel_classify_message(engine, glyph);
//     csel_context_check(engine, glyph, result);
//
// Codes are class codes (character_classes). An engine serves one thread at a time.
#pragma once

#include <array>
#include <memory>

#include "Core/ocrclass/letters/glyph_bits.h"
#include "Engine/classifiers/csel/glyph_features.h"
#include "host/base/types.h"

namespace zenk {

struct CSEL_CANDIDATE {
  u16 code = 0;  // class code; CODE_REJECT with score 255: csel knows no such shape
  u8 score = 0;  // 0 the surest, 63 the last that is an answer, 255 none
};

// Candidates by rising score.
class CSEL_RESULT {
 public:
  static constexpr int CAPACITY = 10;

  int size() const { return size_; }
  bool empty() const { return size_ == 0; }
  CSEL_CANDIDATE& operator[](int i) { return candidates_[i]; }
  const CSEL_CANDIDATE& operator[](int i) const { return candidates_[i]; }
  CSEL_CANDIDATE* begin() { return candidates_.data(); }
  CSEL_CANDIDATE* end() { return candidates_.data() + size_; }
  const CSEL_CANDIDATE* begin() const { return candidates_.data(); }
  const CSEL_CANDIDATE* end() const { return candidates_.data() + size_; }
  void clear() { size_ = 0; }
  void push_back(CSEL_CANDIDATE candidate) {  // a full list stays as it is
    if (size_ < CAPACITY) candidates_[size_++] = candidate;
  }
  void erase(int i) {
    for (--size_; i < size_; ++i) candidates_[i] = candidates_[i + 1];
  }

 private:
  std::array<CSEL_CANDIDATE, CAPACITY> candidates_{};
  int size_ = 0;
};

// A letter as csel sees it. It refers to the bits, which must outlive it.
struct CSEL_GLYPH {
  const GLYPH_BITS* bits = nullptr;
  GLYPH_FEATURES features;
};

struct CSEL_STATE;  // knowledge and page
class CSEL_ENGINE {
 public:
  CSEL_ENGINE();
  ~CSEL_ENGINE();
  CSEL_ENGINE(const CSEL_ENGINE&) = delete;
  CSEL_ENGINE& operator=(const CSEL_ENGINE&) = delete;
  CSEL_STATE& state() { return *state_; }

 private:
  std::unique_ptr<CSEL_STATE> state_;
};

// Starts a page in a language, by its index (language_script_group), and forgets the letters of the last one. Loads the
// language's file unless it is loaded; when it is missing or damaged, a log line names it, nothing half-read stays, and
// HaltError is thrown. Without a resolution the letters are of no one page, and none helps to read another.
void csel_page_init(CSEL_ENGINE& engine, i32 language, i32 resolution = 0);

CSEL_GLYPH csel_fill_result(const GLYPH_BITS& bits);

// 1 to 10 candidates; a shape that is no single letter gets the reject alone. Throws HaltError before the first page.
CSEL_RESULT csel_classify_message(CSEL_ENGINE& engine, const CSEL_GLYPH& glyph);

// How far the glyph is from the shapes of one class: the raw score, lower is better, 32767 when csel has no such class.
inline constexpr i32 CSEL_NO_SCORE = 32767;
i32 csel_classify_as_code(CSEL_ENGINE& engine, i32 code, const CSEL_GLYPH& glyph);

// Settles the accents of the candidates by the marks that the image shows.
void csel_context_check(CSEL_ENGINE& engine, const CSEL_GLYPH& glyph, CSEL_RESULT& result);

// Above 0 when the glyph, read as this code, looks italic, below 0 when it looks upright, 0 when the code says nothing.
i32 csel_style_test(const CSEL_GLYPH& glyph, i32 code);

}  // namespace zenk
