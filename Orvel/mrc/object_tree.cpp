/*
 * Flattens a tree of outlines into a list of objects and measures them and the selector they lie
 * in. Parents stand before what they hold, which the net sizes rest on; these in turn are needed
 * by mrc_object_black_flags, so the list comes first. The distance image is made apart from the
 * list, and mrc_object_thickness works on counts of its depths.
 */
#include "Orvel/mrc/object_tree.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <ranges>
#include <utility>

#include "host/base/threads.h"
#include "host/image/image_ops.h"
#include "thresholds/layer_thresholds.h"

namespace zenk {

namespace {

void mrc_object_net_size(std::span<MRC_OBJECT> objects) {
  for (MRC_OBJECT& object : objects) object.net_size = object.own_size();
  // Going backwards, an object's own sum is complete before it is passed on: ink of 10 in 80 in
  // 500 gives 10, 90 and 590.
  for (const MRC_OBJECT& object : std::views::reverse(objects))  // what lies inside comes later
    if (object.parent >= 0) objects[object.parent].net_size += object.net_size;
}

}  // namespace

std::vector<MRC_OBJECT> mrc_object_tree(const POLY_LIST& outlines) {
  std::vector<MRC_OBJECT> objects;
  std::vector<std::pair<const POLY_LIST*, i32>> open{{&outlines, -1}};  // and the object around them
  while (!open.empty()) {
    const auto [nodes, parent] = open.back();
    open.pop_back();
    for (POLY_BASE* node : *nodes) {
      POLY_STEP* const outline = as_outline(node);
      // Neither clump nor piece of a line: it makes no object, and what it holds belongs to the
      // object further out.
      if (!outline || !(poly_test_flag(*node, POLY_CLUMP) || poly_test_flag(*node, POLY_PART_OF_LINE))) {
        open.emplace_back(&node->children, parent);
        continue;
      }
      const i32 place = static_cast<i32>(objects.size());
      MRC_OBJECT& object = objects.emplace_back();
      object.outline = outline, object.parent = parent, object.area = std::abs(outline->area);
      for (const POLY_BASE* hole : outline->children) {
        if (hole->kind == POLYT_STEP) object.hole_area += std::abs(hole->area);
        open.emplace_back(&hole->children, place);
      }
      if (parent >= 0) ++objects[parent].children;
    }
  }
  mrc_object_net_size(objects);
  return objects;
}

void mrc_object_black_flags(const CImage& selector, std::span<MRC_OBJECT> objects) {
  for (MRC_OBJECT& object : objects) {
    u32 counts[2];
    const tagRECT box = to_rect(object.outline->box);
    // Ink in the box beyond the object's net size comes from others: 125 pixels against 120 means
    // it is not alone. It also counts as not alone if the histogram fails.
    object.is_alone =
        ImageHistogram(selector, &box, counts) == ERR_OK && counts[1] == static_cast<u32>(std::max(object.net_size, 0));
  }
}

// --- Distances ---

namespace {

constexpr u8 DEEPEST = PAPER_AWAY - 1;

// Each value becomes at most that of a neighbour and 1: the way to the nearest 0, along rows and columns.
void mrc_distance_transform(CImage& image) {
  const auto follow = [](u8& value, u8 neighbour) { value = std::min<u8>(value, static_cast<u8>(neighbour + 1)); };
  // The first pass brings ways from above and the left, the second from below and the right: 126
  // 126 0 126 becomes 126 126 0 1, then 2 1 0 1.
  for (i32 y = 0; y < image.height; ++y)
    for (i32 x = 0; x < image.width; ++x) {
      u8& value = image.row(y)[x];
      if (value == 0) continue;
      if (y > 0) follow(value, image.row(y - 1)[x]);
      if (x > 0) follow(value, image.row(y)[x - 1]);
    }
  for (i32 y = image.height; --y >= 0;)
    for (i32 x = image.width; --x >= 0;) {
      u8& value = image.row(y)[x];
      if (value == 0) continue;
      if (y + 1 < image.height) follow(value, image.row(y + 1)[x]);
      if (x + 1 < image.width) follow(value, image.row(y)[x + 1]);
    }
}

// What the cores of the ink leave: edges, and paper near and far.
struct DistanceRows {
  const CImage &selector, &eroded, &dilated;
  CImage& distance;
  // Workers draw row numbers from it, so each row is completed once and rows need no lock.
  std::atomic<i32> next = 0;

