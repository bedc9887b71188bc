/*
 * Makes boxes with lines out of the letters of tagged paragraphs, and shares the page between them
 * and figures, tables and groups. First add_paragboxes() moves letters into boxes, region by
 * region. The lines are then what cut_paragraphs_from_figures() takes out of figures and what
 * separate_paragboxes() splits boxes by. Boxes that cannot be split there get the mark reshape,
 * and complete_paragboxes() rebuilds and settles those with it. All of them work on one
 * TaggedPdfParse and mark blocks as dropped instead of erasing them, so pointers and references to
 * blocks stay good.
 */
#include "Engine/tagged/paragraph_boxes.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "Engine/tagged/figure_shapes.h"
#include "Engine/tagged/paragraph_shapes.h"
#include "Engine/tagged/tagged_views.h"
#include "thresholds/layer_thresholds.h"

namespace zenk {
namespace {

constexpr i32 TEXT_MARGIN = 5;  // pixels around lines and paragraphs

// What lies in an area, from several sources.
class OBSTACLES {
 public:
  explicit OBSTACLES(const tagRECT& area) : area_(area) {}
  void add(const tagRECT& rect) {
    // Rectangles are kept whole even if they only partly lie in the area; those that miss it are
    // left out to keep the shape small.
    if (meet(rect, area_)) rects_.push_back(rect);
  }
  void add(const SSFT_Shape& shape) {
    for (const tagRECT& rect : shape.GetRectArray()) add(rect);
  }
  // Those of all groups, but for the block's own.
  void add_groups(const TaggedPdfParse& parse, const TAG_BLOCK& block) {
    if (!block.own_group()) return add(parse.group_shape);
    // Without this a block would be blocked by the very group it belongs to. It works on a copy,
    // as the shape of all groups is still needed.
    SSFT_Shape others = parse.group_shape;
    others.Remove(block.own_group()->box);
    add(others);
  }
  // Only live blocks of the same container count. A paragraph box that looks for its neighbours
  // passes itself as `without`, or it would be its own obstacle.
  template <class BLOCKS>
  void add_blocks(const BLOCKS& blocks, const TAG_REGION* container, const TAG_BLOCK* without = nullptr) {
    for (const auto& block : blocks)
      if (!block.dropped && block.container == container && &block != without && meet(block.box, area_))
        add(block.shape);
  }
  SSFT_Shape shape() const { return SSFT_Shape(rects_); }

