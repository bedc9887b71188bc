// judge_repairs: what each of the last steps over the text is worth. Every page is read once with all of them, and once
// without each that has changed something on it.
#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <memory>
#include <set>
#include <stdexcept>
#include <string>
#include <thread>
#include <vector>

#include "Core/ocrclass/records/candidate.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/word_reading.h"
#include "Engine/truth/differences/diff_all.h"
#include "Engine/truth/texts/truth_files.h"
#include "Engine/words/text_repair.h"
#include "Orvel/locate_zones.h"
#include "Orvel/post_process.h"
#include "Orvel/recognize.h"
#include "Orvel/records/page_context.h"
#include "host/base/settings.h"
#include "host/base/strings.h"
#include "host/loading/page_reading.h"
#include "host/text/languages.h"

namespace {

using namespace zenk;

constexpr char HELP[] = R"(usage: judge_repairs [--language CODE] IMAGE... [--language CODE IMAGE...]

Tells which true words each of the last steps over the text wins and loses. The true text of an image lies beside it:
page.txt for page.png.
)";

struct JUDGED_PAGE {
  std::string image;
  i32 language = 0;
};

// Lies in shared memory that starts as zero bytes and is written by the child processes, so it
// must stay plain numbers, without pointers.
struct COUNT {
  i32 won = 0, lost = 0;
};

// The page as it is printed. `changed_by` takes the names of the steps that have read letters otherwise.
std::unique_ptr<CPage> read_page(const JUDGED_PAGE& judged, std::set<std::string>* changed_by) {
  const PAGE_READER read = [&](CPage& page) {
    page.SetEnabledLanguages({&judged.language, 1});
    RECERR code = locate_zones(page, page.GetPageDescriptor(), 0, nullptr, nullptr);
    if (!code) code = __OrvelRecognize(page, nullptr, nullptr, nullptr, page.GetLetters(), 0);
    if (!code && changed_by && page.engine_ctx)
      for (const POLY_REGN* region : page.engine_ctx->text_blocks)
        for (const REGION_WORD& word : region->chosen_words)
          for (const WORD_ENTRY& entry : word.reading->entries)
            if (entry.choice && entry.choice->repair) changed_by->insert(choice_repair_name(entry.choice->repair));
    if (!code) code = __OrvelPostProcess(static_cast<u32>(kGetSID()), page, false, false, false, 0);
    return code;
  };
  std::unique_ptr<CPage> page;
  LoadOptions options;
  options.languages = {judged.language}, options.auto_turn = true;
  if (ReadPage(judged.image.c_str(), 0, options, read, page)) throw std::runtime_error(judged.image + " was not read");
  return page;
}

// The true words, and whether each was read right.
struct VERDICT {
  std::vector<std::u16string> words;
  std::vector<bool> right;
};

// Goes through the true words only, so extra words that were read have no entry. judge() compares
// two verdicts index by index, which rests on the truth file giving the same words in the same
// order each time.
VERDICT compare(const JUDGED_PAGE& judged, CPage& page) {
  DIFF_PAGE truth, read;
  std::string problem;
  const std::string path = std::filesystem::path(judged.image).replace_extension(".txt").string();
  if (load_gt_file(truth, path.c_str(), problem) != 0) throw std::runtime_error(path + ": " + problem);
  gt_letters_from_lcs(read, with_leaders_spelled(page.GetLetters().letters()));
  DIFF_ALL differences;
  gt_diff_run(differences, truth, read);
  VERDICT verdict;
  for (const auto& word : differences.str.gt_items()) {
    verdict.words.push_back(letter_range_text(truth, word->range.first, word->range.end));
    verdict.right.push_back(word->state == DIFF_ITEM::RIGHT);
  }
  return verdict;
}

