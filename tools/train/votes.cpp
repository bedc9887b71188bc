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
#include "Core/ocrclass/records/region.h"
#include "Engine/analysis/confidence.h"
#include "Engine/classifiers/pack/candidate_confidence.h"
#include "Engine/classifiers/pack/combined_candidates.h"
#include "Engine/classifiers/pack/pack_builder.h"
#include "host/base/steady_math.h"
#include "thresholds/recognition_thresholds.h"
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
  // Nor can drawn type tell how a cut is judged by amm's vote alone: its letters are all alike, and what amm confirms
  // is a whole letter. In worn typewriting it confirms pieces as well.
  constexpr std::size_t BY_AMM_ALONE = 4;
  std::copy_n(first.segmentation_tables.begin(), BY_AMM_ALONE, pack.segmentation_tables.begin());
  if (lp_write_file(pack, job.knowledge + "lpdata.bin") < 0)
    throw std::runtime_error("cannot write " + job.knowledge + "lpdata.bin");
  note_counted_answers(job, "votes");
}

// --- The votes of zlv ---

// zlv mostly errs where csel and pcc err: its vote says less than its share of right answers would. So it is weighed by
// what it adds to theirs, which differs with what pcc says.
class ZlvWeights {
 public:
  ZlvWeights() = default;  // it has none
  explicit ZlvWeights(const LP_COUNTS& counts, const DTABLE& space) {
    std::map<std::array<u32, 3>, std::array<LP_CASES, VOTES>> letters;  // by pcc, csel and amm, then by zlv
    for (const LP_COUNT& part : counts.all()) {
      constexpr i32 FIRST_LETTER = 3;  // classes before it ask for other cuts
      if (part.kind != LP_QUESTION::CONFIDENCE || part.table < FIXED_FP || part.tree < FIRST_LETTER) continue;
      letters[{digit(space, part.key, PCC), digit(space, part.key, CSEL), digit(space, part.key, AMM)}]
             [digit(space, part.key, ZLV)]
                 .add(part.count);
    }
    for (u32 pcc = 0; pcc < weights_.size(); ++pcc)
      for (u32 zlv = 1; zlv < VOTES; ++zlv) {
        // The weight with which the letters' odds without zlv give as many right answers as were counted.
        const auto surplus = [&](f64 weight) {
          f64 sum = 0;
          for (const auto& [others, votes] : letters) {
            if (others[0] != pcc) continue;
            LP_CASES asked;
            for (u32 vote = 1; vote < VOTES; ++vote) asked.add(votes[vote]);
            const f64 right = asked.right + 0.5, wrong = asked.cases - asked.right + 0.5;
            sum += votes[zlv].cases / (1 + wrong / right * steady_exp(-weight)) - votes[zlv].right;
          }
          return sum;
        };
        constexpr f64 LARGEST = 3, STEP = 0.1;
        f64& weight = weights_[pcc][zlv];
        for (weight = -LARGEST; weight < LARGEST && surplus(weight + STEP / 2) < 0;) weight += STEP;
        if (surplus(LARGEST) == surplus(-LARGEST)) weight = 0;  // never counted
        std::printf("  pcc %u, zlv %u: %+.1f\n", pcc, zlv, weight);
      }
  }

  // Makes each answer with a vote of zlv from the one without.
  void put_into(DTABLE& table) const {
    const DTABLE before = table;
    for (std::size_t tree = 0; tree < table.roots.size(); ++tree) {
      const u32 root = table.roots[tree];
      const auto visit = [&](const auto& self, u32 node, u32 key) -> void {
        const u32 dimension = table.nodes[node];
        for (u32 value = 0; value < table.sizes[dimension]; ++value) {
          u32& link = table.nodes[node + 1 + value];
          const u32 point = key + value * table.strides[dimension], zlv = digit(table, point, ZLV);
          if (!(link & DTABLE_LEAF)) {
            self(self, root + (link & DTABLE_VALUE), point);
          } else if (zlv != 0) {
            const i32 without = dtable_lookup(before, static_cast<i32>(tree), point - zlv * table.strides[ZLV]);
            link = DTABLE_LEAF | static_cast<u32>(-moved(without, weights_[digit(table, point, PCC)][zlv]));
          }
        }
      };
      visit(visit, root, 0);
    }
  }