 private:
  const tagRECT area_;
  std::vector<tagRECT> rects_;
};

// What a region's box has beside the region.
SSFT_Shape outside_of(const TaggedPdfParse& parse, const TAG_REGION& region) {
  // For the page everything that containers cover is outside. A region of a single rectangle fills
  // its box and has nothing beside it.
  if (region.is_page) return parse.container_shape;
  if (region.shape.GetRectCount() < 2) return {};
  SSFT_Shape outside(region.box);
  outside.Remove(region.shape);
  return outside;
}

PARAGBOX& add_box(TaggedPdfParse& parse, const TAG_BLOCK& like, i32 order) {
  // The boxes are in a deque, so appending one leaves references to the others valid; the
  // splitting below counts on that.
  PARAGBOX& box = parse.paragraph_boxes.emplace_back();
  box.group = like.group, box.container = like.container, box.section = like.section, box.order = order;
  return box;
}

// --- Letters into boxes ---

// What lies in a region that the tags must leave alone is no part of the paragraph.
void leave_to_others(TaggedPdfParse& parse, TAG_PARA& paragraph) {
  if (!parse.other_shape.IsIntersect(paragraph.box)) return;
  const auto other = std::ranges::find_if(
      parse.other_regions, [&paragraph](const TAG_REGION& region) { return region.shape.IsIntersect(paragraph.box); });
  const bool lies_in_one = other != parse.other_regions.end() && other->shape.IsContain(paragraph.box);
  // Only letters that touch a foreign region go. The paragraph counts as no longer intact just
  // when some really went, not when merely its box touches.
  if (!lies_in_one && std::erase_if(paragraph.letters, [&parse](const tagRECT& letter) {
                        return parse.other_shape.IsIntersect(letter);
                      }) > 0)
    paragraph.intact = false;
  paragraph.dropped = lies_in_one || paragraph.letters.empty();
}

void box_in_region(TaggedPdfParse& parse, TAG_PARA& paragraph, TAG_REGION& region) {
  // Partial means that some letters may have to stay: for the page when a container touches the
  // paragraph, for a container when the paragraph sticks out of it.
  const bool is_partial =
      region.is_page ? parse.container_shape.IsIntersect(paragraph.box) : !region.shape.IsContain(paragraph.box);
  if (!region.is_page && !region.shape.IsIntersect(paragraph.box)) return;
  std::vector<tagRECT> letters;
  if (is_partial) {
    const auto stays = [&](const tagRECT& letter) {
      return region.is_page ? parse.container_shape.IsIntersect(letter) : !region.shape.IsContain(letter);
    };
    // The letters that stay move to the front and the others form the returned range, both in
    // reading order, which the lines depend on. Of 10 letters with 6 in the container, 4 stay for
    // later regions.
    const auto rest = std::ranges::stable_partition(paragraph.letters, stays);
    letters.assign(rest.begin(), rest.end());
    paragraph.letters.erase(rest.begin(), rest.end());
  } else {
    letters.swap(paragraph.letters);
  }
  if (paragraph.letters.empty())
    paragraph.dropped = true;
  else
    paragraph.intact = false;
  // No box comes into being without letters, because split_into_lines() takes the first one
  // unasked.
  if (letters.empty()) return;
  PARAGBOX& box = add_box(parse, paragraph, paragraph.order);
  box.container = &region;
  box.letters = std::move(letters);
  // Read after the paragraph was updated, so a box with only a part of the letters is not called
  // intact. A later box with the remaining ones finds the mark as well.
  box.intact = paragraph.intact;
}

// A group holds whole blocks: one that a line of others runs through is none.
void drop_groups_in_lines(TaggedPdfParse& parse, const PARAGBOX& box) {
  // The test against the whole box is a quick way out. A group that stands in a gap between the
  // lines survives.
  for (TAG_GROUP& group : parse.groups)
    if (!group.dropped && &group != box.group && meet(group.box, box.box) &&
        std::ranges::any_of(box.lines, [&group](const tagRECT& line) { return meet(line, group.box); }))
      drop_group(parse, group);
}

// Letters of one box become its lines. Behind a large gap, or where the text goes up into the next column, a new box
// begins.
void split_into_lines(TaggedPdfParse& parse, PARAGBOX& first) {
  constexpr i32 MOST_GAP = 5;  // times the line's height
  // The letters move out first, since the loop puts them back one by one into the same box or into
  // new ones.
  const std::vector<tagRECT> letters = std::move(first.letters);
  first.letters.clear();
  PARAGBOX* box = &first;
  tagRECT line = letters.front();
  const auto end_line = [&] {
    box->lines.push_back(line);
    box->box = united(box->box, line);
  };
  const auto end_box = [&] {
    // For now the shape is the plain rectangle around the lines; obstacles are dealt with in later
    // steps.
    box->shape = SSFT_Shape(box->box);
    drop_groups_in_lines(parse, *box);
  };
  for (const tagRECT& letter : letters) {
    if (share_rows(line, letter)) {
      line = united(line, letter);
    } else {
      end_line();
      const bool is_far = letter.top - line.bottom > MOST_GAP * line.height();
      // Letters that share no rows with the line stand above or below it. For a letter 12 high and
      // a line that begins at 300, a bottom below 304 means up, which allows for a slight overlap.
      const bool goes_up = letter.bottom - line.top < letter.height() / 3;
      if (is_far || goes_up) {
        box->intact = false;
        end_box();
        box = &add_box(parse, first, first.order);
      }
      line = letter;
    }
    // Comes after the change of boxes, so the letter that starts a new box is also its first one.
    box->letters.push_back(letter);
  }
  // The last line and its box are still open when the letters run out.
  end_line();
  end_box();
}

// --- Figures ---

// What lies between two lines that stand beside or below each other.
tagRECT between(const tagRECT& a, const tagRECT& b) {
  // Side by side, the gap is as high as both together: {0, 0, 50, 10} and {60, 2, 100, 12} give
  // {50, 0, 60, 12}. One below the other, it is as wide as the columns they share. Lines that
  // share both or neither have nothing between them.
  if (share_rows(a, b) && !share_columns(a, b))
    return {std::min(a.right, b.right), std::min(a.top, b.top), std::max(a.left, b.left), std::max(a.bottom, b.bottom)};
  if (share_columns(a, b) && !share_rows(a, b))
    return {std::max(a.left, b.left), std::min(a.bottom, b.bottom), std::min(a.right, b.right), std::max(a.top, b.top)};
  return {};
}

// The same for the last line of a paragraph and the first one of the next, when they are near.
tagRECT between_paragraphs(const tagRECT& last, const tagRECT& next) {
  const i32 gap = std::max(last.top, next.top) - std::min(last.bottom, next.bottom);
  if (gap < 1 || gap >= last.height() + next.height()) return {};
  if (share_columns(last, next)) return between(last, next);
  return {std::min(last.left, next.left), std::min(last.bottom, next.bottom), std::max(last.right, next.right),
          std::max(last.top, next.top)};
}

// --- Boxes apart ---

// Blocked parts count for whole lines: no line is cut in two.
void block_whole_lines(const PARAGBOX& box, SSFT_Shape& free) {
  SSFT_Shape blocked(box.box);
  blocked.Remove(free);
  std::vector<tagRECT> widened;
  for (tagRECT rect : blocked.GetRectArray()) {
    const tagRECT before = rect;
    // Needs the lines from top to bottom. With lines at 0 to 20, 30 to 50 and 60 to 80, a part
    // blocked from 35 to 65 grows to 30 to 80, while one from 22 to 28 lies between lines and
    // stays as it is.
    auto line = std::ranges::find_if(box.lines, [&rect](const tagRECT& l) { return l.bottom > rect.top; });
    if (line == box.lines.end()) continue;
    rect.top = std::min(rect.top, line->top);
    line = std::find_if(line, box.lines.end(), [&rect](const tagRECT& l) { return l.bottom >= rect.bottom; });
    if (line != box.lines.end() && line->top < rect.bottom) rect.bottom = line->bottom;
    if (rect != before) widened.push_back(rect);
  }
  // Parts that did not grow are missing from the free shape already.
  free.Remove(SSFT_Shape(widened));
}

// Glues pieces that hold lines together with pieces between them. What is used leaves both lists.
SSFT_Shape glue_pieces(std::vector<SSFT_Shape>& with_lines, std::vector<SSFT_Shape>& others) {
  SSFT_Shape glued = std::move(with_lines.front());
  std::vector<SSFT_Shape> left_over;
  for (std::size_t i = 1; i < with_lines.size(); ++i) {
    SSFT_Shape both = glued;
    both.Union(with_lines[i]);
    // Two pieces join only if some gap piece makes one simple outline of them. The joined piece
    // goes on to meet the following ones, and what finds no glue is left for the next call.
    const auto glue = std::ranges::find_if(others, [&both](const SSFT_Shape& other) {
      SSFT_Shape all = both;
      all.Union(other);
      return all.IsPizzaBox();
    });
    if (glue == others.end()) {
      left_over.push_back(std::move(with_lines[i]));
      continue;
    }
    both.Union(*glue);
    glued = std::move(both);
    others.erase(glue);
  }
  with_lines = std::move(left_over);
  // The front piece is used up in each call, even if nothing was glued to it, so the caller's loop
  // comes to an end.
  return glued;
}

// `free` is what nothing else reaches into.
void split_by_free_shape(TaggedPdfParse& parse, PARAGBOX& box, SSFT_Shape free) {
  box.reshape = box.lines.size() < 2;
  if (box.reshape) return;
  // Goes before the pieces are formed, so that a line which is blocked in part is blocked
  // altogether and cannot end up half in one piece.
  block_whole_lines(box, free);
  std::vector<tagRECT> with_lines, others;
  for (const tagRECT& rect : free.GetRectArray()) {
    const bool has_line = std::ranges::any_of(box.lines, [&rect](const tagRECT& line) { return meet(line, rect); });
    (has_line ? with_lines : others).push_back(rect);
  }
  std::vector<SSFT_Shape> pieces = pizza_boxes(std::move(with_lines)), gaps = pizza_boxes(std::move(others));
  box.reshape = pieces.size() < 2;
  if (box.reshape) return;
  for (bool is_first = true; !pieces.empty() && !box.letters.empty(); is_first = false) {
    const SSFT_Shape piece = glue_pieces(pieces, gaps);
    // If the first round glues all pieces into one, there is nothing to separate. No letter has
    // moved yet, so the box can stay and be reshaped later.
    if (is_first && pieces.empty()) {
      box.reshape = true;
      return;
    }
    // The piece takes the letters it touches, in their order. One that touches two pieces goes
    // with the earlier.
    const auto own = std::ranges::stable_partition(
        box.letters, [&piece](const tagRECT& letter) { return !piece.IsIntersect(letter); });
    if (own.empty()) continue;
    PARAGBOX& part = add_box(parse, box, box.order);
    part.letters.assign(own.begin(), own.end());
    box.letters.erase(own.begin(), own.end());
    // Lines, box and shape of the part come from its own letters, not from the piece.
    split_into_lines(parse, part);
  }
  box.dropped = true;
}

// --- Boxes complete ---

SSFT_Shape lines_of(const PARAGBOX& box) { return SSFT_Shape(box.lines); }

// Where two boxes overlap, the area belongs to the one whose lines stand there.
void share_overlap(PARAGBOX& a, PARAGBOX& b) {
  // Taken before either shape changes, so that both give up the same area.
  SSFT_Shape common = a.shape;
  common.InterSection(b.shape);
  const SSFT_Shape lines_a = lines_of(a), lines_b = lines_of(b);
  const bool holds_a = common.IsIntersect(lines_a), holds_b = common.IsIntersect(lines_b);
  const auto give_up = [&common](PARAGBOX& box, const SSFT_Shape& lines) {
    box.reshape = true;
    box.shape.Remove(common);
    // The lines are added again, as a box must never lose the place of its own text. When both
    // have lines in the common area, each keeps just those.
    box.shape.Union(lines);
  };
  const bool is_undecided = !a.reshape && !b.reshape;
  if (holds_a) give_up(b, lines_b);
  // With no lines there, the first gives way if neither is to be reshaped yet. Otherwise the
  // overlap is left to settle().
  if (holds_b || (!holds_a && is_undecided)) give_up(a, lines_a);
}

// A table's frame reaches a little beyond its cells, and so may a paragraph: it goes first.
void trim_tables(TaggedPdfParse& parse, const TAG_REGION& region, SSFT_Shape& blocked) {
  std::vector<tagRECT> rects;
  for (const PARAGBOX& box : parse.paragraph_boxes)
    if (!box.dropped && box.container == &region)
      rects.insert(rects.end(), box.shape.GetRectArray().begin(), box.shape.GetRectArray().end());
  if (rects.empty()) return;
  const SSFT_Shape paragraphs(rects);
  const auto extent_of = [&paragraphs](const tagRECT& strip) {
    SSFT_Shape common = paragraphs;
    common.InterSection(SSFT_Shape(strip));
    return common.GetBoundRectangle();
  };
  for (TAG_TABLE& table : parse.tables) {
    if (table.dropped || table.container != &region || table.cells.empty()) continue;
    const auto free = [&](const tagRECT& strip) {
      // The caller has moved the edge of the table's box already while it made the strip, so this
      // takes the new box. The strip must leave both shapes, as `blocked` is a separate copy.
      table.shape = SSFT_Shape(table.box);
      parse.blocked_shape.Remove(strip);
      blocked.Remove(strip);
    };
    tagRECT cells = NO_BOX;
    for (const TAG_TABLE::CELL& cell : table.cells) cells = united(cells, cell.box);
    tagRECT& box = table.box;
    if (box.top < cells.top) {
      // With a table from 100 and cells from 103, the strip ends at 104. A paragraph that ends by
      // 103 gets its place, and the table then begins where it ends. One that reaches to the end
      // of the strip goes on into the cells, and the table stays.
      const tagRECT strip{box.left, box.top, box.right, std::min(box.top + TEXT_MARGIN, cells.top + 1)};
      if (const tagRECT found = extent_of(strip); !found.is_empty() && found.bottom < strip.bottom)
        free({box.left, std::exchange(box.top, found.bottom), box.right, found.bottom});
    }
    if (box.bottom > cells.bottom) {
      // The mirror image of the top: here the paragraph must begin below the first row of the
      // strip.
      const tagRECT strip{box.left, std::max(cells.bottom - 1, box.bottom - TEXT_MARGIN), box.right, box.bottom};
      if (const tagRECT found = extent_of(strip); !found.is_empty() && found.top > strip.top)
        free({box.left, found.top, box.right, std::exchange(box.bottom, found.top)});
    }
  }
}

// Brings the boxes of one region to their final shapes. Its blocked_ joins what lies outside the
// region with the blocked shape as it is at the start, so trimming a table has to change both.
class COMPLETION {
 public:
  COMPLETION(TaggedPdfParse& parse, TAG_REGION& region) : parse_(parse), region_(region) {
    blocked_ = outside_of(parse, region);
    blocked_.Union(parse.blocked_shape);
  }

