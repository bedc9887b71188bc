// Which answer a network should give to a drawn sample.
#pragma once

#include <string>
#include <unordered_map>
#include <vector>

#include "drawn/letter_samples.h"
#include "host/text/languages.h"
#include "host/text/letter_network.h"

namespace zenk::train {

class LetterClasses {
 public:
  explicit LetterClasses(const std::vector<std::u16string>& texts) {
    for (size_t i = LetterModel::FIRST_TEXT; i < texts.size(); ++i) numbers_[texts[i]] = static_cast<i32>(i);
  }
  // Letters of two scripts that are printed the same are one class, and go by the Latin one.
  static std::u16string text_of(std::u16string_view letters) {
    std::u16string text(letters);
    for (char16_t& letter : text) letter = latin_twin(letter);
    return text;
  }
  // MORE_THAN_A_LETTER for a text that is no class.
  i32 of(std::u16string_view letters) const {
    const auto found = numbers_.find(text_of(letters));
    return found == numbers_.end() ? 0 : found->second;
  }
  i32 of(const drawn::LetterSample& sample) const {
    switch (sample.kind) {
      case drawn::SampleKind::letter:
      case drawn::SampleKind::cut:
      case drawn::SampleKind::touching:
        return of(sample.text);
      case drawn::SampleKind::apart:
      case drawn::SampleKind::overcut:
        return LetterModel::MORE_THAN_A_LETTER;
      case drawn::SampleKind::dotless: {
        // Where there is a letter of that shape, it is that letter.
        for (const char16_t* letter : {u"ι", u"ı"})
          if (const auto found = numbers_.find(letter); sample.text == u"i" && found != numbers_.end())
            return found->second;
        return LetterModel::PIECE_OF_A_LETTER;
      }
      default:
        return LetterModel::PIECE_OF_A_LETTER;
    }
  }

 private:
  std::unordered_map<std::u16string, i32> numbers_;
};

inline LetterImage image_of(const drawn::LetterSample& sample) {
  return {sample.width,    sample.height,   sample.stride(),  sample.rows,
          sample.baseline, sample.x_height, sample.cap_height};
}

}  // namespace zenk::train
