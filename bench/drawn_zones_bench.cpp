// How many blocks of drawn pages become one zone each, and whether they are read in order.
//
//   drawn_zones_bench [PAGE...] [--skew DEGREES] [--worn] [--save FOLDER]
//
// Prints a line for each page and each block that is not found as it was printed. A heading among the lines of a column
// may be a zone of its own or not, and so may paragraphs with an empty line between them: readers would draw either.
// With a folder, the pages are written there as images.
#include <leptonica/allheaders.h>

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "Orvel/locate_zones.h"
#include "Orvel/records/page_context.h"
#include "bench/measuring.h"
#include "drawn/newspaper.h"
#include "drawn/sample_pages.h"
#include "host/loading/page_load.h"

namespace zenk {
namespace {

struct Score {
  int blocks = 0, exact = 0, mixed = 0, breaks = 0, pages_in_order = 0, pages = 0;

  void add(const Score& other) {
    blocks += other.blocks, exact += other.exact, mixed += other.mixed, breaks += other.breaks;
    pages_in_order += other.breaks == 0, ++pages;
  }
};

class PageScore {
 public:
  PageScore(const drawn::Drawing& truth, const CPage& page) : truth_(truth), page_(page) {
    for (const drawn::Letter& letter : truth.letters) zone_of_.push_back(zone_at(letter.box));
    for (std::size_t i = 0; i < truth.letters.size(); ++i)
      if (zone_of_[i] >= 0) ++held_[zone_of_[i]][truth.letters[i].zone];
  }

  Score judge(bool tells) const {
    Score score;
    for (std::size_t i = 0; i < truth_.zones.size(); ++i) {
      const drawn::Zone& zone = truth_.zones[i];
      if (zone.lines == 0 || zone.kind == drawn::ZoneKind::table || zone.kind == drawn::ZoneKind::field) continue;
      ++score.blocks;
      const std::string fault = fault_of(static_cast<i32>(i));
      score.exact += fault.empty();
      if (tells && !fault.empty())
        std::printf("    block %zu at %d,%d %dx%d: %s\n", i + 1, zone.box.left, zone.box.top,
                    zone.box.right - zone.box.left, zone.box.bottom - zone.box.top, fault.c_str());
    }
    for (const auto& [found, parts] : held_) score.mixed += holds_two_columns(parts);
    score.breaks = breaks_in_order(tells);
    return score;
  }

 private:
  static constexpr i32 FEW = 2;  // letters that may be lost or come from elsewhere, and one of a hundred

  int zone_at(const tagRECT& letter) const {
    const auto& m = page_.transform;
    const f64 x = (letter.left + letter.right) / 2.0, y = (letter.top + letter.bottom) / 2.0;
    const i32 seen_x = static_cast<i32>(x * m[0] + y * m[3] + m[6]),
              seen_y = static_cast<i32>(x * m[1] + y * m[4] + m[7]);
    int found = -1;
    for (int i = 0; i < page_.OCRZoneCount(); ++i)
      if (page_.OCRZone(i).PntInZone(seen_x, seen_y)) {
        if (page_.OCRZone(i).type != WT_GRAPHIC) return i;
        found = i;
      }
    return found;
  }

  bool is_heading(const drawn::Line& line) const {
    const drawn::Word& word = truth_.words[line.first_word];
    return truth_.fonts[truth_.letters[word.first_letter].font].bold;
  }

  // After a paragraph, with an empty line in between.
  bool follows_gap(i32 line) const {
    const drawn::Line &before = truth_.lines[line - 1], &own = truth_.lines[line];
    return before.ends_paragraph && own.from.y - before.from.y > 1.8 * own.size;
  }

  // Empty when the block is a zone, or several that end at its headings.
  std::string fault_of(i32 block) const {
    const drawn::Zone& zone = truth_.zones[block];
    std::set<int> zones;
    int last = -2, lost = 0, letters = 0, cuts = 0;
    for (i32 l = zone.first_line; l < zone.first_line + zone.lines; ++l) {
      std::map<int, int> in_line;
      const drawn::Line& line = truth_.lines[l];
      const i32 first = truth_.words[line.first_word].first_letter;
      const drawn::Word& end = truth_.words[line.first_word + line.words - 1];
      for (i32 i = first; i < end.first_letter + end.letters; ++i) ++in_line[zone_of_[i]], ++letters;
      const auto most =
          std::ranges::max_element(in_line, {}, [](const std::pair<const int, int>& entry) { return entry.second; });
      for (const auto& [found, count] : in_line) lost += found == most->first && found >= 0 ? 0 : count;
      const bool may_begin =
          l == zone.first_line || is_heading(line) || is_heading(truth_.lines[l - 1]) || follows_gap(l);
      cuts += most->first != last && !may_begin;
      last = most->first;
      if (last >= 0) zones.insert(last);
    }
    std::string fault;
    if (lost > FEW + letters / 100)
      fault += " " + std::to_string(lost) + " of " + std::to_string(letters) + " letters elsewhere";
    if (cuts > 0) fault += " cut " + std::to_string(cuts) + " times";
    for (const int found : zones)
      for (const auto& [other, count] : held_.at(found))
        if (other != block && count > FEW) fault += " with block " + std::to_string(other + 1);
    return fault;
  }

