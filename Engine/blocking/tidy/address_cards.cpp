/*
 * Finds columns of short text blocks that share left edges and stand level with their neighbours,
 * and returns the texts of each block. The middle distance between lines is the yardstick for most
 * of the later tests, so it is measured first. Texts are then gathered into cards and columns,
 * unlikely cards and short columns are dropped, and the rest must agree in height from column to
 * column. Any failed test gives an empty result, never part of one.
 */
#include "Engine/blocking/tidy/address_cards.h"

#include <algorithm>
#include <cstdlib>

#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/text_line.h"
#include "Engine/blocking/records/region_blocking.h"

namespace zenk {

namespace {

// Always holds at least one text with a line once it is in a column, since left() and top() read
// the front text unchecked.
struct CARD {
  REGION_LIST texts;
  std::vector<const LINE_REC*> lines;  // from top to bottom

  i32 left() const { return texts.front()->box.x0; }
  i32 top() const { return texts.front()->box.y0; }
  std::size_t size() const { return lines.size(); }
};
using CARD_COLUMN = std::vector<CARD>;  // from top to bottom

// Needs at least one value. Takes a copy because the search reorders it; of an even number, the
// upper middle one wins, so 3 and 9 give 9.
template <class VALUE>
VALUE middle_one(std::vector<VALUE> values) {
  const auto middle = values.begin() + std::ssize(values) / 2;
  std::ranges::nth_element(values, middle);
  return *middle;
}

// From line to line within the texts.
i32 distance_of_lines(const REGION_LIST& texts) {
  std::vector<i32> pitches;
  for (const POLY_REGN* text : texts) {
    const LINE_REC* above = nullptr;
    for (const LINE_REC* line : text->lines) {
      if (above) pitches.push_back(line->box.y1 - above->box.y1);
      above = line;
    }
  }
  // Zero means that no text has two lines, and the caller gives up on it.
  return pitches.empty() ? 0 : middle_one(std::move(pitches));
}

// A few words without a wide gap, neither numbers nor running text.
bool may_be_address_line(const LINE_REC& line) {
  constexpr i32 LONGEST = 32;  // letters
  const BK_LINE& letters = blocking_of(line);
  // Starts beyond any page so that the first clump never counts as following a gap.
  i32 right = 32767;
  for (const CLUMP* clump : letters.clumps) {
    if (clump->box.x0 - right > 2 * line.box.height()) return false;
    right = clump->box.x1;
  }
  return letters.clumps.size() <= LONGEST;
}

bool may_be_card(const CARD& card) {
  constexpr std::size_t FEWEST_LINES = 2, MOST_LINES = 8;
  constexpr i32 FEWEST_LETTERS = 6;  // in the middle one of its lines by length
  if (card.size() < FEWEST_LINES || card.size() > MOST_LINES) return false;
  std::vector<i32> letters;
  for (const LINE_REC* line : card.lines) letters.push_back(blocking_of(*line).clumps.size());
  return middle_one(std::move(letters)) >= FEWEST_LETTERS;
}

// Texts that begin at one left edge. A line that follows as closely as those within a text belongs to the one above.
std::vector<CARD_COLUMN> find_card_columns(const REGION_LIST& texts, i32 pitch) {
  REGION_LIST in_order;
  for (POLY_REGN* text : texts)
    if (!text->lines.empty() &&
        std::ranges::all_of(text->lines, [](const LINE_REC* line) { return may_be_address_line(*line); }))
      in_order.push_back(text);
  // Going from the top lets each text be compared with just the last card of its column.
  std::ranges::stable_sort(in_order, {}, [](const POLY_REGN* text) { return text->box.y0; });
  std::vector<CARD_COLUMN> columns;
  for (POLY_REGN* text : in_order) {
    const auto begins_there = [&](const CARD_COLUMN& column) {
      // With a pitch of 30, left edges less than 10 pixels apart share a column.
      return 3 * std::abs(column.front().left() - text->box.x0) < pitch;
    };
    auto column = std::ranges::find_if(columns, begins_there);
    if (column == columns.end()) column = columns.emplace(column);
    // A new column is still empty here, so that is asked before its last card is read. With a
    // pitch of 30, bottoms up to 37 pixels apart continue the card.
    const bool goes_on = !column->empty() && column->back().texts.back()->parent == text->parent &&
                         4 * (text->lines.front()->box.y1 - column->back().lines.back()->box.y1) < 5 * pitch;
    if (!goes_on) column->emplace_back();
    column->back().texts.push_back(text);
    column->back().lines.insert(column->back().lines.end(), text->lines.begin(), text->lines.end());
  }
  std::ranges::sort(columns, {}, [](const CARD_COLUMN& column) { return column.front().left(); });
  return columns;
}

bool stand_equally_apart(const std::vector<CARD_COLUMN>& columns, i32 pitch) {
  if (columns.size() < 3) return false;
  const i32 distance = columns[1].front().left() - columns[0].front().left();
  // The first distance is the measure: left edges at 100, 400 and 705 differ by 5, which a pitch
  // of 30 allows.
  for (std::size_t i = 2; i < columns.size(); ++i)
    if (4 * std::abs(columns[i].front().left() - columns[i - 1].front().left() - distance) > pitch) return false;
  return true;
}

}  // namespace

std::vector<REGION_LIST> find_address_cards(const REGION_LIST& texts) {
  constexpr std::size_t FEWEST_CARDS = 3;  // in a column
  const i32 pitch = distance_of_lines(texts);
  if (pitch <= 0) return {};
  std::vector<CARD_COLUMN> columns = find_card_columns(texts, pitch);
  for (CARD_COLUMN& column : columns) std::erase_if(column, [](const CARD& card) { return !may_be_card(card); });
  // Also removes emptied columns, whose front card is read below.
  std::erase_if(columns, [](const CARD_COLUMN& column) { return column.size() < FEWEST_CARDS; });
  if (columns.size() < 2) return {};

  // Each stands level with one of the first or second column.
  std::size_t level = 0, uneven = 0, alone = 0;
  // Each card is compared with the column just left of its own, so the order by left edge matters.
  for (std::size_t i = 1; i < columns.size(); ++i)
    for (const CARD& card : columns[i]) {
      const auto is_level = [&](const CARD& other) { return 3 * std::abs(card.top() - other.top()) < pitch; };
      const auto beside = std::ranges::find_if(columns[i - 1], is_level);
      if (beside == columns[i - 1].end()) {
        ++alone;
      } else {
        ++level;
        uneven += beside->size() != card.size();
      }
    }
  // With 9 level cards, 3 alone are tolerated and 4 are not.
  if (level < FEWEST_CARDS || 3 * alone > level) return {};
  // Of 10 level pairs, 2 with unequal line counts suffice; with 1, the columns must be equally
  // spaced.
  if (5 * uneven < level && !stand_equally_apart(columns, pitch)) return {};
  std::vector<REGION_LIST> cards;
  for (CARD_COLUMN& column : columns)
    for (CARD& card : column) cards.push_back(std::move(card.texts));
  return cards;
}

}  // namespace zenk
