/*
 * Finds the colour each object of a selector was printed in and decides whether it stays an object
 * or falls to the paper. For one object after another, `gather` sums the page's pixels by what the
 * distance image says of them: paper outside, ink by depth, ink by luminance. The mean of the
 * outside becomes the paper, mrc_object_colour_stats derives colour and state from the sums, and
 * holds_others can still drop the object. One OBJECT_PIXELS serves all objects, so its sums hold
 * only for the object gathered last.
 */
#include "Orvel/mrc/object_colour.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "Engine/cpparse/palettes/colour_distance.h"
#include "host/base/strings.h"
#include "thresholds/layer_thresholds.h"

namespace zenk {

namespace {

RGB8 colour_of_pixel(const CImage& image, i32 x, i32 y) {
  const u8* const at = image.row(y) + x * image.bpp / 8;
  return image.bpp == 8 ? RGB8{at[0], at[0], at[0]} : RGB8{at[0], at[1], at[2]};
}

struct ColourSum {
  std::array<i64, 3> channels{};
  u32 count = 0;

  void add(RGB8 c) { channels[0] += c.r, channels[1] += c.g, channels[2] += c.b, ++count; }
  ColourSum& operator+=(const ColourSum& other) {
    for (int c = 0; c < 3; ++c) channels[c] += other.channels[c];
    count += other.count;
    return *this;
  }
  // Black without any pixel.
  RGB8 mean() const {
    // Half the count is added to round to the nearest: a sum of 5 over 2 pixels gives 3. The max
    // keeps an empty sum from dividing by zero.
    const auto channel = [this](int c) { return static_cast<u8>((channels[c] + count / 2) / std::max(count, 1u)); };
    return {channel(0), channel(1), channel(2)};
  }
};

// Away from another colour by half of what lies between them: what strokes have lost to the paper around.
RGB8 moved_away(RGB8 colour, RGB8 from) {
  const auto channel = [](i32 c, i32 other) { return static_cast<u8>(std::clamp(c + (c - other) / 2, 0, 255)); };
  return {channel(colour.r, from.r), channel(colour.g, from.g), channel(colour.b, from.b)};
}

bool is_as_light(RGB8 a, RGB8 b) {
  constexpr i32 PERCENT = 105;
  return 100 * luminance(a) <= PERCENT * luminance(b) && 100 * luminance(b) <= PERCENT * luminance(a);
}

// The pixels in and around one object.
class OBJECT_PIXELS {
 public:
  OBJECT_PIXELS(const CImage& distance, const CImage& page) : distance_(distance), page_(page) {}

  static constexpr i32 DEEP = 5;  // from here on strokes show their own colour

  ColourSum outside;
  std::array<ColourSum, DEEP + 1> by_depth;  // the last one: and deeper
  std::array<ColourSum, 256> by_luminance{};
  DEPTH_COUNTS depths;
  i32 rows_for_one = 1;  // that were left out, with the one that was looked at

  void gather(const MRC_OBJECT& object) {
    constexpr i32 SMALL = 4, AROUND_SMALL = 4, AROUND_ALONE = 2, PIXELS_FOR_STEP = 64;
    // Clears the entries the last object filled, so it has to run before the two bounds are reset.
    for (ColourSum& sum : seen_luminances()) sum = {};  // most objects are specks: they have few
    darkest_ = static_cast<i32>(by_luminance.size()), lightest_ = -1;
    outside = {}, by_depth.fill({}), depths.fill(0);
    const POLY_STEP& outline = *object.outline;
    const tagRECT box = to_rect(outline.box);
    const bool is_small = std::min(box.width(), box.height()) < SMALL;
    const i32 margin = is_small ? AROUND_SMALL : object.is_alone ? AROUND_ALONE : 0;
    const tagRECT area =
        intersection({box.left - margin, box.top - margin, box.right + margin, box.bottom + margin}, page_.bounds());
    const bool is_whole_box = is_small || object.is_alone;
    if (!is_whole_box) find_edges(outline);
    // Limits the pixels looked at to about 64 for each step of the outline. A box of 1000 x 800
    // with 3600 steps has 800000 pixels against 230400, which gives 1 + 3: one row in four,
    // beginning with the third.
    const i64 most = i64{PIXELS_FOR_STEP} * std::max(outline.count, area.width());
    rows_for_one = static_cast<i32>(1 + i64{area.width()} * area.height() / most);
    for (i32 y = area.top + rows_for_one / 2; y < area.bottom; y += rows_for_one) {
      // Rows of the margin above and below the box get no crossings, so they yield paper but never
      // ink.
      const std::array<std::pair<i32, i32>, 2> sides{{{y, box.left}, {y, box.right}}};
      if (!is_whole_box)
        add_row(y, area, std::ranges::equal_range(edges_, y, {}, &std::pair<i32, i32>::first));
      else
        add_row(y, area, std::span(sides).first(y >= box.top && y < box.bottom ? 2 : 0));
    }
  }

