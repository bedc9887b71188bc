// Step `sisits`: the values that the rough measures of each character's letters have. They spare most rule sets.
#include "tools/train/sisits_samples.h"

#include <algorithm>

#include "Core/ocrclass/characters/character_codes.h"
#include "drawn/crew.h"
#include "tools/train/step.h"

namespace zenk::train {
namespace {

using Histogram = std::array<std::array<i32, GLYPH_FEATURES::VALUES>, GLYPH_FEATURES::COUNT>;
using Histograms = std::array<Histogram, CHARACTER_CLASSES>;

// All values but the outermost, and one more on both sides.
FEATURE_RANGE usual_values(std::span<const i32> counts) {
  constexpr i32 LEAST_LETTERS = 500, RARE = 2000;  // one of so many is left out at each end
  i32 all = 0;
  for (const i32 count : counts) all += count;
  FEATURE_RANGE range;
  // Too few letters to tell: the range stays as it is by default.
  if (all < LEAST_LETTERS) return range;
  // Goes inward from one end while the letters left out stay within all / 2000, so 10,000 letters
  // allow 5. It stops at the first value to keep and steps back by one, but not below 0. Under
  // 2000 letters the quotient is 0, and only values that no letter has are passed. The loop ends
  // because the sum of all counts is above the limit.
  const auto cut = [&](auto counted) {
    i32 left_out = 0, value = 0;
    while (left_out + counted(value) <= all / RARE) left_out += counted(value++);
    return std::max(value - 1, 0);
  };
  const i32 last = GLYPH_FEATURES::VALUES - 1;
  range.from = static_cast<u8>(cut([&](i32 value) { return counts[static_cast<size_t>(value)]; }));
  // The same walk over mirrored values, so its result is taken off the last value: a cut of 3 ends
  // the range at last - 3.
  range.to = static_cast<u8>(last - cut([&](i32 value) { return counts[static_cast<size_t>(last - value)]; }));
  return range;
}

void make_feature_rows(const TrainingJob& job) {
  constexpr size_t TOGETHER = 10'000;
  const drawn::LetterSamples samples =
      drawn::draw_letters({.count = job.quick ? 200'000u : 2'000'000u, .least_ink = 0.5, .threads = job.threads});
  const OwnClasses classes(drawn::FontUse::train, job.threads);
  // Each item of work counts into its own histograms, so the threads need no lock; the parts are
  // added up when the text is made. The division rounds up, so that a short last item has its
  // place.
  std::vector<Histograms> parts((samples.size() + TOGETHER - 1) / TOGETHER);
  drawn::Crew(job.threads).run(static_cast<i32>(parts.size()), [&](i32 item) {
    const size_t first = static_cast<size_t>(item) * TOGETHER;
    for (size_t i = first; i < std::min(first + TOGETHER, samples.size()); ++i) {
      const drawn::LetterSample sample = samples[i];
      if (sample.kind != drawn::SampleKind::letter) continue;
      const auto own = classes.of(sample);
      GLYPH_VIEWS glyph;
      // Letters that belong to no class, or whose picture gives no glyph, are not counted.
      if (own.empty() || !glyph_from_bitmap(glyph, picture_of(sample))) continue;
      const GLYPH_FEATURES features = glyph_features(glyph);
      // A letter counts for each class that it may belong to.
      for (const size_t k : own)
        for (size_t f = 0; f < features.value.size(); ++f)
          if (features.value[f] >= 0) ++parts[static_cast<size_t>(item)][k][f][static_cast<size_t>(features.value[f])];
    }
  });

  std::string text =
      "// Written by `train sisits`: the values of 25 rough measures that letters of each class have, from and to.\n"
      "#include \"Engine/classifiers/sisits/class_tables.h\"\n\n"
      "namespace zenk {\n\n// clang-format off\n"
      "const std::array<FEATURE_ROW, CHARACTER_CLASSES> feature_rows{{\n";
  for (size_t k = 0; k < CHARACTER_CLASSES; ++k) {
    text += "    {{";
    for (size_t f = 0; f < GLYPH_FEATURES::COUNT; ++f) {
      std::array<i32, GLYPH_FEATURES::VALUES> counts{};
      for (const Histograms& part : parts)
        for (size_t value = 0; value < counts.size(); ++value) counts[value] += part[k][f][value];
      const FEATURE_RANGE range = usual_values(counts);
      // The second line of a row begins with the fourteenth measure.
      text += (f == 0    ? "{"
               : f == 13 ? ",\n      {"
                         : ", {") +
              std::to_string(range.from) + ", " + std::to_string(range.to) + "}";
    }
    text += "}},\n";
  }
  text += "}};\n// clang-format on\n\n}  // namespace zenk\n";
  job.write("../Engine/classifiers/sisits/feature_rows.cpp", {reinterpret_cast<const u8*>(text.data()), text.size()});
}

const Step step{"sisits", 62, "what letters never look like, for the shape rules (a source: build again)",
                make_feature_rows};

}  // namespace

std::u16string plain_text(std::u16string_view text) {
  // The two strings are matched by position, so they must keep the same length and order.
  constexpr std::u16string_view ALIKE = u"’‘–—", PLAIN = u"''--";
  std::u16string result(text);
  for (char16_t& c : result)
    if (const size_t place = ALIKE.find(c); place != ALIKE.npos) c = PLAIN[place];
  return result;
}

// One code may stand for several characters, so the result has one text for each choice, in the
// plain form in which samples are looked up.
std::vector<std::u16string> texts_of_sisits(i32 code) {
  CHOICE_LIST list;
  sisits_code_to_choices(list, static_cast<u32>(code), 0, CHOICE::SISITS);
  std::vector<std::u16string> texts;
  for (const CHOICE* choice : list) {
    const std::span<const u16> codes = choice_codes(*choice);
    texts.push_back(plain_text({reinterpret_cast<const char16_t*>(codes.data()), codes.size()}));
  }
  return texts;
}

// The result is read char by char as codes. Callers cast each to u8, since codes from 0x80 on
// would turn negative where char is signed.
std::string_view codes_of_class(size_t number) {
  // A 0 with a stroke stands for all letters like it, and drawn ones have none.
  const std::string_view label = character_classes[number].label;
  return label == "\x94" ? "\x92\x93" : label;
}

// First maps each plain text to the classes that may answer with it. Then it finds out, font by
// font, which shape of `a` and `g` is drawn, by asking the rule set of the letter's own class
// about large, undamaged samples.
OwnClasses::OwnClasses(drawn::FontUse use, i32 threads) {
  for (size_t k = 0; k < CHARACTER_CLASSES; ++k)
    for (const char code : codes_of_class(k))
      for (const std::u16string& text : texts_of_sisits(static_cast<u8>(code))) classes_[text].push_back(k);

  constexpr f32 LEAST_X_HEIGHT = 15;
  const drawn::LetterSamples samples =
      drawn::draw_letters({.count = 200'000, .use = use, .damaged = false, .threads = threads});
  for (const char letter : {'a', 'g'}) {
    std::vector<i32>& votes = two_storeys_[static_cast<char16_t>(letter)];
    // One sum of votes for each font, found by `sample.font`. Samples given to `of` later must
    // therefore number their fonts as the ones drawn here do.
    votes.resize(samples.fonts().size());
    const VERIFIER verify = character_classes[static_cast<size_t>(sisits_code_class(letter))].verify;
    for (size_t i = 0; i < samples.size(); ++i) {
      const drawn::LetterSample sample = samples[i];
      GLYPH_VIEWS glyph;
      if (sample.kind == drawn::SampleKind::letter && sample.text == std::u16string(1, static_cast<char16_t>(letter)) &&
          sample.x_height >= LEAST_X_HEIGHT && glyph_from_bitmap(glyph, picture_of(sample)))
        votes[static_cast<size_t>(sample.font)] += verify(glyph).answer ? 1 : -1;
    }
  }
}

std::vector<size_t> OwnClasses::of(const drawn::LetterSample& sample) const {
  const auto found = classes_.find(plain_text(sample.text));
  // A caret is none of them: the mark with its code is an accent.
  if (found == classes_.end() || sample.text == u"^") return {};
  std::vector<size_t> own = found->second;
  // Only a single `a` or `g` is narrowed down. Where the votes of its font are above 0, the
  // classes whose label starts with a code from 0x80 on are dropped; otherwise those with a code
  // below 0x80 are.
  if (const auto votes = two_storeys_.find(sample.text[0]); sample.text.size() == 1 && votes != two_storeys_.end())
    std::erase_if(own, [&](size_t k) {
      const bool has_two_storeys = static_cast<u8>(character_classes[k].label[0]) < 0x80;
      return has_two_storeys != (votes->second[static_cast<size_t>(sample.font)] > 0);
    });
  return own;
}

}  // namespace zenk::train