  static RECERR work(void* rows) {
    auto& self = *static_cast<DistanceRows*>(rows);
    for (i32 y; (y = self.next++) < self.distance.height;) self.complete(y);
    return ERR_OK;
  }

  void complete(i32 y) const {
    constexpr std::array<u8, 4> VALUES{PAPER_AWAY, 0, 1, 2};  // by how many of the three images have ink there
    const u8 *const ink = selector.row(y), *const core = eroded.row(y), *const around = dilated.row(y);
    u8* const to = distance.row(y);
    for (i32 x = 0; x < distance.width; ++x) {
      const auto bit = [x](const u8* row) { return row[x / 8] >> (7 - x % 8) & 1; };
      // A distance in the core counts from its border, which lies one pixel within the ink, so 1
      // is added. Elsewhere it is 0 and the images decide: ink makes 1, a mere neighbour of ink 0.
      to[x] = to[x] ? std::min<u8>(static_cast<u8>(to[x] + 1), DEEPEST) : VALUES[bit(ink) + bit(core) + bit(around)];
    }
  }
};

}  // namespace

RECERR mrc_distance_image(const CImage& selector, CImage& distance) {
  // 126, as both the transform and `complete` add 1 and the result must stay below PAPER_AWAY.
  constexpr u8 FAR[2] = {0, DEEPEST - 1};
  CImage eroded = selector, dilated = selector;
  if (const RECERR code = ImgErosion8(eroded)) return code;
  if (const RECERR code = ImgDilatation8(dilated)) return code;
  if (const RECERR code = ImgConvert1to8LUT(eroded, FAR, distance)) return code;
  mrc_distance_transform(distance);
  DistanceRows rows{selector, eroded, dilated, distance};
  std::array<void*, 8> workers;
  workers.fill(&rows);
  if (const RECERR code =
          ImgStartMultiThreadFunction(&DistanceRows::work, std::span(workers).first(ImgEnterMultiThread())))
    return code;
  if (imf_MRC_savelayers) distance.Save("c:\\temp\\adt2.tif");
  return ERR_OK;
}

std::optional<i32> mrc_object_thickness(const DEPTH_COUNTS& depths, i32 resolution) {
  constexpr i32 FINE = 184;  // dots per inch
  constexpr u32 SOME = 8, FEW = 2;
  const i32 thick = resolution >= FINE ? resolution / 23 : 7;
  i32 deepest = 0;
  u32 all = 0, deep = 0;
  while (deepest < DEEPEST && depths[deepest + 1] > 0) all += depths[++deepest];
  i32 thickness = deepest;
  // Goes outward until enough pixels are reached, so a few stray deep ones do not count. Counts of
  // 100, 60, 20, 4 and 2 stop at 3, with 26 pixels.
  for (; thickness > 0; --thickness) {
    deep += depths[thickness];
    if (deep >= (thickness > 2 ? SOME : FEW) || 10 * deep >= all) break;
  }
  // Straight edges lose few pixels from one depth to the next; 170 followed by 100 in the outer
  // half means frayed.
  if (thickness >= thick)
    for (i32 i = 1; i < deepest / 2; ++i)
      if (10 * depths[i] > 16 * depths[i + 1]) return std::nullopt;
  return std::max(thickness, mrc_fg_kusz ? 2 : 1);
}

}  // namespace zenk
