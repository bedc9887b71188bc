/*
 * Separates the pictures of a page by their ink. PICTURE_SEARCH lays a coarse map of cells over
 * the page, marks those with ink inside the zones and takes photographs out of it; what still
 * hangs together becomes drawings, and near ones are joined. Largest first, each picture is then
 * trimmed against the obstacles and the pictures already taken. The steps of find() share map_ and
 * pictures_ and depend on their order: photographs stay at the front of pictures_ until the
 * drawings are joined, and sums_ must be filled before content() measures a drawing.
 */
#include "Orvel/finish/whole_pictures.h"

#include <algorithm>
#include <bit>
#include <optional>

#include "Engine/pcon/rectangles/rectangle_sets.h"
#include "Engine/pparse/records/cell_map.h"

namespace zenk {

namespace {

constexpr u8 INK = 1, COUNTED = 2;  // of cells
constexpr i32 FINE = 40;            // parts of an inch: between pictures and text

struct PICTURE {
  tagRECT box;
  // Also true for a zone without ink. Such pictures are measured in pixels and not cropped, as
  // they may have no cells to count.
  bool is_photograph = false;
};

i64 area_of(const tagRECT& r) { return rect_overlap_area(r, r); }
tagRECT grown(const tagRECT& r, i32 by) { return {r.left - by, r.top - by, r.right + by, r.bottom + by}; }

// Rounds outwards, so a cell that the rectangle only touches belongs to it, and clips to the map.
tagRECT cells_of(const CellMap& map, const tagRECT& r) {
  const I2BOX cells = map.clip({r.left / CELL_SIZE, r.top / CELL_SIZE, (r.right + CELL_SIZE - 1) / CELL_SIZE,
                                (r.bottom + CELL_SIZE - 1) / CELL_SIZE});
  return {cells.x0, cells.y0, cells.x1, cells.y1};
}
tagRECT pixels_of(const tagRECT& cells) {
  return {cells.left * CELL_SIZE, cells.top * CELL_SIZE, cells.right * CELL_SIZE, cells.bottom * CELL_SIZE};
}

class PICTURE_SEARCH {
 public:
  // A resolution below 72, or none, counts as 72, so even the margin dpi_ / FINE stays at 1 pixel
  // or more.
  PICTURE_SEARCH(const CImage& ink, const PICTURE_PLACES& places)
      : ink_(ink), places_(places), dpi_(std::max(ink.x_res, 72)), map_({0, 0, ink.width, ink.height}) {}

  std::vector<std::vector<tagRECT>> find() {
    for (const tagRECT& photograph : places_.photographs) {
      i64 covered = 0;
      for (const std::vector<tagRECT>& zone : places_.zones) covered += rect_list_overlap_area({&photograph, 1}, zone);
      // Zones must cover half of it: of 1000 pixels, 499 are too few and 500 will do.
      if (2 * covered < area_of(photograph)) continue;  // something else was found there
      pictures_.push_back({photograph, true});
    }
    for (const std::vector<tagRECT>& zone : places_.zones) mark_zone(zone);
    for (const PICTURE& photograph : pictures_) clear(grown(photograph.box, CELL_SIZE));
    const std::size_t photographs = pictures_.size();
    find_drawings();
    join_drawings(photographs);
    sum_up();
    // Larger pictures claim their place first, and smaller ones give way to them. Only now may
    // photographs and drawings mix.
    std::ranges::stable_sort(pictures_, std::greater(), [](const PICTURE& p) { return area_of(p.box); });

    std::vector<std::vector<tagRECT>> found;
    // Scales count as obstacles here but not in join_drawings(), so such a text does not keep the
    // parts of a drawing from joining.
    std::vector<tagRECT> taken(places_.obstacles.begin(), places_.obstacles.end());
    taken.insert(taken.end(), places_.scales.begin(), places_.scales.end());
    for (const PICTURE& picture : pictures_) {
      if (is_scrap(picture.box)) continue;
      std::vector<tagRECT> rects = rectangles_of(picture, taken);
      if (rects.empty()) continue;
      taken.insert(taken.end(), rects.begin(), rects.end());
      found.push_back(std::move(rects));
    }
    return found;
  }

 private:
  // One without ink is what somebody else took for a picture.
  void mark_zone(const std::vector<tagRECT>& zone) {
    bool has_ink = false;
    for (const tagRECT& area : zone) has_ink |= mark_ink(area);
    if (has_ink || zone.empty()) return;
    tagRECT box = zone[0];
    for (const tagRECT& area : zone) box = united(box, area);
    pictures_.push_back({box, true});
  }

  bool mark_ink(const tagRECT& area) {
    constexpr i32 LEAST = 4;  // pixels
    bool has_ink = false;
    const tagRECT cells = cells_of(map_, intersection(area, ink_.bounds()));
    for (i32 y = cells.top; y < cells.bottom; ++y)
      for (i32 x = cells.left; x < cells.right; ++x) {
        i32 count = 0;
        for (i32 row = y * CELL_SIZE; row < std::min((y + 1) * CELL_SIZE, ink_.height); ++row)
          count += std::popcount(ink_.row(row)[x]);
        if (count >= LEAST) map_.add(x, y, INK), has_ink = true;
      }
    return has_ink;
  }

