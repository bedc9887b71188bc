/*
 * Finds the left edge of a column of labels by reading pixels. For each box LabelSearch walks
 * leftwards until a wide blank stretch, a rule or the image's edge ends the label;
 * find_field_labels joins the results and then checks that blank rows part the labels. The boxes
 * must come in order from top to bottom.
 */
#include "host/decomposition/field_labels.h"

#include <algorithm>

namespace zenk {

namespace {

// Looks for a box's label from the box leftwards. Lengths are parts of an inch.
class LabelSearch {
 public:
  explicit LabelSearch(const CImage& bw) : bw_(bw), inch_(std::max(bw.x_res, 1)) {}

  // The columns of pixels that it takes up, nothing when there is none.
  std::optional<tagRECT> left_of(const tagRECT& box) const {
    const i32 widest_gap = 5 * inch_ / 2, widest_label = 5 * inch_ / 2, widest_space = inch_ / 6, edge = inch_ / 30;
    const i32 inset = box.height() / 10;  // the frame may reach out a little
    tagRECT label{0, box.top + inset, 0, box.bottom - inset};
    i32 blank = 0;
    // At 300 dots per inch the walk begins 10 pixels outside the box, gives up after more than 750
    // blank columns, and once in a label stops after more than 50.
    for (i32 x = box.left - edge; x >= 0; --x) {
      const i32 ink = ink_in_column(x, label.top, label.bottom);
      if (ink == label.height()) break;  // a rule
      if (ink > 0) {
        if (label.right == 0) label.right = x + 1;
        label.left = x, blank = 0;
        if (label.width() > widest_label) return {};
      } else if (++blank > (label.right == 0 ? widest_gap : widest_space)) {
        break;
      }
    }
    return label.right > 0 ? std::optional(label) : std::nullopt;
  }

  bool is_blank(i32 y, i32 from, i32 to) const {
    for (i32 x = from; x < to; ++x)
      if (bw_.GetPixel(x, y)) return false;
    return true;
  }

 private:
  i32 ink_in_column(i32 x, i32 from, i32 to) const {
    i32 ink = 0;
    for (i32 y = from; y < to; ++y) ink += bw_.GetPixel(x, y) != 0;
    return ink;
  }

  const CImage& bw_;
  i32 inch_;
};

}  // namespace

std::optional<i32> find_field_labels(const CImage& bw, std::span<const tagRECT> boxes) {
  const auto nearly_all = [](std::ptrdiff_t count, std::ptrdiff_t all) { return 5 * count >= 4 * all; };
  const LabelSearch search(bw);
  tagRECT labels{bw.width, 0, 0, 0};
  std::ptrdiff_t found = 0, parted = 0;
  for (const tagRECT& box : boxes) {
    // Columns are read over the box's height, so one box beyond the top or bottom of the image
    // ends the search for all.
    if (intersection(box, bw.bounds()).height() != box.height()) return {};
    const std::optional<tagRECT> label = search.left_of(box);
    if (!label) continue;
    labels.left = std::min(labels.left, label->left), labels.right = std::max(labels.right, label->right);
    ++found;
  }
  // Four labels for five boxes will do, but four boxes need all four.
  if (boxes.size() < 2 || !nearly_all(found, std::ssize(boxes))) return {};
  for (std::size_t i = 1; i < boxes.size(); ++i)
    parted += search.is_blank((boxes[i - 1].bottom + boxes[i].top) / 2, labels.left, labels.right);
  return nearly_all(parted, std::ssize(boxes) - 1) ? std::optional(labels.left) : std::nullopt;
}

}  // namespace zenk
