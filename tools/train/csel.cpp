// Step `csel`: the shapes that csel compares letters with, "ocengb.bin". Step `judge-csel` tells how well it reads.
#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <map>

#include "Core/ocrclass/characters/character_codes.h"
#include "Core/ocrclass/records/candidate.h"
#include "Engine/classifiers/csel/csel_engine.h"
#include "Engine/classifiers/csel/csel_files.h"
#include "drawn/letter_samples.h"
#include "host/base/strings.h"
#include "tools/train/csel_shapes.h"
#include "tools/train/sample_bits.h"
#include "tools/train/step.h"

namespace zenk::train {
namespace {

using drawn::LetterSample;
using drawn::LetterSamples;
using drawn::SampleKind;

// Ordinary print at 300 dpi. Smaller letters are enlarged before they are read, and headlines look like letters.
bool has_usual_size(const LetterSample& sample, f32 least, f32 most) {
  // An x-height of 0 or less passes, so samples without one still reach training; `judge_letters`
  // has to turn them away by itself.
  return sample.x_height <= 0 || (sample.x_height >= least && sample.x_height <= most);
}

// The result runs parallel to `samples`: `features[i]` belongs to `samples[i]`, which
// `draw_lesson` relies on when it pairs them by index. The vector has its full size before the
// work starts, and an item writes to its own range of it, so the threads need no lock.
std::vector<GLYPH_FEATURES> measure_all(const LetterSamples& samples, drawn::Crew& crew) {
  constexpr size_t TOGETHER = 1000;
  std::vector<GLYPH_FEATURES> features(samples.size());
  // Rounded up, so that a last group with fewer letters gets an item too: 2500 samples give (2500
  // + 999) / 1000 = 3 items, and the third stops at 2500 because of the `std::min` in the loop.
  crew.run(static_cast<i32>((samples.size() + TOGETHER - 1) / TOGETHER), [&](i32 item) {
    const size_t first = static_cast<size_t>(item) * TOGETHER;
    for (size_t i = first; i < std::min(first + TOGETHER, samples.size()); ++i)
      features[i] = glyph_features(bits_of(samples[i]));
  });
  return features;
}

// `make_shapes` unpacks this by position, so the order of the fields matters there.
struct Lesson {
  // `all` teaches the shapes that are written in the end, `fitted` the first ones, with which the
  // limits are counted.
  ShapeSamples all, fitted;
  std::vector<GLYPH_FEATURES> counted;  // of families that are not in `fitted`
};

// In its own fonts csel is far too sure, so its limits are counted in some that it was not fitted to.
bool is_counted(const std::string& family) {
  // Compared with the whole family name of a font. A name that matches no font counts nothing, and
  // that font's letters stay in `fitted`.
  constexpr std::string_view COUNTED[] = {"Bookman", "Old-Standard", "Libris", "Nimbus-Mono", "Caladea"};
  return std::ranges::find(COUNTED, family) != std::end(COUNTED);
}

// Damaged letters, and some as they were printed: of damage alone csel would learn to see an 'e' that has lost its bar
// in every 'c'.
Lesson draw_lesson(const TrainingJob& job, drawn::Crew& crew) {
  // One clean letter for three damaged ones: a quick run draws 500'000 and 166'666.
  constexpr size_t SAMPLES = 1'600'000, QUICK_SAMPLES = 500'000, A_CLEAN_ONE = 3;
  constexpr f32 LEAST_X_HEIGHT = 10, MOST_X_HEIGHT = 40;
  const size_t count = job.quick ? QUICK_SAMPLES : SAMPLES;
  const LetterSamples damaged = drawn::draw_letters({.count = count, .threads = job.threads}),
                      clean = drawn::draw_letters(
                          {.count = count / A_CLEAN_ONE, .damaged = false, .seed = 2, .threads = job.threads});
  show_progress("%zu letters drawn", damaged.size() + clean.size());
  const std::vector<GLYPH_FEATURES> of_damaged = measure_all(damaged, crew), of_clean = measure_all(clean, crew);
  show_progress("measured");

  Lesson lesson;
  // Remembers the class code of a text, 0 for one that has no class, so that `csel_shape_code`
  // runs once for each different text and not for each of some two million letters.
  std::map<std::u16string, u16> codes;
  const auto add = [&](const LetterSamples& letters, const std::vector<GLYPH_FEATURES>& features, size_t i) {
    const LetterSample letter = letters[i];
    const GLYPH_FEATURES& glyph = features[i];
    // An empty glyph must not get in: `describe_class` divides by the width.
    if (!has_usual_size(letter, LEAST_X_HEIGHT, MOST_X_HEIGHT) || glyph.width == 0) return;
    const bool counted = is_counted(letters.fonts()[static_cast<size_t>(letter.font)].family);
    // A touching pair belongs to no class. It goes to a list of its own and leaves at the next
    // test.
    if (letter.kind == SampleKind::touching) {
      lesson.all.touching.push_back(glyph);
      if (!counted) lesson.fitted.touching.push_back(glyph);
    }
    // Letters cut off a neighbour teach the classes as whole ones do, but further down only whole
    // ones are let into `counted`.
    if (letter.kind != SampleKind::letter && letter.kind != SampleKind::cut) return;
    const auto [known, is_new] = codes.try_emplace(std::u16string(letter.text), u16{0});
    if (is_new) known->second = csel_shape_code(letter.text);
    const u16 code = known->second;
    if (code == 0) return;
    // The counted families go in here as well, since the limits are taken from the first fit and
    // not from this set.
    lesson.all.add(code, glyph);
    if (!counted)
      lesson.fitted.add(code, glyph);
    else if (code < 127 && letter.kind == SampleKind::letter)
      lesson.counted.push_back(glyph);
  };
  // In turns, since a class that has enough takes no more.
  for (size_t i = 0; i < damaged.size(); ++i) {
    add(damaged, of_damaged, i);
    // Damaged letters 0, 3, 6 bring clean ones 0, 1, 2. The size has to be checked: with 500'000
    // damaged letters, i = 499'998 asks for clean letter 166'666, one past the last.
    if (i % A_CLEAN_ONE == 0 && i / A_CLEAN_ONE < clean.size()) add(clean, of_clean, i / A_CLEAN_ONE);
  }
  return lesson;
}

// Fits twice. The first shapes have not seen the counted families, so the distances of those
// letters are like those of an unknown font, and the limits come from them. The second shapes
// learn from all families and take over these limits.
void make_shapes(const TrainingJob& job) {
  constexpr size_t FEWEST = 60;
  drawn::Crew crew(job.threads);
  auto [all, fitted, counted] = draw_lesson(job, crew);
  // Too few to tell a shape by, such as 'ffl', which few fonts have as one character.
  const auto is_rare = [](const ShapeSamples::Class& one) { return one.glyphs.size() < FEWEST; };
  for (const ShapeSamples::Class& one : all.classes)
    if (is_rare(one)) show_progress("class %d: %zu letters, left out", one.code, one.glyphs.size());
  // Has to come before the fits, which number classes by their place in this list. Each set goes
  // by its own counts: a class with 70 letters in `all` and 50 in `fitted` is missing from the
  // first fit and present in the second.
  for (ShapeSamples* samples : {&all, &fitted}) std::erase_if(samples->classes, is_rare);
  SHAPE_TABLES shapes = fit_csel_shapes(fitted, crew);
  show_progress("fitted once");
  set_csel_limits(counted, shapes);
  // Saved here because the second fit replaces the whole table, limits included.
  const u16 surest = shapes.surest, last = shapes.last, limit = shapes.limit;
  shapes = fit_csel_shapes(all, crew);
  shapes.surest = surest, shapes.last = last, shapes.limit = limit;
  show_progress("%zu classes, %zu clusters, %zu tests; limits %d, %d, %d", shapes.classes.size(),
                shapes.clusters.size(), shapes.tests.size(), surest / SHAPE_LIBRARY::UNIT, last / SHAPE_LIBRARY::UNIT,
                limit / SHAPE_LIBRARY::UNIT);
  job.write(csel_file_name(0), csel_file_of_sections(shape_sections(shapes), 0));
}

// --- Judging ---

struct Tally {
  // `among` includes `right`, and a letter may be counted as doubted or refused besides.
  i32 all = 0, right = 0, among = 0, doubted = 0, refused = 0;
};

void judge_letters(const TrainingJob& job, bool damaged) {
  constexpr size_t JUDGED = 120'000;
  constexpr u8 LAST_SCORE = 63;  // one letter in 100 in an unknown font is farther from all shapes
  constexpr f32 LEAST_X_HEIGHT = 14, MOST_X_HEIGHT = 30;
  // In the order of SampleKind.
  constexpr const char* KINDS[] = {"letters",
                                   "letters cut off a neighbour",
                                   "touching pairs",
                                   "letters apart",
                                   "letters with a piece more",
                                   "halves of letters",
                                   "letters without their dot",
                                   "specks"};
  // The kind of a sample is the index into both `KINDS` and `tallies`.
  static_assert(std::size(KINDS) == static_cast<size_t>(SampleKind::speck) + 1);
  const LetterSamples samples =
      drawn::draw_letters({.count = JUDGED, .use = drawn::FontUse::judge, .damaged = damaged, .threads = job.threads});
  CSEL_ENGINE engine;
  csel_page_init(engine, 0);
  std::array<Tally, std::size(KINDS)> tallies{};
  std::map<std::pair<std::u16string, u16>, i32> mistakes;
  std::chrono::duration<f64, std::micro> spent{};
  i32 asked = 0;
  for (size_t i = 0; i < samples.size(); ++i) {
    const LetterSample sample = samples[i];
    const bool is_letter = sample.kind == SampleKind::letter || sample.kind == SampleKind::cut;
    // `has_usual_size` would let a sample without an x-height through. The range is narrower than
    // the 10 to 40 that training takes.
    if (sample.x_height <= 0 || !has_usual_size(sample, LEAST_X_HEIGHT, MOST_X_HEIGHT)) continue;
    // Letters from 127 on get 0 and are skipped by the next line. The other kinds, such as specks,
    // keep 0 and are judged: they are right when the first answer has code 0.
    const u16 wanted = is_letter && sample.text[0] < 127 ? csel_shape_code(sample.text) : u16{0};
    if (is_letter && wanted == 0) continue;
    const GLYPH_BITS bits = bits_of(sample);
    // The clock starts after the bits are made, so the time covers filling the result and
    // classifying it, but not preparing the sample.
    const auto start = std::chrono::steady_clock::now();
    const CSEL_RESULT result = csel_classify_message(engine, csel_fill_result(bits));
    spent += std::chrono::steady_clock::now() - start, ++asked;
    Tally& tally = tallies[static_cast<size_t>(sample.kind)];
    ++tally.all;
    tally.right += result[0].code == wanted;
    tally.among += std::ranges::find(result, wanted, &CSEL_CANDIDATE::code) != result.end();
    tally.doubted += result[0].score >= LAST_SCORE;
    tally.refused += result[0].code == CODE_REJECT;
    // Letters cut off a neighbour are in the tallies, but not in this list of confusions.
    if (sample.kind == SampleKind::letter && result[0].code != wanted)
      ++mistakes[{std::u16string(sample.text), result[0].code}];
  }
  std::printf("%s letters in unknown fonts, %.1f us each\n  %-28s %7s %9s %9s %9s %9s\n", damaged ? "Damaged" : "Clean",
              spent.count() / asked, "", "", "right", "among", "doubted", "refused");
  // A kind without samples is passed over, which also avoids dividing by 0.
  for (size_t kind = 0; kind < tallies.size(); ++kind)
    if (const Tally& t = tallies[kind]; t.all)
      std::printf("  %-28s %7d %7.2f %% %7.2f %% %7.2f %% %7.2f %%\n", KINDS[kind], t.all, 100. * t.right / t.all,
                  100. * t.among / t.all, 100. * t.doubted / t.all, 100. * t.refused / t.all);
  std::vector<std::pair<i32, std::string>> sorted;
  for (const auto& [mistake, count] : mistakes) {
    CHOICE answer;
    char_code_to_choice(mistake.second, answer);
    // Counts are negated so that an ascending sort puts the most frequent mistake first: 12 and 5
    // become -12 and -5. Equal counts are ordered by their text.
    sorted.emplace_back(-count, utf8(mistake.first) + " as " + utf8(choice_codes_string(answer)));
  }
  std::ranges::sort(sorted);
  for (size_t i = 0; i < std::min<size_t>(sorted.size(), 24); ++i)
    std::printf("%s%s %d", i ? ", " : "  ", sorted[i].second.c_str(), -sorted[i].first);
  std::puts("");
}

// Both reports ask for the same number of letters from the same choice of fonts, so they differ by
// the damage.
void judge_shapes(const TrainingJob& job) {
  judge_letters(job, false);
  judge_letters(job, true);
}

const Step fit_step{"csel", 15, "the shapes that csel compares letters with", make_shapes};
const Step judge_step{"judge-csel", 16, "how well csel reads fonts that it does not know", judge_shapes, true};

}  // namespace
}  // namespace zenk::train