// `counts` has one for each step.
void judge(const JUDGED_PAGE& judged, COUNT* counts) {
  std::set<std::string> changed_by;
  // Must come before the first leave_out_repair(), because that setting works on later readings in
  // this process.
  const VERDICT with_all = compare(judged, *read_page(judged, &changed_by));
  for (const char* const name : repair_names()) {
    // Moves on before any `continue`, so each step keeps its own place in the row even when it is
    // skipped.
    COUNT& count = *counts++;
    // Steps with a number mark their choices, so one that left no mark on this page needs no
    // second reading. The others leave no mark to look up and are tried each time.
    const bool reads_letters = choice_repair_number(name) != CHOICE::NO_REPAIR;
    if (reads_letters && !changed_by.contains(name)) continue;
    leave_out_repair(name);
    const VERDICT without = compare(judged, *read_page(judged, nullptr));
    std::string words;
    for (std::size_t i = 0; i < with_all.words.size(); ++i) {
      // A word counts only when the verdicts differ: right with the step and wrong without is won,
      // the reverse is lost. With right = {1, 1, 0} against {1, 0, 1} the tally is one won and one
      // lost.
      if (with_all.right[i] == without.right[i]) continue;
      ++(with_all.right[i] ? count.won : count.lost);
      words += (with_all.right[i] ? " +" : " -") + utf8(with_all.words[i]);
    }
    if (!words.empty()) std::printf("%s, %s:%s\n", find_name(judged.image.c_str()), name, words.c_str());
  }
  // The child ends by _exit(), which throws away what is still buffered.
  std::fflush(stdout);
}

std::vector<JUDGED_PAGE> pages_of(int argc, char** argv) {
  std::vector<JUDGED_PAGE> pages;
  i32 language = 0;
  for (int i = 1; i < argc; ++i) {
    // A language holds for the images after it: in `a.png --language de b.png` a.png keeps number
    // 0. As the last argument the option has no code to take and goes in as a name.
    if (std::strcmp(argv[i], "--language") != 0 || i + 1 == argc) {
      pages.push_back({argv[i], language});
      continue;
    }
    const std::string code = argv[++i];
    const auto found =
        std::ranges::find_if(all_languages(), [&](const LANGUAGE& row) { return row.locale && code == row.locale; });
    if (found == all_languages().end()) throw std::runtime_error(code + " is no language that is known here");
    language = found->number;
  }
  return pages;
}

// The engine reads one page at a time, so each page has a process of its own.
void run(const std::vector<JUDGED_PAGE>& pages) {
  // mmap refuses a length of 0, hence room for at least one page.
  const std::size_t steps = repair_names().size(),
                    size = std::max<std::size_t>(pages.size(), 1) * steps * sizeof(COUNT);
  // MAP_SHARED lets the parent see what the children count; anonymous memory comes filled with
  // zeros.
  void* const shared = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
  if (shared == MAP_FAILED) throw std::runtime_error("there is not enough memory");
  auto* const counts = static_cast<COUNT*>(shared);
  u32 running = 0;
  for (std::size_t i = 0; i < pages.size(); ++i, ++running) {
    // With one child for each processor, waits until one of them ends. hardware_concurrency() may
    // answer 0, which then counts as 1.
    if (running == std::max(std::thread::hardware_concurrency(), 1u)) ::wait(nullptr), --running;
    // Otherwise the child would inherit buffered text and print it a second time.
    std::fflush(stdout);
    if (::fork() != 0) continue;
    try {
      // Every child writes only to its own row, so no lock is needed: with 5 steps, page 2 starts
      // at entry 10. A page that fails leaves the rest of its row at zero.
      judge(pages[i], counts + i * steps);
    } catch (const std::exception& error) {
      std::fprintf(stderr, "judge_repairs: %s\n", error.what());
    }
    ::_exit(0);
  }
  while (::wait(nullptr) > 0) continue;
  // Reached when wait() finds no more children, so the rows are finished and can be summed by
  // column.
  std::printf("\n%-16s %5s %5s\n", "words of", "won", "lost");
  for (std::size_t step = 0; step < steps; ++step) {
    COUNT all;
    for (std::size_t i = 0; i < pages.size(); ++i)
      all.won += counts[i * steps + step].won, all.lost += counts[i * steps + step].lost;
    std::printf("%-16s %5d %5d\n", repair_names()[step], all.won, all.lost);
  }
}

}  // namespace

int main(int argc, char** argv) {
  if (argc < 2 || !std::strcmp(argv[1], "--help")) {
    std::fputs(HELP, stdout);
    return argc < 2 ? 2 : EXIT_SUCCESS;
  }
  try {
    run(pages_of(argc, argv));
    return EXIT_SUCCESS;
  } catch (const std::exception& error) {
    std::fprintf(stderr, "judge_repairs: %s\n", error.what());
    return EXIT_FAILURE;
  }
}
