#include "Engine/blocking/tidy/stray_marks.h"

#include <algorithm>
#include <vector>

#include "Core/ocrclass/letters/clump_measures.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/region.h"
#include "Engine/blocking/lines/joined_letters.h"
#include "Engine/blocking/records/blocking_job.h"
#include "host/base/statistics.h"

namespace zenk {

namespace {

class StrayMarks {
 public:
  StrayMarks(const BlockingJob& job, const REGION_LIST& texts, const ROWS_OF_TEXTS& rows)
      : rows_(rows), width_(job.image.x_size()), height_(job.image.y_size()), dpi_(job.image.x_resolution()) {
    for (const POLY_REGN* region : texts) {
      const std::vector<TEXT_ROW>& text_rows = rows_.at(region);
      const i32 letters = count_letters(text_rows);
      all_letters_ += letters;
      if (letters > MOST_IN_LINE * std::ssize(text_rows)) whole_lines_ |= region->box;
    }
  }

  bool are_all(const POLY_REGN& region) const {
    const std::vector<TEXT_ROW>& rows = rows_.at(&region);
    if (rows.empty()) return 5 * std::max(region.box.width(), region.box.height()) < dpi_;
    if (stands_in_cell(region) && holds_joined_word(rows)) return false;
    if (is_joined_word(rows)) return false;
    I2BOX box;
    std::size_t clumps = 0;
    for (const TEXT_ROW& row : rows) {
      box |= row.box;
      clumps += row.clumps.size();
    }
    const i32 letters = count_letters(rows);
    // A word may have a dotted line below it.
    const bool are_dots = letters <= FEW_LETTERS && static_cast<i32>(clumps) > DOTS_PER_LETTER * letters;
    return (is_sliver(box) && !is_column_of_strokes(rows)) || are_dots || (clumps == 1 && !may_be_letter(box)) ||
           (is_cut_off(letters, std::ssize(rows)) && lies_at_edge(box));
  }

 private:
  static constexpr i32 FEW_LETTERS = 4, DOTS_PER_LETTER = 12;
  static constexpr i32 MOST_IN_LINE = 3;  // letters, of a line that the scan has cut off

  static bool stands_in_cell(const POLY_REGN& region) {
    const POLY_REGN* const around = as_region(region.parent);
    return around && around->type == CELL_REGN;
  }
  // What a rule of the table has joined. A dash is as thick as it is high.
  bool holds_joined_word(const std::vector<TEXT_ROW>& rows) const {
    constexpr i32 LEAST_HEIGHT = 25, THINNEST = 20, THICKEST = 4;  // shares of an inch; of the height
    for (const TEXT_ROW& row : rows)
      for (const CLUMP* clump : row.clumps) {
        const i32 height = clump->box.height();
        const f64 stroke = clump_thickness(*clump);
        if (LEAST_HEIGHT * height >= dpi_ && clump->box.width() > height && THINNEST * stroke >= height &&
            THICKEST * stroke <= height)
          return true;
      }
    return false;
  }
  // A heading of one short word in bold letters.
  bool is_joined_word(const std::vector<TEXT_ROW>& rows) const {
    constexpr i32 LEAST_HEIGHT = 14, MOST_HEIGHT = 2;  // shares of an inch
    if (rows.size() != 1 || rows.front().clumps.size() != 1) return false;
    const CLUMP& clump = *rows.front().clumps.front();
    const i32 height = clump.box.height();
    return LEAST_HEIGHT * height >= dpi_ && MOST_HEIGHT * height <= dpi_ && may_be_joined_letters(clump);
  }
  // What is left of the lines of another page. Where there is little else, it is the text that was scanned.
  bool is_cut_off(i32 letters, std::ptrdiff_t rows) const {
    constexpr i32 LEAST_OTHERS = 10;  // times as many letters on the page
    return letters <= MOST_IN_LINE * rows && LEAST_OTHERS * letters < all_letters_;
  }
  // Or lower than any print.
  bool is_sliver(const I2BOX& box) const {
    const i32 width = box.width(), height = box.height();
    if (36 * height < dpi_) return true;
    return (60 * width <= dpi_ && 30 * height > dpi_) || (30 * width <= dpi_ && 5 * height > dpi_);
  }
  // "I" in row after row of a table, as high as each other and with room between them; the pieces of a scratch are not.
  bool is_column_of_strokes(const std::vector<TEXT_ROW>& rows) const {
    constexpr std::size_t FEWEST = 3;
    constexpr f64 ALIKE = 1.15;
    if (rows.size() < FEWEST) return false;
    const i32 height = rows.front().box.height();
    for (std::size_t i = 0; i < rows.size(); ++i) {
      const I2BOX& stroke = rows[i].box;
      const bool stands_apart = i == 0 || 3 * (stroke.y0 - rows[i - 1].box.y1) > height;
      if (rows[i].clumps.size() != 1 || !may_be_letter(stroke) || !stands_apart ||
          !approximately_equal_int(stroke.height(), height, ALIKE))
        return false;
    }
    return true;
  }
  // A single one, of 4 points at least: the number of a page, or an initial.
  bool may_be_letter(const I2BOX& box) const {
    constexpr i32 WIDEST = 2, NARROWEST = 9;  // times as wide as high, and as high as wide
    const i32 width = box.width(), height = box.height();
    return 25 * height >= dpi_ && width <= WIDEST * height && height <= NARROWEST * width;
  }
  // Beside the text: on a sheet that was cropped close, the text itself lies there, and so does its page number.
  bool lies_at_edge(const I2BOX& box) const {
    const i32 margin = dpi_ / 15, cut = dpi_ / 60;
    return (box.x0 < margin && box.x1 <= whole_lines_.x0) || (box.x1 > width_ - margin && box.x0 >= whole_lines_.x1) ||
           box.y0 < cut || box.y1 > height_ - cut;
  }

  const ROWS_OF_TEXTS& rows_;
  i32 width_, height_, dpi_;
  i32 all_letters_ = 0;
  I2BOX whole_lines_;
};

}  // namespace

void remove_stray_marks(const BlockingJob& job, REGION_LIST& texts, const ROWS_OF_TEXTS& rows) {
  const StrayMarks marks(job, texts, rows);
  std::erase_if(texts, [&marks](POLY_REGN* region) {
    if (!marks.are_all(*region)) return false;
    region->type = NOISE_REGN;
    return true;
  });
}

}  // namespace zenk
