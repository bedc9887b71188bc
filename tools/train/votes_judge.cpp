// Step `judge-votes`: whether confidences mean what they say, on pages in families that nothing was counted on.
//
// Of the letters whose best answer has a confidence near 0.90, some 90 in 100 should be right.
#include <algorithm>
#include <array>
#include <cstdio>

#include "Core/ocrclass/records/candidate.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/region.h"
#include "Engine/analysis/confidence.h"
#include "tools/train/counting_pages.h"
#include "tools/train/seen_truth.h"
#include "tools/train/step.h"

namespace zenk::train {
namespace {

// A wish to cut or join, or no answer.
bool is_request(const CHOICE& choice) {
  const u16 code = choice_code(choice, 0);
  return code == CODE_REJECT || code == CODE_JOIN || code == CODE_SPLIT;
}

// Two words for each whole letter: how unsure its best answer is, in tenths, and whether it is right.
std::vector<u32> judge_page(i32 number) {
  const drawn::Drawing drawing = counting_page(number, PageFonts::judge);
  const PageTruth truth(drawing);
  std::vector<u32> answers;
  const auto judge = [&](const LETTER_REC& letter) {
    const std::u16string text = truth.text_of(truth.ink_of(letter));
    if (text.empty()) return;
    for (const CHOICE* choice : letter.candidates) {
      if (!choice->is_combined() || is_request(*choice)) continue;
      answers.push_back(static_cast<u32>(-choice->confidence));
      answers.push_back(with_plain_quotes(choice_codes_string(*choice)) == text);
      return;  // the best one stands first
    }
  };
  read_page(
      drawing, [] {},
      [&](std::span<POLY_REGN* const> blocks) {
        for (const POLY_REGN* block : blocks)
          for (const CLUMP* clump : block->clumps)
            if (clump_space_kind(*clump) == 0)
              for (const LETTER_REC* letter : clump->letters) judge(*letter);
      });
  return answers;
}

void judge_votes(const TrainingJob& job) {
  constexpr i32 PAGES = 42;
  struct Near {
    f64 share, from, to;
    f64 said = 0;
    i32 right = 0, all = 0;
  };
  std::array<Near, 9> nears{{{0.05, 0.02, 0.1},
                             {0.25, 0.15, 0.35},
                             {0.5, 0.4, 0.6},
                             {0.75, 0.68, 0.82},
                             {0.9, 0.86, 0.93},
                             {0.95, 0.93, 0.97},
                             {0.98, 0.97, 0.985},
                             {0.99, 0.985, 0.995},
                             {0.999, 0.995, 1.01}}};
  const std::vector<u32> answers = in_processes(job.threads, job.quick ? PAGES / 3 : PAGES, judge_page);
  for (std::size_t i = 0; i + 1 < answers.size(); i += 2) {
    const f64 said = share_of_confidence(-10 * static_cast<i32>(answers[i]));
    for (Near& near : nears)
      if (said >= near.from && said < near.to) near.said += said, near.right += answers[i + 1] != 0, ++near.all;
  }
  for (const Near& near : nears)
    if (near.all > 0)
      std::printf("  near %.3f: said %.4f, right %.4f of %d\n", near.share, near.said / near.all,
                  static_cast<f64>(near.right) / near.all, near.all);
}

const Step step{"judge-votes", 72, "whether letters are right as often as their confidence says", judge_votes, true};

}  // namespace
}  // namespace zenk::train
