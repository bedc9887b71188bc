#include "Core/ocrclass/regions/reading/entry_lists.h"

#include <algorithm>
#include <cmath>
#include <cstddef>

#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/text_line.h"

namespace zenk {

namespace {

using TEXTS = std::vector<POLY_REGN*>;

// Without headings and the like, which have nothing beside them.
TEXTS texts_in_rows(std::span<POLY_REGN* const> all) {
  TEXTS texts, in_rows;
  for (POLY_REGN* text : all)
    if (!text->lines.empty() && !text->box.is_empty()) texts.push_back(text);
  std::ranges::stable_sort(texts, {}, [](const POLY_REGN* text) { return text->box.y0; });
  for (std::size_t first = 0, next = 0; first < texts.size(); first = next) {
    i32 bottom = texts[first]->box.y1;
    for (next = first + 1; next < texts.size() && texts[next]->box.y0 < bottom; ++next)
      bottom = std::max<i32>(bottom, texts[next]->box.y1);
    if (next - first > 1) in_rows.insert(in_rows.end(), texts.begin() + first, texts.begin() + next);
  }
  return in_rows;
}

struct SPAN {
  i32 from, to;
};

// Where texts stand. A few may reach over a gap: a term and its explanation that were taken for one line.
std::vector<SPAN> find_columns(const TEXTS& texts) {
  constexpr i32 FEW = 25;  // one in so many
  I2BOX bounds;
  for (const POLY_REGN* text : texts) bounds |= text->box;
  std::vector<i32> change(static_cast<std::size_t>(bounds.width()) + 1);  // of how many stand there
  for (const POLY_REGN* text : texts) ++change[text->box.x0 - bounds.x0], --change[text->box.x1 - bounds.x0];
  const i32 most = static_cast<i32>(texts.size()) / FEW;
  std::vector<SPAN> columns;
  i32 count = 0;
  for (i32 x = bounds.x0; x <= bounds.x1; ++x) {
    const bool was_in_column = count > most;
    count += change[x - bounds.x0];
    if (count > most && !was_in_column) columns.push_back({x, x});
    if (count <= most && was_in_column) columns.back().to = x;
  }
  return columns;
}

// How many texts on the left begin level with one on the right.
std::size_t count_level(const TEXTS& left, const TEXTS& right) {
  std::size_t level = 0;
  auto from = right.begin();  // both go from top to bottom
  for (const POLY_REGN* text : left) {
    const LINE_REC& line = *text->lines.front();
    while (from != right.end() && (*from)->lines.front()->box.y1 < line.box.y0) ++from;
    for (auto beside = from; beside != right.end() && (*beside)->box.y0 < line.box.y1; ++beside)
      if (are_level(line, *(*beside)->lines.front())) {
        ++level;
        break;
      }
  }
  return level;
}

// Figures of a table stand side by side below a heading that reaches over them.
bool is_one_column(const TEXTS& texts) {
  constexpr std::ptrdiff_t FEW = 10;  // one in so many may be dirt
  std::ptrdiff_t beside = 0;
  for (std::size_t i = 1; i < texts.size(); ++i) {
    const I2BOX &above = texts[i - 1]->box, &below = texts[i]->box;
    beside += 2 * above.v_overlap(below) > std::min(above.height(), below.height());
  }
  return FEW * beside <= std::ssize(texts);
}

// Without a second list beside it: nearly all terms have their explanations, and these are longer. A table of single
// lines is none, nor are notes beside running text.
bool is_sure_list(const TEXTS& terms, const TEXTS& explanations) {
  const auto has_lines = [](const POLY_REGN* text) { return text->lines.size() > 1; };
  const auto width = [](const TEXTS& texts) {
    i32 widest = 0;
    for (const POLY_REGN* text : texts) widest = std::max(widest, text->box.width());
    return widest;
  };
  const auto [fewer, more] = std::minmax({terms.size(), explanations.size()});
  const std::size_t level = count_level(terms, explanations);
  return 10 * level >= 9 * fewer && 3 * level >= 2 * more &&
         4 * std::ranges::count_if(explanations, has_lines) >= std::ssize(explanations) &&
         3 * width(terms) <= 2 * width(explanations);
}

}  // namespace

bool are_level(const LINE_REC& left, const LINE_REC& right) {
  if (left.box.v_overlap(right.box) <= 0) return false;
  const f64 apart = base_curve_y_at(left.base_curve, left.box.x1) - base_curve_y_at(right.base_curve, right.box.x0);
  return 4 * std::abs(apart) <= std::max(left.box.height(), right.box.height());
}

std::vector<ENTRY_LIST> find_entry_lists(std::span<POLY_REGN* const> texts) {
  constexpr std::size_t LEAST_ENTRIES = 5;
  const TEXTS in_rows = texts_in_rows(texts);
  if (in_rows.size() < 4 * LEAST_ENTRIES) return {};  // as many as two lists have
  const std::vector<SPAN> spans = find_columns(in_rows);
  if (spans.empty() || spans.size() % 2 != 0) return {};
  std::vector<TEXTS> columns(spans.size());
  std::vector<ENTRY_LIST> lists(spans.size() / 2);
  for (POLY_REGN* text : in_rows) {
    const auto first = std::ranges::find_if(spans, [text](const SPAN& span) { return text->box.x0 < span.to; });
    const auto next = std::find_if(first, spans.end(), [text](const SPAN& span) { return text->box.x1 <= span.from; });
    const std::ptrdiff_t column = first - spans.begin(), reaches_over = next - first;
    if (reaches_over < 1) continue;  // dirt, or the number of the page
    if (reaches_over > 2 || (reaches_over == 2 && column % 2 != 0)) return {};
    ENTRY_LIST& list = lists[column / 2];
    list.box |= text->box;
    if (reaches_over == 1) columns[column].push_back(text);
    (reaches_over == 1 && column % 2 == 0 ? list.terms : list.explanations).push_back(text);
  }
  for (std::size_t i = 0; i < columns.size(); ++i) {
    if (columns[i].size() < LEAST_ENTRIES || !is_one_column(columns[i])) return {};
    if (i == 0) continue;
    const std::size_t level = count_level(columns[i - 1], columns[i]),
                      fewer = std::min(columns[i - 1].size(), columns[i].size());
    if (i % 2 != 0 ? 4 * level < 3 * fewer : 2 * level > fewer) return {};
  }
  if (lists.size() == 1 && !is_sure_list(columns[0], columns[1])) return {};
  return lists;
}

}  // namespace zenk
