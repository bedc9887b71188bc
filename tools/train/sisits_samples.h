// Drawn letters as the classifier by shape rules has them.
#pragma once

#include <map>
#include <string>
#include <vector>

#include "Engine/classifiers/sisits/class_tables.h"
#include "Engine/classifiers/sisits/sisits_classifier.h"
#include "drawn/letter_samples.h"

namespace zenk::train {

// Quotes and dashes that the classifier has no codes for are those of a typewriter.
std::u16string plain_text(std::u16string_view text);
std::vector<std::u16string> texts_of_sisits(i32 code);  // of a character or a group

inline LETTER_PICTURE picture_of(const drawn::LetterSample& sample) {
  return {sample.width, sample.height, sample.stride(), sample.rows};
}

// The classes to which a text belongs.
class OwnClasses {
 public:
  OwnClasses();
  // Empty: no class knows the letter. An "a" and a "g" of one storey are classes of their own: those of italic faces,
  // by and large.
  std::vector<size_t> of(std::u16string_view text, const drawn::LetterFont& font) const;

 private:
  std::map<std::u16string, std::vector<size_t>> classes_;
};

}  // namespace zenk::train
