/*
 * Parts what text flows past from the text itself, and decides among the columns where each insert
 * is read. sort_out_inserts() moves blocks both ways between the two lists, take_quotations() and
 * are_notes() judge what stands within or beside columns, and place_inserts() gives each insert
 * exactly one place. Pairs of neighbours point at the blocks of the text, so they hold only while
 * that vector keeps its blocks.
 */
#include "Core/ocrclass/regions/reading/inserts.h"

namespace zenk {

namespace {

// In larger letters than the text on both sides.
bool is_quotation(const BLOCK& block, const std::vector<NEIGHBOURS>& pairs) {
  // Blocks are told apart by address: `block` must be an element of the very vector that the pairs
  // were made from, not a copy. With a neighbour on one side only it is no quotation.
  return std::ranges::any_of(
             pairs, [&](const NEIGHBOURS& p) { return p.right == &block && has_larger_letters(block, *p.left); }) &&
         std::ranges::any_of(
             pairs, [&](const NEIGHBOURS& p) { return p.left == &block && has_larger_letters(block, *p.right); });
}

// Whether a column starts with a heading, other than the one before it ends.
bool begins_story(const BLOCKS& column, const BLOCKS& before) {
  constexpr std::size_t LEAST_LETTERS = 8;  // fewer tell little about their size
  const auto has_letters = [](const BLOCK& b) { return b.letters >= LEAST_LETTERS; };
  const BLOCK *first = nullptr, *last = nullptr;
  // The topmost block here is held against the one that starts lowest in the column before; if
  // either is missing, no story begins.
  for (const BLOCK& b : column)
    if (has_letters(b) && (!first || b.box.y0 < first->box.y0)) first = &b;
  for (const BLOCK& b : before)
    if (has_letters(b) && (!last || b.box.y0 > last->box.y0)) last = &b;
  return first && last && has_larger_letters(*first, *last);
}

// Text may give way to what is said about it, on both sides, but a frame beside the text has a story of its own.
bool stands_above(const PLACES& places, const BLOCK& insert, const BLOCKS& column) {
  // An insert without a frame may start below the top of the column by as much as the slack; a
  // framed one must have no block of the column above it or in its rows.
  if (insert.framed.empty()) return insert.box.y0 <= bounds_of(column).y0 + places.slack();
  return std::ranges::none_of(
      column, [&](const BLOCK& b) { return b.box.y0 < insert.box.y0 || places.share_rows(b.box, insert.box); });
}

// The author's name below what an article is about.
bool belongs_below(const BLOCK& insert, const BLOCK& other) {
  return !insert.is_picture && !other.is_picture && insert.framed.empty() &&
         insert.box.height() <= 2 * insert.letter_height && insert.box.x0 >= other.box.x0 &&
         insert.box.x1 <= other.box.x1 && insert.box.y0 - other.box.y1 <= 2 * insert.box.height();
}

}  // namespace

void sort_out_inserts(const PLACES& places, BLOCKS& text, BLOCKS& inserts) {
  const auto has_text_beside = [&](const BLOCK& insert) {
    return std::ranges::any_of(text, [&](const BLOCK& b) { return b.region && places.share_rows(insert.box, b.box); });
  };
  const auto lone = std::ranges::stable_partition(inserts, has_text_beside);
  BLOCKS alone(lone.begin(), lone.end()), rest;
  inserts.erase(lone.begin(), lone.end());

  const std::vector<NEIGHBOURS> pairs = places.neighbours(text);
  BLOCKS along;  // captions and quotations
  for (const BLOCK& block : text) {
    const auto over =
        std::ranges::find_if(pairs, [&](const NEIGHBOURS& pair) { return places.reaches_over(block.box, pair); });
    const auto insert =
        std::ranges::find_if(inserts, [&](const BLOCK& i) { return places.belongs_to(block.box, i.box); });
    // Uses both `over` and `insert`, so it may be asked only after both have been found.
    const auto is_heading = [&] {
      return has_much_larger_letters(block, *over->left) && has_much_larger_letters(block, *over->right) &&
             !places.share_rows(block.box, insert->box);  // as dark strokes of a picture do that pass for text
    };
    if (over == pairs.end())
      rest.push_back(block);
    else if (insert != inserts.end() && !is_heading())
      along.push_back({block.box, block.region, insert->is_picture});
    else
      (is_quotation(block, pairs) ? along : rest).push_back(block);
  }
  // Added only now, so that no text was taken for the caption of another caption.
  inserts.insert(inserts.end(), along.begin(), along.end());
  text.swap(rest);

  // The caption of a wide table may be short: it still closes off the columns above.
  for (BLOCK& block : text) {
    const auto insert =
        std::ranges::find_if(alone, [&](const BLOCK& i) { return places.belongs_to(block.box, i.box); });
    if (insert == alone.end() || !places.is_one_line(block.box)) continue;
    const auto in_row =
        std::ranges::count_if(text, [&](const BLOCK& b) { return places.share_rows(block.box, b.box); });
    // The caption counts itself, so 1 means that it has the row to itself. Over a table from 50 to
    // 900, a caption from 300 to 500 becomes as wide as the table and keeps its height.
    if (in_row == 1) block.box |= I2BOX(insert->box.x0, block.box.y0, insert->box.x1, block.box.y1);
  }
  text.insert(text.end(), alone.begin(), alone.end());
}

BLOCKS take_quotations(const PLACES& places, BLOCKS& text, const std::vector<NEIGHBOURS>& pairs) {
  std::vector<bool> is_among(text.size());
  for_blocks_at_gaps(text, pairs, [&](std::size_t i, const NEIGHBOURS& pair) {
    const I2BOX &box = text[i].box, &left = pair.left->box, &right = pair.right->box;
    const bool is_around = box.contains(left) || box.contains(right);  // words of its own lines
    if (!is_around && places.share_columns(box, left) && places.share_columns(box, right) &&
        places.share_rows(box, left) && places.share_rows(box, right))
      is_among[i] = true;
  });
  BLOCKS quotations, rest;
  for (std::size_t i = 0; i < text.size(); ++i) (is_among[i] ? quotations : rest).push_back(text[i]);
  // Without two columns in what is left, `text` stays as it was. Otherwise the swap leaves the old
  // blocks in `rest`, which ends with this function: the caller must not use `pairs` after that.
  if (quotations.empty() || places.columns_of(rest, places.reaches(rest, places.neighbours(rest))).count < 2) return {};
  text.swap(rest);
  return quotations;
}

bool are_notes(const PLACES& places, const BLOCKS& column, const BLOCKS& next) {
  const BLOCK& longest = std::ranges::max(next, {}, &BLOCK::letters);
  const I2BOX text = bounds_of(next);
  const i32 width = longest.letters > 0 ? longest.box.width() : text.width();
  i32 height = 0, lines = 0;
  for (const BLOCK& block : column) {
    height += block.box.height();
    lines += places.is_one_line(block.box);
  }
  // Beside text 500 wide and 1000 high, the column may be up to 300 wide and its blocks together
  // up to 500 high. One block of a single line is enough to rule it out.
  return lines == 0 && 5 * bounds_of(column).width() <= 3 * width && 2 * height <= text.height();
}

INSERT_PLACES place_inserts(const PLACES& places, const std::vector<BLOCKS>& columns, BLOCKS inserts) {
  INSERT_PLACES found{{}, std::vector<BLOCKS>(columns.size()), std::vector<BLOCKS>(columns.size())};
  auto& [before, inserts_of, after] = found;
  // From top to bottom, so that an author's name finds the insert above it already at the end of
  // `before`.
  std::ranges::stable_sort(inserts, {}, [](const BLOCK& b) { return b.box.y0; });
  for (const BLOCK& insert : inserts) {
    // `first` stays past the end when no column is touched, and the insert then comes after the
    // last one. At least one column is needed, as 1 is taken from their number below.
    std::size_t first = columns.size(), touched = 0;
    bool is_above = !insert.is_picture;
    for (std::size_t i = 0; i < columns.size(); ++i) {
      if (!places.share_columns(insert.box, bounds_of(columns[i]))) continue;
      first = std::min(first, i);
      ++touched;
      is_above = is_above && stands_above(places, insert, columns[i]);
    }
    is_above = is_above || (!before.empty() && belongs_below(insert, before.back()));
    const bool is_title = 4 * insert.box.height() <= insert.box.width();
    if (touched == 1) {
      inserts_of[first].push_back(insert);
    } else if (is_above && first == 0) {
      before.push_back(insert);
    } else if (is_above && is_title) {
      // It is read ahead of the leftmost column that it stands over, which means after the one to
      // the left of that.
      after[first - 1].push_back(insert);
    } else {
      // Goes on over columns that continue the story: from column 1, if column 3 is the first to
      // start with a heading, the insert comes after column 2.
      std::size_t end = std::min(first, columns.size() - 1);  // of the story beside it
      while (end + 1 < columns.size() && !begins_story(columns[end + 1], columns[end])) ++end;
      after[end].push_back(insert);
    }
  }
  return found;
}

}  // namespace zenk