  void run() {
    // First comes the sharing, because it decides which boxes are to be reshaped; the later passes
    // leave the others alone. Tables are trimmed before settle() takes the blocked parts away, and
    // holes are filled last, when it is clear what belongs to whom.
    for (std::size_t i = 0; i < boxes().size(); ++i)
      if (is_here(boxes()[i])) share_with_later(i);
    bool any = false;
    for (std::size_t i = 0; i < boxes().size(); ++i) {  // the list grows
      PARAGBOX& box = boxes()[i];
      if (!is_here(box) || !box.reshape) continue;
      rebuild_from_lines(parse_, box, obstacles_of(box, true));
      any = true;
    }
    trim_tables(parse_, region_, blocked_);
    for (std::size_t i = 0; i < boxes().size(); ++i)
      if (is_here(boxes()[i]) && boxes()[i].reshape) settle(i);
    if (pparse_PDF_tagged_debugdetailwin && any) show_tagged_blocks(parse_, "Paragboxes before FillHoles");
    for (PARAGBOX& box : boxes())
      if (is_here(box) && box.reshape) FillHoles(box, obstacles_of(box, true));
  }

 private:
  std::deque<PARAGBOX>& boxes() { return parse_.paragraph_boxes; }
  bool is_here(const PARAGBOX& box) const { return !box.dropped && box.container == &region_; }

