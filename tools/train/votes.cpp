// Makes the language pack: how sure letters are by what the classifiers say of them, and in a step of its own how sure
// cuts and words are.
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
#include "tools/train/seen_truth.h"
#include "tools/train/step.h"

namespace zenk::train {
namespace {

constexpr i32 FIRST_LETTER = 3;  // classes before it ask for other cuts

std::u16string text_of(const CHOICE& choice) { return with_plain_quotes(choice_codes_string(choice)); }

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
    return question.table % GROUPS == JUNK ? !ink.letters.empty()
                                           : truth_.text_of(ink) == with_plain_quotes(question.reading->text);
  }

 private:
  std::optional<bool> says_the_truth(const LP_QUESTION& question) {
    const std::u16string text = truth_.text_of(ink_of(*question.letter));
    if (text.empty()) return std::nullopt;
    if (text == text_of(*question.choice)) return true;
    return as_sure_as_truth(question, text) ? std::nullopt : std::optional(false);
  }
  // Whether the same classifiers have named the true character just as loudly: which of the two it is, words decide.
  static bool as_sure_as_truth(const LP_QUESTION& question, const std::u16string& truth) {
    const int votes = lp_agreement_code(*question.choice, *question.letter);
    for (const CHOICE* choice : question.letter->candidates)
      if (text_of(*choice) == truth && lp_agreement_code(*choice, *question.letter) == votes) return true;
    return false;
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

// --- The votes of zlv ---

// zlv mostly errs where csel and pcc err: its vote says less than its share of right answers would. So it is weighed by
// what it adds to theirs, which differs with what pcc says.
class ZlvWeights {
 public:
  ZlvWeights() = default;  // it has none
  // Until they are counted, its votes weigh the same whatever pcc says.
  static ZlvWeights uncounted() {
    ZlvWeights result;
    result.weights_.fill({0, 2, -1, -1.5});
    return result;
  }
  explicit ZlvWeights(const LP_COUNTS& counts, const DTABLE& space) {
    std::map<std::array<u32, 3>, std::array<LP_CASES, VOTES>> letters;  // by pcc, csel and amm, then by zlv
    for (const LP_COUNT& part : counts.all()) {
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

  // Lets each tree ask for the vote of zlv first: where it was silent while pages were counted, none has.
  static DTABLE with_its_vote(const DTABLE& table) {
    DTABLE result;
    dtable_init(result, table.sizes, table.parameter);
    std::map<u32, u32> moved;  // roots
    for (const u32 root : table.roots) {
      if (moved.contains(root)) continue;
      std::vector<u32> words(1 + VOTES);
      words[0] = ZLV;
      for (u32 vote = 0; vote < VOTES; ++vote) {
        const u32 link = copy_node(table, root, root, words);
        words[1 + vote] = link;
      }
      moved[root] = result.roots[dtable_add_tree(result, words)];
    }
    result.roots = table.roots;
    for (u32& root : result.roots) root = moved[root];
    result.tree_count = table.tree_count, result.default_tree = table.default_tree;
    return result;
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

  // Adds the node and all below it to the words of another tree. Where it begins there.
  static u32 copy_node(const DTABLE& table, u32 root, u32 from, std::vector<u32>& words) {
    const std::size_t node = words.size(), size = table.sizes[table.nodes[from]];
    const auto begin = table.nodes.begin() + from;
    words.insert(words.end(), begin, begin + 1 + static_cast<std::ptrdiff_t>(size));
    for (std::size_t i = 1; i <= size; ++i)
      if (!(words[node + i] & DTABLE_LEAF)) {
        const u32 link = copy_node(table, root, root + words[node + i], words);
        words[node + i] = link;
      }
    return static_cast<u32>(node);
  }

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

// --- Steps ---

LangPack pack_so_far(const TrainingJob& job) {
  LangPack pack;
  if (lp_read(pack, job.knowledge + "lpdata.bin") < 0) lp_read(pack, "");
  return pack;
}

void write_pack(const LangPack& pack, const TrainingJob& job) {
  if (lp_write_file(pack, job.knowledge + "lpdata.bin") < 0)
    throw std::runtime_error("cannot write " + job.knowledge + "lpdata.bin");
}

// The questions of these kinds. Characters count as one: the share of each would say how often it is written, and that
// the words know better.
LP_COUNTS counts_of(std::initializer_list<LP_QUESTION::KIND> kinds, std::span<const u32> words) {
  constexpr i32 ANY_CLASS = -1;
  LP_COUNTS chosen;
  for (LP_COUNT part : joined(words).all()) {
    if (std::ranges::find(kinds, part.kind) == kinds.end()) continue;
    if (part.kind == LP_QUESTION::CONFIDENCE && part.tree >= FIRST_LETTER) part.tree = ANY_CLASS;
    chosen.add(part);
  }
  return chosen;
}

// Replaces the tables of these kinds.
void count_tables(const TrainingJob& job, LP_TABLES& pack, std::initializer_list<LP_QUESTION::KIND> kinds) {
  constexpr std::array<i32, 2> PAGES = {32, 100};  // the first round only tells what will be asked
  for (const i32 pages : PAGES) {
    const LP_TABLES before = pack;
    const LP_COUNTS counts = counts_of(kinds, in_processes(job.threads, job.quick ? pages / 4 : pages,
                                                           [&](i32 page) { return count_page(page, before); }));
    show_calibration(counts, before);
    counts.build_tables(pack);
  }
}

void count_letters(const TrainingJob& job) {
  LangPack pack = pack_so_far(job), first;
  lp_read(first, "");
  pack.confidence_tables = first.confidence_tables;
  count_tables(job, pack, {LP_QUESTION::CONFIDENCE});
  for (std::size_t i = FIXED_FP; i < pack.confidence_tables.size(); ++i) {
    pack.confidence_tables[i] = ZlvWeights::with_its_vote(pack.confidence_tables[i]);
    ZlvWeights::uncounted().put_into(pack.confidence_tables[i]);
  }
  write_pack(pack, job);
  note_counted_answers(job, "votes");
}

// Counts are not always an improvement here: real pages have other words, and other places to cut, than drawn ones. So
// this runs only when it is asked for, and wants a look at how they read afterwards.
void count_readings(const TrainingJob& job) {
  LangPack pack = pack_so_far(job), first;
  lp_read(first, "");
  pack.segmentation_tables = first.segmentation_tables;
  pack.word_tables = first.word_tables;
  count_tables(job, pack, {LP_QUESTION::SEGMENTATION, LP_QUESTION::WORD});
  // Drawn type cannot tell how a cut is judged by amm's vote alone: its letters are all alike, and what amm confirms is
  // a whole letter. In worn typewriting it confirms pieces as well.
  constexpr std::size_t BY_AMM_ALONE = 4;
  std::copy_n(first.segmentation_tables.begin(), BY_AMM_ALONE, pack.segmentation_tables.begin());
  write_pack(pack, job);
}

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
      if (choice->rank == 0 || own < 0 || later < 0) continue;
      for (const i32 word : {own, later, std::max(choice->score - first->score, 0), i32{text_of(*choice) == text}})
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
  write_pack(pack, job);
}

const Step step{"votes", 70, "how far votes on letters can be trusted", count_letters};
const Step readings_step{"readings", 69, "how far cuts and words can be", count_readings, true};
const Step zlv_step{"zlv-votes", 71, "how far those of zlv can be", weigh_zlv, true};

}  // namespace
}  // namespace zenk::train
