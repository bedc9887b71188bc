/*
 * Finds the box that holds the content of a page and turns what lies outside it into noise, apart
 * from a few kinds that may stand there. The search starts from the columns and repeats a row of
 * steps, from sure text to doubtful pieces, until the box stops growing. The letter sizes and the
 * best score found in the sure text steer the later steps. Text regions that are demoted join the
 * non-text list, which is gone through after them.
 */
#include "Engine/blocking/noise/content_box.h"

#include <algorithm>
#include <cmath>
#include <memory>
#include <utility>

#include "Core/ocrclass/letters/clump_measures.h"
#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/regions/region_tree.h"
#include "Engine/blocking/lines/dashed_number.h"
#include "Engine/blocking/lines/line_clump_links.h"
#include "Engine/blocking/records/region_blocking.h"
#include "Engine/pparse/records/decomp_flags.h"

namespace zenk {

namespace {

using REGIONS = std::vector<POLY_REGN*>;

constexpr i32 MUCH_TEXT = 500;  // line score of a region

// Lines without a blocking record are passed over, so a region may yield no letters at all;
// callers have to bear a count of zero.
template <class VISIT>
void for_each_letter(const POLY_REGN& region, VISIT visit) {
  for (const LINE_REC* line : region.lines)
    if (line->bk_line)
      for (const CLUMP* clump : blocking_of(*line).clumps) visit(*clump);
}

// Median height of the letters; 0 for a region without lines.
i32 letter_size(const POLY_REGN& region) {
  const BK_REGN* const text = blocking_of(region);
  return text ? text->med_size : 0;
}

// --- The box ---

class ContentBox {
 public:
  // The box is the caller's own and grows in place. At 300 dpi near_ is 60 pixels and far_ is 20.
  ContentBox(const CONTENT_SEARCH& page, I2BOX& box)
      : page_(page), box_(box), near_(page.dpi / 5), far_(page.dpi / 15), dpi_(page.dpi) {}

  // The order matters: the sure texts set the score and the letter sizes that the later steps
  // compare with, and those steps measure distances from the box as grown so far.
  void grow() {
    if (page_.flags & DECOMP_ZONE_MARKS)
      for (const POLY_REGN* region : page_.others)
        if (region->type == IGNORE_REGN && region_test_flags(*region, POLY_REGN::FROM_ZONE)) box_ |= region->box;
    take_sure_texts();
    take_single_rows();
    take_pictures_near_content();
    take_texts_above_and_below();
    take_texts_beside();
    take_wide_pictures();
    take_what_is_left();
  }

 private:
  // Integer halves: the best score must be at least 1002, as 1001 / 2 is just 500.
  bool has_much_text() const { return best_score_ / 2 > MUCH_TEXT; }

  // With the frame or the table around it.
  void absorb(const POLY_REGN& region) {
    box_ |= region.box;
    // Climbs to the nearest frame or table and stops there; frames further out are not added.
    for (const POLY_BASE* node = region.parent; node; node = node->parent)
      if (const POLY_REGN* around = as_region(node);
          around && (around->type == BOX_REGN || around->type == CONT_TABLE_REGN)) {
        box_ |= around->box;
        return;
      }
  }
  // Only sure text comes through here. Later steps call absorb() alone, so that doubtful regions
  // cannot widen the range of letter sizes they are measured by.
  void absorb_text(const POLY_REGN& region) {
    absorb(region);
    const i32 size = letter_size(region);
    if (size <= 0) return;
    smallest_ = std::min(smallest_, size);
    largest_ = std::max(largest_, size);
  }

  void take_sure_texts() {
    constexpr i32 USUAL_WIDTH = 2480;  // pixels; on a smaller page any text counts
    const i32 floor = page_.width < USUAL_WIDTH ? 0 : MUCH_TEXT;
    for (const POLY_REGN* region : page_.texts) {
      best_score_ = std::max(best_score_, region->textline);
      if (region->textline > floor || region->text_state == STATE_YES) absorb_text(*region);
    }
    // On a page with little text the measure is relative: with a best score of 600, regions from
    // 300 up count, too.
    if (has_much_text()) return;
    for (const POLY_REGN* region : page_.texts)
      if (region->textline >= best_score_ / 2) absorb_text(*region);
  }