  SSFT_Shape obstacles_of(const PARAGBOX& box, bool with_paragraphs) const {
    // The shape may reach beyond the box around the lines, and obstacles are wanted for both.
    OBSTACLES obstacles(united(box.box, box.shape.GetBoundRectangle()));
    obstacles.add(blocked_);
    obstacles.add_blocks(parse_.figures, &region_);
    obstacles.add_groups(parse_, box);
    if (with_paragraphs) obstacles.add_blocks(parse_.paragraph_boxes, &region_, &box);
    return obstacles.shape();
  }

  void share_with_later(std::size_t i) {
    PARAGBOX& box = boxes()[i];
    // Paragraphs are left out here, as the loop below weighs them line against line. Each pair
    // meets once, from its earlier box.
    if (!box.reshape) box.reshape = obstacles_of(box, false).IsIntersect(box.shape);
    for (std::size_t n = i + 1; n < boxes().size(); ++n)
      if (PARAGBOX& later = boxes()[n];
          is_here(later) && meet(box.box, later.box) && box.shape.IsIntersect(later.shape))
        share_overlap(box, later);
  }

  // The last word on who gets what.
  void settle(std::size_t i) {
    PARAGBOX& box = boxes()[i];
    box.shape.Remove(blocked_);
    for (std::size_t n = i + 1; n < boxes().size() && !box.dropped; ++n) {
      PARAGBOX& later = boxes()[n];
      if (later.dropped || !meet(box.box, later.box) || !box.shape.IsIntersect(later.shape)) continue;
      // Of two equal shapes the later one is dropped, because this is asked first. If neither
      // holds the other, the earlier box gives up the overlap.
      if (box.shape.IsContain(later.shape))
        later.dropped = true;
      else if (later.shape.IsContain(box.shape))
        box.dropped = true;
      else
        box.shape.Remove(later.shape);
    }
    // A dropped box must not cut figures or cost a group its place.
    if (box.dropped) return;
    for (TAG_FIGURE& figure : parse_.figures)
      if (!figure.dropped && figure.container == &region_ && meet(figure.box, box.box) &&
          figure.shape.IsIntersect(box.shape))
        cut_from_figure(figure, box.shape, TEXT_MARGIN);
    // A box in a group of its own spares the groups it touches; one without puts an end to them.
    if (box.own_group()) return;
    for (TAG_GROUP& group : parse_.groups)
      if (!group.dropped && box.shape.IsIntersect(group.box)) drop_group(parse_, group);
  }