  void clear(const tagRECT& area) {
    const tagRECT cells = cells_of(map_, area);
    for (i32 y = cells.top; y < cells.bottom; ++y)
      std::fill(map_.row(y) + cells.left, map_.row(y) + cells.right, u8{0});
  }

  // What hangs together, but for narrow gaps.
  void find_drawings() {
    // At 300 dpi a drawing must reach 30 pixels in width or height. A reach of 2 cells bridges one
    // empty cell, a reach of 1 none.
    const i32 reach = std::max(dpi_ / 16 / CELL_SIZE, 1), least = dpi_ / 10;
    std::vector<std::pair<i32, i32>> open;
    for (i32 y = 0; y < map_.height(); ++y)
      for (i32 x = 0; x < map_.width(); ++x) {
        if (map_.row(y)[x] != INK) continue;
        tagRECT box{x, y, x + 1, y + 1};
        open.assign(1, {x, y});
        // COUNTED is set as a cell enters the list, so it no longer equals INK and enters only
        // once. The cell stays nonzero, which cropped() and sum_up() rely on.
        map_.row(y)[x] |= COUNTED;
        while (!open.empty()) {
          const auto [at_x, at_y] = open.back();
          open.pop_back();
          box = united(box, {at_x, at_y, at_x + 1, at_y + 1});
          for (i32 v = std::max(at_y - reach, 0); v <= std::min(at_y + reach, map_.height() - 1); ++v)
            for (i32 u = std::max(at_x - reach, 0); u <= std::min(at_x + reach, map_.width() - 1); ++u)
              if (map_.row(v)[u] == INK) map_.row(v)[u] |= COUNTED, open.push_back({u, v});
        }
        // What is too small makes no picture, but its cells stay in the map and count for a
        // picture whose box includes them.
        if (const tagRECT pixels = pixels_of(box); std::max(pixels.width(), pixels.height()) >= least)
          pictures_.push_back({pixels});
      }
  }

  // Parts of one drawing stand close to each other, with nothing else between them.
  void join_drawings(std::size_t first) {
    constexpr std::size_t TOO_MANY = 2000;  // dirt
    if (pictures_.size() > TOO_MANY) return;
    const i32 near = dpi_ / 4;
    const auto may_join = [&](const tagRECT& a, const tagRECT& b) {
      if (intersection(grown(a, near), b).is_empty()) return false;
      // Boxes that share more than half of the smaller one join whatever else lies there. For
      // areas of 1000 and 400 that takes more than 200.
      if (2 * rect_overlap_area(a, b) > std::min(area_of(a), area_of(b))) return true;
      const tagRECT both = united(a, b);
      const auto reaches_in = [&both](const PICTURE& p) { return !intersection(p.box, both).is_empty(); };
      return !rect_hits_any(both, places_.obstacles) &&
             std::ranges::none_of(std::span(pictures_).first(first), reaches_in);
    };
    // A joined box is larger and may reach one that was passed over before, so the passes go on
    // until none changes anything.
    for (bool changed = true; changed;) {
      changed = false;
      for (std::size_t i = first; i < pictures_.size(); ++i)
        for (std::size_t k = i + 1; k < pictures_.size();) {
          if (!may_join(pictures_[i].box, pictures_[k].box)) {
            ++k;
            continue;
          }
          pictures_[i].box = united(pictures_[i].box, pictures_[k].box);
          // The last drawing fills the gap, and k stays where it is to test that one next.
          // Photographs lie before `first` and do not move.
          pictures_[k] = pictures_.back();
          pictures_.pop_back();
          changed = true;
        }
    }
  }

  // A speck, a piece of a rule, or the edge of the sheet.
  bool is_scrap(const tagRECT& box) const {
    constexpr i32 SLENDER = 12, SLENDER_EDGE = 3;
    const i32 thickness = std::min(box.width(), box.height()), length = std::max(box.width(), box.height());
    const bool is_at_edge = box.left <= 0 || box.top <= 0 || box.right >= ink_.width || box.bottom >= ink_.height;
    // At 300 dpi, a strip of 150 by 500 pixels passes within the page, as 500 is less than 12 *
    // 150. At the edge it is scrap: thinner than 200 and longer than 3 * 150.
    return length < dpi_ / 5 || length > SLENDER * thickness ||
           (is_at_edge && 3 * thickness < 2 * dpi_ && length > SLENDER_EDGE * thickness);
  }