 private:
  enum DIMENSION : u32 { CSEL, ZLV, PCC, SISITS, AMM };  // of the tables of letters that all have read
  static constexpr u32 VOTES = 4;

  static u32 digit(const DTABLE& space, u32 key, u32 dimension) {
    return key / space.strides[dimension] % space.sizes[dimension];
  }
  static i32 moved(i32 confidence, f64 weight) {
    constexpr f64 MOST = 0.9995;
    const f64 share = share_of_confidence(confidence);
    if (weight == 0 || share >= MOST) return confidence;
    const f64 odds = share / (1 - share) * steady_exp(weight);
    return confidence_of_share(std::min(odds / (1 + odds), MOST));
  }

  std::array<std::array<f64, VOTES>, 5> weights_{};  // by pcc's vote; added to the logarithm of the odds
};

// Four words for each answer of zlv behind its first one: the classes of both, how far it trails, and whether it is
// right.
std::vector<u32> later_answers(i32 number, const LP_TABLES& tables) {
  const drawn::Drawing drawing = counting_page(number);
  const PageTruth truth(drawing);
  std::vector<u32> words;
  const auto add_letter = [&](const LETTER_REC& letter) {
    const std::u16string text = truth.text_of(truth.ink_of(letter));
    const CHOICE* first = nullptr;
    for (const CHOICE* choice : letter.candidates) {
      if (text.empty() || choice->is_combined() || choice->source != CHOICE::ZLV) continue;
      if (!first) first = choice;
      const i32 own = LangPackClassOf(language_pack(), *first), later = LangPackClassOf(language_pack(), *choice);
      if (choice->R == 0 || own < 0 || later < 0) continue;
      for (const i32 word : {own, later, std::max(choice->D - first->D, 0), i32{text_of(*choice) == text}})
        words.push_back(static_cast<u32>(word));
    }
  };
  read_page(
      drawing, [&] { static_cast<LP_TABLES&>(language_pack()) = tables; },
      [&](std::span<POLY_REGN* const> blocks) {
        for (const POLY_REGN* block : blocks)
          for (const CLUMP* clump : block->clumps)
            for (const LETTER_REC* letter : clump->letters) add_letter(*letter);
      });
  return words;
}

// Leaves the rest of the pack as it is: cuts and words are counted without zlv.
void weigh_zlv(const TrainingJob& job) {
  constexpr i32 PAGES = 48;
  const i32 pages = job.quick ? PAGES / 4 : PAGES;
  LangPack pack;
  if (lp_read(pack, job.knowledge + "lpdata.bin") < 0) throw std::runtime_error("there is no language pack yet");
  const auto put = [&](const ZlvWeights& weights) {
    for (std::size_t i = FIXED_FP; i < pack.confidence_tables.size(); ++i) weights.put_into(pack.confidence_tables[i]);
  };
  put({});
  pack.prune_tables[CHOICE::ZLV].clear();
  orvel_uses_zlv.value = 1;
  const LP_TABLES before = pack;
  put(ZlvWeights(joined(in_processes(job.threads, pages, [&](i32 page) { return count_page(page, before); })),
                 before.confidence_tables[FIXED_FP]));

  const std::vector<u32> answers =
      in_processes(job.threads, pages, [&](i32 page) { return later_answers(page, before); });
  std::array<LP_PRUNE_COUNTS, 16> counts;
  for (std::size_t i = 0; i + 3 < answers.size(); i += 4) {
    LP_PRUNE_COUNT& count = counts[CHOICE::ZLV][{static_cast<u16>(answers[i]), static_cast<u16>(answers[i + 1])}];
    if (answers[i + 3])
      ++count.kept, count.spread = std::max(count.spread, static_cast<i32>(answers[i + 2]));
    else
      ++count.lost;
  }
  LP_TABLES pruned = pack;
  lp_build_prune_tables(pruned, counts);
  pack.prune_tables[CHOICE::ZLV] = std::move(pruned.prune_tables[CHOICE::ZLV]);
  if (lp_write_file(pack, job.knowledge + "lpdata.bin") < 0)
    throw std::runtime_error("cannot write " + job.knowledge + "lpdata.bin");
}

const Step step{"votes", 70, "how far votes can be trusted", make_language_pack};
const Step zlv_step{"zlv-votes", 71, "how far those of zlv can be", weigh_zlv, true};

}  // namespace
}  // namespace zenk::train