  void take_single_rows() {
    constexpr f64 LEAST_HEIGHT = 0.72, MARGIN = 0.006;
    const f64 margin = MARGIN * page_.width;
    for (const POLY_REGN* region : page_.texts) {
      const I2BOX& row = region->box;
      // Rows that touch the outer 0.6 percent of the width are left out, about 15 pixels on a page
      // of 2480.
      if (row.height() > LEAST_HEIGHT * smallest_ && row.x0 > margin && row.x1 < page_.width - margin &&
          region_lines_one_row(*region, box_, page_.width, near_, far_))
        absorb(*region);
    }
  }

  void take_pictures_near_content() {
    // Collected apart and added at the end, so that all pictures are measured against the same box
    // and their order does not matter.
    I2BOX pictures;
    for (const POLY_REGN* region : page_.others)
      if (belongs_to_content(*region)) pictures |= region->box;
    box_ |= pictures;
  }
  bool belongs_to_content(const POLY_REGN& region) const {
    const I2BOX& box = region.box;
    // A frame as large as the page would make everything content.
    if (region.type == BOX_REGN && box == I2BOX(0, 0, page_.width, page_.height)) return false;
    const bool is_noise = region.type == NOISE_REGN;
    if (is_noise && region_test_flags(region, POLY_REGN::FROM_ZONE)) return true;
    if (!is_noise && distance_to_content(box) <= distance_to_edge(box)) return true;
    if (region.block_state == STATE_YES || region.table_state == STATE_YES) return true;
    // At 300 dpi a large region has more than 585 pixels both ways. It counts however near the
    // edge it lies, as does one that fills over half the page in both directions.
    const bool is_large = box.width() > LARGE * dpi_ && box.height() > LARGE * dpi_;
    return is_large || (2 * box.height() > page_.height && 2 * box.width() > page_.width);
  }
  i32 distance_to_content(const I2BOX& box) const {
    // Measured from the middle of the region; 0 within the span. Off a corner the smaller distance
    // counts: 50 to the side and 100 below give 50. Otherwise the larger one does, as the other is
    // 0.
    const auto beyond = [](i32 v, i32 from, i32 to) { return std::max({from - v, v - to, 0}); };
    const i32 x = beyond((box.x0 + box.x1) / 2, box_.x0, box_.x1), y = beyond((box.y0 + box.y1) / 2, box_.y0, box_.y1);
    return x > 0 && y > 0 ? std::min(x, y) : std::max(x, y);
  }
  i32 distance_to_edge(const I2BOX& box) const {
    return std::min({static_cast<i32>(box.x0), static_cast<i32>(box.y0), page_.width - box.x1, page_.height - box.y1});
  }

  // Closer to the content than to the edge, or else of larger letters; and no long thin strip.
  void take_texts_above_and_below() {
    constexpr f64 LEAST_SIZE = 0.5, LARGE_SIZE = 1.5;
    constexpr i32 LEAST_SCORE = 32;
    for (const POLY_REGN* region : page_.texts) {
      const I2BOX& text = region->box;
      const i32 score = region->textline, size = letter_size(*region), height = text.height();
      // Rejecting flat boxes here also guards the division by the height further down.
      if (box_.h_overlap(text) <= 0 || score < 0 || size < LEAST_SIZE * smallest_ || height <= 0) continue;
      // Above the content the gap may be up to twice the distance to the page's top: for content
      // from 300, text from 100 to 140 is near (160 < 200), but text from 70 to 110 is not (190 >
      // 140). Below, the plain distance to the bottom is the limit. On the side that does not
      // apply the gap is negative and passes.
      const bool is_near = box_.y0 - text.y1 < 2 * text.y0 && text.y0 - box_.y1 < page_.height - text.y1;
      if (!is_near && (size < LARGE_SIZE * smallest_ || score < LEAST_SCORE)) continue;
      // The flatter the box, the more score it needs: 800 by 20 pixels asks for more than 39.
      if (score > std::max(text.width() / height - 1, 0)) absorb(*region);
    }
  }

