/*
 * Makes samples from the upper parts of drawn letters and fits the accent network to them. Workers
 * fill one slot for each drawn letter, and the slots that were used are then passed on by pointer.
 * The class of the mark takes the place of a character code, so the common fitting code serves
 * here too.
 */
#include "tools/train/zlv/zlv_marks.h"

#include <algorithm>
#include <vector>

#include "Engine/classifiers/zlv/shapes/gap_features.h"
#include "Engine/classifiers/zlv/shapes/mark_cut.h"
#include "host/text/characters.h"
#include "tools/train/zlv/zlv_characters.h"
#include "tools/train/zlv/zlv_networks.h"
#include "tools/train/zlv/zlv_samples.h"

namespace zenk::train {

ZLV_NETWORK fit_mark_network(const drawn::LetterSamples& letters, i32 threads, drawn::Crew& crew, size_t letters_seen) {
  constexpr size_t TOGETHER = 1000,
                   PLAIN_SHARE = 12;  // one of so many letters without a mark, or there were only these
  constexpr i32 HIDDEN = 40;
  constexpr u16 NO_SAMPLE = ZLV_CODES;
  // 0 is a real class here, that of letters without a mark, so unused slots are told by a code
  // beyond the valid ones.
  std::vector<ZlvSample> samples(letters.size(), {.code = NO_SAMPLE});
  crew.run(static_cast<i32>((letters.size() + TOGETHER - 1) / TOGETHER), [&](i32 item) {
    const size_t first = static_cast<size_t>(item) * TOGETHER;
    for (size_t i = first; i < std::min(first + TOGETHER, letters.size()); ++i) {
      const drawn::LetterSample letter = letters[i];
      if (letter.kind != drawn::SampleKind::letter || letter.text.size() != 1 || !ChrUIsAlpha(letter.text[0])) continue;
      const u8 mark = zlv_mark_class(letter.text[0]);
      // Chosen by the letter's number, so the choice does not depend on the threads.
      if (mark == 0 && i % PLAIN_SHARE != 0) continue;
      const ZLV_IMAGE image = zlv_cut_mark_part(zlv_image_of(letter), false);
      // The code is set only after the features are made; a letter with nothing to cut off, or
      // without features, stays unused.
      if (!image.empty() && zlv_make_feature_vector(image, samples[i].features)) samples[i].code = mark;
    }
  });
  std::vector<const ZlvSample*> marks;
  // The pointers lead into `samples`, which must not grow or go away before the fit is done.
  for (const ZlvSample& sample : samples)
    if (sample.code != NO_SAMPLE) marks.push_back(&sample);
  return fit_zlv_network({.samples = marks, .hidden = HIDDEN, .letters_seen = letters_seen, .threads = threads});
}

}  // namespace zenk::train
