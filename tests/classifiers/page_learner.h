// A classifier that learns from the page, on the letters of a typed one.
#pragma once

#include <gtest/gtest.h>

#include <vector>

#include "Engine/classifiers/modules/modules.h"
#include "drawn/sample_pages.h"
#include "tests/classifiers/drawn_letters.h"

namespace zenk {

class PageLearner : public testing::Test {
 protected:
  explicit PageLearner(CLASSIFIER_ENTRIES made) : entries(std::move(made)) { entries.control({.initialise = true}); }
  ~PageLearner() override { entries.shutdown(); }

  void teach(std::size_t i, u16 code) {
    entries.classify_word_image({letters[i], 0, letters.region}, choice_init(CHOICE::CSEL, 0, code));
  }
  // Its answers, the best first.
  std::vector<u16> read_all(std::size_t i, const PIXELS& image) {
    CHOICE_LIST found;
    entries.classify_image({letters[i], 0, letters.region}, image, found);
    std::vector<u16> codes;
    for (const CHOICE* choice : found) codes.push_back(choice_code(*choice, 0));
    return codes;
  }
  // The first one; 0 none.
  u16 read(std::size_t i, const PIXELS& image) {
    const std::vector<u16> codes = read_all(i, image);
    return codes.empty() ? u16{0} : codes.front();
  }
  PIXELS image(std::size_t i) { return LETTER_TO_READ(letters[i], 0, letters.region).image(); }
  // The letters that are this character, in their order.
  std::vector<std::size_t> all_of(u16 code) {
    std::vector<std::size_t> found;
    for (std::size_t i = 0; i < letters.size(); ++i)
      if (letters.truth(i) == code) found.push_back(i);
    return found;
  }

  CLASSIFIER_ENTRIES entries;
  DRAWN_LETTERS letters{drawn::draw(drawn::letter_page())};
};

}  // namespace zenk