  TaggedPdfParse& parse_;
  TAG_REGION& region_;
  SSFT_Shape blocked_;
};

}  // namespace

std::vector<TAG_REGION*> regions_in_order(TaggedPdfParse& parse) {
  std::vector<TAG_REGION*> regions;
  for (TAG_REGION& container : parse.containers) regions.push_back(&container);
  // The page comes last, so it gets only what the containers have left, and without containers it
  // gets everything.
  if (parse.page_region && (parse.leftovers_to_page || regions.empty())) regions.push_back(&*parse.page_region);
  return regions;
}

void drop_group(TaggedPdfParse& parse, TAG_GROUP& group) {
  group.dropped = true;
  // The group itself stays in the list, so blocks may still point to it, but it blocks nobody any
  // more.
  parse.group_shape.Remove(group.box);
}

void add_paragboxes(TaggedPdfParse& parse) {
  for (TAG_PARA& paragraph : parse.paragraphs)
    if (!paragraph.dropped) leave_to_others(parse, paragraph);
  for (TAG_REGION* region : regions_in_order(parse))
    for (TAG_PARA& paragraph : parse.paragraphs)
      if (!paragraph.dropped) box_in_region(parse, paragraph, *region);
  // Boxes appended while splitting are complete already, so the count is fixed beforehand.
  const std::size_t count = parse.paragraph_boxes.size();
  for (std::size_t i = 0; i < count; ++i) split_into_lines(parse, parse.paragraph_boxes[i]);
}

void cut_paragraphs_from_figures(TaggedPdfParse& parse) {
  for (const TAG_REGION* region : regions_in_order(parse)) {
    const auto is_here = [region](const TAG_BLOCK& block) { return !block.dropped && block.container == region; };
    if (std::ranges::none_of(parse.figures, is_here)) continue;
    std::vector<tagRECT> text;
    const auto add = [&text](const tagRECT& rect) {
      // An empty answer from between() must be stopped here: grown by 5 it would cut a hole at the
      // corner of the page. Gaps of width or height 0 pass, and close the seam between lines that
      // touch.
      if (rect.left <= rect.right && rect.top <= rect.bottom && rect != tagRECT{})
        text.push_back(grown(rect, TEXT_MARGIN));
    };
    const tagRECT* last = nullptr;
    for (const PARAGBOX& box : parse.paragraph_boxes) {
      if (!is_here(box)) continue;
      // Joins the paragraphs in list order, so that no thin strip of a figure is left between two
      // that are near.
      if (last) add(between_paragraphs(*last, box.lines.front()));
      for (std::size_t i = 0; i < box.lines.size(); ++i) {
        add(box.lines[i]);
        if (i > 0) add(between(box.lines[i - 1], box.lines[i]));
      }
      last = &box.lines.back();
    }
    const SSFT_Shape paragraphs(text);
    // The margin is 0 because the rectangles have grown by 5 already.
    for (TAG_FIGURE& figure : parse.figures)
      if (is_here(figure)) cut_from_figure(figure, paragraphs, 0);
  }
}

void separate_paragboxes(TaggedPdfParse& parse) {
  // Parts that a split appends are not split again, but they do count as obstacles for the boxes
  // that follow.
  const std::size_t count = parse.paragraph_boxes.size();
  for (std::size_t i = 0; i < count; ++i) {
    PARAGBOX& box = parse.paragraph_boxes[i];
    if (box.dropped) continue;
    OBSTACLES obstacles(box.box);
    obstacles.add(parse.blocked_shape);
    obstacles.add(outside_of(parse, *box.container));
    obstacles.add_groups(parse, box);
    obstacles.add_blocks(parse.figures, box.container);
    obstacles.add_blocks(parse.paragraph_boxes, box.container, &box);
    SSFT_Shape free = box.shape;
    free.Remove(obstacles.shape());
    // Splits only where the obstacles leave no simple outline. In other cases the box keeps its
    // shape, and complete_paragboxes() takes care of the overlap.
    if (free != box.shape && !free.IsPizzaBox()) split_by_free_shape(parse, box, std::move(free));
  }
}

void complete_paragboxes(TaggedPdfParse& parse) {
  // Each region starts from the blocked shape that the one before has left, with its tables
  // trimmed.
  for (TAG_REGION* region : regions_in_order(parse)) COMPLETION(parse, *region).run();
}

}  // namespace zenk
