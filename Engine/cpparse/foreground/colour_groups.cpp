/*
 * Gives all words, or all table cells, that were printed in one colour a single colour. Items are
 * gathered into groups by their distance to each group's first item, a group takes the mean of its
 * items, and a sorter then levels the groups that count as black or white before the result goes
 * back into the items' text colour. Words are also parted into light and dark print and pass
 * through the palette before and after the sorting; cells do neither. The sorter holds pointers
 * into the vector of groups, so that vector must not grow or move while it works.
 */
#include "Engine/cpparse/foreground/colour_groups.h"

#include <algorithm>
#include <cstdlib>
#include <vector>

#include "thresholds/colour_thresholds.h"

namespace zenk {

i32 chroma(RGB8 c) { return std::max({c.r, c.g, c.b}) - std::min({c.r, c.g, c.b}); }

i32 largest_difference(RGB8 a, RGB8 b) {
  return std::max({std::abs(a.r - b.r), std::abs(a.g - b.g), std::abs(a.b - b.b)});
}

i32 squared_distance(RGB8 a, RGB8 b) {
  const i32 r = a.r - b.r, g = a.g - b.g, blue = a.b - b.b;
  return r * r + g * g + blue * blue;
}

// Chromas on the same side of the limit agree. Across it they may differ by at most 10, and the
// rule is not symmetric: with limit 38, own 45 agrees with group 36 and own 38 with group 39, but
// own 39 does not agree with group 38.
bool chromas_agree(i32 own, i32 group, i32 limit) {
  constexpr i32 NEAR = 10;
  if ((own <= limit) == (group <= limit)) return true;
  return !(own > limit && group == limit) && std::abs(own - group) <= NEAR;
}

RGB8 as_on_white(RGB8 text, RGB8 ground) {
  constexpr i32 LIGHT = 128, PALE = 60;
  if (luminance(ground) < LIGHT || chroma(ground) > PALE) return text;
  // Scales a component by what the paper lacks to 255: ink 60 on paper 200 gives 255 * 60 / 200 =
  // 76. Ink lighter than its paper would pass 255 and is cut there, or it would wrap around in
  // eight bits.
  const auto balanced = [](i32 ink, i32 paper) {
    return static_cast<u8>(std::min(255 * ink / std::max(paper, 1), 255));
  };
  return {balanced(text.r, ground.r), balanced(text.g, ground.g), balanced(text.b, ground.b)};
}

RGB8 foreground_best_color(RGB8 colour, const PALETTE& palette) {
  constexpr i32 GREY_STEP = 17, SURELY_GREY = 80, DARK = 85, NEAR = 300;
  if (!foreground_bestcolor) return colour;
  const auto distance = [colour](RGB8 other) { return red_mean_distance(colour, other); };
  // Thin print shows its pure colour nowhere: then no entry has it.
  RGB8 entry = *std::ranges::min_element(palette, {}, distance);
  // From here on the colour competes with itself, at no distance, so only a grey nearer than
  // SURELY_GREY can still replace it.
  if (distance(entry) > NEAR) entry = colour;
  RGB8 grey;
  // Steps of 17 give the 16 greys 0, 17 and so on to 255. The search starts from black, and on a
  // tie the darker grey stays.
  for (i32 level = 0; level < 256; level += GREY_STEP) {
    const u8 l = static_cast<u8>(level);
    if (distance({l, l, l}) < distance(grey)) grey = {l, l, l};
  }
  if (2 * distance(grey) >= distance(entry) && distance(grey) >= SURELY_GREY) return entry;
  // Greys up to level 85 become black; 102 is the first that is kept as grey.
  return grey.r <= DARK ? RGB8{} : grey;
}

namespace {

// Once there are this many groups, an item that fits none of them stays out of all groups and
// keeps the colour it came with.
constexpr std::size_t MOST_GROUPS = 64;

// A group is never empty, which first() and the means rely on. Its first item speaks for it in
// comparisons and for its flags. The items belong to the caller's span, and both colours are set
// only after the grouping.
struct Group {
  std::vector<PrintedItem*> items;
  RGB8 colour, on_white;

