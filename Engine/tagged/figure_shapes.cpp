/*
 * Cuts figures along containers, groups and text, and then tidies the shapes. Whatever changes a
 * shape has to end with fit_box(), which keeps box and dropped in step with it. The split
 * functions leave one part in the given figure and append the other to parse.figures, and
 * tidy_figures() does the same with pieces that have no simple outline. Dropped figures stay in
 * the list with their mark, so later steps must skip them.
 */
#include "Engine/tagged/figure_shapes.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

namespace zenk {
namespace {

constexpr i32 GROUP_MARGIN = 5;  // around groups, in pixels
constexpr i32 NARROW = 11;       // up to here a rectangle is no part of a picture
constexpr i32 FLAT = 6;          // the same for those at its top and bottom
constexpr i32 MOST_STEP = 10;    // at a side, that is cut off

void remove_narrow_parts(TAG_FIGURE& figure) {
  std::vector<tagRECT> rects = figure.shape.GetRectArray();
  if (std::erase_if(rects, [](const tagRECT& rect) { return rect.width() < NARROW; }) == 0) return;
  figure.shape = SSFT_Shape(rects);
  fit_box(figure);
}

void remove_flat_ends(TAG_FIGURE& figure) {
  const std::vector<tagRECT>& rects = figure.shape.GetRectArray();
  const auto is_high = [](const tagRECT& rect) { return rect.height() >= FLAT; };
  const auto first = std::ranges::find_if(rects, is_high);
  // Flat rectangles between high ones stay: heights 3, 20, 4, 30, 5 become 20, 4, 30. When none is
  // high, both ends meet behind the last one and the shape gets empty.
  const auto last = std::find_if(rects.rbegin(), std::make_reverse_iterator(first), is_high).base();
  figure.shape = SSFT_Shape(std::vector<tagRECT>(first, last));
}

std::vector<tagRECT> mirrored(std::vector<tagRECT> rects) {
  for (tagRECT& rect : rects) rect = mirrored(rect);
  return rects;
}

// The strips by which rows of a pizza box stick out to the left of those above or below them by a little.
std::vector<tagRECT> small_steps(const std::vector<tagRECT>& rects) {
  std::vector<tagRECT> strips;
  tagRECT run = rects.front();
  for (std::size_t i = 1; i < rects.size(); ++i) {
    const tagRECT& rect = rects[i];
    const i32 step = rect.left - run.left;
    // A strip goes only if the row on its other side still shares columns afterwards, or the
    // outline would fall apart. With left sides at 100, 104 and 98 and wide rows, the first loses
    // 4 pixels and the third 6, and all begin at 104.
    const bool run_sticks_out = step > 0 && step <= MOST_STEP && (i < 2 || rects[i - 2].right > rect.left);
    const bool sticks_out = step < 0 && step >= -MOST_STEP && (i + 1 == rects.size() || rects[i + 1].right > run.left);
    if (step != 0 && !run_sticks_out && !sticks_out) {
      run = rect;
      continue;
    }
    if (sticks_out) strips.push_back({rect.left, rect.top, run.left, rect.bottom});
    if (run_sticks_out) {
      // The strip covers the whole run, since rows joined before have the same left side by now.
      strips.push_back({run.left, run.top, rect.left, rect.top});
      run.left = rect.left;
    }
    run.bottom = rect.bottom;
    run.right = std::max(run.right, rect.right);
  }
  return strips;
}

void remove_small_steps(TAG_FIGURE& figure) {
  if (figure.shape.GetRectCount() > 1) figure.shape.Remove(SSFT_Shape(small_steps(figure.shape.GetRectArray())));
  // The right side is done as a left one in the mirror, and mirroring the strips again puts them
  // in place. The count is taken anew because the first cut may have changed it.
  if (figure.shape.GetRectCount() > 1)
    figure.shape.Remove(SSFT_Shape(mirrored(small_steps(mirrored(figure.shape.GetRectArray())))));
}

}  // namespace

void fit_box(TAG_FIGURE& figure) {
  figure.dropped = figure.shape.IsEmpty();
  // An empty shape has no bounds to offer, so the old box stays.
  if (!figure.dropped) figure.box = figure.shape.GetBoundRectangle();
}

void cut_from_figure(TAG_FIGURE& figure, const SSFT_Shape& shape, i32 margin) {
  std::vector<tagRECT> rects = shape.GetRectArray();
  for (tagRECT& rect : rects) rect = grown(rect, margin);
  figure.shape.Remove(SSFT_Shape(rects));
  fit_box(figure);
}

void split_by_container(TaggedPdfParse& parse, TAG_FIGURE& figure, TAG_REGION& container) {
  const SSFT_Shape whole = figure.shape;
  figure.shape.Remove(container.shape);
  if (figure.shape.IsEmpty()) {
    // Nothing sticks out of the container: the figure gets its shape back, and its box still fits.
    figure.shape = whole;
    figure.container = &container;
    return;
  }
  fit_box(figure);
  TAG_FIGURE inside = figure;
  inside.shape = whole;
  // Whole minus outside is the part inside. It is empty when the two never met, and then no second
  // figure is added.
  inside.shape.Remove(figure.shape);
  inside.container = &container;
  fit_box(inside);
  if (!inside.dropped) parse.figures.push_back(std::move(inside));
}

void split_by_group(TaggedPdfParse& parse, TAG_FIGURE& figure, TAG_GROUP& group) {
  TAG_FIGURE outside = figure;
  outside.group = nullptr;
  // With a group from 100 on, a figure that starts at 50 keeps 50 to 95 outside and begins at 100
  // inside. The strip between belongs to neither.
  outside.shape.Remove(grown(group.box, GROUP_MARGIN));
  fit_box(outside);
  figure.shape.InterSection(SSFT_Shape(group.box));
  if (figure.shape.IsEmpty()) {
    figure = std::move(outside);
    return;
  }
  figure.group = &group;
  fit_box(figure);
  if (!outside.dropped) parse.figures.push_back(std::move(outside));
}

std::vector<SSFT_Shape> pizza_boxes(std::vector<tagRECT> rects) {
  std::vector<SSFT_Shape> pieces;
  while (!rects.empty()) {
    std::vector<tagRECT> piece, left_over;
    for (const tagRECT& rect : rects) {
      // The first rectangle of each round always fits, so the list shrinks and the loop ends.
      const bool fits = piece.empty() || (rect.top == piece.back().bottom && share_columns(rect, piece.back()));
      (fits ? piece : left_over).push_back(rect);
    }
    pieces.emplace_back(piece);
    rects = std::move(left_over);
  }
  return pieces;
}

void tidy_figures(TaggedPdfParse& parse) {
  for (std::size_t i = 0; i < parse.figures.size(); ++i) {
    TAG_FIGURE& figure = parse.figures[i];
    if (figure.dropped) continue;
    remove_narrow_parts(figure);
    if (figure.dropped) continue;
    if (!figure.shape.IsPizzaBox()) {
      std::vector<SSFT_Shape> pieces = pizza_boxes(figure.shape.GetRectArray());
      figure.shape = std::move(pieces.front());
      for (std::size_t n = 1; n < pieces.size(); ++n) {
        // The copy keeps container and group. It is appended, so this loop comes to it later and
        // tidies it too; the reference to figure is used further on and must survive the growth of
        // the list.
        TAG_FIGURE& piece = parse.figures.emplace_back(figure);
        piece.shape = std::move(pieces[n]);
        fit_box(piece);
      }
    }
    remove_flat_ends(figure);
    remove_small_steps(figure);
    fit_box(figure);
  }
}

}  // namespace zenk
