#include "Engine/pparse/neighbours/upright_lines.h"

#include <algorithm>
#include <limits>
#include <map>

#include "Core/ocrclass/records/engine_state.h"
#include "host/base/merging_sets.h"

namespace zenk {

namespace {

constexpr i32 FEWEST_LETTERS = 8;
constexpr i32 TINY = 50, LARGE = 3;  // the longer side of a letter, in parts of an inch

// What stands next to a clump. Distances in pixels.
struct SURROUNDINGS {
  const NHOOD_ENTRY *up = nullptr, *down = nullptr;
  i32 up_gap = std::numeric_limits<i32>::max() / 4, down_gap = up_gap, side_gap = up_gap;

  bool runs_up() const { return side_gap > 2 * std::min(up_gap, down_gap); }
};

SURROUNDINGS surroundings(const NHOOD_GRAPH& graph, const NHOOD_ENTRY& own) {
  const I2BOX& box = own.box;
  const i32 size = std::max(box.width(), box.height());
  SURROUNDINGS found;
  I2BOX around = box;
  around.outset(size);
  for_each_entry(graph, nhood_search_window(graph, around, 0, 0), [&](const NHOOD_ENTRY& other) {
    const I2BOX& b = other.box;
    if (other.clump == own.clump) return true;
    const i32 rows = box.v_overlap(b), columns = box.h_overlap(b);
    if (3 * rows > std::min(box.height(), b.height())) {
      if (columns <= 0) found.side_gap = std::min(found.side_gap, -columns);
      // So close stand only letters of ordinary text.
      return 4 * found.side_gap > size;
    }
    const bool is_stop = 3 * std::max(b.width(), b.height()) < size;
    if (is_stop || 2 * columns <= std::min(box.width(), b.width()) || -rows > size) return true;
    const i32 gap = std::max(-rows, 0);
    const bool is_above = b.y0 < box.y0;
    if (gap < (is_above ? found.up_gap : found.down_gap)) {
      (is_above ? found.up_gap : found.down_gap) = gap;
      (is_above ? found.up : found.down) = &other;
    }
    return true;
  });
  return 4 * found.side_gap > size ? found : SURROUNDINGS{};
}

using LINE = std::vector<const NHOOD_ENTRY*>;  // from top to bottom

template <class GET>
i32 median_of(const LINE& line, GET&& get) {
  std::vector<i32> values;
  for (std::size_t i = 0; i < line.size(); ++i) values.push_back(get(i));
  const auto middle = values.begin() + static_cast<std::ptrdiff_t>(values.size() / 2);
  std::ranges::nth_element(values, middle);
  return *middle;
}

// Stops, commas and the dots of an "i", beside letters of some width.
bool is_stop(const I2BOX& box, i32 thickness) { return 3 * std::max(box.width(), box.height()) < 2 * thickness; }

i32 thickness_of(const LINE& line) {
  return median_of(line, [&line](std::size_t i) { return i32{line[i]->box.width()}; });
}

bool looks_like_text(const NHOOD_GRAPH& graph, const LINE& line) {
  constexpr i32 FINEST_PRINT = 33;  // how thick its lines are, in parts of an inch
  constexpr i32 STRANGERS = 8;      // letters for each clump that may stand close by
  const auto box = [&line](std::size_t i) -> const I2BOX& { return line[i]->box; };
  const i32 thickness = thickness_of(line);
  const i32 length = median_of(line, [&](std::size_t i) { return box(i).height(); });
  const i32 gap = median_of(line, [&](std::size_t i) { return i == 0 ? 0 : box(i).y0 - box(i - 1).y1; });
  // Figures of a column stand one below the other as well, but well apart; bars of a pattern have no letters' shapes.
  if (thickness * FINEST_PRINT < graph.dpi || 3 * gap > std::min(thickness, length) || 2 * length < thickness)
    return false;

  // Dots of a picture make lines in all directions. Text stands clear of what is around.
  LINE own = line;
  std::ranges::sort(own);
  i32 close_by = 0;
  for (const NHOOD_ENTRY* letter : line) {
    I2BOX around = letter->box;
    around.outset(thickness / 3, 0);
    for_each_entry(graph, nhood_search_window(graph, around, 0, 0), [&](const NHOOD_ENTRY& other) {
      close_by +=
          around.overlaps(other.box) && !is_stop(other.box, thickness) && !std::ranges::binary_search(own, &other);
    });
  }
  return STRANGERS * close_by <= std::ssize(line);
}

void sort_line(LINE& line) {  // all entries lie in one array
  std::ranges::sort(line, {}, [](const NHOOD_ENTRY* entry) { return std::pair(entry->box.y0, entry); });
  const auto rest = std::ranges::unique(line);
  line.erase(rest.begin(), rest.end());
}

// As clumps of ordinary text they would keep the line's letters apart.
void add_stops(const NHOOD_GRAPH& graph, LINE& line) {
  const i32 thickness = thickness_of(line);
  LINE stops;
  for (const NHOOD_ENTRY* letter : line) {
    I2BOX around = letter->box;
    around.outset(thickness / 3, thickness / 2);
    for_each_entry(graph, nhood_search_window(graph, around, 0, 0), [&](const NHOOD_ENTRY& other) {
      if (around.overlaps(other.box) && is_stop(other.box, thickness)) stops.push_back(&other);
    });
  }
  line.insert(line.end(), stops.begin(), stops.end());
  sort_line(line);
}

}  // namespace

std::vector<std::vector<CLUMP*>> find_upright_lines(const NHOOD_GRAPH& graph) {
  const auto number = [&graph](const NHOOD_ENTRY* entry) { return static_cast<i32>(entry - graph.entries.data()); };
  struct LINK {
    const NHOOD_ENTRY *from, *to;
  };
  std::vector<LINK> links;
  for (const NHOOD_ENTRY& entry : graph.entries) {
    if (!entry.clump) continue;
    const i32 size = std::max(entry.box.width(), entry.box.height());
    if (size * TINY < graph.dpi || size * LARGE > graph.dpi) continue;
    const SURROUNDINGS around = surroundings(graph, entry);
    if (!around.runs_up()) continue;
    for (const NHOOD_ENTRY* next : {around.up, around.down})
      if (next) links.push_back({&entry, next});
    if (engine_state().cancelled()) return {};
  }
  if (std::ssize(links) < FEWEST_LETTERS) return {};

  MERGING_SETS sets(graph.entries.size());
  for (const LINK& link : links) sets.merge(number(link.from), number(link.to));
  std::map<i32, LINE> found;
  for (const LINK& link : links)
    for (const NHOOD_ENTRY* entry : {link.from, link.to}) found[sets.find(number(entry))].push_back(entry);
  std::vector<std::vector<CLUMP*>> lines;
  for (auto& [set, line] : found) {
    sort_line(line);
    if (std::ssize(line) < FEWEST_LETTERS || !looks_like_text(graph, line)) continue;
    add_stops(graph, line);
    std::vector<CLUMP*>& clumps = lines.emplace_back();
    for (const NHOOD_ENTRY* entry : line) clumps.push_back(entry->clump);
  }
  return lines;
}

}  // namespace zenk
