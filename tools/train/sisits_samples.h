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

std::string_view codes_of_class(size_t number);  // of the letters that show whether it knows its own

inline LETTER_PICTURE picture_of(const drawn::LetterSample& sample) {
  return {sample.width, sample.height, sample.stride(), sample.rows};
}

// The classes to which drawn letters belong.
//
// An "a" and a "g" of one storey are classes of their own. Which form a face has, the rules for two storeys tell: they
// know most of its letters or none.
class OwnClasses {
 public:
  OwnClasses(drawn::FontUse use, i32 threads);
  std::vector<size_t> of(const drawn::LetterSample& sample) const;  // empty: no class knows the letter

 private:
  std::map<std::u16string, std::vector<size_t>> classes_;
  std::map<char16_t, std::vector<i32>> two_storeys_;  // by face: above 0 when it has them
};

}  // namespace zenk::train