  bool holds_two_columns(const std::map<i32, i32>& parts) const {
    constexpr i32 MANY = 5;
    for (const auto& [a, in_a] : parts)
      for (const auto& [b, in_b] : parts) {
        const tagRECT &left = truth_.zones[a].box, &right = truth_.zones[b].box;
        if (in_a > MANY && in_b > MANY && left.right <= right.left && left.top < right.bottom &&
            right.top < left.bottom)
          return true;
      }
    return false;
  }

  // A story is read from its first line to its last, and in one go: only captions may come in between. What begins with
  // a heading may be a story of its own.
  int breaks_in_order(bool tells) const {
    std::vector<std::pair<int, i32>> read;  // found zone and block, in the order in which they are read
    for (const auto& [found, parts] : held_)
      if (page_.OCRZone(found).type != WT_GRAPHIC && page_.OCRZone(found).type != WT_TABLE)
        for (const auto& [block, count] : parts)
          if (count > FEW && is_of_story(block)) read.emplace_back(found, block);
    int breaks = 0;
    std::map<i32, i32> last_of;  // the block of each story that was read last
    i32 before = -1;
    for (const auto& [found, block] : read) {
      const i32 story = truth_.zones[block].story;
      const auto last = last_of.find(story);
      const bool goes_on = before >= 0 && truth_.zones[before].story == story;
      const bool is_right =
          last == last_of.end() ||
          (last->second <= block && (goes_on || is_heading(truth_.lines[truth_.zones[block].first_line])));
      if (!is_right) {
        ++breaks;
        if (tells) std::printf("    block %d is read after block %d\n", block + 1, before + 1);
      }
      last_of[story] = std::max(block, last == last_of.end() ? block : last->second);
      before = block;
    }
    return breaks;
  }
  bool is_of_story(i32 block) const {
    const drawn::ZoneKind kind = truth_.zones[block].kind;
    return kind == drawn::ZoneKind::text || kind == drawn::ZoneKind::heading;
  }

  const drawn::Drawing& truth_;
  const CPage& page_;
  std::vector<int> zone_of_;                // of each letter
  std::map<int, std::map<i32, i32>> held_;  // letters of each block in each found zone
};

std::vector<BENCH_PAGE> all_pages() {
  static std::vector<std::string> names;
  std::vector<BENCH_PAGE> pages;
  for (const drawn::SamplePage& sample : drawn::sample_pages()) pages.push_back({sample.name, sample.make()});
  names.reserve(100);
  for (i32 columns = 3; columns <= 8; ++columns)
    for (u32 seed = 1; seed <= 3; ++seed) {
      const std::string number = std::to_string(columns) + "-" + std::to_string(seed);
      pages.push_back(
          {names.emplace_back("narrow-" + number).c_str(), drawn::narrow_columns_page(columns, seed), {.dpi = 200}});
      pages.push_back(
          {names.emplace_back("stories-" + number).c_str(), drawn::stories_page(columns, seed), {.dpi = 200}});
    }
  return pages;
}

}  // namespace
}  // namespace zenk

int main(int argc, char** argv) {
  using namespace zenk;
  std::vector<std::string> wanted;
  std::string folder;
  drawn::Scan wear;
  for (int i = 1; i < argc; ++i) {
    if (!std::strcmp(argv[i], "--save") && i + 1 < argc)
      folder = argv[++i];
    else if (!std::strcmp(argv[i], "--skew") && i + 1 < argc)
      wear.skew = std::atof(argv[++i]);
    else if (!std::strcmp(argv[i], "--worn"))
      wear = {.skew = 0.4, .specks = 0.0003, .darkness = 0.38};
    else
      wanted.emplace_back(argv[i]);
  }
  Score all;
  for (const BENCH_PAGE& p : all_pages()) {
    const auto fits = [&p](const std::string& name) { return std::string(p.name).find(name) != std::string::npos; };
    if (!wanted.empty() && std::ranges::none_of(wanted, fits)) continue;
    drawn::Scan scan = wear;
    scan.dpi = p.scan.dpi;
    const drawn::Drawing truth = drawn::draw(p.page, scan);
    if (!folder.empty()) {
      const PixPtr pix = to_pix(truth.bw);
      pixWrite((folder + "/" + p.name + ".png").c_str(), pix.get(), IFF_PNG);
    }
    std::unique_ptr<CPage> page;
    if (LoadPage(truth.bw, {}, page) != ERR_OK || locate_zones(*page, 0x40404, 0, nullptr, nullptr) != ERR_OK) return 1;
    const PageScore judge(truth, *page);
    const Score score = judge.judge(false);
    std::printf("%-16s %3d of %3d blocks, %d mixed, %d times out of order\n", p.name, score.exact, score.blocks,
                score.mixed, score.breaks);
    judge.judge(true);
    all.add(score);
    release_page_context(*page);
  }
  std::printf("all: %d of %d blocks (%.1f %%), %d mixed, %d of %d pages in order\n", all.exact, all.blocks,
              100.0 * all.exact / std::max(1, all.blocks), all.mixed, all.pages_in_order, all.pages);
}