  const PrintedItem& first() const { return *items.front(); }
  i64 size() const { return std::ssize(items); }
};

// --- Who belongs together ---

std::vector<Group> group_by_colour(std::span<PrintedItem> items, i32 limit) {
  // With a limit of 38 this also bars colours that differ in all components at once: 30 in each
  // gives 2700 and is too far. With the limit 15 of cells the sum is at most 675, so it does not
  // matter there.
  constexpr i32 FAR = 2699;  // squared
  std::vector<Group> groups;
  // Comparing with the first item instead of a running mean keeps a group from drifting step by
  // step, but makes the result depend on the order of the items.
  for (PrintedItem& item : items) {
    Group* nearest = nullptr;
    i32 least = INT32_MAX;
    for (Group& group : groups)
      if (const i32 distance = squared_distance(group.first().text, item.text); distance < least)
        least = distance, nearest = &group;
    const auto joins = [&] {
      if (!nearest) return false;
      // An item of nearly one colour is taken at its word: it joins only a group whose first item
      // has exactly that colour.
      if (item.text_dominant) return least == 0;
      const RGB8 other = nearest->first().text;
      return least <= FAR && largest_difference(item.text, other) <= limit &&
             chromas_agree(chroma(item.text), chroma(other), limit);
    };
    if (joins())
      nearest->items.push_back(&item);
    else if (groups.size() < MOST_GROUPS)
      groups.push_back({{&item}, {}, {}});
  }
  return groups;
}

// Light and dark print never share a group.
void part_inverse(std::vector<Group>& groups) {
  // The count is taken before the loop, so the parts that are appended are not looked at again:
  // each already holds only one kind.
  for (std::size_t i = 0, count = groups.size(); i < count && groups.size() < MOST_GROUPS; ++i) {
    std::vector<PrintedItem*>& items = groups[i].items;
    // The partition is stable and keeps the kind of the first item in front, so the same item goes
    // on speaking for the group.
    const auto others =
        std::stable_partition(items.begin(), items.end(),
                              [first = items[0]->is_inverse](const auto* item) { return item->is_inverse == first; });
    if (others == items.end()) continue;
    Group parted{{others, items.end()}, {}, {}};
    items.erase(others, items.end());
    // This may move all groups, after which the reference `items` is no longer valid; it has to
    // stay the last step.
    groups.push_back(std::move(parted));
  }
}

RGB8 mean_text_colour(const Group& group) {
  i64 r = 0, g = 0, b = 0;
  for (const PrintedItem* item : group.items) r += item->text.r, g += item->text.g, b += item->text.b;
  const i64 n = group.size();
  return {static_cast<u8>(r / n), static_cast<u8>(g / n), static_cast<u8>(b / n)};
}

// --- Which greys are black or white ---

constexpr i32 WEAK = 40, LEAST_CHROMA = 30;
constexpr i32 GREY_LIMIT = 50 * 50, SAME_LIMIT = 55 * 55, FOLLOWER_LIMIT = 30 * 30;

// Tries all 256 levels and also hands back the distance of the best one. On a tie the darker level
// wins.
i32 nearest_grey(RGB8 c, i32& distance) {
  i32 best = 0;
  distance = INT32_MAX;
  for (i32 level = 0; level < 256; ++level) {
    const u8 l = static_cast<u8>(level);
    if (const i32 d = red_mean_distance(c, {l, l, l}); d < distance) distance = d, best = level;
  }
  return best;
}

bool is_near_grey(RGB8 c) {
  i32 distance = 0;
  nearest_grey(c, distance);
  return chroma(c) <= WEAK || distance < GREY_LIMIT;
}

bool is_dark_red(RGB8 c) { return c.r < 60 && c.g < 40 && c.b < 40 && c.g < c.r && c.b < c.r; }
// Keeps dark blues from being taken for black: (60, 70, 90) has a chroma of only 30 and so passes
// as near grey, but its blue leads red by 30 and green by 20.
bool is_bluish(RGB8 c) { return (c.b > c.r + 25 && c.b > c.g + 15) || (c.b > c.g + 25 && c.r > 80 && c.g > 80); }

// Groups of nearly the same plain colour stand for one that is meant.
bool is_like(RGB8 c, RGB8 other, i32 limit) {
  // Not symmetric: only `other` needs the least chroma. A group with less is therefore not even
  // like itself, while one with more is.
  return red_mean_distance(c, other) < limit && chroma(other) >= LEAST_CHROMA &&
         (chroma(c) <= WEAK) == (chroma(other) <= WEAK);
}

// Collects pointers to the groups that are to be black, white or averaged, and changes them once
// all are judged. The lists are not cleared, so one object serves for one sort.
class GreySorter {
 public:
  explicit GreySorter(std::vector<Group>& groups) : groups_(groups) {}

