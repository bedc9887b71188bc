// Makes the tables that turn a classifier's raw score into a confidence: counts how often its answers were right.
#include <algorithm>
#include <cmath>
#include <map>
#include <stdexcept>
#include <string>
#include <vector>

#include "Core/ocrclass/characters/character_codes.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/region.h"
#include "Engine/analysis/confidence.h"
#include "Engine/classifiers/pack/raw_score_tables.h"
#include "host/base/bit_stream.h"
#include "tools/train/counted_answers.h"
#include "tools/train/counting_pages.h"
#include "tools/train/seen_truth.h"
#include "tools/train/step.h"

namespace zenk::train {
namespace {

constexpr i32 LEAST_CLASS = 400;  // answers for a row of its own

constexpr i32 columns_of(int source) { return source == CHOICE::AMM ? 100 : 64; }

struct Cases {
  f64 answers = 0, right = 0;
};
using Row = std::vector<Cases>;  // by raw score

// The key by which a source's answers are split; `make_table` uses it as an index into
// `row_of_class`. Codes above 255 share the key 255 with the code 255 itself.
i32 class_of(const CHOICE& choice) {
  if (choice.source == CHOICE::CSEL) return choice_text_in_codepage(choice, 0, true).code;
  return choice.source == CHOICE::ZLV ? choice.class_code : std::min<i32>(choice_code(choice, 0), 255);
}

// Four words for each answer on the page: source, class, raw score, right.
std::vector<u32> count_page(i32 number) {
  const drawn::Drawing drawing = counting_page(number);
  const PageTruth truth(drawing);
  std::vector<u32> answers;
  read_page(
      drawing, [] {},
      [&](std::span<POLY_REGN* const> blocks) {
        for (const POLY_REGN* block : blocks)
          for (const CLUMP* clump : block->clumps)
            for (const LETTER_REC* letter : clump->letters) {
              if (clump_space_kind(*clump) != 0) continue;
              const std::u16string text = truth.text_of(truth.ink_of(*letter));
              for (const CHOICE* choice : letter->candidates) {
                const u16 code = choice_code(*choice, 0);
                // The score must not be negative: it is stored as an unsigned word and later picks
                // a column.
                const bool is_answer = !choice->is_combined() && choice->source <= CHOICE::AMM && choice->score >= 0 &&
                                       choice->score <= 124 && code != CODE_REJECT && code != CODE_JOIN &&
                                       code != CODE_SPLIT;
                if (!is_answer) continue;
                // An empty text means dirt or a part of a letter, and there every answer counts as
                // wrong.
                const bool right = !text.empty() && choice_codes_string(*choice) == text;
                for (const i32 word : {i32{choice->source}, class_of(*choice), i32{choice->score}, i32{right}})
                  answers.push_back(static_cast<u32>(word));
              }
            }
      });
  return answers;
}

// The share of right answers by raw score. It only falls: where the counts do not, neighbours are taken together.
std::vector<i32> confidences(const Row& row) {
  // Neighbouring scores that get one value; `end` is one past the last of them.
  struct Run {
    Cases cases;
    std::size_t end;
    // One right and one wrong answer are added to the counts, so few cases stay near a half: 3
    // right of 3 give 4/5 = 0.8. The cap keeps the share below 1 however many there are.
    f64 share() const { return std::min((cases.right + 1) / (cases.answers + 2), 0.9995); }
  };
  std::vector<Run> runs;
  for (std::size_t score = 0; score < row.size(); ++score) {
    if (row[score].answers == 0) continue;
    runs.push_back({row[score], score + 1});
    // A merged run may now be better than the one before it, hence the loop. 5 right of 10 (0.5)
    // followed by 8 of 10 (0.75) become 13 of 20, or 14/22 = 0.64.
    while (runs.size() > 1 && runs[runs.size() - 2].share() < runs.back().share()) {
      const Run last = runs.back();
      runs.pop_back();
      runs.back().cases.answers += last.cases.answers;
      runs.back().cases.right += last.cases.right;
      runs.back().end = last.end;
    }
  }
  std::vector<i32> values;
  // Filling up to `end` also gives scores without answers the value of the next run after them.
  // Those behind the last run take its value, and a row with no answers at all gets that of 0.5.
  for (const Run& run : runs) values.resize(run.end, confidence_of_share(run.share()));
  values.resize(row.size(), values.empty() ? confidence_of_share(0.5) : values.back());
  return values;
}

// For a classifier that has answered nothing yet: from 0.996 at the score 0 down to 0.15 at the last.
std::vector<i32> reckoned(i32 columns) {
  std::vector<i32> values = {confidence_of_share(0.996)};
  // These are logarithms of odds, on a straight line from score 1 to the last: 3.2 gives a share
  // of 0.96 and -1.73 gives 0.15.
  constexpr f64 FIRST_ODDS = 3.2, LAST_ODDS = -1.73;
  for (i32 score = 1; score < columns; ++score) {
    const f64 odds = FIRST_ODDS + (LAST_ODDS - FIRST_ODDS) * (score - 1) / (columns - 2);
    values.push_back(confidence_of_share(1 / (1 + std::exp(-odds))));
  }
  return values;
}

// Row 0 is shared by the classes with too few answers, whose counts are pooled. The map gives the
// classes in rising order, so `row_of_class` only grows, and the gaps between them keep 0.
RAW_SCORE_TABLE make_table(i32 columns, const std::map<i32, Row>& classes) {
  RAW_SCORE_TABLE table{.columns = columns, .rows = {}, .row_of_class = {}};
  Row rare(static_cast<std::size_t>(columns));
  for (const auto& [number, row] : classes) {
    f64 answers = 0;
    for (const Cases& cases : row) answers += cases.answers;
    if (answers < LEAST_CLASS) {
      for (std::size_t i = 0; i < row.size(); ++i) {
        rare[i].answers += row[i].answers;
        rare[i].right += row[i].right;
      }
      continue;
    }
    const std::vector<i32> values = confidences(row);
    table.rows.insert(table.rows.end(), values.begin(), values.end());
    table.row_of_class.resize(static_cast<std::size_t>(number) + 1);
    // The shared row is put in front only after the loop. The first row added here therefore gets
    // number 1, which is the count of rows so far.
    table.row_of_class.back() = static_cast<u8>(std::ssize(table.rows) / columns);
  }
  // If there are answers but no rare class, the pooled row is empty and gets the value of 0.5
  // throughout.
  const std::vector<i32> first = classes.empty() ? reckoned(columns) : confidences(rare);
  table.rows.insert(table.rows.begin(), first.begin(), first.end());
  return table;
}

void make_raw_scores(const TrainingJob& job) {
  constexpr i32 PAGES = 400;
  const std::vector<u32> answers = in_processes(job.threads, job.quick ? PAGES / 10 : PAGES, count_page);
  std::map<int, std::map<i32, Row>> counted;
  for (std::size_t i = 0; i + 3 < answers.size(); i += 4) {
    const int source = static_cast<int>(answers[i]);
    if (std::ranges::count(RAW_SCORE_TABLES::COUNTED, source) == 0) continue;
    Row& row = counted[source][static_cast<i32>(answers[i + 1])];
    row.resize(static_cast<std::size_t>(columns_of(source)));
    // Scores may go up to 124, but a row has 100 or 64 columns; in a row of 64, a score of 80 is
    // counted in column 63.
    Cases& cases = row[std::min<std::size_t>(answers[i + 2], row.size() - 1)];
    ++cases.answers;
    cases.right += answers[i + 3];
  }
  RAW_SCORE_TABLES tables;
  // A source without answers gets an empty map here, and so the reckoned row alone.
  for (const int source : RAW_SCORE_TABLES::COUNTED)
    tables.of[static_cast<std::size_t>(source)] = make_table(columns_of(source), counted[source]);
  BIT_SERIAL stream;
  stream.create_array();
  raw_scores_write(tables, stream);
  // Checked before the bytes are handed on, so that a failed stream leaves no file from this step.
  if (stream.failed()) throw std::runtime_error(stream.reason());
  job.write(RAW_SCORE_FILE, stream.bytes());
  note_counted_answers(job, "scores");
}

const Step step{"scores", 60, "confidences of single answers", make_raw_scores};

}  // namespace
}  // namespace zenk::train
