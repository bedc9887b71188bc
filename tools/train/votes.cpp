// Makes the language pack: how sure letters, cuts and words are, by what the classifiers say of them.
//
// Drawn pages go through the whole recognition, and every question that it puts to the pack is a case: counted are just
// the letters, halves of letters and readings on which the engine will ask again. What it asks hangs on the answers, so
// there are two rounds, the second one with the pack of the first.
#include <algorithm>
#include <bit>
#include <cstdio>
#include <map>
#include <optional>
#include <stdexcept>

#include "Core/ocrclass/letters/letter_operations.h"
#include "Core/ocrclass/records/clump.h"
#include "Engine/analysis/confidence.h"
#include "Engine/classifiers/pack/combined_candidates.h"
#include "Engine/classifiers/pack/pack_builder.h"
#include "tools/train/counted_answers.h"
#include "tools/train/counting_pages.h"
#include "tools/train/page_truth.h"
#include "tools/train/step.h"

namespace zenk::train {
namespace {

std::u16string text_of(const CHOICE& choice) { return choice_codes_string(choice); }

// Whether "sure" would have been the right answer.
class Judge {
 public:
  explicit Judge(const PageTruth& truth) : truth_(truth) {}

  // Nothing for a question that has no right answer: whether a piece of a letter is one is asked of the segmentation
  // tables, and would count twice if it made the confidences smaller, too.
  std::optional<bool> is_right(const LP_QUESTION& question) {
    switch (question.kind) {
      case LP_QUESTION::CONFIDENCE:
      case LP_QUESTION::I_OR_1:
        return says_the_truth(question);
      case LP_QUESTION::SEGMENTATION:
        if (question.table == 4 || question.table == 5) return says_the_truth(question);
        return question.table % 2 == 0 ? is_one_piece(*question.letter) : ends_there(*question.letter);
      case LP_QUESTION::WORD:
        break;
    }
    const PageTruth::Ink ink = truth_.ink_of(*question.reading);
    constexpr i32 GROUPS = 4, JUNK = 3;
    return question.table % GROUPS == JUNK ? !ink.letters.empty() : truth_.text_of(ink) == question.reading->text;
  }

 private:
  std::optional<bool> says_the_truth(const LP_QUESTION& question) {
    const std::u16string text = truth_.text_of(ink_of(*question.letter));
    if (text.empty()) return std::nullopt;
    return text == text_of(*question.choice);
  }
  // A pair of letters may stay one when pcc reads both.
  bool is_one_piece(const LETTER_REC& letter) {
    const std::u16string text = truth_.text_of(ink_of(letter));
    if (text.size() < 2) return !text.empty();
    const CHOICE* pcc = lp_find_source_candidate(letter.candidates, CHOICE::PCC);
    return pcc && text_of(*pcc) == text;
  }
  bool ends_there(const LETTER_REC& letter) {
    const LETTER_REC* next = letter.end_clump ? letter_first_main(letter.end_clump->letters) : nullptr;
    if (!next) return true;
    const PageTruth::Ink own = ink_of(letter), other = ink_of(*next);
    return std::ranges::find_first_of(own.letters, other.letters) == own.letters.end();
  }

  // Most letters are asked about many times.
  PageTruth::Ink ink_of(const LETTER_REC& letter) {
    Known& known = known_[&letter];
    if (known.box != letter.box || known.length != letter.outline_length)
      known = {letter.box, letter.outline_length, truth_.ink_of(letter)};
    return known.ink;
  }