  void sort_words() {
    // The colour on white serves only to judge a group; what the group gets in the end is made
    // from its colour as printed.
    for (Group& group : groups_) group.on_white = as_on_white(group.colour, group.first().ground);
    for (std::size_t i = 0; i < groups_.size(); ++i) lies_on_white(groups_[i]) ? sort_on_white(i) : sort_on_colour(i);
    settle();
    // Has to come after settling. A group can be in several lists, and each list averages what
    // settling and the lists before it have left.
    for (const std::vector<Group*>& list : followers_) follow(list);
  }

  void sort_cells(u32 zone_colour) {
    constexpr i32 OF_ZONE = 400, DARK = 50, LIGHT = 240;
    // Done before the greys are judged, so that cells close to the zone's colour are judged by
    // exactly that colour.
    if (zone_colour < NO_COLOUR)
      for (Group& group : groups_)
        if (red_mean_distance(group.colour, unpacked_colour(zone_colour)) < OF_ZONE)
          group.colour = unpacked_colour(zone_colour);
    for (std::size_t i = 0; i < groups_.size(); ++i) {
      Group& group = groups_[i];
      if (group.first().text_dominant || has_like(i, true)) continue;
      i32 distance = 0;
      const i32 level = nearest_grey(group.colour, distance);
      // Cells become black up to level 50 and white above 240. Greys between these keep their
      // mean, since a grey fill may well be meant.
      if (is_dark_red(group.colour) || (distance < GREY_LIMIT && level <= DARK))
        black_.push_back(&group);
      else if (distance < GREY_LIMIT && level > LIGHT)
        white_.push_back(&group);
    }
    settle();
  }

 private:
  static bool lies_on_white(const Group& group) {
    const auto on_white = std::ranges::count_if(group.items, [](const PrintedItem* item) {
      return item->ground == RGB8{255, 255, 255};
    });
    // More than half must have a pure white ground: of four items three are enough, two are not.
    return on_white > group.size() / 2;
  }

  bool has_like(std::size_t i, bool among_mixed) const {
    // The search begins with the group itself, so plain colour of its own, a chroma of 30 or more,
    // already counts as a like. Groups before it are not asked.
    return std::any_of(groups_.begin() + static_cast<std::ptrdiff_t>(i), groups_.end(), [&](const Group& other) {
      return !(among_mixed && other.first().text_dominant) && is_like(groups_[i].colour, other.colour, SAME_LIMIT);
    });
  }

  void sort_on_white(std::size_t i) {
    constexpr i64 THICK = 40;
    constexpr i32 NOT_BLACK = 80;
    Group& group = groups_[i];
    const RGB8 c = group.on_white;
    i64 thickness = 0;
    for (const PrintedItem* item : group.items) thickness += item->thickness;
    // Ink that keeps 40 percent or more under erosion is thick enough to show its true colour. If
    // its brightest component is then at least 80, the grey stays grey instead of becoming black.
    const bool is_meant =
        foreground_thickness && thickness / group.size() >= THICK && std::max({c.r, c.g, c.b}) >= NOT_BLACK;
    const bool is_inverse = group.first().is_inverse;
    if ((!has_like(i, false) && is_near_grey(c) && !is_inverse && !is_meant) || is_dark_red(c))
      black_.push_back(&group);
    else if (is_near_grey(c) && is_inverse)
      white_.push_back(&group);
  }

