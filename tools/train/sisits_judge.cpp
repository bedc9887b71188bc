// Step `judge-sisits`: how well each rule set of the classifier by shape rules knows its characters, in faces that
// nothing was fitted on.
//
// A rule set may be wrong in two ways: it refuses its own letters, and then the tests that do it most are listed, or it
// takes others. Each is judged alone, whatever the order in which a page asks them, on the letter as it is and then on
// its altered forms.
#include <algorithm>
#include <chrono>
#include <cstdio>
#include <map>

#include "drawn/crew.h"
#include "host/base/strings.h"
#include "tools/train/sisits_samples.h"
#include "tools/train/step.h"

namespace zenk::train {
namespace {

using drawn::LetterSample;
using drawn::LetterSamples;
using drawn::SampleKind;

// Counts for one rule set. `own_taken` includes the letters taken only in an altered form, so
// `taken_at_once` is never above it. `mistakes` holds the texts of wrongly taken single letters;
// pairs are only counted.
struct Tally {
  i32 own = 0, taken_at_once = 0, own_taken = 0, others = 0, others_taken = 0, pairs = 0, pairs_taken = 0;
  std::map<std::pair<std::string, u32>, i32> refusals;  // of own letters, by file and line
  std::map<std::u16string, i32> mistakes;

  // Adds the counts of another part, so that threads can count apart and be joined at the end.
  void add(const Tally& more) {
    own += more.own, taken_at_once += more.taken_at_once, own_taken += more.own_taken;
    others += more.others, others_taken += more.others_taken, pairs += more.pairs, pairs_taken += more.pairs_taken;
    for (const auto& [test, count] : more.refusals) refusals[test] += count;
    for (const auto& [text, count] : more.mistakes) mistakes[text] += count;
  }
};
using Tallies = std::array<Tally, CHARACTER_CLASSES>;

// Asks every rule set about one sample and books the answer as a pair, another's letter or its
// own. For pairs `own` is not looked at.
void judge_letter(const LetterSample& sample, const std::vector<size_t>& own, Tallies& tallies) {
  GLYPH_VIEWS glyph;
  if (!glyph_from_bitmap(glyph, picture_of(sample))) return;
  std::vector<GLYPH_VIEWS> altered;
  // The altered forms are made once and kept, since all rule sets are asked about the same ones.
  const auto keep = [&](const GLYPH_VIEWS& form) { return altered.push_back(form), false; };
  try_altered_glyphs(glyph, {}, keep);
  for (size_t k = 0; k < CHARACTER_CLASSES; ++k) {
    Tally& tally = tallies[k];
    const VERIFIER verify = character_classes[k].verify;
    const VERDICT verdict = verify(glyph);
    i32 answer = verdict.answer;
    // Altered forms are tried only after a refusal, and only until one is taken.
    for (size_t i = 0; i < altered.size() && !answer; ++i) answer = verify(altered[i]).answer;
    const bool is_taken = answer != 0;
    // Two letters in one picture are no single character, so whatever takes them is counted
    // against the rule set.
    if (sample.kind != SampleKind::letter) {
      ++tally.pairs, tally.pairs_taken += is_taken;
    } else if (std::ranges::find(own, k) == own.end()) {
      // A group may well hold letters of other classes.
      const bool is_wrong = is_taken && std::ranges::count(texts_of_sisits(answer), plain_text(sample.text)) == 0;
      ++tally.others, tally.others_taken += is_wrong;
      if (is_wrong) ++tally.mistakes[std::u16string(sample.text)];
    } else {
      // The verdict is still that on the unaltered glyph, so a refusal is booked at the test that
      // stopped the letter as it is, and only if its altered forms were refused as well.
      ++tally.own, tally.taken_at_once += verdict.answer != 0, tally.own_taken += is_taken;
      if (!is_taken) ++tally.refusals[{verdict.refused_at.file_name(), verdict.refused_at.line()}];
    }
  }
}

// Prints up to eight entries, the most frequent first.
template <class COUNTS, class NAME>
void print_most(const char* title, const COUNTS& counts, i32 all, NAME name) {
  std::vector<std::pair<i32, std::string>> sorted;
  // Counts are negated so that plain sorting puts the largest first, with ties in order of name;
  // the factor -100 turns them back for printing.
  for (const auto& [key, count] : counts) sorted.emplace_back(-count, name(key));
  std::ranges::sort(sorted);
  std::printf("%s", title);
  for (size_t i = 0; i < std::min<size_t>(8, sorted.size()); ++i)
    std::printf(" %s %.1f%%", sorted[i].second.c_str(), -100. * sorted[i].first / std::max(all, 1));
  std::puts("");
}

void print(const Tallies& tallies) {
  const auto percent = [](i32 part, i32 all) { return 100. * part / std::max(all, 1); };
  std::puts("               own  at once    taken   others taken   pairs taken");
  for (size_t k = 0; k < CHARACTER_CLASSES; ++k) {
    const Tally& tally = tallies[k];
    std::u16string name;
    // The name of a line is made of all the texts that the codes of the class can give.
    for (const char code : codes_of_class(k))
      for (const std::u16string& text : texts_of_sisits(static_cast<u8>(code))) name += text;
    std::printf("  %-8s %7d %7.1f%% %7.1f%% %13.2f%% %12.1f%%\n", utf8(name).c_str(), tally.own,
                percent(tally.taken_at_once, tally.own), percent(tally.own_taken, tally.own),
                percent(tally.others_taken, tally.others), percent(tally.pairs_taken, tally.pairs));
    print_most("      refused at", tally.refusals, tally.own, [](const auto& test) {
      // Cuts off the folders. Without a slash `rfind` gives npos, and adding 1 wraps to 0, so the
      // whole name stays.
      return test.first.substr(test.first.rfind('/') + 1) + ":" + std::to_string(test.second);
    });
    // Measured against all single letters that it took, own and others: 90 own and 10 others make
    // the mistakes add up to 10%.
    print_most("      of all that it took, others:", tally.mistakes, tally.own_taken + tally.others_taken,
               [](const std::u16string& text) { return utf8(text); });
  }
}

// All rule sets together, in their order. A group is right when the letter is one of its characters. The rules of ı are
// never asked for, and it looks like other letters.
void print_whole(const LetterSamples& samples, const OwnClasses& classes, f32 least_x_height, i32 threads) {
  constexpr size_t TOGETHER = 1000;
  struct Count {
    i32 all = 0, right = 0, wrong = 0;
    f64 microseconds = 0;
  };
  std::vector<Count> parts((samples.size() + TOGETHER - 1) / TOGETHER);
  drawn::Crew(threads).run(static_cast<i32>(parts.size()), [&](i32 item) {
    // Each item has a count of its own, so no lock is needed.
    Count& count = parts[static_cast<size_t>(item)];
    const size_t first = static_cast<size_t>(item) * TOGETHER;
    // The clock runs over the whole item, with looking up the classes and comparing the texts.
    // Added up over the items, this is working time, not the time that passes.
    const auto start = std::chrono::steady_clock::now();
    for (size_t i = first; i < std::min(first + TOGETHER, samples.size()); ++i) {
      const LetterSample sample = samples[i];
      if (sample.kind != SampleKind::letter || sample.x_height < least_x_height) continue;
      if (classes.of(sample).empty() || sample.text == u"ı") continue;
      const i32 code = sisits_classify(picture_of(sample)).code;
      const bool is_right = std::ranges::count(texts_of_sisits(code), plain_text(sample.text)) > 0;
      // Code 0 means no answer and is counted as neither right nor wrong, so the two shares may
      // add up to less than 100%.
      ++count.all, count.right += code && is_right, count.wrong += code && !is_right;
    }
    count.microseconds = std::chrono::duration<f64, std::micro>(std::chrono::steady_clock::now() - start).count();
  });
  Count sum;
  for (const Count& part : parts)
    sum.all += part.all, sum.right += part.right, sum.wrong += part.wrong, sum.microseconds += part.microseconds;
  // Held as f64, so that the divisions below are not whole ones, and at least 1 for the case that
  // nothing was judged.
  const f64 all = std::max(sum.all, 1);
  std::printf("  together: %.1f%% right, %.1f%% wrong, %.1f microseconds a letter\n", 100 * sum.right / all,
              100 * sum.wrong / all, sum.microseconds / all);
}

void judge_order(const char* title, drawn::LetterOrder order, f32 least_x_height) {
  constexpr size_t TOGETHER = 1000;
  // Set before anything is drawn and passed on to `OwnClasses`, so that the votes on `a` and `g`
  // come from the same set of fonts as the samples.
  order.use = drawn::FontUse::judge;
  const LetterSamples samples = drawn::draw_letters(order);
  const OwnClasses classes(order.use, order.threads);
  std::vector<Tallies> parts((samples.size() + TOGETHER - 1) / TOGETHER);
  drawn::Crew(order.threads).run(static_cast<i32>(parts.size()), [&](i32 item) {
    const size_t first = static_cast<size_t>(item) * TOGETHER;
    for (size_t i = first; i < std::min(first + TOGETHER, samples.size()); ++i) {
      const LetterSample sample = samples[i];
      const bool is_pair = sample.kind == SampleKind::touching || sample.kind == SampleKind::apart;
      // Only single letters and pairs are judged; other kinds of samples and letters below the
      // least x-height are left out.
      if (sample.x_height < least_x_height || (!is_pair && sample.kind != SampleKind::letter)) continue;
      const std::vector<size_t> own = classes.of(sample);
      // A single letter that no class has is skipped, since it would count as another's letter for
      // every rule set. A pair needs no class of its own.
      if (is_pair || !own.empty()) judge_letter(sample, own, parts[static_cast<size_t>(item)]);
    }
  });
  Tallies all;
  for (const Tallies& part : parts)
    for (size_t k = 0; k < CHARACTER_CLASSES; ++k) all[k].add(part[k]);
  // Printed after all items are joined: first each rule set alone, then all of them together on
  // the same samples.
  std::puts(title);
  print(all);
  print_whole(samples, classes, least_x_height, order.threads);
}

void judge(const TrainingJob& job) {
  constexpr f32 LARGE = 15;  // x-height
  // A quick job draws a fifth of the samples for each of the three reports.
  const size_t count = job.quick ? 60'000 : 300'000;
  judge_order("undamaged, x-height from 15", {.count = count, .damaged = false, .threads = job.threads}, LARGE);
  judge_order("clean type, scanned, x-height from 15",
              {.count = count, .variety = drawn::Variety::plain, .worn = 0, .threads = job.threads}, LARGE);
  // A least x-height of 0 keeps the small letters in.
  judge_order("damaged, all sizes", {.count = count, .threads = job.threads}, 0);
}

const Step step{"judge-sisits", 22, "how well the shape rules know their characters", judge, true};

}  // namespace
}  // namespace zenk::train
