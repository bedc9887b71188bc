/*
 * Groups the blocks of a level into rows and columns and finds which stand side by side. For both
 * groupings a sweep along one axis merges blocks that share enough of it, directly or through
 * others, and the sets are then numbered by their least edge. The pairs of neighbours yield the
 * reaches, which can hold columns together. Pairs point into the text and reaches hold places in
 * it, so the text must not change in between.
 */
#include "Core/ocrclass/regions/reading/reading_blocks.h"

namespace zenk {

namespace {

// Numbers the sets by their least `start`, which reads an edge from a box.
PARTS number_parts(const BLOCKS& blocks, MERGING_SETS& sets, i16 I2BOX::*start) {
  std::vector<std::size_t> order(blocks.size());
  for (std::size_t i = 0; i < order.size(); ++i) order[i] = i;
  std::ranges::stable_sort(order, {}, [&](std::size_t i) { return blocks[i].box.*start; });
  // Until the last loop only a set's representative holds its number; -1 marks a set not met yet.
  // With starts 50, 10 and 30 and the first two merged, the numbers become 0, 0, 1.
  PARTS parts{std::vector<i32>(blocks.size(), -1)};
  for (const std::size_t i : order) {
    i32& number = parts.numbers[sets.find(static_cast<i32>(i))];
    if (number < 0) number = parts.count++;
  }
  const std::vector<i32> of_set = parts.numbers;
  for (std::size_t i = 0; i < blocks.size(); ++i) parts.numbers[i] = of_set[sets.find(static_cast<i32>(i))];
  return parts;
}

// Merges blocks that `share` some of an axis; `start` and `end` are its edges.
template <class SHARE>
void merge_sharing(const BLOCKS& blocks, MERGING_SETS& sets, i16 I2BOX::*start, i16 I2BOX::*end, SHARE&& share) {
  std::vector<std::size_t> order(blocks.size()), open;
  for (std::size_t i = 0; i < order.size(); ++i) order[i] = i;
  std::ranges::sort(order, {}, [&](std::size_t i) { return std::pair(blocks[i].box.*start, i); });
  for (const std::size_t i : order) {
    // Starts only rise, so a block that ends here or before can share nothing with this one or a
    // later one.
    std::erase_if(open, [&](std::size_t other) { return blocks[other].box.*end <= blocks[i].box.*start; });
    for (const std::size_t other : open)
      if (share(blocks[other].box, blocks[i].box)) sets.merge(static_cast<i32>(other), static_cast<i32>(i));
    open.push_back(i);
  }
}

}  // namespace

I2BOX bounds_of(const BLOCKS& blocks) {
  I2BOX bounds;
  for (const BLOCK& block : blocks) bounds |= block.box;
  return bounds;
}
// More than a quarter larger: 26 against 20 counts, 25 does not.
bool has_larger_letters(const BLOCK& a, const BLOCK& b) {
  return b.letter_height > 0 && 4 * a.letter_height > 5 * b.letter_height;
}
bool has_much_larger_letters(const BLOCK& a, const BLOCK& b) {
  return b.letter_height > 0 && 2 * a.letter_height > 3 * b.letter_height;
}

// Boxes 100 wide that overlap by 50 columns go by x0; at 60 they go by y0, unless they share at
// least 60 rows.
i32 compare_position(const I2BOX& a, const I2BOX& b) {
  const i32 columns = 2 * a.h_overlap(b);
  const bool side_by_side = columns <= a.width() && columns <= b.width();
  return side_by_side || columns <= 2 * a.v_overlap(b) ? a.x0 - b.x0 : a.y0 - b.y0;
}

std::vector<NEIGHBOURS> PLACES::neighbours(const BLOCKS& text) const {
  std::vector<NEIGHBOURS> pairs;
  if (text.size() > MANY_BLOCKS) return pairs;
  std::vector<const BLOCK*> order;
  for (const BLOCK& block : text)
    if (block.region) order.push_back(&block);
  std::ranges::stable_sort(order, {}, [](const BLOCK* b) { return b->box.x0; });
  for (std::size_t i = 0; i < order.size(); ++i) {
    // Only pairs of this same left block can hide another: candidates come by rising x0, so one
    // already taken covers those further on in its rows.
    const std::size_t first = pairs.size();
    for (std::size_t k = i + 1; k < order.size(); ++k) {
      const I2BOX& right = order[k]->box;
      if (!share_rows(order[i]->box, right) || share_columns(order[i]->box, right)) continue;
      const bool is_hidden = std::any_of(pairs.begin() + static_cast<std::ptrdiff_t>(first), pairs.end(),
                                         [&](const NEIGHBOURS& p) { return share_rows(p.right->box, right); });
      if (!is_hidden) pairs.push_back({order[i], order[k]});
    }
  }
  return pairs;
}

std::vector<REACH> PLACES::reaches(const BLOCKS& text, const std::vector<NEIGHBOURS>& pairs) const {
  std::vector<REACH> found;
  const auto place = [&text](const BLOCK* block) { return static_cast<std::size_t>(block - text.data()); };
  // A short line may end in the gap between two headings and still stand in a column.
  const auto has_column = [&](const I2BOX& box, const NEIGHBOURS& pair) {
    // The box may begin up to a quarter of the slack left of its column, but must not end beyond
    // it. Being wider keeps a block from counting as its own column.
    return std::ranges::any_of(text, [&](const BLOCK& b) {
      const bool is_on_one_side = b.box.x0 >= pair.left->box.x1 || b.box.x1 <= pair.right->box.x0;
      return b.region && is_on_one_side && b.box.width() > box.width() && b.box.x0 <= box.x0 + slack() / 4 &&
             box.x1 <= b.box.x1;
    });
  };
  // The neighbours themselves may come up here too; reaches_over rejects them, as a block must end
  // past the left one and begin before the right one.
  for_blocks_at_gaps(text, pairs, [&](std::size_t i, const NEIGHBOURS& pair) {
    if (reaches_over(text[i].box, pair) && !has_column(text[i].box, pair))
      found.push_back({i, place(pair.left), place(pair.right)});
  });
  return found;
}

PARTS PLACES::rows_of(const BLOCKS& text, const BLOCKS& frames) const {
  BLOCKS all = text;
  all.insert(all.end(), frames.begin(), frames.end());
  MERGING_SETS sets(all.size());
  merge_sharing(all, sets, &I2BOX::y0, &I2BOX::y1, [this](const I2BOX& a, const I2BOX& b) { return share_rows(a, b); });
  PARTS rows = number_parts(all, sets, &I2BOX::y0);
  if (frames.empty()) return rows;
  rows.numbers.resize(text.size());
  std::vector<i32> known = rows.numbers;  // those with text
  std::ranges::sort(known);
  known.erase(std::ranges::unique(known).begin(), known.end());
  // A row of frames alone leaves a hole in the numbers: 0, 2, 2, 3 becomes 0, 1, 1, 2, so that
  // they stay below the count, as split needs.
  for (i32& number : rows.numbers) number = static_cast<i32>(std::ranges::lower_bound(known, number) - known.begin());
  rows.count = static_cast<i32>(known.size());
  return rows;
}

PARTS PLACES::columns_of(const BLOCKS& text, const std::vector<REACH>& over) const {
  MERGING_SETS sets(text.size());
  merge_sharing(text, sets, &I2BOX::x0, &I2BOX::x1,
                [this](const I2BOX& a, const I2BOX& b) { return share_columns(a, b); });
  for (const REACH& reach : over) {
    sets.merge(static_cast<i32>(reach.block), static_cast<i32>(reach.left));
    sets.merge(static_cast<i32>(reach.block), static_cast<i32>(reach.right));
  }
  return number_parts(text, sets, &I2BOX::x0);
}

}  // namespace zenk