  void take_texts_beside() {
    constexpr i32 WEIGHT = 32, STRONG = 100;
    constexpr f64 LEAST_SIZE = 0.5, MOST_SIZE = 1.5;
    // Scales the demand down on pages with little text: a best score of 600 gives 300 * 32 / 500,
    // that is 19.
    const i32 floor = has_much_text() ? WEIGHT : best_score_ / 2 * WEIGHT / MUCH_TEXT;
    for (const POLY_REGN* region : page_.texts) {
      const I2BOX& text = region->box;
      const i32 score = region->textline, size = letter_size(*region);
      // Text that shares no height with the box has to be strong to be looked at further.
      if (box_.v_overlap(text) <= 0 && score <= STRONG) continue;
      const bool is_near = box_.x0 - text.x1 < text.x0 && text.x0 - box_.x1 < page_.width - text.x1;
      if (is_near && score >= floor && size <= MOST_SIZE * largest_ && size >= LEAST_SIZE * smallest_) absorb(*region);
    }
  }

  void take_wide_pictures() {
    const f64 wide = WIDE * dpi_, thin = THIN * dpi_;
    for (const POLY_REGN* region : page_.others) {
      const I2BOX& box = region->box;
      if (box.width() <= wide || box.height() <= thin) continue;
      const i32 to_side = std::min<i32>(box.x0, page_.width - box.x1),
                to_end = std::min<i32>(box.y0, page_.height - box.y1);
      // Something close to a side that ends within that half of the page: on a width of 2480, a
      // piece 400 wide and 100 high that starts at 20 is taken for the scanner's edge.
      const bool is_scanner_edge = to_side <= box.height() && 2 * (box.width() + to_side) <= page_.width;
      if (!is_scanner_edge && to_end > WIDE * thin) box_ |= box;
    }
    // The next two loops come later because they skip what the box already contains, and it has
    // just grown.
    for (const POLY_REGN* region : page_.others)
      if (is_drawn(*region)) box_ |= region->box;
    for (const POLY_REGN* region : page_.others)
      if (is_solid_picture(*region)) box_ |= region->box;
  }
  // Of many strokes, as line drawings are.
  bool is_drawn(const POLY_REGN& region) const {
    constexpr i32 MANY = 10;
    constexpr f64 SHARE = 0.6;
    // The shorter side must exceed half an inch. The outlines are counted only after these cheaper
    // tests.
    if (box_.contains(region.box) || 2 * std::min(region.box.width(), region.box.height()) <= dpi_) return false;
    const OUTLINE_COUNTS counts = count_outline_classes(region);
    return counts.fairly_straight > MANY && counts.fairly_straight > SHARE * counts.all;
  }
  bool is_solid_picture(const POLY_REGN& region) const {
    constexpr f64 SOLID = 0.6;
    const I2BOX& box = region.box;
    const bool is_large = box.width() > LARGE * dpi_ && 2 * box.width() > page_.width && box.height() > THIN * dpi_;
    if (!is_picture(region) || !is_large || box_.contains(box)) return false;
    // The cast comes before the product, so that the area of a very large picture cannot overflow
    // an i32.
    const f64 area = static_cast<f64>(box.width()) * box.height(), ink = poly_area_of_text(region);
    // Over 60 percent of ink is enough anywhere; over half is enough only away from the page's
    // edge.
    return ink > SOLID * area || (distance_to_edge(box) > far_ && 2 * ink > area);
  }

