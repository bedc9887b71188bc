/*
 * Turns areas of doubtful cells into graphic where many clumps lie that fit no line of text. The
 * map is first split into numbered areas of touching cells, then each clump adds its line score to
 * the area under its centre, and last the cells of areas judged to be pictures are repainted. The
 * numbering is done before any painting and does not change with it.
 */
#include "Engine/pparse/maps/doubtful_areas.h"

#include <vector>

#include "Core/ocrclass/records/clump.h"

namespace zenk {

namespace {

// The doubtful cells of a map, by the area of touching cells that they belong to.
class DOUBTFUL_AREAS {
 public:
  explicit DOUBTFUL_AREAS(const CellMap& map) : map_(map), areas_(map.cells().size(), NONE) {
    for (i32 y = 0; y < map.height(); ++y)
      for (i32 x = 0; x < map.width(); ++x)
        if (is_open(x, y)) fill(x, y, count_++);
  }
  static constexpr i32 NONE = -1;

  i32 count() const { return count_; }
  // NONE also answers for places off the map, where the centre of a clump may fall.
  i32 at(i32 x, i32 y) const { return map_.contains(x, y) ? areas_[index(x, y)] : NONE; }

 private:
  std::size_t index(i32 x, i32 y) const { return static_cast<std::size_t>(y) * map_.width() + x; }
  // The map is asked first, because fill also tries neighbours beyond its border, for which
  // index() gives no valid entry.
  bool is_open(i32 x, i32 y) const { return map_.at(x, y) & CELL_MAYBE && areas_[index(x, y)] == NONE; }
  void fill(i32 x, i32 y, i32 area) {
    struct CELL_PLACE {
      i32 x, y;
    };
    std::vector<CELL_PLACE> open{{x, y}};
    // Numbered when put on the stack, not when taken off, so that no cell is stacked twice.
    areas_[index(x, y)] = area;
    while (!open.empty()) {
      const CELL_PLACE cell = open.back();
      open.pop_back();
      for (i32 row = cell.y - 1; row <= cell.y + 1; ++row)
        for (i32 column = cell.x - 1; column <= cell.x + 1; ++column) {
          if (!is_open(column, row)) continue;
          areas_[index(column, row)] = area;
          open.push_back({column, row});
        }
    }
  }

  const CellMap& map_;
  std::vector<i32> areas_;
  i32 count_ = 0;
};

}  // namespace

void settle_doubtful_areas(StageContext& stage) {
  constexpr i32 MANY = 20;         // clumps
  constexpr i32 IN_NO_LINE = -10;  // mean line score
  CellMap& map = stage.maps.cells;
  const DOUBTFUL_AREAS areas(map);
  struct CONTENT {
    i32 clumps = 0;
    i64 evidence = 0;
    // With 20 clumps a sum of -200 makes a picture and -199 does not. Multiplying avoids both
    // rounding and a division by zero clumps.
    bool is_picture() const { return clumps >= MANY && evidence <= static_cast<i64>(IN_NO_LINE) * clumps; }
  };
  std::vector<CONTENT> contents(areas.count());
  for (const CLUMP* clump : stage.region.clumps) {
    const I2BOX& box = clump->box;
    const i32 area = areas.at(map.column_of((box.x0 + box.x1) / 2), map.row_of((box.y0 + box.y1) / 2));
    if (area == DOUBTFUL_AREAS::NONE) continue;
    ++contents[area].clumps;
    contents[area].evidence += clump->line_score;
  }
  for (i32 y = 0; y < map.height(); ++y)
    for (i32 x = 0; x < map.width(); ++x)
      if (const i32 area = areas.at(x, y); area != DOUBTFUL_AREAS::NONE && contents[area].is_picture())
        map.row(y)[x] = CELL_GRAPHIC;
}

}  // namespace zenk
