/*
 * Finds scans that lie beside their true text, has the engine read them, and compares the words
 * read with the words printed. The lists in the folders give images and languages. A scan then
 * goes either into a comparison with its text file, for a page that the caller has read, or
 * through five readings that differ in their settings and end in the caller's functions. Nothing
 * is kept between calls. A list that cannot be opened adds no scans, while an image or text that
 * cannot be loaded throws.
 */
#include "tools/train/true_scans.h"

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <memory>
#include <sstream>
#include <stdexcept>

#include "Engine/truth/differences/diff_all.h"
#include "Engine/truth/texts/truth_files.h"
#include "Orvel/locate_zones.h"
#include "Orvel/post_process.h"
#include "Orvel/recognize.h"
#include "host/base/settings.h"
#include "host/loading/page_load.h"
#include "host/text/languages.h"

namespace zenk::train {

std::vector<TrueScan> true_scans(std::span<const std::string> folders) {
  std::vector<TrueScan> scans;
  for (const std::filesystem::path folder : folders) {
    std::ifstream rows(folder / "pages.tsv");
    for (std::string row; std::getline(rows, row);) {
      std::istringstream fields(row);
      std::string name, code;
      // Fields end at any white space, so the name of a page cannot hold a blank; whatever follows
      // the code in the row is ignored.
      fields >> name >> code;
      const auto language = std::ranges::find_if(
          all_languages(), [&](const LANGUAGE& known) { return known.locale && code == known.locale; });
      if (language == all_languages().end()) continue;  // as the row of titles
      for (const char* ending : {".png", ".jpg", ".tif"})
        if (const std::filesystem::path image = folder / (name + ending); std::filesystem::exists(image))
          scans.push_back({image.string(), language->number});
    }
  }
  if (scans.empty()) throw std::runtime_error("this step needs scans with their true text: --scans FOLDER");
  return scans;
}

std::vector<JudgedWord> judge_words(const TrueScan& scan, DIFF_PAGE& read) {
  DIFF_PAGE truth;
  std::string problem;
  const std::string path = std::filesystem::path(scan.image).replace_extension(".txt").string();
  if (load_gt_file(truth, path.c_str(), problem) != 0) throw std::runtime_error(path + ": " + problem);
  DIFF_ALL differences;
  gt_diff_run(differences, truth, read);
  std::vector<JudgedWord> words;
  for (const auto& word : differences.str.engine_items()) {
    JudgedWord& judged = words.emplace_back(JudgedWord{word->range, word->state == DIFF_ITEM::RIGHT, {}});
    // A word without a counterpart in the truth keeps all three texts empty, and front() below
    // needs at least one link.
    if (word->links.empty()) continue;
    const auto text_of = [&](const LETTER_RANGE& range) { return letter_range_text(truth, range.first, range.end); };
    // Where "in to" is printed and "into" was read, the word is WHOLE and `joined` becomes "in
    // to". A PIECE gets `torn` only when its true word has exactly two links; with three pieces
    // all texts stay empty.
    const DIFF_ITEM& partner = *word->links.front().partner;
    if (judged.is_right || word->state == DIFF_ITEM::PAIR)
      judged.truth = text_of(partner.range);
    else if (word->state == DIFF_ITEM::WHOLE)
      for (const DIFF_LINK& link : word->links)
        judged.joined += (judged.joined.empty() ? u"" : u" ") + text_of(link.partner->range);
    else if (word->state == DIFF_ITEM::PIECE && partner.links.size() == 2)
      judged.torn = text_of(partner.range);
  }
  return words;
}

namespace {

std::vector<READING_WAY> ways_beside(const READING_WAY& way) {
  constexpr i32 COARSE = 250, ENLARGED = 150, AS_IT_IS = 350, HEAVIER = 35, LIGHTER = 65;
  std::vector<READING_WAY> ways(4, way);
  ways[0].is_smoothed = true;
  ways[1].brightness = HEAVIER;
  ways[2].brightness = LIGHTER;
  // Always crosses to the other side of COARSE: 200 becomes 350, while 250 and 300 become 150.
  ways[3].read_as = way.read_as < COARSE ? AS_IT_IS : ENLARGED;
  return ways;
}

}  // namespace

void read_in_all_ways(const TrueScan& scan, const PageUser& as_recognised, const PageUser& as_printed) {
  LoadOptions options;
  options.languages = {scan.language}, options.auto_turn = true;
  const auto read = [&](LoadReport* report) {
    std::unique_ptr<CPage> page;
    if (LoadPage(scan.image.c_str(), 0, options, page, report)) throw std::runtime_error(scan.image + " was not read");
    page->SetEnabledLanguages({&scan.language, 1});
    // Once the page is loaded, a failing stage just ends this reading: the functions of the stages
    // after it are not called, and the other ways are still tried.
    if (locate_zones(*page, page->GetPageDescriptor(), 0, nullptr, nullptr)) return;
    if (__OrvelRecognize(*page, nullptr, nullptr, nullptr, page->GetLetters(), 0)) return;
    as_recognised(*page);
    if (!__OrvelPostProcess(static_cast<u32>(kGetSID()), *page, false, false, false, 0)) as_printed(*page);
  };
  LoadReport report;
  // Has to come first, since it fills in report.way, from which the other four ways are made.
  read(&report);
  for (const READING_WAY& way : ways_beside(report.way)) {
    options.way = way;
    read(nullptr);
  }
}

}  // namespace zenk::train
