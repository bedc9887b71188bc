// Step `sisits-limits`: limits behind the first tests of characters that these do not tell from all others.
//
// For each character, again and again, the limit is taken that throws out most of the other letters still there for the
// fewest of its own, until none is left or the share of its own that may be lost is spent.
#include <algorithm>
#include <cmath>

#include "Engine/classifiers/sisits/letters/fitted_limits.h"
#include "drawn/crew.h"
#include "host/base/strings.h"
#include "tools/train/sisits_samples.h"
#include "tools/train/step.h"

namespace zenk::train {
namespace {

using drawn::LetterSample;
using drawn::LetterSamples;
using drawn::SampleKind;

// A character's place here is its bit in Letter and its index in `found`, so "b" is 1u << 3; the
// u32 masks leave room for 32 characters.
constexpr std::string_view CHARACTERS = "pfybw\x9Cvkqz2u";

struct Column {  // a measure of all letters
  VIEW view;
  u8 measure;
};
// Looked up by the number of the view and written into the generated source under `using enum
// VIEW`, so order and spelling must both follow the enumerators.
constexpr const char* VIEW_NAMES[] = {"LEFT", "RIGHT", "TOP", "BOTTOM", "ROWS", "COLUMNS", "LETTER"};

// The order of pushing here is the order of Letter::values, and Found::column is an index into it.
std::vector<Column> all_columns() {
  using enum VIEW;
  std::vector<Column> columns;
  for (u8 k = 0; k < LETTER_MEASURES.size(); ++k) {
    const auto kind = LETTER_MEASURES[k].kind;
    if (kind == LETTER_MEASURE::OF_SIDE)
      for (const VIEW view : {LEFT, RIGHT, TOP, BOTTOM}) columns.push_back({view, k});
    else if (kind == LETTER_MEASURE::OF_STROKES)
      for (const VIEW view : {ROWS, COLUMNS}) columns.push_back({view, k});
    else
      columns.push_back({LETTER, k});
  }
  return columns;
}

struct Letter {
  std::vector<i16> values;  // by column; empty when all first tests refuse it
  u32 passed = 0, own = 0;  // bits of CHARACTERS
};

// Samples are measured in blocks by the crew. Each item writes only the slots of its own samples,
// so no lock is needed and the order of the result does not depend on the threads.
std::vector<Letter> measure_letters(const drawn::LetterOrder& order, const OwnClasses& classes,
                                    const std::vector<Column>& columns) {
  constexpr size_t TOGETHER = 1000;
  const LetterSamples samples = drawn::draw_letters(order);
  std::vector<Letter> letters(samples.size());
  drawn::Crew(order.threads).run(static_cast<i32>((samples.size() + TOGETHER - 1) / TOGETHER), [&](i32 item) {
    const size_t first = static_cast<size_t>(item) * TOGETHER;
    for (size_t i = first; i < std::min(first + TOGETHER, samples.size()); ++i) {
      const LetterSample sample = samples[i];
      const bool is_letter = sample.kind == SampleKind::letter, is_more = sample.kind == SampleKind::touching ||
                                                                          sample.kind == SampleKind::apart ||
                                                                          sample.kind == SampleKind::overcut;
      // Touching, apart and overcut samples keep `own` empty and serve only as counterexamples. A
      // whole letter without a class is skipped, since it could be counted on neither side.
      const std::vector<size_t> own = is_letter ? classes.of(sample) : std::vector<size_t>();
      GLYPH_VIEWS glyph;
      if ((!is_more && own.empty()) || !glyph_from_bitmap(glyph, picture_of(sample))) continue;
      Letter& letter = letters[i];
      for (size_t c = 0; c < CHARACTERS.size(); ++c) {
        const auto number = static_cast<size_t>(sisits_code_class(CHARACTERS[c]));
        const VERDICT verdict = character_classes[number].verify(glyph);
        // Letters that were refused by limits still count as passed; otherwise a new fit would see
        // only what the limits already built in let through.
        if (verdict.answer || was_refused_by_limits(verdict)) letter.passed |= 1u << c;
        if (std::ranges::count(own, number)) letter.own |= 1u << c;
      }
      if (!letter.passed) continue;
      for (const auto& [view, measure] : columns)
        letter.values.push_back(
            static_cast<i16>(std::clamp<i32>(LETTER_MEASURES[measure].value(glyph, view), LOWEST, HIGHEST)));
    }
  });
  // Skipped slots still have no values, and fit_limits indexes values by column, so they have to
  // go.
  std::erase_if(letters, [](const Letter& letter) { return letter.values.empty(); });
  return letters;
}

struct Found {
  size_t column = 0;
  i16 least = LOWEST, most = HIGHEST;
};

// Each round tries both ends of each column at several tails, keeps the one limit of greatest
// worth and drops the letters outside it from both lists, so that the next round judges only what
// is left. The shared letters are only read, which lets several characters be fitted at once.
std::vector<Found> fit_limits(const std::vector<Letter>& letters, u32 character, size_t columns) {
  constexpr f64 MAY_BE_LOST = 0.08, PRICE = 0.004, LEAST_GAIN = 0.01;  // shares
  constexpr f64 TAILS[] = {0, 0.001, 0.003, 0.01, 0.03};
  constexpr size_t LEAST_LETTERS = 500, MOST_LIMITS = 60;
  std::vector<const Letter*> own, others;
  for (const Letter& letter : letters)
    if (letter.passed & character) (letter.own & character ? own : others).push_back(&letter);
  std::vector<Found> limits;
  if (own.size() < LEAST_LETTERS) return limits;
  const f64 all = static_cast<f64>(own.size());
  // A share of the starting number, not of the shrinking one. As it stays within MAY_BE_LOST,
  // `own` never runs empty and the lookups in `values` hold.
  f64 lost = 0;
  std::vector<i16> values;
  while (!others.empty() && limits.size() < MOST_LIMITS) {
    Found best;
    f64 best_worth = 0, best_loss = 0;
    for (size_t column = 0; column < columns; ++column) {
      values.clear();
      for (const Letter* letter : own) values.push_back(letter->values[column]);
      std::ranges::sort(values);
      // Other faces are a little different.
      const i32 margin = std::max(2, (values[values.size() * 98 / 100] - values[values.size() * 2 / 100]) / 10);
      for (const f64 tail : TAILS) {
        const size_t cut = static_cast<size_t>(tail * static_cast<f64>(own.size()));
        // With 800 letters a tail of 0.001 cuts none, which would only repeat tail 0.
        if (cut == 0 && tail > 0) continue;
        // The margin moves both limits outward. If the values at 2% and 98% are 100 and 160, it is
        // 6.
        const i16 low = static_cast<i16>(values[cut] - margin);
        const i16 high = static_cast<i16>(values[values.size() - 1 - cut] + margin);
        size_t below = 0, above = 0;
        for (const Letter* letter : others) below += letter->values[column]<low, above += letter->values[column]> high;
        const auto consider = [&](const Found& limit, size_t thrown_out, std::ptrdiff_t own_lost) {
          const f64 loss = static_cast<f64>(own_lost) / all;
          const f64 gain = static_cast<f64>(thrown_out) / static_cast<f64>(others.size());
          // Half of the others for no loss is worth 0.693 / 0.004 = 173; nine tenths for a loss of
          // 0.01 only 2.303 / 0.014 = 164. PRICE keeps the divisor above zero, and the cap at
          // 0.9999 keeps the logarithm finite when all others go.
          const f64 worth = -std::log(1 - std::min(gain, 0.9999)) / (PRICE + loss);
          if (lost + loss <= MAY_BE_LOST && gain > LEAST_GAIN && worth > best_worth)
            best = limit, best_worth = worth, best_loss = loss;
        };
        // As the values are sorted, the bounds count the character's own letters strictly outside;
        // because of the margin these can be fewer than `cut`.
        consider({column, low, HIGHEST}, below, std::ranges::lower_bound(values, low) - values.begin());
        consider({column, LOWEST, high}, above, values.end() - std::ranges::upper_bound(values, high));
      }
    }
    if (best_worth == 0) break;
    lost += best_loss;
    limits.push_back(best);
    const auto is_out = [&](const Letter* letter) {
      return is_outside(letter->values[best.column], best.least, best.most);
    };
    std::erase_if(own, is_out), std::erase_if(others, is_out);
  }
  // Both limits of a measure are one line, where the first of them stood.
  std::vector<Found> joined;
  // The narrower limit wins on each side: up to 200 and from 40 become 40 to 200.
  for (const Found& limit : limits) {
    const auto same = std::ranges::find(joined, limit.column, &Found::column);
    if (same == joined.end())
      joined.push_back(limit);
    else
      same->least = std::max(same->least, limit.least), same->most = std::min(same->most, limit.most);
  }
  return joined;
}

void make_limits(const TrainingJob& job) {
  const size_t count = job.quick ? 150'000 : 900'000;
  const std::vector<Column> columns = all_columns();
  const OwnClasses classes(drawn::FontUse::train, job.threads);
  std::vector<Letter> letters =
      measure_letters({.count = count, .least_ink = 0.5, .threads = job.threads}, classes, columns);
  // A smaller batch of undamaged letters with another seed joins the first, so that the limits are
  // fitted to clean shapes as well.
  for (Letter& letter :
       measure_letters({.count = count / 3, .damaged = false, .seed = 2, .threads = job.threads}, classes, columns))
    letters.push_back(std::move(letter));
  show_progress("%zu letters pass the first tests of some character", letters.size());

  std::vector<std::vector<Found>> found(CHARACTERS.size());
  // Each item fills only its own slot, and its shift must be the one that measure_letters used for
  // the same character.
  drawn::Crew(job.threads).run(static_cast<i32>(found.size()), [&](i32 c) {
    found[static_cast<size_t>(c)] = fit_limits(letters, 1u << c, columns.size());
  });

  std::string text =
      "// Written by `train sisits-limits`: from where a letter is looked at, what is measured, and from and to which\n"
      "// value the character's letters have it.\n"
      "#include \"Engine/classifiers/sisits/letters/fitted_limits.h\"\n\n"
      "namespace zenk {\nnamespace {\n\nusing enum VIEW;\n\n// clang-format off\n";
  std::string cases;
  for (size_t c = 0; c < found.size(); ++c) {
    char code[8];
    // Without the cast to u8 a signed char would be widened as a negative number, and "\x9C" would
    // not come out as two digits.
    std::snprintf(code, sizeof code, "%02X", static_cast<u8>(CHARACTERS[c]));
    const std::string name = std::string("OF_") + code;
    const std::u16string character = texts_of_sisits(static_cast<u8>(CHARACTERS[c]))[0];
    // A character without limits gets neither a table nor a case, so the generated function
    // returns an empty span for it.
    if (found[c].empty()) continue;
    text += "constexpr LIMIT " + name + "[] = {  // " + utf8(character) + "\n";
    for (const auto& [column, least, most] : found[c])
      text += "    {" + std::string(VIEW_NAMES[static_cast<size_t>(columns[column].view)]) + ", \"" +
              std::string(LETTER_MEASURES[columns[column].measure].name) + "\", " +
              (least == LOWEST ? "LOWEST" : std::to_string(least)) + ", " +
              (most == HIGHEST ? "HIGHEST" : std::to_string(most)) + "},\n";
    text += "};\n\n";
    cases += "    case '\\x" + std::string(code) + "':\n      return " + name + ";\n";
  }
  text +=
      "// clang-format on\n\n}  // namespace\n\nstd::span<const LIMIT> fitted_limits(char character) {\n"
      "  switch (character) {\n" +
      cases + "    default:\n      return {};\n  }\n}\n\n}  // namespace zenk\n";
  job.write("../Engine/classifiers/sisits/letters/fitted_limits.cpp",
            {reinterpret_cast<const u8*>(text.data()), text.size()});
}

const Step step{"sisits-limits", 61, "limits of the shape rules (a source: build again)", make_limits};

}  // namespace
}  // namespace zenk::train