  void take_what_is_left() {
    constexpr i32 LEAST_LETTERS = 5, TOLERANCE = 4;
    const bool by_shape = page_.flags & DECOMP_VERTICAL;
    // A fixed copy: it does not follow the box as this loop makes it grow, so a row of small
    // pieces cannot pull each other in within one pass.
    I2BOX around = box_;
    around.outset(TOLERANCE);
    for (const POLY_REGN* region : page_.texts)
      if (!box_.contains(region->box) && (region_looks_textual(*region, LEAST_LETTERS, by_shape) ||
                                          around.contains(region->box) || is_number(*region)))
        absorb(*region);
  }
  // The number of a typed page stands anywhere above or below the text. Its characters are as tall as each other and no
  // taller than the text has them; those of dirt are not.
  bool is_number(const POLY_REGN& region) const {
    constexpr f64 SAME_HEIGHT = 1.2, LEAST_SIZE = 0.72, MOST_SIZE = 1.5, MOST_DASHED = 2.4;
    constexpr i32 DASH = 4;  // times lower than the characters; specks are, too
    const i32 size = letter_size(region);
    std::vector<const CLUMP*> row;
    for_each_letter(region, [&row](const CLUMP& clump) { row.push_back(&clump); });
    // Tried before the test for a single line, with the letters of all lines in one row.
    if (is_dashed_number(row, LEAST_SIZE * smallest_, MOST_DASHED * largest_)) return true;
    if (region.lines.size() != 1 || size < LEAST_SIZE * smallest_ || size > MOST_SIZE * largest_) return false;
    i32 alike = 0, others = 0;
    for_each_letter(region, [&](const CLUMP& clump) {
      // Pieces lower than a quarter of the letter size count neither for nor against: under 10
      // pixels for a size of 40.
      if (DASH * clump.box.height() < size) return;
      const bool is_letter = reads_as_alnum(clump) && approximately_equal_int(clump.box.height(), size, SAME_HEIGHT);
      ++(is_letter ? alike : others);
    });
    return alike >= 2 && alike >= others;
  }

  static constexpr f64 LARGE = 1.95, WIDE = 0.7, THIN = 0.2;  // inches