  void sort_on_colour(std::size_t i) {
    Group& group = groups_[i];
    const RGB8 c = group.on_white;
    const bool is_inverse = group.first().is_inverse, is_grey = is_near_grey(c);
    if ((is_grey && !is_bluish(c) && !is_inverse) || is_dark_red(c)) {
      black_.push_back(&group);
    } else if (is_grey && is_inverse) {
      white_.push_back(&group);
    } else {
      // Neither black nor white: the group is averaged with itself and the later groups close to
      // it. The list stays empty where its chroma is below 30.
      std::vector<Group*>& list = followers_.emplace_back();
      for (std::size_t j = i; j < groups_.size(); ++j)
        if (is_like(group.colour, groups_[j].colour, FOLLOWER_LIMIT)) list.push_back(&groups_[j]);
    }
  }

  // All blacks become the darkest of them, all whites the brightest.
  void settle() {
    const auto brightness = [](const Group* group) { return group->colour.r + group->colour.g + group->colour.b; };
    // The colour is passed by value because it comes from a group in the same list that is being
    // overwritten.
    const auto all_take = [](const std::vector<Group*>& list, RGB8 colour) {
      for (Group* group : list) group->colour = colour;
    };
    if (!black_.empty()) all_take(black_, (*std::ranges::min_element(black_, {}, brightness))->colour);
    if (!white_.empty()) all_take(white_, (*std::ranges::max_element(white_, {}, brightness))->colour);
  }

  static void follow(const std::vector<Group*>& list) {
    i64 r = 0, g = 0, b = 0, n = 0;
    // Each group counts by its number of items: three words with red 200 and one with 160 give
    // 190. An empty list leaves n at 0, but then the loop that divides does not run either.
    for (const Group* group : list) {
      const i64 size = group->size();
      r += size * group->colour.r, g += size * group->colour.g, b += size * group->colour.b, n += size;
    }
    for (Group* group : list) group->colour = {static_cast<u8>(r / n), static_cast<u8>(g / n), static_cast<u8>(b / n)};
  }

  std::vector<Group>& groups_;
  std::vector<Group*> black_, white_;
  std::vector<std::vector<Group*>> followers_;
};

// Print that is nearly black was black before it was scanned.
RGB8 without_trace(RGB8 c) {
  constexpr i32 NEAR = 30 * 30;
  constexpr RGB8 BLACK, WHITE{255, 255, 255};
  return red_mean_distance(c, BLACK) < NEAR ? BLACK : red_mean_distance(c, WHITE) < NEAR ? WHITE : c;
}

void hand_out(const std::vector<Group>& groups) {
  for (const Group& group : groups) {
    // Items of nearly one colour keep the exact value, even if it is close to black or white.
    const RGB8 colour = group.first().text_dominant ? group.colour : without_trace(group.colour);
    for (PrintedItem* item : group.items) item->text = colour;
  }
}

}  // namespace

void consolidate_words(std::span<PrintedItem> words, const PALETTE& palette) {
  constexpr i32 LIMIT = 38;
  std::vector<Group> groups = group_by_colour(words, LIMIT);
  // Has to precede the means, or light and dark print of similar colour would be mixed into one.
  part_inverse(groups);
  for (Group& group : groups) group.colour = foreground_best_color(mean_text_colour(group), palette);
  GreySorter(groups).sort_words();
  // Averaging in the sorter can make colours that are neither entries nor greys of the ramp, so
  // the palette is asked again.
  for (Group& group : groups) group.colour = foreground_best_color(group.colour, palette);
  hand_out(groups);
}

void consolidate_cells(std::span<PrintedItem> cells, u32 zone_colour) {
  // Narrower than for words, so that fills which differ slightly on purpose stay apart.
  constexpr i32 LIMIT = 15;
  std::vector<Group> groups = group_by_colour(cells, LIMIT);
  for (Group& group : groups) group.colour = mean_text_colour(group);
  GreySorter(groups).sort_cells(zone_colour);
  hand_out(groups);
}

}  // namespace zenk