  struct Known {
    I2BOX box;
    i16 length = -1;
    PageTruth::Ink ink;
  };
  const PageTruth& truth_;
  std::map<const LETTER_REC*, Known> known_;
};

std::vector<u32> count_page(i32 number, const LP_TABLES& tables) {
  const drawn::Drawing drawing = counting_page(number);
  const PageTruth truth(drawing);
  Judge judge(truth);
  LP_COUNTS counts;
  const auto listen = [&] {
    LangPack& pack = language_pack();
    static_cast<LP_TABLES&>(pack) = tables;
    pack.observer = [&](const LP_QUESTION& question) {
      if (const std::optional<bool> right = judge.is_right(question)) counts.count(question, *right);
    };
  };
  read_page(drawing, listen, [](std::span<POLY_REGN* const>) { language_pack().observer = nullptr; });
  std::vector<u32> words;
  for (const LP_COUNT& part : counts.all())
    for (const u32 word : std::bit_cast<std::array<u32, sizeof(LP_COUNT) / sizeof(u32)>>(part)) words.push_back(word);
  return words;
}

LP_COUNTS joined(std::span<const u32> words) {
  constexpr std::size_t LENGTH = sizeof(LP_COUNT) / sizeof(u32);
  LP_COUNTS counts;
  for (; words.size() >= LENGTH; words = words.subspan(LENGTH)) {
    std::array<u32, LENGTH> record;
    std::ranges::copy(words.first(LENGTH), record.begin());
    counts.add(std::bit_cast<LP_COUNT>(record));
  }
  return counts;
}

// How often letters near some confidences were right: the one picture that shows nearly every mistake in a pack.
void show_calibration(const LP_COUNTS& counts, const LP_TABLES& tables) {
  constexpr f64 LIMITS[] = {0, 0.2, 0.4, 0.6, 0.8, 0.9, 0.97, 0.99, 0.998, 1.01};
  struct Bucket {
    LP_CASES cases;
    f64 said = 0;
  };
  std::array<Bucket, std::size(LIMITS) - 1> buckets;
  for (const LP_COUNT& part : counts.all()) {
    if (part.kind != LP_QUESTION::CONFIDENCE) continue;
    const i32 score = dtable_lookup(lp_table(tables, part.kind, part.table), part.tree, part.key);
    const f64 said = share_of_confidence(score);
    Bucket& bucket = buckets[static_cast<std::size_t>(std::ranges::upper_bound(LIMITS, said) - LIMITS) - 1];
    bucket.cases.add(part.count);
    bucket.said += said * part.count.cases;
  }
  for (const Bucket& bucket : buckets)
    if (bucket.cases.cases > 0)
      std::printf("  said %.4f, right %.4f of %u\n", bucket.said / bucket.cases.cases,
                  static_cast<f64>(bucket.cases.right) / bucket.cases.cases, bucket.cases.cases);
}

// Where classifiers cannot tell O from 0, the drawn text would decide by how many figures it happens to have. Both are
// equally sure instead, and what stands around them decides.
void take_zero_and_O_for_equals(LP_TABLES& pack) {
  const i32 zero = pack.classes.find(std::array<u16, 1>{'0'}), capital = pack.classes.find(std::array<u16, 1>{'O'});
  for (DTABLE& table : pack.confidence_tables) {
    const auto has_root = [&](i32 number) { return number >= 0 && number < table.default_tree; };
    const std::size_t common = static_cast<std::size_t>(has_root(capital) ? capital : table.default_tree);
    const u32 root = has_root(zero) ? table.roots[common] : table.roots.back();
    for (const i32 number : {zero, capital})
      if (has_root(number)) table.roots[number] = root;
  }
}

void make_language_pack(const TrainingJob& job) {
  constexpr i32 PAGES = 48, ROUNDS = 2;
  LangPack pack;
  lp_read(pack, "");
  for (i32 round = 0; round < ROUNDS; ++round) {
    const LP_TABLES before = pack;
    const LP_COUNTS counts = joined(
        in_processes(job.threads, job.quick ? PAGES / 4 : PAGES, [&](i32 page) { return count_page(page, before); }));
    show_calibration(counts, before);
    counts.build_tables(pack);
    take_zero_and_O_for_equals(pack);
  }
  // Letters of old print and worn type are misread far more often than drawn ones. Real pages read best with the
  // confidences that the first pack gives letters; what was counted for cuts and words holds there, too.
  LangPack first;
  lp_read(first, "");
  pack.confidence_tables = first.confidence_tables;
  pack.i1_tables = first.i1_tables;
  // Nor can drawn type tell how a cut is judged by amm's vote alone: its letters are all alike, and what amm confirms is
  // a whole letter. In worn typewriting it confirms pieces as well.
  constexpr std::size_t BY_AMM_ALONE = 4;
  std::copy_n(first.segmentation_tables.begin(), BY_AMM_ALONE, pack.segmentation_tables.begin());
  if (lp_write_file(pack, job.knowledge + "lpdata.bin") < 0)
    throw std::runtime_error("cannot write " + job.knowledge + "lpdata.bin");
  note_counted_answers(job, "votes");
}

const Step step{"votes", 70, "how far votes can be trusted", make_language_pack};

}  // namespace
}  // namespace zenk::train