  // The part of it that holds ink.
  tagRECT cropped(const tagRECT& rect) const {
    const tagRECT cells = cells_of(map_, rect);
    std::optional<tagRECT> box;
    for (i32 y = cells.top; y < cells.bottom; ++y)
      for (i32 x = cells.left; x < cells.right; ++x)
        if (map_.row(y)[x]) box = box ? united(*box, {x, y, x + 1, y + 1}) : tagRECT{x, y, x + 1, y + 1};
    return box ? intersection(pixels_of(*box), rect) : tagRECT{};
  }

  // Counts the cells with ink above and left of each.
  void sum_up() {
    const std::size_t width = static_cast<std::size_t>(map_.width()) + 1;
    sums_.assign(width * (static_cast<std::size_t>(map_.height()) + 1), 0);
    for (i32 y = 0; y < map_.height(); ++y) {
      i32* const above = sums_.data() + static_cast<std::size_t>(y) * width;
      for (i32 x = 0, in_row = 0; x < map_.width(); ++x) {
        in_row += map_.row(y)[x] != 0;
        above[width + x + 1] = above[x + 1] + in_row;
      }
    }
  }

  // How much of the picture lies in the rectangle.
  i64 content(const tagRECT& rect, bool is_photograph) const {
    // Photographs are measured in pixels, drawings in cells with ink, so amounts compare only
    // within one picture.
    if (is_photograph || rect.is_empty()) return area_of(rect);
    const tagRECT cells = cells_of(map_, rect);
    const auto before = [&](i32 x, i32 y) { return sums_[static_cast<std::size_t>(y * (map_.width() + 1) + x)]; };
    // The part above and left is subtracted twice and so added back once: counts of 50, 20, 15 and
    // 5 give 50 - 20 - 15 + 5 = 20 cells.
    return before(cells.right, cells.bottom) - before(cells.left, cells.bottom) - before(cells.right, cells.top) +
           before(cells.left, cells.top);
  }

  // Gives way to what reaches into a picture from one side, where little of it is lost.
  tagRECT cut_back(tagRECT box, bool is_photograph, const std::vector<tagRECT>& obstacles) const {
    constexpr i64 MOST_LOST = 15;  // a 15th, in all
    const i32 margin = dpi_ / FINE;
    // Taken once from the whole box, so the limit holds for all cuts together: of 1500, at least
    // 1400 must stay.
    const i64 least = content(box, is_photograph) * (MOST_LOST - 1) / MOST_LOST;
    while (true) {
      tagRECT best;
      i64 most = 0;
      for (const tagRECT& obstacle : obstacles) {
        if (intersection(obstacle, box).is_empty()) continue;
        // Each obstacle can be left outside in four ways; the cut that keeps the most, over all
        // obstacles, wins the round. A cut always makes the box smaller, so the rounds end.
        tagRECT sides[4] = {box, box, box, box};
        sides[0].left = obstacle.right + margin, sides[1].right = obstacle.left - margin;
        sides[2].top = obstacle.bottom + margin, sides[3].bottom = obstacle.top - margin;
        for (const tagRECT& side : sides)
          if (const i64 left = content(side, is_photograph); left > most) most = left, best = side;
      }
      if (most == 0 || most < least) return box;
      box = best;
    }
  }

  std::vector<tagRECT> rectangles_of(const PICTURE& picture, const std::vector<tagRECT>& obstacles) const {
    constexpr i32 COARSE = 5, RATIO = 20, SCRAP = 20;
    std::vector<tagRECT> rects{cut_back(intersection(picture.box, ink_.bounds()), picture.is_photograph, obstacles)};
    const auto cut = rect_list_subtract(rects, obstacles, dpi_ / FINE, dpi_ / FINE);
    if (!cut) return rects;
    rects = unchained(rect_list_tidy(*cut, {dpi_ / COARSE, dpi_ / COARSE, RATIO, RATIO}));
    if (!picture.is_photograph)
      for (tagRECT& rect : rects) rect = cropped(rect);
    const i64 all = content(picture.box, picture.is_photograph);
    // At 300 dpi, pieces under 60 pixels thick go, and those with less than a twentieth of the
    // picture. This comes after cropping, which can make a piece thinner.
    std::erase_if(rects, [&](const tagRECT& r) {
      return std::min(r.width(), r.height()) < dpi_ / COARSE || SCRAP * content(r, picture.is_photograph) < all;
    });
    std::ranges::sort(rects, {}, [](const tagRECT& r) { return std::pair(r.top, r.left); });
    return rects;
  }

  const CImage& ink_;
  const PICTURE_PLACES& places_;
  const i32 dpi_;
  CellMap map_;
  // Each row has one entry more than the map has columns: the entry at x, y counts the cells with
  // ink left of x and above y. The first row and column are zeros, so content() needs no special
  // case at the edge.
  std::vector<i32> sums_;
  std::vector<PICTURE> pictures_;  // photographs first
};

}  // namespace

std::vector<std::vector<tagRECT>> whole_pictures(const CImage& ink, const PICTURE_PLACES& places) {
  return PICTURE_SEARCH(ink, places).find();
}

}  // namespace zenk