  // From the darkest to the lightest.
  std::span<ColourSum> seen_luminances() {
    return std::span(by_luminance).subspan(darkest_ > lightest_ ? 0 : darkest_, std::max(lightest_ - darkest_ + 1, 0));
  }

 private:
  // Where the rows of pixels cross the outline, from left to right.
  void find_edges(const POLY_STEP& outline) {
    enum { UP = 1, DOWN = 3 };
    edges_.clear();
    // A step down from row y passes that row, a step up from y passes y - 1; level steps cross no
    // row.
    for_each_step(outline, [this](i32 x, i32 y, int code) {
      if (code == UP) edges_.emplace_back(y - 1, x);
      if (code == DOWN) edges_.emplace_back(y, x);
    });
    std::ranges::sort(edges_);
  }

  template <class EDGES>
  void add_row(i32 y, const tagRECT& area, const EDGES& edges) {
    auto edge = edges.begin();
    bool is_inside = false;
    for (i32 x = area.left; x < area.right; ++x) {
      // Each crossing at or before x turns inside to outside or back: crossings at 3 and 7 make
      // pixels 3 to 6 inside, and two at one column cancel out.
      for (; edge != edges.end() && edge->second <= x; ++edge) is_inside = !is_inside;
      const u8 depth = distance_.row(y)[x];
      if (depth >= PAPER_AWAY)
        outside.add(colour_of_pixel(page_, x, y));
      else if (is_inside)
        add(depth, colour_of_pixel(page_, x, y));
    }
  }

  // Depth 0 is paper mixed with ink and stays out of the luminances and the counts. Depth 9 joins
  // the last sum of by_depth, but is counted as 9 for the thickness.
  void add(u8 depth, RGB8 colour) {
    by_depth[std::min<i32>(depth, DEEP)].add(colour);
    if (depth == 0) return;
    ++depths[depth];
    const i32 grey = luminance(colour);
    by_luminance[grey].add(colour);
    darkest_ = std::min(darkest_, grey), lightest_ = std::max(lightest_, grey);
  }