  const CONTENT_SEARCH& page_;
  I2BOX& box_;
  const i32 near_, far_, dpi_;
  i32 best_score_ = 0;
  // Neutral starts for min and max. While no sure text has been found, they also keep letters of
  // ordinary size from passing the tests against them.
  i32 smallest_ = 32767, largest_ = 0;  // sizes of letters in what is text beyond doubt
};

}  // namespace

void estimate_content_box(const CONTENT_SEARCH& page, I2BOX& box) { ContentBox(page, box).grow(); }

// Neighbouring lines must overlap by 80 percent of the lower one's height, 24 pixels for heights
// of 40 and 30. A region without lines or without blocking data is no row.
bool region_lines_one_row(const POLY_REGN& region, const I2BOX& box, i32 page_width, i32 near, i32 far) {
  constexpr f64 SAME_ROW = 0.8;
  constexpr i32 LEAST_HEIGHT = 10, MOST_DASHES = 2;
  const LINE_REC* const first = region.lines.front();
  if (!first || !first->bk_line) return false;
  for (const LINE_REC *line = first, *next; (next = region.lines.get_next(line)); line = next)
    if (next->box.v_overlap(line->box) < SAME_ROW * std::min(line->box.height(), next->box.height())) return false;
  const I2BOX& row = region.box;
  if (row.height() < LEAST_HEIGHT) return false;
  // Fails only deep inside the box. A row above or below it has a negative distance on one side
  // and passes.
  if (row.y0 - box.y0 > near && box.y1 - row.y1 > near) return false;
  const i32 left = row.x0 - box.x0, right = box.x1 - row.x1;
  const auto is_in_middle = [near](i32 before, i32 behind) { return std::abs(before - behind) <= 4 * near; };
  // At 300 dpi a row set in by more than 240 pixels on both sides must be centred, in the box or
  // on the page, to within 240 pixels.
  if (left > 4 * near && right > 4 * near && !is_in_middle(left, right) && !is_in_middle(row.x0, page_width - row.x1))
    return false;
  const BK_LINE& line = blocking_of(*first);
  i32 dashes = 0;
  for (const CLUMP* clump : line.clumps) {
    // Clumps more than twice as wide as high count as dashes. Two are allowed, but one longer than
    // `far` rules the row out, as a drawn rule would be.
    if (clump->box.width() <= 2 * clump->box.height()) continue;
    if (clump->box.width() > far) return false;
    ++dashes;
  }
  return !line.clumps.empty() && dashes <= MOST_DASHES;
}

OUTLINE_COUNTS count_outline_classes(const POLY_BASE& node) {
  constexpr int FAIRLY_STRAIGHT = 1;
  OUTLINE_COUNTS counts;
  // Walks the whole tree under the node, but counts only the outlines in it.
  poly_tree_visit(node, [&counts](const POLY_BASE& child) {
    if (child.kind != POLYT_STEP) return;
    ++counts.all;
    counts.fairly_straight += poly_shape_class(child) == FAIRLY_STRAIGHT;
  });
  return counts;
}

bool region_looks_textual(const POLY_REGN& region, i32 least, bool by_shape) {
  constexpr f32 LEAST_SHAPE_FACTOR = 2;
  i32 good = 0, bad = 0;
  for_each_letter(region, [&](const CLUMP& clump) {
    const bool is_letter = by_shape ? clump_shape_factor(clump) >= LEAST_SHAPE_FACTOR : reads_as_alnum(clump);
    ++(is_letter ? good : bad);
  });
  // No letters at all would pass the first test as 0 against 0; the minimum is what stops that.
  return good >= bad && good >= least;
}

// --- What lies outside ---

namespace {

// Wide characters one below the other: text that stands upright, seen from the side.
bool is_column_of_characters(const POLY_REGN& region, i32 dpi) {
  constexpr i32 LEAST_LETTERS = 5, LEAST_LINES = 5, LEAST_OUTLINES = 7, LEAST_RATIO = 6;
  constexpr f64 RAGGED = 0.3, WIDEST = 2.2, LETTERS_A_LINE = 1.3, SPACED = 1.5;
  if (region.type != TEXT_REGN || region.box.height() <= LEAST_RATIO * region.box.width()) return false;
  const i32 small = dpi / 30, lines = region.lines.size();
  i32 outlines = 0;
  f64 widths = 0, heights = 0, left = 0, right = 0, line_heights = 0;
  for (const LINE_REC* line : region.lines) line_heights += line->box.height();
  std::vector<const CLUMP*> letters;
  for_each_letter(region, [&](const CLUMP& clump) {
    // Specks under a thirtieth of an inch both ways are dropped, so that they do not blur the
    // edges of the column.
    if (clump.box.width() < small && clump.box.height() < small) return;
    letters.push_back(&clump);
    left += clump.box.x0, right += clump.box.x1;
    for (const POLY_STEP* outline : clump.outlines)
      ++outlines, widths += outline->box.width(), heights += outline->box.height();
  });
  const i32 count = static_cast<i32>(letters.size());
  // Besides asking for enough characters that are wider than high, this keeps the divisions below
  // from a count of zero.
  if (count < LEAST_LETTERS || lines < LEAST_LINES || outlines < LEAST_OUTLINES || widths < heights) return false;
  left /= count, right /= count;
  f64 off_left = 0, off_right = 0;
  for (const CLUMP* clump : letters)
    off_left += std::abs(clump->box.x0 - left), off_right += std::abs(clump->box.x1 - right);
  const f64 width = widths / outlines;
  // One straight edge is enough, left or right. Ten lines may hold 12 clumps at most (13 > 12),
  // and the gaps between lines may add up to less than half the height of the lines.
  return std::min(off_left, off_right) / count <= RAGGED * width && region.box.width() < WIDEST * width &&
         LETTERS_A_LINE * lines > count && region.box.height() < SPACED * line_heights;
}

void become(POLY_REGN& region, REGION_TYPE type) {
  region.type = type;
  // The flag marks a graphic that may hold upright text. demote_others() reads it and spares such
  // a region; any other type loses the flag.
  region_set_flags(region, POLY_REGN::VERTICAL_TEXT, type == GRAPHIC_REGN);
}

void demote_texts(BlockingJob& job, const I2BOX& content) {
  std::erase_if(job.text_regions, [&](POLY_REGN* region) {
    if (content.contains(region->box)) return false;
    const bool may_stand = !(job.flags & DECOMP_VERTICAL) && is_column_of_characters(*region, job.image.x_resolution());
    become(*region, may_stand ? GRAPHIC_REGN : NOISE_REGN);
    job.nontext_regions.push_back(region);
    return true;
  });
}

bool is_coloured(const POLY_REGN& region, const u8* palette) {
  constexpr u8 DARK = 30;
  const i32 colour = poly_color(region);
  // Tested before the palette is indexed by three bytes a colour, so that no index beyond its
  // range is used.
  if (!palette || colour >= POLY_NO_COLOR || !region_test_flags(region, POLY_REGN::FRAME)) return false;
  const u8* const rgb = palette + 3 * colour;
  return std::max({rgb[0], rgb[1], rgb[2]}) > DARK;
}

void demote_others(const BlockingJob& job, const I2BOX& content) {
  for (POLY_REGN* region : job.nontext_regions) {
    if (content.contains(region->box) || is_coloured(*region, job.palette)) continue;
    const bool may_hold_text = region->type == TABLE_REGN || region->type == BOX_REGN || region->type == CELL_REGN;
    // Tables, frames and cells stay if a direct child is still text. This relies on demote_texts()
    // having run, which has already changed the type of texts outside the box.
    const bool is_content = may_hold_text ? std::ranges::any_of(region->children,
                                                                [](const POLY_BASE* node) {
                                                                  const POLY_REGN* child = as_region(node);
                                                                  return child && child->type == TEXT_REGN;
                                                                })
                                          : region_test_flags(*region, POLY_REGN::VERTICAL_TEXT);
    if (!is_content) become(*region, NOISE_REGN);
  }
}

// Has to come before the box is searched: the regions taken out here no longer count there, and
// frames lose a block state that would have made them content by itself.
void settle_ignored_regions(REGIONS& others) {
  std::erase_if(others, [](POLY_REGN* region) {
    if (region->type == IGNORE_REGN && !region_test_flags(*region, POLY_REGN::FROM_ZONE)) {
      region->type = NOISE_REGN;
      region->block_state = STATE_NO;
      return true;
    }
    if (region_test_flags(*region, POLY_REGN::FRAME)) region->block_state = STATE_UNDECIDED;
    return false;
  });
}

}  // namespace

void reconcile_regions(BlockingJob& job) {
  for (POLY_REGN* region : job.text_regions) lines_take_clumps(*region);
  // A copy, because demote_texts() takes regions out of the job's list, and those must get their
  // clumps back at the end as well.
  const REGIONS texts = job.text_regions;
  settle_ignored_regions(job.nontext_regions);

  const i32 width = job.image.x_size(), height = job.image.y_size();
  const CONTENT_SEARCH page{width, height, job.image.x_resolution(), job.text_regions, job.nontext_regions, job.flags};
  I2BOX content;
  for (const POLY_BASE* column : job.columns) content |= column->box;
  I2BOX before;
  // A larger box can bring further regions within reach. It only ever grows, and by the boxes of a
  // fixed set of regions, so the loop comes to an end.
  do {
    before = content;
    estimate_content_box(page, content);
  } while (content != before);
  // With nothing found the whole page is content, and no region within it is demoted.
  if (content.is_empty()) content = I2BOX(0, 0, width, height);

  auto region = std::make_unique<POLY_REGN>();
  region->type = NOISE_REGN;
  vect_set_box(*region, content);
  // The list of columns takes over the new region, which carries the content box under the type of
  // noise.
  job.columns.append_at_end(region.release());
  demote_texts(job, content);
  demote_others(job, content);
  for (POLY_REGN* text : texts) region_takes_clumps(*text);
}

}  // namespace zenk
