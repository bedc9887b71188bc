/*
 * Sorts samples by the template that matches them best, then merges templates until few enough
 * groups are left. The first function gives one template code for each sample, at the same index,
 * and the second reads both lists side by side. It counts which letters each template attracts and
 * joins those whose counts are most alike. The result maps a template's code to its group.
 */
#include "tools/train/zlv/zlv_groups.h"

#include <algorithm>
#include <stdexcept>

#include "Engine/classifiers/zlv/checks/primary_recognition.h"
#include "Engine/classifiers/zlv/engine_lifecycle.h"
#include "Engine/classifiers/zlv/zlv_files.h"

namespace zenk::train {

std::vector<u16> match_templates(const std::vector<ZlvSample>& samples, const drawn::LetterSamples& letters,
                                 std::span<const u8> shapes, drawn::Crew& crew) {
  constexpr size_t TOGETHER = 20'000;
  std::vector<u16> matched(samples.size());
  // Rounded up, so that the last item takes the rest: 41,000 samples make three items, of 20,000,
  // 20,000 and 1,000. Each item loads an engine of its own, which is why the items are large.
  crew.run(static_cast<i32>((samples.size() + TOGETHER - 1) / TOGETHER), [&](i32 item) {
    ZLV_ENGINE engine;
    CIoObj file(shapes);
    if (zlv_engine_init(engine, {}) != ZLV_OK || zlv_load_shape_file(engine, file) < 1)
      throw std::runtime_error("the templates cannot be read");
    const size_t first = static_cast<size_t>(item) * TOGETHER;
    for (size_t i = first; i < std::min(first + TOGETHER, samples.size()); ++i) {
      // Samples are a selection of the drawn letters, so the letter is found by its stored number
      // and not by the index.
      const ZLV_GLYPH_CONTEXT glyph = zlv_glyph_of(letters[samples[i].letter]);
      ZLV_PRIMARY_RESULT result;
      zlv_primary_recognize(engine, glyph, 2, result);
      if (!result.matches.empty()) matched[i] = result.matches.front().character();
    }
  });
  return matched;
}

std::array<u8, ZLV_CODES> group_templates(const std::vector<ZlvSample>& samples, const std::vector<u16>& matched,
                                          size_t groups) {
  struct Group {
    std::vector<u16> templates;
    std::vector<f64> letters;  // by code
    f64 all = 0;
  };
  std::vector<Group> found;
  for (u16 code = 1; code < ZLV_CODES; ++code) found.push_back({{code}, std::vector<f64>(ZLV_CODES)});
  // Until the empty groups are erased, the template with code c is at place c - 1.
  for (size_t i = 0; i < samples.size(); ++i)
    if (matched[i] != 0) ++found[matched[i] - 1u].letters[samples[i].code], ++found[matched[i] - 1u].all;
  std::erase_if(found, [](const Group& group) { return group.all == 0; });

  // The smallest group goes to the one whose letters are most like its own.
  while (found.size() > groups) {
    const auto smallest = std::ranges::min_element(found, {}, &Group::all);
    const Group small = std::move(*smallest);
    found.erase(smallest);
    // The overlap of two distributions, from 0 to 1. With 3/4 'a' and 1/4 'o' against half of each
    // it is 1/2 + 1/4 = 3/4. Shares are compared instead of counts, so a group does not win by its
    // size.
    const auto shared = [&](const Group& group) {
      f64 sum = 0;
      for (size_t code = 0; code < ZLV_CODES; ++code)
        sum += std::min(small.letters[code] / small.all, group.letters[code] / group.all);
      return sum;
    };
    // Needs a group that is left after the erasing, so `groups` must be at least 1.
    Group& nearest = *std::ranges::max_element(found, {}, shared);
    nearest.templates.insert(nearest.templates.end(), small.templates.begin(), small.templates.end());
    for (size_t code = 0; code < ZLV_CODES; ++code) nearest.letters[code] += small.letters[code];
    nearest.all += small.all;
  }
  std::array<u8, ZLV_CODES> group_of{};
  // Group numbers are bytes, so `groups` may be 255 at most. Templates that matched no sample keep
  // 0.
  for (size_t i = 0; i < found.size(); ++i)
    for (const u16 code : found[i].templates) group_of[code] = static_cast<u8>(i + 1);
  return group_of;
}

}  // namespace zenk::train