  const CImage &distance_, &page_;
  i32 darkest_ = 0, lightest_ = -1;
  std::vector<std::pair<i32, i32>> edges_;  // row and column
};

// The fifth of the ink that is least like the paper.
RGB8 strongest_colour(OBJECT_PIXELS& pixels, RGB8 paper) {
  // Takes whole levels of grey from the end away from the paper until they hold a fifth of the
  // ink. Of 100 pixels with levels of 8, 9 and 30 it takes all three, as 17 is too few. Without
  // ink the result is black.
  constexpr u32 SHARE = 5;
  const std::span<ColourSum> greys = pixels.seen_luminances();
  ColourSum all, strongest;
  for (const ColourSum& sum : greys) all += sum;
  const bool is_dark = luminance(paper) > luminance(all.mean());
  for (std::size_t i = 0; i < greys.size() && strongest.count * SHARE < all.count; ++i)
    strongest += greys[is_dark ? i : greys.size() - 1 - i];
  return strongest.mean();
}

// Of strokes with a middle: that, and how it goes on to the edge.
RGB8 colour_of_middle(const ColourSum& inner, const ColourSum& rim, i32 paper) {
  if (rim.count == 0) return inner.mean();
  const i32 middle = luminance(inner.mean()), edge = luminance(rim.mean());
  // The edge lies between paper and middle: with paper 200, edge 120 and middle 80, a grey middle
  // moves on to 60. If it does not, the edge is no blend with the paper and counts as ink.
  const bool fades =
      (paper < edge && paper < middle && edge <= middle) || (paper > edge && paper > middle && edge >= middle);
  if (fades) return moved_away(inner.mean(), rim.mean());
  ColourSum both = inner;
  return (both += rim).mean();
}

void drop(MRC_OBJECT& object, const char* log_name) {
  object.state = OBJECT_STATE::DROPPED;
  if (!imf_MRC_savedroptobg) return;
  const std::unique_ptr<std::FILE, int (*)(std::FILE*)> file(fopenU8((debug_folder() + log_name).c_str(), "a"),
                                                             [](std::FILE* f) { return f ? std::fclose(f) : 0; });
  const I2BOX& box = object.outline->box;
  if (file) std::fprintf(file.get(), "\nleft:%d top:%d right:%d bottom:%d \n", box.x0, box.y0, box.x1, box.y1);
}

void mrc_object_colour_stats(OBJECT_PIXELS& pixels, i32 resolution, MRC_OBJECT& object) {
  constexpr i64 MUCH_PAPER = 300;  // pixels
  constexpr i32 FAINT = 3000, PALE = 6701, TONES = 24;
  const std::optional<i32> thickness = mrc_object_thickness(pixels.depths, resolution);
  object.colour = strongest_colour(pixels, object.paper);
  // Spots in a photograph have many tones, the letters of a title, which may be as frayed, have one.
  const bool is_even = luminance(pixels.by_depth.back().mean()) - luminance(object.colour) < TONES;
  if (!thickness && !is_even) return drop(object, "bgdrop.txt");
  // Thickness 3 makes depths 3 and more the middle and depth 2 the rim. Thickness is at least 1,
  // so the rim has an index even then: depth 0.
  const i32 deep = std::min(thickness.value_or(OBJECT_PIXELS::DEEP), OBJECT_PIXELS::DEEP);
  ColourSum inner;
  for (i32 i = deep; i <= OBJECT_PIXELS::DEEP; ++i) inner += pixels.by_depth[i];
  const ColourSum& rim = pixels.by_depth[deep - 1];
  if (inner.count == 0) {
    if (rim.count == 0 || is_as_light(object.paper, rim.mean())) return drop(object, "bgcomp.txt");
    object.colour = moved_away(object.colour, object.paper);
  } else if (thickness.value_or(imf_MRC_thickcharwidth) >= imf_MRC_thickcharwidth ||
             is_as_light(object.paper, inner.mean())) {
    // Reached by thick strokes and by those whose middle is as light as the paper; the others keep
    // their strongest colour.
    object.colour = colour_of_middle(inner, rim, luminance(object.paper));
  }
  object.state = OBJECT_STATE::COLOURED;
  if (poly_test_flag(*object.outline, POLY_PART_OF_LINE)) return;
  const i32 contrast = color_distance(object.colour, object.paper);
  const I2BOX& box = object.outline->box;
  // At 300 dots per inch large begins at 43 pixels, a seventh of an inch. The paper counted is
  // multiplied by the rows each looked-at row speaks for: 80 pixels from every fourth row count as
  // 320.
  const bool is_large = 7 * std::max(box.width(), box.height()) >= resolution &&
                        i64{pixels.outside.count} * pixels.rows_for_one >= MUCH_PAPER;
  if (is_large && contrast < PALE) return drop(object, "bgcomp.txt");
  if (contrast < FAINT) object.state = OBJECT_STATE::FAINT;
}

// A frame or a ground: large, and much of the ink is that of what lies inside.
bool holds_others(const MRC_OBJECT& object, i32 resolution) {
  // At 300 dots per inch the box must be longer than 75 pixels. An object of 2000 pixels of own
  // ink is a frame if one object inside brings more than 200, or several more than 166. It needs
  // the net sizes of mrc_object_tree.
  constexpr i32 SPECKS = 25, LEAST_AREA = 5, ONE = 10, SEVERAL = 12;
  const i32 inside = object.net_size - object.own_size();
  if (object.children == 0 || inside <= SPECKS || object.area < LEAST_AREA) return false;
  const tagRECT box = to_rect(object.outline->box);
  return 4 * std::max(box.width(), box.height()) > resolution &&
         inside > object.own_size() / (object.children == 1 ? ONE : SEVERAL);
}

void mrc_drop_test(MRC_OBJECT& object, OBJECT_PIXELS& pixels, i32 resolution) {
  pixels.gather(object);
  object.paper = pixels.outside.mean();
  if (pixels.outside.count == 0) {
    object.state = OBJECT_STATE::COLOURLESS;
    return;
  }
  mrc_object_colour_stats(pixels, resolution, object);
  // Comes last because the stats set the state anew and would undo the drop.
  if (holds_others(object, resolution)) drop(object, "bgcomp.txt");
}

}  // namespace

void mrc_drop_tree(std::span<MRC_OBJECT> objects, const CImage& distance, const CImage& page) {
  OBJECT_PIXELS pixels(distance, page);
  for (MRC_OBJECT& object : objects) mrc_drop_test(object, pixels, page.x_res);
}

}  // namespace zenk
