#include "host/pdf/parted_lines.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <numeric>
#include <utility>

#include "host/base/merging_sets.h"

namespace zenk {
namespace {

// What a zone has of the file's lines: words that follow each other there without a change of line or zone are a piece.
struct PIECES {
  i32 count = 0;
  std::size_t letters = 0;
  f32 mean_letters() const { return static_cast<f32>(letters) / static_cast<f32>(std::max(count, 1)); }
};

bool is_text_zone(const CPage& page, u16 zone) {
  return zone < page.OCRZoneCount() && page.OCRZone(zone).type == WT_FLOW;
}

bool stand_on_one_line(const PDF_WORD& word, const PDF_WORD& next) {
  constexpr f32 LEAN = 0.25f;  // of the size
  return word.quarter == 0 && next.quarter == 0 &&
         std::abs(next.base - word.base) < LEAN * std::max(word.size, next.size);
}
bool is_behind(const PDF_WORD& word, const PDF_WORD& next) {
  return next.from >= word.to && stand_on_one_line(word, next);
}

// How often a line of one zone goes on in another, and how often dots lead there.
struct LINKS {
  i32 count = 0, led = 0;
};

// Whether the lines of a zone go on in those of another, and dots lead there, one of them holds no more than numbers,
// or both short cells.
bool belong_together(const PIECES& before, const PIECES& behind, const LINKS& links) {
  constexpr i32 LEAST_PERCENT = 70;
  constexpr f32 NUMBER = 6, CELL = 20;  // letters
  if (100 * links.count < LEAST_PERCENT * std::min(before.count, behind.count)) return false;
  if (2 * links.led >= links.count) return true;
  const f32 shorter = std::min(before.mean_letters(), behind.mean_letters());
  const f32 longer = std::max(before.mean_letters(), behind.mean_letters());
  return shorter <= NUMBER || longer <= CELL;
}

// A zone without words of text has no pieces, and no links.
struct PARTED_LINES {
  std::vector<PIECES> pieces;                  // of each zone
  std::map<std::pair<u16, u16>, LINKS> links;  // from the first to the second
};

PARTED_LINES find_parted_lines(const std::vector<PDF_WORD>& words, std::span<const PDF_LETTER> letters,
                               const std::vector<u16>& zones, const CPage& page) {
  PARTED_LINES found{std::vector<PIECES>(static_cast<std::size_t>(page.OCRZoneCount())), {}};
  const PDF_WORD* last = nullptr;  // but for the dots of a leader
  u16 last_zone = NO_ZONE;
  i32 dots = 0;  // since the last word
  for (std::size_t i = 0; i < words.size(); ++i) {
    constexpr i32 LEADER = 3;
    const std::span<const PDF_LETTER> word = letters.subspan(words[i].first, words[i].end - words[i].first);
    if (std::ranges::all_of(word, [](const PDF_LETTER& letter) { return letter.code == '.'; })) {
      dots += static_cast<i32>(word.size());
      continue;
    }
    const bool is_led = std::exchange(dots, 0) >= LEADER;
    const bool goes_on = last && is_behind(*last, words[i]), changes = zones[i] != last_zone;
    if (is_text_zone(page, zones[i])) {
      found.pieces[zones[i]].letters += word.size();
      found.pieces[zones[i]].count += !goes_on || changes;
      if (goes_on && changes && is_text_zone(page, last_zone)) {
        LINKS& links = found.links[{last_zone, zones[i]}];
        ++links.count, links.led += is_led;
      }
    }
    last = &words[i], last_zone = zones[i];
  }
  return found;
}

// Zones that are to be one, and the place of that one.
struct JOINED {
  std::vector<i32> zones;  // the first stays
  tagRECT area;
};

// Only those with nothing else between them.
std::vector<JOINED> find_joined(const PARTED_LINES& lines, const CPage& page) {
  const i32 count = page.OCRZoneCount();
  MERGING_SETS sets(static_cast<std::size_t>(count));
  for (const auto& [pair, times] : lines.links)
    if (belong_together(lines.pieces[pair.first], lines.pieces[pair.second], times))
      sets.merge(pair.first, pair.second);
  std::map<i32, JOINED> groups;
  for (i32 i = 0; i < count; ++i) {
    JOINED& group = groups[sets.find(i)];
    group.area = group.zones.empty() ? page.OCRZone(i).rect : united(group.area, page.OCRZone(i).rect);
    group.zones.push_back(i);
  }
  std::vector<JOINED> joined;
  for (auto& [first, group] : groups) {
    if (group.zones.size() < 2) continue;
    const auto lies_between = [&, set = first](i32 i) {
      const bool is_empty = is_text_zone(page, static_cast<u16>(i)) && lines.pieces[i].count == 0;
      return !is_empty && sets.find(i) != set &&
             std::ranges::any_of(page.OCRZone(i).rects,
                                 [&group](const tagRECT& rect) { return !intersection(rect, group.area).is_empty(); });
    };
    bool is_free = true;
    for (i32 i = 0; i < count && is_free; ++i) is_free = !lies_between(i);
    if (is_free) joined.push_back(std::move(group));
  }
  return joined;
}

// Words with no more than a space between them are of one zone: that of most of them. The zones get the shape of what
// they hold now.
void mend_cut_lines(const std::vector<PDF_WORD>& words, std::span<const PDF_LETTER> letters, std::vector<u16>& zones,
                    CPage& page) {
  constexpr f32 SPACE = 1;  // of the size
  std::vector<tagRECT> areas(static_cast<std::size_t>(page.OCRZoneCount()));
  std::vector<bool> has_changed(areas.size());
  const auto goes_on_at = [&words](std::size_t i) {
    const PDF_WORD &word = words[i - 1], &next = words[i];
    // Some scripts run to the left.
    const f32 gap = std::max(next.from - word.to, word.from - next.to);
    return stand_on_one_line(word, next) && gap >= 0 && gap <= SPACE * next.size;
  };
  const auto weight_of = [letters](const PDF_WORD& word) {  // the dots of leaders belong to any zone
    return std::ranges::count_if(letters.subspan(word.first, word.end - word.first),
                                 [](const PDF_LETTER& letter) { return letter.code != '.'; });
  };
  std::map<u16, std::ptrdiff_t> shares;  // of one line: the letters in each zone of text
  for (std::size_t i = 0, end = 0; i < words.size(); i = end) {
    shares.clear();
    for (end = i; end == i || (end < words.size() && goes_on_at(end)); ++end)
      if (is_text_zone(page, zones[end])) shares[zones[end]] += weight_of(words[end]);
    if (shares.empty()) continue;
    const u16 best = std::ranges::max_element(shares, {}, &std::pair<const u16, std::ptrdiff_t>::second)->first;
    for (std::size_t k = i; k < end; ++k) {
      if (zones[k] == best || (zones[k] != NO_ZONE && !is_text_zone(page, zones[k]))) continue;
      if (zones[k] != NO_ZONE) has_changed[zones[k]] = true;
      has_changed[best] = true;
      zones[k] = best;
    }
  }
  for (std::size_t i = 0; i < words.size(); ++i)
    if (zones[i] < areas.size() && has_changed[zones[i]]) {
      tagRECT& area = areas[zones[i]];
      area = area.is_empty() ? words[i].box : united(area, words[i].box);
    }
  for (std::size_t i = 0; i < areas.size(); ++i)
    if (has_changed[i] && !areas[i].is_empty()) page.SetOCRZoneLayout(static_cast<int>(i), {&areas[i], 1});

  // One that reached down beside others may have hidden that it stands to the right of the next.
  for (std::size_t i = 0; i + 1 < areas.size(); ++i) {
    const tagRECT &rect = page.OCRZone(static_cast<int>(i)).rect, &next = page.OCRZone(static_cast<int>(i + 1)).rect;
    const i32 shared = std::min(rect.bottom, next.bottom) - std::max(rect.top, next.top);
    if (!has_changed[i] || next.right > rect.left || 2 * shared < std::min(rect.height(), next.height())) continue;
    page.SwapOCRZones(static_cast<int>(i), static_cast<int>(i + 1));
    for (u16& zone : zones)
      if (zone == i || zone == i + 1) zone = static_cast<u16>(2 * i + 1 - zone);
  }
}

}  // namespace

void join_parted_lines(const std::vector<PDF_WORD>& words, std::span<const PDF_LETTER> letters, std::vector<u16>& zones,
                       CPage& page) {
  mend_cut_lines(words, letters, zones, page);
  const std::vector<JOINED> joined = find_joined(find_parted_lines(words, letters, zones, page), page);
  if (joined.empty()) return;
  std::vector<u16> into(static_cast<std::size_t>(page.OCRZoneCount()));  // the zone that takes each one
  std::iota(into.begin(), into.end(), u16{0});
  for (const JOINED& group : joined)
    for (const i32 zone : group.zones) into[static_cast<std::size_t>(zone)] = static_cast<u16>(group.zones.front());
  std::vector<u16> place(into.size());  // when those that were taken are gone
  for (std::size_t i = 0; i + 1 < place.size(); ++i) place[i + 1] = static_cast<u16>(place[i] + (into[i] == i));

  for (std::size_t i = 0; i < zones.size(); ++i) {
    if (zones[i] < into.size()) {
      zones[i] = place[into[zones[i]]];
      continue;
    }
    // The dots between two parts were in no zone.
    const tagRECT& box = words[i].box;
    for (const JOINED& group : joined)
      if (intersection(box, group.area) == box) zones[i] = place[into[static_cast<std::size_t>(group.zones.front())]];
  }
  for (const JOINED& group : joined) page.SetOCRZoneLayout(group.zones.front(), {&group.area, 1});
  for (std::size_t i = into.size(); i-- > 0;)
    if (into[i] != i) page.DeleteOCRZone(static_cast<int>(i));
}

}  // namespace zenk
